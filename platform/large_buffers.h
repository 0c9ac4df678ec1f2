// Buffers of one size for threads to work in, side by side in large pages.
//
// The first touch of a page is slow, and more so when all threads come at once: with small pages it
// takes longer than the painting of a band. What is never touched costs no memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip::platform {

class LargeBuffers {
 public:
  LargeBuffers() = default;
  ~LargeBuffers();
  LargeBuffers(const LargeBuffers&) = delete;
  LargeBuffers& operator=(const LargeBuffers&) = delete;

  // In place of those before, in the same memory if that will do. False when the system has none.
  [[nodiscard]] bool allocate(size_t count, size_t size);
  // Gives the memory back if it is more than so many bytes, and the buffers with it.
  void keep_at_most(size_t bytes);

  size_t count() const { return count_; }
  std::span<uint8_t> operator[](size_t index) const { return {first_ + index * pitch_, size_}; }

 private:
  void release();

  void* range_ = nullptr;
  size_t range_size_ = 0, committed_ = 0;
  uint8_t* first_ = nullptr;
  size_t count_ = 0, size_ = 0, pitch_ = 0;
};

}  // namespace rip::platform
