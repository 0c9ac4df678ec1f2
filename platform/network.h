// The names and addresses of machines.
#pragma once

#include <string>
#include <vector>

namespace rip::platform {

struct HostEntry {
  std::vector<std::string> names;      // the official one first
  std::vector<std::string> addresses;  // in figures, of both versions
};
// May wait for a name server. Both lists are empty for a name that nobody knows.
HostEntry look_up_host(const std::string& name);

}  // namespace rip::platform
