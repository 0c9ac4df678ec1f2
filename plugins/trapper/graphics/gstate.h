// The state of GPS, the engine's own small PostScript-like graphics library, and its graphics
// state.
//
// Operations that can fail answer 0, or -1 with the reason in `gps().error`. Those that make
// something answer null or nothing in place of -1.
#pragma once

#include "plugins/trapper/graphics/colour.h"
#include "plugins/trapper/graphics/device.h"

namespace rip::plugin::trapper {

enum GPS_error : int32_t {
  GPSnocurrentpoint = 1,
  GPSundefinedresult = 2,
  GPSlimitcheck = 3,
  GPSrangecheck = 4,
  GPSunimplemented = 5,
  GPSinvalidfont = 6,
  GPSundefined = 7,
  GPSdeviceerror = 8,
  GPScancel = 9,
};

enum class LineCap { butt, round, square };
enum class LineJoin { miter, round, bevel };

struct GPS_scaled_font;
struct GPS_text_state;

struct GPS_gstate {
  GPS_matrix ctm;
  LineCap line_cap = LineCap::butt;
  LineJoin line_join = LineJoin::miter;
  double line_width = 1;
  double miter_limit = 10;
  double flatness = 1;
  PathRef path;
  ShapeRef clip;  // normalised; null for the whole device
  GPS_color color;
  const GPS_scaled_font* font = nullptr;
  Ref<GPS_device> device;
};

struct GPS_state {
  GPS_device nulldevice;
  GPS_gstate current;
  Vec<GPS_gstate> saved;  // the first is the state of start-up, and stays
  GPS_text_state* text = nullptr;
  int32_t charpath_depth = 0;  // above 0 painting leaves the path to grow
  int32_t error = 0;
};

inline GPS_state* gps_state = nullptr;
inline GPS_state& gps() {
  return *gps_state;
}
inline GPS_gstate& gstate() {
  return gps_state->current;
}

// Makes `state`, a new one, the library's. The one before is not touched.
void GPSstartup(GPS_state& state);

inline int GPS_set_error(int32_t error) {
  gps().error = error;
  return -1;
}
inline int GPS_device_result(bool succeeded) {
  return succeeded ? 0 : GPS_set_error(GPSdeviceerror);
}

// Where the library remarks on what it passes over. Nobody reads it but with a debugger.
inline void gps_message(const char* /*template*/, ...) {}

// Both change the stack even when the device then fails.
int GPSgsave();
int GPSgrestore();

// A gsave, undone when this goes. A device that fails on either keeps the reason in its error word.
class GPS_saved_state {
 public:
  GPS_saved_state() : depth_(gps().saved.size()) { GPSgsave(); }
  ~GPS_saved_state() {
    while (gps().saved.size() > depth_) GPSgrestore();
  }
  GPS_saved_state(const GPS_saved_state&) = delete;

 private:
  size_t depth_;
};

int GPSinitgraphics();
int GPSsetdevice(GPS_device& device);
int GPSerasepage(int flag);

inline void GPSsetlinewidth(double width) {
  gstate().line_width = std::abs(width);
}
inline void GPSsetflat(double flatness) {
  gstate().flatness = std::abs(flatness);
}
int GPSsetlinecap(int cap);
int GPSsetlinejoin(int join);
int GPSsetmiterlimit(double limit);

inline void GPSinitmatrix() {
  gstate().ctm = gstate().device->default_matrix;
}
inline void GPSsetmatrix(const GPS_matrix& matrix) {
  gstate().ctm = matrix;
}
inline void GPSconcat(const GPS_matrix& matrix) {
  gstate().ctm = matrix * gstate().ctm;
}
inline void GPStranslate(GPS_point by) {
  GPSconcat(GPStranslatematrix(by));
}
inline GPS_point GPStransform(GPS_point p) {
  return GPS_transform(gstate().ctm, p);
}
inline GPS_point GPSdtransform(GPS_point p) {
  return GPS_dtransform(gstate().ctm, p);
}
std::optional<GPS_point> GPSitransform(GPS_point p);
// False, with the error set, when the matrix is singular.
bool GPS_ctm_is_regular();

}  // namespace rip::plugin::trapper
