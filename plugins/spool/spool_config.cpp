// The configuration record of a spool folder.
#include "plugins/spool/spool_config.h"

#include <algorithm>
#include <cstring>

namespace rip::plugin::spool {
namespace {

constexpr ConfigKey text_key(const char* key, uint32_t offset) {
  return {.kind = ConfigKind::text, .key = key, .offset = offset, .size = SpoolConfig::kTextSize};
}
constexpr ConfigKey switch_key(const char* key, uint32_t offset) {
  return {.kind = ConfigKind::boolean, .key = key, .offset = offset};
}
constexpr ConfigKey seconds_key(const char* key, uint32_t offset) {
  return {.kind = ConfigKind::integer, .key = key, .offset = offset, .upper = kMostSeconds};
}

constexpr ConfigKey kKeys[] = {
    text_key("/Folder", offsetof(SpoolConfig, folder)),
    switch_key("/Create", offsetof(SpoolConfig, create)),
    switch_key("/Warn", offsetof(SpoolConfig, warn)),
    text_key("/Error", offsetof(SpoolConfig, error_folder)),
    switch_key("/DelErr", offsetof(SpoolConfig, delete_failed)),
    text_key("/Complete", offsetof(SpoolConfig, complete_folder)),
    switch_key("/DelOK", offsetof(SpoolConfig, delete_complete)),
    text_key("/Prefixes", offsetof(SpoolConfig, prefixes)),
    switch_key("/Exclude", offsetof(SpoolConfig, exclude)),
    seconds_key("/Scan", offsetof(SpoolConfig, scan)),
    seconds_key("/SizeWait", offsetof(SpoolConfig, size_wait)),
    switch_key("/GroupTiffit", offsetof(SpoolConfig, group_tiffit)),
};

constexpr DialogItem item(int32_t key, DialogItem::Kind kind, int32_t control, int32_t browse = 0) {
  return {.number = key, .kind = kind, .key = key, .control = control, .browse_control = browse};
}
constexpr DialogItem kDialogItems[] = {
    item(0, DialogItem::kFolder, 102, 101), item(1, DialogItem::kCheckBox, 103),
    item(2, DialogItem::kCheckBox, 104),    item(3, DialogItem::kFolder, 106, 105),
    item(4, DialogItem::kCheckBox, 107),    item(5, DialogItem::kFolder, 116, 115),
    item(6, DialogItem::kCheckBox, 108),    item(7, DialogItem::kText, 118),
    item(8, DialogItem::kCheckBox, 119),    item(9, DialogItem::kNumber, 110),
    item(10, DialogItem::kNumber, 113),     item(11, DialogItem::kCheckBox, 120),
};

}  // namespace

std::span<const ConfigKey> spool_keys() {
  return kKeys;
}

std::span<const DialogItem> spool_dialog_items() {
  return kDialogItems;
}

// The folders count from the data folder, so they hold wherever the settings are copied to.
SpoolConfig default_spool_config() {
  SpoolConfig config = {};
  std::strcpy(config.folder, "Spool");
  std::strcpy(config.error_folder, "ERROR");
  std::strcpy(config.complete_folder, "Complete");
  config.create = config.warn = config.delete_complete = 1;
  config.scan = config.size_wait = 5;
  return config;
}

Exclusions::Exclusions(const SpoolConfig& config) : anywhere_(config.group_tiffit) {
  std::string_view list(config.prefixes, strnlen(config.prefixes, sizeof config.prefixes));
  while (config.exclude && !list.empty()) {
    const std::string& prefix = items_.emplace_back(list.substr(0, list.find(',')));
    list.remove_prefix(std::min(prefix.size() + 1, list.size()));
  }
  prefix_count_ = int32_t(items_.size());
  if (!config.group_tiffit) return;
  items_.insert(items_.end(), {".ct", ".CT", ".lw", ".LW", ".hc", ".HC", ".tmp", ".TMP"});
}

bool Exclusions::excludes(std::string_view name) const {
  return std::ranges::any_of(items_, [&](const std::string& item) {
    return anywhere_ ? name.find(item) != name.npos : name.starts_with(item);
  });
}

}  // namespace rip::plugin::spool
