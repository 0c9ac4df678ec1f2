// Switching trapping on and off, and the roles of new objects.
#include "core/separation/trapping/trapping.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/dl/colorant_marks.h"
#include "core/dl/dl_object.h"
#include "core/dl/vignettes/vignette.h"
#include "core/fonts/character_cache.h"
#include "core/graphics/gstate.h"
#include "core/graphics/page_frame.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/separation/colorant_set.h"
#include "core/separation/trapping/trap_zones.h"
#include "core/separation/trapping/trapping_details.h"

namespace rip {

namespace {

// Not 0, which is a real width: stroke_trap_width gives it for a matrix without an inverse.
constexpr float kNone = -1;
constexpr double kLargestSize = 1e6;  // in points

// TrapText and TrapStroke set this while they live, and trap_note_object reads it for each new
// object. strokes wraps from 255 to 0, so strokes 256 apart share a number.
struct Painting {
  float text_size = kNone;
  float stroke_width = kNone;
  uint8_t strokes = 0;
} painting;

trapping_details details;

bool has_inks(ProcessModel model) {
  return model != ProcessModel::gray && model != ProcessModel::rgb && model != ProcessModel::lab;
}

// The page setup may print all artwork larger or smaller. Flexo plates, which it shortens one way,
// keep their sizes.
double enlargement() {
  constexpr double kRounding = 1e-4;
  const ps_matrix& m = current_gstate->device.matrix;
  const auto scale = [](double x, double y) {
    return 72 * std::hypot(x / page_frame.resolution_x, y / page_frame.resolution_y);
  };
  // At 600 dots per inch a matrix entry of 8.3333 gives 72 * 8.3333 / 600 = 1, and twice that
  // gives 2. With 0.97 one way and 1 the other, the larger keeps sizes at 1.
  const double largest = std::max(scale(m.a, m.b), scale(m.c, m.d));
  return std::abs(largest - 1) < kRounding ? 1 : largest;
}

float as_size(double points) {
  return static_cast<float>(std::min(points * enlargement(), kLargestSize));
}

}  // namespace

void trapping_init() {
  trapping_active = false;
  painting = {};
  trap_zones_init();
}

bool trapping_follow_device() {
  if (!read_trapping_details(current_gstate->page_device, details)) return false;
  const bool active = details.wanted && has_inks(page_colorants(*current_gstate).model);
  // Has to compare with the old value, so it comes before the assignment. Only switching on drops
  // characters cached without trapping.
  if (active && !trapping_active) char_cache_invalidate_untrapped();
  trapping_active = active;
  painting.strokes = 0;
  return true;
}

void trap_note_object(dl_object& object) {
  const bool is_text = painting.text_size != kNone;
  // The order of these tests decides. Small text is unseen even without trap intent, and a stroke
  // within a character counts as a stroke. Text of exactly the threshold isn't small.
  if (is_text && details.suppresses_small_text && painting.text_size < details.small_text) {
    object.trap_role = TrapRole::unseen;
  } else if ((!current_gstate->trap_intent || is_for_registration(object)) &&
             !(object.flags & kDlErasePaint)) {
    object.trap_role = TrapRole::inert;
  } else if (painting.stroke_width != kNone) {
    object.trap_role = TrapRole::stroke;
    object.trap_stroke = painting.strokes;
    object.trap_size = painting.stroke_width;
  } else if (is_text) {
    object.trap_role = TrapRole::text;
    object.trap_size = painting.text_size;
  }
}

// What the procedure of a character shows is a part of that character.
TrapText::TrapText(double size) : outer_(painting.text_size) {
  // The outermost character keeps its size; one nested in it changes nothing.
  if (outer_ == kNone) painting.text_size = as_size(size);
}

TrapText::~TrapText() {
  painting.text_size = outer_;
}

float stroke_trap_width(const ps_matrix& pen, double line_width) {
  constexpr double kPerDiagonal = 0.7071028842759666;
  ps_matrix m;
  if (!matrix_inverse(current_gstate->device.matrix, m)) return 0;
  matrix_mult(pen, m, m);
  // For a pen equal to the unit matrix each diagonal is 1.4142, which times 0.7071 is about 1, so
  // a line of 2 points gives about 2 before enlargement.
  const double diagonal =
      std::max(std::hypot(m.a + m.b, m.c + m.d), std::hypot(m.a - m.b, m.c - m.d));
  return as_size(std::abs(line_width) * diagonal * kPerDiagonal);
}

// Unlike with text, the innermost width rules until its end.
TrapStroke::TrapStroke(float width) : outer_(std::exchange(painting.stroke_width, width)) {
  ++painting.strokes;
}

TrapStroke::~TrapStroke() {
  painting.stroke_width = outer_;
}

namespace op {

bool settrapintent() {
  // The open run ends before the intent changes; if that fails, the operand stays on the stack.
  return end_vignette_run() && pop_boolean(current_gstate->trap_intent);
}

bool currenttrapintent() {
  return push_boolean(current_gstate->trap_intent);
}

}  // namespace op

}  // namespace rip
