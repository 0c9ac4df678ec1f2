// The controls for the conditions under which a calibration set holds.
#include <memory>
#include <utility>

#include "app/managers/calibration_groups.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/calset_dialogs.h"
#include "app/managers/windows/screen_choice.h"
#include "app/managers/windows/shown_unit.h"
#include "calibration/services.h"

namespace rip {
namespace {

// A press takes any resolution.
constexpr DeviceConfig any_resolution() {
  DeviceConfig config = {};
  // Counts of one and otherwise zeros make up the configuration used when GetDeviceConfig finds
  // none.
  config.x_count = config.y_count = 1;
  return config;
}
constexpr DeviceConfig kNoDevice = any_resolution();

// The controls keep a reference to `matches`, so the set has to outlive the form.
void bind_criterion(Form& form, const char* check, ConfigFlag& matches, bool applies,
                    std::initializer_list<const char*> values) {
  // Changes the set as soon as the form is bound: a condition that the device can't have is not
  // kept.
  if (!applies) matches = false;
  form[check].field = FxFieldOf(matches);
  FxControlEnable(form[check], applies);
  for (const char* value : values) form.enable_when(value, [&matches] { return matches; });
}

// The earlier handler runs first. It is copied at this moment, so one bound afterwards would
// replace both.
void also_on_change(FxControlItem& item, const std::function<void()>& handler) {
  item.on_change = [first = item.on_change, handler](const FxControlEvent& event) {
    if (first) first(event);
    handler();
  };
}

void bind_screen(Form& form, calset& set, const std::string& owner,
                 const std::function<void()>& warn) {
  const bool applies = CalibrationScreeningApplies(owner, set.color_space);
  // Shared with the handler below, which still needs the list after this function has returned.
  const auto screens = std::make_shared<ScreenNameList>(ScreenNameListLoad(owner));
  offer_screens(form, "screen", *screens, set.screen_name, warn);
  // A threshold screen has no ruling. What was asked of that comes back with another screen.
  form.always([&, screens, applies, put_aside = std::optional<bool>()]() mutable {
    const bool has_ruling =
        !set.match_screen_name || !is_threshold_screen(*screens, set.screen_name);
    // With the ruling asked for, choosing a threshold screen puts true aside and clears the flag;
    // the next ordinary screen restores true and empties `put_aside`. Testing `put_aside` first
    // keeps a second pass from overwriting the true with the false just set.
    if (!has_ruling && !put_aside) put_aside = std::exchange(set.match_frequency, false);
    if (has_ruling && put_aside) set.match_frequency = *std::exchange(put_aside, {});
    FxControlEnable(form["match_frequency"], applies && has_ruling);
  });
  bind_criterion(form, "match_screen", set.match_screen_name, applies, {"screen"});
  bind_criterion(form, "match_frequency", set.match_frequency, applies,
                 {"lowest", "highest", "frequency_units"});

  // References into the set, so the corrections below change the set itself.
  auto& [lowest, highest] = set.frequency_range;
  auto is_ruling = [](float lpi) { return lpi >= kLowestRuling && lpi <= kHighestRuling; };
  // A value out of range is replaced by its own end of the range: a lowest ruling of 0 becomes
  // kLowestRuling, a highest ruling of 0 becomes kHighestRuling.
  if (!is_ruling(lowest)) lowest = kLowestRuling;
  if (!is_ruling(highest)) highest = kHighestRuling;
  form["lowest"].field = with_range(FxFieldOf(lowest), kLowestRuling, kHighestRuling);
  form["highest"].field = with_range(FxFieldOf(highest), kLowestRuling, kHighestRuling);
  ShownUnit(form, "frequency_units", set.frequency_units, kLpi).convert({"lowest", "highest"});
}

}  // namespace

void bind_calset_criteria(Form& form, calset& set, const std::string& owner,
                          const std::function<void()>& warn) {
  // May be null, in which case the resolutions offered come from `kNoDevice`.
  const DeviceConfig* config = GetDeviceConfig(owner);
  bind_criterion(form, "match_resolution", set.match_resolution, owner != kCurvesDevice,
                 {"horizontal", "vertical", "resolution_units"});
  ShownUnit(form, "resolution_units", set.resolution_units, kDpi)
      .offer_resolutions(set.resolution, config ? *config : kNoDevice);
  bind_screen(form, set, owner, warn);
  bind_criterion(form, "match_exposure", set.match_exposure, DeviceHasExposure(owner),
                 {"exposure"});
  form["exposure"].field = with_range(FxFieldOf(set.exposure), 0, INT32_MAX);
  form["match_sign"].field = FxFieldOf(set.match_sign);
  FxControlEnable(form["match_sign"], !is_pseudo_device(owner));
  // Comes last because it wraps the handlers that the bindings above have given these controls.
  // The screen isn't listed, as `offer_screens` was handed `warn` directly.
  for (const char* item : {"horizontal", "vertical", "lowest", "highest", "exposure"}) {
    also_on_change(form[item], warn);
  }
}

}  // namespace rip
