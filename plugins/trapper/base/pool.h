// Containers and owners whose memory comes from the program's trapping pool. The program drops the
// pool after each zone, so none of these may be a static, and what is to last for the zone needs no
// owner.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace rip::plugin::trapper {

// Never null: it throws CallFailure.
void* pool_allocate(size_t size);
void pool_free(void* block);

template <typename T>
struct PoolAllocator {
  using value_type = T;

  PoolAllocator() = default;
  template <typename Other>
  PoolAllocator(const PoolAllocator<Other>&) {}

  T* allocate(size_t count) { return static_cast<T*>(pool_allocate(count * sizeof(T))); }
  void deallocate(T* block, size_t) { pool_free(block); }
  bool operator==(const PoolAllocator&) const { return true; }
};

template <typename T>
using Vec = std::vector<T, PoolAllocator<T>>;
template <typename Key, typename Value>
using Map = std::map<Key, Value, std::less<>, PoolAllocator<std::pair<const Key, Value>>>;
using String = std::basic_string<char, std::char_traits<char>, PoolAllocator<char>>;

template <typename T, typename... Arguments>
T* create(Arguments&&... arguments) {
  static_assert(alignof(T) <= 8);
  std::unique_ptr<void, void (*)(void*)> block(pool_allocate(sizeof(T)), pool_free);
  T* object = new (block.get()) T(std::forward<Arguments>(arguments)...);
  block.release();
  return object;
}

struct PoolDeleter {
  template <typename T>
  void operator()(T* object) const {
    object->~T();
    pool_free(object);
  }
};

template <typename T>
using Owned = std::unique_ptr<T, PoolDeleter>;

template <typename T, typename... Arguments>
Owned<T> make_owned(Arguments&&... arguments) {
  return Owned<T>(create<T>(std::forward<Arguments>(arguments)...));
}

// The base of what a Ref points to. A copy starts without holders.
struct Shared {
  Shared() = default;
  Shared(const Shared&) {}
  Shared& operator=(const Shared&) { return *this; }

  int32_t references = 0;
};

// One of several holders. When the last lets go, the record's `close` runs if it has one; otherwise
// it is freed.
template <typename T>
class Ref {
 public:
  Ref() = default;
  Ref(std::nullptr_t) {}
  explicit Ref(T* record) : record_(record) {
    if (record_) ++record_->references;
  }
  Ref(const Ref& other) : Ref(other.record_) {}
  Ref(Ref&& other) noexcept : record_(std::exchange(other.record_, nullptr)) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(record_, other.record_);
    return *this;
  }
  ~Ref() {
    if (!record_ || --record_->references > 0) return;
    if constexpr (requires { record_->close(); }) {
      record_->close();
    } else {
      PoolDeleter()(record_);
    }
  }

  T* get() const { return record_; }
  T& operator*() const { return *record_; }
  T* operator->() const { return record_; }
  explicit operator bool() const { return record_ != nullptr; }

  // Copy on write.
  T& make_private() {
    if (record_->references > 1) *this = Ref(create<T>(*record_));
    return *record_;
  }

 private:
  T* record_ = nullptr;
};

template <typename T, typename... Arguments>
Ref<T> make_ref(Arguments&&... arguments) {
  return Ref<T>(create<T>(std::forward<Arguments>(arguments)...));
}

// Gives a variable a value for as long as it lives.
template <typename T>
class Setting {
 public:
  Setting(T& variable, T value) : variable_(variable), old_(std::exchange(variable, value)) {}
  ~Setting() { variable_ = old_; }
  Setting(const Setting&) = delete;

 private:
  T& variable_;
  T old_;
};

}  // namespace rip::plugin::trapper
