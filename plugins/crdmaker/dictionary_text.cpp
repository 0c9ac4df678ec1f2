// The text of a rendering dictionary.
#include "plugins/crdmaker/dictionary_text.h"

#include <charconv>
#include <initializer_list>
#include <optional>
#include <string_view>

#include "plugins/crdmaker/crd_writer.h"
#include "plugins/crdmaker/refusal.h"
#include "plugins/support/text.h"

namespace rip::plugin::crdmaker {
namespace {

using std::to_string;

// Writes a colour rendering dictionary as PostScript source, in pieces that must follow each
// other: the beginning, the body, the table's head, its entries and its tail. The beginning opens
// a dictionary that the tail closes, and the head opens arrays that the tail closes as well. The
// body repeats in PostScript the way from XYZ to L*a*b* and then to grid indices, while the
// entries are taken from a sampler that keeps its own position between calls.
constexpr int64_t kOrganisation = 124;

// Days are counted in months of 31 and years of 372 days. That keeps dates apart and in order, but
// differences are not true numbers of days.
struct Moment {
  int64_t day, seconds;
};

std::optional<Moment> moment_of(std::string_view text) {
  std::array<int64_t, 6> fields = {};
  for (int64_t& field : fields) {
    // Each field but the first needs a slash before it.
    if (&field != fields.data()) {
      if (!text.starts_with('/')) return {};
      text.remove_prefix(1);
    }
    if (text.empty() || !is_digit(text[0])) return {};
    for (; !text.empty() && is_digit(text[0]); text.remove_prefix(1)) {
      // The bound also keeps long runs of digits from overflowing.
      if ((field = 10 * field + (text[0] - '0')) > 999999) return {};
    }
  }
  const auto [year, month, day, hour, minute, second] = fields;
  const bool is_date = month >= 1 && month <= 12 && day >= 1 && day <= 31;
  if (!text.empty() || !is_date || hour > 23 || minute > 59 || second > 59) return {};
  // A year below 100 belongs to the 1900s: 99/12/31 becomes day 743999, right before 2000/1/1 with
  // 744000.
  return Moment{(year < 100 ? year + 1900 : year) * 372 + (month - 1) * 31 + day,
                hour * 3600 + minute * 60 + second};
}

// std::to_chars pays no heed to the locale, so the decimal sign is the point that PostScript
// needs, and the fixed format gives no exponent.
std::string real(double value) {
  char text[400];  // enough for any double
  return {text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, 6).ptr};
}

std::string definition(std::string_view key, const std::vector<std::string>& elements) {
  std::string text = "  /" + std::string(key) + " [";
  for (const std::string& element : elements) {
    text += &element == elements.data() ? element : " " + element;
  }
  return text + "] def\n";
}

std::string reals(std::string_view key, std::initializer_list<double> values) {
  std::vector<std::string> elements;
  for (double value : values) elements.push_back(real(value));
  return definition(key, elements);
}

std::string point(std::string_view key, const Xyz& colour) {
  return reals(key, {colour.x, colour.y, colour.z});
}

// The same curve as in xyz_to_lab(), with the knee written as 0.008856 or as the cube of 6/29. The
// middle procedure does not divide, since the white's Y is 1.
std::string encode_lmn(const Xyz& white) {
  const std::string root = " le {7.787 mul 16 116 div add} {1 3 div exp} ifelse } bind";
  const auto scaled = [&](double by) { return "{ " + real(by) + " div dup 0.008856" + root; };
  return definition("EncodeLMN",
                    {scaled(white.x), "{ dup 6 29 div dup dup mul mul" + root, scaled(white.z)});
}

int steps_of(const GridAxis& axis) {
  int steps = 0;
  for (const AxisSegment& segment : axis) steps += segment.steps;
  return steps;
}

// `abcop` interpolates between pairs of a value and its place in the grid.
std::string encode_axis(std::string text, const GridAxis& axis) {
  // Two segments, from 0 to 50 in 5 steps and from 50 to 100 in 10, give the pairs 0 0, 50 5 and
  // 100 15. Only the last segment's end is written, so each segment must start where the one
  // before it ends.
  int index = 0;
  for (const AxisSegment& segment : axis) {
    text += real(segment.start) + " " + to_string(index) + " ";
    index += segment.steps;
  }
  return text + real(axis.back().end) + " " + to_string(index) + " } //abcop } bind";
}

std::string relative_points(const crd_profile_view& view, const crd_render_style& style) {
  std::string text;
  if (const double* white = view.profile->relative_white) {
    const Xyz paper = view.adapted(measured_colour(white));
    // The paper is checked only when it is written itself; a style with a relative white puts the
    // lighting in its place.
    require(style.relative_white() || is_usable_white(paper),
            "the profile's RelativeWhitePoint is no white");
    text += point("RelativeWhitePoint", style.relative_white() ? view.lighting : paper);
  }
  if (const double* black = view.profile->relative_black) {
    const auto [x, y, z] = view.adapted(measured_colour(black));
    // Adaptation subtracts some cone responses and can take a dark colour below 0.
    text += point("RelativeBlackPoint", {std::max(x, 0.0), std::max(y, 0.0), std::max(z, 0.0)});
  }
  return text;
}

std::string von_kries() {
  const auto scale = [](const std::string& cone) {
    // The interpreter calls this with the source's white and black, the destination's white and
    // black, and the value. Index 4 is then the source's white and index 2 the destination's, and
    // elements 3 to 5 of each are its cone responses. The loop drops the four arrays from under
    // the result.
    return "{4 index " + cone + " get div 2 index " + cone + " get mul 4 {exch pop} repeat} bind";
  };
  return reals("MatrixPQR", {0.40024, -0.2263, 0, 0.7076, 1.16532, 0, -0.08081, 0.0457, 0.91822}) +
         reals("RangePQR", {-0.09, 2.9, -0.03, 2.5, -0.13, 6.7}) +
         definition("TransformPQR", {scale("3"), scale("4"), scale("5")});
}

}  // namespace

Xuid crd_set_xuid(int64_t oem_number, const char* time, const CrdProfile& device,
                  const crd_render_style& style) {
  const std::optional<Moment> now = moment_of(time), date = moment_of(device.date);
  require(now.has_value(), "the time of day can't be read");
  require(date.has_value(), "the profile's LastModified is no date");
  // Interpreters may take equal XUIDs for the same thing, so the time, the profile's date and the
  // style all go into it.
  return {kOrganisation, oem_number, 1, now->day, now->seconds, date->day, date->seconds, style.id};
}

std::string crd_begin_dictionary(const Xuid& xuid) {
  std::vector<std::string> numbers;
  for (int64_t number : xuid) numbers.push_back(to_string(number));
  // `abcop` must be defined before the body is read, because `//abcop` there is replaced by its
  // value during scanning.
  return "16 dict begin\n  /abcop 1183615869 internaldict /abcop get def\n"
         "  /ColorRenderingType 1 def\n\n" +
         definition("XUID", numbers);
}

std::string crd_write_body(const crd_profile_view& view, const crd_render_style& style,
                           const Grid& grid) {
  const auto last = [&](size_t axis) { return double(steps_of(grid[axis])); };
  return reals("MatrixLMN", {1, 0, 0, 0, 1, 0, 0, 0, 1}) + encode_lmn(view.lighting) +
         reals("RangeLMN", {-0.12, 1.26, 0.13, 1.0, -0.51, 1.64}) +
         reals("MatrixABC", {0, 500, 0, 1, -500, 200, 0, 0, -200}) +
         definition("EncodeABC", {encode_axis("{ 116 mul 16 sub { ", grid[0]),
                                  encode_axis("{ { ", grid[1]), encode_axis("{ { ", grid[2])}) +
         reals("RangeABC", {0, last(0), 0, last(1), 0, last(2)}) +
         point("WhitePoint", view.lighting) + point("BlackPoint", {}) +
         relative_points(view, style) + von_kries();
}

std::string crd_write_table_head(const crd_table_sampler& sampler) {
  std::string text = "  /RenderTable [";
  for (const std::vector<double>& values : sampler.values) text += to_string(values.size()) + " ";
  return text + "[\n";
}

std::string crd_write_table_entry(crd_table_sampler& sampler) {
  // These are references into the sampler: the test below sees the place of this entry, and the
  // one after crd_table_next() sees where the sampler then stands.
  const auto& [l, a, b] = sampler.position;
  std::string text = a == 0 && b == 0 ? "  < " : " ";
  const TableEntry entry = crd_table_next(sampler);
  for (size_t output = 0; output < sampler.outputs(); ++output) append_hex(text, entry[output]);
  if (b == 0) text += a == 0 ? "\n    >\n" : "\n   ";
  return text;
}

std::string crd_write_table_tail(size_t outputs, int levels) {
  std::string procedure = "{}";
  if (levels > 0) {
    // With 4 levels, 0.6 is divided by 0.25, cut to 2 and multiplied by 0.333333, which gives
    // 0.667. A full 1.0 is left out, since it would become level 4 and exceed 1.
    procedure = "{ dup 1.0 lt { " + real(1.0 / levels) + " div truncate " +
                real(1.0 / (levels - 1)) + " mul } if } bind ";
  }
  std::string text = "    ] " + to_string(outputs);
  for (size_t output = 0; output < outputs; ++output) text += " " + procedure;
  // `currentdict` comes before `end`, so the dictionary stays on the stack once it is closed.
  // `closefile` ends the enciphered part.
  return text + " ] def\n  currentdict /abcop undef\n  currentdict\nend\ncurrentfile closefile\n";
}

}  // namespace rip::plugin::crdmaker
