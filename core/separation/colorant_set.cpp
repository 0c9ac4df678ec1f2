// Building a colorant set from the page device dictionary.
#include "core/separation/colorant_set.h"

#include <algorithm>
#include <cmath>
#include <list>
#include <string_view>

#include "core/colour/named_colors.h"
#include "core/graphics/gstate.h"
#include "core/interp/dict.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/ink_names.h"
#include "core/interp/number.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"
#include "core/separation/separation_detection.h"
#include "core/separation/trapping/trapping_details.h"

namespace rip {

namespace {

// A list, because callers keep pointers to its sets: adding or removing one leaves the others
// where they are.
std::list<colorant_set> sets;  // a few: those of pages in progress
// Goes up for each set made and each change reported, so that a set's serial shows whether it is
// still the one seen before.
uint32_t last_serial;

// Places in kPrivateTemplate, row for row: own[kOrder] is what dictmatch found for the row of
// SeparationOrder. A new key must go in at the same place in both, before the closing count that
// sizes the array. The two pairs below work alike.
enum PrivateKey {
  kColorants,
  kReserved,
  kChannels,
  kOrder,
  kProcessCount,
  kCustom,
  kSrgb,
  kProcess,
  kPresence,
  kPrivateKeys
};
constexpr DictKey kPrivateTemplate[] = {
    {sys::Colorants, {PsType::dict}, kRequired},
    {sys::ReservedColorants, {PsType::dict}, kRequired},
    {sys::ColorChannels, {PsType::array, PsType::packed_array}, kRequired},
    {sys::SeparationOrder, {PsType::array, PsType::packed_array}, kRequired},
    {sys::NumProcessColorants, {PsType::integer}, kRequired},
    {sys::CustomConversions, {PsType::array, PsType::packed_array}, kRequired},
    {sys::sRGB, {PsType::dict}, kRequired},
    {sys::ProcessColorants, {PsType::array, PsType::packed_array}, kRequired},
    {sys::ColorantPresence, {PsType::dict}, kRequired},
};
constexpr std::string_view kRasterChannels = "RasterChannels";  // also in Private
constexpr std::string_view kRasterDetails = "RasterDetails";    // these of the device
constexpr std::string_view kOverrideSeparations = "OverrideSeparations";

enum DeviceKey {
  kModel,
  kPrivate,
  kDetails,
  kInterleaving,
  kValues,
  kSeparations,
  kReject,
  kDeviceOrder,
  kDeviceKeys
};
constexpr DictKey kDeviceTemplate[] = {
    {sys::ProcessColorModel, {PsType::name, PsType::string}},
    {sys::Private, {PsType::dict}, kRequired},
    {sys::SeparationDetails, {PsType::dict}, kRequired},
    {sys::InterleavingStyle, {PsType::integer}, kRequired},
    {sys::ValuesPerComponent, {PsType::integer}, kRequired},
    {sys::Separations, {PsType::boolean}},
    {sys::RejectPreseparatedJobs, {PsType::boolean}},
    {sys::SeparationOrder, {PsType::array, PsType::packed_array}},
};

enum DetailsKey { kStyle, kFewestSpots, kMostSpots, kOrdering, kAdd, kOmit, kDetailsKeys };
// After a successful dictmatch the values of required rows are dereferenced without a check. Add
// and Omit may be null and are tested first.
constexpr DictKey kDetailsTemplate[] = {
    {sys::SeparationStyle, {PsType::integer}, kRequired},
    {sys::MinExtraSpotColorants, {PsType::integer}, kRequired},
    {sys::MaxExtraSpotColorants, {PsType::integer}, kRequired},
    {sys::SeparationOrdering, {PsType::integer}, kRequired},
    {sys::Add, {PsType::boolean}},
    {sys::Omit, {{PsType::array, kReadOnly}, {PsType::packed_array, kReadOnly}}},
};

// Without an entry the model stays as the set had it. A name that isn't in the table raises
// rangecheck.
bool read_model(const ps_object* object, ProcessModel& model) {
  if (!object) return true;
  struct {
    std::string_view name;
    ProcessModel model;
  } static constexpr kModels[] = {
      {"DeviceGray", ProcessModel::gray},  {"DeviceRGB", ProcessModel::rgb},
      {"DeviceCMYK", ProcessModel::cmyk},  {"DeviceCMY", ProcessModel::cmy},
      {"DeviceRGBK", ProcessModel::rgbk},  {"Lab", ProcessModel::lab},
      {"DeviceN", ProcessModel::device_n},
  };
  for (const auto& entry : kModels) {
    if (entry.name == name_or_string_text(*object)) return model = entry.model, true;
  }
  return raise_error(PsError::rangecheck);
}

// Numbers are places in known, so they run from 0 to one below the most colorants. The check
// against this also keeps a wild number from blowing up the vector.
constexpr int32_t kLargestNumber = kMostColorants - 1;

// Enters every name of a dictionary under the number that it stands for.
bool enter_names(colorant_set& set, const ps_object& dict, bool reserved) {
  return dict_each(dict, [&](const ps_object& key, const ps_object& value) {
    if (!key.is(PsType::name) || !value.is(PsType::integer)) {
      return raise_error(PsError::typecheck);
    }
    if (value.integer < 0 || value.integer > kLargestNumber) {
      return raise_error(PsError::rangecheck);
    }
    auto number = size_t(value.integer);
    // Numbers may come in any order and with gaps. If 5 are known and number 7 comes, known grows
    // to 8, and places 5 and 6 stay nameless until their own entries come. A number that is
    // entered again takes the later name, so reserved entries, read second, win.
    if (set.known.size() <= number) set.known.resize(number + 1);
    set.known[number] = {ink_name_text(key), reserved};
    return true;
  });
}

// The number is the place in known. A name that is there twice gives the lower one.
int32_t find_colorant(const colorant_set& set, std::string_view name) {
  auto found = std::find_if(set.known.begin(), set.known.end(),
                            [&](const known_colorant& known) { return known.name == name; });
  return found == set.known.end() ? kNoColorant : static_cast<int32_t>(found - set.known.begin());
}

// Appends in the order of the array and keeps repeats. It can find names only after enter_names
// has filled known.
bool numbers_of(const colorant_set& set, const ps_object& names, std::vector<int32_t>& numbers) {
  for (int i = 0; i < names.length; ++i) {
    if (!names.array[i].is(PsType::name)) return raise_error(PsError::typecheck);
    int32_t index = find_colorant(set, ink_name_text(names.array[i]));
    if (index < 0) {  // the device knows the others
      return raise_error_errorinfo_sysname(PsError::rangecheck, sys::SeparationOrder,
                                           names.array[i]);
    }
    numbers.push_back(index);
  }
  return true;
}

// What a process ink looks like when nobody says so.
void standard_look(produced_colorant& colorant) {
  // The densities of the first four inks are also in set_density_of_look, and the two must agree,
  // or a spot ink that looks like Cyan would differ in density from Cyan. An ink that isn't in the
  // table keeps the look it came with.
  struct {
    std::string_view name;
    float srgb[3], cmyk[4], density;
  } static constexpr kInks[] = {
      {"Cyan", {0, 1, 1}, {1, 0, 0, 0}, 0.61f},   {"Magenta", {1, 0, 1}, {0, 1, 0, 0}, 0.76f},
      {"Yellow", {1, 1, 0}, {0, 0, 1, 0}, 0.16f}, {"Black", {0, 0, 0}, {0, 0, 0, 1}, 1.70f},
      {"Gray", {0, 0, 0}, {0, 0, 0, 1}, 1.70f},   {"Red", {1, 0, 0}, {0, 1, 1, 0}, 0.80f},
      {"Green", {0, 1, 0}, {1, 0, 1, 0}, 0.70f},  {"Blue", {0, 0, 1}, {1, 1, 0, 0}, 1.00f},
  };
  for (const auto& ink : kInks) {
    if (colorant.name != ink.name) continue;
    std::copy_n(ink.srgb, 3, colorant.srgb);
    std::copy_n(ink.cmyk, 4, colorant.cmyk);
    colorant.neutral_density = ink.density;
  }
}

// A missing or null entry isn't an error: the colorant keeps the look that it has. Numbers outside
// 0 to 1 are clamped.
bool read_look(const ps_object& looks, const colorant_set& set, produced_colorant& colorant) {
  const ps_object* srgb = ink_lookup(looks, colorant.name);
  if (!srgb || srgb->is(PsType::null)) return true;
  if (!srgb->is_array()) return raise_error(PsError::typecheck);
  if (srgb->length != 3) return raise_error(PsError::rangecheck);
  for (int i = 0; i < 3; ++i) {
    if (!srgb->array[i].is_number()) return raise_error(PsError::typecheck);
    colorant.srgb[i] = static_cast<float>(std::clamp(number_value(srgb->array[i]), 0.0, 1.0));
  }
  // All the black that the colour has, and the rest in the other inks.
  float most = std::max({colorant.srgb[0], colorant.srgb[1], colorant.srgb[2]});
  // For sRGB 0.8, 0.4, 0.2 the most is 0.8, which gives cyan 0, magenta 0.5, yellow 0.75 and black
  // 0.2. Pure black has a most of 0 and would divide by it, so it gets black alone.
  for (int i = 0; i < 3; ++i) colorant.cmyk[i] = most > 0 ? 1 - colorant.srgb[i] / most : 0;
  colorant.cmyk[3] = 1 - most;
  // Works from cmyk, so it has to follow the lines that fill it.
  set_density_of_look(set, colorant);
  return true;
}

// A missing or null dictionary leaves the set without angles of its own. An entry must have an
// Angle; without Override it gives way to the system's angle.
bool read_screen_angles(colorant_set& set, const ps_object& page_device) {
  const ps_object* angles;
  if (!dictmatch_key(page_device, {sys::DefaultScreenAngles, {PsType::dict, PsType::null}}, angles))
    return false;
  if (!angles || angles->is(PsType::null)) return true;
  return dict_each(*angles, [&](const ps_object& colorant, const ps_object& entry) {
    constexpr DictKey kKeys[] = {{sys::Angle, {PsType::integer, PsType::real}, kRequired},
                                 {sys::Override, {PsType::boolean}}};
    const ps_object* values[std::size(kKeys)];
    if (!colorant.is(PsType::name) || !entry.is(PsType::dict))
      return raise_error(PsError::typecheck);
    if (!dictmatch(entry, kKeys, values)) return false;
    set.screen_angles[ink_name_text(colorant)] = {number_value(*values[0]),
                                                  values[1] && values[1]->integer};
    return true;
  });
}

bool read_plate_details(colorant_set& set, const ps_object* const* details) {
  set.adds_plates = details[kAdd] && details[kAdd]->integer;
  set.most_spot_plates = details[kMostSpots]->integer;
  const ps_object* omit = details[kOmit];
  if (!omit) return true;
  if (!is_array_of_names(*omit)) return raise_error(PsError::typecheck);
  for (int i = 0; i < omit->length; ++i) set.omit.push_back(ink_name_text(omit->array[i]));
  return true;
}

// Channels are compared by name, since read_channels gives them no number.
bool is_channel(const colorant_set& set, std::string_view name) {
  return std::ranges::count(set.channels, name, &produced_colorant::name) > 0;
}

// Plates one by one, and inks that the device's raster doesn't have, come in its black.
bool read_channels(colorant_set& set, const ps_object& own, const ps_object& looks) {
  // Without a raster there are no channels, and the private dictionary needn't name them. In the
  // other interleavings a missing list is a typecheck.
  if (set.interleaving == Interleaving::none) return true;
  const ps_object* names = dict_lookup(own, kRasterChannels);
  if (!names || !is_array_of_names(*names)) return raise_error(PsError::typecheck);
  for (int i = 0; i < names->length; ++i) {
    produced_colorant channel = {ink_name_text(names->array[i]), kNoColorant};
    standard_look(channel);
    if (!read_look(looks, set, channel)) return false;
    set.channels.push_back(std::move(channel));
  }
  // Needs process, separations and style to be set already. With process inks Cyan, Magenta,
  // Yellow and Black and a lone Gray channel this is true, as Cyan has no channel.
  set.prints_gray = (set.separations && set.style == SeparationStyle::separations) ||
                    !std::ranges::all_of(set.process, [&](int32_t ink) {
                      return is_channel(set, colorant_name(set, ink));
                    });
  return true;
}

// Fills the set in steps that build on each other: the dictionaries are matched first, then come
// the plain settings, then the names with their numbers, and last the channels and plates, which
// need all of these. The first failure ends it and leaves the set half filled, which is why
// colorant_set_create gives it up.
bool fill_set(colorant_set& set, const ps_object& page_device) {
  const ps_object* device[kDeviceKeys];
  const ps_object* own[kPrivateKeys];
  const ps_object* details[kDetailsKeys];
  if (!dictmatch(page_device, kDeviceTemplate, device) ||
      !dictmatch(*device[kPrivate], kPrivateTemplate, own) ||
      !dictmatch(*device[kDetails], kDetailsTemplate, details) ||
      !read_model(device[kModel], set.model) || !read_screen_angles(set, page_device) ||
      !read_colorant_details(page_device, set)) {
    return false;
  }
  int32_t interleaving = device[kInterleaving]->integer, style = details[kStyle]->integer;
  int32_t values = device[kValues]->integer;
  // Has to precede the casts to the enumerations below, which would take any number.
  if (interleaving < 1 || interleaving > 4 || style < 0 || style > 4 ||
      (values != 2 && values != 256 && values != 1024)) {
    return raise_error(PsError::rangecheck);
  }
  set.interleaving = static_cast<Interleaving>(interleaving);
  set.style = static_cast<SeparationStyle>(style);
  set.values_per_component = values;
  // Where the colorants of a pixel stay together there is no plate for another.
  const bool together =
      set.interleaving != Interleaving::none &&
      (set.style == SeparationStyle::monochrome || set.style == SeparationStyle::composite);
  set.separations = !together && device[kSeparations] && device[kSeparations]->integer;
  const ps_object* keeps = dict_lookup(page_device, kOverrideSeparations);
  // The key isn't in the template, so its type is checked here: anything but a true boolean counts
  // as false, without an error.
  set.keeps_plates = keeps && keeps->is(PsType::boolean) && keeps->integer;
  set.rejects_preseparated = device[kReject] && device[kReject]->integer;
  std::vector<int32_t> order;
  // The order matters: numbers_of looks up what both calls of enter_names have entered, and
  // read_channels goes through set.process.
  if (!read_plate_details(set, details) || !enter_names(set, *own[kColorants], false) ||
      !enter_names(set, *own[kReserved], true) || !numbers_of(set, *own[kProcess], set.process) ||
      !numbers_of(set, *own[kOrder], order) ||
      !read_channels(set, *device[kPrivate], *own[kSrgb])) {
    return false;
  }
  const ps_object* rasters = dict_lookup(page_device, kRasterDetails);
  // Such a page can't get a separate plate, so what is added has to become a channel in its shared
  // raster. That takes a device that adds plates and has raster details.
  set.adds_channels = together && set.adds_plates && rasters && rasters->is(PsType::dict);
  for (int32_t index : order) {
    produced_colorant colorant = standard_colorant(set, index);
    if (!read_look(*own[kSrgb], set, colorant)) return false;
    // The private order says what is produced; only a non-empty SeparationOrder in the page device
    // itself makes these plates count as ordered.
    colorant.ordered = device[kDeviceOrder] && device[kDeviceOrder]->length > 0;
    set.produced.push_back(colorant);
  }
  return true;
}

// Undoes what was changed at a deeper save level than the one given. With level 1, a set first
// changed at level 2 goes back, and one changed at level 1 stays.
void take_back_changes(int level) {
  for (colorant_set& set : sets) {
    if (!set.before_change || set.changed_at_level <= level) continue;
    const uint32_t references = set.references;
    // Copies to a temporary first, because the set owns the earlier state and would let go of it
    // in the middle of the assignment. The copy has no before_change, so the next change is kept
    // anew.
    set = colorant_set(*set.before_change);
    // The count belongs to those who hold the set now, not to its contents; the copy's older count
    // would free it too early or too late.
    set.references = references;
    // The copy brought its old serial along. A new one shows that the contents differ from those
    // just before.
    colorant_set_changed(set);
  }
}

// A restore that ends above the server level leaves the sets alone, so changes last through the
// saves and restores within a job.
bool forget_after_job(int level) {
  if (level > kServerLevel) return true;
  separation_detection_reset();
  take_back_changes(level);
  separation_layouts_restore(level);
  return true;
}

}  // namespace

// Empties the list whatever the reference counts are, so no pointer to a set may outlive this
// call.
void colorant_sets_init() {
  register_restore_hook(forget_after_job);
  sets.clear();
  separation_detection_reset();
}

// The set is filled in its place in the list, so its address is final from the start. Returns null
// after an error.
colorant_set* colorant_set_create(const ps_object& page_device) {
  colorant_set& set = sets.emplace_front();
  set.serial = ++last_serial;
  if (fill_set(set, page_device)) return &set;
  colorant_set_release(&set);
  return nullptr;
}

void colorant_set_addref(colorant_set* set) {
  ++set->references;
}

// Found by address, since contents may be alike. After the last release the pointer is dead.
void colorant_set_release(colorant_set* set) {
  if (--set->references == 0) {
    sets.remove_if([set](const colorant_set& one) { return &one == set; });
  }
}

// The callback must not release the last reference to the set that it is given, as the loop still
// needs that set to get to the next.
void colorant_sets_each(const std::function<void(colorant_set&)>& each) {
  for (colorant_set& set : sets) each(set);
}

// To be called after a change of contents, so that whoever compares serials notices it.
void colorant_set_changed(colorant_set& set) {
  set.serial = ++last_serial;
  set.followed_space = 0;
}

// Without colorants in the graphics state the page has a single process ink, number 0, named Gray.
// This set is shared and lives as long as the program.
const colorant_set& page_colorants(const gstate_record& gstate) {
  static const colorant_set gray = {.process = {0}, .produced = {}, .known = {{"Gray"}}};
  return gstate.colorants ? *gstate.colorants : gray;
}

// All and None are settled before the lookup, so they needn't be known. An unknown or reserved
// name gives kNoColorant on any page; a known one has a number on separated pages even when it has
// no plate.
int32_t page_colorant(const colorant_set& set, std::string_view name) {
  if (name == "All") return kColorantAll;
  if (name == "None") return kColorantNone;
  int32_t index = find_colorant(set, name);
  if (index < 0 || set.known[size_t(index)].reserved) return kNoColorant;
  // A separation that wasn't ordered is left out, and so is an ink whose channel stays empty. A
  // composite page without a place for it makes its colours of other inks.
  const bool produced = std::ranges::count(set.produced, index, &produced_colorant::index) > 0;
  return set.separations || produced || is_channel(set, name) ? colorant_painted_as(set, index)
                                                              : kNoColorant;
}

// An alternative outranks the model: on a CMYK device with an RGB alternative, Red is a light, and
// without it a colorant like others.
bool colorant_is_light(const colorant_set& set, std::string_view name) {
  const bool in_light = set.alternative
                            ? set.alternative->space == SpaceKind::device_rgb
                            : set.model == ProcessModel::rgb || set.model == ProcessModel::rgbk;
  return in_light && (name == "Red" || name == "Green" || name == "Blue");
}

// Under an alternative only its own colorants count, and whether the page has a plate for them or
// holds them reserved doesn't matter.
int32_t painted_colorant(const colorant_set& set, std::string_view name) {
  if (colorant_is_light(set, name)) return kNoColorant;
  if (!set.alternative || name == "All" || name == "None") return page_colorant(set, name);
  int32_t index = find_colorant(set, name);
  return std::ranges::count(set.alternative->colorants, index) ? index : kNoColorant;
}

int32_t colorant_set_lookup_index(const colorant_set& set, std::string_view name) {
  return find_colorant(set, name);
}

// A new name enters as reserved: it has a number for use in mappings, but page_colorant doesn't
// offer it until colorant_add lifts that. When known is full, the negative number of the failed
// search comes back.
int32_t colorant_set_index_add(colorant_set& set, std::string_view name) {
  int32_t index = find_colorant(set, name);
  if (index >= 0 || set.known.size() > size_t(kLargestNumber)) return index;
  set.known.push_back({std::string(name), true});
  return static_cast<int32_t>(set.known.size()) - 1;
}

bool colorant_add(colorant_set& set, std::string_view name) {
  int32_t index = colorant_set_index_add(set, name);
  if (index >= 0) set.known[size_t(index)].reserved = false;
  return index >= 0;
}

// Returns false only for an unknown name. A set that keeps its plates reports success and changes
// nothing.
bool colorant_remove(colorant_set& set, std::string_view name) {
  int32_t removed = name == "All" ? kColorantAll : find_colorant(set, name);
  if (removed == kNoColorant) return false;
  if (set.keeps_plates) return true;
  for (size_t i = 0; i < set.known.size(); ++i) {
    // The entry stays in known and is only marked, because numbers are places there and erasing
    // one would shift all behind it.
    if (removed == kColorantAll || size_t(removed) == i) set.known[i].reserved = true;
  }
  // Plates of their own can be left out; what shares a raster keeps its place there.
  if (!set.has_plates()) return true;
  std::erase_if(set.produced, [&](const produced_colorant& colorant) {
    return set.known[size_t(colorant.index)].reserved;
  });
  return true;
}

// Only the first change makes a copy, so several changes in a row are undone together, back to the
// state before the first. The level kept is that of the first change, too.
void colorant_set_keep(colorant_set& set) {
  if (set.before_change) return;
  set.before_change = std::make_shared<const colorant_set>(set);
  set.changed_at_level = vm->save_level;
}

// Looks for the ink, then for Default. A system angle of 0 or more beats either unless the entry
// overrides: with OverrideAngle 45, an entry of 15 gives 45, and 15 if it has Override set.
std::optional<screen_angle> colorant_set_screen_angle(const colorant_set& set,
                                                      std::string_view name) {
  auto entry = set.screen_angles.find(name);
  if (entry == set.screen_angles.end()) entry = set.screen_angles.find("Default");
  std::optional<screen_angle> angle;
  if (entry != set.screen_angles.end()) angle = entry->second;
  if (system_params.OverrideAngle < 0 || (angle && angle->overrides)) return angle;
  return screen_angle{system_params.OverrideAngle, true};
}

// The type must be known before the look is chosen: Gray as a process ink gets the table's look,
// and as a spot ink it doesn't. A density told for the ink beats the table's.
produced_colorant standard_colorant(const colorant_set& set, int32_t colorant) {
  produced_colorant plate = {std::string(colorant_name(set, colorant)), colorant};
  if (std::ranges::count(set.process, colorant)) plate.type = ColorantType::process;
  // A spot ink that is called like light or gray looks as its job says.
  constexpr std::string_view kLights[] = {"Red", "Green", "Blue", "Gray"};
  if (plate.type == ColorantType::process || !std::ranges::count(kLights, plate.name))
    standard_look(plate);
  if (auto ink = set.inks.find(plate.name); ink != set.inks.end()) {
    plate.neutral_density = ink->second.neutral_density.value_or(plate.neutral_density);
  }
  return plate;
}

// What a page has learned of an ink goes first: its plate, then the looks kept for inks without
// one, then the standard.
produced_colorant look_of_colorant(const colorant_set& set, int32_t colorant) {
  for (const auto* colorants : {&set.produced, &set.without_plate}) {
    const auto found = std::ranges::find(*colorants, colorant, &produced_colorant::index);
    if (found != colorants->end()) return *found;
  }
  return standard_colorant(set, colorant);
}

// Leaves process inks and told densities alone. Each ink lets through 1 - amount * (1 -
// 10^-density) of the light, and the logs add up. Full cyan gives 0.61, half cyan about 0.21, and
// cyan with magenta 1.37. All four would give 3.23 and are held to black's 1.70, which also caps
// the least density asked for.
void set_density_of_look(const colorant_set& set, produced_colorant& colorant, double least) {
  constexpr double kDensities[] = {0.61, 0.76, 0.16, 1.70};
  const auto ink = set.inks.find(colorant.name);
  const bool is_told = ink != set.inks.end() && ink->second.neutral_density;
  if (colorant.type == ColorantType::process || is_told) return;
  double density = 0;
  for (size_t i = 0; i < 4; ++i) {
    density -= std::log10(1 - colorant.cmyk[i] * (1 - std::pow(10, -kDensities[i])));
  }
  density = std::min(std::max(density, least), kDensities[3]);
  colorant.neutral_density = std::max(float(density), kLightInk);  // white is an ink, too
}

// The test for a name comes first, as it also rules out numbers outside known, which must not be
// used as a place.
bool colorant_is_background(const colorant_set& set, int32_t colorant) {
  return !colorant_name(set, colorant).empty() && set.known[size_t(colorant)].background;
}

// A number without a name comes back as it is, and so does a colorant that isn't painted as
// another.
int32_t colorant_painted_as(const colorant_set& set, int32_t colorant) {
  if (colorant_name(set, colorant).empty()) return colorant;
  const int32_t other = set.known[size_t(colorant)].painted_as;
  return other == kNoColorant ? colorant : other;
}

// An empty name stands for a number outside known or a gap in it, and the callers test for that.
// The view points into known, so don't hold it while names are added.
std::string_view colorant_name(const colorant_set& set, int32_t colorant) {
  if (colorant < 0 || size_t(colorant) >= set.known.size()) return {};
  return set.known[size_t(colorant)].name;
}

}  // namespace rip
