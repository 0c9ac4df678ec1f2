// Choosing a channel, and giving measured channels to those of a set.
#include "app/managers/windows/calset_dialogs.h"
#include "app/shell/monitor.h"
#include "framework/gui/lists.h"

namespace rip {

// Runs two small forms, one to pick an entry from a list and one to pair measured colorants with
// the channels of a set; spot colors are shown by their own names and other channels translated.
std::string shown_channel(const CalsetChannel& channel) {
  return channel.kind & CalsetChannel::kSpot ? channel.name.text() : translated(channel.name);
}

// Gives the index into `entries`, or nothing if the dialog is cancelled. The first entry is
// preselected.
std::optional<int> RunSelectionDialog(const char* title, const char* label, const Names& entries) {
  int32_t row = 0;
  Form form("channel_selection");
  FxDialogSetTitle(form, title);
  FxControlSetLabel(form["entry"], label);
  form["entry"].entries = entries;
  form["entry"].field = FxFieldOf(row);
  return run_dialog(form) ? std::optional<int>(row) : std::nullopt;
}

// Row n stands for both `mappings[n]` and `set.channels[n]`, so the two must run in parallel.
// Choices go straight into `mappings` and remain there after a cancel, so the caller must go by
// the result.
bool RunImportMappingDialog(std::vector<ChannelMapping>& mappings, const calset& set,
                            size_t first_shown) {
  Form form("import_measurements");
  FxControlItem& list = form["list"];
  list.rows.count = [&] { return int(mappings.size()); };
  list.rows.cell = [&](int row, int column) {
    return column == 0 ? shown_channel(set.channels[size_t(row)])
                       : shown_name(mappings[size_t(row)].colorant);
  };
  FxListSelect(list, {int(first_shown)});
  // Stands in while no row is selected, so that `selected` has something to refer to.
  ChannelMapping none;
  auto selected = [&]() -> ChannelMapping& {
    return FxListSelectedRow(list) < 0 ? none : mappings[size_t(FxListSelectedRow(list))];
  };
  form.show_text("channel", [&] { return FxDialogListCellText(list, FxListSelectedRow(list), 0); });
  form.pick_name(
      "measured", [&] { return selected().choices; }, [&] { return selected().colorant; },
      [&](const std::string& colorant) {
        selected().colorant = colorant;
        FxControlListChanged(list);
      });
  return run_dialog(form);
}

}  // namespace rip
