// From CIE XYZ to the device, through a colour rendering dictionary.
#include <algorithm>

#include "core/colour/cie/color_rendering.h"
#include "core/colour/color_settings.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// From the white and black of the source to those of the device.
class Adaptation {
 public:
  // Prepares everything that apply needs and has to come first. All four arrays are filled before
  // the transforms are set, because set_transform reads the white points from them.
  bool set(const rendering_record& rendering, const color_settings& settings,
           const cie_points& source) {
    const cie_points& own = rendering.points;
    const bool white = settings.relative_white, black = settings.relative_black;
    const cie_triple points[kPoints] = {
        white ? source.relative_white : source.white, black ? source.relative_black : source.black,
        white ? own.relative_white : own.white, black ? own.relative_black : own.black};
    // When the chosen points of source and device agree, needed_ stays false and apply leaves the
    // values as they are, without a detour through PQR.
    needed_ = points[kSourceWhite] != points[kWhite] || points[kSourceBlack] != points[kBlack];
    if (!needed_) return true;
    for (int i = 0; i < kPoints; ++i) set_array(i, points[i], rendering.matrix_pqr);
    for (int i = 0; i < 3; ++i) {
      if (!set_transform(i, rendering.transform_pqr[i])) return false;
    }
    return true;
  }

  // Goes to PQR, limits the values there, adapts them and comes back to XYZ. A component with a
  // standard procedure is adapted by scaling_, the others by their entry in transforms_.
  bool apply(const rendering_record& rendering, float* values, int count) const {
    if (!needed_) return true;
    rendering.matrix_pqr.apply(values, count);
    cie_clip(rendering.range_pqr, values, count);
    scaling_.apply(values, count);
    if (!cie_apply(transforms_, values, count)) return false;
    rendering.inverse_pqr.apply(values, count);
    return true;
  }

 private:
  // The order is that of the operands of a TransformPQR procedure, since arrays_ is handed over as
  // it stands. The list of points in `set` has to follow it too.
  enum { kSourceWhite, kSourceBlack, kWhite, kBlack, kPoints };

  // [X Y Z P Q R]
  void set_array(int point, const cie_triple& xyz, const cie_matrix& to_pqr) {
    cie_triple pqr = xyz;
    to_pqr.apply(pqr.data(), 1);
    for (size_t i = 0; i < 3; ++i) {
      numbers_[point][i] = ps_real(xyz[i]);
      numbers_[point][3 + i] = ps_real(pqr[i]);
    }
    // The array refers to numbers_ inside this same object. A copied Adaptation would still point
    // into the first one, so it must stay where it was when `set` ran.
    arrays_[point] = ps_simple(ps_tag(PsType::array, kReadOnly));
    arrays_[point].length = 6;
    arrays_[point].array = numbers_[point];
  }

  bool set_transform(int component, const ps_object& procedure) {
    // Procedures 9, 10 and 11 become 0, 1 and 2, for P, Q and R; no standard procedure gives -10.
    // A zero in the source white would be a divisor below, so then the procedure itself is used.
    int scaled = cie_builtin_procedure(procedure) - kFirstWhiteScaling;
    if (scaled < 0 || scaled > 2 || numbers_[kSourceWhite][3 + scaled].real == 0) {
      return transforms_[component].set(procedure, arrays_);
    }
    // Elements 0, 4 and 8 are the diagonal. If P is 0.9505 in the source white and 0.9642 in the
    // device white, the factor is about 1.0144.
    scaling_.m[size_t(4 * component)] =
        numbers_[kWhite][3 + scaled].real / numbers_[kSourceWhite][3 + scaled].real;
    return true;
  }

  bool needed_ = false;
  ps_object numbers_[kPoints][6];
  ps_object arrays_[kPoints];
  cie_matrix scaling_;  // for the standard procedures
  cie_procedure transforms_[3];
};

class RenderingLink : public color_link {
 public:
  RenderingLink(const Shared<rendering_record>& rendering, SpaceKind to, int outputs)
      : color_link(SpaceKind::cie_xyz, 3, to, outputs), rendering_(rendering) {}

  bool convert(const float* in, float* out, color_marks&) override {
    return convert_block(in, out, 1);
  }

  bool convert_block(const float* in, float* out, int count) override {
    const rendering_record& rendering = *rendering_;
    // Works on a copy, so the caller's input stays unchanged. The buffer sets the limit: `count`
    // may not exceed kColorBlock.
    float values[3 * kColorBlock];
    std::copy_n(in, 3 * count, values);
    if (!adaptation.apply(rendering, values, count)) return false;
    rendering.matrix_lmn.apply(values, count);
    if (!cie_apply(rendering.encode_lmn, values, count)) return false;
    cie_clip(rendering.range_lmn, values, count);
    rendering.matrix_abc.apply(values, count);
    if (!cie_apply(rendering.encode_abc, values, count)) return false;
    cie_clip(rendering.range_abc, values, count);
    // Without a table the ABC values are themselves the device values. With four outputs the last
    // stays 0, and with one only A is used.
    if (rendering.table.entries().empty()) {
      std::fill_n(out, outputs * count, 0.0f);
      int given = std::min(outputs, 3);
      for (int i = 0; i < count; ++i) std::copy_n(values + 3 * i, given, out + i * outputs);
    } else {
      // The entries are scaled so that 255 stands for 1, before the procedures of the separate
      // outputs run.
      rendering.table.look_up(values, out, count, 1.0f / 255);
      if (!cie_apply({rendering.table_procedures.get(), size_t(outputs)}, out, count)) return false;
    }
    std::transform(out, out + outputs * count, out, unit_value);
    return true;
  }

  Adaptation adaptation;

 private:
  // Each conversion reads its matrices, ranges and table from the record, so the link holds a
  // reference of its own.
  const Shared<rendering_record> rendering_;
};

}  // namespace

color_link_ptr crd_link_create(const Shared<rendering_record>& record,
                               const color_settings& settings, const cie_points& source, bool gray,
                               ps_object& output_space) {
  if (!record) return raise_error(PsError::undefined), nullptr;
  const rendering_record& rendering = *record;
  // A dictionary that names no output space leaves the choice open: a request for gray then gives
  // DeviceGray with one output. A space that it does name is kept, whatever `gray` says.
  const bool open = rendering.output_space.is(PsType::null);
  SpaceKind to = open && gray ? SpaceKind::device_gray : rendering.output_kind;
  output_space = open ? color_space_object(to) : rendering.output_space;
  std::unique_ptr<RenderingLink> link(
      new RenderingLink(record, to, open && gray ? 1 : rendering.outputs));
  if (!link || !link->adaptation.set(rendering, settings, source)) return nullptr;
  return link;
}

}  // namespace rip
