// The queues of finished pages.
#include "app/shell/output/throughput.h"

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <utility>

#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "app/shell/crash_notes.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/jobs/job_report.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/leftovers.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/held_up_pages.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/queue_edits.h"
#include "app/shell/output/throughput_file.h"
#include "app/shell/output/throughput_log.h"
#include "app/shell/rip_configuration.h"
#include "framework/dv_paths.h"
#include "framework/unfinished_page.h"
#include "host/screening/screening_devices.h"
#include "platform/files.h"

namespace rip {

// Keeps pages in an active, an output and a held queue, and decides which is printed next.
// OnPageBufferComplete() queues a new page, TakeNextOutputPage() moves one to the output queue,
// and FinishOutputPage() takes it from there back to the active queue, on to the held one, or
// deletes it. Entries repeat what the page headers say, so that the queues can be searched without
// opening files. LoadThroughputState() has to come before any saving; after it, small changes go
// to a log and others rewrite the state file.
int output_pauses = 0;

namespace {

// InsertQueueEntry() cuts a place down to the length of the queue, so this means behind the last
// entry.
constexpr size_t kEnd = SIZE_MAX;

std::array<ThroughputQueue, kQueueCount> queues;
// How many pages in them need each control file.
std::map<std::pair<int32_t, std::string>, int> screen_users;
ThroughputSettings settings;
bool loaded = false;
ThroughputLog changes;
bool unsynced = false;  // those
GuiTimer* sync_timer = nullptr;
// Set while the last attempt to write the state file has failed; the next logged change then tries
// again.
bool unsaved = false;
uint32_t next_number = 0;

// Of a document whose next page goes beside it.
struct LastQueued {
  int32_t job;
  int32_t document;
  // The neighbour for the next page, which is not always the page that came last: in reverse order
  // it is the front of a completed sheet.
  uint32_t page;
  bool collated;
  int32_t side;  // of the page that came last
};
std::optional<LastQueued> last_queued;

void count_screen_user(const ScreenControl& screens, int more) {
  if (screens.name.empty()) return;
  const std::pair key(screens.generation, screens.name);
  // A count that falls to zero is erased, because IsScreenControlQueued() asks only whether the
  // key is there.
  if ((screen_users[key] += more) == 0) screen_users.erase(key);
}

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

// The header alone can mislead about is_out. A page of two copies has no_copies 1 and ct_copies 1
// after the first, just like one that is done, so load_page() corrects it by the list of owed
// pages.
ThroughputEntry make_entry(uint32_t number, const PageDescription& description, int32_t version) {
  const PageHeader& page = description.header;
  next_number = std::max(next_number, number + 1);
  return {.number = number,
          .job_name = page.job_name,
          .job_number = page.job_number,
          .document = page.document,
          .size = PageBufferSize(number),
          .locked = page.locked != 0,
          .foreign = version != PageHeader::kVersion,
          .is_out = page.ct_copies > 0 && page.no_copies <= 1,
          .way = QueryPageSheet(description).way,
          .screens = ScreenControl::of(page)};
}

// ---------------------------------------------------------------- loading

// Without a queue the page itself tells: one that is out must not be printed again.
void load_page(uint32_t number, std::optional<QueueIndex> queue, bool owed = true,
               bool failed = false) {
  // Raised even if the file turns out to be damaged, so that no new page is written over it.
  next_number = std::max(next_number, number + 1);
  PageBuffer file;
  if (!OpenPageBuffer(file, number)) {
    return gui_monitor_printf("Page buffer %s is damaged.\n", PageBufferName(number));
  }
  const PageHeader& page = file.page().header;
  // The guard keeps the sum from overflowing at the largest job number.
  if (page.job_number < INT32_MAX) ReserveJobNumbers(page.job_number + 1);
  const bool crashed = PageCausedCrash(number);
  ThroughputEntry entry = make_entry(number, file.page(), file.version());
  if (!queue) {
    queue = entry.is_out ? kHeldQueue : kActiveQueue;
  } else {
    entry.is_out &= !owed;  // before the last of several copies the page does not tell
  }
  // A page that brought the last run down is not marked as failed, or RetryFailedPages() would
  // send it out again at this start. It is held and locked instead.
  entry.failed = failed && !crashed;
  if (entry.failed) HoldUpPageOfLastRun(number, file.page());
  InsertQueueEntry({crashed ? kHeldQueue : *queue, kEnd}, std::move(entry));
  if (!crashed) return;
  gui_monitor_printf("The RIP has stopped in the middle of page \"%s\": it is held.\n",
                     page.job_name);
  LockQueueEntry({kHeldQueue, entries(kHeldQueue).size() - 1}, true);
}

// Takes the entry as the log has it, without opening the page's file, which shortens a start with
// many held pages.
void load_kept_page(ThroughputEntry entry) {
  next_number = std::max(next_number, entry.number + 1);
  if (entry.job_number < INT32_MAX) ReserveJobNumbers(entry.job_number + 1);
  InsertQueueEntry({kHeldQueue, kEnd}, std::move(entry));
}

void load_screens() {
  auto for_pages = [](auto act) {
    for (const ThroughputQueue& queue : queues) {
      for (const ThroughputEntry& entry : queue.entries) act(entry.screens);
    }
  };
  // All queued pages confirm their screen controls before the database is tidied, and the
  // generations are raised last. The pages must have been loaded by then.
  for_pages(
      [](const ScreenControl& screens) { static_cast<void>(confirm_screen_control(screens)); });
  tidy_screen_database();
  for_pages(raise_screen_generation);
}

// Whoever has named another folder may not know that pages wait in the usual one. They keep their
// numbers, so that none is written over when they are moved here.
void look_for_pages_left(bool tells) {
  const std::string usual = DvFolder() + "PageBuffers/";
  if (PageBufferFolder() == usual) return;
  bool any = false;
  static_cast<void>(platform::list_folder(usual, [&](std::string_view name) {
    const std::optional<uint32_t> number = PageBufferNumberFromName(name);
    if (number) next_number = std::max(next_number, *number + 1);
    any |= number.has_value();
  }));
  if (!any || !tells) return;
  gui_monitor_printf(
      "There are pages in %s: for those that are not out yet, move its files to %s while the RIP "
      "is stopped\n",
      usual, PageBufferFolder());
}

// Pages that the file does not list have come since it was written.
void load_pages(ThroughputFile& state) {
  ThroughputLog::Contents logged = changes.read(state.log);
  // The changes are replayed in their order upon the lists of the file. One without a kept page
  // replaces the whole active list; one with a kept page moves it: active 5 6 7 and kept 5 give
  // active 6 7 and 5 in held.
  for (ThroughputLog::Change& change : logged.changes) {
    if (!change.kept) {
      state.active = std::move(change.active);
      continue;
    }
    const auto waited = std::ranges::find(state.active, *change.kept);
    if (waited != state.active.end()) state.active.erase(waited);
    state.held.push_back(*change.kept);
  }
  mount_screening_devices();
  const std::vector<uint32_t> found = TidyPageBufferFolder();
  // Each number is struck out as it is dealt with. A page listed twice is loaded once, and a
  // listed number without a file is passed over.
  std::set<uint32_t> unlisted(found.begin(), found.end());
  // These come first because SaveThroughputState() puts removed pages among the held ones too;
  // struck out here, they are not loaded again below.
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
  std::set<uint32_t> owed(state.owed.begin(), state.owed.end());
  owed.insert(failed.begin(), failed.end());
  for (uint32_t number : state.held) {
    if (!unlisted.erase(number)) continue;
    const auto known = logged.pages.find(number);
    // The log's entry is enough for a page that is done. One that is owed or has failed is opened,
    // since its description is needed.
    if (known != logged.pages.end() && !owed.contains(number)) {
      load_kept_page(std::move(known->second));
    } else {
      load_page(number, kHeldQueue, owed.contains(number), failed.contains(number));
    }
  }
  // What remains is on no list, and its own header decides between the active and the held queue.
  for (uint32_t number : unlisted) load_page(number, {});
  load_screens();
  changes.plan(entries(kHeldQueue));
}

// ---------------------------------------------------------------- small changes

std::vector<uint32_t> waiting_pages() {
  std::vector<uint32_t> pages;
  // The page being output counts as waiting and comes first, so a run that ends in the middle of
  // it begins with it the next time.
  for (QueueIndex queue : {kOutputQueue, kActiveQueue}) {
    for (const ThroughputEntry& entry : entries(queue)) pages.push_back(entry.number);
  }
  return pages;
}

bool sync_now_and_then() {
  // One period without a change stops the timer; the next log_change() starts it again.
  if (!unsynced) StopGuiTimer(sync_timer);
  SyncThroughputState();
  return false;
}

void log_change(bool logged) {
  constexpr int32_t kSyncPeriod = 100;
  unsynced = true;
  // When the log couldn't take the change, or an earlier save has failed, the whole state is
  // written instead.
  if (!logged || unsaved) SaveThroughputState();
  StartGuiTimer(sync_timer, periodic_timers_held, kSyncPeriod, sync_now_and_then);
}

// ---------------------------------------------------------------- the end of a page

struct Copies {
  bool more = false;
  bool collated = false;
};

// A page that is about to be deleted need not be written to.
Copies count_copy(ThroughputEntry& entry, const PageHeader& header) {
  const Copies copies = {header.no_copies > 1, header.collate_copies != 0};
  // Set before the test below, because MayDeletePage() spares pages that are not out.
  entry.is_out = !copies.more;
  if (settings.delete_mode == DeleteMode::always && MayDeletePage(entry)) return copies;
  entry.locked |= !copies.more && settings.delete_mode == DeleteMode::never;
  const bool counted = ChangePageDescription(entry.number, [&](PageDescription& page) {
    // Counts down but stops at 1: 3 becomes 2, and 1 stays 1 after the last copy. ct_copies stops
    // short of overflowing.
    page.header.no_copies = std::max(page.header.no_copies, 2) - 1;
    page.header.ct_copies = std::min(page.header.ct_copies, INT32_MAX - 1) + 1;
    page.header.locked = entry.locked;
  });
  // If the count can't be stored, no more copies are reported. The page would otherwise keep its
  // old count and be printed without end; it goes to the held queue, still owed if copies were
  // left.
  return counted ? copies : Copies();
}

// Whether the other side of that page's sheet is the next to be printed.
bool is_other_side_next(const PageHeader& page) {
  const auto& active = entries(kActiveQueue);
  PageBuffer file;
  if (page.sheet_side == 0 || active.empty() || active.front().job_number != page.job_number ||
      !OpenPageBuffer(file, active.front().number)) {
    return false;
  }
  const int32_t side = file.page().header.sheet_side;
  // Two sides of one sheet have the same half: 4 and 5 both give 2, while 5 and 6 give 2 and 3.
  return side != page.sheet_side && side / 2 == page.sheet_side / 2;
}

void finish_completed(ThroughputEntry entry, const PageHeader& page) {
  ReportPageOut(page);
  const Copies copies = count_copy(entry, page);
  entry.retried = false;
  // The header's copy count was taken before, and nothing below may use the entry once its files
  // are gone.
  if (settings.delete_mode == DeleteMode::always && MayDeletePage(entry)) {
    return DeletePageBufferFiles(entry.number);
  }
  if (copies.more) {
    const auto is_of_set = [&](const ThroughputEntry& other) {
      return other.job_number == entry.job_number && other.document == entry.document;
    };
    const auto last = copies.collated ? last_index(kActiveQueue, is_of_set) : std::nullopt;
    // Collated copies go behind the last page of their set: with A printed and B C waiting, the
    // order becomes B C A. Others go to the front, or to index 1 when the back of the same sheet
    // is next, so that front and back take turns.
    const size_t index = last ? *last + 1 : size_t{is_other_side_next(page)};
    InsertQueueEntry({kActiveQueue, index}, std::move(entry));
    log_change(changes.add_active(waiting_pages()));
  } else {
    InsertQueueEntry({kHeldQueue, kEnd}, std::move(entry));
    log_change(changes.add_kept(entries(kHeldQueue).back()));
  }
}

// ---------------------------------------------------------------- versions

// The first whose printer can be reached, as far as is known.
std::optional<size_t> next_active() {
  const auto& active = entries(kActiveQueue);
  // Pages for a blocked way are stepped over but keep their places, so one printer that can't be
  // reached doesn't stop the others.
  const auto next = std::ranges::find_if_not(
      active, [](const ThroughputEntry& entry) { return IsWayBlocked(entry.way); });
  return next == active.end() ? std::nullopt : std::optional(size_t(next - active.begin()));
}

// Somebody may have seen to it.
bool is_still_held_up(uint32_t number) {
  const auto place = FindPageInQueues(number);
  if (place && entries(place->queue)[place->index].failed) return true;
  // The note is dropped if the page is gone, or is held but no longer marked as failed. For a page
  // on its way it stays, and has_to_wait() drops it.
  if (!place || place->queue == kHeldQueue) ForgetHeldUpPage(number);
  return false;
}

bool has_to_wait(uint32_t number, const PageDescription& page) {
  // Each round either answers or forgets the page it found, so the loop comes to an end.
  while (const auto older = HeldUpBefore(number, page)) {
    if (is_still_held_up(*older)) return true;
    ForgetHeldUpPage(*older);  // it is on its way
  }
  return IsFolderBlocked(number, page);
}

// Whether a page has to wait for older ones, and is held with them.
bool hold_behind_older(size_t index) {
  const uint32_t number = entries(kActiveQueue)[index].number;
  PageBuffer file;
  // The cheap tests come first, and the file is opened only if some page is held up. With an
  // operator present nothing is held for the sake of order.
  if (IsAttended() || !AreAnyHeldUp() || !OpenPageBuffer(file, number) ||
      !has_to_wait(number, file.page())) {
    return false;
  }
  ThroughputEntry entry = RemoveQueueEntry({kActiveQueue, index});
  if (HoldUpPageBehind(number, file.page())) {
    gui_monitor_printf("Page \"%s\" comes behind an older one: it is held.\n", entry.job_name);
  }
  // Marked as failed so that it is retried along with the page it waits for. The caller saves the
  // state.
  entry.failed = true;
  InsertQueueEntry({kHeldQueue, kEnd}, std::move(entry));
  return true;
}

// One that has failed for good, as on film, would be tried again by the next start, and replace the
// newer one. True when there was any.
bool give_up_older_pages(const ThroughputEntry& arrived, const PageDescription& page) {
  bool any = false;
  for (ThroughputEntry& entry : entries(kHeldQueue)) {
    // Numbers tell the age here: a failed page 7 is older than an arrived 9 if the job names
    // agree. Whether both go to the same place is then seen from the files.
    const bool is_older =
        entry.failed && entry.number < arrived.number && entry.job_name == arrived.job_name;
    if (!is_older) continue;
    PageBuffer file;
    if (OpenPageBuffer(file, entry.number) && IsForSamePlace(page, file.page())) {
      entry.failed = false;
      any = true;
    }
  }
  return any;
}

// The last run was killed before it could take note of it.
void finish_whole_page() {
  const std::string note = TakeWholePageNote();
  const auto& active = entries(kActiveQueue);
  PageBuffer file;
  // The end of the note is compared with the job's name first, which spares opening each page. The
  // search stops at the match, so `file` still holds that page afterwards.
  const auto whole = std::ranges::find_if(active, [&](const ThroughputEntry& entry) {
    return !note.empty() && note.ends_with(entry.job_name) && OpenPageBuffer(file, entry.number) &&
           note == whole_page_note(entry.job_number, file.page().header.ct_copies, entry.job_name);
  });
  if (whole == active.end()) return;
  const QueuePlace place = {kActiveQueue, size_t(whole - active.begin())};
  // FinishOutputPage() takes its page from the front of the output queue, so the page has to pass
  // through there.
  InsertQueueEntry({kOutputQueue, 0}, RemoveQueueEntry(place));
  FinishOutputPage(PageOutcome::completed, file.page());
}

}  // namespace

const ThroughputQueue& GetQueue(QueueIndex queue) {
  return queues[queue];
}

std::optional<QueuePlace> FindPageInQueues(uint32_t number) {
  // The index found holds only until a queue next changes; take it afresh after an insertion or a
  // removal.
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
  return IsOutputEnabled() && output_pauses == 0 &&
         !(operator_side.holds_up_output && operator_side.holds_up_output());
}

void EnableOutput() {
  if (!IsOutputEnabled()) SetThroughputSettings({false, settings.visible, settings.delete_mode});
}

// True only if this call has switched output off, so callers know whether it is theirs to switch
// on again.
bool DisableOutput() {
  if (!IsOutputEnabled()) return false;
  SetThroughputSettings({true, settings.visible, settings.delete_mode});
  return true;
}

void ReportStandstill() {
  const auto waiting = static_cast<int32_t>(GetActiveQueueLength());
  if (waiting == 0 || IsOutputEnabled() || settings.visible || !IsAttended() || !PagesAreQueued()) {
    return;
  }
  gui_monitor_printf(
      "Output is disabled, and %d %(page waits%|pages wait%) in the Output Controller\n",
      int{waiting > 1}, waiting);
}

void LoadThroughputState() {
  // While this is false SaveThroughputState() does nothing, so lists that are half loaded can't
  // replace the file.
  loaded = false;
  queues = {};
  screen_users.clear();
  next_number = 0;
  last_queued.reset();
  ForgetHeldUpPages();
  // The present settings are the starting point for what the file holds.
  ThroughputFile state = {settings};
  const bool is_new = !ReadThroughputFile(state);
  if (is_new) gui_monitor_puts("Loading Empty ThroughPut state\n");
  look_for_pages_left(is_new);
  settings = state.settings;
  load_pages(state);
  // Without an operator nobody could switch output on again.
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
  // Only now, as finishing a page logs or saves the change, which needs the loaded state.
  finish_whole_page();
  // load_page() has asked for the page of the crash by now, and the lock it set keeps it held from
  // here on.
  ForgetPageOfCrash();
  RetryFailedPages(true);
  ShellChanged(ShellChange::queues);
  ReportStandstill();
  OutputNextPage();
}

void RetryFailedPages(bool all) {
  if (IsAttended()) return;
  if (IsAnyWayDue()) OutputNextPage();
  std::vector<uint32_t> pages;
  if (all) {
    FreeFolders();
    for (const ThroughputEntry& entry : entries(kHeldQueue)) {
      if (entry.failed) pages.push_back(entry.number);
    }
  } else {
    pages = TakeDuePages();
    // What remains is in a queue and marked as failed, so the lookup below finds a place for each.
    std::erase_if(pages, [](uint32_t number) { return !is_still_held_up(number); });
  }
  if (pages.empty()) return;
  for (uint32_t number : pages) {
    // Not behind a newer one, which may be for the same place.
    const auto newer = std::ranges::find_if(
        entries(kActiveQueue), [&](const auto& entry) { return entry.number > number; });
    // With 4 and 9 active, page 7 goes between them. The page is taken from the held queue, so
    // this index stays right after its removal.
    const auto index = size_t(newer - entries(kActiveQueue).begin());
    ThroughputEntry entry = RemoveQueueEntry(*FindPageInQueues(number));
    entry.retried = !all;  // it has had its second try
    InsertQueueEntry({kActiveQueue, index}, std::move(entry));
  }
  SaveThroughputState();
  OutputNextPage();
}

void SyncThroughputState() {
  // Changes that the log can't bring to the disk are saved by writing the whole state.
  if (std::exchange(unsynced, false) && !changes.sync()) SaveThroughputState();
}

void NotePageChange(uint32_t number) {
  if (changes.forget(number)) return;
  changes.plan({});  // the next start opens them all
  SaveThroughputState();
}

bool SaveThroughputState() {
  if (!loaded) return false;
  ThroughputFile state = {settings, waiting_pages()};
  for (const ThroughputEntry& entry : entries(kHeldQueue)) {
    state.held.push_back(entry.number);
    // An owed page has copies to come, which its header may not show; the next start reads that
    // from this list.
    if (!entry.is_out) state.owed.push_back(entry.number);
    if (entry.failed) state.failed.push_back(entry.number);
  }
  // Pages that are not listed would be taken for new, and output.
  state.removed.assign(RemovedPages().begin(), RemovedPages().end());
  state.held.insert(state.held.end(), state.removed.begin(), state.removed.end());
  state.log = changes.mark();
  const bool was_unsaved = std::exchange(unsaved, !WriteThroughputFile(state));
  // The new log begins only after the file with its mark has been written.
  if (!unsaved) changes.begin();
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
  StopGuiTimer(sync_timer);
  // Whatever isn't deleted in the time allowed is still in the list when the state is saved, so
  // the next start can go on with it.
  DeleteRemovedPages();
  if (!SaveThroughputState()) alert("Failed to save ThroughPut state");
  // The list holds bare numbers. Kept beyond this point, it would delete pages of the same numbers
  // in another folder.
  ForgetRemovedPages();
  loaded = false;
  settings.output_disabled = true;
}

uint32_t NextPageBufferNumber() {
  // After 2147483647 the numbers start again at 0, as they must stay within what a signed value
  // holds.
  if (next_number > INT32_MAX) next_number = 0;
  return next_number++;
}

void OnPageBufferComplete(uint32_t number, bool reverse_order, const PageDescription& page) {
  const PageHeader& header = page.header;
  std::optional<size_t> beside;
  // The neighbour counts only within the same job and document, and only while it is still active;
  // once it has left, the new page goes to the end.
  if (last_queued && last_queued->job == header.job_number &&
      last_queued->document == header.document) {
    beside = last_index(kActiveQueue,
                        [](const auto& entry) { return entry.number == last_queued->page; });
  }
  // A page without copies belongs to the first set.
  const bool collated = header.collate_copies || (beside && last_queued->collated);
  // The last sheet comes first, but each with its front before its back.
  const bool completes_sheet =
      beside && is_back_side(header.sheet_side) && header.sheet_side == last_queued->side + 1;
  // In reverse order, with fronts 10 and 12 and backs 11 and 13, the queue grows as 10, then 10
  // 11, then 12 10 11, then 12 13 10 11. After a back the neighbour stays its front, so the next
  // sheet comes before both.
  const uint32_t next_beside = completes_sheet && reverse_order ? last_queued->page : number;
  last_queued.reset();
  if (reverse_order || collated)
    last_queued = {header.job_number, header.document, next_beside, collated, header.sheet_side};
  const bool goes_behind = !reverse_order || completes_sheet;
  // In plain order without collation last_queued is empty and the page goes to the end. Collated
  // pages go right behind their predecessor, ahead of further copies that were queued again.
  const size_t index = last_queued && beside ? *beside + goes_behind : kEnd;
  const bool is_last = index >= GetActiveQueueLength();
  ThroughputEntry entry = make_entry(number, page, PageHeader::kVersion);
  // After make_entry(), whose lock and way it may replace, and before the entry is moved into the
  // queue.
  ApplyPendingJobChanges(entry);
  InsertQueueEntry({kActiveQueue, index}, std::move(entry));
  // At the end it would be found there anyway.
  if (!is_last) log_change(changes.add_active(waiting_pages()));
  OutputNextPage();
}

bool QueuePageBuffer(uint32_t number, QueuePlace place) {
  PageBuffer file;
  // A file that can't be opened leaves the queues and the log untouched.
  if (!OpenPageBuffer(file, number)) return false;
  NotePageChange(number);  // it may have been another page's
  ThroughputEntry entry = make_entry(number, file.page(), file.version());
  raise_screen_generation(entry.screens);
  ApplyPendingJobChanges(entry);
  InsertQueueEntry(place, std::move(entry));
  SaveThroughputState();
  OutputNextPage();
  return true;
}

void InsertQueueEntry(QueuePlace place, ThroughputEntry entry) {
  // Entries that are waiting or being output are neither out nor failed, so going back to the
  // active queue clears both marks.
  if (place.queue != kHeldQueue) entry.is_out = entry.failed = false;
  ThroughputQueue& queue = queues[place.queue];
  queue.total_size += entry.size;
  count_screen_user(entry.screens, 1);
  const auto index = static_cast<ptrdiff_t>(std::min(place.index, queue.entries.size()));
  queue.entries.insert(queue.entries.begin() + index, std::move(entry));
  ShellChanged(ShellChange::queues);
}

// The place must exist. The size and the screen control that InsertQueueEntry() counted are taken
// off again, so entries should go in and out through these two only.
ThroughputEntry RemoveQueueEntry(QueuePlace place) {
  ThroughputQueue& queue = queues[place.queue];
  ThroughputEntry entry = std::move(queue.entries[place.index]);
  queue.entries.erase(queue.entries.begin() + static_cast<ptrdiff_t>(place.index));
  queue.total_size -= entry.size;
  count_screen_user(entry.screens, -1);
  ShellChanged(ShellChange::queues);
  return entry;
}

void MarkQueueEntry(QueuePlace place, bool locked, bool more_copies) {
  ThroughputEntry& entry = entries(place.queue)[place.index];
  entry.locked = locked;
  // More copies can make a finished page owed again, but this never marks a page as out.
  entry.is_out &= !more_copies;
  ShellChanged(ShellChange::queues);
}

void MarkChangedEntry(QueuePlace place, const PageDescription& page) {
  MarkQueueEntry(place, page.header.locked, page.header.no_copies > 1);
  entries(place.queue)[place.index].way = QueryPageSheet(page).way;
}

void LockQueueEntry(QueuePlace place, bool locked) {
  MarkQueueEntry(place, locked);
  LockPageBuffer(entries(place.queue)[place.index].number, locked);
}

bool IsScreenControlQueued(const ScreenControl& screens) {
  return screen_users.contains({screens.generation, screens.name});
}

bool MayDeletePage(const ThroughputEntry& entry) {
  // A page that the operator has on view is kept as well, so the answer can change without any
  // change to the entry.
  return entry.is_out && !entry.locked &&
         !(operator_side.shows_page && operator_side.shows_page(entry.number));
}

bool DeleteOldestHeldPage() {
  const auto& held = entries(kHeldQueue);
  // Finished pages are added at the end, so the search from the front meets the ones held longest
  // first.
  const auto oldest = std::ranges::find_if(held, MayDeletePage);
  if (oldest == held.end()) return false;
  DeletePageBufferFiles(RemoveQueueEntry({kHeldQueue, size_t(oldest - held.begin())}).number);
  return true;
}

std::optional<uint32_t> TakeNextOutputPage() {
  bool held_any = false;
  std::optional<uint32_t> next;
  while (!next && IsOutputAllowed()) {
    const std::optional<size_t> index = next_active();
    if (!index) break;
    // The page is held back while its job runs, for in reverse order the next page belongs in
    // front of it. Nothing behind it is taken either.
    const uint32_t number = entries(kActiveQueue)[*index].number;
    // The job may still put pages before it.
    if (last_queued && last_queued->page == number && last_queued->job == CurrentJobNumber()) break;
    // The page has left the active queue when this is true, so the next round looks at another
    // one.
    if (hold_behind_older(*index)) {
      held_any = true;
      continue;
    }
    InsertQueueEntry({kOutputQueue, 0}, RemoveQueueEntry({kActiveQueue, *index}));
    next = number;
  }
  // One save serves for all pages held in this call.
  if (held_any) SaveThroughputState();
  return next;
}

void FinishOutputPage(PageOutcome outcome, const PageDescription& page) {
  ThroughputEntry entry = RemoveQueueEntry({kOutputQueue, 0});
  entry.failed = outcome == PageOutcome::held || outcome == PageOutcome::held_for_a_time;
  if (outcome == PageOutcome::completed) {
    NoteArrivedPage(entry.number, page);
    FreeWay(entry.way);
    // Needs the entry, which the next call moves away. The marks it clears are not in the log, so
    // the state is then saved as a whole.
    const bool changed = give_up_older_pages(entry, page);
    finish_completed(std::move(entry), page.header);
    if (changed) SaveThroughputState();
    static_cast<void>(platform::delete_file(DvFolder() + kUnfinishedPageNote));
    return;
  }
  // With its way blocked the page can go back to the front without being picked again at once.
  if (outcome == PageOutcome::waits) BlockWay(entry.way);
  entry.retried = outcome == PageOutcome::again || outcome == PageOutcome::waits;
  // No save is needed, since the state file lists a page being output with the active ones.
  if (entry.retried) return InsertQueueEntry({kActiveQueue, 0}, std::move(entry));
  if (outcome == PageOutcome::held_for_a_time) {
    HoldUpPage(entry.number, page);
  } else {
    ForgetHeldUpPage(entry.number);  // nobody knows when it is tried again
  }
  InsertQueueEntry({kHeldQueue, kEnd}, std::move(entry));
  if (outcome == PageOutcome::given_up) {
    // It has just been added at the end, so the last index is its own.
    LockQueueEntry({kHeldQueue, entries(kHeldQueue).size() - 1}, true);
  }
  SaveThroughputState();
}

JobReadiness JobOutputReadiness(int32_t job) {
  const bool is_running = IsJobRunning() && CurrentJobNumber() == job;
  if (!IsOutputAllowed()) {
    // While output isn't allowed, a running job without queued pages is still reported as ready.
    if (is_running && !PagesAreQueued()) return JobReadiness::page_ready;
    return is_running || last_active_of(job) ? JobReadiness::more_to_come : JobReadiness::finished;
  }
  const std::optional<size_t> next = next_active();
  if (next && entries(kActiveQueue)[*next].job_number == job) return JobReadiness::page_ready;
  // Active pages that are blocked or come behind another job's count as more to come, even if the
  // job itself has ended.
  return is_running || last_active_of(job) ? JobReadiness::more_to_come : JobReadiness::finished;
}

int32_t JobNumberBeingOutput() {
  // -1 while nothing is being output.
  return entries(kOutputQueue).empty() ? -1 : entries(kOutputQueue).front().job_number;
}

}  // namespace rip
