// The render styles and their keys.
#include "plugins/crdmaker/render_styles.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "plugins/crdmaker/refusal.h"

namespace rip::plugin::crdmaker {
namespace {

// Lists the styles and converts between the raw record of a style's settings and a `Settings`. A
// record is the beginning of `Settings`, byte for byte, cut off behind the last field that the
// style's kind uses; a style that posterises has one more value there. `config_size` and
// `config_keys` describe the record, `config_defaults` fills it, and `get_settings` checks each
// value against its key before it copies any.
constexpr int32_t kIccIntent = 0x8000;
// A style's index is its place here. The numbers added are those of ICC's rendering intents, where
// perceptual is 0 and absolute is 3.
constexpr crd_render_style kStyles[] = {
    {"Absolute Colorimetric", kIccIntent + 3, TransformKind::plain, false},
    {"Perceptual", kIccIntent + 0, TransformKind::compressing, false},
    {"Relative Colorimetric", kIccIntent + 1, TransformKind::relative, false},
    {"Saturation", kIccIntent + 2, TransformKind::plain, true},
};

constexpr ConfigKind kReal = ConfigKind::real, kInteger = ConfigKind::integer;
constexpr ConfigKey key(ConfigKind kind, const char* name, size_t offset, int32_t lower,
                        int32_t upper) {
  return {kind, name, uint32_t(offset), 0, lower, upper};
}
// These have to follow the fields of `Settings` without a gap, one key for each four bytes,
// because `config_keys` takes as many from the front as a record's size divided by 4: 48 bytes for
// the plain kind make the first 12.
constexpr ConfigKey kKeys[] = {
    key(kReal, "/LDRange", offsetof(Settings, ld_range), 0, 50),
    key(kReal, "/RGRange", offsetof(Settings, rg_range), 0, 128),
    key(kReal, "/BYRange", offsetof(Settings, by_range), 0, 128),
    key(kInteger, "/KTableSize", offsetof(Settings, k_table_size), 2, 512),
    key(kReal, "/BlackThreshold", offsetof(Settings, black_threshold), 0, 100),
    key(kInteger, "/Hull", offsetof(Settings, hull), 1, 3),
    key(kReal, "/KFactor", offsetof(Settings, k_factor), 0, 2),
    key(kInteger, "/CRDType", offsetof(Settings, crd_type), 1, 2),
    key(kReal, "/MappingBias", offsetof(Settings, mapping_bias), -1, 1),
    key(kInteger, "/SaturationMapType", offsetof(Settings, saturation_map_type), 1, 2),
    key(kReal, "/SaturationMapLStart", offsetof(Settings, saturation_map_l_start), 0, 1),
    key(kReal, "/SaturationMapLEnd", offsetof(Settings, saturation_map_l_end), 0, 1),
    key(kReal, "/LuminanceThreshold", offsetof(Settings, luminance_threshold), 0, INT32_MAX),
    key(kReal, "/LuminanceCompression", offsetof(Settings, luminance_compression), 0, INT32_MAX),
    key(kReal, "/SaturationThreshold", offsetof(Settings, saturation_threshold), 0, 1),
    key(kReal, "/SaturationCompression", offsetof(Settings, saturation_compression), 0, INT32_MAX),
};
constexpr size_t kValueSize = 4;

// Without the number of colours.
size_t size_of_kind(TransformKind kind) {
  // The offset of the first field that a kind doesn't use is the size of those it does: 48 for
  // plain, 56 for relative and 64 for compressing.
  if (kind == TransformKind::plain) return offsetof(Settings, luminance_threshold);
  return kind == TransformKind::relative ? offsetof(Settings, saturation_threshold)
                                         : offsetof(Settings, number_of_colours);
}

bool is_in_range(const ConfigKey& key, const char* record) {
  float real;
  int32_t integer;
  // The same four bytes are read both ways, and the key's kind decides which reading counts.
  // Copying them asks for no alignment of the record.
  std::memcpy(&real, record + key.offset, kValueSize);
  std::memcpy(&integer, record + key.offset, kValueSize);
  if (key.kind == kInteger) return integer >= key.lower && integer <= key.upper;
  // A NaN fails both comparisons, so it counts as out of range.
  return real >= float(key.lower) && real <= float(key.upper);
}

}  // namespace

const crd_render_style* render_style_at(int64_t index) {
  return index >= 0 && index < std::ssize(kStyles) ? &kStyles[index] : nullptr;
}

size_t config_size(const crd_render_style& style) {
  return size_of_kind(style.kind) + (style.posterise ? kValueSize : 0);
}

std::vector<ConfigKey> config_keys(const crd_render_style& style) {
  const size_t size = size_of_kind(style.kind);
  std::vector<ConfigKey> keys(kKeys, kKeys + size / kValueSize);
  if (style.kind == TransformKind::relative) {
    // Its threshold is listed before the keys of the mapping.
    const auto mapping = keys.begin() + offsetof(Settings, mapping_bias) / kValueSize;
    const auto threshold = keys.begin() + offsetof(Settings, luminance_threshold) / kValueSize;
    // The threshold goes from place 12 to place 8, and the four keys of the mapping move back by
    // one. Each key keeps its offset, so the record itself is laid out as before.
    std::rotate(mapping, threshold, threshold + 1);
  }
  // The offset is that in the record, not that of the field: 48 for Saturation, where `Settings`
  // has its luminance threshold.
  if (style.posterise) keys.push_back(key(kInteger, "/NumberOfColours", size, 2, 256));
  return keys;
}

// The record must have room for `config_size(style)` bytes.
void config_defaults(const crd_render_style& style, void* record) {
  Settings settings = {.number_of_colours = 5};
  if (style.kind == TransformKind::compressing) {
    settings.saturation_map_l_start = 0.15f;
    settings.saturation_map_l_end = 0.85f;
    settings.number_of_colours = 33;
  }
  const size_t size = size_of_kind(style.kind);
  std::memcpy(record, &settings, size);
  if (style.posterise) {
    std::memcpy(static_cast<char*>(record) + size, &settings.number_of_colours, kValueSize);
  }
}

Settings get_settings(const crd_render_style& style, const void* record) {
  const char* bytes = static_cast<const char*>(record);
  for (const ConfigKey& key : config_keys(style)) {
    if (!is_in_range(key, bytes)) throw Refusal(std::string(key.key) + " is out of range");
  }
  Settings settings;
  const size_t size = size_of_kind(style.kind);
  // Fields that the record doesn't reach keep the defaults of `Settings`, such as 0.3 for the
  // luminance threshold of a plain style.
  std::memcpy(static_cast<void*>(&settings), bytes, size);
  if (style.posterise) std::memcpy(&settings.number_of_colours, bytes + size, kValueSize);
  return settings;
}

}  // namespace rip::plugin::crdmaker
