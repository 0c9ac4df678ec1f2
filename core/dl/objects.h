// How display-list objects are made, added to the page and freed.
#pragma once

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/geometry/points.h"

namespace rip {

struct dl_group;
struct dl_member_list;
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

// A copy that shares all that the object refers to, and is never freed by itself; null after
// VMerror.
[[nodiscard]] dl_object* dl_object_alias(mm_pool* pool, dl_object& object);
// Releases the colour and whatever else belongs to the object alone.
void dl_object_free(dl_object* object);

// Hangs the object into the page's bands. `skipped`: as it was when the object was painted, which
// may have been held back since.
AddResult dl_page_add_object(dl_object* object, const pixel_box& bounds,
                             bool skipped = current_page_skipped());
// What that takes from the page's pool, besides the object.
size_t dl_nodes_size(const pixel_box& bounds);

// The same for other bands of the page's geometry, with nodes from the pool.
AddResult dl_bands_add_object(dl_band* bands, mm_pool* pool, dl_object* object,
                              const pixel_box& bounds);
// Bands that begin with the object and have no other; null after VMerror.
[[nodiscard]] dl_band* dl_new_bands(mm_pool* pool, dl_object* erase);
// While trapping is active: all that the page's bands have behind the erase object, in its order.
const dl_member_list& dl_page_objects();
// Tells the screens which levels its colour needs.
void dl_announce_levels(const dl_object& object);
// Offers a new object to the device and frees it unless it was kept. False after VMerror.
[[nodiscard]] bool dl_add_new_object(dl_object* object, const pixel_box& bounds);

}  // namespace rip
