// The reader of measurements: a header, and for each colorant its tags and its readings.
#include "calibration/import_file.h"

#include <cmath>

#include "calibration/services.h"
#include "framework/config/config_fields.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// Turns the text of a measurement import into a list of colorants, in a fixed order: the header up
// to its count of colorants, then for each colorant its name, its tags and as many readings as
// announced. Reader keeps the unread text in rest_ and the current line in line_; take_tag cuts
// the tag off that line, so the code after it finds the bare value there. Methods return false on
// failure, having told the operator unless that operator has just declined a mismatch, and
// parse_import_file then gives back nothing instead of a partial list.
std::string as_name(std::string_view text) {
  return ConfigName(text).text();
}

bool is_blank(std::string_view text) {
  skip_white_space(text);
  return text.empty();
}

// The number has to fill the text but for white space after it, so "12 " passes while "12x", "0"
// and "-3" fail.
bool read_count(std::string_view text, int32_t& count) {
  return FwStrToL(text, 10, count) && is_blank(text) && count > 0;
}

class Reader {
 public:
  Reader(std::string_view text, const ImportExpectation& expected)
      : rest_(text), expected_(expected) {}

  bool read(std::vector<MeasuredColorant>& colorants) {
    int32_t count = 0;
    if (!read_header(count)) return false;
    // The list must come in empty, as its size is the loop's counter against the header's count.
    while (std::ssize(colorants) < count) {
      if (!read_colorant(colorants.emplace_back())) return false;
    }
    // Calls next_line and not need_line, because here the end of the text is the wanted result;
    // blank lines and ## lines may still follow the last reading.
    return !next_line() || calibration_refuse("Import data contains unexpected extra data");
  }

 private:
  bool next_line();
  bool need_line() { return next_line() || calibration_refuse("Import data is incomplete"); }
  // Leaves its value as the line.
  bool take_tag(std::string_view tag) {
    if (!line_.starts_with(tag)) return false;
    line_.remove_prefix(tag.size());
    return true;
  }
  bool unknown_tag() const {
    return calibration_refuse("Import data contains unknown tag at line %d: %s", number_, line_);
  }

  bool read_header(int32_t& count);
  bool read_tags(MeasuredColorant& colorant, int32_t& count);
  bool read_reading(MeasuredColorant& colorant);
  bool read_colorant(MeasuredColorant& colorant);

  std::string_view rest_, line_;
  int32_t number_ = 0;
  const ImportExpectation& expected_;
};

bool Reader::next_line() {
  while (!rest_.empty()) {
    line_ = rest_.substr(0, rest_.find_first_of("\r\n"));
    rest_.remove_prefix(line_.size());
    // A line may end in CR, LF or CR LF. Taking at most one of each keeps empty lines countable:
    // "a\r\n\r\nb" gives a, an empty line and b, with the numbers 1, 2 and 3.
    if (rest_.starts_with('\r')) rest_.remove_prefix(1);
    if (rest_.starts_with('\n')) rest_.remove_prefix(1);
    // Skipped lines are counted too, so that the number in an alert is the line's place in the
    // whole text.
    ++number_;
    if (!is_blank(line_) && !line_.starts_with("##")) return true;
  }
  return false;
}

bool Reader::read_header(int32_t& count) {
  // Device, profile and target may come in any order, but before #Colorants, which ends the
  // header. Profile and target are required, a device is not. Declining a question clears agreed,
  // which ends the loop with false and no further alert.
  bool has_profile = false, has_target = false, agreed = true;
  while (agreed && need_line()) {
    if (take_tag("#Device: ")) {
      agreed =
          line_ == expected_.device ||
          calibration_confirm(
              "Device '%t' used for import data does not match device '%t' of calibration "
              "set.\nImport anyway?",
              CalibrationDeviceDisplayName(line_), CalibrationDeviceDisplayName(expected_.device));
    } else if (take_tag("#Profile: ")) {
      has_profile = true;
      agreed = line_ == expected_.profile ||
               calibration_confirm(
                   "Profile '%t' used for import data does not match profile '%t' selected in "
                   "calibration set.\nImport anyway?",
                   line_, expected_.profile);
    } else if (take_tag("#Target: ")) {
      has_target = true;
      agreed = line_ == expected_.target ||
               calibration_confirm(
                   "Target '%t' used for import data does not match target '%t' being used for "
                   "calibration set.\nImport anyway?",
                   line_, expected_.target);
    } else if (take_tag("#Colorants: ")) {
      if (!has_profile) return calibration_refuse("Import data does not specify profile name");
      if (!has_target) return calibration_refuse("Import data does not specify target ID");
      return read_count(line_, count) ||
             calibration_refuse("Import data does not specify number of colorants correctly");
    } else {
      return unknown_tag();
    }
  }
  return false;
}

bool Reader::read_tags(MeasuredColorant& colorant, int32_t& count) {
  for (;;) {
    if (!need_line()) return false;
    // Leaves the loop with the count still in line_, where read_count finds it once the other two
    // tags are known to be there.
    if (take_tag("#Readings: ")) break;
    if (take_tag("#Measurement System: ")) {
      colorant.measurement_system = as_name(line_);
    } else if (take_tag("#Filter: ")) {
      colorant.filter = as_name(line_);
    } else {
      return unknown_tag();
    }
  }
  const std::string& name = colorant.name;
  if (!colorant.measurement_system) {
    return calibration_refuse("Import data does not specify measurement system for colorant '%t'",
                              name);
  }
  if (!colorant.filter) {
    return calibration_refuse("Import data does not specify filter for colorant '%t'", name);
  }
  if (!read_count(line_, count)) {
    return calibration_refuse(
        "Import data does not specify number of readings for colorant '%t' correctly", name);
  }
  return count <= MeasuredColorant::kMostReadings ||
         calibration_refuse(
             "Import data contains too many readings for colorant '%t', maximum is %d", name,
             MeasuredColorant::kMostReadings);
}

bool Reader::read_reading(MeasuredColorant& colorant) {
  const size_t comma = line_.find(',');
  if (comma == line_.npos) {
    return calibration_refuse(
        "Import data contains badly formed patch name: colorant '%t', patch '%s'", colorant.name,
        line_);
  }
  // For "C 50",0.45,0.1 the patch becomes C 50 and the number 0.45,0.1, from which FwStrToD takes
  // 0.45 and leaves ,0.1; a comma there is as good as the end.
  std::string_view patch = line_.substr(0, comma), number = line_.substr(comma + 1);
  if (patch.starts_with('"')) patch.remove_prefix(1);
  if (patch.ends_with('"')) patch.remove_suffix(1);
  // Of a colour's three components the first counts.
  constexpr double kLargest = 1e30;
  double value;
  // The comparison is negated so that NaN fails too. The limit lies below float's largest value,
  // about 3.4e38, so the cast to float further down can't overflow.
  if (!FwStrToD(number, value) || !(std::abs(value) < kLargest) ||
      !(is_blank(number) || number.starts_with(','))) {
    return calibration_refuse(
        "Import data contains badly formed reading: colorant '%t', reading '%s'", colorant.name,
        line_.substr(comma + 1));
  }
  colorant.readings.push_back({as_name(patch), float(value)});
  return true;
}

bool Reader::read_colorant(MeasuredColorant& colorant) {
  if (!need_line()) return false;
  if (!take_tag("#Colorant: ")) {
    return calibration_refuse("Import data does not contain expected colorant name at line %d: %s",
                              number_, line_);
  }
  colorant.name = as_name(line_);
  int32_t count = 0;
  if (!read_tags(colorant, count)) return false;
  while (std::ssize(colorant.readings) < count) {
    if (!need_line() || !read_reading(colorant)) return false;
  }
  return true;
}

}  // namespace

std::optional<std::vector<MeasuredColorant>> parse_import_file(std::string_view text,
                                                               const ImportExpectation& expected) {
  std::vector<MeasuredColorant> colorants;
  if (!Reader(text, expected).read(colorants)) return {};
  return colorants;
}

}  // namespace rip
