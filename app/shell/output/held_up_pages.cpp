// Pages that wait for another try.
#include "app/shell/output/held_up_pages.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

#include "app/shell/gui_timers.h"
#include "app/shell/media_saving/open_flats.h"
#include "core/pagedev/output/page_parameters.h"

namespace rip {
namespace {

// Soon after a short trouble, and not too often for a page that never gets out.
constexpr int64_t kFirstWait = 2000, kLongestWait = 240'000;
// Somebody stands at the printer, and waits to see it go on.
constexpr int64_t kLongestWaitForPrinter = 30'000;
constexpr int64_t kNotDue = INT64_MAX;

struct HeldUp {
  int64_t next_try = kNotDue, wait = 0;
  std::string destination = {}, document = {};
  int32_t job = 0, page = 0;
  bool hastened = false;
};
// By their numbers, which grow with each page that is made.
std::map<uint32_t, HeldUp> pages;

struct BlockedWay {
  int64_t next_try = 0, wait = 0;
};
std::map<std::string, BlockedWay> blocked_ways;

// The device's settings tell the folder.
std::string destination_of(const PageDescription& page) {
  return std::string(page.device_name).append(device_settings_of(page.header));
}

HeldUp described(const PageDescription& page) {
  return {.destination = destination_of(page),
          .document = std::string(bare_job_name(page.header)),
          .job = page.header.job_number,
          .page = page.header.page_number};
}

// A correction comes behind all of the older version, whose plates would else lie among its own. A
// flat's name doesn't tell which pages are on it: any may have those of an older one.
bool comes_behind(const HeldUp& page, const HeldUp& older) {
  if (page.destination != older.destination) return false;
  if (is_flat_name(page.document)) return is_flat_name(older.document);
  return page.document == older.document && (page.job != older.job || page.page == older.page);
}

HeldUp& entry_of(uint32_t number, const PageDescription& page) {
  const auto found = pages.find(number);
  return found != pages.end() ? found->second : pages[number] = described(page);
}

}  // namespace

void ForgetHeldUpPages() {
  pages.clear();
  blocked_ways.clear();
}

void ForgetHeldUpPage(uint32_t number) {
  pages.erase(number);
}

void HoldUpPage(uint32_t number, const PageDescription& page) {
  HeldUp& held = entry_of(number, page);
  held.wait = std::clamp(2 * held.wait, kFirstWait, kLongestWait);
  held.next_try = GuiClock() + held.wait;
}

void HoldUpPageOfLastRun(uint32_t number, const PageDescription& page) {
  entry_of(number, page);
}

bool HoldUpPageBehind(uint32_t older, uint32_t number, const PageDescription& page) {
  const bool is_new = !pages.contains(number);
  HeldUp &own = entry_of(number, page), &first = pages[older];
  // That a page comes is reason enough to look once whether the trouble is over.
  if (is_new && own.page == first.page) first.next_try = 0;
  own.next_try = first.next_try;
  return is_new;
}

// A page that fails all the same has its own trouble, and would be tried behind every other.
void NoteArrivedPage(uint32_t number, const PageDescription& page) {
  pages.erase(number);
  if (pages.empty()) return;
  const std::string destination = destination_of(page);
  for (auto& [other, held] : pages) {
    if (held.destination != destination || held.next_try == kNotDue) continue;
    if (!std::exchange(held.hastened, true)) held.next_try = 0;
  }
}

bool IsForSamePlace(const PageDescription& page, const PageDescription& older) {
  return !is_flat_name(bare_job_name(page.header)) &&
         page.header.page_number == older.header.page_number &&
         comes_behind(described(page), described(older));
}

std::optional<uint32_t> HeldUpBefore(uint32_t number, const PageDescription& page) {
  const HeldUp own = described(page);
  for (const auto& [older, held] : pages) {
    if (older >= number) break;
    if (comes_behind(own, held)) return older;
  }
  return {};
}

bool AreAnyHeldUp() {
  return !pages.empty();
}

std::vector<uint32_t> TakeDuePages() {
  std::vector<uint32_t> due;
  for (auto& [number, held] : pages) {
    if (held.next_try > GuiClock()) continue;
    held.next_try = kNotDue;
    due.push_back(number);
  }
  return due;
}

void BlockWay(const std::string& way) {
  BlockedWay& blocked = blocked_ways[way];
  blocked.wait = std::clamp(2 * blocked.wait, kFirstWait, kLongestWaitForPrinter);
  blocked.next_try = GuiClock() + blocked.wait;
}

void FreeWay(const std::string& way) {
  blocked_ways.erase(way);
}

bool IsWayBlocked(const std::string& way) {
  const auto found = blocked_ways.find(way);
  return found != blocked_ways.end() && found->second.next_try > GuiClock();
}

bool IsAnyWayDue() {
  return std::ranges::any_of(blocked_ways,
                             [](const auto& one) { return !IsWayBlocked(one.first); });
}

}  // namespace rip
