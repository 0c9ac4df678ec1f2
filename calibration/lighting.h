// The light under which prints are looked at.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

using XyzColor = std::array<double, 3>;

struct lighting_record {
  std::string name, standard;
  XyzColor xyz = {};
  std::vector<std::array<double, 2>> spectrum;  // wavelength and power
};

// `path` is a resource's, as in "Lighting/Monitor D65". After a failure lighting_error_text says
// why.
std::optional<lighting_record> lighting_read(std::string_view path);
std::optional<lighting_record> lighting_parse(std::string_view text);
const std::string& lighting_error_text();

}  // namespace rip
