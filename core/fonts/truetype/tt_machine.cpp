// The loop, and the instructions that move no points.
#include "core/fonts/truetype/tt_machine.h"

namespace rip {
namespace {

// Instructions with variants have the first of their codes.
// clang-format off
enum Opcode : uint8_t {
  SVTCA = 0x00, SPVTCA = 0x02, SFVTCA = 0x04, SPVTL = 0x06, SFVTL = 0x08, SPVFS = 0x0A, SFVFS, GPV,
  GFV, SFVTPV, ISECT,
  SRP0 = 0x10, SRP1, SRP2, SZP0, SZP1, SZP2, SZPS, SLOOP, RTG, RTHG, SMD, ELSE, JMPR, SCVTCI, SSWCI,
  SSW,
  DUP = 0x20, POP, CLEAR, SWAP, DEPTH, CINDEX, MINDEX, ALIGNPTS, RAW, UTP, LOOPCALL, CALL, FDEF,
  ENDF, MDAP,
  IUP = 0x30, SHP = 0x32, SHC = 0x34, SHZ = 0x36, SHPIX = 0x38, IP, MSIRP, ALIGNRP = 0x3C, RTDG,
  MIAP,
  NPUSHB = 0x40, NPUSHW, WS, RS, WCVTP, RCVT, GC, SCFS = 0x48, MD, MPPEM = 0x4B, MPS, FLIPON,
  FLIPOFF, DEBUG,
  LT = 0x50, LTEQ, GT, GTEQ, EQ, NEQ, ODD, EVEN, IF, EIF, AND, OR, NOT, DELTAP1, SDB, SDS,
  ADD = 0x60, SUB, DIV, MUL, ABS, NEG, FLOOR, CEILING, ROUND, NROUND = 0x6C,
  WCVTF = 0x70, DELTAP2, DELTAP3, DELTAC1, DELTAC2, DELTAC3, SROUND, S45ROUND, JROT, JROF, ROFF,
  RESERVED, RUTG, RDTG, SANGW, AA,
  FLIPPT = 0x80, FLIPRGON, FLIPRGOFF, SCANCTRL = 0x85, SDPVTL, GETINFO = 0x88, IDEF, ROLL, MAX, MIN,
  SCANTYPE, INSTCTRL,
  PUSHB = 0xB0, PUSHW = 0xB8, MDRP = 0xC0, MIRP = 0xE0,
};
// clang-format on

constexpr int kDeepestCall = 64;  // calls within calls

TtVector direction(TtVector line, bool across) {
  TtVector unit = tt_unit_vector(line);
  return across && line != TtVector{} ? TtVector{-unit.y, unit.x} : unit;
}

}  // namespace

// The state is copied, so changes stay in this machine until state() is read, while memory is
// shared and must outlive it. The twilight zone is a single contour, or none when it has no
// points.
TtMachine::TtMachine(TtMemory& memory, const TtSize& size, const TtShape& shape, TtZone glyph,
                     const TtGraphicsState& state)
    : memory_(memory),
      size_(size),
      shape_(shape),
      plain_(shape.is_plain()),
      state_(state),
      top_(memory.stack.data()),
      stack_end_(top_ + memory.stack.size()),
      twilight_end_(static_cast<uint16_t>(memory.twilight.size() - 1)),
      twilight_{memory.twilight, {&twilight_end_, memory.twilight.empty() ? 0u : 1u}},
      glyph_(glyph) {}

// The font program runs whatever the size says; the others are passed over without error where the
// size takes no instructions for this shape. The result rests on the shared budget alone, so one
// already spoiled gives false even then.
bool TtMachine::run(TtProgram kind, ByteSpan program) {
  kind_ = kind;
  if (kind == TtProgram::font || size_.takes_instructions(shape_)) execute(program);
  return sound();
}

// ---------------------------------------------------------------- the flow of control

void TtMachine::execute(ByteSpan program) {
  if (nesting_ == kDeepestCall) return fail();
  ++nesting_;
  // Each body gets a Code of its own, so jumps are measured within it. A failure sets the budget
  // to -1, which also ends the loops of all callers. A budget used down to exactly 0 is still
  // sound.
  Code code = {program.data(), program.data(), program.data() + program.size()};
  while (code.next < code.end && --memory_.budget >= 0) step(*code.next++, code);
  --nesting_;
}

inline void TtMachine::push_inline(Code& code, size_t count, bool words) {
  size_t bytes = words ? 2 * count : count;
  // Both limits are checked before anything moves, because the copying below writes without
  // asking.
  if (bytes > static_cast<size_t>(code.end - code.next) || count > memory_.stack.size() - depth()) {
    return fail();
  }
  const uint8_t* data = code.next;
  code.next += bytes;
  if (words) {
    // Words lie high byte first and are signed, so 0xFF 0xFE pushes -2. Bytes are pushed as 0 to
    // 255.
    for (; data < code.next; data += 2) *top_++ = static_cast<int16_t>(data[0] << 8 | data[1]);
  } else {
    top_ = std::copy(data, code.next, top_);
  }
}

// Its opcode. Running out of instructions spoils the run.
inline uint8_t TtMachine::skip_instruction(Code& code) {
  if (code.next == code.end || --memory_.budget < 0) return fail(), EIF;
  uint8_t opcode = *code.next++;
  size_t data = 0, left = static_cast<size_t>(code.end - code.next);
  if (opcode == NPUSHB || opcode == NPUSHW) {
    // Inline data is stepped over as a whole, or a data byte equal to EIF or ENDF would pass for
    // an instruction. NPUSHW with a count of 3 has 1 + 6 = 7 bytes behind its opcode.
    data = 1 + (left > 0 ? *code.next * (opcode == NPUSHW ? 2u : 1u) : 0);
  } else if (opcode >= PUSHB && opcode < MDRP) {
    data = ((opcode & 7u) + 1) * (opcode >= PUSHW ? 2 : 1);
  }
  if (data > left) return fail(), EIF;
  code.next += data;
  return opcode;
}

// Starts just behind a false IF or an ELSE that was reached, and stops just behind the ELSE or EIF
// that belongs to it. `open` counts the IFs not yet closed, so the ELSE of a nested IF is passed
// over.
void TtMachine::skip_branch(Code& code, bool to_else) {
  for (int open = 1; open > 0 && sound();) {
    uint8_t opcode = skip_instruction(code);
    if (opcode == IF) ++open;
    if (opcode == EIF || (opcode == ELSE && to_else && open == 1)) --open;
  }
}

// Some fonts leave their programs by a jump past the end.
void TtMachine::jump(Code& code, int32_t offset, bool taken) {
  if (!taken) return;
  // The offset counts from the jump's own opcode, which code.next has already passed: a jump at
  // byte 10 with offset 5 goes on at byte 15. In 64 bits the sum can't overflow.
  int64_t target = code.next - 1 - code.start + int64_t{offset};
  if (target < 0) return fail();
  code.next = code.start + std::min<int64_t>(target, code.end - code.start);
}

// A glyph's instructions are gone with it, so it can define nothing.
ByteSpan TtMachine::take_definition(Code& code) {
  if (kind_ == TtProgram::glyph) fail();
  // The body runs up to its ENDF but leaves that out, and the program goes on behind it. It is a
  // view of the program's bytes, which must stay in place while the definition is in use.
  const uint8_t* start = code.next;
  while (sound() && skip_instruction(code) != ENDF) {
  }
  return sound() ? ByteSpan(start, code.next - 1) : ByteSpan();
}

void TtMachine::define_function(Code& code) {
  auto number = static_cast<uint32_t>(pop());
  ByteSpan body = take_definition(code);
  if (number >= memory_.functions.size()) fail();
  if (sound()) memory_.functions[number] = body;
}

void TtMachine::define_instruction(Code& code) {
  int32_t opcode = pop() & 0xff;
  ByteSpan body = take_definition(code);
  // Places fill from the front, so the first hit is either the same opcode, whose body is
  // replaced, or a free place. When there is neither, the run fails and nothing is written.
  auto place = std::ranges::find_if(memory_.instructions, [opcode](const auto& known) {
    return known.opcode == opcode || known.opcode < 0;
  });
  if (place == memory_.instructions.end()) fail();
  if (sound()) *place = {opcode, body};
}

void TtMachine::call(int32_t number, int32_t times) {
  const bool in_range = static_cast<uint32_t>(number) < memory_.functions.size();
  ByteSpan body = in_range ? memory_.functions[static_cast<size_t>(number)] : ByteSpan();
  // Calling a function with an empty body does nothing as long as the font has some other
  // function. Only when the whole table is empty is that an error, and lacks_functions() then
  // reports it.
  lacks_functions_ = body.empty() && std::ranges::all_of(memory_.functions, &ByteSpan::empty);
  if (!in_range || lacks_functions_) return fail();
  // An empty body would cost no budget, so a large count could spin on it; one with code spends at
  // least a step each time round. A count of 0 or less runs nothing.
  for (; times > 0 && !body.empty() && sound(); --times) execute(body);
}

// Only codes that step has no case for come here, so a definition can't replace a built-in
// instruction.
void TtMachine::run_defined_instruction(uint8_t opcode) {
  for (const TtInstructionDefinition& known : memory_.instructions) {
    if (known.opcode == opcode) return execute(known.body);
  }
  fail();
}

// ---------------------------------------------------------------- values

inline void TtMachine::move_to_top(int32_t place, bool keep) {
  // Place 1 is the top. Copying from a place that isn't there pushes 0, as a missing operand would
  // read, while moving from one leaves the stack alone.
  if (place < 1 || static_cast<size_t>(place) > depth()) return keep ? push(0) : void();
  int32_t value = top_[-place];
  if (keep) return push(value);
  // Deep moves cost extra budget, as everything above the place shifts down. With a, b, c pushed
  // in that order, place 3 leaves b, c, a.
  charge(static_cast<size_t>(place) / 16);
  for (int32_t* at = top_ - place; at + 1 < top_; ++at) at[0] = at[1];
  top_[-1] = value;
}

// The instructions with two operands and one result.
inline void TtMachine::compute(uint8_t opcode) {
  // The top of the stack is the right-hand operand: 10 pushed before 3 makes SUB give 7.
  const int32_t b = pop(), a = pop();
  int32_t& result = *top_++;
  // clang-format off
  switch (opcode) {
    case LT: result = a < b; break;
    case LTEQ: result = a <= b; break;
    case GT: result = a > b; break;
    case GTEQ: result = a >= b; break;
    case EQ: result = a == b; break;
    case NEQ: result = a != b; break;
    case AND: result = a && b; break;
    case OR: result = a || b; break;
    case ADD: result = tt_add(a, b); break;
    case SUB: result = tt_sub(a, b); break;
    case DIV: result = tt_f26_div(a, b); break;
    case MUL: result = tt_f26_mul(a, b); break;
    case MAX: result = std::max(a, b); break;
    default: result = std::min(a, b); break;
  }
  // clang-format on
}

// Reading the entry along the same projection gives the value back.
void TtMachine::write_control_value() {
  F26Dot6 value = pop();
  F26Dot6& stored = entry(memory_.control_values, pop());
  F26Dot6 read_back = stretched(value);
  // Where the stretch is one half, 128 reads back as 64, so 128 * 128 / 64 = 256 is stored, and
  // control_value halves that to 128 again. A reading of 0 can't be divided by, so the value is
  // stored as it is.
  stored = read_back == 0 || read_back == value ? value : tt_long_mul_div(value, value, read_back);
}

void TtMachine::control_instructions() {
  int32_t selector = pop(), value = pop();
  // Elsewhere, or with another selector, the operands are popped and nothing happens. The bit is
  // set only if the value holds the same bit: selector 2 with value 2 sets it, with 0 or 1 clears
  // it.
  if (kind_ != TtProgram::control_values || (selector != 1 && selector != 2)) return;
  state_.control = static_cast<uint8_t>((state_.control & ~selector) | (value & selector));
}

int32_t TtMachine::information(int32_t selector) const {
  constexpr int32_t kVersion = 1;
  return (selector & 1 ? kVersion : 0) | (selector & 2 && shape_.rotated ? 0x100 : 0) |
         (selector & 4 && shape_.stretched ? 0x200 : 0);
}

F26Dot6 TtMachine::advance_width() const {
  std::span<TtPoint> phantoms = glyph_.points.last(kPhantomPoints);
  return tt_sub(phantoms[1].reference.x, phantoms[0].reference.x);
}

// ---------------------------------------------------------------- vectors and zones

void TtMachine::vectors_changed() {
  // This has to run after every change of a vector, because `along` goes by the cached axis and
  // then ignores the vector. An axis pointing backwards counts as neither, since the plain
  // coordinate would have the wrong sign.
  auto axis_of = [](TtVector v) {
    if (v == TtVector{kUnitOne, 0}) return Axis::x;
    return v == TtVector{0, kUnitOne} ? Axis::y : Axis::neither;
  };
  projection_axis_ = axis_of(projection_);
  dual_axis_ = axis_of(dual_);
  // Moving along a single coordinate works only when both vectors are the same axis. Two equal
  // slanting vectors still have a dot product of one.
  move_axis_ = freedom_ == projection_ ? projection_axis_ : Axis::neither;
  dot_ = freedom_ == projection_ ? kUnitOne : tt_vectors_dot(projection_, freedom_);
}

void TtMachine::set_vectors_to_axis(uint8_t opcode) {
  // Odd codes take the x axis. Codes 0 and 1 set all three vectors, 2 and 3 leave freedom alone,
  // and 4 and 5 set only freedom.
  TtVector axis = opcode & 1 ? TtVector{kUnitOne, 0} : TtVector{0, kUnitOne};
  if (opcode < SFVTCA) projection_ = dual_ = axis;
  if (opcode < SPVTCA || opcode >= SFVTCA) freedom_ = axis;
  vectors_changed();
}

void TtMachine::set_vector_to_line(uint8_t opcode) {
  // The first index popped belongs to zp_[2], the second to zp_[1]. If either point is missing,
  // the vectors stay as they were.
  const TtPoint& from = point(2, pop());
  const TtPoint& to = point(1, pop());
  if (astray_) return;
  bool across = opcode & 1;
  TtVector line = direction(to.current - from.current, across);
  if ((opcode & ~1) == SFVTL) {
    freedom_ = line;
  } else {
    projection_ = line;
    // Only SDPVTL takes the dual vector from the positions before any instruction; the other codes
    // sent here are all smaller.
    dual_ = opcode >= SDPVTL ? direction(to.reference - from.reference, across) : line;
  }
  vectors_changed();
}

TtVector TtMachine::pop_vector() {
  // y lies on top, so it is popped in a statement of its own before x. The vector is not brought
  // to unit length.
  auto y = static_cast<int16_t>(pop());
  return {static_cast<int16_t>(pop()), y};
}

const TtZone* TtMachine::zone(int32_t number) {
  // A wrong number spoils the run but still gives the glyph zone, so zp_ never holds null.
  if (number != 0 && number != 1) fail();
  return number == 0 ? &twilight_ : &glyph_;
}

// ---------------------------------------------------------------- the table

[[gnu::always_inline]] inline void TtMachine::step(uint8_t opcode, Code& code) {
  const bool variant = opcode & 1;
  int32_t top;
  astray_ = false;
  // clang-format off
  switch (opcode) {
    case SVTCA: case SVTCA + 1: case SPVTCA: case SPVTCA + 1: case SFVTCA: case SFVTCA + 1:
      return set_vectors_to_axis(opcode);
    case SPVTL: case SPVTL + 1: case SFVTL: case SFVTL + 1: case SDPVTL: case SDPVTL + 1:
      return set_vector_to_line(opcode);
    case SPVFS: projection_ = dual_ = pop_vector(); return vectors_changed();
    case SFVFS: freedom_ = pop_vector(); return vectors_changed();
    case SFVTPV: freedom_ = projection_; return vectors_changed();
    case GPV: push(projection_.x); return push(projection_.y);
    case GFV: push(freedom_.x); return push(freedom_.y);

    case SRP0: case SRP1: case SRP2: rp_[opcode - SRP0] = pop(); return;
    case SZP0: case SZP1: case SZP2: zp_[opcode - SZP0] = zone(pop()); return;
    case SZPS: zp_[0] = zp_[1] = zp_[2] = zone(pop()); return;
    case SLOOP: loop_ = pop(); return;
    case RTG: state_.rounding.kind = TtRounding::grid; return;
    case RTHG: state_.rounding.kind = TtRounding::half_grid; return;
    case RTDG: state_.rounding.kind = TtRounding::double_grid; return;
    case RDTG: state_.rounding.kind = TtRounding::down; return;
    case RUTG: state_.rounding.kind = TtRounding::up; return;
    case ROFF: state_.rounding.kind = TtRounding::off; return;
    case SROUND: state_.rounding = tt_set_super_round(TtRounding::super, pop()); return;
    case S45ROUND: state_.rounding = tt_set_super_round(TtRounding::super45, pop()); return;
    case SMD: state_.minimum_distance = pop(); return;
    case SCVTCI: state_.control_value_cut_in = pop(); return;
    case SSWCI: state_.single_width_cut_in = pop(); return;
    case SSW: state_.single_width = size_.scale(static_cast<int16_t>(pop())); return;
    case FLIPON: case FLIPOFF: state_.auto_flip = opcode == FLIPON; return;
    case SANGW: state_.angle_weight = static_cast<uint16_t>(pop()); return;
    case SDB: state_.delta_base = static_cast<uint16_t>(pop()); return;
    case SDS: state_.delta_shift = static_cast<uint16_t>(pop()); return;
    case INSTCTRL: return control_instructions();

    case IF: return pop() ? void() : skip_branch(code, true);
    // A true IF simply runs on, so an ELSE met here ends the branch that was taken, and what
    // follows is skipped up to its EIF.
    case ELSE: return skip_branch(code, false);
    case EIF: return;
    case JMPR: return jump(code, pop(), true);
    case JROT: top = pop(); return jump(code, pop(), top != 0);
    case JROF: top = pop(); return jump(code, pop(), top == 0);
    case FDEF: return define_function(code);
    case IDEF: return define_instruction(code);
    case CALL: return call(pop(), 1);
    case LOOPCALL: top = pop(); return call(top, pop());
    // Bodies are cut off before their ENDF, so one met here stands outside a definition.
    case ENDF: case RESERVED: return fail();

    case NPUSHB: case NPUSHW:
      if (code.next == code.end) return fail();
      top = *code.next++;
      charge(static_cast<size_t>(top) / 16);
      return push_inline(code, static_cast<size_t>(top), variant);
    case DUP: return move_to_top(1, true);
    case SWAP: return move_to_top(2, false);
    case ROLL: return move_to_top(3, false);
    case CINDEX: return move_to_top(pop(), true);
    case MINDEX: return move_to_top(pop(), false);
    case CLEAR: top_ = memory_.stack.data(); return;
    case DEPTH: return push(static_cast<int32_t>(depth()));
    // Outlines are filled elsewhere, and always with care for thin parts.
    case POP: case DEBUG: case SCANCTRL: case SCANTYPE: pop(); return;

    case LT: case LTEQ: case GT: case GTEQ: case EQ: case NEQ: case AND: case OR:
    case ADD: case SUB: case DIV: case MUL: case MAX: case MIN:
      return compute(opcode);
    case NOT: return push(!pop());
    // In 26.6, bit 6 is the lowest bit of the whole pixels, so 192, or 3 pixels, is odd. The
    // rounding the program has set plays no part.
    case ODD: return push((TtRounding().round(pop()) & 64) != 0);
    case EVEN: return push((TtRounding().round(pop()) & 64) == 0);
    case ABS: return push(tt_wrap(tt_magnitude(pop())));
    case NEG: return push(tt_sub(0, pop()));
    // Clearing the low six bits rounds towards minus infinity, so -10 becomes -64; CEILING adds 63
    // first and makes it 0.
    case FLOOR: return push(pop() & ~63);
    case CEILING: return push(tt_add(pop(), 63) & ~63);
    case ROUND: case ROUND + 1: case ROUND + 2: case ROUND + 3:
      return push(state_.rounding.round(pop()));
    case NROUND: case NROUND + 1: case NROUND + 2: case NROUND + 3: return push(pop());

    case WS: top = pop(); entry(memory_.storage, pop()) = top; return;
    case RS: return push(entry(memory_.storage, pop()));
    case WCVTP: return write_control_value();
    case WCVTF: top = pop(); entry(memory_.control_values, pop()) = size_.scale(top); return;
    case RCVT: return push(control_value(pop()));
    case MPPEM: return push(stretched(size_.rounded_ppem) & 0xffff);
    case MPS: return push(size_.rounded_ppem);  // a point is a pixel
    case GETINFO: return push(information(pop()));
    case RAW: return push(advance_width());
    case GC: case GC + 1: return get_coordinate(variant);
    case MD: case MD + 1: return measure_distance(variant);

    case MDAP: case MDAP + 1: return move_direct_absolute(variant);
    case MIAP: case MIAP + 1: return move_indirect_absolute(variant);
    case MSIRP: case MSIRP + 1: return move_stack_relative(variant);
    case ALIGNRP: return align_to_reference();
    case ALIGNPTS: return align_points();
    case ISECT: return intersect();
    case AA: return adjust_angle();
    case SHP: case SHP + 1: return shift_points(reference_shift(variant).by);
    case SHC: case SHC + 1: return shift_contour(variant);
    case SHZ: case SHZ + 1: return shift_zone(variant);
    case SHPIX: return shift_by_pixels();
    case IP: return interpolate_points();
    case IUP: case IUP + 1: return interpolate_untouched(variant);
    case SCFS: return set_coordinate();
    case UTP: return untouch();
    case FLIPPT: return flip_points();
    case FLIPRGON: case FLIPRGOFF: return flip_range(opcode == FLIPRGON);
    case DELTAP1: return apply_exceptions(0, true);
    // The first size rises by 16 with each instruction: 0 for DELTAP1, 16 for DELTAP2, 32 for
    // DELTAP3.
    case DELTAP2: case DELTAP3: return apply_exceptions(16 * (opcode - DELTAP2 + 1), true);
    case DELTAC1: case DELTAC2: case DELTAC3:
      return apply_exceptions(16 * (opcode - DELTAC1), false);
  }
  // clang-format on
  if (opcode >= MIRP) return move_indirect_relative(opcode);
  if (opcode >= MDRP) return move_direct_relative(opcode);
  if (opcode >= PUSHB) return push_inline(code, (opcode & 7u) + 1, opcode >= PUSHW);
  run_defined_instruction(opcode);
}

}  // namespace rip
