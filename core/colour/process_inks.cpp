// Conversions to the inks of a DeviceN page, and what probing them tells.
#include "core/colour/process_inks.h"

#include <algorithm>
#include <vector>

#include "core/colour/color_procedure.h"
#include "core/colour/functions/function_types.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// Builds links that run the device's CustomConversions procedures, and learns from them which inks
// the page uses for what. colorant_mapping_build makes the links from gray, RGB and CMYK in turn;
// the one from the alternative space is probed with a ramp for each component, and the tints
// become curves and a mapping from components to inks in the set. Without an alternative space, a
// ramp of gray may show which ink carries gray.
constexpr int kLevels = process_mapping::kLevels;

class CustomConversion : public color_link {
 public:
  CustomConversion(SpaceKind from, int inks)
      : color_link(from, device_components(from), SpaceKind::device_n, inks) {}

  bool convert(const float* in, float* out, color_marks& marks) override {
    marks.unpainted = 0;
    return convert_block(in, out, 1);
  }
  bool convert_block(const float* in, float* out, int count) override {
    if (!procedure.apply(in, inputs, out, outputs, count)) return false;
    std::transform(out, out + count * outputs, out, unit_value);
    return true;
  }

  color_procedure procedure;
};

// The tints of all inks, level after level, while one component runs from full ink to none and the
// others have none.
bool probe(color_link& link, int component, std::vector<float>& tints) {
  // No ink is 1 in an additive space and 0 in a subtractive one. For RGB, red runs from 0 up to 1
  // while green and blue stay 1; for CMYK, cyan runs from 1 down to 0 while the others stay 0.
  const bool additive = space_is_additive(link.from);
  std::vector<float> colors(size_t(kLevels * link.inputs), additive ? 1 : 0);
  for (int level = 0; level < kLevels; ++level) {
    colors[size_t(level * link.inputs + component)] =
        float(additive ? level : kLevels - 1 - level) / (kLevels - 1);
  }
  tints.resize(size_t(kLevels * link.outputs));
  return link.convert_block(colors.data(), tints.data(), kLevels);
}

// Those that have some tint.
std::vector<int32_t> inks_used(const colorant_set& page, std::span<const float> tints) {
  std::vector<int32_t> inks;
  for (size_t ink = 0; ink < page.process.size(); ++ink) {
    bool used = false;
    // One ink recurs at a stride of the ink count: with four inks, ink 1 is at 1, 5, 9 and so on.
    for (size_t i = ink; i < tints.size(); i += page.process.size()) used = used || tints[i] != 0;
    if (used) inks.push_back(page.process[ink]);
  }
  return inks;
}

bool map_components(color_link& link, colorant_set& page) {
  process_mapping mapping = {link.from};
  std::vector<float> tints;
  for (int component = 0; component < link.inputs; ++component) {
    const std::string_view name = device_component_name(link.from, component);
    int32_t colorant = colorant_set_index_add(page, name);
    if (colorant < 0) return raise_error(PsError::limitcheck);
    if (!probe(link, component, tints)) return false;
    std::vector<int32_t> inks = inks_used(page, tints);
    // Tested before this component's mapping is set, or its own inks would count as taken.
    for (int32_t ink : inks) {
      if (colorant_mapping_reverse(page, ink)) return raise_error(PsError::configurationerror);
    }
    colorant_mapping_set(page, name, std::move(inks));
    mapping.colorants.push_back(colorant);
    // Curves are stored ink after ink within each component, each with kLevels values, and hold 1
    // less the tint: full ink is 0.
    for (int ink = 0; ink < link.outputs; ++ink) {
      for (int level = 0; level < kLevels; ++level) {
        mapping.curves.push_back(1 - tints[size_t(level * link.outputs + ink)]);
      }
    }
  }
  page.alternative = std::move(mapping);
  return true;
}

// The one ink that gray is printed with, where none has its name.
bool gray_colorant_detect(color_link& from_gray, colorant_set& page) {
  std::vector<float> tints;
  if (!probe(from_gray, 0, tints)) return false;
  std::vector<int32_t> inks = inks_used(page, tints);
  // Gray that uses several inks, or none, is no error and leaves gray_colorant as it was.
  if (inks.size() == 1) page.gray_colorant = inks[0];
  return true;
}

// A missing or null CalibrationColorModel succeeds and gives none.
bool read_alternative(const ps_object& page_device, SpaceKind& kind) {
  const ps_object* name = dict_lookup(page_device, sys::CalibrationColorModel);
  kind = SpaceKind::none;
  if (!name || name->is(PsType::null)) return true;
  int components;
  return color_space_lookup(*name, kind, components) &&
         (space_is_device(kind) || raise_error(PsError::rangecheck));
}

}  // namespace

color_link_ptr custom_conversion_create(const ps_object& page_device, const colorant_set& page,
                                        SpaceKind from) {
  const ps_object* procedures;
  if (!dictmatch_key(page_device, {sys::CustomConversions, kArrayValue, kRequired}, procedures)) {
    return nullptr;
  }
  if (procedures->length != 3 || page.process.empty()) {
    return raise_error(PsError::rangecheck), nullptr;
  }
  if (page.process.size() >= kMostComponents) return raise_error(PsError::limitcheck), nullptr;
  // The procedures stand in the order of the kinds from device_gray on, so gray takes the first.
  const ps_object& procedure = procedures->array[int(from) - int(SpaceKind::device_gray)];
  std::unique_ptr<CustomConversion> link(new CustomConversion(from, int(page.process.size())));
  if (!link || !link->procedure.set(procedure, link->inputs, link->outputs)) return nullptr;
  return link;
}

bool colorant_mapping_build(const ps_object& page_device, colorant_set& page) {
  for (const char* name : {"Gray", "Black"}) {
    // Black comes second, and so wins when the page has both.
    if (page_colorant(page, name) >= 0) page.gray_colorant = page_colorant(page, name);
  }
  if (page.model != ProcessModel::device_n) return true;
  SpaceKind alternative;
  if (!read_alternative(page_device, alternative)) return false;
  for (SpaceKind from : {SpaceKind::device_gray, SpaceKind::device_rgb, SpaceKind::device_cmyk}) {
    // All three links are made even where only one is probed, so a procedure that cannot be set
    // fails the build here.
    color_link_ptr link = custom_conversion_create(page_device, page, from);
    if (!link || (from == alternative && !map_components(*link, page))) return false;
    bool unknown = alternative == SpaceKind::none && page.gray_colorant == kNoColorant;
    if (from == SpaceKind::device_gray && unknown && !gray_colorant_detect(*link, page)) {
      return false;
    }
  }
  return true;
}

}  // namespace rip
