// The comments that say where a resource has come from. They are for the eye: a tag that can't be
// read is left out, and costs no conversion.
#include "calibration/icc/icc_resource_text.h"

#include <algorithm>
#include <bit>

#include "calibration/safe_text.h"
#include "calibration/services.h"
#include "core/system/date_text.h"

namespace rip {
namespace {

// Builds the PostScript comments that head a colour space or rendering dictionary, and the numbers
// of its XUID. The small put functions each write one kind of value behind a prefix, and the two
// members of IccText call them in a fixed order to append to the shared text. Optional values and
// tags are tested first, so an absent one leaves no line. Text from the profile passes through
// comment_text before it is written. icc_identity stands apart and joins the present time to the
// date of the profile.
constexpr const char* kXyzLine = "%s: (%#g %#g %#g)\n";

platform::LocalTime now() {
  return platform::local_time(platform::seconds_since_1970());
}

// The prefix stands before each of its lines.
void put_lines(IccText& out, std::string_view prefix, const std::optional<std::string>& text) {
  if (!text) return;
  // Every line needs the prefix, or the rest of a text with line breaks would be run as
  // PostScript. The test includes the end of the text, so an empty one still gives a single line
  // with the prefix.
  for (size_t start = 0, end; start <= text->size(); start = end + 1) {
    end = std::min(text->find('\n', start), text->size());
    out.put("%s %s\n", prefix, comment_text(text->substr(start, end - start)));
  }
}

void put_signature(IccText& out, const char* prefix, IccSignature signature) {
  out.put("%s %s\n", prefix, comment_text(icc_signature_text(signature)));
}

void put_date(IccText& out, const char* prefix, const IccDate& date) {
  out.put("%s %d/%02d/%02d %02d:%02d:%02d\n", prefix, date[0], date[1], date[2], date[3], date[4],
          date[5]);
}

void put_color(IccText& out, const char* prefix, const XyzColor& color) {
  out.put(kXyzLine, prefix, color[0], color[1], color[2]);
}

void put_point(IccText& out, const char* prefix, const std::optional<XyzColor>& point) {
  if (point) out.put("%s [%#g %#g %#g ]\n", prefix, (*point)[0], (*point)[1], (*point)[2]);
}

void put_screens(IccText& out, IccBytes data) {
  constexpr const char* kSpots[] = {"Unknown", "Default", "Round", "Diamond", "Ellipse",
                                    "Line",    "Square",  "Cross", "UnKnOwN!"};
  constexpr size_t kFirst = 16, kSize = 12, kMost = 16;
  // The count in the tag is held to the entries that fit and to 16. The caller has to ensure 16
  // bytes, or the subtraction would wrap round.
  const size_t count = std::min({size_t{data.u32(12)}, (data.size() - kFirst) / kSize, kMost});
  for (size_t i = 0, at = kFirst; i < count; ++i, at += kSize) {
    // The prefix goes in as an argument because its percent sign would otherwise be read as part
    // of the format.
    out.put("%s [%d] Frequency %#g Angle %#g Spot %s\n", "% Screening Data:", int32_t(i),
            data.fixed(at), data.fixed(at + 4),
            kSpots[std::min<size_t>(data.u32(at + 8), std::size(kSpots) - 1)]);
  }
}

std::string moment(const IccDate& date) {
  // Months count as 31 days, so the first number isn't a true count of days, but different dates
  // never share one. 5 March 2024 gives 31 * 24290 + 5 = 752995, and 10:20:30 gives 37230.
  return FwFormat(FormatMode::plain, "%d %d", 31 * (12 * date[0] + date[1] - 1) + date[2],
                  3600 * date[3] + 60 * date[4] + date[5]);
}

}  // namespace

void IccText::put_matrix_abc(size_t indent, const IccMatrix& matrix) {
  // The second string is as long as the key, so the lower rows line up under the first.
  const std::string key = std::string(indent, ' ') + "/MatrixABC [", below(key.size(), ' ');
  put_xyz(key + "%f %f %f \n", matrix[0]);
  put_xyz(below + "%f %f %f \n", matrix[1]);
  put_xyz(below + "%f %f %f]\n", matrix[2]);
}

void IccText::icc_write_header_comments(const IccProfile& profile, IccCapability kind,
                                        std::string_view title) {
  constexpr const char* kIntents[] = {"Perceptual", "Relative Colorimetric", "Saturation",
                                      "Absolute Colorimetric", "!Unknown!"};
  const IccHeader& header = profile.header;
  const bool is_rendering = kind >= kIccPerceptual;
  const char* space = kind == kIccDeviceLink ? "device link color space" : "color space";
  const size_t intent =
      is_rendering ? size_t(std::countr_zero(uint32_t{kind} / kIccPerceptual)) : header.intent;
  text += "%!PS-Adobe-3.0\n";
  if (!title.empty()) text += "%%Title: " + comment_text(title) + "\n";
  // Added without put, so both percent signs stay, as structuring comments need them.
  text += "%%ICC Profile\n%%Creator: Tessarine from ICC 3.0 import to ";
  text += is_rendering ? "color rendering dictionary" : space;
  text += "\n%%CreationDate: " + date_text(now()) + "\n%%For: Tessarine\n";
  put_lines(*this, "%", profile.copyright.value_or("Unknown"));
  put_signature(*this, "% Platform:", header.platform);
  put("%% Flags %08x\n", header.flags);
  put_signature(*this, "% Manufacturer:", header.manufacturer);
  put("%% RenderingIntent: %s\n", kIntents[std::min(intent, kIccIntents)]);
  put_color(*this, "% Illuminant", header.illuminant);
  put("%% Version: %08x\n", header.version);
}

void IccText::icc_write_profile_comments(const IccProfile& profile) {
  const IccHeader& header = profile.header;
  put_lines(*this, "% ProfileDescription:", profile.description);
  put_signature(*this, "% Color Management Module Identifier:", header.cmm);
  put_signature(*this, "% Device Class:", header.device_class);
  put_signature(*this, "% Input Color Space:", header.data_space);
  put_signature(*this, "% Profile ConnectionSpace:", header.connection_space);
  put_date(*this, "% Profile Creation Date:", header.date);
  put_lines(*this, "% Copyright:", profile.copyright);
  put_lines(*this, "% Device Manufacture:", profile.manufacturer);
  put_lines(*this, "% Device Model:", profile.model);
  // Here and below, the size asked for reaches to the end of the last value read: 8 + 4 for this
  // signature, 8 + 12 for a date, and 32 + 4 for the viewing conditions.
  if (auto data = profile.tag("tech"_icc, "sig "_icc, 12)) {
    put_signature(*this, "% Device Technology:", data->u32(8));
  }
  if (auto data = profile.tag("calt"_icc, "dtim"_icc, 20)) {
    put_date(*this, "% Calibration Date:", data->date(8));
  }
  put_lines(*this, "% Screening Description:", profile.icc_read_text_tag("scrd"_icc));
  if (auto data = profile.tag("scrn"_icc, "scrn"_icc, 16)) put_screens(*this, *data);
  put_point(*this, "% Media WhitePoint:", profile.icc_read_xyz_tag("wtpt"_icc));
  put_point(*this, "% Media BlackPoint:", profile.icc_read_xyz_tag("bkpt"_icc));
  if (auto data = profile.tag("view"_icc, "view"_icc, 36)) {
    put_color(*this, "% Illuminant", data->xyz(8));
    put_color(*this, "% Surround", data->xyz(20));
    put("%s %08x\n", "% Illuminant type:", data->u32(32));
  }
}

std::string icc_identity(const IccProfile& profile, int32_t kind) {
  const platform::LocalTime time = now();
  // The service may be unset, and then the number is 0.
  const int32_t oem = calibration_services.oem_number ? calibration_services.oem_number() : 0;
  // The present time makes a later import of the same profile a new resource, so an interpreter
  // won't take it for one that it has cached.
  return FwFormat(FormatMode::plain, "124 %d %d %s %s", oem, kind,
                  moment({time.year, time.month, time.day, time.hour, time.minute, time.second}),
                  moment(profile.header.date));
}

}  // namespace rip
