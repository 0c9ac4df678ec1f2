// The step that outputs queued pages.
#include "app/shell/output/output_control.h"

#include <algorithm>
#include <map>
#include <memory>
#include <thread>
#include <utility>

#include "app/managers/media_rules.h"
#include "app/shell/alerts.h"
#include "app/shell/crash_notes.h"
#include "app/shell/gui_timers.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/direct_output.h"
#include "app/shell/output/disk_watch.h"
#include "app/shell/output/held_up_pages.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/page_sender.h"
#include "app/shell/output/throughput.h"
#include "app/shell/rip_configuration.h"
#include "platform/clock.h"

namespace rip {

// Takes queued pages to their devices in small turns driven by one GUI timer. OutputNextPage()
// starts it, and each step repeats take_turn() until something must be waited for, nothing is left
// or its time is up. A page goes through OutputPage(), start_page(), send_page() and close_page();
// whether `current`, its page and its sender are set tells which comes next. An ended job is
// closed on its device between pages. finish() needs `current` and the page's place at the front
// of the queue, so both must last until then.
int output_nesting = 0;

namespace {

// How long a step may go on while it makes progress. With an operator it is shorter, so that the
// windows get their turn sooner.
constexpr int64_t kStepBudget = 200, kAttendedStepBudget = 20;

// The order of members matters: `way` refers to `file`, and the sender works on the page and on
// what `way` holds. They are destroyed from the last to the first, so none outlives what it uses.
struct QueuedPage {
  uint32_t number;
  PageBuffer file = {};
  OutgoingPage way{file, "pagefiles"};
  std::optional<DevicePage> page = {};      // from when it no longer waits for the accelerator
  std::unique_ptr<PageSender> sender = {};  // until the page is closed
  bool damaged = false, accelerator_failed = false;
};
std::unique_ptr<QueuedPage> current;

// By their devices and, with printers, the ways there, until the device has been told that the job
// has ended. Pages that go elsewhere may come in between.
using OpenJobs = std::map<std::pair<std::string, std::string>, PageDescription>;
// The description is kept because the end of a job needs the header of a page, and by then the
// page's own file may be gone.
OpenJobs open_jobs;  // their last pages
std::optional<DeviceJobEnd> job_end;

GuiTimer* output_timer = nullptr;
int64_t last_progress = 0;

enum class Turn { progress, waiting, nothing_to_do };

// A folder that is full for a night would fill the log: what is said at another try is only told
// when that ends otherwise.
std::string said_again;

// Made for each turn that works on a page. For a page that is tried again, monitor text is
// collected in said_again instead of being shown.
class TryOfPage {
 public:
  // The page in work is taken to be the front of the queue, which must not be empty here.
  TryOfPage() : blame_(GetQueue(kOutputQueue).entries.front()) {
    if (IsTriedAgain(GetQueue(kOutputQueue).entries.front().number)) text_set_aside = &said_again;
  }
  ~TryOfPage() {
    text_set_aside = nullptr;
    // While the page is still current the text is kept for its next turn. Once it has ended, what
    // finish() didn't tell is dropped.
    if (!current) said_again.clear();
  }
  TryOfPage(const TryOfPage&) = delete;
  TryOfPage& operator=(const TryOfPage&) = delete;

 private:
  PageCrashNote blame_;
};

void tell_what_was_said() {
  // The diversion must end first, or the text would be collected again instead of being shown.
  text_set_aside = nullptr;
  if (!said_again.empty()) gui_monitor_puts(std::exchange(said_again, {}));
}

// ---------------------------------------------------------------- the end of a page

// Without an operator nobody would switch output on again: the page has one more try, and then
// makes way for those behind it, or waits before those for the same printer.
void finish(const PageVerdict& verdict, bool may_recover = false) {
  // A copy, because the job name and the size are needed after FinishOutputPage() has changed the
  // queue.
  const ThroughputEntry entry = GetQueue(kOutputQueue).entries.front();
  // Without an operator, a first failure that would disable output leaves `retried` false, so the
  // page is tried again; at the second it is held. With an operator, only verdict.hold holds it.
  const bool held = verdict.hold || (verdict.disable && !IsAttended() && entry.retried);
  const bool waits = held && !verdict.hold && may_recover && !entry.way.empty();
  // The first case that fits decides. A page held after its retry waits if it may recover and has
  // a way; without a way it is given up if further tries are in vain, else held for a time.
  const PageOutcome outcome = !verdict.failed   ? PageOutcome::completed
                              : !held           ? PageOutcome::again
                              : waits           ? PageOutcome::waits
                              : verdict.in_vain ? PageOutcome::given_up
                              : may_recover     ? PageOutcome::held_for_a_time
                                                : PageOutcome::held;
  // Only a page held for a time comes back by itself to fail in the same words, so only then does
  // the text stay untold.
  if (outcome != PageOutcome::held_for_a_time) tell_what_was_said();
  FinishOutputPage(outcome, current->file.page());
  if (held) {
    gui_monitor_printf(waits ? "Page \"%s\" has failed: it waits, and so do those behind it.\n"
                             : "Page \"%s\" has failed: it is held.\n",
                       entry.job_name);
    if (!IsAttended()) LookAtDiskSpace(entry.size);
  }
  ClearOutputStatus(StatusKind::activity);
  if (verdict.disable && IsAttended()) {
    DisableOutput();
    ReportStandstill();
  }
}

// The status is set after finish(), which clears that line; with a null status it stays empty.
// `current` goes last, for finish() reads its file.
Turn refuse_page(const char* status) {
  finish({.failed = true, .hold = !IsAttended(), .disable = true});
  if (status) SetOutputStatus(StatusKind::activity, status);
  current.reset();
  return Turn::progress;
}

void report_damage() {
  gui_monitor_printf("Page buffer %s is damaged.\n", PageBufferName(current->number));
}

Turn close_page() {
  DevicePage& page = *current->page;
  if (page.closing()) return Turn::waiting;
  // The verdict is final only when the device has closed. Damage and a failed accelerator are
  // added here, since the device knows of neither, and both rule out a recovery.
  PageVerdict verdict = page.verdict();
  verdict.hold |= current->damaged;
  verdict.disable |= current->accelerator_failed;
  finish(verdict, page.may_be_repeated() && !current->damaged && !current->accelerator_failed);
  // A cut that follows is no part of the page.
  const std::unique_ptr<QueuedPage> closed = std::move(current);
  // `current` is already empty, so output doesn't count as active because of this page any more,
  // while `closed` keeps the page alive for this call.
  page.finish_media();
  return Turn::progress;
}

// ---------------------------------------------------------------- its start

Turn begin_job_end(OpenJobs::iterator job) {
  SyncThroughputState();
  job_end.emplace(job->first.first, &job->second.header);
  open_jobs.erase(job);
  return Turn::progress;
}

// Runs again each turn until the page is made, as when the accelerator is busy. All that can
// refuse or delay the page without touching the device therefore comes before that.
Turn start_page() {
  const PageDescription& stored = current->file.page();
  OutputDeviceRecord* device = find_device_record(stored.device_name);
  if (!device || !PointPluginAt(*device)) {
    gui_monitor_printf("Page \"%s\" has lost its device: there is no \"%s\".\n",
                       stored.header.job_name, stored.device_name);
    return refuse_page("Unknown Device");
  }
  const std::pair where = {std::string(device->name), GetQueue(kOutputQueue).entries.front().way};
  // The same device and way still have another job open. That is ended first; `current` stays, and
  // this function is entered again when the end is over.
  if (const auto open = open_jobs.find(where);
      open != open_jobs.end() && open->second.header.job_number != stored.header.job_number) {
    return begin_job_end(open);
  }
  const PageDescription leaving = current->way.description();
  // Raster needs room for two bands, while runs are exempt. The size told is rounded up: bands of
  // 1,000,000 bytes need 2,000,000, which is 1954 Kb. The sum is made in 64 bits, as twice a large
  // band would overflow 32.
  if (!leaving.header.run_length && PrinterBufferBands(leaving.header) < 2) {
    alert(
        "The PrintBuffer needs to be larger to output this page.  Please increase the size (in "
        "\"Configure RIP...\") to at least %dKb.",
        static_cast<int32_t>((2 * int64_t{leaving.header.bytes_in_band} + 1023) / 1024));
    return refuse_page("Disabled");
  }
  // While direct output is busy the accelerator isn't even asked for, so this page can't take it
  // without being able to go on.
  const LateScreening::Start start =
      direct_output_busy() ? LateScreening::Start::waiting : current->way.get_accelerator();
  if (start == LateScreening::Start::waiting) return Turn::waiting;
  if (start == LateScreening::Start::failed) return refuse_page("Disabled");
  // From here `page` is set, and take_turn() no longer comes back to this function for it.
  DevicePage& page = current->page.emplace(*device, leaving);
  if (!page.prepare_media()) {
    // Trying again would say that the cassette has been changed.
    if (!IsAttended()) ForgetWrongCassette();
    return refuse_page(nullptr);
  }
  // Preparing the media can disable output. The page goes back to the queue without finish(), for
  // it hasn't failed and nothing needs to be reported.
  if (!IsOutputAllowed()) {  // by a cut
    FinishOutputPage(PageOutcome::again, current->file.page());
    current.reset();
    return Turn::progress;
  }
  SetOutputStatus(StatusKind::activity, "Outputting...");
  // Noted only when the page really goes out, so a refused page leaves no job to be ended. A later
  // page of the same job replaces it.
  open_jobs[where] = page.page();
  current->sender = current->way.open(page);
  return Turn::progress;
}

Turn OutputPage(uint32_t number) {
  current.reset(new QueuedPage{number});
  if (!OpenPageBuffer(current->file, number) ||
      !current->way.prepare(find_device_record(current->file.page().device_name))) {
    // Held even with an operator, since another try would read the same file. Output isn't
    // disabled, so the pages behind it go on.
    report_damage();
    finish({.failed = true, .hold = true});
    current.reset();
    return Turn::progress;
  }
  return start_page();
}

// ---------------------------------------------------------------- the step

Turn send_page() {
  using Progress = PageSender::Progress;
  DevicePage& page = *current->page;
  // If the device is through with the page early, the sender isn't asked for more, and this counts
  // as complete; whether it failed stands in the verdict.
  const Progress progress = page.verdict().over ? Progress::complete : current->sender->step();
  if (progress == Progress::sent) return Turn::progress;
  if (progress == Progress::waiting) return Turn::waiting;
  current->damaged = progress == Progress::damaged;
  current->accelerator_failed = progress == Progress::accelerator_failed;
  if (current->damaged) report_damage();
  if (progress != Progress::complete) page.fail();
  // Without a sender the next turn goes to close_page(). The failure has to be marked before the
  // close begins.
  current->sender.reset();
  page.begin_close();
  return Turn::progress;
}

Turn take_turn() {
  if (job_end && job_end->going_on()) return Turn::waiting;
  job_end.reset();
  if (current) {
    const TryOfPage page;
    if (!current->page) return start_page();
    return current->sender ? send_page() : close_page();
  }
  // Comes after the page in progress has had its turn, so direct output holds back only new pages
  // and the ends of jobs.
  if (direct_output_busy()) return Turn::waiting;
  const auto over = std::ranges::find_if(open_jobs, [](const auto& job) {
    return JobOutputReadiness(job.second.header.job_number) == JobReadiness::finished;
  });
  if (over != open_jobs.end()) return begin_job_end(over);
  const auto number = TakeNextOutputPage();
  if (!number) return Turn::nothing_to_do;
  // Made only now, since the page must have been taken to the front of the queue.
  const TryOfPage page;
  return OutputPage(*number);
}

// A plug-in's own thread is often done in less time than a timer can tell.
Turn take_turn_patiently() {
  constexpr int kTries = 4;
  Turn turn = take_turn();
  // Tries up to four times more, 20 microseconds apart, but only if something moved a moment ago.
  // A device that has been silent for longer is left to the timer.
  for (int i = 0; i < kTries && turn == Turn::waiting && GuiClock() - last_progress <= 1; ++i) {
    std::this_thread::sleep_for(std::chrono::microseconds(20));
    turn = take_turn();
  }
  return turn;
}

// A device that has only just stopped taking data will soon go on; a slow one is asked seldom.
bool OutputBandStep() {
  Held suspended(gui_timers_suspended);
  const int64_t start = GuiClock();
  Turn turn = take_turn();
  for (; turn == Turn::progress; turn = take_turn_patiently()) {
    last_progress = GuiClock();
    if (last_progress - start >= (IsAttended() ? kAttendedStepBudget : kStepBudget)) return true;
  }
  const int64_t longest = std::max(rip_configuration.throughput_period, 1);
  // The wait is an eighth of the time since the last progress: after 80 it is 10, and after less
  // than 16 it is 1. `longest` is at least 1, as the limits of a clamp must not cross.
  SetGuiTimerPeriod(output_timer,
                    int32_t(std::clamp<int64_t>((GuiClock() - last_progress) / 8, 1, longest)));
  if (turn == Turn::nothing_to_do) StopGuiTimer(output_timer);
  return false;
}

}  // namespace

void OutputNextPage() {
  StartGuiTimer(output_timer, output_nesting, 1, OutputBandStep);
}

void OutputJobEnd() {
  direct_output_end_job();
  OutputNextPage();
}

// A page still being sent is failed and so goes back to the queue. One that is already closing is
// waited for and may yet be completed. finish() is left out, so nothing is held or disabled.
void StopOutput() {
  job_end.reset();
  // In the middle of a step the program is ending with a failure, perhaps this device's.
  if (!current || output_nesting > 0) return;
  Held nested(output_nesting);
  std::optional<DevicePage>& page = current->page;
  if (current->sender) {
    current->sender.reset();
    page->fail();
    page->begin_close();
  }
  while (page && page->closing()) platform::sleep_milliseconds(1);
  FinishOutputPage(!page || page->verdict().failed ? PageOutcome::again : PageOutcome::completed,
                   current->file.page());
  ClearOutputStatus(StatusKind::activity);
  current.reset();
}

bool IsOutputActive() {
  return current || job_end;
}

bool OutputWaitsForAccelerator() {
  return current && !current->page;
}

bool IsOutputDue() {
  return output_timer != nullptr;
}

bool IsOutputFlowing() {
  constexpr int64_t kMoment = 20;
  return current && current->page && GuiClock() - last_progress <= kMoment;
}

bool OutputWantsPriority() {
  return current && current->page && output_nesting == 0 &&
         PageBufferingMode() == PageBuffering::multiple;
}

}  // namespace rip
