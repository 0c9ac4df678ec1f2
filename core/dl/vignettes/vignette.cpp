// The run in progress: what joins it, and what ends it.
#include "core/dl/vignettes/vignette.h"

#include <new>
#include <utility>

#include "core/colour/color_chain.h"
#include "core/dl/clip_states.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/vignettes/vignette_colors.h"
#include "core/dl/vignettes/vignette_outline.h"
#include "core/dl/vignettes/vignette_shapes.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/protected_call.h"
#include "core/graphics/strokes/stroke.h"
#include "core/separation/recombination/recombination.h"
#include "core/separation/separation_detection.h"
#include "memory/growing_array.h"

namespace rip {

namespace {

// What is held back can't be painted to make room, so a longer blend becomes several.
constexpr size_t kLongestRun = 8192;
constexpr int kPixelGap = 3;

struct Detector {
  GrowingArray<vignette_candidate, 64> candidates;
  ShapeRun shapes;
  ColorRun colors;
  const dl_state* states[2] =
      {};                       // the second after the one change of the clip that a run survives
  clip_record* clip = nullptr;  // of the first candidate; a reference
  float flatness = 1;

  bool catching = false;
  vignette_candidate caught = {};
  bool busy = false;  // PostScript that runs meanwhile paints past the detector
};

// Never destroyed: its memory goes with the pools.
alignas(Detector) unsigned char storage[sizeof(Detector)];
Detector& detector = *new (storage) Detector;

void update_interception() {
  vignette_intercepts = !detector.busy && (detector.catching || !detector.candidates.empty());
}

// While the detector runs procedures of the job: the page stays, and so does what the operator in
// progress has prepared to paint with.
class Busy {
 public:
  Busy() : before_(std::exchange(detector.busy, true)) {
    update_interception();
    dl_color_cursor_copy(color_, current_dl_color);
  }
  ~Busy() {
    dl_color_cursor_copy(current_dl_color, color_);
    dl_color_release(color_);
    current_dl_state = state_;
    dl_clip_box = clip_box_;
    set_flatness_tolerance(flatness_);
    detector.busy = before_;
    update_interception();
  }
  Busy(const Busy&) = delete;
  Busy& operator=(const Busy&) = delete;

 private:
  DisplayListUse page_;
  bool before_;
  dl_color_cursor color_;
  const dl_state* state_ = current_dl_state;
  pixel_box clip_box_ = dl_clip_box;
  float flatness_ = flatness;
};

// ---------------------------------------------------------------- the end of a run

void vignette_detector_reset() {
  detector.candidates.clear();
  clip_chain_release(std::exchange(detector.clip, nullptr));
  update_interception();
}

// Few shapes are a blend only where they are unlikely to be anything else.
bool short_run_qualifies(size_t steps) {
  const dl_object& before = *detector.candidates[detector.candidates.size() - 2].object;
  const dl_object& last = *detector.candidates.back().object;
  const bool plain_clip = !detector.states[0]->clip->shapes();
  if (detector.shapes.step_kind() == VignetteStep::ring ||
      (plain_clip && detector.shapes.kind() == FigureKind::upright_rectangle)) {
    return false;
  }
  const bool simple = before.kind != DlKind::fill || last.kind != DlKind::fill;
  return steps > 2 || (before.color == last.color) + 2 * plain_clip + simple <= 1;
}

bool vignette_qualify() {
  const size_t steps = detector.candidates.size() - detector.shapes.framed();
  if (steps < 2 || detector.shapes.drifted()) return false;
  if (int64_t(steps) < vm->user.VignetteMinFills) return short_run_qualifies(steps);
  return detector.candidates[0].object->color != detector.candidates.back().object->color;
}

VignetteShape vignette_shape_class() {
  if (detector.shapes.kind() == FigureKind::other) return VignetteShape::other;
  return detector.shapes.kind() == FigureKind::ellipse ? VignetteShape::ellipse
                                                       : VignetteShape::rectangle;
}

bool add_vignette(std::span<vignette_candidate> candidates, VignetteEvents events) {
  const vignette_traits traits = {detector.shapes.step_kind(), vignette_shape_class(),
                                  detector.colors.vignette_color_progression(),
                                  detector.shapes.framed()};
  auto announce = [&](EventKind event) {
    return events == VignetteEvents::skip || (run_hooks_protected(event) && dl_commit_object());
  };
  Busy busy;
  vignette_area outline = {};
  const bool announced = announce(EventKind::StartVignette);
  set_flatness_tolerance(detector.flatness);
  if (!announced || !vignette_outline_shape(detector.shapes, candidates, outline))
    return vignette_free_candidates(candidates), false;
  return vignette_add_as_one(candidates, traits, outline) && announce(EventKind::EndVignette);
}

// ---------------------------------------------------------------- new candidates

// The colour type of blends has a rendering of its own, and keeps all colorants of a colour.
bool find_vignette_color(int color_type, dl_color_cursor& color) {
  Busy busy;
  DetectionSuspended noted_already;
  color_chain_head** heads = current_gstate->colour.heads;
  color_chain_head_release(heads[kShadingColor]);
  heads[kShadingColor] = heads[color_type];
  ++heads[color_type]->references;
  const bool done = color_chain_invoke_single(*current_gstate, kShadingColor);
  color_chain_head_release(current_gstate->colour.heads[kShadingColor]);
  if (done) dl_color_cursor_copy(color, current_dl_color);
  return done;
}

// Whether the one clip is the other with a rectangle more.
bool adds_rectangle(const clip_record* longer, const clip_record* shorter,
                    const shape_tolerances& tolerances, path_figure& rectangle) {
  const subpath_record* path = longer ? longer->path.first_subpath : nullptr;
  return path && !path->next && longer->next == shorter && !(longer->flags & kClipKeepsBox) &&
         path_figure_read(*path, tolerances, rectangle) && path_is_rectangle(rectangle, tolerances);
}

// Programs set a clip around a blend after its first shape, or take it away before the last.
bool state_continues(const dl_state* state, const shape_tolerances& tolerances) {
  if (state == detector.states[0] || state == detector.states[1]) return true;
  if (detector.states[1] || state->screen != detector.states[0]->screen) return false;
  const clip_record* now = current_gstate->clip.chain;
  path_figure rectangle;
  if (adds_rectangle(now, detector.clip, tolerances, rectangle))
    return detector.shapes.all_are_inside(rectangle);
  return adds_rectangle(detector.clip, now, tolerances, rectangle) &&
         detector.shapes.next_is_inside(rectangle);
}

bool touches(const pixel_box& a, const pixel_box& b) {
  return a.x1 - kPixelGap <= b.x2 && b.x1 - kPixelGap <= a.x2 && a.y1 - kPixelGap <= b.y2 &&
         b.y1 - kPixelGap <= a.y2;
}

bool joins_run(const vignette_candidate& candidate, const vignette_color& color,
               const shape_tolerances& tolerances) {
  if (detector.candidates.empty()) return false;
  const vignette_candidate& last = detector.candidates.back();
  const dl_state* state = candidate.object->state;
  if (!touches(last.bounds, candidate.bounds) ||
      ((last.object->flags ^ candidate.object->flags) & ~kDlKnockout) ||
      !state_continues(state, tolerances)) {
    return false;
  }
  ColorRun colors = detector.colors;
  if (!colors.take(color) || !detector.shapes.continues(tolerances)) return false;
  detector.colors = colors;
  detector.shapes.accept();
  if (detector.shapes.framed() && detector.candidates.size() == 1)
    detector.colors.restart_progression();
  if (state != detector.states[0]) detector.states[1] = state;
  return true;
}

void begin_run(const vignette_candidate& candidate, const vignette_color& color) {
  detector.shapes.begin();
  detector.colors.begin(color);
  detector.states[0] = candidate.object->state;
  detector.states[1] = nullptr;
  detector.flatness = current_gstate->line.flatness;
  clip_chain_addref(detector.clip = current_gstate->clip.chain);
}

// `usable`: the shape has been put where the run expects it, and may be a part of a blend.
bool vignette_add_candidate(bool painted, bool usable, int color_type,
                            const shape_tolerances& tolerances) {
  vignette_candidate candidate = std::exchange(detector.caught, {});
  const std::span<vignette_candidate> it(&candidate, candidate.object ? 1 : 0);
  auto fail = [&] { return vignette_free_candidates(it), false; };
  detector.catching = false;
  update_interception();
  if (!painted) return fail();

  DisplayListUse holds_an_object;
  vignette_color color;
  if (!usable || it.empty() || candidate.object->state->pattern ||
      !color.read(*current_gstate, color_type)) {
    return end_vignette_run() ? vignette_add_one_by_one(it) : fail();
  }
  if (!find_vignette_color(color_type, candidate.vignette_color)) return fail();
  if (!joins_run(candidate, color, tolerances)) {
    if (!end_vignette_run()) return fail();
    begin_run(candidate, color);
  }
  if (!detector.candidates.push(candidate)) return fail();
  update_interception();
  return (!detector.shapes.complete() && detector.candidates.size() < kLongestRun) ||
         end_vignette_run();
}

shape_tolerances current_tolerances() {
  return shape_tolerances_for(current_gstate->device.matrix);
}

}  // namespace

bool vignette_catch_next(bool& catching) {
  const DeviceKind device = current_gstate->device_kind;
  catching = vignette_detection_wanted() && !detector.busy && !detector.catching &&
             !MemberCollector::current() && !recombine_is_active() &&
             (device == DeviceKind::page || device == DeviceKind::page_selection);
  if (!catching) return end_vignette_run();
  if (!dl_commit_object()) return false;
  detector.catching = true;
  update_interception();
  return true;
}

bool vignette_offer_fill(const path_record& path, FillFlags rule, int color_type, bool painted) {
  const shape_tolerances tolerances = current_tolerances();
  vignette_shape& shape = detector.shapes.next();
  shape.stroked = false;
  shape.nonzero = rule & kFillNonzero;
  return vignette_add_candidate(painted, shape.read(path, tolerances), color_type, tolerances);
}

bool vignette_offer_rectangle(const ps_point (&corners)[4], int color_type, bool painted) {
  vignette_shape& shape = detector.shapes.next();
  shape.stroked = shape.ring = false;
  path_figure_of_corners(corners, shape.outer);
  return vignette_add_candidate(painted, true, color_type, current_tolerances());
}

bool vignette_offer_stroke(const stroke_params& stroke, int color_type, bool painted) {
  const shape_tolerances tolerances = current_tolerances();
  vignette_shape& shape = detector.shapes.next();
  shape.stroked = true;
  shape.pen = {stroke.matrix, stroke.line.width, stroke.line.cap, stroke.line.join};
  const bool usable = stroke.line.dash_count == 0 && shape.read(*stroke.path, tolerances);
  return vignette_add_candidate(painted, usable, color_type, tolerances);
}

bool vignette_add_object(dl_object* object, const pixel_box& bounds) {
  if (detector.catching && !detector.caught.object && !dl_color_is_none(object->color)) {
    detector.caught = {object, bounds, {}};
    return true;
  }
  // A shape of several objects is no candidate, and nothing may overtake the run.
  vignette_candidate first = std::exchange(detector.caught, {});
  const std::span<vignette_candidate> caught(&first, first.object ? 1 : 0);
  detector.catching = false;
  if (vignette_flush(VignetteEvents::skip) && vignette_add_one_by_one(caught)) {
    return dl_add_new_object(object, bounds);
  }
  vignette_free_candidates(caught);
  dl_object_free(object);
  return false;
}

bool vignette_flush(VignetteEvents events) {
  if (detector.busy) return true;
  const std::span<vignette_candidate> candidates(detector.candidates.data(),
                                                 detector.candidates.size());
  const bool done =
      candidates.empty() ||
      (vignette_qualify() ? add_vignette(candidates, events) : vignette_add_one_by_one(candidates));
  vignette_detector_reset();
  return done;
}

bool vignette_run_pending() {
  return !detector.candidates.empty();
}

void vignette_discard_candidates() {
  if (detector.busy) return;
  vignette_free_candidates({detector.candidates.data(), detector.candidates.size()});
  vignette_detector_reset();
}

void vignette_detector_init() {
  new (storage) Detector;
  update_interception();
}

}  // namespace rip
