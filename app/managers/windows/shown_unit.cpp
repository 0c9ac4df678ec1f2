// Fields that convert their numbers.
#include "app/managers/windows/shown_unit.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "app/managers/editing/resolution_lists.h"
#include "app/shell/monitor.h"
#include "app/shell/units.h"

namespace rip {
namespace {

constexpr int kResolutionDecimals = 2;

float rounded(double resolution) {
  return float(std::round(resolution * 100) / 100);
}

FxComboMode mode_for(const ResolutionList& list) {
  const auto listed = std::ranges::count_if(list, &ResolutionEntry::is_discrete);
  if (listed == 0) return FxComboMode::field;
  return listed == std::ssize(list) ? FxComboMode::list : FxComboMode::typing;
}

void bind_resolution(Form& form, FxControlItem& combo, float& dpi, const ShownUnit& unit,
                     const std::function<ResolutionList()>& offered) {
  combo.decimals = kResolutionDecimals;
  combo.flags |= kFxRaw;
  combo.field.type = FxType::real;
  combo.field.get = [=, &dpi] { return FxValue(rounded(dpi * unit.factor())); };
  combo.field.set = [=, &dpi](const FxValue& value) {
    dpi = float(FxValueNumber(value) / unit.factor());
    // The device's own value has more digits than its entry shows.
    for (const ResolutionEntry& entry : offered()) {
      for (const float exact : {entry.low, entry.high}) {
        if (value == FxValue(rounded(exact * unit.factor()))) dpi = exact;
      }
    }
  };
  combo.choices = [=] {
    Names entries;
    for (const ResolutionEntry& entry : offered()) {
      if (!entry.is_discrete()) continue;
      entries.push_back(FxValueText(rounded(entry.low * unit.factor()), kResolutionDecimals));
    }
    return entries;
  };
  form.always([=, &combo] {
    FxControlSetMode(combo, mode_for(offered()));
    if (combo.choices() != combo.shown.entries) FxControlListChanged(combo);
  });
}

}  // namespace

ShownUnit::ShownUnit(Form& form, std::string_view choice, ConfigName& unit, UnitKind kind)
    : form_(form), unit_(unit), stored_(kind.stored) {
  Names units;
  while (const char* name = GetUnitsMenuEntry(kind.menu, int(units.size()))) units.push_back(name);
  form[choice].field = FxFieldOf(unit);
  form.offer(choice, units, translated);
  RepairUnitName(unit, kind.stored);
}

double ShownUnit::factor() const {
  return UnitConversionFactor(stored_, unit_);
}

void ShownUnit::name_behind(std::string_view name) const {
  form_.always(
      [&item = form_[name], &unit = unit_] { FxControlSetUnit(item, GetUnitShortName(unit)); });
}

void ShownUnit::convert(std::initializer_list<std::string_view> items) const {
  for (const std::string_view name : items) {
    FxField& field = form_[name].field;
    field = FxFieldScaled(field, [unit = *this] { return unit.factor(); });
    name_behind(name);
  }
}

void ShownUnit::keep_up(FxControlItem& list) const {
  form_.always([&list, &unit = unit_, shown = unit_]() mutable {
    if (std::exchange(shown, unit) != unit) FxControlListChanged(list);
  });
}

void ShownUnit::offer_resolutions(std::span<float, 2> resolution,
                                  const DeviceConfig& config) const {
  bind_resolution(form_, form_["horizontal"], resolution[0], *this,
                  [=, &config] { return HorizontalResolutions(config, resolution[1]); });
  bind_resolution(form_, form_["vertical"], resolution[1], *this,
                  [&config] { return VerticalResolutions(config); });
  form_.on_change("vertical", [=, &config] { PairHorizontalResolution(config, resolution); });
  name_behind("horizontal");
  name_behind("vertical");
}

void show_as_percent(Form& form, std::initializer_list<std::string_view> items, FxType shown) {
  for (const std::string_view name : items) {
    form[name].field = FxFieldScaled(
        form[name].field, [] { return 100.0; }, shown);
  }
}

}  // namespace rip
