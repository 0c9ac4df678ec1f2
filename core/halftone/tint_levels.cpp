// From colour values to the levels of a screen, and which of those a page needs.
#include "core/halftone/tint_levels.h"

#include <algorithm>

#include "core/colour/plate_mixture.h"
#include "core/geometry/bitmap_form.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/halftone/halftone_table.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/separation/colorant_set.h"

namespace rip {
namespace {

// Looked up from current_gstate at each call, so the answers below follow the page in force. In
// quantise_tints a parameter hides the name, hence the rip:: there.
const colorant_set& colorants() {
  return page_colorants(*current_gstate);
}

// Whether values become one of 256 grays first, as they do on printers of low resolution.
bool has_few_grays(const halftone_form& form) {
  if (form.maps_levels() || form.top_level() <= 2) return false;
  bool coarse = page_frame.resolution_x < 1000 && page_frame.resolution_y < 1000;
  // ImmediateRepro asks for grays at any resolution; without it both resolutions must be below
  // 1000, the top level below 256 and AccurateScreens off.
  return system_params.ImmediateRepro ||
         (coarse && form.top_level() < 256 && !system_params.AccurateScreens);
}

int screened_level(const halftone_form* form, double value) {
  if (!form) return value >= 0.5;
  // A pattern has just three levels: 0 below half a gray step, 2 above 254.5 of 255, and 1, the
  // pattern itself, for every value between.
  if (form->is_pattern()) return (value >= 0.5 / 255) + (value > 254.5 / 255);
  // Rounding twice can give another level than rounding once: with a top level of 250, 0.497
  // becomes gray 127 and then level 125, not 124.
  if (has_few_grays(*form)) value = static_cast<int>(255 * value + 0.5) / 255.0;
  return static_cast<int>(form->top_level() * value + 0.5);
}

void want_level(screen_entry& entry, uint16_t level) {
  halftone_form& form = *entry.form;
  // The two ends are left out, so levels_wanted reaches top_level() - 1 at most, the number by
  // which form_prepare_levels knows that nothing is left to do.
  if (level < 1 || level >= form.top_level()) return;
  // Marked before the check for a known level, because the form may have the level already while
  // this entry is still unmarked.
  entry.used = true;
  form.wanted.resize(form.top_level());
  if (form.wanted[level]) return;
  form.wanted[level] = true;
  ++form.levels_wanted;
}

// Null where no levels are built. A raster of many levels uses its screens all the same: they are
// what a calibration was made for, and what is sent to devices that screen for themselves.
screen_entry* entry_to_prepare(screen_record* screen, int32_t colorant) {
  if (!screen) return nullptr;
  screen->on_page = true;
  screen_entry* entry = screen->find(colorant);
  if (!colorants().contone()) return entry;
  entry->used = true;
  return nullptr;
}

}  // namespace

uint16_t max_tint_level(int32_t screen, int32_t colorant) {
  if (colorant >= kFirstPlateColorant)
    return recombine_joins_pixels ? kFullPlateByte : kFullPlateInk;
  if (colorants().contone()) return static_cast<uint16_t>(colorants().values_per_component - 1);
  const halftone_form* form = find_screen_form(screen, colorant);
  return form ? form->top_level() : 1;
}

uint16_t max_levels_of(int32_t screen, std::span<const int32_t> colorants) {
  uint16_t most = 0;
  for (int32_t colorant : colorants) most = std::max(most, max_tint_level(screen, colorant));
  return most;
}

TintClass classify_tint_level(int32_t screen, int32_t colorant, uint16_t level) {
  if (level < 1) return TintClass::full_ink;
  // Levels above the top count as paper too; with a top level of 1 nothing is a tint.
  return level < max_tint_level(screen, colorant) ? TintClass::tint : TintClass::paper;
}

void quantise_tints(int32_t screen, std::span<const int32_t> colorants,
                    std::span<const float> values, std::span<uint16_t> levels) {
  for (size_t i = 0; i < levels.size(); ++i) {
    // Keeps the level between 0 and the top; a negative value would otherwise turn into a large
    // uint16_t.
    double value = std::clamp(double(values[i]), 0.0, 1.0);
    int level = rip::colorants().contone()
                    ? static_cast<int>(max_tint_level(screen, colorants[i]) * value + 0.5)
                    : screened_level(find_screen_form(screen, colorants[i]), value);
    levels[i] = static_cast<uint16_t>(level);
  }
}

double tint_fraction(int32_t screen, int32_t colorant, uint16_t level) {
  return std::min(double(level) / max_tint_level(screen, colorant), 1.0);
}

void form_prepare_levels(int32_t screen, int32_t colorant) {
  screen_entry* entry = entry_to_prepare(find_screen(screen), colorant);
  if (!entry) return;
  uint16_t top = entry->form->top_level();
  // The form's count alone won't do: the entry must be marked as used as well.
  if (entry->used && entry->form->levels_wanted == top - 1) return;
  for (uint16_t level = 1; level < top; ++level) want_level(*entry, level);
}

void form_prepare_levels_listed(int32_t screen, int32_t colorant, std::span<const uint16_t> levels,
                                size_t stride) {
  screen_entry* entry = entry_to_prepare(find_screen(screen), colorant);
  for (size_t i = 0; entry && i < levels.size(); i += stride) want_level(*entry, levels[i]);
}

void form_prepare_color(int32_t screen, const dl_color_entry& color) {
  if (color.kind != ColorKind::colorants) return;
  screen_record* record = find_screen(screen);
  // With all_further set, a contone raster uses every entry of the screen, not only those of the
  // listed colorants.
  if (record && color.all_further && colorants().contone()) {
    for (screen_entry& entry : record->entries) entry.used = true;
  }
  for (int i = 0; i < color.listed; ++i) {
    screen_entry* entry = entry_to_prepare(record, color.colorants()[i]);
    if (entry) want_level(*entry, color.levels()[i]);
  }
}

bool screen_uses_own_form(int32_t screen) {
  const halftone_form* form = find_screen_form(screen, kDefaultColorant);
  return form && form->is_pattern();
}

bool screen_default_cell(int32_t screen, mm_pool* pool, default_cell& cell) {
  const screen_entry* entry = find_screen_entry(screen, kDefaultColorant);
  if (!entry) return raise_error(PsError::undefinedresult);
  form_ptr form = entry->form;
  screen_tile tile = entry->tile();
  const screen_cell& vectors = form->key.cell;
  // Scratch for the tile's bits, gone on return; the bitmap comes from the caller's pool and
  // outlives it.
  PoolArray<uint32_t> bricks = pool_array<uint32_t>(mm_pool_temp, tile.words());
  if (!bricks) return false;
  bitmap_form* bitmap = form_alloc(pool, int32_t(vectors.width()), int32_t(vectors.height()));
  if (!bitmap) return false;
  halftone_build_level_bitmap(*form, 1, bricks.get(), nullptr, 0);
  for (int32_t y = 0; y < bitmap->height; ++y) {
    tile_row row = tile.row(y);
    auto* words = reinterpret_cast<uint32_t*>(bitmap->row(y));
    for (int32_t x = 0; x < bitmap->width; x += 32) {
      // Clears the bits beyond the width: at width 40 the word at x = 32 is shifted by 24 and
      // keeps its top 8 bits. As x stays below the width, the shift never reaches 32.
      uint32_t inside = ~0u << std::max(x + 32 - bitmap->width, 0);
      words[x / 32] = inside & halftone_tile_word(&bricks[row.first_word], tile.position(row, x));
    }
  }
  cell = {vectors.cx, vectors.sy, vectors.sx, -vectors.cy, bitmap};
  return true;
}

}  // namespace rip
