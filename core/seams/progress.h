// Where the operator sees progress: not built, so dials show nothing.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

[[nodiscard]] inline bool recombine_progress_tick() {
  return true;
}

// The operator's dials, one for each kind of activity; kind 0 is the job file, up to three deep.
inline void progress_dial_open(const char* /*name*/, int /*kind*/, int /*sub_kind*/, int /*slot*/) {
}
inline void progress_dial_text(std::string_view /*text*/, int /*kind*/) {}
inline void progress_dial_position(int64_t /*position*/, int /*what*/, int /*kind*/) {}
inline void progress_dial_close(int /*kind*/, int /*slot*/) {}
inline void progress_dials_refresh() {}

}  // namespace rip
