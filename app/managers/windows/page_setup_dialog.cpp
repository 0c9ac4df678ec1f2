// The dialog of a page setup, and its ways into the other managers.
#include <cmath>

#include "app/managers/calibration_groups.h"
#include "app/managers/cassettes.h"
#include "app/managers/colorant_selection.h"
#include "app/managers/editing/page_setup_edit.h"
#include "app/managers/editing/resolution_lists.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/managers.h"
#include "app/managers/windows/name_dialog.h"
#include "app/managers/windows/page_setup_dialogs.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/preferences.h"
#include "app/shell/product.h"
#include "framework/resource_paths.h"
#include "host/plugins/plugin_list.h"

namespace rip {
namespace {

// Edits a working copy of a page setup and hands it back only when OK has passed every check.
// Choices on which others depend, such as device, style, curves and cassette, go through edit_,
// while plain fields are written into the setup directly. The buttons for other managers pass
// along a callback that decides on deletions there, and afterwards take over what was selected. OK
// checks resolution, choices, curves and scaling, asks for a name last if there is none, and run
// then makes a final correction to the language level.
constexpr int64_t kDeviceDialog = 0;

struct CurveControl {
  const char* item;
  const char* invalid;  // may name the device
};
// Indexed by the number of the CurveKind, so the rows must stand in the order of that enumeration;
// otherwise a control would list the curves of another kind.
constexpr CurveControl kCurveControls[] = {
    {"calibration",
     "Please select a valid calibration set for the Output device \"%s\",(or Cancel any changes)"},
    {"tone_curves", "Please select a valid setting for tone curves"},
    {"intended_press", "Please select a valid setting for dot gain of intended press"},
    {"actual_press", "Please select a valid setting for dot gain of actual press"},
};

// Answers false in every case, so that a callback can give its reason and refuse in one return
// statement.
template <typename... Arguments>
bool refuse_deletion(std::string_view reason, const Arguments&... arguments) {
  beep_and_alert(message_text(reason, arguments...));
  return false;
}

// Takes a member pointer or a function, as std::invoke accepts both. The names keep the order of
// the list, so a row in the control is also the index of its element.
template <typename Element, typename Shown>
Names names_of(const std::vector<Element>& list, Shown shown) {
  Names names;
  for (const Element& one : list) names.emplace_back(std::invoke(shown, one));
  return names;
}

std::string shown_curve(const CurveChoice& choice) {
  // Parentheses tell a standard curve from a calibration set that has the same name.
  const bool is_standard = choice.group == kStandardCurvesGroup;
  return shown_name(is_standard ? "(" + choice.name + ")" : choice.name);
}

class PageSetupDialog {
 public:
  PageSetupDialog(const PageSetup& original, PageSetupNaming& naming)
      : naming_(naming), edit_(original, naming.last_choices) {
    // An empty name stands for a new setup: the button then reads "Save As..." and name_it asks
    // for the name at OK.
    if (!naming.name.empty()) {
      FxDialogSetTitle(form_, message_text("Edit Page Setup: \"%s\"", naming.name));
    } else {
      FxControlSetLabel(form_["ok"], "Save As...");
    }
    bind_device();
    bind_style();
    bind_curves();
    bind_effects();
    bind_media();
    bind_options();
    // The checks stop at the first that fails, so the operator sees one complaint at a time. The
    // name comes last, so it is asked only for a setup that has passed the rest.
    form_.on_ok = [this] {
      return check_choices() && check_curves() && check_scaling() && name_it();
    };
  }

  std::optional<PageSetup> run();

 private:
  void bind_device();
  void bind_style();
  void bind_curves();
  void bind_effects();
  void bind_media();
  void bind_options();

  void manage_devices();
  void manage_styles();
  void manage_color_setups();
  void manage_calibrations();
  void manage_cassettes();
  // Chooses the style that is already set, so that edit_ goes through that choice again after
  // another manager may have changed what belongs to it.
  void list_anew() { edit_.choose_style(setup_.style); }

  bool check_resolution();
  bool check_choices();
  bool check_curves();
  bool check_scaling();
  bool name_it();

  PageSetupNaming& naming_;
  PageSetupEdit edit_;
  // Refers into edit_, which therefore has to be declared before it, and form_ after both. A
  // copied or moved dialog would still refer to the setup of the old one.
  PageSetup& setup_ = edit_.setup;
  const Names features_ = ListBootFsNames("PageFeature/*");
  Form form_{"page_setup", kPageSetupRecord, &setup_};
  const ShownUnit resolution_unit_{form_, "/ResolutionUnits", setup_.resolution_units, kDpi};
};

// ---------------------------------------------------------------- the controls

void PageSetupDialog::bind_device() {
  form_.pick_name(
      "device", DeviceNames, [this] { return setup_.device.text(); },
      [this](const std::string& name) { edit_.choose_device(name); }, shown_device);
  form_.on_press("devices", [this] { manage_devices(); });
  // Asks about the same dialog number that the press opens, and for the device chosen at that
  // moment, so the button follows a change of device.
  form_.enable_when("configure",
                    [this] { return device_query_dialog(setup_.device, kDeviceDialog); });
  form_.on_press("configure",
                 [this] { EditDeviceConfig(setup_.device, kDeviceDialog, setup_.plugin_values); });
  resolution_unit_.offer_resolutions(setup_.resolution, edit_.config());

  bind_exposure(form_, "/Exposure", setup_.exposure);
  form_.enable_when("/Exposure", [this] { return edit_.has_exposure() && GetFeatureLevel() <= 0; });
}

void PageSetupDialog::bind_style() {
  auto has_style = [this] { return edit_.style().has_value(); };
  // A style that is not in the current list gives -1, which is no row, instead of pointing at a
  // wrong one.
  auto chosen_style = [this] {
    const auto found = std::ranges::find(edit_.styles(), setup_.style, &StyleSummary::id);
    return found == edit_.styles().end() ? -1 : int(found - edit_.styles().begin());
  };
  form_.pick_row(
      "style", [this] { return names_of(edit_.styles(), &StyleSummary::name); }, chosen_style,
      [this](int row) { edit_.choose_style(edit_.styles()[size_t(row)].id); });
  form_.on_press("styles", [this] { manage_styles(); });

  auto color_setups = [this] {
    Names names = names_of(edit_.color_setups(), &ColorSetup::name);
    // The entry for no colour setup stands first. Picking it stores kNoName, and an empty stored
    // name is shown as the same entry.
    names.insert(names.begin(), kNoName);
    return names;
  };
  form_.pick_name(
      "color", color_setups,
      [this] { return setup_.color_setup.empty() ? kNoName : setup_.color_setup.text(); },
      [this](const std::string& name) { setup_.color_setup = name; });
  form_.on_press("color_setups", [this] { manage_color_setups(); });
  form_.on_press("color_options",
                 [this] { RunColorOptionsDialog(setup_.ucr_trap, edit_.color_space()); });
  for (const char* item : {"color", "color_options", "calibration", "tone_curves"}) {
    form_.enable_when(item, has_style);
  }
}

void PageSetupDialog::bind_curves() {
  // The kind is copied into the lambdas because the loop variable ends with its pass. A picked row
  // is looked up in the list that edit_ holds at that moment, the same one from which the names
  // were made.
  for (const CurveKind kind : kCurveKinds) {
    form_.pick_row(
        kCurveControls[int(kind)].item,
        [this, kind] { return names_of(edit_.curves(kind), shown_curve); },
        [this, kind] { return edit_.chosen_curve(kind); },
        [this, kind](int row) { edit_.choose_curve(kind, edit_.curves(kind)[size_t(row)]); });
  }
  form_.offer("/Calibration", {kNoName, kStandardCurvesGroup, kDefaultGroup});
  form_.on_press("calibrations", [this] { manage_calibrations(); });
  form_.enable_when("intended_press", [this] { return edit_.takes_intended_press(); });
  form_.enable_when("actual_press", [this] { return edit_.takes_press(); });
}

void PageSetupDialog::bind_effects() {
  constexpr double kLargestScale = 100;
  // Refers to the effects inside edit_, so the lambdas that capture it stay valid after this
  // method has ended. The picture, the check boxes and the angle all work on this one object.
  PageEffects& effects = edit_.effects;
  form_.show_text("effects", [&effects] { return effects.picture(); });
  form_.on_press("effects", [&effects] { effects.step(); });
  form_["negative"].field = FxFieldOf(effects.negative);
  form_["mirror"].field = FxFieldOf(effects.mirror);
  // The angle goes through degrees() and set_degrees(), unlike the two flags, which are bound
  // directly.
  form_["rotate"].field = {
      .type = FxType::integer,
      .get = [&effects] { return FxValue(effects.degrees()); },
      .set = [&effects](const FxValue& value) { effects.set_degrees(std::get<int32_t>(value)); }};
  for (const char* item : {"/Scaling[0]", "/Scaling[1]"}) {
    // The range starts at 0, so a zero factor is left for check_scaling to refuse at OK.
    form_[item].field = with_range(form_[item].field, 0, kLargestScale);
    show_as_percent(form_, {item});
  }
}

void PageSetupDialog::bind_media() {
  // The setup stores a number while the operator chooses a name, so both directions convert. A
  // number of 0 or less shows as blank.
  form_.pick_name(
      "cassette", [] { return names_of(cassette_manager.cassettes, &Cassette::name); },
      [this] { return setup_.cassette > 0 ? GetCassette(setup_.cassette).name.text() : ""; },
      [this](const std::string& name) { edit_.choose_cassette(CassetteNumberByName(name)); });
  // The test of the feature level is the same as in check_choices: where it closes this control,
  // no cassette is demanded at OK.
  form_.enable_when("cassette", [this] { return edit_.has_cassettes() && GetFeatureLevel() <= 0; });
  form_.enable_when("cassettes", [] { return GetFeatureLevel() <= 0; });
  form_.on_press("cassettes", [this] { manage_cassettes(); });
  form_.on_press("layout", [this] { RunPageLayoutDialog(setup_.layout, edit_.layout_context()); });
  form_.enable_when("/MediaSaving", [this] { return setup_.device != kPreviewDevice; });

  auto optimizations = [this] {
    Names names = {translated("None"), translated("Media Saving"), translated("Time Saving")};
    // The list is cut to the number of choices that edit_ allows, so a count of 2 leaves "None"
    // and "Media Saving". The order matters, because the row number itself is passed on as the
    // optimization.
    names.resize(size_t(edit_.optimization_count()));
    return names;
  };
  form_.pick_row(
      "optimization", optimizations, [this] { return edit_.optimization(); },
      [this](int row) { edit_.choose_optimization(row); });
}

void PageSetupDialog::bind_options() {
  form_.offer("/FeatureFile", features_);
  form_.enable_when("/FeatureFile", [this] { return setup_.feature; });
  form_.on_press("options", [this] { RunPageSetupOptionsDialog(setup_.options); });
  form_.on_press("pdf", [this] { RunPdfOptionsDialog(setup_.pdf); });
  form_.on_press("accelerate", [this] { RunAccelerationDialog(setup_.accelerate); });
  form_.enable_when("accelerate", [this] {
    // The style is tested first, since without one there is no summary to read. The button also
    // needs a screened style and a screening plugin.
    return edit_.style() && edit_.style()->summary.screened &&
           plugin_find(PluginKind::screening, "");
  });
}

// ---------------------------------------------------------------- the other managers

void PageSetupDialog::manage_devices() {
  // Refuses every device; the comparison only decides which reason the operator reads. The device
  // in use gets the more exact one.
  auto RefuseDeviceDeleteInDialog = [this](const Thing& device) {
    if (setup_.device == device.name) {
      return refuse_deletion(
          "Unable to delete device %s because it is used by the page setup which is being edited.",
          device.name);
    }
    return refuse_deletion(
        "Deleting a device from within the page setup dialog is not supported.\nUse %s -> Device "
        "Manager to complete task.",
        GetProductName());
  };
  // The inner braces fill the common part of the request: Select is offered, nothing is selected
  // yet, and deletions are put to the callback above.
  DeviceManagerRequest request = {
      {true, false, RefuseDeviceDeleteInDialog}, "", setup_.device.text()};
  // A manager closed with OK instead of Select leaves the device of the setup alone.
  if (RunDeviceManager(request) && request.selected) edit_.choose_device(request.device);
}

void PageSetupDialog::manage_styles() {
  auto RefuseStyleDeleteInDialog = [this](const Thing& style) {
    // A style is identified by its device and its number, and the number arrives as text, so the
    // setup's own number is converted before comparing.
    if (setup_.device == style.owner && std::to_string(setup_.style) == style.name) {
      return refuse_deletion(
          "Can't delete Separations Style referred to in the page setup which is being edited.");
    }
    // Unlike devices, styles can be deleted from here, but only when both questions allow it: one
    // asked with the list of page setups that came with the naming, the other without it.
    return MayRemove(style, naming_.list) && MayRemove(style);
  };
  SeparationsManagerRequest request = {
      {true, false, RefuseStyleDeleteInDialog}, setup_.device.text(), setup_.style};
  if (!RunSeparationsManager(request)) return;
  // The present style is chosen again even if no other was selected, as the manager may have
  // changed that very style.
  edit_.choose_style(request.selected ? request.style : setup_.style);
}

void PageSetupDialog::manage_color_setups() {
  auto RefuseColorSetupDeleteInDialog = [](const Thing&) {
    return refuse_deletion(
        "Deleting a color setup from within the page setup dialog is not supported.\nUse Color -> "
        "Color Setup Manager to complete task.");
  };
  OwnedSettingRequest request = {{edit_.style().has_value(), false, RefuseColorSetupDeleteInDialog},
                                 edit_.color_setup_owner(),
                                 edit_.color_space(),
                                 setup_.color_setup.text()};
  if (!RunColorSetupManager(request)) return;
  if (request.selected) setup_.color_setup = request.name;
  // Needed after a plain OK as well, since the colour setups may have been edited without one
  // being selected.
  list_anew();
}

void PageSetupDialog::manage_calibrations() {
  // Read once before the manager opens. A gray calibration is kept under DeviceGray whatever the
  // style's colour space is, and the same answer then serves the request, the deletion callback
  // and the curve chosen afterwards.
  const bool is_gray = setup_.calibration_is_gray;
  const std::string space = is_gray ? "DeviceGray" : edit_.color_space();
  auto RefuseCalibrationDeleteInDialog = [&](const Thing& set) {
    // Device, space and name must all match, because sets are kept by owner and colour space and a
    // name alone does not identify one. Other sets are refused too, with the general reason.
    if (setup_.device == set.owner && set.space == space && setup_.calibration_set == set.name) {
      return refuse_deletion(
          "Unable to delete calibration %s because it is used by the page setup which is being "
          "edited.",
          set.name);
    }
    return refuse_deletion(
        "Deleting a calibration set from within the page setup dialog is not supported.\nUse "
        "Output -> Calibration Manager to complete task.");
  };
  OwnedSettingRequest request = {
      {edit_.style().has_value(), false, RefuseCalibrationDeleteInDialog},
      setup_.device.text(),
      space,
      setup_.calibration_set.text()};
  if (!RunCalibrationManager(request)) return;
  // Only Select changes the curve. The new one goes into the default group and keeps the gray flag
  // with which the manager was opened.
  if (request.selected)
    edit_.choose_curve(CurveKind::device, {kDefaultGroup, request.name, is_gray});
  list_anew();
}

void PageSetupDialog::manage_cassettes() {
  auto RefuseCassetteDeleteInDialog = [](const Thing&) {
    return refuse_deletion(
        "Deleting a cassette from within the page setup dialog is not supported.\nUse Output -> "
        "Cassette Manager to complete task.");
  };
  // Read before the manager runs, so that the offer of Select and the use of its result rest on
  // the same answer.
  const bool has_cassettes = edit_.has_cassettes();
  CassetteManagerRequest request = {{has_cassettes, false, RefuseCassetteDeleteInDialog},
                                    setup_.cassette};
  // Its width may have changed.
  if (RunCassetteManager(request) && has_cassettes) {
    edit_.choose_cassette(request.selected ? request.cassette : setup_.cassette);
  }
}

// ---------------------------------------------------------------- OK

bool PageSetupDialog::check_resolution() {
  constexpr double kLowest = 1, kHighest = 999999;
  // Each axis has to lie between 1 and 999999, both included. The vertical one is looked at first,
  // so it gets the complaint when both are wrong.
  for (const int axis : {1, 0}) {
    if (setup_.resolution[axis] >= kLowest && setup_.resolution[axis] <= kHighest) continue;
    // The limits apply to the stored resolution, while the message has to speak in the unit on
    // show. With a factor of 2 it would name 2.00 and 1999998.00.
    const double factor = resolution_unit_.factor();
    return form_.refuse(axis == 0 ? "horizontal" : "vertical",
                        message_text("Value out of range: It should be between %.*f and %.*f", 2,
                                     kLowest * factor, 2, kHighest * factor));
  }
  // Being in range is not enough; the pair must also be among the resolutions in the configuration
  // of the device.
  return ResolutionIndex(edit_.config(), setup_.resolution) ||
         form_.refuse("vertical", message_text("Please select a resolution that the Output device "
                                               "\"%s\" offers, (or Cancel any changes)",
                                               setup_.device));
}

bool PageSetupDialog::check_choices() {
  if (!check_resolution()) return false;
  if (!edit_.style()) {
    return form_.refuse("style", "Please select a Separations Style (or Cancel any changes)");
  }
  const bool chooses = GetFeatureLevel() <= 0;
  // 0 means that no cassette was chosen. A number whose cassette is missing is refused in the same
  // way.
  if (chooses && (setup_.cassette == 0 || IsMissingCassette(setup_.cassette))) {
    return form_.refuse(
        "cassette",
        message_text(
            "Please select a Cassette for the Output device \"%s\", (or Cancel any changes)",
            setup_.device));
  }
  // The file matters only while the feature is switched on, and it must be among those listed when
  // the dialog was opened.
  return !setup_.feature || row_of(features_, setup_.feature_file) >= 0 ||
         form_.refuse("/FeatureFile",
                      "You have selected the \"Feature\" checkbox.\nPlease select a Feature from "
                      "the menu (or deselect the \"Feature\" checkbox.)");
}

bool PageSetupDialog::check_curves() {
  edit_.list_curves();  // an installation or a remote client may have changed them meanwhile
  for (const CurveKind kind : kCurveKinds) {
    const auto [item, invalid] = kCurveControls[int(kind)];
    if (edit_.chosen_curve(kind) < 0) {
      // Only the text for the device curve has a place for a name, so the others are passed on as
      // they are.
      const bool names_device = kind == CurveKind::device;
      return form_.refuse(item, names_device ? message_text(invalid, setup_.device) : invalid);
    }
    // A conflict is a question and no refusal: consent goes on to the next kind, while anything
    // else puts the focus on the control and keeps the dialog open. The number of the kind is
    // passed to the message too, whose four wordings stand in the order of the controls.
    const std::string conflicts = edit_.conflicts(kind);
    if (conflicts.empty() ||
        confirmf_default_no(
            "The selected %(device%|tone curves%|intended press%|actual press%) calibration "
            "conflicts with the following Page Setup settings:\n%s\nStill use selected calset?",
            int32_t(kind), conflicts)) {
      continue;
    }
    FxControlFocus(form_[item]);
    return false;
  }
  return true;
}

bool PageSetupDialog::check_scaling() {
  // Factors are floats, so values very close to zero count as zero: 0.00005, which is 0.005
  // percent, is refused, while 0.0001 passes.
  auto is_zero = [this](int axis) { return std::abs(setup_.scaling[axis]) <= 0.00005f; };
  if (is_zero(1)) return form_.refuse("/Scaling[1]", "Cannot have zero vertical scaling factor.");
  return !is_zero(0) || form_.refuse("/Scaling[0]", "Cannot have zero horizontal scaling factor.");
}

bool PageSetupDialog::name_it() {
  // A setup that already has a name keeps it without a question.
  if (!naming_.name.empty()) return true;
  Names names;
  for (const PageSetupEntry& entry : naming_.list.entries) names.push_back(entry.name);
  auto accepts = [&](const std::string& name) {
    // The comma shows the fault first and then yields false, which keeps the name dialog open for
    // another try.
    if (const char* fault = CheckPageSetupName(name)) return beep_and_alert(fault), false;
    // A name that is already taken is accepted only if the operator agrees to overwrite that
    // setup.
    return row_of(names, name) < 0 ||
           confirmf_default_no("Do you wish to overwrite setup \"%s\"?", name);
  };
  // Cancel in the name dialog leaves the name empty, so OK fails and the page setup dialog stays
  // open with its edits.
  naming_.name = AskSetupName(names, accepts).value_or("");
  return !naming_.name.empty();
}

std::optional<PageSetup> PageSetupDialog::run() {
  if (!run_dialog(form_)) return {};
  // There is a style here, because the dialog was confirmed and check_choices lets no setup
  // through without one.
  const int32_t kind = edit_.style()->summary.kind;
  // Level 1 is kept only for monochrome and composite styles. The change is made before the result
  // is taken, so the returned setup already has level 2.
  if (setup_.options.language_level == 1 && kind != kMonochrome && kind != kComposite) {
    alert(
        "Setting 'PostScript Language compatibility level' to 2 (because selected Separations "
        "Style generates separations).");
    setup_.options.language_level = 2;
  }
  // Reached only after OK, so a cancelled dialog does not alter the last choices.
  naming_.last_choices = edit_.last_choices();
  return edit_.result();
}

}  // namespace

// Keeps an optional exposure in a plain integer, where a negative number means unset. An emptied
// field stores -1, a negative entry is refused and leaves the old value, and 0 or more is stored.
// The lambdas hold a reference to the exposure, so it must live as long as the form.
void bind_exposure(Form& form, std::string_view name, int32_t& exposure) {
  FxControlItem& item = form[name];
  item.on_change = [&](const FxControlEvent& event) {
    const bool is_empty = type_of(event.value) == FxType::none;
    if (!is_empty && FxValueNumber(event.value) < 0) return void(FxControlRefuse(item));
    exposure = is_empty ? -1 : std::get<int32_t>(event.value);
  };
  form.always([&] { FxControlSetUnset(item, exposure < 0); });
}

bool RunPageSetupDialog(PageSetup& setup, PageSetupNaming& naming) {
  // Without a record of its device a setup is not opened at all; the caller gets the same false as
  // after Cancel.
  if (!DeviceRecordExists(setup.device)) return false;
  const std::optional<PageSetup> edited = PageSetupDialog(setup, naming).run();
  // The caller's setup is replaced as a whole, and only after confirmation.
  if (edited) setup = *edited;
  return edited.has_value();
}

}  // namespace rip
