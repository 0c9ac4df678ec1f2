// How display-list objects are made, added to the page and freed.
#pragma once

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/geometry/points.h"

namespace rip {

struct dl_group;
struct shade_piece_record;
struct shfill_record;

// An object of this kind in the current colour, state and page context; null after VMerror.
[[nodiscard]] dl_rect* dl_new_rect(const pixel_box& box);
[[nodiscard]] dl_fill* dl_new_fill(edge_list* edges, FillFlags rule);
[[nodiscard]] dl_forms* dl_new_forms(int32_t capacity);
[[nodiscard]] dl_image* dl_new_image(DlKind kind);  // without a record yet
[[nodiscard]] dl_group* dl_new_group();
// With a copy of what lies behind the record.
[[nodiscard]] shade_piece_record* dl_new_piece(std::span<const uint16_t> words);
[[nodiscard]] shfill_record* dl_new_shfill(std::span<const ps_point> points);

// Releases the colour and whatever else belongs to the object alone.
void dl_object_free(dl_object* object);

// Hangs the object into the page's bands.
AddResult dl_page_add_object(dl_object* object, const pixel_box& bounds);

// Tells the screens which levels its colour needs.
void dl_announce_levels(const dl_object& object);
// Offers a new object to the device and frees it unless it was kept. False after VMerror.
[[nodiscard]] bool dl_add_new_object(dl_object* object, const pixel_box& bounds);

}  // namespace rip
