// A profile as a ColorSpace resource. Tone curves become a CIE-based space; a table becomes a
// CIETable space, whose grid follows the text in the same file.
#include <algorithm>

#include "calibration/icc/icc_conversions.h"
#include "calibration/icc/icc_resource_text.h"
#include "calibration/safe_text.h"

namespace rip {
namespace {

// Writes the PostScript text of a ColorSpace resource for a loaded profile. icc_color_space_text
// takes one of two ways: put_tone_space turns curves into a CIE-based dictionary, while
// put_table_spaces writes one or two table dictionaries, each followed by the space its values are
// in. The pieces append to one IccText in reading order, but the binary grids gather in a string
// of their own that is joined on behind the last line. When the resource is loaded, its text finds
// the grids again by counting end marks and adding offsets, so the number, order and sizes of the
// grids must agree with each GridPlace.
constexpr int32_t kColorSpaceIdentity = 2;
constexpr size_t kEntriesALine = 64;

// The first copy is made before the loop, so count must be at least 1. "0 2" with a count of 3
// gives "0 2 0 2 0 2".
std::string repeated(std::string_view text, size_t count) {
  std::string all(text);
  while (--count > 0) all.append(" ").append(text);
  return all;
}

template <typename Function>
void put_entries(IccText& out, const IccCurve& curve, Function text_of) {
  for (size_t i = 0; i < curve.size(); ++i) {
    // The break goes in before an entry and not after one, so a curve of 64 entries has none and
    // one of 65 has its last entry on a new line.
    if (i > 0 && i % kEntriesALine == 0) out.text += "\n         ";
    out.text.append(text_of(curve[i])) += ' ';
  }
}

void put_identity(IccText& out, const IccProfile& profile) {
  out.put("    /XUID [%s]\n", icc_identity(profile, kColorSpaceIdentity));
}

// The indent becomes part of the format string, so it must not hold a percent sign.
void put_whites(IccText& out, const IccProfile& profile, const std::string& indent) {
  out.put_xyz(indent + "/WhitePoint [ %f %f %f ]\n", profile.illuminant);
  out.put_xyz(indent + "/RelativeWhitePoint [ %f %f %f ]\n", profile.media_white);
}

// Profiles have their paper at the illuminant; this gives it its own colour again.
std::string to_media_white(const IccProfile& profile, size_t component) {
  // The interpreter does the arithmetic for each colour. With an illuminant of 0.9642 and a media
  // white of 0.8, the input 0.9642 becomes 1 and then 0.8.
  return FwFormat(FormatMode::plain, "{%f div %f mul} bind", profile.illuminant[component],
                  profile.media_white[component]);
}

// ---------------------------------------------------------------- tone curves

void put_curve(IccText& out, const IccCurve& curve) {
  // The number of entries decides the form: several are a sampled curve, none or a single 0 stand
  // for the identity, and a single other value is an exponent.
  if (curve.size() > 1) {
    out.text += "      { {";
    put_entries(out, curve,
                [](uint16_t entry) { return FwFormat(FormatMode::plain, "%f", entry / 65535.0); });
    // The two slashes make the scanner put in the value of interpop at once. It must therefore be
    // defined ahead of this text, and can be undefined again when the resource is made.
    out.text += "} //interpop} bind\n";
  } else if (curve.empty() || curve[0] == 0) {
    out.text += "      {}\n";
  } else {
    // A lone entry is a fixed-point number with 8 bits of fraction: 563 / 256 gives an exponent of
    // about 2.199.
    out.put("      { %f exp } bind\n", curve[0] / 256.0);
  }
}

void put_tone_space(IccText& out, const IccProfile& profile, const IccToneCurves& tones) {
  const bool is_gray = tones.curves.size() == 1;
  out.text += is_gray ? "  /CIEBasedA\n  <<\n" : "  /CIEBasedABC\n  <<\n";
  put_identity(out, profile);
  if (is_gray) {
    // With the illuminant as the matrix, a decoded grey of 1 lands on the illuminant, and
    // DecodeLMN then carries it to the media white.
    out.put_xyz("    /MatrixA [%f %f %f]\n    /RangeA [0.0 1.0]\n    /DecodeA \n",
                profile.illuminant);
  } else {
    out.put_matrix_abc(4, tones.colorants);
    out.text += "    /RangeABC [0.0 1.0 0.0 1.0 0.0 1.0]\n    /DecodeABC [\n";
  }
  for (const IccCurve& curve : tones.curves) put_curve(out, curve);
  if (!is_gray) out.text += "    ]\n";
  // The usual range would cut a white like D65.
  if (std::ranges::max(profile.illuminant) > 1) {
    out.put_xyz("    /RangeLMN [0 %f 0 %f 0 %f]\n", profile.illuminant);
  }
  put_whites(out, profile, "    ");
  out.put("    /DecodeLMN [%s %s %s ]\n  >>\n", to_media_white(profile, 0),
          to_media_white(profile, 1), to_media_white(profile, 2));
}

// ---------------------------------------------------------------- tables

void put_lab_decoding(IccText& out, const IccProfile& profile, const IccLut& lut) {
  out.text += "      /RangeABC [0 100 -128 127 -128 127]\n";
  // These are the first steps from Lab back to XYZ. Where the factor is 1, an L of 100 gives (100
  // + 16) / 116 = 1.
  out.put_xyz(
      "      /DecodeABC [ { %f mul 16 add 116 div } bind { %f mul 500 div } bind "
      "{ %f mul 200 div } bind ]\n",
      icc_probe_csa_factors(profile, lut));
  // The matrix adds the a part to the first component, leaves the second as it is and takes the b
  // part from the third.
  out.text += "      /MatrixABC [ 1 1 1 1 0 0 0 0 -1 ]\n      /DecodeLMN [\n";
  for (size_t i = 0; i < 3; ++i) {
    // The cube and the straight line meet at 6/29, where both give about 0.008856, so there is no
    // step between the two branches.
    out.text +=
        "        { dup 6 29 div ge {dup dup mul mul}{4 29 div sub 108 841 div mul} ifelse\n";
    out.put("          %f mul} bind%s\n", profile.media_white[i], i == 2 ? "]" : "");
  }
  // These are the extremes after the matrix. L from 0 to 100 gives 0.1379 to 1; adding -128/500
  // and 127/500 gives -0.1181 and 1.2540; taking off 127/200 and -128/200 gives -0.4971 and
  // 1.6400. They must change together with RangeABC.
  out.text += "      /RangeLMN [ -0.1181 1.2540 0.1379 1.0000 -0.4971 1.6400 ]\n";
}

void put_xyz_decoding(IccText& out, const IccProfile& profile) {
  // There is no matrix here, so the scaling to the media white is done in DecodeABC. That is why
  // the first range ends at the illuminant and RangeLMN at the media white.
  out.put_xyz("      /RangeABC [0 %f 0 %f 0 %f]\n      /DecodeABC [\n", profile.illuminant);
  for (size_t i = 0; i < 3; ++i) {
    out.put("          %s%s\n", to_media_white(profile, i), i == 2 ? "]" : "");
  }
  out.put_xyz("      /RangeLMN [0 %f 0 %f 0 %f]\n", profile.media_white);
}

// The space that the table's values are in.
void put_target(IccText& out, const IccProfile& profile, const IccLut& lut) {
  // The table of a link gives device colours, so the number of its outputs names the space and no
  // white point is needed.
  if (profile.is_link()) return out.put("  /Device%s\n", icc_space_word(int(lut.outputs())));
  out.text += "  [ /CIEBasedABC\n    <<\n  ";
  put_identity(out, profile);
  if (profile.header.connection_space == "Lab "_icc) {
    put_lab_decoding(out, profile, lut);
  } else {
    put_xyz_decoding(out, profile);
  }
  put_whites(out, profile, "      ");
  out.text += "    >>\n  ]\n";
}

std::string table_range(IccSignature space, size_t outputs) {
  // The string holds all three pairs, so outputs plays no part. The interpreter works out the
  // upper end of L as 100 * 256 / 255, about 100.39.
  if (space == "Lab "_icc) return "0 100 256 mul 255 div -128 128 -128 128";
  return repeated(space == "XYZ "_icc ? "0 2" : "0.0 1.0", outputs);
}

// Tables with 16 bits have the upper ends of Lab at FF00, a little below their own, whereas colours
// come with the ends as 0 and 1.
IccCurve up_to_the_end_of_lab(const IccCurve& curve) {
  // kEnd is 65280 / 65535, about 0.9961. Reading the curve anew over that shorter stretch makes an
  // input of 1 fetch what the table has at FF00; the last entry of a straight curve turns from
  // 65535 into 65280. The curve needs at least two entries, because the step divides by its size
  // less one.
  constexpr double kEnd = double(0xff00) / 0xffff;
  IccCurve shorter = curve;
  for (size_t i = 0; i < curve.size(); ++i) {
    const double place = kEnd * double(i) / double(curve.size() - 1);
    shorter[i] = uint16_t(icc_curve_eval(place, curve) + 0.5);
  }
  return shorter;
}

// Where a grid lies in the file.
struct GridPlace {
  int grids;     // how many there are
  size_t start;  // behind the beginning of the first
};

void put_place(IccText& out, GridPlace place) {
  // The text opens its own file a second time and skips to the real end mark. Each grid's search
  // string holds that mark as well, and all of them stand before the real one: with one grid the
  // second mark is the right one, with two the third. Writing the mark anywhere else in the body
  // would upset the count.
  out.put(
      "    /Table currentfile =string statusdict /filename get exec pop (r) file\n"
      "    dup %d (%%%%EndResource) /SubFileDecode filter flushfile %% must find it\n"
      "    dup =string readline pop pop %% the newline\n",
      place.grids + 1);
  // At this point the file stands at the first grid, so the offset is added to its current
  // position.
  if (place.start > 0) out.put("    /Start 1 index fileposition %d add\n", int32_t(place.start));
}

void put_table_space(IccText& out, const IccProfile& profile, const IccLut& lut, GridPlace place,
                     const std::string& colorimetric = "") {
  const bool four = lut.inputs() == 4;
  const bool complements = profile.header.data_space == "CMY "_icc;
  const bool wide_lab = profile.header.data_space == "Lab "_icc && lut.type == "mft2"_icc;
  out.put("  /CIETableABC%s\n  <<\n", four ? "D" : "");
  put_identity(out, profile);
  out.put("    /RangeABC%s [%s]\n", four ? "D" : "", repeated("0.0 1.0", lut.inputs()));
  out.text += "    /TransferInput [\n";
  // Each curve is copied, since it may be reversed or shortened below while the loaded table has
  // to stay as it is.
  for (IccCurve curve : lut.input_curves) {
    // Colours come as red, green and blue, which are the inks read from the other end.
    if (complements) std::ranges::reverse(curve);
    if (wide_lab) curve = up_to_the_end_of_lab(curve);
    out.text += "      [";
    put_entries(out, curve, [](uint16_t entry) { return std::to_string(entry); });
    out.text += "]\n";
  }
  // The curves' entries were written unscaled, so the range of the grid's inputs must end at the
  // table's own maximum.
  out.put("    ]\n    /RangeEFG%s [%s]\n", four ? "H" : "",
          repeated("0 " + std::to_string(lut.maximum()), lut.inputs()));
  out.put("    /TableSize [ %s ]\n", repeated(std::to_string(lut.grid_points), lut.inputs()));
  put_place(out, place);
  out.put("    /RangeTable [ %s ]\n", table_range(profile.header.connection_space, lut.outputs()));
  out.text += colorimetric + "  >>\n";
  // The target comes after the dictionary, as the next element of the colour space array.
  put_target(out, profile, lut);
}

// A homogeneous array of numbers with 16 bits of fraction, low byte first.
void put_grid(std::string& text, IccSignature space, const IccLut& lut) {
  constexpr char kArrayToken = char(149), kRepresentation = char(144);
  const size_t count = lut.grid.size(), outputs = lut.outputs();
  // Four bytes go to each number, four to the header and one to the closing newline.
  text.reserve(text.size() + 4 * count + 5);
  text += {kArrayToken, kRepresentation, char(count >> 8), char(count)};
  for (size_t node = 0; node < count / outputs; ++node) {
    for (size_t k = 0; k < outputs; ++k) {
      const IccEncoding encoding = icc_pcs_encoding(space, k, lut.maximum());
      // Values are stored in their real units: an L of 100 becomes 6553600 and so the bytes 0, 0,
      // 100, 0. The cast to unsigned keeps the bit pattern of negative a and b for the shifts.
      const auto fixed = uint32_t(int32_t(encoding.decoded(lut.node_value(node, k)) * 65536));
      for (int shift : {0, 8, 16, 24}) text += char(fixed >> shift);
    }
  }
  text += '\n';
}

// The text, and then the grids. The space for colours that are to be kept as they are stands within
// the perceptual one. Files that say nothing of it are of an earlier version, which left it out.
void put_table_spaces(IccText& out, const IccProfile& profile, const IccSource& source,
                      std::string& grids) {
  const IccSignature connection = profile.header.connection_space;
  // The first grid must be in place before any text is written, as its length is where the second
  // one starts.
  put_grid(grids, connection, *source.lut);
  if (!source.colorimetric_lut) {
    return put_table_space(out, profile, *source.lut, {1, 0}, "    /Colorimetric null\n");
  }
  IccText other;
  other.text = "    /Colorimetric [\n";
  put_table_space(other, profile, *source.colorimetric_lut, {2, grids.size()});
  other.text += "    ]\n";
  put_table_space(out, profile, *source.lut, {2, 0}, other.text);
  // This has to land at the offset announced above, so nothing else may be added to grids in
  // between.
  put_grid(grids, connection, *source.colorimetric_lut);
}

bool has_a_form(const IccProfile& profile, const IccLut& lut) {
  const IccSignature target = profile.header.connection_space;
  // put_table_space knows names for three and four inputs. put_target goes by the count of
  // outputs, and would call a CMY result RGB.
  return lut.inputs() >= 3 && target != "GRAY"_icc && target != "CMY "_icc;
}

}  // namespace

std::string icc_space_word(int channels) {
  if (channels == 4) return "CMYK";
  return channels == 3 ? "RGB" : "Gray";
}

IccResult icc_color_space_text(const IccProfile& profile, const IccSource& source,
                               IccCapability kind, std::string_view name, std::string& text) {
  const std::optional<IccLut>& lut = source.lut;
  if (lut && !has_a_form(profile, *lut)) return IccResult::unsuitable_data;
  const std::string resource = FwFormat(
      FormatMode::plain, kind == kIccDeviceLink ? "DeviceLink%s/%.200s" : "Device%s/%.200s",
      icc_space_word(profile.data_channels), name);
  IccText out;
  out.icc_write_header_comments(profile, kind, resource);
  out.icc_write_profile_comments(profile);
  out.text += "%%EndComments\n%%BeginResource: colorspace " + comment_text(resource) +
              "\n\n% Note: file contains binary, so no log stuff\n\n";
  // Curves refer to interpop while they are being scanned, so this line has to come before the
  // space. Tables do without it.
  if (!lut) out.text += "/interpop 1183615869 internaldict /interpop get def\n";
  // The old allocation mode stays on the operand stack beneath the array until the setglobal at
  // the end takes it back.
  out.text += "currentglobal false setglobal\n\n[\n";
  std::string grids;
  lut ? put_table_spaces(out, profile, source, grids) : put_tone_space(out, profile, source.tones);
  out.text += "]\n\n" + ascii_string(resource) + " cvn exch /ColorSpace defineresource pop\n";
  out.text += "\nsetglobal\n";
  if (!lut) out.text += "currentdict /interpop undef\n";
  // Closing the file stops the interpreter here, so it does not try to run the binary grids that
  // follow.
  out.text += "\n\ncurrentfile closefile\n%%EndResource\n";
  // The grids must begin right behind the newline of the end mark, because put_place's text skips
  // just the rest of that line.
  text = std::move(out.text) + grids;
  return IccResult::ok;
}

}  // namespace rip
