// Finding blends that a job paints as many thin fills, so that each becomes one object.
//
// A fill or stroke is painted as ever, but its object is caught on the way to the page. While
// shapes and colours go on step by step the objects are held back as the candidates of a run. When
// that ends they become one vignette, or go to the page one by one. Members keep their own shapes
// and clips, so the same pixels are painted either way.
#pragma once

#include "core/dl/device_operations.h"
#include "core/geometry/points.h"
#include "core/interp/vm.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/trapping/trapping.h"

namespace rip {

struct path_record;
struct stroke_params;

// An object is to be caught, or a run is held back: new objects go to vignette_add_object.
inline bool vignette_intercepts = false;

inline bool vignette_wanted_on_page() {
  return vm->user.VignetteDetect || vm->user.VignetteReplacement || trapping_is_active();
}
inline bool vignette_detection_wanted() {
  return vignette_wanted_on_page() || recombine_is_intercepting();
}

// For a shape that the hooks watch, after the device has been prepared. `delayed`: they are asked
// when its run has ended. Otherwise they have been asked about all before it.
[[nodiscard]] bool vignette_ask_hooks_later(bool candidate, bool& delayed);
[[nodiscard]] inline bool vignette_delay_hooks(bool candidate, bool& delayed) {
  return !(vignette_intercepts || vignette_detection_wanted()) ||
         vignette_ask_hooks_later(candidate, delayed);
}
// Whether the stroke is sure to be one object.
bool vignette_stroke_pretest(const stroke_params& stroke);

// After the device has been prepared. `catching`: the shape that is painted now has to be offered
// afterwards, with the outcome of painting it. Otherwise the run has ended.
[[nodiscard]] bool vignette_catch_next(bool& catching);
[[nodiscard]] inline bool vignette_capture_begin(bool& catching) {
  return !(vignette_intercepts || vignette_detection_wanted()) || vignette_catch_next(catching);
}

struct vignette_offer {
  int color_type;
  bool painted;  // without an error
  bool hooks_delayed = false;
};
[[nodiscard]] bool vignette_offer_fill(const path_record& path, FillFlags rule,
                                       vignette_offer offer);
[[nodiscard]] bool vignette_offer_rectangle(const ps_point (&corners)[4], vignette_offer offer);
[[nodiscard]] bool vignette_offer_stroke(const stroke_params& stroke, vignette_offer offer);

// Takes the object over.
[[nodiscard]] bool vignette_add_object(dl_object* object, const pixel_box& bounds);

// Before anything else is painted, and before anything looks at the page. The hooks, and the
// procedures for StartVignette and EndVignette, may run, unless the caller can't have PostScript
// running.
enum class VignetteEvents { run, skip };
[[nodiscard]] bool vignette_flush(VignetteEvents events);
[[nodiscard]] inline bool end_vignette_run(VignetteEvents events = VignetteEvents::run) {
  return !vignette_intercepts || vignette_flush(events);
}
// As vignette_capture_begin, for a fill. One that covers the page is in no run, but plates want to
// know its shape: the caller ends the run behind it.
[[nodiscard]] inline bool vignette_capture_fill(bool covers_page, bool& catching) {
  return (!covers_page || end_vignette_run()) &&
         ((covers_page && !recombine_is_intercepting()) || vignette_capture_begin(catching));
}

size_t vignette_run_length();  // of the objects that are held back

// The page is thrown away.
void vignette_discard_candidates();
// At start-up: there is no run, whatever an earlier one of the interpreter has left.
void vignette_detector_init();

}  // namespace rip
