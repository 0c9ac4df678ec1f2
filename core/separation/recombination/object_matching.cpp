// Comparing and merging objects, kind by kind.
#include "core/separation/recombination/object_matching.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/dl/dl_pattern.h"
#include "core/dl/shading/shfill_record.h"
#include "core/graphics/gstate.h"
#include "core/images/image_record.h"
#include "core/interp/vm.h"
#include "core/render/images/image_samples.h"
#include "memory/hash_chains.h"

namespace rip {

namespace {

// Tells whether marks from two plates are one object, and merges those that are. The exact test
// wants the same kind, clip shapes, pattern and content, and the match key is built so that equal
// marks get equal keys. The tolerant tests compare descriptions, boxes and clip chains instead,
// within a tolerance that comes from the trap width. Areas are compared by turning each mark into
// a clip element on top of its own clips. Merging checks nothing again: it casts and pairs by what
// a match has established.
template <typename Kind>
const Kind& as(const dl_object& object) {
  // Unchecked, so the kind must have been tested before. Stencils and images are both read as
  // dl_image.
  return static_cast<const Kind&>(object);
}

// Each axis counts by itself and the limit is included: with 1 pixel, (0, 0) and (1, 1) agree.
bool points_agree(ps_point a, ps_point b, double pixels) {
  return std::abs(a.x - b.x) <= pixels && std::abs(a.y - b.y) <= pixels;
}

// Of what is not on the device yet, or can't have been through another matrix.
bool same_point(ps_point a, ps_point b) {
  return a.x == b.x && a.y == b.y;
}

constexpr double kSamePlace = 1e-3;  // pixels
bool same_place(ps_point a, ps_point b) {
  return points_agree(a, b, kSamePlace);
}

// By three corners of the area, which tell where all of it goes.
bool take_alike(const ps_matrix& a, const ps_matrix& b, const ps_box& area, double pixels) {
  // Three corners fix an affine matrix. The fourth is second plus third minus first, so it can be
  // off by up to three times `pixels`.
  return std::ranges::all_of(
      std::initializer_list<ps_point>{{area.x1, area.y1}, {area.x2, area.y1}, {area.x1, area.y2}},
      [&](ps_point corner) {
        return points_agree(transform_point(corner, a), transform_point(corner, b), pixels);
      });
}

// The rule counts as well, since the same edges can enclose other pixels under another one.
bool dl_fill_merge(const dl_fill& a, const dl_fill& b) {
  return a.rule == b.rule && dl_shapes_equal(*a.edges, *b.edges);
}

// ---------------------------------------------------------------- characters

bool dl_forms_equal(const bitmap_form& a, const bitmap_form& b) {
  // Sizes are compared before the bytes, which keeps memcmp within both bitmaps.
  return &a == &b || (a.kind == b.kind && a.width == b.width && a.height == b.height &&
                      a.size == b.size && std::memcmp(a.data, b.data, a.size) == 0);
}

bool dl_forms_merge(const dl_forms& a, const dl_forms& b) {
  // Entries are paired in order and the counts must be equal, so the same characters in another
  // order don't merge.
  return std::equal(a.entries, a.entries + a.count, b.entries, b.entries + b.count,
                    [](const dl_form_entry& one, const dl_form_entry& other) {
                      return one.x == other.x && one.y == other.y &&
                             dl_forms_equal(*one.form, *other.form);
                    });
}

// Of screens that are bitmaps.
bool dl_patterns_equal(const dl_pattern* a, const dl_pattern* b) {
  if (a == b) return true;
  if (!a || !b) return false;
  const tile_lattice &one = a->lattice, &other = b->lattice;
  if (!same_point(one.x_step, other.x_step) || !same_point(one.y_step, other.y_step)) return false;
  auto bitmap = [](const dl_pattern& pattern) -> const dl_forms& {
    return as<dl_forms>(*pattern.cell.first->members().back().object);
  };
  return dl_forms_merge(bitmap(*a), bitmap(*b));
}

bool characters_agree(const dl_form_entry& a, const dl_form_entry& b) {
  // The worst of the three differences decides. At x 100 and 102 with widths 10 and 11 it is 2,
  // which still agrees; at 103 it is 3 and doesn't. The bitmaps themselves aren't compared.
  const int32_t apart =
      std::max({std::abs(a.x - b.x), std::abs(a.y - b.y), std::abs(a.form->width - b.form->width)});
  return a.form->height == b.form->height && apart <= match_tolerance::kOfCharacters;
}

// ---------------------------------------------------------------- images

bool same_size(const image_geometry& one, const image_geometry& other) {
  return one.width == other.width && one.height == other.height && one.rotated == other.rotated &&
         one.transposed == other.transposed;
}

// Must hold before same_bits, which reads both stores by the window of the first.
bool same_grid(const image_dl_record& a, const image_dl_record& b) {
  return a.window == b.window && same_size(a.geometry, b.geometry);
}

bool same_bits(const image_dl_record& a, const image_dl_record& b) {
  const StoreInUse one(&a.store), other(&b.store);
  ImageSamples first, second;
  const int32_t columns = a.window.columns;
  for (int32_t row = 0; row < a.window.rows; ++row) {
    // Only the first plane is compared, row by row, up to the first difference.
    if (std::memcmp(first.stretch(*a.store.planes[0], 0, row, columns),
                    second.stretch(*b.store.planes[0], 0, row, columns), size_t(columns)) != 0) {
      return false;
    }
  }
  // After a failed read the rows prove nothing, so the two count as different and stay apart.
  return !first.failed() && !second.failed();
}

// By three corners, whatever the number of samples between them.
bool corners_agree(const image_geometry& a, const image_geometry& b, double pixels) {
  // Corners are given as parts of the picture and scaled to samples here. With 300 samples at 2
  // pixels each, or 600 at 1, {1, 0} lands 600 pixels along in both.
  auto corner = [](const image_geometry& image, ps_point at) {
    return transform_point({at.x * image.width, at.y * image.height}, image.matrix);
  };
  return std::ranges::all_of(
      std::initializer_list<ps_point>{{0, 0}, {1, 0}, {0, 1}},
      [&](ps_point at) { return points_agree(corner(a, at), corner(b, at), pixels); });
}

// The bits come last, as they cost most and need the same grid. Equal bits of another polarity
// would paint the opposite.
bool dl_image_mask_merge(const image_dl_record& a, const image_dl_record& b) {
  return same_grid(a, b) && corners_agree(a.geometry, b.geometry, kSamePlace) &&
         a.polarity == b.polarity && a.stamp == b.stamp && same_bits(a, b);
}

// The samples are left out, since each plate brings its own. The picture may lie a pixel off, but
// its mask may not. Comparing `!a.mask` with `!b.mask` makes sure that both masks exist before
// they are read.
bool dl_image_merge(const image_dl_record& a, const image_dl_record& b) {
  return same_grid(a, b) && corners_agree(a.geometry, b.geometry, 1) && !a.mask == !b.mask &&
         (!a.mask || dl_image_mask_merge(*a.mask, *b.mask));
}

// Black line art is often finer than the colours below it. Then they need not end together. A
// single sample is no picture: it makes room for others.
bool differ_in_resolution(const image_dl_record& a, const image_dl_record& b, int32_t apart) {
  const image_geometry &one = a.geometry, &other = b.geometry;
  auto single = [](const image_geometry& each) { return each.width == 1 && each.height == 1; };
  // Some dimension must differ; pictures of equal size are left to images_agree. So 1200 by 1200
  // samples at half a pixel match 600 by 600 at a whole one.
  return !a.mask && !b.mask && !single(one) && !single(other) &&
         (one.width != other.width || one.height != other.height) && one.rotated == other.rotated &&
         one.transposed == other.transposed && corners_agree(one, other, apart);
}

// The clips may have kept other parts of them, and masks may have other bits.
bool images_agree(const image_dl_record& a, const image_dl_record& b, DlKind kind) {
  // Unlike dl_image_merge, this looks at neither window nor samples. A mask is compared as a
  // stencil, and so has to lie in the same place to a thousandth of a pixel.
  return same_size(a.geometry, b.geometry) && !a.mask == !b.mask &&
         corners_agree(a.geometry, b.geometry, kind == DlKind::stencil ? kSamePlace : 1) &&
         (!a.mask || images_agree(*a.mask, *b.mask, DlKind::stencil));
}

// ---------------------------------------------------------------- shadings

// Procedures may have painted among the records.
std::vector<shfill_record*> records_of(const dl_group& group) {
  std::vector<shfill_record*> records;
  group.members.for_members([&](dl_object& member) {
    if (member.kind == DlKind::shfill) records.push_back(static_cast<shfill_record*>(&member));
    return true;
  });
  return records;
}

// Only geometry and parameters are compared, and of the corners only `t`. Their colours differ
// from plate to plate and are joined in shading_group_merge_tables.
bool dl_shfill_merge(shfill_record* a, shfill_record* b) {
  const shading_axis &one = a->axis, &other = b->axis;
  return a->has_function == b->has_function &&
         std::ranges::equal(a->points(), b->points(), same_place) &&
         std::ranges::equal(one.ends, other.ends, same_point) &&
         std::ranges::equal(one.radii, other.radii) &&
         std::ranges::equal(one.extend, other.extend) &&
         std::ranges::equal(a->corners, b->corners, {}, &shfill_corner::t, &shfill_corner::t);
}

// Records must agree in number and order, and merging relies on that when it pairs them by index.
// Smoothness and flatness may differ, as merging takes the smaller.
bool dl_shade_group_merge(const dl_group& a, const dl_group& b) {
  const shading_info &one = *a.info, &other = *b.info;
  auto same_interval = [](Interval p, Interval q) { return p.low == q.low && p.high == q.high; };
  return one.type == other.type && one.anti_alias == other.anti_alias &&
         matrices_agree(one.ctm, other.ctm, one.bounds) &&
         std::ranges::equal(one.domain, other.domain, same_interval) &&
         std::ranges::equal(records_of(a), records_of(b), dl_shfill_merge);
}

// ---------------------------------------------------------------- within a tolerance

bool boxes_agree(const pixel_box& a, const pixel_box& b, int64_t tolerance) {
  // In 64 bits, so that the difference of two far sides can't overflow.
  auto agree = [tolerance](int64_t one, int64_t other) {
    return std::abs(one - other) <= tolerance;
  };
  return agree(a.x1, b.x1) && agree(a.y1, b.y1) && agree(a.x2, b.x2) && agree(a.y2, b.y2);
}

bool clip_shapes_agree(const dl_clip_element& a, const dl_clip_element& b,
                       const match_tolerance& tolerance) {
  if (a.rule != b.rule || a.outside != b.outside) return false;
  if (dl_shapes_equal(*a.shape, *b.shape)) return true;
  // A description on one side only never agrees, not even in the weak test. That test lets pass
  // just those pairs where both have none.
  if (!a.description || !b.description) return !a.description && !b.description && tolerance.weak;
  return shape_descriptions_agree(*a.description, *b.description, tolerance.width);
}

// Both chains are walked in step from the innermost clip, so the same clips in another order don't
// agree.
bool clip_chains_agree(const dl_clip_element* one, const dl_clip_element* other,
                       const match_tolerance& tolerance) {
  for (; one && other; one = one->parent, other = other->parent) {
    if (!clip_shapes_agree(*one, *other, tolerance)) return false;
  }
  // If one chain is longer, it has a clip that the other lacks.
  return !one && !other;
}

// Where a rectangle, a fill or a gradient paints, as a clip.
dl_clip_element area_of(const plate_mark& mark) {
  // The result points to the mark's clips, edges and description, and must not outlive them. For
  // all but fills the shape stays null, and the box tells the area.
  const dl_clip_element* clip = mark.object.state->clip->shapes();
  dl_clip_element area = {mark.bounds, clip, nullptr, {}, false, {}};
  if (mark.object.kind != DlKind::fill) return area;
  const auto& fill = as<dl_fill>(mark.object);
  // As `clippath fill` does.
  const bool fills_clip = clip && !clip->outside && dl_shapes_equal(*clip->shape, *fill.edges);
  if (fills_clip) return area;
  area.shape = fill.edges;
  area.rule = fill.rule;
  if (mark.shape.known()) area.description = &mark.shape;
  return area;
}

// A picture that is turned doesn't fill its box.
bool is_turned(const dl_object& object) {
  return object.kind == DlKind::image && as<dl_image>(object).record->geometry.rotated;
}

dl_shape_description shape_of(const plate_mark& mark) {
  if (!is_turned(mark.object)) return mark.shape;
  const image_geometry& image = as<dl_image>(mark.object).record->geometry;
  // Half the width and height as vectors from the centre, so without the matrix's translation. For
  // 200 by 100 samples these are (100, 0) and (0, 50) before the matrix, and the centre is (100,
  // 50).
  const ps_point across = transform_vector({image.width / 2.0, 0}, image.matrix),
                 down = transform_vector({0, image.height / 2.0}, image.matrix);
  dl_shape_description shape;
  shape.kind = ShapeKind::rectangle;
  shape.centre = transform_point({image.width / 2.0, image.height / 2.0}, image.matrix);
  shape.axes[0] = across;
  shape.axes[1] = down;
  return shape;
}

// Equal ones come here when only their clips differ.
bool shapes_agree(const plate_mark& held, const plate_mark& mark,
                  const match_tolerance& tolerance) {
  const dl_object &a = held.object, &b = mark.object;
  // Comes before the kinds are compared, so that a rectangle on one plate can match a fill on
  // another. Below, the kinds must be equal, because the casts depend on it.
  if (shape_descriptions_agree(held.shape, mark.shape, tolerance.width)) return true;
  if (a.kind != b.kind) return false;
  switch (a.kind) {
    case DlKind::rect:
      return as<dl_rect>(a).box == as<dl_rect>(b).box;
    case DlKind::fill:
      return dl_fill_merge(as<dl_fill>(a), as<dl_fill>(b));
    case DlKind::forms:
      return std::equal(as<dl_forms>(a).entries, as<dl_forms>(a).entries + as<dl_forms>(a).count,
                        as<dl_forms>(b).entries, as<dl_forms>(b).entries + as<dl_forms>(b).count,
                        characters_agree);
    case DlKind::stencil:
    case DlKind::image:
      // Only pictures may differ in resolution; for stencils images_agree decides alone.
      return images_agree(*as<dl_image>(a).record, *as<dl_image>(b).record, a.kind) ||
             (a.kind == DlKind::image &&
              differ_in_resolution(*as<dl_image>(a).record, *as<dl_image>(b).record,
                                   tolerance.reach()));
    case DlKind::group:
      return dl_shade_group_merge(as<dl_group>(a), as<dl_group>(b));
    default:
      return false;
  }
}

}  // namespace

match_tolerance current_match_tolerance() {
  constexpr double kWidest = 1e6;
  const ps_matrix& m = current_gstate->device.matrix;
  // Pixels along each device axis for one unit of user space, whichever way the matrix turns.
  const ps_point point = {std::hypot(m.a, m.c), std::hypot(m.b, m.d)};
  const ps_point trap = point * std::abs(vm->user.RecombineTrapWidth);
  // Capped before it becomes an integer, which a huge trap width would overflow. At 10 pixels a
  // unit, a trap of 0.25 gives 2.5 pixels, and boxes may differ by ceil(2 * 2.5) = 5.
  const double widest = std::min(std::max(trap.x, trap.y), kWidest);
  return {trap + shape_tolerances_for(m).position, int32_t(std::ceil(2 * widest)),
          vm->user.RecombineWeakMergeTest};
}

bool matrices_agree(const ps_matrix& a, const ps_matrix& b, const ps_box& area) {
  return take_alike(a, b, area, kSamePlace);
}

uint32_t dl_object_match_key(const dl_object& object, const pixel_box& bounds) {
  uint32_t key = static_cast<uint32_t>(object.kind);
  // Equal pictures can have different bounds, as they may lie a pixel apart, so only their size
  // goes into the key. Whatever is hashed here must also be required by recombine_objects_equal,
  // or equal objects would miss each other.
  if (object.kind == DlKind::image) {
    const image_geometry& geometry = as<dl_image>(object).record->geometry;
    return hash_mix(hash_mix(key, uint32_t(geometry.width)), uint32_t(geometry.height));
  }
  for (int32_t side : {bounds.x1, bounds.y1, bounds.x2, bounds.y2})
    key = hash_mix(key, uint32_t(side));
  return key;
}

bool recombine_objects_equal(const plate_mark& held_mark, const plate_mark& mark) {
  const dl_object &held = held_mark.object, &object = mark.object;
  const bool same_bounds = held_mark.bounds == mark.bounds;
  // Clip shapes are compared by address: chains that are alike but separate don't count as equal
  // here, only in the tolerant match.
  if (held.kind != object.kind || held.state->clip->shapes() != object.state->clip->shapes() ||
      !dl_patterns_equal(held.state->pattern, object.state->pattern)) {
    return false;
  }
  if (object.kind == DlKind::image) {
    // Under one and the same clip, the bounds of pictures may differ by the pixel that
    // dl_image_merge allows.
    return (held.state->clip == object.state->clip || same_bounds) &&
           dl_image_merge(*as<dl_image>(held).record, *as<dl_image>(object).record);
  }
  if (!same_bounds) return false;
  switch (object.kind) {
    case DlKind::rect:
      // Kind, clip shapes, pattern and bounds are the same by now, and a rectangle has nothing
      // more to compare.
      return true;
    case DlKind::fill:
      return dl_fill_merge(as<dl_fill>(held), as<dl_fill>(object));
    case DlKind::forms:
      return dl_forms_merge(as<dl_forms>(held), as<dl_forms>(object));
    case DlKind::stencil:
      return dl_image_mask_merge(*as<dl_image>(held).record, *as<dl_image>(object).record);
    case DlKind::group:
      return dl_shade_group_merge(as<dl_group>(held), as<dl_group>(object));
    default:
      return false;
  }
}

bool dl_state_match_tolerant(const dl_state& a, const dl_state& b, const match_tolerance& tolerance,
                             ClipBoxes boxes) {
  if (a.clip == b.clip) return true;
  const pixel_box both = unite(a.clip->box, b.clip->box);
  // The union equals one of the boxes just when that one contains the other: 0 to 100 and 20 to 60
  // unite to 0 to 100.
  const bool one_contains = both == a.clip->box || both == b.clip->box;
  if (boxes != ClipBoxes::any && !(boxes == ClipBoxes::may_contain && one_contains) &&
      !boxes_agree(a.clip->box, b.clip->box, tolerance.pixels)) {
    return false;
  }
  const dl_clip_element *one = a.clip->shapes(), *other = b.clip->shapes();
  // A state without clip shapes agrees with any chain. Only the boxes have been compared then, and
  // with ClipBoxes::any not even those.
  return !one || !other || clip_chains_agree(one, other, tolerance);
}

bool recombine_areas_agree(const plate_mark& a, const plate_mark& b,
                           const match_tolerance& tolerance) {
  // The box of a turned picture is larger than what it paints, so its true outline is compared,
  // and the clips separately.
  if (is_turned(a.object) || is_turned(b.object)) {
    return shape_descriptions_agree(shape_of(a), shape_of(b), tolerance.width) &&
           clip_chains_agree(a.object.state->clip->shapes(), b.object.state->clip->shapes(),
                             tolerance);
  }
  const dl_clip_element one = area_of(a), other = area_of(b);
  return boxes_agree(one.box, other.box, tolerance.pixels) &&
         clip_chains_agree(one.shapes(), other.shapes(), tolerance);
}

bool recombine_area_covers(const plate_mark& lower, const plate_mark& upper,
                           const match_tolerance& tolerance) {
  const dl_clip_element below = area_of(lower), above = area_of(upper);
  // Whatever cuts the lower mark must cut the upper one too, at any depth of its chain. The upper
  // may have further clips, which only make it smaller.
  auto cuts_upper = [&](const dl_clip_element& shape) {
    for (const dl_clip_element* each = above.shapes(); each; each = each->parent) {
      if (clip_shapes_agree(*each, shape, tolerance) &&
          (!tolerance.weak || boxes_agree(each->box, shape.box, tolerance.pixels))) {
        return true;
      }
    }
    return false;
  };
  // The upper box may stick out by the tolerance: 0 to 100 below and 10 to 103 above unite to 0 to
  // 103, which passes with 3 pixels.
  if (!boxes_agree(unite(below.box, above.box), below.box, tolerance.pixels)) return false;
  for (const dl_clip_element* each = below.shapes(); each; each = each->parent) {
    if (!cuts_upper(*each)) return false;
  }
  return true;
}

// What can be seen of them has the same box, whatever lies beyond it. Of a picture each plate may
// show another part.
bool recombine_objects_match(const plate_mark& held, const plate_mark& mark,
                             const match_tolerance& tolerance) {
  const DlKind kind = mark.object.kind;
  const bool picture = kind == DlKind::image || kind == DlKind::stencil;
  const int32_t apart = kind == DlKind::forms ? tolerance.reach() : tolerance.pixels;
  pixel_box common;
  // Pictures need only overlap, while other marks need boxes that agree. For characters that is at
  // least the 2 pixels by which each may be off.
  return (picture ? intersect(held.bounds, mark.bounds, common)
                  : boxes_agree(held.bounds, mark.bounds, apart)) &&
         shapes_agree(held, mark, tolerance) &&
         dl_state_match_tolerant(*held.object.state, *mark.object.state, tolerance,
                                 picture ? ClipBoxes::any : ClipBoxes::may_contain);
}

// An ink that both have is the newer one's: the other's plate has been erased since.
bool shading_group_merge_tables(dl_group& held, const dl_group& group) {
  shading_info& info = *held.info;
  // The smaller value is the stricter, so the merged shading is painted as finely as either plate
  // asked.
  info.smoothness = std::min(info.smoothness, group.info->smoothness);
  info.flatness = std::min(info.flatness, group.info->flatness);
  // With tables, the corners' colours are left alone. Without them, the colours are merged corner
  // by corner, up to the first corner that has none.
  if (!group.info->tables.empty()) return shading_info_add_tables(info, group.info->tables);
  const std::vector<shfill_record*> ours = records_of(held), theirs = records_of(group);
  for (size_t i = 0; i < ours.size(); ++i) {
    for (size_t corner = 0; corner < 4 && ours[i]->corners[corner].color; ++corner) {
      dl_color_entry *&color = ours[i]->corners[corner].color, *older = color;
      dl_color_assign(color, theirs[i]->corners[corner].color);
      const bool merged = dl_color_merge_override(color, older);
      dl_color_unref(older);
      // Corners done before a failure keep their merged colours, so the held group is then only
      // partly merged.
      if (!merged) return false;
    }
  }
  return true;
}

// Both must be of one kind, as the second is cast by the kind of the first. The object's own
// colour comes last and stays as it was if samples or shading fail.
bool recombine_merge_objects(dl_object& held, dl_object& object) {
  if (held.kind == DlKind::image) {
    image_dl_record &to = *as<dl_image>(held).record, &from = *as<dl_image>(object).record;
    if (!image_store_merge(from.store, to.store) ||
        !image_expander_merge_planes(from.expander, to.expander)) {
      return false;
    }
    // What was known of the tint held for the planes before the merge, and the new ones may vary.
    to.one_tint = Flatness::unknown;
  }
  return (held.kind != DlKind::group ||
          shading_group_merge_tables(static_cast<dl_group&>(held), as<dl_group>(object))) &&
         dl_color_merge_override(held.color, object.color);
}

}  // namespace rip
