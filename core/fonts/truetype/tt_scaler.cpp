// Setting up a font and its sizes, and asking for a glyph.
#include "core/fonts/truetype/tt_scaler.h"

#include <cmath>

#include "core/fonts/truetype/tt_outline.h"

namespace rip {
namespace {

constexpr int32_t kBudget = 1 << 21;  // steps of one glyph or one set-up
// Many fonts count their stack a little short, and some their functions not at all.
constexpr size_t kSpareStack = 32, kLeastFunctions = 64;
// In 16.16 even the sum of two such elements stays below 32768 and fits into 32 bits.
constexpr double kLargestEm = 16383;  // pixels; larger glyphs are enlarged from this size

template <typename T>
bool assign_to(GrowingArray<T, 1>& array, std::span<const T> elements) {
  if (!array.resize(elements.size())) return false;
  std::ranges::copy(elements, array.data());
  return true;
}

// Sets every element to its blank value, not just those that resizing may have added.
template <typename T>
bool fill(GrowingArray<T, 1>& array, size_t count) {
  if (!array.resize(count)) return false;
  std::fill(array.begin(), array.end(), T{});
  return true;
}

}  // namespace

// Copies the elements, so that programs can write to one set without changing the other. After a
// failure the set may be half copied and must not be used.
bool TtScaler::Values::assign(const Values& other) {
  return assign_to<int32_t>(storage, other.storage) &&
         assign_to<F26Dot6>(control_values, other.control_values) &&
         assign_to<TtPoint>(twilight, other.twilight);
}

// The fragment ends with this call, so the bytes are copied for the programs that run later.
TtError TtScaler::keep_table(tt_font_record& record, TtFont::Table table, Array<uint8_t>& copy) {
  Fragment fragment;
  if (TtError error = font_.whole_table(record, table, fragment); failed(error)) return error;
  return assign_to(copy, fragment.bytes) ? TtError::none : TtError::no_memory;
}

// Takes its sizes from the font's limits and from control_units_, whose entries are two bytes
// each, so both have to be read before. An opcode is one byte, hence at most 256 defined
// instructions.
bool TtScaler::allocate() {
  const TtLimits& most = font_.limits;
  return fill(stack_, most.stack + kSpareStack) &&
         fill(points_,
              std::max<size_t>({most.points, most.composite_points, 1}) + kPhantomPoints) &&
         fill(contour_ends_, std::max<size_t>({most.contours, most.composite_contours, 1})) &&
         fill(defined_.values.storage, most.storage) &&
         fill(defined_.values.control_values, control_units_.size() / 2) &&
         fill(defined_.values.twilight, most.twilight_points) &&
         fill(defined_.functions, std::max<size_t>(most.functions, kLeastFunctions)) &&
         fill(defined_.instructions, std::min<size_t>(most.instruction_definitions, 256));
}

// Each call grants a full budget. The definitions come from `prepared`, while the values may be
// another set, as the scratch copy is in render.
TtMemory TtScaler::memory_of(Prepared& prepared, Values& values) {
  return {stack_,          values.storage,     values.control_values,
          values.twilight, prepared.functions, prepared.instructions,
          kBudget};
}

// Without a glyph, its zone is a blank one.
TtError TtScaler::run(Prepared& prepared, TtProgram kind, const Array<uint8_t>& program) {
  std::fill(points_.begin(), points_.end(), TtPoint{});
  TtMemory memory = memory_of(prepared, prepared.values);
  TtMachine machine(memory, prepared.size, prepared.size.shape, {points_, {}}, {});
  if (!machine.run(kind, program)) return TtError::bad_instruction;
  // The control program can ask that glyphs start from the default state. Its control flags are
  // put back afterwards, since they must outlast that reset.
  bool defaults = machine.state().control & TtGraphicsState::kKeepDefaults;
  prepared.state = defaults ? TtGraphicsState{} : machine.state();
  prepared.state.control = machine.state().control;
  return TtError::none;
}

// The order matters: the tables give the sizes of the arrays, and the font program needs the
// arrays. What it defines stays in defined_, from which each new size is copied.
TtError TtScaler::open(tt_font_record& record) {
  TtError error = font_.open(record);
  if (!failed(error)) error = keep_table(record, TtFont::fpgm, font_program_);
  if (!failed(error)) error = keep_table(record, TtFont::prep, control_program_);
  if (!failed(error)) error = keep_table(record, TtFont::cvt, control_units_);
  if (failed(error)) return error;
  return allocate() ? run(defined_, TtProgram::font, font_program_) : TtError::no_memory;
}

// Finds the size for this matrix or sets it up in the place of another. The pointer holds good
// until a later call reuses that place.
TtError TtScaler::prepare(const TtMatrix& matrix, Prepared*& found) {
  found = std::ranges::find_if(
      sizes_, [&](const Prepared& size) { return size.last_use != 0 && size.matrix == matrix; });
  if (found == std::end(sizes_)) {
    // Places marked 0 have the smallest last_use and go first; after them the size unused for
    // longest.
    found = std::ranges::min_element(sizes_, {}, &Prepared::last_use);
    // Stays 0 until the set-up is complete, so that a size whose control program failed is not
    // found by the next search.
    found->last_use = 0;
    found->matrix = matrix;
    found->size = TtSize(matrix, font_.units_per_em, font_.whole_ppem);
    if (!found->values.assign(defined_.values) ||
        !assign_to<ByteSpan>(found->functions, defined_.functions) ||
        !assign_to<TtInstructionDefinition>(found->instructions, defined_.instructions)) {
      return TtError::no_memory;
    }
    std::ranges::fill(found->values.twilight, TtPoint{});
    ByteReader units(control_units_);
    // Scaled values replace the copied ones. This has to come before the control program, which
    // may adjust them.
    for (F26Dot6& value : found->values.control_values) value = found->size.scale(units.s16());
    if (TtError error = run(*found, TtProgram::control_values, control_program_); failed(error)) {
      return error;
    }
  }
  // Reached on a hit as well, which keeps sizes in use from being replaced.
  found->last_use = ++uses_;
  return TtError::none;
}

TtError TtScaler::render(tt_font_record& record, uint16_t glyph, const ps_matrix& m,
                         GlyphOutline& outline, double& unit) {
  double largest = std::max({std::fabs(m.a), std::fabs(m.b), std::fabs(m.c), std::fabs(m.d)});
  // An element of 32766 gives an enlargement of 2: the glyph is fitted at 16383, and `unit`
  // doubles to 2/256 to make up for it.
  double enlargement = std::max(largest / kLargestEm, 1.0);
  unit = enlargement / kTtOutlineUnits;
  auto fixed = [enlargement](double element) {
    double value = element / enlargement * kFixedOne;
    // Infinity divided by itself is not a number, and converting that to an integer is undefined,
    // so it becomes 0.
    return std::isfinite(value) ? static_cast<F16Dot16>(value) : 0;
  };
  Prepared* prepared;
  if (TtError error = prepare({fixed(m.a), fixed(m.b), fixed(m.c), fixed(m.d)}, prepared);
      failed(error)) {
    return error;
  }
  // The glyph's program works on a scratch copy, so that what it stores doesn't reach the next
  // glyph of this size.
  if (!values_.assign(prepared->values)) return TtError::no_memory;
  TtMemory memory = memory_of(*prepared, values_);
  TtGlyphLoader loader(font_, record, prepared->size, prepared->state, memory, points_,
                       contour_ends_);
  TtZone zone;
  if (TtError error = loader.load(glyph, zone); failed(error)) return error;
  return tt_emit_glyph(font_, prepared->size, zone, outline) ? TtError::none : TtError::no_memory;
}

}  // namespace rip
