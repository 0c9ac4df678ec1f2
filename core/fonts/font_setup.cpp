// Reading the current font into the graphics state.
#include <cmath>

#include "core/fonts/fonts.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"

namespace rip {
namespace {

bool invalid() {
  return raise_error(PsError::invalidfont);
}

ps_object value_or_null(const ps_object& font, int name) {
  const ps_object* value = dict_lookup(font, name);
  return value ? *value : ps_null();
}

bool class_of(int type, FontClass& font_class) {
  switch (type) {
    case 0:
      font_class = FontClass::composite;
      return true;
    case 1:
      font_class = FontClass::type1;
      return true;
    case 3:
      font_class = FontClass::procedures;
      return true;
    default:
      return invalid();  // fonts of other kinds are not built
  }
}

bool read_box(const ps_object& font, ps_box& box) {
  box = {};
  const ps_object* array = dict_lookup(font, sys::FontBBox);
  if (!array) return true;
  if (!array->is_array()) return raise_error(PsError::typecheck);
  if (array->length != 4) return raise_error(PsError::rangecheck);
  double* values[4] = {&box.x1, &box.y1, &box.x2, &box.y2};
  for (int i = 0; i < 4; ++i) {
    if (!number_object_to_double(*values[i], array->array[i])) return false;
  }
  return true;
}

bool read_glyph_access(const ps_object& font, gstate_text& text) {
  text.encoding = value_or_null(font, sys::Encoding);
  if (!text.encoding.is_array()) return invalid();
  if (!readable(text.encoding)) return raise_error(PsError::invalidaccess);
  text.char_strings = value_or_null(font, sys::CharStrings);
  const ps_object unique = value_or_null(font, sys::UniqueID);
  text.unique_id = -1;
  if (unique.is(PsType::integer)) {
    text.unique_id = unique.integer;
  } else if (!unique.is(PsType::null)) {
    return invalid();
  }
  text.lenIV = 4;
  const ps_object own = value_or_null(font, sys::Private);
  const ps_object* lead = own.is(PsType::dict) ? dict_lookup(own, sys::lenIV) : nullptr;
  if (lead) {
    if (!lead->is(PsType::integer) || lead->integer < -1 || lead->integer > 255) return invalid();
    text.lenIV = static_cast<int16_t>(lead->integer);
  }
  return true;
}

bool read_metrics(const ps_object& font, gstate_text& text) {
  text.metrics = text.metrics2 = text.cdevproc = ps_null();
  text.paint_mode = 0;
  if (text.font_class != FontClass::type1) return true;
  text.metrics = value_or_null(font, sys::Metrics);
  text.metrics2 = value_or_null(font, sys::Metrics2);
  text.cdevproc = value_or_null(font, sys::CDevProc);
  const ps_object paint = value_or_null(font, sys::PaintType);
  if (!paint.is(PsType::integer) || (paint.integer != 1 && paint.integer != 2)) return true;
  text.paint_mode = static_cast<uint8_t>(paint.integer);
  text.stroke_width = 1;
  const ps_object* width = dict_lookup(font, sys::StrokeWidth);
  if (!width) return true;
  double value;
  if (!number_object_to_double(value, *width)) return false;
  text.stroke_width = static_cast<float>(value < 1e30 ? value : 1e30);
  return true;
}

bool read_wmode(const ps_object& font, gstate_text& text) {
  const ps_object* wmode = dict_lookup(font, sys::WMode);
  if (wmode && (!wmode->is(PsType::integer) || wmode->integer < 0 || wmode->integer > 1)) {
    return invalid();
  }
  if (text.wmode_pending) text.wmode = static_cast<uint8_t>(wmode ? wmode->integer : 0);
  text.wmode_pending = false;
  return true;
}

bool font_dict_setup(gstate_text& text) {
  const ps_object& font = text.font;
  if (!font.is(PsType::dict)) return invalid();
  const ps_object* fid = dict_lookup(font, sys::FID);
  const ps_object* type = dict_lookup(font, sys::FontType);
  if (!fid || !type || !type->is(PsType::integer)) return invalid();
  text.fid = fid->integer;
  return class_of(type->integer, text.font_class) && read_box(font, text.font_bbox) &&
         read_glyph_access(font, text) && read_metrics(font, text) && read_wmode(font, text);
}

}  // namespace

bool font_base_validate(const ps_object& font) {
  constexpr DictKey kKeys[] = {{sys::FontType, {PsType::integer}, kRequired},
                               {sys::Encoding, {PsType::array, PsType::packed_array}, kRequired},
                               {sys::FontMatrix, {PsType::array, PsType::packed_array}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(font, kKeys, values)) return invalid();
  ps_matrix matrix;
  return object_to_matrix(*values[2], matrix);
}

namespace {

// Equal sizes get equal matrices, by which the cache finds them. Looking for the simplest fractions
// takes long, and texts go back and forth between a few fonts.
void snap_font_matrix(ps_matrix& matrix) {
  constexpr int kLargestDenominator = 100000;
  struct Snapped {
    ps_matrix from, to;
  };
  static Snapped recent[16];
  static size_t next = 0;
  for (const Snapped& known : recent) {
    if (known.from == matrix) return void(matrix = known.to);
  }
  Snapped& snapped = recent[next++ % std::size(recent)];
  snapped.from = matrix;
  matrix_snap_rational(matrix, kLargestDenominator);
  snapped.to = matrix;
}

}  // namespace

bool font_matrix_setup() {
  gstate_text& text = current_gstate->text;
  const ps_object* own = dict_lookup(text.font, sys::FontMatrix);
  if (!own) return invalid();
  ps_matrix font_matrix, scale, to_user = text.text_matrix;
  to_user.tx = to_user.ty = 0;
  const ps_object* scale_object = dict_lookup(text.font, sys::ScaleMatrix);
  if (!object_to_matrix(*own, font_matrix)) return false;
  if (scale_object && !object_to_matrix(*scale_object, scale)) return false;
  matrix_mult(font_matrix, to_user, text.glyph_to_user);
  matrix_mult(scale, to_user, text.scale_to_user);
  ps_matrix ctm = current_gstate->ctm;
  ctm.tx = ctm.ty = 0;
  matrix_mult(text.glyph_to_user, ctm, text.font_to_device);
  if (text.font_class == FontClass::type1) snap_font_matrix(text.font_to_device);
  return true;
}

void gstate_set_font_matrix(const ps_matrix& matrix) {
  gstate_text& text = current_gstate->text;
  text.text_matrix = matrix;
  text.setup_valid = false;
  gstate_text_forget_cache(text);
}

bool text_height_scale(double& height) {
  const gstate_record& gstate = *current_gstate;
  ps_matrix m;
  if (!matrix_inverse(gstate.device.matrix, m)) return invalid();
  matrix_mult(gstate.ctm, m, m);
  matrix_mult(gstate.text.scale_to_user, m, m);
  auto angle = [](double x, double y) { return std::fabs(x) > 1e-5 ? std::atan(y / x) : M_PI / 2; };
  height = std::fabs(std::hypot(m.c, m.d) * std::sin(angle(m.c, m.d) - angle(m.a, m.b)));
  return true;
}

bool font_setup() {
  gstate_text& text = current_gstate->text;
  if (text.setup_valid) return true;
  if (!font_dict_setup(text) || !font_matrix_setup()) return false;
  text.setup_valid = true;
  return true;
}

}  // namespace rip
