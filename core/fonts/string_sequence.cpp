// Finding bytes in an array of strings.
#include "core/fonts/string_sequence.h"

#include <algorithm>

#include "core/interp/errors.h"

namespace rip {

// Presents the data of several strings as one run of bytes with 64-bit offsets. open() has index()
// build starts_, and read() looks up there which strings a range touches, answering with a view
// into one string or a copy joined from several. Since strings can be exchanged after indexing,
// read() compares those it needs with the index first and rebuilds it when they differ.
std::span<const ps_object> StringSequence::elements() const {
  if (strings_.is_array()) return {strings_.array, strings_.length};
  return {&strings_, 1};
}

size_t StringSequence::data_length(const ps_object& string) const {
  // Clearing the lowest bit turns 65533 into 65532 and leaves an even length alone.
  return padding_ == Padding::odd_strings ? string.length & ~1u : string.length;
}

bool StringSequence::index() {
  auto is_string = [](const ps_object& element) { return element.is(PsType::string); };
  if (!std::ranges::all_of(elements(), is_string)) return raise_error(PsError::invalidfont);
  // The extra entry is the end of the data; an empty array still gets its 0, so size() works.
  if (!starts_.resize(elements().size() + 1)) return false;
  uint64_t* start = starts_.data();
  *start = 0;
  for (const ps_object& string : elements()) {
    start[1] = start[0] + data_length(string);
    ++start;
  }
  return true;
}

bool StringSequence::open(const ps_object& strings, Padding padding) {
  strings_ = strings;
  padding_ = padding;
  return index();
}

bool StringSequence::is_as_indexed(size_t element) const {
  const ps_object& string = elements()[element];
  return string.is(PsType::string) &&
         data_length(string) == starts_[element + 1] - starts_[element];
}

size_t StringSequence::element_at(uint64_t offset) const {
  // Empty strings are passed over: with starts 0, 10, 10, 25, offset 10 belongs to element 2.
  const uint64_t* behind = std::upper_bound(starts_.begin(), starts_.end(), offset);
  return static_cast<size_t>(behind - starts_.begin()) - 1;
}

bool StringSequence::read(uint64_t offset, size_t count, Fragment& fragment) {
  fragment.bytes = {};
  if (count == 0) return true;
  // Longer strings may have been put in since, so a range past the end gets one fresh index before
  // it is refused.
  if (offset + count > size() && (!index() || offset + count > size())) return false;
  size_t first = element_at(offset);
  size_t last = offset + count <= starts_[first + 1] ? first : element_at(offset + count - 1);
  for (size_t i = first; i <= last; ++i) {
    // The new index matches the strings, so the second call doesn't come back here.
    if (!is_as_indexed(i)) return index() && read(offset, count, fragment);
  }
  if (first == last) {
    fragment.bytes = {elements()[first].string + (offset - starts_[first]), count};
    return true;
  }
  uint8_t* copy = fragment.make_copy(count);
  if (!copy) return false;
  for (size_t i = first; i <= last; ++i) {
    // With starts 0, 10, 25, a read of 5 bytes at 8 copies 8 to 10 from the first string and 10 to
    // 13 from the second.
    uint64_t from = std::max(offset, starts_[i]), to = std::min(offset + count, starts_[i + 1]);
    copy = std::copy_n(elements()[i].string + (from - starts_[i]), to - from, copy);
  }
  return true;
}

bool StringSequence::discarded_by_restore(int level) const {
  auto is_newer = [level](const ps_object& object) {
    return object.is_composite() && mm_vm_is_newer(level / 2, object.pointer);
  };
  return is_newer(strings_) || std::ranges::any_of(elements(), is_newer);
}

}  // namespace rip
