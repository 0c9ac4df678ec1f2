// PCL's methods of compressing a row. Each answers the end of what it has written.
#include "plugins/jetprint/row_encoder.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace rip::plugin::jetprint {
namespace {

size_t run_at(const uint8_t* row, size_t at, size_t end) {
  size_t next = at + 1;
  while (next < end && row[next] == row[at]) ++next;
  return next - at;
}

uint8_t* run_length(const uint8_t* row, size_t size, uint8_t* out) {
  for (size_t at = 0; at < size;) {
    const size_t run = run_at(row, at, std::min(size, at + 256));
    *out++ = uint8_t(run - 1);
    *out++ = row[at];
    at += run;
  }
  return out;
}

// Up to the next three equal bytes: a pair among others costs more as a run.
size_t literal_at(const uint8_t* row, size_t at, size_t end) {
  size_t next = at + 1;
  while (next < end && run_at(row, next, std::min(end, next + 3)) < 3) ++next;
  return next - at;
}

uint8_t* packbits(const uint8_t* row, size_t size, uint8_t* out) {
  for (size_t at = 0; at < size;) {
    const size_t end = std::min(size, at + 128);
    size_t count = run_at(row, at, end);
    if (count > 1) {
      *out++ = uint8_t(257 - count);
      *out++ = row[at];
    } else {
      count = literal_at(row, at, end);
      *out++ = uint8_t(count - 1);
      out = std::copy_n(row + at, count, out);
    }
    at += count;
  }
  return out;
}

// What a field of a command byte has no room for follows in bytes, the last of them below 255.
uint8_t* extend(size_t value, size_t field_limit, uint8_t* out) {
  if (value < field_limit) return out;
  for (value -= field_limit; value >= 255; value -= 255) *out++ = 255;
  *out++ = uint8_t(value);
  return out;
}

uint64_t word_at(const uint8_t* bytes) {
  static_assert(std::endian::native == std::endian::little);
  uint64_t word;
  std::memcpy(&word, bytes, sizeof word);
  return word;
}

// A bit for each of 64 bytes: whether the rows differ there.
uint64_t differences(const uint8_t* row, const uint8_t* seed) {
  constexpr uint64_t kLowBits = 0x7f7f7f7f7f7f7f7f, kGather = 0x0002040810204081;
  uint64_t bits = 0;
#pragma GCC unroll 8
  for (int i = 0; i < 64; i += 8) {
    const uint64_t change = word_at(row + i) ^ word_at(seed + i);
    const uint64_t tops = (((change & kLowBits) + kLowBits) | change) & ~kLowBits;
    bits |= (tops * kGather >> 56) << i;
  }
  return bits;
}

// A command replaces up to eight bytes, so one that begins in a stretch of 56 ends within the 64
// bits. Eight bytes are always copied, and the next command overwrites those too many.
uint8_t* delta_row(const uint8_t* row, const uint8_t* seed, size_t size, uint8_t* out) {
  constexpr size_t kStretch = 56;
  size_t done = 0;  // behind the last byte that was replaced
  for (size_t start = 0; start < size; start = std::max(start + kStretch, done)) {
    uint64_t bits = differences(row + start, seed + start);
    while (bits << (64 - kStretch) != 0) {
      const unsigned first = unsigned(std::countr_zero(bits));
      const unsigned count = unsigned(std::countr_zero(~(bits >> first) | 256));
      const size_t offset = start + first - done;
      if (offset < 31) [[likely]] {
        *out++ = uint8_t((count - 1) << 5 | offset);
      } else {
        *out++ = uint8_t((count - 1) << 5 | 31);
        out = extend(offset, 31, out);
      }
      std::memcpy(out, row + start + first, 8);
      out += count;
      done = start + first + count;
      bits &= ~uint64_t{0} << (first + count);
    }
  }
  return out;
}

uint8_t* replacement_delta_row(const uint8_t* row, const uint8_t* seed, size_t size, uint8_t* out) {
  for (size_t done = 0, at = 0, changed_end = 0; at < size; done = at) {
    while (at < size && row[at] == seed[at]) ++at;
    if (at == size) break;
    changed_end = std::max(changed_end, at);
    while (changed_end < size && row[changed_end] != seed[changed_end]) ++changed_end;
    const size_t offset = at - done;
    size_t count = run_at(row, at, changed_end);
    if (count > 1) {
      *out++ = uint8_t(128 | std::min<size_t>(offset, 3) << 5 | std::min<size_t>(count - 2, 31));
      out = extend(count - 2, 31, extend(offset, 3, out));
      *out++ = row[at];
    } else {
      count = literal_at(row, at, changed_end);
      *out++ = uint8_t(std::min<size_t>(offset, 15) << 3 | std::min<size_t>(count - 1, 7));
      out = std::copy_n(row + at, count, extend(count - 1, 7, extend(offset, 15, out)));
    }
    at += count;
  }
  return out;
}

}  // namespace

size_t encode_row(Compression method, const uint8_t* row, const uint8_t* seed, size_t size,
                  uint8_t* out) {
  switch (method) {
    case Compression::run_length:
      return size_t(run_length(row, size, out) - out);
    case Compression::packbits:
      return size_t(packbits(row, size, out) - out);
    case Compression::delta_row:
      return size_t(delta_row(row, seed, size, out) - out);
    case Compression::replacement_delta_row:
      return size_t(replacement_delta_row(row, seed, size, out) - out);
    default:
      return size_t(std::copy_n(row, size, out) - out);
  }
}

}  // namespace rip::plugin::jetprint
