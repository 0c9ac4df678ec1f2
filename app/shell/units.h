// Units of measure, the menus that offer them, and the sizes of pages that have names. All three
// are read when they are first asked for; the program can't do without them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_fields.h"

namespace rip {

// What a value in the first unit is multiplied by to give one in the second.
double UnitConversionFactor(std::string_view from, std::string_view to);
inline double ConvertUnits(double value, std::string_view from, std::string_view to) {
  return value * UnitConversionFactor(from, to);
}
// For a unit that has come from a file: one that is unknown becomes the other, which must be known.
void RepairUnitName(ConfigName& unit, std::string_view other);
const char* GetUnitShortName(std::string_view unit);  // or null
// Both give null behind the last.
const char* GetUnitsMenuEntry(std::string_view menu, int index);
const char* GetPageSizeName(int index);

bool PageSizeExists(std::string_view name);
double GetPageSizeWidth(std::string_view units, std::string_view name);
double GetPageSizeHeight(std::string_view units, std::string_view name);
// "Other" when no size has these inches.
const char* FindPageSizeName(double width, double height);

}  // namespace rip
