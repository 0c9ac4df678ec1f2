// What a device type answers where it has nothing to offer. A type starts from these and replaces
// the methods that it has; its last error is kept once for the whole type.
#pragma once

#include <string>
#include <vector>

#include "core/devices/device.h"

namespace rip {

// Parameters as a device takes or gives them. The texts stay where they are.
inline device_param named_param(std::string_view name, ParamType type) {
  return {name.data(), static_cast<int32_t>(name.size()), type, {}, 0};
}
inline device_param integer_param(std::string_view name, int32_t value) {
  device_param param = named_param(name, ParamType::integer);
  param.value.integer = value;
  return param;
}
inline device_param boolean_param(std::string_view name, bool value) {
  device_param param = named_param(name, ParamType::boolean);
  param.value.boolean = value;
  return param;
}
inline device_param real_param(std::string_view name, float value) {
  device_param param = named_param(name, ParamType::real);
  param.value.real = value;
  return param;
}
inline device_param string_param(std::string_view name, std::string_view value) {
  device_param param = named_param(name, ParamType::string);
  param.value.string = value.data();
  param.length = static_cast<int32_t>(value.size());
  return param;
}

// A list of files for types that find all names at its start, which makes it with `new`.
struct DeviceFileList {
  std::vector<std::string> names;
  size_t given = 0;

  static int32_t next(device_entry*, void* state, const char*, const char** name, int32_t* length) {
    auto& list = *static_cast<DeviceFileList*>(state);
    if (list.given == list.names.size()) return 0;
    const std::string& found = list.names[list.given++];
    *name = found.c_str();
    *length = static_cast<int32_t>(found.size());
    return 1;
  }
  static int32_t end(device_entry*, void* state) {
    delete static_cast<DeviceFileList*>(state);
    return 0;
  }
};

// `Owner` is any type that tells one device type's error from another's.
template <typename Owner>
struct DeviceStubs {
  static inline DeviceError error = DeviceError::none;

  static int32_t refuse() {
    error = DeviceError::ioerror;
    return -1;
  }
  static int32_t refuse(DeviceError reason) {
    error = reason;
    return -1;
  }
  static int32_t accept(int32_t answer = 0) {
    error = DeviceError::none;
    return answer;
  }

  static constexpr device_type type(int32_t number, uint32_t flags) {
    device_type type{};
    type.device_number = number;
    type.flags = flags;
    type.last_error = [](device_entry*) { return error; };
    type.init_device = [](device_entry*) { return accept(); };
    type.open_file = [](device_entry*, const char*, int32_t) { return refuse(); };
    type.read_file = [](device_entry*, int32_t, uint8_t*, int32_t) { return refuse(); };
    type.write_file = [](device_entry*, int32_t, const uint8_t*, int32_t) { return refuse(); };
    type.close_file = [](device_entry*, int32_t) { return refuse(); };
    type.abort_file = [](device_entry*, int32_t) { return refuse(); };
    type.seek_file = [](device_entry*, int32_t, int64_t*, Whence) { return refuse() + 1; };
    type.bytes_file = [](device_entry*, int32_t, int64_t*, Bytes) { return refuse() + 1; };
    type.status_file = [](device_entry*, const char*, file_status_record*) { return refuse(); };
    type.start_file_list = [](device_entry*, const char*) -> void* {
      accept();
      return nullptr;
    };
    type.next_file_list = [](device_entry*, void*, const char*, const char**, int32_t*) {
      return refuse();
    };
    type.end_file_list = [](device_entry*, void*) { return refuse(); };
    type.rename_file = [](device_entry*, const char*, const char*) { return refuse(); };
    type.delete_file = [](device_entry*, const char*) { return refuse(); };
    type.set_param = [](device_entry*, const device_param*) {
      accept();
      return ParamResult::ignored;
    };
    type.start_param = [](device_entry*) { return accept(); };
    type.get_param = [](device_entry*, device_param*) {
      accept();
      return ParamResult::ignored;
    };
    type.status_device = [](device_entry*, device_status_record*) { return refuse(); };
    type.dismount_device = [](device_entry*) { return refuse(); };
    type.buffer_size = [](device_entry*) { return refuse(); };
    type.spare = [](device_entry*) { return refuse(); };
    return type;
  }
};

}  // namespace rip
