// Describing a zone's objects to the plug-in.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "core/dl/colorant_marks.h"
#include "core/dl/display_list.h"
#include "core/geometry/vectors.h"
#include "core/graphics/page_frame.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/images/image_record.h"
#include "core/separation/trapping/fine_stencils.h"
#include "core/separation/trapping/object_outlines.h"
#include "core/separation/trapping/zone_run.h"
#include "framework/integers.h"

namespace rip {

namespace {

bool keeps_clear_of_sides(const pixel_box& inner, const pixel_box& outer) {
  return inner.x1 > outer.x1 && inner.y1 > outer.y1 && inner.x2 < outer.x2 && inner.y2 < outer.y2;
}

struct ImagePlace {
  ps_point corners[4];  // the origin, the end of the first row, and on round
  bool slanted;
};

// Of the samples that it has. For one that comes from too far away, its box stands in.
ImagePlace place_of(const image_dl_record& image, const pixel_box& box) {
  const SampleWindow& window = image.window;
  const double x1 = window.first_column, x2 = x1 + window.columns;
  const double y1 = window.first_row, y2 = y1 + window.rows;
  ImagePlace place = {{{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}}, image.geometry.rotated};
  for (ps_point& corner : place.corners) corner = transform_point(corner, image.geometry.matrix);
  if (std::ranges::all_of(place.corners, within_reach)) return place;
  const double left = box.x1, top = box.y1, right = box.x2 + 1, bottom = box.y2 + 1;
  return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}, false};
}

class Transfer {
 public:
  explicit Transfer(zone_run& run) : run_(run), calls_(*run.calls) {}

  bool background(const trap_object& erase) {
    const pixel_box& area = run_.reach;
    return run_.check(calls_.trap_begin_area(
               whole(area.x1 * run_.scale.x), whole(area.y1 * run_.scale.y),
               whole((area.x2 + 1) * run_.scale.x), whole((area.y2 + 1) * run_.scale.y))) &&
           clip_to(area) && name(erase) && fill_box(area, 0) && end_own_clips();
  }

  // Of objects in rising order.
  bool find_veils(std::span<const uint32_t> objects) {
    return std::ranges::all_of(objects, [this](uint32_t number) {
      trap_object& object = *run_.objects.object(number);
      const trap_colour* colour = run_.objects.colour(object.colour);
      bool veil;
      if (!is_veil(object, veil)) return false;
      object.is_veil = object.is_veil || veil;
      if (veil && !run_.painter.add_veil(object)) return false;
      if (veil) veils_.push_back(number);
      if (veil || (colour && colour->overprints)) add_cover(object);
      return trapping_goes_on();
    });
  }

  bool object(trap_object& object) {
    if (std::ranges::binary_search(veils_, run_.objects.number_of(object))) return true;
    bool hidden;
    if (!is_hidden(object, hidden)) return false;
    bool painted_over = false;
    if (!hidden && object.is_varied() && !is_painted_over(object, painted_over)) return false;
    if (painted_over) {  // else it would show where the later fill gives way
      run_.painter.select(object);
      return run_.painter.replace_selected();
    }
    if (hidden || is_rim(object)) return true;
    outline_.clear();
    if (!trap_fine_stencil(run_, object, object.is_fine, outline_)) return false;
    if (object.is_fine) {
      return outline_.empty() || (follow_clip(nullptr) && name(object) && send_path() &&
                                  run_.check(calls_.trap_fill(0, false)));
    }
    if (run_.is_as_drawn(object)) return flat_part(object);
    pixel_box box;
    intersect(object.box, run_.reach, box);
    const dl_clip_element* clip = clip_of_outline(object.first());
    if (!follow_clip(clip ? clip->shapes() : nullptr)) return false;
    const bool sent =
        object.first().kind == DlKind::image ? image(object, box) : shape(object, clip, box);
    return sent && end_own_clips();
  }

  bool zone_outline(const zone_area& area) {
    const dl_clip_element shape = {area.box, nullptr, area.shape, kFillNonzero, false, nullptr};
    outline_.clear();
    return outline_of_clip(shape, area.box, outline_) && run_.check(calls_.trap_set_object(0)) &&
           send_path() && run_.check(calls_.trap_fill(0, 0));
  }

  // Ends and adds as few as it takes to come to the clip that has these shapes.
  bool follow_clip(const dl_clip_element* shapes) {
    if (shapes == (open_.empty() ? nullptr : open_.back())) return true;
    GrowingArray<const dl_clip_element*, 16> wanted;
    for (; shapes; shapes = shapes->parent) {
      if (!wanted.push(shapes)) return false;
    }
    std::ranges::reverse(wanted);
    const size_t kept = size_t(std::ranges::mismatch(open_, wanted).in1 - open_.begin());
    for (; open_.size() > kept; open_.pop()) {
      if (!run_.check(calls_.trap_end_clip())) return false;
    }
    return std::all_of(wanted.begin() + kept, wanted.end(), [this](const dl_clip_element* element) {
      return open_clip(*element) && open_.push(element);
    });
  }

 private:
  static constexpr int kMostInRow = 1000;  // pictures

  struct Cover {
    TrapObject number;
    InkSet kept;  // below it
  };

  static int32_t whole(double v) { return integer_from_double<int32_t>(std::round(v)); }

  bool name(const trap_object& object) {
    return run_.check(calls_.trap_set_object(run_.objects.number_of(object)));
  }

  bool send_path() { return run_.check(calls_.trap_newpath()) && run_.send_outline(outline_); }

  template <typename Call>
  bool send_box(const pixel_box& box, Call&& call) {
    const auto [x, y] = run_.scale;
    return run_.check(call((box.x1 + kHair) * x, (box.y1 + kHair) * y,
                           (box.x2 - box.x1 + (1 - 2 * kHair)) * x,
                           (box.y2 - box.y1 + (1 - 2 * kHair)) * y));
  }

  bool fill_box(const pixel_box& box, double stroke_width) {
    return send_box(box,
                    [&](auto... place) { return calls_.trap_rectfill(stroke_width, place...); });
  }

  // ---- clips

  // An empty path would be no clip at all.
  bool send_clip(bool even_odd) {
    return outline_.empty() ? send_box({-8, -8, -8, -8}, calls_.trap_rectclip)
                            : send_path() && run_.check(calls_.trap_clip(even_odd));
  }

  bool open_clip(const dl_clip_element& element) {
    pixel_box box;
    outline_.clear();
    return (!intersect(element.box, run_.reach, box) || outline_of_clip(element, box, outline_)) &&
           send_clip(is_even_odd(element));
  }

  // These two are for the object at hand alone.
  bool clip_to(const pixel_box& box) { return ++own_clips_, send_box(box, calls_.trap_rectclip); }
  bool clip_to_outline(bool even_odd) { return ++own_clips_, send_clip(even_odd); }

  // Where strips and tiles of a picture meet, nothing below them may show through. So each goes on
  // a little under those that follow.
  bool clip_to_picture(const trap_object& object, const pixel_box& box) {
    constexpr double kUnderNext = 0.5;  // of a pixel
    const TrapObject own = run_.objects.number_of(object);
    const auto beyond = [&](const pixel_box& side) {
      const auto goes_on = [&](uint32_t number) {
        pixel_box next;
        return number > own &&
               is_picture_in(run_.objects.object(number)->first(),
                             object.first().state->clip->shapes(), next) &&
               unite(next, side) == next;
      };
      return run_.objects.tree().any(side, goes_on) ? kUnderNext : -kHair;
    };
    const double left = box.x1 - beyond({box.x1 - 1, box.y1, box.x1 - 1, box.y2}),
                 top = box.y1 - beyond({box.x1, box.y1 - 1, box.x2, box.y1 - 1}),
                 right = box.x2 + 1 + beyond({box.x2 + 1, box.y1, box.x2 + 1, box.y2}),
                 bottom = box.y2 + 1 + beyond({box.x1, box.y2 + 1, box.x2, box.y2 + 1});
    const auto [x, y] = run_.scale;
    ++own_clips_;
    return run_.check(
        calls_.trap_rectclip(left * x, top * y, (right - left) * x, (bottom - top) * y));
  }

  bool end_own_clips() {
    for (; own_clips_ > 0; --own_clips_) {
      if (!run_.check(calls_.trap_end_clip())) return false;
    }
    return true;
  }

  // ---- veils

  // Something over colours that may meet, and under which these are still to be seen. The plug-in
  // would take its outline for what hides their edges. So it takes no part.
  bool is_veil(trap_object& object, bool& veil) {
    veil = false;
    if (!object.is_varied() || object.is_inert()) return true;
    veil = is_patterned_layer(object.first());
    return veil || (is_veil_by_inks(object, veil) && (veil || is_hatching(object, veil)));
  }

  // As of silver to be scratched off, with a logo all over it.
  bool is_patterned_layer(const dl_object& object) {
    const dl_pattern* pattern = object.state->pattern;
    if (!pattern || !pattern->repeats || pattern->paint_type != PaintType::colored) return false;
    return pattern->cell.for_members([&](const dl_object& member) {
      return std::ranges::all_of(run_.objects.inks(), [&](const trap_ink& ink) {
        return !ink.process || keeps_ink_below(member, ink);
      });
    });
  }

  // Soft shadows are made so. Of a flat colour the plug-in sees itself that it overprints.
  bool is_veil_by_inks(trap_object& object, bool& veil) {
    const std::vector<trap_ink>& inks = run_.objects.inks();
    const dl_object& sample = sample_of(object.first());
    auto shows_below = [&](const trap_ink& ink) {
      const InkSet even = object.underbase | object.solid_below;
      const bool is_layer = ink.is_light() && !dl_page.has_joined_plates;
      return !is_layer && !has_ink(even, size_t(&ink - inks.data())) &&
             keeps_ink_below(sample, ink);
    };
    if (std::ranges::none_of(inks, shows_below)) return true;
    std::span<const uint32_t> near;
    if (!run_.objects.tree().find(object.box, near)) return false;
    const auto own = std::ranges::lower_bound(near, run_.objects.number_of(object));
    const auto lies_below = [&](const trap_ink& ink) {
      const auto i = size_t(&ink - inks.data());
      for (auto next = own; next != near.begin();) {
        trap_object& below = *run_.objects.object(*--next);
        const trap_colour* colour = run_.objects.colour(below.colour);
        if ((colour ? colour->tints[i] > 0 : run_.objects.has_ink_somewhere(below, i)) &&
            !is_around(below, object.box)) {
          return true;
        }
        if (!keeps_ink_below(below.first(), ink) && is_panel_under(object.box, below)) return false;
      }
      return false;
    };
    const auto has_itself = [&](const trap_ink& ink) {
      return run_.objects.has_ink_somewhere(object, size_t(&ink - inks.data()));
    };
    const auto is_panel = [&](uint32_t number) {
      const trap_object& below = *run_.objects.object(number);
      return !below.is_background() && unite(below.box, object.box) == below.box;
    };
    // What takes all process colours away hides their edges. In one further ink there are none that
    // could open. But a shadow in black alone hides nothing on a panel in that ink.
    const bool hides_colours =
        std::ranges::count_if(inks, &trap_ink::process) > 1 &&
        std::ranges::none_of(
            inks,
            [&](const trap_ink& ink) { return ink.process && keeps_ink_below(sample, ink); }) &&
        (std::ranges::count_if(inks, has_itself) > 1 || std::none_of(near.begin(), own, is_panel) ||
         std::ranges::any_of(inks,
                             [&](const trap_ink& ink) { return ink.process && lies_below(ink); }));
    int shown = 0;
    for (size_t i = 0; i < inks.size() && !veil; ++i) {
      shown += shows_below(inks[i]) && lies_below(inks[i]);
      veil = shown > hides_colours;
    }
    return true;
  }

  // What lies below it can't show in the box.
  static bool is_panel_under(const pixel_box& box, const trap_object& object) {
    const dl_object& first = object.first();
    pixel_box both;
    return object.pieces.size() == 1 && first.kind == DlKind::rect && !object.is_varied() &&
           !first.state->clip->shapes() && intersect(box, object.box, both) && both == box;
  }

  // What leaves some inks below it may still hide all of an object in others. The plug-in would
  // have that show, and make traps between it and what lies above both.
  void add_cover(const trap_object& object) {
    const dl_object& first = object.first();
    const std::vector<trap_ink>& inks = run_.objects.inks();
    if (first.trap_role != TrapRole::shape || first.state->pattern || inks.size() > 64) return;
    const dl_object& sample = sample_of(first);
    covers_.push_back({run_.objects.number_of(object), inks_that(inks.size(), [&](size_t i) {
                         return keeps_ink_below(sample, inks[i]);
                       })});
  }

  bool is_hidden(const trap_object& object, bool& hidden) {
    hidden = false;
    if (covers_.empty()) return true;
    const InkSet touched = inks_touched(object.first(), run_.objects.inks());
    const TrapObject own = run_.objects.number_of(object);
    for (size_t i = covers_.size(); i-- > 0 && covers_[i].number > own && !hidden;) {
      if (--patience_ < 0) break;
      if (touched & covers_[i].kept) continue;
      const trap_object& cover = *run_.objects.object(covers_[i].number);
      if (unite(cover.box, object.box) == cover.box &&
          !has_all_pixels(cover.first(), object.box, hidden)) {
        return false;
      }
    }
    return true;
  }

  // As an old price box below the new one, or lettering that was filled with a blend first. The
  // trap of the later fill, whose letters may count one by one, would be made of that.
  bool is_painted_over(const trap_object& object, bool& hidden) {
    constexpr size_t kMostRuns = 1 << 20;  // a line scan as large as its picture has far more
    std::span<const uint32_t> near;
    if (!run_.objects.tree().find(object.box, near)) return false;
    patience_for_fills_ -= int64_t(near.size());
    if (patience_for_fills_ < 0) return true;
    struct Fill {
      pixel_box box = kNoPixels;
      std::vector<const trap_object*> parts;
    };
    std::map<TrapColour, Fill> fills;
    const auto above = std::ranges::upper_bound(near, run_.objects.number_of(object));
    for (const uint32_t number : std::span(above, near.end())) {
      const trap_object& other = *run_.objects.object(number);
      const trap_colour* colour = run_.objects.colour(other.colour);
      pixel_box both;
      if (!colour || colour->inert || colour->leaves_inks()) continue;
      if (!intersect(other.box, object.box, both)) continue;
      Fill& fill = fills[other.colour];
      fill.box = unite(fill.box, both);
      fill.parts.push_back(&other);
    }
    std::vector<PixelRun> own, others;
    for (const auto& [colour, fill] : fills) {
      if (fill.box != object.box) continue;
      constexpr int64_t kPainting = 1 << 8;  // costs as much as so many looks
      patience_for_fills_ -= kPainting * std::ssize(fill.parts);
      if (patience_for_fills_ < 0) return true;
      others.clear();
      if (own.empty() && !add_runs(object, object.box, kMostRuns, own)) return false;
      for (const trap_object* part : fill.parts) {
        if (!add_runs(*part, object.box, kMostRuns, others)) return false;
      }
      if (own.size() > kMostRuns || others.size() > kMostRuns) return true;
      std::ranges::sort(own);
      std::ranges::sort(others);
      if (hidden = cover(others, own); hidden) return true;
    }
    return true;
  }

  using PixelRun = std::array<int32_t, 3>;  // the row, and the first and the last column

  static bool add_runs(const trap_object& object, const pixel_box& within, size_t most,
                       std::vector<PixelRun>& runs) {
    return std::ranges::all_of(object.pieces, [&](const dl_member& piece) {
      pixel_box part;
      return runs.size() > most || !intersect(piece.bounds, within, part) ||
             for_runs_of_object(*piece.object, part, [&](int32_t y, int32_t x1, int32_t x2) {
               if (runs.size() <= most) runs.push_back({y, x1, x2});
             });
    });
  }

  // Both in order.
  static bool cover(std::span<const PixelRun> runs, std::span<const PixelRun> others) {
    size_t next = 0;
    return std::ranges::all_of(others, [&](const PixelRun& run) {
      const auto [y, x1, x2] = run;
      while (next < runs.size() &&
             (runs[next][0] < y || (runs[next][0] == y && runs[next][2] < x1)))
        ++next;
      int32_t covered = x1;  // up to this column
      for (size_t i = next; i < runs.size() && runs[i][0] == y && runs[i][1] <= covered; ++i) {
        covered = std::max(covered, runs[i][2] + 1);
      }
      return covered > x2;
    });
  }

  // A picture may show a row of pixels less than a box of its size does. Nobody sees what is left
  // of that, but a trap for it would be many times as wide.
  bool is_rim(const trap_object& object) {
    constexpr int32_t kRim = 1;
    const pixel_box& box = object.box;
    return object.first().trap_role == TrapRole::shape && box.x2 - box.x1 > kRim &&
           box.y2 - box.y1 > kRim && lies_below_pictures(object, box, kMostInRow);
  }

  // From the top left pixel on, since a picture often comes in strips or tiles.
  bool lies_below_pictures(const trap_object& object, pixel_box rest, int most_in_row) {
    const TrapObject own = run_.objects.number_of(object);
    while (rest.y1 <= rest.y2) {
      pixel_box picture;
      const auto is_picture_above = [&](uint32_t number) {
        const dl_object& above = run_.objects.object(number)->first();
        return number > own && is_plain_picture(above, picture) && picture.x1 <= rest.x1 &&
               picture.y1 <= rest.y1 && picture.x2 >= rest.x1 && picture.y2 >= rest.y1 &&
               hides_inks(above, object.first());
      };
      // It may begin a pixel farther on than a box would.
      const pixel_box near = {rest.x1 - 1, rest.y1 - 1, rest.x1 + 1, rest.y1 + 1};
      if (most_in_row == 0 || !run_.objects.tree().any(near, is_picture_above)) return false;
      const pixel_box beside = {picture.x2 + 1, rest.y1, rest.x2, std::min(picture.y2, rest.y2)};
      if (beside.x1 <= beside.x2 && !lies_below_pictures(object, beside, most_in_row - 1))
        return false;
      rest.y1 = picture.y2 + 1;
    }
    return true;
  }

  // And where it would lie if it had the pixels of a box.
  static bool is_plain_picture(const dl_object& object, pixel_box& where) {
    return is_picture_in(object, nullptr, where);
  }
  static bool is_picture_in(const dl_object& object, const dl_clip_element* clip,
                            pixel_box& where) {
    if (object.kind != DlKind::image || object.state->clip->shapes() != clip ||
        object.state->pattern) {
      return false;
    }
    const auto& picture = static_cast<const dl_image&>(object);
    return !picture.record->mask && !picture.record->geometry.rotated &&
           intersect(box_of_outline(picture), object.state->clip->box, where);
  }

  // An ink that the one below takes away would come back as well.
  bool hides_inks(const dl_object& object, const dl_object& below) const {
    const std::vector<trap_ink>& inks = run_.objects.inks();
    return inks.size() <= 64 && !(inks_touched(below, inks) & inks_that(inks.size(), [&](size_t i) {
                                    return keeps_ink_below(object, inks[i]);
                                  }));
  }

  bool has_all_pixels(const dl_object& object, const pixel_box& box, bool& has_all) {
    constexpr int64_t kPainting = 1 << 10;  // costs as much as so many looks
    patience_ -= kPainting + 16 * (int64_t(box.y2) - box.y1);
    return object_fills_box(object, box, has_all);
  }

  // Hatching leaves gaps between its lines, in which no trap has anything to run under. So do wide
  // stripes, and a motif that comes as one tile.
  bool is_hatching(const trap_object& object, bool& hatching) {
    const dl_pattern* pattern = object.first().state->pattern;
    if (!pattern || !pattern->repeats) return true;
    const auto [known, is_new] = has_gaps_.try_emplace(pattern);
    if (is_new && !tiles_leave_gaps(*pattern, known->second)) return false;
    hatching = known->second;
    return true;
  }

  // A shading need not fill the shape that is painted with it.
  bool clip_to_shading(const dl_pattern* pattern, const pixel_box& box) {
    if (!pattern || pattern->repeats) return true;
    outline_.clear();
    return outline_of_cell(*pattern, box, outline_) && clip_to_outline(false);
  }

  // ---- shapes

  bool shape(const trap_object& object, const dl_clip_element* clip, const pixel_box& box) {
    const dl_object& first = object.first();
    const bool single = object.pieces.size() == 1, varied = !object.colour;
    const double stroke_width = stroke_width_of(object);
    if (!clip_to_shading(first.state->pattern, box)) return false;
    if (single && !varied && first.kind == DlKind::rect && first.trap_role != TrapRole::text) {
      return name(object) && fill_box(object.box, stroke_width);
    }
    if (clip && !keeps_clear_of_sides(object.box, clip->box) && !clip_to(clip->box)) return false;
    const bool even_odd = (single || object.is_engraving) && is_even_odd(first);
    if (first.trap_role == TrapRole::text && !varied && !even_odd) return glyph(object);
    if (!make_outline(object, box)) return false;
    if (outline_.empty()) return true;
    if (varied) return vignette(object, box, even_odd);
    return name(object) && send_path() && run_.check(calls_.trap_fill(stroke_width, even_odd));
  }

  // No line is thinner than a pixel on paper; 0 stands for what is none.
  static double stroke_width_of(const trap_object& object) {
    const double pixel = 72 / std::max(page_frame.resolution_x, page_frame.resolution_y);
    if (object.first().trap_role != TrapRole::stroke) return object.line_width * pixel;
    return std::max<double>(object.first().trap_size, pixel);
  }

  bool make_outline(const trap_object& object, const pixel_box& box) {
    outline_.clear();
    return std::ranges::all_of(object.pieces, [&](const dl_member& piece) {
      pixel_box part;
      return !intersect(piece.bounds, box, part) ||
             outline_of_object(*piece.object, part, outline_);
    });
  }

  bool glyph(const trap_object& object) {
    const trap_glyph* glyph = run_.objects.glyph_of(object);
    const auto [x, y] = origin_of_glyph(object.first());
    return glyph && name(object) &&
           run_.check(calls_.trap_show_glyph(int32_t(glyph->number - 1), glyph->number,
                                             x * run_.scale.x, y * run_.scale.y));
  }

  // Vignettes know only the nonzero rule.
  bool vignette(const trap_object& object, const pixel_box& box, bool even_odd) {
    if (even_odd) {
      if (!clip_to_outline(true)) return false;
      outline_.clear();
      if (!outline_of_box(box, outline_)) return false;
    }
    return name(object) && send_path() && run_.check(calls_.trap_vignette());
  }

  // ---- images

  // Its own clip, the newest, has all of its pixels and no others. It was traced, so it goes
  // clockwise also where it is a pixel wide and its edges lie on each other.
  bool flat_part(const trap_object& part) {
    const dl_clip_element& clip = *part.first().state->clip->shapes();
    PixelPolygons traced;
    outline_.clear();
    return follow_clip(nullptr) && edge_list_for_trap_walk(*clip.shape, clip.box, traced) &&
           widen_clockwise(traced, outline_) &&
           (outline_.empty() ||
            (name(part) && send_path() && run_.check(calls_.trap_fill(0, false))));
  }

  // Its corners are whole numbers, so they lie a little too far out and clips have the last word.
  bool image(const trap_object& object, const pixel_box& box) {
    const image_dl_record& record = *static_cast<const dl_image&>(object.first()).record;
    const ImagePlace place = place_of(record, box);
    const bool masked = record.mask || record.expander.transparent;
    if (!clip_to_picture(object, box)) return false;
    if (masked || place.slanted) {
      if (!(masked ? make_outline(object, box) : make_outline(place, box))) return false;
      if (!clip_to_outline(false)) return false;
    }
    if (object.is_inert()) return name(object) && fill_box(box, 0);
    const TrapImageCorners corners = corners_around(place);
    return name(object) && run_.check(calls_.trap_image(&corners));
  }

  bool make_outline(const ImagePlace& place, const pixel_box& box) {
    polygon_point pixels[4];
    for (size_t i = 0; i < 4; ++i) {
      pixels[i] = {device_pixel(place.corners[i].x), device_pixel(place.corners[i].y), i == 0};
    }
    outline_.clear();
    return widen_filled(pixels, kFillNonzero, box, outline_);
  }

  TrapImageCorners corners_around(const ImagePlace& place) const {
    constexpr double kBeyond = 3;
    const auto& [origin, row_end, opposite, last_row] = place.corners;
    auto beyond = [](ps_point side) { return side * (kBeyond / std::max(length(side), 1e-9)); };
    const ps_point across = beyond(row_end - origin), down = beyond(last_row - origin);
    const ps_point out[] = {origin - across - down, row_end + across - down,
                            opposite + across + down, last_row - across + down};
    auto x = [&](int i) { return whole(out[i].x * run_.scale.x); };
    auto y = [&](int i) { return whole(out[i].y * run_.scale.y); };
    return {x(0), y(0), x(1), y(1), x(2), y(2), x(3), y(3)};
  }

  zone_run& run_;
  const trap_function_table& calls_;
  GrowingArray<const dl_clip_element*, 16> open_;  // the oldest first
  int own_clips_ = 0;                              // above those
  Outline outline_;
  std::vector<uint32_t> veils_;  // in rising order, as covers
  std::vector<Cover> covers_;
  int64_t patience_ = 1 << 26;  // for looking below them
  int64_t patience_for_fills_ = 1 << 26;
  std::map<const dl_pattern*, bool> has_gaps_;
};

}  // namespace

bool zone_run::send_outline(std::span<const outline_point> outline, ps_point shift) {
  return for_polygons(outline, [&](std::span<const outline_point> points) {
    for (const auto& [at, starts] : points) {
      const auto call = starts ? calls->trap_moveto : calls->trap_lineto;
      if (!check(call(at.x * scale.x + shift.x, at.y * scale.y + shift.y))) return false;
    }
    return check(calls->trap_closepath());
  });
}

bool transfer_zone(zone_run& run, std::span<const uint32_t> objects,
                   std::span<const zone_area> newer) {
  if (!find_crowds_of_lines(run, objects)) return false;
  Transfer transfer(run);
  if (!transfer.find_veils(objects)) return false;
  for (uint32_t number : objects) {
    trap_object& object = *run.objects.object(number);
    const bool sent =
        object.is_background() ? transfer.background(object) : transfer.object(object);
    if (!sent || !trapping_goes_on()) return false;
    run.count_object();
  }
  for (const zone_area& area : newer) {
    pixel_box both;
    if (intersect(area.box, run.area.box, both) && !transfer.zone_outline(area)) return false;
  }
  return transfer.follow_clip(nullptr);
}

}  // namespace rip
