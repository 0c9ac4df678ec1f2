// Passwords in settings files are encrypted, with a key that only the program's account can read.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace rip {

// As hexadecimal digits. Nothing when there is no key and none can be made.
std::optional<std::string> EncryptPassword(std::string_view password);
// Nothing for a text that was not made with this data folder's key.
std::optional<std::string> DecryptPassword(std::string_view text);

}  // namespace rip
