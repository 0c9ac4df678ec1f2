// Pattern dictionaries: their keys, their Implementation, and the operator makepattern.
#include "core/graphics/patterns/pattern_dict.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/dl/device_operations.h"
#include "core/dl/hooks/dl_hooks.h"
#include "core/dl/shading/shading_paint.h"
#include "core/graphics/ctm.h"
#include "core/graphics/fill.h"
#include "core/graphics/gstate_objects.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/graphics/protected_call.h"
#include "core/interp/access.h"
#include "core/interp/dictmatch.h"
#include "core/interp/elements.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

// ---------------------------------------------------------------- the keys

namespace {

constexpr std::initializer_list<AllowedType> kNumber = {PsType::integer, PsType::real};
constexpr std::initializer_list<AllowedType> kArray = {{PsType::array, kReadOnly},
                                                       {PsType::packed_array, kReadOnly}};

bool read_tiling_keys(const ps_object& dict, pattern_keys& keys) {
  // These index both kKeys and `value`, so the entries of kKeys must stay in the same order.
  enum { kPaintType, kTilingType, kBox, kXStep, kYStep, kPaint, kCount };
  static constexpr DictKey kKeys[kCount] = {
      {sys::PaintType, {PsType::integer}, kRequired},
      {sys::TilingType, {PsType::integer}, kRequired},
      {sys::BBox, kArray, kRequired},
      {sys::XStep, kNumber, kRequired},
      {sys::YStep, kNumber, kRequired},
      {sys::PaintProc, {PsType::array, PsType::packed_array}, kRequired},
  };
  const ps_object* value[kCount];
  if (!dictmatch(dict, kKeys, value)) return false;
  if (value[kBox]->length != 4) return raise_error(PsError::rangecheck);
  const ps_object* sides = value[kBox]->array;
  if (!std::all_of(sides, sides + 4, is_finite_number) || !value[kPaint]->executable()) {
    return raise_error(PsError::typecheck);
  }
  const int32_t paint_type = value[kPaintType]->integer;
  const ps_box box = {number_value(sides[0]), number_value(sides[1]), number_value(sides[2]),
                      number_value(sides[3])};
  const tiling_keys tiling = {value[kTilingType]->integer, box, number_value(*value[kXStep]),
                              number_value(*value[kYStep])};
  // The box is not put in order: [10 0 0 10] fails, since 10 >= 0. Steps may be negative, but with
  // a step of 0 all cells would lie on each other.
  if (paint_type < 1 || paint_type > 2 || tiling.tiling_type < 1 || tiling.tiling_type > 3 ||
      box.x1 >= box.x2 || box.y1 >= box.y2 || tiling.x_step == 0 || tiling.y_step == 0) {
    return raise_error(PsError::rangecheck);
  }
  keys = {false, static_cast<PaintType>(paint_type), tiling, *value[kPaint]};
  return true;
}

}  // namespace

// Tiling keys are stored only after all checks have passed. For a shading, the keys are filled in
// before shading_dict_check, so they mean nothing where the answer is false. The place of the
// paint procedure then holds the Shading dictionary, and the tiling keys are zero.
bool pattern_keys_read(const ps_object& dict, pattern_keys& keys) {
  static constexpr DictKey kKeys[] = {{sys::PatternType, {PsType::integer}, kRequired},
                                      {sys::XUID, kArray}};
  const ps_object *value[2], *shading;
  if (!dictmatch(dict, kKeys, value)) return false;
  if (value[0]->integer == 1) return read_tiling_keys(dict, keys);
  if (value[0]->integer != 2) return raise_error(PsError::rangecheck);
  if (!dictmatch_key(dict, {sys::Shading, {PsType::dict}, kRequired}, shading)) return false;
  keys = {true, PaintType::colored, {}, *shading};
  return shading_dict_check(*shading);
}

// ---------------------------------------------------------------- the Implementation

namespace {

// Places in the Implementation array. The eight reals fill 2 to 9, which is why kGiven is 10; a
// further real would have to move it. kCheck is 13, so the array has 14 elements.
enum Element { kSerial, kState, kReals, kGiven = 10, kInDefault, kImposed, kCheck, kElements };

// From kGiven on the types come from the table: kImposed is 12, and kLast[2] is boolean. kLast has
// to follow the order of the enum.
PsType type_of_element(int element) {
  constexpr PsType kLast[] = {PsType::array, PsType::array, PsType::boolean, PsType::integer};
  if (element >= kGiven) return kLast[element - kGiven];
  return element >= kReals ? PsType::real : element == kState ? PsType::gstate : PsType::integer;
}

// Of what a save does not change, and by places in VM rather than addresses.
int32_t pattern_implementation_check(const ps_object* elements) {
  // Eight bytes for each element before kCheck, 104 in all: the tag first, then the global flag,
  // two bytes of length and four of value. Shifting them out from the lowest byte up makes the sum
  // independent of the machine's byte order.
  uint8_t bytes[kCheck * 8], *to = bytes;
  for (const ps_object& element : std::span(elements, kCheck)) {
    auto value = static_cast<uint32_t>(element.is_composite() ? mm_vm_position(element.pointer)
                                                              : uint32_t(element.integer));
    uint64_t word = uint64_t{value} << 32 | uint32_t{element.length} << 16 |
                    uint32_t{element.global()} << 8 | element.tag;
    for (int i = 0; i < 8; ++i) *to++ = static_cast<uint8_t>(word >> 8 * i);
  }
  return static_cast<int32_t>(adler32_update(bytes, 0));
}

bool pattern_implementation_valid(const ps_object& array) {
  if (!array.is(PsType::array) || array.length != kElements) return false;
  const ps_object* elements = array.array;
  for (int i = 0; i < kElements; ++i) {
    if (!elements[i].is(type_of_element(i))) return false;
    // Put as a negated comparison so that NaN is refused too. The bound lies just above INT32_MAX,
    // to which cell_geometry_of limits steps and origins.
    if (elements[i].is(PsType::real) && !(std::fabs(elements[i].real) <= 0x1p31)) return false;
  }
  return elements[kCheck].integer == pattern_implementation_check(elements);
}

}  // namespace

bool pattern_implementation_write(const pattern_implementation& values, ps_object& array) {
  const auto& [x, y, origin] = values.lattice;
  // Width and height are stored negated and turned back by pattern_implementation_read, which
  // refuses a negative result. A width of 20 is kept as -20; the two functions must agree in this
  // and in the order of the reals.
  const double reals[] = {x.x, x.y, y.x, y.y, origin.x, origin.y, -values.width, -values.height};
  ps_object elements[kElements] = {ps_integer(values.serial), values.gstate};
  std::ranges::transform(reals, elements + kReals, ps_real);
  elements[kGiven] = values.given_matrix;
  elements[kInDefault] = values.matrix_in_default;
  elements[kImposed] = ps_boolean(values.imposed);
  // Comes last, because the sum covers all the elements before it.
  elements[kCheck] = ps_integer(pattern_implementation_check(elements));
  return array_of(elements, kElements, ps_tag(PsType::array, kUnlimited), array);
}

// Answers false, without raising an error itself, where there is no Implementation or it doesn't
// hold together. `values` may have been written even then, as the sizes are tested last.
bool pattern_implementation_read(const ps_object& dict, pattern_implementation& values) {
  const ps_object* array = dict_lookup(dict, sys::Implementation);
  if (!array || !pattern_implementation_valid(*array)) return false;
  const ps_object* elements = array->array;
  auto point = [&](int i) { return ps_point{elements[i].real, elements[i + 1].real}; };
  const ps_point size = point(kReals + 6);
  values = {elements[kSerial].integer,
            elements[kState],
            {point(kReals), point(kReals + 2), point(kReals + 4)},
            -size.x,
            -size.y,
            elements[kGiven],
            elements[kInDefault],
            elements[kImposed].integer != 0};
  return values.width >= 0 && values.height >= 0;
}

// ---------------------------------------------------------------- the cell's graphics state

bool pattern_cell_enter(const pattern_keys& keys, const ps_matrix& to_device,
                        pattern_implementation& values) {
  // Works on the current graphics state in place and undoes nothing, even on failure. The caller
  // has to protect that state first, as make_implementation does.
  gstate_record& gstate = *current_gstate;
  const bool uncolored = keys.paint_type == PaintType::uncolored;
  // What a shading keeps: the whole device, the matrix as it came, and a lattice of zeros, as it
  // isn't tiled.
  cell_geometry cell = {to_device, {}, double(gstate.device.width), double(gstate.device.height)};
  if (!keys.is_shading) {
    cell = cell_geometry_of(keys.tiling, to_device);
    // Capped before the conversion to int32_t below, which is undefined for a double out of range.
    // The capped size is also what goes into `values`.
    cell.width = std::min<double>(cell.width, kFarthest / 2);
    cell.height = std::min<double>(cell.height, kFarthest / 2);
    // Leaves more than one and up to two pixels beyond the cell: 20.3 gives 22, and so does 20.
    gstate.device.width = static_cast<int32_t>(cell.width + 2);
    gstate.device.height = static_cast<int32_t>(cell.height + 2);
  }
  values.lattice = cell.lattice;
  values.width = cell.width;
  values.height = cell.height;

  gstate.device_kind = uncolored ? DeviceKind::pattern_variant : DeviceKind::pattern_cell;
  select_device_operations(gstate.device_kind);
  gstate.text.in_character = false;
  gstate_newpath();
  // The state lets go of the chain before it is released, so it never points to freed records.
  clipsave_chain_release(std::exchange(gstate.clip.clipsaves, nullptr));
  if (!init_clip() || !set_default_matrix(cell.matrix, false)) return false;
  if (keys.is_shading) return true;

  // The box is no clip of the job's that its hooks would have to see.
  HooksSuspended no_clip_of_the_job;
  // In pattern space, which the matrix set above leads to the cell's pixels. A box of [-5 -5 15
  // 15] becomes a rectangle at (-5, -5) with sides of 20.
  const ps_box& box = keys.tiling.box;
  const user_rectangle rectangle = {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1};
  return clip_to_rectangles({&rectangle, 1}) &&
         (!uncolored || gstate_colour_init_devicegray(gstate));
}

// ---------------------------------------------------------------- makepattern

namespace {

bool matrix_object(const ps_matrix& matrix, ps_object& array) {
  return make_array(6, array) && matrix_to_array(array.array, matrix, false);
}

bool make_implementation(const pattern_keys& keys, const ps_matrix& given, ps_object& array) {
  static uint32_t last_serial;
  ps_matrix to_device, in_default;
  matrix_mult(given, current_gstate->ctm, to_device);
  if (!matrix_inverse(current_gstate->device.default_matrix, in_default)) {
    return raise_error(PsError::undefinedresult);
  }
  // From pattern space by way of the device to default user space. With a CTM that scales by 6 and
  // a default matrix that scales by 2, an identity matrix given by the program ends as a scale of
  // 3. It has to be worked out before pattern_cell_enter replaces the default matrix. The result
  // is also an operand here, which matrix_mult must allow.
  matrix_mult(to_device, in_default, in_default);
  pattern_implementation values = {};
  // Counts from 1. A number is used up even if the pattern fails later on.
  values.serial = static_cast<int32_t>(++last_serial);
  values.imposed = page_base_applies();

  ProtectedState state(0, 0);
  // The state object has to be made before leave(), while the current graphics state is still that
  // of the cell. If one step fails, those after it are skipped and leave() is told so.
  if (!state.leave(state.ready() && pattern_cell_enter(keys, to_device, values) &&
                   gstate_object_make(values.gstate))) {
    return false;
  }
  values.gstate.gstate->device.serial = 0;  // it is not carried along with the pages of a sheet
  return matrix_object(given, values.given_matrix) &&
         matrix_object(in_default, values.matrix_in_default) &&
         pattern_implementation_write(values, array);
}

}  // namespace

bool op::makepattern() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object given = operand(1);
  if (!operand(0).is_array() || !given.is(PsType::dict)) return raise_error(PsError::typecheck);
  if (!readable(given)) return raise_error(PsError::invalidaccess);
  pattern_keys keys;
  ps_matrix matrix;
  if (!pattern_keys_read(given, keys) || !object_to_matrix(operand(0), matrix)) return false;
  // A dictionary that already went through makepattern can't be used again.
  if (dict_lookup(given, sys::Implementation)) return raise_error(PsError::rangecheck);

  VmMode local(false);
  ps_object pattern, implementation;
  // One more entry for Implementation: 10 become 11. A dictionary of 65535 stays at that size.
  const auto capacity = static_cast<int>(std::min(dict_capacity(given) + 1, 65535u));
  if (!dict_create(capacity, pattern) || !dict_copy(given, pattern) ||
      !make_implementation(keys, matrix, implementation) ||
      !dict_insert_name(pattern, sys::Implementation, implementation)) {
    return false;
  }
  // Only after Implementation has been inserted. The access is set in the dictionary's header, not
  // in this one reference to it.
  pattern.dict->header.set_access(kReadOnly);
  // Operands stay in place until nothing can fail any more. The matrix is dropped, and the pattern
  // takes the place of the dictionary given.
  pop_operands(1);
  operand(0) = pattern;
  return true;
}

}  // namespace rip
