// The window of the channels. Its rows are copies, since a channel may go at any turn of the
// timers.
#include "app/shell/windows/input_controller.h"

#include <algorithm>

#include "app/shell/alerts.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/windows/channel_dialog.h"
#include "app/shell/windows/shell_window.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

struct ChannelRow {
  bool operator==(const ChannelRow&) const = default;
  std::string cell(int column) const {
    const std::string cells[] = {name, translated(channel_class), page_setup,
                                 translated(enabled ? "On" : "Off"), translated(state)};
    return cells[column];
  }

  std::string name, channel_class, page_setup;
  bool enabled;
  std::string_view state;
  int rank;  // 0 unless it is protected
};

const char* state_of(const InputChannel& channel) {
  if (IsInputChannelPending(channel)) return "Pending";
  if (!channel.running) return "Stopped";
  if (channel.open_modes || channel.job_taken()) return "Busy";
  return channel.block.job_waiting ? "Waiting" : "Idle";
}

std::vector<ChannelRow> all_rows() {
  std::vector<InputChannel*> channels = VisibleInputChannels();
  for (InputChannel* channel : InputChannels()) {
    if (!std::ranges::count(channels, channel)) channels.push_back(channel);
  }
  std::vector<ChannelRow> rows;
  for (const InputChannel* channel : channels) {
    const InputChannelSettings& settings = channel->settings;
    rows.push_back({settings.name.text(), settings.channel_class.text(), settings.page_setup.text(),
                    settings.enable, state_of(*channel),
                    channel->deleted + 2 * channel->reserved()});
  }
  std::ranges::stable_sort(rows, {}, &ChannelRow::rank);
  return rows;
}

void apply_edit(const std::string& name, const InputChannelSettings& edited) {
  InputChannel* channel = FindVisibleInputChannel(name);
  if (!channel || !(edited.name == name) ||
      !(edited.channel_class == channel->settings.channel_class)) {
    if (channel) DeleteInputChannel(*channel);
    AddInputChannel(edited);
    return;
  }
  const auto alive = channel->shared_from_this();
  if (!edited.enable) SetChannelEnabled(*channel, false);
  ChangeChannelParameters(*channel, edited.parameters);
  SetChannelPageSetup(*channel, edited.page_setup);
  if (edited.enable) SetChannelEnabled(*channel, true);
}

class InputController : public ShellWindow {
 public:
  InputController();
  void read_channels();

 private:
  // None while a protected one is among them.
  std::vector<ChannelRow> selected();
  void act(std::string_view button, std::function<void()> command);
  void for_selected(const std::function<void(InputChannel&)>& change);
  void edit(bool as_copy);

  std::vector<ChannelRow> rows_;
  bool shows_protected_ = false, has_protected_ = false;
};

InputController* controller = nullptr;

InputController::InputController() : ShellWindow("input_controller", {290, 470}) {
  (*this)["list"].rows = {
      .count = [this] { return int(rows_.size()); },
      .cell = [this](int row, int column) { return rows_[size_t(row)].cell(column); },
      .identity =
          [this](int row) {
            return int64_t(std::hash<std::string>()(rows_[size_t(row)].name)) ^
                   rows_[size_t(row)].rank;
          }};
  (*this)["protected"].field = FxFieldOf(shows_protected_);
  on_change("protected", [this] { read_channels(); });
  enable_when("protected", [this] { return has_protected_ || shows_protected_; });

  act("list", [this] { edit(false); });
  act("edit", [this] { edit(false); });
  act("copy", [this] { edit(true); });
  act("new", [] {
    if (InputChannelSettings settings; RunChannelDialog(settings, true)) AddInputChannel(settings);
  });
  act("delete", [this] { for_selected(DeleteInputChannel); });
  for (const char* button : {"edit", "copy"}) {
    enable_when(button, [this] { return selected().size() == 1; });
  }
  enable_when("delete", [this] { return !selected().empty(); });
  for (const bool on : {true, false}) {
    act(on ? "on" : "off", [this, on] {
      for_selected([on](InputChannel& channel) { SetChannelEnabled(channel, on); });
    });
    enable_when(on ? "on" : "off", [this, on] {
      return std::ranges::count(selected(), !on, &ChannelRow::enabled) > 0;
    });
  }
  on_close = [] {
    ToggleInputController();
    UpdateAllMenus();
  };
}

void InputController::read_channels() {
  std::vector<ChannelRow> rows = all_rows();
  has_protected_ = !rows.empty() && rows.back().rank > 0;
  if (!shows_protected_) std::erase_if(rows, [](const ChannelRow& row) { return row.rank > 0; });
  if (std::exchange(rows_, rows) != rows) FxControlListChanged((*this)["list"]);
  refresh();
}

std::vector<ChannelRow> InputController::selected() {
  std::vector<ChannelRow> rows;
  for (int row : FxListSelection((*this)["list"])) {
    if (size_t(row) >= rows_.size() || rows_[size_t(row)].rank > 0) return {};
    rows.push_back(rows_[size_t(row)]);
  }
  return rows;
}

void InputController::act(std::string_view button, std::function<void()> command) {
  on_press(button, [this, command] {
    command();
    read_channels();
  });
}

void InputController::for_selected(const std::function<void(InputChannel&)>& change) {
  for (const ChannelRow& row : selected()) {
    if (InputChannel* channel = FindVisibleInputChannel(row.name)) change(*channel);
  }
}

void InputController::edit(bool as_copy) {
  const std::vector<ChannelRow> rows = selected();
  const InputChannel* channel = rows.size() == 1 ? FindVisibleInputChannel(rows[0].name) : nullptr;
  if (!channel) return;
  InputChannelSettings settings = channel->settings;
  if (!RunChannelDialog(settings, as_copy)) return;
  as_copy ? void(AddInputChannel(settings)) : apply_edit(rows[0].name, settings);
}

}  // namespace

void ToggleInputController() {
  if (!controller->is_shown() && ChannelClasses().empty()) return alert("No Input Plugins");
  controller->read_channels();
  controller->show(!controller->is_shown());
}

bool InputControllerShown() {
  return controller && controller->is_shown();
}

void ShowInputControllerAtStartup() {
  controller = new InputController;
  if (controller->was_shown_last_time() && !ChannelClasses().empty()) ToggleInputController();
}

void UpdateInputController() {
  if (InputControllerShown()) controller->read_channels();
}

}  // namespace rip
