// The run in progress: what joins it, and what ends it.
#include "core/dl/vignettes/vignette.h"

#include <algorithm>
#include <new>
#include <optional>
#include <utility>

#include "core/colour/color_chain.h"
#include "core/dl/clip_states.h"
#include "core/dl/hooks/hook_targets.h"
#include "core/dl/hooks/hook_vignettes.h"
#include "core/dl/member_collector.h"
#include "core/dl/objects.h"
#include "core/dl/vignettes/vignette_colors.h"
#include "core/dl/vignettes/vignette_outline.h"
#include "core/dl/vignettes/vignette_shapes.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/graphics/protected_call.h"
#include "core/graphics/strokes/stroke.h"
#include "core/interp/parameters/system_params.h"
#include "core/separation/recombination/undecided_page.h"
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
  pixel_box innermost = kNoPixels;  // of rings
  float flatness = 1;
  shape_tolerances tolerances;
  vignette_destination destination;

  bool catching = false;
  vignette_candidate caught = {};
  bool busy = false;    // PostScript that runs meanwhile paints past the detector
  size_t accepted = 0;  // by the hooks, which are being asked member by member
};

// Never destroyed: its memory goes with the pools.
alignas(Detector) unsigned char storage[sizeof(Detector)];
Detector& detector = *new (storage) Detector;

void update_interception() {
  vignette_intercepts =
      detector.busy ? detector.accepted > 0 : detector.catching || !detector.candidates.empty();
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
  vignette_free_candidates({detector.candidates.data(), detector.candidates.size()});
  detector.candidates.clear();
  detector.accepted = 0;
  clip_chain_release(std::exchange(detector.clip, nullptr));
  update_interception();
}

std::span<vignette_candidate> candidates() {
  return {detector.candidates.data(), detector.candidates.size()};
}

bool is_captured_run() {
  return dl_object_is_captured(*detector.candidates[0].object);
}

// Plates are compared ring by ring.
bool follows_rings() {
  return !detector.candidates.empty() && !is_captured_run() &&
         detector.shapes.step_kind() == VignetteStep::ring;
}

size_t step_count() {
  return detector.candidates.size() - detector.shapes.framed();
}

// A row of squares is one of a chart.
bool are_tiles() {
  constexpr double kNearly = 0.1;
  const ps_point size = box_size(detector.shapes.last().outer.box);
  return detector.shapes.step_kind() == VignetteStep::move &&
         std::abs(size.x - size.y) < kNearly * std::max(size.x, size.y);
}

// A few upright rectangles side by side are more likely a table.
bool vignette_members_marked() {
  return (int64_t(step_count()) >= vm->user.VignetteMinFills && !are_tiles()) ||
         detector.states[0]->clip->shapes() ||
         detector.shapes.kind() != FigureKind::upright_rectangle;
}

bool changes_colour() {
  return detector.candidates[0].object->color != detector.candidates.back().object->color;
}

// Few shapes are a blend only where they are unlikely to be anything else.
bool short_run_qualifies(bool captured) {
  const dl_object& before = *detector.candidates[detector.candidates.size() - 2].object;
  const dl_object& last = *detector.candidates.back().object;
  const bool plain_clip = !detector.states[0]->clip->shapes();
  if (detector.shapes.step_kind() == VignetteStep::ring ||
      !(captured || (vignette_members_marked() &&
                     steps_as_blends_do(step_count(), detector.colors.widest_step())))) {
    return false;
  }
  const bool simple = before.kind != DlKind::fill || last.kind != DlKind::fill;
  // Lines side by side are no blend. A pattern's cell may get its colours later.
  if (step_count() > 2) return captured || detector.destination.cell || changes_colour();
  return (before.color == last.color) + 2 * plain_clip + simple <= 1;
}

// What is of one colour on this plate may not be on the others.
bool vignette_qualify(bool captured) {
  if (step_count() < 2 || detector.shapes.drifted()) return false;
  if (int64_t(step_count()) < vm->user.VignetteMinFills) return short_run_qualifies(captured);
  return captured || (vignette_members_marked() && changes_colour());
}

VignetteShape vignette_shape_class() {
  if (detector.shapes.kind() == FigureKind::other) return VignetteShape::other;
  return detector.shapes.kind() == FigureKind::ellipse ? VignetteShape::ellipse
                                                       : VignetteShape::rectangle;
}

// What has been accepted lies below whatever a procedure of the hooks paints now.
bool add_accepted() {
  const size_t count = std::exchange(detector.accepted, 0);
  update_interception();
  return vignette_add_one_by_one(candidates().first(count), detector.destination);
}

// Those that are left stay a run only if nothing has come between them.
bool offer_members(std::optional<ObjectClass> as) {
  for (size_t i = 0; i < detector.candidates.size(); ++i) {
    vignette_candidate& member = detector.candidates[i];
    const HookAnswer answer = run_dl_hook_callback_single(*member.hook_record, as);
    if (answer == HookAnswer::error) return false;
    if (answer == HookAnswer::discard) vignette_free_candidates({&member, 1});
    detector.accepted = i + 1;
    update_interception();
  }
  detector.accepted = 0;
  update_interception();
  return true;
}

bool offer_vignette(const vignette_traits& traits) {
  GrowingArray<dl_hook_member*, 64> members;
  for (const vignette_candidate& candidate : candidates()) {
    if (!members.push(candidate.hook_record)) return false;
  }
  std::optional<ObjectClass> converted_to;
  const HookAnswer answer =
      run_dl_hooks_for_vignette(traits, {members.data(), members.size()}, converted_to);
  if (answer == HookAnswer::discard) vignette_free_candidates(candidates());
  return answer != HookAnswer::error && (!converted_to || offer_members(converted_to));
}

bool complete_record(vignette_record& record) {
  record.members_marked = vignette_members_marked();
  record.on_page = detector.candidates[0].vignette_color.entry && vignette_qualify(false);
  set_flatness_tolerance(detector.flatness);
  return (!is_captured_run() || vignette_make_outlines(detector.shapes, candidates(),
                                                       detector.colors.vignette_end_reaches_paper(),
                                                       detector.tolerances, record.outlines)) &&
         vignette_outline_shape(detector.shapes, candidates(), record.outline_trap);
}

bool add_vignette(bool ask_hooks, VignetteEvents events) {
  vignette_record record = {{detector.shapes.step_kind(), vignette_shape_class(),
                             detector.colors.vignette_color_progression(),
                             detector.shapes.framed()}};
  Busy busy;
  if (ask_hooks && !offer_vignette(record.traits)) return false;
  if (!std::ranges::all_of(candidates(), &vignette_candidate::object))
    return vignette_add_one_by_one(candidates(), detector.destination);
  auto announce = [&](EventKind event) {
    return events == VignetteEvents::skip || detector.colors.is_constant_cmyk() ||
           (run_hooks_protected(event) && dl_commit_object());
  };
  return announce(EventKind::StartVignette) && complete_record(record) &&
         vignette_add_as_one(candidates(), record, detector.destination) &&
         announce(EventKind::EndVignette);
}

bool add_run(VignetteEvents events) {
  const bool ask_hooks = detector.candidates[0].hook_record && events == VignetteEvents::run &&
                         !error_handler_is_running();
  if (vignette_qualify(is_captured_run())) return add_vignette(ask_hooks, events);
  if (ask_hooks) {
    Busy busy;
    if (!offer_members({})) return false;
  }
  return vignette_add_one_by_one(candidates(), detector.destination);
}

// ---------------------------------------------------------------- new candidates

// The colour type of blends has a rendering of its own, and keeps all colorants of a colour.
bool find_vignette_color(int color_type, dl_color_cursor& color) {
  Busy busy;
  AsOnPage as_on_page;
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

vignette_destination current_destination() {
  MemberCollector* cell = MemberCollector::current();
  return {cell, !cell && recombine_is_intercepting(), !cell && current_page_skipped()};
}

bool are_alike(const vignette_candidate& a, const vignette_candidate& b) {
  return !((a.object->flags ^ b.object->flags) & ~kDlKnockout) &&
         !a.hook_record == !b.hook_record && !a.vignette_color.entry == !b.vignette_color.entry;
}

bool may_join_run(const vignette_candidate& candidate, const shape_tolerances& tolerances) {
  if (detector.candidates.empty()) return false;
  const vignette_candidate& last = detector.candidates.back();
  return touches(last.bounds, candidate.bounds) && are_alike(last, candidate) &&
         detector.destination == current_destination() &&
         state_continues(candidate.object->state, tolerances);
}

bool joins_run(const vignette_candidate& candidate, const vignette_color& color,
               const shape_tolerances& tolerances) {
  if (!may_join_run(candidate, tolerances)) return false;
  const dl_state* state = candidate.object->state;
  ColorRun colors = detector.colors;
  if (!colors.take(color, follows_rings()) || !detector.shapes.continues(tolerances)) return false;
  if (detector.shapes.next_is_outwards() && dl_object_is_captured(*candidate.object)) return false;
  // What lies below a blend is no part of it. Plates are judged together, when all have come.
  if (!dl_object_is_captured(*candidate.object) && !steps_as_blends_do(3, colors.widest_step()))
    return false;
  detector.colors = colors;
  detector.shapes.accept();
  if (detector.shapes.framed() && detector.candidates.size() == 1)
    detector.colors.restart_progression();
  if (state != detector.states[0]) detector.states[1] = state;
  if (!detector.shapes.outwards()) detector.innermost = candidate.bounds;
  return true;
}

bool is_point(const pixel_box& box) {
  return box.x2 - box.x1 <= 1 && box.y2 - box.y1 <= 1;
}

// What is left in the middle may be only a point.
bool completes_rings(const vignette_candidate& candidate, bool usable, const vignette_color& color,
                     const shape_tolerances& tolerances) {
  ShapeRun& shapes = detector.shapes;
  if (!follows_rings() || !may_join_run(candidate, tolerances)) return false;
  const bool begins = detector.colors.begins_near(color), ends = detector.colors.ends_near(color);
  if ((shapes.outwards() ? begins : ends) &&
      (usable ? shapes.next_fills_middle(tolerances)
              : is_point(candidate.bounds) && touches(detector.innermost, candidate.bounds))) {
    return shapes.fill_middle(), true;
  }
  if (!usable || !(shapes.outwards() ? ends : begins) || !shapes.next_surrounds(tolerances))
    return false;
  return shapes.surround(), true;
}

void begin_run(const vignette_candidate& candidate, const vignette_color& color,
               const shape_tolerances& tolerances) {
  detector.tolerances = tolerances;
  detector.destination = current_destination();
  detector.innermost = candidate.bounds;
  detector.shapes.begin();
  detector.colors.begin(color);
  detector.states[0] = candidate.object->state;
  detector.states[1] = nullptr;
  detector.flatness = current_gstate->line.flatness;
  clip_chain_addref(detector.clip = current_gstate->clip.chain);
}

bool add_alone(vignette_candidate& candidate) {
  if (!end_vignette_run()) return false;
  if (candidate.hook_record) {
    Busy busy;
    const HookAnswer answer = run_dl_hook_callback_single(*candidate.hook_record);
    if (answer != HookAnswer::add) return answer != HookAnswer::error;
  }
  return vignette_add_one_by_one({&candidate, 1}, current_destination());
}

// An ink of a plate is all that its object has, and the cell of an uncoloured pattern has none.
bool needs_vignette_color(const dl_object& object) {
  if (dl_object_is_captured(object)) return recombine_is_undecided() && vignette_wanted_on_page();
  return current_gstate->device_kind != DeviceKind::pattern_variant;
}

// `usable`: the shape has been put where the run expects it, and may be a part of a blend. What is
// left in `candidate` is the caller's to free.
bool vignette_add_candidate(vignette_candidate& candidate, bool usable, int color_type,
                            const shape_tolerances& tolerances) {
  DisplayListUse holds_an_object;
  const dl_object* object = candidate.object;
  // Outside the clip. Programs paint the middle of a round blend even there.
  if (!object && !candidate.hook_record) return true;
  if (usable && object && dl_object_is_captured(*object))
    candidate.description = vignette_describe_member(detector.shapes.next(), tolerances);
  vignette_color color;
  if (!(usable || follows_rings()) || !object || object->state->pattern ||
      !color.read(*current_gstate, color_type)) {
    return add_alone(candidate);
  }
  if (needs_vignette_color(*object) && !find_vignette_color(color_type, candidate.vignette_color))
    return false;
  const bool joins = (usable && joins_run(candidate, color, tolerances)) ||
                     completes_rings(candidate, usable, color, tolerances);
  if (!joins && !usable) return add_alone(candidate);
  if (!joins) {
    if (!end_vignette_run()) return false;
    begin_run(candidate, color, tolerances);
  }
  if (!detector.candidates.push(candidate)) return false;
  candidate = {};
  update_interception();
  return detector.candidates.size() < kLongestRun || end_vignette_run();
}

// `record` makes what the hooks will be asked about.
template <typename Record>
bool take_caught(vignette_offer offer, bool usable, const shape_tolerances& tolerances,
                 Record&& record) {
  vignette_candidate candidate = std::exchange(detector.caught, {});
  detector.catching = false;
  update_interception();
  const bool done = offer.painted && (!offer.hooks_delayed || (candidate.hook_record = record())) &&
                    vignette_add_candidate(candidate, usable, offer.color_type, tolerances);
  vignette_free_candidates({&candidate, 1});
  return done;
}

bool can_catch() {
  const DeviceKind device = current_gstate->device_kind;
  const MemberCollector* collector = MemberCollector::current();
  if (!vignette_detection_wanted() || detector.busy || detector.catching) return false;
  if (!collector) return device == DeviceKind::page || device == DeviceKind::page_selection;
  return collector->takes_vignettes() &&
         (device == DeviceKind::pattern_cell || device == DeviceKind::pattern_variant);
}

shape_tolerances current_tolerances() {
  return shape_tolerances_for(current_gstate->device.matrix);
}

}  // namespace

bool vignette_ask_hooks_later(bool candidate, bool& delayed) {
  if (!begin_dl_hook_page()) return false;
  delayed = candidate && can_catch() && dl_hooks_want_vignettes();
  return delayed || detector.busy || detector.candidates.empty() ||
         !detector.candidates[0].hook_record || end_vignette_run();
}

bool vignette_stroke_pretest(const stroke_params& stroke) {
  return !system_params.PoorStrokepath && stroke.line.dash_count == 0 && stroke.line.width != 0 &&
         !stroke.path->first_subpath->next;
}

bool vignette_catch_next(bool& catching) {
  catching = can_catch();
  if (!catching) return end_vignette_run();
  if (!dl_commit_object()) return false;
  detector.catching = true;
  update_interception();
  return true;
}

bool vignette_offer_fill(const path_record& path, FillFlags rule, vignette_offer offer) {
  const shape_tolerances tolerances = current_tolerances();
  vignette_shape& shape = detector.shapes.next();
  shape.stroked = false;
  shape.nonzero = rule & kFillNonzero;
  const bool usable = shape.read(path, tolerances) && (shape.nested || follows_rings());
  return take_caught(offer, usable, tolerances, [&] {
    return dl_hook_object_new_member(path, rule, nullptr, offer.color_type);
  });
}

// Rectangles that the hooks watch come as paths.
bool vignette_offer_rectangle(const ps_point (&corners)[4], vignette_offer offer) {
  vignette_shape& shape = detector.shapes.next();
  shape.stroked = shape.ring = false;
  path_figure_of_corners(corners, shape.outer);
  return take_caught(offer, true, current_tolerances(), [] { return nullptr; });
}

bool vignette_offer_stroke(const stroke_params& stroke, vignette_offer offer) {
  const shape_tolerances tolerances = current_tolerances();
  vignette_shape& shape = detector.shapes.next();
  shape.stroked = true;
  shape.pen = {stroke.matrix, stroke.line.width, stroke.line.cap, stroke.line.join};
  const bool usable = stroke.line.dash_count == 0 && shape.read(*stroke.path, tolerances);
  return take_caught(offer, usable, tolerances, [&] {
    return dl_hook_object_new_member(*stroke.path, 0, &stroke, offer.color_type);
  });
}

bool vignette_add_object(dl_object* object, const pixel_box& bounds) {
  if (detector.catching && !detector.caught.object && !dl_color_is_none(object->color)) {
    detector.caught = {object, bounds, {}};
    return true;
  }
  // A shape of several objects is no candidate, and nothing may overtake the run.
  vignette_candidate first = std::exchange(detector.caught, {});
  const std::span<vignette_candidate> caught(&first, 1);
  detector.catching = false;
  if (vignette_flush(VignetteEvents::skip) &&
      vignette_add_one_by_one(caught, current_destination())) {
    return dl_add_new_object(object, bounds);
  }
  vignette_free_candidates(caught);
  dl_object_free(object);
  return false;
}

bool vignette_flush(VignetteEvents events) {
  if (detector.busy) return add_accepted();
  const bool done = detector.candidates.empty() || add_run(events);
  vignette_detector_reset();
  return done;
}

size_t vignette_run_length() {
  return detector.candidates.size();
}

void vignette_discard_candidates() {
  if (!detector.busy) vignette_detector_reset();
}

void vignette_detector_init() {
  new (storage) Detector;
  update_interception();
}

}  // namespace rip
