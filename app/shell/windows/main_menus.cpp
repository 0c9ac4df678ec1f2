// Each item of the main menus with its command and its rules.
#include "app/shell/windows/main_menus.h"

#include <algorithm>
#include <cmath>

#include "app/managers/media_rules.h"
#include "app/managers/windows/commands.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/preferences.h"
#include "app/shell/product.h"
#include "app/shell/shutdown.h"
#include "app/shell/windows/configure_dialogs.h"
#include "app/shell/windows/device_choices.h"
#include "app/shell/windows/executive.h"
#include "app/shell/windows/input_controller.h"
#include "app/shell/windows/language_dialog.h"
#include "app/shell/windows/logo_windows.h"
#include "app/shell/windows/media_windows.h"
#include "app/shell/windows/output_controller.h"
#include "app/shell/windows/shell_window.h"
#include "framework/control.h"

namespace rip {
namespace {

using State = const MenuState&;

// Builds the menu bar and keeps beside its elements the rules for when they are shown, enabled and
// checked. The predicates here read nothing but a MenuState, so update can apply one snapshot to
// the whole bar. Commands made through add run and then have all menus updated, which brings a new
// state back to update. The options of the current device are handled apart: show_device rebuilds
// them when the device changes, and they have no rules of their own.
bool is_full(State s) {
  return !s.reduced;
}
bool has_no_sources(State s) {
  return s.sources == 0;
}
bool may_set_up(State s) {
  return s.sources == 0 && !s.locked;
}
bool may_change_devices(State s) {
  return s.sources == 0 && !s.busy;
}
bool may_install(State s) {
  return may_set_up(s) && !s.busy;
}
// The strictest of a chain: it needs all that may_install needs, which in turn needs all that
// may_set_up needs. A condition added to may_set_up therefore reaches the items of all three.
bool may_configure(State s) {
  return may_install(s) && !s.view;
}
// Other running sources don't prevent printing, only the executive does. While a page is being
// output, the configuration has to allow it as well.
bool may_print(State s) {
  return !(s.sources & kExecutiveSource) && (!s.busy || s.can_print_file_when_outputting);
}
// Inputs that are already stopping can't be toggled again until their bit has gone from the mask.
bool may_toggle_inputs(State s) {
  return !(s.stopping & kChannelSource) && !(s.sources & kExecutiveSource);
}

template <JobSource source>
bool runs(State s) {
  return s.sources & source;
}
template <JobSource source>
bool may_kill(State s) {
  // Compares the whole mask, so the source has to be the current one and not merely running.
  return s.current == source && !s.preview;
}
template <JobSource source>
bool is_stopping(State s) {
  return s.current == source && (s.stopping & source);
}

void ToggleInputChannels() {
  // One command for both directions: the running mask decides, not the check on the item.
  RunningJobSources() & kChannelSource ? StopInputChannels() : StartJobQueue(kChannelSource);
}

void toggle_hold_and_reprint() {
  ui_preferences.hold_and_reprint = !ui_preferences.hold_and_reprint;
  SaveUiPreferences();
}

// Makes the three-part text of a menu item with its first part empty. A feed of 3 named "Feed 3"
// gives ",C-3,Feed 3", while feeds of 2.5 or 12 get no key and give ",,name".
std::string option_text(const MenuOption& option) {
  // Only a whole number from 1 to 9 can be a key; the floor test rejects values such as 2.5.
  const bool is_digit =
      option.value >= 1 && option.value <= 9 && std::floor(option.value) == option.value;
  std::string key;
  if (option.kind == MenuOption::kFeed && is_digit) key = "C-" + std::to_string(int(option.value));
  if (option.kind == MenuOption::kCut) key = "C-L";
  if (option.kind == MenuOption::kFeedAndCut) key = "C-K";
  return "," + key + "," + option.name;
}

}  // namespace

// The order of these calls is the order of the menus. The update has to come last, because it uses
// the two kill items that add_job_menus sets. With booted false it disables each element that has
// rules, except Quit.
MainMenus::MainMenus(FxDialogRecord& window) : bar_(FcMenuBarCreate(window)) {
  add_product_menu();
  add_edit_menu(bar_);
  add_device_menu();
  add_color_menu();
  add_output_menu();
  add_fonts_menu();
  add_job_menus();
  update({.booted = false});
}

// The pointer stays in rules_ for good, so an element given here must not be destroyed while the
// menus are in use. That is why the device's options, which come and go, are not passed through
// it.
FcMenuElement& MainMenus::keep(FcMenuElement& element, Rules rules) {
  rules_.emplace_back(&element, std::move(rules));
  return element;
}

FcMenuElement& MainMenus::add(FcMenuElement& menu, std::string_view text, FcMenuHandler command,
                              Rules rules) {
  // The command is copied into the handler. The update after it lets checks and enabling follow at
  // once from what the command changed.
  auto handler = [command] {
    command();
    UpdateAllMenus();
  };
  // The rules are looked at before they are moved into keep; afterwards, checked could no longer
  // be relied on.
  FcMenuElement& element = rules.checked ? FcMenuCheckItemCreate(menu, text, handler)
                                         : FcMenuCommandCreate(menu, text, handler);
  return keep(element, std::move(rules));
}

void MainMenus::add_product_menu() {
  const std::string name = GetProductName();
  // The first letter of the name becomes the first part: "Rip" would give "R,,Rip".
  FcMenuElement& menu = FcMenuPopupCreate(bar_, name.substr(0, 1) + ",," + name, kFxRaw);
  add(menu, "P,C-P,Print File...", PrintFile, {.enabled = may_print});
  FcMenuSeparatorCreate(menu);
  add(menu, "S,C-S,Page Setup Manager...", OpenPageSetupManager, {.enabled = may_set_up});
  add(menu, "R,C-R,Configure RIP...", ConfigureRipCommand, {.enabled = may_configure});
  add(menu, "D,,Device Manager...", DoDeviceManager, {.enabled = may_change_devices});
  FcMenuSeparatorCreate(menu);
  add(menu, "N,C-N,Input Controller...", ToggleInputController,
      {.checked = &MenuState::input_controller});
  // The check shows that the inputs are running, and choosing the item then stops them. The start
  // and stop buttons of the main window both rely on this check.
  add(menu, "I,C-I,Start Inputs...", ToggleInputChannels,
      {.enabled = may_toggle_inputs, .checked = runs<kChannelSource>});
  FcMenuSeparatorCreate(menu);
  // The rules are given by position here: shown, enabled, checked.
  add(menu, "E,C-E,Executive", StartExecutive, {is_full, has_no_sources, runs<kExecutiveSource>});
  keep(FcMenuSeparatorCreate(menu), {is_full});
  // The command is empty; the update that follows it sets the check from booted again.
  add(menu, "M,C-M,RIP Monitor", [] {}, {.checked = &MenuState::booted});
  add(menu, "L,,Language...", ChangeUiLanguage, {.enabled = may_configure});
  add(menu, GetAboutMenuItem(), RunAboutBox, {});
  add(menu, "g,,Logo", ToggleLogo, {.checked = &MenuState::logo});
  add(menu, "y,,Memory Statistics", PrintMemoryReport, {});
  FcMenuSeparatorCreate(menu);
  // Made without add, so that it has the kind by which update lets it work before booting. Its
  // handler does not update the menus.
  keep(FcMenuCommandCreate(menu, "Q,C-Q,Quit", FcMenuKind::quit, [] { QuitIfIdle(true); }),
       {.enabled = [](State s) { return !s.locked; }});
}

void MainMenus::add_device_menu() {
  // The pointer is kept because show_device changes the title and puts the options after the items
  // made here.
  device_menu_ = &keep(FcMenuPopupCreate(bar_, "No Device", kFxRaw),
                       {is_full, [](State s) { return !s.busy; }});
  add(*device_menu_, "D,,Select Device...", ChooseMenuDevice, {});
  FcMenuSeparatorCreate(*device_menu_);
  add(*device_menu_, "C,,Select Cassette...", ChooseCassette,
      {.enabled = &MenuState::manages_media});
}

void MainMenus::add_color_menu() {
  FcMenuElement& menu = FcMenuPopupCreate(bar_, "l,,Color");
  add(menu, "S,,Separations Manager...", DoSeparationsManager, {.enabled = may_change_devices});
  FcMenuSeparatorCreate(menu);
  add(menu, "C,,Color Rendering Intent Manager...", DoRenderingIntentManager,
      {.enabled = may_set_up});
  add(menu, "H,,Color Setup Manager...", DoColorSetupManager, {.enabled = may_set_up});
  add(menu, "G,,Export Color Setup...", DoExportColorSetup, {.enabled = may_set_up});
  add(menu, "I,,Install ICC Profile...", DoInstallIccProfile, {.enabled = may_install});
  add(menu, "U,,Uninstall ICC Profiles...", DoUninstallIccProfiles, {.enabled = may_install});
}

// No feature level hides calibration, so the menu itself is always there.
void MainMenus::add_output_menu() {
  FcMenuElement& menu = keep(FcMenuPopupCreate(bar_, "O,,Output"), {});
  add(menu, "M,,Media Manager...", RunMediaManager, {is_full});
  add(menu, "C,,Cassette Manager...", DoCassetteManager, {is_full});
  add(menu, "T,,Edgeward Manager...", DoEdgewardManager, {});
  add(menu, "W,,Seamfold Manager...", DoSeamfoldManager, {});
  keep(FcMenuSeparatorCreate(menu), {is_full});
  add(menu, "l,,Calibration Manager...", OpenCalibrationManager, {.enabled = may_set_up});
  add(menu, "P,,Print Calibration...", PrintCalibration, {.enabled = may_set_up});
  FcMenuSeparatorCreate(menu);
  add(menu, "t,,Media Monitor", ToggleMediaMonitor, {is_full, {}, &MenuState::media_monitor});
  // This item and Hold and Reprint have opposite rules on page_buffering, so at most one of them
  // is shown.
  add(menu, "O,C-O,Output Controller", ToggleThroughputWindow,
      {[](State s) { return s.page_buffering && !s.reduced; }, {}, &MenuState::output_controller});
  add(menu, ",,Media Saving", ToggleMediaSavingWindow, {.checked = &MenuState::media_saving});
  add(menu, "H,C-H,Hold and Reprint", toggle_hold_and_reprint,
      {[](State s) { return !s.page_buffering && !s.reduced; }, {}, &MenuState::hold_and_reprint});
}

void MainMenus::add_fonts_menu() {
  // The rule is on the menu itself, so its items need none.
  FcMenuElement& menu = keep(FcMenuPopupCreate(bar_, "F,,Fonts"), {.enabled = may_set_up});
  add(menu, "I,,Install Fonts...", InstallFonts, {});
  FcMenuSeparatorCreate(menu);
  add(menu, "L,,List Fonts", ListFonts, {});
  add(menu, "P,,Proof Fonts...", ProofFonts, {});
  FcMenuSeparatorCreate(menu);
  add(menu, "D,,Delete Fonts...", DeleteFonts, {});
}

void MainMenus::add_job_menus() {
  FcMenuElement& files = keep(FcMenuPopupCreate(bar_, "t,,Print File"), {runs<kRequestSource>});
  // Both kill items have the same label and item() returns the first match, so each is kept by
  // pointer.
  kill_request_ = &add(files, "K,,Kill Current Job", RequestJobInterrupt,
                       {.enabled = may_kill<kRequestSource>});
  FcMenuSeparatorCreate(files);
  // Can be chosen only until stopping has begun; from then on the item is disabled and checked.
  add(files, "S,,Stop Printing File", StopPrintingFile,
      {.enabled = [](State s) { return s.current == kRequestSource && !(s.stopping & s.current); },
       .checked = is_stopping<kRequestSource>});
  add(files, "A,,Abort Printing File", AbortPrintingFile, {.enabled = may_kill<kRequestSource>});

  FcMenuElement& inputs = keep(FcMenuPopupCreate(bar_, "I,,Input Queue"), {runs<kChannelSource>});
  kill_channel_ = &add(inputs, "K,,Kill Current Job", RequestJobInterrupt,
                       {.enabled = may_kill<kChannelSource>});
  FcMenuSeparatorCreate(inputs);
  // Unlike killing and aborting, this doesn't need the channels to be the current source, so a
  // queue that is running but has no current job can be stopped.
  add(inputs, "S,,Stop Input Queue", StopInputChannels,
      {.enabled = [](State s) { return !(s.stopping & kChannelSource); },
       .checked = is_stopping<kChannelSource>});
  add(inputs, "A,,Abort Input Queue", AbortInputChannels, {.enabled = may_kill<kChannelSource>});
}

// Applies the rules first and moves the key of the kill items last, since can_choose reads the
// flags that the first loop sets.
void MainMenus::update(const MenuState& state) {
  for (const auto& [element, rules] : rules_) {
    const bool can_work = state.booted || element->kind == FcMenuKind::quit;
    // A missing rule for showing or enabling counts as true; a missing one for checking leaves the
    // check alone.
    FcMenuElementShow(*element, !rules.shown || rules.shown(state));
    FcMenuElementEnable(*element, can_work && (!rules.enabled || rules.enabled(state)));
    if (rules.checked) FcMenuElementCheck(*element, rules.checked(state));
  }
  for (FcMenuElement* option : device_options_) {
    // An option that is not the plug-in's own works only if the menu's device manages media.
    FcMenuElementEnable(*option, options_are_own_ || state.manages_media);
  }
  // The key goes with the job; one item must give it up before the other can take it.
  for (const bool has_key : {false, true}) {
    for (FcMenuElement* kill : {kill_request_, kill_channel_}) {
      // The first pass takes the key from items that can't be chosen, the second gives it to one
      // that can. If the current job passes from the channels to a printed file, the Input Queue
      // item loses A-. before the Print File item gets it. With no job to kill, both end without
      // it.
      if (can_choose(*kill) != has_key) continue;
      FcMenuElementSetText(*kill, has_key ? "K,A-.,Kill Current Job" : "K,,Kill Current Job");
    }
  }
}

void MainMenus::show_device(const std::string& device) {
  // The old name is swapped out and compared, so the options are asked for only when the device
  // changes. At first the name is empty, and an empty device leaves the title "No Device".
  if (std::exchange(device_, device) == device) return;
  FcMenuElementSetText(*device_menu_, ",," + shown_device(device));
  // The list is emptied by the exchange, so no pointer to a destroyed option stays in it.
  for (FcMenuElement* option : std::exchange(device_options_, {})) FcObjectDestroy(*option);
  for (int32_t index = 0;; ++index) {
    MenuOption option = {index, "", 0, 0};
    const int origin = GetMediaMenuOption(device, option);
    // A negative origin or an empty name ends the options.
    if (origin < 0 || !option.name[0]) return;
    options_are_own_ = origin == 1;
    const bool separates = option.kind == MenuOption::kSeparator;
    // A separator sets the options off from the fixed items. If the first option is itself a
    // separator, only one is made; feed, separator, cut gives separator, feed, separator, cut.
    if (index == 0 || separates) device_options_.push_back(&FcMenuSeparatorCreate(*device_menu_));
    if (separates) continue;
    device_options_.push_back(
        &FcMenuCommandCreate(*device_menu_, option_text(option),
                             [device, index] { ChooseDeviceOption(device, index); }));
  }
}

FcMenuElement& MainMenus::item(std::string_view label) {
  // The comma makes the label match the whole last part: "Quit" finds "Q,C-Q,Quit", but
  // "Manager..." finds nothing.
  const std::string ending = "," + std::string(label);
  for (const auto& [element, rules] : rules_) {
    if (element->text.ends_with(ending)) return *element;
  }
  // A label that no element has is fatal, so a renamed item shows up as soon as it is looked up.
  FcControlFatal("No menu has " + std::string(label));
}

}  // namespace rip
