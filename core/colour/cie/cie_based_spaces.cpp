// CIEBasedA, CIEBasedABC, CIEBasedDEF and CIEBasedDEFG.
#include <algorithm>

#include "core/colour/cie/cie_dictionary.h"
#include "core/colour/cie/cie_space.h"
#include "core/colour/cie/grid_table.h"

namespace rip {
namespace {

// From A, B and C to XYZ: the way that all four families end with.
struct AbcStages {
  cie_range range_abc[3], range_lmn[3];
  cie_procedure decode_abc[3], decode_lmn[3];
  cie_matrix matrix_abc, matrix_lmn;

  bool read_abc(const cie_dictionary& dict, cie_points& points) {
    return dict.ranges(sys::RangeABC, range_abc) && dict.procedures(sys::DecodeABC, decode_abc) &&
           dict.numbers(sys::MatrixABC, matrix_abc.m) && read_lmn(dict, points);
  }
  bool read_lmn(const cie_dictionary& dict, cie_points& points) {
    if (!dict.ranges(sys::RangeLMN, range_lmn) || !dict.procedures(sys::DecodeLMN, decode_lmn) ||
        !dict.numbers(sys::MatrixLMN, matrix_lmn.m) || !dict.source_points(points)) {
      return false;
    }
    // Programs that write XYZ directly leave its range out, and mean all up to the white.
    if (!dict.find(sys::RangeLMN) && !dict.find(sys::DecodeLMN) && !dict.find(sys::MatrixLMN)) {
      // Has to follow source_points, which supplies the white. Limits are raised, never lowered:
      // with highs of 1 and a white of 0.95, 1, 1.09 just the third changes, to 1.09. Otherwise
      // to_xyz would cut that component off at 1, below the white itself.
      for (size_t i = 0; i < 3; ++i)
        range_lmn[i].high = std::max(range_lmn[i].high, points.white[i]);
    }
    return true;
  }

  // Works in place on count triples. Each clip comes before its decoding, so the procedures get
  // values within their declared range; the final XYZ is not clipped. On false the values are left
  // partly converted.
  bool to_xyz(float* values, int count) const {
    cie_clip(range_abc, values, count);
    if (!cie_apply(decode_abc, values, count)) return false;
    matrix_abc.apply(values, count);
    cie_clip(range_lmn, values, count);
    if (!cie_apply(decode_lmn, values, count)) return false;
    matrix_lmn.apply(values, count);
    return true;
  }
};

class BasedOnA : public cie_space {
 public:
  BasedOnA() : cie_space(1) {}

  bool read(const ps_object& space) override {
    cie_dictionary dict(space.array[1], *this);
    // convert passes A as the triple A, 0, 0, so the first three entries alone decide what reaches
    // L, M and N. Ones make all three equal to A when there is no MatrixA.
    stages_.matrix_abc.m = {1, 1, 1};
    if (!dict.check() || !dict.ranges(sys::RangeA, {ranges, 1})) return false;
    // to_xyz clips by range_abc and not by ranges, so the range of A has to be in both.
    stages_.range_abc[0] = ranges[0];
    const ps_object* decode = dict.find(sys::DecodeA);
    // DecodeA is one procedure and not an array of three, hence the separate lookup; it goes to
    // the slot where convert puts A.
    return (!decode || dict.procedure(*decode, stages_.decode_abc[0])) &&
           dict.numbers(sys::MatrixA, {stages_.matrix_abc.m.data(), 3}) &&
           stages_.read_lmn(dict, points);
  }

  bool convert(const float* in, float* out, int count) override {
    // The two unused components must be 0 before A is put into every third place. As out is
    // cleared first, it must not overlap in.
    std::fill_n(out, 3 * count, 0.0f);
    for (int i = 0; i < count; ++i) out[3 * i] = in[i];
    return stages_.to_xyz(out, count);
  }

 private:
  AbcStages stages_;
};

class BasedOnAbc : public cie_space {
 public:
  BasedOnAbc() : cie_space(3) {}

  bool read(const ps_object& space) override {
    cie_dictionary dict(space.array[1], *this);
    if (!dict.check() || !stages_.read_abc(dict, points)) return false;
    // The stages keep the ranges they clip by; the base class needs its own copy for input_ranges.
    std::ranges::copy(stages_.range_abc, ranges);
    // The way in which calibrated RGB is written.
    plain_ = std::ranges::none_of(stages_.decode_abc, &cie_procedure::given) &&
             dict.find(sys::MatrixLMN);
    return true;
  }

  bool convert(const float* in, float* out, int count) override {
    std::copy_n(in, 3 * count, out);
    return stages_.to_xyz(out, count);
  }

 private:
  AbcStages stages_;
};

// DEF and DEFG.
class BasedOnTable : public cie_space {
 public:
  explicit BasedOnTable(int inputs) : cie_space(inputs) {}

  bool read(const ps_object& space) override {
    cie_dictionary dict(space.array[1], *this);
    const bool four = inputs == 4;
    const auto n = size_t(inputs);
    const ps_object* table;
    // The order matters: read_table hands range_hij_ to the grid, so the HIJ or HIJK ranges must
    // be read before it.
    return dict.check() && dict.ranges(four ? sys::RangeDEFG : sys::RangeDEF, {ranges, n}) &&
           dict.procedures(four ? sys::DecodeDEFG : sys::DecodeDEF, {decode_, n}) &&
           dict.ranges(four ? sys::RangeHIJK : sys::RangeHIJ, {range_hij_, n}) &&
           dict.array(sys::Table, table, kRequired) && read_table(*table) &&
           stages_.read_abc(dict, points);
  }

  bool convert(const float* in, float* out, int count) override {
    const auto n = size_t(inputs);
    // Sized for kColorBlock colours of four components, so a caller must pass no more than that
    // many at once.
    float values[4 * kColorBlock];
    std::copy_n(in, inputs * count, values);
    cie_clip(input_ranges(), values, count);
    if (!cie_apply({decode_, n}, values, count)) return false;
    cie_clip({range_hij_, n}, values, count);
    // A table whose first size is 0 is never filled. The first three decoded components then serve
    // directly as A, B and C, and a fourth is dropped.
    if (table_.entries().empty()) {
      for (int i = 0; i < count; ++i) std::copy_n(values + i * inputs, 3, out + 3 * i);
    } else {
      // The factor brings table bytes to 0 to 1, which spread_over_abc relies on: 255 becomes 1,
      // the high end of a range.
      table_.look_up(values, out, count, 1.0f / 255);
      spread_over_abc(out, count);
    }
    return stages_.to_xyz(out, count);
  }

 private:
  bool read_table(const ps_object& table) {
    // The table holds one size for each input and then the array of strings: four elements for
    // DEF, five for DEFG.
    if (table.length != inputs + 1) return raise_error(PsError::rangecheck);
    int32_t numbers[4];
    std::span<int32_t> sizes = {numbers, size_t(inputs)};
    const ps_object& strings = table.array[inputs];
    if (!read_grid_sizes(table.array, sizes)) return false;
    if (!strings.is_array()) return raise_error(PsError::typecheck);
    if (strings.length != sizes[0]) return raise_error(PsError::rangecheck);
    // Returning here leaves the table empty for convert to notice, and keeps the next line from
    // looking at the first element of an empty array.
    if (sizes[0] == 0) return true;
    // With three inputs the strings may stand directly in the outer array, at depth 1, or one
    // array further down; the first element decides. Four inputs always take depth 2.
    bool flat = inputs == 3 && !strings.array[0].is_array();
    return table_.set_grid(sizes, range_hij_, 3) && table_.read_strings(strings, flat ? 1 : 2);
  }

  // Stretches 0 to 1 over the range of each component, in place: for a range of -1 to 1, 0.75
  // becomes -1 + 2 * 0.75 = 0.5.
  void spread_over_abc(float* values, int count) const {
    for (int j = 0; j < 3; ++j) {
      const auto [low, high] = stages_.range_abc[j];
      for (int i = j; i < 3 * count; i += 3) values[i] = low + (high - low) * values[i];
    }
  }

  cie_procedure decode_[4];
  cie_range range_hij_[4];
  grid_table table_;
  AbcStages stages_;
};

}  // namespace

// The caller gets a new, unread space. A kind that is none of the three tested is taken as the one
// with four inputs.
cie_space* cie_based_space_create(SpaceKind kind) {
  if (kind == SpaceKind::cie_based_a) return new BasedOnA;
  if (kind == SpaceKind::cie_based_abc) return new BasedOnAbc;
  return new BasedOnTable(kind == SpaceKind::cie_based_def ? 3 : 4);
}

}  // namespace rip
