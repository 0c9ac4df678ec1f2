// A calibration profile: what a device is good for, how readings of its prints become tints, which
// rendering dictionaries it has, and how its colours look. The looks stand behind a marker in the
// file, so that the header can be read without them.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "calibration/lighting.h"
#include "framework/format.h"

namespace rip {

enum class calprofile_color_kind { unknown = -1, gray = 0, rgb = 1, cmy = 2, cmyk = 3, named = 4 };
std::vector<std::string> calprofile_channels_of(calprofile_color_kind kind);
const char* calprofile_space_name(calprofile_color_kind kind);  // of the first four

using ProfilePairs = std::vector<std::array<double, 2>>;
using ProfileResolution = std::array<int32_t, 2>;

struct calprofile_conversion_table {
  std::string name;     // of the measurement system
  ProfilePairs values;  // a measurement and the light that it stands for; 1 is paper
  std::optional<std::string> filter = {};
  bool relative = false;  // readings say how far a patch is from what it should be
  bool subtract_paper_white = false;
  std::optional<std::string> formula = {};

  // Readings are dot areas in percent then, and the table's measurements densities.
  bool is_murray_davies() const { return formula == "Murray-Davies"; }
};

struct calprofile_linearization {
  std::string channel_color;
  ProfilePairs default_curve = {};
  std::vector<calprofile_conversion_table> tables = {};
};

struct calprofile_patch {
  char name[8] = {};
  XyzColor xyz = {};

  void set_name(std::string_view text) { name[text.copy(name, sizeof name - 1)] = 0; }
};

struct calprofile_external_crd {
  std::string style, file_name;
};

struct calprofile_halftone {
  int32_t frequency = 0;
  std::string spot_function = {};
};

// A text that is not given is written as "Unknown". An empty list of what it is valid for means
// any.
struct calprofile {
  using Text = std::optional<std::string>;
  static constexpr int32_t kNoPatch = -1;

  int32_t version = 0;
  Text profile_id, last_modified;
  calprofile_color_kind color_kind = calprofile_color_kind::unknown;
  std::vector<std::string> channel_names;
  Text device_type, device_serial, media_type, colorant_type;
  ProfileResolution resolution = {};
  std::optional<calprofile_halftone> halftone;  // none: continuous tones
  Text valid_for_comment;
  std::vector<std::string> valid_device_types, valid_media_types, valid_colorant_types;
  std::vector<ProfileResolution> valid_resolutions;
  std::vector<calprofile_halftone> valid_halftones;
  Text comments;
  Text linearization_name;
  std::vector<calprofile_linearization> linearizations;
  std::vector<calprofile_external_crd> external_crds;
  bool measurement_data_present = false;

  Text measuring_instrument, illuminant;
  XyzColor illuminant_xyz = {};
  Text observer;
  std::vector<calprofile_patch> patches;
  std::vector<double> color_values;  // one for each channel, patch after patch
  int32_t white_patch = kNoPatch, black_patch = kNoPatch;
  std::optional<XyzColor> relative_white, relative_black;
  Text default_black_generation;
  std::array<int32_t, 3> render_table_size = {};

  const calprofile_linearization* linearization_of(std::string_view channel) const;
};

// As a profile has its dates: year/month/day/hour/minute/second.
std::string calprofile_date(const std::array<int32_t, 6>& date);
std::string calprofile_date_now();

constexpr std::string_view kColorDataMarker = "### Color data follows (do not edit this line) ###";

// `path` is a resource's. Without `full` the colour data is not looked at.
std::optional<calprofile> calprofile_read(std::string_view path, bool full);
std::optional<calprofile> calprofile_parse(std::string_view text, std::string_view leaf, bool full);
bool calprofile_validate(const calprofile& profile);

// `header_line` is a further comment for the top of the file.
std::string calprofile_text(const calprofile& profile, std::string_view header_line = {});
bool write_colour_profile(std::string_view path, const calprofile& profile,
                          std::string_view header_line = {});

// Why the last reading or check has failed. The first reason stays, until an empty one clears it.
const std::string& calprofile_error_text();
bool calprofile_keep_error(std::string reason);  // always false
template <typename... Arguments>
bool calprofile_set_error(std::string_view format, const Arguments&... arguments) {
  return calprofile_keep_error(FwFormat(FormatMode::plain, format, arguments...));
}

}  // namespace rip
