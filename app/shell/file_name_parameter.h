// Names of files as documents of other systems give them, made into names of PostScript.
#pragma once

#include <cstdint>

namespace rip {

struct FileNameParameter {
  enum Forms : int64_t {
    kPortable = 1,  // with '/' between its elements
    kNative = 2,
    kUnknown = 8,
  };

  int64_t forms = 0;
  const char* text = nullptr;
  int64_t length = 0;
  // The document that names it, which relative names start from.
  const char* base_device = "os";
  const char* base_name = "";
  char* result = nullptr;
  int64_t result_size = 0;  // in: of the buffer; out: of the name
};

enum class FileNameResult : int32_t {
  done = 0,
  malformed = 2,
  out_of_range = 3,  // there is no name, or no room for it
  not_convertible = 4,
};

FileNameResult ConvertFileNameParameter(FileNameParameter& parameter);

}  // namespace rip
