// Reading a font's overrides of glyph metrics, and running its CDevProc.
#include "core/fonts/glyph_metrics.h"

#include "core/fonts/character.h"
#include "core/fonts/fonts.h"
#include "core/fonts/render_char.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Works out a glyph's metrics from the font's entries, the glyph's own program and, if there is
// one, the CDevProc. read_metrics_override goes first and flags which bearings the font gives.
// complete_metrics fills the gaps from the program's width and box and turns the bearings into a
// shift, directly or by way of the procedure's ten numbers. stdCDevProc is such a procedure, and
// takes its matrices from the current character's font if that is set, otherwise from the graphics
// state.
bool read_numbers(const ps_object& array, std::span<double> values) {
  if (!array.is_array() || array.length != values.size() || !readable(array)) {
    return raise_error(PsError::invalidfont);
  }
  for (size_t i = 0; i < values.size(); ++i) {
    if (!number_object_to_double(values[i], array.array[i])) {
      return raise_error(PsError::invalidfont);
    }
  }
  return true;
}

// From origin 0 of a font of Chinese characters to the middle above them.
constexpr double kTopOfBody = 0.88;

}  // namespace

bool read_metrics_override(const gstate_text& text, const ps_object& key, metrics_override& given) {
  glyph_metrics& metrics = given.metrics;
  if (const ps_object* own = font_entry(text.metrics, key)) {
    double v[4] = {};
    if (own->is_array() && own->length == 2) {
      if (!read_numbers(*own, {v, 2})) return false;
      metrics.shift.x = v[0];
      metrics.width = {v[1], 0};
      given.x_bearing = true;
    } else if (own->is_array()) {
      // An array of another length than two must hold four numbers, because read_numbers turns
      // down a length that differs from that of v.
      if (!read_numbers(*own, v)) return false;
      metrics.shift = {v[0], v[1]};
      metrics.width = {v[2], v[3]};
      given.x_bearing = given.y_bearing = true;
    } else if (!number_object_to_double(metrics.width.x, *own)) {
      return raise_error(PsError::invalidfont);
    }
    metrics.has_width = true;
  }
  if (const ps_object* own = font_entry(text.metrics2, key)) {
    double v[4];
    if (!read_numbers(*own, v)) return false;
    metrics.width1 = {v[0], v[1]};
    metrics.vertical = {v[2], v[3]};
    metrics.has_vertical = true;
  }
  return true;
}

bool complete_metrics(const gstate_text& text, const ps_object& key, const metrics_override& given,
                      ps_point width, const ps_box& box, glyph_metrics& metrics) {
  metrics = given.metrics;
  metrics.box = box;
  if (!metrics.has_width) metrics.width = width;
  if (text.cdevproc.is(PsType::null)) {
    // The bearing says where the left edge is to be, the shift how far to move it: with x1 at 50,
    // a bearing of 80 leaves 30.
    if (given.x_bearing) metrics.shift.x -= box.x1;
    return true;
  }
  ps_box moved = box;
  // The box keeps its size: from 50 to 400 with a bearing of 80 it becomes 80 to 430. The y value
  // is added as a distance.
  if (given.x_bearing) moved.x1 = metrics.shift.x, moved.x2 += metrics.shift.x - box.x1;
  if (given.y_bearing) moved.y1 += metrics.shift.y, moved.y2 += metrics.shift.y;
  // The procedure gets all ten numbers in any case. Without Metrics2 the width stands in for
  // width1, and the vector between the origins is zero.
  if (!metrics.has_vertical) metrics.width1 = metrics.width, metrics.vertical = {};
  double v[10] = {metrics.width.x,    metrics.width.y,   moved.x1,         moved.y1,
                  moved.x2,           moved.y2,          metrics.width1.x, metrics.width1.y,
                  metrics.vertical.x, metrics.vertical.y};
  for (double value : v) {
    if (!push_real(value)) return false;
  }
  // The key on top makes eleven operands. The ten results are read into v before they are popped.
  if (!push_operand(key) || !call_beside_text(text.cdevproc, 11, 10) || !get_number_operands(v)) {
    return false;
  }
  pop_operands(10);
  metrics.width = {v[0], v[1]};
  // Taken from the left and top edges of the box that comes back, so a procedure that leaves the
  // box alone keeps the shift of the bearings.
  metrics.shift = {v[2] - box.x1, v[5] - box.y2};
  metrics.width1 = {v[6], v[7]};
  metrics.vertical = {v[8], v[9]};
  metrics.has_vertical = true;
  return true;
}

namespace op {

// The CDevProc of fonts whose characters stand in squares: written downwards, each hangs from the
// middle of its top edge.
bool stdCDevProc() {
  if (operand_count() < 11) return raise_error(PsError::stackunderflow);
  double v[10];
  if (!get_number_operands(v, 1)) return false;
  const Character* character = current_character;
  const gstate_text& text = character && character->font ? *character->font : current_gstate->text;
  ps_matrix to_glyph;
  // Leads from a body of size 1 to glyph space. Where glyph_to_user is scale_to_user times 0.001,
  // the top lands at 880 and the advance down is -1000.
  if (!matrix_inverse(text.glyph_to_user, to_glyph)) return raise_error(PsError::undefinedresult);
  matrix_mult(text.scale_to_user, to_glyph, to_glyph);
  ps_point top = transform_vector({0, kTopOfBody}, to_glyph);
  ps_point down = transform_vector({0, -1}, to_glyph);
  pop_operands(1);
  // With the key gone, these are the last four of the ten numbers: width1 and the vector to origin
  // 1. The first six stay as they came.
  operand(3) = ps_real(down.x);
  operand(2) = ps_real(down.y);
  operand(1) = ps_real(v[6] / 2);
  operand(0) = ps_real(top.y);
  return true;
}

}  // namespace op
}  // namespace rip
