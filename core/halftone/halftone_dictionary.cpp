// The keys of each HalftoneType.
#include "core/halftone/halftone_dictionary.h"

#include <algorithm>
#include <cmath>

#include "core/colour/tones/calibration_curve.h"
#include "core/devices/files/file_record.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/halftone/spots/spot_lookup.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/ink_names.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/string_text.h"
#include "core/separation/colorant_set.h"
#include "framework/integers.h"

namespace rip {

// Reads a halftone dictionary into halftone_members, with one halftone_member for each screen.
// halftone_dictionary_read first follows redirections to the dictionary that counts and hands it
// to read_type5, read_four or read_single; these end in read_spot_screen or read_threshold_screen.
// Typed keys are read through a Keys object, whose first failure sticks. A reader that returns
// false may leave the members filled in part. Afterwards find, fallback and halftone_type5_member
// pick the member for a colorant.
const int kComponentKeys[4][3] = {{sys::RedFrequency, sys::RedAngle, sys::RedSpotFunction},
                                  {sys::GreenFrequency, sys::GreenAngle, sys::GreenSpotFunction},
                                  {sys::BlueFrequency, sys::BlueAngle, sys::BlueSpotFunction},
                                  {sys::GrayFrequency, sys::GrayAngle, sys::GraySpotFunction}};

namespace {

using Types = std::initializer_list<AllowedType>;
constexpr Types kNumber = {PsType::integer, PsType::real};
constexpr Types kInteger = {PsType::integer};
constexpr Types kBoolean = {PsType::boolean};
constexpr Types kText = {PsType::name, PsType::string};
constexpr Types kArray = {PsType::array, PsType::packed_array};
constexpr Types kString = {PsType::string, PsType::long_string};
constexpr Types kFile = {PsType::file};
constexpr Types kStringOrFile = {PsType::string, PsType::long_string, PsType::file};

// Reads keys until one is wrong; all after that are absent.
class Keys {
 public:
  explicit Keys(const ps_object& dictionary) : dictionary(dictionary) {}

  // Null stands for an absent key as well as for a failed read, so a caller has to look at `ok`
  // before it relies on a value. Once `ok` is false no further key is looked up, and the first
  // error remains the one reported.
  ps_object get(int key, Types types, KeyPresence presence = kOptional) {
    const ps_object* value = nullptr;
    ok = ok && dictmatch_key(dictionary, {static_cast<sys::Number>(key), types, presence}, value);
    return ok && value ? *value : ps_null();
  }
  // After an error this gives `absent`, as for a missing key.
  bool flag(int key, bool absent = false) {
    ps_object value = get(key, kBoolean);
    return value.is(PsType::null) ? absent : value.integer;
  }
  std::string text(int key, KeyPresence presence = kOptional) {
    ps_object value = get(key, kText, presence);
    return value.is(PsType::null) ? "" : std::string(name_or_string_text(value));
  }

  const ps_object dictionary;
  bool ok = true;
};

// A dictionary with its type, after all redirections.
struct Target {
  ps_object dictionary;
  int32_t type = 0;
  // Collected on the way. Each dictionary overwrites halftone_name and each redirection
  // redirected_color, but redirected_halftone changes only where a redirection names a halftone.
  screen_names names = {};
};

// ---------------------------------------------------------------- types and redirections

bool halftone_type_check(Target& target, bool member) {
  if (!target.dictionary.is(PsType::dict)) return raise_error(PsError::typecheck);
  Keys keys(target.dictionary);
  int32_t type = target.type = keys.get(sys::HalftoneType, kInteger, kRequired).integer;
  target.names.halftone_name = keys.text(sys::HalftoneName);
  if (!keys.ok) return false;
  // Types 2, 4 and 5 hold several screens and are refused inside another halftone. Type 199 passes
  // in both places, since follow_redirections goes on to replace it.
  bool single = type == 1 || type == 3 || type == 6 || type == 10 || type == 16 || type == 199;
  return single || (!member && (type == 2 || type == 4 || type == 5)) ||
         raise_error(PsError::rangecheck);
}

bool halftone_redirect(Target& target, ps_object& enclosing) {
  Keys keys(target.dictionary);
  std::string halftone = keys.text(sys::Halftone), color = keys.text(sys::HalftoneColor, kRequired);
  if (!keys.ok) return false;
  if (!halftone.empty()) {
    // This is the caller's variable, so a later redirection without a Halftone key looks for its
    // colour in this dictionary.
    enclosing = switchscreens_lookup(halftone);
    if (enclosing.is(PsType::null)) return raise_error(PsError::undefined);
    if (!enclosing.is(PsType::dict)) return raise_error(PsError::typecheck);
    Keys other(enclosing);
    if (other.get(sys::HalftoneType, kInteger, kRequired).integer != 5) {
      // When the type could not be read, that error has been raised already, and no second one may
      // follow it.
      return other.ok && raise_error(PsError::rangecheck);
    }
    target.names.redirected_halftone = halftone;
  }
  // A redirection at the top level that names no halftone has nothing to look in, which makes its
  // colour undefined.
  const ps_object* found = enclosing.is(PsType::dict) ? dict_lookup(enclosing, color) : nullptr;
  if (!found) return raise_error(PsError::undefined);
  target.dictionary = *found;
  target.names.redirected_color = color;
  return true;
}

// `enclosing` is the type 5 dictionary around it, or a null object.
bool follow_redirections(Target& target, ps_object enclosing) {
  // Ends circles, such as two colours that refer to each other. Sixteen redirections are followed;
  // a dictionary that is still of type 199 after them is a rangecheck.
  constexpr int kMostRedirections = 16;
  for (int count = 0; halftone_type_check(target, enclosing.is(PsType::dict)); ++count) {
    if (target.type != 199) return true;
    if (count == kMostRedirections) return raise_error(PsError::rangecheck);
    if (!halftone_redirect(target, enclosing)) return false;
  }
  return false;
}

// ---------------------------------------------------------------- one screen

void halftone_options_read(Keys& keys, halftone_member& member) {
  // Only the type is checked here. The value that counts is read by halftone_dictionary_read, once
  // for the whole halftone.
  keys.get(sys::Override, kInteger);
  // The member's present value is the default here and for the two flags after it, so what a type
  // 5 halftone sets for itself reaches the members copied from its model.
  member.detect_separation = keys.flag(sys::DetectSeparation, member.detect_separation);
  member.spot.override_frequency =
      keys.flag(sys::OverrideFrequency, member.spot.override_frequency);
  member.spot.override_angle = keys.flag(sys::OverrideAngle, member.spot.override_angle);
  // Not handed down: without the key the flag is false, whatever the model had.
  member.inherit_frequency = keys.flag(sys::InheritFrequency);
  member.inherit_angle = keys.flag(sys::InheritAngle);
}

// With InheritFrequency a frequency of 0 becomes 60, because screen_operands_check refuses
// anything below 0.00001. A dictionary as spot function is refused here, since that check would
// let it through; the other types are left to it.
bool read_spot_screen(Keys& keys, const int (&names)[3], halftone_member& member) {
  ps_object frequency = keys.get(names[0], kNumber, kRequired);
  ps_object angle = keys.get(names[1], kNumber, kRequired);
  ps_object spot_function = keys.get(names[2], {}, kRequired);
  if (!keys.ok) return false;
  if (spot_function.is(PsType::dict)) return raise_error(PsError::typecheck);
  // What is to be inherited is only a placeholder.
  if (member.inherit_frequency && number_value(frequency) <= 0) frequency = ps_integer(60);
  return screen_operands_check(frequency, angle, spot_function, member.spot.operands);
}

bool check_thresholds(const threshold_request& request, bool two_rectangles) {
  if (std::min(request.width, request.height) < 1 ||
      (two_rectangles && std::min(request.width2, request.height2) < 1)) {
    return raise_error(PsError::rangecheck);
  }
  // Only a string shows its length at this point, and it has to match the number of pixels
  // exactly. The length of a file is not checked here.
  const ps_object& source = request.thresholds;
  if (is_any_string(source) && int64_t(string_text(source).size()) != request.pixels()) {
    return raise_error(PsError::rangecheck);
  }
  return (request.cell().fits() && request.bytes() <= kLargestCell) ||
         raise_error(PsError::limitcheck);
}

// `names` are the keys of its two sides and of its data.
bool read_threshold_screen(Keys& keys, int32_t type, const int (&names)[3],
                           halftone_member& member) {
  threshold_request& request = member.thresholds.emplace();
  request.width = keys.get(names[0], kInteger, kRequired).integer;
  request.height = keys.get(names[1], kInteger, kRequired).integer;
  // Type 3 takes strings, types 4 and 10 strings or files, and types 6 and 16 files only.
  Types sources = type == 3 ? kString : type == 4 || type == 10 ? kStringOrFile : kFile;
  request.thresholds = keys.get(names[2], sources, kRequired);
  // Type 4 gets no extra grays, even if the system parameter asks for them.
  request.extra_grays =
      type != 4 && (keys.flag(sys::ScreenExtraGrays) || system_params.ScreenExtraGrays);
  member.thresholds_home = keys.dictionary;
  member.thresholds_key = names[2];
  request.wide = type == 16;
  // Either key is enough to make both required, so half a second rectangle is an error and is not
  // ignored.
  bool second = request.wide && (dict_lookup(keys.dictionary, sys::Width2) ||
                                 dict_lookup(keys.dictionary, sys::Height2));
  if (second) {
    request.width2 = keys.get(sys::Width2, kInteger, kRequired).integer;
    request.height2 = keys.get(sys::Height2, kInteger, kRequired).integer;
  } else if (type == 10) {
    // The two keys of type 10 are the sides of two squares, read above as width and height. With 5
    // and 3, the exchange hands 3 to width2 and height2 and leaves 5 as the height, which makes 5
    // by 5 and 3 by 3.
    request.width2 = request.height2 = std::exchange(request.height, request.width);
  }
  // After a failed read the sizes mean nothing, so `ok` is tested before they are.
  return keys.ok && check_thresholds(request, second || type == 10);
}

int32_t points_to_pixels(double points, double resolution) {
  // At a resolution of 300, 36 points give 150.5. For -36 points the sum is -149.5, and the 1
  // taken off below makes it -150.5, so both directions round alike. The clamp keeps the result
  // within an int32_t.
  double pixels = 0.5 + points * resolution / 72;
  return integer_from_double<int32_t>(std::clamp(pixels < 0 ? pixels - 1 : pixels, -1e9, 1e9));
}

bool halftone_positions(const ps_object& positions, std::vector<colorant_placement>& placements) {
  // Without the key there is one placement with default values; an empty array gives none.
  if (positions.is(PsType::null)) placements.emplace_back();
  for (int i = 0; positions.is_array() && i < positions.length; ++i) {
    const ps_object& position = positions.array[i];
    if (!position.is_array()) return raise_error(PsError::typecheck);
    // Elements after the third are ignored.
    if (position.length < 3) return raise_error(PsError::rangecheck);
    const ps_object* values = position.array;
    if (!values[0].is_number() || !values[1].is_number() || !values[2].is(PsType::integer)) {
      return raise_error(PsError::typecheck);
    }
    int32_t x = points_to_pixels(number_value(values[0]), page_frame.resolution_x);
    int32_t y = points_to_pixels(number_value(values[1]), page_frame.resolution_y);
    placements.push_back({page_frame.mirror_print ? -x : x, y, values[2].integer});
  }
  return true;
}

// A dictionary of one screen. With `placed` it says where its colorant goes.
bool read_single(const Target& target, bool placed, halftone_member& member) {
  Keys keys(target.dictionary);
  member.names = target.names;
  member.dictionary = target.dictionary;
  // Its type is checked in each case, but the contents matter only with `placed`.
  ps_object positions = keys.get(sys::Positions, kArray);
  member.background = keys.flag(sys::Background);
  member.dcs = keys.get(sys::DCS, {PsType::dict});
  halftone_options_read(keys, member);
  member.transfer =
      keys.get(sys::TransferFunction, {PsType::array, PsType::packed_array, PsType::file});
  // An array that is not executable is taken as a calibration curve and checked as one. An
  // executable array is kept as it is.
  bool is_curve = member.transfer.is_array() && !member.transfer.executable();
  if (!keys.ok || (is_curve && !calibration_curve_check(member.transfer)) ||
      (placed && !halftone_positions(positions, member.placements))) {
    return false;
  }
  if (target.type == 10) {
    return read_threshold_screen(keys, 10, {sys::Xsquare, sys::Ysquare, sys::Thresholds}, member);
  }
  if (target.type != 1) {
    return read_threshold_screen(keys, target.type, {sys::Width, sys::Height, sys::Thresholds},
                                 member);
  }
  member.spot.double_screens = keys.flag(sys::DoubleScreens);
  // These three are read only to check their types, and the values are dropped. A wrong one shows
  // in keys.ok, which read_spot_screen tests.
  keys.get(sys::ActualFrequency, kNumber);
  keys.get(sys::ActualAngle, kNumber);
  keys.flag(sys::AccurateScreens);
  member.spot.changes = keys.get(sys::ScreenChanges, kArray);
  return read_spot_screen(keys, {sys::Frequency, sys::Angle, sys::SpotFunction}, member);
}

// ---------------------------------------------------------------- several screens

bool read_four(const Target& target, halftone_members& halftone) {
  // In the order of the key tables: the Red keys describe Cyan, the Green ones Magenta, the Blue
  // ones Yellow and the Gray ones Black.
  static constexpr const char* kInks[] = {"Cyan", "Magenta", "Yellow", "Black"};
  static constexpr int kThresholdKeys[4][3] = {
      {sys::RedWidth, sys::RedHeight, sys::RedThresholds},
      {sys::GreenWidth, sys::GreenHeight, sys::GreenThresholds},
      {sys::BlueWidth, sys::BlueHeight, sys::BlueThresholds},
      {sys::GrayWidth, sys::GrayHeight, sys::GrayThresholds}};
  Keys keys(target.dictionary);
  for (int i = 0; i < 4; ++i) {
    // Without the halftone's name, by which the four could not be told apart.
    halftone_member& member = halftone.members.emplace_back();
    member.colorant = kInks[i];
    // All four take the same options, since they share one dictionary.
    halftone_options_read(keys, member);
    if (!(target.type == 2 ? read_spot_screen(keys, kComponentKeys[i], member)
                           : read_threshold_screen(keys, 4, kThresholdKeys[i], member))) {
      return false;
    }
  }
  return true;
}

// Keys that are not names are passed over like options. Default is missing from the list because
// it is read as a member.
bool is_option_of_type5(const ps_object& key) {
  static constexpr int kOptions[] = {
      sys::Type,        sys::HalftoneType,     sys::HalftoneName,
      sys::Override,    sys::OverrideAngle,    sys::OverrideFrequency,
      sys::Separations, sys::DetectSeparation, sys::Mapped};
  return !key.is(PsType::name) || std::ranges::count(kOptions, key.name->system_number);
}

// What stands under a colorant's name and is no dictionary.
bool read_mapping(const std::string& colorant, const ps_object& value, halftone_members& halftone) {
  bool is_text = value.is(PsType::name) || value.is(PsType::string);
  if (!is_text && !value.is(PsType::null)) {
    // A value of some other type is tolerated under a name that is no colorant of the page, and is
    // a typecheck under one that is.
    bool known = page_colorant(page_colorants(*current_gstate), colorant) >= 0;
    return !known || raise_error(PsError::typecheck);
  }
  // A name, a string or null maps the colorant, which is allowed only with Separations. Null is
  // kept as an empty name.
  if (!halftone.separations) return raise_error(PsError::typecheck);
  halftone.mappings.emplace_back(colorant, is_text ? ink_name_text(value) : "");
  return true;
}

bool read_type5(const Target& outer, halftone_members& halftone) {
  Keys keys(outer.dictionary);
  halftone_member model;  // its options hold for members that have none
  halftone_options_read(keys, model);
  keys.get(sys::Default, {PsType::dict}, kRequired);
  halftone.by_colorant = true;
  // Has to be known before the walk through the dictionary, since read_mapping and the placements
  // depend on it.
  halftone.separations = keys.flag(sys::Separations);
  return keys.ok && dict_each(outer.dictionary, [&](const ps_object& key, const ps_object& value) {
           if (is_option_of_type5(key)) return true;
           const std::string colorant = ink_name_text(key);
           if (!value.is(PsType::dict)) return read_mapping(colorant, value, halftone);
           Target target = {value};
           target.names.member = colorant;
           halftone_member& member = halftone.members.emplace_back(model);
           member.colorant = colorant;
           // With the outer dictionary as `enclosing`, a member of type 199 without a Halftone key
           // can refer to another member. Positions count only with Separations, and not for the
           // default member.
           return follow_redirections(target, outer.dictionary) &&
                  read_single(target, halftone.separations && colorant != kDefaultMember, member);
         });
}

bool hold_members(const halftone_members& halftone, HeldObjects& held) {
  return std::ranges::all_of(halftone.members, [&](const halftone_member& member) {
    // A member has its dots either from thresholds or from a spot function, and only the one in
    // use is held.
    ps_object source =
        member.thresholds ? member.thresholds->thresholds : member.spot.operands.spot_function;
    return held.hold(member.dictionary) && held.hold(source) && held.hold(member.transfer) &&
           held.hold(member.dcs) && held.hold(member.spot.changes);
  });
}

}  // namespace

const halftone_member* halftone_members::find(std::string_view colorant) const {
  auto found = std::ranges::find(members, colorant, &halftone_member::colorant);
  return found == members.end() ? nullptr : &*found;
}

// Needs at least one member, since back() of an empty container is undefined.
const halftone_member& halftone_members::fallback() const {
  const halftone_member* member = find(kDefaultMember);
  return member ? *member : members.back();
}

// Tries the colorant's own name first, then the name of its complement if process_index_of is
// below 4, and at last the fallback.
const halftone_member& halftone_members::halftone_type5_member(std::string_view colorant) const {
  const halftone_member* member = find(colorant);
  if (!member && process_index_of(colorant) < 4) member = find(complementary_colorant(colorant));
  return member ? *member : fallback();
}

bool halftone_dictionary_read(const ps_object& dictionary, HeldObjects& held,
                              halftone_members& halftone) {
  Target target = {dictionary};
  if (!follow_redirections(target, ps_null()) || !held.hold(target.dictionary)) return false;
  Keys keys(target.dictionary);
  // Read from the dictionary at the end of the redirections, not from the one passed in.
  ps_object level = keys.get(sys::Override, kInteger);
  if (!keys.ok) return false;
  if (level.is(PsType::integer)) halftone.override_level = level.integer;
  bool read;
  if (target.type == 5) {
    read = read_type5(target, halftone);
  } else if (target.type == 2 || target.type == 4) {
    read = read_four(target, halftone);
  } else {
    halftone_member& member = halftone.members.emplace_back();
    // A single screen names no colorant, so it gets one by the page's process model. As the last
    // member it is also what fallback() returns for other colorants.
    member.colorant =
        page_colorants(*current_gstate).model == ProcessModel::gray ? "Gray" : "Black";
    read = read_single(target, false, member);
  }
  return read && hold_members(halftone, held);
}

bool screen_operands_check(const ps_object& frequency, const ps_object& angle,
                           const ps_object& spot_function, screen_operands& screen) {
  if (!number_object_to_double(screen.frequency, frequency) ||
      !number_object_to_double(screen.angle, angle)) {
    return false;
  }
  const ps_object& spot = screen.spot_function = spot_function;
  // A dictionary passes without a look inside and before the limit on the frequency is applied.
  if (spot.is(PsType::dict)) return true;
  if (spot.is(PsType::string) || spot.is(PsType::file) || spot.is_array()) {
    // superexec lifts only the test of access. A file still has to be live, and the object
    // executable.
    if (spot.access() < kExecuteOnly && !superexec_active)
      return raise_error(PsError::invalidaccess);
    if (spot.is(PsType::file) && !file_is_live(spot)) return raise_error(PsError::ioerror);
    if (!spot.executable()) return raise_error(PsError::typecheck);
  } else if (!spot.is_number() && !spot.is(PsType::name) && !spot.is(PsType::operator_)) {
    return raise_error(PsError::typecheck);
  }
  // Tested last, so an unfit spot function is reported before a frequency that is too low.
  return screen.frequency >= 1e-5 || raise_error(PsError::rangecheck);
}

}  // namespace rip
