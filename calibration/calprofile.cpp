// What makes a profile sound.
#include "calibration/calprofile.h"

#include <algorithm>

#include "framework/text.h"
#include "platform/clock.h"

namespace rip {
namespace {

using Kind = calprofile_color_kind;

std::string error_text;

// Which way one column of the pairs runs, by its ends.
struct Run {
  Run(const ProfilePairs& pairs, size_t column)
      : rises(pairs.front()[column] < pairs.back()[column]) {
    for (size_t i = 1; i < pairs.size(); ++i) {
      const double step = pairs[i][column] - pairs[i - 1][column];
      turns |= rises ? step < 0 : step > 0;
      pauses |= step == 0;
    }
  }
  const char* word() const { return rises ? "increasing" : "decreasing"; }

  bool rises;
  bool turns = false, pauses = false;
};

bool check_default_curve(const ProfilePairs& curve, const std::string& channel) {
  if (curve.front()[0] != 0 || curve.back()[0] != 1) {
    return calprofile_set_error("range of x coords in default curve for channel %s is not 0 to 1",
                                channel);
  }
  if (Run(curve, 0).turns) {
    return calprofile_set_error("x coords in default curve for channel %s are not increasing",
                                channel);
  }
  const Run y(curve, 1);
  return !y.turns || calprofile_set_error("y coords in default curve for channel %s are not %s",
                                          channel, y.word());
}

bool check_table(const calprofile_conversion_table& table, const std::string& channel) {
  const Run x(table.values, 0), y(table.values, 1);
  if (x.turns) {
    return calprofile_set_error("x coords in conversion table '%s' for channel %s are not %s",
                                table.name, channel, x.word());
  }
  return !(y.turns || y.pauses) ||
         calprofile_set_error(
             "y coords in conversion table '%s' for channel %s are not strictly %s", table.name,
             channel, y.word());
}

bool check_linearization(const calprofile_linearization& one) {
  if (one.default_curve.size() < 2) {
    return calprofile_set_error("insufficient number of default curve values");
  }
  if (one.tables.empty()) return calprofile_set_error("invalid number of conversion tables");
  if (std::ranges::any_of(one.tables, [](const auto& table) { return table.values.size() < 2; })) {
    return calprofile_set_error("insufficient number of values in conversion table");
  }
  return check_default_curve(one.default_curve, one.channel_color) &&
         std::ranges::all_of(
             one.tables, [&](const auto& table) { return check_table(table, one.channel_color); });
}

bool check_linearizations(const calprofile& profile) {
  if (profile.linearizations.empty()) return true;
  for (const std::string& channel : profile.channel_names) {
    if (!profile.linearization_of(channel)) {
      return calprofile_set_error(
          "incorrect combination of linearizations for profile color space");
    }
  }
  return std::ranges::all_of(profile.linearizations, check_linearization);
}

constexpr auto has_negative = [](const auto& numbers) { return std::ranges::min(numbers) < 0; };

}  // namespace

std::string calprofile_date(const std::array<int32_t, 6>& date) {
  return FwFormat(FormatMode::plain, "%4d/%02d/%02d/%02d/%02d/%02d", date[0], date[1], date[2],
                  date[3], date[4], date[5]);
}

std::string calprofile_date_now() {
  const platform::LocalTime now = platform::local_time(platform::seconds_since_1970());
  return calprofile_date({now.year, now.month, now.day, now.hour, now.minute, now.second});
}

std::vector<std::string> calprofile_channels_of(Kind kind) {
  if (kind == Kind::gray) return {"Gray"};
  if (kind == Kind::rgb) return {"Red", "Green", "Blue"};
  if (kind == Kind::cmy) return {"Cyan", "Magenta", "Yellow"};
  if (kind == Kind::cmyk) return {"Cyan", "Magenta", "Yellow", "Black"};
  return {};
}

const char* calprofile_space_name(Kind kind) {
  constexpr const char* kNames[] = {"DeviceGray", "DeviceRGB", "DeviceCMY", "DeviceCMYK"};
  return kind >= Kind::gray && kind <= Kind::cmyk ? kNames[int(kind)] : "Unknown";
}

const calprofile_linearization* calprofile::linearization_of(std::string_view channel) const {
  auto found = std::ranges::find(linearizations, channel, &calprofile_linearization::channel_color);
  return found == linearizations.end() ? nullptr : &*found;
}

bool calprofile_validate(const calprofile& profile) {
  if (profile.version != 1) return calprofile_set_error("incorrect ProfileVersion number");
  if (profile.color_kind == Kind::unknown || profile.channel_names.empty()) {
    return calprofile_set_error("incorrect ProfileColorSpace value");
  }
  if (has_negative(profile.resolution)) return calprofile_set_error("negative value in Resolution");
  if (profile.halftone && profile.halftone->frequency < 0) {
    return calprofile_set_error("negative halftone frequency value");
  }
  if (std::ranges::any_of(profile.valid_resolutions, has_negative)) {
    return calprofile_set_error("negative value in ValidForResolutions");
  }
  if (std::ranges::any_of(profile.valid_halftones, [](auto& one) { return one.frequency < 0; })) {
    return calprofile_set_error("negative frequency value in ValidForHalftones");
  }
  if (!check_linearizations(profile)) return false;
  return !has_negative(profile.render_table_size) ||
         calprofile_set_error("negative RenderTableNa, RenderTableNb or RenderTableNc value");
}

const std::string& calprofile_error_text() {
  return error_text;
}

bool calprofile_keep_error(std::string reason) {
  constexpr size_t kLongest = 256;
  reason.resize(FwStrWholeCharacters(reason, kLongest));
  if (reason.empty() || error_text.empty()) error_text = std::move(reason);
  return false;
}

}  // namespace rip
