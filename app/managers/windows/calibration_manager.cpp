// The Calibration (Dot Gain) Manager.
#include "app/managers/calibration_groups.h"
#include "app/managers/device_prefs.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/output_devices.h"
#include "app/managers/screen_names.h"
#include "app/managers/separations_manager.h"
#include "app/managers/windows/calset_dialogs.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/managers.h"
#include "app/shell/output/current_device.h"
#include "calibration/services.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

// Shows the calibration sets of one device and color space as rows and lets them be added, copied,
// edited and deleted. `show` fills `sets_` and `deleted_` from the group for `place_`, and the
// commands then work on these vectors. `note_change` has `save` write both back as one group, and
// a change of device or space has to get through `save` first. `commit` saves what is left and
// then commits the groups; when the window isn't confirmed, RunCalibrationManager discards them
// and leaves out `answer`.
std::string first_space(const OwnedSettingRequest& request) {
  if (!request.space.empty()) return request.space;
  const int32_t id = LoadDeviceUserPrefs(request.owner).style;
  const StyleSummary* style = FindSeparationStyle(request.owner, id);
  return style ? style->calibration_family.text() : "";
}

// A row is an index into `sets_`, so rows shift when an earlier set is erased. Deleted sets are
// kept off the list but are still written with the rest.
class CalibrationManagerWindow final : public ManagerWindow {
 public:
  explicit CalibrationManagerWindow(OwnedSettingRequest& request);

  // Gives back the place the window ended at, which may differ from the one it was opened for.
  // With no row selected the name is empty.
  void answer() {
    request_.owner = place_.owner;
    request_.space = place_.space;
    request_.name = selected_row() == kNoRow ? "" : at(selected_row()).name.text();
    request_.selected = was_selected();
  }

 private:
  int count() const override { return int(sets_.size()); }
  std::string cell(int row, int column) const override;
  // A set in status kEditedCalibrated is left to the "edit_calibrated" button, which in turn
  // refuses kEditedUncalibrated. The other statuses can be opened either way.
  bool may_edit(int row) const override { return at(row).status != calset::kEditedCalibrated; }
  bool may_add() const override { return !place_.space.empty(); }
  bool may_copy(std::span<const int> rows) const override { return !rows.empty(); }
  // The operator may look at and edit sets of other devices and spaces, but can select one just
  // for the place that was asked for.
  bool may_select() const override {
    return request_.may_select && place_.owner == request_.owner && place_.space == request_.space;
  }

  // Goes by `known_name`, not by the name on display. A new set has none, so nothing can refer to
  // it yet.
  std::optional<Thing> thing(int row) const override {
    const ConfigName& name = at(row).known_name;
    if (name.empty()) return {};
    return Thing{Thing::calibration, name, place_.owner, place_.space, place_.group};
  }
  void edit(int row) override { edit_from(row, uncalibrated()); }
  int add() override;
  int copy(int row) override;
  bool remove(int row) override;
  bool commit() override;

  const calset& at(int row) const { return sets_[size_t(row)]; }
  CalsetEditMode uncalibrated() const {
    return is_pseudo_device(place_.owner) ? CalsetEditMode::pseudo_device
                                          : CalsetEditMode::uncalibrated;
  }
  CalsetContext context_for(CalsetEditMode mode, const calset* edited) const;
  void edit_from(int row, CalsetEditMode mode);
  void note_change();
  bool save();
  void show(const std::string& owner, const std::string& space);

  OwnedSettingRequest& request_;
  CalibrationPlace place_;
  Names spaces_;
  ScreenNameList screens_;
  // Decides whether an unset screen or ruling is shown as "(Any)" or as "(n/a)".
  bool screening_applies_ = false;
  CalibrationGroup sets_, deleted_;
  // Stays true when a save fails, so the next `save` tries again.
  bool unsaved_ = false;
};

CalibrationManagerWindow::CalibrationManagerWindow(OwnedSettingRequest& request)
    : ManagerWindow("calibration_manager", request), request_(request) {
  // The space is carried over to the new device; `show` takes another if that device lacks it.
  form_.pick_name(
      "device", CalibrationOwners, [this] { return place_.owner; },
      [this](const std::string& owner) { show(owner, place_.space); }, shown_device);
  form_.pick_name(
      "space", [this] { return spaces_; }, [this] { return place_.space; },
      [this](const std::string& space) { show(place_.owner, space); }, shown_color_space);
  form_.enable_when("space", [this] { return !spaces_.empty(); });
  form_.enable_when("edit_calibrated", [this] {
    return selected_row() != kNoRow && at(selected_row()).status != calset::kEditedUncalibrated;
  });
  form_.on_press("edit_calibrated",
                 [this] { edit_from(selected_row(), CalsetEditMode::calibrated); });
  // `unsaved_` is still false here, so the `save` inside this first `show` passes without writing.
  show(request.owner, first_space(request));
  // The requested set can be looked for only now that `show` has loaded the rows.
  for (int row = 0; row < count(); ++row) {
    if (at(row).name == request.name) show_rows(row);
  }
}

void CalibrationManagerWindow::show(const std::string& owner, const std::string& space) {
  constexpr size_t kProfileColumn = 6;
  // Going on after a failed save would replace the unsaved sets, so the old place stays on
  // display.
  if (!save()) return;
  spaces_ = CalibrationColorSpaces(owner);
  // An unknown space gives way to the first one offered, or to an empty one if there are none.
  // `owner` or `space` may refer into `place_` itself; the new place is complete before it is
  // assigned.
  place_ = {owner, row_of(spaces_, space) >= 0 ? space : (spaces_.empty() ? "" : spaces_[0])};
  screens_ = ScreenNameListLoad(owner);
  screening_applies_ = CalibrationScreeningApplies(owner, place_.space);
  sets_ = deleted_ = {};
  // Without a space nothing is loaded and both lists stay empty. Deleted sets are put aside here
  // because `save` writes the whole group and has to include them.
  if (!place_.space.empty()) {
    for (calset& set : LoadCalibrationGroup(place_, true).value_or(CalibrationGroup())) {
      (set.status == calset::kDeleted ? deleted_ : sets_).push_back(std::move(set));
    }
  }
  FxListSetHeading(list_, kProfileColumn, owner == kPressDevice ? "Press" : "Profile");
  show_rows();
}

std::string CalibrationManagerWindow::cell(int row, int column) const {
  const calset& set = at(row);
  // "(Any)" says that the condition could be set but isn't; "(n/a)" that it has no meaning here.
  auto unmatched = [](bool applies) { return translated(applies ? "(Any)" : "(n/a)"); };
  switch (column) {
    case 0:
      return set.name.text();
    case 1:
      if (!set.match_resolution) return unmatched(true);
      return FwFormat(FormatMode::local, "%.1fx%.1f", set.resolution[0], set.resolution[1]);
    case 2:
      if (!set.match_screen_name) return unmatched(screening_applies_);
      // A name that ScreenNameUsable would replace by another is shown through
      // ScreenNameDisplayText, so the operator sees the stored name and not the substitute.
      return translated(ScreenNameUsable(screens_, set.screen_name) == set.screen_name
                            ? ScreenNameExternal(screens_, set.screen_name)
                            : ScreenNameDisplayText(screens_, set.screen_name));
    case 3:
      if (!set.match_frequency) return unmatched(screening_applies_);
      // Rulings are rounded to whole numbers for display: 84.7 to 150 reads 85-150.
      return FwFormat(FormatMode::local, "%.0f-%.0f", set.frequency_range[0],
                      set.frequency_range[1]);
    case 4:
      return set.match_exposure ? std::to_string(set.exposure)
                                : unmatched(DeviceHasExposure(place_.owner));
    case 5:
      // The column shows the reverse of the flag: `match_sign` set reads "N".
      return translated(set.match_sign ? "N" : "Y");
    case 6:
      if (place_.owner == kCurvesDevice) return unmatched(false);
      return shown_name(set.profile.empty() ? "(Default)" : set.profile.text());
    default:
      // The status picks a letter, so 1 gives D and 2 gives C; a value out of range is treated as
      // 0 and gives the question mark. The letters must stay in step with the status values. The
      // braces turn the one char into a string.
      return {"?DCUEE-"[set.status >= 0 && set.status <= calset::kDeleted ? set.status : 0]};
  }
}

CalsetContext CalibrationManagerWindow::context_for(CalsetEditMode mode,
                                                    const calset* edited) const {
  CalsetContext context = {place_.owner,
                           place_.space,
                           mode,
                           {},
                           is_pseudo_device(place_.owner)
                               ? ListSpotColorantsAllDevices(place_.space, "")
                               : ListSpotColorants(place_.owner, place_.space, "")};
  // `edited` is left out by its address, so it must point into `sets_` and not to a copy. With
  // null the names of all sets are taken.
  for (const calset& set : sets_) {
    if (&set != edited) context.other_names.push_back(set.name.text());
  }
  return context;
}

bool CalibrationManagerWindow::save() {
  if (!unsaved_) return true;
  // The deleted sets go along with their status, which is how `show` tells them apart at the next
  // load.
  CalibrationGroup all = sets_;
  all.insert(all.end(), deleted_.begin(), deleted_.end());
  unsaved_ = !SaveCalibrationGroup(all, place_, false);
  return !unsaved_;
}

// Saves at once. The result isn't needed here, since a failure leaves `unsaved_` set for the next
// `show` or `commit`.
void CalibrationManagerWindow::note_change() {
  changed_ = unsaved_ = true;
  FxControlListChanged(list_);
  save();
}

void CalibrationManagerWindow::edit_from(int row, CalsetEditMode mode) {
  // The dialog gets a copy, so the row is untouched if it is cancelled.
  calset set = at(row);
  if (!EditCalibrationSet(set, context_for(mode, &at(row)))) return;
  // Page setups follow it to its new name, but not the one that is being edited.
  if (request_.may_select && set.name != at(row).name && !may_go(row)) set.name = at(row).name;
  // Has to be compared before the move below takes the contents of `set`. A confirmed edit that
  // altered nothing causes no save.
  const bool is_same = IsSameRecord(kCalsetRecord, &set, &at(row));
  sets_[size_t(row)] = std::move(set);
  if (!is_same) note_change();
}

int CalibrationManagerWindow::add() {
  calset set = NewCalibrationSet(place_.owner, place_.space);
  if (!EditCalibrationSet(set, context_for(uncalibrated(), nullptr))) return kNoRow;
  sets_.push_back(std::move(set));
  note_change();
  return count() - 1;
}

int CalibrationManagerWindow::copy(int row) {
  CopyCalibrationSet(sets_, at(row));
  note_change();
  // Counts on CopyCalibrationSet having put the copy at the end.
  return count() - 1;
}

bool CalibrationManagerWindow::remove(int row) {
  // No page setup has one that is new, though it may have the old name of another.
  if (!at(row).known_name.empty()) {
    // Must be copied before the erase, after which the row stands for another set or for none.
    deleted_.push_back(at(row));
    deleted_.back().status = calset::kDeleted;
  }
  sets_.erase(sets_.begin() + row);
  // Marks the change but leaves the writing to a later `save`.
  return unsaved_ = true;
}

// A group still pending after the commit counts as failure, even if others went through.
bool CalibrationManagerWindow::commit() {
  if (!save()) return false;
  CommitCalibrationGroups();
  return CountPendingCalibrationGroups() == 0;
}

}  // namespace

bool RunCalibrationManager(OwnedSettingRequest& request) {
  // Must come before the window is made, as its constructor already loads a group.
  SettlePendingCalibrationGroups();
  CalibrationManagerWindow window(request);
  if (!window.run()) return DiscardCalibrationGroups(), false;
  window.answer();
  return true;
}

void OpenCalibrationManager() {
  // The request is local, so whatever `answer` puts into it is dropped.
  OwnedSettingRequest request = {{}, GetMenuDeviceName()};
  RunCalibrationManager(request);
}

}  // namespace rip
