// The link that adds up the inks of plates.
#include "core/colour/plate_mixture.h"

#include <algorithm>

namespace rip {
namespace {

// Converts a tint for each plate into the page's colours in one link: the process parts of the
// plates add up to one CMYK colour, the process chain turns that into the first outputs, and spot
// tints are added on top. The constructor looks up where each spot lies among the outputs, so
// convert only has to index. There may be no more than kMostPlates plates, and each spot must be
// among the colorants.
class PlateMixture : public color_link {
 public:
  PlateMixture(std::span<const plate_ink> plates, color_link_ptr process, SpaceKind kind,
               int values, std::span<const int32_t> colorants)
      : color_link(SpaceKind::device_n, int(plates.size()), kind, int(colorants.size())),
        process_(std::move(process)),
        values_(values) {
    std::ranges::copy(plates, plates_);
    for (size_t plate = 0; plate < plates.size(); ++plate) {
      for (int32_t spot : plates[plate].spots)
        spots_.push_back({plate, size_t(std::ranges::find(colorants, spot) - colorants.begin())});
    }
  }

  bool convert(const float* in, float* out, color_marks& marks) override {
    float buffers[2][kMostComponents];
    float* cmyk = buffers[0];
    std::fill_n(cmyk, 4, 0.0f);
    for (int plate = 0; plate < inputs; ++plate) {
      // Two plates at 0.6 and 0.7 with full cyan in each give 1, not 1.3.
      for (size_t i = 0; i < 4; ++i)
        cmyk[i] = std::min(1.0f, cmyk[i] + in[plate] * plates_[plate].cmyk[i]);
    }
    int turn = 0;
    // The buffers swap roles after each link. Without a process chain turn stays 0, and the CMYK
    // sum itself is copied out.
    for (color_link* link = process_.get(); link; link = link->next.get(), turn ^= 1) {
      if (!link->convert(buffers[turn], buffers[turn ^ 1], marks)) return false;
    }
    std::copy_n(buffers[turn], values_, out);
    std::fill(out + values_, out + outputs, 0.0f);
    for (const Spot& spot : spots_) {
      out[spot.place] = std::min(1.0f, out[spot.place] + in[spot.plate]);
      // Black stays marked only while no spot plate has ink.
      marks.black = marks.black && in[spot.plate] == 0;
    }
    return true;
  }

 private:
  struct Spot {
    size_t plate, place;  // among the outputs
  };

  plate_ink plates_[kMostPlates];
  std::vector<Spot> spots_;
  color_link_ptr process_;
  const int values_;
};

}  // namespace

std::vector<int32_t> spots_of_plates(std::span<const plate_ink> plates) {
  std::vector<int32_t> spots;
  for (const plate_ink& plate : plates) {
    for (int32_t spot : plate.spots) {
      if (!std::ranges::count(spots, spot)) spots.push_back(spot);
    }
  }
  return spots;
}

color_link_ptr plate_mixture_create(std::span<const plate_ink> plates, color_link_ptr process,
                                    SpaceKind kind, int values,
                                    std::span<const int32_t> colorants) {
  return color_link_ptr(new PlateMixture(plates, std::move(process), kind, values, colorants));
}

}  // namespace rip
