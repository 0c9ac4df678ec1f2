// Conversions between the device spaces and the process models of the page.
#include <algorithm>

#include "core/colour/color_link.h"
#include "core/colour/colorant_link.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// Converts colours between device spaces, the page's process models and the transparent spaces.
// Plain formulas do the arithmetic, and a template wraps each in a link that also updates the
// marks of a single colour; blocks get the arithmetic without marks. Conversions to gray also set
// the shared gray_is_computed once they meet a real colour, which the overprint decision reads
// later. device_conversion_create picks the link from a table by its two spaces.
void rgb_to_gray(const float* in, float* out) {
  out[0] = static_cast<float>(0.3 * in[0] + 0.59 * in[1] + 0.11 * in[2]);
}
// A black component of 1 is light, so no black ink is added.
void rgb_to_rgbk(const float* in, float* out) {
  std::copy_n(in, 3, out);
  out[3] = 1;
}
void rgb_to_cmy(const float* in, float* out) {
  for (int i = 0; i < 3; ++i) out[i] = 1 - in[i];
}
// Ink can add up to more than 1: 1 1 0 0.8 gives 1 - 1.69, which is raised to 0.
void cmyk_to_gray(const float* in, float* out) {
  double gray = 1 - (0.3 * in[0] + 0.59 * in[1] + 0.11 * in[2] + in[3]);
  out[0] = static_cast<float>(std::max(gray, 0.0));
}
void cmyk_to_cmy(const float* in, float* out) {
  for (int i = 0; i < 3; ++i) out[i] = std::min(1.0f, in[i] + in[3]);
}
void cmyk_to_rgb(const float* in, float* out) {
  for (int i = 0; i < 3; ++i) out[i] = 1 - std::min(1.0f, in[i] + in[3]);
}
void cmyk_to_rgbk(const float* in, float* out) {
  for (int i = 0; i < 4; ++i) out[i] = 1 - in[i];
}
void gray_to_rgb(const float* in, float* out) {
  std::fill_n(out, 3, in[0]);
}
// Reads in[0] after writing to out, so the two must not overlap.
void gray_to_cmyk(const float* in, float* out) {
  std::fill_n(out, 3, 0.0f);
  out[3] = 1 - in[0];
}
void gray_to_black(const float* in, float* out) {
  out[0] = 1 - in[0];
}
void gray_to_cmy(const float* in, float* out) {
  std::fill_n(out, 3, 1 - in[0]);
}

// A pixel of light has no black of its own.
template <SpaceKind From>
uint8_t shaded_components(const float* in) {
  // Reached only from CMYK and gray, where black is the last component or what the gray lacks of
  // 1.
  const float black = From == SpaceKind::device_cmyk ? in[3] : 1 - in[0];
  uint8_t shaded = 0;
  for (int i = 0; i < 3 && black > 0; ++i) {
    // Marks a component whose darkness comes from black alone: CMYK 0.2 0 0 0.5 gives bits 1 and
    // 2, so 6; gray 0.4 gives 7 and gray 1 gives 0.
    if (From == SpaceKind::device_gray || in[i] == 0) shaded |= static_cast<uint8_t>(1 << i);
  }
  return shaded;
}

// A page of gray has lost that of its artwork. Pictures are never quite gray.
template <SpaceKind From>
void note_colors(const float* in, int inputs, int count) {
  constexpr float kTrace = 0.05f;
  for (const float* end = in + count * inputs; in < end && !gray_is_computed; in += inputs) {
    const auto [least, most] = std::minmax({in[0], in[1], in[2]});
    // RGB counts as coloured by the spread of its components, CMYK by its strongest ink: RGB 0.5
    // 0.5 0.5 is gray, but CMYK 0.3 0.3 0.3 0 has colour. The flag is only ever raised here, and
    // the loop ends as soon as it is.
    gray_is_computed = most - (From == SpaceKind::device_cmyk ? 0 : least) > kTrace;
  }
}

// The formula is a template argument, so that it lies inside the loop over a block.
template <SpaceKind From, int Inputs, SpaceKind To, int Outputs, auto Formula>
class DeviceConversion : public color_link {
 public:
  DeviceConversion() : color_link(From, Inputs, To, Outputs) {}

  bool convert(const float* in, float* out, color_marks& marks) override {
    Formula(in, out);
    // The components that were left out are others now.
    if (From == SpaceKind::device_cmyk) marks.unpainted = 0;
    // Looks at the input again after the formula has run, so here too out must not overlap in.
    if (From != SpaceKind::device_rgb && Outputs == 3) marks.shaded = shaded_components<From>(in);
    if constexpr (To == SpaceKind::device_gray) {
      note_colors<From>(in, Inputs, 1);
      // The single gray value is marked when black ink alone made it: 0 0 0 0.4 sets 1, while 0.1
      // 0 0 0.4 sets 0.
      marks.shaded = From == SpaceKind::device_cmyk && shaded_components<From>(in) == 7;
    }
    return true;
  }

  bool convert_block(const float* in, float* out, int count) override {
    if constexpr (To == SpaceKind::device_gray) note_colors<From>(in, Inputs, count);
    for (int i = 0; i < count; ++i) Formula(in + i * Inputs, out + i * Outputs);
    return true;
  }
};

// A component of exactly -1 is not painted at all.
class TransparentConversion : public color_link {
 public:
  TransparentConversion(SpaceKind from, SpaceKind to, int components, float no_ink)
      : color_link(from, components, to, components), no_ink_(no_ink) {}

  // The test for -1 has to come before the clamp, which would make it 0, and in gray that is full
  // black. CMYK -1 0.5 0 1.2 becomes 0 0.5 0 1 with bit 0 set in unpainted.
  bool convert(const float* in, float* out, color_marks& marks) override {
    marks.unpainted = 0;
    for (int i = 0; i < inputs; ++i) {
      if (in[i] == -1) marks.unpainted |= static_cast<uint8_t>(1 << i);
      out[i] = in[i] == -1 ? no_ink_ : std::clamp(in[i], 0.0f, 1.0f);
    }
    return true;
  }

 private:
  float no_ink_;
};

using Create = color_link* (*)();
struct Conversion {
  SpaceKind from, to;
  Create create;
};

template <SpaceKind From, int Inputs, SpaceKind To, int Outputs, auto Formula>
constexpr Conversion conversion() {
  return {
      From, To, [] {
        return static_cast<color_link*>(new DeviceConversion<From, Inputs, To, Outputs, Formula>);
      }};
}

using K = SpaceKind;
// Holds direct steps only. A pair that isn't listed, such as RGB to CMYK, is refused rather than
// put together from two others.
constexpr Conversion kConversions[] = {
    conversion<K::device_rgb, 3, K::device_gray, 1, rgb_to_gray>(),
    conversion<K::device_rgb, 3, K::rgbk, 4, rgb_to_rgbk>(),
    conversion<K::device_rgb, 3, K::cmy, 3, rgb_to_cmy>(),
    conversion<K::device_cmyk, 4, K::device_gray, 1, cmyk_to_gray>(),
    conversion<K::device_cmyk, 4, K::device_rgb, 3, cmyk_to_rgb>(),
    conversion<K::device_cmyk, 4, K::rgbk, 4, cmyk_to_rgbk>(),
    conversion<K::device_cmyk, 4, K::cmy, 3, cmyk_to_cmy>(),
    conversion<K::device_gray, 1, K::device_rgb, 3, gray_to_rgb>(),
    conversion<K::device_gray, 1, K::device_cmyk, 4, gray_to_cmyk>(),
    conversion<K::device_gray, 1, K::black, 1, gray_to_black>(),
    conversion<K::device_gray, 1, K::cmy, 3, gray_to_cmy>(),
    {K::transparent_cmyk, K::device_cmyk,
     [] {
       return static_cast<color_link*>(
           new TransparentConversion(K::transparent_cmyk, K::device_cmyk, 4, 0));
     }},
    {K::transparent_gray, K::device_gray,
     [] {
       return static_cast<color_link*>(
           new TransparentConversion(K::transparent_gray, K::device_gray, 1, 1));
     }},
};

}  // namespace

// For links without a block version of their own. Each colour gets fresh marks that are then
// thrown away, and a failure leaves the colours before it already written.
bool color_link::convert_block(const float* in, float* out, int count) {
  for (int i = 0; i < count; ++i, in += inputs, out += outputs) {
    color_marks marks;
    if (!convert(in, out, marks)) return false;
  }
  return true;
}

// The caller owns the new link. For an unlisted pair it raises undefined and returns null.
color_link_ptr device_conversion_create(SpaceKind from, SpaceKind to) {
  for (const Conversion& conversion : kConversions) {
    if (conversion.from == from && conversion.to == to) return color_link_ptr(conversion.create());
  }
  raise_error(PsError::undefined);
  return nullptr;
}

}  // namespace rip
