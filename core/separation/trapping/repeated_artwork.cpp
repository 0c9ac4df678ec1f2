/*
 * Takes an object painted with a repeating pattern apart into flat objects that lie on the page by
 * themselves, copied from tile to tile. Cell reads the pattern's cell: it splits off the ground,
 * drops marks that meet pictures or blends, and joins those that go on across a tile's edges.
 * Copies then appends the result from below to above, clipped to the painted object.
 * Cell::find_marks has to run before the marks are asked for, and if it leaves none, nothing is
 * appended. Both work on the same marks, in which Copies keeps the state that their copies share.
 */
#include "core/separation/trapping/repeated_artwork.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "core/dl/dl_pattern.h"
#include "core/dl/objects.h"
#include "core/geometry/vectors.h"
#include "core/graphics/page_frame.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {
namespace {

// Of a flat colour, as it lies in the cell.
struct Mark {
  dl_member piece;
  FillFlags rule = kFillNonzero;
  std::vector<polygon_point> polygons = {};
  // Measured along lines through the centres of the outermost pixels, so a mark of 10 by 10 pixels
  // has an area of 9 * 9 = 81 and is 4 * 9 = 36 around.
  double area = 0, around = 0;      // of these
  bool is_cut = false;              // by the cell's edge, perhaps
  // Set with the first copy of the mark, and shared by all further ones.
  const dl_state* state = nullptr;  // on the page
  double level = 0;                 // the higher lie above
};

// Wherever a cell turns out not to suit, the marks are cleared and the answer is still true; false
// is kept for errors.
class Cell {
 public:
  Cell(TrapStore& store, const dl_pattern& pattern) : store_(store), pattern_(pattern) {}

  // False after an error; there may be no marks.
  bool find_marks() {
    constexpr size_t kMost = 25'000, kMostCut = 300;  // each is compared with all others
    for (dl_member_block* block = pattern_.cell.first; block; block = block->next) {
      for (const dl_member& member : block->members()) {
        if (marks_.size() + others_.size() >= kMost) return marks_.clear(), true;
        if (!is_flat(*member.object)) {
          others_.push_back(member.bounds);
        } else if (!add(member)) {
          return false;
        }
      }
    }
    // Only the lowest mark can be the ground. With pictures or blends in the cell all marks are
    // given up, since the ground is appended above the pattern that paints them and would hide
    // them.
    if (!marks_.empty() && is_ground(marks_[0])) {
      ground_ = std::move(marks_[0]);
      marks_.erase(marks_.begin());
      if (!others_.empty()) marks_.clear();
    }
    leave_out_what_meets_others();
    if (size_t(std::ranges::count_if(marks_, &Mark::is_cut)) > kMostCut) marks_.clear();
    // The numbers are final only now that marks have been taken out. They are fractions where a
    // joined sign later goes between two others.
    for (size_t i = 0; i < marks_.size(); ++i) marks_[i].level = double(i);
    // A single mark that is worth it keeps all the others too, however thin they are.
    bool has_artwork = false;
    for (size_t i = 0; i < marks_.size() && !has_artwork; ++i) has_artwork = is_artwork(i);
    if (!has_artwork) marks_.clear();
    return join_cut_marks();
  }

  std::vector<Mark>& marks() { return marks_; }
  // One that lies below all of them, and leaves no gap to the next tile's.
  std::optional<Mark>& ground() { return ground_; }
  // These lie on several tiles, among the marks of each.
  bool has_joined_signs() const { return has_joined_signs_; }
  // Whether pictures or blends are among them, which the pattern has to paint.
  bool has_others() const { return !others_.empty(); }
  // A joined sign may reach beyond the cell. The walk over the tiles needs the larger box, or it
  // would miss tiles of which only such a sign reaches the painted object.
  pixel_box bounds() const {
    pixel_box all = pattern_.cell.bounds;
    for (const Mark& mark : marks_) all = unite(all, mark.piece.bounds);
    return all;
  }

 private:
  // A letter has to be alone in its object, because a copy moves only entry 0.
  static bool is_flat(const dl_object& object) {
    const bool is_letter =
        object.kind == DlKind::forms && static_cast<const dl_forms&>(object).count == 1;
    return (is_letter || object.kind == DlKind::fill || object.kind == DlKind::rect) &&
           !object.state->pattern;
  }

  // Many traps, as no hatching is, or lettering.
  bool is_artwork(size_t number) const {
    constexpr double kTraps = 3, kThin = 0.03, kThick = 0.3;  // of a letter's size
    const Mark& mark = marks_[number];
    float trap = 0, least = 0;
    for (const trap_zone& zone : trap_zones()) {
      const trap_param_record& record = zone.settings.record;
      trap = std::max({trap, record.trap_width, record.image_trap_width});
      least = std::max(least, std::min(trap, record.small_text_trap_width));
    }
    const pixel_box& box = mark.piece.bounds;
    // Twice the area by the length around is about the width of a stroke: 10 by 100 gives 2 * 1000
    // / 220, or 9. `traps` is the trap width in points that fits into it three times: at a
    // resolution of 720, a width of 30 pixels gives 1. The lower limit of 1 avoids a division by
    // zero for a single pixel.
    const double width = 2 * mark.area / std::max(mark.around, 1.0),
                 size = std::max(box.x2 - box.x1, box.y2 - box.y1),
                 traps = width / (kTraps * page_frame.resolution_x / 72);
    if (traps > trap) return true;
    // Thinner marks count if they have the proportions of lettering: with a size of 100 pixels,
    // strokes between 3 and 30. A cut one must also come to an end, which rules out stripes.
    return traps > least && width > kThin * size && width < kThick * size &&
           (!mark.is_cut || !parts_of(number).empty());
  }

  // There are two ways to the polygons: from the pixels that the mark leaves within its clip, or
  // from the fill's own edges. The own ones are taken only for a fill that proves to be whole; all
  // else keeps the traced ones.
  bool add(const dl_member& member) {
    const dl_object& object = *member.object;
    const dl_clip_element& clip = *object.state->clip;
    Mark& mark = marks_.emplace_back(member);
    const bool touches = touches_sides(member.bounds, clip.box);
    mark.is_cut = !clip.shapes() && touches;
    const bool is_whole_fill = object.kind == DlKind::fill && !mark.is_cut;
    if (!is_whole_fill || clip.shapes()) {
      if (!trace(object, member.bounds, mark)) return false;
      if (!is_whole_fill) {
        mark.is_cut = mark.is_cut || clip.shapes();
        return true;
      }
    }
    // A turned tile cuts only some. The others have far fewer corners of their own than pixels.
    const auto& fill = static_cast<const dl_fill&>(object);
    Mark own = {member, fill.rule};
    if (!follow(*fill.edges, clip.box, own)) return false;
    // What the box may have cut as well isn't whole, but for the tile's ground.
    mark.is_cut =
        clip.shapes() && (4 * (own.area - mark.area) > own.around || (touches && !is_ground(own)));
    if (!mark.is_cut) mark = std::move(own);
    return true;
  }

  // Without any pixels in the box the mark gets no polygons, and join_cut_marks drops it.
  bool trace(const dl_object& object, const pixel_box& box, Mark& mark) {
    const dl_object* const shape[] = {&object};
    edge_list* edges = nullptr;
    return edges_of_objects(shape, box, edges) && store_.keep(edges) &&
           (!edges || follow(*edges, box, mark));
  }

  // The mark has to be a fresh one: `around` is added to, while the polygons and the area are
  // replaced. Polygons that go the other way, as traced holes do, take away from the sum, and its
  // sign is dropped only at the end.
  static bool follow(const edge_list& edges, const pixel_box& box, Mark& mark) {
    PixelPolygons polygons;
    if (!edge_list_for_trap_walk(edges, box, polygons)) return false;
    mark.polygons.assign(polygons.begin(), polygons.end());
    double twice_area = 0;
    for_polygons(std::span(polygons), [&](std::span<const polygon_point> points) {
      polygon_point from = points.back();
      for (const polygon_point& to : points) {
        twice_area += double(from.x) * to.y - double(to.x) * from.y;
        mark.around += std::hypot(to.x - from.x, to.y - from.y);
        from = to;
      }
      return true;
    });
    mark.area = std::abs(twice_area) / 2;
    return true;
  }

  // Then it may have been cut there.
  static bool touches_sides(const pixel_box& box, const pixel_box& clip) {
    return box.x1 <= clip.x1 || box.y1 <= clip.y1 || box.x2 >= clip.x2 || box.y2 >= clip.y2;
  }

  bool is_ground(const Mark& mark) const {
    constexpr size_t kCorners = 4;
    // They go through the centres of its pixels.
    return mark.polygons.size() == kCorners &&
           mark.area + mark.around / 2 + 1 >= pattern_.lattice.area();
  }

  // The rest is painted once more, above the pattern.
  void leave_out_what_meets_others() {
    // What is left out may itself have lain over or under other marks, so its bounds join the list
    // and are compared in turn. The list grows during the loop, hence the index and the copy of
    // the entry.
    for (size_t i = 0; i < others_.size(); ++i) {
      std::erase_if(marks_, [&, other = others_[i]](const Mark& mark) {
        pixel_box both;
        const bool meets = intersect(mark.piece.bounds, other, both);
        if (meets) others_.push_back(mark.piece.bounds);
        return meets;
      });
    }
  }

  struct Part {
    size_t mark;
    int32_t column, row;  // of tiles
  };

  pixel_box place_of(const Part& part) const {
    // Rounds the whole way and not each step, so that errors don't add up: two steps of 10.4 are
    // 21 pixels, not 20.
    const ps_point way = pattern_.lattice.x_step * part.column + pattern_.lattice.y_step * part.row;
    const auto x = int32_t(std::lround(way.x)), y = int32_t(std::lround(way.y));
    const pixel_box& own = marks_[part.mark].piece.bounds;
    return {own.x1 + x, own.y1 + y, own.x2 + x, own.y2 + y};
  }

  // What a mark goes on in across the edges of its tile; none where that has no end, as of stripes.
  std::vector<Part> parts_of(size_t first) const {
    // The list grows as it is gone through, until no part has a new neighbour. Each mark is in it
    // once at most, so this ends. Marks before `first` aren't looked at, as join_cut_marks has
    // dealt with them.
    std::vector<Part> parts = {{first, 0, 0}};
    for (size_t i = 0; i < parts.size(); ++i) {
      pixel_box near = place_of(parts[i]), both;
      // One pixel wider on each side, so that parts which merely touch meet as well.
      near = {near.x1 - 1, near.y1 - 1, near.x2 + 1, near.y2 + 1};
      for (size_t mark = first; mark < marks_.size(); ++mark) {
        if (!marks_[mark].is_cut ||
            marks_[mark].piece.object->color != marks_[first].piece.object->color) {
          continue;
        }
        // The tile itself and the eight around it: 0 is column -1 and row -1, 4 the tile itself, 8
        // column 1 and row 1.
        for (int32_t tile = 0; tile < 9; ++tile) {
          const Part part = {mark, parts[i].column + tile % 3 - 1, parts[i].row + tile / 3 - 1};
          if (!intersect(place_of(part), near, both)) continue;
          const auto known = std::ranges::find(parts, mark, &Part::mark);
          if (known == parts.end()) {
            parts.push_back(part);
          } else if (known->column != part.column || known->row != part.row) {
            return {};
          }
        }
      }
    }
    return parts;
  }

  // The next tile's ground covers the pixels that both have.
  bool trim(Mark& mark) {
    // Only for tiles that lie straight, where the part that the next ground covers is a box.
    const ps_point &across = pattern_.lattice.x_step, &down = pattern_.lattice.y_step;
    if (!ground_ || across.y != 0 || down.x != 0) return true;
    const pixel_box& tile = ground_->piece.bounds;
    pixel_box box = mark.piece.bounds;
    // The last column that stays: with a ground from column 0 and a step of 10, `wide` is 9, and a
    // mark that reaches column 10 ends at 9. With a negative step the next tile lies on the other
    // side, so the other edge moves.
    const auto wide = int32_t(std::ceil(std::abs(across.x))) - 1,
               high = int32_t(std::ceil(std::abs(down.y))) - 1;
    across.x > 0 ? box.x2 = std::min(box.x2, tile.x1 + wide)
                 : box.x1 = std::max(box.x1, tile.x2 - wide);
    down.y > 0 ? box.y2 = std::min(box.y2, tile.y1 + high)
               : box.y1 = std::max(box.y1, tile.y2 - high);
    if (box == mark.piece.bounds) return true;
    Mark rest = {{mark.piece.object, box}};
    // Keeps a letter from being copied whole, which would bring back what was trimmed.
    rest.is_cut = true;
    return trace(*mark.piece.object, box, rest) && (mark = std::move(rest), true);
  }

  // Of a sign's parts each lies above some marks of its tile and below others. The whole one may
  // have no place that suits all.
  bool find_level(const std::vector<Part>& parts, double& level) const {
    // `below` is the highest level that the sign must lie above, `above` the lowest that it must
    // lie below. Marks of its own colour don't count, as their order can't be seen. If a part at 2
    // lies below a mark at 5, and a part at 7 above a mark at 3, the level 2 won't do and becomes
    // (3 + 5) / 2 = 4.
    double below = -1, above = double(marks_.size());
    pixel_box both;
    for (const Part& part : parts) {
      const dl_member& own = marks_[part.mark].piece;
      for (size_t i = 0; i < marks_.size(); ++i) {
        const Mark& other = marks_[i];
        if (other.piece.object->color == own.object->color ||
            !intersect(other.piece.bounds, own.bounds, both)) {
          continue;
        }
        i < part.mark ? below = std::max(below, other.level) : above = std::min(above, other.level);
      }
    }
    const bool stays = below < level && level < above;
    if (!stays) level = (below + above) / 2;
    return below < above;
  }

  // A seamless swatch has signs that lie across its edges. Each is one shape on the page.
  bool join_cut_marks() {
    std::vector<bool> is_done(marks_.size());
    for (size_t first = 0; first < is_done.size(); ++first) {
      if (!marks_[first].is_cut || is_done[first]) continue;
      const std::vector<Part> parts = parts_of(first);
      // None for a stripe, one for a mark that meets no other: both stay in their tile.
      if (parts.size() < 2) {
        if (!trim(marks_[first])) return false;
        continue;
      }
      double level = marks_[first].level;
      // No single level suits all of the parts, so the whole pattern is left alone.
      if (!find_level(parts, level)) return marks_.clear(), true;
      has_joined_signs_ = true;
      pixel_box box = kNoPixels;
      for (const Part& part : parts) box = unite(box, place_of(part));
      // A raster has no pixels before its first.
      const int32_t x = -box.x1, y = -box.y1;
      PixelPolygons all;
      for (const Part& part : parts) {
        const Mark& mark = marks_[part.mark];
        // Taken from the rounded place, so that the polygons land just where the bounds do; x and
        // y then move the sign's box to start at 0.
        const int32_t dx = place_of(part).x1 - mark.piece.bounds.x1 + x,
                      dy = place_of(part).y1 - mark.piece.bounds.y1 + y;
        for (const polygon_point& point : mark.polygons)
          if (!all.push({point.x + dx, point.y + dy, point.starts})) return false;
        is_done[part.mark] = true;
        marks_[part.mark].level = level;
      }
      const trap_clip clip = {{0, 0, box.x2 + x, box.y2 + y}};
      edge_list* edges = nullptr;
      // A fill of all parts, clipped by nothing but its box, is traced as pixels, which melts
      // parts that overlap or touch into one outline.
      dl_fill whole = {*marks_[first].piece.object, nullptr, kFillNonzero};
      whole.kind = DlKind::fill;
      whole.state = clip.state_like(store_, whole.state);
      if (!whole.state || !edges_around(all, clip.box, edges) || !store_.keep(edges)) return false;
      whole.edges = edges;
      Mark joined = {{marks_[first].piece.object, box}};
      joined.is_cut = true;
      joined.level = level;
      if (edges && !trace(whole, clip.box, joined)) return false;
      for (polygon_point& point : joined.polygons) point.x -= x, point.y -= y;
      // Before the joined mark is stored, since `first` is among the parts and would lose its new
      // polygons.
      for (const Part& part : parts) marks_[part.mark].polygons.clear();
      marks_[first] = std::move(joined);
    }
    std::erase_if(marks_, [](const Mark& mark) { return mark.polygons.empty(); });
    // Copies appends the marks in this order, so a joined sign has to move to where its level puts
    // it.
    std::ranges::stable_sort(marks_, {}, &Mark::level);
    return true;
  }

  TrapStore& store_;
  const dl_pattern& pattern_;
  std::vector<Mark> marks_;
  std::optional<Mark> ground_;
  std::vector<pixel_box> others_;
  bool has_joined_signs_ = false;
};

// What a pattern paints, mark by mark.
class Copies {
 public:
  Copies(TrapStore& store, const dl_member& painted, GrowingArray<dl_member, 1>& all)
      : store_(store),
        painted_(painted),
        clip_{painted.bounds, painted.object->state->clip->shapes()},
        all_(all) {}

  bool add(Cell& cell) {
    const dl_object* const shape[] = {painted_.object};
    edge_list* outline = nullptr;
    if (!edges_of_objects(shape, painted_.bounds, outline) || !store_.keep(outline)) return false;
    if (!outline) return true;
    // The pattern itself goes lowest and paints the pictures and blends; the marks that remain
    // meet none of these, so they can lie above.
    if (cell.has_others() && !all_.push(painted_)) return false;
    // One fill with the outline of the painted object stands for the ground of all tiles. It comes
    // before the outline is added to the clip, which the ground's state therefore doesn't have and
    // doesn't need.
    if (cell.ground() && !add_fill(*cell.ground(), outline)) return false;
    if (painted_.object->kind != DlKind::rect &&
        !clip_.add(store_, *outline, kFillNonzero, false)) {
      return false;
    }
    const dl_pattern& pattern = *painted_.object->state->pattern;
    const std::span<Mark> marks = cell.marks();
    // One by one, where they lie among the marks of other tiles.
    const size_t together = cell.has_joined_signs() ? 1 : marks.size();
    for (size_t first = 0; first < marks.size(); first += together) {
      TileWalk walk(pattern.lattice, cell.bounds(), painted_.bounds);
      while (walk.next_row()) {
        for (int32_t dx, dy; walk.next_tile(dx, dy);) {
          for (Mark& mark : marks.subspan(first, together))
            if (!add_moved(mark, dx, dy)) return false;
        }
      }
    }
    return true;
  }

 private:
  // In the mark's colour, or for an uncoloured pattern in that of the painted object.
  bool push(Mark& mark, dl_object& copy, const pixel_box& bounds) {
    // Made at the first copy, when the clip is as this mark needs it. If it fails it stays null,
    // and the answer below is false.
    if (!mark.state) mark.state = clip_.state_like(store_, mark.piece.object->state);
    copy.state = mark.state;
    const dl_object& painted = *painted_.object;
    if (painted.state->pattern->paint_type != PaintType::colored) {
      copy.color = painted.color;
      copy.flags = painted.flags;
    }
    return copy.state && all_.push({&copy, bounds});
  }

  bool add_fill(Mark& mark, edge_list* edges) {
    pixel_box box;
    // Nothing to paint within the bounds is no error.
    if (!edges || !edge_list_bounds(*edges, painted_.bounds, box)) return true;
    dl_fill fill = {*mark.piece.object, edges, mark.rule};
    fill.kind = DlKind::fill;
    dl_fill* const copy = store_.copy(fill);
    return copy && push(mark, *copy, box);
  }

  bool add_moved(Mark& mark, int32_t dx, int32_t dy) {
    const pixel_box& own = mark.piece.bounds;
    pixel_box box = {own.x1 + dx, own.y1 + dy, own.x2 + dx, own.y2 + dy};
    if (!intersect(box, painted_.bounds, box)) return true;
    // An uncut letter stays a letter, and only its place changes. A cut one goes by its polygons,
    // as the whole form would paint more than the tile shows.
    if (mark.piece.object->kind == DlKind::forms && !mark.is_cut) {
      auto* copy = static_cast<dl_forms*>(dl_object_alias(store_.pool(), *mark.piece.object));
      if (!copy) return false;
      copy->entries[0].x += dx;
      copy->entries[0].y += dy;
      return push(mark, *copy, box);
    }
    moved_.clear();
    for (const auto& [x, y, starts] : mark.polygons)
      if (!moved_.push({x + dx, y + dy, starts})) return false;
    edge_list* edges = nullptr;
    return edges_around(moved_, painted_.bounds, edges) && store_.keep(edges) &&
           add_fill(mark, edges);
  }

  TrapStore& store_;
  const dl_member& painted_;
  trap_clip clip_;
  GrowingArray<dl_member, 1>& all_;
  PixelPolygons moved_;
};

}  // namespace

// True with nothing appended where there is no repeating pattern, the object is inert, or the
// marks don't qualify or are too many.
bool add_repeated_artwork(TrapStore& store, const dl_member& painted,
                          GrowingArray<dl_member, 1>& all) {
  constexpr double kMostMarks = 100'000, kMostPoints = 5'000'000;
  const dl_object& object = *painted.object;
  const dl_pattern* pattern = object.state ? object.state->pattern : nullptr;
  if (!pattern || !pattern->repeats || object.trap_role == TrapRole::inert) return true;
  Cell cell(store, *pattern);
  if (!cell.find_marks()) return false;
  if (cell.marks().empty()) return true;
  // About how often the cell is repeated: 1000 by 1000 pixels and a tile of 2,500 make 400. Then
  // 200 marks give 80,000 copies and pass, while 300 give 120,000 and don't.
  const double tiles = pixels_in(painted.bounds) / pattern->lattice.area();
  size_t points = 0;
  for (const Mark& mark : cell.marks())
    if (mark.piece.object->kind != DlKind::forms) points += mark.polygons.size();
  const bool is_small =
      double(cell.marks().size()) * tiles < kMostMarks && double(points) * tiles < kMostPoints;
  return !is_small || Copies(store, painted, all).add(cell);
}

}  // namespace rip
