// The lines of a text file, whichever system wrote it.
#pragma once

#include <string>

#include "framework/errors.h"

namespace rip {

class FwLineReader {
 public:
  FwLineReader() = default;
  ~FwLineReader();
  FwLineReader(const FwLineReader&) = delete;
  FwLineReader& operator=(const FwLineReader&) = delete;

  bool open(fwError& error, const std::string& name);
  // The next line without what ends it: LF, CR or both. False after the last and after an error.
  bool next(fwError& error, std::string& line);

 private:
  bool fill(fwError& error);

  int32_t file_ = -1;
  std::string buffer_;
  size_t at_ = 0;
};

}  // namespace rip
