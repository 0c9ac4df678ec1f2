// The rules of a page setup's dialog.
#include "app/managers/editing/page_setup_edit.h"

#include <algorithm>

#include "app/managers/calibration_groups.h"
#include "app/managers/colorant_selection.h"
#include "app/managers/editing/calibration_conflicts.h"
#include "app/managers/editing/resolution_lists.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/output_devices.h"
#include "app/managers/separations_manager.h"
#include "app/shell/preferences.h"
#include "calibration/services.h"

namespace rip {
namespace {

// Keeps a page setup consistent while its device, style, colour setup and curves are changed.
// Control runs downwards: choose_device saves what the old device had, loads the new one's last
// choices and calls enter_device, which fits the values to the device and ends in choose_style,
// which lists colour setups and curves again and drops choices that are no longer offered. The
// effects are kept apart from the public setup, so only result() gives a record that is complete
// for storing. Choices per device gather in last_choices_ and reach the disk through
// SaveLastChoices.
constexpr const char* kGray = "DeviceGray";

// Where a page setup and a device's preferences name the curve of each kind.
struct CurveKeys {
  ConfigName PageSetup::*group, PageSetup::*name;
  ConfigName DeviceUserPrefs::*last_group, DeviceUserPrefs::*last_name;
};
// Indexed by the value of CurveKind, so the order must be the same. Tone curves have no group, and
// users of the table test for the null pointer before they follow it.
constexpr CurveKeys kCurveKeys[] = {
    {&PageSetup::calibration_group, &PageSetup::calibration_set,
     &DeviceUserPrefs::calibration_group, &DeviceUserPrefs::calibration_set},
    {nullptr, &PageSetup::tone_curves, nullptr, &DeviceUserPrefs::tone_curves},
    {&PageSetup::intended_group, &PageSetup::intended_dot_gain, &DeviceUserPrefs::intended_group,
     &DeviceUserPrefs::intended_dot_gain},
    {&PageSetup::actual_group, &PageSetup::actual_dot_gain, &DeviceUserPrefs::actual_group,
     &DeviceUserPrefs::actual_dot_gain},
};

// A group that can't be loaded adds nothing. The name is read before the set is moved, as a braced
// list is evaluated from left to right.
void add_group(std::vector<CurveChoice>& choices, const CalibrationPlace& place,
               bool is_gray = false) {
  for (calset& set : LoadCalibrationGroup(place, false).value_or(CalibrationGroup())) {
    choices.push_back({place.group, set.name.text(), is_gray, std::move(set)});
  }
}

// Kinds before kColoredSeparations take it at once. The others do so only when their output style
// is found and takes no colour setup of its own.
bool takes_press_calibration(std::string_view device, const StyleSummary& style) {
  if (style.kind < kColoredSeparations) return true;
  const auto selection = ColorantSelectionForDevice(device);
  const auto output = selection->SelectOutputStyle(style.family, style.output_style);
  return output && output->takes_no_color_setup();
}

// Gives 0 for none, 1 for film saving and 2 for time saving, which wins if both are set.
int optimization_of(const PageSetup& setup) {
  return setup.time_saving ? 2 : int(setup.film_saving);
}

void take_last_choices(PageSetup& setup, const DeviceUserPrefs& prefs) {
  setup.resolution[0] = prefs.x_resolution;
  setup.resolution[1] = prefs.y_resolution;
  setup.exposure = prefs.exposure;
  setup.cassette = prefs.cassette;
  setup.film_saving = prefs.film_saving != 0;
  setup.time_saving = prefs.time_saving != 0;
  setup.style = prefs.style;
  // Starts at 0 here; result() derives the ruling from the resolution if the style is screened.
  setup.frequency_index = 0;
  setup.color_setup = prefs.color_setup;
  setup.plugin_values = prefs.plugin_values;
  for (const CurveKeys& keys : kCurveKeys) {
    if (keys.group) setup.*keys.group = prefs.*keys.last_group;
    setup.*keys.name = prefs.*keys.last_name;
  }
}

}  // namespace

PageSetupEdit::PageSetupEdit(const PageSetup& original, DeviceUserPrefsList last_choices)
    : setup(original), original_(original), last_choices_(std::move(last_choices)) {
  const ConfigName& owner = original.color_setup_device;
  // Page setups that name no owner get their device as the first one to try; list_color_setups
  // moves on if it lacks the chosen setup.
  color_setup_owner_ = owner.empty() || owner == kNoName ? original.device : owner;
  enter_device(false);
}

// ---------------------------------------------------------------- the device

LayoutContext PageSetupEdit::layout_context() const {
  // The context points at config_, so it must not outlive this edit.
  return {&config_, setup.cassette, effects.rotation, setup.film_saving, setup.time_saving};
}

void PageSetupEdit::remember_choices() {
  if (!DeviceRecordExists(setup.device)) return;
  DeviceUserPrefs& prefs = GetDeviceUserPrefs(setup.device, last_choices_);
  // The copy from before lets the end of the method tell whether anything differs, so that
  // untouched preferences are not written.
  const DeviceUserPrefs before = prefs;
  prefs.x_resolution = setup.resolution[0];
  prefs.y_resolution = setup.resolution[1];
  // Without exposure the setup holds the -1 of enter_device, which must not replace the stored
  // preference.
  if (has_exposure_) prefs.exposure = setup.exposure;
  prefs.cassette = setup.cassette;
  prefs.film_saving = setup.film_saving;
  prefs.time_saving = setup.time_saving;
  prefs.style = setup.style;
  prefs.color_setup = setup.color_setup.empty() ? ConfigName(kNoName) : setup.color_setup;
  prefs.plugin_values = setup.plugin_values;
  for (const CurveKeys& keys : kCurveKeys) {
    if (keys.group) prefs.*keys.last_group = setup.*keys.group;
    prefs.*keys.last_name = setup.*keys.name;
  }
  // Only ever sets the mark, so a change made on an earlier visit to this device is kept.
  prefs.changed |= !IsSameRecord(kDeviceUserPrefsRecord, &before, &prefs);
}

void PageSetupEdit::enter_device(bool is_other) {
  // The record must exist, as the pointer is not tested; choose_device checks this before it
  // calls.
  const OutputDeviceRecord& device = *find_device_record(setup.device);
  config_ = device.config();
  has_exposure_ = DeviceHasExposure(device.name);
  effects = ShownEffects(setup, config_);
  setup.plugin = device.name == kPreviewDevice ? device.name : device.plugin->name;
  // Values of another count can't belong to this device's plug-in settings, so the device's own
  // replace them.
  if (setup.plugin_values.size() != device.values.size()) setup.plugin_values = device.values;
  FitResolution(config_, setup.resolution);
  if (!has_exposure_) setup.exposure = -1;
  if (!has_cassettes()) setup.cassette = -1;
  // Comes before the media size is fitted, since the layout context includes the savings. Choice 2
  // on a device that offers two goes back to 0.
  if (optimization() >= optimization_count()) choose_optimization(0);
  PageLayout& layout = setup.layout;
  if (is_other) {
    // A device not visited before gets a default layout here. Only media size and margins are
    // taken from it; the other layout values carry over from the device just left.
    const PageLayout& left = layouts_left_[setup.device.text()];
    layout.media_width = left.media_width;
    layout.media_length = left.media_length;
    std::ranges::copy(left.margins, layout.margins);
  }
  // Overrides what was restored above, and has to precede FitMediaSize, which gets the cassette
  // through the context.
  if (GetFeatureLevel() > 0) {
    std::ranges::fill(layout.margins, 0);
    if (setup.cassette != -1) setup.cassette = 1;
    layout.center_on_width = false;
  }
  FitMediaSize(layout, layout_context());
  // Last, because it reads the device's lists and checks the chosen colour setup and curves
  // against them. It gets the current id, so the ruling and the owner stay.
  choose_style(setup.style);
}

void PageSetupEdit::choose_device(std::string_view device) {
  if (setup.device == device || !DeviceRecordExists(device)) return;
  // These four steps file things under the old device and need its config_, so they must run
  // before setup.device changes.
  StoreEffects(effects, setup, config_);
  remember_choices();
  layouts_left_[setup.device.text()] = setup.layout;
  color_setup_owners_left_[setup.device.text()] = color_setup_owner_;
  setup.device = device;
  take_last_choices(setup, GetDeviceUserPrefs(device, last_choices_));
  // Empty for a device not visited before, which makes list_color_setups derive the owner from the
  // style.
  color_setup_owner_ = color_setup_owners_left_[setup.device.text()];
  enter_device(true);
}

void PageSetupEdit::choose_cassette(int32_t number) {
  setup.cassette = number;
  // The fit depends on the cassette, so it is done again for each choice.
  FitMediaSize(setup.layout, layout_context());
}

int PageSetupEdit::optimization() const {
  return optimization_of(setup);
}

int PageSetupEdit::optimization_count() const {
  const bool has_none = config_.flags & (kDeviceTakesSheets | kDeviceHasNoCassettes);
  // A page setup stored with film saving on a device that takes sheets gets max(1, 1 + 1) = 2
  // choices, so its own stays selectable. After a move to another device only what that one offers
  // counts.
  const int offered = has_none ? 1 : config_.flags & kDeviceIsXFed ? 3 : 2;
  // What a page setup was stored with turns pages all the same.
  return setup.device == original_.device ? std::max(offered, optimization_of(original_) + 1)
                                          : offered;
}

void PageSetupEdit::choose_optimization(int choice) {
  setup.film_saving = choice == 1;
  setup.time_saving = choice == 2;
}

// ---------------------------------------------------------------- the style

void PageSetupEdit::choose_style(int32_t id) {
  // Only a real change of style drops the ruling and the owner. enter_device passes the style
  // already set, and must keep both.
  if (id != setup.style) {
    setup.frequency_index = 0;
    color_setup_owner_.clear();
  }
  style_ = LoadSeparationStyle(setup.device, id);
  const SeparationsDevice* entry = GetSeparationsDevice(setup.device);
  styles_ = entry ? entry->styles : std::vector<StyleSummary>();
  // A style that can't be loaded becomes -1, and the lists below then hold no more than "none" for
  // curves.
  setup.style = style_ ? id : -1;
  takes_press_ = style_ && takes_press_calibration(setup.device.text(), style_->summary);
  list_color_setups();
  list_curves();
  for (CurveKind kind : kCurveKinds) {
    // Row -1, a curve no longer offered, turns into row 0, which is none. A row above 0 is chosen
    // again so that its gray flag gets into the setup, as the preferences don't supply one.
    const int row = chosen_curve(kind);
    if (row != 0) choose_curve(kind, curves(kind)[std::max(row, 0)]);
  }
}

bool PageSetupEdit::has_stored_style() const {
  return setup.device == original_.device && setup.style == original_.style;
}

std::string PageSetupEdit::color_space() const {
  return style_ ? style_->summary.calibration_family.text() : "";
}

// A page setup written by hand may have one of the press for a composite style, or a device's for
// plates. It prints with that, and goes on with the same owner until it gets another style.
void PageSetupEdit::list_color_setups() {
  // Does more than test: the owner and the list are left at whatever was tried last, also when the
  // setup isn't found there.
  auto has_chosen = [&](const std::string& owner) {
    color_setup_owner_ = owner;
    color_setups_ = LoadColorSetups(owner, color_space());
    return std::ranges::count(color_setups_, setup.color_setup, &ColorSetup::name) > 0;
  };
  if (!color_setup_owner_.empty() && has_chosen(color_setup_owner_)) return;
  const bool found = has_chosen(takes_press_ ? kPressDevice : setup.device.text());
  // An empty name is left empty, as result() treats it differently from kNoName.
  if (!found && !setup.color_setup.empty()) setup.color_setup = kNoName;
}

std::string PageSetupEdit::color_profile() const {
  for (const ColorSetup& one : color_setups_) {
    // Setups with no profile or a linear one count as having none, and a plate style then takes
    // the intended press curve.
    const bool has_profile = one.profile != kNoName && one.profile != "Linear";
    if (one.name == setup.color_setup && has_profile) return one.profile.text();
  }
  return {};
}

// ---------------------------------------------------------------- curves

void PageSetupEdit::list_curves() {
  // Row 0 is "none" in each list, even without a style; chosen_curve and choose_style rely on it.
  for (std::vector<CurveChoice>& choices : curves_) choices = {CurveChoice()};
  if (!style_) return;
  list_usual_curves();
  offer_stored_curves();
}

void PageSetupEdit::list_usual_curves() {
  auto& [of_device, tones, intended, actual] = curves_;
  const std::string device = setup.device.text(), space = color_space();
  if (!takes_press_) {
    // Runs before the standard group is read, so the list is built after the update.
    UpdateStandardCalibrationCurves(device, space);
    add_group(of_device, {device, space, kStandardCurvesGroup});
  }
  add_group(of_device, {device, space});
  add_group(tones, {kCurvesDevice, space});
  if (!takes_press_) return;
  // Gray sets are extra choices for plates. In a gray space they would be the same place listed
  // twice.
  if (space != kGray) add_group(of_device, {device, kGray}, true);
  add_group(intended, {kPressDevice, space, kStandardCurvesGroup});
  add_group(intended, {kPressDevice, space});
  actual = intended;
}

// What a page setup was stored with prints, also where its style has no such choice.
void PageSetupEdit::offer_stored_curves() {
  if (!has_stored_style()) return;
  for (const CurveKind kind : kCurveKinds) {
    const bool is_gray = kind == CurveKind::device && original_.calibration_is_gray;
    const CurveKeys& keys = kCurveKeys[int(kind)];
    const CalibrationPlace place = {kind == CurveKind::device ? original_.device.text()
                                    : kind == CurveKind::tone ? kCurvesDevice
                                                              : kPressDevice,
                                    is_gray ? kGray : color_space(),
                                    keys.group ? (original_.*keys.group).text() : kDefaultGroup};
    // Group, name and gray flag must all agree, since a gray set can share the name of another.
    auto is_stored = [&](const CurveChoice& one) {
      return one.group == place.group && one.name == original_.*keys.name && one.is_gray == is_gray;
    };
    std::vector<CurveChoice>& offered = curves_[int(kind)];
    if (std::ranges::any_of(offered, is_stored)) continue;
    std::vector<CurveChoice> group;
    add_group(group, place, is_gray);
    // Adds the one stored set and not its whole group. If it no longer exists nothing is added,
    // and choose_style falls back to none.
    std::ranges::copy_if(group, std::back_inserter(offered), is_stored);
  }
}

int PageSetupEdit::chosen_curve(CurveKind kind) const {
  const CurveKeys& keys = kCurveKeys[int(kind)];
  // The name alone decides; a group left beside it is ignored.
  if (setup.*keys.name == kNoName) return 0;
  int found = -1;
  for (int row = 1; row < std::ssize(curves(kind)); ++row) {
    const CurveChoice& choice = curves(kind)[row];
    if (setup.*keys.name != choice.name || (keys.group && setup.*keys.group != choice.group)) {
      continue;
    }
    // A gray set may have the name of another, and a device's preferences don't tell them apart.
    if (found < 0 || choice.is_gray == bool(setup.calibration_is_gray)) found = row;
  }
  return found;
}

void PageSetupEdit::choose_curve(CurveKind kind, const CurveChoice& choice) {
  const CurveKeys& keys = kCurveKeys[int(kind)];
  if (keys.group) setup.*keys.group = choice.group;
  setup.*keys.name = choice.name;
  if (kind == CurveKind::device) setup.calibration_is_gray = choice.is_gray;
}

std::string PageSetupEdit::conflicts(CurveKind kind) const {
  const int row = chosen_curve(kind);
  // Also guards the use of style_ below: rows above 0 are listed only when there is a style.
  if (row <= 0 || (kind == CurveKind::intended_press && !takes_intended_press())) return {};
  // The profile is that of whoever has the colour setup.
  const bool is_of_press = color_setup_owner_ == kPressDevice;
  const CurveKind profiled = is_of_press ? CurveKind::actual_press : CurveKind::device;
  return CalibrationConflicts(curves(kind)[row].set, result(), *style_,
                              kind == profiled ? color_profile() : "");
}

// ---------------------------------------------------------------- the end

PageSetup PageSetupEdit::result() const {
  // Works on a copy, so it can be called in the middle of an edit, as conflicts() does.
  PageSetup stored = setup;
  StoreEffects(effects, stored, config_);
  ComputeMargins(stored.layout, layout_context());
  const bool is_as_stored = has_stored_style() && setup.color_setup == original_.color_setup &&
                            setup.intended_dot_gain == original_.intended_dot_gain;
  // The dot gain goes when the style or a profile makes it unused, except where style, colour
  // setup and dot gain are still those stored.
  if (!takes_intended_press() && !is_as_stored) {
    stored.intended_group = stored.intended_dot_gain = kNoName;
  }
  // take_last_choices doesn't touch the gray flag, so it may be left over from the previous
  // device.
  if (stored.calibration_set == kNoName && stored.calibration_is_gray) {
    stored.calibration_group = kNoName;
    stored.calibration_is_gray = false;
  }
  if (stored.device == kPreviewDevice) stored.media_saving = false;
  stored.requires_ucr_trap =
      color_space() == "DeviceCMYK" || (has_stored_style() && original_.requires_ucr_trap);
  // Who has stored another ruling than the resolution's own wants the same plates again.
  if (has_stored_style() && std::ranges::equal(stored.resolution, original_.resolution)) {
    stored.frequency_index = original_.frequency_index;
  } else if (style_ && style_->summary.screened) {
    // Gives -1 if the resolution is not among the device's own. A style without screening keeps
    // the index it has.
    stored.frequency_index = ResolutionIndex(config_, setup.resolution).value_or(-1);
  }
  if (!stored.color_setup.empty()) {
    // The owner is stored with the setup so that the constructor can look there first next time.
    stored.color_setup_device = stored.color_setup == kNoName ? kNoName : color_setup_owner_;
  }
  return stored;
}

DeviceUserPrefsList PageSetupEdit::last_choices() {
  // The current device is filed only when it is left, so its choices must be added here.
  remember_choices();
  return last_choices_;
}

bool SaveLastChoices(DeviceUserPrefsList& last_choices) {
  for (DeviceUserPrefs& prefs : last_choices) {
    // Clears the mark for devices that have been removed, so they are passed over.
    prefs.changed = prefs.changed && DeviceRecordExists(prefs.device);
    if (!prefs.changed) continue;
    // Only the screen name and rulings are taken from disk; the other fields keep what the edit
    // gave them.
    const DeviceUserPrefs stored = LoadDeviceUserPrefs(prefs.device);
    prefs.screen_name = stored.screen_name;
    std::ranges::copy(stored.lpi, prefs.lpi);
  }
  return SaveDeviceUserPrefsList(last_choices);
}

}  // namespace rip
