// How many of the levels on a page get a bitmap.
#include "core/halftone/cache_sizing.h"

#include <map>
#include <utility>

#include "core/devices/monitor_output.h"
#include "core/halftone/halftone_table.h"
#include "core/halftone/screen_log.h"
#include "core/interp/parameters/system_params.h"

namespace rip {
namespace {

// Gathers the screens that a page uses, with one cache for each form they share, and then looks
// for memory for the bitmaps of their levels. Control runs from gather_screens to
// allocate_bitmaps, which lets allocate_most try smaller and smaller shares of the wanted levels
// until an attempt succeeds or the share is negligible. Caches that go over to a map of turns drop
// out of all the sums, because share_of gives 0 for them. The flag `prepared` in PageScreens keeps
// this work from being done twice, be it ahead or at the page itself.
constexpr size_t kPassingBitmaps = 4;  // of each form, for levels that nobody announced
constexpr size_t kMostBytes = size_t{96} << 20;
// Beyond that they are slower than a map of turns.
constexpr size_t kWorthBitmaps = size_t{16} << 20;
constexpr uint32_t kWithoutPressure =
    kNoVMerror | kNoWholeArena | kNoCommitLevels | kNoLastReserve | kNoReserves;
// A part of a page is painted when memory is low, and frees far more than its screens take.
constexpr uint32_t kUnderPressure = kNoVMerror | kPurgeActions | kNoLastReserve;

size_t bytes_of(const LevelCache& cache, size_t bitmaps) {
  return bitmaps * cache.form().tile.words() * sizeof(uint32_t);
}

size_t share_of(const LevelCache& cache, double share) {
  return cache.turns() ? 0 : static_cast<size_t>(cache.form().levels_wanted * share);
}

size_t bytes_of_share(const std::deque<LevelCache>& caches, double share) {
  size_t bytes = 0;
  for (const LevelCache& cache : caches) bytes += bytes_of(cache, share_of(cache, share));
  return bytes;
}

// For screens whose bitmaps would take more than their maps.
void use_turns(std::deque<LevelCache>& caches) {
  LowMemoryMode guard(kUnderPressure);
  for (LevelCache& cache : caches) {
    // A map takes an int16_t for each pixel and a bitmap one bit, so 16 levels cost as much as the
    // map: 17 wanted levels go over to turns, and 16 stay. A cache that has its map already counts
    // as 0 levels and is passed over.
    const size_t levels = share_of(cache, 1), bits_of_level = 8 * sizeof(int16_t);
    if (levels > bits_of_level && !cache.use_turns()) return;
  }
}

// All of them, or none that counts.
bool allocate_share(std::deque<LevelCache>& caches, double share) {
  return std::ranges::all_of(caches, [&](LevelCache& cache) {
    if (cache.turns()) return true;
    size_t bitmaps = share_of(cache, share);
    // With PreAllocation at 4, 100 bitmaps split into 25 lasting ones and 75 + 4 passing ones.
    // Values below 1 count as 1, which makes all the wanted ones lasting.
    double one_in = std::max(system_params.PreAllocation, 1.0f);
    auto lasting = static_cast<size_t>(static_cast<double>(bitmaps) / one_in);
    return cache.allocate(lasting, bitmaps - lasting + kPassingBitmaps);
  });
}

bool try_share(std::deque<LevelCache>& caches, double share, uint32_t mode) {
  LowMemoryMode guard(mode);
  if (allocate_share(caches, share)) return true;
  // The attempt may have failed after some caches got their bitmaps, so all are dropped before a
  // smaller share is tried.
  for (LevelCache& cache : caches) cache.drop();
  return false;
}

// The share of the wanted bitmaps that there was memory for. Other caches are given up for the
// first attempts only.
double allocate_most(std::deque<LevelCache>& caches) {
  const size_t wanted = bytes_of_share(caches, 1);
  // 192 MiB wanted gives at most a share of 0.5.
  const double most = wanted > kMostBytes ? double(kMostBytes) / double(wanted) : 1;
  double share = std::min<double>(system_params.HTCacheUpperThreshold, most);
  if (try_share(caches, share, kWithoutPressure)) return share;
  use_turns(caches);
  const bool few = bytes_of_share(caches, share) <= mm_free_estimate() / 4;
  if (few && try_share(caches, share, kUnderPressure)) return share;
  share = std::min<double>(system_params.HTCacheLowerThreshold, share);
  // Purging is allowed from the second attempt on, and each failure takes a quarter off the share:
  // from 1 it goes to 0.75, 0.5625 and so on. A result of 0 means that no attempt succeeded.
  for (uint32_t mode = kWithoutPressure; !try_share(caches, share, mode); mode |= kPurgeActions) {
    if (share < 1.0 / 256) return 0;
    share *= 0.75;
  }
  return share;
}

void allocate_bitmaps(std::deque<LevelCache>& caches) {
  const size_t room = std::min(kWorthBitmaps, mm_free_estimate() / 2);
  if (bytes_of_share(caches, 1) > room) use_turns(caches);
  const double share = allocate_most(caches);
  const size_t needed = bytes_of_share(caches, 1), available = bytes_of_share(caches, share);
  if (available == 0 || available >= needed) return;
  // One third available makes 3333, printed as 33.33%.
  auto hundredths = static_cast<int>(double(available) * 10000 / double(needed) + 0.5);
  monitor_printf(
      "****** Only %d.%02d%% of the %dKb needed for halftone screen caching was available.\n"
      "Performance may be affected.\n",
      hundredths / 100, hundredths % 100, static_cast<int>(needed / 1024));
}

void gather_screens(std::span<const int32_t> colorants, PageScreens& page) {
  std::vector<int32_t> sorted(colorants.begin(), colorants.end());
  std::ranges::sort(sorted);
  // Screens with the same form get the same cache. A deque leaves its elements in place as it
  // grows at the end, so the pointers in page.screens stay good.
  std::map<const halftone_form*, LevelCache*> caches;
  for (const auto& [number, screen] : halftone_table()) {
    if (!screen.on_page) continue;
    for (int32_t colorant : sorted) {
      const screen_entry* entry = screen.find(colorant);
      if (!entry) continue;
      LevelCache*& cache = caches[entry->form.get()];
      if (!cache) {
        cache = &page.caches.emplace_back(entry->form);
        if (entry->form->levels_wanted > 0) page.usage += screen_usage_text(*entry);
      }
      page.screens.push_back({number, colorant, entry->form->top_level(), entry->tile(), cache});
    }
  }
}

}  // namespace

bool halftone_cache_prepare_page(std::span<const int32_t> colorants, PageScreens& page) {
  if (!std::exchange(page.prepared, true)) {
    gather_screens(colorants, page);
    allocate_bitmaps(page.caches);
  }
  return report_screen_usage(page.usage);
}

bool halftone_cache_prepare_ahead(std::span<const int32_t> colorants, PageScreens& page) {
  if (page.prepared) return true;
  gather_screens(colorants, page);
  page.prepared = system_params.HTCacheUpperThreshold >= 1 &&
                  bytes_of_share(page.caches, 1) <= kMostBytes &&
                  try_share(page.caches, 1, kWithoutPressure | kPurgeActions);
  // The screens gathered for the failed attempt have to go, or halftone_cache_prepare_page would
  // add them a second time.
  if (!page.prepared) page = {};
  return page.prepared;
}

}  // namespace rip
