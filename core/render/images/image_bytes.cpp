// The loops that every byte of a picture goes through.
#include "core/render/images/image_bytes.h"

#include <algorithm>
#include <cstring>

namespace rip {

namespace {

// One pass fills one channel: the source steps kFrom bytes a pixel and the raster kTo, so the
// bytes of the other channels in between stay as they are.
template <size_t kFrom, size_t kTo>
void look_up(const uint8_t* from, const uint8_t* table, size_t count, uint8_t* to) {
  constexpr size_t kGroup = 16;
  for (; count >= kGroup; count -= kGroup, from += kGroup * kFrom, to += kGroup * kTo) {
#pragma GCC unroll 16
    for (size_t i = 0; i < kGroup; ++i) to[i * kTo] = table[from[i * kFrom]];
  }
  for (size_t i = 0; i < count; ++i) to[i * kTo] = table[from[i * kFrom]];
}

using LookUp = void (*)(const uint8_t* from, const uint8_t* table, size_t count, uint8_t* to);

// `pixel_bytes` picks from the four loops unchecked, so it has to be 1 to 4; convert_channel()
// sends larger pixels another way.
template <size_t kTo>
LookUp look_up_from(size_t pixel_bytes) {
  constexpr LookUp kLoops[] = {look_up<1, kTo>, look_up<2, kTo>, look_up<3, kTo>, look_up<4, kTo>};
  return kLoops[pixel_bytes - 1];
}

void flip_bytes(const uint8_t* __restrict from, uint8_t flip, size_t count,
                uint8_t* __restrict to) {
  constexpr size_t kGroup = 64;
  for (; count >= kGroup; count -= kGroup, from += kGroup, to += kGroup) {
    for (size_t i = 0; i < kGroup; ++i) to[i] = from[i] ^ flip;
  }
  for (size_t i = 0; i < count; ++i) to[i] = from[i] ^ flip;
}

// Eight pixels are written whether the cell has them or not; the next one covers what is too much.
template <size_t kChannels>
void widen(const uint8_t* bytes, const int32_t* edges, int32_t count, uint8_t* line) {
  for (int32_t i = 0; i < count; ++i, bytes += kChannels) {
    uint32_t pixel = 0;
    if constexpr (kChannels == 3) {
      pixel = uint32_t(bytes[0] | bytes[1] << 8 | bytes[2] << 16);  // memcpy goes by the stack
    } else {
      std::memcpy(&pixel, bytes, kChannels);
    }
    uint64_t words[kChannels], one = pixel;
    if constexpr (kChannels == 1) words[0] = one * 0x0101010101010101;
    if constexpr (kChannels == 4) std::fill_n(words, 4, one << 32 | one);
    if constexpr (kChannels == 3) {
      // Three channels repeat only after 24 bytes. A pixel of bytes 1 2 3 gives, lowest byte
      // first, 1 2 3 1 2 3 1 2, then 3 1 2 3 1 2 3 1, then 2 3 1 2 3 1 2 3.
      words[0] = one | one << 24 | one << 48;
      words[1] = words[0] >> 16 | one << 56 | one << 32;
      words[2] = words[0] >> 8 | one << 40;
    }
    // A cell of three pixels in three channels ends after 9 bytes though 24 are written. The most
    // that is written too much is seven pixels, or 28 bytes in four channels, which kWidenSpare
    // covers.
    uint8_t* end = line + size_t(edges[i + 1] - edges[i]) * kChannels;
    do {
#pragma GCC unroll 4
      for (size_t k = 0; k < kChannels; ++k) std::memcpy(line + 8 * k, &words[k], 8);
    } while ((line += sizeof words) < end);
    line = end;
  }
}

}  // namespace

void widen_cells(const uint8_t* bytes, size_t channels, const int32_t* edges, int32_t count,
                 uint8_t* line) {
  (channels == 1 ? widen<1> : channels == 3 ? widen<3> : widen<4>)(bytes, edges, count, line);
}

CellBytes::CellBytes(const image_dl_record& record, std::span<const ImageChannel> channels,
                     uint8_t invert)
    : record_(record), channels_(channels), invert_(invert) {
  for (size_t c = 0; c < channels.size(); ++c) {
    const ExpanderChannel* samples = channels[c].samples;
    const PlaneFormat* format = samples ? &record.store.planes[samples->plane]->format() : nullptr;
    // The order matters: once channel 0 has no samples direct_ is false, so the last comparison
    // never reaches through its null pointer.
    direct_ = direct_ && samples && format->bits == 8 &&
              size_t(format->samples) == channels.size() && size_t(samples->sample) == c &&
              samples->plane == channels[0].samples->plane;
    if (!samples || format->bits > 8) continue;
    for (int32_t i = 0; i < (samples->table ? samples->entries : 256); ++i) {
      tables_[c][i] = uint8_t(samples->level(uint16_t(i)) ^ invert);
      // One exclusive or must do for all entries of all channels, and entry 0 of the first channel
      // tells which. With levels that narrow to i and an invert of 0xff, entry i is i ^ 0xff,
      // which leaves 0xff each time.
      direct_ = direct_ && (tables_[c][i] ^ i) == tables_[0][0];
    }
  }
  if (direct_) flip_ = tables_[0][0];
}

void CellBytes::convert_channel(size_t c, const uint8_t* pixels, size_t count, uint8_t* to) const {
  const ExpanderChannel& samples = *channels_[c].samples;
  const PlaneFormat& format = record_.store.planes[samples.plane]->format();
  size_t size = format.bytes(1), channels = channels_.size();
  if (format.bits <= 8 && size <= 4) {
    LookUp loop = channels == 1   ? look_up_from<1>(size)
                  : channels == 3 ? look_up_from<3>(size)
                                  : look_up_from<4>(size);
    return loop(pixels + samples.sample, tables_[c], count, to);
  }
  // Deeper or wider pixels have no table to go through, so they become levels first, in pieces
  // that fit the array: 600 pixels go as 256, 256 and 88.
  uint16_t levels[256];
  for (size_t now; count > 0; count -= now, pixels += now * size) {
    now = std::min(count, std::size(levels));
    pixels_to_levels(format, samples, pixels, int32_t(now), levels);
    for (size_t i = 0; i < now; ++i, to += channels) *to = uint8_t(levels[i] ^ invert_);
  }
}

const uint8_t* CellBytes::convert(ImageCells& cells, uint8_t* room) const {
  size_t count = size_t(cells.count()), channels = channels_.size();
  if (direct_) {
    const uint8_t* pixels = cells.pixels(channels_[0].samples->plane);
    // Fetching a mask's row would overwrite them.
    if (flip_ == 0 && !record_.mask) return pixels;
    // With a flip_ of 0 this is a plain copy, which only an image with a mask gets to.
    flip_bytes(pixels, flip_, count * channels, room);
    return room;
  }
  const uint8_t* pixels = nullptr;
  int32_t fetched = -1;
  for (size_t c = 0; c < channels; ++c) {
    if (const ExpanderChannel* samples = channels_[c].samples) {
      // Neighbouring channels from the same plane share one fetch; -1 is no plane, so the first
      // always fetches.
      if (samples->plane != fetched) pixels = cells.pixels(fetched = samples->plane);
      convert_channel(c, pixels, count, room + c);
    } else if (channels_[c].painted()) {
      // A channel without samples has the same byte in every cell. One that is not painted either
      // is skipped, and paint_bytes() does not copy it.
      auto byte = uint8_t(channels_[c].level ^ invert_);
#pragma GCC unroll 8
      for (size_t i = c; i < count * channels; i += channels) room[i] = byte;
    }
  }
  return room;
}

}  // namespace rip
