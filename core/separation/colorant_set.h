// The colorants of a page: which ones a device puts on its plates, how they lie in the raster, and
// the numbers by which colours name them.
//
// A set is made by setpagedevice and shared by the graphics states of that device. Colorants that
// only the job names get numbers too; nothing is painted for them.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/colour/color_space.h"
#include "core/dl/dl_color.h"
#include "core/interp/object.h"
#include "core/separation/separation_layout.h"

namespace rip {

struct gstate_record;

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

constexpr int32_t kMostColorants = 1024;

enum class ColorantType : uint8_t { process, spot, extra_spot };

struct produced_colorant {
  std::string name;
  int32_t index;
  ColorantType type = ColorantType::spot;
  colorant_placement place = {};
  bool look_learned = false;  // from a colour of the page in progress
  bool ordered = false;       // by the device's SeparationOrder
  // What it looks like, as far as anybody says so.
  float srgb[3] = {-1, -1, -1};
  float cmyk[4] = {0, 0, 0, 1};
  float neutral_density = 1;
};

// Texts, since a restore may take the names away.
struct known_colorant {
  std::string name;                  // empty: no colorant has this number
  bool reserved = false;             // a colour has named it, but the page knows nothing of it
  bool of_page = false;              // the number was given out for one page
  bool background = false;           // takes only what is painted in it
  int32_t painted_as = kNoColorant;  // another colorant that stands in for it
  bool by_job = false;               // an operator has named it, and not the device
};

// The plates of a device while a halftone has put its own in their place.
struct plate_layout {
  bool separations;
  std::vector<produced_colorant> produced;
  std::vector<known_colorant> known;
  int save_level;  // of the halftone
};

struct screen_angle {
  double angle;
  bool overrides;  // that of the job's screens
  bool operator==(const screen_angle&) const = default;
};

// What the job says about an ink, for trapping.
struct ink_details {
  enum class Type : uint8_t { normal, transparent, opaque, opaque_ignore };
  Type type = Type::normal;
  std::optional<float> neutral_density = {};
};

// The colorants that one stands for.
struct colorant_mapping {
  std::vector<int32_t> inks;
  bool by_job = false;  // an operator has made it, and not the device
};

// Of a page of any inks that takes its colours in a device space and spreads each component over
// the inks that its colorant is mapped to.
struct process_mapping {
  static constexpr int kLevels = 256;

  SpaceKind space;
  std::vector<int32_t> colorants = {};  // of the components
  // For each component and each process ink, what every level of the one makes of the other; both
  // with 0 for full ink.
  std::vector<float> curves = {};
};

struct colorant_set {
  uint32_t references = 1;
  uint32_t serial = 0;  // no other set ever had it, nor this one before a change
  ProcessModel model = ProcessModel::gray;
  std::vector<int32_t> process;  // the process colorants in the model's order
  bool separations = false;      // pages come apart into their colorants
  Interleaving interleaving = Interleaving::none;
  SeparationStyle style = SeparationStyle::monochrome;
  int32_t values_per_component = 256;       // ValuesPerComponent: 2, 256 or 1024
  std::vector<produced_colorant> produced;  // in the order of the plates
  // Of rasters that hold several colorants, in the device's order. They have no numbers yet.
  std::vector<produced_colorant> channels = {};
  // Plates come one by one in such rasters, each in the device's black.
  bool prints_gray = false;
  std::vector<known_colorant> known;                                    // by colorant number
  std::map<std::string, screen_angle, std::less<>> screen_angles = {};  // DefaultScreenAngles
  std::map<std::string, ink_details, std::less<>> inks = {};            // ColorantDetails
  // By names: a shop maps those of thousands of customers, and a page has numbers for a thousand.
  std::map<std::string, colorant_mapping, std::less<>> mappings = {};
  std::optional<process_mapping> alternative = {};
  int32_t gray_colorant = kNoColorant;  // the one that prints gray, if it is a single one

  bool keeps_plates = false;   // whatever jobs ask for
  bool adds_plates = false;    // for the spot colours that a page paints with
  bool adds_channels = false;  // the same, in a raster that takes more than it must have
  int32_t most_spot_plates = 0;
  std::vector<std::string> omit = {};  // plates that are left out when they are blank
  bool rejects_preseparated = false;
  std::optional<plate_layout> device_layout = {};
  // As it was before a job's operators have changed it, which happened at that save level.
  std::shared_ptr<const colorant_set> before_change = {};
  int changed_at_level = 0;

  // Of the page in progress.
  uint64_t followed_space = 0;  // fingerprint of the colour space that painted last
  std::vector<produced_colorant> without_plate = {};  // spot inks, for their traps on the others
  // By objects that have left the display list: the job's, and those of BeginPage.
  std::set<int32_t> marked_in_parts = {}, marked_by_device_in_parts = {};

  bool contone() const { return values_per_component != 2; }
  // Each colorant has a plate of its own, however its raster looks.
  bool has_plates() const { return interleaving == Interleaving::none || prints_gray; }
};

// At start-up: the graphics states that referred to sets are gone.
void colorant_sets_init();

// From the page device dictionary. Null after raising an error.
[[nodiscard]] colorant_set* colorant_set_create(const ps_object& page_device);
void colorant_set_addref(colorant_set* set);
void colorant_set_release(colorant_set* set);
void colorant_sets_each(const std::function<void(colorant_set&)>& each);
// Colour chains and screens are made anew for it.
void colorant_set_changed(colorant_set& set);

// The set of the state's page; that of a gray one before there has been any.
const colorant_set& page_colorants(const gstate_record& gstate);

// The colorant that a colour space names: kColorantAll, kColorantNone for /None, and kNoColorant
// for what the page doesn't print.
int32_t page_colorant(const colorant_set& set, std::string_view name);
// The same for a colour that is to be painted. On a page with an alternative space that is done in
// the components of this space, and in no ink by itself.
int32_t painted_colorant(const colorant_set& set, std::string_view name);
// Of a page in RGB: red, green or blue, which no ink of that name is to be taken for.
bool colorant_is_light(const colorant_set& set, std::string_view name);
// The number of a name, known to the page or not; kNoColorant when it has none, or there is no room
// for another.
int32_t colorant_set_lookup_index(const colorant_set& set, std::string_view name);
int32_t colorant_set_index_add(colorant_set& set, std::string_view name);
// Makes the colorant known to the page; false when there are too many. Or takes it away: colours
// that name it are then made of other inks. /All takes away every one, and names that the page
// doesn't know give false.
[[nodiscard]] bool colorant_add(colorant_set& set, std::string_view name);
[[nodiscard]] bool colorant_remove(colorant_set& set, std::string_view name);
// Before a job's operator changes the set. What it was comes back when the job ends.
void colorant_set_keep(colorant_set& set);
// By the page's DefaultScreenAngles and the system parameter OverrideAngle.
std::optional<screen_angle> colorant_set_screen_angle(const colorant_set& set,
                                                      std::string_view name);
// A plate for the colorant, with the look that its name tells.
produced_colorant standard_colorant(const colorant_set& set, int32_t colorant);
// As its plate has it, or would have it.
produced_colorant look_of_colorant(const colorant_set& set, int32_t colorant);
// The neutral density of white, and of all that is lighter. Nobody sees traps of such an ink.
constexpr float kLightInk = .1f;
// A spot colour is as dark as it looks, unless the job says otherwise: as dark as its equivalent in
// process inks, and at least `least`. Pure green light, for one, is brighter than any green ink.
void set_density_of_look(const colorant_set& set, produced_colorant& colorant, double least = 0);
bool colorant_is_background(const colorant_set& set, int32_t colorant);
// The colorant that stands in for this one, which mostly is the same.
int32_t colorant_painted_as(const colorant_set& set, int32_t colorant);
// Empty for what isn't a single colorant.
std::string_view colorant_name(const colorant_set& set, int32_t colorant);

// In place of the list that the colorant had.
void colorant_mapping_set(colorant_set& set, std::string_view colorant, std::vector<int32_t> inks,
                          bool by_job = false);
// The list that the colorant has, whether or not the page has its inks. Empty without one.
std::span<const int32_t> colorant_wanted_in(const colorant_set& set, std::string_view colorant);
// What it is printed in. Empty also on a composite page that lacks one of the inks: there the
// colorant looks as it does without a list.
std::span<const int32_t> colorant_entry_lookup(const colorant_set& set, std::string_view colorant);
// The name of the one ink that this one is printed in; its own, unless it is mapped to another.
std::string_view colorant_printed_in(const colorant_set& set, std::string_view name);
// Whether several of a job's inks are printed in this one.
bool colorant_is_shared(const colorant_set& set, int32_t ink);
// The first mapping whose list holds the ink, or null.
const colorant_mapping* colorant_mapping_reverse(const colorant_set& set, int32_t ink);
// Empty unless the colorant is a component of the alternative space and the ink a process ink.
std::span<const float> colorant_mapping_curve(const colorant_set& set, int32_t colorant,
                                              int32_t ink);

}  // namespace rip
