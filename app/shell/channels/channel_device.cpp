// The devices of channels. The handle of a file is its modes.
#include "app/shell/channels/channel_device.h"

#include <algorithm>
#include <utility>

#include "app/managers/page_setup_manager.h"
#include "app/shell/channels/channel_jobs.h"
#include "app/shell/file_name_parameter.h"
#include "core/devices/device_stubs.h"
#include "core/pagedev/device_settings.h"

namespace rip {
namespace {

using Stream = DeviceStubs<struct ChannelDevice>;

// Lets jobs use channels as devices: open, read, write and close are handed to the functions of
// channel jobs, and their errors become the device layer's answers. A device keeps no pointer to
// its channel, which is looked up by name at each call, because the list may have changed since
// the last one. The private data holds a file name parameter between the two ioctls that take and
// convert it. MountChannelDevices brings the mounted devices into line with the list of channels.
struct Mount {
  FileNameParameter* file_name;
};

// The parser takes the device part out of the quoted %...% form, so that the result can be
// compared with device->name.
std::string mounted_name(std::string_view channel) {
  return parse_device_filename(ChannelDeviceName(channel)).device;
}

// The shared pointer keeps the channel alive through the caller's work: waiting for a plug-in may
// run the timers, and those may take the channel off the list.
std::shared_ptr<InputChannel> channel_of(const device_entry* device) {
  for (InputChannel* channel : InputChannels()) {
    // One that a job has dismounted and mounted again is the new one.
    if (channel->reserved() && channel->deleted) channel = channel->replacement.get();
    if (channel && mounted_name(channel->name()) == device->name)
      return channel->shared_from_this();
  }
  return nullptr;
}

// On success the result is the answer itself: the modes for an open, the count for a read or
// write, 0 for a close.
int32_t answer(DeviceError error, size_t result) {
  return error == DeviceError::none ? Stream::accept(static_cast<int32_t>(result))
                                    : Stream::refuse(error);
}

int32_t channel_open(device_entry* device, const char* /*name*/, int32_t flags) {
  const auto channel = channel_of(device);
  if (!channel) return Stream::refuse(DeviceError::undefinedfilename);
  // kOpenBoth sets both bits. The same modes are the answer, so the device layer hands them back
  // to channel_close, which learns from them what to close.
  const int32_t modes = (flags & (kOpenRead | kOpenBoth) ? int32_t{kJobRead} : 0) |
                        (flags & (kOpenWrite | kOpenBoth) ? int32_t{kJobWrite} : 0);
  return answer(OpenChannelJob(*channel, modes), modes);
}

int32_t channel_read(device_entry* device, int32_t /*modes*/, uint8_t* buffer, int32_t size) {
  const auto channel = channel_of(device);
  if (!channel) return Stream::refuse();
  size_t count = 0;
  // No error with a count of 0 is accepted as 0 bytes, the end of the job.
  const DeviceError error = ReadChannelJob(*channel, {buffer, size_t(size)}, count);
  return answer(error, count);
}

int32_t channel_write(device_entry* device, int32_t /*modes*/, const uint8_t* buffer,
                      int32_t size) {
  const auto channel = channel_of(device);
  if (!channel) return Stream::refuse();
  return answer(WriteChannelJob(*channel, {buffer, size_t(size)}), size);
}

// The dispatcher closes the job that it has taken, when it knows how that has ended.
template <bool failed>
int32_t channel_close(device_entry* device, int32_t modes) {
  const auto channel = channel_of(device);
  if (!channel || channel->job_taken()) return Stream::accept();
  return answer(CloseChannelJob(*channel, failed, modes), 0);
}

// A device without the ip: prefix gets its name in parentheses, which marks the new channel as
// reserved. An unknown class, or a name that AddInputChannel turns down, is a configuration error.
ParamResult add_reserved_channel(const device_entry* device, const device_param& param) {
  if (param.value_type != ParamType::string) return ParamResult::wrong_type;
  const std::string name = ChannelDisplayName(device->name);
  const bool added = IsReservedChannelName(name) && FindChannelClass(param.text()) &&
                     AddInputChannel({name, param.text(), GetDefaultPageSetup()});
  return added ? ParamResult::accepted : ParamResult::configuration_error;
}

ParamResult channel_set_param(device_entry* device, const device_param* param) {
  Stream::accept();
  const auto channel = channel_of(device);
  if (!channel) {
    // Until the class is set there is no channel and there are no keys to check against, so
    // ChannelClass has to come before the other parameters.
    return param->key() == "ChannelClass" ? add_reserved_channel(device, *param)
                                          : ParamResult::ignored;
  }
  // The operator's channels are not for a job to change.
  if (!channel->reserved()) return ParamResult::ignored;
  // The new value goes into a copy. If it is refused, the channel's own parameters are as before;
  // otherwise the plug-in is asked about the whole set.
  std::vector<uint32_t> values = channel->parameters;
  const ParamResult result =
      set_device_setting(channel->channel_class->channel_config.keys, values, *param);
  if (result != ParamResult::accepted) return result;
  const DeviceError error = UpdateChannelParameters(*channel, values);
  // An ioerror comes from the plug-in's own call, so the value was not acceptable to it. Other
  // errors come from the waiting, such as a timeout, and are passed on through answer.
  if (error == DeviceError::ioerror) return ParamResult::configuration_error;
  return answer(error, 0) < 0 ? ParamResult::failed : ParamResult::accepted;
}

int32_t channel_dismount(device_entry* device) {
  const auto channel = channel_of(device);
  // An operator's channel outlives its device; MountChannelDevices can mount that again.
  if (channel && channel->reserved()) DeleteInputChannel(*channel);
  return Stream::accept();
}

int32_t channel_ioctl(device_entry* device, int32_t /*modes*/, int32_t code, void* argument) {
  // A reference into the device's private data, so what is assigned here is still there at the
  // next ioctl.
  FileNameParameter*& parameter = static_cast<Mount*>(device->private_data)->file_name;
  if (code == kChannelTakeFileName) {
    parameter = static_cast<FileNameParameter*>(argument);
    return Stream::accept();
  }
  // Other codes come without the first: kControlSync has this one's number.
  if (code != kChannelConvertFileName || !parameter) return Stream::refuse();
  // The pointer is cleared before the conversion, so each one taken is converted once; a second
  // request without a new one is refused above.
  return answer(
      static_cast<DeviceError>(ConvertFileNameParameter(*std::exchange(parameter, nullptr))), 0);
}

constexpr device_type stream_type(int32_t number, uint32_t flags) {
  device_type type = Stream::type(number, kDeviceWriteable | kDeviceLineFlush | flags);
  type.private_size = sizeof(Mount);
  type.open_file = channel_open;
  type.read_file = channel_read;
  type.write_file = channel_write;
  type.close_file = channel_close<false>;
  type.abort_file = channel_close<true>;
  type.set_param = channel_set_param;
  type.dismount_device = channel_dismount;
  type.ioctl = channel_ioctl;
  return type;
}

bool mount(const std::string& name) {
  device_entry* device = device_find(name);
  // A device that is already right is left alone, so calling this again doesn't disturb a job that
  // is reading it.
  if (device && device->type == &channel_device_type && device->mounted()) return true;
  // A job may have put something else in its place.
  if (device && !device_dismount(name)) return false;
  device = device_entry_create(name);
  if (!device || !device_entry_set_type(device, &channel_device_type)) return false;
  device->flags |= kDeviceMounted | kDeviceNotSearchable;
  return true;
}

}  // namespace

bool MountChannelDevices() {
  for (device_entry *device = device_list, *next; device; device = next) {
    // Dismounting may take the entry out of the list, so its successor is read first.
    next = device->next;
    // A device under a job's own name may still be waiting for its ChannelClass, so having no
    // channel counts against those with the ip: prefix alone.
    if (device->type == &channel_device_type && !HasNoInputPluginPrefix(device->name) &&
        !channel_of(device)) {
      static_cast<void>(device_dismount(std::string(device->name)));
    }
  }
  return std::ranges::all_of(InputChannels(), [](const InputChannel* channel) {
    return channel->reserved() || mount(mounted_name(channel->name()));
  });
}

constinit device_type channel_device_type = [] {
  device_type type = stream_type(15, 0);
  type.tickle = [](device_type* own, int32_t) -> int32_t {
    // The time until the next channel is due, from 0 to 100, becomes the countdown to the next
    // tickle.
    own->tick_countdown = ServeChannels(false);
    return kTickleDone;
  };
  return type;
}();

// Needs no tickle of its own, since ServeChannels goes through the channels of both types.
constinit device_type named_channel_device_type =
    stream_type(16, kDeviceHasNames | kDeviceNotSearchable);

}  // namespace rip
