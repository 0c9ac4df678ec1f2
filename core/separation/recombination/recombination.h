// Joining a job that comes as one gray page for each ink into colour pages again.
//
// Each showpage ends a plate. Its gray objects are captured instead of going to the bands, and
// matched with those of the plates before. When the page is complete their inks are converted, and
// only then do they become the page's display list. Where what an ink looks like depends on the
// others, the pixels of the plates are converted in place of their objects; see joined_pixels.h.
//
// A page whose first plate paints in colour is none of that: from there on nothing is intercepted
// until it ends. undecided_page.h tells what becomes of the gray that has come before.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "core/colour/plate_mixture.h"
#include "core/dl/device_operations.h"

namespace rip {

struct color_chain_head;
struct dl_shape_description;
struct gstate_record;
struct vignette_candidate;
struct vignette_record;

inline bool recombine_active = false;        // the device has Preseparation
inline bool recombine_intercepting = false;  // and what is painted is the job's
// Transfer functions have made a negative of the paper; of the next page's once a plate is shown.
inline bool recombine_on_negative = false;

// Of the plates that the pages on the sheet have been joined of, if it is to have no others that
// are bare.
inline std::vector<std::string> recombine_joined_inks;

inline bool recombine_is_active() {
  return recombine_active;
}
inline bool recombine_is_intercepting() {
  return recombine_intercepting;
}

// At start-up.
void recombine_init();
// A device is installed.
void recombine_switch(bool on);

// What the device paints for itself goes straight to the page.
class RecombinationSuspended {
 public:
  RecombinationSuspended();
  ~RecombinationSuspended();
  RecombinationSuspended(const RecombinationSuspended&) = delete;
  RecombinationSuspended& operator=(const RecombinationSuspended&) = delete;
};

// ---- painting, while it is intercepted

// Before a mark. The first one settles the name of its plate, which may send the held page out, and
// a colour may show that the page has no plates.
[[nodiscard]] bool recombine_prepare_paint(int color_type);
// For operators that take positions from the matrix before they prepare the device: on an imposed
// page the next one lies elsewhere. May be called at any time.
[[nodiscard]] bool recombine_place_plate_now();
[[nodiscard]] inline bool recombine_place_plate() {
  return !recombine_intercepting || recombine_place_plate_now();
}
// The colorant that the colour type's colour is captured as; -1 when it is painted as it is.
int32_t recombine_separation_of(const gstate_record& gstate, int color_type);
// Gray may turn out to be on a composite page.
bool recombine_is_undecided();
// Transfer functions turn the plates around. They are captured as they would be without, and the
// colours that they make are turned around.
bool recombine_is_negative();
// That of the page's latest plate, or kNoColorant.
int32_t recombine_plate_colorant();
// Counts the plates that have begun, of all pages.
uint32_t recombine_plate_serial();
// Its colour has inks of plates, and no levels of the page.
bool dl_object_is_captured(const dl_object& object);
AddResult recombine_add_object(dl_object* object, const pixel_box& bounds);
AddResult recombine_add_object(dl_object* object, const pixel_box& bounds,
                               const dl_shape_description& shape);
// Takes the outline, and the objects that it keeps. `merged` when it is no new blend.
AddResult recombine_add_vignette(std::span<vignette_candidate> members,
                                 const vignette_record& record);
// Only pages that are no plate may have patterns. Otherwise false, after telling the monitor and
// configurationerror.
[[nodiscard]] bool recombine_allows_pattern();

// The inks of the page that is being converted, for its colour chains.
std::span<const plate_ink> recombine_plate_inks();

// ---- the page cycle

// At least one plate has had its showpage.
bool recombine_has_separations();
// The page may be painted in parts: nothing is held back of it, or only gray that nothing makes a
// plate's.
bool recombine_can_go_on_without_plates();
// From here on nothing is intercepted on it. False after an error; the page is incomplete then.
[[nodiscard]] bool recombine_go_on_without_plates();
// All that has been shown of the page is gray that no name gives an ink. It is no plate if none
// follows, whatever its screen, unless the document has shown that its screens tell inks.
bool recombine_found_gray_page();
// The plate in progress has been painted on, ...
bool recombine_plate_is_open();
// ... and something of it can be seen.
bool recombine_plate_is_marked();

// At showpage, or when the plate is shown because its device goes. A showpage may still follow
// then, which makes no other plate. The page gets the copies of its last plate.
enum class PlateEnd { showpage, device_goes };
[[nodiscard]] bool recombine_end_plate(int32_t copies, PlateEnd end);
// Covers the marks of the plate in progress.
[[nodiscard]] bool recombine_erase_plate();
// With this graphics state, which has a like device, the plate in progress loses its marks, as it
// would as a page of its own.
bool recombine_loses_plate(const gstate_record& state);
// Another one is current.
[[nodiscard]] bool recombine_follow_device();
// The plate in progress goes on under the device that the current graphics state has now.
void recombine_keep_plate();
// Puts the plates that have ended on the display list, if the page is `wanted`.
[[nodiscard]] bool recombine_end_page_steps(bool wanted, int32_t& copies);
// The display list is being dropped.
void recombine_reset();

}  // namespace rip
