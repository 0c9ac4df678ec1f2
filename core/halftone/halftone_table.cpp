// Filing screens, and letting them go.
#include "core/halftone/halftone_table.h"

#include <algorithm>
#include <tuple>

#include "core/halftone/form_store.h"
#include "core/interp/parameters/system_params.h"

namespace rip {
namespace {

// Of the entry for all other colorants. Many rulings come to the same form.
using DefaultScreen = std::pair<const halftone_form*, double>;

// `by_default` is an index into `screens`: a number is entered in both by screen_file and taken
// out of both by delete_screen.
struct Table {
  std::map<int32_t, screen_record> screens;
  std::multimap<DefaultScreen, int32_t> by_default;  // with the ruling that was asked for
  // Target, source and colorant lead to the number of the merged screen.
  std::map<std::tuple<int32_t, int32_t, int32_t>, int32_t> merges;  // of this page
  int32_t last_number = 0;
  // Calls of halftone_use_begin that are still open. Above 0 the page reset does nothing.
  int32_t uses = 0;
};

Table table;

constexpr std::string_view kLights[] = {"Red", "Green", "Blue", "Gray"};
constexpr std::string_view kInks[] = {"Cyan", "Magenta", "Yellow", "Black"};

// `used` and `uncalibrated` are left out, since they change while a screen is in the table and
// don't tell one screen from another.
bool entries_equal(const screen_entry& a, const screen_entry& b) {
  return static_cast<const made_screen&>(a) == b && a.colorant == b.colorant &&
         a.colorant_name == b.colorant_name && a.phase == b.phase;
}

// Every screen needs a default entry, since the result of find is used here without a check for
// null.
DefaultScreen default_of(const screen_record& screen) {
  const screen_entry* entry = screen.find(kDefaultColorant);
  return {entry->form.get(), entry->description.frequency};
}

// The index goes first, because its key is worked out from the record. Several screens can share a
// key, so only the pair with this number is erased and not the whole range.
void delete_screen(int32_t number) {
  auto [first, end] = table.by_default.equal_range(default_of(table.screens.at(number)));
  table.by_default.erase(
      std::find_if(first, end, [&](const auto& one) { return one.second == number; }));
  table.screens.erase(number);
}

// Counts from 1 to INT32_MAX and then starts at 1 again, so 0 is never given out. Numbers still in
// the table are skipped.
int32_t next_number() {
  do {
    table.last_number = table.last_number % INT32_MAX + 1;
  } while (table.screens.contains(table.last_number));
  return table.last_number;
}

// Replaces the colorant's entry if there is one and keeps the order by colorant, on which the
// comparison in screen_file relies.
void put_entry(std::vector<screen_entry>& entries, screen_entry entry) {
  std::erase_if(entries, [&](const screen_entry& old) { return old.colorant == entry.colorant; });
  auto place = std::ranges::upper_bound(entries, entry.colorant, {}, &screen_entry::colorant);
  entries.insert(place, std::move(entry));
}

}  // namespace

const screen_entry* screen_record::find(int32_t colorant) const {
  const screen_entry* found = nullptr;
  for (const screen_entry& entry : entries) {
    // A negative colorant never matches here, so kDefaultColorant and kNoColorant both end at the
    // default entry.
    if (entry.colorant == colorant && colorant >= 0) return &entry;
    if (entry.colorant == kDefaultColorant) found = &entry;
  }
  return found;
}

std::map<int32_t, screen_record>& halftone_table() {
  return table.screens;
}

void halftone_table_init() {
  table = {};
}

// Only screens with the same default form and ruling are compared in full. A match gets one more
// user; otherwise the new record starts with one. Either way the caller owes a screen_release.
int32_t screen_file(std::vector<screen_entry> entries) {
  screen_record screen = {std::move(entries), 1};
  // The comparison below goes pair by pair, so the order must not depend on how the caller listed
  // the entries.
  std::ranges::stable_sort(screen.entries, {}, &screen_entry::colorant);
  auto [first, end] = table.by_default.equal_range(default_of(screen));
  for (; first != end; ++first) {
    screen_record& known = table.screens.at(first->second);
    if (!std::ranges::equal(known.entries, screen.entries, entries_equal)) continue;
    ++known.users;
    return first->second;
  }
  int32_t number = next_number();
  table.by_default.emplace(default_of(screen), number);
  table.screens.emplace(number, std::move(screen));
  return number;
}

void screen_retain(int32_t number) {
  if (screen_record* screen = find_screen(number)) ++screen->users;
}

void screen_release(int32_t number) {
  screen_record* screen = find_screen(number);
  // The count goes down even when the screen is on the page. Such a screen stays with 0 users
  // until halftone_cache_page_reset removes it.
  if (!screen || --screen->users > 0 || screen->on_page) return;
  // With AdobeSetHalftone, a screen without users also waits for the page reset, and screen_file
  // can still find it until then.
  if (!system_params.AdobeSetHalftone) delete_screen(number);
}

screen_record* find_screen(int32_t screen) {
  auto found = table.screens.find(screen);
  return found == table.screens.end() ? nullptr : &found->second;
}

screen_entry* find_screen_entry(int32_t screen, int32_t colorant) {
  screen_record* record = find_screen(screen);
  return record ? record->find(colorant) : nullptr;
}

halftone_form* find_screen_form(int32_t screen, int32_t colorant) {
  screen_entry* entry = find_screen_entry(screen, colorant);
  return entry ? entry->form.get() : nullptr;
}

// The colorant fills the upper half and the low 16 bits of the number the lower: screen 5 with
// colorant 2 gives 2 * 65536 + 5 = 131077. The default entry counts as colorant 32767, which keeps
// the result positive.
int32_t screen_id_of(int32_t screen, const screen_entry& entry) {
  if (entry.form->is_pattern()) return -1;
  return (entry.colorant < 0 ? 32767 : entry.colorant) << 16 | (screen & 0xffff);
}

bool runs_have_whole_colors;

int32_t screen_index_of(int32_t screen, const screen_entry& entry) {
  const int32_t id = screen_id_of(screen, entry);
  return runs_have_whole_colors && id != -1 ? screen : id;
}

void screen_note_on_page(int32_t number) {
  if (screen_record* screen = find_screen(number)) screen->on_page = true;
}

void halftone_cache_page_reset() {
  if (table.uses > 0) return;
  // The merged numbers must be forgotten before their screens go, or screen_merge would hand out
  // numbers that no longer exist.
  table.merges.clear();
  // Deleting inside the loop would invalidate its iterator, so the numbers are collected first.
  std::vector<int32_t> unused;
  for (auto& [number, screen] : table.screens) {
    // This spares a screen without users for one reset only: `on_page` is cleared below, so the
    // next reset deletes it unless another page has used it.
    bool preserved = screen.on_page && system_params.PreserveScreens;
    if (screen.users == 0 && !preserved) unused.push_back(number);
    screen.on_page = false;
    for (screen_entry& entry : screen.entries) {
      entry.used = false;
      entry.form->wanted.clear();
      entry.form->levels_wanted = 0;
    }
  }
  for (int32_t number : unused) delete_screen(number);
  // Comes last, when the deleted screens have let go of their forms.
  form_store_trim();
}

void halftone_use_begin() {
  ++table.uses;
}

void halftone_use_end() {
  --table.uses;
}

int32_t screen_merge(int32_t target, int32_t source, int32_t colorant) {
  const screen_entry* had = find_screen_entry(target, colorant);
  const screen_entry* wanted = find_screen_entry(source, colorant);
  if (!had || !wanted || colorant < 0) return 0;
  // Only what is painted counts: the same form at the same origin needs no merging, even if the
  // descriptions differ.
  if (had->form == wanted->form && had->tile().origin == wanted->tile().origin) return 0;
  // A new slot holds 0, which no screen has, so 0 means that this merge has not been made yet.
  int32_t& merged = table.merges[{target, source, colorant}];
  if (merged) return merged;
  screen_entry entry = *wanted;
  entry.colorant = colorant;
  std::vector<screen_entry> entries = find_screen(target)->entries;
  put_entry(entries, std::move(entry));
  merged = screen_file(std::move(entries));
  // The mark must come before the release. No graphics state holds the merged screen, so its users
  // may fall to 0, and without the mark it could be deleted before it is returned.
  screen_note_on_page(merged);
  screen_release(merged);
  return merged;
}

void screen_copy_for_colorant(int32_t colorant, std::string_view name, int32_t source,
                              cell_point phase) {
  std::string_view complement = complementary_colorant(name);
  for (auto& [number, screen] : table.screens) {
    // find falls back to the default entry, so the colorant is compared to see whether the screen
    // has an entry of its own for `source`.
    if (screen.find(source)->colorant != source) continue;
    // The model is the colorant's own entry, else that of its complement by name, else the
    // default.
    const screen_entry* model = screen.find(colorant);
    if (model->colorant != colorant && !complement.empty()) {
      auto found = std::ranges::find(screen.entries, complement, &screen_entry::colorant_name);
      if (found != screen.entries.end()) model = &*found;
    }
    // A copy, because put_entry erases and inserts in the vector that `model` points into. The
    // default entry's form and ruling stay as they are, so the key in `by_default` still fits.
    screen_entry entry = *model;
    entry.colorant = colorant;
    entry.colorant_name = name;
    entry.phase = phase;
    put_entry(screen.entries, std::move(entry));
  }
}

// Both name tables have the same order, so an index found in one gives the partner in the other:
// Green is 1, and so is Magenta.
std::string_view complementary_colorant(std::string_view name) {
  int index = process_index_of(name);
  if (index == 4) return {};
  return name == kLights[index] ? kInks[index] : kLights[index];
}

int process_index_of(std::string_view name) {
  int index = 0;
  while (index < 4 && name != kLights[index] && name != kInks[index]) ++index;
  return index;
}

}  // namespace rip
