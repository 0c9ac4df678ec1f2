// The Color Setup Manager.
#include <map>

#include "app/managers/editing/color_setup_edit.h"
#include "app/managers/editing/move_rows.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/color_setup_dialog.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/managers.h"
#include "app/shell/output/current_device.h"
#include "calibration/services.h"

namespace rip {
namespace {

// Empty when the operator has cancelled.
std::string choose_color_system() {
  std::string type;
  Form form("create_color_setup");
  for (const char* system : {"ICC", "TSCS", "TFCS"}) {
    // `system` is captured by value because the loop has ended by the time a button is pressed.
    // Closing the form without a button leaves the type empty.
    form.on_press(system, [&, system] {
      type = system;
      FxDialogEnd(form, 1);
    });
  }
  run_dialog(form);
  return type;
}

Names press_and_devices() {
  Names owners = DeviceNames();
  owners.insert(owners.begin(), kPressDevice);
  return owners;
}

// Shows one group, the setups of a device and colour space, at a time. Groups are opened when
// first shown and then kept in groups_, so changes survive switching to another device or space,
// and commit hands over all of them together.
class ColorSetupManagerWindow final : public ManagerWindow {
 public:
  explicit ColorSetupManagerWindow(OwnedSettingRequest& request);

  void answer() {
    request_.owner = group().device;
    request_.space = group().space;
    request_.name = selected_row() == kNoRow ? "" : at(selected_row()).name.text();
    request_.selected = was_selected();
  }

 private:
  int count() const override { return int(group().shown.size()); }
  std::string cell(int row, int column) const override {
    const ColorSetup& setup = at(row);
    if (column < 2) return (column == 0 ? setup.name : setup.type).text();
    return setup.profile == kLinearProfile ? translated("None") : setup.profile.text();
  }
  bool may_add() const override { return !group().space.empty(); }
  // The caller wants a setup for its own device and space, so nothing can be selected while
  // another group is shown.
  bool may_select() const override {
    return request_.may_select && group().device == request_.owner &&
           group().space == request_.space;
  }

  std::optional<Thing> thing(int row) const override {
    return Thing{Thing::color_setup, at(row).name, group().device, group().space};
  }
  void edit(int row) override;
  int add() override {
    ColorSetup setup = NewColorSetup();
    // The system comes first, since the dialog chooses its labels by the type.
    setup.type = choose_color_system();
    return setup.type.empty() ? kNoRow : append(setup);
  }
  int copy(int row) override { return append(at(row)); }
  bool remove(int row) override;
  void move(std::span<const int> rows, int before) override {
    move_rows(change().shown, rows, before);
  }
  bool commit() override { return CommitColorSetupGroups(groups_); }

  const ColorSetupGroup& group() const { return groups_[shown_]; }
  // Marks both the window and the shown group as changed, so call it only when a change is
  // certain; group() is for reading.
  ColorSetupGroup& change() {
    changed_ = groups_[shown_].changed = true;
    return groups_[shown_];
  }
  const ColorSetup& at(int row) const { return group().shown[size_t(row)]; }
  int append(ColorSetup setup);
  void show_device(const std::string& device, const std::string& space);
  void show_group(const std::string& device, const std::string& space);

  OwnedSettingRequest& request_;
  std::vector<ColorSetupGroup> groups_;  // that have been shown
  // An index, because adding a group may move the others in memory.
  size_t shown_ = 0;
  Names spaces_;
  std::map<std::string, std::string> space_of_device_;
};

ColorSetupManagerWindow::ColorSetupManagerWindow(OwnedSettingRequest& request)
    : ManagerWindow("color_setup_manager", request), request_(request) {
  form_.pick_name(
      "device", press_and_devices, [this] { return group().device; },
      [this](const std::string& device) { show_device(device, std::string(group().space)); },
      shown_device);
  form_.pick_name(
      "space", [this] { return spaces_; }, [this] { return group().space; },
      [this](const std::string& space) { show_group(std::string(group().device), space); },
      shown_color_space);
  form_.enable_when("space", [this] { return !spaces_.empty(); });
  // groups_ is empty until this call, so group() must not be used before it.
  show_device(request.owner, request.space);
  for (int row = 0; row < count(); ++row) {
    if (at(row).name == request.name) show_rows(row);
  }
}

void ColorSetupManagerWindow::show_device(const std::string& device, const std::string& space) {
  spaces_ = ColorSetupSpaces(device);
  // Asked before the lookup, as operator[] would insert an empty space for a new device. A device
  // shown earlier returns to the space last used with it; for a new one the present space is only
  // a proposal.
  const bool was_shown = space_of_device_.contains(device);
  show_group(device, was_shown ? space_of_device_[device] : ChooseColorSetupSpace(device, space));
}

void ColorSetupManagerWindow::show_group(const std::string& device, const std::string& space) {
  auto is_it = [&](const ColorSetupGroup& one) {
    return one.device == device && one.space == space;
  };
  shown_ = size_t(std::ranges::find_if(groups_, is_it) - groups_.begin());
  // A search without a result gives the size, which is just the index that the newly opened group
  // gets.
  if (shown_ == groups_.size()) groups_.push_back(OpenColorSetupGroup(device, space));
  space_of_device_[device] = space;
  show_rows();
}

void ColorSetupManagerWindow::edit(int row) {
  ColorSetup setup = at(row);
  // OK without a difference leaves the group unmarked.
  if (RunColorSetupDialog(setup, group(), false) &&
      !IsSameRecord(kColorSetupRecord, &setup, &at(row))) {
    change().shown[size_t(row)] = setup;
  }
}

// Takes the setup by value: copy() passes a reference into `shown`, whose elements may move when
// the new one is added.
int ColorSetupManagerWindow::append(ColorSetup setup) {
  if (!RunColorSetupDialog(setup, group(), true)) return kNoRow;
  change().shown.push_back(setup);
  return count() - 1;
}

bool ColorSetupManagerWindow::remove(int row) {
  ColorSetupGroup& edited = change();
  // Noted before the erase, because at(row) refers to the element that is about to go.
  edited.deleted.push_back(at(row));
  edited.shown.erase(edited.shown.begin() + row);
  return true;
}

}  // namespace

bool RunColorSetupManager(OwnedSettingRequest& request) {
  ColorSetupManagerWindow window(request);
  if (!window.run()) return false;
  // The caller's request is written only after confirmation; a cancelled window leaves it
  // untouched.
  window.answer();
  return true;
}

void DoColorSetupManager() {
  // Opened from the menu, it starts at the menu's device with no space or setup asked for.
  OwnedSettingRequest request = {{}, GetMenuDeviceName()};
  RunColorSetupManager(request);
}

}  // namespace rip
