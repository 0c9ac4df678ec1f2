// The forms in which a block of samples is kept. Coding and decoding need nothing but their
// arguments, so they run inside an allocation that has failed, and on any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace rip {

enum class BlockCoding : uint8_t {
  raw,
  runs,  // for line work: a count of two bytes, then the pixel that it repeats
  deflated,
};

// The size of the coded block; 0 when it does not fit into `coded`.
size_t block_encode(BlockCoding coding, size_t pixel_bytes, std::span<const uint8_t> samples,
                    std::span<uint8_t> coded);
// False unless it gives exactly as many bytes as `samples` has.
[[nodiscard]] bool block_decode(BlockCoding coding, size_t pixel_bytes,
                                std::span<const uint8_t> coded, std::span<uint8_t> samples);

// `size` bytes of the same pixel over and over.
void repeat_pixel(uint8_t* to, size_t size, const uint8_t* pixel, size_t pixel_bytes);

}  // namespace rip
