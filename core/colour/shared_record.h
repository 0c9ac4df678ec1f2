// Records in the colour pool that graphics states, chains and caches share.
#pragma once

#include <utility>

#include "memory/mm.h"

namespace rip {

class shared_record {
 public:
  shared_record() = default;
  shared_record(const shared_record&) = delete;
  shared_record& operator=(const shared_record&) = delete;
  virtual ~shared_record() = default;

  // Null when memory has run out, with VMerror pending.
  static void* operator new(size_t size) noexcept { return mm_alloc(mm_pool_color, size); }
  static void operator delete(void* block, size_t size) { mm_free(mm_pool_color, block, size); }

  void add_reference() { ++references_; }
  void release() {
    if (--references_ == 0) delete this;
  }
  bool is_shared() const { return references_ > 1; }

 private:
  uint32_t references_ = 0;
};

// One reference to a record. Who copies or drops it need not know the record's own type.
template <typename Record>
class Shared {
 public:
  Shared() = default;
  explicit Shared(Record* record) : record_(record) {
    if (record_) record_->add_reference();
  }
  Shared(const Shared& other) : record_(other.record_) {
    if (record_) record_->add_reference();
  }
  Shared& operator=(Shared other) {
    std::swap(record_, other.record_);
    return *this;
  }
  ~Shared() {
    if (record_) record_->release();
  }

  Record* get() const { return static_cast<Record*>(record_); }
  Record* operator->() const { return get(); }
  Record& operator*() const { return *get(); }
  explicit operator bool() const { return record_ != nullptr; }
  bool operator==(const Shared&) const = default;

 private:
  shared_record* record_ = nullptr;
};

}  // namespace rip
