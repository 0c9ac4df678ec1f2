// Spans and blocks of bytes.
#include "core/render/paint_levels.h"

#include <algorithm>
#include <cstring>
#include <cwchar>

#include "core/render/clip_mask.h"

namespace rip {

namespace {

// Equal bytes are a memset for every pixel size. Long spans are copied from their own beginning,
// which stays in the nearest cache.
void fill_three(uint8_t* to, int32_t count, const uint8_t* bytes) {
  constexpr size_t kCopied = 3072;
  size_t size = size_t(count) * 3;
  if (bytes[0] == bytes[1] && bytes[1] == bytes[2]) {
    std::memset(to, bytes[0], size);
    return;
  }
  size_t done = std::min<size_t>(size, 48);
  for (size_t i = 0; i < done; i += 3) {
    to[i] = bytes[0];
    to[i + 1] = bytes[1];
    to[i + 2] = bytes[2];
  }
  while (done < size) {
    size_t more = std::min({done, size - done, kCopied});
    std::memcpy(to + done, to, more);
    done += more;
  }
}

// The C library's wide characters are pixels too, and it fills them as fast as the machine can.
void fill_four(uint8_t* to, int32_t count, const uint8_t* bytes) {
  static_assert(sizeof(wchar_t) == 4);
  wchar_t pixel;
  std::memcpy(&pixel, bytes, 4);
  std::wmemset(reinterpret_cast<wchar_t*>(to), pixel, size_t(count));
}

template <int kChannels>
void fill_pixels(uint8_t* row, int32_t x, int32_t count, const FillValue& fill) {
  uint8_t* to = row + int64_t{x} * kChannels;
  if constexpr (kChannels == 1) std::memset(to, fill.bytes[0], size_t(count));
  if constexpr (kChannels == 3) fill_three(to, count, fill.bytes);
  if constexpr (kChannels == 4) fill_four(to, count, fill.bytes);
}

bool is_black(const FillValue& fill) {
  constexpr int kNearlyGray = 20;
  const auto [least, most] = std::minmax({fill.bytes[0], fill.bytes[1], fill.bytes[2]});
  return fill.combined == 7 && !fill.keeps() && most - least <= kNearlyGray;
}

// Black ink takes light from all of a colour, whose hue stays: a gold ground doesn't turn green. On
// gray it has its own.
void darken_pixel(uint8_t* to, const uint8_t* ink, uint8_t invert) {
  constexpr int kGray = 32;
  const int light[] = {to[0] ^ invert, to[1] ^ invert, to[2] ^ invert};
  const auto [least, most] = std::minmax({light[0], light[1], light[2]});
  if (most == 0) return;
  const int left = std::min(most, std::max({ink[0] ^ invert, ink[1] ^ invert, ink[2] ^ invert}));
  const int gray = std::max(kGray - 255 * (most - least) / most, 0);
  // Drivers draw a glow in hundreds of layers, which must not all round the same way.
  const int rounding = 158 * left & 0xff;
  for (int i = 0; i < 3; ++i) {
    const int darker = (256 * light[i] * left / most + rounding) / 256;
    const int mixed = (gray * (ink[i] ^ invert) + (kGray - gray) * darker) / kGray;
    to[i] = uint8_t(std::min(light[i], mixed) ^ invert);
  }
}

// Most grounds are flat.
template <typename Change>
void change_pixels(uint8_t* to, const uint8_t* end, Change change) {
  uint8_t below[3], made[3];
  for (bool first = true; to < end; to += 3, first = false) {
    if (first || !std::equal(to, to + 3, below)) {
      std::copy_n(to, 3, below);
      change(to);
      std::copy_n(to, 3, made);
    } else {
      std::copy_n(made, 3, to);
    }
  }
}

void darken_pixels(uint8_t* to, const uint8_t* end, const FillValue& fill) {
  const uint8_t invert = fill.combine == FillValue::larger ? 0xff : 0;
  change_pixels(to, end, [&](uint8_t* pixel) { darken_pixel(pixel, fill.bytes, invert); });
}

// No channel gets more light than black ink below can have let through to the lightest one.
void tint_pixels(uint8_t* to, const uint8_t* end, const FillValue& fill) {
  uint8_t invert = 0;  // what is kept is paper in the fill, which has no light on a negative
  for (int i = 0; i < 3; ++i) {
    if (fill.combined >> i & 1) invert = uint8_t(~fill.bytes[i]);
  }
  change_pixels(to, end, [&](uint8_t* pixel) {
    const int most = std::max({pixel[0] ^ invert, pixel[1] ^ invert, pixel[2] ^ invert});
    for (int i = 0; i < 3; ++i) {
      if (!(fill.combined >> i & 1))
        pixel[i] = uint8_t(std::min(fill.bytes[i] ^ invert, most) ^ invert);
    }
  });
}

// Channel by channel: replaced, left alone, or the byte that the combination prefers.
template <int kChannels>
void combine_pixels(uint8_t* row, int32_t x, int32_t count, const FillValue& fill) {
  uint8_t* first = row + int64_t{x} * kChannels;
  uint8_t* end = first + int64_t{count} * kChannels;
  if (kChannels == 3 && is_black(fill)) return darken_pixels(first, end, fill);
  if (kChannels == 3 && fill.combine == FillValue::keep_black) return tint_pixels(first, end, fill);
  for (int channel = 0; channel < kChannels; ++channel) {
    uint8_t byte = fill.bytes[channel];
    bool combined = fill.combined >> channel & 1;
    if (combined && fill.combine == FillValue::keep) continue;
    for (uint8_t* to = first + channel; to < end; to += kChannels) {
      if (!combined) {
        *to = byte;
      } else {
        *to = fill.combine == FillValue::larger ? std::max(*to, byte) : std::min(*to, byte);
      }
    }
  }
}

using PixelFill = void (*)(uint8_t* row, int32_t x, int32_t count, const FillValue& fill);

template <PixelFill kFill>
void span_plain(RenderContext& context, int32_t, int32_t x0, int32_t x1) {
  kFill(context.target_row, x0 + context.x_origin, x1 - x0 + 1, context.fill);
}

template <PixelFill kFill>
void span_masked(RenderContext& context, int32_t y, int32_t x0, int32_t x1) {
  context.mask->for_runs(y, x0, x1, [&](int32_t first, int32_t last) {
    kFill(context.target_row, first + context.x_origin, last - first + 1, context.fill);
  });
}

template <PixelFill kFill>
void block_plain(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* row = context.target_row;
  for (int32_t y = y0; y <= y1; ++y, row += context.target->bytes_per_row) {
    kFill(row, x0 + context.x_origin, x1 - x0 + 1, context.fill);
  }
}

template <PixelFill kFill>
void block_masked(RenderContext& context, int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  uint8_t* row = context.target_row;
  for (int32_t y = y0; y <= y1; ++y) {
    span_masked<kFill>(context, y, x0, x1);
    context.target_row += context.target->bytes_per_row;
  }
  context.target_row = row;
}

template <PixelFill kFill>
constexpr span_layer layer(bool masked) {
  return masked ? span_layer{span_masked<kFill>, block_masked<kFill>, form_as_layer_spans}
                : span_layer{span_plain<kFill>, block_plain<kFill>, form_as_layer_spans};
}

template <int kChannels>
span_layer channel_layer(bool combined, bool masked) {
  return combined ? layer<combine_pixels<kChannels>>(masked)
                  : layer<fill_pixels<kChannels>>(masked);
}

}  // namespace

span_layer level_paint(const RenderContext& context, int channels, bool masked) {
  bool combined = context.fill.combined;
  switch (channels) {
    case 3:
      return channel_layer<3>(combined, masked);
    case 4:
      return channel_layer<4>(combined, masked);
    default:
      return channel_layer<1>(combined, masked);
  }
}

void fill_raster(const RenderContext& context, int channels) {
  const bitmap_form& target = *context.target;
  const uint8_t* bytes = context.fill.bytes;
  if (std::all_of(bytes, bytes + channels, [bytes](uint8_t byte) { return byte == bytes[0]; })) {
    std::memset(target.data, bytes[0], target.size);
    return;
  }
  for (int32_t y = 0; y < target.height; ++y) {
    uint8_t* row = target.data + int64_t{y} * target.bytes_per_row;
    channels == 3 ? fill_three(row, target.width, bytes) : fill_four(row, target.width, bytes);
  }
}

void fill_pixel_run(uint8_t* row, int32_t x, int32_t count, const FillValue& fill, int channels) {
  channels == 3 ? fill_pixels<3>(row, x, count, fill) : fill_pixels<4>(row, x, count, fill);
}

}  // namespace rip
