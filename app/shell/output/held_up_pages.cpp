// Pages that wait for another try.
#include "app/shell/output/held_up_pages.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "app/shell/gui_timers.h"
#include "app/shell/media_saving/open_flats.h"
#include "core/pagedev/output/page_parameters.h"

namespace rip {
namespace {

// Soon after a short trouble, and not too often for one that lasts. Somebody who has made room in
// the folder, or stands at the printer, waits to see it go on.
constexpr int64_t kFirstWait = 2000, kLongestWait = 10'000, kLongestWaitForPrinter = 30'000;
// So many pages in a row have no trouble of their own: it is the folder's.
constexpr size_t kFewestOfFolder = 3;

// A folder that has refused pages. They are tried in turn, so that thousands cost no more than one.
struct Folder {
  int64_t next_try = 0, wait = kFirstWait;
  std::set<uint32_t> refused = {};  // since it has taken one
  bool is_just_free = false;        // and the first that were held are yet to come

  bool is_blocked() const { return refused.size() >= kFewestOfFolder; }
};
std::map<std::string, Folder> folders;  // by their devices' settings

struct HeldUp {
  Folder* folder = nullptr;
  std::string document = {};
  int32_t job = 0, page = 0;
  int64_t last_turn = 0;
  bool has_failed = false;
  bool has_turn = false;  // it may go there although that is blocked
  bool follows = false;   // one that has got there
  bool has_followed = false;
  bool has_own_trouble = false;  // it has failed where others got through
};
// By their numbers, which grow with each page that is made.
std::map<uint32_t, HeldUp> pages;
int64_t turns = 0;

struct BlockedWay {
  int64_t next_try = 0, wait = 0;
};
std::map<std::string, BlockedWay> blocked_ways;

// The device's settings tell the folder.
std::string settings_of(const PageDescription& page) {
  return std::string(page.device_name).append(device_settings_of(page.header));
}

Folder* known_folder(const PageDescription& page) {
  const auto found = folders.find(settings_of(page));
  return found == folders.end() ? nullptr : &found->second;
}

HeldUp described(const PageDescription& page, Folder* folder) {
  return {.folder = folder,
          .document = std::string(bare_job_name(page.header)),
          .job = page.header.job_number,
          .page = page.header.page_number};
}

// A correction comes behind all of the older version, whose plates would else lie among its own. A
// flat's name doesn't tell which pages are on it: any may have those of an older one.
bool comes_behind(const HeldUp& page, const HeldUp& older) {
  if (page.folder != older.folder) return false;
  if (is_flat_name(page.document)) return is_flat_name(older.document);
  return page.document == older.document && (page.job != older.job || page.page == older.page);
}

HeldUp& entry_of(uint32_t number, const PageDescription& page) {
  const auto found = pages.find(number);
  if (found != pages.end()) return found->second;
  return pages[number] = described(page, &folders[settings_of(page)]);
}

void give_turn(HeldUp& page) {
  page.last_turn = ++turns;
  page.has_turn = true;
}

// To two pages for each folder that is due: the first, so that they leave in their order, and
// another, for the first may be too large. Jobs take turns at that, so that one with many pages
// which never get out holds up no other.
void give_turns() {
  std::map<std::pair<const Folder*, int32_t>, int64_t> turns_of_jobs;
  const auto is_due = [now = GuiClock()](const HeldUp& page) {
    return page.folder->next_try <= now;
  };
  for (const auto& [number, held] : pages) {
    if (!is_due(held)) continue;
    int64_t& last = turns_of_jobs[{held.folder, held.job}];
    last = std::max(last, held.last_turn);
  }
  const auto has_waited = [&](const HeldUp& page) {
    return std::tuple(turns_of_jobs[{page.folder, page.job}], -page.job, page.last_turn);
  };
  struct Next {
    HeldUp *first = nullptr, *other = nullptr;
  };
  std::map<Folder*, Next> due_folders;
  std::map<std::pair<const Folder*, std::string_view>, int32_t> oldest_jobs;
  for (auto& [number, held] : pages) {
    if (!is_due(held)) continue;
    Next& next = due_folders[held.folder];
    const int32_t oldest =
        oldest_jobs.insert({{held.folder, held.document}, held.job}).first->second;
    if (!next.first) {
      next.first = &held;
    } else if (oldest != held.job) {
      continue;  // a correction waits behind the older version
    } else if (!next.other || has_waited(held) < has_waited(*next.other)) {
      next.other = &held;
    }
  }
  for (const auto& [folder, next] : due_folders) {
    give_turn(*next.first);
    if (next.other) give_turn(*next.other);
    folder->wait = std::min(2 * folder->wait, kLongestWait);
    folder->next_try = GuiClock() + folder->wait;
  }
}

}  // namespace

void ForgetHeldUpPages() {
  pages.clear();
  folders.clear();
  blocked_ways.clear();
}

void ForgetHeldUpPage(uint32_t number) {
  pages.erase(number);
  if (pages.empty()) folders.clear();
}

void HoldUpPage(uint32_t number, const PageDescription& page) {
  HeldUp& held = entry_of(number, page);
  Folder& folder = *held.folder;
  const bool was_blocked = folder.is_blocked();
  if (!held.has_own_trouble) folder.refused.insert(number);
  held.has_own_trouble |= held.has_followed && !was_blocked;
  held.has_turn = held.follows = held.has_followed = false;
  held.has_failed = true;
  held.last_turn = ++turns;
  folder.next_try = GuiClock() + folder.wait;
}

void HoldUpPageOfLastRun(uint32_t number, const PageDescription& page) {
  entry_of(number, page);
}

bool HoldUpPageBehind(uint32_t number, const PageDescription& page) {
  const bool is_new = !pages.contains(number);
  HeldUp& held = entry_of(number, page);
  held.has_turn = held.has_followed = false;
  held.follows = held.folder->is_just_free;
  return is_new;
}

// A page that fails all the same has its own trouble, and would be tried behind every other.
void NoteArrivedPage(uint32_t number, const PageDescription& page) {
  const auto own = pages.find(number);
  const bool is_over = own != pages.end() && own->second.has_own_trouble;
  ForgetHeldUpPage(number);
  Folder* folder = known_folder(page);
  if (!folder) return;
  if (folder->is_blocked() || is_over) folder->wait = kFirstWait;
  folder->is_just_free |= folder->is_blocked();
  folder->refused.clear();
  for (auto& [other, held] : pages) {
    if (held.folder != folder) continue;
    if (is_over) held.has_own_trouble = false;
    held.follows |= !held.has_own_trouble && !held.has_followed;
  }
}

bool IsForSamePlace(const PageDescription& page, const PageDescription& older) {
  return !is_flat_name(bare_job_name(page.header)) &&
         page.header.page_number == older.header.page_number &&
         settings_of(page) == settings_of(older) &&
         comes_behind(described(page, nullptr), described(older, nullptr));
}

std::optional<uint32_t> HeldUpBefore(uint32_t number, const PageDescription& page) {
  Folder* folder = known_folder(page);
  if (!folder) return {};
  const HeldUp own = described(page, folder);
  for (const auto& [older, held] : pages) {
    if (older >= number) break;
    if (comes_behind(own, held)) return older;
  }
  return {};
}

bool AreAnyHeldUp() {
  return !pages.empty();
}

bool IsFolderBlocked(uint32_t number, const PageDescription& page) {
  const auto own = pages.find(number);
  const Folder* folder = own != pages.end() ? own->second.folder : known_folder(page);
  if (!folder) return false;
  const bool has_turn = own != pages.end() && own->second.has_turn;
  return folder->is_just_free || (folder->is_blocked() && !has_turn);
}

bool IsTriedAgain(uint32_t number) {
  const auto found = pages.find(number);
  return found != pages.end() && (found->second.has_failed || found->second.folder->is_blocked());
}

void FreeFolders() {
  for (auto& [settings, folder] : folders) folder = {};
}

std::vector<uint32_t> TakeDuePages() {
  give_turns();
  std::vector<uint32_t> due;
  for (auto& [settings, folder] : folders) folder.is_just_free = false;
  for (auto& [number, held] : pages) {
    const bool follows = std::exchange(held.follows, false);
    held.has_followed |= follows;
    if (held.has_turn || follows) due.push_back(number);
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
