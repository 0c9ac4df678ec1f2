// The machine that runs TrueType instructions.
//
// No operand is trusted. An instruction that can't be obeyed spoils the run and is handed something
// harmless to work on, so that instructions read straight through and only the loop asks whether
// all is well.
//
// Fonts in wide use name points, control values and storage that they don't have. Those read as 0,
// and what is done to them, or measured from them, is passed over.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/fonts/truetype/tt_size.h"

namespace rip {

struct TtPoint {
  enum Touch : uint8_t { kTouchedX = 1, kTouchedY = 2 };

  TtVector current;    // 26.6, as the instructions have moved it
  TtVector reference;  // 26.6, before any instruction
  TtVector unscaled;   // font units
  bool on_curve = false;
  uint8_t touched = 0;
};

constexpr size_t kPhantomPoints = 4;  // behind those of a glyph: origin, advance, origin, left edge

struct TtZone {
  std::span<TtPoint> points;
  std::span<const uint16_t> contour_ends;  // ascending, within the points
};

// What the control value program leaves for the programs of glyphs.
struct TtGraphicsState {
  enum Control : uint8_t { kNoGridFitting = 1, kKeepDefaults = 2 };

  F26Dot6 control_value_cut_in = 68;
  F26Dot6 single_width_cut_in = 0;
  F26Dot6 single_width = 0;
  F26Dot6 minimum_distance = 64;
  TtRounding rounding;
  uint16_t delta_base = 9;
  uint16_t delta_shift = 3;
  uint16_t angle_weight = 128;
  uint8_t control = 0;
  bool auto_flip = true;
};

struct TtInstructionDefinition {
  int32_t opcode = -1;  // none yet
  ByteSpan body;
};

// What programs share, each part as large as the font has asked for.
struct TtMemory {
  std::span<int32_t> stack;
  std::span<int32_t> storage;
  std::span<F26Dot6> control_values;
  std::span<TtPoint> twilight;
  std::span<ByteSpan> functions;
  std::span<TtInstructionDefinition> instructions;
  int32_t budget = 0;  // steps that programs may still take
};

enum class TtProgram : uint8_t { font, control_values, glyph };

class TtMachine {
 public:
  TtMachine(TtMemory& memory, const TtSize& size, const TtShape& shape, TtZone glyph,
            const TtGraphicsState& state);

  // False when the program is broken, or takes too long.
  [[nodiscard]] bool run(TtProgram kind, ByteSpan program);
  // That was why: the program calls functions, and the font has none.
  bool lacks_functions() const { return lacks_functions_; }
  const TtGraphicsState& state() const { return state_; }

 private:
  enum class Axis : uint8_t { x, y, neither };
  struct Code {
    const uint8_t* start;
    const uint8_t* next;
    const uint8_t* end;
  };
  // How far a reference point has been moved.
  struct Shift {
    const TtPoint* reference;
    TtVector by;
  };

  // ------------------------------------------------------------ checked access

  void fail() { memory_.budget = -1; }
  bool sound() const { return memory_.budget >= 0; }
  void charge(size_t steps) { memory_.budget -= static_cast<int32_t>(steps); }

  // Missing operands are 0: common fonts take more than they have put there.
  int32_t pop() { return top_ == memory_.stack.data() ? 0 : *--top_; }
  void push(int32_t value) {
    if (top_ == stack_end_) return fail();
    *top_++ = value;
  }
  size_t depth() const { return static_cast<size_t>(top_ - memory_.stack.data()); }
  int32_t& entry(std::span<int32_t> table, int32_t index) {
    if (static_cast<uint32_t>(index) >= table.size()) return spare_entry_ = 0;
    return table[static_cast<size_t>(index)];
  }
  TtPoint& point(int pointer, int32_t index) {
    std::span<TtPoint> points = zp_[pointer]->points;
    if (static_cast<uint32_t>(index) >= points.size()) return astray_ = true, spare_point_ = {};
    return points[static_cast<size_t>(index)];
  }
  const TtZone* zone(int32_t number);
  bool is_twilight(int pointer) const { return zp_[pointer] == &twilight_; }

  // ------------------------------------------------------------ measuring and moving

  static F26Dot6 along(TtVector v, TtVector direction, Axis axis) {
    if (axis == Axis::x) return v.x;
    if (axis == Axis::y) return v.y;
    return tt_add(tt_short_frac_mul(v.x, direction.x), tt_short_frac_mul(v.y, direction.y));
  }
  F26Dot6 project(TtVector v) const { return along(v, projection_, projection_axis_); }
  F26Dot6 dual_project(TtVector v) const { return along(v, dual_, dual_axis_); }
  F26Dot6 stretched(F26Dot6 value) const {
    return plain_ ? value : tt_fix_mul(value, tt_projected_stretch(shape_.stretch, projection_));
  }
  F26Dot6 control_value(int32_t index) { return stretched(entry(memory_.control_values, index)); }
  F26Dot6 unhinted_distance(const TtPoint& from, const TtPoint& to) const;
  TtVector step_for(F26Dot6 distance) const;
  void shift(TtPoint& point, TtVector by) const;
  void move(TtPoint& point, F26Dot6 distance) const;
  void vectors_changed();

  // ------------------------------------------------------------ tt_machine.cpp

  void execute(ByteSpan program);
  void step(uint8_t opcode, Code& code);
  void push_inline(Code& code, size_t count, bool words);
  uint8_t skip_instruction(Code& code);
  void skip_branch(Code& code, bool to_else);
  void jump(Code& code, int32_t offset, bool taken);
  ByteSpan take_definition(Code& code);
  void define_function(Code& code);
  void define_instruction(Code& code);
  void call(int32_t number, int32_t times);
  void run_defined_instruction(uint8_t opcode);
  void move_to_top(int32_t place, bool keep);
  void compute(uint8_t opcode);
  void set_vectors_to_axis(uint8_t opcode);
  void set_vector_to_line(uint8_t opcode);
  TtVector pop_vector();
  void write_control_value();
  void control_instructions();
  int32_t information(int32_t selector) const;
  F26Dot6 advance_width() const;

  // ------------------------------------------------------------ tt_point_instructions.cpp

  template <typename Each>
  void for_looped_points(int pointer, Each&& each);
  void place_in_twilight(TtPoint& point, TtVector from, F26Dot6 distance) const;
  F26Dot6 with_single_width(F26Dot6 distance) const;
  void finish_relative_move(uint8_t opcode, int32_t number, F26Dot6 distance, F26Dot6 unhinted);
  void move_direct_absolute(bool round);
  void move_indirect_absolute(bool round);
  void move_direct_relative(uint8_t opcode);
  void move_indirect_relative(uint8_t opcode);
  void move_stack_relative(bool set_rp0);
  void align_to_reference();
  void align_points();
  void intersect();
  void adjust_angle();
  Shift reference_shift(bool first);
  void shift_points(TtVector by);
  void shift_contour(bool first);
  void shift_zone(bool first);
  void shift_by_pixels();
  void interpolate_points();
  void interpolate_untouched(bool x_axis);
  void get_coordinate(bool unhinted);
  void set_coordinate();
  void measure_distance(bool current);
  void untouch();
  void flip_points();
  void flip_range(bool on_curve);
  void apply_exceptions(int first_size, bool to_points);

  TtMemory& memory_;
  const TtSize& size_;
  const TtShape& shape_;
  const bool plain_;  // nothing is stretched
  TtGraphicsState state_;
  TtProgram kind_ = TtProgram::glyph;
  int32_t* top_;
  int32_t* const stack_end_;
  int nesting_ = 0;

  uint16_t twilight_end_;
  TtZone twilight_;
  TtZone glyph_;
  const TtZone* zp_[3] = {&glyph_, &glyph_, &glyph_};
  int32_t rp_[3] = {};
  int32_t loop_ = 1;
  bool lacks_functions_ = false;

  TtVector projection_ = {kUnitOne, 0};
  TtVector dual_ = {kUnitOne, 0};
  TtVector freedom_ = {kUnitOne, 0};
  F2Dot14 dot_ = kUnitOne;  // of projection and freedom
  // Most instructions work along an axis, where nothing needs to be multiplied.
  Axis projection_axis_ = Axis::x;
  Axis dual_axis_ = Axis::x;
  Axis move_axis_ = Axis::x;

  bool astray_ = false;  // the instruction has named a point that isn't there, and moves none
  int32_t spare_entry_ = 0;
  TtPoint spare_point_;
};

}  // namespace rip
