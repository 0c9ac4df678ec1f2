// The render styles that the plug-ins which make colour rendering dictionaries offer.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "host/plugins/config_keys.h"
#include "host/plugins/typed_plugin.h"

namespace rip {

struct RenderStyle {
  std::string name, version;
  TypedPlugin* plugin;
  int64_t index;  // among the plug-in's own
  PluginConfig config;
  bool has_dialog;
};

// False when the plug-in offers none.
bool render_styles_register(TypedPlugin& plugin);
void render_styles_forget();  // before the plug-ins go

std::span<const RenderStyle> render_style_list();
// Both are null for a style that nobody offers.
const RenderStyle* render_style_find(std::string_view name);
const PluginConfig* render_style_get_config(std::string_view name);

}  // namespace rip
