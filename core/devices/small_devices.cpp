// Devices that are next to nothing: the one that swallows all, the start-up PostScript inside the
// program, the operator's monitor, and a single file dressed as a device.
#include <algorithm>
#include <cstring>

#include "core/devices/boot_files.h"
#include "core/devices/builtin_devices.h"
#include "core/devices/device_observers.h"
#include "core/devices/device_stubs.h"
#include "core/host_services.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- the null device

using Null = DeviceStubs<struct NullDevice>;

int32_t null_open(device_entry* /*device*/, const char* /*name*/, int32_t /*flags*/) {
  return Null::accept(1);
}
int32_t null_read(device_entry* /*device*/, int32_t /*handle*/, uint8_t* /*buffer*/,
                  int32_t /*size*/) {
  return Null::accept();
}
int32_t null_write(device_entry* /*device*/, int32_t /*handle*/, const uint8_t* /*buffer*/,
                   int32_t size) {
  return Null::accept(size);
}
int32_t null_close(device_entry* /*device*/, int32_t handle) {
  return handle == 1 ? Null::accept() : Null::refuse();
}

// ---------------------------------------------------------------- files inside the program

using Boot = DeviceStubs<struct BootDevice>;

// One file at a time is all that start-up needs.
std::string_view boot_rest;
bool boot_open_now = false;

int32_t boot_open(device_entry* /*device*/, const char* name, int32_t /*flags*/) {
  for (const BootFile& file : boot_files()) {
    if (!name || file.name != name) continue;
    if (boot_open_now) return Boot::refuse();
    boot_rest = file.text;
    boot_open_now = true;
    return Boot::accept(1);
  }
  return Boot::refuse(DeviceError::undefinedfilename);
}
int32_t boot_read(device_entry* /*device*/, int32_t handle, uint8_t* buffer, int32_t size) {
  if (handle != 1 || !boot_open_now || size < 0) return Boot::refuse();
  size_t count = std::min(boot_rest.size(), static_cast<size_t>(size));
  std::memcpy(buffer, boot_rest.data(), count);
  boot_rest.remove_prefix(count);
  return Boot::accept(static_cast<int32_t>(count));
}
int32_t boot_close(device_entry* /*device*/, int32_t handle) {
  if (handle != 1 || !boot_open_now) return Boot::refuse();
  boot_open_now = false;
  return Boot::accept();
}

// ---------------------------------------------------------------- the operator's monitor

using Monitor = DeviceStubs<struct MonitorDevice>;

int32_t monitor_open(device_entry* /*device*/, const char* /*name*/, int32_t /*flags*/) {
  monitor_observers.open(0, nullptr, kOpenWrite);
  return Monitor::accept(0);
}
int32_t monitor_write(device_entry* /*device*/, int32_t /*handle*/, const uint8_t* buffer,
                      int32_t size) {
  if (size > 0 && host_services.monitor) {
    host_services.monitor({reinterpret_cast<const char*>(buffer), static_cast<size_t>(size)});
  }
  monitor_observers.write(0, buffer, size);
  return Monitor::accept(size);
}
ParamResult monitor_set_param(device_entry* device, const device_param* param) {
  Monitor::accept();
  return param->key() == "Slave" ? monitor_observers.add(device, *param) : ParamResult::ignored;
}
int32_t monitor_close(device_entry* /*device*/, int32_t /*handle*/) {
  return Monitor::accept();
}

// ---------------------------------------------------------------- one file as a device

using Single = DeviceStubs<struct SingleFileDevice>;

// Whether the last call went on to the os device, whose error then counts.
bool single_forwarded = false;

device_entry* single_os() {
  single_forwarded = true;
  return device_list;
}
device_type& os_type() {
  return os_device_type;
}

constexpr device_type make_single_file_type() {
  device_type type = Single::type(10, kDeviceWriteable);
  type.last_error = [](device_entry*) {
    return single_forwarded ? os_type().last_error(device_list) : Single::error;
  };
  type.init_device = [](device_entry*) {
    single_forwarded = false;
    return Single::accept();
  };
  type.open_file = [](device_entry* device, const char*, int32_t flags) {
    return os_type().open_file(single_os(), device->name, flags);
  };
  type.read_file = [](device_entry*, int32_t handle, uint8_t* buffer, int32_t size) {
    return os_type().read_file(single_os(), handle, buffer, size);
  };
  type.write_file = [](device_entry*, int32_t handle, const uint8_t* buffer, int32_t size) {
    return os_type().write_file(single_os(), handle, buffer, size);
  };
  type.close_file = [](device_entry*, int32_t handle) {
    return os_type().close_file(single_os(), handle);
  };
  type.abort_file = [](device_entry*, int32_t handle) {
    return os_type().abort_file(single_os(), handle);
  };
  type.seek_file = [](device_entry*, int32_t handle, int64_t* position, Whence whence) {
    return os_type().seek_file(single_os(), handle, position, whence);
  };
  type.bytes_file = [](device_entry*, int32_t handle, int64_t* count, Bytes which) {
    return os_type().bytes_file(single_os(), handle, count, which);
  };
  type.status_file = [](device_entry* device, const char*, file_status_record* status) {
    return os_type().status_file(single_os(), device->name, status);
  };
  type.delete_file = [](device_entry* device, const char*) {
    return os_type().delete_file(single_os(), device->name);
  };
  type.status_device = [](device_entry*, device_status_record* status) {
    return os_type().status_device(single_os(), status);
  };
  type.buffer_size = [](device_entry*) { return os_type().buffer_size(single_os()); };
  // The rest is refused here, and the reason must not be looked for at the os device.
  type.rename_file = [](device_entry*, const char*, const char*) {
    single_forwarded = false;
    return Single::refuse();
  };
  type.dismount_device = [](device_entry*) {
    single_forwarded = false;
    return Single::refuse();
  };
  return type;
}

}  // namespace

constinit device_type null_device_type = [] {
  device_type type = Null::type(1, kDeviceSmallBuffer);
  type.open_file = null_open;
  type.read_file = null_read;
  type.write_file = null_write;
  type.close_file = null_close;
  type.abort_file = null_close;
  return type;
}();

constinit device_type boot_device_type = [] {
  device_type type = Boot::type(3, kDeviceHasNames);
  type.open_file = boot_open;
  type.read_file = boot_read;
  type.close_file = boot_close;
  type.abort_file = boot_close;
  return type;
}();

constinit device_type monitor_device_type = [] {
  device_type type = Monitor::type(6, kDeviceWriteable | kDeviceSmallBuffer | kDeviceLineFlush);
  type.open_file = monitor_open;
  type.write_file = monitor_write;
  type.close_file = monitor_close;
  type.set_param = monitor_set_param;
  type.abort_file = monitor_close;
  return type;
}();

constinit device_type single_file_device_type = make_single_file_type();

}  // namespace rip
