// The link that adds up the inks of plates.
#include "core/colour/plate_mixture.h"

#include <algorithm>

namespace rip {
namespace {

class PlateMixture : public color_link {
 public:
  PlateMixture(std::span<const plate_ink> plates, color_link_ptr process, SpaceKind kind,
               int values, int spots)
      : color_link(SpaceKind::device_n, int(plates.size()), kind, values + spots),
        process_(std::move(process)),
        values_(values) {
    std::ranges::copy(plates, plates_);
  }

  bool convert(const float* in, float* out, color_marks& marks) override {
    float buffers[2][kMostComponents];
    float* cmyk = buffers[0];
    std::fill_n(cmyk, 4, 0.0f);
    float* spot = out + values_;
    for (int plate = 0; plate < inputs; ++plate) {
      if (plates_[plate].spot != kNoColorant) *spot++ = in[plate];
      for (size_t i = 0; i < 4; ++i)
        cmyk[i] = std::min(1.0f, cmyk[i] + in[plate] * plates_[plate].cmyk[i]);
    }
    int turn = 0;
    for (color_link* link = process_.get(); link; link = link->next.get(), turn ^= 1) {
      if (!link->convert(buffers[turn], buffers[turn ^ 1], marks)) return false;
    }
    std::copy_n(buffers[turn], values_, out);
    marks.black = marks.black && std::count(out + values_, spot, 0.0f) == spot - (out + values_);
    return true;
  }

 private:
  plate_ink plates_[kMostPlates];
  color_link_ptr process_;
  const int values_;
};

}  // namespace

color_link_ptr plate_mixture_create(std::span<const plate_ink> plates, color_link_ptr process,
                                    SpaceKind kind, int values) {
  auto spots = std::ssize(plates) - std::ranges::count(plates, kNoColorant, &plate_ink::spot);
  return color_link_ptr(new PlateMixture(plates, std::move(process), kind, values, int(spots)));
}

}  // namespace rip
