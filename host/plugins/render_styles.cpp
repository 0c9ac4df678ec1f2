// The render styles that plug-ins offer.
#include "host/plugins/render_styles.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace rip {
namespace {

constexpr int64_t kMostStyles = 256;  // of one plug-in

std::vector<RenderStyle> styles;

template <size_t size>
std::string text_of(const char (&field)[size]) {
  return {field, strnlen(field, size - 1)};
}

}  // namespace

bool render_styles_register(TypedPlugin& plugin) {
  const auto call = [&](Selector selector, void* block) { return plugin.call(selector, block); };
  const size_t before = styles.size();
  for (int64_t index = 0; index < kMostStyles; ++index) {
    RenderStyleRecord record = {};
    RenderStyleBlock block = {index, &record};
    if (call(Selector::render_style, &block) != 0 || !block.valid) break;
    DialogBlock dialog = {.config_class = kRenderStyleConfig, .style = block.index};
    const bool has_dialog = call(Selector::dialog, &dialog) == 0 && dialog.item_count > 0;
    styles.push_back(
        {text_of(record.name), text_of(record.version), &plugin, block.index,
         fetch_plugin_config(call, kRenderStyleConfig, block.index).value_or(PluginConfig()),
         has_dialog});
  }
  return styles.size() > before;
}

void render_styles_forget() {
  styles.clear();
}

std::span<const RenderStyle> render_style_list() {
  return styles;
}

const RenderStyle* render_style_find(std::string_view name) {
  const auto found = std::ranges::find(styles, name, &RenderStyle::name);
  return found == styles.end() ? nullptr : &*found;
}

const PluginConfig* render_style_get_config(std::string_view name) {
  const RenderStyle* style = render_style_find(name);
  return style ? &style->config : nullptr;
}

}  // namespace rip
