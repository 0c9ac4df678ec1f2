// What a shaded triangle does to each channel of a band.
//
// As for images, its colour has been resolved as any other. That settles the channels which it
// clears or leaves alone; those that the colour names take the triangle's levels instead.
#include "core/render/band_painter.h"
#include "core/render/shaded_spans.h"

namespace rip {

namespace {

// Every `stride`th byte. Levels run one way, so when both ends are within the channel's, all are.
void ramp_bytes(uint8_t* to, int32_t count, int stride, int64_t value, gouraud_channel channel) {
  constexpr int kShift = gouraud_channel::kShift;
  const int64_t step = channel.x_step;
  auto beyond = [&](int64_t v) { return channel.level(v) != v >> kShift; };
  for (; count > 0 && beyond(value); --count, to += stride, value += step) {
    *to = static_cast<uint8_t>(channel.level(value));
  }
  for (int64_t last = value + (count - 1) * step; count > 0 && beyond(last); last -= step) {
    to[--count * stride] = static_cast<uint8_t>(channel.level(last));
  }
  for (; count > 0; --count, to += stride, value += step)
    *to = static_cast<uint8_t>(value >> kShift);
}

// 255 less the level, by the same rounding.
gouraud_channel inverted(const gouraud_channel& c) {
  const int64_t top = (int64_t{256} << gouraud_channel::kShift) - 1;
  return {top - c.base, -c.x_step, -c.y_step, 255 - c.high, 255 - c.low};
}

}  // namespace

class BandPainter::PiecePainter final : public ShadedTriangleSink {
 public:
  PiecePainter(BandPainter& painter, const shade_piece_record& piece, const Paint& paint,
               bool masked)
      : painter_(painter), context_(painter.context_), paint_(paint), masked_(masked) {
    const int planes = painter.raster_.one_bit ? 1 : painter.raster_.channels;
    for (int i = 0; i < planes; ++i) {
      const int place =
          painter.only_covers(piece) ? -1 : piece.channel_of(painter.plane_.colorants[i]);
      if (place >= 0) sources_[count_++] = {i, place};
      clears_ |= place < 0 && !(paint.fill.combined >> i & 1);
    }
  }

  bool triangle(const ShadedTriangle& triangle) override {
    for (size_t i = 0; i < count_; ++i) {
      channels_[i] = triangle.channel(sources_[i].place);
      if (!painter_.raster_.one_bit && !painter_.raster_.light && !painter_.has_runs())
        channels_[i] = inverted(channels_[i]);
    }
    const bool direct = painter_.writes_bytes() && paint_.fill.combine == FillValue::keep;
    triangle.for_spans(context_.clip, [&](int32_t y, int32_t x0, int32_t x1) {
      auto write = [&](int32_t first, int32_t last) {
        direct ? write_bytes(triangle, y, first, last) : write_runs(triangle, y, first, last);
      };
      context_.place(y);
      masked_ ? context_.mask->for_runs(y, x0, x1, write) : write(x0, x1);
    });
    return painter_.go_on_();
  }

 private:
  struct Source {
    int channel;  // of the raster
    int place;    // among the piece's
  };

  void write_bytes(const ShadedTriangle& triangle, int32_t y, int32_t x0, int32_t x1) {
    if (clears_) span_dispatch(context_, y, x0, x1);
    const int stride = painter_.raster_.channels;
    uint8_t* pixel = context_.target_row + int64_t{x0 + context_.x_origin} * stride;
    for (size_t i = 0; i < count_; ++i) {
      ramp_bytes(pixel + sources_[i].channel, x1 - x0 + 1, stride,
                 triangle.value_at(channels_[i], x0, y), channels_[i]);
    }
  }

  void write_runs(const ShadedTriangle& triangle, int32_t y, int32_t x0, int32_t x1) {
    uint16_t room[4];
    auto run = [&](int32_t first, int32_t last, const uint16_t* levels) {
      for (size_t i = 0; i < count_; ++i) {
        if (painter_.raster_.one_bit) {
          paint_.level = levels[i];
        } else if (painter_.has_runs()) {
          paint_.levels[sources_[i].channel] = levels[i];
        } else {
          paint_.fill.bytes[sources_[i].channel] = static_cast<uint8_t>(levels[i]);
        }
      }
      painter_.select(paint_);
      span_dispatch(context_, y, first, last);
    };
    triangle.gouraud_span({channels_, count_}, room, y, x0, x1, run);
  }

  BandPainter& painter_;
  RenderContext& context_;
  Paint paint_;
  bool masked_;
  bool clears_ = false;  // a channel that it does not name
  size_t count_ = 0;
  Source sources_[4];
  gouraud_channel channels_[4];
};

bool BandPainter::paint_piece(const shade_piece_record& piece, const Paint& paint, bool masked) {
  PiecePainter painter(*this, piece, paint, masked);
  return shade_piece_walk(piece, context_.clip, painter);
}

}  // namespace rip
