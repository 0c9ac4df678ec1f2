// What all types of shading have in common: colour space, box, background, and who is told.
#include "core/dl/shading/shading_paint.h"

#include "core/colour/color_refusal.h"
#include "core/colour/rendering_intents.h"
#include "core/dl/clip_states.h"
#include "core/dl/device_operations.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/shading/gray_shadings.h"
#include "core/dl/shading/shading_builders.h"
#include "core/dl/shading/shading_group.h"
#include "core/dl/shading/shading_mesh_data.h"
#include "core/dl/vignettes/vignette.h"
#include "core/graphics/ctm.h"
#include "core/graphics/fill.h"
#include "core/graphics/gstate_parameters.h"
#include "core/graphics/paths/charpath.h"
#include "core/graphics/paths/path_shape.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/event_hooks.h"
#include "core/interp/low_memory.h"
#include "core/interp/operators.h"
#include "core/interp/vm.h"
#include "core/seams/pdf.h"
#include "core/separation/recombination/undecided_page.h"
#include "core/separation/separation_detection.h"

namespace rip {

namespace {

// Only procedures that paint shadings in the middle of one get them within each other.
constexpr int kDeepestShading = 4;
// Raised and lowered in shading_paint around all of the painting, also when that fails, so an
// error leaves the count right. With four in progress, the next one gets a limitcheck.
int shadings_in_progress;

// Indexed vertices are looked up first, and blended in the base space.
bool set_shading_space(const ps_object& space, shading_params& params) {
  gstate_record& gstate = *current_gstate;
  SpaceKind kind;
  if (!color_space_lookup(space, kind, params.components)) return false;
  // Refused before anything in the graphics state is changed.
  if (kind == SpaceKind::pattern) return raise_error(PsError::typecheck);
  if (!set_color_space(gstate, kShadingColor, space)) return false;
  // An indexed space sets two chains: kShadingColor keeps the space as given, which the background
  // still needs, and kBaseColor gets its base. From here on color_type leads all that deals with
  // vertices to the base.
  if (kind == SpaceKind::indexed) {
    params.color_type = kBaseColor;
    if (!set_color_space(gstate, kBaseColor, space.array[1])) return false;
  }
  // This replaces the count from the lookup, which belongs to the space as given: for an indexed
  // space over DeviceRGB it becomes 3. For values it is a first answer, which
  // shading_read_functions changes to the number of inputs.
  params.values = params.components = gstate.colour.heads[params.color_type]->ncomps;
  set_object_kind_intent(gstate, params.color_type, ObjectKind::vignette);
  return true;
}

// Needs the color_type and components that set_shading_space finds. A single component needs no
// search for grays.
bool note_colors(shading_keys& keys, const shading_params& params) {
  if (params.components == 1) return true;
  bool grays;
  if (!shading_find_grays(keys, params, grays)) return false;
  if (!grays) return sepdetect_note_setcolor(), true;
  // Procedures may have run.
  color_chain_head*& head = current_gstate->colour.heads[params.color_type];
  if (!head) return raise_error(PsError::undefinedresult);
  // The head may be shared with others who must not see the flag, so the graphics state gets one
  // of its own first.
  return color_chain_head_make_unique(head) && (head->grays = true);
}

bool wants_anti_alias(const ps_object& given) {
  enum { kDefaultTrue = 1, kDefaultFalse, kForceTrue, kForceFalse };
  const int mode = vm->user.ShadingAntiAliasDefault;
  // The two forcing modes are the highest numbers, so one comparison finds them. Below them the
  // dictionary's own value wins, and the mode counts only when there is none.
  if (mode >= kForceTrue) return mode == kForceTrue;
  return is_given(given) ? given.integer != 0 : mode == kDefaultTrue;
}

// The clip, cut to the shading's own box if it has one.
bool find_bounds(const ps_object& given, ps_box& bounds) {
  double sides[4] = {};
  if (!shading_read_numbers(given, sides)) return false;
  // Equal sides pass: a box without width or height is no error.
  if (sides[2] < sides[0] || sides[3] < sides[1]) return raise_error(PsError::rangecheck);
  const ps_matrix* inverse = ctm_inverse();
  // A matrix without an inverse can't bring the clip into user space. The shading's own box will
  // then do, uncut; without one there are no bounds at all.
  if (!inverse && !is_given(given)) return raise_error(PsError::undefinedresult);
  const pixel_box& clip = current_gstate->clip.box;
  bounds = {sides[0], sides[1], sides[2], sides[3]};
  if (!inverse) return true;
  // The clip box includes its last pixels, so the far edges lie one further: pixels 0 to 99 reach
  // from 0 to 100. Under a rotation the result is larger than the clip, as it is the box around
  // the turned one.
  const ps_box seen =
      bbox_transform({1.0 * clip.x1, 1.0 * clip.y1, clip.x2 + 1.0, clip.y2 + 1.0}, *inverse);
  // When box and clip don't meet, the sides come out reversed: a box from 0 to 10 and a clip from
  // 20 to 50 give x1 = 20 and x2 = 10. This is left so for clip_to_bounds to notice.
  bounds = !is_given(given) ? seen
                            : ps_box{std::max(bounds.x1, seen.x1), std::max(bounds.y1, seen.y1),
                                     std::min(bounds.x2, seen.x2), std::min(bounds.y2, seen.y2)};
  return true;
}

// Changes the clip of the current graphics state; the gsave in paint_between_events is what undoes
// it.
bool clip_to_bounds(const ps_box& box) {
  const user_rectangle rectangle = {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1};
  HooksSuspended no_clip_of_the_job;
  // Reversed sides from find_bounds mean that nothing is visible. No rectangle at all is then
  // passed on, since one with a negative width would be taken as lying the other way round.
  const bool empty = rectangle.width < 0 || rectangle.height < 0;
  return clip_to_rectangles({&rectangle, empty ? 0u : 1u});
}

bool shading_paint_background(const ps_object& given) {
  gstate_record& gstate = *current_gstate;
  // The background is given in the shading's own space, also when that is indexed, so the count is
  // taken from kShadingColor and not from params.
  const size_t count = gstate.colour.heads[kShadingColor]->ncomps;
  double numbers[kMostComponents];
  float values[kMostComponents];
  if (!shading_read_numbers(given, {numbers, count})) return false;
  std::transform(numbers, numbers + count, values, [](double v) { return float(v); });
  if (!set_color_values(gstate, kShadingColor, values) ||
      !device_ops.prepare_paint(kShadingColor)) {
    return false;
  }
  if (dl_nothing_to_paint) return true;
  const double x1 = dl_clip_box.x1, y1 = dl_clip_box.y1, x2 = dl_clip_box.x2, y2 = dl_clip_box.y2;
  const ps_point corners[] = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
  OwnedPath area;
  // prepare_paint has made the colour already, and here it loses what is overprinted; hence
  // kFillPrepared for the fill, which has to use it as it is now.
  return dl_color_drop_overprinted(current_dl_color) && path_append_polygon(area, corners, 4) &&
         fill_path_to_dl({area, kFillNonzero, false, kShadingColor,
                          kFillNoVignette | kFillPrepared | kFillNoPdf});
}

bool build_group(const shading_keys& keys, shading_params& params) {
  ShadingGroup group(params);
  if (!group.begin()) return false;
  // Types 2 and 3 share a builder, and those above are meshes. The group is ended only after a
  // successful build.
  const bool built = keys.type == 1   ? shading_function_based(keys, params)
                     : keys.type <= 3 ? shading_axial_radial(keys, params)
                                      : shading_mesh(keys, params);
  return built && group.end();
}

// For the case that there is no plate.
bool build_on_page(shading_keys& keys, shading_params& params) {
  // The mesh is built here and then again by build, so its data must survive the first reading.
  // The source in keys is replaced, and the second build reads from there too.
  if (!shading_make_rereadable(keys.data_source)) return false;
  shading_params own;
  // Only the settings are copied. The separation stays at -1, so this build is not deferred, and
  // functions, jumps and channels start out empty and don't pile up in the params of the second
  // build.
  static_cast<shading_settings&>(own) = params;
  own.color_type = params.color_type;
  own.rendering_form = params.rendering_form;
  const ps_matrix ctm = current_gstate->ctm;
  AsOnPage as_on_page;
  MemberCollector collector;
  const bool built = build_group(keys, own);
  params.on_page = collector.take();
  // The second build has to start from the same matrix. After a failure that is left to the
  // restore in paint_between_events.
  return built && set_matrix_core(ctm, false);
}

bool build(shading_keys& keys, shading_params& params) {
  if (!dl_commit_object() || !device_ops.prepare_paint(params.color_type)) return false;
  // Even with nothing to paint, mesh data in the job's text have to be read past, or the
  // interpreter would go on in the middle of them.
  if (dl_nothing_to_paint) return shading_skip_data(keys.data_source);
  // With the form shfill the hooks have had the shading as a whole and must not get its pieces as
  // well.
  HooksSuspended offered_whole(params.rendering_form == ShadingForm::shfill);
  // A separation from the request stands; recombination is asked only without one. While it is
  // undecided, both forms are made: the one for the page first, kept in params.on_page, then the
  // recorded one.
  if (!params.recombine_deferred()) {
    params.separation = recombine_separation_of(*current_gstate, params.color_type);
    if (params.recombine_deferred() && recombine_is_undecided() && !build_on_page(keys, params))
      return false;
  }
  return build_group(keys, params);
}

bool paint(const ps_object& dict, shading_keys& keys, shading_request request) {
  shading_params params;
  params.type = keys.type;
  params.pattern = request.pattern;
  params.separation = request.separation;
  params.smoothness = smoothness_effective(*current_gstate);
  params.anti_alias = wants_anti_alias(keys.anti_alias);
  // The order matters: note_colors needs the colour type and the number of components from
  // set_shading_space.
  if (!set_shading_space(keys.color_space, params) || !note_colors(keys, params) ||
      !find_bounds(keys.box, params.bounds)) {
    return false;
  }
  if (dl_hooks_active()) {
    std::span<const int32_t> colorants;
    if (!device_ops.prepare_paint(params.color_type) ||
        !(dl_nothing_to_paint || shading_limit_smoothness(params, colorants)) ||
        !run_dl_hooks_for_shading(dict, params)) {
      return false;
    }
    // The hook has dealt with the shading. This comes before pdfout_add_shading, so nothing has
    // been begun that would have to be ended.
    if (params.rendering_form == ShadingForm::discard) return shading_skip_data(keys.data_source);
  }
  const bool background = request.pattern && is_given(keys.background);
  // The clip comes before the background, so the background too stays within the box; the shading
  // then goes on top of it.
  const bool done = pdfout_add_shading(dict, keys.data_source) &&
                    (!is_given(keys.box) || clip_to_bounds(params.bounds)) &&
                    (!background || shading_paint_background(keys.background)) &&
                    build(keys, params);
  // Called first, so that it also runs when a step above has failed.
  return pdfout_end_shading() && done;
}

bool run_event(EventKind kind) {
  return run_event_hooks(current_gstate->page_device, kind);
}

// What StartVignette sets holds for the shading. The first error is the one that counts.
bool paint_between_events(const ps_object& dict, shading_keys& keys, shading_request request) {
  // The id is taken after this push, so that the restore at the end can unwind to a known level,
  // however many gsaves an error or the events' procedures leave behind.
  if (!gstate_push(PushKind::recombination)) return false;
  const uint32_t id = current_gstate->id;
  bool done = gstate_push(PushKind::gsave) && run_event(EventKind::StartVignette);
  PsError error = pending_error;
  if (done) {
    done = gstate_push(PushKind::gsave) && paint(dict, keys, request);
    error = pending_error;
    if (done) done = op::grestore();
    // EndVignette runs even if painting failed, as StartVignette has run. Its own error counts
    // only when done was still true; the exchange tells which.
    if (!run_event(EventKind::EndVignette) && std::exchange(done, false)) error = pending_error;
  }
  const bool restored = gstate_restore_to_id(id);
  // EndVignette and the restore may have changed the pending error, so the one that was kept is
  // put back.
  if (!done) pending_error = error;
  return restored && done;
}

bool paints_nothing() {
  const DeviceKind kind = current_gstate->device_kind;
  return kind == DeviceKind::null_device || charpath_collecting ||
         (kind == DeviceKind::page_selection && current_page_skipped());
}

}  // namespace

bool shading_paint(const ps_object& dict, shading_request request) {
  // Comes before the dictionary is read, so here a faulty one raises no error from
  // shading_read_dict.
  if (paints_nothing()) {
    return shading_skip_data(shading_data_of(dict));
  }
  shading_keys keys;
  if (!shading_read_dict(dict, keys)) return false;
  if (shadings_in_progress == kDeepestShading) return raise_error(PsError::limitcheck);
  ++shadings_in_progress;
  const bool done = paint_between_events(dict, keys, request);
  --shadings_in_progress;
  return done;
}

bool shading_dict_check(const ps_object& dict) {
  shading_keys keys;
  return shading_read_dict(dict, keys);
}

bool op::shfill() {
  if (!color_may_be_set(*current_gstate) || !end_vignette_run()) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object dict = operand(0);
  // Has to be noted before the first attempt, which moves the file on.
  const std::optional<int64_t> data_start = shading_data_position(shading_data_of(dict));
  // A second attempt needs data that can be found again and memory that could be regained. The
  // dictionary is still on the operand stack if that fails too.
  auto paint_again = [&] {
    return data_start && regain_memory() &&
           shading_set_data_position(shading_data_of(dict), *data_start) && shading_paint(dict);
  };
  if (!shading_paint(dict) && !paint_again()) return false;
  pop_operands(std::min(operand_count(), 1));  // the events' procedures may have taken it
  return true;
}

}  // namespace rip
