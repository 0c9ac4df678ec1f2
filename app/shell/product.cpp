// Which product this is.
#include "app/shell/product.h"

#include <algorithm>

namespace rip {
namespace {

// The position is the number, so "TKP" is 2; inserting a name before others renumbers them.
constexpr const char* kColorSystems[] = {"ICC", "TSCS", "TKP", "TFCS"};
int32_t oem_number = 0;

}  // namespace

const char* GetColorSystemName(int number) {
  return number >= 0 && number < std::ssize(kColorSystems) ? kColorSystems[number] : nullptr;
}

int GetColorSystemNumber(std::string_view name) {
  // Comparing with a `string_view` compares the characters, not the pointers, and case counts.
  auto found = std::ranges::find(kColorSystems, name);
  return found == std::end(kColorSystems) ? -1 : static_cast<int>(found - kColorSystems);
}

void set_oem_number(int32_t number) {
  oem_number = number;
}

int32_t get_oem_number() {
  return oem_number;
}

}  // namespace rip
