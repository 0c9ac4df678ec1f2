// Keeping converted colours.
#include "core/colour/converted_colors.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "core/dl/display_list.h"

namespace rip {
namespace {

// Remembers converted colours in a table for each chain, so that a colour painted again needs no
// conversion. Each key has one slot, and a newcomer replaces what was there. A chain joins
// with_entries when its table is made and leaves when that is dropped, which is how purge reaches
// it.
std::vector<converted_colors*> with_entries;

}  // namespace

size_t converted_colors::place_of(const Key& key) {
  uint32_t hash = 0;
  for (float value : key.values) hash = hash * 0x9e3779b1u + std::bit_cast<uint32_t>(value);
  hash *= 0x9e3779b1u;
  // The top 8 bits give 0 to 255, so this shift has to change along with kEntries.
  return hash >> 24;
}

bool converted_colors::find(const Key& key) {
  if (!entries_ || page_ != dl_page.generation) return false;
  const Entry& entry = entries_[place_of(key)];
  if (!entry.color.entry || !(entry.key == key)) return false;
  ++hits_;
  dl_color_cursor_copy(current_dl_color, entry.color);
  return true;
}

void converted_colors::keep(const Key& key) {
  if (!entries_) {
    LowMemoryMode quiet(kNoVMerror);
    entries_ = pool_array<Entry>(mm_pool_color, kEntries);
    if (!entries_) return;
    with_entries.push_back(this);
  } else if (page_ != dl_page.generation) {
    // The colours have gone with their page.
    std::fill_n(entries_.get(), kEntries, Entry{});
  }
  page_ = dl_page.generation;
  Entry& entry = entries_[place_of(key)];
  ++kept_;
  entry.key = key;
  dl_color_cursor_copy(entry.color, current_dl_color);
}

void converted_colors::drop() {
  // Colours of an earlier page went with it, so only those of the current page are released.
  for (size_t i = 0; page_ == dl_page.generation && i < kEntries; ++i) {
    dl_color_release(entries_[i].color);
  }
  entries_.reset();
  hits_ = kept_ = 0;
}

converted_colors::~converted_colors() {
  if (!entries_) return;
  drop();
  std::erase(with_entries, this);
}

void converted_colors::init() {
  with_entries.clear();
}

bool converted_colors::purge(bool all) {
  constexpr uint32_t kWorthwhile = 5;  // hits for each colour that was kept
  return std::erase_if(with_entries, [all](converted_colors* colors) {
           // With 10 colours kept, 50 hits save the table; 49 give 9 and don't.
           if (!all && colors->hits_ / kWorthwhile >= colors->kept_) return false;
           colors->drop();
           return true;
         }) > 0;
}

}  // namespace rip
