// The dialog of a page setup, and those of its parts. Each is true when it was confirmed, and has
// changed its record only then.
#pragma once

#include <string>

#include "app/managers/device_prefs.h"
#include "app/managers/editing/page_placement.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/windows/form.h"

namespace rip {

struct PageSetupNaming {
  std::string name;        // empty for a new one, which is given its name
  PageSetupManager& list;  // that it belongs to
  DeviceUserPrefsList& last_choices;
};
bool RunPageSetupDialog(PageSetup& setup, PageSetupNaming& naming);

bool RunPageLayoutDialog(PageLayout& layout, const LayoutContext& context);
bool RunPageSetupOptionsDialog(PageSetupOptions& options);
bool RunPdfOptionsDialog(PdfOptions& options);
bool RunColorOptionsDialog(UcrTrap& options, std::string_view color_space);
bool RunAccelerationDialog(Acceleration& acceleration);

// Left empty, it is -1: the device's own.
void bind_exposure(Form& form, std::string_view name, int32_t& exposure);

}  // namespace rip
