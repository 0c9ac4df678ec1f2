// Paths of resources, as a job may write them behind %fs%. None leads out of the data folder.
#include <cstdint>
#include <cstdlib>

#include "framework/resource_paths.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace rip;
  resource_homes.of_device = resource_homes.of_plugin = [](std::string_view name) {
    return std::optional(ResourceHome{std::string(name), "Type", "Devices/Type/"});
  };
  ResourceRequest request;
  if (!ParseResourcePath({reinterpret_cast<const char*>(data), size}, request)) return 0;
  std::string name;
  for (size_t attempt = 0; BuildResourcePath(ResourceOperation::open, attempt, request, name);
       ++attempt) {
    // A slash within an element is escaped.
    const size_t climb = ("/" + name + "/").find("/../");
    if (climb != name.npos && (climb < 2 || name[climb - 2] != '\\')) std::abort();
  }
  return 0;
}
