// Placing viewports on devices, and repairing their damage.
#include "plugins/trapper/primitives/ve_device.h"

#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/primitives/render.h"
#include "plugins/trapper/primitives/ve_error.h"

namespace rip::plugin::trapper {
namespace {

// Places viewports on devices and draws again what was damaged there. Damage gathers as boxes in
// device space; a repair takes the list, carries it back to the page of each viewport, clips to it
// and renders the visible display lists. Points go from the page to the layout, then to the
// device's default user space, then to its pixels. An interrupted repair puts its boxes back for
// the next one.
constexpr double kPointsPerMillimetre = 72 / 25.4;

VeDev& veExistingDev(VeDev* device) {
  // The pointer is looked up before it is used, so a stale or null one fails and is not followed.
  if (std::ranges::count(ve().devices, device) > 0) return *device;
  ve_report_unknown("device", device);
  ve_fail(VE_INVALID_DEVICE);
}

GPS_box pixel_extent(const GPS_device& device) {
  const GPS_box box = device.bounds.box();
  // The bounds include their last pixel: 0 to 99 covers an extent of 0 to 100.
  return {box.x0, box.y0, box.x1 + 1, box.y1 + 1};
}

GPS_matrix inverse(const GPS_matrix& matrix) {
  const std::optional<GPS_matrix> result = GPS_matrix_invert(matrix);
  if (!result) ve_check(GPS_set_error(GPSundefinedresult));
  return *result;
}

GPS_matrix page_to_device(const VeVp& vp, const VeDev& device) {
  // The leftmost matrix applies first.
  return vp.to_layout() * device.layout_to_hardware * device.gps_device->default_matrix;
}

void damage(VeDev& device, const VeVp& vp, const GPS_box& box, double margin) {
  // Must come before the margin, which would give an empty box an area.
  if (box.empty()) return;
  veBoxListCheckAndAdd(device.damage,
                       GPS_transform_box(page_to_device(vp, device), box).grown(margin));
}

void veAddGPSBox(const GPS_box& box) {
  GPS_add_rectangle({box.x0, box.y0}, {box.width(), box.height()});
}

void IvSetGPSClippingPath(const VeBoxList& boxes) {
  GPSnewpath();
  // All boxes go into one path, since clipping to them one after another would leave just their
  // intersection.
  for (const GPS_box& box : boxes) veAddGPSBox(box);
  ve_check(GPSclip());
  GPSnewpath();
}

void RepairActionVpDown(VeVp& vp, const VeDev& device, const VeBoxList& damage) {
  const GPS_matrix to_device = page_to_device(vp, device);
  const VeBoxList boxes = veClipFBoxes(veTransformFBoxes(damage, inverse(to_device)), vp.box);
  if (boxes.empty()) return;
  const GPS_saved_state saved;
  GPSsetmatrix(to_device);
  IvSetGPSClippingPath(boxes);
  // The clip stays where it is on the device when the matrix changes. The matrix now starts at the
  // layout, because rendering adds the view's step from page to layout itself.
  GPSinitmatrix();
  GPSconcat(device.layout_to_hardware);
  const VeView view = {vp, vp.to_layout()};
  for (const VeDl* dl : vp.display_lists) {
    if (!dl->visible) continue;
    for (VePrim* prim : dl->members) VeRenderPrim(*prim, view);
  }
}

void repair(const VeDev& device, const VeBoxList& damage) {
  {
    const GPS_saved_state saved;
    ve_check(GPSsetdevice(*device.gps_device));
    for (VeVp* vp : device.viewports) RepairActionVpDown(*vp, device, damage);
  }
  veCheckDevice(*device.gps_device);
}

}  // namespace

VeDev& VeCreateDevice(GPS_device* gps_device) {
  if (!gps_device) ve_fail(VE_INVALID_DEVICE);
  const GPS_box pixels = pixel_extent(*gps_device);
  // The default matrix may flip an axis, hence the absolute values below. At 300 pixels an inch,
  // 2550 by 3300 pixels make 612 by 792 points. A matrix without an inverse fails here, before the
  // device is listed.
  const GPS_point size =
      GPS_dtransform(inverse(gps_device->default_matrix), {pixels.width(), pixels.height()});
  VeDev& device = *ve().devices.emplace_back(create<VeDev>());
  device.gps_device = Ref(gps_device);
  device.width = std::abs(size.x);
  device.height = std::abs(size.y);
  VeSetDeviceTransform(&device, {}, 1, 1, 0);
  return device;
}

void VeSetDeviceTransform(VeDev* device, GPS_point origin, double scale_x, double scale_y,
                          double degrees) {
  VeDev& known = veExistingDev(device);
  // Moves the origin to zero, scales, rotates, turns millimetres into points with y flipped, and
  // moves to the middle. On a width of 612, with origin x 100 and no scaling or rotation, x 125.4
  // lands at 306 + 72 = 378.
  known.layout_to_hardware = GPStranslatematrix(-origin) * GPSscalematrix(scale_x, scale_y) *
                             GPSrotatematrix(degrees) *
                             GPSscalematrix(kPointsPerMillimetre, -kPointsPerMillimetre) *
                             GPStranslatematrix({known.width / 2, known.height / 2});
}

void VeSetDeviceLayoutToHardwareMatrix(VeDev* device, const GPS_matrix& matrix) {
  VeDev& known = veExistingDev(device);
  // The field ends in default user space, so the default matrix is taken out here; page_to_device
  // puts it back.
  known.layout_to_hardware = matrix * inverse(known.gps_device->default_matrix);
}

void VeAssignVpToDevice(VeVp* vp, VeDev* device) {
  veExistingVp(vp);
  Vec<VeVp*>& shown = veExistingDev(device).viewports;
  if (std::ranges::count(shown, vp) > 0) ve_fail(VE_VP_ALREADY_ASSIGNED);
  shown.push_back(vp);
  damage(*device, *vp, vp->box, 0);
}

void VeDamageArea(VeVp* vp, const GPS_box& box, double margin) {
  veExistingVp(vp);
  for (VeDev* device : ve().devices) {
    if (std::ranges::count(device->viewports, vp) > 0) damage(*device, *vp, box, margin);
  }
}

void VeRepairDevice(VeDev* device) {
  // The list is emptied before rendering starts, so a failure other than an interrupt leaves this
  // damage forgotten.
  VeBoxList boxes = std::exchange(veExistingDev(device).damage, {});
  boxes = veClipFBoxes(boxes, pixel_extent(*device->gps_device));
  if (boxes.empty()) return;
  // An interrupt left from before must not stop this repair.
  VeSetInterrupt(false);
  try {
    repair(*device, boxes);
  } catch (const CallFailure& failure) {
    VeSetInterrupt(false);
    // The boxes return as clipped to the device, and the next repair starts over with all of them.
    if (failure.number == VE_USER_INTERRUPT) device->damage = std::move(boxes);
    throw;
  }
}

void veShowBBox(const GPS_box& box, double& gray) {
  const GPS_saved_state saved;
  ve_check(GPSsetgray(gray));
  GPSnewpath();
  veAddGPSBox(box);
  ve_check(GPSfill());
  // The caller keeps the gray between calls; once past 1 it starts again at 0.
  gray = gray <= 1 ? gray + 0.1 : 0;
}

}  // namespace rip::plugin::trapper
