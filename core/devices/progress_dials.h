// Where the operator sees progress. A program that shows none leaves the table empty.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

// There is a dial for each kind of activity. Kind 0 is the job's file; `depth` counts the files
// within it, up to two.
struct ProgressDials {
  void (*open)(std::string_view name, int kind, int sub_kind, int depth) = nullptr;
  void (*text)(std::string_view text, int kind) = nullptr;
  void (*position)(int64_t position, int which, int kind) = nullptr;
  void (*close)(int kind, int depth) = nullptr;
  void (*refresh)() = nullptr;
};
extern ProgressDials progress_dials;

}  // namespace rip
