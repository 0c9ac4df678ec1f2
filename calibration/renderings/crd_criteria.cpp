// The parameters of a generation.
#include "calibration/renderings/crd_criteria.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>
#include <span>

#include "core/devices/device_stubs.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Holds the parameters for making a rendering dictionary and translates them between device
// parameters, resource paths and a style's configuration record. kTexts and kNumbers tie parameter
// names to fields, and both set and params walk them, so a new row serves both ways. Properties
// are kept apart as names with numbers, because their style may not be known yet when they arrive;
// config_for lays them over the chosen style's defaults later. A value that set refuses leaves the
// record as it was.
struct TextKey {
  std::string_view name;
  CrdCriteria::Text CrdCriteria::*field;
};
constexpr TextKey kTexts[] = {{"ColorSpace", &CrdCriteria::color_space},
                              {"DeviceName", &CrdCriteria::device_name},
                              {"Profile", &CrdCriteria::profile},
                              {"Emulation", &CrdCriteria::emulation},
                              {"Lighting", &CrdCriteria::lighting},
                              {"RenderingIntentStyle", &CrdCriteria::style},
                              {"BlackGeneration", &CrdCriteria::black_generation}};

struct NumberKey {
  std::string_view name;
  float CrdCriteria::*field;
  double lower, upper;
};
constexpr NumberKey kNumbers[] = {{"MaximumInk", &CrdCriteria::maximum_ink, 0, 5},
                                  {"ManualOverrideRG", &CrdCriteria::override_rg, -1, 1},
                                  {"ManualOverrideBY", &CrdCriteria::override_by, -1, 1},
                                  {"ManualOverrideLD", &CrdCriteria::override_ld, -1, 1},
                                  {"AnalyseX", &CrdCriteria::analyse_x, -100, 100},
                                  {"AnalyseY", &CrdCriteria::analyse_y, -100, 100},
                                  {"AnalyseZ", &CrdCriteria::analyse_z, -100, 100}};

// Integers and reals both count as numbers; another type gives nothing, which the callers report
// as wrong_type.
std::optional<double> number_of(const device_param& param) {
  if (param.value_type == ParamType::integer) return param.value.integer;
  if (param.value_type == ParamType::real) return param.value.real;
  return {};
}

const ConfigKey* find_key(const RenderStyle& style, std::string_view name) {
  for (const ConfigKey& key : style.config.keys) {
    const bool is_number = key.kind == ConfigKind::integer || key.kind == ConfigKind::real;
    // The style's keys carry a leading slash and the names of parameters don't, so "/Name" matches
    // "Name". The pointer returned leads into the style's own list.
    if (is_number && key.key[0] == '/' && key.key + 1 == name) return &key;
  }
  return nullptr;
}

// Of any style: a dictionary may name its style after its properties.
const ConfigKey* find_key(std::string_view name) {
  for (const RenderStyle& style : render_style_list()) {
    if (const ConfigKey* key = find_key(style, name)) return key;
  }
  return nullptr;
}

ParamResult set_properties(CrdCriteria& criteria, const device_param& dictionary) {
  if (dictionary.value_type != ParamType::dictionary) return ParamResult::wrong_type;
  // Entries gather here first, so that a bad one leaves the earlier properties untouched.
  std::vector<CrdCriteria::Property> taken;
  for (const device_param& entry : std::span(dictionary.value.entries, size_t(dictionary.length))) {
    const ConfigKey* key = find_key(entry.key());
    // A name that no style knows is passed over without an error.
    if (!key) continue;
    const std::optional<double> value = number_of(entry);
    if (!value) return ParamResult::wrong_type;
    const bool within = *value >= float(key->lower) && *value <= float(key->upper);
    // Equal bounds stand for no limit.
    if (!within && key->lower != key->upper) return ParamResult::out_of_range;
    taken.push_back({entry.key(), *value});
  }
  if (taken.size() > criteria.properties.size()) return ParamResult::out_of_range;
  std::ranges::copy(taken, criteria.properties.begin());
  // The new set replaces the old one. Array elements from this count on may still hold former
  // entries and mustn't be read.
  criteria.property_count = taken.size();
  return ParamResult::accepted;
}

int32_t whole(double value) {
  // Clamped before the cast, as converting a double outside the range of int32_t is undefined: 2.5
  // gives 3, and 1e12 gives 2147483647.
  return int32_t(std::clamp<double>(std::round(value), INT32_MIN, INT32_MAX));
}

}  // namespace

std::string CrdCriteria::profile_path() const {
  return FormatProfilePath(FwPsPathEscaped(color_space), device_name, FwPsPathEscaped(profile),
                           false);
}

std::string CrdCriteria::emulation_path() const {
  return emulation.empty() || emulation == kNoName ? "" : "Emulation/" + FwPsPathEscaped(emulation);
}

std::string CrdCriteria::lighting_path() const {
  return "Lighting/" + FwPsPathEscaped(lighting);
}

std::vector<uint32_t> CrdCriteria::config_for(const RenderStyle& render_style) const {
  std::vector<uint32_t> record = render_style.config.values;
  for (const auto& [name, value] : std::span(properties).first(property_count)) {
    const ConfigKey* key = find_key(render_style, name);
    // Properties of another style may be present; this record has no place for them.
    if (!key) continue;
    const int32_t integer = whole(value);
    const float real = float(value);
    // The offset counts bytes, hence the cast. Integer and float both take four bytes, so one size
    // serves for either; the offset plus four must lie within the record.
    std::memcpy(reinterpret_cast<char*>(record.data()) + key->offset,
                key->kind == ConfigKind::integer ? static_cast<const void*>(&integer) : &real,
                sizeof real);
  }
  return record;
}

ParamResult CrdCriteria::set(const device_param& param) {
  if (param.key() == "Properties") return set_properties(*this, param);
  for (const auto& [name, field] : kTexts) {
    if (param.key() != name) continue;
    if (param.value_type != ParamType::string) return ParamResult::wrong_type;
    const Text text = param.text();
    // Text has a fixed capacity, so a text that doesn't come back equal did not fit, and it is
    // refused before the field changes.
    if (text != param.text()) return ParamResult::out_of_range;
    this->*field = text;
    return ParamResult::accepted;
  }
  for (const auto& [name, field, lower, upper] : kNumbers) {
    if (param.key() != name) continue;
    const std::optional<double> value = number_of(param);
    if (!value) return ParamResult::wrong_type;
    // The negated form also turns NaN away.
    if (!(*value >= lower && *value <= upper)) return ParamResult::out_of_range;
    this->*field = float(*value);
    return ParamResult::accepted;
  }
  return ParamResult::ignored;
}

std::vector<device_param> CrdCriteria::params(std::vector<device_param>& entries) const {
  std::vector<device_param> all;
  for (const TextKey& key : kTexts) all.push_back(string_param(key.name, this->*key.field));
  for (const NumberKey& key : kNumbers) all.push_back(real_param(key.name, this->*key.field));
  entries.clear();
  for (const auto& [name, value] : std::span(properties).first(property_count)) {
    // A name found in no style goes out as a real, while integer keys go out as whole numbers.
    const ConfigKey* key = find_key(name);
    const bool is_integer = key && key->kind == ConfigKind::integer;
    entries.push_back(is_integer ? integer_param(name, whole(value))
                                 : real_param(name, float(value)));
  }
  device_param& dictionary = all.emplace_back(named_param("Properties", ParamType::dictionary));
  // Taken after the last push_back, since growth would move the entries. The caller has to keep
  // the vector alive and unchanged while the result is in use.
  dictionary.value.entries = entries.data();
  dictionary.length = int32_t(entries.size());
  return all;
}

}  // namespace rip
