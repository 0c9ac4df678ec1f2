// Memory for stencils.
#include "core/geometry/bitmap_form.h"

#include <cstring>
#include <span>

namespace rip {

namespace {

// Allocates stencils as one block of header, data and a spare word, and can attach a copy of the
// edges they were made from. The same two size functions serve allocating and freeing, so a form's
// size and its outline's edges.size must not change in between.
size_t block_size(size_t data) {
  return sizeof(bitmap_form) + data + sizeof(uint32_t);  // and the spare word
}

size_t outline_size(const edge_list& edges) {
  return offsetof(form_outline, edges) + edges.size;
}

}  // namespace

bitmap_form* form_alloc(mm_pool* pool, int32_t width, int32_t height) {
  int32_t stride = row_bytes(width, 1);
  bitmap_form* form = form_alloc_coded(pool, width, height, size_t(stride) * size_t(height));
  if (!form) return nullptr;
  form->kind = FormKind::bitmap;
  form->bytes_per_row = stride;
  std::memset(form->data, 0, form->size + sizeof(uint32_t));
  return form;
}

bitmap_form* form_alloc_coded(mm_pool* pool, int32_t width, int32_t height, size_t size) {
  void* block = mm_alloc(pool, block_size(size));
  if (!block) return nullptr;
  auto* form = static_cast<bitmap_form*>(block);
  *form = {FormKind::runs, width, height, 0, 0, size, reinterpret_cast<uint8_t*>(form + 1)};
  return form;
}

void form_free(mm_pool* pool, bitmap_form* form) {
  if (!form) return;
  // The outline came from mm_pool_temp, whichever pool holds the form.
  if (form->outline) mm_free(mm_pool_temp, form->outline, outline_size(form->outline->edges));
  mm_free(pool, form, block_size(form->size));
}

void form_keep_outline(bitmap_form& form, const edge_list& edges, FillFlags rule, int32_t x,
                       int32_t y) {
  // The outline is optional: without memory for it the form stays usable and its outline is left
  // as it was.
  LowMemoryMode optional(kNoVMerror | kPurgeActions);
  auto* block = static_cast<char*>(mm_alloc(mm_pool_temp, outline_size(edges)));
  if (!block) return;
  std::memcpy(block + offsetof(form_outline, edges), &edges, edges.size);
  form.outline = reinterpret_cast<form_outline*>(block);
  form.outline->rule = rule;
  edge_list& kept = form.outline->edges;
  // Read from the original and moved to the form's own origin: with x = 100, an edge at 110 is
  // kept as 10.
  const pixel_box& box = edges.extents;
  kept.extents = {box.x1 - x, box.y1 - y, box.x2 - x, box.y2 - y};
  for (edge_chain& chain : std::span(const_cast<edge_chain*>(kept.chains()), kept.chain_count)) {
    chain.x -= x;
    chain.y -= y;
    chain.bottom -= y;
  }
}

}  // namespace rip
