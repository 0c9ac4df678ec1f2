// Following the objects of a band, and adding what they have below those that overprint.
#include "core/render/spot_ground.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/geometry/bit_rows.h"

namespace rip {

namespace {

// Keeps the larger or the smaller of two bytes. memcpy lets the rows start at any address; of 35
// bytes, 32 go through the vectors and 3 through the last loop.
template <bool kLarger>
void combine_bytes(uint8_t* __restrict to, const uint8_t* __restrict from, size_t count) {
  using Sixteen = uint8_t __attribute__((vector_size(16)));
  size_t i = 0;
  for (; i + 16 <= count; i += 16) {
    Sixteen a, b;
    std::memcpy(&a, to + i, 16);
    std::memcpy(&b, from + i, 16);
    a = kLarger ? (a > b ? a : b) : (a < b ? a : b);
    std::memcpy(to + i, &a, 16);
  }
  for (; i < count; ++i) to[i] = kLarger ? std::max(to[i], from[i]) : std::min(to[i], from[i]);
}

}  // namespace

SpotGround::SpotGround(BandPainter& owner)
    : owner_(owner), painter_(owner.raster_, owner.go_on_, owner.pool_, owner.painters_) {
  painter_.only_spots_ = true;
}

// Nothing is painted yet, so a band in which nothing overprints costs the second painter no work.
// The list needs at least one node, as the first one's colour is read here.
void SpotGround::start_band(const dl_node* objects, int32_t band) {
  next_ = objects;
  band_ = band;
  begun_ = false;
  is_whole_ = !dl_color_is_none(objects->object->color);
  area_ = kNoPixels;
  shapes_.clear();
}

void SpotGround::overprinted(const dl_object& object, const pixel_box& area) {
  area_ = unite(area_, area);
  // Up to five are kept: the fifth only tells settle that there are too many to redraw one by one.
  if (shapes_.size() <= kMostShapes) shapes_.push_back(&object);
}

// Brings the second painter up to `next`, which itself stays unpainted. It goes only forward, so
// calls must come in list order.
bool SpotGround::follow(const dl_node* next) {
  if (raster_.empty()) {
    raster_.resize(owner_.raster_.plane_bytes() + sizeof(uint32_t));
    if (!painter_.allocate()) return false;
  }
  if (!begun_) {
    std::ranges::fill(raster_, uint8_t{0});
    if (painter_.context_.screens != owner_.context_.screens) {
      painter_.use_screens(owner_.context_.screens);
    }
    painter_.begin(next_, band_, owner_.plane_, raster_.data());
    next_ = next_->next;
    begun_ = true;
  }
  if (next_ == next) return true;
  if (!painter_.paint_objects(next_, next)) return false;
  painter_.flush();
  next_ = next;
  return true;
}

bool SpotGround::settle(const dl_node* next) {
  // Taken out first, so that each way out leaves nothing pending for the next round.
  pixel_box area = std::exchange(area_, kNoPixels);
  const std::vector<const dl_object*> shapes = std::exchange(shapes_, {});
  if (shapes.empty() || !is_whole_) return true;
  if (!follow(next)) return false;
  if (!intersect(area, painter_.spot_box_, area)) return true;
  owner_.flush();
  // Beside what has overprinted nothing changes, but that may be a thin line across the page.
  if (shapes.size() <= kMostShapes) {
    return std::ranges::all_of(shapes,
                               [this](const auto* object) { return bring_back_in(*object); });
  }
  block(area.y1, area.y2, area.x1, area.x2);
  return true;
}

// An image or a piece brings back its whole bounding box; another shape is drawn again with this
// object as the sink, so that its blocks arrive in block().
bool SpotGround::bring_back_in(const dl_object& object) {
  const dl_clip_element& clip = *object.state->clip;
  RenderContext context = {};
  if (!intersect(clip.box, painter_.spot_box_, context.clip) ||
      !intersect(context.clip, owner_.window_, context.clip)) {
    return true;
  }
  if (object.kind == DlKind::image || object.kind == DlKind::piece) {
    // The owner's clip is swapped for the time of shape_bounds and must go back even when that
    // finds nothing.
    const pixel_box around = std::exchange(owner_.context_.clip, context.clip);
    if (owner_.shape_bounds(object, context.clip))
      block(context.clip.y1, context.clip.y2, context.clip.x1, context.clip.x2);
    owner_.context_.clip = around;
    return true;
  }
  if (clip.shapes() && !owner_.mask_.prepare(clip.shapes(), owner_.band_)) return false;
  context.mask = &owner_.mask_;
  sink_install(context, *this, clip.shapes());
  return owner_.draw_shape(context, object);
}

// Keeps whichever value has more ink, so shapes that overlap may bring the same place back twice
// without harm. Columns x0..x1 are inclusive: with 4 channels, 10..12 is 12 bytes from byte 40.
void SpotGround::block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  const BandRaster& raster = owner_.raster_;
  const size_t first = size_t(x0) * size_t(raster.channels),
               count = size_t(x1 - x0 + 1) * size_t(raster.channels);
  const bool negative = owner_.is_negative();
  for (int32_t y = y0; y <= y1; ++y) {
    uint8_t* to = owner_.target_.row(y);
    const uint8_t* spots = painter_.target_.row(y);
    if (raster.one_bit) {
      auto* words = reinterpret_cast<uint32_t*>(to);
      const auto* ink = reinterpret_cast<const uint32_t*>(spots);
      for_words(x0, x1, [&](int32_t word, uint32_t mask) {
        // Bits outside the mask stay. In a negative, ink is 0: 1010 with ink 0110 and mask 1100
        // becomes 0010.
        words[word] =
            negative ? words[word] & (ink[word] | ~mask) : words[word] | (ink[word] & mask);
      });
    } else if (raster.light != negative) {
      combine_bytes<false>(to + first, spots + first, count);
    } else {
      combine_bytes<true>(to + first, spots + first, count);
    }
  }
}

}  // namespace rip
