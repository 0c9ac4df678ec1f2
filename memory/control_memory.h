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
  size_t bytes() const { return bytes_; }

 private:
  struct Chunk;
  Chunk* chunks_ = nullptr;
  char* next_ = nullptr;
  char* limit_ = nullptr;
  size_t bytes_ = 0;
};

}  // namespace rip
