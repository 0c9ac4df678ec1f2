// Sorting primitives into cells, by their outlines and not by their boxes.
#include "plugins/trapper/primitives/page_grid.h"

#include <ranges>

#include "plugins/trapper/graphics/scan.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/crop.h"
#include "plugins/trapper/primitives/crowding.h"
#include "plugins/trapper/primitives/pathtext.h"
#include "plugins/trapper/primitives/rip_queries.h"

namespace rip::plugin::trapper {
namespace {

// Scan conversion tells the cells of an outline to this part of one.
constexpr double kDoubt = 1.0 / 16;

// Whole pixels of the program. There are as many cells as the outlines have points: enough to tell
// them apart, and no more work than they are.
int32_t cell_side(std::span<VePrim* const> prims, const GPS_box& page) {
  size_t points = 0;
  // Glyphs are small, and one cell is enough for each.
  for (VePrim* prim : prims) points += prim->path ? prim->path->segments().size() : 1;
  // For 4800 points on a page of 600 by 800 units, a cell gets 100 square units and is 10 units
  // wide; with pixels of 0.25 units that is 40 pixels. The lower limit on the count also keeps an
  // empty page from dividing by zero.
  const double cells = double(std::clamp<size_t>(points, 64, 1 << 16));
  const double size = std::sqrt(page.width() * page.height() / cells);
  return int32_t(std::clamp(std::ceil(size / rip_pixel()), 16.0, 2048.0));
}

Vec<std::optional<float>> least_overprints(std::span<VePrim* const> prims) {
  Vec<std::optional<float>> least;
  least.resize(size_t(separation_count()));
  TrapColour last = 0;
  for (VePrim* prim : prims) {
    if (!prim->object) continue;
    const auto handle = ask_rip<TrapColour>(callbacks().trapcb_object_color, prim->object);
    const RipColour colour(handle);
    // A run of primitives with one colour is looked at once. The exchange stands first, so that
    // the handle is remembered even when its colour doesn't overprint.
    if (std::exchange(last, handle) == handle || !colour.overprints()) continue;
    for (int32_t i = 0; i < separation_count(); i++) {
      const std::optional<float> tint = colour.value(i);
      std::optional<float>& known = least[size_t(i)];
      if (tint) known = std::min(*tint, known.value_or(*tint));
    }
  }
  return least;
}

}  // namespace

VePageGrid::VePageGrid(std::span<VePrim* const> prims, const GPS_box& page)
    : prims_(prims), page_(page), cell_side_(trapper::cell_side(prims, page)) {
  const double size = cell_side_ * rip_pixel();
  // Shapes that abut do so between pixels, and no side of a cell must come between them there.
  const double off_pixels = rip_pixel() / 2;
  to_cells_ = GPStranslatematrix({off_pixels - page.x0, off_pixels - page.y0}) *
              GPSscalematrix(1 / size, 1 / size);
  bounds_ = GPS_bounds::of(GPS_transform_box(to_cells_, page));
  cells_.resize(size_t(bounds_.xmax + 1) * size_t(bounds_.ymax + 1));
  found_in_.resize(prims.size());
  areas_.resize(prims.size());
  // Taken from the bottom up, so that the numbers in each cell ascend: ground_of searches them by
  // halves and top_of reads them backwards. A number must also be the primitive's index in prims_.
  for (VePrim* prim : prims) {
    if (!prim->object) continue;
    for (const GPS_span& span : cells_of(*prim).spans) {
      poll_host();
      for (int32_t x = span.first; x <= span.last; x++)
        cell(x, span.y).push_back(uint32_t(prim->z_order));
    }
  }
  is_crowded_ = veIsCrowded(prims, cells_, size);
  least_overprinted_ = least_overprints(prims);
}

GPS_shape VePageGrid::cells_of(VePrim& prim) const {
  const GPS_box box = GPS_transform_box(to_cells_, veClipCPrim(prim)).grown(kDoubt);
  const GPS_bounds own = GPS_bounds::of(box);
  GPS_shape cells;
  GPS_span_target target(
      cells, {std::max(own.xmin, 0), std::max(own.ymin, 0), std::min(own.xmax, bounds_.xmax),
              std::min(own.ymax, bounds_.ymax)});
  // In so few cells the outline would tell no more.
  if (box.width() <= 2 && box.height() <= 2) {
    for (int32_t y = own.ymin; y <= own.ymax; y++) target.add({y, own.xmin, own.xmax});
    return cells;
  }
  PathRef path = VeGetPrimPath({&prim}).path;
  // The change to cell units must not reach a path that the primitive still uses.
  path.make_private().transform(to_cells_);
  GPS_fill_path_shape(target, path, prim.rule, kDoubt);
  return cells;
}

Vec<VePrim*> VePageGrid::images_near(VePrim& prim) {
  // Made at the first call and kept. There is at least one cell, so an empty list means that it
  // has not been made. Copying in order keeps the numbers ascending.
  if (images_.empty()) {
    images_.resize(cells_.size());
    for (size_t i = 0; i < cells_.size(); i++) {
      std::ranges::copy_if(cells_[i], std::back_inserter(images_[i]),
                           [&](uint32_t number) { return vePrimIsIndeterminate(*prims_[number]); });
    }
  }
  return in(cells_of(prim), veClipCPrim(prim), images_);
}

Vec<VePrim*> VePageGrid::near(VePrim& prim) {
  return in(cells_of(prim), veClipCPrim(prim), cells_);
}

Vec<VePrim*> VePageGrid::near(const PathRef& path, double reach) {
  GPS_shape cells;
  GPS_span_target target(cells, bounds_);
  // In cells: with cells of 10 units, a reach of 2 becomes 0.2 + 0.0625.
  const double aside = reach * to_cells_.a + kDoubt;
  const GPS_box box = GPS_transform_box(to_cells_, path->box()).grown(aside);
  // When the box covers no more cells than the path has segments, it is marked whole instead of
  // piece by piece: 5 by 4 cells against 30 segments, say.
  if (box.width() * box.height() <= double(path->segments().size())) {
    GPS_quad_render(target, box.corners());
    return in(cells, path->box().grown(reach), cells_);
  }
  for (GPS_path_walk walk(*path); const GPS_pathelement* piece = walk.next();) {
    if (piece->kind == SegmentKind::moveto) continue;
    const GPS_point from = GPS_transform(to_cells_, piece->from);
    const GPS_point to = GPS_transform(to_cells_, piece->to);
    const double whole = length(to - from);
    // A piece of no length has no direction; any will do, and the point becomes a square.
    const GPS_point ahead = whole > 0 ? (to - from) * (aside / whole) : GPS_point{aside, 0};
    // The piece is lengthened by `aside` at both ends and widened by it on both sides. From (0, 0)
    // to (4, 0) with 0.25, it spans -0.25 to 4.25 by -0.25 to 0.25.
    const GPS_point side = turned_left(ahead), start = from - ahead, end = to + ahead;
    GPS_quad_render(target, {start + side, end + side, end - side, start - side});
  }
  return in(cells, path->box().grown(reach), cells_);
}

int32_t VePageGrid::cells_within(double reach) const {
  // With cells of 16 pixels only 15 count, since an outline may be sorted 1/16 of a cell off. A
  // reach of 30 gives 32 / 15, so 3 cells.
  return int32_t(std::ceil((reach + 2) / (cell_side_ * (1 - kDoubt))));
}

GPS_box VePageGrid::box_of(int32_t x, int32_t y) const {
  const GPS_box cell = {double(x), double(y), x + 1.0, y + 1.0};
  return GPS_transform_box(*GPS_matrix_invert(to_cells_), cell.grown(kDoubt)).grown(rip_pixel());
}

// Charts may have thousands of dots in a cell. The steps of a blend would be in all of its parts.
const Vec<uint32_t>& VePageGrid::members_at(GPS_point p) {
  constexpr size_t kMany = 64, kFew = 4, kMostParts = 8;
  const auto within = [](double v, int32_t last) {
    return int32_t(std::clamp(std::floor(v), 0.0, double(last)));
  };
  const GPS_point place = GPS_transform(to_cells_, p);
  const int32_t x = within(place.x, bounds_.xmax), y = within(place.y, bounds_.ymax);
  const Vec<uint32_t>& members = cell(x, y);
  if (members.size() < kMany) return members;
  // 64 members give 16 parts, 4 by 4, or about 4 members for a part if each lies in one.
  const auto side = int32_t(std::sqrt(double(members.size() / kFew)));
  const auto part_at = [&](double v, int32_t first) {
    // In cell 7 with 4 parts a side, 7.6 falls in part 2; what lies outside the cell goes to the
    // part at its edge.
    return within((v - first) * side, side - 1);
  };
  // The address of the cell's list is the key, so cells_ must not be resized once this has run. An
  // entry that stays empty records that the division was tried and given up.
  const auto [known, is_new] = parts_.try_emplace(&members);
  Vec<Vec<uint32_t>>& parts = known->second;
  if (is_new) {
    Vec<GPS_bounds> taken;
    size_t sum = 0;
    for (const uint32_t number : members) {
      const GPS_box box = GPS_transform_box(to_cells_, veClipCPrim(*prims_[number])).grown(kDoubt);
      const GPS_bounds& own = taken.emplace_back(GPS_bounds{
          part_at(box.x0, x), part_at(box.y0, y), part_at(box.x1, x), part_at(box.y1, y)});
      sum += size_t(own.xmax - own.xmin + 1) * size_t(own.ymax - own.ymin + 1);
    }
    // Large boxes would be copied into many parts. If 64 members take 10 parts each, 640 exceeds
    // 512 and the cell stays whole.
    if (sum <= kMostParts * members.size()) parts.resize(size_t(side * side));
    // Members go in by their order, so each part ascends as the cell does.
    for (size_t i = 0; !parts.empty() && i < members.size(); i++) {
      for (int32_t row = taken[i].ymin; row <= taken[i].ymax; row++) {
        for (int32_t column = taken[i].xmin; column <= taken[i].xmax; column++)
          parts[size_t(row * side + column)].push_back(members[i]);
      }
    }
  }
  if (parts.empty()) return members;
  return parts[size_t(part_at(place.y, y) * side + part_at(place.x, x))];
}

template <typename Accepts>
VePrim* VePageGrid::top_of(std::span<const uint32_t> members, GPS_point p, Accepts accepts) {
  for (const uint32_t number : members | std::views::reverse) {
    VePrim& prim = *prims_[number];
    if (accepts(prim) && veClipCPrim(prim).contains(GPS_box::around(p, p)) &&
        area_of(prim).contains(p) && RipColour::of(prim).hides_all()) {
      return &prim;
    }
  }
  return nullptr;
}

VePrim* VePageGrid::ground_of(const VePrim& prim, GPS_point p) {
  const Vec<uint32_t>& members = members_at(p);
  // The first member that is not below the primitive: for number 5 among 2, 5 and 9, only 2 is
  // searched. The primitive itself need not be in this cell.
  const auto above = std::ranges::lower_bound(members, uint32_t(prim.z_order));
  // Letters and lines are many, and hardly ever what others lie on.
  return top_of({members.begin(), above}, p, [](const VePrim& ground) {
    return !vePrimText(ground) && !ground.has_object_width();
  });
}

VePrim* VePageGrid::shown_at(GPS_point p) {
  return top_of(members_at(p), p, [](const VePrim&) { return true; });
}

// Glyphs are many, and made anew in no time. But who compares some of them needs several at once.
const VeArea& VePageGrid::area_of(VePrim& prim) {
  Owned<VeArea>& kept = areas_[size_t(prim.z_order)];
  if (kept) return *kept;
  if (!vePrimText(prim)) {
    kept = make_owned<VeArea>();
    kept->assign(veCutPrim({&prim}, page_).outlines);
    return *kept;
  }
  const auto known = std::ranges::find(glyphs_, &prim, &Glyph::prim);
  if (known != glyphs_.end()) return known->area;
  // The 32 slots are used in turn, so a glyph's area holds until as many others have been made;
  // after that the reference shows another glyph.
  Glyph& glyph = glyphs_[next_glyph_++ % glyphs_.size()];
  glyph.area.assign(veCutPrim({&prim}, page_).outlines);
  glyph.prim = &prim;
  return glyph.area;
}

Vec<VePrim*> VePageGrid::in(const GPS_shape& cells, const GPS_box& box,
                            const Vec<Vec<uint32_t>>& sorted) {
  // Raised first, so that the zeros in found_in_ mean not found yet.
  searches_++;
  Vec<uint32_t> found;
  for (const GPS_span& span : cells.spans) {
    poll_host();
    for (int32_t x = span.first; x <= span.last; x++) {
      for (const uint32_t number : sorted[index_of(x, span.y)]) {
        // Marked before the box is tested, so that a primitive in many cells is tested and found
        // only once in a search.
        if (std::exchange(found_in_[number], searches_) == searches_) continue;
        if (veClipCPrim(*prims_[number]).grown(2 * rip_pixel()).meets(box)) found.push_back(number);
      }
    }
  }
  // The cells gave them span by span; sorting brings back the stacking order.
  std::ranges::sort(found);
  Vec<VePrim*> prims;
  prims.reserve(found.size());
  for (const uint32_t number : found) prims.push_back(prims_[number]);
  return prims;
}

}  // namespace rip::plugin::trapper
