// The data of reusable streams, in chunks: in memory while there is room, else in spill files on a
// scratch device.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/interp/errors.h"

namespace rip {

class RsdStore {
 public:
  explicit RsdStore(int32_t chunk_size);
  ~RsdStore();
  RsdStore(const RsdStore&) = delete;
  RsdStore& operator=(const RsdStore&) = delete;

  // VMerror when there is neither memory nor a disk for it.
  [[nodiscard]] PsError append(std::span<const uint8_t> bytes);

  int64_t length() const { return length_; }

  // The bytes from `position` to the end of their chunk, which stay where they are until the next
  // call. False when a spilled chunk can't be read back or there is no memory for it.
  [[nodiscard]] bool read(int64_t position, std::span<uint8_t>& bytes);

  // Gives up memory: level 0 what a spill file holds anyway, level 1 what must be written first.
  bool purge(int level);

 private:
  struct Chunk {
    uint8_t* data = nullptr;  // null while it is only in the spill file
    int32_t length = 0;
    bool spilled = false;
  };

  int64_t offset_of(const Chunk& chunk) const { return (&chunk - chunks_.data()) * slot_size_; }
  std::span<uint8_t> room();  // behind the last byte; empty when there is no memory
  uint8_t* allocate();
  bool spill(Chunk& chunk);
  bool load(Chunk& chunk);

  int32_t chunk_size_;
  int64_t slot_size_;  // of a chunk in the spill file
  int64_t length_ = 0;
  std::vector<Chunk> chunks_;
  size_t reading_ = SIZE_MAX;  // the chunk that was handed out last
  int spill_number_ = 0;       // 0: no spill file yet
  int32_t spill_handle_ = -1;
};

// Gives up chunks of all stores, for the low-memory actions.
bool rsd_purge_for_memory(int level);

// Spill files that an earlier run has left behind.
void rsd_delete_all_files();

}  // namespace rip
