// What happens to the media around pages and jobs.
#include "app/managers/media_rules.h"

#include <cmath>
#include <optional>
#include <string>
#include <utility>

#include "app/managers/media_config.h"
#include "app/managers/output_devices.h"
#include "app/shell/alerts.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/media_motion.h"
#include "app/shell/output/output_status.h"
#include "app/shell/rip_configuration.h"
#include "app/shell/shutdown.h"
#include "framework/integers.h"

namespace rip {
namespace {

// Decides around pages and jobs when media is fed, cut and accounted for, and when the operator
// hears of it. PreparePageMedia makes the page's device current, checks its cassette and cuts
// beforehand if the page would reach the limit; EndOfPageMedia and EndOfJobMedia then apply the
// rules for pages and jobs. FeedMedia can turn into CutMedia, which does the cutting for all of
// them. The rules come from media_config, so the right device must be current. Kept between calls
// are the page counts of the job, the last report of a wrong cassette and the menu of one device.
constexpr int32_t kWrongCassette = 0x3090, kDeletedCassette = 0x3093;
constexpr const char* kPagesReason = "Cut after a set number of pages selected.";

struct JobMedia {
  int pages = 0;
  // The page count when one last failed. If the third of three pages fails, both counts are 3 and
  // the end of the job neither feeds nor cuts; a later good page makes it 4 against 3.
  int pages_at_failure = 0;
} job;

// What the operator was last told of. Only this he has seen to when output goes on, and only if it
// goes on with that page: he may have sent others ahead, or have a job output its own instead.
struct WrongCassette {
  std::string device;
  int32_t wanted, mounted;
  bool queued;
  // All four fields must agree, so another cassette, device or state of the queue makes it a new
  // case that is reported again.
  bool operator==(const WrongCassette&) const = default;
};
std::optional<WrongCassette> reported;

// In inches along the direction of the feed: 6000 pixels with margins of 150 on both sides and no
// feeds, at 300, make 21. The sum is done in double so that large counts can't overflow, and the
// divisor is at least 1.
double page_length(const PageHeader& page, bool x_fed) {
  const double pixels = x_fed ? double(page.image_width) + page.left_margin + page.right_margin
                              : double(page.image_height) + page.top_margin + page.bottom_margin;
  const int32_t resolution = x_fed ? page.x_resolution : page.y_resolution;
  return (pixels + page.pre_page_feed + page.post_page_feed) / std::max(resolution, 1);
}

// A page that is tried again after the report finds its cassette mounted, by the operator's word.
bool mount_cassette_for(int32_t wanted, const std::optional<WrongCassette>& told) {
  const int32_t mounted = GetMountedCassette(GetCurrentDeviceName());
  const WrongCassette here = {std::string(GetCurrentDeviceName()), wanted, mounted,
                              PagesAreQueued()};
  // An empty report equals nothing, so without management being disabled a page passes here only
  // straight after its own report.
  if (media_config.disabled || told == here) {
    SelectCassette(wanted > 0 ? wanted : mounted, true);
    return true;
  }
  if (mounted > 0 && mounted != GetCurrentCassetteNumber()) SelectCassette(mounted, true);
  // Zero or less asks for no particular cassette, so whatever is mounted will do.
  if (wanted <= 0 || wanted == mounted) return true;
  reported = here;
  return false;
}

bool reaches_cut_length(double length) {
  const MediaConfig& config = media_config;
  // Counts what the cut itself will use as well. With a limit of 100, 70 exposed, a built-in cut
  // of 1 and a feed of 4 before it, a length of 25 just reaches the limit.
  return !config.disabled && config.cut_before_length &&
         GetCassette(0).exposed + length + config.built_in_cut_length + config.pre_cut_feed >=
             config.length_before_cut;
}

void report_cut(double exposed, const char* reason) {
  // With pages queued the operator gets no alert, just the line on the monitor.
  if (reason && !media_config.on_line_developer && !PagesAreQueued()) {
    alert("The media has been cut because %s\n", reason);
  }
  if (media_config.disabled) {
    reason ? gui_monitor_printf("The media has been cut because %s\n", reason)
           : gui_monitor_puts("The media has been cut.\n");
  } else if (const double shown = ToCassetteUnits(exposed); reason && PagesAreQueued()) {
    gui_monitor_printf("Media is cut after %.2f %t was exposed because %s\n", shown,
                       cassette_manager.units, reason);
  } else {
    gui_monitor_printf("Media is cut after %.2f %t was exposed\n", shown, cassette_manager.units);
  }
  if (!media_config.on_line_developer) gui_monitor_puts("Please change the output cassette.\n");
}

// ---------------------------------------------------------------- the menu

constexpr int32_t kMostOptions = 16;
// The index of an option is also its position, by which GetMediaMenuOption looks it up.
constexpr MenuOption kUsualOptions[] = {
    {0, "Advance 1 inch", MenuOption::kFeed, 1},
    {1, "Advance 3 inches", MenuOption::kFeed, 3},
    {2, "Advance 6 inches", MenuOption::kFeed, 6},
    {3, " ", MenuOption::kSeparator, 0},
    {4, "Cut media with feed", MenuOption::kFeedAndCut, 0},
    {5, "Cut media no feed", MenuOption::kCut, 0},
};

// Holds the menu of the device last asked for, so that its plug-in is not called again for each
// option.
struct {
  std::string device;
  std::vector<MenuOption> options;
  bool own = false;
} menu;

bool fetch_menu(std::string_view device) {
  DevicePlugin* plugin = select_output_device(device);
  if (!plugin) return false;
  menu = {std::string(device), {}, plugin->supports(Selector::menu_option)};
  if (!menu.own) menu.options.assign(std::begin(kUsualOptions), std::end(kUsualOptions));
  for (int32_t index = 0; menu.own && index < kMostOptions; ++index) {
    MenuOption option = {index, "", 0, 0};
    if (int result = plugin->call(Selector::menu_option, &option)) {
      fatal_exit("DEVGETMENUOPTION() -> %d\n", result);
    }
    // Ends the name even if the plug-in has filled the whole array; an empty name then marks the
    // end of its menu.
    option.name[sizeof option.name - 1] = 0;
    if (!option.name[0]) break;
    menu.options.push_back(option);
  }
  return true;
}

}  // namespace

int32_t PreparePageMedia(PageDescription& page) {
  PageHeader& header = page.header;
  // Taken out and cleared at once, so that a report serves the very next page and no other,
  // however this one ends.
  const std::optional<WrongCassette> told = std::exchange(reported, std::nullopt);
  if (!SetCurrentDevice(page.device_name)) return 0;
  const int32_t flags = GetDeviceConfig(page.device_name)->flags;
  if (flags & kDeviceHasNoCassettes) return 0;
  if (IsMissingCassette(header.media_select)) return kDeletedCassette;
  if (!mount_cassette_for(header.media_select, told)) return kWrongCassette;
  // Sheets have their cassette checked, but are neither counted nor cut here.
  if (flags & kDeviceTakesSheets) return 0;

  const bool x_fed = flags & kDeviceIsXFed;
  if (media_config.pre_page_feed > 0) {
    const int32_t resolution = x_fed ? header.x_resolution : header.y_resolution;
    // Inches become pixels: 0.5 at 1200 gives 600 both before and after the page. This has to
    // precede page_length, which adds both feeds.
    header.pre_page_feed = header.post_page_feed =
        integer_from_double<int32_t>(std::round(media_config.pre_page_feed * resolution));
  }
  // A page refused for its cassette has returned by now and is not counted.
  ++job.pages;
  // A page that is longer than the limit is no reason to cut off nothing.
  if (GetCassette(0).exposed > 0 &&
      reaches_cut_length(page_length(header, x_fed) + media_config.built_in_feed_length)) {
    CutMedia(true, "No room for next page as cut before length selected.");
  } else if (!media_config.disabled) {
    CheckMediaLow(GetCassette(0));
  }
  // Cleared after the cut that may have come just before, because the page now puts new media
  // behind it; otherwise the end of the job would skip its own cut.
  GetCassette(0).just_cut = false;
  return 0;
}

void ForgetWrongCassette() {
  reported.reset();
}

void AccountBuiltInFeed() {
  ConsumeCurrentMedia(media_config.built_in_feed_length, false);
}

void EndOfPageMedia(bool failed) {
  if (failed) {
    job.pages_at_failure = job.pages;
    return;
  }
  // Without management there are no accounts, and the cut after each page is the one rule left.
  if (media_config.disabled) {
    if (media_config.cut_after_each_page) CutMedia(true, kPagesReason);
    return;
  }
  const int32_t pages = ++GetCassette(0).pages_since_cut;
  ShellChanged(ShellChange::media);
  // The count is kept with the cassette and goes on across jobs. If the limit drops from 50 to 20
  // at 30 pages, the next page makes 31 and cuts.
  if (media_config.cut_after_pages && pages >= media_config.pages_before_cut) {
    CutMedia(true, kPagesReason);
  }
}

void EndOfJobMedia() {
  if (job.pages > job.pages_at_failure) {
    // Asked anew before each step, because the feed may itself have ended in a cut.
    auto uncut = [] { return !GetCassette(0).just_cut; };
    // If the device fails here or at the cut, the counts are not reset and go on into the next
    // job.
    if (media_config.post_job_feed > 0 && uncut() && !FeedMedia(media_config.post_job_feed)) return;
    if (media_config.cut_after_job && uncut() &&
        !CutMedia(true, "Cut after each job is selected.")) {
      return;
    }
    if (!media_config.disabled && uncut()) CheckMediaLow(GetCassette(0));
    // The accounts are not lost with the program.
    if (!media_config.disabled) SaveCassetteManager();
  }
  job = {};
}

bool CutMedia(bool with_feed, const char* reason) {
  const MediaConfig& config = media_config;
  double feed = with_feed ? config.pre_cut_feed : 0;
  // With a minimum of 20, 12 exposed and a built-in cut of 1, 7 are lacking. A cut by rule, which
  // has a reason, is then left out and still answers true; one from the menu has none and feeds
  // the 7 first.
  const double lacking =
      double{config.min_length_before_cut} - GetCassette(0).exposed - config.built_in_cut_length;
  if (config.on_line_developer && feed < lacking) {
    if (reason) {
      gui_monitor_puts("Cut not done as minimum length before cut has not been exposed.\n");
      return true;
    }
    feed = lacking;
  }
  if (!FeedOrCutCurrentDevice(true, feed)) return false;
  // Read before the cut is accounted for, so that the report tells the length that was exposed up
  // to it.
  const double exposed = GetCassette(0).exposed;
  ConsumeCurrentMedia(config.built_in_cut_length, true);
  report_cut(exposed, reason);
  return true;
}

bool FeedMedia(double length) {
  if (reaches_cut_length(length)) return CutMedia(true, "Length to cut before has been reached.");
  const double built_in = media_config.built_in_feed_length;
  // The built-in length is taken off the request and accounted for below: 3 inches with 0.5 built
  // in ask for 2.5, and 0.3 for none.
  if (!FeedOrCutCurrentDevice(false, std::max(length - built_in, 0.0))) return false;
  AccountBuiltInFeed();
  return true;
}

void CheckMediaLow(const Cassette& cassette) {
  // Starts at the shortest length, so that one warning comes, the most urgent. With 100, 50 and 20
  // set and 40 remaining, level 3 is passed over and level 2 is told. A cassette numbered below 1
  // brings none.
  for (int level = 3; level >= 1 && cassette.number >= 1; --level) {
    const float limit = media_config.warnings[level - 1];
    if (limit <= cassette.remaining) continue;
    if (PagesAreQueued()) return ShowMediaWarning(level);
    const double shown = ToCassetteUnits(limit);
    return alert("Less than %.*f %t of media in cassette.", 2, shown, cassette_manager.units);
  }
}

// Answers -1 where there is no such option, 1 for a menu of the plug-in's own and 0 for the usual
// one.
int GetMediaMenuOption(std::string_view device, MenuOption& option) {
  if (option.index < 0 || option.index >= kMostOptions) return -1;
  if (device != menu.device && !fetch_menu(device)) return -1;
  if (option.index >= std::ssize(menu.options)) return -1;
  option = menu.options[option.index];
  return menu.own;
}

void RunMediaMenuOption(std::string_view device, int32_t index) {
  MenuOption option = {index, "", 0, 0};
  if (!SetCurrentDevice(device) || GetMediaMenuOption(device, option) < 0) return;
  if (option.kind == MenuOption::kOwn) {
    if (DevicePlugin* plugin = select_output_device(device))
      plugin->call(Selector::menu_action, &option);
  } else if (option.kind == MenuOption::kFeed) {
    FeedMedia(option.value);
  } else if (option.kind == MenuOption::kFeedAndCut) {
    // The null reason marks the operator's own cut, which brings no alert and is not left out for
    // want of length.
    CutMedia(true, nullptr);
  } else if (option.kind == MenuOption::kCut &&
             confirm("About to cut without doing a feed.\nProceed ?")) {
    CutMedia(false, nullptr);
  }
}

}  // namespace rip
