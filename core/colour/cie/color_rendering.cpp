// Reading colour rendering dictionaries, and the operators that set them.
#include "core/colour/cie/color_rendering.h"

#include <algorithm>

#include "core/colour/cie/cie_dictionary.h"
#include "core/colour/color_refusal.h"
#include "core/colour/color_settings.h"
#include "core/graphics/gstate.h"
#include "core/interp/access.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

// The dictionaries that are made of profiles have an XUID of their own form. It ends with the
// intent, in whose last bits 0 is perceptual, 2 saturation, and 1 and 3 are colorimetric.
bool rendering_record::read_origin(const cie_dictionary& dict) {
  constexpr int kOrganisation = 124, kLength = 8;
  const ps_object *xuid, *setup = dict.find(sys::Detect);
  if (!dict.array(sys::XUID, xuid)) return false;
  // An entry that is absent or no boolean counts as false and raises no error.
  detected = setup && setup->is(PsType::boolean) && setup->integer;
  // The length is tested before the first and last elements are read; any other form leaves
  // `colorimetric` false.
  if (!xuid || xuid->length != kLength) return true;
  const ps_object &organisation = xuid->array[0], &intent = xuid->array[kLength - 1];
  // The lowest bit tells the intents apart: 1 and 3 have it, 0 and 2 do not.
  colorimetric = organisation.is(PsType::integer) && organisation.integer == kOrganisation &&
                 intent.is(PsType::integer) && intent.integer & 1;
  return true;
}

bool rendering_record::read_adaptation(const cie_dictionary& dict) {
  const ps_object* transforms;
  if (!dict.points(points) || !dict.numbers(sys::MatrixPQR, matrix_pqr.m) ||
      !dict.ranges(sys::RangePQR, range_pqr) ||
      !dict.array(sys::TransformPQR, transforms, kRequired)) {
    return false;
  }
  if (transforms->length != 3) return raise_error(PsError::rangecheck);
  for (int i = 0; i < 3; ++i) {
    // Only checked and kept here, not compiled. The record refers to each procedure because it
    // holds on to the object.
    transform_pqr[i] = transforms->array[i];
    if (!color_procedure_check(transform_pqr[i])) return false;
    refer_to(transform_pqr[i]);
  }
  // A matrix without an inverse is a limitcheck. An absent MatrixPQR is still the identity here,
  // which is its own inverse.
  return matrix_pqr.invert(inverse_pqr) || raise_error(PsError::limitcheck);
}

bool rendering_record::read_output_space(const ps_object& named) {
  output_space = named;
  if (named.is(PsType::integer)) {
    if (named.integer != 3 && named.integer != 4) return raise_error(PsError::rangecheck);
    // The number gives way to a space object, so that the lookup below and later users of
    // `output_space` find a space in either case.
    output_space =
        color_space_object(named.integer == 3 ? SpaceKind::device_rgb : SpaceKind::device_cmyk);
  }
  refer_to(output_space);
  // Also sets `outputs`, on which the length of the RenderTable array, the number of its
  // procedures and the size of the grid depend.
  if (!color_space_lookup(output_space, output_kind, outputs)) return false;
  // What needs rendering itself would come here again and again.
  bool ends = space_takes_tints(output_kind) || output_kind <= SpaceKind::cie_table_abcd ||
              output_kind == SpaceKind::icc_based;
  return ends || raise_error(PsError::rangecheck);
}

// [NA NB NC table m T1 ... Tm]
bool rendering_record::read_render_table(const cie_dictionary& dict) {
  // The three sizes, the strings and the output space come before the procedures.
  constexpr int kProcedures = 5;
  const ps_object* array;
  if (!dict.array(sys::RenderTable, array)) return false;
  if (!array) return true;
  // Eight elements are the least that is accepted, which makes indices 3 and 4 below valid. The
  // exact length can be tested only once the output space is known: 8 for three components, 9 for
  // four.
  if (array->length < kProcedures + 3) return raise_error(PsError::typecheck);
  const ps_object& strings = array->array[3];
  if (!read_output_space(array->array[4])) return false;
  if (array->length != kProcedures + outputs) return raise_error(PsError::rangecheck);
  int32_t sizes[3];
  table_procedures = pool_array<cie_procedure>(mm_pool_color, size_t(outputs));
  if (!table_procedures || !read_grid_sizes(array->array, sizes)) return false;
  for (int i = 0; i < outputs; ++i) {
    if (!dict.procedure(array->array[kProcedures + i], table_procedures[i])) return false;
  }
  if (!strings.is_array()) return raise_error(PsError::typecheck);
  // The outer array holds one string for each step of the first dimension, even when that size is
  // 0 and the array must be empty.
  if (strings.length != sizes[0]) return raise_error(PsError::rangecheck);
  // read_grid_sizes lets a 0 through only if all three are 0. The table then stays empty, though
  // the output space and procedures have been read. Otherwise, sizes 2, 3 and 4 with three outputs
  // call for 2 strings of 3 * 4 * 3 = 36 bytes.
  return sizes[0] == 0 ||
         (table.set_grid(sizes, range_abc, outputs) && table.read_strings(strings, 1));
}

bool rendering_record::read(const ps_object& dictionary) {
  cie_dictionary dict(dictionary, *this);
  const ps_object* type;
  if (!dict.check() ||
      !dictmatch_key(dictionary, {sys::ColorRenderingType, {PsType::integer}, kRequired}, type)) {
    return false;
  }
  if (type->integer != 1) return raise_error(PsError::rangecheck);
  // The order matters at the end: read_render_table lays its grid over `range_abc`, so RangeABC
  // has to be read before it. Entries that are absent keep the defaults of the record's fields.
  if (!dict.numbers(sys::MatrixLMN, matrix_lmn.m) || !dict.procedures(sys::EncodeLMN, encode_lmn) ||
      !dict.ranges(sys::RangeLMN, range_lmn) || !dict.numbers(sys::MatrixABC, matrix_abc.m) ||
      !dict.procedures(sys::EncodeABC, encode_abc) || !dict.ranges(sys::RangeABC, range_abc) ||
      !read_origin(dict) || !read_adaptation(dict) || !read_render_table(dict)) {
    return false;
  }
  auto within_unit = [](cie_range range) { return range.low >= 0 && range.high <= 1; };
  // Comes last because it needs to know whether the table has entries. With them RangeABC may have
  // any ends, since the grid is scaled to it. Without them each range has to lie within 0 to 1, so
  // that {-0.5, 1} is a rangecheck.
  return !table.entries().empty() || std::ranges::all_of(range_abc, within_unit) ||
         raise_error(PsError::rangecheck);
}

Shared<rendering_record> rendering_record_get(const ps_object& dictionary) {
  const bool is_dict = dictionary.is(PsType::dict);
  // A dictionary that may not be read is an invalidaccess, anything else a typecheck. This is
  // settled for the object at hand before a record is asked for.
  if (!is_dict || !readable(dictionary)) {
    raise_error(is_dict ? PsError::invalidaccess : PsError::typecheck);
    return {};
  }
  Shared<parsed_record> parsed = parsed_record_get(dictionary, [] { return new rendering_record; });
  return Shared<rendering_record>(static_cast<rendering_record*>(parsed.get()));
}

namespace op {

// The operand stays on the stack until nothing can fail any more, so an error leaves it there. The
// graphics state is asked first, before the operands are even counted.
bool setcolorrendering() {
  if (!color_may_be_set(*current_gstate)) return false;
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object dict = operand(0);
  Shared<rendering_record> record = rendering_record_get(dict);
  if (!record) return false;
  const color_settings& old = *current_gstate->colour.settings;
  // Settings are changed only if something differs. The object is compared as well as the record,
  // because currentcolorrendering gives back the object itself.
  if (record != old.rendering || dict.bits != old.rendering_dictionary.bits) {
    color_settings* settings = color_settings_for_change(*current_gstate);
    if (!settings) return false;
    settings->rendering = record;
    settings->rendering_dictionary = dict;
  }
  // Outside the test above, so it also happens when the same dictionary is set again.
  if (record->detected) current_gstate->colour.rendered_kind.reset();
  pop_operands(1);
  return true;
}

bool currentcolorrendering() {
  return push_operand(current_gstate->colour.settings->rendering_dictionary);
}

bool setrelativeneutrals() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean) || !operand(1).is(PsType::boolean)) {
    return raise_error(PsError::typecheck);
  }
  // White lies below black on the stack, in the order in which currentrelativeneutrals pushes
  // them.
  const bool white = operand(1).integer, black = operand(0).integer;
  const color_settings& old = *current_gstate->colour.settings;
  // Setting the values that already hold does not ask for settings to change.
  if (white != old.relative_white || black != old.relative_black) {
    color_settings* settings = color_settings_for_change(*current_gstate);
    if (!settings) return false;
    settings->relative_white = white;
    settings->relative_black = black;
  }
  pop_operands(2);
  return true;
}

bool currentrelativeneutrals() {
  const color_settings& settings = *current_gstate->colour.settings;
  if (!push_boolean(settings.relative_white)) return false;
  // If the second push fails, the first boolean is taken off again, so the operator leaves no half
  // of its result behind.
  return push_boolean(settings.relative_black) || (pop_operands(1), false);
}

}  // namespace op
}  // namespace rip
