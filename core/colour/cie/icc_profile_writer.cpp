// Writing an ICC profile of version 2.1 with one lookup table to XYZ.
#include "core/colour/cie/icc_profile_writer.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "core/colour/cie/cie_space.h"
#include "core/colour/color_chain.h"
#include "core/devices/calendar.h"
#include "core/graphics/gstate.h"
#include "core/interp/errors.h"

namespace rip {
namespace {

// Samples a CIE-based space on a regular grid and describes it as an ICC profile, which goes to a
// byte sink. The entry point, icc_write_cie_profile, walks the colour chain to its first CIE-based
// link and builds the contents of each tag in memory. Only then are the offsets and the total size
// known, so the header is made last though it is sent first. A failure while sampling thus leaves
// the sink without a single byte. Nine points along each axis make 729 samples for three inputs
// and 6561 for four.
constexpr int kGridPoints = 9;

// Numbers have their high byte first.
struct Bytes {
  std::string data;

  void text(std::string_view text) { data += text; }
  void zeros(size_t count) { data.append(count, '\0'); }
  // Keeps the low `size` bytes and drops what is above them: number(0x0102, 2) appends 01 and then
  // 02.
  void number(size_t value, int size) {
    while (size-- > 0) data += static_cast<char>(value >> 8 * size);
  }
  void fixed(double value) {
    // Rounds to the nearest 1/65536, so 0.9642 becomes 63190, or 0000f6d6. The limits keep the
    // cast to int32_t defined, and the step through it gives negative numbers their two's
    // complement.
    double scaled = clip(std::floor(value * 65536 + 0.5), {INT32_MIN, INT32_MAX});
    number(static_cast<uint32_t>(static_cast<int32_t>(scaled)), 4);
  }
  void xyz(const cie_triple& point) {
    for (float value : point) fixed(value);
  }
  static Bytes of_type(std::string_view signature) {
    Bytes tag;
    tag.text(signature);
    tag.zeros(4);
    return tag;
  }
  bool send(const icc_byte_sink& sink) const {
    return std::ranges::all_of(data, [&](char byte) { return sink(static_cast<uint8_t>(byte)); });
  }
};

struct Tag {
  std::string_view signature;
  Bytes contents;
};

// Compares positions in SpaceKind, so whatever stands between these two enumerators counts as
// CIE-based. Reordering them changes the answer.
bool is_cie_based(const color_link& link) {
  return link.from >= SpaceKind::cie_based_a && link.from <= SpaceKind::cie_based_defg;
}

Bytes notice_tag() {
  Bytes tag = Bytes::of_type("text");
  tag.text("No copyright, use freely. ");
  tag.zeros(1);
  return tag;
}

Bytes description_tag() {
  constexpr std::string_view kText = "PostScript CSA Profile";
  constexpr size_t kOtherCodings = 4 + 4 + 2 + 1 + 67;  // all empty
  Bytes tag = Bytes::of_type("desc");
  // The length counts the closing zero, 23 for the 22 characters. That zero is the 1 that is added
  // to kOtherCodings below.
  tag.number(kText.size() + 1, 4);
  tag.text(kText);
  tag.zeros(1 + kOtherCodings);
  return tag;
}

Bytes point_tag(const cie_triple& point) {
  Bytes tag = Bytes::of_type("XYZ ");
  tag.xyz(point);
  return tag;
}

// Curves that change nothing.
void write_curves(Bytes& tag, int channels, bool sixteen_bits) {
  for (int channel = 0; channel < channels; ++channel) {
    // Two entries of two bytes, 0 and 65535, written as one number. lookup_tag announces two
    // entries for each 16-bit curve, and both places must agree. The 8-bit form has 256 entries
    // and no count.
    if (sixteen_bits) tag.number(0x0000ffff, 4);
    for (size_t value = 0; !sixteen_bits && value < 256; ++value) tag.number(value, 1);
  }
}

// The first input varies slowest. A space of one component has the same colours along the others.
bool write_grid(Bytes& tag, cie_space& space, int inputs, bool sixteen_bits) {
  auto points_of = [](int dimensions) {
    return static_cast<int>(std::pow(kGridPoints, dimensions));
  };
  for (int point = 0; point < points_of(space.inputs); ++point) {
    float values[4];
    cie_triple xyz;
    // Reads `point` as a number in base 9 whose last digit belongs to the last input. With three
    // inputs, point 10 has the digits 0, 1, 1; digit 0 stands for the low end of a range and digit
    // 8 for the high end.
    for (int i = space.inputs - 1, rest = point; i >= 0; --i, rest /= kGridPoints) {
      const auto [low, high] = space.ranges[i];
      values[i] = low + float(rest % kGridPoints) * (high - low) / (kGridPoints - 1);
    }
    if (!space.convert(values, xyz.data(), 1)) return false;
    // A space of one component in a profile of three inputs has each sample written 81 times, 9
    // for each added input. When the counts are equal the loop runs once.
    for (int copy = 0; copy < points_of(inputs - space.inputs); ++copy) {
      for (float value : xyz) {
        // The table spans 0 to 2, so an X, Y or Z of 1 is stored as 32767 or 127 after truncation,
        // and larger values than 2 end at the top entry.
        double scaled = clip(value, {0, 2}) / 2 * (sixteen_bits ? 65535 : 255);
        tag.number(static_cast<size_t>(scaled), sixteen_bits ? 2 : 1);
      }
    }
  }
  return true;
}

bool lookup_tag(Bytes& tag, cie_space& space, int inputs, bool sixteen_bits) {
  tag = Bytes::of_type(sixteen_bits ? "mft2" : "mft1");
  for (int byte : {inputs, 3, kGridPoints, 0}) tag.number(size_t(byte), 1);
  for (float element : cie_matrix{}.m) tag.fixed(element);
  if (sixteen_bits) tag.number(0x00020002, 4);  // entries of the input and the output curves
  write_curves(tag, inputs, sixteen_bits);
  if (!write_grid(tag, space, inputs, sixteen_bits)) return false;
  write_curves(tag, 3, sixteen_bits);
  return true;
}

// The fields must add up to the 128 bytes of kHeaderSize, because the offsets in the directory are
// computed from that constant and not from what is written here.
bool write_header(Bytes& profile, const cie_parameters& space, size_t size) {
  CalendarTime now;
  if (!calendar_get_time(now)) return false;
  profile.number(size, 4);
  profile.zeros(4);
  profile.number(0x02100000, 4);
  profile.text(space.inputs == 3 ? "scnrRGB XYZ " : "scnrCMYKXYZ ");
  for (int32_t field : {now.year, now.month, now.day, now.hour, now.minute, now.second}) {
    profile.number(size_t(field), 2);
  }
  profile.text("acsp");
  profile.zeros(8);
  profile.text("none");
  profile.zeros(12);
  profile.number(0x00010000, 4);  // the rendering intent
  profile.xyz(space.white_point);
  profile.text("Tsn ");
  profile.zeros(44);
  return true;
}

}  // namespace

bool cie_space_parameters(const color_link& link, cie_parameters& parameters) {
  if (!is_cie_based(link)) return raise_error(PsError::undefined);
  const cie_space& space = *cie_space_of(link);
  // A single component is widened to three inputs, but only the ranges of the space's own
  // components are copied below.
  parameters = {std::max(space.inputs, 3), space.points.white, space.points.black, {}};
  std::ranges::copy(space.input_ranges(), parameters.ranges);
  return true;
}

bool write_icc_desc_tag(const icc_byte_sink& sink) {
  return description_tag().send(sink);
}

bool icc_write_cie_profile(const gstate_record& gstate, int color_type, bool sixteen_bits,
                           const icc_byte_sink& sink) {
  constexpr size_t kHeaderSize = 128, kEntrySize = 12;
  const color_chain_head* head = gstate.colour.heads[color_type];
  const color_link* link = head && head->chain ? head->chain->first.get() : nullptr;
  while (link && !is_cie_based(*link)) link = link->next.get();
  cie_parameters parameters;
  if (!link) return raise_error(PsError::undefined);
  if (!cie_space_parameters(*link, parameters)) return false;

  std::vector<Tag> tags = {{"cprt", notice_tag()},
                           {"desc", description_tag()},
                           {"wtpt", point_tag(parameters.white_point)}};
  if (parameters.black_point != cie_triple{}) {
    tags.push_back({"bkpt", point_tag(parameters.black_point)});
  }
  // Added empty and filled in place through tags.back(), so no other tag may be added before
  // lookup_tag has returned.
  tags.push_back({"A2B0", {}});
  const Shared<cie_space> space = cie_space_of(*link);
  if (!lookup_tag(tags.back().contents, *space, parameters.inputs, sixteen_bits)) return false;

  Bytes header, directory, contents;
  // Offsets count from the start of the profile. With four tags the contents begin at 128 + 4 + 48
  // = 180, and with a black point at 192. In the loop, the offset must be taken before the tag's
  // bytes are appended.
  const size_t first_offset = kHeaderSize + 4 + kEntrySize * tags.size();
  directory.number(tags.size(), 4);
  for (const Tag& tag : tags) {
    directory.text(tag.signature);
    directory.number(first_offset + contents.data.size(), 4);
    directory.number(tag.contents.data.size(), 4);
    contents.text(tag.contents.data);
  }
  return write_header(header, parameters, first_offset + contents.data.size()) &&
         header.send(sink) && directory.send(sink) && contents.send(sink);
}

}  // namespace rip
