// The name, colour space and output format of a new separation style.
#include "app/managers/colorant_selection.h"
#include "app/managers/windows/form.h"
#include "app/managers/windows/style_dialogs.h"
#include "app/shell/monitor.h"

namespace rip {
namespace {

// Lets the operator choose the name, colour space and output format of a separation style.
// families_of gathers the device's colour spaces with their formats, and start_at picks the pair
// to begin with, from the style being copied or from the last choice. A family keeps its own
// chosen format while the dialog is open, so returning to a space brings back the format picked
// there. After OK, describe turns the pick into the fields of the summary.
struct Family {
  const OutputStyle& output() const { return outputs[size_t(chosen)]; }

  std::string name;
  std::vector<OutputStyle> outputs;  // at least one
  int chosen = 0;
};

// Only the families and the format's name count.
StyleSummary chosen_last;

std::vector<Family> families_of(std::string_view device) {
  const ColorantSelection selection = *ColorantSelectionForDevice(device);
  std::vector<Family> families;
  for (const std::string& name : selection.family_names()) {
    families.push_back({name, selection.output_styles(name)});
    // A family without formats is dropped, since output() indexes the list with a choice that
    // starts at 0.
    if (families.back().outputs.empty()) families.pop_back();
  }
  return families;
}

Names shown_outputs(const Family& family) {
  Names texts;
  for (const OutputStyle& output : family.outputs) {
    std::string& text = texts.emplace_back(translated(output.label));
    // Text is added only where the format departs from its family: first the family whose
    // calibration it uses, then, after an arrow, the space it converts to.
    if (output.calibration_family != family.name) {
      text +=
          " (" + shown_color_space(output.calibration_family) + translated(" Calibration") + ")";
    }
    if (output.converts && output.format.space != family.name) {
      text += " -> " + shown_color_space(output.format.space);
    }
  }
  return texts;
}

// Answers the family, in which it has chosen the output format.
int start_at(std::vector<Family>& families, const StyleSummary& like) {
  // A family that this device does not have falls back to the first one, so the list must not be
  // empty.
  auto family = std::ranges::find(families, like.family.text(), &Family::name);
  if (family == families.end()) family = families.begin();
  // The label must match, and the device family too when it is known. Without a match the family
  // keeps the format it has.
  auto output = std::ranges::find_if(family->outputs, [&](const OutputStyle& one) {
    return like.format_name == one.label &&
           (like.device_family.empty() || like.device_family == one.format.space);
  });
  if (output != family->outputs.end()) family->chosen = int(output - family->outputs.begin());
  return int(family - families.begin());
}

void describe(StyleSummary& style, const Family& family) {
  const OutputStyle& output = family.output();
  style.family = family.name;
  style.calibration_family = output.calibration_family;
  style.format_name = output.label;
  style.format = output.format_number;
  style.device_family = output.format.space;
  style.output_style = output.number;
}

}  // namespace

bool RunNewStyleDialog(StyleSummary& wanted, const SeparationsDevice& device, bool is_copy) {
  std::vector<Family> families = families_of(device.device);
  if (families.empty()) return false;
  int shown = start_at(families, is_copy ? wanted : chosen_last);
  auto family = [&]() -> Family& { return families[size_t(shown)]; };
  Names spaces;
  for (const Family& one : families) spaces.push_back(shown_color_space(one.name));
  // The name is edited in a copy, so Cancel leaves the caller's as it was.
  ConfigName name = wanted.name;

  Form form("new_style");
  FxDialogSetTitle(form, message_text("New Style for device '%t'", device.device));
  form["name"].field = FxFieldOf(name);
  form.pick_row(
      "space", [&] { return spaces; }, [&] { return shown; }, [&](int row) { shown = row; });
  form.pick_row(
      "format", [&] { return shown_outputs(family()); }, [&] { return family().chosen; },
      [&](int row) { family().chosen = row; });
  // A copy keeps the space and format of its source, so only the name can be changed, and describe
  // is not applied to it below.
  FxControlEnable(form["space"], !is_copy);
  FxControlEnable(form["format"], !is_copy);
  form.on_ok = [&] {
    const std::string typed = name.text();
    // Cuts leading blanks and tabs before the check. For a name of nothing but blanks the search
    // gives npos, which min lowers to the length, so substr answers an empty string instead of
    // throwing.
    name = typed.substr(std::min(typed.find_first_not_of(" \t"), typed.size()));
    return check_new_name(form, "name", name, FindSeparationStyleByName(device, name),
                          {.reserved = nullptr});
  };
  const bool created = run_dialog(form);
  // Remembered after Cancel and after a copy as well, so the next new style starts with what was
  // shown here last.
  describe(chosen_last, family());
  if (!created) return false;
  wanted.name = name;
  if (!is_copy) describe(wanted, family());
  return true;
}

}  // namespace rip
