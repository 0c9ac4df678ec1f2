// A screen's cell with the order in which its pixels turn from ink to paper. Screens share forms,
// and what a painter reads of one never changes.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "core/halftone/screen_cell.h"
#include "memory/mm.h"

namespace rip {

constexpr int32_t kMostTintLevels = 32767;

enum class Technique : uint16_t { none = 0, tds = 101, tms = 102, tcs = 103 };

// All that an order is made from. Where there is a name, equal keys mean equal forms.
struct form_key {
  std::string name;       // of the spot function or the halftone; may be empty
  std::string procedure;  // where only the halftone has a name: newsf's for the spot function
  screen_cell cell;
  int32_t multiplier = 1;  // a supercell has so many dots on each side
  bool accurate = false;
  bool dispersed = false;    // TPS2: dots that grow one after the other lie far apart
  bool extra_grays = false;  // of thresholds: they only give the order
  int32_t map_length = 0;    // of thresholds: the highest there can be
  int32_t levels = 1;        // the top level
  double pixels_per_level = 1;
  int32_t level_divisor = 0;  // what the step through the middle tone is short of a whole one
  Technique technique = Technique::none;
  uint32_t color_index = 0;  // of a TDS screen

  bool operator==(const form_key&) const = default;

  // Spreads the cell's pixels evenly over so many levels.
  void limit_levels(int32_t most);
};

struct turn_map;

struct halftone_form {
  form_key key;
  screen_tile tile;
  PoolArray<uint16_t> order;      // x of every pixel, the first to turn to paper first; then y
  PoolArray<uint32_t> level_map;  // of thresholds: how many pixels are at most each value
  int32_t pattern_paper = -1;     // of a pattern, whose only tint it is: its pixels of paper

  // The interpreter's notes, which no painter reads.
  std::vector<bool> wanted;  // by level: it is on the page
  int32_t levels_wanted = 0;
  bool reported = false;
  std::string file_name;                // on the os device, if it has been written or read
  std::weak_ptr<const turn_map> turns;  // while a page needs it

  size_t pixels() const { return static_cast<size_t>(key.cell.pixels()); }
  uint16_t* xs() const { return order.get(); }
  uint16_t* ys() const { return order.get() + pixels(); }
  bool is_pattern() const { return pattern_paper >= 0; }
  bool has_thresholds() const { return key.map_length > 0; }
  bool maps_levels() const { return has_thresholds() && !key.extra_grays; }
  uint16_t top_level() const { return static_cast<uint16_t>(is_pattern() ? 2 : key.levels); }

  // How many pixels of the order are paper at a level.
  size_t paper_pixels(int32_t level) const;
  // The bit of a bitmap that holds a pixel of the order.
  size_t bit_of(size_t place) const;
};

using form_ptr = std::shared_ptr<halftone_form>;

// With room for its order and map; null after VMerror.
[[nodiscard]] form_ptr halftone_form_create(const form_key& key);

// Writes the bitmap of a level, in which a set bit is ink. `neighbour` is that of another level, or
// null; it may be `bitmap` itself.
void halftone_build_level_bitmap(const halftone_form& form, int32_t level, uint32_t* bitmap,
                                 const uint32_t* neighbour, int32_t neighbour_level);

}  // namespace rip
