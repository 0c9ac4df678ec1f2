// The compact and the full form of a colour setup.
#include "app/managers/windows/color_setup_dialog.h"

#include "app/managers/editing/color_setup_edit.h"
#include "app/managers/file_names.h"
#include "app/managers/windows/form.h"
#include "app/managers/windows/name_dialog.h"
#include "app/shell/alerts.h"

namespace rip {
namespace {

// Edits one colour setup in a compact or a full form, whichever ColorSetupEdit asks for. The
// controls work on the setup inside that edit object, and choices that bear on others go through
// its methods. On OK a table of required names is checked for the form in use, and a new setup is
// then given a name. Only after that is the result copied to the caller's setup, so cancelling
// leaves it as it was.
constexpr const char* kNoEntry = "Please select an entry for \"%s\", (or Cancel any changes)";
constexpr const char* kNoProfile =
    "Please choose a profile for the output device (or Cancel any changes).\n\nProfile type: %s";
constexpr const char* kNoAdjustment = "Please choose a color adjustment, (or Cancel any changes)";
constexpr const char* kNoIntent =
    "Please choose color rendering intent criteria for %s, (or Cancel any changes)";
constexpr const char* kNoMatching =
    "Please select color matching for \"%s\", (or Cancel any changes)";

// Ties a control to the member that must not be empty and to the message for it. The pointer to
// member lets one loop check any setup.
struct Required {
  const char* item;
  ConfigName ColorSetup::*name;
  const char* message;
};
// The compact form has a single CMYK control for two members, so both are checked against it. The
// order decides which complaint comes first.
constexpr Required kRequiredInCompact[] = {
    {"/InterpretCMYKImage", &ColorSetup::cmyk_image, kNoEntry},
    {"/InterpretCMYKImage", &ColorSetup::cmyk_other, kNoEntry},
    {"/InterpretRGB", &ColorSetup::rgb, kNoEntry},
    {"/Profile", &ColorSetup::profile, kNoProfile},
    {"/ColorAdjustments", &ColorSetup::color_adjustments, kNoAdjustment},
    {"intent", &ColorSetup::picture, kNoEntry},
};
constexpr Required kRequiredInFull[] = {
    {"/Profile", &ColorSetup::profile, kNoProfile},
    {"/Picture", &ColorSetup::picture, kNoIntent},
    {"/Logo", &ColorSetup::logo, kNoIntent},
    {"/NamedColor", &ColorSetup::named_color, kNoIntent},
    {"/Other", &ColorSetup::other, kNoIntent},
    {"/InterpretCMYKImage", &ColorSetup::cmyk_image, kNoMatching},
    {"/InterpretCMYKOther", &ColorSetup::cmyk_other, kNoMatching},
    {"/InterpretRGB", &ColorSetup::rgb, kNoMatching},
    {"/Emulating", &ColorSetup::emulating, kNoMatching},
    {"/Lighting", &ColorSetup::lighting, "Please choose a lighting, (or Cancel any changes)"},
    {"/ColorAdjustments", &ColorSetup::color_adjustments, kNoAdjustment},
};

std::string shown_profile(std::string_view name) {
  // The linear profile has a name of its own in the record but is shown as no name.
  return shown_name(name == kLinearProfile ? kNoName : name);
}

// `also` is a second key that follows the first.
void bind_input(Form& form, const char* item, ColorSetupEdit& edit, const Names& inputs,
                ConfigName& input, ConfigName* also = nullptr) {
  form.pick_name(
      item, [&inputs] { return inputs; },
      [&input, also] { return also && also->empty() ? "" : input.text(); },
      [&edit, &input, also](const std::string& name) {
        input = name;
        if (also) *also = name;
        // Called after both names are stored, so that the edit object sees the new state.
        edit.input_changed();
      });
}

void bind_compact(Form& form, ColorSetupEdit& edit) {
  ColorSetup& setup = edit.setup;
  if (setup.type != "ICC") {
    FxControlSetLabel(form["/Profile"], "&Output Profile:");
    FxControlSetLabel(form["intent"], "Rendering &Intents:");
  }
  bind_input(form, "/InterpretCMYKImage", edit, edit.cmyk_inputs, setup.cmyk_image,
             &setup.cmyk_other);
  // One control stands for the intents here, so it is read and set through the edit object, not
  // bound to a single member.
  form.pick_name(
      "intent", [&] { return edit.intents(); }, [&] { return edit.intent(); },
      [&](const std::string& name) { edit.choose_intent(name); }, translated);
}

void bind_full(Form& form, ColorSetupEdit& edit) {
  bind_input(form, "/InterpretCMYKImage", edit, edit.cmyk_inputs, edit.setup.cmyk_image);
  bind_input(form, "/InterpretCMYKOther", edit, edit.cmyk_inputs, edit.setup.cmyk_other);
  for (const char* key : {"/Picture", "/Logo", "/Vignette", "/Other"}) {
    form.offer(key, [&] { return edit.intents(); });
  }
  form.offer("/NamedColor", [&] { return edit.named_color_intents(); });
  form.offer("/Emulating", edit.emulations);
  form.offer("/Lighting", edit.lightings, translated);
  for (const char* key : {"/Emulating", "/Lighting"}) {
    // Emulation and lighting can't be chosen while the setup is linear.
    form.enable_when(key, [&] { return !edit.is_linear(); });
  }
}

// Gives the first fault found, or null when the name may be used.
const char* name_refusal(std::string_view name, const Names& existing) {
  if (name.empty()) return "Invalid TCMS Setup Name: It must contain at least one character";
  if (name.ends_with(' ') || name.ends_with('\t')) {
    return "Invalid TCMS Setup Name: It must not have trailing spaces";
  }
  if (!can_name_a_file(name)) return "Invalid TCMS Setup Name: No file can have it";
  if (is_reserved_name(name)) {
    return "Invalid TCMS Setup Name: Names in '()' are reserved for standard TCMS setups.";
  }
  return row_of(existing, name) < 0 ? nullptr : "Please enter a unique Setup name";
}

bool name_it(ColorSetup& setup, const ColorSetupGroup& group) {
  Names names;
  for (const ColorSetup& one : group.shown) names.push_back(one.name.text());
  // `names` has only the setups that the operator sees; `taken` adds the hidden ones, so that a
  // new name can't collide with one of those. Setups deleted in this session are in neither, and
  // their names are free again.
  Names taken = names;
  for (const ColorSetup& one : group.hidden) taken.push_back(one.name.text());
  const std::optional<std::string> name = AskSetupName(names, [&](const std::string& typed) {
    const char* fault = name_refusal(typed, taken);
    if (fault) beep_and_alert(fault);
    return !fault;
  });
  if (name) setup.name = *name;
  return name.has_value();
}

}  // namespace

bool RunColorSetupDialog(ColorSetup& setup, const ColorSetupGroup& group, bool is_new) {
  ColorSetupEdit edit(setup, group.device, group.space);
  // The edit object is made first because it supplies the lightings. It is also declared before
  // the form, whose handlers refer to it, and so outlives it.
  if (edit.lightings.empty()) return alert("Cannot run Color dialog: No Lighting files"), false;
  Form form(edit.is_full() ? "color_setup_full" : "color_setup", kColorSetupRecord, &edit.setup);
  if (is_new) {
    FxControlSetLabel(form["ok"], "Save As...");
  } else {
    FxDialogSetTitle(form, message_text("Edit Color Setup: \"%s\"", setup.name));
  }
  edit.is_full() ? bind_full(form, edit) : bind_compact(form, edit);
  bind_input(form, "/InterpretRGB", edit, edit.rgb_inputs, edit.setup.rgb);
  form.pick_name(
      "/Profile", [&] { return edit.output_profiles(); }, [&] { return edit.setup.profile.text(); },
      [&](const std::string& name) { edit.choose_profile(name); }, shown_profile);
  form.show_text("description", [&] { return edit.description(); });
  form.on_ok = [&] {
    using List = std::span<const Required>;
    // The tables have 6 and 11 entries and so differ in type; the span gives both branches a
    // common one.
    for (const Required& one : edit.is_full() ? List(kRequiredInFull) : List(kRequiredInCompact)) {
      if (!check_text_given(form[one.item], edit.setup.*one.name, one.message)) return false;
    }
    // The name is asked for last, when the setup is complete. Cancelling it counts as a refusal of
    // OK, not as a cancel of the whole form.
    return !is_new || name_it(edit.setup, group);
  };
  if (!run_dialog(form)) return false;
  setup = edit.setup;
  return true;
}

}  // namespace rip
