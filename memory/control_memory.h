// The memory manager's own records. They lie outside the arena and its commit limit, since freeing
// memory must not fail for want of memory.
#pragma once

#include <cstddef>

namespace rip {

class ControlMemory {
 public:
  ControlMemory() = default;
  ~ControlMemory();
  ControlMemory(const ControlMemory&) = delete;
  ControlMemory& operator=(const ControlMemory&) = delete;

  // For a record of a multiple of 8 bytes, which its user keeps for reuse: nothing is given back
  // before the end. Null when the system itself has no memory left.
  void* take(size_t size);

  size_t in_use = 0;  // bytes, as the users of records count them
  // As they count for the limit: in steps, so that it doesn't move with each record.
  size_t counted() const { return (in_use + kStep - 1) / kStep * kStep; }

 private:
  static constexpr size_t kStep = 0x10000;

  struct Chunk;
  Chunk* chunks_ = nullptr;
  char* next_ = nullptr;
  char* limit_ = nullptr;
  size_t bytes_ = 0;
};

}  // namespace rip
