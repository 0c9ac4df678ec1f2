// Records carved from chunks that come straight from the system.
#include "memory/control_memory.h"

#include <algorithm>
#include <new>

#include "platform/address_space.h"

namespace rip {

struct ControlMemory::Chunk {
  Chunk* next;
  size_t size;
};

ControlMemory::~ControlMemory() {
  while (chunks_) {
    Chunk* next = chunks_->next;
    platform::release_address_space(chunks_, chunks_->size);
    chunks_ = next;
  }
}

void* ControlMemory::take(size_t size) {
  if (size > static_cast<size_t>(limit_ - next_)) {
    // Growing by an eighth keeps both the waste and the number of mappings small.
    const size_t page = platform::page_size();
    const size_t chunk_size = std::max(size_t{0x10000}, bytes_ / 8) / page * page;
    void* memory;
    if (platform::reserve_address_space(chunk_size, memory) != platform::Error::none) {
      return nullptr;
    }
    if (platform::commit_pages(memory, chunk_size) != platform::Error::none) {
      platform::release_address_space(memory, chunk_size);
      return nullptr;
    }
    chunks_ = new (memory) Chunk{chunks_, chunk_size};
    bytes_ += chunk_size;
    next_ = reinterpret_cast<char*>(chunks_ + 1);
    limit_ = static_cast<char*>(memory) + chunk_size;
  }
  void* record = next_;
  next_ += size;
  return record;
}

}  // namespace rip
