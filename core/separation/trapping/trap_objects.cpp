// Numbering what the page has.
#include "core/separation/trapping/trap_objects.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <tuple>
#include <utility>

#include "core/dl/colorant_marks.h"
#include "core/dl/display_list.h"
#include "core/dl/objects.h"
#include "core/geometry/edge_scan.h"
#include "core/graphics/page_frame.h"
#include "core/images/image_record.h"
#include "core/separation/trapping/engravings.h"
#include "core/separation/trapping/line_crossings.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/repeated_artwork.h"
#include "core/separation/trapping/trap_zones.h"

namespace rip {

namespace {

bool are_alike(const dl_object& before, const dl_object& object) {
  auto traits = [](const dl_object& piece) {
    return std::tuple(piece.trap_role, piece.trap_size, piece.state, piece.color);
  };
  return traits(before) == traits(object);
}

bool continues_stroke(const dl_object& before, const dl_object& object) {
  return object.trap_role == TrapRole::stroke && before.trap_stroke == object.trap_stroke &&
         are_alike(before, object) && before.kind != DlKind::group && object.kind != DlKind::group;
}

// What makes the colours of two objects the same.
auto colour_key(const dl_object& object) {
  return std::tuple(object.color, object.state ? object.state->screen : 0,
                    object.flags & kDlKnockout, object.trap_role == TrapRole::inert,
                    object.kind == DlKind::erase);
}

// Without an ink of the page it is a mark on a plate of the background, or on none.
bool paints_nothing(const trap_colour& colour) {
  return colour.overprints &&
         std::ranges::all_of(colour.tints, [](float tint) { return tint < 0; });
}

// As if there were no clip; of some kinds nobody asks that.
pixel_box whole_box_of(const dl_object& object) {
  if (object.kind == DlKind::rect) return static_cast<const dl_rect&>(object).box;
  if (object.kind == DlKind::image || object.kind == DlKind::stencil)
    return box_of_outline(static_cast<const dl_image&>(object));
  if (object.kind != DlKind::fill) return kNoPixels;
  const edge_list& edges = *static_cast<const dl_fill&>(object).edges;
  pixel_box box = edges.extents;
  if (edges.right_clipped) box.x2 = std::numeric_limits<int32_t>::max();
  return box;
}

// What begins where its clip ends, as the other page of a spread does, still has the pixels that
// both touch. Nobody sees these, but a trap for them would be many times as wide.
bool is_left_by_clip(const dl_member& piece) {
  dl_object& object = *piece.object;
  const pixel_box whole = whole_box_of(object);
  if (object.trap_role != TrapRole::shape || whole == kNoPixels) return false;
  const pixel_box& clip = object.state->clip->box;
  const auto only_touch = [](int32_t clip1, int32_t clip2, int32_t from, int32_t to) {
    return clip1 < clip2 && ((from == clip2 && to > clip2) || (to == clip1 && from < clip1));
  };
  return only_touch(clip.x1, clip.x2, whole.x1, whole.x2) ||
         only_touch(clip.y1, clip.y2, whole.y1, whole.y2);
}

// A slanted line has few columns in some rows, and its box many.
bool cut_to_edges(const dl_object& object, pixel_box& rows) {
  constexpr int32_t kNarrow = 256;
  if (object.kind != DlKind::fill || rows.x2 - rows.x1 < kNarrow) return true;
  const auto& fill = static_cast<const dl_fill&>(object);
  pixel_box found = kNoPixels;
  const bool done =
      EdgeScan(*fill.edges, fill.rule, rows).run([&](int32_t y, int32_t x1, int32_t x2) {
        found = unite(found, {x1, y, x2, y});
        return true;
      });
  rows = found;
  return done;
}

// Some rows at a time, until `has_enough`.
template <typename Add, typename HasEnough>
bool look_at_pixels(const dl_object& object, const pixel_box& box, Add&& add,
                    HasEnough&& has_enough) {
  constexpr int32_t kRows = 64;
  pixel_box rows = box;
  for (; rows.y1 <= box.y2 && !has_enough(); rows.y1 += kRows) {
    rows.y2 = std::min(rows.y1 + kRows - 1, box.y2);
    pixel_box part = rows;
    if (!cut_to_edges(object, part)) return false;
    if (part != kNoPixels && !for_runs_of_object(object, part, add)) return false;
  }
  return true;
}

// Looks for a place that is a few pixels wide and as high. The runs come row by row.
class Width {
 public:
  void add(int32_t y, int32_t x1, int32_t x2) {
    Row& row = row_at(y);
    if (row.y != y) {
      row = {y, {}};
      next_ = 0;
    }
    row.runs.push_back({x1, x2});
    const Row& above = row_at(y - kFew + 1);
    if (above.y != y - kFew + 1) return;
    while (next_ < above.runs.size() && above.runs[next_].second < x1) ++next_;
    for (size_t i = next_; i < above.runs.size() && above.runs[i].first <= x2; ++i) {
      const auto [first, last] = above.runs[i];
      found_ = found_ || std::min(last, x2) - std::max(first, x1) + 1 >= kFew;
    }
  }
  bool found() const { return found_; }

 private:
  static constexpr int32_t kFew = 4;
  struct Row {
    int32_t y = std::numeric_limits<int32_t>::min();
    std::vector<std::pair<int32_t, int32_t>> runs;
  };
  Row& row_at(int32_t y) { return rows_[size_t(uint32_t(y) % kFew)]; }

  std::array<Row, kFew> rows_;
  size_t next_ = 0;  // in the row above, the first that the next run may touch
  bool found_ = false;
};

// Of a shape that ends at a round or slanted clip that leaves nothing, or the pixels that both
// touch. A trap for these would be many times as wide.
bool is_seen_in_clip(TrapStore& store, const dl_member& piece, bool& is_seen) {
  constexpr int64_t kMuchMore = 4;
  constexpr double kFine = 5;  // pixels: a line that is as thin without the clip
  dl_object& object = *piece.object;
  const bool shows_with_any =
      object.state->pattern || (object.trap_role == TrapRole::stroke &&
                                object.trap_size * page_frame.resolution_x / 72 < kFine);
  int64_t count = 0;
  pixel_box seen = kNoPixels;
  Width width;
  const auto add = [&](int32_t y, int32_t x1, int32_t x2) {
    count += x2 - x1 + 1;
    seen = unite(seen, {x1, y, x2, y});
    width.add(y, x1, x2);
  };
  const auto is_shown = [&] { return width.found() || (count > 0 && shows_with_any); };
  if (!look_at_pixels(object, piece.bounds, add, is_shown)) return false;
  is_seen = is_shown();
  if (is_seen || count == 0) return true;
  // Fine shapes are as fine without the clip, and a clip may itself be a fine shape that is filled.
  constexpr int32_t kNear = 8;  // pixels
  const pixel_box near = {seen.x1 - kNear, seen.y1 - kNear, seen.x2 + kNear, seen.y2 + kNear};
  const auto has_much_more = [&](const dl_object& other, const pixel_box& box, bool& has) {
    int64_t pixels = 0;
    const auto is_much = [&] { return pixels > kMuchMore * count; };
    const auto add_run = [&](int32_t, int32_t x1, int32_t x2) { pixels += x2 - x1 + 1; };
    if (!look_at_pixels(other, box, add_run, is_much)) return false;
    has = is_much();
    return true;
  };
  pixel_box in_clip = kNoPixels;
  intersect(near, object.state->clip->box, in_clip);
  dl_rect filled = {object, in_clip};
  filled.kind = DlKind::rect;
  dl_object* whole = dl_object_alias(store.pool(), object);
  if (!whole || !(whole->state = trap_clip{near}.state_like(store, whole->state))) return false;
  bool is_cut = false;
  if (!has_much_more(*whole, near, is_cut) || (is_cut && !has_much_more(filled, in_clip, is_cut))) {
    return false;
  }
  is_seen = !is_cut;
  return true;
}

bool find_pixels(TrapStore& store, const trap_object& object, bool& has_pixels) {
  has_pixels = object.is_background();
  for (const dl_member& piece : object.pieces) {
    if (has_pixels) break;
    has_pixels = !piece.object->state->clip->shapes();
    if (!has_pixels && !is_seen_in_clip(store, piece, has_pixels)) return false;
  }
  return true;
}

// Typesetting programs paint rules and boxes as stencils without a gap.
bool find_box(const dl_member& piece, bool& is_box) {
  const dl_object& object = *piece.object;
  const pixel_box& box = piece.bounds;
  if (object.kind != DlKind::stencil || object.state->pattern) return true;
  return object_fills_box(object, {box.x1, box.y1, box.x2, box.y1}, is_box) &&
         (!is_box || object_fills_box(object, box, is_box));
}

bool is_photograph(const trap_object& object) {
  return object.first().kind == DlKind::image;
}

// As a panel does that lies on them. False after VMerror.
bool hides_pictures(const TrapObjects& objects, const trap_object& object, const pixel_box& box,
                    bool& hides) {
  const trap_colour* colour = objects.colour(object.colour);
  const dl_object& first = object.first();
  hides = false;
  if (!colour || colour->inert || colour->leaves_inks() || object.is_background() ||
      object.pieces.size() > 1 || (first.kind != DlKind::rect && first.kind != DlKind::fill) ||
      unite(object.box, box) != object.box) {
    return true;
  }
  return object_fills_box(first, box, hides);
}

struct PictureBelow {
  trap_object* object;
  pixel_box part;  // of its box, near the object above
};

bool leave_out_hidden(const TrapObjects& objects, const trap_object& panel,
                      std::vector<PictureBelow>& pictures) {
  const auto is_within = [&](const PictureBelow& picture) {
    return unite(panel.box, picture.part) == panel.box;
  };
  pixel_box all = kNoPixels;
  for (const PictureBelow& picture : pictures) {
    if (is_within(picture)) all = unite(all, picture.part);
  }
  bool hides = false;
  if (all != kNoPixels && !hides_pictures(objects, panel, all, hides)) return false;
  if (hides) std::erase_if(pictures, is_within);
  return true;
}

}  // namespace

pixel_box box_of_outline(const dl_image& object) {
  const image_geometry& image = object.record->geometry;
  const ps_box box =
      bbox_transform({0, 0, double(image.width), double(image.height)}, image.matrix);
  return {device_pixel(box.x1), device_pixel(box.y1), device_pixel(box.x2), device_pixel(box.y2)};
}

pixel_box reach_of_traps(const pixel_box& box, double width, const pixel_box& page) {
  auto pixels = [&](double resolution) {
    return 4 + static_cast<int32_t>(std::min<double>(std::ceil(width * resolution / 72),
                                                     std::max(page.x2, page.y2)));
  };
  const int32_t x = pixels(page_frame.resolution_x), y = pixels(page_frame.resolution_y);
  pixel_box reach = {box.x1 - x, box.y1 - y, box.x2 + x, box.y2 + y};
  intersect(reach, page, reach);
  return reach;
}

bool trap_marks::add(mm_pool* pool, const dl_member& member) {
  trap_mark* mark = pool_new<trap_mark>(pool, member, nullptr).release();
  if (!mark) return false;
  (last ? last->next : first) = mark;
  last = mark;
  return true;
}

ps_point origin_of_glyph(const dl_object& character) {
  if (character.kind != DlKind::forms) return {0, 0};
  return {double(form_of(character).x), double(form_of(character).y)};
}

bool trap_object::is_varied() const {
  return first().kind == DlKind::image || first().kind == DlKind::group ||
         (first().state && first().state->pattern);
}

InkSet trap_object::inks_present(std::span<const trap_ink> inks) {
  if (!present) {
    present = inks_that(inks.size(),
                        [&](size_t i) { return dl_object_marks(first(), inks[i].colorant); });
  }
  return *present;
}

const dl_object& sample_of(const dl_object& object) {
  const dl_pattern* pattern = object.state->pattern;
  const dl_member_list* members = object.kind == DlKind::group
                                      ? &static_cast<const dl_group&>(object).members
                                  : pattern && !pattern->repeats ? &pattern->cell
                                                                 : nullptr;
  return members && !members->empty() ? sample_of(*members->first->members()[0].object) : object;
}

bool is_around(const trap_object& object, const pixel_box& box) {
  constexpr uint32_t kMostLines = 1000;  // to be asked for thousands of boxes
  if (unite(object.box, box) != object.box) return false;
  bool has_pixels = false;
  const auto find = [&](int32_t, int32_t, int32_t) { has_pixels = true; };
  return std::ranges::all_of(object.pieces, [&](const dl_member& piece) {
    pixel_box both;
    return !intersect(piece.bounds, box, both) ||
           (piece.object->kind == DlKind::fill &&
            static_cast<const dl_fill&>(*piece.object).edges->run_count <= kMostLines &&
            for_runs_of_object(*piece.object, both, find) && !has_pixels);
  });
}

TrapObjects::TrapObjects(TrapStore& store, const colorant_set& colorants, bool negative)
    : store_(store), inks_(trap_inks_of(colorants, negative)), all_inks_(inks_.size()) {
  std::iota(all_inks_.begin(), all_inks_.end(), 0);
}

// What a picture has below a whole shape decides about its traps. Names that were converted to
// outlines are one path, but each letter may lie on something else.
bool TrapObjects::add_piece(const dl_member& member) {
  const dl_object& object = *member.object;
  pixel_box both;
  if (object.kind == DlKind::image || object.kind == DlKind::group) {
    pictured_ = unite(pictured_, member.bounds);
  }
  bool is_box = false;
  if (!find_box(member, is_box)) return false;
  if (is_box) {
    dl_rect* box = pool_new<dl_rect>(pool_, object, member.bounds).release();
    if (!box) return false;
    box->kind = DlKind::rect;
    box->trap_role = TrapRole::shape;
    return pieces_.push({box, member.bounds});
  }
  std::vector<edge_list*> shapes;
  const dl_pattern* pattern = object.state->pattern;
  if (object.kind == DlKind::fill && object.trap_role == TrapRole::shape &&
      (pattern ? !pattern->repeats : intersect(pictured_, member.bounds, both)) &&
      !shapes_of_fill(static_cast<const dl_fill&>(object), shapes)) {
    return false;
  }
  for (edge_list* edges : shapes) {
    pixel_box box;
    if (!store_.keep(edges)) return false;
    if (!edges || !edge_list_bounds(*edges, member.bounds, box)) continue;
    auto* part = static_cast<dl_fill*>(dl_object_alias(pool_, *member.object));
    if (!part || !pieces_.push({part, box})) return false;
    part->edges = edges;
  }
  return !shapes.empty() || pieces_.push(member);
}

bool TrapObjects::collect(const pixel_box& page) {
  if (!pieces_.push({dl_page.bands[0].head->object, page})) return false;
  for (dl_member_block* block = dl_page_objects().first; block; block = block->next) {
    for (const dl_member& member : block->members()) {
      const size_t before = pieces_.size();
      if (!add_repeated_artwork(store_, member, pieces_) ||
          !add_picture_parts(store_, member, inks_, pieces_, flat_parts_)) {
        return false;
      }
      if (pieces_.size() == before && !add_piece(member)) return false;
    }
  }
  if (!add_objects() || !find_underbases(objects_, inks_)) return false;
  for (trap_object& object : objects_) {
    if (object.first().trap_role == TrapRole::unseen) continue;
    if (std::ranges::all_of(object.pieces, is_left_by_clip)) continue;
    bool has_pixels;
    if (!find_pixels(store_, object, has_pixels) || !trapping_goes_on()) return false;
    if (!has_pixels) continue;
    if (!find_colour(object)) return false;
    if (object.underbase == kAllInks) continue;
    if (object.colour && paints_nothing(*colour(object.colour))) continue;
    if (!tree_.add(object.box, static_cast<uint32_t>(number_of(object)))) return false;
  }
  tree_.build();
  return settle_overprints(page);
}

// An ink that nothing on the page has can't show through. So a joined page, which leaves alone the
// inks that its job has no plate for, is trapped like any other.
bool TrapObjects::settle_overprints(const pixel_box& page) {
  std::vector<std::optional<bool>> known(inks_.size());
  const auto lacks_ink_of_page = [&](const trap_colour& colour) {
    for (size_t i = 0; i < inks_.size(); ++i) {
      if (colour.tints[i] != SpreadColor::kAbsent || has_ink(colour.underbase, i)) continue;
      if (!known[i]) known[i] = dl_colorant_marked(inks_[i].colorant);
      if (*known[i]) return true;
    }
    return false;
  };
  for (trap_colour& colour : colours_) {
    colour.overprints = colour.overprints && lacks_ink_of_page(colour);
  }
  return std::ranges::none_of(colours_, &trap_colour::overprints) || settle_by_inks_near(page);
}

// A joined page leaves alone the inks that others on its sheet have, or that it has elsewhere, and
// artwork that overprints its white those of die lines. Only what an object meets, or its traps get
// to, can show through, or show that it does. Of plates that were joined the order is lost.
bool TrapObjects::settle_by_inks_near(const pixel_box& page) {
  if (inks_.size() > 64) return true;
  struct Inks {
    InkSet painted;  // or taken away from what lies below, or an underbase
    InkSet present;
    TrapColour where_none_shows;
  };
  const bool is_joined = dl_page.has_joined_plates;
  std::vector<Inks> inks_of;
  for (size_t number = 1, count = colours_.size(); number <= count; ++number) {
    trap_colour colour = colours_[number - 1];
    const std::span tints = colour.tints;
    const InkSet painted = inks_that(tints.size(), [&](size_t i) { return tints[i] >= 0; });
    const InkSet present = inks_that(tints.size(), [&](size_t i) { return tints[i] > 0; });
    inks_of.push_back({painted | colour.underbase, present, number});
    if (!std::exchange(colour.overprints, false)) continue;
    colour.spares_layers = !is_joined;
    if (!colours_.push(colour)) return false;
    inks_of.back().where_none_shows = colours_.size();
  }
  const float widest = widest_trap();
  std::vector<InkSet> inks_on;  // of each object
  const InkSet process = inks_that(inks_.size(), [&](size_t i) { return inks_[i].process; });
  // Whose edges nobody sees through others.
  const InkSet light =
      is_joined ? 0 : inks_that(inks_.size(), [&](size_t i) { return inks_[i].is_light(); });
  const auto hides_all = [&](InkSet kept) {
    return !(kept & process) && process && !std::has_single_bit(process);
  };
  for (trap_object& object : objects_) {
    const bool is_flat = object.colour && !object.is_inert() && object.underbase != kAllInks;
    inks_on.push_back(is_flat     ? inks_of[object.colour - 1].present
                      : is_joined ? inks_touched(object.first(), inks_)
                                  : object.inks_present(inks_));
  }
  int64_t patience = 1 << 26;  // then something shows through
  for (trap_object& object : objects_) {
    if (!object.colour) continue;
    const InkSet left_alone = ~inks_of[object.colour - 1].painted & ~light;
    // What takes all process colours away is one colour with the ink of a single layer below it.
    const bool hides_colours = !is_joined && hides_all(left_alone);
    InkSet shown = 0;
    auto has_others = [&](uint32_t number) {
      if (!is_joined && number > number_of(object)) return false;
      return --patience < 0 || (inks_on[number - 1] & left_alone & ~shown);
    };
    // Crop marks of all pages may be one stroke.
    const bool meets_others =
        has_others(1) || std::ranges::any_of(object.pieces, [&](const dl_member& piece) {
          const pixel_box near = reach_of_traps(piece.bounds, 2 * widest, page);
          return tree_.any(near, [&](uint32_t number) {
            if (!has_others(number) || (!is_joined && is_around(objects_[number - 1], near)))
              return false;
            shown |= inks_on[number - 1] & left_alone;
            return !hides_colours || patience < 0 || !std::has_single_bit(shown);
          });
        });
    if (!meets_others) object.colour = inks_of[object.colour - 1].where_none_shows;
  }
  return true;
}

constexpr float kBold = 4;  // times as wide as the others

// Of one colour, strokes that cross thousands of times on a picture are one drawing: each would be
// cut by all others. Tells of each piece how wide such a stroke is, or 0.
bool TrapObjects::find_crowds(std::vector<float>& widths) const {
  constexpr double kMany = 10'000;
  constexpr size_t kFew = 100;
  widths.assign(pieces_.size(), 0);
  if (pieces_.size() < kFew) return true;
  LineCrossings crossings(pieces_[0].bounds);
  crossings.include(pieces_[0].bounds);
  PixelPolygons polygons;
  for (size_t i = 1; i < pieces_.size(); ++i) {
    const dl_member& piece = pieces_[i];
    const TrapRole role = piece.object->trap_role;
    pixel_box both;
    TrapLines lines;
    if ((role != TrapRole::shape && role != TrapRole::stroke) ||
        !intersect(pictured_, piece.bounds, both)) {
      continue;
    }
    if (!find_lines(piece, polygons, lines)) return false;
    widths[i] = lines.are_strokes ? lines.width : -lines.thickness;  // it may be a short one
    if (!lines.are_strokes) continue;
    if (!crossings.add({{&piece, 1}, piece.bounds})) return false;
  }
  if (crossings.count() < kMany) {
    widths.assign(pieces_.size(), 0);
    return true;
  }
  // A few between them are too short for lines.
  constexpr size_t kFewBetween = 4;
  size_t last = 0;
  for (size_t i = 1; i < pieces_.size(); ++i) {
    if (widths[i] > 0) {
      for (size_t k = last + 1; last > 0 && i - last <= kFewBetween && k < i; ++k)
        widths[k] = widths[last];
      last = i;
    } else {
      if (widths[i] >= 0 || -widths[i] > kBold * widths[last]) last = 0;
      widths[i] = 0;
    }
  }
  return true;
}

bool TrapObjects::add_objects() {
  std::vector<float> widths;
  std::vector<uint32_t> engravings;
  if (!find_engravings(pieces_, engravings) || !find_crowds(widths)) return false;
  for (size_t i = 0; i < pieces_.size(); ++i) {
    const dl_member& piece = pieces_[i];
    if (engravings[i]) {
      const bool is_new = i == 0 || engravings[i] != engravings[i - 1];
      if (is_new &&
          !objects_.push({.pieces = {&piece, 1}, .box = piece.bounds, .is_engraving = true}))
        return false;
      trap_object& engraving = objects_.back();
      engraving.pieces = {engraving.pieces.data(), &piece + 1};
      engraving.box = unite(engraving.box, piece.bounds);
      continue;
    }
    bool is_crowd = i > 0 && widths[i] > 0 && widths[i - 1] > 0 &&
                    are_alike(*pieces_[i - 1].object, *piece.object);
    // A bold stroke has traps of its own.
    float width = widths[i];
    if (is_crowd) {
      const auto before = float(objects_.back().line_width);
      const auto [thin, thick] = std::minmax({width, before > 0 ? before : widths[i - 1]});
      is_crowd = thick < kBold * thin;
      width = thin;
    }
    if (objects_.empty() ||
        (!is_crowd && !continues_stroke(objects_.back().first(), *piece.object))) {
      if (!objects_.push({{&piece, 1}, piece.bounds})) return false;
      continue;
    }
    trap_object& stroke = objects_.back();
    if (is_crowd) {
      stroke.lines_of_shape = {width, 0, true};
      stroke.line_width = width;
    }
    stroke.pieces = {stroke.pieces.data(), &piece + 1};
    stroke.box = unite(stroke.box, piece.bounds);
  }
  return true;
}

uint32_t TrapObjects::hash_of(const KnownColour& known) {
  return hash_mix(0, reinterpret_cast<uintptr_t>(known.sample.color));
}

bool TrapObjects::find_colour(trap_object& object) {
  if (object.is_varied() && !object.is_inert()) {
    const auto part = flat_parts_.find(&object.first());
    return part == flat_parts_.end() || add_flat_colour(object, part->second);
  }
  const KnownColour wanted = {object.first(), object.underbase, object.solid_below,
                              colours_.size() + 1, nullptr};
  KnownColour* known = known_colours_.find(hash_of(wanted), [&](const KnownColour& one) {
    return one.underbase == wanted.underbase && one.solid_below == wanted.solid_below &&
           colour_key(one.sample) == colour_key(wanted.sample);
  });
  if (!known) {
    known = pool_new<KnownColour>(pool_, wanted).release();
    if (!known || !add_colour(wanted)) return false;
    known_colours_.add(*known);
  }
  object.colour = known->number;
  return true;
}

bool TrapObjects::add_colour(const KnownColour& known) {
  const auto& [object, underbase, solid_below, number, next] = known;
  float* tints = pool_array<float>(pool_, inks_.size() + 1).release();
  if (!tints) return false;
  trap_colour colour = {
      {tints, inks_.size()}, 0, false, object.trap_role == TrapRole::inert, underbase};
  if (colour.inert) {
    std::ranges::fill(colour.tints, SpreadColor::kAbsent);
  } else {
    colour.overprints = tints_of_object(object, inks_, colour.tints);
    for (size_t i = 0; i < inks_.size(); ++i) {
      if (has_ink(solid_below, i)) colour.tints[i] = 1;
      if (has_ink(underbase, i)) colour.tints[i] = SpreadColor::kAbsent;
    }
    colour.overprints &= std::ranges::count(colour.tints, SpreadColor::kAbsent) > 0;
  }
  for (size_t i = 0; i < inks_.size(); ++i) colour.density += inks_[i].density_of(tints[i]);
  return colours_.push(colour);
}

namespace {

// Not only its box does, as that of a slanted line.
bool fills_half(const trap_object& object, const pixel_box& box) {
  double filled = 0;
  const auto add = [&](int32_t, int32_t x1, int32_t x2) { filled += x2 - x1 + 1; };
  return std::ranges::all_of(object.pieces,
                             [&](const dl_member& piece) {
                               pixel_box part;
                               return !intersect(piece.bounds, box, part) ||
                                      for_runs_of_object(*piece.object, part, add);
                             }) &&
         2 * filled >= pixels_in(box);
}

}  // namespace

const trap_colour* TrapObjects::panel_below(const trap_object& object) {
  const double much = is_photograph(object) ? 0.25 : 1;
  std::span<const uint32_t> near;
  if (!tree_.find(object.box, near)) return nullptr;
  for (auto next = std::ranges::lower_bound(near, number_of(object)); next != near.begin();) {
    const trap_object& below = objects_[*--next - 1];
    const trap_colour* panel = colour(below.colour);
    pixel_box both;
    if (panel && !panel->inert && unite(below.box, object.box) != object.box &&
        intersect(below.box, object.box, both) && pixels_in(both) >= much * pixels_in(object.box) &&
        !is_around(below, object.box) && fills_half(below, both)) {
      const auto shows = [&](const trap_ink& ink) {
        return panel->tints[size_t(&ink - inks_.data())] > 0 && !ink.is_light();
      };
      return std::ranges::any_of(inks_, shows) ? panel : nullptr;  // paper has no traps
    }
  }
  return nullptr;
}

namespace {

float density_or_none(const GroundSample& varied, std::span<const size_t> inks, double share) {
  const float density = varied.density(inks, share);
  return density == kNoDensity ? 0 : density;
}

}  // namespace

// Whether some of it has the colour of its ground, as a flattened shadow does, which has no edge
// there. All else is darker or lighter than that.
bool TrapObjects::merges_into(const GroundSample& varied, const trap_colour& panel) const {
  constexpr double kSome = 1 / 8.0;
  constexpr float kSame = 0.01f;
  const auto is_panel = [&](double share) {
    return std::abs(density_or_none(varied, all_inks_, share) - panel.density) < kSame;
  };
  return (is_panel(kSome) || is_panel(1 - kSome)) &&
         std::ranges::all_of(all_inks_, [&](const size_t& ink) {
           const float own = inks_[ink].density_of(std::max(panel.tints[ink], 0.0f));
           return density_or_none(varied, {&ink, 1}, kSome) <= own + kSame &&
                  density_or_none(varied, {&ink, 1}, 1 - kSome) >= own - kSame;
         });
}

// In no ink more than nearly all of it has: a blend may run out into its ground, and then nothing
// of it is wanted beyond. But one between two inks that its ground lacks has half of both. As dense
// as nearly all of it is in all inks together, for a blend from cyan to magenta is light nowhere.
bool TrapObjects::find_common_colour(trap_object& varied) {
  if (varied.common_colour) return true;
  float* tints = pool_array<float>(pool_, inks_.size() + 1).release();
  GroundObjects ground;
  ShapeSample rows;
  GroundSample shown;
  if (!tints || !add_ground(varied, varied.box, ground) ||
      !sample_shape(varied.pieces, varied.box, rows) ||
      !sample_ground(rows, ground, inks_, shown)) {
    return false;
  }
  trap_colour colour = {{tints, inks_.size()}, 0, false, false};
  const dl_object& sample = sample_of(varied.first());
  constexpr double kNearlyAll = 1 / 16.0, kAll = 1 / 128.0, kLines = 0.7;
  constexpr float kSolid = 0.9f;
  const auto density_of = [&](std::span<const size_t> inks, double share) {
    return density_or_none(shown, inks, share);
  };
  const trap_colour* panel = panel_below(varied);
  std::vector<size_t> foreign;  // to the panel
  float alone = 0, together = 0;
  for (size_t i = 0; i < inks_.size(); ++i) {
    // A scan in gold ink has paper all over, and still its lines lie on whatever they meet.
    const bool covers = is_photograph(varied) && inks_[i].is_opaque();
    float density = covers ? density_of({&i, 1}, kLines) : 0;
    if (!covers || inks_[i].tint_of(density) <= kSolid) density = density_of({&i, 1}, kNearlyAll);
    tints[i] = inks_[i].tint_of(density);
    if (!panel || panel->tints[i] > 0) continue;
    foreign.push_back(i);
    alone += density;
  }
  if (varied.first().kind == DlKind::group) {
    // The first and the last step lie beside its neighbours, such as other cells of a heat map.
    std::vector<float> step(inks_.size());
    static_cast<const dl_group&>(varied.first()).members.for_members([&](const dl_object& member) {
      if (member.kind == DlKind::shfill) return false;
      tints_of_object(member, inks_, step);
      for (size_t i = 0; i < step.size(); ++i) {
        tints[i] = std::min(tints[i], std::max(step[i], 0.0f));
      }
      return true;
    });
  }
  colour.density = density_of(all_inks_, kNearlyAll);
  if (foreign.size() > 1) together = density_of(foreign, kAll);
  for (size_t i = 0; alone < together / 2 && i < inks_.size(); ++i) {
    if (panel->tints[i] > 0) continue;
    tints[i] = inks_[i].tint_of(std::min(density_of({&i, 1}, 0.5), together / 2));
  }
  colour.merges = panel && is_photograph(varied) && merges_into(shown, *panel);
  // The plates that were joined keep what lies on the others.
  colour.spares_layers = !dl_page.has_joined_plates;
  for (size_t i = 0; i < inks_.size(); ++i) {
    if (has_ink(varied.solid_below, i)) colour.tints[i] = 1;
    if (!has_ink(varied.underbase, i) && has_ink_somewhere(varied, i)) continue;
    colour.tints[i] = SpreadColor::kAbsent;
    colour.spares_layers =
        colour.spares_layers && (inks_[i].process || keeps_ink_below(sample, inks_[i]));
  }
  varied.common_colour = colours_.size() + 1;
  const trap_colour merged_into = colour.merges ? *panel : trap_colour();  // which may move now
  if (!colours_.push(colour)) return false;
  if (is_photograph(varied)) {
    return colour.merges ? colours_.push(merged_into) : add_rim(varied, ground, colour);
  }
  float* strongest = pool_array<float>(pool_, inks_.size() + 1).release();
  if (!strongest) return false;
  // Of a pattern's cell only the middle is known, and anything may show through.
  const bool is_known = !sample.state->pattern && std::ranges::none_of(inks_, [&](auto& ink) {
    return keeps_ink_below(sample, ink);
  });
  for (size_t i = 0; i < inks_.size(); ++i) {
    strongest[i] = is_known ? inks_[i].tint_of(density_of({&i, 1}, 1 - kAll)) : 1;
  }
  return colours_.push({{strongest, inks_.size()}, 0, false, false});
}

bool TrapObjects::add_flat_colour(trap_object& part, std::span<const float> tints) {
  float* own = pool_array<float>(pool_, inks_.size() + 1).release();
  if (!own) return false;
  trap_colour colour = {{own, inks_.size()}, 0, false, false, part.underbase};
  for (size_t i = 0; i < inks_.size(); ++i) {
    own[i] = has_ink(part.solid_below, i) ? 1 : tints[i];
    if (keeps_ink_below(part.first(), inks_[i])) {
      own[i] = SpreadColor::kAbsent;
      colour.overprints = true;
    }
    if (has_ink(part.underbase, i)) own[i] = SpreadColor::kAbsent;
    colour.density += inks_[i].density_of(own[i]);
  }
  colour.is_of_picture = true;
  part.is_flat_part = true;
  part.common_colour = colours_.size() + 1;
  return colours_.push(colour);
}

// Such as the gold round a crest, or the white round a logo that was cut out as a box. It lies
// behind the common colour.
bool TrapObjects::add_rim(const trap_object& picture, const GroundObjects& ground,
                          const trap_colour& common) {
  constexpr double kFew = 1 / 8.0;
  constexpr float kSame = 0.08f;
  ShapeSample pixels;
  GroundSample shown;
  float* tints = pool_array<float>(pool_, inks_.size() + 1).release();
  if (!tints || !sample_rim(picture.pieces, picture.box, pixels) ||
      !sample_ground(pixels, ground, inks_, shown)) {
    return false;
  }
  trap_colour rim = common;
  rim.tints = {tints, inks_.size()};
  rim.density = 0;
  for (size_t i = 0; i < inks_.size(); ++i) {
    const auto tint_at = [&](double share) {
      return inks_[i].tint_of(shown.density({&i, 1}, share));
    };
    if (shown.colours.empty() || tint_at(1 - kFew) - tint_at(kFew) > kSame) return true;
    tints[i] = tint_at(0.5);
    if (common.tints[i] == SpreadColor::kAbsent) tints[i] = SpreadColor::kAbsent;
    rim.density += inks_[i].density_of(std::max(tints[i], 0.0f));
  }
  colours_[picture.common_colour - 1].has_rim = true;
  return colours_.push(rim);
}

bool TrapObjects::has_ink_somewhere(trap_object& varied, size_t ink) const {
  return inks_.size() > 64 || has_ink(varied.inks_present(inks_), ink);
}

uint32_t TrapObjects::hash_of(const trap_glyph& glyph) {
  return hash_mix(std::bit_cast<uint32_t>(glyph.size), reinterpret_cast<uintptr_t>(glyph.shape));
}

trap_glyph* TrapObjects::glyph_of(const trap_object& character) {
  const dl_object& object = character.first();
  const auto number = static_cast<uint32_t>(glyphs_.size() + 1);
  trap_glyph wanted = {&object, &object, object.trap_size, character.box, number, nullptr};
  if (object.kind == DlKind::forms) {
    const bitmap_form* form = form_of(object).form;
    wanted.shape = form;
    wanted.box = {0, 0, form->width - 1, form->height - 1};
  }
  trap_glyph* glyph = known_glyphs_.find(hash_of(wanted), [&](const trap_glyph& one) {
    return one.shape == wanted.shape && one.size == wanted.size;
  });
  if (glyph) return glyph;
  glyph = pool_new<trap_glyph>(pool_, wanted).release();
  if (!glyph || !glyphs_.push(glyph)) return nullptr;
  known_glyphs_.add(*glyph);
  return glyph;
}

bool TrapObjects::make_outline(trap_glyph& glyph) {
  if (glyph.outline.data()) return true;
  const dl_object& object = *glyph.shown;
  Outline outline;
  if (!(object.kind == DlKind::forms ? outline_of_form(*form_of(object).form, 0, 0, outline)
                                     : outline_of_object(object, glyph.box, outline))) {
    return false;
  }
  outline_point* points = pool_array<outline_point>(pool_, outline.size() + 1).release();
  if (points) glyph.outline = {points, std::ranges::copy(outline, points).out};
  return points;
}

bool TrapObjects::add_ground(trap_object& object, const pixel_box& box, GroundObjects& ground) {
  if (object.first().kind != DlKind::group) {
    return std::ranges::all_of(object.pieces,
                               [&](const dl_member& piece) { return ground.push(piece.object); });
  }
  if (!object.cells) {
    object.cells = make_blend_cells(static_cast<const dl_group&>(object.first()).members, pool_);
  }
  return object.cells && add_shown_members(*object.cells, box, ground);
}

bool TrapObjects::find_density_below(const trap_object& object, float& density) {
  std::span<const uint32_t> found;
  const TrapObject own = number_of(object);
  if (!tree().find(object.box, found)) return false;
  // A panel that ends with the object has the picture beside it.
  pixel_box around = {object.box.x1 - 1, object.box.y1 - 1, object.box.x2 + 1, object.box.y2 + 1};
  intersect(around, objects_[0].box, around);
  std::vector<PictureBelow> pictures;
  for (const uint32_t below : found) {
    if (below > own) break;
    trap_object& other = *this->object(below);
    if (!leave_out_hidden(*this, other, pictures)) return false;
    pixel_box part;
    if (below < own && other.primitive && other.is_varied() && !other.is_inert() &&
        intersect(other.box, around, part)) {
      pictures.push_back({&other, part});
    }
  }
  GroundObjects ground;
  for (const PictureBelow& picture : pictures) {
    if (!add_ground(*picture.object, object.box, ground)) return false;
  }
  ShapeSample rows;
  GroundSample shown;
  if (!sample_shape(object.pieces, object.box, rows) ||
      !sample_ground(rows, ground, inks_, shown)) {
    return false;
  }
  density = shown.density(all_inks_, 0.5);
  // Across a picture that merges into a dark ground it is trapped as on that all round, or it would
  // have a step where none is seen.
  constexpr double kNearlyAll = 15 / 16.0;
  constexpr float kSame = 0.01f;
  for (const PictureBelow& picture : pictures) {
    if (!find_common_colour(*picture.object)) return false;
    if (!colour(picture.object->common_colour)->merges) continue;
    const float merged_into = colour(picture.object->common_colour + 1)->density;
    if (merged_into <= density) continue;
    const pixel_box& box = picture.object->box;
    if (unite(box, object.box) != box) {
      density = merged_into;
      continue;
    }
    if (shown.density(all_inks_, kNearlyAll) > merged_into - kSame) density = merged_into;
  }
  return true;
}

bool TrapObjects::find_density(trap_object& varied, const pixel_box& box, float& density,
                               size_t ink) {
  GroundObjects ground;
  ShapeSample rows;
  GroundSample shown;
  if (!add_ground(varied, box, ground) || !sample_shape(varied.pieces, box, rows) ||
      !sample_ground(rows, ground, inks_, shown)) {
    return false;
  }
  density = shown.density(ink < inks_.size() ? std::span<const size_t>(&ink, 1) : all_inks_, 0.5);
  return true;
}

trap_object* TrapObjects::object(TrapObject number) {
  return number - 1 < objects_.size() ? &objects_[number - 1] : nullptr;
}

const trap_colour* TrapObjects::colour(TrapColour number) const {
  return number - 1 < colours_.size() ? &colours_[number - 1] : nullptr;
}

trap_glyph* TrapObjects::glyph(TrapGlyph number) {
  return number - 1 < glyphs_.size() ? glyphs_[number - 1] : nullptr;
}

}  // namespace rip
