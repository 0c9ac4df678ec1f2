// Reading the data of a mesh.
#include "core/dl/shading/shading_mesh_data.h"

#include <algorithm>
#include <cfloat>

#include "core/colour/functions/function_types.h"
#include "core/devices/files/file_record.h"
#include "core/graphics/gstate.h"
#include "core/graphics/paths/number_string.h"
#include "core/interp/access.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/number.h"
#include "core/interp/operands.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {

namespace {

// Turns the data of a mesh into flags, points in device space and colours, from packed bits in a
// string or file or from the plain numbers of an array. open() comes first and takes the source,
// the matrix and the layout. Then shading_data_more is asked before each vertex or patch, since it
// also lines up the bits, and the values are read in the order of the data. The functions at the
// end look after the source itself: they make a file rereadable, keep and restore its position, or
// read past its data.
bool read_bit_count(const ps_object& given, std::initializer_list<int> allowed, int& bits) {
  // Without the key, the count keeps the value it had.
  if (!is_given(given)) return true;
  bits = given.integer;
  return std::ranges::count(allowed, bits) > 0 || raise_error(PsError::rangecheck);
}

bool can_be_rewound(const file_record& file) {
  return file.flags & (kFileReusableStream | kFileReusable);
}

}  // namespace

bool shading_data_source::read_layout(const shading_keys& keys) {
  // Two pairs for x and y and one for each value of a colour: with three values, 10 numbers.
  decode_.resize(4 + 2 * values_given());
  return shading_read_numbers(keys.decode, decode_) &&
         read_bit_count(keys.flag_bits, {2, 4, 8}, flag_bits_) &&
         read_bit_count(keys.coordinate_bits, {1, 2, 4, 8, 12, 16, 24, 32}, coordinate_bits_) &&
         read_bit_count(keys.component_bits, {1, 2, 4, 8, 12, 16}, component_bits_);
}

// A pattern is painted again for every page, and after every error.
bool shading_data_source::open_file() {
  file_record* file = source_.file;
  if (!file_is_live(source_) || !file->is_input()) return raise_error(PsError::ioerror);
  file_skip_line_feed(file);
  // A file that cannot be rewound will do for one reading, so it is refused only for a pattern.
  if (!can_be_rewound(*file)) return !params_.pattern || raise_error(PsError::ioerror);
  if (!params_.pattern && file_fill_if_empty(file)) return true;
  return rewind_source(source_, file);
}

bool shading_data_source::open(const shading_keys& keys) {
  source_ = keys.data_source;
  // Taken once, so that a procedure which changes the matrix does not move later points.
  ctm_ = current_gstate->ctm;
  if (!readable(source_)) return raise_error(PsError::invalidaccess);
  // The numbers of an array stand as they are, so neither bit counts nor Decode are read for it.
  return source_.is_array() || (read_layout(keys) && (!source_.is(PsType::file) || open_file()));
}

// kFileEnd at the end. A procedure may close the file at any time.
bool shading_data_source::next_byte(int& byte) {
  byte = kFileEnd;
  if (!source_.is(PsType::file)) {
    const std::span<const uint8_t> bytes = string_bytes(source_);
    if (position_ < bytes.size()) byte = bytes[position_++];
    return true;
  }
  // A closed file counts as ended, not as an error.
  if (!file_is_live(source_)) return true;
  file_record* file = source_.file;
  byte = file_getc(file);
  return byte != kFileEnd || !(file->flags & kFileIoError) || file->methods->last_error(file);
}

// The byte that shows that there is more is held for the next value.
bool shading_data_source::shading_data_more(bool& more) {
  if (!shading_poll()) return false;
  if (source_.is_array()) return more = position_ < source_.length, true;
  int byte;
  if (!next_byte(byte)) return false;
  more = byte != kFileEnd;
  // This replaces what was held, so a vertex or patch begins at a whole byte: one of 34 bits takes
  // 5 bytes, and the last 6 bits are dropped.
  bits_ = static_cast<uint8_t>(byte);
  bits_held_ = more ? 8 : 0;
  return true;
}

bool shading_data_source::read_bits(int count, uint32_t& value) {
  for (int byte; bits_held_ < count; bits_held_ += 8) {
    if (!next_byte(byte)) return false;
    // The data may end between vertices or patches, but not inside a value.
    if (byte == kFileEnd) return raise_error(PsError::rangecheck);
    bits_ = bits_ << 8 | static_cast<uint8_t>(byte);
  }
  bits_held_ -= count;
  // High bits come first. With 0xAB held and 12 bits wanted, 0xCD is added, the value is 0xABC and
  // 0xD stays for the next. The mask takes off older bits, and is made in 64 bits because a count
  // of 32 would be too far a shift for 32.
  value = static_cast<uint32_t>(bits_ >> bits_held_ & ((uint64_t{1} << count) - 1));
  return true;
}

bool shading_data_source::next_element(ps_object& element) {
  if (position_ == source_.length) return raise_error(PsError::rangecheck);
  element = source_.array[position_++];
  return is_finite_number(element) || raise_error(PsError::typecheck);
}

bool shading_data_source::shading_read_value(int bits, size_t decode_pair, double& value) {
  if (ps_object element = ps_null(); source_.is_array()) {
    return next_element(element) && (value = number_value(element), true);
  }
  uint32_t raw = 0;
  if (!read_bits(bits, raw)) return false;
  const double low = decode_[2 * decode_pair], high = decode_[2 * decode_pair + 1];
  // The largest raw value gives the upper end exactly: with 8 bits and a pair of -1 and 1, 0 gives
  // -1, 51 gives -0.6 and 255 gives 1.
  value = low + raw * (high - low) / static_cast<double>((uint64_t{1} << bits) - 1);
  return true;
}

bool shading_data_source::shading_read_flag(int32_t& flag) {
  if (ps_object element = ps_null(); source_.is_array()) {
    if (!next_element(element)) return false;
    flag = element.integer;
    // A real number is refused, even a whole one. The range is for the caller to check.
    return element.is(PsType::integer) || raise_error(PsError::typecheck);
  }
  uint32_t raw = 0;
  return read_bits(flag_bits_, raw) && (flag = static_cast<int32_t>(raw), true);
}

bool shading_data_source::shading_read_point(ps_point& point) {
  if (!shading_read_value(coordinate_bits_, 0, point.x) ||
      !shading_read_value(coordinate_bits_, 1, point.y)) {
    return false;
  }
  point = transform_point(point, ctm_);
  // The sum is not finite if either part is infinite or not a number, so one test does for both.
  return std::isfinite(point.x + point.y) || raise_error(PsError::undefinedresult);
}

bool shading_data_source::look_up(float index, float* values) const {
  gstate_record& gstate = *current_gstate;
  // So that a whole number which decoding has left a little short counts as meant.
  index += 1.0f / 1024;
  if (!set_color_values(gstate, kShadingColor, &index) ||
      !color_chain_validate(gstate, kShadingColor)) {
    return false;
  }
  const color_chain_head& head = *gstate.colour.heads[kShadingColor];
  color_link* table = head.chain->first.get();
  // Only the first link is run, so it must give just as many values as a vertex holds.
  if (!table || table->outputs != params_.values) return raise_error(PsError::rangecheck);
  color_marks marks;
  return table->convert(head.values(), values, marks);
}

bool shading_data_source::shading_read_color(float* values) {
  for (size_t i = 0; i < values_given(); ++i) {
    double value = 0;
    if (!shading_read_value(component_bits_, 2 + i, value)) return false;
    // A double beyond the range of a float must not be converted as it is; that would be
    // undefined.
    values[i] = static_cast<float>(clip(value, {-FLT_MAX, FLT_MAX}));
  }
  // The index is passed by value, so the colour may be written over it in the same array.
  return params_.color_type != kBaseColor || look_up(values[0], values);
}

bool shading_make_rereadable(ps_object& source) {
  if (!source.is(PsType::file) || !readable(source) || !file_is_live(source) ||
      !source.file->is_input() || can_be_rewound(*source.file)) {
    return true;
  }
  file_skip_line_feed(source.file);
  VmMode mode(source.global());
  const int before = operand_count();
  const bool made =
      push_operand(source) && push_operand(sys_name(sys::ReusableStreamDecode)) && op::filter();
  if (made) source = operand(0);
  // Goes back to the count from before, whether the filter was made or its operands were left
  // behind. The result has been taken off above.
  pop_operands(std::max(operand_count() - before, 0));
  return made;
}

// Null when there is no dictionary or no such key. The functions below take that as nothing to do,
// since it is not a file.
ps_object shading_data_of(const ps_object& dict) {
  const ps_object* source = dict.is(PsType::dict) ? dict_lookup(dict, sys::DataSource) : nullptr;
  return source ? *source : ps_null();
}

// Zero stands for sources that are not files, and nothing for a file that cannot be put back:
// closed, not to be rewound, or without a position.
std::optional<int64_t> shading_data_position(const ps_object& source) {
  if (!source.is(PsType::file)) return 0;
  int64_t position;
  const bool lasts = file_is_live(source) && can_be_rewound(*source.file) &&
                     source.file->methods->position(source.file, &position);
  return lasts ? std::optional(position) : std::nullopt;
}

bool shading_set_data_position(const ps_object& source, int64_t position) {
  return !source.is(PsType::file) ||
         (file_is_live(source) && source.file->methods->set_position(source.file, position)) ||
         raise_error(PsError::ioerror);
}

// Files that can be rewound are left where they are; others are read until no more bytes come.
bool shading_skip_data(const ps_object& source) {
  if (!source.is(PsType::file) || !readable(source) || !file_is_live(source) ||
      !source.file->is_input() || can_be_rewound(*source.file)) {
    return true;
  }
  uint8_t* bytes;
  int32_t count;
  while (file_is_live(source) && file_get_bytes(source.file, INT32_MAX, bytes, count)) {
    if (!shading_poll()) return false;
  }
  return true;
}

}  // namespace rip
