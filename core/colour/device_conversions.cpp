// Conversions between the device spaces and the process models of the page.
#include <algorithm>

#include "core/colour/color_link.h"

namespace rip {
namespace {

using Convert = void (*)(const float* in, float* out);

void rgb_to_gray(const float* in, float* out) {
  out[0] = static_cast<float>(0.3 * in[0] + 0.59 * in[1] + 0.11 * in[2]);
}
void rgb_to_cmyk(const float* in, float* out) {
  float c = 1 - in[0], m = 1 - in[1], y = 1 - in[2], k = std::min({c, m, y});
  out[0] = c - k;
  out[1] = m - k;
  out[2] = y - k;
  out[3] = k;
}
void rgb_to_rgbk(const float* in, float* out) {
  std::copy_n(in, 3, out);
  out[3] = 1;
}
void rgb_to_cmy(const float* in, float* out) {
  for (int i = 0; i < 3; ++i) out[i] = 1 - in[i];
}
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

struct Row {
  SpaceKind from, to;
  int8_t inputs;
  bool forgets_unpainted;  // unpainted components don't survive the change of space
  Convert convert;
};

constexpr Row kRows[] = {
    {SpaceKind::device_rgb, SpaceKind::device_gray, 3, false, rgb_to_gray},
    {SpaceKind::device_rgb, SpaceKind::device_cmyk, 3, false, rgb_to_cmyk},
    {SpaceKind::device_rgb, SpaceKind::rgbk, 3, false, rgb_to_rgbk},
    {SpaceKind::device_rgb, SpaceKind::cmy, 3, false, rgb_to_cmy},
    {SpaceKind::device_cmyk, SpaceKind::device_gray, 4, true, cmyk_to_gray},
    {SpaceKind::device_cmyk, SpaceKind::device_rgb, 4, true, cmyk_to_rgb},
    {SpaceKind::device_cmyk, SpaceKind::rgbk, 4, true, cmyk_to_rgbk},
    {SpaceKind::device_cmyk, SpaceKind::cmy, 4, true, cmyk_to_cmy},
    {SpaceKind::device_gray, SpaceKind::device_rgb, 1, false, gray_to_rgb},
    {SpaceKind::device_gray, SpaceKind::device_cmyk, 1, false, gray_to_cmyk},
    {SpaceKind::device_gray, SpaceKind::black, 1, false, gray_to_black},
    {SpaceKind::device_gray, SpaceKind::cmy, 1, false, gray_to_cmy},
};

class DeviceConversion : public color_link {
 public:
  explicit DeviceConversion(const Row& row) : color_link(row.from, row.to, row.inputs), row_(row) {}

  bool invoke(float* out) override {
    row_.convert(inputs.get(), out);
    if (row_.forgets_unpainted) color_flags &= static_cast<uint8_t>(~kUnpainted);
    return true;
  }

 private:
  const Row& row_;
};

}  // namespace

color_link* device_conversion_create(SpaceKind from, SpaceKind to) {
  for (const Row& row : kRows) {
    if (row.from == from && row.to == to) return color_link_ready(new DeviceConversion(row));
  }
  return nullptr;
}

}  // namespace rip
