// One range of address space, which begins where a large page does.
#include "platform/large_buffers.h"

#include <sys/mman.h>

#include "platform/address_space.h"

namespace rip::platform {
namespace {

constexpr size_t kLargePage = size_t{2} << 20;

size_t rounded_up(size_t size, size_t unit) {
  return (size + unit - 1) / unit * unit;
}

}  // namespace

bool LargeBuffers::allocate(size_t count, size_t size) {
  pitch_ = rounded_up(size, page_size());
  range_size_ = count * pitch_ + kLargePage;
  if (reserve_address_space(range_size_, range_) != Error::none) return false;
  first_ = reinterpret_cast<uint8_t*>(rounded_up(reinterpret_cast<uintptr_t>(range_), kLargePage));
  if (commit_pages(first_, count * pitch_) != Error::none) return false;
  madvise(first_, count * pitch_, MADV_HUGEPAGE);
  count_ = count;
  size_ = size;
  return true;
}

LargeBuffers::~LargeBuffers() {
  release_address_space(range_, range_size_);
}

}  // namespace rip::platform
