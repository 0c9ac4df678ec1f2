// The places of windows.
#include "framework/gui/window_positions.h"

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "framework/config/config_records.h"
#include "framework/file_system.h"
#include "framework/text_record.h"
#include "platform/clock.h"

namespace rip {
namespace {

// Keeps the placements of windows by name in one list, which is read from a file when a name is
// first looked up. Restoring copies a placement out of the list; saving one changes the list and
// marks it, and the file is written later, by an autosave or an explicit save. FxDialogPlaceWindow
// stands apart: it turns a placement into a rectangle on the screens from its arguments alone. The
// files have to be set before the first lookup, since setting them empties the list.
constexpr int64_t kAutosaveMicroseconds = 30'000'000;

struct Entry {
  char name[32] = {};
  FxPlacement placement;
};

#define PLACE(field) offsetof(Entry, placement.field)
constexpr ConfigKey kKeys[] = {{ConfigKind::text, "/Name", offsetof(Entry, name), 32},
                               {ConfigKind::integer, "/x", PLACE(rect.x)},
                               {ConfigKind::integer, "/y", PLACE(rect.y)},
                               {ConfigKind::integer, "/w", PLACE(rect.width)},
                               {ConfigKind::integer, "/h", PLACE(rect.height)},
                               {ConfigKind::integer, "/UseXY", PLACE(position_mode)},
                               {ConfigKind::integer, "/UseWH", PLACE(size_mode)},
                               {ConfigKind::integer, "/Centre", PLACE(centre)},
                               {ConfigKind::integer, "/ZoomState", PLACE(state)},
                               {ConfigKind::boolean, "/Visibility", PLACE(visible)}};
#undef PLACE
constexpr FwCfgRecordDescriptor kEntry = {"Positions", kKeys};
// The list type is a vector of Entry, so reading and writing are given the address of such a
// vector.
constexpr FwCfgSubRecord kEntries[] = {{.record = &kEntry, .list = &kCfgVector<Entry>}};
constexpr FwCfgRecordDescriptor kWindowPositions = {"WindowPositions", {}, kEntries};

struct Positions {
  FxPositionFiles files;
  std::vector<Entry> entries;
  bool loaded = false;
  bool changed = false;
  // Means something only while `changed` is set.
  int64_t next_autosave = 0;
};

// Never destroyed: windows may be closed at the program's very end.
Positions& positions() {
  static Positions* const instance = new Positions;
  return *instance;
}

void report(const fwError& error, std::string_view context) {
  // The local copy hides this function's name, so the call goes to the callback and not back here.
  if (const auto report = positions().files.report) report(error, context);
}

bool load_from(const std::string& file) {
  fwError error;
  FpFileInfo info;
  // A file that is not there is no error and is not reported.
  if (file.empty() || !FwFileGetInfo(error, file, info)) return false;
  // Reading into a separate vector leaves the list as it was when the file turns out bad.
  std::vector<Entry> entries;
  if (FwCfgRead(error, kWindowPositions, file, &entries)) {
    positions().entries = std::move(entries);
    return true;
  }
  fwError ignored;
  // Deleted so that the next start does not fail on it again. The separate error object keeps the
  // reason for the failed read for the report.
  FwFileDelete(ignored, file);
  report(error, "while loading window positions");
  return false;
}

void load_window_positions() {
  // Marked first: the report of a bad file is a window, too.
  if (std::exchange(positions().loaded, true)) return;
  if (!load_from(positions().files.own)) load_from(positions().files.factory);
}

Entry* find_entry(std::string_view name) {
  load_window_positions();
  // Cut to the 31 bytes that an entry can hold, without splitting a character, or a longer name
  // would never match its own entry. Names that agree up to there share one.
  name = name.substr(0, FwStrWholeCharacters(name, sizeof(Entry::name) - 1));
  for (Entry& entry : positions().entries) {
    if (name == entry.name) return &entry;
  }
  return nullptr;
}

// The length that two stretches have in common, or 0 when they are apart. 400 from 100 on and 300
// from 0 on share 100 to 300, which is 200.
int64_t overlap(int64_t start, int64_t length, int64_t other_start, int64_t other_length) {
  const int64_t end = std::min(start + length, other_start + other_length);
  return std::max<int64_t>(end - std::max(start, other_start), 0);
}

bool is_on_screens(FxRect rect, std::span<const FxRect> screens) {
  int64_t covered = 0;
  for (const FxRect& screen : screens) {
    // Areas are added up, so a window may straddle screens: 800 wide at x = 1600, it has 320 on a
    // screen that ends at 1920 and 480 on the next. This counts on screens that do not overlap.
    covered += overlap(rect.x, rect.width, screen.x, screen.width) *
               overlap(rect.y, rect.height, screen.y, screen.height);
  }
  return covered >= int64_t(rect.width) * rect.height;
}

FxRect centred(FxRect rect, FxRect on) {
  return {on.x + (on.width - rect.width) / 2, on.y + (on.height - rect.height) / 2, rect.width,
          rect.height};
}

FxRect sized(FxRect rect, FxRect least, FxRect most) {
  // The minimum is applied last and wins where the two limits conflict.
  rect.width = std::max(std::min(rect.width, most.width), least.width);
  rect.height = std::max(std::min(rect.height, most.height), least.height);
  return rect;
}

}  // namespace

FxRect FxDialogPlaceWindow(const FxPlacement& placement, FxRect natural, FxRect least,
                           FxRect around, std::span<const FxRect> screens) {
  constexpr FxRect kLargest = {0, 0, 32767, 32767};
  const bool has_size = placement.size_mode == FxPlacement::kAsGiven;
  FxRect rect = centred(sized(has_size ? placement.rect : natural, least, kLargest), around);
  if (placement.position_mode == FxPlacement::kAsGiven) {
    rect.x = placement.rect.x;
    rect.y = placement.rect.y;
  }
  // Without any screens given there is nothing to check against, and the rectangle stands.
  if (screens.empty() || is_on_screens(rect, screens)) return rect;
  const FxRect& desktop = screens[0];
  rect = centred(sized(rect, least, desktop), desktop);
  // A window whose least size exceeds the desktop would be centred past its edge: 1200 on 1000
  // gives x = -100. This brings the top left corner back into view.
  rect.x = std::max(rect.x, desktop.x);
  rect.y = std::max(rect.y, desktop.y);
  return rect;
}

void set_window_position_files(FxPositionFiles files) {
  // Makes the next lookup read from the new files. Unsaved changes are dropped, so save them
  // before.
  free_window_positions();
  positions().files = std::move(files);
}

void restore_window_position(FxPlacement& placement, std::string_view name) {
  // A name without an entry thus gets defaults and keeps only its visibility, whereas
  // restore_dialog_position leaves the placement untouched.
  placement = {.size_mode = FxPlacement::kAlwaysNew, .visible = placement.visible};
  restore_dialog_position(placement, name);
}

void restore_dialog_position(FxPlacement& placement, std::string_view name) {
  if (const Entry* entry = find_entry(name)) placement = entry->placement;
}

void save_window_position(const FxPlacement& placement, std::string_view name) {
  Positions& list = positions();
  // The lookup also loads the list, so a later load cannot replace what is saved here.
  Entry* entry = find_entry(name);
  if (entry && entry->placement == placement) return;
  if (!entry) {
    // Inserting moves the other entries, so pointers from earlier lookups are no longer valid.
    entry = &*list.entries.emplace(list.entries.begin());
    FwStrNCpy(entry->name, name, sizeof(entry->name));
  }
  entry->placement = placement;
  // Only the first change starts the 30 seconds; a window that keeps moving does not put off the
  // write.
  if (!list.changed)
    list.next_autosave = platform::monotonic_microseconds() + kAutosaveMicroseconds;
  list.changed = true;
}

bool save_window_positions() {
  Positions& list = positions();
  if (!list.changed) return true;
  // Writing polls, and a window may move meanwhile.
  list.changed = false;
  const std::vector<Entry> entries = list.entries;
  fwError error;
  // Without a file of its own the program keeps changes in memory only, and that counts as
  // success.
  if (list.files.own.empty() || FwCfgWrite(error, kWindowPositions, list.files.own, &entries)) {
    return true;
  }
  // Marked again before the report, so the changes are retried, but not before another 30 seconds
  // have passed.
  list.changed = true;
  list.next_autosave = platform::monotonic_microseconds() + kAutosaveMicroseconds;
  report(error, "while saving window positions");
  return false;
}

void autosave_window_positions() {
  if (positions().changed && platform::monotonic_microseconds() >= positions().next_autosave) {
    save_window_positions();
  }
}

void delete_window_positions() {
  fwError ignored;
  if (!positions().files.own.empty()) FwFileDelete(ignored, positions().files.own);
  // With the own file gone, the next lookup falls back to the factory positions.
  free_window_positions();
}

void free_window_positions() {
  positions().entries.clear();
  // Clearing `loaded` lets the next lookup read the files again, whose names are kept.
  positions().loaded = positions().changed = false;
}

}  // namespace rip
