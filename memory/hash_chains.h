// A hash table of records that others own and that carry their own link. It grows as it fills;
// without memory its chains just get longer.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>
#include <utility>

#include "memory/mm.h"

namespace rip {

// The table goes by the high bits.
inline uint32_t hash_mix(uint32_t hash, uint64_t value) {
  return (std::rotl(hash, 13) ^ static_cast<uint32_t>(value ^ (value >> 32))) * 0x9E3779B1u;
}

// Its memory goes with the pool; assigning a new table forgets it.
template <typename Record, Record* Record::*kLink, uint32_t (*hash_of)(const Record&)>
class HashChains {
 public:
  explicit HashChains(mm_pool* pool = nullptr) : pool_(pool) {}

  // The first of those with this hash that `wanted` picks, or null.
  template <typename Wanted>
  Record* find(uint32_t hash, Wanted&& wanted) {
    Record* record = chain(hash);
    while (record && !wanted(*record)) record = record->*kLink;
    return record;
  }

  void add(Record& record) {
    link(record);
    if (++count_ % size() == 0 && count_ >= 2 * size()) grow();
  }

  // One that is in it, and still has the hash that it was added with.
  void remove(Record& record) {
    Record** place = &chain(hash_of(record));
    while (*place != &record) place = &((*place)->*kLink);
    *place = record.*kLink;
    --count_;
  }

 private:
  size_t size() const { return size_t{1} << (32 - shift_); }
  Record*& chain(uint32_t hash) { return (grown_ ? grown_ : first_)[hash >> shift_]; }
  void link(Record& record) { record.*kLink = std::exchange(chain(hash_of(record)), &record); }

  void grow() {
    const size_t before = size();
    LowMemoryMode optional(kNoVMerror | kPurgeActions);
    auto** larger = static_cast<Record**>(mm_alloc(pool_, 4 * before * sizeof(Record*)));
    if (!larger) return;
    std::fill_n(larger, 4 * before, nullptr);
    Record** old = std::exchange(grown_, larger);
    shift_ -= 2;
    for (Record* record : std::span(old ? old : first_, before)) {
      while (record) link(*std::exchange(record, record->*kLink));
    }
    if (old) mm_free(pool_, old, before * sizeof(Record*));
  }

  mm_pool* pool_;
  Record* first_[256] = {};
  Record** grown_ = nullptr;
  int shift_ = 24;
  size_t count_ = 0;
};

}  // namespace rip
