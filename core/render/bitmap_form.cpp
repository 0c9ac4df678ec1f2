// Memory for stencils.
#include "core/render/bitmap_form.h"

#include <cstring>

namespace rip {

namespace {

// Allocates and frees cleared stencils, each a single block of header, rows and spare word. Both
// sides take their size from block_size, so what is given back matches what was taken.
size_t block_size(size_t data) {
  return sizeof(bitmap_form) + data + sizeof(uint32_t);  // and the spare word
}

}  // namespace

bitmap_form* form_alloc(mm_pool* pool, int32_t width, int32_t height) {
  int32_t stride = row_bytes(width, 1);
  size_t size = size_t(stride) * size_t(height);
  void* block = mm_alloc(pool, block_size(size));
  if (!block) return nullptr;
  auto* form = static_cast<bitmap_form*>(block);
  auto* data = reinterpret_cast<uint8_t*>(form + 1);
  *form = {FormKind::bitmap, width, height, stride, 0, size, data};
  // The length goes past `size` so that the spare word reads as blank pixels.
  std::memset(data, 0, size + sizeof(uint32_t));
  return form;
}

void form_free(mm_pool* pool, bitmap_form* form) {
  if (form) mm_free(pool, form, block_size(form->size));
}

}  // namespace rip
