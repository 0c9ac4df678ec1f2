/*
 * Puts paths behind root folders that are compiled in as macros.
 */
#include "tests/tools/places.h"

namespace rip {

std::string in_project(const std::string& path) {
  return PROJECT_ROOT "/" + path;
}

std::string in_build(const std::string& path) {
  return BINARY_ROOT "/" + path;
}

}  // namespace rip
