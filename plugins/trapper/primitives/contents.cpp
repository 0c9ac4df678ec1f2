// Attaching images, gradients and matrices.
#include "plugins/trapper/primitives/contents.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/render.h"
#include "plugins/trapper/primitives/ve_error.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {
namespace {

// Attaches contents and matrices to primitives as zones, which are found again by their id. Images
// and gradients also set a flag in the common state, while matrices and PostScript do not.
// Matrices have to be set through veSetPrimMatrix(), because the getter casts whatever it finds
// under the id to this type.
struct VeMatrixZone : VeZone {
  VeMatrixZone(VeZoneId id, const GPS_matrix& matrix) : VeZone(id), matrix(matrix) {}

  GPS_matrix matrix;
};

template <typename Zone>
Zone& add_indeterminate(VePrim& prim) {
  ve().has_indeterminate_prims = true;
  return veAddZone<Zone>(prim);
}

}  // namespace

void VeGradientZone::render(VePrim&, const VeView& view) {
  for (VePrim* step : steps) {
    if (!vePrimIsGradient(*step)) continue;
    // Holds `renderable` true while this step is rendered.
    const Setting renderable(step->renderable, true);
    VeRenderPrim(*step, view);
  }
}

std::optional<GPS_box> VeGradientZone::get_bounds(VePrim&) {
  // No answer, rather than an empty box, leaves the primitive's own box as it is.
  if (steps.empty()) return {};
  GPS_box box;
  // Asks for the steps' cropped boxes, so the gradient's own primitive may not be among them: its
  // box would wait for itself.
  for (VePrim* step : steps) box.add(veClipCPrim(*step));
  return box;
}

void VeSetPrimRaster(VePrim& prim, std::string_view file_name, int64_t offset,
                     int32_t image_number) {
  if (prim.is_group()) ve_fail(VE_PRIM_IS_GROUP);
  if (prim.kind != VePrimKind::edit_path && !prim.path) ve_fail(VE_PRIM_HAS_NO_DATA);
  VeRasterZone& raster = add_indeterminate<VeRasterZone>(prim);
  raster.file_name = file_name;
  raster.offset = offset;
  raster.image_number = image_number;
}

void VeAddPrimFreehand40VignetteZone(VePrim& prim) {
  add_indeterminate<VeVignetteZone>(prim);
}

void VeAddPrimGradientZone(VePrim& prim, std::span<VePrim* const> steps) {
  add_indeterminate<VeGradientZone>(prim).steps.assign(steps.begin(), steps.end());
  ve().numbered_vp = nullptr;
  // A box kept from before would lack the steps, so this comes after they are assigned.
  ve_reset_bbox(prim);
}

void VeAddPrimPostScriptZone(VePrim& prim, std::string_view text, GPS_point origin) {
  VePostScriptZone& zone = veAddZone<VePostScriptZone>(prim);
  zone.text = text;
  zone.origin = origin;
}

void veSetPrimMatrix(VePrim& prim, VeZoneId zone, const GPS_matrix& matrix) {
  // Removing first leaves at most one matrix under an id, and makes setting the identity the way
  // to take one off.
  veRemoveZones(prim, zone);
  if (matrix != GPS_matrix()) prim.zones.push_back(make_owned<VeMatrixZone>(zone, matrix));
}

GPS_matrix veGetPrimMatrix(const VePrim& prim, VeZoneId zone) {
  const VeZone* found = veFindZone(prim, zone);
  return found ? static_cast<const VeMatrixZone*>(found)->matrix : GPS_matrix();
}

}  // namespace rip::plugin::trapper
