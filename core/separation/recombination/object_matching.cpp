// Comparing and merging objects, kind by kind.
#include "core/separation/recombination/object_matching.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "core/colour/plate_mixture.h"
#include "core/dl/shading/shfill_record.h"
#include "core/images/image_record.h"
#include "core/render/image_samples.h"
#include "memory/hash_chains.h"

namespace rip {

namespace {

template <typename Kind>
const Kind& as(const dl_object& object) {
  return static_cast<const Kind&>(object);
}

// ---------------------------------------------------------------- characters

bool dl_forms_equal(const bitmap_form& a, const bitmap_form& b) {
  return &a == &b || (a.kind == b.kind && a.width == b.width && a.height == b.height &&
                      a.size == b.size && std::memcmp(a.data, b.data, a.size) == 0);
}

bool dl_forms_merge(const dl_forms& a, const dl_forms& b) {
  return std::equal(a.entries, a.entries + a.count, b.entries, b.entries + b.count,
                    [](const dl_form_entry& one, const dl_form_entry& other) {
                      return one.x == other.x && one.y == other.y &&
                             dl_forms_equal(*one.form, *other.form);
                    });
}

// ---------------------------------------------------------------- images

bool same_grid(const image_dl_record& a, const image_dl_record& b) {
  const image_geometry &one = a.geometry, &other = b.geometry;
  return a.window == b.window && one.width == other.width && one.height == other.height &&
         one.rotated == other.rotated && one.transposed == other.transposed;
}

bool same_bits(const image_dl_record& a, const image_dl_record& b) {
  const StoreInUse one(&a.store), other(&b.store);
  ImageSamples first, second;
  const int32_t columns = a.window.columns;
  for (int32_t row = 0; row < a.window.rows; ++row) {
    if (std::memcmp(first.stretch(*a.store.planes[0], 0, row, columns),
                    second.stretch(*b.store.planes[0], 0, row, columns), size_t(columns)) != 0) {
      return false;
    }
  }
  return !first.failed() && !second.failed();
}

bool dl_image_mask_merge(const image_dl_record& a, const image_dl_record& b) {
  return same_grid(a, b) && a.geometry.matrix == b.geometry.matrix && a.polarity == b.polarity &&
         a.stamp == b.stamp && same_bits(a, b);
}

bool corners_agree(const image_geometry& a, const image_geometry& b) {
  const double width = a.width, height = a.height;
  return std::ranges::all_of(
      std::initializer_list<ps_point>{{0, 0}, {width, 0}, {0, height}}, [&](ps_point corner) {
        const ps_point one = transform_point(corner, a.matrix),
                       other = transform_point(corner, b.matrix);
        return std::abs(one.x - other.x) <= 1 && std::abs(one.y - other.y) <= 1;
      });
}

bool dl_image_merge(const image_dl_record& a, const image_dl_record& b) {
  return same_grid(a, b) && corners_agree(a.geometry, b.geometry) && !a.mask == !b.mask &&
         (!a.mask || dl_image_mask_merge(*a.mask, *b.mask));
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

bool same_point(ps_point a, ps_point b) {
  return a.x == b.x && a.y == b.y;
}

bool dl_shfill_merge(shfill_record* a, shfill_record* b) {
  const shading_axis &one = a->axis, &other = b->axis;
  return a->has_function == b->has_function &&
         std::ranges::equal(a->points(), b->points(), same_point) &&
         std::ranges::equal(one.ends, other.ends, same_point) &&
         std::ranges::equal(one.radii, other.radii) &&
         std::ranges::equal(one.extend, other.extend) &&
         std::ranges::equal(a->corners, b->corners, {}, &shfill_corner::t, &shfill_corner::t);
}

bool dl_shade_group_merge(const dl_group& a, const dl_group& b) {
  const shading_info &one = *a.info, &other = *b.info;
  auto same_interval = [](Interval p, Interval q) { return p.low == q.low && p.high == q.high; };
  return one.type == other.type && one.anti_alias == other.anti_alias && one.ctm == other.ctm &&
         std::ranges::equal(one.domain, other.domain, same_interval) &&
         std::ranges::equal(records_of(a), records_of(b), dl_shfill_merge);
}

bool shading_group_merge_tables(dl_group& held, const dl_group& group) {
  shading_info& info = *held.info;
  info.smoothness = std::min(info.smoothness, group.info->smoothness);
  info.flatness = std::min(info.flatness, group.info->flatness);
  if (const size_t count = info.tables.size() + group.info->tables.size(); count > 0) {
    auto* tables = static_cast<shading_table*>(mm_alloc(mm_pool_dl, count * sizeof(shading_table)));
    if (!tables) return false;
    std::ranges::copy(group.info->tables, std::ranges::copy(info.tables, tables).out);
    info.tables = {tables, count};
    return true;
  }
  const std::vector<shfill_record*> ours = records_of(held), theirs = records_of(group);
  for (size_t i = 0; i < ours.size(); ++i) {
    for (size_t corner = 0; corner < 4 && ours[i]->corners[corner].color; ++corner) {
      if (!dl_color_merge_override(ours[i]->corners[corner].color,
                                   theirs[i]->corners[corner].color))
        return false;
    }
  }
  return true;
}

}  // namespace

bool dl_object_is_captured(const dl_object& object) {
  const dl_color_entry& color = *object.color;
  return color.kind == ColorKind::colorants && color.listed > 0 &&
         color.colorants()[0] >= kFirstPlateColorant;
}

uint32_t dl_object_match_key(const dl_object& object, const pixel_box& bounds) {
  uint32_t key = static_cast<uint32_t>(object.kind);
  if (object.kind == DlKind::image) {
    const image_geometry& geometry = as<dl_image>(object).record->geometry;
    return hash_mix(hash_mix(key, uint32_t(geometry.width)), uint32_t(geometry.height));
  }
  for (int32_t side : {bounds.x1, bounds.y1, bounds.x2, bounds.y2})
    key = hash_mix(key, uint32_t(side));
  return key;
}

bool recombine_objects_match(const dl_object& held, const pixel_box& held_bounds,
                             const dl_object& object, const pixel_box& bounds) {
  if (held.kind != object.kind || held.state->clip->shapes() != object.state->clip->shapes())
    return false;
  if (object.kind == DlKind::image) {
    return (held.state->clip == object.state->clip || held_bounds == bounds) &&
           dl_image_merge(*as<dl_image>(held).record, *as<dl_image>(object).record);
  }
  if (held_bounds != bounds) return false;
  switch (object.kind) {
    case DlKind::rect:
      return true;
    case DlKind::fill:
      return as<dl_fill>(held).rule == as<dl_fill>(object).rule &&
             dl_shapes_equal(*as<dl_fill>(held).edges, *as<dl_fill>(object).edges);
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

bool recombine_merge_objects(dl_object& held, dl_object& object) {
  if (held.kind == DlKind::image) {
    image_dl_record &to = *as<dl_image>(held).record, &from = *as<dl_image>(object).record;
    if (!image_store_merge(from.store, to.store) ||
        !image_expander_merge_planes(from.expander, to.expander)) {
      return false;
    }
  }
  return (held.kind != DlKind::group ||
          shading_group_merge_tables(static_cast<dl_group&>(held), as<dl_group>(object))) &&
         dl_color_merge_override(held.color, object.color);
}

}  // namespace rip
