// Ve devices: a device of the graphics library, the viewports that it shows, and what of them must
// be drawn again. Traps are made by repairing that damage.
#pragma once

#include "plugins/trapper/primitives/box_list.h"
#include "plugins/trapper/primitives/viewport.h"

namespace rip::plugin::trapper {

struct VeDev {
  Ref<GPS_device> gps_device;
  double width, height;  // in its default user space
  // From the layout to that space. A layout is in millimetres with y upwards, unless it is set.
  GPS_matrix layout_to_hardware;
  Vec<VeVp*> viewports;
  VeBoxList damage;  // in device space
};

VeDev& VeCreateDevice(GPS_device* gps_device);
// Puts `origin` of the layout into the middle of the device.
void VeSetDeviceTransform(VeDev* device, GPS_point origin, double scale_x, double scale_y,
                          double degrees);
// `matrix` leads from the layout to device space.
void VeSetDeviceLayoutToHardwareMatrix(VeDev* device, const GPS_matrix& matrix);
// And damages its whole window there.
void VeAssignVpToDevice(VeVp* vp, VeDev* device);

// On every device that shows the viewport. The box is on the page, the margin in device space.
void VeDamageArea(VeVp* vp, const GPS_box& box, double margin);
// Renders all renderable primitives, clipped to the damage, which is then gone; only after
// VE_USER_INTERRUPT does it stay.
void VeRepairDevice(VeDev* device);

// For looking at damage: fills the box, in a lighter gray each time.
void veShowBBox(const GPS_box& box, double& gray);

}  // namespace rip::plugin::trapper
