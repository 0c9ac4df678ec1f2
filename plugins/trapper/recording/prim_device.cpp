// Recording fills, clips and vignettes.
#include "plugins/trapper/recording/prim_device.h"

#include <cstdio>

#include "framework/integers.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {

// Turns fills, clips and vignettes into primitives: the current path is taken in page space and
// put in the innermost group. `groups_` is a stack tied to `save_level_`: a clip may open a group,
// and a grestore closes those of deeper levels. Saves, restores and clips made while the device is
// busy change neither. After a vignette ends, fills are ignored until PRIM_recording_on.
PrimDevice::PrimDevice(const VePageDescription& page, std::string_view file_template,
                       bool keep_images)
    : clip_margin_(page.clip_margin * page.resolution / 72),
      file_template_(file_template),
      keep_images_(keep_images) {
  name = "PrimDevice";
  native_space = ColourSpace::cmyk;
  takes_fills = takes_text = true;
  // The bounds reach an inch beyond the page on every side; the defaults give -1200, -1200, 2712
  // and 2208.
  const int32_t inch = integer_from_double<int32_t>(page.resolution);
  bounds = {-inch, -inch, integer_from_double<int32_t>(page.width + page.resolution),
            integer_from_double<int32_t>(page.height + page.resolution)};
  default_matrix = GPSscalematrix(page.resolution / 72, page.resolution / 72);
  // Millimetres become points with y turned over, then the origin is added, then points become
  // pixels. With the defaults, 25.4 mm up is -72 + 792 = 720 points, which is pixel row 12000.
  if (page.in_millimetres) {
    page_to_device_ =
        GPSscalematrix(72 / 25.4, -72 / 25.4) * GPStranslatematrix(page.origin) * default_matrix;
  }
  ve().font_names = page.font_names;
  groups_.push_back({&VeCreateGroupPrim(ve().active_dl), save_level_});
}

void PrimDevice::close() {
  // The object is freed inside its own method, so nothing may use the device after this call.
  PoolDeleter()(this);
}

bool PrimDevice::refuse(PrimDeviceError reason) {
  error = reason;
  return false;
}

// Of the current path, in no group yet.
VePrim* PrimDevice::prim_make(RunKind kind) {
  if (run_hook) run_hook(kind, hook_argument);
  // The path is in device space; with this matrix in force the primitive is made in the page's
  // units. The old matrix returns when the function ends.
  const Setting on_page(gstate().ctm, page_to_device_);
  return VeMakePrimFromGPSPath();
}

VePrim* PrimDevice::add_object(RunKind kind) {
  VePrim* prim = prim_make(kind);
  if (!prim) return nullptr;
  VeAddPrimToGroup(*prim, *groups_.back().prim);
  veClaimPendingObject(*prim);
  return prim;
}

void PrimDevice::fill_spans(int32_t, int32_t, const GPS_shape&) {
  std::fputs("PRIM_render_shape: This function should never be called\n", stderr);
}

bool PrimDevice::fill(FillRule rule) {
  if (!recording_ || GPSpathispoint()) return true;
  if (VePrim* prim = add_object(RunKind::path)) {
    prim->rule = rule;
    prim->filled = true;
  }
  return true;
}

DeviceAnswer PrimDevice::clip(FillRule rule) {
  if (busy || GPSpathispoint()) return DeviceAnswer::handled;
  const Setting own_path(gstate().path, gstate().path);
  const bool nothing_painted = groups_.back().prim->members.empty();
  // Only a rectangle that clips before anything is painted or nested is widened. A margin of 3
  // points at 1200 per inch is 50 pixels. `own_path` brings the program's path back afterwards.
  if (clip_margin_ > 0 && groups_.size() == 1 && nothing_painted && GPSpathisrect()) {
    gstate().path = GPS_box_path(gstate().path->box().grown(clip_margin_));
  }
  VePrim* cropper = prim_make(RunKind::path);
  if (!cropper) return DeviceAnswer::handled;
  cropper->rule = rule;
  // A group's croppers hold for all in it, and until its own save level ends.
  if (!nothing_painted || groups_.back().save_level != save_level_) {
    // Cropping a group that has members would cut what was painted before the clip. A second clip
    // at the same level, with nothing painted between, joins the group of the first.
    VePrim& group = veAllocPrim(VePrimKind::group);
    VeAddPrimToGroup(group, *groups_.back().prim);
    groups_.push_back({&group, save_level_});
  }
  VeCropPrim(*groups_.back().prim, *cropper);
  return DeviceAnswer::handled;
}

bool PrimDevice::initclip() {
  // The first call passes and later ones fail, until a page has been erased; calls while busy are
  // not counted.
  if (busy || !std::exchange(initclip_seen_, true) || finished_) return true;
  std::fputs("GpsPrim: Initclip is illegal in an EPSF file\n", stderr);
  return false;
}

bool PrimDevice::erase_page(int) {
  save_level_ = 0;
  // At zero, the next image names a new file.
  image_counter_ = 0;
  finished_ = true;
  return true;
}

bool PrimDevice::after_gsave() {
  if (!busy) save_level_++;
  return true;
}

bool PrimDevice::after_grestore() {
  if (busy) return true;
  // The page's own group has level -1, and the level never falls below that, so the loop always
  // leaves this group on the stack.
  save_level_ = std::max(save_level_ - 1, -1);
  while (groups_.back().save_level > save_level_) groups_.pop_back();
  return true;
}

void PrimDevice::PRIM_vignette_end() {
  if (busy) return;
  // Filled as a whole by the nonzero rule, so that a ring keeps its hole.
  if (VePrim* prim = add_object(RunKind::vignette)) VeAddPrimFreehand40VignetteZone(*prim);
  // Switched off even when the path gave no primitive, so that the steps are not recorded one by
  // one.
  recording_ = false;
}

}  // namespace rip::plugin::trapper
