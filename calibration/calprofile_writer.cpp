// From the record of a profile to its file. The text is made straight away: a tree of all patches
// would be many times as large.
#include <charconv>
#include <span>

#include "calibration/calprofile.h"
#include "calibration/record_text.h"
#include "calibration/safe_text.h"

namespace rip {
namespace {

// Turns a calibration profile into PostScript text and hands it on to be stored. The small
// functions at the top each make one value as text, and Writer::key puts such a value on a line of
// its own behind its name. calprofile_text calls header for the first dictionary and color_data
// for the second; both append to the same string, so the order of calls is the order in the file.
// Absent values are mostly written as a stated default, here 300 for a resolution of 0, while
// purely optional entries are left out.
constexpr int32_t kUsualResolution = 300;

// As short as it can be and still give the same single-precision number.
void put_real(std::string& out, double value) {
  // The cast to float decides the length. 0.1 comes out as "0.1", while a double that was once a
  // float would bring up to 17 digits. The shortest form of a float fits well within 32
  // characters.
  char digits[32];
  const std::string_view text(digits, std::to_chars(digits, std::end(digits), float(value)).ptr);
  out += text;
  // Without a point or an exponent PostScript would read an integer, so 1 becomes "1.0", while 0.5
  // and 1e+20 stay as they are.
  if (text.find_first_of(".e") == text.npos) out += ".0";
}

void put_reals(std::string& out, std::span<const double> values) {
  out += '[';
  for (const double& value : values) {
    // The first value is known by its address, so the loop must go by reference; a copy would
    // never have the address of the data.
    if (&value != values.data()) out += ' ';
    put_real(out, value);
  }
  out += ']';
}

std::string reals(std::span<const double> values) {
  std::string text;
  put_reals(text, values);
  return text;
}

// The pairs lose their own brackets: (0, 0) and (1, 1) become one array, [0.0 0.0 1.0 1.0].
std::string pairs(const ProfilePairs& values) {
  std::vector<double> flat;
  for (const auto& pair : values) flat.insert(flat.end(), pair.begin(), pair.end());
  return reals(flat);
}

std::string integers(std::span<const int32_t> values) {
  std::string text;
  // The text is empty only before the first value, which therefore brings the bracket; 300 and 600
  // give "[300 600]".
  for (int32_t value : values) text += (text.empty() ? "[" : " ") + std::to_string(value);
  return text + "]";
}

std::string text_or_unknown(const calprofile::Text& text) {
  return record_string(text.value_or("Unknown"));
}

// Each element brings its own space in front, so an empty vector gives "[ ]", still a valid array.
template <typename Element, typename Function>
std::string list(const std::vector<Element>& elements, Function text_of) {
  std::string text = "[";
  for (const Element& element : elements) text += " " + text_of(element);
  return text + " ]";
}

// An empty vector means no restriction, and is written as the name /Any, since an empty array
// would read as nothing allowed.
template <typename Element, typename Function>
std::string any_or(const std::vector<Element>& elements, Function text_of) {
  return elements.empty() ? "/Any" : list(elements, text_of);
}

std::string halftone_text(const calprofile_halftone& halftone) {
  return "<< /SpotFunction " + record_string(halftone.spot_function) + " /Frequency " +
         std::to_string(halftone.frequency) + " >>";
}

// Optional texts are written only if they are set and flags only if they are true, so a missing
// key stands for the default. The values are always there.
std::string table_text(const calprofile_conversion_table& table) {
  std::string text = "\n      << /TableName " + record_string(table.name);
  if (table.filter) text += " /Filter " + record_string(*table.filter);
  if (table.relative) text += " /Relative true";
  if (table.subtract_paper_white) text += " /SubtractPaperWhite true";
  if (table.formula) text += " /ConversionFormula " + record_string(*table.formula);
  return text + "\n         /TableValues " + pairs(table.values) + " >>";
}

std::string linearization_text(const calprofile_linearization& one) {
  std::string text = "\n    << /ChannelColor " + record_string(one.channel_color);
  if (!one.default_curve.empty()) text += " /DefaultCurve " + pairs(one.default_curve);
  if (!one.tables.empty()) text += " /ConversionTables " + list(one.tables, table_text);
  return text + " >>";
}

std::string external_crd_text(const calprofile_external_crd& crd) {
  return "\n    << /CRDStyle " + record_string(crd.style) + " /CRDFileName " +
         record_string(crd.file_name) + " >>";
}

// Keeps only a reference to the profile, which must outlive the writer.
class Writer {
 public:
  explicit Writer(const calprofile& profile) : profile_(profile) {}

  void header();
  void color_data();

  std::string out;

 private:
  // The value goes out as it is, so it must already be PostScript text. A value of "[" only opens
  // an array, and the caller has to close it.
  void key(std::string_view name, std::string_view value) {
    out.append("  /").append(name).append(" ").append(value).append("\n");
  }
  // The index must be kNoPatch or lie within the patches, as it is used directly.
  std::string patch_name(int32_t index) const {
    return record_string(index == calprofile::kNoPatch ? "Unknown"
                                                       : profile_.patches[size_t(index)].name);
  }
  void patches();

  const calprofile& profile_;
};

void Writer::header() {
  const calprofile& p = profile_;
  ProfileResolution resolution = p.resolution;
  // Works on a copy, as the profile is const, and takes each direction by itself: 0 and 600 become
  // 300 and 600.
  for (int32_t& value : resolution) value = value ? value : kUsualResolution;
  key("ProfileVersion", std::to_string(p.version));
  key("ProfileID", text_or_unknown(p.profile_id));
  key("LastModified", text_or_unknown(p.last_modified));
  // Only a named colour space has to list its channels; the others are told by a single name.
  key("ProfileColorSpace", p.color_kind == calprofile_color_kind::named
                               ? list(p.channel_names, record_string)
                               : std::string("/") + calprofile_space_name(p.color_kind));
  key("DeviceType", text_or_unknown(p.device_type));
  key("DeviceSerialNumber", text_or_unknown(p.device_serial));
  key("MediaType", text_or_unknown(p.media_type));
  key("ColorantType", text_or_unknown(p.colorant_type));
  key("Resolution", integers(resolution));
  key("Halftone", p.halftone ? halftone_text(*p.halftone) : "/Contone");
  key("ValidForComment", text_or_unknown(p.valid_for_comment));
  key("ValidForDeviceTypes", any_or(p.valid_device_types, record_string));
  key("ValidForColorantTypes", any_or(p.valid_colorant_types, record_string));
  key("ValidForHalftones", any_or(p.valid_halftones, halftone_text));
  key("ValidForResolutions", any_or(p.valid_resolutions, integers));
  key("ValidForMediaTypes", any_or(p.valid_media_types, record_string));
  key("Comments", text_or_unknown(p.comments));
  if (p.linearization_name) key("LinearizationName", record_string(*p.linearization_name));
  if (!p.linearizations.empty()) key("Linearization", list(p.linearizations, linearization_text));
  if (!p.external_crds.empty()) key("ExternalCRDs", list(p.external_crds, external_crd_text));
  // The same test decides in color_data whether patches are written, so the two must stay in step.
  key("MeasurementDataPresent", p.patches.empty() ? "false" : "true");
}

// Needs at least one patch, since it divides by their number; color_data sees to that.
void Writer::patches() {
  constexpr size_t kBytesAValue = 12;
  const calprofile& p = profile_;
  // The colour values of all patches lie one after another in a single vector. 400 values for 100
  // patches make 4 components, and the third patch then starts at value 8. Without colour values
  // this is 0 and PatchColor is left out.
  const size_t components = p.color_values.size() / p.patches.size();
  // An estimate that spares repeated growing, not a limit: 1000 patches of 4 components reserve
  // 1000 * 8 * 12 = 96000 bytes more.
  out.reserve(out.size() + p.patches.size() * (components + 4) * kBytesAValue);
  key("NumPatches", std::to_string(p.patches.size()));
  key("PatchName", "[");
  for (const calprofile_patch& patch : p.patches) out.append(record_string(patch.name)) += '\n';
  out += "  ]\n";
  if (components > 0) {
    key("PatchColor", "[");
    for (size_t i = 0; i < p.patches.size(); ++i) {
      put_reals(out, {&p.color_values[i * components], components});
      out += '\n';
    }
    out += "  ]\n";
  }
  key("MeasurementXYZ", "[");
  for (const calprofile_patch& patch : p.patches) {
    put_reals(out, patch.xyz);
    out += '\n';
  }
  out += "  ]\n";
  key("RenderTableSize", integers(p.render_table_size));
}

void Writer::color_data() {
  const calprofile& p = profile_;
  key("MeasuringInstrument", text_or_unknown(p.measuring_instrument));
  key("Illuminant", text_or_unknown(p.illuminant));
  key("IlluminantXYZ", reals(p.illuminant_xyz));
  key("Observer", text_or_unknown(p.observer));
  // Without patches there is nothing that these two could name.
  if (!p.patches.empty()) {
    key("WhitePatch", patch_name(p.white_patch));
    key("BlackPatch", patch_name(p.black_patch));
  }
  if (p.relative_white) key("RelativeWhitePoint", reals(*p.relative_white));
  if (p.relative_black) key("RelativeBlackPoint", reals(*p.relative_black));
  key("DefaultBlackGeneration", text_or_unknown(p.default_black_generation));
  if (!p.patches.empty()) patches();
}

}  // namespace

std::string calprofile_text(const calprofile& profile, std::string_view header_line) {
  Writer writer(profile);
  std::string& out = writer.out;
  // The title stands in a comment line and not in a PostScript string, hence comment_text in place
  // of record_string.
  out = "%!PS-Adobe-3.0\n%%Title: " + comment_text(profile.device_type.value_or("Unknown")) + "\n";
  if (!header_line.empty()) out.append(header_line) += '\n';
  out += "%%EndComments\n/Profile <<\n";
  writer.header();
  // The marker follows a percent sign, so a PostScript interpreter passes over it between the two
  // dictionaries.
  out.append(">>\n%").append(kColorDataMarker).append("\n/ProfileColorData <<\n");
  writer.color_data();
  out += ">>\n";
  // out is a reference into the writer, so a plain return would copy the whole text. The writer is
  // not used again.
  return std::move(out);
}

bool write_colour_profile(std::string_view path, const calprofile& profile,
                          std::string_view header_line) {
  return write_resource_text(path, calprofile_text(profile, header_line));
}

}  // namespace rip
