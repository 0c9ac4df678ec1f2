// Type 1 charstrings. All numbers are 32-bit integers; sums wrap, so that a broken program can do
// no more than draw nonsense.
#include "core/fonts/type1/type1_charstring.h"

#include <algorithm>
#include <cmath>

#include "core/fonts/encodings.h"
#include "core/fonts/missing_letters.h"
#include "core/fonts/render_char.h"
#include "core/fonts/type1/charstring_reader.h"
#include "core/fonts/type1/font_programs.h"
#include "core/fonts/type1/glyph_hints.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/run.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Runs a Type 1 glyph program and appends its path to a GlyphOutline. run() decodes the bytes:
// numbers go on stack_, and command() and escape() take them from there to draw, to set hints or
// to call further programs. Subroutines and the two parts of an accented character come back into
// run() one level deeper and share the operands, the current point and the step count. at_ leaves
// out origin_, which is added on the way to the outline; where there are hints they map the points
// instead, with the origin that bearing() hands them.
constexpr int kDeepest = 50;  // programs nested deeper are passed over
// Subroutines that call each other twice would take for ever long before that.
constexpr int kLongest = 1 << 20;  // numbers and commands
// Also the size of results_: call_other() moves no more arguments there than stack_ held.
constexpr int kOperands = 24;
constexpr size_t kFlexPoints = 7;  // the reference point, then two curves

// Signed overflow is undefined in C++, so the sum is taken in uint32_t: 2147483647 + 1 gives
// -2147483648.
int32_t add(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}
int32_t subtract(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

struct Point {
  int32_t x = 0;
  int32_t y = 0;
};
Point operator+(Point a, Point b) {
  return {add(a.x, b.x), add(a.y, b.y)};
}

class Interpreter {
 public:
  Interpreter(const gstate_text& font, GlyphHints* hints, GlyphOutline& outline)
      : font_(font), hints_(hints), outline_(outline) {}

  bool run(std::span<const uint8_t> program, int depth);

 private:
  bool command(int code, CharstringReader& reader, int depth);
  bool escape(int code, int depth);

  // ------------------------------------------------------------ operands

  bool push(int32_t value) {
    // A 25th number fails the program instead of being written past the array.
    if (count_ == kOperands) return false;
    stack_[count_++] = value;
    return true;
  }
  // The operands of a command from the bottom; those that are missing count as 0.
  int32_t arg(int i) const { return i < count_ ? stack_[i] : 0; }
  Point args(int i) const { return {arg(i), arg(i + 1)}; }

  // ------------------------------------------------------------ drawing

  Point placed(Point point) const {
    // `point` is a copy: at_ keeps the unmapped position, and later relative moves do not gather
    // what the hints have shifted.
    if (!hints_) return point + origin_;
    hints_->map_point(point.x, point.y);
    return point;
  }
  bool move_to(Point point);
  bool line_to(Point point);
  bool curve_to(Point a, Point b, Point c);
  // Each step counts from the point before: from (10, 10) the steps (5, 0), (5, 5), (0, 5) give
  // (15, 10), (20, 15), (20, 20).
  bool curve_by(Point a, Point b, Point c) {
    return curve_to(at_ + a, at_ + a + b, at_ + a + b + c);
  }
  bool conic_by(Point a, Point b, int32_t weight);
  bool close();
  bool bearing(Point side, Point width);

  // ------------------------------------------------------------ programs within programs

  const ps_object* private_value(int name) const;
  bool call_subroutine(int depth);
  bool accented(int depth);
  bool component(int32_t code, int depth);
  bool call_other();
  bool run_other(int32_t number, int count);
  bool end_flex(int count);
  bool pop_result();

  const gstate_text& font_;
  GlyphHints* hints_;
  GlyphOutline& outline_;

  int32_t stack_[kOperands];
  int count_ = 0;
  int32_t results_[kOperands];  // what `pop` gives back, the last one first
  int result_count_ = 0;
  Point at_;
  Point origin_;  // side bearing, and the offset of an accent
  Point flex_[kFlexPoints];
  size_t flex_count_ = 0;
  bool in_flex_ = false;
  // Set by endchar and by accented(). run() then returns on all levels, so an endchar inside a
  // subroutine ends its callers too.
  bool ended_ = false;
  // Not reset by nested programs, so kLongest bounds the glyph together with its subroutines.
  int steps_ = 0;
  bool took_operand_ = false;  // a number came from a PostScript procedure
};

// False gives up the whole glyph. True lets the caller go on, also where this program was nested
// too deep and has been skipped; the outermost has depth 0, so 50 levels run.
bool Interpreter::run(std::span<const uint8_t> program, int depth) {
  if (depth >= kDeepest) return true;
  // A negative lenIV must be ruled out before the cast: as size_t it would exceed the size of any
  // program.
  if (font_.lenIV >= 0 && program.size() < static_cast<size_t>(font_.lenIV)) return false;
  CharstringReader reader(program, font_.lenIV);
  while (!reader.at_end()) {
    if (++steps_ > kLongest) return false;
    int v = reader.byte();
    int32_t number;
    if (v < 32) {
      // The operands stay, so that a subroutine can leave results for its caller.
      if (v == 11) return true;  // return
      if (!command(v, reader, depth)) return false;
      if (ended_) return true;
      continue;
    }
    if (!reader.number(v, number) || !push(number)) return false;
  }
  return true;
}

// Leaving the switch by break clears the operands, used or not. callsubr and the escapes return
// past that, because what lies below their own operands may still be needed.
bool Interpreter::command(int code, CharstringReader& reader, int depth) {
  bool done = true;
  switch (code) {
    case 1:  // hstem
      if (hints_) hints_->add_hstem(arg(0), arg(1));
      break;
    case 3:  // vstem
      if (hints_) hints_->add_vstem(arg(0), arg(1));
      break;
    case 4:  // vmoveto
      done = move_to(at_ + Point{0, arg(0)});
      break;
    case 5:  // rlineto
      done = line_to(at_ + args(0));
      break;
    case 6:  // hlineto
      done = line_to(at_ + Point{arg(0), 0});
      break;
    case 7:  // vlineto
      done = line_to(at_ + Point{0, arg(0)});
      break;
    case 8:  // rrcurveto
      done = curve_by(args(0), args(2), args(4));
      break;
    case 9:
      done = close();
      break;
    case 10:
      return call_subroutine(depth);
    case 12:
      return !reader.at_end() && escape(reader.byte(), depth);
    case 13:  // hsbw
      done = bearing({arg(0), 0}, {arg(1), 0});
      break;
    case 14:  // endchar
      ended_ = true;
      if (hints_) hints_->clear();
      break;
    case 15:  // moveto, lineto and curveto take absolute coordinates
      done = move_to(args(0));
      break;
    case 16:
      done = line_to(args(0));
      break;
    case 17:
      done = curve_to(args(0), args(2), args(4));
      break;
    case 21:  // rmoveto
      done = move_to(at_ + args(0));
      break;
    case 22:  // hmoveto
      done = move_to(at_ + Point{arg(0), 0});
      break;
    case 30:  // vhcurveto
      // Start and end directions are fixed, so four numbers do: 10 20 30 40 give the steps (0,
      // 10), (20, 30), (40, 0). hvcurveto makes (10, 0), (20, 30), (0, 40) of them.
      done = curve_by({0, arg(0)}, args(1), {arg(3), 0});
      break;
    case 31:  // hvcurveto
      done = curve_by({arg(0), 0}, args(1), {0, arg(3)});
      break;
    default:
      return false;
  }
  count_ = 0;
  return done;
}

bool Interpreter::escape(int code, int depth) {
  bool done = true;
  switch (code) {
    case 0:
      if (hints_) hints_->toggle_dot_section();
      break;
    case 1:  // vstem3
      if (hints_) hints_->add_vstem3({arg(0), arg(1), arg(2), arg(3), arg(4), arg(5)});
      break;
    case 2:  // hstem3
      if (hints_) hints_->add_hstem3({arg(0), arg(1), arg(2), arg(3), arg(4), arg(5)});
      break;
    case 6:
      done = accented(depth);
      break;
    case 7:  // sbw
      done = bearing(args(0), args(2));
      break;
    case 12: {  // div
      if (count_ < 2) return false;
      // Works on the top two operands and leaves the others in place. The quotient drops its
      // fraction, 7 / 2 = 3 and -7 / 2 = -3. In 64 bits -2147483648 / -1 cannot overflow; the
      // 2147483648 it gives is then capped.
      int64_t divisor = stack_[count_ - 1];
      if (divisor == 0) return false;
      int64_t quotient = stack_[count_ - 2] / divisor;
      stack_[count_ - 2] = static_cast<int32_t>(std::min<int64_t>(quotient, INT32_MAX));
      --count_;
      return true;
    }
    case 16:
      return call_other();
    case 17:
      return pop_result();
    case 29:
      done = conic_by(args(0), args(2), arg(4));
      break;
    case 32:
      break;
    case 33:  // setcurrentpoint
      // The operands include the origin and at_ does not. After a flex that ends at x = 200 with
      // an origin of 50, the pops yield 250 and at_ becomes 200 again.
      at_ = {subtract(arg(0), origin_.x), subtract(arg(1), origin_.y)};
      break;
    default:
      return true;  // unknown ones leave the operands alone
  }
  count_ = 0;
  return done;
}

// ---------------------------------------------------------------- drawing

bool Interpreter::move_to(Point point) {
  at_ = point;
  // During a flex the moves draw nothing and are collected for end_flex(). at_ still follows them,
  // so each relative move builds on the one before. An eighth point fails.
  if (in_flex_) {
    if (flex_count_ == kFlexPoints) return false;
    flex_[flex_count_++] = point;
    return true;
  }
  Point p = placed(point);
  return outline_.moveto(p.x, p.y);
}

bool Interpreter::line_to(Point point) {
  at_ = point;
  Point p = placed(point);
  return outline_.lineto(p.x, p.y);
}

bool Interpreter::curve_to(Point a, Point b, Point c) {
  at_ = c;
  int32_t x[3] = {a.x, b.x, c.x};
  int32_t y[3] = {a.y, b.y, c.y};
  if (hints_) {
    hints_->map_curve(x, y);
  } else {
    for (int i = 0; i < 3; ++i) x[i] = add(x[i], origin_.x), y[i] = add(y[i], origin_.y);
  }
  return outline_.curveto(x, y);
}

bool Interpreter::conic_by(Point a, Point b, int32_t weight) {
  // `b` counts from the control point, not from the start of the curve. The weight follows as an
  // entry of its own, in the place of x.
  Point control = at_ + a;
  at_ = control + b;
  Point p = control + origin_, q = at_ + origin_;
  outline_.has_marks = true;
  return outline_.append(seg_conic, p.x, p.y) && outline_.append(seg_conic, q.x, q.y) &&
         outline_.append(seg_conic_weight, weight, 0);
}

// Where a PostScript procedure has computed points, its rounding may leave a small gap at the end.
void meet(int32_t& a, int32_t& b) {
  int32_t& low = a < b ? a : b;
  int32_t& high = a < b ? b : a;
  // Taken in 64 bits because the two may lie further apart than an int32_t can hold. Both move by
  // half the gap, rounded down: 100 and 104 meet at 102, while 100 and 103 become 101 and 102.
  // From 5 on the gap is left as it is.
  int64_t gap = int64_t{high} - low;
  if (gap >= 5) return;
  high -= static_cast<int32_t>(gap / 2);
  low += static_cast<int32_t>(gap / 2);
}

bool Interpreter::close() {
  if (took_operand_ && !outline_.points.empty()) {
    glyph_point& first = outline_.points[outline_.last_moveto];
    glyph_point& last = outline_.points.back();
    meet(first.x, last.x);
    meet(first.y, last.y);
  }
  if (hints_) hints_->subpath_ended();
  return outline_.closepath();
}

// The width is the whole glyph's: components only move the origin.
bool Interpreter::bearing(Point side, Point width) {
  if (!outline_.width_given) {
    outline_.width_given = true;
    outline_.width_x = width.x;
    outline_.width_y = width.y;
  }
  origin_ = origin_ + side;
  // Zero and not the side bearing, since origin_ already holds that.
  at_ = {};
  if (hints_) hints_->set_origin(origin_.x, origin_.y);
  return true;
}

// ---------------------------------------------------------------- programs within programs

const ps_object* Interpreter::private_value(int name) const {
  const ps_object* own = dict_lookup(font_.glyph_font, sys::Private);
  return own && own->is(PsType::dict) ? dict_lookup(*own, name) : nullptr;
}

bool Interpreter::call_subroutine(int depth) {
  if (count_ == 0) return false;
  Fragment program;
  // The number comes off first, so the subroutine finds the operands that lay under it.
  return fetch_subroutine(font_, stack_[--count_], program) && run(program.bytes, depth + 1);
}

// An accented character is a base glyph and an accent, named by their codes in StandardEncoding.
bool Interpreter::accented(int depth) {
  if (count_ < 5) return false;
  int32_t side = arg(0), base = arg(3), accent = arg(4);
  // The accent's own side bearing is added again by bearing(), so `side` is taken off beforehand.
  // With origin 30, side 20 and an x offset of 100 the accent starts at 110, and its side bearing
  // of 20 brings it to 130.
  Point offset = origin_ + args(1);
  origin_ = {};
  count_ = 0;
  if (!component(base, depth)) return false;
  origin_ = {subtract(offset.x, side), offset.y};
  if (!component(accent, depth)) return false;
  // component() has cleared this, but the accented character is complete and nothing after it may
  // run.
  ended_ = true;
  return true;
}

bool Interpreter::component(int32_t code, int depth) {
  if (code < 0 || code > 255 || !font_.char_strings.is(PsType::dict)) return false;
  const ps_object letter = ps_name(standard_encoding(static_cast<uint8_t>(code)));
  const ps_object* entry = dict_lookup(font_.char_strings, letter);
  if (!entry) return tell_missing_letter(font_, letter);
  Fragment program;
  if (!fetch_charstring(font_, *entry, program) || !run(program.bytes, depth + 1)) return false;
  // The endchar of the base must not keep the accent or the calling program from being handled.
  ended_ = false;
  count_ = 0;
  return true;
}

bool Interpreter::call_other() {
  if (count_ < 2) return false;
  int32_t number = stack_[count_ - 1], count = stack_[count_ - 2];
  count_ -= 2;
  // The count comes from the program. This check keeps the copy below within both arrays.
  if (count < 0 || count > count_) return false;
  count_ -= count;
  // Popping gives the first argument first.
  for (int i = 0; i < count; ++i) results_[i] = stack_[count_ + count - 1 - i];
  result_count_ = count;
  switch (number) {
    case 0:
      return end_flex(count);
    case 1:
      in_flex_ = true;
      flex_count_ = 0;
      return true;
    // The move before this call has already stored its point in move_to().
    case 2:
      return true;
    // The stems in force are dropped and the argument stays for `pop`: with 4 1 3 as operands,
    // results_[0] is 4, which goes back on the stack as the subroutine to call.
    case 3:
      if (hints_) hints_->clear();
      return true;
    default:
      return run_other(number, count);
  }
}

bool Interpreter::end_flex(int count) {
  if (flex_count_ != kFlexPoints || count < 3) return false;
  in_flex_ = false;
  const Point* p = flex_;
  // The arguments are stored in reverse, so the last result is the first argument, the flex
  // height. p[0] is just the reference point and is not drawn; p[3] is where the two curves join.
  // A flat flex becomes one line to the end.
  int32_t height = results_[count - 1];
  Point end = p[6];
  if (hints_ && hints_->flex_is_flat(p[0].x, p[0].y, p[3].x, p[3].y, end.x, end.y, height)) {
    if (!line_to(end)) return false;
  } else if (!curve_to(p[1], p[2], p[3]) || !curve_to(p[4], p[5], p[6])) {
    return false;
  }
  // Two pops and setcurrentpoint follow.
  at_ = end;
  // results_ is emptied from the back: x is popped first and y second, the order in which
  // setcurrentpoint reads them.
  Point after = end + origin_;
  results_[1] = after.x;
  results_[0] = after.y;
  result_count_ = 2;
  return true;
}

// Other procedures are PostScript, which finds the font on the dictionary stack and leaves its
// results on the operand stack.
bool Interpreter::run_other(int32_t number, int count) {
  // With no results here pop_result() turns to the PostScript operand stack.
  result_count_ = 0;
  for (int i = 0; i < count; ++i) {
    if (!push_integer(results_[i])) return false;
  }
  const ps_object* procedures = private_value(sys::OtherSubrs);
  if (!procedures || !procedures->is_array()) return true;  // the arguments are what is popped
  if (number < 0 || number >= procedures->length) return false;
  const ps_object procedure = procedures->array[number];
  int dictionaries = dictionary_stack.count();
  bool done = push_operand(systemdict) && op::begin() && push_operand(font_.glyph_font) &&
              op::begin() && call_beside_text(procedure, count, 0);
  // Closing the dictionaries could disturb the error, so it is put back afterwards. The loop also
  // runs after a failure and removes what the procedure itself left open.
  PsError error = pending_error;
  while (dictionary_stack.count() > dictionaries && op::end()) {
  }
  pending_error = error;
  return done;
}

bool Interpreter::pop_result() {
  if (result_count_ > 0) return push(results_[--result_count_]);
  double value;
  if (!get_top_number(value)) return false;
  pop_operands(1);
  took_operand_ = true;
  // Keeps the cast below defined, as a double outside int32_t must not be converted. Adding 0.49
  // rounds to the nearest integer, with halves towards zero: 2.6 gives 3, 2.5 gives 2, -2.6 gives
  // -3.
  value = std::clamp(value, -2147483647.0, 2147483647.0);
  return push(static_cast<int32_t>(value >= 0 ? value + 0.49 : value - 0.49));
}

}  // namespace

bool type1_charstring_run(std::span<const uint8_t> program, const gstate_text& font,
                          GlyphHints* hints, GlyphOutline& outline) {
  Interpreter interpreter(font, hints, outline);
  return interpreter.run(program, 0);
}

}  // namespace rip
