// Display-list objects by kind: making and freeing them.
#include "core/dl/objects.h"

#include <cstring>

#include "core/dl/clip_states.h"
#include "core/dl/member_collector.h"
#include "core/dl/shading/shade_piece.h"
#include "core/dl/shading/shfill_record.h"
#include "core/images/image_record.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

namespace {

// The common header, from what is current.
template <typename Object>
Object* new_object(DlKind kind, size_t size = sizeof(Object)) {
  auto* object = static_cast<Object*>(mm_alloc(mm_pool_dl, size));
  if (!object) return nullptr;
  // Clears the record itself, so pointers that a maker doesn't set start as null. Bytes behind the
  // record, such as words or points, stay unset until the maker fills them.
  dl_object& header = *new (object) Object{};
  header.kind = kind;
  header.state = current_dl_state;
  header.flags = dl_context_flags;
  dl_object_set_color(header, current_dl_color);
  if (trapping_is_active()) trap_note_object(header);
  return object;
}

size_t forms_size(int32_t capacity) {
  // The record already contains one entry: a capacity of 8 adds room for 7 more. The capacity must
  // be at least 1, or the subtraction wraps round.
  return sizeof(dl_forms) + size_t(capacity - 1) * sizeof(dl_form_entry);
}

// Must give the very size that was allocated, since dl_object_free passes it to mm_free. Forms
// therefore go by capacity and not by count. A new kind with fields of its own needs a case here,
// or dl_object_alias would copy just its header.
size_t object_size(dl_object& object) {
  switch (object.kind) {
    case DlKind::rect:
      return sizeof(dl_rect);
    case DlKind::fill:
      return sizeof(dl_fill);
    case DlKind::forms:
      return forms_size(static_cast<const dl_forms&>(object).capacity);
    case DlKind::stencil:
    case DlKind::image:
      return sizeof(dl_image);
    case DlKind::group:
      return sizeof(dl_group);
    case DlKind::piece:
      return sizeof(shade_piece_record) +
             static_cast<shade_piece_record&>(object).words().size_bytes();
    case DlKind::shfill:
      return sizeof(shfill_record) + static_cast<shfill_record&>(object).points().size_bytes();
    default:
      return sizeof(dl_object);
  }
}

}  // namespace

dl_rect* dl_new_rect(const pixel_box& box) {
  auto* rect = new_object<dl_rect>(DlKind::rect);
  if (rect) rect->box = box;
  return rect;
}

dl_fill* dl_new_fill(edge_list* edges, FillFlags rule) {
  auto* fill = new_object<dl_fill>(DlKind::fill);
  if (!fill) return nullptr;
  fill->edges = edges;
  fill->rule = rule;
  return fill;
}

dl_forms* dl_new_forms(int32_t capacity) {
  auto* forms = new_object<dl_forms>(DlKind::forms, forms_size(capacity));
  if (!forms) return nullptr;
  // Needed as soon as the object exists, because object_size computes the block's size from it.
  forms->capacity = capacity;
  forms->count = 0;
  return forms;
}

dl_image* dl_new_image(DlKind kind) {
  auto* image = new_object<dl_image>(kind);
  if (image) image->record = nullptr;
  return image;
}

dl_group* dl_new_group() {
  return new_object<dl_group>(DlKind::group);
}

shade_piece_record* dl_new_piece(std::span<const uint16_t> words) {
  auto* piece = new_object<shade_piece_record>(DlKind::piece,
                                               sizeof(shade_piece_record) + words.size_bytes());
  if (!piece) return nullptr;
  // object_size derives the length of the tail from the record, so the count must match the words
  // allocated: 10 words are 20 bytes behind the record.
  piece->word_count = static_cast<uint32_t>(words.size());
  std::ranges::copy(words, reinterpret_cast<uint16_t*>(piece + 1));
  return piece;
}

shfill_record* dl_new_shfill(std::span<const ps_point> points) {
  auto* record =
      new_object<shfill_record>(DlKind::shfill, sizeof(shfill_record) + points.size_bytes());
  if (!record) return nullptr;
  record->point_count = static_cast<uint32_t>(points.size());
  std::ranges::copy(points, record->points().begin());
  return record;
}

dl_object* dl_object_alias(mm_pool* pool, dl_object& object) {
  const size_t size = object_size(object);
  // A bytewise copy, tail included. It shares the colour, edges, members and image record with the
  // original without adding references, so it is usable only while the original lives.
  // dl_object_free on it would release them a second time; only its block may be given back, to
  // `pool`.
  void* block = mm_alloc(pool, size);
  return block ? static_cast<dl_object*>(std::memcpy(block, &object, size)) : nullptr;
}

void dl_object_free(dl_object* object) {
  dl_color_unref(object->color);
  if (object->kind == DlKind::fill) dl_fill_shape_free(static_cast<dl_fill*>(object)->edges);
  if (object->kind == DlKind::stencil || object->kind == DlKind::image) {
    image_dl_record_free(static_cast<dl_image*>(object)->record);
  }
  if (object->kind == DlKind::group) {
    // Frees the members through dl_object_free in turn, so a group within a group goes too.
    dl_members_free(static_cast<dl_group*>(object)->members);
    dl_fill_shape_free(static_cast<dl_group*>(object)->outline_trap.edges);
  }
  if (object->kind == DlKind::shfill) {
    // Each corner holds a colour reference of its own beside the one in the header.
    for (shfill_corner& corner : static_cast<shfill_record*>(object)->corners)
      dl_color_unref(corner.color);
  }
  // The size is read from the object's own fields, so nothing above may clear its kind, counts or
  // capacity.
  mm_free(mm_pool_dl, object, object_size(*object));
}

}  // namespace rip
