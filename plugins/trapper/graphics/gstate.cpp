// Start-up, the gsave stack, and the parameters of the graphics state.
#include "plugins/trapper/graphics/gstate.h"

#include "plugins/trapper/graphics/paint.h"
#include "plugins/trapper/graphics/path_operators.h"
#include "plugins/trapper/graphics/text/text_state.h"

namespace rip::plugin::trapper {

// `gps_state` is set first because the library's functions reach the state through it. The bottom
// of the stack is copied last, once device, path and colour are in place.
void GPSstartup(GPS_state& state) {
  gps_state = &state;
  state.current.device = Ref(&state.nulldevice);
  state.current.path = GPS_new_path();
  state.text = create<GPS_text_state>();
  GPS_init_color();
  state.saved.reserve(32);
  state.saved.push_back(state.current);
}

int GPSgsave() {
  gps().saved.push_back(gstate());
  return GPS_device_result(gstate().device->after_gsave());
}

int GPSgrestore() {
  GPS_state& state = gps();
  // Closed only at the end, when the state is whole again.
  const Ref<GPS_device> old_device = state.current.device;
  // The bottom entry is copied and not moved, so a grestore without a gsave returns to it any
  // number of times and the stack never runs empty.
  if (state.saved.size() > 1) {
    state.current = std::move(state.saved.back());
    state.saved.pop_back();
  } else {
    state.current = state.saved.back();
  }
  if (!state.current.device->after_grestore()) return GPS_set_error(GPSdeviceerror);
  return GPS_sync_color();
}

// Flatness and font keep their values. When the device refuses to reset the clip, the matrix, path
// and line settings are already reset but the colour is not.
int GPSinitgraphics() {
  GPS_gstate& state = gstate();
  GPSinitmatrix();
  GPSnewpath();
  state.line_width = 1;
  state.line_cap = LineCap::butt;
  state.line_join = LineJoin::miter;
  state.miter_limit = 10;
  return GPSinitclip() < 0 ? -1 : GPSsetgray(0);
}

// The device goes in first, since the default matrix and the clip reset come from the current
// device. It stays in even on failure.
int GPSsetdevice(GPS_device& device) {
  gstate().device = Ref(&device);
  return GPSinitgraphics();
}

// A busy device is not erased, yet the graphics state is still reset. A failed erase leaves the
// state alone.
int GPSerasepage(int flag) {
  GPS_device& device = *gstate().device;
  if (!device.busy && !device.erase_page(flag)) return GPS_set_error(GPSdeviceerror);
  return GPSinitgraphics();
}

// The numbers follow the order of the enum: 0 butt, 1 round, 2 square.
int GPSsetlinecap(int cap) {
  if (cap < 0 || cap > 2) return GPS_set_error(GPSrangecheck);
  gstate().line_cap = LineCap(cap);
  return 0;
}

int GPSsetlinejoin(int join) {
  if (join < 0 || join > 2) return GPS_set_error(GPSrangecheck);
  gstate().line_join = LineJoin(join);
  return 0;
}

int GPSsetmiterlimit(double limit) {
  // Written as a negation so that NaN is refused too.
  if (!(limit >= 1)) return GPS_set_error(GPSrangecheck);
  gstate().miter_limit = limit;
  return 0;
}

std::optional<GPS_point> GPSitransform(GPS_point p) {
  if (!GPS_ctm_is_regular()) return {};
  return GPS_itransform(gstate().ctm, p);
}

bool GPS_ctm_is_regular() {
  if (GPS_matrix_determinant(gstate().ctm) != 0) return true;
  GPS_set_error(GPSundefinedresult);
  return false;
}

}  // namespace rip::plugin::trapper
