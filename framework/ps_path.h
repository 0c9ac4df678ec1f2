// Names of files on PostScript devices, %device%folder/leaf, in which a backslash takes the special
// meaning from the '%', '/' or '\' after it.
#pragma once

#include <string>
#include <string_view>

namespace rip {

// What follows the device, and what follows the last folder.
std::string_view FwPsPathSkipDevice(std::string_view name);
std::string_view FwPsPathLeafName(std::string_view name);
// Answers whether it added one; a name without folders and leaf gets none.
bool FwPsPathEnsureTrailingSlash(std::string& name);
// Takes the next element off the path, up to a '/' that stays.
std::string_view FwPsPathTakeElement(std::string_view& path);

std::string FwPsPathEscaped(std::string_view name);
std::string FwPsPathUnescaped(std::string_view name);

}  // namespace rip
