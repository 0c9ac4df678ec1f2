// Hostile profiles, lightings, targets, groups and measurements: the data is tried as each of them,
// and what is accepted is put to use.
#include <cstdlib>

#include "calibration/calibration_import.h"
#include "tests/calibration/data_folder.h"
#include "tests/tools/places.h"

namespace {

using namespace rip;

// Goes through each channel's density range and curve, and sets readings in modes 1 to 5 only
// where there is a curve to set them from.
void use(calset_open_set& open) {
  for (size_t i = 0; i < open.set->channels.size(); ++i) {
    calset_density_range(open, i);
    const std::optional<CurvePoints> curve = calset_channel_curve(open, i);
    for (int mode = 1; curve && mode <= 5; ++mode)
      calset_set_readings(open, i, ReadingMode(mode), *curve);
  }
  // calset_close works on an optional, so it is given a copy of the open set.
  std::optional<calset_open_set> closing = open;
  calset_close(closing, true);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // The folder is made once for the process, so what it was told in the last run is cleared first.
  static DeliveredFolder delivered(in_build("dv"));
  delivered.said.clear();
  const std::string text(data, data + size);
  calset set;
  calset_init(set, kPressDevice, "DeviceCMYK");
  set.profile = "Linear";
  calset_open_set open =
      calset_open(set, kPressDevice, "DeviceCMYK", CalsetEditMode::pseudo_device).value();
  // This doesn't depend on the data, so a failure means the setup is broken.
  if (!calset_load_profile(open, "Linear")) abort();
  calset_reset_linear(open);

  lighting_parse(text);
  calprofile_parse(text, "", false);
  delivered.folder.write("import", text);
  if (const auto channels = ImportCalibrationData(open, "import"))
    calset_import_readings(open, *channels);
  if (auto profile = calprofile_parse(text, "", true)) {
    // A profile that was accepted must be readable again from the text written for it.
    if (!calprofile_parse(calprofile_text(*profile), "", true)) abort();
    open.profile = profile;
  }
  if (auto target = caltarget_parse(text)) open.target = *target;
  FwCfgNode root;
  std::vector<calset> sets;
  // The conditions build on each other: the text must parse, the tree must yield groups, and one
  // must exist before the first is taken.
  if (FwCfgError error; FwCfgParse(text, root, error) == FwCfgResult::ok &&
                        ReadConfigTree(root, kCalibrationGroupRecord, &sets) == FwCfgResult::ok &&
                        !sets.empty()) {
    set = sets[0];
  }
  use(open);
  return 0;
}
