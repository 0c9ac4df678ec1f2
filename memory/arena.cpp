// Segments, the commit limit, and the spare pages that make a segment freed and taken again cheap.
#include "memory/arena.h"

#include <algorithm>
#include <cstdint>
#include <new>

#include "memory/poison.h"
#include "platform/address_space.h"

namespace rip {

void SegmentList::add(Segment* segment) {
  segment->previous = nullptr;
  segment->next = first;
  if (first) first->previous = segment;
  first = segment;
}

void SegmentList::remove(Segment* segment) {
  (segment->previous ? segment->previous->next : first) = segment->next;
  if (segment->next) segment->next->previous = segment->previous;
}

std::unique_ptr<Arena> Arena::create(size_t size) {
  const size_t unit = std::max(kPage, platform::page_size());
  if (size == 0 || size > SIZE_MAX / 2) return nullptr;
  size = (size + unit - 1) / unit * unit;
  // The page table lies in front.
  const size_t table = (size / kPage * sizeof(Segment*) + unit - 1) / unit * unit;
  void* memory;
  if (platform::reserve_address_space(table + size, memory) != platform::Error::none) {
    return nullptr;
  }
  if (platform::commit_pages(memory, table) != platform::Error::none) {
    platform::release_address_space(memory, table + size);
    return nullptr;
  }
  return std::unique_ptr<Arena>(
      new Arena(static_cast<char*>(memory) + table, size, static_cast<Segment**>(memory)));
}

Arena::Arena(char* base, size_t size, Segment** pages)
    : base_(base),
      size_(size),
      pages_(pages),
      nodes_(control_),
      free_(nodes_),
      spare_(nodes_),
      resting_(nodes_),
      low_reach_(base),
      high_reach_(base + size) {
  free_.insert(base_, base_ + size_);
}

Arena::~Arena() {
  // Whoever gets these addresses next may use them. Unpoisoning all would touch a shadow of an
  // eighth of the arena.
  unpoison(base_, static_cast<size_t>(low_reach_ - base_));
  unpoison(high_reach_, static_cast<size_t>(base_ + size_ - high_reach_));
  char* start = reinterpret_cast<char*>(pages_);
  platform::release_address_space(start, static_cast<size_t>(base_ - start) + size_);
}

// Commits what is not spare of a range that has just left `free_`, and answers how far it came.
char* Arena::commit(char* base, char* limit) {
  while (base < limit) {
    const AddressRange spare = spare_.at_or_after(base);
    char* spare_base = spare ? std::clamp(spare.base, base, limit) : limit;
    char* spare_limit = spare ? std::min(spare.limit, limit) : limit;
    if (base < spare_base) {
      const size_t size = static_cast<size_t>(spare_base - base);
      if (committed() + size > commit_limit_ && this->spare() != 0) {
        purge_spare();
        continue;
      }
      if (platform::commit_pages(base, size) != platform::Error::none) return base;
      committed_ += size;
    }
    if (spare_base < spare_limit) spare_.remove(spare_base, spare_limit);
    base = spare_limit;
  }
  return base;
}

Segment* Arena::new_segment() {
  Segment* segment = segment_records_;
  if (!segment) return static_cast<Segment*>(control_.take(sizeof(Segment)));
  segment_records_ = segment->next;
  return segment;
}

char* Arena::take(size_t size, bool high) {
  char* base = high ? free_.take_highest(size) : free_.take_lowest(size, false);
  if (base || resting_.total() == 0) return base;
  end_rest();
  return take(size, high);
}

void Arena::end_rest() {
  for (AddressRange range = resting_.at_or_after(base_); range;
       range = resting_.at_or_after(range.limit)) {
    free_.insert(range.base, range.limit);
  }
  resting_.clear();
}

Segment* Arena::allocate(size_t size, bool high, const void* owner) {
  if (size == 0 || size > size_) return nullptr;
  size = round_to_pages(size);
  if (committed() - spare() + size > commit_limit_) return nullptr;
  char* base = take(size, high);
  if (!base) return nullptr;
  char* reached = commit(base, base + size);
  Segment* segment = reached == base + size ? new_segment() : nullptr;
  if (!segment) {
    free_.insert(base, base + size);
    make_spare(base, reached);
    return nullptr;
  }
  *segment = {base, base + size, owner, nullptr, nullptr, base, -1, 0};
  low_reach_ = high ? low_reach_ : std::max(low_reach_, base + size);
  high_reach_ = high ? std::min(high_reach_, base) : high_reach_;
  poison(base, size);
  std::fill_n(&pages_[static_cast<size_t>(base - base_) / kPage], size / kPage, segment);
  return segment;
}

void Arena::free(Segment* segment) {
  char* base = segment->base;
  char* limit = segment->limit;
  const size_t size = segment->size();
  std::fill_n(&pages_[static_cast<size_t>(base - base_) / kPage], size / kPage, nullptr);
  segment->next = segment_records_;
  segment_records_ = segment;
  poison(base, size);
  if (kResting > 0) {
    if (resting_.total() + size > kResting) end_rest();
    resting_.insert(base, limit);
    platform::decommit_pages(base, size);
    committed_ -= size;
    return;
  }
  free_.insert(base, limit);
  make_spare(base, limit);
  if (spare() > spare_limit_) purge_spare();
}

void Arena::make_spare(char* base, char* limit) {
  if (base == limit || spare_.insert(base, limit)) return;
  platform::decommit_pages(base, static_cast<size_t>(limit - base));
  committed_ -= static_cast<size_t>(limit - base);
}

void Arena::purge_spare() {
  for (AddressRange range = spare_.at_or_after(base_); range;
       range = spare_.at_or_after(range.limit)) {
    platform::decommit_pages(range.base, range.size());
  }
  committed_ -= spare();
  spare_.clear();
}

bool Arena::set_commit_limit(size_t limit) {
  if (limit < committed() - spare()) return false;
  if (limit < committed()) purge_spare();
  commit_limit_ = limit;
  return true;
}

void Arena::set_spare_limit(size_t limit) {
  spare_limit_ = limit;
  if (spare() > limit) purge_spare();
}

}  // namespace rip
