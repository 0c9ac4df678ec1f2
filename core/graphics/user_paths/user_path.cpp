// Reading plain and encoded user paths. Names are not looked up: no definition changes what a user
// path means.
#include "core/graphics/user_paths/user_path.h"

#include <cmath>
#include <span>
#include <utility>

#include "core/graphics/ctm.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/arc.h"
#include "core/graphics/paths/number_string.h"
#include "core/graphics/paths/path_shape.h"
#include "core/graphics/strokes/stroke.h"
#include "core/interp/access.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

using Operator = UserPathOperator;

// Indexed by `UserPathOperator`, so both must keep the same order. The size of this table is also
// the limit against which codes are checked.
constexpr size_t kOperands[] = {4, 2, 2, 2, 2, 6, 6, 5, 5, 5, 0, 0};
// No operator takes more than six numbers, so a full buffer is already an error.
constexpr size_t kMostPending = 8;

bool malformed() {
  return raise_error(PsError::typecheck);
}

bool is_string(const ps_object& object) {
  return object.is(PsType::string) || object.is(PsType::long_string);
}

bool read_number(const ps_object& object, double& value) {
  if (object.is(PsType::integer)) return value = object.integer, true;
  if (object.is(PsType::real)) return value = object.real, true;
  return false;
}

// Paths are built through the CTM, and check their box only when they are told to.
class UserPathSpace {
 public:
  // Both old values are saved before either is changed: the members are initialised ahead of the
  // body.
  explicit UserPathSpace(ps_point translation)
      : saved_{current_gstate->ctm.tx, current_gstate->ctm.ty},
        range_check_(std::exchange(system_params.RangeCheckPath, true)) {
    translate(translation);
  }
  // Runs on each way out of `userpath_interpret`, so an error can't leave the CTM moved or the
  // range check switched on.
  ~UserPathSpace() {
    translate(saved_);
    system_params.RangeCheckPath = range_check_;
  }
  UserPathSpace(const UserPathSpace&) = delete;
  UserPathSpace& operator=(const UserPathSpace&) = delete;

 private:
  static void translate(ps_point to) {
    current_gstate->ctm.tx = to.x;
    current_gstate->ctm.ty = to.y;
    // Needed for the way back as well as the way in, since both change the translation.
    ctm_changes |= kTranslationChanged;
  }

  ps_point saved_;
  bool range_check_;
};

class UserPathReader {
 public:
  explicit UserPathReader(path_record& path) : path_(path) {}

  bool userpath_interpret_plain(const ps_object& array);
  bool userpath_interpret_encoded(const ps_object& operands, const ps_object& operators);
  bool cached() const { return cached_; }

 private:
  // The order counts: `accepts` compares states with <= and >=.
  enum class State { start, before_box, boxed, drawing };

  bool accepts(Operator code) const;
  bool userpath_operator(Operator code, std::span<const double> v);

  path_record& path_;
  State state_ = State::start;
  bool cached_ = false;
};

// `ucache` may only come first, and `setbbox` once, at the start or right after it. Then a path
// must begin with `moveto`, `arc` or `arcn`, which need no current point; the others wait until
// one of these has been accepted.
bool UserPathReader::accepts(Operator code) const {
  switch (code) {
    case Operator::ucache:
      return state_ == State::start;
    case Operator::setbbox:
      return state_ <= State::before_box;
    case Operator::moveto:
    case Operator::arc:
    case Operator::arcn:
      return state_ >= State::boxed;
    default:
      return state_ == State::drawing;
  }
}

bool UserPathReader::userpath_operator(Operator code, std::span<const double> v) {
  if (!accepts(code) || v.size() != kOperands[size_t(code)]) return malformed();
  // Holds for all drawing operators; the cases of `ucache` and `setbbox` below replace it.
  state_ = State::drawing;
  auto how = [code](Operator absolute) {
    return code == absolute ? Coordinates::absolute : Coordinates::relative;
  };
  switch (code) {
    case Operator::ucache:
      state_ = State::before_box;
      return cached_ = true;
    case Operator::setbbox:
      state_ = State::boxed;
      return path_declare_box({v[0], v[1], v[2], v[3]}, path_);
    case Operator::moveto:
    case Operator::rmoveto:
      return path_moveto(how(Operator::moveto), {v[0], v[1]}, path_);
    case Operator::lineto:
    case Operator::rlineto:
      return path_lineto(how(Operator::lineto), {v[0], v[1]}, path_);
    case Operator::curveto:
    case Operator::rcurveto:
      return path_curveto(how(Operator::curveto), {{v[0], v[1]}, {v[2], v[3]}, {v[4], v[5]}},
                          path_);
    case Operator::arc:
    case Operator::arcn:
      return path_append_arc(arc_in_degrees(v.first<5>(), code == Operator::arcn), ArcStart::line,
                             path_);
    case Operator::arct: {
      // The tangent points have to be received, but a user path has no use for them.
      ps_point tangents[2];
      return path_round_corner(v.first<5>(), tangents, path_);
    }
    // Only `closepath` is left, as the caller has checked the code against the table.
    default:
      return path_close_subpath(seg_closepath, path_);
  }
}

// Numbers gather in `pending` until an operator takes all of them: in `0 0 9 9 setbbox 1 2 moveto`
// the first gets four and the second two. Too many for an operator is as wrong as too few, since
// `userpath_operator` wants the exact count.
bool UserPathReader::userpath_interpret_plain(const ps_object& array) {
  double pending[kMostPending];
  size_t count = 0;
  for (const ps_object& element : std::span(array.array, array.length)) {
    if (double number; read_number(element, number)) {
      if (count == kMostPending) return malformed();
      pending[count++] = number;
      continue;
    }
    if (!element.is(PsType::name) && !element.is(PsType::operator_)) return malformed();
    // An operator object is traced to its name, so that a name and the operator itself give the
    // same code.
    uint8_t code = (element.is(PsType::name) ? element.name : element.op->name)->user_path_code;
    if (code >= std::size(kOperands)) return malformed();
    // The exchange hands over the old count and empties the buffer for the next operator.
    if (!userpath_operator(Operator{code}, {pending, std::exchange(count, 0)})) return false;
  }
  // Numbers behind the last operator belong to nothing.
  return count == 0 || malformed();
}

bool read_operands(const ps_object& operands, number_list& numbers) {
  if (is_string(operands)) return read_number_string(operands, 1, numbers);
  numbers.count = operands.length;
  numbers.values = pool_array<double>(mm_pool_temp, numbers.count);
  // Without operands a null array is no failure.
  if (numbers.count > 0 && !numbers.values) return raise_error(PsError::VMerror);
  for (size_t i = 0; i < numbers.count; ++i) {
    if (!read_number(operands.array[i], numbers.values[i])) return malformed();
  }
  return true;
}

// Takes numbers from the front of `left` as the operator bytes ask for them. With the bytes 34 and
// 3, 34 - 32 = 2 turns of `lineto` use up four numbers.
bool UserPathReader::userpath_interpret_encoded(const ps_object& operands,
                                                const ps_object& operators) {
  if (!is_string(operators) || !(is_string(operands) || operands.is_array())) return malformed();
  if (!readable(operands) || !readable(operators)) return raise_error(PsError::invalidaccess);
  number_list numbers;
  if (!read_operands(operands, numbers)) return false;
  std::span<const double> left(numbers.values.get(), numbers.count);
  int repeats = 0;
  for (uint8_t byte : string_bytes(operators)) {
    // A second repeat byte in a row isn't taken as one; it goes on to the check of the code, which
    // refuses it, as it does 32 itself.
    if (byte > kRepeatBase && repeats == 0) {
      repeats = byte - kRepeatBase;
      continue;
    }
    if (byte >= std::size(kOperands)) return malformed();
    // Without a repeat before it, an operator runs once. The exchange clears the repeat, so that
    // it doesn't reach the next operator.
    for (int turns = std::max(std::exchange(repeats, 0), 1); turns > 0; --turns) {
      // Must come before `first` and `subspan`, which may not go beyond the end of the span.
      if (left.size() < kOperands[byte]) return malformed();
      if (!userpath_operator(Operator{byte}, left.first(kOperands[byte]))) return false;
      left = left.subspan(kOperands[byte]);
    }
  }
  // Numbers left over, or a repeat with no operator behind it, make the whole path wrong, even
  // though it has been built by then.
  return (left.empty() && repeats == 0) || malformed();
}

}  // namespace

ps_point userpath_translation() {
  return {std::round(current_gstate->ctm.tx), std::round(current_gstate->ctm.ty)};
}

bool userpath_interpret(const ps_object& user_path, ps_point translation, path_record& path,
                        bool& cached) {
  // Two elements mean the encoded form. The shortest plain path is four numbers and `setbbox`,
  // thus five.
  if (!user_path.is_array() || (user_path.length != 2 && user_path.length < 5)) return malformed();
  if (!readable(user_path)) return raise_error(PsError::invalidaccess);
  UserPathSpace space(translation);
  UserPathReader reader(path);
  bool done = user_path.length == 2
                  ? reader.userpath_interpret_encoded(user_path.array[0], user_path.array[1])
                  : reader.userpath_interpret_plain(user_path);
  cached = reader.cached();
  path.bbox_state = 0;  // the box was only there to be checked
  return done;
}

// The path is built on its own first, so errors in the user path come before the target is
// touched.
bool userpath_append_to_path(const ps_object& user_path, path_record& target) {
  OwnedPath path;
  bool cached;
  if (!userpath_interpret(user_path, userpath_translation(), path, cached)) return false;
  if (!path.first_subpath) return true;
  // A declared box stays in force; any other state is reset, because the new points may lie
  // outside what it stood for.
  const uint8_t box_state = target.bbox_state == kDeclaredBox ? kDeclaredBox : 0;
  if (target.last_segment) {
    // Its moveto ends the target's last subpath as any other would, and the rest follows that.
    subpath_record& first = *path.first_subpath;
    if (!path_moveto_more(first.first->point(), first.first->type, target)) return false;
    // From here segments and subpaths move over without copying. The links are cut in `path`, so
    // that they don't belong to both.
    target.last_segment->next = std::exchange(first.first->next, nullptr);
    target.current_subpath->next = std::exchange(first.next, nullptr);
    // With a single subpath the target's current one is already right, made by the moveto above.
    // The same goes for the last segment when there is nothing but that moveto.
    if (path.current_subpath != &first) target.current_subpath = path.current_subpath;
    if (path.last_segment != first.first) target.last_segment = path.last_segment;
    target.has_curves |= path.has_curves;
  } else {
    path_append(target, path);
  }
  target.bbox_state = box_state;
  return true;
}

bool userpath_stroke_operands(ps_matrix& pen, int& depth) {
  // True counts as 1: a matrix on top puts the user path one below it.
  depth = operand_count() > 0 && is_matrix_object(operand(0));
  // A matrix alone is not enough: one operand at depth 1 is still an underflow.
  if (operand_count() <= depth) return raise_error(PsError::stackunderflow);
  if (depth == 0) return true;
  ps_matrix matrix;
  if (!readable(operand(0))) return raise_error(PsError::invalidaccess);
  if (!object_to_matrix(operand(0), matrix)) return false;
  matrix_mult(matrix, pen, pen);
  return true;
}

bool userpath_stroke_outline(path_record& outline, int& depth) {
  OwnedPath path;
  stroke_params stroke = stroke_params_init(path, &outline, false);
  // The order matters: `depth` is known only after the first call, and `path`, to which `stroke`
  // was tied while empty, must be filled before the stroking.
  return userpath_stroke_operands(stroke.matrix, depth) &&
         userpath_append_to_path(operand(depth), path) &&
         stroke_core(stroke, -1, kStrokeNoVignette);
}

}  // namespace rip
