// From the plug-in's paths to fills.
#include "core/separation/trapping/trap_painter.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "core/dl/objects.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke_pen.h"
#include "core/separation/trapping/object_outlines.h"

namespace rip {

namespace {

// The tolerance is set anew before each flattening, for the plug-in's own path in edges_of() as
// for stroked lines in outline_of_stroke(), so both come out equally smooth.
constexpr float kTrapFlatness = 0.2f;
// With this value of the zone's debug marks, stroke() takes each width as 0, which half_width_of()
// then raises to its least.
constexpr int32_t kMarksAsHairlines = 1;

// A shape paints every pixel that it touches, half a pixel more on average than it covers. Half of
// that is taken off, so that a trap is rather too wide than too narrow; and it has a pixel on
// either side of its edge at least.
double half_width_of(double width, const pixel_box& area, trap_scale scale) {
  constexpr double kLeast = 0.25;
  // The distance from the page's origin to the far corner of the area, brought from pixels to the
  // units of the plug-in, in which the width comes too.
  const double across = std::hypot((area.x2 + 1) * scale.x, (area.y2 + 1) * scale.y);
  // A width of 2 gives 0.75; a width of 0 would give -0.25 and is raised to 0.25. Twice the
  // distance keeps an enormous width from reaching the stroker.
  return std::clamp(width / 2 - kLeast, kLeast, 2 * across);
}

// The path is in pixels already but the half width isn't, so the pen's matrix scales it. Where the
// two scales differ, the round pen is an ellipse in pixels. The cap is left to
// outline_of_stroke(), which chooses it for each subpath.
StrokePen round_pen(double half_width, trap_scale scale) {
  StrokePen pen = {};
  pen.draw = pen.matrix = make_matrix(1 / scale.x, 0, 0, 1 / scale.y, 0, 0);
  pen.draw_inverse = pen.inverse = make_matrix(scale.x, 0, 0, scale.y, 0, 0);
  pen.half_width = static_cast<float>(half_width);
  pen.join = kRoundJoin;
  return pen;
}

// Closed or not.
bool is_ring(const subpath_record& subpath) {
  const path_segment* start = subpath.first;
  // The search ends at the implicit close, because outline_of_stroke() adds that itself and it
  // says nothing about the plug-in's path. The coordinates have to match exactly, and a lone
  // starting point is no ring.
  for (const path_segment* at = start->next; at && at->type != seg_implicit_close; at = at->next) {
    if (at->x == start->x && at->y == start->y) return true;
  }
  return false;
}

// The solid inks that traps are shown in; none for their own colour.
std::vector<std::string_view> inks_to_show(TrapHighlight highlight, int32_t debug_mark) {
  // A debug mark goes before the highlight. Numbers not named here, 1 among them, show as Black.
  enum { kOff = 0, kObstructor = 2, kFrom, kTo };
  if (debug_mark == kObstructor) return {"Cyan"};
  if (debug_mark == kFrom) return {"Magenta"};
  if (debug_mark == kTo) return {"Yellow"};
  if (debug_mark != kOff) return {"Black"};
  if (highlight == TrapHighlight::none) return {};
  // Magenta and Yellow print as red; any other highlight gets Cyan and Yellow, which print as
  // green.
  return {highlight == TrapHighlight::red ? "Magenta" : "Cyan", "Yellow"};
}

}  // namespace

TrapPainter::TrapPainter(TrapStore& store, ZoneAreas& areas, const zone_area& area,
                         TrapObjects& objects, trap_scale scale)
    : store_(store),
      areas_(areas),
      area_(area),
      objects_(objects),
      inks_(objects.inks()),
      scale_(scale) {}

// One infinite or NaN tint refuses the whole colour and leaves the former one in force. Negative
// tints pass, as they can stand for absent inks.
bool TrapPainter::set_colour(const SpreadColor& colour) {
  const std::span tints(colour.values(), inks_.size());
  if (!std::ranges::all_of(tints, [](float tint) { return std::isfinite(tint); })) return false;
  set_colour(tints, colour.overprint);
  return true;
}

// The tints are copied, so the span needn't outlast the call. stroke() refuses to paint until
// there are as many of them as inks.
void TrapPainter::set_colour(std::span<const float> tints, int32_t overprint) {
  tints_.assign(tints.begin(), tints.end());
  overprint_ = overprint;
}

// ---------------------------------------------------------------- the path

// Outlines come within a hair of the next pixel, so here no slack may take them there.
bool TrapPainter::to_page(ps_point& point) const {
  auto place = [](double v) { return std::clamp<double>(v, -kFarthest, kFarthest) - kPixelSlack; };
  // This has to come first: a NaN would get through the clamp, since every comparison with it is
  // false.
  if (!std::isfinite(point.x) || !std::isfinite(point.y)) return false;
  // The scale is in the plug-in's units per pixel: with 0.5, a coordinate of 10 becomes 20, less
  // the slack.
  point = {place(point.x / scale_.x), place(point.y / scale_.y)};
  return true;
}

// Neither stroke(), fill() nor clip() empties the path, so until this is called, further segments
// are added to the one that was painted.
void TrapPainter::newpath() {
  path_free(path_.release().first_subpath);
}

bool TrapPainter::moveto(ps_point point) {
  return to_page(point) && (path_.last_segment ? path_moveto_more(point, seg_moveto, path_)
                                               : path_start(point, seg_moveto, path_));
}

// Without a starting point this fails, as curveto() does, whereas closepath() accepts an empty
// path and does nothing.
bool TrapPainter::lineto(ps_point point) {
  return path_.last_segment && to_page(point) && path_lineto_device(point, path_);
}

bool TrapPainter::curveto(ps_point first, ps_point second, ps_point end) {
  return path_.last_segment && to_page(first) && to_page(second) && to_page(end) &&
         path_append_curve({first, second, end}, path_);
}

// A lone point would paint its pixel.
bool TrapPainter::closepath() {
  return !path_.last_segment || path_.last_segment == path_.current_subpath->first ||
         path_close_subpath(seg_closepath, path_);
}

// The outline of a thin line has to be scanned as that was.
FillFlags TrapPainter::like_selected(FillRule rule) const {
  // The kind is checked before the cast, because only a plain fill is a dl_fill with a rule to
  // take the flag from.
  if (!selected_ || selected_->first().kind != DlKind::fill) return rule;
  return rule | (static_cast<const dl_fill&>(selected_->first()).rule & kFillThinLine);
}

// True with null edges means that the clip leaves nothing to paint, not that something failed.
// Callers have to expect that.
bool TrapPainter::edges_of(const path_record& path, edge_list*& edges) {
  edges = nullptr;
  if (trap_clip{clip_box()}.empty()) return true;
  set_flatness_tolerance(kTrapFlatness);
  return path_to_edge_list(path.first_subpath, clip_box(), edges) && store_.keep(edges);
}

// ---------------------------------------------------------------- clips

bool TrapPainter::clip(FillRule rule) {
  // It starts out letting nothing through, so an empty path clips everything away.
  Clip clip = {kNoPixels, nullptr, like_selected(rule)};
  if (!path_.first_subpath) return clips_.push(clip);
  if (!path_close_subpath(seg_implicit_close, path_)) return false;
  // A rectangle needs no shape: its box, cut to the present one, says it all, and add_shapes_to()
  // passes it over.
  if (pixel_box box; !path_.has_curves && path_device_rectangle(path_, &box)) {
    intersect(box, clip_box(), clip.box);
    return clips_.push(clip);
  }
  edge_list* edges;
  if (!edges_of(path_, edges)) return false;
  if (edges && edge_list_bounds(*edges, clip_box(), clip.box)) clip.shape = edges;
  return clips_.push(clip);
}

bool TrapPainter::cliprestore() {
  if (saved_clips_.empty()) return false;
  // What was saved is the number of clips at that time, so cutting the list back to it drops all
  // that were set since. Without a saved number the restore fails and changes nothing.
  clips_.truncate(saved_clips_.back());
  saved_clips_.pop();
  return true;
}

// ---------------------------------------------------------------- painting

bool TrapPainter::add_shapes_to(trap_clip& clip) {
  return std::ranges::all_of(clips_, [&](const Clip& each) {
    return !each.shape || clip.add(store_, *each.shape, each.rule, each.outside);
  });
}

// The mark comes by value, so add_beside_veils() can paint the same trap twice. A mark of which
// nothing is left is a success that adds nothing.
bool TrapPainter::add_mark(dl_fill mark, const pixel_box& within, trap_marks& marks) {
  trap_clip clip;
  if (!mark.edges || !edge_list_bounds(*mark.edges, clip_box(), clip.box)) return true;
  // The boxes and the area are applied before the clips' shapes, so a mark that falls outside
  // returns before anything is copied to the store.
  clip.cut_to(within);
  if (!areas_.cut_to(area_, clip)) return false;
  if (clip.empty()) return true;
  if (!add_shapes_to(clip)) return false;
  mark.kind = DlKind::fill;
  mark.state = clip.state_like(store_, selected_->first().state);
  dl_fill* object = mark.state ? store_.copy(mark) : nullptr;
  return object && marks.add(store_.pool(), {object, clip.box});
}

// A ring that is too small for the stroker to see is a disc.
bool TrapPainter::outline_of_stroke(double width, path_record& outline) {
  OwnedPath lines;
  set_flatness_tolerance(kTrapFlatness);
  if (!path_close_subpath(seg_implicit_close, path_) || !flatten_path(path_, lines)) return false;
  StrokePen pen = round_pen(half_width_of(width, area_.box, scale_), scale_);
  // Each subpath is stroked alone, since its cap depends on whether it is a ring; the copy with a
  // null next hides those that follow. All polygons go into one outline, which stroke() fills by
  // the nonzero rule.
  for (const subpath_record* subpath = lines.first_subpath; subpath; subpath = subpath->next) {
    const subpath_record alone = {subpath->first, nullptr};
    pen.cap = is_ring(alone) ? kRoundCap : kButtCap;
    if (!stroke_polygon(pen, &alone, &outline)) return false;
  }
  return true;
}

bool TrapPainter::colour_of_traps(dl_object& trap) {
  const dl_object& below = selected_->first();
  const std::vector<std::string_view> shown =
      inks_to_show(area_.zone->settings.highlight, debug_mark_);
  std::vector<float> tints = tints_;
  for (size_t i = 0; !shown.empty() && i < inks_.size(); ++i) {
    // The count is 1 for an ink that is shown and 0 for the rest: for red, with Cyan, Magenta,
    // Yellow and Black, the tints are 0, 1, 1, 0.
    tints[i] = static_cast<float>(std::ranges::count(shown, inks_[i].name));
  }
  int32_t overprint = shown.empty() ? overprint_ : SpreadColor::kReplaces;
  // A picture that goes on under an edge would lie on that with its metallic.
  const trap_colour* own = objects_.colour(selected_->colour);
  std::vector<int32_t> covering;
  const bool hides = own && selected_->chokes && !own->leaves_inks();
  for (size_t i = 0; hides && i < inks_.size(); ++i) {
    // Only an opaque ink that neither the trap nor the object has is covered. Its tint becomes 0
    // instead of absent, and its colorant is listed for the overprint call below, which is made
    // when the trap only adds.
    if (tints[i] > 0 || !inks_[i].is_opaque() || own->tints[i] > 0) continue;
    tints[i] = 0;
    covering.push_back(inks_[i].colorant);
  }
  if (shown.empty() && selected_->underbase) {
    // The inks of the underbase must stay absent, even from a trap that replaces what is below.
    // With kReplaces and tints of 0.4, -1 and 1, the last being the underbase, the result is 0.4,
    // 0 and absent; the overprint is then raised so that absent inks are left alone.
    const float others = overprint == SpreadColor::kReplaces ? 0 : SpreadColor::kAbsent;
    for (size_t i = 0; i < inks_.size(); ++i) {
      if (tints[i] < 0) tints[i] = others;
      if (has_ink(selected_->underbase, i)) tints[i] = SpreadColor::kAbsent;
    }
    overprint = std::max<int32_t>(overprint, SpreadColor::kLeavesAbsent);
  }
  dl_color_cursor colour;
  dl_color_get_none(colour);
  const int32_t screen = below.state ? below.state->screen : 0;
  // On a negative plate more ink is fewer dots, and those are never taken away.
  const bool only_adds =
      overprint >= SpreadColor::kOnlyAdds && std::ranges::none_of(inks_, &trap_ink::negative);
  if (!color_of_tints(inks_, tints, overprint != SpreadColor::kReplaces, screen, colour) ||
      (only_adds && !dl_color_set_overprint(OverprintList::keep_unlisted, OverprintMerge::replace,
                                            int(covering.size()), covering.data(), colour))) {
    return false;
  }
  trap.color = colour.entry;
  // The marks for the page's beginning and end are taken over from the object; the other flags
  // belong to the new colour.
  trap.flags = colour.color_flags | (below.flags & (kDlBeginPagePaint | kDlEndPagePaint));
  return store_.keep(colour.entry);
}

// For marks that are whole objects, from paint_selected() and paint_form(). They go to the speck
// traps and are cut to the area and the clip given here, not to the clips that clip() has set.
bool TrapPainter::add_trap(dl_object& mark, trap_clip clip) {
  if (!areas_.cut_to(area_, clip)) return false;
  return clip.empty() ||
         (colour_of_traps(mark) && (mark.state = clip.state_like(store_, mark.state)) &&
          selected_->speck_traps.add(store_.pool(), {&mark, clip.box}));
}

// Where a picture shows paper there is no ink that the trap could run under, and lettering would
// only grow bold.
bool TrapPainter::leave_out_paper(dl_fill& trap) {
  pixel_box box;
  std::span<const uint32_t> found;
  if (!trap.edges || !edge_list_bounds(*trap.edges, clip_box(), box)) return true;
  if (!objects_.tree().find(box, found)) return false;
  GroundObjects ground;
  bool has_picture = false;
  for (uint32_t number : found) {
    trap_object& object = *objects_.object(number);
    const bool is_picture = object.is_varied() && !object.is_inert();
    // Numbers follow the order of painting, so a higher one lies above the selected object and
    // can't be its ground.
    if (number > objects_.number_of(*selected_) || !object.primitive) continue;
    if (!is_picture && &object != selected_) continue;
    has_picture |= is_picture;
    if (!objects_.add_ground(object, box, ground)) return false;
  }
  if (!has_picture) return true;
  bool whole;
  edge_list* rest;
  const float limit = area_.zone->settings.record.white_density_limit;
  // The trap stays as it is when all of it lies on ink; otherwise its edges are exchanged for the
  // part that does.
  if (!trap_on_inks(*trap.edges, box, {ground, inks_, limit}, whole, rest)) return false;
  if (whole) return true;
  trap.edges = rest;
  return store_.keep(rest);
}

// The trap may have inks of the ground that a blend or shadow on it has replaced by less, so that
// they show nowhere near. Those of its other neighbours lie above that.
bool TrapPainter::find_veils_below(const pixel_box& box, InkSet& replaced, edge_list*& veils) {
  replaced = 0;
  veils = nullptr;
  constexpr float kSame = 0.01f;
  std::vector<const dl_object*> found;
  for (trap_object* veil : veils_) {
    pixel_box both;
    // Both point into the same array of objects, so a veil at or after the selected object isn't
    // below it.
    if (veil >= selected_ || !intersect(veil->box, box, both)) continue;
    if (!objects_.find_common_colour(*veil)) return false;
    const std::span common = objects_.colour(veil->common_colour)->tints;
    const dl_object& sample = sample_of(veil->first());
    InkSet inks = inks_that(inks_.size(), [&](size_t i) {
      // An ink counts when the trap has clearly more of it than the veil and the veil doesn't let
      // it through from below. With 0.6 in the trap and 0.2 in the veil, 0.6 exceeds 0.21 and it
      // counts; an ink absent from the veil is taken as 0.
      return tints_[i] > std::max(common[i], 0.0f) + kSame && !keeps_ink_below(sample, inks_[i]);
    });
    std::span<const uint32_t> near;
    if (inks && !objects_.tree().find(box, near)) return false;
    // From the topmost object down to the veil, which relies on the tree giving its numbers in
    // rising order. An ink that another object above the veil has may show nearby after all, so it
    // is struck off.
    for (auto at = near.end(); inks && at != near.begin();) {
      trap_object& other = *objects_.object(*--at);
      if (&other <= veil) break;
      if (other.colour != selected_->colour || other.is_varied())
        inks &= ~other.inks_present(inks_);
    }
    if (inks == 0) continue;
    replaced |= inks;
    found.push_back(&veil->first());
  }
  return found.empty() || (edges_of_objects(found, box, veils, &marks_) && store_.keep(veils));
}

bool TrapPainter::add_beside_veils(dl_fill trap) {
  pixel_box box;
  InkSet replaced = 0;
  edge_list* veils = nullptr;
  if (!veils_.empty() && trap.edges && edge_list_bounds(*trap.edges, clip_box(), box) &&
      !find_veils_below(box, replaced, veils)) {
    return false;
  }
  const auto add = [&] {
    // The colour is worked out from tints_ at each call, so changing these between two calls gives
    // the second mark another colour.
    return colour_of_traps(trap) && add_mark(trap, area_.box, selected_->traps);
  };
  if (!veils) return add();
  // The trap is painted in two parts. First the veils' outline is a clip that keeps what is
  // outside it, and the trap has its full colour there.
  if (!clips_.push({clip_box(), veils, kFillNonzero, true})) return false;
  bool done = add();
  // The same clip now keeps the inside, where the replaced inks fall back to the object's own
  // tints, or are absent if it has no colour. Tints and clips are put back even when a part has
  // failed.
  clips_.end()[-1].outside = false;
  const std::vector<float> tints = tints_;
  const trap_colour* own = objects_.colour(selected_->colour);
  for (size_t i = 0; i < tints_.size(); ++i) {
    if (has_ink(replaced, i)) tints_[i] = own ? own->tints[i] : SpreadColor::kAbsent;
  }
  done = done && add();
  tints_ = tints;
  clips_.truncate(clips_.size() - 1);
  return done;
}

bool TrapPainter::stroke(double width) {
  if (!selected_ || tints_.size() != inks_.size() || !std::isfinite(width) || width < 0)
    return false;
  // Nothing to stroke, or an object that takes no part, is a success; only a missing selection,
  // tints that don't match the inks or a bad width fail.
  if (!path_.first_subpath || selected_->is_inert()) return true;
  if (area_.zone->settings.record.debug_marks == kMarksAsHairlines) width = 0;
  OwnedPath outline;
  dl_fill trap = {};
  trap.rule = kFillNonzero;
  return outline_of_stroke(width, outline) && edges_of(outline, trap.edges) &&
         (overprint_ != SpreadColor::kAddsToPicture || leave_out_paper(trap)) &&
         add_beside_veils(trap);
}

bool TrapPainter::paint_selected() {
  return std::ranges::all_of(selected_->pieces, [&](const dl_member& piece) {
    // Each piece gets an alias, so that the trap's colour and state don't change the object on the
    // page. Its clip is the one that the piece was painted with.
    dl_object* mark = dl_object_alias(store_.pool(), *piece.object);
    return mark && add_trap(*mark, {piece.bounds, piece.object->state->clip->shapes()});
  });
}

bool TrapPainter::paint_form(const bitmap_form& form, int32_t x, int32_t y) {
  dl_forms mark = {selected_->first(), 1, 1, {{&form, x, y}}};
  mark.kind = DlKind::forms;
  dl_forms* kept = store_.copy(mark);
  // Boxes include their last pixel: a form 8 wide at 10 reaches from 10 to 17.
  return kept && add_trap(*kept, {{x, y, x + form.width - 1, y + form.height - 1}});
}

bool TrapPainter::replace_selected() {
  trap_object& object = *selected_;
  // The newest choke comes first and only that is compared, so repeated fills in one area add a
  // single entry.
  if (object.chokes && object.chokes->area == &area_) return true;
  const trap_choke* choke = store_.copy(trap_choke{&area_, object.chokes});
  if (choke) object.chokes = choke;
  return choke;
}

// It has the object's own colour. What has none can't give way.
bool TrapPainter::fill(FillRule rule) {
  if (!selected_) return false;
  trap_object& object = *selected_;
  const bool takes_part = !object.is_inert() && !object.is_fine;
  if (object.is_background() || object.is_varied() || !takes_part) return true;
  dl_fill rest = {object.first(), nullptr, like_selected(rule)};
  // The object is marked as replaced before the path is looked at, so a path that paints nothing
  // still makes it give way in this area.
  if (!replace_selected() || !edges_of(path_, rest.edges)) return false;
  // Where slanted lines were cut they are rounded anew, and may come a pixel farther.
  const bool may_grow = object.first().kind == DlKind::fill && object.pieces.size() == 1;
  // Only a fill in a single piece has one outline to clip to; others are held by their box alone.
  if (may_grow) {
    const auto& own = static_cast<const dl_fill&>(object.first());
    if (!clips_.push({object.box, own.edges, own.rule})) return false;
  }
  const bool done = add_mark(rest, object.box, object.fills);
  if (may_grow) clips_.truncate(clips_.size() - 1);
  return done;
}

}  // namespace rip
