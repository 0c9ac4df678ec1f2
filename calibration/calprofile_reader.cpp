// From the file of a profile to its record.
#include <algorithm>

#include "calibration/calprofile.h"
#include "calibration/patch_collector.h"
#include "calibration/record_text.h"
#include "framework/ps_path.h"

namespace rip {
namespace {

using Type = FwCfgNode::Type;
using Kind = calprofile_color_kind;

// One function for each type of field; each is false for a node of another form.
bool read(const FwCfgNode& node, int32_t& value) {
  return FwCfgGenericConvert(node, value);
}
bool read(const FwCfgNode& node, bool& value) {
  return FwCfgGenericConvert(node, value);
}
bool read(const FwCfgNode& node, std::string& text) {
  return read_string(node, text);
}
bool read(const FwCfgNode& node, XyzColor& color) {
  return read_triple(node, color);
}
bool read(const FwCfgNode& node, ProfilePairs& pairs) {
  return read_pairs(node, pairs);
}
template <size_t count>
bool read(const FwCfgNode& node, std::array<int32_t, count>& values) {
  std::vector<int32_t> given;
  if (!FwCfgGenericConvert(node, given) || given.size() != count) return false;
  std::ranges::copy(given, values.begin());
  return true;
}
template <typename Value>
bool read(const FwCfgNode& node, std::optional<Value>& value) {
  return read(node, value.emplace());
}

template <typename Value>
bool required(const FwCfgNode& dictionary, const char* key, Value& value) {
  const FwCfgNode* node = FwCfgNodeFind(dictionary, key);
  return node && read(*node, value);
}
template <typename Value>
bool if_given(const FwCfgNode& dictionary, const char* key, Value& value) {
  const FwCfgNode* node = FwCfgNodeFind(dictionary, key);
  return !node || read(*node, value);
}

// An array of one or more elements.
template <typename Element>
bool read_list(const FwCfgNode* node, std::vector<Element>& list,
               bool (*read_element)(const FwCfgNode&, Element&)) {
  if (!node || node->type != Type::array) return false;
  for (const FwCfgNode* item : items_of(*node)) {
    if (!read_element(*item, list.emplace_back())) return false;
  }
  return !list.empty();
}

bool is_dictionary(const FwCfgNode& node) {
  return node.type == Type::dictionary;
}

bool read_valid_resolution(const FwCfgNode& node, ProfileResolution& resolution) {
  std::array<int32_t, 1> both = {};
  if (!read(node, both)) return read(node, resolution);
  resolution.fill(both[0]);
  return true;
}

bool read_valid_halftone(const FwCfgNode& node, calprofile_halftone& halftone) {
  return is_dictionary(node) && required(node, "SpotFunction", halftone.spot_function) &&
         if_given(node, "Frequency", halftone.frequency);
}

bool read_halftone(const FwCfgNode* node, std::optional<calprofile_halftone>& halftone) {
  return node && (is_name(*node, "Contone") || (read_valid_halftone(*node, halftone.emplace()) &&
                                                FwCfgNodeFind(*node, "Frequency")));
}

bool read_table(const FwCfgNode& node, calprofile_conversion_table& table) {
  return is_dictionary(node) && required(node, "TableName", table.name) &&
         required(node, "TableValues", table.values) && if_given(node, "Filter", table.filter) &&
         if_given(node, "Relative", table.relative) &&
         if_given(node, "SubtractPaperWhite", table.subtract_paper_white) &&
         if_given(node, "ConversionFormula", table.formula);
}

bool read_linearization(const FwCfgNode& node, calprofile_linearization& one) {
  std::string unused;
  return is_dictionary(node) && FwCfgGenericFind(node, "ChannelColor", one.channel_color) &&
         if_given(node, "ChannelName", unused) &&
         required(node, "DefaultCurve", one.default_curve) &&
         read_list(FwCfgNodeFind(node, "ConversionTables"), one.tables, read_table);
}

bool read_external_crd(const FwCfgNode& node, calprofile_external_crd& crd) {
  return is_dictionary(node) && if_given(node, "CRDStyle", crd.style) &&
         if_given(node, "CRDFileName", crd.file_name);
}

bool read_color_space(const FwCfgNode* node, calprofile& profile) {
  if (!node || node->type != Type::name) {
    profile.color_kind = Kind::named;
    return read_list(node, profile.channel_names, read_string);
  }
  for (Kind kind : {Kind::gray, Kind::rgb, Kind::cmy, Kind::cmyk}) {
    if (node->text != calprofile_space_name(kind)) continue;
    profile.color_kind = kind;
    profile.channel_names = calprofile_channels_of(kind);
    return true;
  }
  return calprofile_set_error("Unexpected value for /ProfileColorSpace - '%s'", node->text);
}

// The keys of one dictionary; the first that is wrong becomes the error.
class Keys {
 public:
  explicit Keys(const FwCfgNode& dictionary) : dictionary_(dictionary) {}

  const FwCfgNode* find(const char* key) const { return FwCfgNodeFind(dictionary_, key); }
  void check(const char* key, bool good) {
    sound = (good || calprofile_set_error("syntax error in construct /%s", key)) && sound;
  }
  template <typename Value>
  void need(const char* key, Value& value) {
    check(key, required(dictionary_, key, value));
  }
  template <typename Value>
  void take(const char* key, Value& value) {
    check(key, if_given(dictionary_, key, value));
  }
  template <typename Element>
  void need_any_or(const char* key, std::vector<Element>& list,
                   bool (*read_element)(const FwCfgNode&, Element&)) {
    const FwCfgNode* node = find(key);
    check(key, (node && is_name(*node, "Any")) || read_list(node, list, read_element));
  }

  bool sound = true;

 private:
  const FwCfgNode& dictionary_;
};

bool read_header(Keys keys, calprofile& profile) {
  keys.need("ProfileVersion", profile.version);
  keys.need("ProfileID", profile.profile_id);
  keys.need("LastModified", profile.last_modified);
  keys.check("ProfileColorSpace", read_color_space(keys.find("ProfileColorSpace"), profile));
  keys.need("DeviceType", profile.device_type);
  keys.need("DeviceSerialNumber", profile.device_serial);
  keys.need("MediaType", profile.media_type);
  keys.need("ColorantType", profile.colorant_type);
  keys.need("Resolution", profile.resolution);
  keys.check("Halftone", read_halftone(keys.find("Halftone"), profile.halftone));
  keys.need("ValidForComment", profile.valid_for_comment);
  keys.need_any_or("ValidForDeviceTypes", profile.valid_device_types, read_string);
  keys.need_any_or("ValidForMediaTypes", profile.valid_media_types, read_string);
  keys.need_any_or("ValidForColorantTypes", profile.valid_colorant_types, read_string);
  keys.need_any_or("ValidForResolutions", profile.valid_resolutions, read_valid_resolution);
  keys.need_any_or("ValidForHalftones", profile.valid_halftones, read_valid_halftone);
  keys.need("Comments", profile.comments);
  keys.take("LinearizationName", profile.linearization_name);
  if (const FwCfgNode* list = keys.find("Linearization")) {
    keys.check("Linearizations", read_list(list, profile.linearizations, read_linearization));
  }
  if (const FwCfgNode* list = keys.find("ExternalCRDs")) {
    const bool is_empty = list->type == Type::array && list->count() == 0;
    keys.check("ExternalCRDs",
               is_empty || read_list(list, profile.external_crds, read_external_crd));
  }
  keys.take("MeasurementDataPresent", profile.measurement_data_present);
  return keys.sound;
}

// Colour data may stand in both dictionaries. Of texts and patches the first that is given holds.
void take_first_text(Keys& keys, const char* key, calprofile::Text& text) {
  std::string given;
  keys.take(key, given);
  if (text.value_or("").empty()) text = given;
}

void take_first_patch(Keys& keys, const char* key, const calprofile& profile, int32_t& index) {
  calprofile::Text name;
  keys.take(key, name);
  if (!name || index != calprofile::kNoPatch) return;
  auto found = std::ranges::find_if(profile.patches, [&](auto& one) { return one.name == *name; });
  if (found != profile.patches.end()) index = int32_t(found - profile.patches.begin());
  keys.check(key, index != calprofile::kNoPatch || name == "Unknown");
}

bool read_color_data(Keys keys, calprofile& profile) {
  profile.illuminant_xyz = {};
  profile.relative_white = profile.relative_black = std::nullopt;
  take_first_text(keys, "MeasuringInstrument", profile.measuring_instrument);
  take_first_text(keys, "Illuminant", profile.illuminant);
  keys.take("IlluminantXYZ", profile.illuminant_xyz);
  take_first_text(keys, "Observer", profile.observer);
  take_first_patch(keys, "WhitePatch", profile, profile.white_patch);
  take_first_patch(keys, "BlackPatch", profile, profile.black_patch);
  keys.take("RelativeWhitePoint", profile.relative_white);
  keys.take("RelativeBlackPoint", profile.relative_black);
  take_first_text(keys, "DefaultBlackGeneration", profile.default_black_generation);
  keys.take("RenderTableSize", profile.render_table_size);
  return keys.sound;
}

bool has_entries(const FwCfgNode& node) {
  return is_dictionary(node) && node.count() > 0;
}

bool read_tree(const FwCfgNode& root, bool full, calprofile& profile) {
  std::vector<const FwCfgNode*> items = items_of(root);
  // Whatever stands first is the file's own mark.
  if (items.size() < 2 || items[0] == &root.members[0] || !is_name(*items[0], "Profile")) {
    return calprofile_set_error("missing /Profile key");
  }
  if (!has_entries(*items[1])) return calprofile_set_error("missing top level dictionary");
  if (!read_header(Keys(*items[1]), profile)) return false;
  if (full && !read_color_data(Keys(*items[1]), profile)) return false;
  if (items.size() < 4) return true;
  if (!is_name(*items[2], "ProfileColorData")) {
    return calprofile_set_error("missing /ProfileColorData key");
  }
  // The lists of patches have been taken out of it.
  if (!has_entries(*items[3]) && !(is_dictionary(*items[3]) && !profile.patches.empty())) {
    return calprofile_set_error("missing color data dictionary");
  }
  return !full || read_color_data(Keys(*items[3]), profile);
}

bool check_patch_colors(size_t components, calprofile& profile) {
  if (profile.patches.empty() || profile.color_values.empty()) return true;
  profile.measurement_data_present = true;
  return (components == profile.channel_names.size() &&
          profile.color_values.size() == profile.patches.size() * components) ||
         calprofile_set_error("Size mismatch between /ProfileColorSpace and /PatchColor");
}

}  // namespace

std::optional<calprofile> calprofile_parse(std::string_view text, std::string_view leaf,
                                           bool full) {
  calprofile_keep_error("");
  PatchCollector collector;
  const FwCfgFilter hook = [&](const FwCfgNode& node, bool ended) {
    return collector.calprofile_color_data_hook(node, ended);
  };
  if (!full) text = FwCfgSection(text, kColorDataMarker, 0);
  FwCfgNode root;
  FwCfgError error;
  if (FwCfgParse(text, root, error, full ? hook : FwCfgFilter()) != FwCfgResult::ok) {
    calprofile_keep_error(parse_failure_text(error));
    return {};
  }
  calprofile profile;
  profile.linearization_name = leaf;
  profile.patches = std::move(collector.patches);
  profile.color_values = std::move(collector.color_values);
  const bool sound = read_tree(root, full, profile) &&
                     check_patch_colors(collector.components, profile) &&
                     calprofile_validate(profile);
  return sound ? std::optional(std::move(profile)) : std::nullopt;
}

std::optional<calprofile> calprofile_read(std::string_view path, bool full) {
  const std::optional<std::string> text = read_record_text(path, full ? "" : kColorDataMarker);
  if (text) return calprofile_parse(*text, FwPsPathUnescaped(FwPsPathLeafName(path)), full);
  calprofile_keep_error("");
  calprofile_keep_error(parse_failure_text());
  return {};
}

}  // namespace rip
