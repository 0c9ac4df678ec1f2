// The MD5 message digest of RFC 1321.
#include "core/devices/filters/md5.h"

#include <bit>
#include <cstring>

namespace rip {

namespace {

// floor(2^32 |sin(n + 1)|)
constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
// One row for each round of 16 steps; within a round the four shifts repeat.
constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

// Built byte by byte, low byte first, so that the result is the same on any host. The casts keep a
// high top byte from being shifted into the sign of an int.
uint32_t word_at(const uint8_t* bytes) {
  return static_cast<uint32_t>(bytes[0]) | static_cast<uint32_t>(bytes[1]) << 8 |
         static_cast<uint32_t>(bytes[2]) << 16 | static_cast<uint32_t>(bytes[3]) << 24;
}

void digest_block(const uint8_t* block, uint32_t (&state)[4]) {
  // This copies the state, which must stay as it was until the working values are added to it at
  // the end.
  auto [a, b, c, d] = state;
  for (int step = 0; step < 64; ++step) {
    uint32_t mixed;
    int word;
    switch (step / 16) {
      case 0:
        mixed = (b & c) | (~b & d);
        word = step;
        break;
      case 1:
        mixed = (b & d) | (c & ~d);
        // The word number may pass 15 and is reduced below where it is used: step 16 gives 81,
        // word 1, and step 17 gives 86, word 6.
        word = 5 * step + 1;
        break;
      case 2:
        mixed = b ^ c ^ d;
        word = 3 * step + 5;
        break;
      default:
        mixed = c ^ (b | ~d);
        word = 7 * step;
    }
    // The sum needs the old `a`, so it is taken before the four values move along.
    uint32_t sum = a + mixed + kSines[step] + word_at(block + 4 * (word % 16));
    a = d;
    d = c;
    c = b;
    // By now `c` holds the old `b`, and `b` itself is unchanged until this addition.
    b += std::rotl(sum, kShifts[step / 16][step % 4]);
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

}  // namespace

std::array<uint8_t, 16> md5_digest(std::span<const uint8_t> input) {
  uint32_t state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  size_t whole = input.size() / 64 * 64;
  for (size_t at = 0; at < whole; at += 64) digest_block(input.data() + at, state);

  // A set bit, zeros, and the length in bits close the last block or one more.
  uint8_t last[128] = {};
  size_t left = input.size() - whole;
  // Empty input may come with a null pointer, which memcpy must not be given even for no bytes.
  if (left > 0) std::memcpy(last, input.data() + whole, left);
  last[left] = 0x80;
  // The set bit and the length need 9 bytes: 55 left over just fill one block, while 56 need a
  // second.
  size_t size = left < 56 ? 64 : 128;
  uint64_t bits = static_cast<uint64_t>(input.size()) * 8;
  // The length goes low byte first, so for 3 bytes of input the first of the eight is 24.
  for (size_t i = 0; i < 8; ++i) last[size - 8 + i] = static_cast<uint8_t>(bits >> (8 * i));
  for (size_t at = 0; at < size; at += 64) digest_block(last + at, state);

  std::array<uint8_t, 16> digest;
  for (size_t i = 0; i < 16; ++i) {
    // Each state word is written low byte first: 0x67452301 would come out as 01 23 45 67.
    digest[i] = static_cast<uint8_t>(state[i / 4] >> (8 * (i % 4)));
  }
  return digest;
}

}  // namespace rip
