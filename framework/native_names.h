// Which names a volume can keep as they are, and short ones for those that it can't. The rules are
// those of the strictest systems that a data folder may be shared with or copied to.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace rip {

enum NameKind : int { kShortNames = 0, kLongNames = 1 };

// What two names have in common when a volume of the kind takes them for the same; nothing for a
// name that it refuses.
std::optional<std::string> CanonicalNameForKind(std::string_view name, NameKind kind);

// Texts and the shorter ones that stand for them; a later pair goes before an earlier one.
using NameReductions = std::vector<std::pair<std::string, std::string>>;

// At most eight bytes that every volume takes, and that remind of the name.
std::string MakeShortNameStem(std::string_view name, const NameReductions& reductions);

}  // namespace rip
