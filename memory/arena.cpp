// Segments, the commit limit, and the spare pages that make a segment freed and taken again cheap.
#include "memory/arena.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <new>

#include "memory/poison.h"
#include "memory/sweep_group.h"
#include "platform/address_space.h"
#include "platform/clock.h"

namespace rip {

// Hands out segments of whole pages from one reserved block or from borrowed ones, and commits
// memory for them within a limit. `allocate` takes a range from `free_`, commits what isn't spare
// and enters the segment in the block's page table; `free` clears the entries and lets the range
// rest or returns it to `free_`. Ranges in `spare_` are free but still count as committed, so
// using them again costs no system call. A separate small history tells which zones have moved
// since a given epoch.
void LocationHistory::age(ZoneSet moved) {
  // The slot of the epoch that ends starts empty, then collects this move and later ones like all
  // the others.
  since[epoch++ % since.size()] = 0;
  for (ZoneSet& zones : since) zones |= moved;
  prehistory |= moved;
}

ZoneSet LocationHistory::moved_since(size_t then) const {
  if (then == epoch) return 0;
  // With 4 slots and `epoch` at 6, the slots cover epochs 2 to 5. For epoch 1 the answer is
  // `prehistory`, which has every move so far and may thus name too many zones, but not too few.
  return epoch - then <= since.size() ? since[then % since.size()] : prehistory;
}

// ---------------------------------------------------------------- blocks

// This and the next answer an empty block when they fail.
Arena::Block Arena::reserve_block(size_t size) {
  const size_t unit = std::max(kPage, platform::page_size());
  if (size == 0 || size > SIZE_MAX / 2) return {};
  size = (size + unit - 1) / unit * unit;
  // One pointer for each page, rounded up to whole units so that the block behind the table starts
  // on a unit too.
  const size_t table = (size / kPage * sizeof(Segment*) + unit - 1) / unit * unit;
  void* memory;
  if (platform::reserve_address_space(table + size, memory) != platform::Error::none) return {};
  if (platform::commit_pages(memory, table) != platform::Error::none) {
    platform::release_address_space(memory, table + size);
    return {};
  }
  return {static_cast<char*>(memory) + table, size, static_cast<Segment**>(memory)};
}

Arena::Block Arena::borrow_block(void* base, size_t size) {
  if (!std::align(alignof(Segment*), kPage, base, size)) return {};
  // Counted before the table takes its share, so the table has some entries more than the block
  // has pages.
  const size_t count = size / kPage;
  auto** table = static_cast<Segment**>(base);
  base = table + count;
  size -= count * sizeof(Segment*);
  if (!std::align(kPage, kPage, base, size)) return {};
  // Borrowed memory may hold anything, and `segment_from` takes an entry that isn't null for a
  // segment.
  std::fill_n(table, count, nullptr);
  return {static_cast<char*>(base), size / kPage * kPage, table};
}

std::unique_ptr<Arena> Arena::create(size_t size, void* base) {
  const Block block = base ? borrow_block(base, size) : reserve_block(size);
  return std::unique_ptr<Arena>(block.size ? new Arena(block, base != nullptr) : nullptr);
}

Arena::Arena(const Block& block, bool borrowed)
    : nodes(control_, sizeof(FreeRange)),
      groups(control_, sizeof(SweepGroup)),
      messages(*this, control_),
      first_(block),
      blocks_{block},
      borrowed_(borrowed),
      size_(block.size),
      zone_shift_(static_cast<int>(std::bit_width(block.size / 32)) - 1),
      segment_records_(control_, sizeof(Segment)),
      free_(nodes),
      spare_(nodes),
      resting_(nodes),
      low_reach_(block.base),
      high_reach_(block.base + block.size) {
  free_.insert(block.base, block.base + block.size);
}

bool Arena::add_block(void* base, size_t size) {
  const Block block = borrowed_ ? borrow_block(base, size) : Block{};
  // The insertion can fail, so it comes before the block is entered and counted.
  if (!block.size || !free_.insert(block.base, block.base + block.size)) return false;
  // Kept in ascending order, since `segment_from` walks the blocks upwards and would otherwise
  // miss a lower one.
  blocks_.insert(std::ranges::upper_bound(blocks_, block.base, {}, &Block::base), block);
  size_ += block.size;
  return true;
}

// Whoever gets these addresses next may use them.
Arena::~Arena() {
  if (borrowed_) {
    for (const Block& block : blocks_) unpoison(block.base, block.size);
    return;
  }
  // Unpoisoning all would touch a shadow of an eighth of the arena.
  unpoison(first_.base, first_.offset(low_reach_));
  // Low segments end by `low_reach_` and high ones start from `high_reach_`. What lies between was
  // never handed out, so never poisoned.
  unpoison(high_reach_, size_ - first_.offset(high_reach_));
  char* start = reinterpret_cast<char*>(first_.pages);
  platform::release_address_space(start, static_cast<size_t>(first_.base - start) + size_);
}

const Arena::Block* Arena::block_of(const void* address) const {
  for (const Block& block : blocks_) {
    if (block.holds(address)) return &block;
  }
  return nullptr;
}

// ---------------------------------------------------------------- segments

void Arena::set_pages(const Segment& segment, Segment* entry) {
  // Each borrowed block has its table in front, so free ranges of two blocks don't touch and a
  // segment lies within one block.
  std::fill_n(block_of(segment.base)->page_of(segment.base), segment.size() / kPage, entry);
}

Segment* Arena::segment_from(const char* address) const {
  for (const Block& block : blocks_) {
    for (address = std::max<const char*>(address, block.base); block.holds(address);) {
      if (Segment* segment = *block.page_of(address)) return segment;
      const char* behind = address + kPage;
      // Jumps over a whole unused range instead of reading the entry of each of its pages.
      for (const FreeRanges* unused : {&free_, &resting_}) {
        const AddressRange range = unused->at_or_after(address);
        if (range && range.base <= address) behind = range.limit;
      }
      address = behind;
    }
  }
  return nullptr;
}

// Commits what is not spare of a range that has just left `free_`, and answers how far it came.
char* Arena::commit(char* base, char* limit) {
  // Takes turns between gaps and spare parts. For pages 0 to 10 with 4 to 6 spare, it commits 0 to
  // 4, takes 4 to 6 out of `spare_`, and commits 6 to 10.
  while (base < limit) {
    const AddressRange spare = spare_.at_or_after(base);
    char* spare_base = spare ? std::clamp(spare.base, base, limit) : limit;
    char* spare_limit = spare ? std::min(spare.limit, limit) : limit;
    if (base < spare_base) {
      const size_t size = static_cast<size_t>(spare_base - base);
      // `allocate` has checked that the size fits once nothing is spare. The purge may also take
      // spare pages of this very range, so the search starts again.
      if (committed() + size > commit_limit_ && this->spare() != 0) {
        purge_spare();
        continue;
      }
      if (!borrowed_ &&
          (!machine_has(size) || platform::commit_pages(base, size) != platform::Error::none)) {
        return base;
      }
      committed_ += size;
    }
    if (spare_base < spare_limit) spare_.remove(spare_base, spare_limit);
    base = spare_limit;
  }
  return base;
}

// The limit says what the RIP may take of the machine, but other programs take their part as well.
// Pages can be committed beyond what is left, and the system then ends the process that fills them.
bool Arena::machine_has(size_t size) {
  constexpr size_t kLeft = 0xC000000;  // for what lies outside the arena, and is filled meanwhile
  const size_t wanted = committed_ + size;
  // Saves asking the system at each commit: up to this mark an earlier look still holds.
  if (wanted <= next_look_) return true;
  const int64_t now = platform::monotonic_microseconds();
  // For 50 milliseconds after a refusal, requests that reach as far are refused without another
  // look.
  if (wanted >= refused_ && now < refused_until_) return false;
  const size_t left = platform::memory_left();
  // The first test keeps the subtraction from wrapping. With 200 MiB left and 192 kept back, at
  // most 8 can be committed.
  if (left < kLeft || left - kLeft < size) {
    refused_ = wanted;
    refused_until_ = now + 50000;
    return false;
  }
  refused_ = SIZE_MAX;
  next_look_ = wanted + kBetweenLooks;
  return true;
}

bool Arena::is_crowded_out() const {
  // True for up to 1.05 seconds after a refusal, and only while the arena itself has less than
  // half of the memory limit.
  return refused_ != SIZE_MAX && platform::monotonic_microseconds() < refused_until_ + 1000000 &&
         committed_ < platform::memory_limit() / 2;
}

void Arena::decommit(char* base, size_t size) {
  if (!borrowed_) platform::decommit_pages(base, size);
  committed_ -= size;
  // Lowers the mark along with the committed size, so that growing again leads to a new look. It
  // is not put below kFirstLook, nor raised beyond that by giving memory back.
  next_look_ = std::clamp(committed_ + kBetweenLooks, kFirstLook, std::max(next_look_, kFirstLook));
}

char* Arena::take(size_t size, bool high) {
  char* base = high ? free_.take_highest(size, true) : free_.take_lowest(size, false);
  if (base || resting_.total() == 0) return base;
  // Resting ranges are used only when nothing else fits. Nothing rests afterwards, so the second
  // call can't come here again.
  end_rest();
  return take(size, high);
}

void Arena::end_rest() {
  for (AddressRange range = resting_.at_or_after(nullptr); range;
       range = resting_.at_or_after(range.limit)) {
    free_.insert(range.base, range.limit);
  }
  resting_.clear();
}

Segment* Arena::allocate(size_t size, bool high, Pool* owner) {
  if (size == 0 || size > size_) return nullptr;
  size = round_to_pages(size);
  // Spare pages don't count, as they can be reused or purged. With a limit of 100, 90 committed
  // and 30 of them spare, a size of 40 still fits.
  if (committed() - spare() + size > commit_limit_) return nullptr;
  char* base = take(size, high);
  if (!base) return nullptr;
  char* reached = commit(base, base + size);
  void* record = reached == base + size ? segment_records_.allocate() : nullptr;
  if (!record) {
    // The whole range is free again, but only the part up to `reached` was committed and can
    // become spare.
    free_.insert(base, base + size);
    make_spare(base, reached);
    return nullptr;
  }
  auto* segment = new (record) Segment{base, base + size, owner};
  low_reach_ = high ? low_reach_ : std::max(low_reach_, base + size);
  high_reach_ = high ? std::min(high_reach_, base) : high_reach_;
  poison(base, size);
  set_pages(*segment, segment);
  return segment;
}

void Arena::free(Segment* segment) {
  // Copied first, because the record is gone before the range is given back.
  char* base = segment->base;
  char* limit = segment->limit;
  const size_t size = segment->size();
  set_pages(*segment, nullptr);
  segment_records_.free(segment);
  poison(base, size);
  if (kResting > 0) {
    // Earlier ranges leave first, so the new one rests even if it alone exceeds kResting. Its
    // memory is given back at once; only the addresses are withheld.
    if (resting_.total() + size > kResting) end_rest();
    resting_.insert(base, limit);
    return decommit(base, size);
  }
  free_.insert(base, limit);
  make_spare(base, limit);
  if (spare() > spare_limit_) purge_spare();
}

void Arena::make_spare(char* base, char* limit) {
  // Borrowed ranges don't become spare, and neither does one whose insertion fails: both leave the
  // committed count right away.
  if (base == limit || (!borrowed_ && spare_.insert(base, limit))) return;
  decommit(base, static_cast<size_t>(limit - base));
}

void Arena::purge_spare() {
  for (AddressRange range = spare_.at_or_after(nullptr); range;
       range = spare_.at_or_after(range.limit)) {
    decommit(range.base, range.size());
  }
  spare_.clear();
}

bool Arena::set_commit_limit(size_t limit) {
  // With 90 committed and 30 spare, a limit of 60 is accepted after a purge, and one of 50 is
  // refused.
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
