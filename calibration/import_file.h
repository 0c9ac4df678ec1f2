// The file in which a measuring tool leaves what it has read on a target.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct MeasuredColorant {
  static constexpr int32_t kMostReadings = 36;
  struct Reading {
    std::string patch;
    float value;
  };

  std::string name;
  std::optional<std::string> measurement_system = {}, filter = {};  // both are there in the end
  std::vector<Reading> readings = {};
};

// What the readings should have been made for. Where the file says otherwise the operator is asked.
struct ImportExpectation {
  std::string device, profile, target;
};

// What is wrong is said in an alert.
std::optional<std::vector<MeasuredColorant>> parse_import_file(std::string_view text,
                                                               const ImportExpectation& expected);

}  // namespace rip
