// Offering objects: lists of callbacks, their answers, and the conversions between classes.
#include "core/dl/hooks/hook_object.h"

#include <algorithm>

#include "core/dl/hooks/hook_caches.h"
#include "core/dl/hooks/hook_report.h"
#include "core/dl/shading/shading_builders.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke.h"
#include "core/images/image_args.h"
#include "core/interp/access.h"

namespace rip {
namespace {

using enum ObjectClass;
using Object = dl_hook_object_record;

HookAnswer fail(PsError error) {
  raise_error(error);
  return HookAnswer::error;
}

// ---------------------------------------------------------------- conversions

bool may_become(ObjectClass from, ObjectClass to) {
  constexpr std::pair<ObjectClass, ObjectClass> kConversions[] = {
      {fill, rectangle},     {image, fill},      {image, rectangle}, {stroke, fill},
      {stroke, rectangle},   {vignette, fill},   {path, fill},       {path, stroke},
      {vignette, rectangle}, {vignette, stroke}, {shfill, fill},     {shfill, image},
      {shfill, gouraud},     {gouraud, fill}};
  return std::ranges::count(kConversions, std::pair(from, to));
}

bool shading_converts(const Object& object, ObjectClass to) {
  if (current_target->tape) return false;  // its pieces could not be played back
  const int type = object.shading_settings->type;
  return to == fill || (to == image ? type == 2 : type != 2 && type != 3);
}

bool is_upright_rectangle(const path_record& shape) {
  return !shape.has_curves && path_device_rectangle(shape);
}

bool vignette_converts(const hooked_vignette& blend, ObjectClass to) {
  return to == fill ||
         (to == stroke ? blend.stroked : std::ranges::all_of(blend.areas, is_upright_rectangle));
}

// ---------------------------------------------------------------- answers

bool is_procedure(const ps_object& object) {
  return object.is_array() && object.executable();
}

// Into the current one, which is empty.
bool make_path_of(const Object& object) {
  path_record& current = current_gstate->path;
  if (object.outline) return (*object.outline)();
  if (!object.vignette) {
    if (!path_copy(current, object.path ? *object.path : object.state->path)) return false;
    current.is_even_odd = object.object_class == fill && object.rule == kFillEvenOdd;
    return true;
  }
  return std::ranges::all_of(object.vignette->areas, [&](const path_record& area) {
    path_record part;
    if (!path_copy(part, area)) return false;
    path_append(current, part);
    return true;
  });
}

HookAnswer run_dl_hook_replacement(HookCall& call, const Object& object) {
  ps_object procedure;
  if (!call.take(PsType::array, procedure)) return HookAnswer::error;
  if (!procedure.executable()) return fail(PsError::typecheck);
  // A new clip is offered as a fill without a colour, and then as itself.
  const bool of_clip = object.path && object.color_type == kNoColor && object.object_class != path;
  const bool done = HookCall().run_replacement(
      procedure, [&] { return make_path_of(object); }, of_clip);
  return done ? HookAnswer::discard : HookAnswer::error;
}

// `list` is what it wants to be tried in its place, or stays null.
HookAnswer ask(const Object& object, const ps_object& procedure, std::span<const ps_object> more,
               ps_object& list) {
  HookCall call;
  {
    HookReport report;
    if (!dl_hook_object_dict(report, object)) return HookAnswer::error;
    ps_object operands[3] = {report.dict()};
    std::ranges::copy(more, operands + 1);
    if (!call.run(procedure, {operands, 1 + more.size()})) return HookAnswer::error;
  }
  ps_object answer;
  if (!call.take(PsType::name, answer)) return HookAnswer::error;
  switch (answer.name->system_number) {
    case sys::Add:
      return HookAnswer::add;
    case sys::Discard:
      return HookAnswer::discard;
    case sys::Replace:
      return run_dl_hook_replacement(call, object);
    case sys::Recache:
      return HookAnswer::recache;
    case sys::RetryClass:
      if (object.offered == image) break;
      return call.take(PsType::array, list) ? HookAnswer::add : HookAnswer::error;
  }
  return fail(PsError::rangecheck);
}

// ---------------------------------------------------------------- user paths

void user_path_key(const hooked_user_path& user_path, HookKey& key) {
  key.add(current_gstate->ctm);
  key.add(current_gstate->line.flatness);
  key.add(user_path.stroke ? kStrokeRule : user_path.rule);
  if (const stroke_params* stroke = user_path.stroke) {
    const line_params& line = stroke->line;
    key.add(stroke->matrix);
    for (float value : {line.width, line.miter_limit}) key.add(value);
    for (uint8_t value : {line.cap, line.join, line.dash_count}) key.add(value);
    key.add(stroke->stroke_adjust);
    for (double length : std::span(line.dash, line.dash_count)) key.add(length);
    if (line.dash_count) key.add(line.dash_offset);
  }
  for (const subpath_record* part = user_path.shape.first_subpath; part; part = part->next) {
    for (const path_segment* s = part->first; s; s = s->next) {
      key.add(s->type), key.add(s->x), key.add(s->y);
    }
  }
}

Object user_path_object(ObjectClass kind, const hooked_user_path& user_path) {
  Object object(kind);
  object.path = &user_path.path;
  object.ctm = &user_path.ctm;
  object.stroke = user_path.stroke;
  object.rule = user_path.stroke ? kStrokeRule : user_path.rule;
  return object;
}

// Finds its tag, or describes it. With `anew` the tag that it had is forgotten.
HookAnswer tag_user_path(const hooked_user_path& user_path, bool anew,
                         std::optional<int32_t>& tag) {
  HookKey key(Target::user_path);
  user_path_key(user_path, key);
  if (anew) dl_hook_cache_remove(key);
  if ((tag = dl_hook_cache_find(key))) return HookAnswer::add;
  OpenTarget target;
  target.user_path = &user_path;
  if (!target.begin(Target::user_path, user_path.at, *current_gstate)) return HookAnswer::error;
  Object object = user_path_object(path, user_path);
  const HookAnswer answer = run_dl_hook_callback(object);
  if (answer == HookAnswer::add) tag = target.tag;
  const bool done =
      answer != HookAnswer::error && (!tag || dl_hook_cache_add(key, *tag)) && target.end(true);
  return done ? answer : HookAnswer::error;
}

// A user path is described anew and its procedure asked again, once.
HookAnswer ask_with_recache(Object& object, const ps_object& procedure, ps_object& list) {
  HookAnswer answer = ask(object, procedure, {}, list);
  if (answer != HookAnswer::recache || object.object_class == character) return answer;
  if (object.tag && object.user_path) {
    answer = tag_user_path(*object.user_path, true, object.tag);
    object.user_path = nullptr;
    if (answer == HookAnswer::add) answer = ask(object, procedure, {}, list);
  }
  return answer == HookAnswer::recache ? fail(PsError::rangecheck) : answer;
}

// ---------------------------------------------------------------- boxes

ps_box common(const ps_box& a, const ps_box& b) {
  return {std::max(a.x1, b.x1), std::max(a.y1, b.y1), std::min(a.x2, b.x2), std::min(a.y2, b.y2)};
}

ps_box clip_box(const gstate_record& state) {
  ps_box box = {0, 0, state.device.width - 1.0, state.device.height - 1.0};
  return state.clip.chain ? common(box, state.clip.exact) : box;
}

ps_box box_around(std::span<const ps_point> points) {
  ps_box box = {points[0].x, points[0].y, points[0].x, points[0].y};
  for (ps_point p : points) {
    box = {std::min(box.x1, p.x), std::min(box.y1, p.y), std::max(box.x2, p.x),
           std::max(box.y2, p.y)};
  }
  return box;
}

std::optional<ps_box> box_of_members(const hooked_vignette& blend) {
  std::optional<ps_box> all;
  for (const path_record& area : blend.areas) {
    if (!area.first_subpath) continue;
    const ps_box box = path_extent(area, kBboxAll), old = all.value_or(box);
    all = box_around({{{box.x1, box.y1}, {box.x2, box.y2}, {old.x1, old.y1}, {old.x2, old.y2}}});
  }
  return all;
}

// What every kind of object goes through. Without a callback it has been all there is to do.
template <typename Describe>
inline HookAnswer run_dl_hooks_for_object(ObjectClass kind, Describe&& describe) {
  if (!begin_dl_hook_page()) return HookAnswer::error;
  if (!hooks_watch(kind) && !current_target->tape) return HookAnswer::add;
  Object object(kind);
  describe(object);
  return answer_through_tape(run_dl_hook_callback(object));
}

HookAnswer offer_new_clip(const path_record& shape, uint8_t flags, std::optional<int32_t>& tag) {
  Object object(fill);
  object.path = &shape;
  object.rule = flags & (kClipNonzero | kClipEvenOdd | kClipKeepsBox);
  {
    OpenTarget target;
    if (!target.begin(Target::clip, current_target->origin, *current_gstate)) {
      return HookAnswer::error;
    }
    const HookAnswer answer = run_dl_hook_callback(object);
    if (answer == HookAnswer::error || !target.end(true)) return HookAnswer::error;
    if (answer == HookAnswer::discard) return answer;
    object.tag = tag = target.tag;
  }
  object.object_class = object.offered = ObjectClass::clip;
  return run_dl_hook_callback(object);
}

ShadingForm form_after(HookAnswer answer, ObjectClass converted_to, ShadingForm as_it_was) {
  if (answer == HookAnswer::discard) return ShadingForm::discard;
  if (converted_to == none) return as_it_was;
  return converted_to == fill    ? ShadingForm::fill
         : converted_to == image ? ShadingForm::image
                                 : ShadingForm::gouraud;
}

}  // namespace

std::optional<HookAnswer> offer_as(Object& object, ObjectClass to) {
  if (object.shading_settings || object.vignette) {
    if (!(object.vignette ? vignette_converts(*object.vignette, to) : shading_converts(object, to)))
      return {};
    object.converted_to = to;
    return HookAnswer::add;
  }
  Object converted = object;
  converted.offered = to;
  OwnedPath outline;
  if (object.offered == stroke && object.stroke) {
    stroke_params params = *object.stroke;
    params.out_path = &outline;
    if (!stroke_core(params, 0, kStrokeNoVignette)) return HookAnswer::error;
    converted.path = &outline;
    converted.rule = kFillNonzero;
    converted.stroke = nullptr;
    converted.tag.reset();
  }
  if (to == rectangle && !is_upright_rectangle(*converted.path)) return {};
  return run_dl_hook_callback(converted);
}

ObjectClass conversion_named(const ps_object& name, const Object& object) {
  const auto to =
      ObjectClass(std::ranges::find(kClassNames, name.name->system_number) - kClassNames);
  return may_become(object.offered, to) && object.state->hooks->has_callback(to) ? to : none;
}

std::optional<ps_box> hook_object_box(const Object& object) {
  const bool has_path = object.path && object.path->first_subpath;
  switch (object.offered) {
    case character:
      return {};
    case gouraud:
      return box_around(object.points);
    case vignette:
      return box_of_members(*object.vignette);
    case shfill:
      return bbox_transform(object.shading_settings->bounds, *object.ctm);
    case image: {
      ps_matrix to_device;
      if (!matrix_inverse(object.image->matrix, to_device)) return {};
      matrix_mult(to_device, *object.ctm, to_device);
      return bbox_transform({0, 0, 1.0 * object.image->width, 1.0 * object.image->height},
                            to_device);
    }
    case ObjectClass::clip:
      if (!has_path || (object.rule & kClipKeepsBox)) return clip_box(*object.state);
      return common(clip_box(*object.state), path_extent(*object.path, kBboxAll));
    default:
      return has_path ? path_extent(*object.path, kBboxAll) : ps_box{};
  }
}

bool is_clipped_out(const Object& object) {
  if (!object.state->clip.chain || option_is_on(HookOption::clipped_out, object)) return false;
  const std::optional<ps_box> box = hook_object_box(object);
  if (!box) return false;
  const ps_box seen = common(*box, object.state->clip.exact);
  return seen.x1 > seen.x2 || seen.y1 > seen.y2;
}

HookAnswer run_dl_hook_callback(Object& object) {
  if (!hooks_watch(object.offered, *object.state)) return HookAnswer::add;
  const bool may_be_hidden = (object.offered == fill || object.offered == shfill) &&
                             object.offered == object.object_class &&
                             current_target->first == Target::page;
  if (may_be_hidden && is_clipped_out(object)) return HookAnswer::add;

  ps_object list = object.state->hooks->of(object.offered).callback;
  bool single = list.executable();
  for (size_t i = 0; single || i < list.length;) {
    if (!single && !readable(list)) return fail(PsError::invalidaccess);
    const ps_object element = std::exchange(single, false) ? list : list.array[i++];
    if (element.is(PsType::name)) {
      const ObjectClass to = conversion_named(element, object);
      if (const auto answer = to == none ? std::nullopt : offer_as(object, to)) return *answer;
      continue;
    }
    if (!is_procedure(element)) return fail(PsError::typecheck);
    list = ps_null();
    const HookAnswer answer = ask_with_recache(object, element, list);
    if (answer != HookAnswer::add || list.is(PsType::null)) return answer;
    i = 0;
  }
  return HookAnswer::add;
}

HookAnswer run_final_callback(const Object& object, const ps_object& procedure,
                              std::span<const ps_object> more) {
  ps_object list;
  const HookAnswer answer = ask(object, procedure, more, list);
  return answer == HookAnswer::recache ? fail(PsError::rangecheck) : answer;
}

// ---------------------------------------------------------------- what painting code calls

HookAnswer run_dl_hooks_for_fill(const path_record& shape, uint32_t rule, int color_type) {
  return run_dl_hooks_for_object(fill, [&](Object& object) {
    object.path = &shape;
    object.rule = rule;
    object.color_type = color_type;
  });
}

HookAnswer run_dl_hooks_for_stroke(const stroke_params& params, int color_type) {
  return run_dl_hooks_for_object(stroke, [&](Object& object) {
    object.path = params.path;
    object.rule = kStrokeRule;
    object.stroke = &params;
    object.color_type = color_type;
  });
}

HookAnswer run_dl_hooks_for_user_path(const hooked_user_path& user_path) {
  if (!begin_dl_hook_page()) return HookAnswer::error;
  Object object = user_path_object(user_path.stroke ? stroke : fill, user_path);
  object.color_type = kFillColor;
  object.user_path = &user_path;
  const bool played_back = current_target->tape && !current_target->tape->recording;
  HookAnswer answer = HookAnswer::add;
  if (user_path.cached && !played_back) answer = tag_user_path(user_path, false, object.tag);
  return answer_through_tape(answer == HookAnswer::add ? run_dl_hook_callback(object) : answer);
}

HookAnswer run_dl_hooks_for_clip(const path_record& shape, uint8_t flags,
                                 std::optional<int32_t>& tag) {
  if (!begin_dl_hook_page()) return HookAnswer::error;
  if (current_target->tape && !current_target->tape->recording)
    return answer_through_tape(HookAnswer::add);
  const HookAnswer answer = offer_new_clip(shape, flags, tag);
  // Unlike an object, it takes effect while a character is described.
  return answer_through_tape(answer) == HookAnswer::error ? HookAnswer::error : answer;
}

void ClipChange::watch() {
  device_ = current_gstate->device.serial;
  before_ = current_gstate->clip;
  clip_chain_addref(before_->chain);
}

bool ClipChange::offer_watched() {
  const gstate_record& gstate = *current_gstate;
  if (!dl_hooks_active() || gstate.clip.chain == before_->chain ||
      gstate.device.serial != device_) {
    return true;
  }
  if (!begin_dl_hook_page()) return false;
  Object object(ObjectClass::clip);
  const HookAnswer answer = run_dl_hook_callback(object);
  if (answer != HookAnswer::discard) return answer != HookAnswer::error;
  exchange_clip(*before_);
  return true;
}

bool run_dl_hooks_for_shading(const ps_object& dict, shading_params& params) {
  if (!begin_dl_hook_page()) return false;
  Object object(shfill);
  object.shading = &dict;
  object.shading_settings = &params;
  object.color_type = params.color_type;
  object.has_color_values = false;
  const HookAnswer answer = answer_through_tape(run_dl_hook_callback(object));
  params.rendering_form = form_after(answer, object.converted_to, ShadingForm::shfill);
  return answer != HookAnswer::error;
}

bool run_dl_hooks_for_gouraud(const shading_primitive& triangle, const shading_params& params,
                              ShadingForm& form) {
  ps_point corners[3];
  float colors[3 * kMostComponents];
  for (size_t i = 0; i < 3; ++i) {
    const shading_vertex& vertex = *triangle.corners[i];
    corners[i] = vertex.at;
    float* color = colors + i * size_t(params.components);
    const double inputs[] = {vertex.values[0], params.values > 1 ? vertex.values[1] : 0};
    if (params.functions.empty()) {
      std::copy_n(vertex.values, params.components, color);
    } else if (!shading_eval_functions(params, inputs, Side::upper, color)) {
      return false;
    }
  }
  Object object(gouraud);
  object.shading_settings = &params;
  object.points = corners;
  object.color_type = params.color_type;
  object.member_colors = {colors, 3 * size_t(params.components)};
  const HookAnswer answer = run_dl_hook_callback(object);
  form = form_after(answer, object.converted_to, form);
  return answer != HookAnswer::error;
}

}  // namespace rip
