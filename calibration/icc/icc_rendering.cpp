// A profile as a colour rendering dictionary for one intent. The file leaves it on the stack.
#include <algorithm>
#include <cmath>

#include "calibration/icc/icc_conversions.h"
#include "calibration/icc/icc_resource_text.h"

namespace rip {
namespace {

// Writes a PostScript colour rendering dictionary, type 1, for one profile and intent.
// icc_rendering_text picks the route: a source with a lookup table gets a RenderTable, and one
// with tone curves gets an inverse matrix and inverted curves. Both routes add their entries to
// one IccText between begin_dictionary, which opens the dictionary and defines a helper procedure,
// and the closing lines, which undefine it. The pieces must be written in that order, as the
// curves name the helper. If either route fails, the text built so far is dropped and the caller's
// string stays as it was.
constexpr int32_t kRenderingIdentity = 3;
constexpr size_t kTableEntriesALine = 32, kLongestString = 65535;

// Each TransformPQR procedure finds the two white and two black points on the stack below its
// value. It divides by the source white, multiplies by the destination white, and then drops the
// four arrays so that only the result is left.
void begin_dictionary(IccText& out, const IccProfile& profile, size_t intent, const char* helper) {
  const IccDate& date = profile.header.date;
  const XyzColor &light = profile.illuminant, &paper = profile.media_white;
  out.icc_write_header_comments(profile, icc_intent_flag(intent));
  out.icc_write_profile_comments(profile);
  out.put("/%s 1183615869 internaldict /%s get def\n<<\n  /ColorRenderingType 1\n", helper, helper);
  out.put("  /CreationDate (%4d%02d%02d%02d%02d%02dZ0000)\n", date[0], date[1], date[2], date[3],
          date[4], date[5]);
  // The intent ends the XUID, so the dictionaries of one profile differ even when they are made
  // within the same second.
  out.put("  /XUID [%s %d]\n", icc_identity(profile, kRenderingIdentity), int32_t(intent));
  // Bradford, as profiles are made for: scaled by X, Y and Z the blue of sRGB would turn violet.
  out.text +=
      "  /MatrixPQR [0.895100 -0.750200 0.038900\n"
      "              0.266400 1.713500 -0.068500\n"
      "              -0.161400 0.036700 1.029600]\n"
      "  /RangePQR [-10.000000 10.000000 -10.000000 10.000000 -10.000000 10.000000]\n"
      "  /TransformPQR [{4 index 3 get div 2 index 3 get mul 4 {exch pop} repeat} bind\n"
      "                 {4 index 4 get div 2 index 4 get mul 4 {exch pop} repeat} bind\n"
      "                 {4 index 5 get div 2 index 5 get mul 4 {exch pop} repeat} bind]\n";
  // The interpreter does these divisions as it reads the array. They take the media white to the
  // illuminant: 0.9 over 0.8 scales by 1.125, and equal whites give the identity.
  out.put(
      "  /MatrixLMN [%f %f div 0.000000 0.000000\n"
      "              0.000000 %f %f div 0.000000\n"
      "              0.000000 0.000000 %f %f div]\n",
      light[0], paper[0], light[1], paper[1], light[2], paper[2]);
  out.text += "  /RangeLMN [-100.000 100.000 -100.000 100.000 -100.000 100.000]\n";
}

void put_points(IccText& out, const IccProfile& profile) {
  out.text += "  /BlackPoint [0.000000 0.000000 0.000000]\n";
  out.put_xyz("  /WhitePoint [ %f %f %f ]\n", profile.illuminant);
  out.put_xyz("  /RelativeWhitePoint [%f %f %f]\n", profile.media_white);
}

// ---------------------------------------------------------------- tone curves

std::optional<IccMatrix> inverse_of(const IccMatrix& m) {
  constexpr double kFlat = 1e-12;
  // Rows and columns wrap round modulo 3, which brings the sign of each cofactor with it; no
  // separate change of sign is needed.
  auto cofactor = [&](size_t row, size_t column) {
    const XyzColor &next = m[(row + 1) % 3], &last = m[(row + 2) % 3];
    return next[(column + 1) % 3] * last[(column + 2) % 3] -
           next[(column + 2) % 3] * last[(column + 1) % 3];
  };
  const double determinant =
      m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
  if (std::abs(determinant) < kFlat) return {};
  IccMatrix inverse;
  // Row and column are swapped in the call because the inverse is the transposed cofactors over
  // the determinant.
  for (size_t i = 0; i < 9; ++i) inverse[i / 3][i % 3] = cofactor(i % 3, i / 3) / determinant;
  return inverse;
}

// False for a curve that never rises.
bool put_inverted_curve(IccText& out, const IccCurve& curve) {
  if (curve.size() <= 1) {
    // Colours that the device can't show are below 0 here, and those have no roots. Above 1 there
    // is only the danger of overflow.
    const bool has_gamma = !curve.empty() && curve[0] != 0;
    // The exponent is the inverse of the gamma: an entry of 512 is gamma 2 and gives 1/2. An empty
    // curve or a gamma of 0 passes values through.
    out.put(has_gamma ? "    { dup 0 lt {pop 0} if dup 1 gt {pop 1} if 1.0 %f div exp } bind\n"
                      : "    { } bind\n",
            has_gamma ? curve[0] / 256.0 : 0);
    return true;
  }
  // Below any entry, so that the first sample is written even if it is 0.
  int32_t highest = -1;
  out.text += "    { {";
  for (size_t j = 0; j < curve.size(); ++j) {
    if (j > 0 && j % kTableEntriesALine == 0) out.text += "\n      ";
    // Pairs are output first, then input, and the outputs must rise to be searched. Flat stretches
    // and dips are skipped: 0, 0, 65535 leaves the pairs 0 0 and 1 1.
    if (curve[j] <= highest) continue;
    highest = curve[j];
    out.put(" %f %f", highest / 65535.0, double(j) / double(curve.size() - 1));
  }
  // The double slash puts the helper's value in place while the text is read, so the procedure
  // still works after its name is undefined.
  out.text += "} //abcop} bind\n";
  return highest > curve[0];
}

bool put_tone_rendering(IccText& out, const IccProfile& profile, const IccToneCurves& tones) {
  const double gray = 1 / profile.illuminant[1];
  // For gray only the middle row counts, so A, B and C each become Y over the illuminant's Y.
  // Otherwise the colorants, one to a row, take RGB to XYZ, and their inverse leads back.
  const std::optional<IccMatrix> matrix = tones.curves.size() == 1
                                              ? IccMatrix{{{}, {gray, gray, gray}, {}}}
                                              : inverse_of(tones.colorants);
  if (!matrix) return false;
  out.put_matrix_abc(2, *matrix);
  out.text += "  /EncodeABC [\n";
  for (size_t i = 0; i < 3; ++i) {
    if (!put_inverted_curve(out, tones.curves[i % tones.curves.size()])) return false;
  }
  out.text += "  ]\n";
  put_points(out, profile);
  return true;
}

// ---------------------------------------------------------------- tables

void put_way_to_lab(IccText& out, const IccProfile& profile) {
  constexpr const char* kRoot = "le {7.787 mul 16 116 div add} {1 3 div exp} ifelse } bind";
  out.put("  /EncodeLMN [{ %f div dup 0.008856 %s\n", profile.illuminant[0], kRoot);
  // 6/29 cubed is the 0.008856 of the other two lines. Y isn't divided by its white, so this
  // counts on an illuminant with a Y of 1.
  out.put("              { dup 6 29 div dup dup mul mul %s\n", kRoot);
  out.put("              { %f div dup 0.008856 %s]\n", profile.illuminant[2], kRoot);
  // A becomes the root of Y, B is a and C is b. White, with three roots of 1, gives 1, 0, 0; the
  // 116 and 16 that make L of A follow in EncodeABC.
  out.text +=
      "  /MatrixABC [0.000000 500.000000 0.000000  1.000000 -500.000000 200.000000  "
      "0.000000 0.000000 -200.000000]\n";
}

void put_input_curves(IccText& out, const IccProfile& profile, const IccLut& lut) {
  const bool is_lab = profile.header.connection_space == "Lab "_icc;
  const XyzColor factors = icc_probe_crd_factors(profile, lut);
  const double maximum = lut.maximum();
  out.text += "  /EncodeABC [\n";
  for (size_t i = 0; i < 3; ++i) {
    const IccEncoding encoding =
        icc_pcs_encoding(profile.header.connection_space, i, lut.maximum());
    out.text += is_lab && i == 0 ? "    {116 mul 16 sub " : "    { ";
    // Undoes IccEncoding::decoded and leaves a fraction of the table's maximum, times the probe's
    // factor. For L of 100 in a 16-bit table with factor 1, that is 100 / 100.39, or 65280/65535.
    out.put(" %f sub %f div {", encoding.offset,
            maximum / encoding.divisor * encoding.scale / factors[i]);
    const IccCurve& curve = lut.input_curves[i];
    for (size_t j = 0; j < curve.size(); ++j) {
      if (j > 0 && j % kTableEntriesALine == 0) out.text += "\n      ";
      out.text.append(" ").append(std::to_string(curve[j]));
    }
    out.text += "} //interpop} bind\n";
  }
  // The curves give entries in the table's own units, so the range runs to its maximum and spans
  // the whole grid.
  out.put("  ]\n  /RangeABC   [0.0 %f  0.0 %f  0.0 %f]\n", maximum, maximum, maximum);
}

// A table has three or four outputs, so a gray is given as red, green and blue.
size_t rendered_channels(const IccLut& lut) {
  return std::max<size_t>(lut.outputs(), 3);
}

void put_node(std::string& text, const IccLut& lut, size_t node) {
  constexpr char kDigits[] = "0123456789abcdef";
  text += ' ';
  for (size_t k = 0; k < rendered_channels(lut); ++k) {
    // node_value has already applied the output curve, so the procedures behind the table need
    // none. The modulo repeats a single gray output for all three channels.
    const auto byte = uint8_t(lut.node_value(node, k % lut.outputs()) / lut.maximum() * 255 + 0.5);
    text += kDigits[byte >> 4];
    text += kDigits[byte & 15];
  }
}

void put_render_table(IccText& out, const IccProfile& profile, const IccLut& lut) {
  const int32_t points = lut.grid_points;
  out.put("  /RenderTable [ %d %d %d [\n", points, points, points);
  size_t node = 0;
  for (int32_t a = 0; a < points; ++a) {
    out.text += "  <";
    for (int32_t b = 0; b < points; ++b) {
      // The grid and a RenderTable both let the first input change most slowly, so a plain running
      // count finds the nodes. Each value of the first input gets a string of its own.
      for (int32_t c = 0; c < points; ++c) put_node(out.text, lut, node++);
      out.text += "\n   ";
    }
    out.text += "\n  >\n";
  }
  out.put("  ] %d\n", int32_t(rendered_channels(lut)));
  for (size_t k = 0; k < rendered_channels(lut); ++k) {
    // Three channels are taken as red, green and blue, so CMY has to be turned round.
    out.text += profile.header.data_space == "CMY "_icc ? "  {1 exch sub} " : "  {} ";
  }
  out.text += " ]\n";
}

bool put_table_rendering(IccText& out, const IccProfile& profile, const IccLut& lut) {
  // One string holds a whole plane of the grid. With four channels 127 points make 64516 bytes and
  // fit; 128 make 65536, one too many.
  if (size_t(lut.grid_points * lut.grid_points) * rendered_channels(lut) > kLongestString) {
    return false;
  }
  if (profile.header.connection_space == "Lab "_icc) {
    put_way_to_lab(out, profile);
  } else {
    // The profile's matrix has a row for each result, whereas MatrixABC lists the shares of L,
    // then M, then N, so it is transposed.
    IccMatrix turned;
    for (size_t i = 0; i < 9; ++i) turned[i / 3][i % 3] = lut.matrix[i % 3][i / 3];
    out.put_matrix_abc(2, turned);
  }
  put_input_curves(out, profile, lut);
  put_points(out, profile);
  put_render_table(out, profile, lut);
  return true;
}

}  // namespace

IccResult icc_rendering_text(const IccProfile& profile, const IccSource& source, size_t intent,
                             std::string& text) {
  const char* helper = source.lut ? "interpop" : "abcop";
  IccText out;
  begin_dictionary(out, profile, intent, helper);
  const bool made = source.lut ? put_table_rendering(out, profile, *source.lut)
                               : put_tone_rendering(out, profile, source.tones);
  if (!made) return IccResult::unsuitable_data;
  out.put(">>\ncurrentdict /%s undef", helper);
  text = std::move(out.text);
  return IccResult::ok;
}

}  // namespace rip
