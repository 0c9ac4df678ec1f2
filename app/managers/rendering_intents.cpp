// The store of rendering intent styles.
#include "app/managers/rendering_intents.h"

#include <algorithm>
#include <tuple>

#include "app/managers/plugin_values.h"
#include "app/shell/settings_files.h"
#include "framework/dv_files.h"
#include "framework/resource_paths.h"
#include "host/plugins/render_styles.h"

namespace rip {
namespace {

using Intents = std::vector<RenderingIntent>;
// Keeps the operator's rendering intent styles in one settings file, and their names in memory.
// The keys in kIntentKeys are the same for each intent, but its properties depend on the render
// style, so a sub-record with its own reader and writer handles those. Reading falls back to
// another level's list when the current one can't be had, and drops intents whose render style
// isn't offered. Saving and loading both end in keep_names, so the names follow the list last
// saved or loaded. RenderStyleChooser and CheckRenderingIntent work on an intent that is being
// edited and leave the file alone.
constexpr const char* kIntentsFile = "ColorRenderingIntents";

// An unknown render style is blanked and still gives ok, so that one absent plug-in doesn't fail
// the whole list; ReadRenderingIntents drops the blank ones later. The intent's style has to be
// filled in before this runs.
FwCfgResult read_properties(const FwCfgNode& members, void* data) {
  RenderingIntent& intent = *static_cast<RenderingIntent*>(data);
  const PluginConfig* config = render_style_get_config(intent.style);
  if (!config) {
    intent.style = {};
    return FwCfgResult::ok;
  }
  // The config's values go in first, as a starting point with the right number of entries. That is
  // why a missing key isn't a failure below.
  intent.properties = config->values;
  const FwCfgResult result =
      ReadPluginValues(members, "Properties", config->keys, intent.properties);
  return result == FwCfgResult::key_missing ? FwCfgResult::ok : result;
}

void write_properties(FwCfgNode& members, const void* data) {
  const RenderingIntent& intent = *static_cast<const RenderingIntent*>(data);
  const PluginConfig* config = render_style_get_config(intent.style);
  if (!config) return;
  // A record of another size doesn't fit this style's keys, so the config's values are written
  // instead. An intent whose properties are still empty gets them that way.
  const bool own = intent.properties.size() == config->values.size();
  WritePluginValues(members, "Properties", config->keys, own ? intent.properties : config->values);
}

constexpr ConfigKey kIntentKeys[] = {
    RIP_KEY(RenderingIntent, name, "/RenderingIntentName"),
    RIP_KEY(RenderingIntent, style, "/RenderingIntentStyle"),
    RIP_KEY(RenderingIntent, characteristics, "/Characteristics"),
    RIP_KEY(RenderingIntent, black_generation, "/BlackGeneration"),
    RIP_KEY(RenderingIntent, maximum_ink, "/MaximumInk", 0, 500),
    RIP_KEY(RenderingIntent, manual_override, "/ManualOverride"),
    RIP_KEY(RenderingIntent, green_red, "/GreenRed", -100, 100),
    RIP_KEY(RenderingIntent, yellow_blue, "/YellowBlue", -100, 100),
    RIP_KEY(RenderingIntent, lightness, "/Lightness", -100, 100),
};
constexpr FwCfgSubRecord kProperties[] = {{.read = read_properties, .write = write_properties}};
constexpr FwCfgRecordDescriptor kIntent = {"ColorRenderingIntents", kIntentKeys, kProperties};
constexpr const FwCfgRecordDescriptor& kIntentList = kConfigList<RenderingIntent, kIntent>;

std::vector<std::string> names;

void keep_names(const Intents& intents) {
  names.clear();
  for (const RenderingIntent& intent : intents) names.push_back(intent.name.text());
}

}  // namespace

constinit const FwCfgRecordDescriptor kRenderingIntentRecord = kIntent;

bool operator==(const RenderingIntent& a, const RenderingIntent& b) {
  const auto fields = [](const RenderingIntent& i) {
    return std::tuple(i.name.text(), i.style.text(), i.characteristics, i.black_generation.text(),
                      i.maximum_ink, bool(i.manual_override), i.green_red, i.yellow_blue,
                      i.lightness, i.properties);
  };
  return fields(a) == fields(b);
}

Intents ReadRenderingIntents() {
  Intents intents;
  const SettingsLevel level = LoadWithFallBack(SettingsLevel::current, kIntentsFile, kIntentList,
                                               intents, "while loading Color Rendering Intents");
  std::erase_if(intents, [](const RenderingIntent& intent) { return intent.style.empty(); });
  // Jobs go by the file itself: another list would change their colours without a word.
  const bool is_new = level != SettingsLevel::current && FindConfigFile(kIntentsFile).empty();
  // Saving also refreshes the names. A current file that is there but can't be read is left as it
  // is.
  if (is_new) SaveRenderingIntents(intents);
  return intents;
}

bool SaveRenderingIntents(const Intents& intents) {
  if (!SaveSettings(kIntentsFile, kIntentList, &intents, "while saving Color Rendering Intents"))
    return false;
  // Comes after the write, so a failed save leaves the earlier names.
  keep_names(intents);
  return true;
}

void LoadRenderingIntents() {
  keep_names(ReadRenderingIntents());
}

const std::vector<std::string>& RenderingIntentNames() {
  // An empty list counts as not loaded, so DeleteRenderingIntents only has to clear it for the
  // next call to read again.
  if (names.empty()) LoadRenderingIntents();
  return names;
}

void DeleteRenderingIntents() {
  BootFsDeleteFile(kIntentsFile);
  names.clear();
}

void DeleteColourRenderings() {
  DeleteDvFolderFiles("RenderingIntentCriteria/");
  DeleteDvFolderFiles("colorrenderings/");
  DeleteRenderingIntents();
}

void RenderStyleChooser::choose(RenderingIntent& intent, std::string_view style) {
  // Stored before the style changes, because the old style is part of the key. Going from A to B
  // and back to A finds A's properties again, provided that the characteristics are the same.
  left_[{intent.style.text(), intent.characteristics}] = intent.properties;
  intent.style = style;
  const auto earlier = left_.find({std::string(style), intent.characteristics});
  const PluginConfig* config = render_style_get_config(style);
  if (earlier != left_.end()) {
    intent.properties = earlier->second;
  } else {
    intent.properties = config ? config->values : std::vector<uint32_t>();
  }
}

std::optional<IntentRefusal> CheckRenderingIntent(const RenderingIntent& intent,
                                                  std::span<const RenderingIntent> list,
                                                  std::optional<size_t> replaced) {
  if (intent.name.empty()) {
    return {{"Please choose a name for this rendering intent style, (or Cancel any changes)",
             IntentRefusal::kName, false}};
  }
  if (is_reserved_name(intent.name)) {
    return {{"Names in '()' are reserved for standard settings.", IntentRefusal::kName, true}};
  }
  for (size_t index = 0; index < list.size(); ++index) {
    // Without `replaced` no index equals it and the whole list is compared; with it, an intent may
    // keep its own name.
    if (index == replaced || list[index].name != intent.name.text()) continue;
    return {{"Please enter a unique name for this color rendering intent set", IntentRefusal::kName,
             true}};
  }
  if (intent.style.empty()) {
    return {{"Please choose a color rendering intent style, (or Cancel any changes)",
             IntentRefusal::kStyle, false}};
  }
  return {};
}

}  // namespace rip
