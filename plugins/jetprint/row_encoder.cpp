// PCL's methods of compressing a row. Each answers the end of what it has written.
#include "plugins/jetprint/row_encoder.h"

#include <algorithm>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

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

constexpr size_t kStretch = 64, kLongestReplacement = 8;

// A bit for each byte of a stretch: whether the rows differ there.
uint64_t differences(const uint8_t* row, const uint8_t* seed) {
  uint64_t same = 0;
#ifdef __SSE2__
#pragma GCC unroll 4
  for (size_t i = 0; i < kStretch; i += 16) {
    const __m128i equal =
        _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(row + i)),
                       _mm_loadu_si128(reinterpret_cast<const __m128i*>(seed + i)));
    same |= uint64_t(unsigned(_mm_movemask_epi8(equal))) << i;
  }
#else
  for (size_t i = 0; i < kStretch; ++i) same |= uint64_t{row[i] == seed[i]} << i;
#endif
  return ~same;
}

// Eight bytes are always copied; the next command overwrites those too many.
uint8_t* replace_few(const uint8_t* bytes, size_t count, size_t offset, uint8_t* out) {
  *out = uint8_t((count - 1) * 32 + offset);
  std::memcpy(out + 1, bytes, kLongestReplacement);
  return out + 1 + count;
}

uint8_t* replace(const uint8_t* bytes, size_t count, size_t offset, uint8_t* out) {
  const size_t first = std::min(count, kLongestReplacement);
  *out = uint8_t((first - 1) * 32 + std::min<size_t>(offset, 31));
  out = extend(offset, 31, out + 1);
  std::memcpy(out, bytes, kLongestReplacement);
  out += first;
  size_t done = first;
  for (; count - done > kLongestReplacement; done += kLongestReplacement) {
    out = replace_few(bytes + done, kLongestReplacement, 0, out);
  }
  return done < count ? replace_few(bytes + done, count - done, 0, out) : out;
}

// The bits of `edges` are in turn the first byte of a change and the first behind it. Of a change
// that goes on behind the stretch only whole commands are written, and the next stretch has the
// rest.
uint8_t* delta_row(const uint8_t* row, const uint8_t* seed, size_t size, uint8_t* out) {
  const uint8_t* done = row;  // behind the last byte that was replaced
  for (size_t start = 0; start < size;) {
    const uint8_t* stretch = row + start;
    const uint64_t bits = differences(stretch, seed + start);
    uint64_t edges = bits ^ bits << 1;
    start += kStretch;
    while (edges != 0) {
      const uint8_t* first = stretch + unsigned(__builtin_ctzll(edges));
      edges &= edges - 1;
      if (edges == 0) {
        const size_t count = size_t(stretch + kStretch - first), rest = count % kLongestReplacement;
        start -= rest;
        if (count == rest) break;
        out = replace(first, count - rest, size_t(first - done), out);
        done = first + count - rest;
        break;
      }
      const size_t offset = size_t(first - done);
      done = stretch + unsigned(__builtin_ctzll(edges));
      edges &= edges - 1;
      const size_t count = size_t(done - first);
      out = count <= kLongestReplacement && offset < 31 ? replace_few(first, count, offset, out)
                                                        : replace(first, count, offset, out);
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
