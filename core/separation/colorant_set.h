// The colorants of a page: which ones a device puts on its plates, how they lie in the raster, and
// the numbers by which colours name them.
//
// A set is made by setpagedevice and shared by the graphics states of that device. Colorants that
// only the job names get numbers too; nothing is painted for them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "core/dl/dl_color.h"
#include "core/interp/object.h"

namespace rip {

enum class ProcessModel : uint8_t { gray, rgb, cmyk, cmy, rgbk, lab, device_n };

// InterleavingStyle of the page device.
enum class Interleaving : int32_t {
  none = 1,   // a plate of its own for every separation
  pixel = 2,  // the colorants of a pixel side by side
  band = 3,   // a plane for each colorant, band by band
  frame = 4,  // a plane for each colorant, one after the other
};

enum class SeparationStyle : int32_t {
  monochrome = 0,
  separations = 1,
  colored_separations = 2,
  progressives = 3,
  composite = 4,
};

struct produced_colorant {
  std::string name;
  int32_t index;
  float srgb[3];  // what it looks like; the first is negative when that is not known
  float cmyk[4];
  float neutral_density;
};

struct colorant_set {
  uint32_t references = 1;
  ProcessModel model = ProcessModel::gray;
  std::vector<int32_t> process;  // the process colorants in the model's order
  Interleaving interleaving = Interleaving::none;
  SeparationStyle style = SeparationStyle::monochrome;
  int32_t values_per_component = 256;       // ValuesPerComponent: 2, 256 or 1024
  std::vector<produced_colorant> produced;  // in the order of the plates
  // By colorant number, empty where there is none. Texts, since a restore may take the names away.
  std::vector<std::string> names;

  bool contone() const { return values_per_component != 2; }
};

// From the page device dictionary. Null after raising an error.
[[nodiscard]] colorant_set* colorant_set_create(const ps_object& page_device);
void colorant_set_addref(colorant_set* set);
void colorant_set_release(colorant_set* set);

// The colorant's number; kColorantNone for /Default, kColorantAll for /All, kNoColorant for a name
// that the set does not know.
int32_t colorant_set_lookup_index(const colorant_set& set, std::string_view name);
// The same, giving a new number to a new name; kNoColorant after limitcheck.
int32_t colorant_set_index_add(colorant_set& set, std::string_view name);

}  // namespace rip
