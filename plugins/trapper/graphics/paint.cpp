// The painting operators.
#include "plugins/trapper/graphics/paint.h"

#include "plugins/trapper/graphics/path_bound.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/stroke.h"

namespace rip::plugin::trapper {
namespace {

// Strokes are handled before this is asked, so what is not `eofill` is a plain fill.
FillRule rule_of(Painting painting) {
  return painting == Painting::eofill ? FillRule::even_odd : FillRule::nonzero;
}

}  // namespace

bool GPS_device_takes(Painting painting) {
  const GPS_device& device = *gstate().device;
  return painting == Painting::stroke ? device.takes_strokes : device.takes_fills;
}

// Makes the shape from the current flatness and line settings without painting it.
ShapeRef GPS_path_shape(const PathRef& path, Painting painting) {
  const GPS_gstate& state = gstate();
  ShapeRef shape = GPS_new_shape();
  GPS_span_target target(*shape);
  if (painting == Painting::stroke) {
    // Flattened before dashing, so that dashes are cut from straight pieces.
    const PathRef lines = GPSboundpath(GPS_dashpath(GPS_flatten_path(path, state.flatness)));
    GPS_stroke_shape(target, *lines, state);
    GPS_shape_normalise(*shape);
  } else {
    GPS_fill_path_shape(target, path, rule_of(painting), state.flatness);
  }
  return shape;
}

void GPS_render_shape(const GPS_shape& shape) {
  GPS_device& device = *gstate().device;
  // An empty shape does not even begin the device.
  if (device.busy || shape.spans.empty()) return;
  device.begin();
  device.fill_spans(0, 0, shape);
  device.end();
}

// The path is dropped after painting, and also when a busy device paints nothing. It stays while a
// charpath is collected, with a singular matrix, and when the device fails.
int GPS_paint(Painting painting) {
  if (gps().charpath_depth > 0) return 0;
  if (!GPS_ctm_is_regular()) return -1;
  GPS_device& device = *gstate().device;
  if (device.busy) {
    // Only measuring.
  } else if (!GPS_device_takes(painting)) {
    // A device that does not take the operation itself gets the finished spans.
    GPS_render_shape(*GPS_path_shape(gstate().path, painting));
  } else if (!(painting == Painting::stroke ? device.stroke() : device.fill(rule_of(painting)))) {
    return GPS_set_error(GPSdeviceerror);
  }
  GPSnewpath();
  return 0;
}

int GPSrectfill(GPS_point corner, GPS_point size) {
  if (!GPS_ctm_is_regular()) return -1;
  if (gps().charpath_depth > 0) {
    GPS_add_rectangle(corner, size);
    return 0;
  }
  if (GPS_device_takes(Painting::fill)) {
    // Painting ends by emptying the current path, so the rectangle is filled on one of its own.
    const Setting<PathRef> own_path(gstate().path, GPS_new_path());
    GPS_add_rectangle(corner, size);
    return GPSfill();
  }
  // Without a device that takes fills no path is needed: the CTM turns the rectangle straight into
  // a parallelogram.
  GPS_shape shape;
  GPS_span_target target(shape);
  GPS_parallelogram_shape(target, gstate().ctm, GPS_box::around(corner, corner + size));
  GPS_render_shape(shape);
  return 0;
}

// An empty path leaves the clip as it was, and is no error. The state's own clip is replaced only
// when the device declines to do the clipping; the path is kept.
int GPS_clip_with_rule(FillRule rule) {
  if (GPSpathisempty()) return 0;
  if (!GPS_ctm_is_regular()) return -1;
  const DeviceAnswer answer = gstate().device->clip(rule);
  if (answer == DeviceAnswer::declined)
    gstate().clip = GPS_path_shape(gstate().path, filling(rule));
  return GPS_device_result(answer != DeviceAnswer::failed);
}

int GPSrectclip(GPS_point corner, GPS_point size) {
  GPSnewpath();
  GPS_add_rectangle(corner, size);
  // The result is held so that the rectangle is removed from the path even when clipping fails.
  // The path from before the call is lost either way.
  const int result = GPSclip();
  GPSnewpath();
  return result;
}

// The device resets its clip first; if it fails, the state's clip stays in force.
int GPSinitclip() {
  if (!gstate().device->initclip()) return GPS_set_error(GPSdeviceerror);
  gstate().clip = nullptr;
  return 0;
}

}  // namespace rip::plugin::trapper
