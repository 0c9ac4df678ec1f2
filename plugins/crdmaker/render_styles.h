// The four render styles, and the records of settings that the program keeps for them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/plugins/plugin.h"

namespace rip::plugin::crdmaker {

// What a style does to a colour before it is looked for on the device. Each kind has its own keys.
enum class TransformKind { plain, compressing, relative };

struct crd_render_style {
  const char* name;
  int32_t id;  // in a dictionary's XUID
  TransformKind kind;
  bool posterise;

  // Prints the lighting's white as bare paper.
  bool relative_white() const { return kind != TransformKind::plain; }
};

// Null past the last.
const crd_render_style* render_style_at(int64_t index);

// A style's record is as much of this as its kind has keys for. One that posterises has the number
// of colours right behind that.
struct Settings {
  float ld_range = 20, rg_range = 20, by_range = 20;
  int32_t k_table_size = 128;
  float black_threshold = 70;
  int32_t hull = 1;
  float k_factor = 1;
  int32_t crd_type = 2;
  float mapping_bias = 0;
  int32_t saturation_map_type = 2;
  float saturation_map_l_start = 0.25f, saturation_map_l_end = 0.5f;
  float luminance_threshold = 0.3f, luminance_compression = 3;    // not the plain kind
  float saturation_threshold = 0.3f, saturation_compression = 3;  // only the compressing kind
  int32_t number_of_colours = 256;
};
static_assert(offsetof(Settings, luminance_threshold) == 48 && sizeof(Settings) == 68);

size_t config_size(const crd_render_style& style);
std::vector<ConfigKey> config_keys(const crd_render_style& style);
void config_defaults(const crd_render_style& style, void* record);
// Refuses a value that is outside its key's range.
Settings get_settings(const crd_render_style& style, const void* record);

}  // namespace rip::plugin::crdmaker
