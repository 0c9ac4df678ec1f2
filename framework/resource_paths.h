// Settings and resources are asked for by what they are, as in "Page Setup/Proof" or
// "DeviceCMYK/Profile/TIFF/Linear". Such a path stands for one or more files of the data folder,
// which are tried in their order.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// Where a device or plug-in keeps what comes with it.
struct ResourceHome {
  std::string device;
  std::string type;
  std::string folder;  // a name in the data folder that ends in '/'
};

// Filled by the program that knows devices. Where one is empty there is no such thing.
struct ResourceHomes {
  using Finder = std::function<std::optional<ResourceHome>(std::string_view name)>;

  Finder of_device;
  Finder of_device_type;
  Finder of_plugin;
  // Of the pages that are being made.
  std::function<std::string()> current_device;
  std::function<std::string()> current_colour_space;
};
extern ResourceHomes resource_homes;

struct ResourceKind;

struct ResourceRequest {
  bool factory = false;
  std::string colour_space;
  const ResourceKind* kind = nullptr;
  std::string sub_kind;  // of a calibration
  std::string named;     // device, type or plug-in
  std::string rest;
  ResourceHome home;
};

bool ParseResourcePath(std::string_view path, ResourceRequest& request);

enum class ResourceOperation { open = 1, status = 2, list = 3, rename = 4, remove = 5 };
// The file of that try, from 0, by its name in the data folder; false behind the last.
bool BuildResourcePath(ResourceOperation operation, size_t attempt, const ResourceRequest& request,
                       std::string& name);

// Paths of the system: the first of its files that is there, and the one that is written. Empty
// for none.
std::string FindResourceFile(std::string_view path);
std::string ResourceFileToWrite(std::string_view path);

// The paths of all resources of a request's kind and folder, whatever its last element is. `trying`
// hears of each place that is looked into.
std::vector<std::string> ListResources(const ResourceRequest& request,
                                       const std::function<void(const std::string&)>& trying = {});

inline bool BootFsFileStatus(std::string_view path) {
  return !FindResourceFile(path).empty();
}
bool BootFsDeleteFile(std::string_view path);
// All that `FOLDER/*` lists; true also when there was nothing.
bool DeleteBootFsFiles(std::string_view folder);
// The last elements of what a path that ends in "/*" lists, as far as they fit a record's name.
std::vector<std::string> ListBootFsNames(std::string_view pattern);

bool IsIccProfileResource(std::string_view path);
std::string FormatProfilePath(std::string_view colour_space, std::string_view device,
                              std::string_view leaf, bool device_type);
std::vector<std::string> ListProfileNames(std::string_view colour_space, std::string_view device,
                                          bool device_type);

}  // namespace rip
