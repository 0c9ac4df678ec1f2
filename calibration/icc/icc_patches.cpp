// Patches as if they had been printed and measured, taken from the nodes of a profile's table.
#include <algorithm>

#include "calibration/icc/icc_conversions.h"
#include "calibration/services.h"

namespace rip {
namespace {

// Undoes the Lab formula. The straight line takes over from the cube at f = 6/29, where both give
// about 0.008856; for Y that is L = 8, as 8 / 903.3 is the same number. Y is not multiplied by
// white[1], so the white must have a Y of 1, which settle_illuminant() ensures for the illuminant
// passed here.
XyzColor xyz_of_lab(const XyzColor& lab, const XyzColor& white) {
  auto cube = [](double f) {
    return f > 6.0 / 29 ? f * f * f : (29 * f - 4) * 0.00885641679036 * 0.5;
  };
  const double fy = (lab[0] + 16) / 116;
  XyzColor xyz = {white[0] * cube(fy + lab[1] / 500), lab[0] <= 8 ? lab[0] / 903.3 : fy * fy * fy,
                  white[2] * cube(fy - lab[2] / 200)};
  // A table can hold Lab values that no surface has: L = 100 with a = 127 would give an X of 1.254
  // cubed, nearly twice the white's.
  for (size_t i = 0; i < 3; ++i) xyz[i] = std::clamp(xyz[i], 0.0, white[i]);
  return xyz;
}

XyzColor look_of_node(const IccProfile& profile, const IccLut& lut, size_t node) {
  const IccSignature space = profile.header.connection_space;
  XyzColor color;
  for (size_t i = 0; i < 3; ++i) {
    color[i] = icc_pcs_encoding(space, i, lut.maximum()).decoded(lut.node_value(node, i));
  }
  if (space == "Lab "_icc) color = xyz_of_lab(color, profile.illuminant);
  // Moves the white from the illuminant to the medium: a node that decodes to the illuminant comes
  // out as exactly the media white.
  for (size_t i = 0; i < 3; ++i) color[i] *= profile.media_white[i] / profile.illuminant[i];
  return color;
}

struct Sample {
  size_t node;
  double value;  // what the device is given to reach it
};

// Spread over the whole grid; where that does not come out even, the first gaps are one wider.
std::vector<Sample> samples_along(const IccProfile& profile, const IccLut& lut, size_t input,
                                  size_t count) {
  const IccCurve& curve = lut.input_curves[input];
  const bool rises = (curve.front() < curve.back()) != (profile.header.data_space == "GRAY"_icc);
  const auto last = size_t(lut.grid_points - 1);
  // `count` must be at least 2, as there are count - 1 gaps. With 17 grid points and 15 samples,
  // step is 1 and wider is 2: a rising curve takes nodes 0, 2, 4, 5 and so on to 16, a falling one
  // 0, 1 and so on to 12, 14, 16. Both run upwards; only the end with the wide gaps changes.
  const size_t step = last / (count - 1), wider = last % (count - 1);
  std::vector<Sample> samples;
  for (size_t i = 0; i < count; ++i) {
    const size_t j = rises ? i : count - 1 - i, spread = j * step + std::min(j, wider);
    const size_t node = rises ? spread : last - spread;
    // The node's place on the scale of the curve's output, taken back through the curve. With a
    // maximum of 65535 and 17 grid points, node 8 lies at 32767.5.
    const double value =
        icc_curve_invert(curve, double(lut.maximum()) / double(last) * double(node));
    // The profile that is made of an RGB device speaks of cyan, magenta and yellow.
    samples.push_back({node, profile.header.data_space == "RGB "_icc ? 1 - value : value});
  }
  return samples;
}

// The lightest corner, and the one across from it.
void find_white_and_black(size_t inputs, size_t count, calprofile& made) {
  size_t white = 0;
  for (unsigned corner = 0; corner < 1u << inputs; ++corner) {
    size_t index = 0;
    // Builds the index as icc_sample_patches() does, the first input being the highest digit in
    // base `count`; each bit of `corner` picks the first or last place on one axis.
    for (size_t i = 0; i < inputs; ++i) index = index * count + (corner >> i & 1) * (count - 1);
    if (made.patches[index].xyz[1] > made.patches[white].xyz[1]) white = index;
  }
  made.white_patch = int32_t(white);
  // Subtracting from the last index turns every digit d into count - 1 - d, which is the opposite
  // corner. With 9 samples and 4 inputs, white 0 gives black 6560.
  made.black_patch = int32_t(made.patches.size() - 1 - white);
}

}  // namespace

void icc_sample_patches(const IccProfile& profile, const IccLut& lut, bool reduce,
                        calprofile& made) {
  constexpr size_t kPatchesAPoll = 1024;
  // Bounds the number of patches: 9 to the fourth is 6561, 15 to the fourth 50625, 26 cubed 17576.
  // More than 26 would also run out of letters for the names below.
  const size_t inputs = lut.inputs(), most = reduce ? 9 : (inputs == 4 ? 15 : 26);
  const size_t count = std::min(size_t(lut.grid_points), most);
  std::vector<std::vector<Sample>> axes;
  size_t total = 1;
  for (size_t i = 0; i < inputs; ++i, total *= count) {
    axes.push_back(samples_along(profile, lut, i, count));
  }
  made.patches.resize(total);
  made.color_values.reserve(total * inputs);
  for (size_t index = 0; index < total; ++index) {
    if (index % kPatchesAPoll == 0 && calibration_services.poll) calibration_services.poll();
    std::string name;
    size_t node = 0;
    for (size_t i = 0, weight = total / count; i < inputs; ++i, weight /= count) {
      // The digit of `index` for this input, the last input changing fastest. With 9 samples and 3
      // inputs, index 100 has places 1, 2, 1 and the name 1C1; switching between numbers and
      // letters keeps places of two digits readable.
      const size_t place = index / weight % count;
      name += i % 2 ? std::string(1, char('A' + place)) : std::to_string(place);
      // Counts in the table's full grid, not in `count`, since the samples may skip nodes.
      node = node * size_t(lut.grid_points) + axes[i][place].node;
      made.color_values.push_back(axes[i][place].value);
    }
    made.patches[index].set_name(name);
    made.patches[index].xyz = look_of_node(profile, lut, node);
  }
  // Compares measured values, so it can only run once all patches are filled.
  find_white_and_black(inputs, count, made);
  made.relative_white = profile.media_white;
}

}  // namespace rip
