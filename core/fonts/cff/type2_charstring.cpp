// The order of a Type 2 program is fixed: width, stems, masks, then the contours. Its numbers have
// fractions; points are rounded to whole units only as they enter the outline.
#include "core/fonts/cff/type2_charstring.h"

#include <algorithm>
#include <cmath>

#include "core/fonts/cff/type2_stack.h"
#include "core/fonts/encodings.h"
#include "core/fonts/missing_letters.h"
#include "core/fonts/type1/charstring_reader.h"
#include "core/fonts/type1/glyph_hints.h"
#include "core/interp/dict.h"
#include "core/interp/operands.h"

namespace rip {
namespace {

// Interprets a Type 2 charstring and builds the glyph's outline from it, fitted by hints if there
// are any. run reads the bytes: numbers go onto the stack and operators go to obey, which empties
// the stack after those that use it up. Subroutines and the two parts of an accented glyph run in
// the same object, so the stack, the phase, the stem count and the current point carry over from
// one level to the next unless component resets them. set_up has to come before run. The phase
// keeps the operators in order and tells whether a width may still be on the stack.
constexpr int kDeepest = 10;
// Counted over the whole glyph, with its subroutines and components, so nested calls can't
// multiply the work.
constexpr int kLongest = 1 << 20;  // numbers and operators
constexpr int kMostStems = 96;

// clang-format off
enum Operator {
  hstem = 1, vstem = 3, vmoveto, rlineto, hlineto, vlineto, rrcurveto, callsubr = 10, return_,
  escape_code, endchar = 14, blend = 16, hstemhm = 18, hintmask, cntrmask, rmoveto, hmoveto,
  vstemhm, rcurveline, rlinecurve, vvcurveto, hhcurveto, shortint, callgsubr, vhcurveto, hvcurveto,
  hflex = 34, flex, hflex1, flex1,  // behind the escape
};
// clang-format on

enum class Phase { start, hstems, vstems, counters, masked, moved, drawing, ended };

using Operands = std::span<const double>;

// Halves go up; below zero the fraction is dropped.
int32_t whole(double value) {
  // Written as a negation so that NaN gives 0 too, as do values too big for the cast. Otherwise
  // 2.5 becomes 3 and -2.7 becomes -2.
  if (!(std::fabs(value) < 1e9)) return 0;
  return static_cast<int32_t>(value < 0 ? value : value + 0.5);
}

// Serves for one glyph. It keeps references to the font and the outline, which must outlive it,
// and hints_ may be null.
class type2_context {
 public:
  type2_context(const gstate_text& font, GlyphHints* hints, GlyphOutline& outline)
      : font_(font), hints_(hints), outline_(outline) {}

  bool set_up();
  bool run(ByteSpan program, int depth);

 private:
  const ps_object* private_value(int name) const {
    return private_ ? dict_lookup(*private_, name) : nullptr;
  }
  bool read_number(int first, CharstringReader& reader);
  bool obey(int code, CharstringReader& reader, int depth);
  bool clearing(int code, CharstringReader& reader, int depth);
  bool enter(Phase phase);
  Operands without_width(bool has_width);

  bool stems(bool horizontal);
  bool mask(CharstringReader& reader, bool counters);
  bool call(const ps_object* subroutines, int depth);
  bool end(int depth);
  bool component(double code, ps_point offset, int depth);

  void place(int32_t& x, int32_t& y);
  bool close();
  bool move(int code);
  bool start_drawing();
  bool line(double dx, double dy);
  bool curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3);
  bool lines(Operands v);
  bool curves(Operands v);
  bool turning_lines(Operands v, bool horizontal);
  bool parallel_curves(Operands v, bool horizontal);
  bool turning_curves(Operands v, bool horizontal);
  bool draw(int code);
  bool draw_flex(int code);
  bool flex_by(const double (&d)[12], bool vertical, double depth);

  const gstate_text& font_;
  GlyphHints* hints_;
  GlyphOutline& outline_;
  const ps_object* private_ = nullptr;
  const ps_object* local_subroutines_ = nullptr;
  const ps_object* global_subroutines_ = nullptr;
  double default_width_ = 0;
  double nominal_width_ = 0;

  Type2Stack stack_;
  Phase phase_ = Phase::start;
  int stem_count_ = 0;
  // Not reset by component, unlike the stem count.
  int steps_ = 0;
  bool subpath_open_ = false;  // a move enters the outline when something is drawn from it
  ps_point at_ = {};
  // Added to the points as they enter the outline, so at_ stays in the component's own
  // coordinates.
  ps_point origin_ = {};  // of an accent
};

// Missing entries are fine and leave the widths at 0 and the transient array at length 0. An entry
// of the wrong type makes the glyph fail.
bool type2_context::set_up() {
  private_ = dict_lookup(font_.glyph_font, sys::Private);
  if (private_ && !private_->is(PsType::dict)) return false;
  local_subroutines_ = private_value(sys::Subrs);
  global_subroutines_ = dict_lookup(font_.font, sys::GSubrs);
  // write_cid_font puts GSubrs into the font itself, write_type2_font into Private, so both places
  // are tried.
  if (!global_subroutines_) global_subroutines_ = private_value(sys::GSubrs);
  const ps_object* standard = private_value(sys::defaultWidthX);
  const ps_object* nominal = private_value(sys::nominalWidthX);
  const ps_object* transient = private_value(sys::lenBuildCharArray);
  return (!standard || number_object_to_double(default_width_, *standard)) &&
         (!nominal || number_object_to_double(nominal_width_, *nominal)) &&
         (!transient || transient->is(PsType::integer)) &&
         stack_.set_up(font_.font, transient ? transient->integer : 0);
}

// ---------------------------------------------------------------- the program

inline bool type2_context::read_number(int first, CharstringReader& reader) {
  int32_t number;
  if (first == shortint) {
    if (reader.left() < 2) return false;
    // Read in a statement of its own because the operands of | have no fixed order of evaluation.
    // The cast restores the sign: the bytes FF 38 give -200.
    int high = reader.byte();
    return stack_.push(static_cast<int16_t>(high << 8 | reader.byte()));
  }
  // After 255 come 32 bits with 16 of them behind the point: 98304 stands for 1.5.
  return reader.number(first, number) && stack_.push(first == 255 ? number / 65536.0 : number);
}

// An endchar in a subroutine ends the callers' loops as well, since they all watch phase_. Running
// out of bytes before a return or an endchar is a failure.
bool type2_context::run(ByteSpan program, int depth) {
  if (depth > kDeepest) return false;
  CharstringReader reader(program, font_.lenIV);
  while (phase_ != Phase::ended) {
    if (reader.at_end() || ++steps_ > kLongest) return false;
    int code = reader.byte();
    if (code == return_) return true;
    bool done =
        code >= 32 || code == shortint ? read_number(code, reader) : obey(code, reader, depth);
    if (!done) return false;
  }
  return true;
}

// Calls, blend and arithmetic leave early because their results or remaining operands must stay on
// the stack. The rest end at the clear below, whether they used their operands or not.
bool type2_context::obey(int code, CharstringReader& reader, int depth) {
  if (code == callsubr) return call(local_subroutines_, depth);
  if (code == callgsubr) return call(global_subroutines_, depth);
  if (code == blend) return stack_.blend();
  bool done;
  if (code == escape_code) {
    if (reader.at_end()) return false;
    code = reader.byte();
    if (Type2Stack::computes(code)) return stack_.compute(code);
    // Codes below hflex that compute nothing are skipped; codes above flex1 fail.
    done = code < hflex || (code <= flex1 && enter(Phase::drawing) && draw_flex(code));
  } else {
    done = clearing(code, reader, depth);
  }
  stack_.clear();
  return done;
}

// Reserved operators do nothing else.
bool type2_context::clearing(int code, CharstringReader& reader, int depth) {
  switch (code) {
    case hstem:
    case hstemhm:
      // stems has to run before enter, because without_width looks for a width only while the
      // phase is still start.
      return stack_.count() >= 2 && stems(true) && enter(Phase::hstems);
    case vstem:
    case vstemhm:
      return (code == vstem || stack_.count() >= 2) && stems(false) && enter(Phase::vstems);
    case hintmask:
    case cntrmask:
      return mask(reader, code == cntrmask);
    case rmoveto:
    case hmoveto:
    case vmoveto:
      return move(code);
    case endchar:
      return end(depth);
    default:
      return draw(code);
  }
}

// The new phase is set even when it is a step back; the caller then fails on the result. Repeating
// a phase is in order.
bool type2_context::enter(Phase phase) {
  bool in_order = phase >= phase_;
  phase_ = phase;
  return in_order;
}

// The first operator may have the width below its own operands. That of a component doesn't count.
Operands type2_context::without_width(bool has_width) {
  // A view of the stack, good only until the stack changes.
  Operands all = stack_.values();
  if (phase_ != Phase::start) return all;
  if (!outline_.width_given) {
    outline_.width_given = true;
    // The operand is a difference from the nominal width: -20 with a nominal width of 500 gives
    // 480. Without it the default width holds.
    outline_.width_x = whole(has_width ? nominal_width_ + all[0] : default_width_);
  }
  return all.subspan(has_width);
}

// Each operand is a distance from the edge before: 10 20 30 5 makes stems from 10 to 30 and from
// 60 to 65. The sum keeps its fractions and only the edges are rounded. Stems are counted even
// without hints, as mask needs the number to find the end of its bytes.
bool type2_context::stems(bool horizontal) {
  Operands v = without_width(stack_.count() % 2 == 1);
  double edge = 0;
  for (size_t i = 0; i + 1 < v.size(); i += 2) {
    if (++stem_count_ > kMostStems) return false;
    int32_t from = whole(edge += v[i]), to = whole(edge += v[i + 1]);
    if (!hints_) continue;
    if (horizontal) {
      hints_->add_hstem(from, to - from);
    } else {
      hints_->add_vstem(from, to - from);
    }
  }
  return true;
}

// The vertical stems may stand before the first mask without an operator of their own.
bool type2_context::mask(CharstringReader& reader, bool counters) {
  if (phase_ < (counters ? Phase::vstems : Phase::counters)) {
    // No operands are fine, and the width is then settled here. A single one can't be a stem.
    if (stack_.count() == 1 || !stems(false)) return false;
  }
  if (counters && !enter(Phase::counters)) return false;
  // A hintmask may also come amid the contours, where the phase must not go back.
  if (!counters) phase_ = std::max(phase_, Phase::masked);
  // One bit for each stem, in whole bytes: 9 stems take 2. The bytes have to be read even if
  // nobody uses them, or they would be taken for operators.
  for (int first = 0; first < stem_count_; first += 8) {
    if (reader.at_end()) return false;
    uint8_t bits = reader.byte();
    if (hints_ && !counters) hints_->apply_mask(bits, first);
  }
  return true;
}

bool type2_context::call(const ps_object* subroutines, int depth) {
  if (stack_.count() == 0 || !subroutines || !subroutines->is_array()) return false;
  const int count = subroutines->length;
  // Subroutine numbers are stored less a bias so that short negative numbers serve too. With 500
  // subroutines -107 means the first and 0 the one at index 107.
  const int bias = count < 1240 ? 107 : count < 33900 ? 1131 : 32768;
  double number = std::trunc(stack_.pop()) + bias;
  // NaN fails both comparisons and is rejected here, before the cast.
  if (!(number >= 0 && number < count)) return false;
  const ps_object& program = subroutines->array[static_cast<int>(number)];
  return program.is(PsType::string) && run({program.string, program.length}, depth + 1);
}

// With four operands the glyph is a base glyph and an accent, named by their codes in
// StandardEncoding.
bool type2_context::end(int depth) {
  const bool early = phase_ <= Phase::vstems;
  Operands v = without_width(stack_.count() % 2 == 1);
  if (early && v.size() == 4) {
    // Copied out because component clears the stack that v points into.
    const ps_point offset = {v[0], v[1]};
    const double base = v[2], accent = v[3];
    if (!component(base, {}, depth) || !component(accent, offset, depth)) return false;
  }
  // Set after the components, each of which began again at start.
  phase_ = Phase::ended;
  return close();
}

// Runs another glyph of the font as part of this one. Stack, phase, stems and point start afresh,
// so its masks are read by its own stem count. The origin adds up if components nest and is put
// back afterwards; depth + 1 limits the nesting.
bool type2_context::component(double code, ps_point offset, int depth) {
  if (!(code >= 0 && code < 256) || !font_.char_strings.is(PsType::dict)) return false;
  const ps_object letter = ps_name(standard_encoding(static_cast<uint8_t>(code)));
  const ps_object* program = dict_lookup(font_.char_strings, letter);
  if (!program) return tell_missing_letter(font_, letter);
  if (!program->is(PsType::string)) return false;
  const ps_point outer = origin_;
  origin_ = {outer.x + offset.x, outer.y + offset.y};
  stack_.clear();
  phase_ = Phase::start;
  stem_count_ = 0;
  at_ = {};
  if (hints_) {
    hints_->clear();
    hints_->set_origin(whole(origin_.x), whole(origin_.y));
  }
  bool done = run({program->string, program->length}, depth + 1) && close();
  origin_ = outer;
  return done;
}

// ---------------------------------------------------------------- points

void type2_context::place(int32_t& x, int32_t& y) {
  x = whole(at_.x);
  y = whole(at_.y);
  // The hints were given the origin in component, so it isn't added a second time here.
  if (hints_) return hints_->map_point(x, y);
  x += whole(origin_.x);
  y += whole(origin_.y);
}

bool type2_context::close() {
  if (!subpath_open_) return true;
  subpath_open_ = false;
  if (hints_) hints_->subpath_ended();
  return outline_.closepath();
}

// One operand beyond those needed is taken for the width if this is the first operator. The point
// moves at once, but the outline hears of it only from start_drawing, so a move with nothing drawn
// after it leaves no trace.
bool type2_context::move(int code) {
  const size_t needed = code == rmoveto ? 2 : 1;
  if (stack_.count() < needed || stack_.count() > needed + 1) return false;
  Operands v = without_width(stack_.count() > needed);
  if (code != vmoveto) at_.x += v[0];
  if (code != hmoveto) at_.y += v[needed - 1];
  phase_ = std::max(phase_, Phase::moved);
  return close();
}

// Must run before at_ changes, since it places the point from which the drawing starts.
bool type2_context::start_drawing() {
  if (subpath_open_) return true;
  subpath_open_ = true;
  int32_t x, y;
  place(x, y);
  return outline_.moveto(x, y);
}

bool type2_context::line(double dx, double dy) {
  if (!start_drawing()) return false;
  // at_ keeps the fractions, so rounding errors don't add up: three steps of 0.4 end at 1.2 and
  // round to 1, where rounded steps would stay at 0.
  at_ = {at_.x + dx, at_.y + dy};
  int32_t x, y;
  place(x, y);
  return outline_.lineto(x, y);
}

bool type2_context::curve(double dx1, double dy1, double dx2, double dy2, double dx3, double dy3) {
  if (!start_drawing()) return false;
  // Braces guarantee evaluation from left to right, on which these running sums rely.
  int32_t x[3] = {whole(at_.x += dx1), whole(at_.x += dx2), whole(at_.x += dx3)};
  int32_t y[3] = {whole(at_.y += dy1), whole(at_.y += dy2), whole(at_.y += dy3)};
  if (hints_) {
    hints_->map_curve(x, y);
  } else {
    for (int32_t& each : x) each += whole(origin_.x);
    for (int32_t& each : y) each += whole(origin_.y);
  }
  return outline_.curveto(x, y);
}

// ---------------------------------------------------------------- the drawing operators

bool type2_context::lines(Operands v) {
  if (v.empty() || v.size() % 2 != 0) return false;
  for (; !v.empty(); v = v.subspan(2)) {
    if (!line(v[0], v[1])) return false;
  }
  return true;
}

bool type2_context::curves(Operands v) {
  if (v.empty() || v.size() % 6 != 0) return false;
  for (; !v.empty(); v = v.subspan(6)) {
    if (!curve(v[0], v[1], v[2], v[3], v[4], v[5])) return false;
  }
  return true;
}

bool type2_context::turning_lines(Operands v, bool horizontal) {
  for (double length : v) {
    if (!(horizontal ? line(length, 0) : line(0, length))) return false;
    horizontal = !horizontal;
  }
  return !v.empty();
}

// An odd operand lets the first curve start aslant.
bool type2_context::parallel_curves(Operands v, bool horizontal) {
  if (v.size() < 4 || v.size() % 4 > 1) return false;
  double aside = v.size() % 4 == 1 ? v[0] : 0;
  // Operands 1 10 5 6 10 for hhcurveto give one curve by (10, 1), (5, 6) and (10, 0). Later curves
  // have an aside of 0.
  for (v = v.subspan(v.size() % 4); !v.empty(); v = v.subspan(4), aside = 0) {
    bool done = horizontal ? curve(v[0], aside, v[1], v[2], v[3], 0)
                           : curve(aside, v[0], v[1], v[2], 0, v[3]);
    if (!done) return false;
  }
  return true;
}

// An odd operand lets the last curve end aslant.
bool type2_context::turning_curves(Operands v, bool horizontal) {
  if (v.size() < 4 || v.size() % 4 > 1) return false;
  // Five operands are left only at the last curve: 10 5 6 8 2, starting horizontally, goes by (10,
  // 0), (5, 6) and (2, 8). The direction changes after each curve.
  for (; v.size() >= 4; v = v.subspan(4), horizontal = !horizontal) {
    double aside = v.size() == 5 ? v[4] : 0;
    bool done = horizontal ? curve(v[0], 0, v[1], v[2], aside, v[3])
                           : curve(0, v[0], v[1], v[2], v[3], aside);
    if (!done) return false;
  }
  return true;
}

bool type2_context::draw(int code) {
  Operands v = stack_.values();
  if (v.empty()) return true;  // converters leave some that draw nothing
  bool done;
  switch (code) {
    case rlineto:
      done = lines(v);
      break;
    case hlineto:
    case vlineto:
      done = turning_lines(v, code == hlineto);
      break;
    case rrcurveto:
      done = curves(v);
      break;
    case rcurveline:
      // The size is tested first because the subtraction would wrap around on a short list.
      done = v.size() >= 8 && curves(v.first(v.size() - 2)) && lines(v.last(2));
      break;
    case rlinecurve:
      done = v.size() >= 8 && lines(v.first(v.size() - 6)) && curves(v.last(6));
      break;
    case hhcurveto:
    case vvcurveto:
      done = parallel_curves(v, code == hhcurveto);
      break;
    case hvcurveto:
    case vhcurveto:
      done = turning_curves(v, code == hvcurveto);
      break;
    default:
      return true;
  }
  return done && enter(Phase::drawing);
}

// Two shallow curves, which are a line when they are less deep than `depth` hundredths of a pixel.
bool type2_context::flex_by(const double (&d)[12], bool vertical, double depth) {
  // The way from the joint of the curves to the end. Its part across the flex is the depth, so
  // with a depth of 50 less than half a pixel gives a single line to the same end point.
  ps_point back = {d[6] + d[8] + d[10], d[7] + d[9] + d[11]};
  if (hints_ && hints_->pixels(vertical ? back.x : back.y, vertical) < depth / 100) {
    return line(d[0] + d[2] + d[4] + back.x, d[1] + d[3] + d[5] + back.y);
  }
  return curves(d);
}

bool type2_context::draw_flex(int code) {
  // In the order of the operators from hflex on: hflex, flex, hflex1, flex1.
  constexpr size_t kOperands[] = {7, 13, 9, 11};
  constexpr double kUsualDepth = 50;
  Operands v = stack_.values();
  if (v.size() != kOperands[code - hflex]) return false;
  if (code == hflex) {
    return flex_by({v[0], 0, v[1], v[2], v[3], 0, v[4], 0, v[5], -v[2], v[6], 0}, false,
                   kUsualDepth);
  }
  if (code == hflex1) {
    // Brings the sum of the vertical steps to zero, so the curve ends at the height where it
    // began.
    double home = -(v[1] + v[3] + v[7]);
    return flex_by({v[0], v[1], v[2], v[3], v[4], 0, v[5], 0, v[6], v[7], v[8], home}, false,
                   kUsualDepth);
  }
  double d[12] = {};
  std::copy_n(v.begin(), std::min<size_t>(v.size(), 12), d);
  ps_point fifth = {d[0] + d[2] + d[4] + d[6] + d[8], d[1] + d[3] + d[5] + d[7] + d[9]};
  // The greater distance to the fifth point gives the direction, and a tie counts as vertical. For
  // flex1 the last operand goes that way and the other coordinate returns to the start: with a
  // fifth point at (100, 4) the last step is v[10] across and -4 up.
  bool vertical = std::fabs(fifth.x) <= std::fabs(fifth.y);
  if (code == flex) return flex_by(d, vertical, v[12]);
  d[10] = vertical ? -fifth.x : v[10];
  d[11] = vertical ? v[10] : -fifth.y;
  return flex_by(d, vertical, kUsualDepth);
}

}  // namespace

// hints may be null, and then points are only rounded and shifted. On false the outline may
// already hold part of the glyph.
bool type2_charstring_run(ByteSpan program, const gstate_text& font, GlyphHints* hints,
                          GlyphOutline& outline) {
  type2_context interpreter(font, hints, outline);
  return interpreter.set_up() && interpreter.run(program, 0);
}

}  // namespace rip
