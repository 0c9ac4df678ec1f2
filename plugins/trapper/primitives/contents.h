// What a primitive can be besides a flat colour or text: an image, a gradient, a piece of
// PostScript. None of them paints anything.
#pragma once

#include <string_view>

#include "plugins/trapper/primitives/prim.h"

namespace rip::plugin::trapper {

struct VeRasterZone : VeZone {
  static constexpr VeZoneId kId = kRasterZone;
  VeRasterZone() : VeZone(kId) {}

  // Where its samples are, if they were kept.
  String file_name;
  int64_t offset = 0;
  int32_t image_number = 0;
};

struct VeVignetteZone : VeZone {
  static constexpr VeZoneId kId = kVignetteZone;
  VeVignetteZone() : VeZone(kId) {}
};

// A gradient that is made of primitives. They share its place in the stacking order.
struct VeGradientZone : VeZone {
  static constexpr VeZoneId kId = kGradientZone;
  VeGradientZone() : VeZone(kId) {}
  // Only the steps that are gradients themselves.
  void render(VePrim& prim, const VeView& view) override;
  std::optional<GPS_box> get_bounds(VePrim& prim) override;

  Vec<VePrim*> steps;
};

struct VePostScriptZone : VeZone {
  static constexpr VeZoneId kId = kPostScriptZone;
  VePostScriptZone() : VeZone(kId) {}

  String text;
  GPS_point origin;
};

void VeSetPrimRaster(VePrim& prim, std::string_view file_name, int64_t offset,
                     int32_t image_number);
void VeAddPrimFreehand40VignetteZone(VePrim& prim);
void VeAddPrimGradientZone(VePrim& prim, std::span<VePrim* const> steps);
void VeAddPrimPostScriptZone(VePrim& prim, std::string_view text, GPS_point origin);

inline bool vePrimIsRaster(const VePrim& prim) {
  return veFindZone(prim, kRasterZone);
}
inline bool vePrimIsGradient(const VePrim& prim) {
  return veFindZone(prim, kVignetteZone) || veFindZone(prim, kGradientZone);
}
// It has no one colour.
inline bool vePrimIsIndeterminate(const VePrim& prim) {
  return vePrimIsRaster(prim) || vePrimIsGradient(prim);
}

// `zone` is kViewMatrixZone or kContentViewMatrixZone. The identity needs no attachment.
void veSetPrimMatrix(VePrim& prim, VeZoneId zone, const GPS_matrix& matrix);
GPS_matrix veGetPrimMatrix(const VePrim& prim, VeZoneId zone);
// From an image's samples to the page.
inline void VeSetPrimContentViewMatrix(VePrim& prim, const GPS_matrix& matrix) {
  veSetPrimMatrix(prim, kContentViewMatrixZone, matrix);
}
inline GPS_matrix VeGetPrimContentViewMatrix(const VePrim& prim) {
  return veGetPrimMatrix(prim, kContentViewMatrixZone);
}

}  // namespace rip::plugin::trapper
