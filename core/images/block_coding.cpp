// Blocks as runs of pixels, and deflated.
#include "core/images/block_coding.h"

#include <zlib.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

namespace rip {

namespace {

constexpr size_t kCountBytes = 2;

// How far the bytes from `at` on repeat those one pixel before them.
size_t end_of_repeats(std::span<const uint8_t> samples, size_t at, size_t pixel_bytes) {
  const uint8_t* bytes = samples.data();
  // Eight bytes at a time, then singly. `at` must be at least pixel_bytes, or the comparison would
  // read before the block.
  while (at + 8 <= samples.size() && std::memcmp(bytes + at, bytes + at - pixel_bytes, 8) == 0) {
    at += 8;
  }
  while (at < samples.size() && bytes[at] == bytes[at - pixel_bytes]) ++at;
  return at;
}

size_t encode_runs(size_t pixel_bytes, std::span<const uint8_t> samples, std::span<uint8_t> coded) {
  size_t size = 0;
  for (size_t at = 0; at < samples.size();) {
    if (size + kCountBytes + pixel_bytes > coded.size()) return 0;
    size_t end = end_of_repeats(samples, at + pixel_bytes, pixel_bytes);
    // The end may lie inside a pixel that differs only in a later byte; the division drops that
    // part. Runs beyond 65535 pixels go on in the next unit.
    size_t count = std::min<size_t>((end - at) / pixel_bytes, 0xffff);
    coded[size] = static_cast<uint8_t>(count);
    coded[size + 1] = static_cast<uint8_t>(count >> 8);
    std::memcpy(&coded[size + kCountBytes], &samples[at], pixel_bytes);
    size += kCountBytes + pixel_bytes;
    at += count * pixel_bytes;
  }
  return size;
}

bool decode_runs(size_t pixel_bytes, std::span<const uint8_t> coded, std::span<uint8_t> samples) {
  size_t filled = 0, unit = kCountBytes + pixel_bytes;
  for (size_t at = 0; at + unit <= coded.size(); at += unit) {
    size_t size = (coded[at] | size_t{coded[at + 1]} << 8) * pixel_bytes;
    // Refuses a count of zero and a run longer than the room left, so repeat_pixel stays inside
    // the samples.
    if (size == 0 || size > samples.size() - filled) return false;
    repeat_pixel(&samples[filled], size, &coded[at + kCountBytes], pixel_bytes);
    filled += size;
  }
  return filled == samples.size();
}

// Its tables are several times as large as a block, so they are kept from one to the next.
class Deflater {
 public:
  Deflater() : ready_(deflateInit(&stream_, Z_BEST_SPEED) == Z_OK) {}
  ~Deflater() { deflateEnd(&stream_); }
  Deflater(const Deflater&) = delete;
  Deflater& operator=(const Deflater&) = delete;

  size_t encode(std::span<const uint8_t> samples, std::span<uint8_t> coded) {
    // Starts a new stream in the tables already allocated, also after one that was broken off for
    // lack of room.
    if (!ready_ || deflateReset(&stream_) != Z_OK) return 0;
    stream_.next_in = const_cast<uint8_t*>(samples.data());
    stream_.avail_in = static_cast<uInt>(samples.size());
    stream_.next_out = coded.data();
    stream_.avail_out = static_cast<uInt>(coded.size());
    // All input and output are given at once, so anything but the end of the stream means that the
    // result didn't fit.
    return deflate(&stream_, Z_FINISH) == Z_STREAM_END ? stream_.total_out : 0;
  }

 private:
  // Must stand before ready_, whose initialiser hands it to deflateInit; zeroed, it makes zlib use
  // its own allocator.
  z_stream stream_ = {};
  bool ready_;
};

// Painters come here, so the library gets its memory from the stack.
bool inflate_block(std::span<const uint8_t> coded, std::span<uint8_t> samples) {
  alignas(std::max_align_t) std::byte room[64 << 10];
  std::span<std::byte> left = room;
  z_stream stream = {};
  stream.opaque = &left;
  stream.zalloc = [](void* opaque, uInt count, uInt size) -> void* {
    auto& left = *static_cast<std::span<std::byte>*>(opaque);
    // Rounded up to multiples of 64, so that each piece is aligned as well as the buffer: 100
    // bytes take 128.
    const size_t bytes = (size_t{count} * size + 63) / 64 * 64;
    return bytes > left.size() ? nullptr : std::exchange(left, left.subspan(bytes)).data();
  };
  // Nothing is given back singly; the buffer goes when the function returns, so no inflateEnd is
  // needed.
  stream.zfree = [](void*, void*) {};
  stream.next_in = const_cast<uint8_t*>(coded.data());
  stream.avail_in = static_cast<uInt>(coded.size());
  stream.next_out = samples.data();
  stream.avail_out = static_cast<uInt>(samples.size());
  // Data that would give more bytes doesn't reach the end of its stream, and data that gives fewer
  // leaves avail_out above zero.
  return inflateInit(&stream) == Z_OK && inflate(&stream, Z_FINISH) == Z_STREAM_END &&
         stream.avail_out == 0;
}

}  // namespace

void repeat_pixel(uint8_t* to, size_t size, const uint8_t* pixel, size_t pixel_bytes) {
  if (pixel_bytes == 1) {
    std::memset(to, *pixel, size);
    return;
  }
  std::memcpy(to, pixel, pixel_bytes);
  // Doubles what is there: a pixel of 3 bytes fills 12 by copies of 3 and 6. The first copy needs
  // a size of at least one pixel.
  for (size_t done = pixel_bytes; done < size; done *= 2) {
    std::memcpy(to + done, to, std::min(done, size - done));
  }
}

size_t block_encode(BlockCoding coding, size_t pixel_bytes, std::span<const uint8_t> samples,
                    std::span<uint8_t> coded) {
  if (coding == BlockCoding::runs) return encode_runs(pixel_bytes, samples, coded);
  thread_local Deflater deflater;
  return deflater.encode(samples, coded);
}

bool block_decode(BlockCoding coding, size_t pixel_bytes, std::span<const uint8_t> coded,
                  std::span<uint8_t> samples) {
  // Raw blocks aren't handled here: any coding but runs is taken as deflated.
  if (coding == BlockCoding::runs) return decode_runs(pixel_bytes, coded, samples);
  return inflate_block(coded, samples);
}

}  // namespace rip
