// The two lists of a plug-in package: what is to be installed, and into which RIPs.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct PackageList {
  std::string folder;  // of the package
  // Files or folders, and for each the folder of the data folder that it goes into.
  std::vector<std::string> sources;
  std::vector<std::string> targets;
};
PackageList parse_package_list(std::string_view text);

// The data folders of "dv_plug.txt", each once.
std::vector<std::string> parse_rip_list(std::string_view text);

// Where the source goes below a data folder, under its own last name. Empty when that would lead
// anywhere else.
std::string installed_name(std::string_view source, std::string_view target);

}  // namespace rip
