// The queues of finished pages.
#include "app/shell/output/throughput.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "app/shell/alerts.h"
#include "app/shell/crash_notes.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/queue_edits.h"
#include "app/shell/output/throughput_file.h"
#include "app/shell/rip_configuration.h"
#include "host/screening/screening_devices.h"

namespace rip {
namespace {

constexpr size_t kEnd = SIZE_MAX;
constexpr int64_t kFirstWait = 2000;

std::array<ThroughputQueue, kQueueCount> queues;
ThroughputSettings settings;
bool loaded = false;
bool unsynced = false;  // the file
bool unsaved = false;
uint32_t next_number = 0;

// Of a job whose next page goes beside it.
struct LastQueued {
  int32_t job;
  uint32_t page;
};
std::optional<LastQueued> last_queued;

std::deque<ThroughputEntry>& entries(QueueIndex queue) {
  return queues[queue].entries;
}

// Searches from the end, where a job's pages are.
template <typename Test>
std::optional<size_t> last_index(QueueIndex queue, Test test) {
  for (size_t index = entries(queue).size(); index-- > 0;) {
    if (test(entries(queue)[index])) return index;
  }
  return {};
}

std::optional<size_t> last_active_of(int32_t job) {
  return last_index(kActiveQueue, [&](const auto& entry) { return entry.job_number == job; });
}

ThroughputEntry make_entry(uint32_t number, const PageHeader& page, int32_t version) {
  next_number = std::max(next_number, number + 1);
  return {.number = number,
          .job_name = page.job_name,
          .job_number = page.job_number,
          .size = PageBufferSize(number),
          .locked = page.locked != 0,
          .foreign = version != PageHeader::kVersion,
          .screens = ScreenControl::of(page)};
}

// ---------------------------------------------------------------- loading

void load_page(uint32_t number, QueueIndex queue, bool listed_as_failed = false) {
  next_number = std::max(next_number, number + 1);
  PageBuffer file;
  if (!OpenPageBuffer(file, number)) {
    return gui_monitor_printf("Page buffer %s is damaged.\n", PageBufferName(number));
  }
  const PageHeader& page = file.page().header;
  if (page.job_number < INT32_MAX) ReserveJobNumbers(page.job_number + 1);
  const bool crashed = PageCausedCrash(number);
  const bool copies_owed = page.ct_copies == 0 || page.no_copies > 1;
  ThroughputEntry entry = make_entry(number, page, file.version());
  entry.failed =
      queue == kHeldQueue && !crashed && (listed_as_failed || (page.locked && copies_owed));
  InsertQueueEntry({crashed ? kHeldQueue : queue, kEnd}, std::move(entry));
  if (!crashed) return;
  gui_monitor_printf("The RIP has stopped in the middle of page \"%s\": it is held.\n",
                     page.job_name);
  LockQueueEntry({kHeldQueue, entries(kHeldQueue).size() - 1}, true);
}

void load_screens() {
  auto for_pages = [](auto act) {
    for (const ThroughputQueue& queue : queues) {
      for (const ThroughputEntry& entry : queue.entries) act(entry.screens);
    }
  };
  for_pages(
      [](const ScreenControl& screens) { static_cast<void>(confirm_screen_control(screens)); });
  tidy_screen_database();
  for_pages(raise_screen_generation);
}

// Pages that the file does not list have come since it was written.
void load_pages(const ThroughputFile& state) {
  mount_screening_devices();
  const std::vector<uint32_t> found = TidyPageBufferFolder();
  std::set<uint32_t> unlisted(found.begin(), found.end());
  for (uint32_t number : state.removed) {
    if (number >= INT32_MAX) continue;
    // While the file lists it no other page may have its number.
    next_number = std::max(next_number, number + 1);
    if (unlisted.erase(number)) DeletePageInTurn(number);
  }
  for (uint32_t number : state.active) {
    if (unlisted.erase(number)) load_page(number, kActiveQueue);
  }
  const std::set<uint32_t> failed(state.failed.begin(), state.failed.end());
  for (uint32_t number : state.held) {
    if (unlisted.erase(number)) load_page(number, kHeldQueue, failed.contains(number));
  }
  for (uint32_t number : unlisted) load_page(number, kActiveQueue);
  load_screens();
}

// ---------------------------------------------------------------- the end of a page

struct Copies {
  bool more = false;
  bool collated = false;
};

// A page that is about to be deleted need not be written to.
Copies count_copy(ThroughputEntry& entry, const PageHeader& header) {
  const Copies copies = {header.no_copies > 1, header.collate_copies != 0};
  if (!copies.more && settings.delete_mode == DeleteMode::always && MayDeletePage(entry))
    return copies;
  entry.locked |= !copies.more && settings.delete_mode == DeleteMode::never;
  const bool counted = ChangePageDescription(entry.number, [&](PageDescription& page) {
    page.header.no_copies = std::max(page.header.no_copies, 2) - 1;
    page.header.ct_copies = std::min(page.header.ct_copies, INT32_MAX - 1) + 1;
    page.header.locked = entry.locked;
  });
  return counted ? copies : Copies();
}

void finish_completed(ThroughputEntry entry, const PageHeader& page) {
  const Copies copies = count_copy(entry, page);
  entry.retried = false;
  if (!copies.more && settings.delete_mode == DeleteMode::always && MayDeletePage(entry)) {
    return DeletePageBufferFiles(entry.number);
  }
  const auto behind = copies.collated ? last_active_of(entry.job_number) : std::nullopt;
  const QueuePlace again = {kActiveQueue, behind ? *behind + 1 : 0};
  InsertQueueEntry(copies.more ? again : QueuePlace{kHeldQueue, kEnd}, std::move(entry));
  SaveThroughputState(false);
}

}  // namespace

const ThroughputQueue& GetQueue(QueueIndex queue) {
  return queues[queue];
}

std::optional<QueuePlace> FindPageInQueues(uint32_t number) {
  for (QueueIndex queue : {kActiveQueue, kOutputQueue, kHeldQueue}) {
    auto index = last_index(queue, [&](const auto& entry) { return entry.number == number; });
    if (index) return QueuePlace{queue, *index};
  }
  return {};
}

const ThroughputSettings& GetThroughputSettings() {
  return settings;
}

void SetThroughputSettings(const ThroughputSettings& changed) {
  settings = changed;
  SaveThroughputState();
  ShellChanged(ShellChange::queues);
  OutputNextPage();
}

bool IsOutputAllowed() {
  return IsOutputEnabled() && !(operator_side.holds_up_output && operator_side.holds_up_output());
}

void EnableOutput() {
  if (!IsOutputEnabled()) SetThroughputSettings({false, settings.visible, settings.delete_mode});
}

bool DisableOutput() {
  if (!IsOutputEnabled()) return false;
  SetThroughputSettings({true, settings.visible, settings.delete_mode});
  return true;
}

void LoadThroughputState() {
  loaded = false;
  queues = {};
  next_number = 0;
  last_queued.reset();
  ThroughputFile state = {settings};
  if (!ReadThroughputFile(state)) gui_monitor_puts("Loading Empty ThroughPut state\n");
  settings = state.settings;
  load_pages(state);
  if (!IsAttended()) settings.output_disabled = false;
  const auto waiting = static_cast<int32_t>(GetActiveQueueLength());
  if (waiting > 0 && IsOutputEnabled()) {
    settings.output_disabled = !confirmf(
        "The Output Controller's active queue contains %d %(page%|pages%).\n"
        "Do you want to start outputting them?",
        int{waiting > 1}, waiting);
  }
  loaded = true;
  // At once: the numbers of pages that are gone will be given out again.
  SaveThroughputState();
  RetryFailedPages(true);
  ShellChanged(ShellChange::queues);
  OutputNextPage();
}

void RetryFailedPages(bool all) {
  if (IsAttended()) return;
  const int64_t now = GuiClock();
  std::vector<uint32_t> pages;
  for (const ThroughputEntry& entry : entries(kHeldQueue)) {
    if (entry.failed && (all || entry.next_try <= now)) pages.push_back(entry.number);
  }
  if (pages.empty()) return;
  for (uint32_t number : pages) {
    InsertQueueEntry({kActiveQueue, kEnd}, RemoveQueueEntry(*FindPageInQueues(number)));
  }
  // While the file lists them as held, only their locks keep them from being deleted unprinted.
  if (SaveThroughputState()) {
    for (uint32_t number : pages) LockQueueEntry(*FindPageInQueues(number), false);
  }
  OutputNextPage();
}

void SyncThroughputState() {
  if (unsynced) SaveThroughputState();
}

bool SaveThroughputState(bool sync) {
  if (!loaded) return false;
  ThroughputFile state = {settings};
  for (QueueIndex queue : {kOutputQueue, kActiveQueue, kHeldQueue}) {
    std::vector<uint32_t>& list = queue == kHeldQueue ? state.held : state.active;
    for (const ThroughputEntry& entry : entries(queue)) {
      list.push_back(entry.number);
      if (entry.failed && queue == kHeldQueue) state.failed.push_back(entry.number);
    }
  }
  // Pages that are not listed would be taken for new, and output.
  state.removed.assign(RemovedPages().begin(), RemovedPages().end());
  state.held.insert(state.held.end(), state.removed.begin(), state.removed.end());
  unsynced = !sync;
  const bool was_unsaved = std::exchange(unsaved, !WriteThroughputFile(state, sync));
  // On a full disk every page would have its own alert, and wait for it.
  if (unsaved && !was_unsaved) alert("Failed to save the ThroughPut state");
  return !unsaved;
}

void SaveMissedThroughputState() {
  if (unsaved) SaveThroughputState();
}

void CloseThroughput() {
  if (!loaded) return;
  StopOutput();
  DeleteRemovedPages();
  if (!SaveThroughputState()) alert("Failed to save ThroughPut state");
  ForgetRemovedPages();
  loaded = false;
  settings.output_disabled = true;
}

uint32_t NextPageBufferNumber() {
  if (next_number > INT32_MAX) next_number = 0;
  return next_number++;
}

void OnPageBufferComplete(uint32_t number, bool reverse_order, const PageDescription& page) {
  const PageHeader& header = page.header;
  std::optional<size_t> beside;
  if (last_queued && last_queued->job == header.job_number) {
    beside = last_index(kActiveQueue,
                        [](const auto& entry) { return entry.number == last_queued->page; });
  }
  last_queued.reset();
  if (reverse_order || header.collate_copies) last_queued = {header.job_number, number};
  const size_t index = last_queued && beside ? *beside + !reverse_order : kEnd;
  const bool is_last = index >= GetActiveQueueLength();
  ThroughputEntry entry = make_entry(number, header, PageHeader::kVersion);
  ApplyPendingJobChanges(entry);
  InsertQueueEntry({kActiveQueue, index}, std::move(entry));
  // At the end it would be found there anyway.
  if (!is_last) SaveThroughputState(false);
  OutputNextPage();
}

bool QueuePageBuffer(uint32_t number, QueuePlace place) {
  PageBuffer file;
  if (!OpenPageBuffer(file, number)) return false;
  ThroughputEntry entry = make_entry(number, file.page().header, file.version());
  raise_screen_generation(entry.screens);
  ApplyPendingJobChanges(entry);
  InsertQueueEntry(place, std::move(entry));
  SaveThroughputState();
  OutputNextPage();
  return true;
}

void InsertQueueEntry(QueuePlace place, ThroughputEntry entry) {
  ThroughputQueue& queue = queues[place.queue];
  queue.total_size += entry.size;
  const auto index = static_cast<ptrdiff_t>(std::min(place.index, queue.entries.size()));
  queue.entries.insert(queue.entries.begin() + index, std::move(entry));
  ShellChanged(ShellChange::queues);
}

ThroughputEntry RemoveQueueEntry(QueuePlace place) {
  ThroughputQueue& queue = queues[place.queue];
  ThroughputEntry entry = std::move(queue.entries[place.index]);
  queue.entries.erase(queue.entries.begin() + static_cast<ptrdiff_t>(place.index));
  queue.total_size -= entry.size;
  ShellChanged(ShellChange::queues);
  return entry;
}

void MarkQueueEntryLocked(QueuePlace place, bool locked) {
  entries(place.queue)[place.index].locked = locked;
  ShellChanged(ShellChange::queues);
}

void LockQueueEntry(QueuePlace place, bool locked) {
  MarkQueueEntryLocked(place, locked);
  LockPageBuffer(entries(place.queue)[place.index].number, locked);
}

bool IsScreenControlQueued(const ScreenControl& screens) {
  return std::ranges::any_of(queues, [&](const ThroughputQueue& queue) {
    return std::ranges::count(queue.entries, screens, &ThroughputEntry::screens) > 0;
  });
}

bool MayDeletePage(const ThroughputEntry& entry) {
  return !entry.locked && !(operator_side.shows_page && operator_side.shows_page(entry.number));
}

bool DeleteOldestHeldPage() {
  const auto& held = entries(kHeldQueue);
  const auto oldest = std::ranges::find_if(held, MayDeletePage);
  if (oldest == held.end()) return false;
  DeletePageBufferFiles(RemoveQueueEntry({kHeldQueue, size_t(oldest - held.begin())}).number);
  return true;
}

std::optional<uint32_t> TakeNextOutputPage() {
  if (entries(kActiveQueue).empty() || !IsOutputAllowed()) return {};
  const uint32_t number = entries(kActiveQueue).front().number;
  // The job may still put pages before it.
  if (last_queued && last_queued->page == number && last_queued->job == CurrentJobNumber())
    return {};
  InsertQueueEntry({kOutputQueue, 0}, RemoveQueueEntry({kActiveQueue, 0}));
  return number;
}

void FinishOutputPage(PageOutcome outcome, const PageHeader& page) {
  ThroughputEntry entry = RemoveQueueEntry({kOutputQueue, 0});
  entry.failed = outcome == PageOutcome::held || outcome == PageOutcome::held_for_a_time;
  if (outcome == PageOutcome::completed) return finish_completed(std::move(entry), page);
  entry.retried = outcome == PageOutcome::again;
  if (entry.retried) return InsertQueueEntry({kActiveQueue, 0}, std::move(entry));
  if (outcome == PageOutcome::held_for_a_time) {
    // Soon after a short trouble, and seldom for a page that never gets out.
    entry.wait = std::max(kFirstWait, 2 * entry.wait);
    entry.next_try = GuiClock() + entry.wait;
  }
  // It has never been printed: nothing may delete it.
  InsertQueueEntry({kHeldQueue, kEnd}, std::move(entry));
  LockQueueEntry({kHeldQueue, entries(kHeldQueue).size() - 1}, true);
  SaveThroughputState();
}

JobReadiness JobOutputReadiness(int32_t job) {
  const bool is_running = IsJobRunning() && CurrentJobNumber() == job;
  if (!IsOutputAllowed()) {
    if (is_running && !PagesAreQueued()) return JobReadiness::page_ready;
    return is_running || last_active_of(job) ? JobReadiness::more_to_come : JobReadiness::finished;
  }
  const auto& active = entries(kActiveQueue);
  if (active.empty()) return is_running ? JobReadiness::more_to_come : JobReadiness::finished;
  return active.front().job_number == job ? JobReadiness::page_ready : JobReadiness::finished;
}

int32_t JobNumberBeingOutput() {
  return entries(kOutputQueue).empty() ? -1 : entries(kOutputQueue).front().job_number;
}

}  // namespace rip
