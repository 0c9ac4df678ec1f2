// Cassettes.
#include "app/managers/cassettes.h"

#include <algorithm>

#include "app/managers/media_config.h"
#include "app/managers/output_devices.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/current_device.h"
#include "app/shell/settings_files.h"
#include "app/shell/units.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"
#include "platform/files.h"

namespace rip {
namespace {

// Keeps the cassettes and their media in one settings file, and the number of the cassette mounted
// on each device in a file per device. SelectCassette joins the two: it mounts a cassette on the
// current device, makes it the current one and asks the device about its media. Media used is
// counted off by ConsumeMedia, after which the device's own figures, where it has some, replace
// the computed ones. A mount is written at once, but changed media figures stay in memory until
// SaveCassetteManager is called.
constexpr const char* kCassetteFile = "CassetteManager";
// Each number passed picks an alternative, counted from 0: the 1 and 2 in SaveCassetteManager give
// "while saving current cassette configuration".
constexpr const char* kDoing =
    "while %(loading%|saving%) %(built in%|factory settings%|current%) cassette configuration";

constexpr ConfigKey kCassetteKeys[] = {
    RIP_KEY(Cassette, number, "/Number", 1, INT32_MAX),
    RIP_KEY(Cassette, pages_since_cut, "/PagesSinceCut", 0, 9999999),
    RIP_KEY(Cassette, just_cut, "/JustCutMedia"),
    RIP_KEY(Cassette, width, "/Width", 0, 9999999),
    RIP_KEY(Cassette, remaining, "/Remaining", 0, 9999999),
    RIP_KEY(Cassette, exposed, "/Exposed", 0, 9999999),
    RIP_KEY(Cassette, name, "/Name"),
    RIP_KEY(Cassette, media_type, "/MediaType"),
};
constexpr ConfigKey kCassetteManagerKeys[] = {
    RIP_KEY(CassetteManager, current, "/CurrentCassette", 0, INT32_MAX),
    RIP_KEY(CassetteManager, last_new, "/LastNewCassette", 1, INT32_MAX),
    RIP_KEY(CassetteManager, units, "/CassetteUnits"),
    RIP_KEY(CassetteManager, edit_units, "/CassetteEditUnits"),
};
constexpr FwCfgSubRecord kCassetteManagerLists[] = {
    RIP_LIST(CassetteManager, cassettes, kCassetteRecord)};

// The record is one bare integer at offset 0, which is why callers pass the address of
// `device.cassette` itself.
constexpr ConfigKey kActiveKeys[] = {{ConfigKind::integer, "/ActiveCassette", 0}};
constexpr FwCfgRecordDescriptor kActive = {"ActiveCassette", kActiveKeys};

std::string active_file(std::string_view device) {
  return "%os%Config/Devices/DevCass/" + FwPsPathEscaped(device);
}

}  // namespace

CassetteManager cassette_manager;
constinit const FwCfgRecordDescriptor kCassetteRecord = {"Cassette", kCassetteKeys};
constinit const FwCfgRecordDescriptor kCassetteManagerRecord = {kCassetteFile, kCassetteManagerKeys,
                                                                kCassetteManagerLists};

// The pointer leads into the vector, so it must not be used after `put` or a load.
Cassette* CassetteManager::find(int32_t number) {
  auto found = std::ranges::find(cassettes, number, &Cassette::number);
  return found == cassettes.end() ? nullptr : &*found;
}

// Counts up from `last_new` until a number is free: with 1 as the last and cassettes 1, 2 and 3 it
// gives 4. Behind INT32_MAX it goes on at 2. `last_new` itself stays as it is; recording the new
// number is left to the caller.
int32_t CassetteManager::free_number() const {
  int32_t number = std::max(last_new, 0);
  do {
    number = number == INT32_MAX ? 2 : number + 1;
  } while (std::ranges::count(cassettes, number, &Cassette::number) > 0);
  return number;
}

const char* CassetteManager::refusal(const Cassette& cassette, bool is_new) const {
  if (cassette.name.empty()) return "Empty cassette name";
  if (is_reserved_name(cassette.name)) return "Names in '()' are reserved for standard settings.";
  for (const Cassette& other : cassettes) {
    // A cassette that replaces the one of its number may keep that one's name.
    bool itself = !is_new && other.number == cassette.number;
    if (!itself && other.name == cassette.name) return "Please choose a unique cassette name";
  }
  bool taken = is_new && std::ranges::count(cassettes, cassette.number, &Cassette::number) > 0;
  return taken ? "Please choose a unique cassette number" : nullptr;
}

// Replaces the cassette of the same number or adds a new one. Inserting at the lower bound keeps
// the list sorted by number, which the next search here depends on. It doesn't check the cassette;
// `refusal` does that.
void CassetteManager::put(const Cassette& cassette) {
  std::erase_if(cassettes, [&](const Cassette& old) { return old.number == cassette.number; });
  cassettes.insert(std::ranges::lower_bound(cassettes, cassette.number, {}, &Cassette::number),
                   cassette);
}

void LoadCassetteManager() {
  LoadWithFallBack(SettingsLevel::current, kCassetteFile, kCassetteManagerRecord, cassette_manager,
                   "while loading %(built in%|factory settings%|current%) cassette configuration");
  // The file may hold them in another order, and `put` needs them by number.
  std::ranges::stable_sort(cassette_manager.cassettes, {}, &Cassette::number);
}

bool SaveCassetteManager() {
  return SaveSettings(kCassetteFile, kCassetteManagerRecord, &cassette_manager,
                      message_text(kDoing, 1, 2));
}

bool ResetCassettesToFactory() {
  // Only the file goes; the cassettes in memory stay until LoadCassetteManager runs again.
  return BootFsDeleteFile(kCassetteFile);
}

Cassette& GetCassette(int32_t number) {
  static Cassette none;
  Cassette* found = cassette_manager.find(number == 0 ? cassette_manager.current : number);
  // The assignment belongs to the last branch alone: a miss blanks the shared dummy before handing
  // it out, so nothing written to it by an earlier caller shows up. Two misses return the same
  // object.
  return found ? *found : none = {};
}

int32_t CassetteNumberAt(int index) {
  const std::vector<Cassette>& all = cassette_manager.cassettes;
  return index >= 0 && index < std::ssize(all) ? all[index].number : -1;
}

int32_t CassetteNumberByName(std::string_view name) {
  for (const Cassette& cassette : cassette_manager.cassettes) {
    if (cassette.name == name) return cassette.number;
  }
  // 0 means no cassette of that name, but GetCassette takes 0 for the current one, so callers must
  // test it first.
  return 0;
}

bool IsMissingCassette(int32_t number) {
  // 0 and negative numbers mean that there is no cassette, so they are never missing.
  return number >= 1 && !cassette_manager.find(number);
}

int32_t GetMountedCassette(std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  return device ? std::max(device->cassette, 0) : 0;
}

void MountCassette(std::string_view name, int32_t number) {
  OutputDeviceRecord* device = find_device_record(name);
  // Mounting the same number again writes no file.
  if (!device || device->cassette == number) return;
  device->cassette = number;
  SaveActiveCassette(*device);
}

void SelectCassette(int32_t number, bool switching) {
  const int32_t mounted = GetMountedCassette(GetCurrentDeviceName());
  // Must come before the mount below, while the cassette that leaves is still known. Choosing the
  // one already mounted keeps its exposed length.
  if (switching && mounted > 0 && mounted != number) GetCassette(mounted).exposed = 0;
  if (number >= 1) MountCassette(GetCurrentDeviceName(), number);
  if (!media_config.disabled) {
    // With media handling disabled the mount is still recorded, but the current cassette doesn't
    // change.
    cassette_manager.current = std::max(number, 0);
    if (number >= 1) RefreshCassetteFromDevice(true, GetCassette(number));
  }
  ShellChanged(ShellChange::media);
}

void ClearCurrentCassette() {
  cassette_manager.current = 0;
  ShellChanged(ShellChange::media);
}

void RefreshCassetteFromDevice(bool recorded, Cassette& cassette) {
  LoadedMedia media;
  if (recorded) media = {-1, cassette.remaining, cassette.exposed};
  const DeviceConfig* config = GetDeviceConfig(GetCurrentDeviceName());
  media = QueryLoadedMedia(GetCurrentDeviceName(), media);
  // A figure the device doesn't know leaves the cassette's own in place; a known one below 0
  // counts as 0.
  if (media.remaining != LoadedMedia::kUnknown) {
    cassette.remaining = std::max(media.remaining, 0.0f);
    if (config && (config->flags & kDeviceIsXFed)) cassette.exposed = 0;
  }
  // Comes after the reset for X-fed devices, so an exposed length that the device does report wins
  // over that 0.
  if (media.exposed != LoadedMedia::kUnknown) cassette.exposed = media.exposed;
}

void ConsumeMedia(double length, bool cut, Cassette& cassette) {
  // With 100 remaining and 5 exposed, a length of 20 leaves 80 and 25, or 80 and 0 after a cut.
  // Using more than there is stops at 0.
  cassette.remaining = static_cast<float>(std::max(cassette.remaining - length, 0.0));
  cassette.exposed = cut ? 0 : static_cast<float>(cassette.exposed + length);
  if (cut) {
    cassette.just_cut = true;
    cassette.pages_since_cut = 0;
  }
  // The device isn't told the new figures here, only asked; what it reports replaces the sums
  // above.
  RefreshCassetteFromDevice(false, cassette);
}

void ConsumeCurrentMedia(double length, bool cut) {
  if (cassette_manager.current < 1) return;
  ConsumeMedia(length, cut, GetCassette(0));
  ShellChanged(ShellChange::media);
}

bool ManualMediaDone(Cassette& cassette, bool cut) {
  // A refusal leaves the cassette untouched. After a yes the configured length is counted off, and
  // saving is left to the caller.
  if (!confirmf("Are you sure you have manually %t the media in the cassette \"%s\" ?",
                cut ? "cut" : "fed", cassette.name)) {
    return false;
  }
  ConsumeMedia(cut ? media_config.manual_cut_length : media_config.manual_feed_length, cut,
               cassette);
  return true;
}

double ToCassetteUnits(double inches) {
  // The unit name comes from the settings, so it is checked before the conversion; the repair
  // works on the stored name itself.
  RepairUnitName(cassette_manager.units, "inches");
  return ConvertUnits(inches, "inches", cassette_manager.units);
}

void LoadActiveCassette(OutputDeviceRecord& device) {
  if (ReadConfigRecord(active_file(device.name), kActive, &device.cassette) != FwCfgResult::ok) {
    // For a device without a readable file: the cassette from its capabilities if that isn't 0,
    // else -1 for a device that takes none, else 0. The choice is saved, so the next start reads
    // it.
    const int32_t none = device.config().flags & kDeviceHasNoCassettes ? -1 : 0;
    device.cassette = device.capabilities().cassette != 0 ? device.capabilities().cassette : none;
    SaveActiveCassette(device);
  }
  // Changes only the number in memory; the file keeps the old one until the next mount. The -1 of
  // a device without cassettes passes unchanged.
  if (IsMissingCassette(device.cassette)) device.cassette = 0;
}

bool SaveActiveCassette(const OutputDeviceRecord& device) {
  if (WriteConfigRecord(active_file(device.name), kActive, &device.cassette) == FwCfgResult::ok) {
    return true;
  }
  gui_monitor_puts("Error while saving Device Active Cassette\n");
  return false;
}

void DeleteActiveCassette(std::string_view device) {
  // The result is dropped, as a device may have no such file.
  static_cast<void>(platform::delete_file(FindConfigFile(active_file(device))));
}

}  // namespace rip
