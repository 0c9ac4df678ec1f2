// Memory for stencils.
#include "core/dl/bitmap_form.h"

#include <cstring>

namespace rip {

namespace {

size_t block_size(size_t data) {
  return sizeof(bitmap_form) + data + sizeof(uint32_t);  // and the spare word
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
  if (form) mm_free(pool, form, block_size(form->size));
}

}  // namespace rip
