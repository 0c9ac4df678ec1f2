// The lines of a run-length page buffer for whoever screens them, read through the device
// "tpRLERDWRDevice". No line is handed on before its words have been checked.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/pagedev/buffers/run_line_source.h"

namespace rip {

class StoredRunLines {
 public:
  StoredRunLines() = default;
  ~StoredRunLines();
  StoredRunLines(const StoredRunLines&) = delete;
  StoredRunLines& operator=(const StoredRunLines&) = delete;

  // `files` is the name of the device that has the page buffer. False unless that is a sound page
  // of run lines whose screens can be read.
  [[nodiscard]] bool open(std::string_view files, const std::string& name);

  const rle_screen_record* screens() const { return screens_; }
  // The band's next line, which stays until another is read. Another band begins with its first.
  [[nodiscard]] bool read_line(int64_t band, RunChain& line);

 private:
  bool control(int32_t code, void* argument);
  bool read_blocks();

  device_entry* device_ = nullptr;
  int32_t handle_ = -1;
  const rle_screen_record* screens_ = nullptr;
  band_descriptor descriptor_;
  std::vector<uint32_t> pool_;  // it grows with the longest line
  std::optional<RunReader> checker_;
};

}  // namespace rip
