// The table of searches, and its file.
#include "core/halftone/spots/search_cache.h"

#include <algorithm>
#include <cmath>
#include <deque>

#include "core/halftone/cache_file.h"

namespace rip {
namespace {

// Keeps search results in a deque, newest first, and copies the whole of it to a file at each
// insert. Finding and inserting both pass through follow, which reads the file on first use and
// empties the table once the settings differ from those it was filled under. What comes from the
// file is recomputed and compared before it may answer a search.
const std::string kFileName = "Screens/SCREENCACHESTRUCTS";
constexpr uint32_t kVersion = 4130;
// The size follows from the fields in transfer: 36 bytes up to the angle set, 64 entries of 88 and
// a last flag of 4 make 5672. A field added there changes it.
constexpr size_t kEntries = 64, kFileSize = 5672;

struct Entry {
  search_request request = {{0, 0}, 0, -90, ZeroAdjust::none, 0};  // an empty one
  found_screen screen;
};

struct Table {
  bool loaded = false;
  search_settings settings;
  std::deque<Entry> entries;  // the latest first
} table;

// The one description of the file, for both directions.
template <typename Fields>
void transfer(Fields& file, uint32_t& version, search_settings& settings,
              std::deque<Entry>& entries) {
  file(version, settings.frequency_accuracy, settings.angle_accuracy, settings.deviation,
       settings.largest_cell, settings.angle_set);
  // Makes the slots to read into, or pads a short list with empty entries on writing, so that the
  // file keeps one size.
  entries.resize(kEntries);
  for (auto& [request, screen] : entries) {
    auto sign = static_cast<int32_t>(request.zero);
    // Worked out from the sign for writing; on reading, the value from the file is dropped.
    int32_t from_request = sign < 0;
    file(request.resolution.x, request.resolution.y, request.frequency, request.angle,
         screen.frequency, screen.angle, screen.achieved_frequency, screen.achieved_angle,
         screen.deviated_frequency, screen.multiplier, from_request, sign, request.set_angles);
    request.zero = static_cast<ZeroAdjust>(sign);
  }
  int32_t within_tolerance = settings.within_tolerance;
  file(within_tolerance);
  settings.within_tolerance = within_tolerance != 0;
}

// A result can be computed again from a few of its own values, and damage shows in the others.
bool is_sound(const Entry& entry, const search_settings& settings) {
  const auto& [request, screen] = entry;
  // Written as a negation so that a NaN fails too. The empty entries that pad the file have no
  // resolution and fall out here.
  if (!(request.resolution.x > 0 && request.resolution.y > 0 && request.angle >= 0 &&
        screen.frequency > 0 && std::abs(screen.angle - request.angle) < 1e-5) ||
      screen.multiplier < 1 || screen.multiplier > 8192) {
    return false;
  }
  // With a deviation of 0.1 and a request for 60, the band is 0.25 * 60 = 15, so 45 to 75 passes.
  double band = (2 * std::abs(settings.deviation) + 0.05) * request.frequency;
  if (!(std::abs(screen.frequency - request.frequency) <= band)) return false;
  bool derived = request.zero == ZeroAdjust::from_set && screen.multiplier == 1 &&
                 screen.achieved_frequency == screen.frequency &&
                 screen.deviated_frequency == screen.frequency &&
                 screen.achieved_angle == screen.angle;
  // Compared for exact equality below, since the same inputs must give the same doubles again.
  found_screen again =
      measure_screen(request.resolution, screen.frequency, screen.angle, screen.multiplier);
  double slack = settings.angle_set > 0 ? 0 : settings.frequency_accuracy;
  bool of_the_set = screen.deviated_frequency == screen.frequency ||
                    std::abs(screen.deviated_frequency - screen.achieved_frequency) <= slack;
  return derived || (of_the_set && again.achieved_frequency == screen.achieved_frequency &&
                     again.achieved_angle == screen.achieved_angle);
}

void load() {
  // Set before anything can fail, so a missing file is tried once and not at every search.
  table.loaded = true;
  std::vector<uint8_t> bytes(kFileSize);
  CacheFile file;
  if (!file.open(kFileName)) return;
  uint32_t version = 0;
  if (file.read(bytes)) {
    FieldReader fields{bytes.data()};
    transfer(fields, version, table.settings, table.entries);
  }
  file.close();
  // A failed read leaves the version at 0, which drops all entries and deletes the file just as a
  // foreign version does.
  bool usable = version == kVersion;
  std::erase_if(table.entries,
                [&](const Entry& entry) { return !usable || !is_sound(entry, table.settings); });
  if (version != kVersion) cache_file_delete(kFileName);
}

void store() {
  FieldWriter fields;
  uint32_t version = kVersion;
  // A copy, because transfer pads the list and the table must not gain empty entries.
  std::deque<Entry> entries = table.entries;
  transfer(fields, version, table.settings, entries);
  (void)cache_file_write(kFileName, fields.bytes);
}

void follow(const search_settings& settings) {
  if (!table.loaded) load();
  // Must come after loading: entries read from a file made under other settings go here.
  if (table.settings != settings) table.entries.clear();
  table.settings = settings;
}

}  // namespace

void search_cache_init() {
  table = {};
}

std::optional<found_screen> search_cache_find(const search_settings& settings,
                                              const search_request& wanted) {
  follow(settings);
  for (const auto& [request, screen] : table.entries) {
    if (request.resolution == wanted.resolution && request.zero == wanted.zero &&
        (settings.angle_set > 0 || request.set_angles == wanted.set_angles) &&
        std::abs(request.frequency - wanted.frequency) < 1e-5 &&
        std::abs(request.angle - wanted.angle) < 1e-5) {
      return screen;
    }
  }
  return std::nullopt;
}

void search_cache_insert(const search_settings& settings, const search_request& request,
                         const found_screen& screen) {
  // The search also loads the table and brings it to these settings before anything is added.
  if (search_cache_find(settings, request)) return;
  table.entries.push_front({request, screen});
  // Age counts from insertion, as a hit does not move its entry forward.
  if (table.entries.size() > kEntries) table.entries.pop_back();
  store();
}

}  // namespace rip
