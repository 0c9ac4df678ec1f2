// What each kind of display-list object holds beyond the common header, and how objects are made,
// copied and freed.
#pragma once

#include "core/dl/display_list.h"
#include "core/dl/edge_list.h"
#include "core/dl/bitmap_form.h"

namespace rip {

struct dl_rect : dl_object {
  pixel_box box;  // not clipped
};

struct dl_fill : dl_object {
  edge_list* edges;
  FillFlags rule;
};

struct dl_form_entry {
  const bitmap_form* form;
  int32_t x;  // of its top left pixel
  int32_t y;
};

struct dl_forms : dl_object {
  int32_t capacity;
  int32_t count;
  dl_form_entry entries[1];  // `capacity` of them
};

// An object of this kind in the current colour, state and page context; null after VMerror.
[[nodiscard]] dl_rect* dl_new_rect(const pixel_box& box);
[[nodiscard]] dl_fill* dl_new_fill(edge_list* edges, FillFlags rule);
[[nodiscard]] dl_forms* dl_new_forms(int32_t capacity);

// Releases the colour and whatever else belongs to the object alone.
void dl_object_free(dl_object* object);

// Hangs the object into the page's bands.
AddResult dl_page_add_object(dl_object* object, const pixel_box& bounds);

}  // namespace rip
