// From a colour to the inks of one device, in the manner of a render style.
#pragma once

#include <optional>
#include <string_view>

#include "plugins/crdmaker/black_generation.h"
#include "plugins/crdmaker/gamut_mapping.h"

namespace rip::plugin::crdmaker {

struct Separation {
  Lab reached;  // what the inks look like
  Inks inks;
};

// Its parts refer to each other, so it stays where it is made.
struct crd_transform {
  crd_transform(const crd_profile_view& view, crd_device_model model, TransformKind kind,
                const Settings& settings, std::string_view black_generation);
  crd_transform(const crd_transform&) = delete;

  TransformKind kind;
  Settings settings;
  crd_device_model model;
  std::optional<crd_black_generation> black;  // with four inks
  crd_hull hull;
  crd_mapping mapping;
};

// The answer depends on the colours that have been converted before.
Separation crd_convert(crd_transform& transform, const Lab& wanted);

// Lays all lightnesses onto those between the device's black and white.
double crd_style_lightness(const crd_transform& transform, double lightness);
// The colour that is rendered as this one of the device, but for a compression of its chroma.
std::optional<Lab> crd_style_lightness_inverse(const crd_transform& transform, const Lab& colour);

}  // namespace rip::plugin::crdmaker
