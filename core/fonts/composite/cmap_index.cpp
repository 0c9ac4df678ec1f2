// Nearly all ranges differ only in their last byte, and so are intervals of codes: those are
// sorted. The few others are tried one by one. An index only tells where to look: the answer is
// always read from the CMap's own arrays.
#include "core/fonts/composite/cmap_index.h"

#include "core/fonts/kept_records.h"
#include "core/interp/errors.h"
#include "core/interp/vm.h"

namespace rip {

bool cmap_range::read(const ps_object& range, size_t elements) {
  if (!range.is_array() || range.length < elements) return false;
  const ps_object &first = range.array[0], &last = range.array[1];
  if (!first.is(PsType::string) || !last.is(PsType::string) || first.length != last.length) {
    return false;
  }
  *this = {first.string, last.string, first.length, range.array + 2};
  return true;
}

size_t cmap_range::matching(ByteSpan text) const {
  size_t i = 0;
  while (i < length && i < text.size() && low[i] <= text[i] && text[i] <= high[i]) ++i;
  return i;
}

namespace {

// In the high half the block's first element, in the low half the range: the lowest comes first.
using Place = uint32_t;
constexpr Place kNowhere = UINT32_MAX;

struct Interval {
  uint64_t low;  // with the code's length above it
  Place place;
  uint8_t high;   // the last byte
  uint8_t reach;  // the highest of this and the earlier ones with the same first bytes
};

struct Index {
  explicit Index(const ps_object& mappings) : mappings(mappings) {}

  ps_object mappings;
  GrowingArray<Interval, 1> intervals;
  GrowingArray<Place, 4> others;
  Index* next = nullptr;
};
KeptRecords<Index> indexes;

uint64_t key_of(const uint8_t* bytes, size_t length) {
  return uint64_t{length} << 32 | big_endian_number(bytes, length);
}

bool range_at(const ps_object& mappings, Place place, cmap_match& match) {
  const ps_object* block = mappings.array + (place >> 16);
  const size_t number = place & 0xffff;
  if (!block[0].is(PsType::integer) || !block[1].is(PsType::integer) || !block[2].is_array() ||
      number >= block[2].length || !match.range.read(block[2].array[number], 3)) {
    return raise_error(PsError::typecheck);
  }
  match.block = block;
  return true;
}

bool add_range(Index& index, Place place) {
  cmap_match match;
  if (!range_at(index.mappings, place, match)) return false;
  const cmap_range& range = match.range;
  if (range.length == 0 || range.length > cmap_code::kLongest) return true;  // no code is like it
  const size_t last = range.length - 1;
  if (!std::equal(range.low, range.low + last, range.high)) return index.others.push(place);
  return index.intervals.push({key_of(range.low, range.length), place, range.high[last], 0});
}

Index* make_index(const ps_object& mappings) {
  PoolPtr<Index> index = pool_new<Index>(mm_pool_temp, mappings);
  if (!index) return nullptr;
  for (Place first = 0; first + 3 <= mappings.length; first += 3) {
    const ps_object& ranges = mappings.array[first + 2];
    if (!ranges.is_array()) return raise_error(PsError::typecheck), nullptr;
    for (Place number = 0; number < ranges.length; ++number) {
      if (!add_range(*index, first << 16 | number)) return nullptr;
    }
  }
  std::ranges::sort(index->intervals, {}, &Interval::low);
  const Interval* before = nullptr;
  for (Interval& each : index->intervals) {
    bool same_start = before && before->low >> 8 == each.low >> 8;
    each.reach = same_start ? std::max(before->reach, each.high) : each.high;
    before = &each;
  }
  return indexes.add(std::move(index));
}

Place first_interval_with(const Index& index, const cmap_code& code) {
  const uint64_t key = key_of(code.bytes, code.length);
  const auto last_byte = static_cast<uint8_t>(key);
  Place first = kNowhere;
  const Interval* each = std::ranges::upper_bound(index.intervals, key, {}, &Interval::low);
  while (each != index.intervals.begin() && (--each)->low >> 8 == key >> 8 &&
         each->reach >= last_byte) {
    if (each->high >= last_byte) first = std::min(first, each->place);
  }
  return first;
}

bool forget_indexes(int level) {
  indexes.drop(
      [level](const Index& index) { return mm_vm_is_newer(level / 2, index.mappings.array); });
  return true;
}

}  // namespace

bool cmap_find_range(const ps_object& mappings, const cmap_code& code, cmap_match& match) {
  const Index* index = indexes.find([&](const Index& each) {
    return each.mappings.array == mappings.array && each.mappings.length == mappings.length;
  });
  if (!index && !(index = make_index(mappings))) return false;
  const Place interval = first_interval_with(*index, code);
  for (Place other : index->others) {
    if (other > interval) break;
    if (!range_at(mappings, other, match)) return false;
    if (match.range.has(code)) return true;
  }
  if (interval != kNowhere && !range_at(mappings, interval, match)) return false;
  if (interval == kNowhere || !match.range.has(code)) match.block = nullptr;
  return true;
}

bool cmap_indexes_purge(size_t kept) {
  return indexes.keep_only(kept);
}

void cmap_indexes_init() {
  indexes.forget();
  register_restore_hook(forget_indexes);
}

}  // namespace rip
