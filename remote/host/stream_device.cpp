// The files of host servers, for reading. Those of this machine are read from its disk.
#include "remote/host/stream_device.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/devices/device_stubs.h"
#include "core/interp/job_timer.h"
#include "platform/files.h"
#include "remote/hooks/hooks.h"
#include "remote/host/host_server.h"
#include "remote/host/read_ahead.h"
#include "remote/system/orb.h"
#include "remote/system/threads.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

using Stream = DeviceStubs<struct RemoteStreamDevice>;

// Serves files of host servers as a read-only device. Opening runs on a worker, which resolves the
// reference in the name and fills a HostFile; the device keeps that in open_files under a handle,
// by which the other operations find it. A file that could be opened on this machine is read from
// disk, any other through a ReadAhead. Size and position are kept here for both, so seeking and
// counting make no call to the host.
constexpr int32_t kBufferSize = 64 << 10;

struct HostFile {
  DeviceError failure = DeviceError::ioerror;  // of its opening
  // Being open is what makes stream_read choose the disk, so it must be closed whenever the remote
  // way is to be used.
  platform::File local;
  HostInterface::File_var remote;
  int64_t size = 0, position = 0;
  std::optional<ReadAhead> ahead;  // from the position on
};

std::map<int32_t, std::shared_ptr<HostFile>> open_files;
int32_t last_handle = 0;

// ---------------------------------------------------------------- on a worker

// The host server may be allowed what the RIP is not: then it does the reading.
bool open_locally(HostFile& file) {
  using platform::Error;
  // This must come first: a path from another machine could name an unrelated file here.
  if (!is_on_own_host(file.remote)) return false;
  const TsnTypes::UniString_var name = file.remote->get_local_filename_1();
  const std::optional<std::string> path = uni_string_text(name.in());
  return path && path->starts_with('/') &&
         open_file(*path, platform::kRead, file.local) == Error::none &&
         file_size(file.local, file.size) == Error::none;
}

DeviceError open_host_file(const std::string& reference, HostFile& file) try {
  const CORBA::Object_var object = rip_orb()->string_to_object(reference.c_str());
  file.remote = HostInterface::File::_narrow(object);
  if (CORBA::is_nil(file.remote)) return DeviceError::undefinedfilename;
  if (open_locally(file)) return DeviceError::none;
  // The disk file may have opened before asking its size failed. Left open, it would still be read
  // in place of the remote one.
  file.local = {};
  file.size = from_words(with_retries([&] { return file.remote->get_size_1(); }));
  // A negative size would make the remaining length negative, which stream_read casts to size_t.
  return file.size < 0 ? DeviceError::ioerror : DeviceError::none;
} catch (const HostInterface::PermissionDenied_1&) {
  // The specific exceptions have to stand before CORBA::Exception, their base, or each would end
  // as ioerror.
  return DeviceError::invalidaccess;
} catch (const HostInterface::FileNotFound_1&) {
  return DeviceError::undefinedfilename;
} catch (const CORBA::Exception&) {
  return DeviceError::ioerror;
}

// ---------------------------------------------------------------- the device

std::shared_ptr<HostFile> file_of(int32_t handle) {
  auto found = open_files.find(handle);
  // The caller gets a share of its own, so the file lives on if the handle is closed meanwhile.
  return found == open_files.end() ? nullptr : found->second;
}

// The wait for a host has ended without an answer.
int32_t refuse_silent() {
  return Stream::refuse(job_timer_expired() ? DeviceError::timeout : DeviceError::interrupt);
}

int32_t stream_open(device_entry* /*device*/, const char* name, int32_t flags) {
  const std::string_view whole = name ? name : "";
  if (!whole.starts_with("IOR:")) return Stream::refuse(DeviceError::undefinedfilename);
  if ((flags & (kOpenWrite | kOpenBoth)) || !remote_interface_started()) {
    return Stream::refuse(DeviceError::invalidaccess);
  }
  const auto file = std::make_shared<HostFile>();
  // What follows the first slash is only for people: "IOR:01ab/cover" gives "IOR:01ab". Without a
  // slash, find answers npos and the whole name is taken.
  const std::string reference(whole.substr(0, whole.find('/')));
  // Captured by value, as the wait can end before the worker does; its copies keep the reference
  // and the file alive until then.
  if (!remote_call_run([=] { file->failure = open_host_file(reference, *file); }, true)) {
    return refuse_silent();
  }
  if (file->failure != DeviceError::none) return Stream::refuse(file->failure);
  // Handles run from 1 to INT32_MAX and then start at 1 again, without overflow and without ever
  // being 0.
  last_handle = last_handle % INT32_MAX + 1;
  open_files[last_handle] = file;
  return Stream::accept(last_handle);
}

int32_t stream_read(device_entry* /*device*/, int32_t handle, uint8_t* buffer, int32_t size) {
  const std::shared_ptr<HostFile> file = file_of(handle);
  if (!file) return Stream::refuse();
  // With 10000 bytes in the file, position 8192 and a buffer of 4096, this asks for 1808.
  const auto wanted = static_cast<size_t>(std::min<int64_t>(size, file->size - file->position));
  // The end is a success with 0 bytes. It must be settled here, since below 0 bytes mean a
  // failure.
  if (wanted == 0) return Stream::accept(0);
  size_t got = 0;
  if (file->local.is_open()) {
    if (read_at(file->local, file->position, buffer, wanted, got) != platform::Error::none) got = 0;
  } else {
    // Made by the first read after opening or seeking, so a file that is only measured transfers
    // nothing.
    if (!file->ahead) file->ahead.emplace(file->remote, file->position, file->size);
    if (!wait_alive([&](auto limit) { return file->ahead->wait(limit); }, true)) {
      return refuse_silent();
    }
    got = file->ahead->take({buffer, wanted});
  }
  // Advances by what came, not by what was wanted, which keeps it in step with the read-ahead
  // after a short take.
  file->position += static_cast<int64_t>(got);
  return got > 0 ? Stream::accept(static_cast<int32_t>(got)) : Stream::refuse();
}

int32_t stream_seek(device_entry* /*device*/, int32_t handle, int64_t* position, Whence whence) {
  const std::shared_ptr<HostFile> file = file_of(handle);
  if (!file) return Stream::refuse() + 1;
  // The number of the Whence is the index, so the order must match that enumeration.
  const int64_t origins[] = {0, file->position, file->size};
  const int64_t origin = origins[int(whence)];
  // Compared before adding, so that a huge offset cannot overflow. At position 100 of 1000, a
  // relative seek may go from -100 to 900; the end itself is allowed.
  if (*position < -origin || *position > file->size - origin) return Stream::refuse() + 1;
  *position += origin;
  // Chunks fetched for the old position would be wrong at the new one. A seek to the same place
  // keeps them.
  if (*position != file->position) file->ahead.reset();
  file->position = *position;
  return Stream::accept(1);
}

int32_t stream_bytes(device_entry* /*device*/, int32_t handle, int64_t* count, Bytes which) {
  const std::shared_ptr<HostFile> file = file_of(handle);
  if (!file) return Stream::refuse() + 1;
  *count = which == Bytes::total ? file->size : file->size - file->position;
  return Stream::accept(1);
}

int32_t stream_close(device_entry* /*device*/, int32_t handle) {
  return open_files.erase(handle) ? Stream::accept() : Stream::refuse();
}

}  // namespace

constinit device_type remote_stream_device = [] {
  device_type type = Stream::type(1010, kDeviceHasNames);
  type.open_file = stream_open;
  type.read_file = stream_read;
  type.seek_file = stream_seek;
  type.bytes_file = stream_bytes;
  // Nothing is ever written, so aborting has nothing more to undo than closing.
  type.close_file = type.abort_file = stream_close;
  type.status_file = [](device_entry*, const char*, file_status_record*) {
    return Stream::refuse(DeviceError::undefinedfilename);
  };
  type.dismount_device = [](device_entry*) { return Stream::accept(); };
  type.buffer_size = [](device_entry*) { return Stream::accept(kBufferSize); };
  return type;
}();

}  // namespace rip
