// What a device type answers where it has nothing to offer. A type starts from these and replaces
// the methods that it has; its last error is kept once for the whole type.
#pragma once

#include "core/devices/device.h"

namespace rip {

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
