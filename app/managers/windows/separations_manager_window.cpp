// The Separations Manager.
#include <map>

#include "app/managers/colorant_selection.h"
#include "app/managers/device_prefs.h"
#include "app/managers/editing/move_rows.h"
#include "app/managers/editing/same_record.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/managers/windows/managers.h"
#include "app/managers/windows/style_dialogs.h"

namespace rip {
namespace {

class SeparationsManagerWindow final : public ManagerWindow {
 public:
  SeparationsManagerWindow(SeparationsManagerRequest& request, const std::string& device)
      : ManagerWindow("separations_manager", request), request_(request) {
    form_.pick_name(
        "device", DeviceNames, [this] { return shown_->block.device; },
        [this](const std::string& name) { show_device(name); }, shown_device);
    show_device(device);
  }

  void answer() {
    request_.device = shown_->block.device;
    request_.style = selection().empty() ? -1 : at(selection()[0]).id;
    request_.selected = was_selected();
  }

 private:
  struct Visited {
    SeparationsDevice entry;
    StyleBlock block;
    ColorantSelection offered;
  };

  int count() const override { return int(shown_->entry.styles.size()); }
  std::string cell(int row, int column) const override;
  bool may_select() const override {
    return request_.may_select && shown_->block.device == request_.device;
  }

  std::optional<Thing> thing(int row) const override {
    return Thing{Thing::style, std::to_string(at(row).id), shown_->block.device};
  }
  void edit(int row) override;
  int add() override {
    StyleSummary wanted;
    wanted.name = translated("New Settings");
    return make_style(wanted, nullptr);
  }
  int copy(int row) override { return make_style(at(row), shown_->block.find(at(row).id)); }
  bool remove(int row) override;
  void move(std::span<const int> rows, int before) override {
    move_rows(shown_->entry.styles, rows, before);
    changed_ = true;
  }
  bool commit() override;

  const StyleSummary& at(int row) const { return shown_->entry.styles[size_t(row)]; }
  void show_device(const std::string& device);
  int make_style(StyleSummary wanted, const SeparationStyle* source);
  void put(const SeparationStyle& style);

  SeparationsManagerRequest& request_;
  std::map<std::string, Visited> visited_;
  Visited* shown_ = nullptr;
  DeviceUserPrefsList prefs_;
};

void SeparationsManagerWindow::show_device(const std::string& device) {
  if (!visited_.contains(device)) {
    SeparationsDevice entry = *GetSeparationsDevice(device);
    StyleBlock block = OpenStyleBlock(entry);
    visited_.emplace(device, Visited{entry, block, *ColorantSelectionForDevice(device)});
  }
  shown_ = &visited_.at(device);
  show_rows();
  for (int row = 0; row < count() && device == request_.device; ++row) {
    if (at(row).id == request_.style) show_rows(row);
  }
}

std::string SeparationsManagerWindow::cell(int row, int column) const {
  const StyleSummary& style = at(row);
  if (column == 0) return style.name.text();
  if (column == 1) return shown_color_space(style.family);
  const auto output = shown_->offered.SelectOutputStyle(style.family, style.output_style);
  const bool converts = output && output->converts && style.device_family != style.family;
  return translated(style.format_name) +
         (converts ? " -> " + shown_color_space(style.device_family) : "");
}

void SeparationsManagerWindow::put(const SeparationStyle& style) {
  PutSeparationStyle(shown_->block, shown_->entry, style);
  ScreeningBackToDevice(style, GetDeviceUserPrefs(shown_->block.device, prefs_));
}

void SeparationsManagerWindow::edit(int row) {
  const SeparationStyle& before = *shown_->block.find(at(row).id);
  SeparationStyle style = before;
  if (!RunEditStyleDialog(style, shown_->block.device)) return;
  changed_ |= !IsSameRecord(kSeparationStyleRecord, &before, &style);
  put(style);
}

int SeparationsManagerWindow::make_style(StyleSummary wanted, const SeparationStyle* source) {
  if (!RunNewStyleDialog(wanted, shown_->entry, source != nullptr)) return kNoRow;
  SeparationStyle style = BuildSeparationStyle(shown_->block, wanted, source);
  if (!RunEditStyleDialog(style, shown_->block.device)) return kNoRow;
  put(style);
  changed_ = true;
  return count() - 1;
}

bool SeparationsManagerWindow::remove(int row) {
  RemoveSeparationStyle(shown_->block, shown_->entry, at(row).id);
  return changed_ = true;
}

bool SeparationsManagerWindow::commit() {
  bool all = true;
  for (auto& [device, one] : visited_) {
    if (!SaveStyleBlock(one.block)) {
      all = false;
    } else if (SeparationsDevice* live = GetSeparationsDevice(device)) {
      *live = one.entry;
    }
  }
  separations_manager.device = shown_->block.device;
  if (!SaveSeparationsManager() || !all) return false;
  SaveDeviceUserPrefsList(prefs_);
  return true;
}

}  // namespace

bool RunSeparationsManager(SeparationsManagerRequest& request) {
  const Names devices = DeviceNames();
  if (devices.empty()) return alert("No Devices"), false;
  SeparationsManagerWindow window(request,
                                  DeviceRecordExists(request.device) ? request.device : devices[0]);
  if (!window.run()) return false;
  window.answer();
  return true;
}

void DoSeparationsManager() {
  SeparationsManagerRequest request = {{}, separations_manager.device.text()};
  RunSeparationsManager(request);
}

}  // namespace rip
