// The values behind controls.
#include "framework/gui/values.h"

#include <cfloat>
#include <cmath>
#include <cstring>

#include "framework/format.h"
#include "framework/integers.h"
#include "framework/locale.h"
#include "framework/text_record.h"

namespace rip {
namespace {

// In the operator's notation, or with the point that number pads give in every language.
bool read_real(std::string_view& text, double& real) {
  // Reading from a copy keeps `text` at its start for a second attempt. Where the decimal sign is
  // a comma, "2.5" reads locally as 2 and leaves ".5"; the point at the front of the rest sends
  // the whole text to FwStrToD, which gives 2.5.
  std::string_view local = text;
  const bool is_local = FpStrToD(local, real);
  if (is_local && !local.starts_with('.')) return text = local, true;
  return FwStrToD(text, real);
}

std::optional<FxValue> parse(std::string_view text, FxType to) {
  // Looks at `text` by reference, so it sees what the number readers left over: "12 " passes,
  // "12x" does not.
  const auto rest_is_blank = [&] { return text.find_first_not_of(" \t") == text.npos; };
  if (to == FxType::real) {
    double real = 0;
    // Written as a negation so that a NaN, which fails every comparison, is refused along with
    // numbers too large for a float.
    if (!read_real(text, real) || !rest_is_blank() || !(std::fabs(real) <= FLT_MAX)) return {};
    return float(real);
  }
  int32_t integer = 0;
  if (!FwStrToL(text, 10, integer) || !rest_is_blank()) return {};
  return to == FxType::truth ? FxValue(integer != 0) : FxValue(integer);
}

// Clamps a real to the finite floats, and a NaN ends up as -FLT_MAX, because fmax prefers its
// other operand. For other types it rounds halves away from zero, so 2.5 gives 3, and returns an
// int32_t.
FxValue nearest(double number, FxType type) {
  if (type == FxType::real) return float(std::fmin(std::fmax(number, -FLT_MAX), FLT_MAX));
  return integer_from_double<int32_t>(std::round(number));
}

// By bytes, because a plug-in may put its values anywhere in a record.
template <typename Shown, typename Stored>
FxField field_at(void* place) {
  const auto get = [place] {
    Stored stored;
    std::memcpy(&stored, place, sizeof(stored));
    return FxValue(Shown(stored));
  };
  const auto set = [place](const FxValue& value) {
    // std::get throws unless the value already holds the type `Shown`, so callers convert with
    // FxValueConvert first.
    const Stored stored = std::get<Shown>(value);
    std::memcpy(place, &stored, sizeof(stored));
  };
  return {.type = type_of(Shown()), .get = get, .set = set};
}

}  // namespace

// A double holds every int32_t and float exactly, so nothing is lost here. A text is not parsed;
// that takes FxValueConvert.
double FxValueNumber(const FxValue& value) {
  if (const auto* integer = std::get_if<int32_t>(&value)) return *integer;
  if (const auto* real = std::get_if<float>(&value)) return *real;
  if (const auto* truth = std::get_if<bool>(&value)) return *truth;
  return 0;
}

std::string FxValueText(const FxValue& value, int decimals) {
  switch (type_of(value)) {
    case FxType::text:
      return std::get<std::string>(value);
    case FxType::real:
      return FwFormat(FormatMode::local, "%.*f", decimals, FxValueNumber(value));
    case FxType::integer:
    case FxType::truth:
      return FwFormat(FormatMode::local, "%d", int32_t(FxValueNumber(value)));
    case FxType::none:
      break;
  }
  return {};
}

std::optional<FxValue> FxValueConvert(const FxValue& value, FxType to, int decimals) {
  const FxType from = type_of(value);
  // Asking for no type hands the value back as it is, whereas an empty value can become nothing
  // else.
  if (from == to || to == FxType::none) return value;
  if (from == FxType::none) return {};
  if (to == FxType::text) return FxValueText(value, decimals);
  if (from == FxType::text) return parse(std::get<std::string>(value), to);
  const double number = FxValueNumber(value);
  // A float has 24 significant bits, so large integers may change: 16777217 becomes 16777216.
  if (to == FxType::real) return float(number);
  if (to == FxType::truth) return number != 0;
  return integer_from_double<int32_t>(number);
}

FxField FxFieldOf(int32_t& number) {
  return field_at<int32_t, int32_t>(&number);
}

FxField FxFieldOf(float& number) {
  return field_at<float, float>(&number);
}

FxField FxFieldOf(bool& truth) {
  return field_at<bool, bool>(&truth);
}

FxField FxFieldOf(std::string& text, size_t size) {
  // The size is only noted in the field; `set` stores the whole text without cutting it.
  return {.type = FxType::text,
          .get = [&text] { return FxValue(text); },
          .set = [&text](const FxValue& value) { text = std::get<std::string>(value); },
          .size = size};
}

FxField FxFieldOf(char* text, size_t size) {
  return {.type = FxType::text,
          .get = [=] { return FxValue(std::string(text, strnlen(text, size))); },
          .set = [=](const FxValue& value) { FwStrNCpy(text, std::get<std::string>(value), size); },
          .size = size};
}

FxField FxFieldOf(const ConfigKey& key, void* record, uint32_t element) {
  // Array elements lie four bytes apart, so element 3 starts 12 bytes after the key's offset.
  char* place = static_cast<char*>(record) + key.offset + size_t(element) * 4;
  FxField field;
  switch (key.kind) {
    case ConfigKind::integer:
    case ConfigKind::integers:
      field = field_at<int32_t, int32_t>(place);
      break;
    case ConfigKind::real:
    case ConfigKind::reals:
      field = field_at<float, float>(place);
      break;
    case ConfigKind::boolean:
    case ConfigKind::booleans:
      // The record keeps a truth in four bytes. Any number but 0 reads as true, and writing stores
      // 1 or 0.
      field = field_at<bool, int32_t>(place);
      break;
    case ConfigKind::text:
      field = FxFieldOf(place, key.size);
      field.is_path = (key.flags & kConfigPathText) != 0;
      break;
    case ConfigKind::end:
      break;
  }
  const FxRange range = {double(key.lower), double(key.upper)};
  // Equal bounds mean that the key has no range of its own, and the field leaves it to the layout.
  if (key.lower != key.upper) field.range = [range] { return range; };
  return field;
}

FxField FxFieldShowing(std::function<std::string()> text) {
  return {.type = FxType::text, .get = [text = std::move(text)] { return FxValue(text()); }};
}

// The factor is asked for at each use, so a change of unit takes effect at once. It must be
// positive: `set` divides by it, and a negative one would swap the bounds. With an integer 3
// stored and a factor of 2.5 the control shows 7.5; typing 8 gives 3.2, which is stored as 3.
FxField FxFieldScaled(FxField stored, std::function<double()> factor, FxType shown) {
  FxField field = {.type = shown};
  field.get = [=] { return nearest(FxValueNumber(stored.get()) * factor(), shown); };
  field.set = [=](const FxValue& value) {
    stored.set(nearest(FxValueNumber(value) / factor(), stored.type));
  };
  if (!stored.range) return field;
  field.range = [=] {
    const FxRange range = stored.range();
    return FxRange{range.lower * factor(), range.upper * factor()};
  };
  return field;
}

}  // namespace rip
