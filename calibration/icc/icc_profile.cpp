// Opening a profile.
#include "calibration/icc/icc_profile.h"

#include <algorithm>
#include <cmath>

#include "calibration/services.h"

namespace rip {
namespace {

constexpr size_t kHeaderSize = 128, kEntrySize = 12;
constexpr size_t kLongestText = 1000;  // what strings in files and jobs can hold, with escapes
constexpr XyzColor kD50 = {0.9642, 1, 0.8249};

// Gives -1 for a space that is not known here, which makes check_spaces() reject it as a data
// space.
int channels_of(IccSignature space) {
  constexpr IccSignature kOfThree[] = {"RGB "_icc, "CMY "_icc, "Lab "_icc, "XYZ "_icc, "HSV "_icc,
                                       "HLS "_icc, "Luv "_icc, "YCbr"_icc, "Yxy "_icc};
  if (space == "GRAY"_icc) return 1;
  if (space == "CMYK"_icc) return 4;
  return std::ranges::count(kOfThree, space) ? 3 : -1;
}

IccHeader header_of(IccBytes file) {
  // Designated initialisers must follow the order of the fields in IccHeader, which is why the
  // offsets jump about.
  return {.cmm = file.u32(4),
          .device_class = file.u32(12),
          .data_space = file.u32(16),
          .connection_space = file.u32(20),
          .platform = file.u32(40),
          .manufacturer = file.u32(48),
          .version = file.u32(8),
          .flags = file.u32(44),
          .intent = file.u32(64),
          .date = file.date(24),
          .illuminant = file.xyz(68)};
}

bool check_spaces(IccProfile& profile) {
  constexpr IccSignature kLinked[] = {"GRAY"_icc, "RGB "_icc, "CMY "_icc, "CMYK"_icc};
  const IccSignature other = profile.header.connection_space;
  profile.data_channels = channels_of(profile.header.data_space);
  profile.connection_channels = channels_of(other);
  if (profile.data_channels < 0) {
    calibration_report("Profile rejected as %d is not a valid number of color channels\n",
                       profile.data_channels);
    return false;
  }
  // A link leads to another device, so it must end in a device space; any other profile must end
  // in Lab or XYZ. All the spaces accepted here are known to channels_of(), so connection_channels
  // is 1, 3 or 4 after success.
  if (profile.is_link() ? std::ranges::count(kLinked, other) > 0
                        : other == "Lab "_icc || other == "XYZ "_icc) {
    return true;
  }
  calibration_report("Profile rejected as %s is not one of the connection spaces we use\n",
                     icc_signature_text(other));
  return false;
}

// Fills `tags` until it holds `count` entries, so it has to come in empty. IccProfile::tag()
// relies on the bounds checked here when it cuts out its view.
IccResult read_directory(IccBytes file, std::vector<icc_tag_entry>& tags) {
  constexpr size_t kFirst = kHeaderSize + 4;
  if (file.size() < kFirst) return IccResult::io_error;
  const size_t count = file.u32(kHeaderSize);
  // Dividing the space that is left avoids a product that could overflow: a file of 156 bytes has
  // 24 after the count, room for two entries.
  if (count > (file.size() - kFirst) / kEntrySize) return IccResult::inconsistent;
  for (size_t at = kFirst; tags.size() < count; at += kEntrySize) {
    const icc_tag_entry entry = {file.u32(at), file.u32(at + 4), file.u32(at + 8)};
    // Added in 64 bits, because in 32 an offset of FFFFFFF0h and a size of 20h would wrap round to
    // 10h and pass. An offset below 132 would point into the header or the count.
    if (entry.offset < kFirst || uint64_t(entry.offset) + entry.size > file.size()) {
      return IccResult::inconsistent;
    }
    tags.push_back(entry);
  }
  return IccResult::ok;
}

bool is_near(const XyzColor& one, const XyzColor& other) {
  return std::ranges::equal(one, other, [](double a, double b) { return std::abs(a - b) < 0.001; });
}

bool is_positive(const XyzColor& color) {
  return std::ranges::min(color) > 0;
}

// Leaves an illuminant with positive parts and a Y of exactly 1, on which the divisions and the
// Lab conversion in the patches depend.
void settle_illuminant(IccProfile& profile) {
  XyzColor& illuminant = profile.illuminant = profile.header.illuminant;
  const std::optional<lighting_record> d50 = lighting_read("Lighting/Graphic Arts D50");
  const std::optional<lighting_record> d65 = lighting_read("Lighting/Monitor D65");
  // Needs both records; without them the header's value is kept if it is usable. A near match is
  // replaced by the record's own numbers, since the header's fixed point rounds: 0.9642 is stored
  // as about 0.964203.
  if (d50 && d65) {
    if (is_near(illuminant, d50->xyz)) {
      illuminant = d50->xyz;
    } else if (is_near(illuminant, d65->xyz)) {
      illuminant = d65->xyz;
      profile.illuminant_name = "D65";
    } else {
      calibration_report("ICC Profile illuminant is invalid - assuming D50\n");
    }
  }
  // No colour space would take it for its white.
  if (!is_positive(illuminant) || illuminant[1] != 1) illuminant = kD50;
}

void settle_media_white(IccProfile& profile) {
  // Set first, so that every way out leaves a usable white. This is why the illuminant has to be
  // settled before.
  profile.media_white = profile.illuminant;
  // The tag of a monitor has the white that it was measured with, but its colours are adapted.
  if (profile.header.device_class == "mntr"_icc) return;
  const std::optional<XyzColor> white = profile.icc_read_xyz_tag("wtpt"_icc);
  if (white && is_positive(*white)) {
    profile.media_white = *white;
  } else if (white) {
    calibration_report("Media white point value is invalid - using illuminant instead\n");
  } else if (!profile.is_link()) {
    calibration_report("Media white point tag not found - using illuminant instead\n");
  }
}

}  // namespace

std::string icc_signature_text(IccSignature signature) {
  std::string letters;
  for (int shift : {24, 16, 8, 0}) letters += char(signature >> shift);
  if (std::ranges::all_of(letters, [](char c) { return c >= ' ' && c <= '~'; })) {
    return "'" + letters + "'";
  }
  return FwFormat(FormatMode::plain, "%08xh", signature);
}

IccDate IccBytes::date(size_t at) const {
  IccDate date;
  for (size_t i = 0; i < date.size(); ++i) date[i] = u16(at + 2 * i);
  return date;
}

// Meant for a fresh profile, as the directory is appended to `tags`. The checks go from cheap to
// detailed, and a failure can leave the fields partly filled.
IccResult IccProfile::open(std::string file) {
  bytes = std::move(file);
  const IccBytes all = {bytes};
  if (all.size() < kHeaderSize) return IccResult::io_error;
  if (all.u32(36) != "acsp"_icc) return IccResult::not_a_profile;
  if (all.size() > kLargest) return IccResult::no_memory;
  header = header_of(all);
  // The major version is the top byte: 02400000h gives 2 and passes, while 1 is refused.
  if (header.version >> 24 < 2) return IccResult::bad_version;
  if (!check_spaces(*this)) return IccResult::not_a_profile;
  if (IccResult result = read_directory(all, tags); result != IccResult::ok) return result;
  settle_illuminant(*this);
  settle_media_white(*this);
  // Only the tag's presence is required. If its type cannot be read, the description stays empty
  // and the profile still opens.
  if (!icc_find_tag("desc"_icc)) return IccResult::not_a_profile;
  description = icc_read_text_tag("desc"_icc);
  manufacturer = icc_read_text_tag("dmnd"_icc);
  model = icc_read_text_tag("dmdd"_icc);
  copyright = icc_read_text_tag("cprt"_icc);
  return IccResult::ok;
}

// With duplicate signatures the first entry wins. The pointer leads into `tags` and lasts only
// while that is unchanged.
const icc_tag_entry* IccProfile::icc_find_tag(IccSignature signature) const {
  auto found = std::ranges::find(tags, signature, &icc_tag_entry::signature);
  return found == tags.end() ? nullptr : &*found;
}

std::optional<IccBytes> IccProfile::tag(IccSignature signature, IccSignature type,
                                        size_t least_size) const {
  const icc_tag_entry* entry = icc_find_tag(signature);
  if (!entry || entry->size < least_size) return {};
  // The view starts at the tag's type, so its contents begin at byte 8. It points into `bytes` and
  // must not outlive them.
  const IccBytes data = {std::string_view(bytes).substr(entry->offset, entry->size)};
  return data.u32(0) == type ? std::optional(data) : std::nullopt;
}

std::optional<XyzColor> IccProfile::icc_read_xyz_tag(IccSignature signature) const {
  // Eight bytes of type and reserved space, then three numbers of four bytes each.
  const std::optional<IccBytes> data = tag(signature, "XYZ "_icc, 20);
  return data ? std::optional(data->xyz(8)) : std::nullopt;
}

// Takes a plain text from byte 8, or a description whose length stands at byte 8 and whose letters
// start at 12. The least size of 12 keeps the subtraction from going below zero. Another type,
// such as 'mluc', yields nothing.
std::optional<std::string> IccProfile::icc_read_text_tag(IccSignature signature) const {
  std::string_view text;
  if (const std::optional<IccBytes> plain = tag(signature, "text"_icc, 8)) {
    text = plain->bytes.substr(8);
  } else if (const std::optional<IccBytes> counted = tag(signature, "desc"_icc, 12);
             counted && counted->u32(8) <= counted->size() - 12) {
    text = counted->bytes.substr(12, counted->u32(8));
  } else {
    return {};
  }
  // Ends at the first zero byte or after 1000 characters, whichever comes first; when there is no
  // zero, find() returns the largest value and the limit applies.
  return std::string(text.substr(0, std::min(text.find('\0'), kLongestText)));
}

}  // namespace rip
