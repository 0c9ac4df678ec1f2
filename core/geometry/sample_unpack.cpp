// Unpacking and packing at each depth.
#include "core/geometry/sample_unpack.h"

#include <algorithm>
#include <cstring>

namespace rip {

namespace {

template <int kBits>
uint16_t sample_at(const uint8_t* packed, size_t i) {
  if constexpr (kBits == 16) {
    uint16_t word;
    std::memcpy(&word, packed + 2 * i, 2);
    return word;
  } else if constexpr (kBits == 12) {
    const uint8_t* two = packed + i * 3 / 2;
    return static_cast<uint16_t>((two[0] << 8 | two[1]) >> (i & 1 ? 0 : 4) & 0xfff);
  } else {
    constexpr size_t kInByte = 8 / kBits;
    return packed[i / kInByte] >> (8 - kBits - i % kInByte * kBits) & ((1 << kBits) - 1);
  }
}

// In groups of a fixed size, which the compiler unrolls or gives to the vector unit.
constexpr size_t kGroup = 16;

template <int kBits>
void unpack(const uint8_t* __restrict packed, size_t count, uint16_t* __restrict words,
            size_t stride) {
  for (; stride == 1 && count >= kGroup; count -= kGroup) {
#pragma GCC unroll 8
    for (size_t i = 0; i < kGroup; ++i) words[i] = sample_at<kBits>(packed, i);
    packed += kGroup * kBits / 8;
    words += kGroup;
  }
  for (size_t i = 0; i < count; ++i) words[i * stride] = sample_at<kBits>(packed, i);
}

void pack_bytes(const uint16_t* __restrict words, size_t count, uint8_t* __restrict packed,
                size_t stride) {
  for (; stride == 1 && count >= kGroup; count -= kGroup, words += kGroup, packed += kGroup) {
    for (size_t i = 0; i < kGroup; ++i) packed[i] = static_cast<uint8_t>(words[i]);
  }
  for (size_t i = 0; i < count; ++i) packed[i] = static_cast<uint8_t>(words[i * stride]);
}

void pack_bits(int bits, const uint16_t* words, size_t count, uint8_t* packed, size_t stride) {
  uint32_t held = 0;
  int held_bits = 0;
  for (size_t i = 0; i < count; ++i) {
    held = held << bits | words[i * stride];
    for (held_bits += bits; held_bits >= 8; held_bits -= 8) {
      *packed++ = static_cast<uint8_t>(held >> (held_bits - 8));
    }
  }
  if (held_bits > 0) *packed = static_cast<uint8_t>(held << (8 - held_bits));
}

}  // namespace

void unpack_samples(int bits, const uint8_t* packed, size_t count, uint16_t* words, size_t stride) {
  switch (bits) {
    case 1:
      return unpack<1>(packed, count, words, stride);
    case 2:
      return unpack<2>(packed, count, words, stride);
    case 4:
      return unpack<4>(packed, count, words, stride);
    case 8:
      return unpack<8>(packed, count, words, stride);
    case 12:
      return unpack<12>(packed, count, words, stride);
    default:
      return unpack<16>(packed, count, words, stride);
  }
}

void pack_samples(int bits, const uint16_t* words, size_t count, uint8_t* packed, size_t stride) {
  if (bits == 8) return pack_bytes(words, count, packed, stride);
  if (bits < 16) return pack_bits(bits, words, count, packed, stride);
  if (stride == 1) {
    std::memcpy(packed, words, 2 * count);
    return;
  }
  for (size_t i = 0; i < count; ++i) std::memcpy(packed + 2 * i, words + i * stride, 2);
}

// ---------------------------------------------------------------- rows

bool image_unpacker::allocate(int32_t width, int32_t components, int32_t bits) {
  width_ = width;
  components_ = components;
  bits_ = bits;
  samples_ = pool_array<uint16_t>(mm_pool_temp, size());
  return samples_ != nullptr;
}

void image_unpacker::run(std::span<const uint8_t* const> sources, int32_t count) {
  uint16_t* first = samples() + size_t(position_) * size_t(components_);
  size_t each = size_t(count) * size_t(components_) / sources.size();
  for (size_t i = 0; i < sources.size(); ++i) {
    if (sources[i]) unpack_samples(bits_, sources[i], each, first + i, sources.size());
  }
  position_ = (position_ + count) % width_;
}

void image_unpacker::split(int32_t component, int bits, uint8_t* packed) const {
  pack_samples(bits, samples_.get() + component, size_t(width_), packed, size_t(components_));
}

void image_unpacker::pack_indexes(int bits, uint8_t* packed) {
  const uint16_t* sample = samples();
  for (size_t x = 0; x < size_t(width_); ++x) {
    int index = 0;
    for (int32_t i = 0; i < components_; ++i) index = index << bits_ | *sample++;
    samples_[x] = static_cast<uint16_t>(index);
  }
  pack_samples(bits, samples(), size_t(width_), packed);
}

}  // namespace rip
