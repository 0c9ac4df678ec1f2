// The operator's changes to the queues and to their pages.
#include "app/shell/output/queue_edits.h"

#include <algorithm>
#include <map>
#include <set>

#include "app/managers/cassettes.h"
#include "app/managers/device_prefs.h"
#include "app/managers/output_devices.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_changes.h"
#include "app/shell/output/page_files.h"
#include "app/shell/settings_files.h"

namespace rip {
namespace {

// Carries out what the operator does to queued pages: moving, removing, locking and changing their
// settings. Queue entries change at once, while the page files follow, deletions through `removed`
// and a timer, settings of several pages through ChangePagesInTurn(). Changes meant for a whole
// job are also kept in pending_changes while that job runs, so that pages it finishes later take
// them over as they are queued.
constexpr int32_t kDeletionSlice = 10, kDeletionPeriod = 40, kDeletionAtEnd = 200;

std::vector<uint32_t> removed;
GuiTimer* deletion_timer = nullptr;
std::optional<PageDescription> pending_changes;

// In the order given. One pass over the queues, since it may be all of thousands.
std::vector<ThroughputEntry> take_out(std::span<const uint32_t> pages) {
  const std::set<uint32_t> wanted(pages.begin(), pages.end());
  std::map<uint32_t, ThroughputEntry> found;
  for (QueueIndex queue : {kActiveQueue, kHeldQueue}) {
    // From the end, because each removal shifts the entries behind it; those still to be looked at
    // keep their indexes.
    for (size_t index = GetQueue(queue).entries.size(); index-- > 0;) {
      const uint32_t number = GetQueue(queue).entries[index].number;
      if (wanted.contains(number)) found[number] = RemoveQueueEntry({queue, index});
    }
  }
  std::vector<ThroughputEntry> taken;
  for (uint32_t number : pages) {
    // extract() empties the place in the map, so a number given twice yields one entry, and a
    // number that was in neither queue yields none.
    if (auto node = found.extract(number)) taken.push_back(std::move(node.mapped()));
  }
  return taken;
}

void delete_for(int32_t milliseconds) {
  // The clock is read before each file, so one slow deletion can overrun the time but no further
  // one is begun after it.
  for (const int64_t end = GuiClock() + milliseconds; !removed.empty() && GuiClock() < end;) {
    DeletePageBufferFiles(removed.back());
    removed.pop_back();
  }
}

bool delete_some() {
  delete_for(kDeletionSlice);
  // The timer ends itself with the last file; DeletePageInTurn() starts it again when there is
  // more to do.
  if (removed.empty()) StopGuiTimer(deletion_timer);
  return false;
}

struct InfoRecord {
  ConfigName resolution_units = "dpi", page_size_units = "inches";
  ConfigFlag change_all_pages = true;
};
constexpr ConfigKey kInfoKeys[] = {
    RIP_KEY(InfoRecord, resolution_units, "/ResolutionUnits"),
    RIP_KEY(InfoRecord, page_size_units, "/PageSizeUnits"),
    RIP_KEY(InfoRecord, change_all_pages, "/ChangeAllPages"),
};
constexpr FwCfgRecordDescriptor kInfoRecord = {"ThroughPutInfo", kInfoKeys};
constexpr const char* kInfoFile = "ConfigDIR/ThroughPutInfo";

bool has_cassettes(const PageDescription& page) {
  const DeviceConfig* config = GetDeviceConfig(page.device_name);
  return config && !(config->flags & kDeviceHasNoCassettes);
}

void copy_job_fields(const PageDescription& from, PageDescription& to) {
  constexpr int32_t PageHeader::*kFields[] = {&PageHeader::image_negate,
                                              &PageHeader::margin_negate,
                                              &PageHeader::no_copies,
                                              &PageHeader::media_select,
                                              &PageHeader::media_width,
                                              &PageHeader::ffff,
                                              &PageHeader::left_margin,
                                              &PageHeader::right_margin,
                                              &PageHeader::top_margin,
                                              &PageHeader::bottom_margin,
                                              &PageHeader::media_height,
                                              &PageHeader::locked,
                                              &PageHeader::trim_the_page,
                                              &PageHeader::media_center_page_width,
                                              &PageHeader::media_center_page_length};
  for (auto field : kFields) to.header.*field = from.header.*field;
  // Pages of an exposure sweep each keep their own exposure, even when the rest of the job's
  // settings are copied to them.
  if (!is_exposure_sweep_job(to.header.job_name)) to.header.exposure = from.header.exposure;
  set_page_text(to.device_name, from.device_name);
  set_page_text(to.device_type, from.device_type);
  set_page_text(to.plugin, from.plugin);
  set_page_text(to.device_address, from.device_address);
  const ConfigData* values = from.header.device_parameters;
  // The stored size is in bytes and the parameters are values of four bytes: a size of 20 gives 5
  // values. A page without parameters clears those of the other.
  to.set_device_parameters({values ? values->data : nullptr, values ? values->size / 4 : 0});
}

void change_other_pages(const PageDescription& page, uint32_t except) {
  std::vector<uint32_t> others;
  for (QueueIndex queue : {kActiveQueue, kHeldQueue}) {
    for (size_t index = 0; index < GetQueue(queue).entries.size(); ++index) {
      const ThroughputEntry& entry = GetQueue(queue).entries[index];
      // The page that was edited has its changes already, and foreign pages, whose header has
      // another version, are not rewritten.
      if (entry.job_number != page.header.job_number || entry.number == except || entry.foreign)
        continue;
      others.push_back(entry.number);
      // The entry is marked now, so that the queues show the new lock and way before the page's
      // file has been changed.
      MarkChangedEntry({queue, index}, page);
    }
  }
  // The lambda holds its own copy of the page and so doesn't depend on how long the caller's
  // lives.
  ChangePagesInTurn(others, [page](PageDescription& other) { copy_job_fields(page, other); });
}

}  // namespace

void MovePages(std::span<const uint32_t> pages, QueuePlace to) {
  // The output queue is filled only by the output itself; pages sent there go to the active queue
  // instead.
  if (to.queue == kOutputQueue) to.queue = kActiveQueue;
  std::vector<ThroughputEntry> moved = take_out(pages);
  // The index is cut down after the pages have been taken out, as it counts without them. Moving B
  // to index 2 in A B C D leaves A C D first, and then gives A C B D.
  to.index = std::min(to.index, GetQueue(to.queue).entries.size());
  for (ThroughputEntry& entry : moved) InsertQueueEntry({to.queue, to.index++}, std::move(entry));
  SaveThroughputState();
  OutputNextPage();
}

void RemovePages(std::span<const uint32_t> pages) {
  // The numbers must be in `removed` before the state is saved. The saved file then names them as
  // removed, and the next start deletes what is left of them instead of queueing them as new
  // pages.
  for (const ThroughputEntry& entry : take_out(pages)) DeletePageInTurn(entry.number);
  SaveThroughputState();
  OutputNextPage();
}

void DeletePageInTurn(uint32_t page) {
  removed.push_back(page);
  StartGuiTimer(deletion_timer, periodic_timers_held, kDeletionPeriod, delete_some);
}

std::span<const uint32_t> RemovedPages() {
  return removed;
}

void DeleteRemovedPages() {
  delete_for(kDeletionAtEnd);
}

void ForgetRemovedPages() {
  removed.clear();
}

void ChangeDeleteMode(DeleteMode mode) {
  const auto& held = GetQueue(kHeldQueue).entries;
  // `held` refers to the live queue, which RemovePages() changes. That is why the numbers are
  // collected in a list of their own before it is called.
  if (mode == DeleteMode::always && std::ranges::any_of(held, MayDeletePage)) {
    if (confirm("Unlocked pages exist in the HELD queue.\nDelete them?")) {
      std::vector<uint32_t> unlocked;
      for (const ThroughputEntry& entry : held) {
        if (MayDeletePage(entry)) unlocked.push_back(entry.number);
      }
      RemovePages(unlocked);
    }
    // Pages that he wants to keep are locked before the new mode is set, since under "always"
    // MayDeletePage() is what protects a page from deletion.
    std::vector<uint32_t> kept;
    for (size_t index = 0; index < held.size(); ++index) {
      if (!MayDeletePage(held[index])) continue;
      kept.push_back(held[index].number);
      MarkQueueEntry({kHeldQueue, index}, true);
    }
    ChangePagesInTurn(kept, [](PageDescription& page) { page.header.locked = true; });
  }
  ThroughputSettings settings = GetThroughputSettings();
  settings.delete_mode = mode;
  SetThroughputSettings(settings);
}

ThroughputInfoPreferences LoadThroughputInfoPreferences() {
  InfoRecord record;
  const SettingsLevel level =
      LoadWithFallBack(SettingsLevel::current, kInfoFile, kInfoRecord, record,
                       "while loading %(built in%|factory settings%|current%) ThroughPut Info");
  ThroughputInfoPreferences preferences = {record.resolution_units.text(),
                                           record.page_size_units.text(), record.change_all_pages};
  // Settings that came from a fallback are written out, so that the next load finds them at the
  // current level.
  if (level != SettingsLevel::current) SaveThroughputInfoPreferences(preferences);
  return preferences;
}

void SaveThroughputInfoPreferences(const ThroughputInfoPreferences& preferences) {
  const InfoRecord record = {preferences.resolution_units, preferences.page_size_units,
                             preferences.change_all_pages};
  SaveSettings(kInfoFile, kInfoRecord, &record, "while saving current ThroughPut Info");
}

bool IsPageEditable(uint32_t page) {
  const auto place = FindPageInQueues(page);
  // The test on the queue comes first because only a place that was found can be used as an index.
  return place && place->queue != kOutputQueue &&
         !GetQueue(place->queue).entries[place->index].foreign;
}

bool FixUpPageDevice(PageDescription& page) {
  constexpr int32_t kCurrentClass = 6;
  if (DeviceRecordExists(page.device_name)) return true;
  const PageHeader& header = page.header;
  const std::vector<std::string> names = DeviceNames();
  const auto other = std::ranges::find_if(names, [&](const std::string& name) {
    const DeviceConfig& config = *GetDeviceConfig(name);
    return config.device_class == kCurrentClass &&
           DeviceAcceptsResolution(config, header.x_resolution + double{header.x_res_frac},
                                   header.y_resolution + double{header.y_res_frac});
  });
  // Without a device of that class that accepts the page's resolution there is nothing to offer,
  // and the alert comes without a question.
  if (other == names.end() ||
      !confirmf("Device \"%s\" was not found. \nChange the device to: \"%s\"?", page.device_name,
                *other)) {
    alert("Unknown device \"%s\"", page.device_name);
    return false;
  }
  ChangePageDevice(page, *other);
  return true;
}

void ChangePageDevice(PageDescription& page, std::string_view name) {
  const OutputDeviceRecord* device = find_device_record(name);
  // An unknown name leaves the page as it was, with all its old device fields.
  if (!device) return;
  set_page_text(page.device_name, name);
  set_page_text(page.device_type, device->type->name);
  set_page_text(page.plugin, device->plugin->name);
  set_page_text(page.device_address, device->address);
  page.set_device_parameters(LoadDeviceUserPrefs(name).plugin_values);
  const PluginCapabilities& usual = device->capabilities();
  // A cassette of 0 in the device's capabilities stands for no preference, and the mounted one is
  // taken.
  page.header.media_select = usual.cassette != 0 ? usual.cassette : GetMountedCassette(name);
  // This looks the device up by page.device_name, so the new name has to be set by now. It
  // overrides the cassette chosen above.
  if (!has_cassettes(page)) page.header.media_select = -1;
  if (!is_exposure_sweep_job(page.header.job_name))
    page.header.exposure = std::max(usual.exposure, -1);
}

bool PageExposureIsEditable(const PageDescription& page) {
  const OutputDeviceRecord* device = find_device_record(page.device_name);
  return device && device->capabilities().exposure >= 0 &&
         !is_exposure_sweep_job(page.header.job_name);
}

bool SavePageChanges(uint32_t number, const PageDescription& page, bool whole_job) {
  // A value of 0 or less names no cassette. Devices without cassettes have -1 here from
  // ChangePageDevice(), and are let through by the first test.
  if (has_cassettes(page) && page.header.media_select <= 0) {
    beep_and_alert(message_text(
        "Please select a Cassette for the Output device \"%s\", (or Cancel any changes)",
        page.device_name));
    return false;
  }
  // The page may have gone to output or been removed while the operator was editing. Once this
  // test has passed it is in a queue, and FindPageInQueues() below has a place to give.
  if (!IsPageEditable(number) ||
      !ChangePageDescription(number, [&](PageDescription& stored) { stored = page; })) {
    return false;
  }
  MarkChangedEntry(*FindPageInQueues(number), page);
  // While a page of the job is being output, the change stays with this one page, even if he asked
  // for the whole job.
  if (!whole_job || page.header.job_number == JobNumberBeingOutput()) return true;
  change_other_pages(page, number);
  // The running job may finish more pages; ApplyPendingJobChanges() gives them these settings.
  if (page.header.job_number == CurrentJobNumber()) pending_changes = page;
  return true;
}

void ApplyPendingJobChanges(ThroughputEntry& entry) {
  // The first page of another job ends the pending changes, so they can't reach a later job.
  if (pending_changes && pending_changes->header.job_number != entry.job_number)
    pending_changes.reset();
  if (!pending_changes) return;
  ChangePageDescription(entry.number,
                        [](PageDescription& page) { copy_job_fields(*pending_changes, page); });
  // The entry was made from the description before these changes, so its lock and way have to be
  // brought up to date as well.
  entry.locked = pending_changes->header.locked;
  entry.way = QueryPageSheet(*pending_changes).way;
}

bool is_exposure_sweep_job(std::string_view job_name) {
  const size_t point = job_name.find('.');
  // The test starts at the first point of the name: "12. Exposure Sweep" matches, "a.b. Exposure
  // Sweep" does not.
  return point != job_name.npos && job_name.substr(point).starts_with(". Exposure Sweep");
}

}  // namespace rip
