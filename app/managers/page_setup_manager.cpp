// The list of page setups.
#include "app/managers/page_setup_manager.h"

#include <algorithm>

#include "app/managers/device_prefs.h"
#include "app/managers/file_names.h"
#include "app/managers/output_devices.h"
#include "app/managers/page_setup_rules.h"
#include "app/managers/separations_manager.h"
#include "app/shell/shutdown.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"
#include "framework/text.h"

namespace rip {

PageSetupManager page_setup_manager;

namespace {

constexpr const char* kSetupsFile = "PageSetupManager";
constexpr const char* kNotAllSaved = "Failed to save all of Page Setup Manager state";

bool lacks_keys(const FwCfgNode& stored, const FwCfgNode& whole) {
  for (size_t i = 0; i + 1 < whole.members.size(); ++i) {
    if (!whole.members[i].is_key) continue;
    const FwCfgNode& value = whole.members[i + 1];
    const FwCfgNode* found = FwCfgNodeFind(stored, whole.members[i].text);
    if (!found || (value.type == FwCfgNode::Type::dictionary && lacks_keys(*found, value))) {
      return true;
    }
  }
  return false;
}

FwCfgResult read_names(const FwCfgNode& members, void* data) {
  std::vector<std::string> names;
  if (!FwCfgGenericFind(members, "Setups", names)) return FwCfgResult::key_missing;
  auto& manager = *static_cast<PageSetupManager*>(data);
  for (const std::string& name : names) {
    if (!name.empty() && !FindPageSetupEntry(name, manager)) manager.entries.push_back({name});
  }
  return FwCfgResult::ok;
}

void write_names(FwCfgNode& members, const void* data) {
  std::vector<std::string> names;
  for (const auto& entry : static_cast<const PageSetupManager*>(data)->entries) {
    names.push_back(entry.name);
  }
  WriteConfigTexts(members, "Setups", names);
}

constexpr ConfigKey kSetupsKeys[] = {
    config_key<ConfigName>("/ResolutionUnits", 0)};  // the first member
constexpr FwCfgSubRecord kLists[] = {{.read = read_names, .write = write_names}};
constexpr FwCfgRecordDescriptor kSetupsRecord = {kSetupsFile, kSetupsKeys, kLists};

std::string page_setup_path(SettingsLevel store, std::string_view name) {
  return (store == SettingsLevel::factory ? "Factory/Page Setup/" : "Page Setup/") +
         FwPsPathEscaped(name);
}

void add_factory_setups() {
  bool all_loaded = true, all_saved = true;
  for (const std::string& name : ListBootFsNames("Factory/Page Setup/*")) {
    PageSetupEntry entry = {name};
    if (FindPageSetupEntry(name)) continue;
    if (LoadPageSetup(entry, SettingsLevel::factory) != kConfigValid) {
      all_loaded = false;
    } else if (SavePageSetup(entry, entry.setup) != kConfigValid) {
      all_saved = false;
    } else {
      page_setup_manager.entries.push_front(entry);
    }
  }
  if (!all_loaded) return alert("Failed to load all factory settings page setups");
  if (!all_saved) alert("Failed to save all of factory settings page setups");
}

// False when there is no list: then it has never been made whole.
bool read_manager() {
  page_setup_manager = {};
  FwCfgResult result = ReadConfigRecord(kSetupsFile, kSetupsRecord, &page_setup_manager);
  if (result == FwCfgResult::ok) return true;
  bool parsed = result != FwCfgResult::file_failed && result != FwCfgResult::parse_failed;
  gui_monitor_puts(parsed ? "Failed to load Page Setup Manager\n"
                          : "Loading built-in Page Setup Manager\n");
  KeepBadConfigFile(kSetupsFile);
  // The first is what jobs get that name none: it stays so, as far as can be told.
  FwCfgNode root;
  static_cast<void>(ParseConfigFile(kSetupsFile, root));
  if (const FwCfgNode* members = FwCfgNodeFind(root, kSetupsFile)) {
    static_cast<void>(read_names(*members, &page_setup_manager));
  }
  return false;
}

// A first start may be cut off between two of these files. The next one finishes it.
bool only_factory_setups() {
  std::vector<std::string> factory = ListBootFsNames("Factory/Page Setup/*");
  return std::ranges::all_of(page_setup_manager.entries, [&](const PageSetupEntry& entry) {
    return entry.name == DefaultPageSetupName() || std::ranges::count(factory, entry.name) > 0;
  });
}

}  // namespace

void LoadPageSetupManager() {
  if (!DeviceRecordExists(kPreviewDevice)) fatal_exit("Default device is not installed");
  std::list<PageSetupEntry>& entries = page_setup_manager.entries;
  const bool listed = read_manager();
  const size_t count = entries.size();
  const bool was_damaged = !listed && count > 0;
  bool changed = std::erase_if(entries, [](const PageSetupEntry& entry) {
    return !BootFsFileStatus(page_setup_path(SettingsLevel::current, entry.name));
  });
  for (const std::string& name : ListBootFsNames("Page Setup/*")) {
    if (!FindPageSetupEntry(name))
      entries.insert(was_damaged ? entries.end() : entries.begin(), {name});
  }
  if (entries.empty() || (!listed && only_factory_setups())) {
    if (!FindPageSetupEntry(DefaultPageSetupName())) CreateDefaultPageSetup();
    add_factory_setups();
    changed = true;
  }
  if ((changed || was_damaged || entries.size() != count) && !SavePageSetupManager())
    BootFsDeleteFile(kSetupsFile);
  ConnectPageSetupRules();
}

bool SavePageSetupManager() {
  return WriteConfigRecord(kSetupsFile, kSetupsRecord, &page_setup_manager) == FwCfgResult::ok;
}

void DeleteAllPageSetups() {
  DeleteBootFsFiles("Page Setup/");
  BootFsDeleteFile(kSetupsFile);
}

PageSetupEntry* FindPageSetupEntry(std::string_view name, PageSetupManager& manager) {
  auto found = std::ranges::find(manager.entries, name, &PageSetupEntry::name);
  return found == manager.entries.end() ? nullptr : &*found;
}

const char* GetPageSetupAt(int index) {
  const auto& entries = page_setup_manager.entries;
  if (index < 0 || index >= std::ssize(entries)) return nullptr;
  return std::next(entries.begin(), index)->name.c_str();
}

std::string DefaultPageSetupName() {
  return translated("Default Page Setup");
}

std::string GetDefaultPageSetup() {
  const char* first = GetPageSetupAt(0);
  return first ? first : DefaultPageSetupName();
}

const char* CheckPageSetupName(std::string_view name) {
  if (name.empty()) return "Invalid Page Setup Name: It must contain at least one character";
  if (FwCharIsBlank(static_cast<unsigned char>(name.back()))) {
    return "Invalid Page Setup Name: It must not have trailing spaces";
  }
  if (!can_name_a_file(name)) return "Invalid Page Setup Name: No file can have it";
  if (!is_reserved_name(name)) return nullptr;
  return "Invalid Page Setup Name: Names in '()' are reserved for standard page setups.";
}

std::string PutPageSetupPsName(std::string_view name) {
  return "%fs%" +
         page_setup_path(SettingsLevel::current, name.empty() ? GetDefaultPageSetup() : name);
}

PageSetup LoadDefaultPageSetupRecord() {
  PageSetup setup;
  setup.style = FirstSeparationStyleId(kPreviewDevice);
  return setup;
}

int32_t LoadPageSetup(PageSetupEntry& entry, SettingsLevel store) {
  if (store == SettingsLevel::built_in) {
    entry.setup = LoadDefaultPageSetupRecord();
    return entry.state = kConfigValid;
  }
  if (!entry.usable()) return entry.state;
  const std::string path = page_setup_path(store, entry.name);
  entry.file = StampOfConfigFile(path);
  FwCfgNode root;
  PageSetupReading reading = {int32_t(ParseConfigFile(path, root))};
  if (reading.state == int32_t(FwCfgResult::ok)) reading = ReadPageSetup(root, entry.setup);
  entry.state = reading.state;
  if (entry.state != kConfigValid) {
    if (store == SettingsLevel::current || BootFsFileStatus(path)) {
      ReportPageSetupState(kToBoth, entry, "while loading %t%s", store);
    }
  } else if (reading.repaired && store == SettingsLevel::current) {
    NotifyDeviceSettingsRepaired(entry.setup.device);
    KeepBadConfigFile(path);
    return SavePageSetup(entry, entry.setup);
  } else if (store == SettingsLevel::current) {
    // The procedures that set up a job read the file itself. One that was stored before a key was
    // there gets it now.
    FwCfgNode whole;
    if (WritePageSetup(entry.setup, whole) == kConfigValid && lacks_keys(root, whole)) {
      return SavePageSetup(entry, entry.setup);
    }
  }
  return entry.state;
}

int32_t SavePageSetup(PageSetupEntry& entry, const PageSetup& setup) {
  FwCfgNode root;
  int32_t state = WritePageSetup(setup, root);
  const std::string path = page_setup_path(SettingsLevel::current, entry.name);
  if (state == kConfigValid) state = int32_t(WriteConfigFile(path, root));
  if (state != kConfigValid) {
    ReportPageSetupState(kToBoth, {entry.name, state, setup}, "while saving %t%s");
    return state;
  }
  entry.setup = setup;
  entry.pending = false;
  entry.file = StampOfConfigFile(path);
  return entry.state = state;
}

std::optional<PageSetup> PeekPageSetup(std::string_view name) {
  FwCfgNode root;
  PageSetup setup;
  const std::string path = page_setup_path(SettingsLevel::current, name);
  const bool read = ParseConfigFile(path, root) == FwCfgResult::ok &&
                    FwCfgReadRecord(root, kPageSetupRecord, &setup) == FwCfgResult::ok;
  return read ? std::optional(std::move(setup)) : std::nullopt;
}

int32_t RevalidatePageSetup(PageSetupEntry& entry) {
  if (entry.pending) return entry.state;
  const std::string path = page_setup_path(SettingsLevel::current, entry.name);
  if (entry.file != StampOfConfigFile(path)) entry.state = kConfigUnverified;
  return entry.state == kConfigUnverified ? LoadPageSetup(entry) : entry.state;
}

bool IsPageSetupUsable(std::string_view name, bool lenient) {
  PageSetupEntry* entry = FindPageSetupEntry(name);
  return entry && (lenient ? entry->usable() : RevalidatePageSetup(*entry) == kConfigValid);
}

std::vector<std::string> UsablePageSetups() {
  std::vector<std::string> names;
  for (PageSetupEntry& entry : page_setup_manager.entries) {
    if (RevalidatePageSetup(entry) == kConfigValid) names.push_back(entry.name);
  }
  return names;
}

void DeletePageSetup(std::string_view name) {
  const std::string own(name);
  BootFsDeleteFile(page_setup_path(SettingsLevel::current, own));
  std::erase_if(page_setup_manager.entries, [&](const auto& entry) { return entry.name == own; });
}

void CreateDefaultPageSetup() {
  SavePageSetup(page_setup_manager.entries.emplace_front(PageSetupEntry{DefaultPageSetupName()}),
                LoadDefaultPageSetupRecord());
}

PageSetupManager CopyPageSetupList() {
  for (PageSetupEntry& entry : page_setup_manager.entries) RevalidatePageSetup(entry);
  return page_setup_manager;
}

bool CommitPageSetupList(PageSetupManager& copy) {
  bool all = true;
  for (PageSetupEntry& entry : copy.entries) {
    if (entry.pending && SavePageSetup(entry, entry.setup) != kConfigValid) all = false;
  }
  // What is gone from the copy may be a setup under its old name: it stays until the new is safe.
  if (all) {
    for (const PageSetupEntry& old : page_setup_manager.entries) {
      if (FindPageSetupEntry(old.name, copy)) continue;
      BootFsDeleteFile(page_setup_path(SettingsLevel::current, old.name));
    }
    page_setup_manager = copy;
    if (page_setup_manager.entries.empty()) CreateDefaultPageSetup();
    all = SavePageSetupManager();
  } else {
    for (PageSetupEntry& entry : page_setup_manager.entries) entry.state = kConfigUnverified;
  }
  if (!all) alert(kNotAllSaved);
  return all;
}

void ReportPageSetupState(unsigned flags, const PageSetupEntry& entry, std::string_view doing,
                          SettingsLevel store) {
  constexpr const char* kStores[] = {"built in page setup", "factory settings page setup ",
                                     "page setup "};
  const PageSetup& setup = entry.setup;
  std::string_view missing = setup.device;
  if (entry.state == kUnknownCalibrationGroup) missing = setup.calibration_group;
  if (entry.state == kUnknownCalibrationSet) missing = setup.calibration_set;
  ReportConfigFileError(flags, entry.state, message_text(doing, kStores[int(store)], entry.name),
                        missing);
}

}  // namespace rip
