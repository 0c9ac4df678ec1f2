// The page's grid tells who lies near whom. Primitives of one colour are all alike there, and few
// colours meet in one place, so that it hardly matters how many lines do.
#include "plugins/trapper/trapping/trap_places.h"

#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {
namespace {

// What makes the same traps, and where in the stacking order it lies.
struct Layer {
  // Numbered from 0 in the order the kinds first turn up among the atoms.
  uint32_t kind;
  // Indices into the viewport's atoms. The two extremes are enough: some primitive of one kind
  // lies above some of another exactly if its highest exceeds the other's lowest.
  uint32_t lowest, highest;
};

// What shows in a place.
struct Company {
  // So many are hardly ever without a trap.
  static constexpr size_t kMany = 16;

  std::array<Layer, kMany> layers;
  size_t count = 0;

  bool is_large() const { return count == kMany; }
  std::span<const Layer> all() const { return std::span(layers).first(count); }
  // A new kind is dropped once the company is full. That loses nothing, as has_trap() then says
  // yes without looking at the layers.
  void add(const Layer& more) {
    for (Layer& layer : std::span(layers).first(count)) {
      if (layer.kind != more.kind) continue;
      layer.lowest = std::min(layer.lowest, more.lowest);
      layer.highest = std::max(layer.highest, more.highest);
      return;
    }
    if (!is_large()) layers[count++] = more;
  }
};

// Sorts the primitives into kinds, gathers the kinds that show cell by cell, and asks about a trap
// only once for each ordered pair of kinds.
class Companies {
 public:
  explicit Companies(VeVp& viewport) : viewport_(viewport), grid_(veGrid(viewport)) {
    Map<std::tuple<TrapColour, bool, bool, bool>, uint32_t> kinds;
    for (VePrim* prim : viewport.atoms) {
      // Comes before the check for an object, so that each atom has an entry and looks_ keeps the
      // atoms' indices.
      Look& look = looks_.emplace_back();
      if (!prim->object) continue;
      const RipColour colour = RipColour::of(*prim);
      const bool is_text = vePrimText(*prim);
      const std::tuple key = {ask_rip<TrapColour>(callbacks().trapcb_object_color, prim->object),
                              is_text, vePrimIsRaster(*prim), vePrimIsGradient(*prim)};
      look.kind = kinds.try_emplace(key, uint32_t(kinds.size())).first->second;
      look.is_line = prim->has_object_width();
      look.is_panel = !is_text && !look.is_line && colour.hides_all();
    }
  }

  // Adds what shows in a cell, and answers with the lowest.
  int32_t add_cell(int32_t x, int32_t y, Company& company) {
    const std::span<const uint32_t> members = grid_.members(x, y);
    // From the top down, so that a panel which covers the cell ends the walk before anything below
    // it is added.
    for (size_t i = members.size(); i-- > 0 && !company.is_large();) {
      const Look& look = looks_[members[i]];
      company.add({look.kind, members[i], members[i]});
      // Only lines are so many that it pays to ask.
      if (!look.is_panel || i == 0 || !looks_[members[i - 1]].is_line) continue;
      VePrim& panel = *viewport_.atoms[members[i]];
      const GPS_box cell = grid_.box_of(x, y);
      // The clip box is compared first, and the area only if that contains the cell.
      if (veClipCPrim(panel).contains(cell) && grid_.area_of(panel).covers(cell)) {
        return panel.z_order;
      }
    }
    // Either nothing hides the bottom or the company filled up on the way. With 0, nothing counts
    // as hidden.
    return 0;
  }

  bool has_trap(const Company& company) {
    if (company.is_large()) return true;
    for (const Layer& upper : company.all()) {
      // A kind is also held against itself: with members at 3 and 9, 9 > 3 and the pair is asked
      // about.
      for (const Layer& lower : company.all()) {
        if (upper.highest > lower.lowest && have_trap(upper, lower)) return true;
      }
    }
    return false;
  }

 private:
  struct Look {
    uint32_t kind = 0;
    bool is_line = false;
    bool is_panel = false;  // nothing below it shows
  };

  bool have_trap(const Layer& upper, const Layer& lower) {
    // The pair is ordered, upper kind first. The first two primitives asked about answer for all
    // later ones of these kinds.
    const auto [known, is_new] = known_.try_emplace(std::pair(upper.kind, lower.kind));
    if (is_new) {
      VePrim &a = *viewport_.atoms[upper.highest], &b = *viewport_.atoms[lower.lowest];
      known->second = are_flat_and_picture(a, b) || VePrimsShouldSpreadAgainst(a, b, viewport_) ||
                      VePrimsShouldSpreadAgainst(b, a, viewport_);
    }
    return known->second;
  }

  // Pictures are of one kind here, though each has traps of its own.
  static bool are_flat_and_picture(const VePrim& upper, const VePrim& lower) {
    if (vePrimIsIndeterminate(upper) == vePrimIsIndeterminate(lower)) return false;
    // With the picture on top, only white below rules this out. A flat colour on top must not
    // overprint either.
    if (vePrimIsIndeterminate(upper)) return !RipColour::of(lower).is_white();
    const RipColour colour = RipColour::of(upper);
    return !colour.overprints() && !colour.is_white();
  }

  VeVp& viewport_;
  VePageGrid& grid_;
  Vec<Look> looks_;  // by stacking order
  Map<std::pair<uint32_t, uint32_t>, bool> known_;
};

}  // namespace

VeTrapPlaces::VeTrapPlaces(VeVp& viewport, double reach) : reach_(int32_t(std::ceil(reach))) {
  const VePageGrid& grid = veGrid(viewport);
  const GPS_bounds& cells = grid.bounds();
  const int32_t cells_across = grid.cells_within(reach);
  side_ = cells_across * grid.cell_side();
  // The bounds are inclusive: with xmax 9 and 4 cells across, 9 / 4 + 1 = 3 columns hold cells
  // 0-3, 4-7 and 8-9.
  columns_ = cells.xmax / cells_across + 1;
  rows_ = cells.ymax / cells_across + 1;
  Companies companies(viewport);
  Vec<Company> places(size_t(columns_) * size_t(rows_));
  lowest_shown_.assign(places.size(), INT32_MAX);
  for (int32_t y = 0; y <= cells.ymax; y++) {
    poll_host();
    for (int32_t x = 0; x <= cells.xmax; x++) {
      const size_t place = index(x / cells_across, y / cells_across);
      // A place is only as hidden as its most open cell: if one cell answers 40 and another 0, the
      // place keeps 0.
      lowest_shown_[place] =
          std::min(lowest_shown_[place], companies.add_cell(x, y, places[place]));
    }
  }
  has_trap_.resize(places.size());
  for (int32_t y = 0; y < rows_; y++) {
    poll_host();
    for (int32_t x = 0; x < columns_; x++) {
      // Two primitives may be close though a border between places parts them, so the neighbouring
      // places count too. A full one among them makes this full as well.
      Company near;
      for (int32_t v = std::max(y - 1, 0); v <= std::min(y + 1, rows_ - 1); v++) {
        for (int32_t u = std::max(x - 1, 0); u <= std::min(x + 1, columns_ - 1); u++) {
          for (const Layer& layer : places[index(u, v)].all()) near.add(layer);
        }
      }
      has_trap_[index(x, y)] = companies.has_trap(near);
    }
  }
}

GPS_shape VeTrapPlaces::pixels_in(const GPS_bounds& part) const {
  GPS_shape pixels;
  const int32_t end = column_of(part.xmax + reach_) + 1;
  for (int32_t y = part.ymin; y <= part.ymax; y++) {
    for (int32_t row = row_of(y - reach_); row <= row_of(y + reach_); row++) {
      const auto has_trap = has_trap_.begin() + ptrdiff_t(index(0, row));
      for (int32_t column = column_of(part.xmin - reach_); column < end; column++) {
        if (!has_trap[column]) continue;
        const int32_t first = column;
        while (column < end && has_trap[column]) column++;
        // A run of places is widened by the reach and cut to the part. With a side of 8 and a
        // reach of 3, columns 2 and 3 give pixels 13 to 34.
        GPS_shape_add_span(pixels, {y, std::max(first * side_ - reach_, part.xmin),
                                    std::min(column * side_ - 1 + reach_, part.xmax)});
      }
    }
  }
  // One y may look at several rows of places, whose spans can overlap.
  GPS_shape_normalise(pixels);
  return pixels;
}

}  // namespace rip::plugin::trapper
