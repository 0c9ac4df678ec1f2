// Which product this is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace rip {

constexpr const char* GetProductName() {
  return "Corvel RIP";
}
constexpr const char* kAboutTitle = "About Corvel RIP";
constexpr const char* kColorLabel = "Color:";
constexpr const char* kFullColorSystemLabel = "TFCS - Tessarine Full Color System";
constexpr const char* kColorSetupManagerTitle = "Color Setup Manager";

inline std::string GetAboutMenuItem() {
  return std::string("A,,") + kAboutTitle;
}

// Null and -1 for one that does not exist.
const char* GetColorSystemName(int number);
int GetColorSystemNumber(std::string_view name);

// Goes into the identifiers of rendering dictionaries that are made here.
void set_oem_number(int32_t number);
int32_t get_oem_number();

}  // namespace rip
