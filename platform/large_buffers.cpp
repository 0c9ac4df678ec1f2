// One range of address space, which begins where a large page does.
#include "platform/large_buffers.h"

#include <sys/mman.h>

#include "platform/address_space.h"

namespace rip::platform {
namespace {

// Reserves one range, commits from its first 2 MiB boundary on and cuts that into buffers a pitch
// apart; a later request that fits what is committed only changes the division.
constexpr size_t kLargePage = size_t{2} << 20;

size_t rounded_up(size_t size, size_t unit) {
  return (size + unit - 1) / unit * unit;
}

}  // namespace

bool LargeBuffers::allocate(size_t count, size_t size) {
  pitch_ = rounded_up(size, page_size());
  if (count * pitch_ > committed_) {
    release();
    // One large page more than needed, as the start may move up by nearly that much to reach a
    // boundary.
    const size_t range_size = count * pitch_ + kLargePage;
    if (reserve_address_space(range_size, range_) != Error::none) return false;
    // Set before the commit, so that `release` gives the range back even if that fails.
    range_size_ = range_size;
    first_ =
        reinterpret_cast<uint8_t*>(rounded_up(reinterpret_cast<uintptr_t>(range_), kLargePage));
    if (commit_pages(first_, count * pitch_) != Error::none) return false;
    committed_ = count * pitch_;
    madvise(first_, committed_, MADV_HUGEPAGE);
  }
  count_ = count;
  size_ = size;
  return true;
}

void LargeBuffers::release() {
  if (range_size_ > 0) release_address_space(range_, range_size_);
  range_size_ = committed_ = count_ = 0;
}

void LargeBuffers::keep_at_most(size_t bytes) {
  if (committed_ > bytes) release();
}

LargeBuffers::~LargeBuffers() {
  release();
}

}  // namespace rip::platform
