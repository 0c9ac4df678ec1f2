// The values behind controls: where they live, and how one type becomes another.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <variant>

#include "framework/gui/layout.h"
#include "framework/plugin_records.h"

namespace rip {

using FxValue = std::variant<std::monostate, int32_t, float, bool, std::string>;
enum class FxType { none, integer, real, truth, text };  // in the order of FxValue

inline FxType type_of(const FxValue& value) {
  return FxType(value.index());
}

// Texts of numbers are in the operator's notation. Nothing for a text that is no number.
std::optional<FxValue> FxValueConvert(const FxValue& value, FxType to, int decimals);
std::string FxValueText(const FxValue& value, int decimals);
double FxValueNumber(const FxValue& value);  // 0 for a text

// What a control is bound to. An owner whose value is computed fills it by hand.
struct FxField {
  FxType type = FxType::none;
  std::function<FxValue()> get = {};
  std::function<void(const FxValue&)> set = {};  // is given the field's own type; may be missing
  std::function<FxRange()> range = {};           // where missing, that of the layout
  size_t size = 0;                               // of a text, with its NUL; 0 for no limit
  bool is_path = false;                          // a text that must never be cut
};

// Each refers to the variable, which outlives the dialog's window.
FxField FxFieldOf(int32_t& number);
FxField FxFieldOf(float& number);
FxField FxFieldOf(bool& truth);
FxField FxFieldOf(std::string& text, size_t size = 0);
FxField FxFieldOf(char* text, size_t size);
// The value of a key in its record, or one element of an array.
FxField FxFieldOf(const ConfigKey& key, void* record, uint32_t element = 0);

// A text that is only shown.
FxField FxFieldShowing(std::function<std::string()> text);
// A number that is shown, typed and checked multiplied by a factor, as in another unit.
FxField FxFieldScaled(FxField stored, std::function<double()> factor, FxType shown = FxType::real);

}  // namespace rip
