// The list is made by the build: tools/make_glyph_list.
#include "core/fonts/truetype/glyph_list.h"

#include <algorithm>

namespace rip {
namespace {

// Translates between character codes and glyph names with one table in order of code, by binary
// search from code to name and by a scan from name to code.
struct NamedCode {
  uint32_t code;
  const char* name;
};
constexpr NamedCode kNames[] = {
#include "glyph_list.inc"
};
// The binary search depends on this order.
static_assert(std::ranges::is_sorted(kNames, {}, &NamedCode::code));

}  // namespace

std::string_view glyph_name_for_code(uint32_t code) {
  const NamedCode* found = std::ranges::lower_bound(kNames, code, {}, &NamedCode::code);
  return found != std::end(kNames) && found->code == code ? found->name : "";
}

uint32_t code_for_glyph_name(std::string_view name) {
  // A name listed for several codes gives the lowest.
  const NamedCode* found = std::ranges::find(kNames, name, &NamedCode::name);
  return found != std::end(kNames) ? found->code : 0;
}

}  // namespace rip
