// All that the Ve layer keeps for a zone. Its records stay in the pool until the program drops it.
#pragma once

#include <array>

#include "framework/plugin_records.h"
#include "plugins/trapper/graphics/gstate.h"

namespace rip::plugin::trapper {

struct VeDl;
struct VeVp;
struct VeDev;

enum SpreadWidthIndex { kNormalWidth, kSmallTextWidth, kImageWidth, kBlackWidth };

// How the colour of a trap against an image is chosen from the flat colour's inks.
enum class ColourAlgorithm { none, darkest_separation, special1, special2 };

struct VeTintDensity {
  int32_t separation = -1;
  float tint = 0, density = 0;
};

struct VeState {
  GPS_state gps;

  // From the program.
  trap_param_record params;
  double scale = 8;                // its pixels for one of our units
  double point = 2400 / 72.0 / 8;  // in our units
  int32_t separation_count = -1;   // until it is asked for
  TrapObject pending_object = 0;   // for the next primitive

  // Settings.
  std::array<double, 11> spread_widths = {0.088, 0.088, 0.088, 0.088, 0.088,
                                          0.088, 0.088, 0.088, 0.088, 0.088};
  ColourAlgorithm colour_algorithm = ColourAlgorithm::special2;
  bool path_cache = true;
  bool gps_path_primitives = true;  // else new primitives are edit paths
  float stroke_width = 0;           // of new primitives
  Vec<String> font_names;           // as the page knows its fonts

  // Kept for a renderer of contents; trapping reads none of them.
  double vignette_resolution = 1;
  double raster_resolution = 2;
  double imagemask_resolution = 2;

  Vec<VeDl*> display_lists;
  Vec<VeVp*> viewports;
  Vec<VeDev*> devices;
  VeDl* active_dl = nullptr;
  VeVp* current_vp = nullptr;
  const VeVp* numbered_vp = nullptr;     // whose stacking order the primitives carry
  bool has_indeterminate_prims = false;  // images or gradients
  SpreadColor* spread_colour = nullptr;
  std::array<VeTintDensity, 256> tint_densities;  // some that were asked for
  bool interrupted = false;
};

inline VeState* ve_state = nullptr;
inline VeState& ve() {
  return *ve_state;
}

// Makes a new state, of the graphics library too. The one before is not touched.
void VeStartup();

// Widths are in our units.
void VeSetCurDefaultSpreadWidth(int index, double width);
double VeGetCurDefaultSpreadWidth(int index);
inline bool VeSetPathCache(bool on) {
  return std::exchange(ve().path_cache, on);
}
inline void VeSetInterrupt(bool on) {
  ve().interrupted = on;
}
inline bool veInterrupted() {
  return ve().interrupted;
}

// While it lives, device space is the page's, the path is a new one and the device notices nothing.
class VePageSpace {
 public:
  VePageSpace();

 private:
  GPS_device_busy busy_;
  GPS_saved_state saved_;
};

}  // namespace rip::plugin::trapper
