// Devices: named file systems and byte sources, mounted under names between percent signs.
//
// A device type is a table of functions, so that a plug-in can supply one. A method that fails
// answers a negative number (or 0 where 0 means no) and keeps the reason for `last_error`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace rip {

enum class DeviceError : int32_t {
  none = 0,
  invalidaccess = 1,
  ioerror = 2,
  limitcheck = 3,
  undefinedfilename = 4,
  unregistered = 5,
  interrupt = 6,
  VMerror = 7,
  timeout = 12,
};

// What set_param and get_param answer.
enum class ParamResult : int32_t {
  failed = 0,  // last_error knows why
  accepted = 1,
  wrong_type = 2,
  out_of_range = 3,
  configuration_error = 4,
  ignored = 5,  // not a parameter of this device
};

enum class ParamType : int32_t {
  boolean = 1,
  integer = 2,
  string = 3,
  real = 4,
  array = 5,
  dictionary = 6,
  null = 7,
};

struct device_param {
  const char* name;  // not terminated; null asks get_param for the next parameter
  int32_t name_length;
  ParamType value_type;
  union {
    int32_t boolean;
    int32_t integer;
    float real;
    const char* string;     // not terminated
    device_param* entries;  // elements without names, or entries named by their keys
  } value;
  int32_t length;  // bytes of a string, elements of an array, entries of a dictionary

  std::string_view key() const { return {name, static_cast<size_t>(name_length)}; }
  std::string_view text() const { return {value.string, static_cast<size_t>(length)}; }
};

struct file_status_record {
  uint64_t size;
  uint32_t referenced;  // seconds since 1970
  uint32_t modified;
  uint32_t created;
};

struct device_status_record {
  uint32_t block_size;
  uint64_t total_bytes;
  uint64_t free_bytes;
};

// Flags of a device entry; those of its type are added when it gets its type.
enum DeviceFlag : uint32_t {
  kDeviceHasNames = 0x01,
  kDeviceWriteable = 0x02,
  kDeviceSmallBuffer = 0x04,  // files get a buffer of 3072 bytes instead of 16384
  kDeviceLineFlush = 0x08,    // files write their buffer at every line end
  kDeviceMounted = 0x10,
  kDeviceRemovable = 0x20,
  kDeviceNotSearchable = 0x40,
  kDevicePermanent = 0x80,
};

// What open_file is asked for.
enum DeviceOpenFlag : int32_t {
  kOpenRead = 0x01,
  kOpenWrite = 0x02,
  kOpenBoth = 0x04,
  kOpenCreate = 0x10,
  kOpenTruncate = 0x20,
  kOpenExclusive = 0x40,  // refuse a file that is there
  kOpenFromPostScript = 0x80,
  kOpenSpecial = 0x100,  // asked for with '@'; its meaning is the device's own
};

// What every device may be asked through ioctl; a device that has none does without.
constexpr int32_t kControlSync = 1;  // returns when what was written to the file is on the disk

enum class Whence : int32_t { start = 0, current = 1, end = 2 };
enum class Bytes : int32_t { available = 0, total = 1 };

// What a tickle routine answers; any other value is the number of a service interrupt.
enum TickleResult : int32_t {
  kTickleDone = 0,
  kTickleInterrupt = -1,
  kTickleTimeout = -2,
  kTickleAgain = -3,
  kTickleProgress = -4,
};

struct device_entry;

struct device_type {
  int32_t device_number;
  uint32_t flags;
  int32_t private_size;
  int32_t tick_countdown;  // milliseconds until `tickle` is due; `tickle` sets the next
  int32_t (*tickle)(device_type* type, int32_t depth);

  DeviceError (*last_error)(device_entry* device);
  int32_t (*init_device)(device_entry* device);
  int32_t (*open_file)(device_entry* device, const char* name, int32_t flags);  // a handle
  int32_t (*read_file)(device_entry* device, int32_t handle, uint8_t* buffer, int32_t size);
  int32_t (*write_file)(device_entry* device, int32_t handle, const uint8_t* buffer, int32_t size);
  int32_t (*close_file)(device_entry* device, int32_t handle);
  int32_t (*abort_file)(device_entry* device, int32_t handle);  // as close_file, after a failure
  // The position goes in as an offset and comes out counted from the start; 0 on failure.
  int32_t (*seek_file)(device_entry* device, int32_t handle, int64_t* position, Whence whence);
  int32_t (*bytes_file)(device_entry* device, int32_t handle, int64_t* count, Bytes which);
  int32_t (*status_file)(device_entry* device, const char* name, file_status_record* status);
  void* (*start_file_list)(device_entry* device, const char* pattern);
  // 1 for a name, 0 at the end, -1 on failure, -2 for a name that is too long.
  int32_t (*next_file_list)(device_entry* device, void* list, const char* pattern,
                            const char** name, int32_t* length);
  int32_t (*end_file_list)(device_entry* device, void* list);
  int32_t (*rename_file)(device_entry* device, const char* from, const char* to);
  int32_t (*delete_file)(device_entry* device, const char* name);
  ParamResult (*set_param)(device_entry* device, const device_param* param);
  int32_t (*start_param)(device_entry* device);  // how many get_param will name
  ParamResult (*get_param)(device_entry* device, device_param* param);
  int32_t (*status_device)(device_entry* device, device_status_record* status);
  int32_t (*dismount_device)(device_entry* device);
  int32_t (*buffer_size)(device_entry* device);  // negative: no preference
  int32_t (*ioctl)(device_entry* device, int32_t handle, int32_t code, void* argument);
  int32_t (*spare)(device_entry* device);
};

struct device_entry {
  uint32_t flags;
  char* name;          // without percent signs
  device_type* type;   // null until `DeviceType` is set
  void* private_data;  // private_size zeroed bytes, or null
  device_entry* next;

  bool mounted() const { return flags & kDeviceMounted; }
  bool has_names() const { return flags & kDeviceHasNames; }
};

// Every mounted device in the order of mounting; the os device is always the first.
extern device_entry* device_list;

// Makes a type known before init_os_device runs; their order is the order of the periodic calls.
void register_device_type(device_type* type);
device_type* device_type_by_number(int32_t number);

device_entry* device_find(std::string_view name);
// Untyped and unmounted at the end of the list; null when there is no memory.
[[nodiscard]] device_entry* device_entry_create(std::string_view name);
// Takes the type and its private data; false when there is no memory.
[[nodiscard]] bool device_entry_set_type(device_entry* entry, device_type* type);
// Forgets them again.
void device_entry_drop_type(device_entry* entry);
// For the program's own: finds it under the name, or mounts it there. Null when it can't be made,
// or the name is another's.
device_entry* device_mount_own(std::string_view name, device_type& type);
[[nodiscard]] bool device_dismount(std::string_view name);

struct DeviceFilename {
  enum Kind { too_long = -1, empty = 0, device_and_file = 1, file_only = 2, device_only = 3 };
  Kind kind;
  std::string device;
  std::string file;
};
DeviceFilename parse_device_filename(std::string_view name);

// Raise the PostScript error for a device's failure; always false.
bool raise_device_error(DeviceError error);
bool device_error_to_ps(device_entry* entry);

// Start-up: the os device and the periodic calls first, then, once the standard files exist, %null%
// and %boot%. They end the program when they fail.
void init_os_device();
void init_standard_devices();
// The end of the run, before the memory goes.
void shut_down_devices();

}  // namespace rip
