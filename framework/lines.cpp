// The lines of a text file.
#include "framework/lines.h"

#include <algorithm>

#include "framework/files.h"

namespace rip {

FwLineReader::~FwLineReader() {
  fwError ignored;
  if (file_ != kNoFile) FwFileClose(ignored, file_);
}

bool FwLineReader::open(fwError& error, const std::string& name) {
  file_ = FwFileOpen(error, name, kOpenRead | kOpenSequential);
  return file_ != kNoFile;
}

bool FwLineReader::fill(fwError& error) {
  buffer_.resize(8192);
  buffer_.resize(FwFileRead(error, file_, buffer_.data(), buffer_.size()));
  at_ = 0;
  return !buffer_.empty();
}

bool FwLineReader::next(fwError& error, std::string& line) {
  line.clear();
  if (at_ == buffer_.size() && !fill(error)) return false;
  for (;;) {
    size_t end = std::min(buffer_.find_first_of("\r\n", at_), buffer_.size());
    line.append(buffer_, at_, end - at_);
    at_ = end;
    if (end < buffer_.size()) break;
    if (!fill(error)) return !error;
  }
  bool is_return = buffer_[at_++] == '\r';
  if (is_return && (at_ < buffer_.size() || fill(error)) && buffer_[at_] == '\n') ++at_;
  return !error;
}

}  // namespace rip
