// Where the project and its build lie. These are functions, since a path in every test's compile
// line would keep the compiler's cache from serving one checkout what another has compiled.
#pragma once

#include <string>

namespace rip {

std::string in_project(const std::string& path);
std::string in_build(const std::string& path);

}  // namespace rip
