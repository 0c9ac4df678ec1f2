// A piece of a few bytes is followed down all lines, so that its sums stay in a register.
#include "core/pagedev/buffers/column_sums.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace rip {
namespace {

// From byte `x` on. Loops of a fixed length are what the compiler does for all bytes at once.
template <typename Sum, typename Value>
void add_columns(const LineBlock& block, size_t x, Value value, uint32_t* sums) {
  // `Sum` has to hold a whole column. With kMostLines lines that is 31 * 255 = 7905 for values, in
  // 16 bits, and 31 * 8 = 248 for bits, in 8.
  constexpr size_t kPiece = 16;
  for (; x + kPiece <= block.bytes; x += kPiece) {
    Sum piece[kPiece] = {};
    for (size_t y = 0; y < block.lines; ++y) {
      const uint8_t* line = block.first + y * block.step + x;
      for (size_t i = 0; i < kPiece; ++i) piece[i] = Sum(piece[i] + value(line[i]));
    }
    for (size_t i = 0; i < kPiece; ++i) sums[x + i] += piece[i];
  }
  // At most 15 bytes are left here, and they go straight into the 32-bit sums.
  for (; x < block.bytes; ++x) {
    for (size_t y = 0; y < block.lines; ++y) sums[x] += value(block.first[y * block.step + x]);
  }
}

// Counts in pairs of bits, then in halves, then in the whole byte: B7 becomes 66, then 33, and at
// last 6.
uint8_t bits_in(uint8_t byte) {
  const auto pairs = uint8_t(byte - (byte >> 1 & 0x55));
  const auto halves = uint8_t((pairs & 0x33) + (pairs >> 2 & 0x33));
  return uint8_t(halves + (halves >> 4)) & 15;
}

#ifdef __x86_64__
constexpr size_t kWidePiece = 32;

[[gnu::target("avx2")]] __m256i load(const void* from) {
  return _mm256_loadu_si256(static_cast<const __m256i*>(from));
}

[[gnu::target("avx2")]] void add_eight(__m256i more, uint32_t* sums) {
  _mm256_storeu_si256(reinterpret_cast<__m256i*>(sums), _mm256_add_epi32(load(sums), more));
}

// Widens each half of the register by itself, so that the sums stay in the order of the columns.
[[gnu::target("avx2")]] void add_sixteen(__m256i more, uint32_t* sums) {
  add_eight(_mm256_cvtepu16_epi32(_mm256_castsi256_si128(more)), sums);
  add_eight(_mm256_cvtepu16_epi32(_mm256_extracti128_si256(more, 1)), sums + 8);
}

// Both answer how far they came.
[[gnu::target("avx2")]] size_t add_wide_values(const LineBlock block, uint32_t* sums) {
  size_t x = 0;
  for (; x + kWidePiece <= block.bytes; x += kWidePiece) {
    __m256i left = {}, right = {};
    for (size_t y = 0; y < block.lines; ++y) {
      const auto* line = reinterpret_cast<const __m128i*>(block.first + y * block.step + x);
      left = _mm256_add_epi16(left, _mm256_cvtepu8_epi16(_mm_loadu_si128(line)));
      right = _mm256_add_epi16(right, _mm256_cvtepu8_epi16(_mm_loadu_si128(line + 1)));
    }
    add_sixteen(left, sums + x);
    add_sixteen(right, sums + x + 16);
  }
  return x;
}

// The bits of each half of a byte are looked up in a register.
[[gnu::target("avx2")]] size_t add_wide_bits(const LineBlock block, uint8_t mask, uint32_t* sums) {
  // The table stands in both halves of the register, because the shuffle looks up within each half
  // only. Entry 11, which is 1011 in bits, holds 3.
  const __m256i counts =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3, 4));
  // The mask is split as the bytes are: F0 gives 0 and 15, so only the upper four bits count.
  const __m256i low = _mm256_set1_epi8(char(mask & 15)), high = _mm256_set1_epi8(char(mask >> 4));
  size_t x = 0;
  for (; x + kWidePiece <= block.bytes; x += kWidePiece) {
    __m256i lows = {}, highs = {};
    for (size_t y = 0; y < block.lines; ++y) {
      const __m256i bytes = load(block.first + y * block.step + x);
      lows = _mm256_add_epi8(lows, _mm256_shuffle_epi8(counts, bytes & low));
      // There is no shift for single bytes, so this one brings in bits of the neighbouring byte;
      // `high` is at most 15 and removes them before the lookup.
      highs =
          _mm256_add_epi8(highs, _mm256_shuffle_epi8(counts, _mm256_srli_epi16(bytes, 4) & high));
    }
    // Each part is at most 31 * 4 = 124, so both together still fit into a byte.
    const __m256i all = _mm256_add_epi8(lows, highs);
    add_sixteen(_mm256_cvtepu8_epi16(_mm256_castsi256_si128(all)), sums + x);
    add_sixteen(_mm256_cvtepu8_epi16(_mm256_extracti128_si256(all, 1)), sums + x + 16);
  }
  return x;
}
#endif

}  // namespace

void add_column_values(const LineBlock& block, uint32_t* sums) {
  size_t done = 0;
#ifdef __x86_64__
  // Asked while running, since the program may also run on processors without AVX2. The plain loop
  // goes on where the wide one stopped, or does everything from 0.
  if (__builtin_cpu_supports("avx2")) done = add_wide_values(block, sums);
#endif
  add_columns<uint16_t>(
      block, done, [](uint8_t byte) { return byte; }, sums);
}

void add_column_bits(const LineBlock& block, uint8_t mask, uint32_t* sums) {
  size_t done = 0;
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx2")) done = add_wide_bits(block, mask, sums);
#endif
  add_columns<uint8_t>(
      block, done, [mask](uint8_t byte) { return bits_in(byte & mask); }, sums);
}

}  // namespace rip
