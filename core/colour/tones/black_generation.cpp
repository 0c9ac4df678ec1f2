// The conversion from RGB to CMYK.
#include "core/colour/tones/black_generation.h"

#include <algorithm>

#include "core/colour/color_settings.h"
#include "core/colour/colorant_link.h"
#include "core/colour/tones/sampled_tones.h"
#include "core/colour/tones/tone_function.h"

namespace rip {
namespace {

// All the gray goes into black.
inline void replace_gray(const float* in, float* out) {
  // The smallest of the three inks is the gray they share. It moves to black whole: an RGB of 0.2
  // 0.5 0.9 is 0.8 0.5 0.1 in ink, so k is 0.1 and the result 0.7 0.4 0 0.1.
  float c = 1 - in[0], m = 1 - in[1], y = 1 - in[2], k = std::min(c, std::min(m, y));
  out[0] = c - k;
  out[1] = m - k;
  out[2] = y - k;
  out[3] = k;
}

// What is all gray has the black that its artwork asks for.
void note_black(const float* inks, int count = 1) {
  constexpr float kTrace = 0.05f;
  // The flag is set here and not cleared, so the scan ends at the first pixel that sets it, and
  // later calls end at once. A neutral pixel with black leaves it alone; 0.7 0.4 0 0.1 sets it,
  // its inks lying 0.7 apart.
  for (const float* end = inks + 4 * count; inks < end && !black_is_computed; inks += 4) {
    black_is_computed =
        inks[3] > 0 &&
        std::max({inks[0], inks[1], inks[2]}) - std::min({inks[0], inks[1], inks[2]}) > kTrace;
  }
}

class PlainRgbToCmyk : public color_link {
 public:
  PlainRgbToCmyk() : color_link(SpaceKind::device_rgb, 3, SpaceKind::device_cmyk, 4) {}

  bool convert(const float* in, float* out, color_marks&) override {
    replace_gray(in, out);
    note_black(out);
    return true;
  }
  bool convert_block(const float* in, float* out, int count) override {
    for (int i = 0; i < count; ++i) replace_gray(in + 3 * i, out + 4 * i);
    note_black(out, count);
    return true;
  }
};

class RgbToCmyk : public color_link {
 public:
  RgbToCmyk() : color_link(SpaceKind::device_rgb, 3, SpaceKind::device_cmyk, 4) {}

  bool set(const color_settings& settings) {
    // Removal may take away less than nothing.
    removal_.limits = {-1, 1};
    return black_.function.set(settings.black_generation.function) &&
           removal_.function.set(settings.undercolor_removal.function, -1);
  }

  bool convert(const float* in, float* out, color_marks&) override {
    // The inks are copied before anything goes to `out`. Both functions get the same gray, the
    // smallest ink, and a failure of either leaves `out` unwritten.
    float inks[3] = {1 - in[0], 1 - in[1], 1 - in[2]}, removed, black;
    float gray = unit_value(std::min({inks[0], inks[1], inks[2]}));
    if (!removal_.value(gray, removed) || !black_.value(gray, black)) return false;
    // A negative removal adds ink: 0.5 less -0.2 gives 0.7.
    for (int i = 0; i < 3; ++i) out[i] = unit_value(inks[i] - removed);
    out[3] = black;
    note_black(out);
    return true;
  }

 private:
  sampled_tones<tone_function> black_, removal_;
};

bool is_default(const tone_setting& setting) {
  return setting.function.is_array() && setting.function.length == 0;
}

}  // namespace

color_link_ptr rgb_to_cmyk_create(const color_settings& settings) {
  // Both have to be empty arrays for the shortcut, since replace_gray uses one amount for the
  // black and for what the inks lose.
  if (is_default(settings.black_generation) && is_default(settings.undercolor_removal)) {
    return color_link_ptr(new PlainRgbToCmyk);
  }
  std::unique_ptr<RgbToCmyk> link(new RgbToCmyk);
  if (!link || !link->set(settings)) return nullptr;
  return link;
}

}  // namespace rip
