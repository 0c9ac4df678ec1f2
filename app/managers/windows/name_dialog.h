// Asks for the name under which a new setup is saved.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace rip {

// It lists those that there are. The dialog stays open until `accepts` does, which says why not.
std::optional<std::string> AskSetupName(const std::vector<std::string>& existing,
                                        const std::function<bool(const std::string&)>& accepts);

}  // namespace rip
