// CIETableABC and CIETableABCD: the form that ICC profiles with lookup tables are converted to.
#include <algorithm>
#include <bit>
#include <cmath>

#include "core/colour/cie/cie_dictionary.h"
#include "core/colour/cie/cie_space.h"
#include "core/colour/cie/grid_table.h"
#include "core/colour/functions/function_types.h"
#include "core/devices/files/file_record.h"
#include "core/graphics/protected_call.h"
#include "core/interp/access.h"
#include "core/interp/syntax/binary_data.h"

namespace rip {
namespace {

// Converts colours through input curves, a grid table and output curves to the space that the
// table's values are in. TableSpace::read checks the dictionary and keeps its numbers, but the
// table stays in its file until the first `convert`, which calls load. There NumberReader decodes
// the file and fill_table stores each number as its share of the output range. A space without a
// table passes its components straight to the output side.
constexpr float kTableTop = 32768;  // the entry for the upper end of a range

// Samples at equal distances. Without any it does nothing.
class Curve {
 public:
  bool read(const ps_object& array) {
    if (!array.is_array()) return raise_error(PsError::typecheck);
    if (!readable(array)) return raise_error(PsError::invalidaccess);
    last_ = array.length - 1;
    // An empty array is allowed and leaves last_ at -1, which makes `apply` do nothing.
    if (last_ < 0) return true;
    samples_ = pool_array<float>(mm_pool_color, array.length);
    return samples_ && array_to_floats(array, {samples_.get(), array.length});
  }

  // Changes one component of interleaved colours, `stride` apart. With five samples, a value 0.6
  // of the way through the domain has place 2.4, and the result lies 0.4 of the way from sample 2
  // to sample 3. At the upper end there is no next sample, so the last one serves twice.
  void apply(cie_range domain, float* values, int stride, int count) const {
    for (int c = 0; last_ >= 0 && c < count * stride; c += stride) {
      float place = unit_value(domain.share_of(values[c])) * float(last_);
      auto i = static_cast<int>(place);
      float low = samples_[i], high = samples_[std::min(i + 1, last_)];
      values[c] = low + (place - float(i)) * (high - low);
    }
  }

 private:
  int last_ = -1;
  PoolArray<float> samples_;
};

// The numbers of a homogeneous number array, however many its header claims: that has 16 bits.
class NumberReader {
 public:
  explicit NumberReader(file_record* file) : file_(file) {}

  bool find_array() {
    constexpr int kArrayToken = 149, kLastRepresentation = 177, kLowByteFirst = 128;
    int byte;
    // Skips whatever comes before the token, so text ahead of the array does no harm. Reaching the
    // end of the file without it is a typecheck.
    while ((byte = file_getc(file_)) != kArrayToken) {
      if (byte < 0) return fail(PsError::typecheck);
    }
    representation_ = file_getc(file_);
    if (representation_ < 0 || representation_ > kLastRepresentation) {
      return fail(PsError::rangecheck);
    }
    // Adding 128 to a representation means low byte first: 176 is 48 in that order. The flag has
    // to be taken before the remainder is.
    big_endian_ = representation_ < kLowByteFirst;
    representation_ %= kLowByteFirst;
    uint8_t count[2];
    // The count is read only to step over it. How many numbers are wanted follows from the size of
    // the grid.
    return read_bytes(file_, count, 2) || fail(PsError::rangecheck);
  }

  bool next(float& value) {
    const bool real = representation_ == 48 || representation_ == 49;
    const bool narrow = !real && representation_ >= 32;
    uint8_t bytes[4];
    if (!read_bytes(file_, bytes, narrow ? 2 : 4)) return fail(PsError::rangecheck);
    // A 16-bit number has representation - 32 binary places. With 47 these are 15, so 0x4000 is
    // 16384 / 32768 = 0.5. The 32-bit integers below have as many places as the representation
    // says.
    if (narrow) {
      value = std::ldexp(float(int16_t(load_u16(bytes, big_endian_))), 32 - representation_);
    } else if (real) {
      value = std::bit_cast<float>(load_u32(bytes, big_endian_));
    } else {
      value = std::ldexp(float(int32_t(load_u32(bytes, big_endian_))), -representation_);
    }
    return true;
  }

 private:
  bool fail(PsError at_the_end) {
    // A fault of the file itself is reported in preference to the error for running out of data.
    return file_->flags & kFileIoError ? file_->methods->last_error(file_)
                                       : raise_error(at_the_end);
  }

  file_record* file_;
  int representation_ = 0;
  bool big_endian_ = true;
};

class TableSpace : public cie_space {
 public:
  explicit TableSpace(int inputs) : cie_space(inputs) {}

  bool read(const ps_object& space) override;
  bool convert(const float* in, float* out, int count) override;
  // Tells the store of records whether it may drop this one while nobody uses it. Before loading
  // nothing would be lost; afterwards the table must be obtainable again from a live file that can
  // go back to its start.
  bool can_be_read_again() const override {
    return !loaded_ || (file_is_live(file_) && file_is_seekable(file_.file));
  }

 private:
  bool read_input_side(const cie_dictionary& dict);
  bool read_grid(const cie_dictionary& dict);
  bool read_curves(const cie_dictionary& dict, sys::Number key, Curve* curves, int count);
  bool load();
  bool fill_table(file_record* file);
  std::span<cie_range> table_ranges() const { return {range_table_.get(), size_t(outputs)}; }

  bool has_matrix_ = false;
  cie_matrix matrix_;
  Curve input_curves_[4];
  cie_range range_mid_[4];
  ps_object file_ = ps_null();  // null without a table
  int32_t start_ = 0;           // where to look for the table, in a file that has several
  bool loading_ = false, loaded_ = false;
  grid_table table_;
  PoolArray<cie_range> range_table_;
  PoolArray<Curve> output_curves_;
};

bool TableSpace::read(const ps_object& space) {
  cie_dictionary dict(space.array[1], *this, PsError::typecheck);
  if (!color_space_lookup(space.array[2], to, outputs) || !dict.check()) return false;
  if (!dict.find(sys::Table) && !dict.find(sys::TransferInput) && !dict.find(sys::TransferOutput)) {
    return raise_error(PsError::undefined);
  }
  // Without a table, output j is simply component j, so there can't be more outputs than inputs.
  if (to == SpaceKind::pattern || (!dict.find(sys::Table) && outputs > inputs)) {
    return raise_error(PsError::rangecheck);
  }
  range_table_ = pool_array<cie_range>(mm_pool_color, size_t(outputs));
  output_curves_ = pool_array<Curve>(mm_pool_color, size_t(outputs));
  return range_table_ && output_curves_ && read_input_side(dict) && read_grid(dict) &&
         dict.ranges(sys::RangeTable, table_ranges()) &&
         read_curves(dict, sys::TransferOutput, output_curves_.get(), outputs);
}

bool TableSpace::read_input_side(const cie_dictionary& dict) {
  const bool four = inputs == 4;
  const auto n = size_t(inputs);
  has_matrix_ = dict.find(sys::MatrixABC);
  // Keys of the other of the two families are refused and not ignored; with four inputs that
  // includes the matrix.
  bool foreign = four ? dict.find(sys::RangeABC) || dict.find(sys::RangeEFG) || has_matrix_
                      : dict.find(sys::RangeABCD) || dict.find(sys::RangeEFGH);
  if (foreign) return raise_error(PsError::typecheck);
  cie_matrix rows;
  if (!dict.ranges(four ? sys::RangeABCD : sys::RangeABC, {ranges, n}) ||
      !dict.ranges(four ? sys::RangeEFGH : sys::RangeEFG, {range_mid_, n}) ||
      !cie_ranges_check(input_ranges()) || !cie_ranges_check({range_mid_, n}) ||
      !dict.numbers(sys::MatrixABC, rows.m)) {
    return false;
  }
  // Written by rows as in a profile, unlike those of the other families.
  for (size_t i = 0; i < 9; ++i) matrix_.m[i] = rows.m[i % 3 * 3 + i / 3];
  return read_curves(dict, sys::TransferInput, input_curves_, inputs);
}

bool TableSpace::read_curves(const cie_dictionary& dict, sys::Number key, Curve* curves,
                             int count) {
  const ps_object* array;
  if (!dict.array(key, array)) return false;
  if (array && array->length != count) return raise_error(PsError::typecheck);
  for (int i = 0; array && i < count; ++i) {
    if (!curves[i].read(array->array[i])) return false;
  }
  return true;
}

bool TableSpace::read_grid(const cie_dictionary& dict) {
  const ps_object *numbers, *file = dict.find(sys::Table);
  int32_t room[4];
  std::span<int32_t> sizes = {room, size_t(inputs)};
  // The sizes are required only along with a table. Without one they are still checked if given,
  // and then left unused.
  if (!dict.array(sys::TableSize, numbers, file ? kRequired : kOptional)) return false;
  if (!numbers) return true;
  if (numbers->length != inputs) return raise_error(PsError::typecheck);
  if (!read_grid_sizes(numbers->array, sizes)) return false;
  // Interpolation needs two points along every axis.
  if (std::ranges::min(sizes) < 2) return raise_error(PsError::rangecheck);
  if (!file) return true;
  if (!file->is(PsType::file)) return raise_error(PsError::typecheck);
  if (!file_is_live(*file) || !file->file->is_input()) return raise_error(PsError::ioerror);
  file_ = *file;
  // Ties the record to the save level of the file, so a restore that takes the file away also
  // drops the record from the store.
  refer_to(file_);
  const ps_object* start = dict.find(sys::Start);
  if (start && start->is(PsType::integer)) start_ = std::max(start->integer, 0);
  // Only the shape is set here. The entries get their memory in fill_table.
  return table_.set_grid(sizes, range_mid_, outputs);
}

bool TableSpace::fill_table(file_record* file) {
  NumberReader reader(file);
  if (!reader.find_array() || !table_.allocate()) return false;
  size_t output = 0;
  for (uint16_t& entry : table_.entries()) {
    float value = 0;
    if (!reader.next(value)) return false;
    // The low end of the range becomes 0 and the high end 32768, which still fits 16 bits. In a
    // range of 0 to 100, the number 25 is stored as 8192; `convert` gets 0.25 back from the
    // look-up and 25 from the range.
    entry = static_cast<uint16_t>(unit_value(range_table_[output].share_of(value)) * kTableTop);
    // The outputs of one grid point stand side by side, so the range changes with every number.
    if (++output == size_t(outputs)) output = 0;
  }
  return true;
}

bool TableSpace::load() {
  // A file may have a procedure for its source, and that may ask for a colour.
  if (loading_ || !file_is_live(file_)) return raise_error(PsError::ioerror);
  file_record* file = file_.file;
  // A file that can't be repositioned is read from where it stands, and start_ has no effect on
  // it.
  if (file_is_seekable(file)) {
    if (!rewind_source(file_, file)) return false;
    if (start_ && !file->methods->set_position(file, start_)) return raise_error(PsError::ioerror);
  }
  loading_ = true;
  ProtectedState state(0, 0);
  loaded_ = state.leave(state.ready() && fill_table(file));
  loading_ = false;
  // A table that was filled only in part is given up. As loaded_ stays false, the next `convert`
  // tries again.
  if (!loaded_) table_.release();
  return loaded_;
}

bool TableSpace::convert(const float* in, float* out, int count) {
  static constexpr cie_range kUnits[3];
  const bool has_table = file_.is(PsType::file);
  if (has_table && !loaded_ && !load()) return false;
  float values[4 * kColorBlock];
  std::copy_n(in, inputs * count, values);
  cie_clip(input_ranges(), values, count);
  if (has_matrix_) {
    matrix_.apply(values, count);
    cie_clip(kUnits, values, count);
  }
  for (int i = 0; i < inputs; ++i) {
    // The matrix leaves values between 0 and 1, so the curves then span that domain. Without it
    // they span the component's own range.
    input_curves_[i].apply(has_matrix_ ? cie_range{} : ranges[i], values + i, inputs, count);
  }
  cie_clip({range_mid_, size_t(inputs)}, values, count);
  if (has_table) table_.look_up(values, out, count, 1 / kTableTop);
  for (int j = 0; j < outputs; ++j) {
    const cie_range range = range_table_[j];
    for (int c = 0; c < count; ++c) {
      float& value = out[c * outputs + j];
      // Table results are shares of the range and are spread over it here. Without a table the
      // value is already in its own units and is just limited.
      value = range.clip(has_table ? range.low + value * (range.high - range.low)
                                   : values[c * inputs + j]);
    }
    // Has to follow the clipping, because the samples of the curve are spread over this same
    // range.
    output_curves_[j].apply(range, out + j, outputs, count);
  }
  limit_to_space(to, out, outputs * count);
  return true;
}

}  // namespace

cie_space* table_space_create(SpaceKind kind) {
  return new TableSpace(kind == SpaceKind::cie_table_abc ? 3 : 4);
}

}  // namespace rip
