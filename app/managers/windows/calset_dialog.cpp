// One calibration set: its profile, its channels, and what was read on their patches.
#include <algorithm>
#include <set>

#include "app/managers/calibration_groups.h"
#include "app/managers/windows/calset_dialogs.h"
#include "app/managers/windows/calset_graph.h"
#include "app/shell/alerts.h"
#include "calibration/services.h"
#include "core/halftone/halftone_table.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Edits one calibration set in a dialog, working on a copy that replaces the caller's set only
// when the dialog is confirmed. The profile supplies the tables by which a channel's readings are
// shown, so it is loaded before any channel. `show_channel` brings the readings of the current
// channel into `patches_`, where typing changes them, and `take_readings` checks them and puts
// them back into the set. Whatever moves to another channel or closes the dialog with OK must
// therefore call `take_readings` first. `reset` and the profile change throw the curves away
// instead and then show the channel afresh.
std::string joined(const Names& names) {
  std::string text;
  for (const std::string& name : names) text += (text.empty() ? "" : ", ") + name;
  return text;
}

// Controls are numbered from one: patch 0 is "patch1".
std::string patch_item(size_t patch) {
  return "patch" + std::to_string(patch + 1);
}

class CalsetDialog {
 public:
  CalsetDialog(calset_open_set& open, const CalsetContext& context, const Names& profiles);
  bool run();

 private:
  CalsetChannel& channel() { return set_.channels[channel_]; }
  // A channel without patches has no gaps.
  bool has_gaps() const {
    return std::ranges::any_of(patches_, [](const PatchReading& one) { return !one.value; });
  }
  // True also for a channel with no patches, so the operator can still leave one that has no
  // readings to show.
  bool is_complete() const { return open_.profile && !has_gaps(); }
  // Relies on the order of the status values: those after kDefault stand for curves that would be
  // lost in a reset.
  bool has_own_curves() const { return set_.status > calset::kDefault; }
  void mark_edited();
  void set_title(bool calibrated);

  void bind_profile(const Names& profiles);
  void load_profile();
  void check_profile_at_opening();
  void reset();

  void bind_channels();
  void show_channel();
  Names measurement_systems();
  void change_system(const std::string& system);
  void add_channel();
  void copy_channel();
  void delete_channel();
  void report_unused_spots();

  void bind_patches();
  void bind_solid();
  void bind_commands();
  bool take_readings(ReadingMode mode = ReadingMode::entered);
  void import();
  bool accept();

  calset_open_set& open_;
  // Refers to the set inside `open_`, so it must be declared after it.
  calset& set_ = *open_.set;
  const CalsetContext& context_;
  bool profile_serves_others_ = false;

  size_t channel_ = 0;
  // A working copy; the set learns of changes through `take_readings` or `change_system`.
  std::vector<PatchReading> patches_;  // of that channel
  ReadingRange range_ = {0, 100};
  bool is_relative_ = false;
  std::optional<SolidRange> solid_;
  // While false, `take_readings` in entered mode returns at once without checking or storing
  // anything.
  bool readings_changed_ = false;
  // Kept by channel name, not index, so deleting a channel doesn't shift the marks of the others.
  std::set<std::string> viewed_, smoothed_;  // channels
  Form form_{"calibration_set"};
};

CalsetDialog::CalsetDialog(calset_open_set& open, const CalsetContext& context,
                           const Names& profiles)
    : open_(open), context_(context) {
  // Opens on the channel viewed last. One that isn't found gives a negative index, raised here to
  // 0, so the set must have at least one channel.
  channel_ = size_t(std::max(calset_channel_index(set_, set_.viewing_channel), 0));
  set_title(open.is_calibrated());
  form_["name"].field = FxFieldOf(set_.name);
  bind_profile(profiles);
  // The warning is pointless while the curves are still the defaults, as a reset would lose
  // nothing.
  bind_calset_criteria(form_, set_, context.owner, [this] {
    if (!has_own_curves()) return;
    alert(
        "Changing the selection criteria may invalidate the existing calibration curves: it is "
        "advisable to perform a Reset.");
  });
  bind_channels();
  bind_patches();
  bind_solid();
  bind_commands();
  form_.on_ok = [this] { return accept(); };
}

bool CalsetDialog::run() {
  // The order matters: the check needs the loaded profile and may reset the curves, and the
  // channel must be shown after that.
  load_profile();
  check_profile_at_opening();
  show_channel();
  report_unused_spots();
  if (!run_dialog(form_)) return false;
  // Recorded only on confirmation, for `check_profile_at_opening` to compare next time.
  set_.profile_fingerprint = ProfileFingerprint(context_.owner, context_.space, set_.profile);
  return true;
}

void CalsetDialog::set_title(bool calibrated) {
  FxDialogSetTitle(form_, message_text(calibrated ? "Edit calibrated target for %t"
                                                  : "Edit uncalibrated target for %t",
                                       CalibrationDeviceDisplayName(context_.owner)));
}

// Applies to the current channel: its readings no longer count as smoothed, while the set as a
// whole does as long as another channel is marked.
void CalsetDialog::mark_edited() {
  set_.status = open_.is_calibrated() ? calset::kEditedCalibrated : calset::kEditedUncalibrated;
  smoothed_.erase(channel().name.text());
  set_.smoothed = !smoothed_.empty();
}

// ---------------------------------------------------------------- the profile

void CalsetDialog::bind_profile(const Names& profiles) {
  // One profile alone is no choice; two or more are needed.
  const bool has_choice = context_.owner != kCurvesDevice && profiles.size() >= 2;
  // A set without a profile gets the first one offered, or "Linear" where there is no choice.
  if (set_.profile.empty()) set_.profile = has_choice ? profiles[0] : "Linear";
  if (context_.owner == kPressDevice) FxControlSetLabel(form_["profile"], "&Press:");
  // Also the only one there is may take the place of one that has gone.
  const bool is_lost = row_of(profiles, set_.profile) < 0;
  FxControlEnable(form_["profile"], has_choice || (is_lost && context_.owner != kCurvesDevice));
  form_.pick_name(
      "profile", [profiles] { return profiles; }, [this] { return set_.profile.text(); },
      [this](const std::string& name) {
        // Asked before anything is touched, so a refusal leaves the old profile and its curves in
        // place.
        if (has_own_curves() &&
            !confirm_default_no("Changing profile will invalidate the existing calibration curves: "
                                "do you wish to proceed with the curves reset to the factory "
                                "defaults?")) {
          return;
        }
        // The new profile must be loaded before the reset, which builds on it, and the channel
        // shown last from the result.
        set_.profile = name;
        load_profile();
        reset();
        show_channel();
      });
}

void CalsetDialog::load_profile() {
  calset_load_profile(open_, set_.profile, context_.owner == kPressDevice, &profile_serves_others_);
}

void CalsetDialog::check_profile_at_opening() {
  // A set of unknown status has no curves worth asking about and is reset without a question.
  if (set_.status == calset::kUnknown) return reset();
  const int32_t now = ProfileFingerprint(context_.owner, context_.space, set_.profile);
  // The question comes only for a negative stored fingerprint that differs from the present one:
  // -5 against 7 asks, 3 against 7 doesn't.
  if (open_.profile && set_.profile_fingerprint < 0 && set_.profile_fingerprint != now &&
      confirm("The profile used to create this calset appears to have changed -\ndo you want to "
              "discard the current calibration curves and reset\nthem to the new factory "
              "defaults?")) {
    reset();
  }
}

// Leaves `patches_` as it was, so the caller must follow with `show_channel`.
void CalsetDialog::reset() {
  calset_reset_linear(open_);
  set_.status = calset::kDefault;
  // Clearing `readings_changed_` keeps what was typed before from being stored over the fresh
  // curves.
  set_.smoothed = readings_changed_ = false;
  smoothed_.clear();
  // What is read from now on has been printed through no curve.
  if (open_.is_calibrated()) open_.mode = CalsetEditMode::uncalibrated;
  set_title(false);
}

// ---------------------------------------------------------------- channels

void CalsetDialog::show_channel() {
  // Emptied first, so that the early returns below leave nothing of the previous channel on
  // display.
  patches_.clear();
  solid_.reset();
  set_.viewing_channel = channel().name;
  ConfigName& system = channel().measurement_system;
  const auto* table = calset_find_linearization(open_, channel().name, system);
  if (!table) {
    // Without a profile no table can be found, so the channel's system is kept. With one, the
    // system is emptied and the operator is sent to choose another.
    if (!open_.profile) return;
    system = "";
    return FxControlFocus(form_["system"]);
  }
  system = table->name;
  is_relative_ = table->relative;
  std::optional<std::vector<PatchReading>> readings = ChannelReadings(open_, channel_);
  if (!readings) return;
  patches_ = std::move(*readings);
  range_ = calset_density_range(open_, channel_);
  solid_ = calset_solid_range(open_, channel_);
  // Reached only if there were readings to show; otherwise `accept` still lists the channel as not
  // viewed.
  viewed_.insert(channel().name.text());
}

Names CalsetDialog::measurement_systems() {
  Names systems;
  const auto* served =
      open_.profile ? calset_find_profile_channel(*open_.profile, channel().name) : nullptr;
  // `served` is null without a profile or when the profile lacks the channel, and the list stays
  // empty.
  for (size_t i = 0; served && i < served->tables.size(); ++i) {
    const calprofile_conversion_table& table = served->tables[i];
    // Relative tables are not offered while a calibrated target is edited.
    const bool usable = !(table.relative && open_.is_calibrated());
    // Several tables may share a name, which is listed once: tables A, B, A give A, B.
    if (usable && row_of(systems, table.name) < 0) systems.push_back(table.name);
  }
  return systems;
}

void CalsetDialog::change_system(const std::string& system) {
  // Typed readings are still in the old system, so they are stored in converted mode before the
  // name changes. If that fails the old system stays.
  if (readings_changed_ &&
      !calset_set_readings(open_, channel_, ReadingMode::converted, ReadingPoints(patches_))) {
    return;
  }
  channel().measurement_system = system;
  show_channel();
}

void CalsetDialog::bind_channels() {
  auto channels = [this] {
    Names names;
    for (const CalsetChannel& one : set_.channels) names.push_back(shown_channel(one));
    return names;
  };
  form_.pick_row(
      "channel", channels, [this] { return int(channel_); },
      [this](int row) {
        // A refused reading keeps the operator on this channel, where it can be put right.
        if (!take_readings()) return;
        channel_ = size_t(row);
        show_channel();
      });
  form_.pick_name(
      "system", [this] { return measurement_systems(); },
      [this] { return channel().measurement_system.text(); },
      [this](const std::string& system) { change_system(system); }, translated);
  // Gaps must be filled before leaving, as `take_readings` accepts them only when extrapolating.
  for (const char* item : {"channel", "system"}) {
    form_.enable_when(item, [this] { return is_complete(); });
  }
  form_.enable_when(
      "add", [this] { return open_.profile && set_.channels.size() < calset::kMostChannels; });
  form_.enable_when("copy", [this] { return open_.profile && set_.channels.size() >= 2; });
  // Process channels stay, and so does the last channel, since `channel()` needs one to refer to.
  form_.enable_when("delete", [this] {
    return open_.profile && set_.channels.size() >= 2 &&
           !(channel().kind & CalsetChannel::kProcess);
  });
  form_.on_press("add", [this] { add_channel(); });
  form_.on_press("copy", [this] { copy_channel(); });
  form_.on_press("delete", [this] { delete_channel(); });

  const bool is_device = !is_pseudo_device(context_.owner);
  form_["negative"].field = FxFieldOf(set_.negative_media);
  // The flag is flipped here by hand, so that the readings are stored under the old setting first.
  // If they are refused it stays as it was.
  form_.on_change("negative", [this] {
    if (!take_readings()) return;
    set_.negative_media = !set_.negative_media;
    show_channel();
  });
  FxControlEnable(form_["negative"], is_device);
  form_["solids"].field = FxFieldOf(set_.force_solids);
  FxControlEnable(form_["solids"], context_.owner != kCurvesDevice);
}

void CalsetDialog::add_channel() {
  if (!take_readings()) return;
  Names names = context_.spot_colors, shown;
  if (profile_serves_others_) names.emplace_back(kOtherColorsChannel);
  // Drops colors that the set already has and those for which the profile offers no target
  // channel.
  std::erase_if(names, [&](const std::string& name) {
    return calset_channel_index(set_, name) >= 0 || calset_target_channel_for(open_, name).empty();
  });
  if (names.empty()) {
    return alert("Calibration set already includes all defined spot colors for this device.");
  }
  // Built in the order of `names`, so the chosen row is an index into both.
  for (const std::string& name : names) shown.push_back(shown_name(name));
  const std::optional<int> row = RunSelectionDialog("Add Channel", "Spot Color:", shown);
  if (!row || !calset_add_channel(open_, names[size_t(*row)])) return;
  // The new channel is expected at the end of the list.
  channel_ = set_.channels.size() - 1;
  show_channel();
}

void CalsetDialog::copy_channel() {
  Names others;
  for (const CalsetChannel& one : set_.channels) {
    if (&one != &channel()) others.push_back(shown_channel(one));
  }
  if (others.empty()) return alert("No other channels can be copied to this channel");
  const std::optional<int> row = RunSelectionDialog("Copy Channel Data", "Copy From:", others);
  if (!row) return;
  // The list lacks the current channel, so rows from there on are one short. With channel 1 of
  // four current, the list holds 0, 2 and 3: row 0 stays 0, row 1 becomes 2.
  calset_copy_channel(set_, size_t(*row) + (size_t(*row) >= channel_), channel_);
  // What was typed here has been replaced by the copy and must not be stored over it.
  readings_changed_ = false;
  mark_edited();
  show_channel();
}

void CalsetDialog::delete_channel() {
  // The names must go while `channel()` still refers to the channel being deleted.
  viewed_.erase(channel().name.text());
  smoothed_.erase(channel().name.text());
  calset_remove_channel(set_, channel_);
  // The channel that follows moves into the place; after the last one the index steps back.
  // Deleting index 2 of three leaves two channels and gives 1, deleting index 0 keeps 0.
  channel_ = std::min(channel_, set_.channels.size() - 1);
  readings_changed_ = false;
  show_channel();
}

// A warning only: the channels stay in the set.
void CalsetDialog::report_unused_spots() {
  Names unused;
  for (const CalsetChannel& one : set_.channels) {
    const bool is_used = row_of(context_.spot_colors, one.name) >= 0;
    if ((one.kind & CalsetChannel::kSpot) && !is_used) unused.push_back(one.name.text());
  }
  if (unused.empty()) return;
  alert(unused.size() == 1
            ? "Channel '%s' corresponds to a spot color which is no longer in use"
            : "The following channels correspond to spot colors which are no longer in use:\n%s",
        joined(unused));
}

// ---------------------------------------------------------------- readings

void CalsetDialog::bind_patches() {
  for (size_t patch = 0; patch < kMostPatches; ++patch) {
    FxControlItem& item = form_[patch_item(patch)];
    // A control beyond the patches of this channel counts as 0 rather than as a gap, so it isn't
    // marked unset.
    auto value = [this, patch] { return patch < patches_.size() ? patches_[patch].value : 0; };
    // A gap reads as 0 here; FxControlSetUnset below is what tells it from a measured 0.
    item.field = {.type = FxType::real, .get = [value] { return FxValue(value().value_or(0)); }};
    item.on_change = [this, patch](const FxControlEvent& event) {
      // An emptied field carries no float and becomes a gap. The value isn't checked until
      // `take_readings`.
      const float* typed = std::get_if<float>(&event.value);
      patches_[patch].value = typed ? std::optional(*typed) : std::nullopt;
      readings_changed_ = true;
      mark_edited();
    };
    form_.always([=, this, &item] {
      FxControlShow(item, patch < patches_.size());
      FxControlSetUnset(item, !value());
      if (patch < patches_.size()) FxControlSetLabel(item, patches_[patch].name);
      item.decimals = ReadingDecimals(range_);
    });
  }
  FxControlItem& graph = form_["graph"];
  graph.draw = [this, &graph] {
    const std::string_view name = channel().name;
    // In DeviceRGB the ink channels stand for light, so cyan is drawn in its complementary color.
    const bool is_ink = name == "Cyan" || name == "Magenta" || name == "Yellow";
    const bool stands_for_light = is_ink && context_.space == "DeviceRGB";
    draw_readings(graph, patches_, range_, stands_for_light ? complementary_colorant(name) : name);
  };
}

void CalsetDialog::bind_solid() {
  form_.show_when("solid", [this] { return solid_.has_value(); });
  form_["solid"].field = {
      .type = FxType::real, .get = [this] {
        // A stored 0 means that no value has been given, and the usual one for the table is shown
        // in its place.
        return FxValue(channel().solid == 0 && solid_ ? float(solid_->usual) : channel().solid);
      }};
  form_["solid"].on_change = [this](const FxControlEvent& event) {
    // Goes directly into the set, not through `patches_`. The refusal below can use `solid_`
    // because the control is shown only while it has a value.
    if (calset_set_solid(open_, channel_, std::get<float>(event.value))) {
      readings_changed_ = true;
      return;
    }
    form_.refuse(
        "solid",
        message_text("Measured value for '%s' is out of range; the allowable range is %g to %g",
                     translated("Maximum density"), solid_->low, solid_->high));
  };
}

// Returns true also when there is nothing to store. Smoothing and extrapolating go ahead on
// unchanged readings; entered mode needs a change.
bool CalsetDialog::take_readings(ReadingMode mode) {
  if (patches_.empty() || (mode == ReadingMode::entered && !readings_changed_)) return true;
  const bool fills_gaps = mode == ReadingMode::extrapolated;
  // Checked before storing, so a fault leaves the set as it was and is reported at the patch
  // concerned.
  if (const auto fault = CheckReadings(patches_, range_, is_relative_, fills_gaps)) {
    return form_.refuse(patch_item(fault->patch), fault->message);
  }
  if (!calset_set_readings(open_, channel_, mode, ReadingPoints(patches_))) return false;
  // Stays set after smoothing or extrapolating, so the next call in entered mode checks and stores
  // the resulting readings again.
  readings_changed_ = mode != ReadingMode::entered;
  return true;
}

void CalsetDialog::bind_commands() {
  // A channel can be smoothed once; `mark_edited` removes the mark at the next change and allows
  // it again.
  form_.enable_when("smooth", [this] {
    return is_complete() && !patches_.empty() && !smoothed_.contains(channel().name.text());
  });
  form_.on_press("smooth", [this] {
    if (!take_readings(ReadingMode::smoothed)) return;
    // Must come before the insert, because it erases this channel's mark and recomputes the flag.
    mark_edited();
    smoothed_.insert(channel().name.text());
    set_.smoothed = true;
    show_channel();
  });
  form_.enable_when("extrapolate", [this] { return has_gaps(); });
  form_.on_press("extrapolate", [this] {
    if (take_readings(ReadingMode::extrapolated)) show_channel();
  });
  form_.enable_when("clear", [this] {
    return std::ranges::any_of(patches_, [](auto& one) { return one.value.has_value(); });
  });
  form_.on_press("clear", [this] {
    // Empties the working copy alone; the set keeps its readings until they are next taken.
    for (PatchReading& patch : patches_) patch.value.reset();
    readings_changed_ = true;
    mark_edited();
    FxControlFocus(form_["ok"]);
  });
  form_.on_press("reset", [this] {
    if (set_.status != calset::kDefault &&
        !confirm_default_no("Reset will discard the current calibration curves and reset them to "
                            "the factory default curves; do you wish to proceed?")) {
      return;
    }
    reset();
    show_channel();
  });
  form_.on_press("import", [this] { import(); });
  for (const char* item : {"reset", "ok"}) {
    form_.enable_when(item, [this] { return open_.profile.has_value(); });
  }
  form_.enable_when("import", [this] { return open_.profile && context_.owner != kCurvesDevice; });
}

void CalsetDialog::import() {
  const auto channels = ImportCalibrationData(open_, kImportFile, [this](auto& mappings) {
    return RunImportMappingDialog(mappings, set_, channel_);
  });
  // Ends here if the import gave nothing or its readings couldn't be applied; the marks and the
  // display then stay as they were.
  if (!channels || !ApplyImportedReadings(open_, *channels)) return;
  smoothed_.clear();
  mark_edited();
  // What has been typed for a channel that the file lacks is not lost.
  auto is_shown = [this](const ImportedChannel& one) { return channel().name == one.channel; };
  // With readings typed for Black and a file of Cyan and Magenta, the typed ones remain on
  // display. If the file has Black, they give way to the imported ones.
  if (readings_changed_ && std::ranges::none_of(*channels, is_shown)) return;
  readings_changed_ = false;
  show_channel();
}

bool CalsetDialog::accept() {
  const bool is_taken = row_of(context_.other_names, set_.name) >= 0;
  // The readings come first, so a bad one is reported before a bad name.
  if (!take_readings() || !check_new_name(form_, "name", set_.name, is_taken)) return false;
  Names unseen;
  for (const CalsetChannel& one : set_.channels) {
    if (!viewed_.contains(one.name.text())) unseen.push_back(shown_channel(one));
  }
  // Default curves need no viewing, and neither question nor list appears when each channel has
  // been seen. The number passed picks the wording: two unseen channels give 1 and so the plural.
  if (set_.status == calset::kDefault || unseen.empty() ||
      confirmf_default_no(
          "You haven't viewed the following %(channel%|channels%): %t\nFinish editing anyway?",
          int32_t{unseen.size() > 1}, joined(unseen))) {
    return true;
  }
  FxControlFocus(form_["channel"]);
  return false;
}

}  // namespace

// False covers a cancel as well as a missing profile, a set that can't be opened and one without
// channels. In these cases the caller's set is unchanged.
bool EditCalibrationSet(calset& set, const CalsetContext& context) {
  const Names profiles = ListProfileNames(context.space, context.owner, false);
  if (profiles.empty()) return alert("No profiles found for device %s.", context.owner), false;
  calset copy = set;
  std::optional<calset_open_set> open =
      calset_open(copy, context.owner, context.space, context.mode);
  const bool confirmed =
      open && !copy.channels.empty() && CalsetDialog(*open, context, profiles).run();
  // Closed before the move below, because the open set still refers to `copy`.
  calset_close(open, confirmed);
  if (confirmed) set = std::move(copy);
  return confirmed;
}

}  // namespace rip
