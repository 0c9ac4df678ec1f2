// The installer's two lists: whatever they say, nothing is to go outside a data folder.
// links: pluginstaller_parts
#include <cstdint>
#include <cstdlib>
#include <filesystem>

#include "tools/pluginstaller/package.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace rip;
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  for (const std::string& folder : parse_rip_list(text)) {
    if (folder.empty()) abort();
  }
  const PackageList list = parse_package_list(text);
  for (size_t i = 0; i < std::min(list.sources.size(), list.targets.size()); ++i) {
    const std::string name = installed_name(list.sources[i], list.targets[i]);
    const std::string place = (std::filesystem::path("/rip/DV") / name).lexically_normal();
    if (!name.empty() && (!place.starts_with("/rip/DV/") || place == "/rip/DV/")) abort();
  }
  return 0;
}
