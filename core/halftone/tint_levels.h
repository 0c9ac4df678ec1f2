// Tint levels: the steps that a colorant has on the raster. 0 is full ink and the top level bare
// paper, so levels grow with the light that they leave.
//
// These are the interpreter's questions, about the current page. Painters ask page_screens.h.
#pragma once

#include <cstdint>
#include <span>

namespace rip {

struct bitmap_form;
struct dl_color_entry;
struct mm_pool;

enum class TintClass {
  full_ink = 1,  // level 0
  paper = 2,     // the top level
  tint = 3,
};

// The top level of a colorant under a screen. An 8-bit raster has levels 0 to 255; a 1-bit one has
// as many as the screen makes of its cells, and 0 and 1 without a screen.
uint16_t max_tint_level(int32_t screen, int32_t colorant);
uint16_t max_levels_of(int32_t screen, std::span<const int32_t> colorants);
// Whether the levels of one of them need more than a byte.
inline bool any_deep_levels(int32_t screen, std::span<const int32_t> colorants) {
  return max_levels_of(screen, colorants) > 255;
}
TintClass classify_tint_level(int32_t screen, int32_t colorant, uint16_t level);
inline bool tint_is_extreme(int32_t screen, int32_t colorant, uint16_t level) {
  return classify_tint_level(screen, colorant, level) != TintClass::tint;
}
// Values from 0 to 1, one for each colorant, to levels.
void quantise_tints(int32_t screen, std::span<const int32_t> colorants,
                    std::span<const float> values, std::span<uint16_t> levels);
// The level as a share of the top level.
double tint_fraction(int32_t screen, int32_t colorant, uint16_t level);

// ---- what will be painted. Levels that nobody announces are painted as well, only more slowly.

// All levels of the colorant; or those of a list, of which every `stride`th counts.
void form_prepare_levels(int32_t screen, int32_t colorant);
void form_prepare_levels_listed(int32_t screen, int32_t colorant, std::span<const uint16_t> levels,
                                size_t stride);
// Those of a colour. The display list does this for every object that it takes.
void form_prepare_color(int32_t screen, const dl_color_entry& color);

// ---- screens that are patterns, as old drivers make their fills

bool screen_uses_own_form(int32_t screen);

struct default_cell {
  int32_t a, b, c, d;  // it repeats at (a, b) and at (c, d)
  // The page's pixels from (0, 0) on, as many as the box around the cell has; a set bit is ink.
  bitmap_form* bitmap;
};
// The first tint of the screen's default form, which is all that a pattern has. False after
// VMerror, and when there is no such screen.
[[nodiscard]] bool screen_default_cell(int32_t screen, mm_pool* pool, default_cell& cell);

}  // namespace rip
