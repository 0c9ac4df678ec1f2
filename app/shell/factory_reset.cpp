// The list of what a reset reverts. A new store adds its line.
#include "app/shell/factory_reset.h"

#include "app/managers/calibration_groups.h"
#include "app/managers/cassettes.h"
#include "app/managers/device_prefs.h"
#include "app/managers/media_config.h"
#include "app/managers/output_devices.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/rendering_intents.h"
#include "app/managers/separations_manager.h"
#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"
#include "app/shell/product.h"
#include "app/shell/rip_configuration.h"
#include "framework/dv_files.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// One line of the reset. With an operator the question decides and `unasked` plays no part;
// without one `unasked` alone decides. A new line that leaves the flag out is therefore not
// reverted on an unattended machine.
struct Store {
  const char* question;
  void (*revert)();
  bool unasked = false;  // also where nobody can say no
};
constexpr Store kStores[] = {
    {"Revert \"Separation Styles\"?\n (Warning: This deletes them!)",
     [] { DeleteAllSeparationStyles(); }},
    {"Revert \"Page Setups\"?\n (Warning: This deletes them!)", DeleteAllPageSetups},
    {"Revert \"Configure RIP\"?", RevertRipConfiguration, true},
    {"Revert \"Cassette Manager\"?", [] { ResetCassettesToFactory(); }},
    {"Revert \"Media Manager\"?", [] { ResetMediaConfigToFactory(); }},
    {"Revert \"Device Config\"?", [] { DeleteAllDeviceUserPrefs(); }},
    {"Revert \"Device Calibration\"?\n (Warning: This deletes them!)", ClearCalibrationFolders},
    {"Revert \"Multi Devices\"?\n (Warning: This deletes them!)", [] { DeleteMultiDeviceSetups(); },
     true},
    {"Revert \"Preferences\"?",
     [] {
       // The preferences of the user interface are reloaded only where there is an operator. The
       // general ones are reverted in both cases, which is why this line is marked as unasked.
       if (IsAttended()) LoadUiPreferences(SettingsLevel::factory);
       RevertGeneralPreferences();
     },
     true},
    {"Revert \"Color Renderings and Rendering Intent Criteria Dictionaries\"?\n"
     " (Warning: This deletes them!)",
     DeleteColourRenderings, true},
    {"Revert \"saved window positions\"?", [] { BootFsDeleteFile("WindowPositions"); }},
};

}  // namespace

void RevertToFactoryDefaults() {
  // Asked once and kept, so that one reset follows the same rule for all stores.
  const bool asks = IsAttended();
  // A no here ends the reset before any store is touched. Without an operator this question is
  // skipped.
  if (asks && !confirmf_default_no("Revert %s from factory defaults?", GetProductName())) return;
  for (const Store& store : kStores) {
    // Each store is reverted right after its own yes, in the order of the table, so a later no
    // doesn't bring back an earlier one. Unattended, the lines marked true are reverted: the RIP
    // configuration, multi devices, preferences and colour renderings.
    if (asks ? confirm_default_no(store.question) : store.unasked) store.revert();
  }
}

}  // namespace rip
