// The page-buffer device.
#include "core/pagedev/buffers/page_buffer_device.h"

#include <memory>
#include <new>
#include <string>
#include <vector>

#include "core/devices/device_stubs.h"
#include "core/devices/monitor_output.h"
#include "core/pagedev/buffers/page_buffer.h"
#include "core/pagedev/buffers/rle_screen_store.h"
#include "core/pagedev/buffers/run_line_source.h"
#include "core/pagedev/buffers/run_pool.h"

namespace rip {

namespace {

// Offers page buffers through the calls of a device, where the file position is a band number and
// a write brings one band, or one run line on pages of those. The files lie on the device named by
// IODevice, which must be set before a file is opened. Both device types share open_buffers, and a
// handle is a place in it together with a generation. File calls find their buffer through
// buffer_of and leave their error through outcome, where last_error fetches it; calls about names
// go on to the device below.
constexpr int32_t kFormatVersion = 120, kFormatSubversion = 28;

// Of a page that is read as run lines.
struct RunReading {
  RunLineSource source;
  RleScreenList screens;
  // Lent by pgb_ioctl_set_scratch, which must come before the first read; it must stay alive as
  // long as reads follow.
  band_descriptor* descriptor = nullptr;
};

struct OpenBuffer {
  std::unique_ptr<RunReading> runs;
  bool line_complete = true;
  std::unique_ptr<PageBuffer> buffer;  // null when the place is free
  device_entry* device = nullptr;
  // Reading and writing do not advance it, so the caller seeks to each band.
  int64_t band = 0;
  uint16_t generation = 0;  // tells a handle from older ones for the same place
};
// Places are used again but not removed. A new one may move the others in memory, so no OpenBuffer
// pointer may be kept across an opening.
std::vector<OpenBuffer> open_buffers;

struct PageBufferDevice {
  DeviceError error = DeviceError::none;
  std::string io_device;
  std::string redirect_device;
  int next_param = 0;
};

PageBufferDevice& self(device_entry* device) {
  return *static_cast<PageBufferDevice*>(device->private_data);
}

// Keeps the reason; the answer of a method that gives 0 or -1.
int32_t outcome(device_entry* device, DeviceError error) {
  self(device).error = error;
  return error == DeviceError::none ? 0 : -1;
}

device_entry* io_device_of(device_entry* device) {
  device_entry* found = device_find(self(device).io_device);
  // A device that names itself is refused, as its calls would come back to it without end.
  return found && found->type && found != device ? found : nullptr;
}

int32_t handle_of(size_t place) {
  // Place 3 in generation 2 gives 2 * 65536 + 3 = 131075. The generation keeps 15 bits, so a
  // handle is never negative and -1 stays free for failure.
  return static_cast<int32_t>((open_buffers[place].generation & 0x7fffu) << 16 | place);
}

OpenBuffer* buffer_of(device_entry* device, int32_t handle) {
  size_t place = static_cast<uint32_t>(handle) & 0xffff;
  // The last test refuses old handles: once place 3 is in generation 3, its handle is 196611, and
  // 131075 no longer matches.
  if (handle >= 0 && place < open_buffers.size() && open_buffers[place].buffer &&
      open_buffers[place].device == device && handle_of(place) == handle) {
    return &open_buffers[place];
  }
  outcome(device, DeviceError::ioerror);
  return nullptr;
}

// ---------------------------------------------------------------- files

// A new file, or one that somebody wants alone, can't be open already.
bool is_taken(device_entry* device, const std::string& name, int32_t flags) {
  for (const OpenBuffer& open : open_buffers) {
    if (!open.buffer || open.device != device || open.buffer->name() != name) continue;
    // Exclusive use works both ways: it is refused for a file that is open, and a file opened that
    // way refuses further openings.
    if ((flags & (kOpenCreate | kOpenExclusive)) || (open.buffer->flags() & kOpenExclusive)) {
      return true;
    }
  }
  return false;
}

bool prepare_reading(device_entry* device, PageBuffer& buffer, std::unique_ptr<RunReading>& runs) {
  // Only a run page that is just read needs something here. The flags are asked of the buffer and
  // not of the caller, as a file of an old version opened for writing has become one that is only
  // read.
  if (!buffer.page().header.run_length || buffer.flags() & (kOpenWrite | kOpenBoth)) return true;
  // The device type decides the form: page_buffer_device_type shows a raster in planes,
  // run_buffer_device_type hands out run lines and loads their screens.
  if (device->type != &run_buffer_device_type)
    return buffer.present_as_raster(RunPixels::in_planes);
  runs = std::make_unique<RunReading>();
  return load_rle_screens(buffer.files(), buffer.page().header, runs->screens);
}

int32_t buffer_open(device_entry* device, const char* name, int32_t flags) {
  device_entry* below = io_device_of(device);
  if (!name || !below || is_taken(device, name, flags))
    return outcome(device, DeviceError::ioerror);
  if (!(flags & (kOpenRead | kOpenWrite | kOpenBoth))) {
    return outcome(device, DeviceError::unregistered);
  }
  size_t place = 0;
  while (place < open_buffers.size() && open_buffers[place].buffer) ++place;
  // The place must fit the lower 16 bits of a handle, so 65535 is the last one.
  if (place > 0xffff) return outcome(device, DeviceError::limitcheck);
  auto buffer = std::make_unique<PageBuffer>();
  if (outcome(device, buffer->open(below, name, flags)) < 0) return -1;
  std::unique_ptr<RunReading> runs;
  if (!prepare_reading(device, *buffer, runs)) return outcome(device, DeviceError::ioerror);

  // A place is taken only after the file is open and prepared, so a refused opening leaves
  // open_buffers as it was.
  if (place == open_buffers.size()) open_buffers.emplace_back();
  OpenBuffer& open = open_buffers[place];
  open.buffer = std::move(buffer);
  open.device = device;
  open.band = 0;
  open.runs = std::move(runs);
  open.line_complete = true;
  ++open.generation;
  return handle_of(place);
}

int32_t read_blocks(device_entry* device, OpenBuffer& open, const uint8_t* data) {
  band_descriptor* to = open.runs->descriptor;
  if (!to) return outcome(device, DeviceError::ioerror);
  // The caller's pointer must lie in the pool of the descriptor and says where the blocks go, in
  // units of 4 bytes: 64 bytes behind the start is place 16.
  const size_t place = (uintptr_t(data) - uintptr_t(to->pool.data())) / 4;
  const int32_t room = to->room;
  if (outcome(device, open.runs->source.read(*open.buffer, open.band, place, *to)) < 0) return -1;
  // The answer is the room that was used up: from 1000 down to 940 gives 60 * 4 = 240 bytes.
  return (room - to->room) * 4;
}

int32_t write_line(device_entry* device, OpenBuffer& open, const uint8_t* data, int32_t size) {
  const std::optional<RunChain> line = LentRunLine::written(data, size);
  const DeviceError error = line ? open.buffer->write_run_line(open.band, *line, open.line_complete)
                                 : DeviceError::ioerror;
  return outcome(device, error) < 0 ? -1 : size;
}

int32_t buffer_read(device_entry* device, int32_t handle, uint8_t* data, int32_t size) {
  OpenBuffer* open = buffer_of(device, handle);
  if (!open) return -1;
  if (open->runs) return read_blocks(device, *open, data);
  size_t got = 0;
  std::span<uint8_t> band(data, static_cast<size_t>(std::max(size, 0)));
  if (outcome(device, open->buffer->read_band(open->band, band, got)) < 0) return -1;
  // For a band that was never written this is 0, although the memory has been filled with zeros.
  return static_cast<int32_t>(got);
}

int32_t buffer_write(device_entry* device, int32_t handle, const uint8_t* data, int32_t size) {
  OpenBuffer* open = buffer_of(device, handle);
  if (!open) return -1;
  // The page decides here and not the device type, so run lines can be written through both
  // devices.
  if (open->buffer->page().header.run_length) return write_line(device, *open, data, size);
  std::span<const uint8_t> band(data, static_cast<size_t>(std::max(size, 0)));
  if (outcome(device, open->buffer->write_band(open->band, band)) < 0) return -1;
  PageBuffer::BandShape shape;
  // Answers what the band takes and not size: 3000 for a shorter last band, even when 8000 bytes
  // were given.
  return open->buffer->band_shape(open->band, shape) ? static_cast<int32_t>(shape.bytes) : -1;
}

int32_t buffer_close(device_entry* device, int32_t handle) {
  OpenBuffer* open = buffer_of(device, handle);
  if (!open) return -1;
  // Taken out first, so the place is free and the handle dead even when closing fails.
  std::unique_ptr<PageBuffer> buffer = std::move(open->buffer);
  return outcome(device, buffer->close());
}

int32_t buffer_abort(device_entry* device, int32_t handle) {
  OpenBuffer* open = buffer_of(device, handle);
  if (!open) return -1;
  std::unique_ptr<PageBuffer> buffer = std::move(open->buffer);
  return outcome(device, buffer->abort());
}

int32_t buffer_seek(device_entry* device, int32_t handle, int64_t* position, Whence whence) {
  OpenBuffer* open = buffer_of(device, handle);
  if (!open) return 0;
  int64_t band = *position;
  bool known = whence == Whence::start || whence == Whence::current;
  if (whence == Whence::current && __builtin_add_overflow(band, open->band, &band)) known = false;
  // Only the start and the current band can be counted from, and the result must fit int32_t.
  // Whether the page has that band shows at the next read or write.
  if (!known || band != static_cast<int32_t>(band)) {
    return outcome(device, DeviceError::ioerror) + 1;
  }
  *position = open->band = band;
  outcome(device, DeviceError::none);
  return 1;
}

int32_t buffer_ioctl(device_entry* device, int32_t handle, int32_t code, void* argument) {
  OpenBuffer* open = buffer_of(device, handle);
  if (!open) return -1;
  PageBuffer& buffer = *open->buffer;
  DeviceError error = DeviceError::none;
  int64_t bytes = 0;
  switch (code) {
    // The pointer leads into the buffer: it holds until the file is closed, and shows a
    // description that is set later.
    case pgb_ioctl_get_description:
      *static_cast<const PageDescription**>(argument) = &buffer.page();
      break;
    case pgb_ioctl_set_description:
      error = buffer.set_page(*static_cast<const PageDescription*>(argument));
      break;
    case pgb_ioctl_set_compression:
      buffer.set_compression_ratio(*static_cast<const double*>(argument));
      break;
    case pgb_ioctl_set_scratch:
      if (open->runs) open->runs->descriptor = static_cast<band_descriptor*>(argument);
      break;
    case pgb_ioctl_line_complete:
      open->line_complete = *static_cast<const bool*>(argument);
      break;
    case pgb_ioctl_get_screens:
      *static_cast<const rle_screen_record**>(argument) =
          open->runs ? open->runs->screens.first() : nullptr;
      break;
    case pgb_ioctl_stored_size:
      error = buffer.stored_bytes(bytes);
      *static_cast<double*>(argument) = static_cast<double>(bytes);
      break;
    case pgb_ioctl_get_coding:
      *static_cast<std::optional<BandCoding>*>(argument) = buffer.coding();
      break;
    case pgb_ioctl_write_coded:
      error = buffer.write_coded(open->band, *static_cast<const CodedBand*>(argument));
      break;
    case pgb_ioctl_header_version:
      *static_cast<int32_t*>(argument) = buffer.version();
      break;
    case pgb_ioctl_format_version:
      *static_cast<int32_t*>(argument) = kFormatVersion;
      break;
    case pgb_ioctl_format_subversion:
      *static_cast<int32_t*>(argument) = kFormatSubversion;
      break;
  }
  return outcome(device, error);
}

// ---------------------------------------------------------------- names: those of the device below

template <typename Call>
int32_t below(device_entry* device, Call&& call) {
  device_entry* files = io_device_of(device);
  if (!files) return outcome(device, DeviceError::ioerror);
  int32_t answer = call(files);
  // The reason is fetched right after the call, before another call to the device below can
  // replace it.
  self(device).error = answer < 0 ? files->type->last_error(files) : DeviceError::none;
  return answer;
}

int32_t buffer_status(device_entry* device, const char* name, file_status_record* status) {
  return below(device,
               [&](device_entry* files) { return files->type->status_file(files, name, status); });
}

int32_t buffer_rename(device_entry* device, const char* from, const char* to) {
  return below(device,
               [&](device_entry* files) { return files->type->rename_file(files, from, to); });
}

int32_t buffer_delete(device_entry* device, const char* name) {
  return below(device, [&](device_entry* files) { return files->type->delete_file(files, name); });
}

// ---------------------------------------------------------------- the device itself

int32_t buffer_init(device_entry* device) {
  // The private data is bare memory of private_size bytes, so the strings are built in place here
  // and destroyed by hand in buffer_dismount.
  new (device->private_data) PageBufferDevice;
  return 0;
}

int32_t buffer_dismount(device_entry* device) {
  for (OpenBuffer& open : open_buffers) {
    // These buffers go without PageBuffer::close, so changes to header and table that were still
    // in memory are lost.
    if (open.buffer && open.device == device) open.buffer.reset();
  }
  self(device).~PageBufferDevice();
  return 0;
}

ParamResult buffer_set_param(device_entry* device, const device_param* param) {
  bool redirect = param->key() == "RedirectDevice";
  if (!redirect && param->key() != "IODevice") return ParamResult::ignored;
  if (param->value_type != ParamType::string) return ParamResult::wrong_type;
  (redirect ? self(device).redirect_device : self(device).io_device) = param->text();
  if (redirect) {
    monitor_write_string(
        "WARNING - Raster-Redirect code needs to be modified. This device no longer takes\n"
        "a /RedirectDevice parameter. The pagebuffer device is now responsible for redirect\n");
  }
  return ParamResult::accepted;
}

int32_t buffer_start_param(device_entry* device) {
  self(device).next_param = 0;
  // The number of parameters that buffer_get_param walks through when it is asked without a name.
  return 2;
}

ParamResult buffer_get_param(device_entry* device, device_param* param) {
  PageBufferDevice& state = self(device);
  // Without a name, the first call after buffer_start_param gives IODevice and later ones
  // RedirectDevice, so the caller must stop after two.
  std::string_view name = param->name               ? param->key()
                          : state.next_param++ == 0 ? "IODevice"
                                                    : "RedirectDevice";
  if (name != "IODevice" && name != "RedirectDevice") return ParamResult::ignored;
  const std::string& text = name == "IODevice" ? state.io_device : state.redirect_device;
  param->name = name.data();
  param->name_length = static_cast<int32_t>(name.size());
  param->value_type = ParamType::string;
  // Points into the device's own string, so it holds only until the parameter is set again or the
  // device is dismounted.
  param->value.string = text.data();
  param->length = static_cast<int32_t>(text.size());
  return ParamResult::accepted;
}

constexpr device_type buffer_type(int32_t number) {
  // Both device types get the same methods and differ in their number; prepare_reading tells them
  // apart by address.
  device_type type = DeviceStubs<PageBufferDevice>::type(number, kDeviceWriteable);
  type.private_size = sizeof(PageBufferDevice);
  type.last_error = [](device_entry* device) { return self(device).error; };
  type.init_device = buffer_init;
  type.open_file = buffer_open;
  type.read_file = buffer_read;
  type.write_file = buffer_write;
  type.close_file = buffer_close;
  type.abort_file = buffer_abort;
  type.seek_file = buffer_seek;
  type.status_file = buffer_status;
  type.rename_file = buffer_rename;
  type.delete_file = buffer_delete;
  type.set_param = buffer_set_param;
  type.start_param = buffer_start_param;
  type.get_param = buffer_get_param;
  type.dismount_device = buffer_dismount;
  type.ioctl = buffer_ioctl;
  return type;
}

}  // namespace

constinit device_type page_buffer_device_type = buffer_type(30);
constinit device_type run_buffer_device_type = buffer_type(31);

device_entry* page_buffer_files(device_entry* device) {
  const bool own =
      device->type == &page_buffer_device_type || device->type == &run_buffer_device_type;
  return own ? io_device_of(device) : device;
}

}  // namespace rip
