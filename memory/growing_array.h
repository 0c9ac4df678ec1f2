// An array that grows with what a job puts into it: the first elements lie in the object itself,
// the rest in a pool or on the heap.
#pragma once

#include <cstring>
#include <type_traits>

#include "memory/pool_or_heap.h"

namespace rip {

template <typename T, size_t kInline>
class GrowingArray {
  static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

 public:
  explicit GrowingArray(mm_pool* pool = mm_pool_temp) : pool_(pool) {}
  ~GrowingArray() { release(); }
  GrowingArray(const GrowingArray&) = delete;
  GrowingArray& operator=(const GrowingArray&) = delete;

  // False after VMerror; the array is then as it was.
  [[nodiscard]] bool push(const T& element) {
    if (size_ == capacity_ && !grow(size_ + 1)) return false;
    data_[size_++] = element;
    return true;
  }
  // New elements are not initialised.
  [[nodiscard]] bool resize(size_t size) {
    if (size > capacity_ && !grow(size)) return false;
    size_ = size;
    return true;
  }
  void truncate(size_t size) { size_ = size; }
  void pop() { --size_; }
  void clear() { size_ = 0; }

  T* data() { return data_; }
  const T* data() const { return data_; }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T& operator[](size_t i) { return data_[i]; }
  const T& operator[](size_t i) const { return data_[i]; }
  T& back() { return data_[size_ - 1]; }
  T* begin() { return data_; }
  T* end() { return data_ + size_; }
  const T* begin() const { return data_; }
  const T* end() const { return data_ + size_; }

 private:
  T* inline_elements() { return reinterpret_cast<T*>(inline_); }

  bool grow(size_t needed) {
    size_t capacity = capacity_ * 2 > needed ? capacity_ * 2 : needed;
    void* block =
        capacity < SIZE_MAX / 2 / sizeof(T) ? alloc_from(pool_, capacity * sizeof(T)) : nullptr;
    if (!block) return false;
    std::memcpy(block, static_cast<const void*>(data_), size_ * sizeof(T));
    release();
    data_ = static_cast<T*>(block);
    capacity_ = capacity;
    return true;
  }
  void release() {
    if (data_ != inline_elements()) free_to(pool_, data_, capacity_ * sizeof(T));
  }

  alignas(T) unsigned char inline_[kInline * sizeof(T)];
  mm_pool* pool_;
  T* data_ = inline_elements();
  size_t size_ = 0;
  size_t capacity_ = kInline;
};

}  // namespace rip
