// Lists whose links lie in the records that they hold, so that adding to one never fails.
#pragma once

namespace rip {

template <typename T>
struct Links {
  T* next = nullptr;
  T* previous = nullptr;
};

template <typename T, Links<T> T::*kLinks>
class Chain {
 public:
  T* first() const { return first_; }
  T* last() const { return last_; }

  void add_first(T* record) {
    record->*kLinks = {first_, nullptr};
    (first_ ? (first_->*kLinks).previous : last_) = record;
    first_ = record;
  }
  void add_last(T* record) {
    record->*kLinks = {nullptr, last_};
    (last_ ? (last_->*kLinks).next : first_) = record;
    last_ = record;
  }
  void remove(T* record) {
    const auto [next, previous] = record->*kLinks;
    (previous ? (previous->*kLinks).next : first_) = next;
    (next ? (next->*kLinks).previous : last_) = previous;
  }

  // Knows the next record beforehand, so that a loop may remove the one that it stands on.
  class Iterator {
   public:
    explicit Iterator(T* record) : record_(record), next_(after(record)) {}
    T& operator*() const { return *record_; }
    void operator++() { *this = Iterator(next_); }
    bool operator!=(const Iterator& other) const { return record_ != other.record_; }

   private:
    static T* after(T* record) { return record ? (record->*kLinks).next : nullptr; }
    T* record_;
    T* next_;
  };
  Iterator begin() const { return Iterator(first_); }
  Iterator end() const { return Iterator(nullptr); }

 private:
  T* first_ = nullptr;
  T* last_ = nullptr;
};

}  // namespace rip
