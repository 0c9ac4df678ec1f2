// The window of the queues. It keeps nothing of them: rows are read while they are in sight, and
// the selection is known by the numbers of its pages.
#include "app/shell/windows/output_controller.h"

#include <algorithm>
#include <optional>

#include "app/shell/output/output_control.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/queue_edits.h"
#include "app/shell/rip_configuration.h"
#include "app/shell/windows/dials.h"
#include "app/shell/windows/figures.h"
#include "app/shell/windows/page_info_dialog.h"
#include "app/shell/windows/shell_window.h"
#include "app/shell/windows/views.h"
#include "framework/gui/lists.h"
#include "framework/gui/row_identities.h"
#include "platform/files.h"

namespace rip {
namespace {

// Runs the one window that shows the three queues and the newest output status, and turns its
// buttons and drops into queue edits. The constructor binds callbacks that read the queues and the
// status when they are asked, so a change made elsewhere shows once UpdateThroughputWindow has
// told the lists and refreshed. A command gathers the selection as page numbers through
// selected_pages and hands those on, because rows can shift. The names in kLists are looked up by
// QueueIndex and have to stand in the order of its values.
constexpr const char* kLists[kQueueCount] = {"active", "output", "held"};
constexpr QueueIndex kQueues[] = {kActiveQueue, kOutputQueue, kHeldQueue};
constexpr size_t kMostRoamed = 32;

// Holds at most one entry for a kind, and none with an empty text. The stored text serves only to
// notice a change; what is shown is read afresh through newest_status.
std::vector<std::pair<StatusKind, std::string>> messages;  // the newest last

const OutputStatus* newest_status() {
  return messages.empty() ? nullptr : &GetOutputStatus(messages.back().first);
}

std::string status_text() {
  if (const OutputStatus* status = newest_status()) return status->text;
  return IsOutputEnabled() ? "Ready" : "Disabled";
}

// The row is checked because the queue may have become shorter than the list believes. In the mark
// column, "<" for a foreign page goes before "*" for a locked or failed one.
std::string cell_text(QueueIndex queue, int row, int column) {
  const auto& entries = GetQueue(queue).entries;
  if (size_t(row) >= entries.size()) return {};
  const ThroughputEntry& entry = entries[size_t(row)];
  if (column == 1) return entry.job_name;
  return entry.foreign ? "<" : entry.locked || entry.failed ? "*" : " ";
}

// The option counts in units of 2^20 bytes, so 100 stands for 104857600. It is widened before the
// shift, as 4096 would already overflow 32 bits. Sizes are unsigned, hence the comparison before
// the subtraction; space that can't be read counts as 0.
uint64_t free_above_limit() {
  platform::DiskSpace space;
  const auto limit = uint64_t(std::max(rip_configuration.options.disk_free, 0)) << 20;
  const bool known = disk_space(PageBufferFolder(), space) == platform::Error::none;
  return known && space.free > limit ? space.free - limit : 0;
}

class OutputController : public ShellWindow {
 public:
  OutputController();

  std::optional<ProgressSlot> report;
  // Kept here and renewed by the tick, so that a refresh need not ask the disk.
  uint64_t disk_free = free_above_limit();
  bool blink = false;

 private:
  FxControlItem& list(QueueIndex queue) { return (*this)[kLists[queue]]; }
  size_t selected_count();
  std::vector<uint32_t> selected_pages();

  void bind_list(QueueIndex queue);
  void bind_status();
  void bind_commands();
  void drop(QueueIndex target, int row);
  void show_info();
  void remove();
};

// Null until ShowThroughputWindow first needs it. After that the window is hidden and shown again,
// not made anew.
OutputController* throughput_window = nullptr;

OutputController::OutputController() : ShellWindow("output_controller", {640, 32, 620, 400}) {
  for (QueueIndex queue : kQueues) bind_list(queue);
  bind_status();
  bind_commands();
  // Closing goes through the setting as well; a window that was merely hidden would come back at
  // the next update.
  on_close = ToggleThroughputWindow;
}

size_t OutputController::selected_count() {
  size_t count = 0;
  for (QueueIndex queue : kQueues) count += FxListSelection(list(queue)).size();
  return count;
}

// In their queue's order. The kit keeps the identities sorted.
std::vector<uint32_t> OutputController::selected_pages() {
  std::vector<uint32_t> pages;
  for (QueueIndex queue : kQueues) {
    const std::vector<int64_t>& selected = list(queue).shown.identities;
    // Going through the entries, not the identities, also leaves out a page that has meanwhile
    // left its queue.
    for (const ThroughputEntry& entry : GetQueue(queue).entries) {
      if (std::ranges::binary_search(selected, entry.number)) pages.push_back(entry.number);
    }
  }
  return pages;
}

void OutputController::bind_list(QueueIndex queue) {
  // The callbacks below keep this reference as long as the window lives, so GetQueue has to give
  // out the same object each time.
  const auto& entries = GetQueue(queue).entries;
  FxControlItem& item = list(queue);
  item.rows = {.count = [&entries] { return int(entries.size()); },
               .cell = [queue](int row, int column) { return cell_text(queue, row, column); },
               .identity = [&entries](int row) { return int64_t{entries[size_t(row)].number}; }};
  item.on_change = [this, queue](const FxControlEvent&) {
    // A selection in one list clears the other two. An emptied list must not do so, or clearing
    // one could undo the selection just made in another.
    if (FxListSelection(list(queue)).empty()) return;
    for (QueueIndex other : kQueues) {
      if (other != queue) FxListSelect(list(other), {});
    }
  };
  item.on_activate = [this] { show_info(); };
  // What follows is for the active and held queues only: the output queue takes no drops and has
  // no count or usage text.
  if (queue == kOutputQueue) return;
  item.accepts_drop = [this](const FxControlItem& source, int) { return source.dialog == this; };
  item.on_drop = [this, queue](FxControlItem&, int row) { drop(queue, row); };
  const std::string name = kLists[queue];
  show_text(name + "_items", [&entries] { return std::to_string(entries.size()); });
  show_text(name + "_usage", [queue] { return FormatSize(GetQueue(queue).total_size); });
}

void OutputController::bind_status() {
  auto has_icon = [] { return newest_status() && !newest_status()->icon.empty(); };
  show_text("status", status_text);
  show_when("icon", has_icon);
  show_text("icon", [this, has_icon]() -> std::string {
    // While blink is set the normal icon stands in for the real one, which makes the two alternate
    // from tick to tick. An icon name with a space in it has no picture of its own and gets the
    // unknown one.
    if (blink || !has_icon()) return "status_normal";
    const std::string& icon = newest_status()->icon;
    return icon.find(' ') == icon.npos ? "status_" + icon : "status_unknown";
  });
  show_text("disk_free", [this] { return FormatSize(disk_free); });
  show_when("time", [this] { return report.has_value(); });
  show_text("time", [this] { return FormatElapsed(report ? report->elapsed : 0); });
  (*this)["page"].draw = [this] {
    if (report) DrawPageInProgress((*this)["page"], *report);
  };
}

void OutputController::bind_commands() {
  (*this)["disable"].field = {
      .type = FxType::truth,
      .get = [] { return FxValue(!IsOutputEnabled()); },
      .set =
          [](const FxValue& on) { std::get<bool>(on) ? void(DisableOutput()) : EnableOutput(); }};
  (*this)["delete"].field = {.type = FxType::integer,
                             .get = [] { return FxValue(int32_t(GetDeleteMode())); }};
  (*this)["delete"].on_change = [](const FxControlEvent& event) {
    ChangeDeleteMode(DeleteMode(std::get<int32_t>(event.value)));
  };
  on_press("info", [this] { show_info(); });
  on_press("remove", [this] { remove(); });
  on_press("roam", [this] { RoamQueuedPages(selected_pages()); });
  enable_when("info", [this] { return selected_count() == 1; });
  // One selected page in the output queue is enough to withhold removal, and so is an open roam
  // view.
  enable_when("remove", [this] {
    return selected_count() > 0 && FxListSelection(list(kOutputQueue)).empty() && !IsRoamViewOpen();
  });
  enable_when("roam", [this] {
    return selected_count() > 0 && selected_count() <= kMostRoamed && !ViewsHoldUpOutput() &&
           GetQueue(kOutputQueue).entries.empty();
  });
}

void OutputController::drop(QueueIndex target, int row) {
  const std::vector<uint32_t> pages = selected_pages();
  const auto& entries = GetQueue(target).entries;
  const std::vector<int64_t>& moved_within = list(target).shown.identities;
  // A drop below the last row counts as one at the end.
  const auto above = entries.begin() + std::clamp<ptrdiff_t>(row, 0, std::ssize(entries));
  // Counts only the rows above the drop that stay, since the moved pages leave their old places.
  // With pages 10, 11, 12, 13 and 11 dropped at row 3, the rows above are 10, 11, 12; two of them
  // stay, so the index is 2 and the order becomes 10, 12, 11, 13.
  const auto index =
      size_t(std::count_if(entries.begin(), above, [&](const ThroughputEntry& entry) {
        return !std::ranges::binary_search(moved_within, entry.number);
      }));
  const auto& output = GetQueue(kOutputQueue).entries;
  // The first page of the output queue is the one being output, so output is stopped before that
  // page is moved.
  if (!output.empty() && std::ranges::count(pages, output[0].number)) StopOutput();
  MovePages(pages, {target, index});
  // The page that was stopped may have been through, and gone.
  std::vector<int64_t> moved(pages.begin(), pages.end());
  std::ranges::sort(moved);
  const std::vector<int> rows = rows_of_identities(list(target), moved);
  for (QueueIndex queue : kQueues) {
    FxControlListChanged(list(queue));
    FxListSelect(list(queue), queue == target ? rows : std::vector<int>());
  }
}

void OutputController::show_info() {
  // Activating a row with several pages selected opens the first of them in queue order.
  const std::vector<uint32_t> pages = selected_pages();
  if (!pages.empty()) RunThroughPutInfoDialog(pages[0]);
}

void OutputController::remove() {
  // Gathered before the question is put, so the answer holds for the pages that were selected
  // then, even if the queues change meanwhile.
  const std::vector<uint32_t> pages = selected_pages();
  if (confirm_default_no("Are you sure you want to remove the selected page(s)?")) {
    RemovePages(pages);
  }
  UpdateThroughputWindow();
}

}  // namespace

void ShowThroughputWindow() {
  if (!throughput_window) throughput_window = new OutputController;
  throughput_window->show(IsThroughputWindowOpen());
}

void ToggleThroughputWindow() {
  ThroughputSettings settings = GetThroughputSettings();
  settings.visible = !settings.visible;
  SetThroughputSettings(settings);
  ShowThroughputWindow();
}

bool IsThroughputWindowOpen() {
  // With empty queues the window stays hidden though the setting is on, and the next update after
  // a page arrives brings it back.
  return GetThroughputSettings().visible && PagesAreQueued();
}

void UpdateThroughputWindow() {
  // Comes first because it makes the window if there is none; the lines below use the pointer
  // untested.
  ShowThroughputWindow();
  for (const char* list : kLists) FxControlListChanged((*throughput_window)[list]);
  throughput_window->refresh();
}

void TickThroughputWindow() {
  if (!throughput_window || !throughput_window->is_shown()) return;
  throughput_window->blink = !throughput_window->blink;
  throughput_window->disk_free = free_above_limit();
  throughput_window->refresh();
}

void NoteOutputStatus() {
  for (StatusKind kind : {StatusKind::media, StatusKind::activity, StatusKind::printer}) {
    const std::pair message(kind, GetOutputStatus(kind).text);
    // An unchanged message keeps its place. Say media has A and then printer gets B: B is shown.
    // If media changes to C, it moves to the end and C is shown; when media's text becomes empty,
    // its entry goes and B shows again.
    if (std::ranges::count(messages, message)) continue;
    std::erase_if(messages, [&](const auto& old) { return old.first == kind; });
    if (message.second.empty()) continue;
    messages.push_back(message);
    // A new message starts with its own icon, not with the blank half of the blinking.
    if (throughput_window) throughput_window->blink = false;
  }
}

void ShowReportProgress(const ProgressSlot* report) {
  if (!throughput_window) return;
  // Copied, so the caller's slot may change or go while the window still draws from this one.
  throughput_window->report = report ? std::optional(*report) : std::nullopt;
  throughput_window->refresh();
}

}  // namespace rip
