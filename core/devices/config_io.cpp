// Whole files through a device's methods. No PostScript error is raised: the caller has a record.
#include "core/devices/config_io.h"

#include <algorithm>

#include "core/devices/device.h"

namespace rip {

namespace {

// Reads, writes and swaps whole files with nothing but the methods in the device's type. Data
// moves in pieces of at most this many bytes, and a file that was opened is closed on success and
// failure alike. What goes wrong is taken from the device's last error and put into the caller's
// fwError.
constexpr int32_t kChunk = 8192;

}  // namespace

bool DeviceCfgIo::fail(fwError& error, const std::string& name) const {
  switch (device_.type->last_error(&device_)) {
    case DeviceError::undefinedfilename:
      return FwErrorSet(error, fwErrorNonExistent, "File", name);
    case DeviceError::invalidaccess:
      return FwErrorSet(error, fwErrorAccessDenied, "File", name);
    default:
      return FwErrorSet(error, fwErrorHardware, "File", name);
  }
}

bool DeviceCfgIo::read(fwError& error, const std::string& name, std::string& text) const {
  const device_type& type = *device_.type;
  const int32_t file = type.open_file(&device_, name.c_str(), kOpenRead);
  if (file < 0) return fail(error, name);
  text.clear();
  uint8_t chunk[kChunk];
  int32_t got = 0;
  // The size is tested before each read. A file above kLargestFile leaves the loop with `got`
  // still positive, which counts as a failure below; only 0, the end of the file, is success.
  while (text.size() <= kLargestFile && (got = type.read_file(&device_, file, chunk, kChunk)) > 0) {
    text.append(chunk, chunk + got);
  }
  // The device is asked for its error before close_file can put another in its place.
  if (got != 0) fail(error, name);
  type.close_file(&device_, file);
  return got == 0;
}

bool DeviceCfgIo::write(fwError& error, const std::string& name, std::string_view text) const {
  const device_type& type = *device_.type;
  const int32_t file =
      type.open_file(&device_, name.c_str(), kOpenWrite | kOpenCreate | kOpenTruncate);
  if (file < 0) return fail(error, name);
  while (!text.empty()) {
    const auto size = static_cast<int32_t>(std::min<size_t>(text.size(), kChunk));
    const int32_t taken =
        type.write_file(&device_, file, reinterpret_cast<const uint8_t*>(text.data()), size);
    // A device may take less than it was offered, and the rest is offered again. Taking nothing
    // ends the loop, which would otherwise never finish.
    if (taken <= 0) break;
    text.remove_prefix(static_cast<size_t>(taken));
  }
  if (!text.empty() || type.ioctl(&device_, file, kControlSync, nullptr) < 0) {
    fail(error, name);
    type.close_file(&device_, file);
    return false;
  }
  // Closing can fail too, and then the write has failed.
  return type.close_file(&device_, file) >= 0 || fail(error, name);
}

// A device may refuse a name that is taken, and only then does the old file step aside.
bool DeviceCfgIo::replace(fwError& error, const std::string& from, const std::string& to) const {
  auto rename = [&] { return device_.type->rename_file(&device_, from.c_str(), to.c_str()) >= 0; };
  // The name comes from `from`, so the old file of a replacement "tmp/a" waits as "tmp/a.old".
  const std::string old = from + ".old";
  if (rename()) return true;
  if (device_.type->rename_file(&device_, to.c_str(), old.c_str()) < 0) return fail(error, to);
  if (rename()) {
    remove(old);
    return true;
  }
  // The error is fetched first, because the rename that puts the old file back is a device call of
  // its own.
  fail(error, to);
  device_.type->rename_file(&device_, old.c_str(), to.c_str());
  return false;
}

void DeviceCfgIo::remove(const std::string& name) const {
  device_.type->delete_file(&device_, name.c_str());
}

}  // namespace rip
