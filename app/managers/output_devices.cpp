// Output devices, their plug-ins and their types.
#include "app/managers/output_devices.h"

#include <algorithm>

#include "app/managers/cassettes.h"
#include "app/managers/colorant_families.h"
#include "app/shell/settings_files.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/ps_path.h"
#include "host/plugins/plugin_dialog.h"
#include "host/plugins/plugin_list.h"

namespace rip {

// Keeps the output plug-ins with their device types, and the devices made from them.
// LoadOutputDevices fills the lists, types before devices, since a device points at its plug-in's
// record and its type. A plug-in has a single call block, so it must be pointed at a device or
// type before it is called, and an Aside gives it back to a device in use afterwards.
// AcquireDevice and ReleaseDevice count users, so that a device deleted in the middle of its work
// lives on until the last one lets go. Changes to the list are announced under the address of this
// variable.
const char device_list_events = 0;

namespace {

constexpr const char* kBuiltInPlugin = "%BUILTINDEVICES%";
constexpr const char* kListFolder = "Config/Devices/DevSetup/";
constexpr const char* kNoAddress = "unknown address";
constexpr int32_t kRecordLayout = 3;

constexpr ConfigKey kEntryKeys[] = {
    RIP_KEY(DeviceManagerEntry, name, "/DeviceName"),
    RIP_KEY(DeviceManagerEntry, type, "/DeviceType"),
    RIP_KEY(DeviceManagerEntry, address, "/DeviceAddress"),
};
constexpr FwCfgRecordDescriptor kEntry = {"DeviceManagerEntry", kEntryKeys};

// Devices hold plain pointers to these records and to the types in them. A map leaves its entries
// where they are when others are added, which a vector would not.
std::map<std::string, OutputPluginRecord, std::less<>> plugins;
// Each record is held by pointer, so it can move to deleted_in_use without changing its address.
// Those who have acquired it, and the plug-in that has its address text, keep what they hold.
std::map<std::string, std::unique_ptr<OutputDeviceRecord>, std::less<>> devices;
std::vector<std::unique_ptr<OutputDeviceRecord>> deleted_in_use;

std::string list_file(std::string_view plugin) {
  // The name is escaped so that a plug-in's name with special characters still makes one file name
  // in the folder.
  return std::string("%os%") + kListFolder + FwPsPathEscaped(plugin);
}

DevicePlugin* point_at(const OutputPluginRecord& record, const PluginDeviceType& type,
                       const char* address) {
  DevicePlugin* plugin = record.plugin;
  // The built-in entry has no plug-in behind it. Callers that can meet it must check for null.
  if (!plugin) return nullptr;
  // The block gets pointers and no copies. The type and the address text must therefore stay where
  // they are until the plug-in is pointed elsewhere.
  plugin->call_block.config = &type.config;
  plugin->call_block.capabilities = &type.capabilities;
  plugin->call_block.address = address;
  SelectDeviceBlock block = {.config = &type.config};
  // A plug-in with several devices is also told which one is meant, and only after its block is
  // filled.
  if (record.kind == OutputPluginKind::multiple) plugin->call(Selector::select_device, &block);
  return plugin;
}

// ---------------------------------------------------------------- start-up

const PluginDeviceType* RegisterPluginDeviceType(OutputPluginRecord& record,
                                                 DevicePlugin::Device device) {
  const std::string name = device.config.name;
  // The first type of a name wins. A second one, one without a name or one with unfit resolutions
  // is left out, and the caller gets null.
  if (!ValidateDeviceResolutions(device.config, &device.capabilities) || name.empty() ||
      record.types.contains(name)) {
    return nullptr;
  }
  // Stored before the plug-in is asked anything: it is pointed at the config in the record, which
  // stays, and not at the parameter, which is gone after this call.
  PluginDeviceType& type = record.types[name] = {name, device.config, device.capabilities, {}, {}};
  DevicePlugin* plugin = point_at(record, type, "");
  type.formats =
      plugin ? BuildRasterFormatList(*plugin, name) : PreviewRasterFormats(name, record.name);
  std::optional<PluginConfig> config;
  if (plugin) config = plugin->default_config(device.config.device_id);
  // If the plug-in gives no default config, the defaults stay empty. add_single_device tells by
  // that whether a device has settings of its own.
  if (config) type.defaults = std::move(*config);
  return &type;
}

// One that takes any resolution, and is at this one.
DevicePlugin::Device plain_device(std::string_view name, const DeviceSettings& settings) {
  DevicePlugin::Device device = {};
  device.config.layout = device.capabilities.layout = kRecordLayout;
  FwStrNCpy(device.config.name, name, sizeof device.config.name);
  device.config.flags = settings.flags;
  device.config.x_count = device.config.y_count = 1;
  device.capabilities.x_resolution = settings.x_resolution;
  device.capabilities.y_resolution = settings.y_resolution;
  device.capabilities.exposure = settings.exposure;
  // -1 stands for a device without cassettes, 0 for one that has them.
  device.capabilities.cassette = settings.flags & kDeviceHasNoCassettes ? -1 : 0;
  return device;
}

std::optional<DevicePlugin::Device> describe_single_device(OutputPluginRecord& record) {
  DevicePlugin& plugin = *record.plugin;
  DevicePlugin::Device device = {};
  // Both records carry their layout number before the plug-in gets them to fill in.
  device.config.layout = device.capabilities.layout = kRecordLayout;
  DescribeDeviceBlock block = {&device.config, &device.capabilities};
  if (plugin.supports(Selector::describe_device) &&
      plugin.call(Selector::describe_device, &block) == 0) {
    // The plug-in has written this name itself. The last byte is set to 0 so that reading it can't
    // run past the field, whatever was put there.
    device.config.name[sizeof device.config.name - 1] = 0;
    if (!device.config.name[0])
      FwStrNCpy(device.config.name, record.name, sizeof device.config.name);
    return device;
  }
  // The older way, for a plug-in that can't describe its device or fails to. What it may have half
  // filled in above is dropped, and a plain device is made from its settings. If that call fails
  // too, there is no device.
  DeviceSettings settings = {};
  if (plugin.call(Selector::settings, &settings) != 0) return {};
  return plain_device(record.name, settings);
}

void add_single_device(OutputPluginRecord& record) {
  std::optional<DevicePlugin::Device> device = describe_single_device(record);
  const PluginDeviceType* type = device ? RegisterPluginDeviceType(record, *device) : nullptr;
  if (!type) {
    return alert("Unable to get either a Config or Capabilities from plugin device `%s'",
                 record.name);
  }
  // A type without config keys marks the whole plug-in as undescribed. Its one device is made all
  // the same, and plug-in, type and device share a name unless the plug-in gave another for the
  // type; the device always gets the plug-in's.
  if (type->defaults.keys.empty()) record.kind = OutputPluginKind::undescribed;
  CreateDeviceOfType(record.name, type->name, type->name, "");
}

void add_listed_devices(OutputPluginRecord& record) {
  // The types must be there before the list is gone through, because CreateDeviceOfType turns down
  // an entry whose type it can't find.
  for (const auto& device : record.plugin->devices()) RegisterPluginDeviceType(record, device);
  auto list = load_device_manager_entries(record.name);
  // A list that is there but can't be read is not new. It is taken as empty for this run, and the
  // file is left alone instead of being written over with the usual devices.
  const bool is_new = !list && FindConfigFile(list_file(record.name)).empty();
  if (!list) list.emplace();
  if (is_new) {
    // At the first start, each type that asks for it gets a device of its own name, as yet without
    // an address.
    for (const auto& [name, type] : record.types) {
      if (type.config.make_device) list->push_back({name, name, ""});
    }
    // Saved even when it is empty, so that the next start finds a list and doesn't make the usual
    // devices again.
    save_device_manager_entries(record.name, *list);
  }
  for (const DeviceManagerEntry& entry : *list) {
    // An entry of an unknown type, or with a name already taken, makes no device, but its line
    // stays in the file.
    CreateDeviceOfType(record.name, entry.name, entry.type, entry.address);
  }
}

OutputPluginRecord* AddPluginRecord(const std::string& name, OutputPluginKind kind,
                                    DevicePlugin* plugin) {
  // A second plug-in of the same name changes nothing and gives null, by which LoadOutputDevices
  // knows to pass it over.
  auto [place, added] = plugins.try_emplace(name, OutputPluginRecord{name, kind, plugin});
  FlagBlock flags;
  // Asked just once, when the record is new. If the plug-in doesn't know the question or fails,
  // the flags stay as the record was made with.
  if (added && plugin && plugin->supports(Selector::device_flags) &&
      plugin->call(Selector::device_flags, &flags) == 0) {
    place->second.device_flags = flags.flag;
  }
  return added ? &place->second : nullptr;
}

void add_built_in_devices() {
  constexpr int32_t kDpi = 100, kFrequency = 2500000;
  DevicePlugin::Device preview =
      plain_device(kPreviewDevice, {kDpi, kDpi, kDeviceMakesFiles | kDeviceHasNoCassettes, -1});
  preview.capabilities.x_values[0] = kFrequency;
  // The record is used without a check, so the name must still be free. It is, because
  // LoadOutputDevices empties the lists and calls this before any plug-in gets its turn.
  RegisterPluginDeviceType(*AddPluginRecord(kBuiltInPlugin, OutputPluginKind::built_in, nullptr),
                           preview);
  CreateDeviceOfType(kBuiltInPlugin, kPreviewDevice, kPreviewDevice, "");
}

}  // namespace

void LoadOutputDevices() {
  // Starting from empty lists lets this be called again for a reload. Pointers to devices, types
  // and records from before are then no longer good.
  output_devices_shutdown();
  LoadColorantFamilies();
  add_built_in_devices();
  for (const auto& plugin : output_plugins()) {
    // Whether a plug-in can list its devices decides its kind. One that can has a list file and
    // any number of devices; the other has exactly one, made anew at each start.
    const bool several = plugin->supports(Selector::next_device);
    OutputPluginRecord* record = AddPluginRecord(
        ConfigName(plugin->name()).text(),
        several ? OutputPluginKind::multiple : OutputPluginKind::single, plugin.get());
    if (record) several ? add_listed_devices(*record) : add_single_device(*record);
  }
}

void output_devices_shutdown() {
  // The devices go first, those deleted in use with them, since they point into the records of the
  // plug-ins.
  devices.clear();
  deleted_in_use.clear();
  plugins.clear();
}

// ---------------------------------------------------------------- questions

std::vector<std::string> DeviceNames() {
  std::vector<std::string> names;
  for (const auto& [name, device] : devices) names.push_back(name);
  return names;
}

std::vector<std::string> PluginNames() {
  std::vector<std::string> names;
  for (const auto& [name, plugin] : plugins) names.push_back(name);
  return names;
}

std::vector<std::string> MultiDevicePluginNames() {
  std::vector<std::string> names = PluginNames();
  std::erase_if(names,
                [](auto& name) { return plugins.at(name).kind != OutputPluginKind::multiple; });
  return names;
}

OutputDeviceRecord* find_device_record(std::string_view name) {
  // A device that was deleted while in use is not found here any more. Only those who had acquired
  // it still have it.
  auto found = devices.find(name);
  return found == devices.end() ? nullptr : found->second.get();
}

OutputPluginRecord* FindPluginRecord(std::string_view name) {
  auto found = plugins.find(name);
  return found == plugins.end() ? nullptr : &found->second;
}

const PluginDeviceType* FindPluginDeviceType(std::string_view plugin, std::string_view type) {
  const OutputPluginRecord* record = FindPluginRecord(plugin);
  if (!record) return nullptr;
  auto found = record->types.find(type);
  return found == record->types.end() ? nullptr : &found->second;
}

const PluginDeviceType* FindDeviceTypeInAnyPlugin(std::string_view type,
                                                  OutputPluginRecord*& plugin) {
  for (auto& [name, record] : plugins) {
    // Set before the look, so that on success it already names the right record. Several plug-ins
    // may have a type of this name; the first in the order of their names wins.
    plugin = &record;
    if (const PluginDeviceType* found = FindPluginDeviceType(name, type)) return found;
  }
  plugin = nullptr;
  return nullptr;
}

const DeviceConfig* GetDeviceConfig(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  return device ? &device->config() : nullptr;
}

bool IsMultiDevicePluginDevice(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  return device && device->plugin->kind == OutputPluginKind::multiple;
}

bool DeviceHasExposure(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  // A negative exposure means that the device has none, so 0 is a setting like any other.
  return device && device->capabilities().exposure >= 0;
}

DevicePlugin* PointPluginAt(const OutputDeviceRecord& device) {
  // The plug-in gets the text of the device's address itself. When that text changes, the plug-in
  // must be pointed at it anew, as SetDeviceAddress does.
  return point_at(*device.plugin, *device.type, device.address.c_str());
}

namespace {

// A plug-in in the middle of a page is pointed back at that page's device.
class Aside {
 public:
  explicit Aside(const OutputPluginRecord& record) : record_(record) {}
  ~Aside() {
    // Runs when the caller's block ends, after its last call to the plug-in. If no device of this
    // plug-in is in use, it stays pointed at the last one asked about.
    for (const auto& [name, device] : devices) {
      if (device->users > 0 && device->plugin == &record_) PointPluginAt(*device);
    }
  }

 private:
  const OutputPluginRecord& record_;
};

DeviceReference reference_to(const OutputDeviceRecord& device) {
  return {.config = &device.config(),
          .capabilities = &device.capabilities(),
          .address = device.address.c_str()};
}

// Output goes on while the dialog is open, so each call steps aside by itself.
PluginDialog dialog_of(const OutputDeviceRecord& device, int64_t dialog,
                       const DeviceReference& reference) {
  // The plug-in is pointed at the device and given back around every single call, and not for as
  // long as the dialog is open; pages printed meanwhile would otherwise go to the wrong device.
  const auto call = [&device](Selector selector, void* block) {
    Aside aside(*device.plugin);
    return PointPluginAt(device)->call(selector, block);
  };
  const DevicePlugin& plugin = *device.plugin->plugin;
  return {plugin.name(), DvFolder() + plugin.folder(), call, dialog, &reference};
}

}  // namespace

DeviceRasterFormat GetDeviceRasterFormat(std::string_view name, std::span<const uint32_t> values) {
  DeviceRasterFormat format = GetDefaultRasterFormat();
  const OutputDeviceRecord* device = find_device_record(name);
  // An unknown device and the built-in one without a plug-in get the default format.
  if (!device || !device->plugin->plugin) return format;
  Aside aside(*device->plugin);
  // Values that don't fit the device in number, such as none at all, are replaced by its current
  // ones.
  if (values.size() != device->values.size()) values = device->values;
  if (device_query_raster_format(*PointPluginAt(*device), values, format)) return format;
  // If the plug-in gives no answer, a type with a single format leaves no choice. With none or
  // several there is nothing to go by, and the format goes back as it stands.
  return device->type->formats.size() == 1 ? device->type->formats[0] : format;
}

bool device_query_dialog(std::string_view name, int64_t dialog) {
  const OutputDeviceRecord* device = find_device_record(name);
  if (!device || device->keys().empty()) return false;
  // The dialog gets a pointer to this, so it has to be a variable here that lasts until the call
  // is over.
  const DeviceReference reference = reference_to(*device);
  return plugin_dialog_item_count(dialog_of(*device, dialog, reference)) > 0;
}

bool EditDeviceConfig(std::string_view name, int64_t dialog, std::span<uint32_t> values) {
  const OutputDeviceRecord* device = find_device_record(name);
  // The values are edited in place, one for each of the device's own. With another count they
  // belong to some other config and are not touched.
  if (!device || device->keys().empty() || values.size() != device->values.size()) return false;
  const DeviceReference reference = reference_to(*device);
  return EditPluginConfig(dialog_of(*device, dialog, reference), device->type->defaults, values);
}

SheetBlock QueryPageSheet(const PageDescription& page) {
  SheetBlock block = {&page.header};
  const OutputDeviceRecord* device = find_device_record(page.device_name);
  const ConfigData* values = page.header.device_parameters;
  // The page carries its values as bytes. A device with 5 values of 4 bytes takes only a block of
  // 20; with any other size the page was made for a different config, and the plug-in isn't asked.
  // The answer then holds just the page's header.
  if (!device || !device->plugin->plugin || !values ||
      values->size != device->values.size() * sizeof device->values[0]) {
    return block;
  }
  Aside aside(*device->plugin);
  DevicePlugin& plugin = *PointPluginAt(*device);
  if (plugin.supports(Selector::page_sheet)) plugin.call(Selector::page_sheet, &block);
  return block;
}

bool QueryPluginDeviceType(std::string_view plugin_name, std::string_view type_name,
                           const std::string& address) {
  const OutputPluginRecord* record = FindPluginRecord(plugin_name);
  const PluginDeviceType* type = FindPluginDeviceType(plugin_name, type_name);
  // The check of the type covers the record too: without a record there is no type. The kind makes
  // sure that there is a plug-in to call.
  if (!type || record->kind != OutputPluginKind::multiple) return false;
  Aside aside(*record);
  DevicePlugin* plugin = point_at(*record, *type, address.c_str());
  FlagBlock block;
  // A plug-in that doesn't know the question takes any address. One that does must answer without
  // an error and with its flag set.
  bool suits = !plugin->supports(Selector::type_question) ||
               (plugin->call(Selector::type_question, &block) == 0 && block.flag);
  // The address is the caller's text and may be gone after this call, so the plug-in must not keep
  // it. Only then does the Aside point it back at a device in use.
  plugin->call_block.address = "";
  return suits;
}

// ---------------------------------------------------------------- devices come and go

OutputDeviceRecord* AcquireDevice(std::string_view name) {
  OutputDeviceRecord* device = find_device_record(name);
  // Only the first user points the plug-in at the device. Each successful call needs one
  // ReleaseDevice, or the count never comes back to 0.
  if (device && device->users++ == 0) PointPluginAt(*device);
  return device;
}

void ReleaseDevice(OutputDeviceRecord* device) {
  if (device && device->users > 0) --device->users;
  // A deleted device is destroyed here once nobody uses it, so the caller's pointer must not be
  // used afterwards. Null is let through.
  std::erase_if(deleted_in_use, [](const auto& deleted) { return deleted->users == 0; });
}

bool CreateDeviceOfType(std::string_view plugin, std::string_view name, std::string_view type_name,
                        std::string_view address) {
  const PluginDeviceType* type = FindPluginDeviceType(plugin, type_name);
  // On any of these the list stays as it was and no event is sent.
  if (!type || name.empty() || devices.contains(name)) return false;
  auto& device = devices[std::string(name)] =
      std::make_unique<OutputDeviceRecord>(OutputDeviceRecord{
          std::string(name), FindPluginRecord(plugin), type,
          std::string(address.empty() ? kNoAddress : address), type->defaults.values});
  // The cassette is loaded before the event goes out, so whoever hears of the new device finds it
  // complete.
  LoadActiveCassette(*device);
  FcEventNotify(&device_list_events, DeviceListEvent(name, true));
  return true;
}

bool DeleteDeviceRecord(std::string_view plugin, std::string_view name) {
  auto found = devices.find(name);
  // The plug-in must be the device's own, so a device of the same name from another one is not
  // deleted by mistake.
  if (found == devices.end() || found->second->plugin->name != plugin) return false;
  const DeviceListEvent event(name, false);
  // Takes the record out of the map without destroying it. From here on the name is free, and
  // DeviceNames() no longer has it.
  std::unique_ptr<OutputDeviceRecord> device = std::move(devices.extract(found).mapped());
  DeleteActiveCassette(device->name);
  // In use, the record waits here for its last ReleaseDevice. Otherwise it is destroyed when this
  // function ends, after the event has been sent.
  if (device->users > 0) deleted_in_use.push_back(std::move(device));
  FcEventNotify(&device_list_events, event);
  return true;
}

void SetDeviceAddress(std::string_view name, std::string_view address) {
  OutputDeviceRecord* device = find_device_record(name);
  if (!device) return;
  Aside aside(*device->plugin);  // which may have the old text in its hands
  // The old text may be freed by this, so the plug-in is pointed at the device again right after
  // it. Only the record in memory changes; the list file is written by
  // save_device_manager_entries.
  device->address = address.empty() ? kNoAddress : address;
  PointPluginAt(*device);
}

std::optional<std::vector<DeviceManagerEntry>> load_device_manager_entries(
    std::string_view plugin) {
  std::vector<DeviceManagerEntry> list;
  if (LoadSettings(list_file(plugin), kConfigList<DeviceManagerEntry, kEntry>, list,
                   message_text("while loading device list for plugin '%s'", plugin))) {
    return list;
  }
  // No list at all differs from an empty one: add_listed_devices makes the usual devices only in
  // the first case, and only if there is no file either.
  return {};
}

bool save_device_manager_entries(std::string_view plugin,
                                 const std::vector<DeviceManagerEntry>& list) {
  return SaveSettings(list_file(plugin), kConfigList<DeviceManagerEntry, kEntry>, &list,
                      message_text("while saving device list for plugin '%s'", plugin));
}

bool DeleteMultiDeviceSetups() {
  // Removes the lists of all plug-ins but leaves the devices in memory. At the next
  // LoadOutputDevices, a plug-in whose list is nowhere to be found starts again with its usual
  // devices.
  return DeleteDvFolderFiles(kListFolder);
}

}  // namespace rip
