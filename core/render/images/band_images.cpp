// What an image does to each channel of a band, and which way of painting that takes.
//
// The image's colour has been resolved as any other. That settles the channels which the image
// clears or leaves alone; those that the colour names take its samples instead.
#include <algorithm>
#include <cmath>

#include "core/render/band_painter.h"

namespace rip {

namespace {

// Such are painted faster as the blocks that they are.
bool has_long_cells(const image_geometry& geometry) {
  constexpr double kLong = 256;
  const ps_matrix& m = geometry.to_samples;
  return geometry.rotated ? std::abs(m.a) + std::abs(m.b) < 1 / kLong
                          : std::abs(geometry.x.step) > kLong;
}

}  // namespace

const ExpanderChannel* BandPainter::samples_of(const dl_image& image, int32_t colorant) const {
  if (only_covers(image)) return nullptr;
  dl_color_cursor color = dl_color_open(image.color);
  uint16_t level;
  bool named = colorant != kNoColorant && (color.kind() != ColorKind::colorants ||
                                           dl_color_colorant_value(color, colorant, level));
  return named ? image_expander_channel(image.record->expander, colorant) : nullptr;
}

// Whether the object is an image that puts more than one level into the plane.
bool BandPainter::has_samples(const dl_object& object) const {
  return object.kind == DlKind::image &&
         std::ranges::any_of(plane_.colorants, [&](int32_t colorant) {
           return samples_of(static_cast<const dl_image&>(object), colorant) != nullptr;
         });
}

bool BandPainter::paint_image(const dl_image& image, const Paint& paint, bool masked) {
  if (raster_.one_bit) {
    paint_image_one_bit(image, paint, masked);
  } else if (has_runs()) {
    paint_image_runs(image, paint, masked);
  } else {
    paint_image_levels(image, paint, masked);
  }
  return !images_.failed();
}

void BandPainter::paint_image_levels(const dl_image& image, const Paint& paint, bool masked) {
  const image_dl_record& record = *image.record;
  const uint8_t invert = raster_.light ? 0 : 0xff;
  ImageChannel all[4];
  std::span<ImageChannel> channels(all, size_t(raster_.channels));
  for (size_t i = 0; i < channels.size(); ++i) {
    channels[i].samples = samples_of(image, plane_.colorants[i]);
    if (!(paint.fill.combined >> i & 1)) channels[i].level = paint.fill.bytes[i] ^ invert;
  }
  if (!output_ && paint.fill.combine == FillValue::keep && !record.expander.transparent) {
    return images_.paint_bytes(context_, record, channels, invert, masked);
  }
  images_.paint_runs(context_, record, channels, [&](const uint16_t* levels) {
    Paint run = paint;
    bool paints = false;
    for (size_t i = 0; i < channels.size(); ++i) {
      run.fill.bytes[i] = static_cast<uint8_t>(levels[i] ^ invert);  // paper where it is unpainted
      if (levels[i] == kUnpaintedLevel) run.fill.combined |= static_cast<uint8_t>(1 << i);
      paints |= levels[i] != kUnpaintedLevel;
    }
    if (paints) install(run, masked, false);
    return paints;
  });
}

void BandPainter::paint_image_runs(const dl_image& image, const Paint& paint, bool masked) {
  const image_dl_record& record = *image.record;
  ImageChannel all[4];
  std::span<ImageChannel> channels(all, size_t(raster_.channels));
  Paint run = paint;
  bool combines = false;
  for (size_t i = 0; i < channels.size(); ++i) {
    channels[i] = {samples_of(image, plane_.colorants[i]), paint.levels[i]};
    if (channels[i].samples) run.levels[i] = 0;
    combines |= channels[i].samples && (paint.fill.combined >> i & 1);
  }
  // In a row all cells paint the same channels.
  if (!output_ && !combines && !record.expander.transparent) {
    install(run, masked, false);
    return images_.paint_rows(context_, record, channels, masked);
  }
  auto select = [&](const uint16_t* levels) {
    std::copy_n(levels, channels.size(), run.levels);
    for (size_t i = 0; i < channels.size(); ++i) {
      const bool stays = levels[i] == kUnpaintedLevel || (paint.fill.combined >> i & 1);
      run.fill.combined = uint8_t((run.fill.combined & ~(1 << i)) | stays << i);
    }
    install(run, masked, false);
    return true;
  };
  images_.paint_runs(context_, record, channels, std::ref(select));  // a copy would be allocated
}

void BandPainter::paint_image_one_bit(const dl_image& image, const Paint& paint, bool masked) {
  const image_dl_record& record = *image.record;
  const ExpanderChannel* samples = samples_of(image, plane_.colorants[0]);
  bool plain = !output_ && !paint.merge && !record.expander.transparent && context_.x_origin == 0;
  if (samples && plain && !has_long_cells(record.geometry)) {
    return images_.paint_screened(context_, record, *samples, *paint.screen, masked);
  }
  const ImageChannel channel = {samples, 0};
  images_.paint_runs(context_, record, {&channel, 1}, [&](const uint16_t* level) {
    if (*level == kUnpaintedLevel) return false;
    Paint run = paint;
    if (samples) run.level = *level;
    install(run, masked, false);
    return true;
  });
}

}  // namespace rip
