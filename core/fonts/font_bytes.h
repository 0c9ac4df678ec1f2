// The bytes of font files: numbers with the high byte first, and pieces that may have been copied.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>

#include "memory/growing_array.h"

namespace rip {

using ByteSpan = std::span<const uint8_t>;

inline std::string_view as_text(ByteSpan bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Up to four bytes.
inline uint32_t big_endian_number(const uint8_t* bytes, size_t count) {
  uint32_t value = 0;
  for (size_t i = 0; i < count; ++i) value = value << 8 | bytes[i];
  return value;
}

// What lies beyond the end reads as 0 and spoils the reader, so that a run of fields is checked
// once.
class ByteReader {
 public:
  explicit ByteReader(ByteSpan bytes, size_t offset = 0)
      : next_(bytes.data()), end_(next_ + bytes.size()) {
    skip(offset);
  }

  bool sound() const { return sound_; }
  size_t left() const { return static_cast<size_t>(end_ - next_); }

  ByteSpan take(size_t count) {
    if (count > left()) {
      sound_ = false;
      next_ = end_;
      return {};
    }
    next_ += count;
    return {next_ - count, count};
  }
  void skip(size_t count) { take(count); }
  uint32_t number(size_t count) {
    return take(count).empty() ? 0 : big_endian_number(next_ - count, count);
  }
  uint8_t u8() { return static_cast<uint8_t>(number(1)); }
  uint16_t u16() { return static_cast<uint16_t>(number(2)); }
  uint32_t u32() { return number(4); }
  int8_t s8() { return static_cast<int8_t>(number(1)); }
  int16_t s16() { return static_cast<int16_t>(number(2)); }
  int32_t s32() { return static_cast<int32_t>(number(4)); }

 private:
  const uint8_t* next_;
  const uint8_t* end_;
  bool sound_ = true;
};

// A piece of a font. It is read where it lies when it is in one piece there and stays; otherwise
// it is the fragment's own copy.
struct Fragment {
  ByteSpan bytes;
  GrowingArray<uint8_t, 200> copy;

  // Room for a copy, which `bytes` then stands for. Null after VMerror.
  [[nodiscard]] uint8_t* make_copy(size_t count) {
    if (!copy.resize(count)) return nullptr;
    bytes = {copy.data(), count};
    return copy.data();
  }
  [[nodiscard]] bool take_copy(ByteSpan original) {
    uint8_t* room = make_copy(original.size());
    if (room) std::ranges::copy(original, room);
    return room;
  }
};

}  // namespace rip
