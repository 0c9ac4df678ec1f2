// The device %fs%, on which a file's name is the path of a resource. Its files are those of the os
// device.
#include <algorithm>

#include "core/devices/builtin_devices.h"
#include "core/devices/device_stubs.h"
#include "core/devices/wildcard.h"
#include "core/host_services.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {
namespace {

// Its own error; while that is none, the os device's counts.
using Resources = DeviceStubs<struct ResourceDevice>;

constexpr const device_type& os = os_device_type;
bool debug = false;

device_entry* files() {
  Resources::accept();
  return device_list;
}

void trace(const char* what, const std::string& name) {
  if (debug && host_services.monitor) host_services.monitor("%fs%" + (what + name) + "\n");
}

bool parse(const char* path, ResourceRequest& request) {
  if (path && ParseResourcePath(path, request)) return true;
  // Names without a device are tried here too, and must go on to the next.
  Resources::refuse(DeviceError::undefinedfilename);
  return false;
}

// The answer for the first of the resource's files that the call takes.
template <typename Call>
int32_t try_files(ResourceOperation operation, const char* path, bool first_only, Call&& call) {
  ResourceRequest request;
  if (!parse(path, request)) return -1;
  int32_t answer = Resources::refuse(DeviceError::undefinedfilename);
  std::string name;
  for (size_t i = 0; answer < 0 && !(first_only && i > 0); ++i) {
    if (!BuildResourcePath(operation, i, request, name)) break;
    answer = call(name);
  }
  return answer;
}

int32_t resource_open(device_entry* /*device*/, const char* path, int32_t flags) {
  bool writes = flags & ~(kOpenRead | kOpenExclusive | kOpenFromPostScript | kOpenSpecial);
  return try_files(ResourceOperation::open, path, writes, [&](const std::string& name) {
    trace(":open - ", name);
    return os.open_file(files(), name.c_str(), flags);
  });
}

int32_t resource_status(device_entry* /*device*/, const char* path, file_status_record* status) {
  return try_files(ResourceOperation::status, path, false, [&](const std::string& name) {
    trace(": status - ", name);
    return os.status_file(files(), name.c_str(), status);
  });
}

int32_t resource_rename(device_entry* /*device*/, const char* from, const char* to) {
  return try_files(ResourceOperation::rename, to, true, [&](const std::string& target) {
    return try_files(ResourceOperation::rename, from, false, [&](const std::string& name) {
      trace(": rename - ", name + " -> " + target);
      return os.rename_file(files(), name.c_str(), target.c_str());
    });
  });
}

int32_t resource_delete(device_entry* /*device*/, const char* path) {
  return try_files(ResourceOperation::remove, path, false, [&](const std::string& name) {
    trace(": delete - ", name);
    return os.delete_file(files(), name.c_str());
  });
}

void* resource_start_list(device_entry* /*device*/, const char* pattern) {
  auto* list = new DeviceFileList;
  ResourceRequest request;
  if (!pattern || !ParseResourcePath(pattern, request)) return list;
  list->names =
      ListResources(request, [](const std::string& name) { trace(" filelist - ", name); });
  std::erase_if(list->names, [&](const std::string& name) {
    return !request.rest.empty() &&
           !wildcard_match(request.rest, FwPsPathUnescaped(FwPsPathLeafName(name)));
  });
  return list;
}

ParamResult resource_set_param(device_entry* /*device*/, const device_param* param) {
  if (param->key() != "Debug") return ParamResult::configuration_error;
  if (param->value_type != ParamType::boolean) return ParamResult::wrong_type;
  debug = param->value.boolean;
  return ParamResult::accepted;
}

// The same call on the os device.
template <auto method, typename... Arguments>
int32_t passed_on(device_entry* /*device*/, Arguments... arguments) {
  return (os.*method)(files(), arguments...);
}

}  // namespace

constinit device_type resource_device_type = [] {
  device_type type = Resources::type(21, kDeviceHasNames | kDeviceWriteable | kDeviceNotSearchable);
  type.last_error = [](device_entry*) {
    return Resources::error != DeviceError::none ? Resources::error : os.last_error(device_list);
  };
  type.open_file = resource_open;
  type.read_file = passed_on<&device_type::read_file>;
  type.write_file = passed_on<&device_type::write_file>;
  type.close_file = passed_on<&device_type::close_file>;
  type.abort_file = passed_on<&device_type::abort_file>;
  type.seek_file = passed_on<&device_type::seek_file>;
  type.bytes_file = passed_on<&device_type::bytes_file>;
  type.status_file = resource_status;
  type.start_file_list = resource_start_list;
  type.next_file_list = DeviceFileList::next;
  type.end_file_list = DeviceFileList::end;
  type.rename_file = resource_rename;
  type.delete_file = resource_delete;
  type.set_param = resource_set_param;
  type.status_device = passed_on<&device_type::status_device>;
  type.dismount_device = [](device_entry*) { return Resources::accept(); };
  return type;
}();

}  // namespace rip
