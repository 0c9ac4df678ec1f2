// The life of a roam or preview: its two windows with their menus, and the reduction between them.
#include "app/shell/windows/views.h"

#include <algorithm>
#include <utility>

#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/media_saving/media_saving_start.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/page_changes.h"
#include "app/shell/output/page_files.h"
#include "app/shell/shutdown.h"
#include "app/shell/views/page_reduction.h"
#include "app/shell/windows/dials.h"
#include "app/shell/windows/roam_options.h"
#include "app/shell/windows/view_window.h"
#include "core/devices/progress_dial.h"
#include "platform/files.h"

namespace rip {
namespace {

// Keeps at most one roam or preview in the single `views` object, and while that exists output is
// held up. Opening reads the pages, then builds the options, the full window and its menu. From
// there a timer can reduce the pages slice by slice, and when it is done the reduced files open in
// a second window. Closing one window leaves the other in use; closing the last goes through
// CloseViews, which frees everything and lets output go on. PreviewPage keeps its caller waiting
// until that has happened.
constexpr int32_t kReductionPeriod = 200, kSlice = 20, kLongestWait = 20;

struct ViewWording {
  const char *status, *title, *reduced_title, *options_title, *activity;
  const char *menu, *reduce, *close;
  const char *reduced_menu, *close_reduced;
};
constexpr ViewWording kRoam = {"ROAMING...",      "Roam ",
                               "Reduced Roam ",   "Roam Options",
                               "Reduced Roam",    "R,,Roam",
                               "d,,Reduced Roam", "C,C-W,Close Roam",
                               "R,,Reduced Roam", "l,C-W,Close Reduced Roam"};
constexpr ViewWording kPreview = {"PREVIEWING",         "Preview ",
                                  "Reduced Preview ",   "Preview Options",
                                  "Reduced Preview",    "r,,Preview",
                                  "d,,Reduced Preview", "C,C-W,Close Preview",
                                  "r,,Reduced Preview", "l,C-W,Close Reduced Preview"};

// `words` must refer to kRoam or kPreview themselves and not to a copy, since its address tells
// the two kinds apart. Members are destroyed from last to first, so the reduction and the options,
// both built from the full view's pages, go before the window that owns those pages.
struct Views {
  const ViewWording& words;
  std::string folder;
  std::vector<std::string> files;
  std::unique_ptr<ViewWindow> full = {}, reduced = {};
  std::unique_ptr<RoamOptions> options = {};
  int32_t factor = 0;
  std::optional<PageReduction> reduction = {};
  ProgressDial dial = {};
  FcMenuElement *reduce_item = nullptr, *options_item = nullptr, *reduced_options_item = nullptr;
};

Views* views = nullptr;
GuiTimer* reduction_timer = nullptr;
// These outlive `views`, so the choice to see the options carries over to the next roam or
// preview.
bool options_wanted = false, preview_waits = false;

void update_menus() {
  // The item is off when the factor is below 2 and while a reduction runs, which also keeps a
  // second one from being started from the menu.
  FcMenuElementEnable(*views->reduce_item, views->factor >= 2 && !views->reduction);
  FcMenuElementCheck(*views->options_item, options_wanted);
  // reduced_options_item belongs to the reduced window's menu, so it may be used only while that
  // window exists.
  if (views->reduced) FcMenuElementCheck(*views->reduced_options_item, options_wanted);
}

// They stay in front of the full view while that is shown.
void show_options(bool wanted) {
  options_wanted = wanted;
  RoamOptions& options = *views->options;
  ViewWindow* behind = views->full->is_shown() ? views->full.get() : views->reduced.get();
  // When the window behind them changes, the options are hidden first and then shown again
  // relative to the new one.
  if (std::exchange(options.relative, behind) != behind) options.show(false);
  options.show(wanted);
  update_menus();
}

// With the keyboard, which the options would take.
void ShowFullView() {
  views->full->show(true);
  show_options(options_wanted);
  FxDialogShow(*views->full);
  ShellChanged(ShellChange::queues);
}

// Callers fetch children[0] and children[1] from the result, so the order of the first two items
// matters. window.on_close must be set before the call, because the Close item gets it here.
FcMenuElement& add_view_menu(ViewWindow& window, const char* title, const char* other_view,
                             FcMenuHandler open_other, const char* close) {
  FcMenuElement& menu = FcMenuPopupCreate(FcMenuBarCreate(window), title);
  FcMenuCommandCreate(menu, other_view, std::move(open_other));
  FcMenuCheckItemCreate(menu, "O,,Options...", [] { show_options(!options_wanted); });
  FcMenuSeparatorCreate(menu);
  FcMenuCommandCreate(menu, close, window.on_close);
  return menu;
}

std::string title_of(const char* kind, const RoamPageSet& pages) {
  const std::string job = pages.RoamGetJobTitle();
  // A title that already ends in a space gets no second one: both "Job" and "Job " become "Job (".
  return translated(kind) + job + (job.ends_with(' ') ? "(" : " (") +
         pages.RoamGetSeparationLetters() +
         translated(message_text(" %dH*%dV dpi)", pages.header().x_resolution,
                                 pages.header().y_resolution));
}

// Null after an alert.
std::unique_ptr<RoamPageSet> open_pages(const std::string& folder, const Names& files,
                                        size_t printer_buffer) {
  auto pages = std::make_unique<RoamPageSet>(folder, printer_buffer);
  const RoamError error = pages->open(files);
  if (error == RoamError::none) return pages;
  if (error == RoamError::out_of_memory) {
    alert(
        "Not enough memory to roam this many separations. Try fewer separations or more print "
        "buffer");
  } else if (error == RoamError::mismatched) {
    alert(
        "These separations may not be roamed together. Try single separations, CMYK together or "
        "RGB together");
  } else {
    alert("Error %d occured whilst trying to roam.", int32_t(error));
  }
  return nullptr;
}

// ---------------------------------------------------------------- the reduced view

void CloseReducedView() {
  // With the full view hidden this is the last window, so everything closes.
  if (!views->full->is_shown()) return CloseViews();
  views->reduced.reset();
}

// Opens the reduced counterpart of each file from the same folder. If that fails, open_pages has
// already told the operator, and the full view stays as it is.
void StartReducedView() {
  Names files;
  for (const std::string& file : views->files) files.push_back(ReducedFileName(file));
  auto pages = open_pages(views->folder, files, 0);
  if (!pages) return;
  const std::string title =
      title_of(views->words.reduced_title, *pages) + "  [1:" + std::to_string(views->factor) + "]";
  views->reduced = std::make_unique<ViewWindow>(std::move(pages), true);
  ViewWindow& window = *views->reduced;
  window.on_close = CloseReducedView;
  window.on_point = [](double x, double y) {
    // The full view may have been closed, which only hides it while a reduced one exists, so it is
    // brought back before it is centred.
    if (!views->full->is_shown()) ShowFullView();
    views->full->centre_on(x, y);
  };
  const ViewWording& words = views->words;
  FcMenuElement& menu =
      add_view_menu(window, words.reduced_menu, words.menu, ShowFullView, words.close_reduced);
  views->reduced_options_item = menu.children[1].get();
  window.show_separations(views->options->visible());
  window.open(title);
  update_menus();
}

// Steps until kSlice has passed on the clock, then returns true to be called again in the next
// period. A step is not cut short, so a slice can run a little over.
bool reduce_a_slice() {
  using State = PageReduction::State;
  const int64_t end = GuiClock() + kSlice;
  State state = State::going_on;
  while (state == State::going_on && GuiClock() < end) state = views->reduction->step();
  views->dial.show(views->reduction->done());
  if (state == State::going_on) return true;
  // `state` is a local copy, so it can still be read after StopReduction has dropped the
  // reduction.
  StopReduction();
  state == State::done ? StartReducedView() : alert("The page could not be reduced.");
  return false;
}

void StartReduction() {
  // An existing reduced view is brought forward and not made again.
  if (views->reduced) return FxDialogShow(*views->reduced);
  RoamPageSet& pages = views->full->pages();
  views->reduction.emplace(pages, views->factor);
  views->dial.open(views->words.activity, views->reduction->total());
  SetProgressTitle(pages.RoamGetJobTitle(), kReductionDial);
  StartGuiTimer(reduction_timer, periodic_timers_held, kReductionPeriod, reduce_a_slice);
  update_menus();
}

// ---------------------------------------------------------------- the full view

void CloseFullView() {
  if (!views->reduced) return CloseViews();
  // The window is hidden and not destroyed, because the reduced view's on_point still needs it to
  // show and centre.
  views->full->show(false);
  show_options(options_wanted);
  ShellChanged(ShellChange::queues);
}

void SetViewSeparations() {
  for (ViewWindow* window : {views->full.get(), views->reduced.get()}) {
    if (window) window->show_separations(views->options->visible());
  }
}

void open_views(const ViewWording& words, const std::string& folder, const Names& files) {
  if (views || files.empty()) return;
  auto pages = open_pages(folder, files, size_t(GetPrinterBufferKb()) * 1024);
  if (!pages) return;
  views = new Views{words, folder, files};
  const PageHeader& page = pages->header();
  views->factor = ChooseReductionFactor(page.image_width, page.image_height, rip_configuration);
  // The options are built on the page set itself. Moving the unique_ptr into the window below
  // doesn't move that object, but `pages` is null afterwards, so the title has to be made before
  // then.
  views->options = std::make_unique<RoamOptions>(*pages, SetViewSeparations);
  views->options->on_close = [] { show_options(false); };
  FxDialogSetTitle(*views->options, words.options_title);
  const std::string title = title_of(words.title, *pages);
  views->full = std::make_unique<ViewWindow>(std::move(pages), false);
  views->full->on_close = CloseFullView;
  FcMenuElement& menu =
      add_view_menu(*views->full, words.menu, words.reduce, StartReduction, words.close);
  views->reduce_item = menu.children[0].get();
  views->options_item = menu.children[1].get();
  views->full->open(title);
  ShowFullView();
  SetOutputStatus(StatusKind::activity, words.status);
}

// False when the job is killed meanwhile.
bool WaitForPreview() {
  auto must_wait = [] { return IsOutputActive() || views; };
  // This makes ViewsHoldUpOutput true before the waiting begins, while `views` may still be null.
  preview_waits = true;
  if (must_wait()) gui_monitor_puts("Preview Pending - Waiting for Output or Roam to complete.\n");
  ShellChanged(ShellChange::queues);
  while (must_wait() && !InterruptRequested()) WaitWithoutPolling(kLongestWait);
  preview_waits = false;
  // Asked afresh, so a job killed just as the wait ended still counts as ready.
  return !must_wait();
}

// A preview's page is gone afterwards, and its name is used again.
void delete_reduced_preview(const std::string& file) {
  // There may be no such file, so the result is ignored.
  static_cast<void>(platform::delete_file(PageBufferFolder() + ReducedFileName(file)));
}

}  // namespace

void RoamQueuedPages(const std::vector<uint32_t>& pages) {
  Names files;
  for (uint32_t page : pages) {
    FinishPageChange(page);
    files.push_back(PageBufferName(page));
  }
  StartRoam(PageBufferFolder(), files);
}

void StartRoam(const std::string& folder, const Names& files) {
  open_views(kRoam, folder, files);
}

void PreviewPage(const std::string& file) {
  if (WaitForPreview()) {
    delete_reduced_preview(file);
    open_views(kPreview, PageBufferFolder(), {file});
  }
  // If the views couldn't be opened, or the wait was given up, this loop is passed over. An
  // interrupt closes the views, which ends it.
  while (IsPreviewViewOpen()) {
    WaitWithoutPolling(kLongestWait);
    if (InterruptRequested()) CloseViews();
  }
  // Needed on the paths that never reach CloseViews, since the waiting alone has held output up.
  LetOutputGoOn();
}

void CloseViews() {
  if (!views) return;
  // The timer has to stop while `views` still exists, because its callback uses it.
  StopReduction();
  if (IsPreviewViewOpen()) delete_reduced_preview(views->files[0]);
  ClearOutputStatus(StatusKind::activity);
  // The pointer is cleared before the destructors run, so whatever they call finds no view open,
  // and LetOutputGoOn below isn't held up by this one.
  delete std::exchange(views, nullptr);
  if (!IsShuttingDown()) LetOutputGoOn();
}

// May be called with no reduction running, as CloseViews does. The timer stops before the
// reduction is reset, because reduce_a_slice steps it unchecked.
void StopReduction() {
  if (!views) return;
  StopGuiTimer(reduction_timer);
  views->reduction.reset();
  views->dial.close();
  update_menus();
}

bool IsAnyViewOpen() {
  return views;
}

bool IsRoamViewOpen() {
  return views && &views->words == &kRoam;
}

bool IsPreviewViewOpen() {
  return views && &views->words == &kPreview;
}

bool IsFullPreviewShown() {
  return IsPreviewViewOpen() && views->full->is_shown();
}

bool IsReductionRunning() {
  return views && views->reduction;
}

// The folder is compared too, so a file of the same name roamed from elsewhere doesn't count as
// the queued page.
bool IsPageInView(uint32_t page) {
  return views && views->folder == PageBufferFolder() &&
         std::ranges::count(views->files, PageBufferName(page));
}

bool ViewsHoldUpOutput() {
  return views || preview_waits;
}

void LetOutputGoOn() {
  OutputNextPage();
  if (MediaSaving* saving = GetMediaSaving()) saving->ProcessPendingFlats();
  ShellChanged(ShellChange::queues);
}

void ReportViewErrors() {
  // If both windows have failed, the || leaves the reduced one's report for the next call, so one
  // alert is shown at a time.
  if (views &&
      (views->full->take_failure() || (views->reduced && views->reduced->take_failure()))) {
    alert(
        "Error during rectangle drawing: try reducing window size, or increasing Print Buffer, "
        "and closing the window");
  }
}

}  // namespace rip
