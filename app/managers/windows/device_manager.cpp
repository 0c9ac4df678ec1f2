// The Device Manager, and the dialog of one device.
#include "app/managers/editing/device_lists.h"
#include "app/managers/editing/move_rows.h"
#include "app/managers/file_names.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/managers.h"
#include "calibration/services.h"

namespace rip {
namespace {

std::string plugin_used_last;

const char* name_refusal(std::string_view name) {
  if (!can_name_a_file(name)) return "Invalid Device Name: No file can have it";
  // Its profiles and calibrations are listed by patterns, which would find those of others too.
  if (name.find_first_of("*?") == name.npos) return nullptr;
  return "Invalid Device Name: It must not contain '*' or '?'";
}

class DeviceManagerWindow final : public ManagerWindow {
 public:
  DeviceManagerWindow(DeviceManagerRequest& request, const std::string& plugin)
      : ManagerWindow("device_manager", request), request_(request) {
    form_.pick_name(
        "plugin", MultiDevicePluginNames, [this] { return plugin_; },
        [this](const std::string& name) { show_plugin(name); });
    show_plugin(plugin);
  }

  void answer() {
    plugin_used_last = request_.plugin = plugin_;
    request_.device = selected_row() == kNoRow ? "" : at(selected_row()).name.text();
    request_.selected = was_selected();
  }

 private:
  int count() const override { return int(shown_->devices.size()); }
  std::string cell(int row, int column) const override {
    const EditedDevice& device = at(row);
    if (column == 1) return translated(device.type);
    return column == 0 ? device.name.text() : device.address.text();
  }
  bool may_select() const override { return request_.may_select; }
  std::optional<Thing> thing(int row) const override {
    if (!at(row).is_original()) return {};
    return Thing{Thing::device, at(row).name};
  }

  void edit(int row) override;
  int add() override { return insert({}, count()); }
  int copy(int row) override { return insert({DeviceManagerEntry(at(row))}, row + 1); }
  bool remove(int row) override;
  void move(std::span<const int> rows, int before) override {
    move_rows(shown_->devices, rows, before);
    mark_changed();
  }
  bool commit() override { return lists_.commit(); }

  EditedDevice& at(int row) const { return shown_->devices[size_t(row)]; }
  void mark_changed() { changed_ = shown_->changed = true; }
  void show_plugin(const std::string& plugin);
  int insert(EditedDevice device, int row);
  bool ValidateDeviceName(std::string_view name, std::string_view own_name) const;
  bool RunDeviceEditDialog(EditedDevice& device, std::string_view own_name);

  DeviceManagerRequest& request_;
  DeviceLists lists_;
  std::string plugin_;
  EditedPlugin* shown_ = nullptr;
};

void DeviceManagerWindow::show_plugin(const std::string& plugin) {
  plugin_ = plugin;
  shown_ = &lists_.of(plugin);
  show_rows();
  for (int row = 0; row < count(); ++row) {
    if (at(row).name == request_.device) show_rows(row);
  }
}

bool DeviceManagerWindow::ValidateDeviceName(std::string_view name,
                                             std::string_view own_name) const {
  if (name == own_name) return true;
  for (const char* reserved : {kPressDevice, kCurvesDevice}) {
    const std::string_view shown = CalibrationDeviceDisplayName(reserved);
    if (name != reserved && name != shown) continue;
    beep_and_alert(
        message_text("The names `%s' and `%s' are reserved for internal use.", reserved, shown));
    return false;
  }
  return !lists_.FindEditedDevice(name);
}

bool DeviceManagerWindow::RunDeviceEditDialog(EditedDevice& device, std::string_view own_name) {
  constexpr NameMessages kMessages = {"Please enter a device name",
                                      "Please enter a unique device name", nullptr};
  Names types;
  for (const auto& [name, type] : FindPluginRecord(plugin_)->types) types.push_back(name);
  Form form("device_edit");
  form["name"].field = FxFieldOf(device.name);
  form["type"].field = FxFieldOf(device.type);
  form["address"].field = FxFieldOf(device.address);
  form.offer("type", types, translated);
  form.on_ok = [&] {
    if (!check_new_name(form, "name", device.name, false, kMessages)) return false;
    const char* fault = device.name == own_name ? nullptr : name_refusal(device.name);
    if (fault) return form.refuse("name", fault);
    if (device.type.empty()) return form.refuse("type", "Please enter a device type");
    if (!ValidateDeviceName(device.name, own_name)) return form.refuse("name", kMessages.taken);
    return QueryPluginDeviceType(plugin_, device.type, device.address.text()) ||
           form.refuse("address", "Invalid device address for configuration");
  };
  return run_dialog(form);
}

void DeviceManagerWindow::edit(int row) {
  EditedDevice& device = at(row);
  EditedDevice edited = device;
  if (!RunDeviceEditDialog(edited, device.name)) return;
  // With another name or type it is another device, and this one goes with all that names it.
  if (!edited.is_original() && !may_go(row)) {
    edited.name = device.name;
    edited.type = device.type;
  }
  if (edited.name != device.name || edited.type != device.type ||
      edited.address != device.address) {
    mark_changed();
  }
  device = edited;
}

int DeviceManagerWindow::insert(EditedDevice device, int row) {
  if (!RunDeviceEditDialog(device, "")) return kNoRow;
  shown_->devices.insert(shown_->devices.begin() + row, device);
  mark_changed();
  return row;
}

bool DeviceManagerWindow::remove(int row) {
  shown_->devices.erase(shown_->devices.begin() + row);
  mark_changed();
  return true;
}

}  // namespace

bool RunDeviceManager(DeviceManagerRequest& request) {
  const Names plugins = MultiDevicePluginNames();
  if (plugins.empty()) return alert("No Multi Device Plugins"), false;
  std::string plugin = request.plugin;
  if (plugin.empty() && IsMultiDevicePluginDevice(request.device)) {
    plugin = find_device_record(request.device)->plugin->name;
  }
  if (plugin.empty()) plugin = plugin_used_last;
  DeviceManagerWindow window(request, row_of(plugins, plugin) < 0 ? plugins[0] : plugin);
  if (!window.run()) return false;
  window.answer();
  return true;
}

void DoDeviceManager() {
  DeviceManagerRequest request;
  RunDeviceManager(request);
}

}  // namespace rip
