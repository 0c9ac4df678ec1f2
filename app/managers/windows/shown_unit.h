// Numbers that are stored in one unit, and shown and typed in the one that the operator chooses.
#pragma once

#include <initializer_list>
#include <span>

#include "app/managers/device_config.h"
#include "app/managers/windows/form.h"

namespace rip {

struct UnitKind {
  const char* menu;
  const char* stored;
};
constexpr UnitKind kInches = {"StandardLengths", "inches"}, kPoints = {"StandardLengths", "points"},
                   kDpi = {"StandardResolutions", "dpi"}, kLpi = {"StandardRulings", "lpi"};

// It only refers to the form and to the unit's name, and may be copied.
class ShownUnit {
 public:
  // The choice of that name offers the units. One that is unknown becomes the stored one.
  ShownUnit(Form& form, std::string_view choice, ConfigName& unit, UnitKind kind);

  double factor() const;
  // Converts the fields that the items are bound to, and writes the unit behind them.
  void convert(std::initializer_list<std::string_view> items) const;
  // A list whose cells are in this unit follows its changes.
  void keep_up(FxControlItem& list) const;
  // Binds the combos "horizontal" and "vertical" to a resolution, and to what the device offers.
  void offer_resolutions(std::span<float, 2> resolution, const DeviceConfig& config) const;

 private:
  void name_behind(std::string_view item) const;

  Form& form_;
  const ConfigName& unit_;
  const char* stored_;
};

// The same for fractions.
void show_as_percent(Form& form, std::initializer_list<std::string_view> items,
                     FxType shown = FxType::real);

}  // namespace rip
