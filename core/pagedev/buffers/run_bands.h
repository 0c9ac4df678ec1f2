// The bands of a run-length page in its file: line after line, each as its blocks. Before the
// record of a block stands a link: 0 ends the line, anything else says that more of it follows.
#pragma once

#include <span>
#include <vector>

#include "core/pagedev/buffers/band_table.h"
#include "core/pagedev/buffers/device_file.h"
#include "core/render/run_lines.h"

namespace rip {

constexpr uint32_t kLineGoesOn = 1;  // the link at the end of a part of a line

class RunBandReader {
 public:
  void start(DeviceFile& file, const StoredBand& band);
  bool at_end() const { return left_ == 0 && unread_.empty(); }

  // The record begins with its header, and is good until the next call.
  [[nodiscard]] DeviceError next_block(uint32_t& link, std::span<uint32_t>& record);

  // Notes where the next line begins.
  void begin_line() { line_ = unread_.data(); }
  // What has been read since, as it is stored; empty when part of it has made room for more.
  std::span<const uint32_t> line() const;
  // Passes over those words if they come next.
  bool skip(std::span<const uint32_t> words);

 private:
  DeviceError fill(size_t words);

  DeviceFile* file_ = nullptr;
  int64_t position_ = 0;
  size_t left_ = 0;  // words that are still in the file
  std::vector<uint32_t> buffer_;
  std::span<uint32_t> unread_;
  const uint32_t* line_ = nullptr;
};

// Writes one band at a time. What an earlier pass has left of a line comes before its new runs.
class RunBandWriter {
 public:
  // The band goes to `position`, behind which the file has nothing.
  void start(DeviceFile& file, int64_t position, const StoredBand& earlier);
  [[nodiscard]] DeviceError add(const RunChain& line, bool complete);

  int32_t lines() const { return lines_; }  // that are complete
  // All of the band while none of it has gone to the file, else nothing.
  std::span<const uint8_t> unwritten() const;
  [[nodiscard]] DeviceError finish(StoredBand& band);

 private:
  DeviceError copy_earlier_line();
  DeviceError put(uint32_t link, std::span<const uint32_t> record);
  DeviceError flush();

  DeviceFile* file_ = nullptr;
  int64_t position_ = 0, written_ = 0;
  int32_t lines_ = 0;
  bool within_line_ = false;
  bool has_earlier_ = false;
  RunBandReader earlier_;
  std::vector<uint32_t> buffer_;
};

}  // namespace rip
