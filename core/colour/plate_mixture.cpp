// The link that adds up the inks of plates.
#include "core/colour/plate_mixture.h"

#include <algorithm>

namespace rip {
namespace {

class PlateMixture : public color_link {
 public:
  PlateMixture(std::span<const plate_ink> plates, color_link_ptr process, SpaceKind kind,
               int values, const std::vector<int32_t>& spots)
      : color_link(SpaceKind::device_n, int(plates.size()), kind, values + int(spots.size())),
        process_(std::move(process)),
        values_(values) {
    std::ranges::copy(plates, plates_);
    for (size_t plate = 0; plate < plates.size(); ++plate)
      places_[plate] = std::ranges::find(spots, plates[plate].spot) - spots.begin();
  }

  bool convert(const float* in, float* out, color_marks& marks) override {
    float buffers[2][kMostComponents];
    float* cmyk = buffers[0];
    std::fill_n(cmyk, 4, 0.0f);
    const std::span<float> spots(out + values_, size_t(outputs - values_));
    std::ranges::fill(spots, 0.0f);
    for (int plate = 0; plate < inputs; ++plate) {
      if (plates_[plate].spot != kNoColorant) {
        float& spot = spots[size_t(places_[plate])];
        spot = std::min(1.0f, spot + in[plate]);
      }
      for (size_t i = 0; i < 4; ++i)
        cmyk[i] = std::min(1.0f, cmyk[i] + in[plate] * plates_[plate].cmyk[i]);
    }
    int turn = 0;
    for (color_link* link = process_.get(); link; link = link->next.get(), turn ^= 1) {
      if (!link->convert(buffers[turn], buffers[turn ^ 1], marks)) return false;
    }
    std::copy_n(buffers[turn], values_, out);
    marks.black = marks.black && std::ranges::count(spots, 0.0f) == std::ssize(spots);
    return true;
  }

 private:
  plate_ink plates_[kMostPlates];
  ptrdiff_t places_[kMostPlates];  // of their spots
  color_link_ptr process_;
  const int values_;
};

}  // namespace

std::vector<int32_t> spots_of_plates(std::span<const plate_ink> plates) {
  std::vector<int32_t> spots;
  for (const plate_ink& plate : plates) {
    if (plate.spot != kNoColorant && !std::ranges::count(spots, plate.spot))
      spots.push_back(plate.spot);
  }
  return spots;
}

color_link_ptr plate_mixture_create(std::span<const plate_ink> plates, color_link_ptr process,
                                    SpaceKind kind, int values) {
  return color_link_ptr(
      new PlateMixture(plates, std::move(process), kind, values, spots_of_plates(plates)));
}

}  // namespace rip
