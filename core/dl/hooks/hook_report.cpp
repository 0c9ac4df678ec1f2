// Reports of targets and objects: spaces, boxes, paths, clips and pens.
#include "core/dl/hooks/hook_report.h"

#include <algorithm>

#include "core/colour/color_chain.h"
#include "core/dl/hooks/hook_caches.h"
#include "core/dl/shading/shading_params.h"
#include "core/graphics/ctm.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke.h"
#include "core/graphics/user_paths/user_path_writer.h"
#include "core/images/image_args.h"
#include "core/interp/access.h"
#include "core/interp/elements.h"
#include "core/interp/operands.h"
#include "core/interp/save_restore.h"

namespace rip {

// ---------------------------------------------------------------- writing answers

namespace {

// For procedures without Data, which mostly leave it empty: a report then takes no VM.
ps_object empty_dict = ps_null();

bool forget_empty_dict(int level) {
  if (empty_dict.is(PsType::dict) && object_is_newer(empty_dict, level)) empty_dict = ps_null();
  return true;
}

}  // namespace

void hook_reports_init() {
  empty_dict = ps_null();
  register_restore_hook(forget_empty_dict);
}

bool array_of_objects(std::span<const ps_object> elements, ps_object& array) {
  if (elements.size() > UINT16_MAX) return raise_error(PsError::limitcheck);
  return array_of(elements.data(), elements.size(), ps_tag(PsType::array, kUnlimited), array);
}

std::array<ps_object, 6> matrix_elements(const ps_matrix& m) {
  return {ps_real(m.a), ps_real(m.b), ps_real(m.c), ps_real(m.d), ps_real(m.tx), ps_real(m.ty)};
}

bool Answers::put(int key, const ps_object& value) const {
  return !asked(key) || dict_insert(dict_, sys_name(key), value);
}

bool Answers::fill(int key, std::span<const ps_object> elements) const {
  const ps_object* array = asked(key);
  if (!array) return true;
  if (!array->is_array()) return raise_error_errorinfo_sysname(PsError::typecheck, key, *array);
  if (array->length != elements.size()) {
    return raise_error_errorinfo_sysname(PsError::rangecheck, key, *array);
  }
  if (!writable(*array)) return raise_error(PsError::invalidaccess);
  return overwrite_elements(ps_object(*array), 0, elements.data(), elements.size());
}

bool Answers::fill(int key, const ps_matrix& matrix) const {
  return !asked(key) || fill(key, matrix_elements(matrix));
}

bool Answers::open(int key, Answers& inner) const {
  const ps_object* value = asked(key);
  if (!value) return true;
  inner = Answers(*value);
  return value->is(PsType::dict) || raise_error_errorinfo_sysname(PsError::typecheck, key, *value);
}

bool HookReport::start(const ps_object& data) {
  has_data_ = data.is(PsType::dict);
  const bool fit = empty_dict.is(PsType::dict) && empty_dict.dict->used == 0 &&
                   !empty_dict.dict->link.is(PsType::dict) &&
                   effective_access(empty_dict) == kUnlimited;
  if (!has_data_ && !fit) {
    VmMode local(false);
    if (!dict_create(4, empty_dict)) return empty_dict = ps_null(), false;
  }
  static_cast<Answers&>(*this) = Answers(has_data_ ? data : empty_dict);
  return true;
}

bool HookReport::fill_or_hide(int key, const ps_matrix* matrix) {
  const ps_object* array = asked(key);
  if (!array || matrix) return !array || fill(key, *matrix);
  hidden_[key == sys::PathMatrix] = *array;
  return put(key, ps_null());
}

// Nothing here can fail but for want of memory, and then a placeholder stays an answer.
void HookReport::dl_hook_dict_cleanup() {
  const PsError error = pending_error;
  auto reset = [](const ps_object& dict, int key, const ps_object& value = ps_null()) {
    if (dict_lookup(dict, key)) static_cast<void>(dict_insert_name(dict, key, value));
  };
  if (hidden_[0]) reset(dict(), sys::InvertMatrix, *hidden_[0]);
  if (hidden_[1]) reset(dict(), sys::PathMatrix, *hidden_[1]);
  if (hidden_[2]) reset(dict(), sys::Color, *hidden_[2]);
  reset(dict(), sys::Path);
  reset(dict(), sys::Clipping);
  if (const ps_object* color = asked(sys::Color); color && color->is(PsType::dict)) {
    reset(*color, sys::ColorValue);
  }
  if (const ps_object* image = asked(sys::Image); image && image->is(PsType::dict)) {
    for (int key : {sys::DataDict, sys::MaskDict, sys::Decode, sys::ImageMatrix,
                    sys::NumOutputLevels, sys::MaskColor}) {
      reset(*image, key);
    }
  }
  pending_error = error;
}

namespace {

using Object = dl_hook_object_record;

ps_object rule_name(uint32_t rule, bool of_clip) {
  if (rule == kStrokeRule) return sys_name(sys::stroke);
  if (rule & kClipKeepsBox) return sys_name(sys::iclip);
  if (rule & kClipEvenOdd) return sys_name(of_clip ? sys::eoclip : sys::eofill);
  return sys_name(of_clip ? sys::clip : sys::fill);
}

// ---------------------------------------------------------------- spaces

// From the reported space to the device that is being painted on.
ps_matrix space_matrix(CoordinateSpace space, const hook_target& target, const Object& object) {
  switch (space) {
    case CoordinateSpace::device:
      return make_matrix(1, 0, 0, 1, target.origin.x, target.origin.y);
    case CoordinateSpace::default_space:
      return target.owner ? target.owner->device.default_matrix : *object.default_matrix;
    case CoordinateSpace::user:
      return target.owner ? target.owner->ctm : *object.ctm;
    default:
      return *object.ctm;
  }
}

// The job knows the target's device space, and a page as it is before it is placed on a sheet.
bool put_matrices(HookReport& report, ps_matrix matrix, const hook_target& target) {
  if (!report.asked(sys::Matrix) && !report.asked(sys::InvertMatrix)) return true;
  matrix.tx -= target.origin.x;
  matrix.ty -= target.origin.y;
  ps_matrix buffer, inverse;
  const ps_matrix* visible = target.first == Target::page ? ctm_visible(matrix, buffer) : &matrix;
  if (!visible) return raise_error(PsError::undefinedresult);
  return report.fill(sys::Matrix, *visible) &&
         report.fill_or_hide(sys::InvertMatrix,
                             matrix_inverse(*visible, inverse) ? &inverse : nullptr);
}

// What the pen goes through before the CTM, where a stroke has been given a matrix.
bool put_path_matrix(HookReport& report, const stroke_params* stroke, ps_matrix ctm) {
  if (!report.asked(sys::PathMatrix)) return true;
  // Where a user path lies is not the pen's affair.
  if (stroke) ctm.tx = stroke->matrix.tx, ctm.ty = stroke->matrix.ty;
  ps_matrix own;
  const bool has_own = stroke && stroke->matrix != ctm && matrix_inverse(ctm, own);
  if (has_own) matrix_mult(stroke->matrix, own, own), matrix_clean(own);
  return report.fill_or_hide(sys::PathMatrix, has_own ? &own : nullptr);
}

bool put_character(const Answers& report, const character_event& character) {
  return report.put(sys::FontDict, character.font) &&
         report.put(sys::CharacterName, character.name) &&
         report.put(sys::CharacterCode,
                    character.code < 0 ? ps_null() : ps_integer(character.code)) &&
         report.put(sys::Count, ps_integer(character.count)) &&
         report.put(sys::count, ps_integer(character.count));
}

// ---------------------------------------------------------------- objects

class ObjectReport {
 public:
  ObjectReport(HookReport& report, const Object& object) : report_(report), object_(object) {}
  bool write();

 private:
  uint8_t option(HookOption which) const {
    return object_.state->hooks->option(which, target_.actual, object_.offered);
  }
  bool dl_hook_set_coordinate_space();
  bool write_path(const path_record& path, std::optional<int32_t> tag, ps_object& written) const;
  bool write_clips(ps_object& clips) const;
  bool write_corners(ps_object& corners) const;
  bool write_member_paths(ps_object& paths) const;
  bool write_member_colors(const Answers& color, ps_object& colors) const;
  bool put_color();
  bool put_vignette() const;
  bool put_box() const;
  bool put_pen() const;
  bool put_class_keys();
  std::array<ps_object, 2> point_elements(ps_point device) const {
    const ps_point p = transform_point(device, from_device_);
    return {ps_real(p.x), ps_real(p.y)};
  }

  HookReport& report_;
  const Object& object_;
  const hook_target& target_ = *current_target;
  ps_matrix to_device_, from_device_;
};

bool ObjectReport::dl_hook_set_coordinate_space() {
  to_device_ =
      space_matrix(CoordinateSpace(option(HookOption::coordinate_space)), target_, object_);
  return matrix_inverse(to_device_, from_device_) || raise_error(PsError::undefinedresult);
}

bool ObjectReport::write_path(const path_record& path, std::optional<int32_t> tag,
                              ps_object& written) const {
  if (tag) return written = ps_integer(*tag), true;
  // A user path cannot be empty, and this one encloses nothing either.
  OwnedPath point;
  if (!path.first_subpath && !path_start({0, 0}, seg_moveto, point)) return false;
  const path_record& given = path.first_subpath ? path : point;
  const auto form = PathForm(option(HookOption::path_form));
  if (form == PathForm::ascii) {
    return userpath_write_plain(given, from_device_, false, written) ||
           (pending_error == PsError::rangecheck && raise_error(PsError::limitcheck));
  }
  if (!userpath_write_encoded(given, from_device_, form == PathForm::high_byte_first, written)) {
    return false;
  }
  written.set_executable(true);
  for (ps_object& string : std::span(written.array, 2)) string.set_access(kReadOnly);
  return true;
}

bool ObjectReport::write_clips(ps_object& clips) const {
  GrowingArray<ps_object, 8> pairs;
  auto add = [&](const path_record& path, std::optional<int32_t> tag, uint32_t flags) {
    ps_object parts[2], pair;
    parts[1] = rule_name(flags, true);
    return write_path(path, tag, parts[0]) && array_of_objects(parts, pair) && pairs.push(pair);
  };
  if (object_.object_class == ObjectClass::clip && object_.path &&
      !add(*object_.path, object_.tag, object_.rule)) {
    return false;
  }
  for (const clip_record* record = object_.state->clip.chain;
       record && record != target_.older_clips; record = record->next) {
    if (!add(record->path, dl_hook_clip_id_find(*record), record->flags)) return false;
  }
  return array_of_objects({pairs.data(), pairs.size()}, clips);
}

bool ObjectReport::write_corners(ps_object& corners) const {
  ps_object points[3];
  for (size_t i = 0; i < std::size(points); ++i) {
    if (!array_of_objects(point_elements(object_.points[i]), points[i])) return false;
  }
  return array_of_objects(points, corners);
}

bool ObjectReport::write_member_paths(ps_object& paths) const {
  GrowingArray<ps_object, 32> all;
  for (const path_record& area : object_.vignette->areas) {
    ps_object path;
    if (!write_path(area, {}, path) || !all.push(path)) return false;
  }
  return array_of_objects({all.data(), all.size()}, paths);
}

// A dictionary for each, with the keys of the placeholder.
bool ObjectReport::write_member_colors(const Answers& color, ps_object& colors) const {
  const size_t count = object_.vignette->areas.size(), each = object_.member_colors.size() / count;
  Object member = object_;
  member.member_colors = {};
  GrowingArray<ps_object, 32> all;
  for (size_t i = 0; i < count; ++i) {
    ps_object own;
    if (!dict_create(std::size(kColorKeys), own) || !dict_copy(color.dict(), own) ||
        !set_color_values(*object_.state, object_.color_type, &object_.member_colors[i * each]) ||
        !dl_hook_put_color(Answers(own), member) || !all.push(own)) {
      return false;
    }
  }
  return array_of_objects({all.data(), all.size()}, colors);
}

bool ObjectReport::put_color() {
  Answers color;
  if (!report_.asked(sys::Color)) return true;
  if (!report_.open(sys::Color, color)) return false;
  if (!object_.vignette || !option_is_on(HookOption::older_form, object_))
    return dl_hook_put_color(color, object_);
  report_.keep_color();
  return report_.make(sys::Color,
                      [&](ps_object& colors) { return write_member_colors(color, colors); });
}

bool ObjectReport::put_vignette() const {
  constexpr sys::Number kKinds[] = {sys::Unknown, sys::Rectangle, sys::Round};
  constexpr sys::Number kCurves[] = {sys::Unknown, sys::Linear, sys::Logarithmic};
  const hooked_vignette& blend = *object_.vignette;
  const ps_object count = ps_integer(int32_t(blend.areas.size()));
  return report_.put(sys::VignetteKind, sys_name(kKinds[size_t(blend.traits.shape_class)])) &&
         report_.put(sys::ColorCurve, sys_name(kCurves[size_t(blend.traits.progression)])) &&
         report_.put(sys::Count, count) && report_.put(sys::count, count);
}

bool ObjectReport::put_box() const {
  if (!report_.asked(sys::BoundingBox)) return true;
  std::optional<ps_box> box = hook_object_box(object_);
  if (!box) return report_.fill(sys::BoundingBox, {{ps_null(), ps_null(), ps_null(), ps_null()}});
  if (object_.path && object_.path->first_subpath && object_.offered != ObjectClass::clip &&
      from_device_.kind == kGeneral) {
    // Closer than a box around the turned box.
    OwnedPath turned;
    if (!path_copy(turned, *object_.path)) return false;
    path_transform(turned, from_device_);
    box = path_extent(turned, kBboxAll);
  } else {
    box = bbox_transform(*box, from_device_);
  }
  return report_.fill(sys::BoundingBox,
                      {{ps_real(box->x1), ps_real(box->y1), ps_real(box->x2), ps_real(box->y2)}});
}

bool ObjectReport::put_pen() const {
  const line_params& line = object_.stroke ? object_.stroke->line : object_.state->line;
  auto make_dash = [&](ps_object& dash) {
    ps_object lengths[kMaxDash];
    std::ranges::transform(line.dash, lengths, ps_real);
    return array_of_objects({lengths, line.dash_count}, dash);
  };
  Answers pen;
  if (!report_.open(sys::Pen, pen)) return false;
  const bool has_dash = line.dash_array.is_array() && pen.asked(sys::dash) &&
                        may_hold(pen.dict().global(), line.dash_array);
  return pen.put(sys::linewidth, ps_real(line.width)) &&
         pen.put(sys::linecap, ps_integer(line.cap)) &&
         (has_dash ? pen.put(sys::dash, line.dash_array) : pen.make(sys::dash, make_dash)) &&
         pen.put(sys::dashoffset, ps_real(line.dash_offset)) &&
         pen.put(sys::join, ps_integer(line.join)) &&
         pen.put(sys::miterlimit, ps_real(line.miter_limit));
}

bool ObjectReport::put_class_keys() {
  switch (object_.offered) {
    case ObjectClass::fill:
      return report_.put(sys::Rule, rule_name(object_.rule, false));
    case ObjectClass::character:
      return put_character(report_, *object_.character) &&
             report_.put(sys::CacheID, ps_integer(*object_.tag)) &&
             report_.fill(sys::Position, point_elements(object_.points[0]));
    case ObjectClass::image: {
      Answers image;
      return report_.open(sys::Image, image) && dl_hook_put_image(image, object_, to_device_) &&
             report_.put(sys::Operator, sys_name(object_.image->operator_name));
    }
    case ObjectClass::stroke:
      return put_pen() && put_path_matrix(report_, object_.stroke, *object_.ctm);
    case ObjectClass::vignette:
      return put_vignette();
    case ObjectClass::shfill:
      return report_.put(sys::ShadingDict, *object_.shading) &&
             report_.put(sys::Smoothness, ps_real(object_.shading_settings->smoothness));
    case ObjectClass::gouraud:
      return report_.make(sys::Coords, [&](ps_object& value) { return write_corners(value); });
    default:
      return true;
  }
}

bool ObjectReport::write() {
  const ObjectClass offered = object_.offered;
  auto make_path = [&](ps_object& path) {
    if (object_.vignette) return write_member_paths(path);
    const bool has_one = offered == ObjectClass::fill || offered == ObjectClass::stroke ||
                         offered == ObjectClass::path;
    const bool as_itself = offered == object_.object_class;
    return !has_one || write_path(*object_.path, as_itself ? object_.tag : std::nullopt, path);
  };
  Answers target;
  return dl_hook_set_coordinate_space() &&
         report_.make(sys::Clipping, [&](ps_object& clips) { return write_clips(clips); }) &&
         report_.put(sys::Class, sys_name(kClassNames[size_t(object_.object_class)])) &&
         report_.open(sys::Target, target) &&
         target.put(sys::First, sys_name(kTargetNames[size_t(target_.first)])) &&
         target.put(sys::Actual, sys_name(kTargetNames[size_t(target_.actual)])) &&
         put_matrices(report_, to_device_, target_) && put_box() &&
         report_.make(sys::Path, make_path) && put_color() && put_class_keys();
}

// ---------------------------------------------------------------- targets

bool put_event(HookReport& report, const hook_target& event) {
  switch (event.first) {
    case Target::character: {
      const ps_object* paint_type = dict_lookup(event.character->font, sys::PaintType);
      const bool known = paint_type && paint_type->is(PsType::integer);
      return put_character(report, *event.character) &&
             report.put(sys::Rule, !known
                                       ? ps_null()
                                       : sys_name(paint_type->integer ? sys::stroke : sys::fill));
    }
    case Target::user_path: {
      const hooked_user_path& path = *event.user_path;
      return report.put(sys::Rule, rule_name(path.stroke ? kStrokeRule : path.rule, false)) &&
             put_path_matrix(report, path.stroke, current_gstate->ctm) &&
             report.put(sys::UserPath, path.object);
    }
    case Target::pattern: {
      ps_matrix matrix;
      return report.put(sys::PatternDict, event.pattern->dict) &&
             (!report.asked(sys::PatternMatrix) ||
              (object_to_matrix(event.pattern->matrix, matrix) &&
               report.fill(sys::PatternMatrix, matrix)));
    }
    default:
      return true;
  }
}

}  // namespace

// A colour that is reported is converted, which runs the job's transfer functions and their like.
bool dl_hook_object_dict(HookReport& report, const Object& object) {
  const PreparedDevice prepared;
  return report.start(object.state->hooks->of(object.offered).data) &&
         (!report.has_data() || ObjectReport(report, object).write());
}

bool dl_hook_target_dict(HookReport& report, const hook_target& event, Target candidate,
                         int operator_name, const ps_object& success) {
  const hook_tables& tables = *current_gstate->hooks;
  const ps_object& own = tables.of(event.first).data;
  if (!report.start(own.is(PsType::dict) ? own : tables.of(candidate).data)) return false;
  if (!report.has_data()) return true;
  if (event.first == Target::character) operator_name = event.character->operator_name;
  const bool has_operator = event.first == Target::page || event.first == Target::character;
  const auto space = CoordinateSpace(tables.option(HookOption::coordinate_space, candidate));
  return report.put(sys::Target, sys_name(kTargetNames[size_t(event.first)])) &&
         put_matrices(report, space_matrix(space, event, Object(ObjectClass::none)), event) &&
         (!has_operator ||
          report.put(sys::Operator,
                     operator_name == sys::undefined ? ps_null() : sys_name(operator_name))) &&
         put_event(report, event) && report.put(sys::Success, success);
}

}  // namespace rip
