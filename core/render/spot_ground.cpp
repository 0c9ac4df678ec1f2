// Following the objects of a band, and adding what they have below those that overprint.
#include "core/render/spot_ground.h"

#include <algorithm>

#include "core/geometry/bit_rows.h"

namespace rip {

SpotGround::SpotGround(BandPainter& owner)
    : owner_(owner), painter_(owner.raster_, owner.go_on_, owner.pool_, owner.painters_) {
  painter_.only_spots_ = true;
}

void SpotGround::start_band(const dl_node* objects, int32_t band) {
  next_ = objects;
  band_ = band;
  begun_ = false;
}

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

void SpotGround::block(int32_t y0, int32_t y1, int32_t x0, int32_t x1) {
  const BandRaster& raster = owner_.raster_;
  for (int32_t y = y0; y <= y1; ++y) {
    uint8_t* to = owner_.target_.row(y);
    const uint8_t* spots = painter_.target_.row(y);
    if (raster.one_bit) {
      auto* words = reinterpret_cast<uint32_t*>(to);
      const auto* ink = reinterpret_cast<const uint32_t*>(spots);
      const bool negative = owner_.is_negative();
      for_words(x0, x1, [&](int32_t word, uint32_t mask) {
        words[word] =
            negative ? words[word] & (ink[word] | ~mask) : words[word] | (ink[word] & mask);
      });
      continue;
    }
    const bool ink_is_larger = owner_.added_ink() == FillValue::larger;
    const int32_t end = (x1 + 1) * raster.channels;
    for (int32_t i = x0 * raster.channels; i < end; ++i) {
      to[i] = ink_is_larger ? std::max(to[i], spots[i]) : std::min(to[i], spots[i]);
    }
  }
}

}  // namespace rip
