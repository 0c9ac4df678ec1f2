// Black generation, overprinting and trapping of a page setup.
#include <memory>

#include "app/managers/trap_sets.h"
#include "app/managers/windows/managers.h"
#include "app/managers/windows/page_setup_dialogs.h"
#include "app/managers/windows/shown_unit.h"

namespace rip {
namespace {

// The chooser gives paths of the system; the record has the folder's name in the data folder.
void store_as_dv_name(FxControlItem& folder) {
  // The former setter is captured by value before it is replaced, so the new one wraps it instead
  // of calling itself. A text that doesn't start with '/' is passed on as it is.
  folder.field.set = [set = folder.field.set](const FxValue& value) {
    const std::string& text = std::get<std::string>(value);
    set(text.starts_with('/') ? put_dv_relative_ps_name(text) : text);
  };
}

void bind_edgeward(Form& form, EdgewardOptions& options) {
  store_as_dv_name(form["/TrapProofFolder"]);
  store_as_dv_name(form["/TrapFinalFolder"]);
  ShownUnit(form, "/TrapProofFattenUnitsName", options.fatten_units, kPoints)
      .convert({"/TrapProofFattenWidth"});
  form.enable_when("proof", [&] { return options.proofs; });
  form.enable_when("/TrapFinalPaginated", [&] { return options.proofs; });
  form.enable_when("/TrapProofHighlightColor", [&] { return options.highlight_traps; });
  form.enable_when("/TrapProofFattenWidth", [&] { return options.fatten; });
  form.enable_when("/TrapProofFattenUnitsName", [&] { return options.fatten; });
}

bool RunEdgewardOptionsDialog(EdgewardOptions& options) {
  return edit_record("edgeward_options", kEdgewardOptionsRecord, options, bind_edgeward);
}

Names trap_set_names(std::string_view method) {
  Names names;
  // A method whose sets can't be loaded gives an empty list.
  for (const TrapPrefs& set : LoadTrapSets(method).value_or(TrapSets()).sets) {
    names.push_back(set.name.text());
  }
  return names;
}

void bind_trapping(Form& form, UcrTrap& options) {
  // Shared, because the handlers below outlive this function and must all see the same list after
  // it is reloaded.
  const auto sets = std::make_shared<Names>(trap_set_names(options.trap_type));
  auto list_sets = [sets, &options] {
    *sets = trap_set_names(options.trap_type);
    // A set that the new list lacks gives way to the first one, or to an empty name when there are
    // none.
    if (row_of(*sets, options.trap_set) < 0) options.trap_set = sets->empty() ? "" : sets->front();
  };
  auto has_sets = [&] { return !IsBuiltInTrapMethod(options.trap_type); };
  form["/TrapType"].entries.assign(std::begin(kTrapMethods), std::end(kTrapMethods));
  // This runs on a change, not on opening: a record whose set no longer exists keeps that name at
  // first, and OK refuses it until another is chosen.
  form.on_change("/TrapType", list_sets);
  form.offer("/TrapSet", [sets] { return *sets; });
  form.enable_when("/TrapSet", has_sets);
  form.enable_when("manager", has_sets);
  form.on_press("manager", [=, &options] {
    // The manager may have added, renamed or removed sets, so the list is read again once it was
    // confirmed.
    if (RunTrappingManager(options.trap_type, true)) list_sets();
  });
  form.enable_when("configure", [&] { return options.trap_type == "Edgeward"; });
  form.on_press("configure", [&] { RunEdgewardOptionsDialog(options.edgeward); });
  // A built-in method needs no set and passes at once; any other needs one that is in the list
  // now.
  form.on_ok = [=, &form, &options] {
    return !has_sets() || row_of(*sets, options.trap_set) >= 0 ||
           form.refuse(
               "/TrapSet",
               "Please select a valid setting for Trapping Preferences (or Cancel any changes)");
  };
}

void bind_overprinting(Form& form, UcrTrap& options) {
  form.enable_when("/OverprintWhite", [&] { return options.overprint_process; });
  // The gray and white options depend on process overprinting, the black one on its own switch; a
  // disabled control keeps its value in the record.
  form.enable_when("/OverprintGray", [&] { return options.overprint_process; });
  form.enable_when("/OverprintBlackOnly", [&] { return options.overprint_black; });
}

}  // namespace

bool RunColorOptionsDialog(UcrTrap& original, std::string_view space) {
  return edit_record("color_options", kUcrTrapRecord, original, [&](Form& form, UcrTrap& options) {
    show_as_percent(form, {"/MaxBlack", "/MaxInk"}, FxType::integer);
    // Set once and not by a condition, since the colour space can't change while the dialog is
    // open.
    FxControlEnable(form["black"], space == "DeviceCMYK");
    FxControlEnable(form["/TrapType"],
                    space == "DeviceCMYK" || space == "DeviceN" || space == "PhotoInk");
    bind_trapping(form, options);
    bind_overprinting(form, options);
    FxControlFocus(form["ok"]);
  });
}

}  // namespace rip
