// The page output controller.
#include "core/pagedev/page_output_controller.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/devices/device_stubs.h"
#include "core/pagedev/band_compression.h"
#include "core/pagedev/output_device.h"
#include "core/pagedev/output_settings.h"
#include "core/pagedev/page_buffer_device.h"
#include "core/pagedev/page_output_description.h"
#include "core/seams/job_control.h"
#include "framework/format.h"

namespace rip {

namespace {

using Output = DeviceStubs<struct PageOutputDevice>;

// Offers a device whose one file is the page being painted, and passes its bands on to a file of a
// second device, the painting device. Parameters fill `settings` first; page_open then turns them
// into a description, opens the paint file and hands the description over. page_seek chooses a
// band, and page_write and page_read move one band per call and step on. page_close either leaves
// the file under its paint name or renames it as a finished page, while page_abort gives it up.
// These functions share `settings` and `page`, so parameters must be in place before the page is
// opened.
constexpr int32_t kHandle = 1;  // there is one page at a time

// Written from both sides: the parameter calls store what the job asks for, and the page functions
// report progress here in current_band, bands_copied and rip_can_compress.
OutputSettings settings;
int32_t next_param = 0;

template <typename... Arguments>
void report(const char* text, const Arguments&... arguments) {
  if (host_services.report) {
    host_services.report(FwFormat(FormatMode::plain, text, arguments...));
  }
}

// ---------------------------------------------------------------- the page in progress

// The page buffer of the page: a file of the painting device.
struct PaintFile {
  device_entry* device = nullptr;
  // Negative means not open; close() and abort() put it back to -1.
  int32_t handle = -1;

  bool is_open() const { return handle >= 0; }
  bool open(device_entry* on, const std::string& name, int32_t flags) {
    device = on;
    handle = device->type->open_file(device, name.c_str(), flags);
    return is_open();
  }
  // A device without an ioctl entry counts as a refusal, so callers need no check of their own.
  bool control(int32_t code, void* argument) {
    return device->type->ioctl && device->type->ioctl(device, handle, code, argument) >= 0;
  }
  bool seek(int64_t band) {
    return device->type->seek_file(device, handle, &band, Whence::start) > 0;
  }
  // The handle is forgotten before the result is known, so an abort() after a failed close does
  // nothing.
  bool close() { return device->type->close_file(device, std::exchange(handle, -1)) >= 0; }
  void abort() {
    if (is_open()) device->type->abort_file(device, std::exchange(handle, -1));
  }
  DeviceError error() const { return device->type->last_error(device); }
};

struct Page {
  PageDescription description;
  PaintFile file;
  std::string name;
  int32_t band = 0;            // the next to be written or read
  std::vector<uint8_t> lines;  // a band whose channels are interleaved by line
};
// Set only once page_open has wholly succeeded, and null again after a close or an abort. The
// other page functions take null to mean that no page is open.
std::unique_ptr<Page> page;

device_entry* painting_device() {
  device_entry* device = device_find(settings.raster_rdwr);
  return device && device->type ? device : nullptr;
}

// Only the low 12 bits of the separation count: 5 gives 00000005.RIP, and 4097 gives 00000001.RIP.
// A preview gets FFFFFFFF.RIP, which no separation can reach.
std::string paint_file_name() {
  uint32_t number = settings.page_buffer_type == "Preview"
                        ? UINT32_MAX
                        : static_cast<uint32_t>(settings.separation) & 0xFFF;
  return FwFormat(FormatMode::plain, "%08X.RIP", number);
}

void report_painting() {
  const char* part = settings.print_page ? "" : " partial";
  const std::string& name = settings.color_name;
  if (name.empty() || name == "Gray" || name == "Composite") {
    report("Painting%s page to disk...\n", part);
  } else {
    report("Painting%s separation \"%s\" to disk...\n", part, std::string_view(name));
  }
}

// Two sets of flags are let through: the one for a new page, and kOpenBoth, which opens an
// existing paint file without truncating it so that painting can go on in it.
int32_t page_open(device_entry*, const char*, int32_t flags) {
  constexpr int32_t kNewPage = kOpenWrite | kOpenCreate | kOpenTruncate;
  bool again = flags == kOpenBoth;
  device_entry* device = painting_device();
  // A negative num_colorants becomes a huge size_t and is refused here as well, so the resize
  // below can only shorten the list.
  if ((flags != kNewPage && !again) || page || !device || settings.run_length ||
      !output_settings_suffice(settings) ||
      static_cast<size_t>(settings.num_colorants) > settings.colorants.size()) {
    return Output::refuse();
  }
  settings.colorants.resize(static_cast<size_t>(settings.num_colorants));
  if (settings.compress_bands >= 0) set_compress_mode(settings.compress_bands);
  // Built in a local, so that each early return leaves `page` null and the next open isn't refused
  // on its account.
  auto opened = std::make_unique<Page>();
  if (!describe_page(settings, opened->description)) return Output::refuse(DeviceError::limitcheck);
  opened->name = paint_file_name();
  report_painting();
  if (!opened->file.open(device, opened->name, flags)) return Output::refuse(opened->file.error());
  double ratio = settings.min_band_compress_ratio;
  if (!opened->file.control(pgb_ioctl_set_description, &opened->description) ||
      !opened->file.control(pgb_ioctl_set_compression, &ratio)) {
    // Fetched before the abort, which is a further call on the device and might replace its last
    // error.
    DeviceError error = opened->file.error();
    opened->file.abort();
    return Output::refuse(error);
  }
  page = std::move(opened);
  settings.current_band = settings.bands_copied = 0;
  // It stays 0 while a page is open; page_close and page_abort set it back to -1.
  settings.rip_can_compress = 0;
  return Output::accept(kHandle);
}

// Positions are whole bands, not bytes. A refusal is raised by one because seeks are judged by a
// result above 0, as in PaintFile::seek.
int32_t page_seek(device_entry*, int32_t, int64_t* position, Whence whence) {
  if (!page) return Output::refuse() + 1;
  int64_t bands = page->description.header.max_band;
  // With 10 bands, an offset of -1 from the end gives band 9, while 0 from the end gives 10 and is
  // refused. The same happens to 0 from the current band once the last band has been written.
  int64_t base = whence == Whence::start ? 0 : whence == Whence::current ? page->band : bands;
  int64_t band;
  if (__builtin_add_overflow(base, *position, &band) || band < 0 || band >= bands) {
    return Output::refuse() + 1;
  }
  *position = page->band = static_cast<int32_t>(band);
  return Output::accept(1);
}

int32_t page_write(device_entry*, int32_t, const uint8_t* buffer, int32_t size) {
  if (!page || size < 0) return Output::refuse();
  PaintFile& file = page->file;
  // The file is positioned anew for each band, so it doesn't matter where an earlier read or write
  // has left it. After a failure page->band is unchanged, and the same band can be tried again.
  if (!file.seek(page->band) ||
      file.device->type->write_file(file.device, file.handle, buffer, size) < 0) {
    return Output::refuse(file.error());
  }
  // The setting names the band just written and page->band the one after: once band 4 is written
  // they are 4 and 5.
  settings.current_band = page->band++;
  ++settings.bands_copied;
  return Output::accept(size);
}

int32_t page_read(device_entry*, int32_t, uint8_t* buffer, int32_t size) {
  if (!page || size < 0) return Output::refuse();
  PaintFile& file = page->file;
  if (!file.seek(page->band) ||
      file.device->type->read_file(file.device, file.handle, buffer, size) < 0) {
    return Output::refuse(file.error());
  }
  // Reading moves the position on but leaves the progress settings alone, as these count written
  // bands.
  ++page->band;
  return Output::accept(size);
}

// ---------------------------------------------------------------- the end of a page

std::string size_text(double bytes) {
  double kilobytes = bytes / 1024;
  // Up to 10240 kilobytes are shown as such; 12582912 bytes are 12288 kilobytes and become 12.0Mb.
  return kilobytes > 10240 ? FwFormat(FormatMode::plain, "%.1fMb", kilobytes / 1024)
                           : FwFormat(FormatMode::plain, "%.0fKb", kilobytes);
}

void report_size(PaintFile& file, const PageHeader& header) {
  double stored = 0;
  // Without a stored size there is nothing to compare, and the ratio below would divide by zero.
  if (!file.control(pgb_ioctl_stored_size, &stored) || stored <= 0) return;
  // Worked out in double, since the product can exceed 32 bits. For 1000 lines of 500 bytes and 4
  // channels it is 2000000 from interleaving style 3 on, and 500000 below that.
  double raw = double(header.image_height) * header.bytes_in_line *
               (header.interleaving_style >= 3 ? header.num_channels : 1);
  report("Page buffer size: Raw - %s, Compressed - %s, Ratio - %.2f:1\n",
         std::string_view(size_text(raw)), std::string_view(size_text(stored)), raw / stored);
}

// Something may stand in the way that nobody knows of any more.
bool rename_finished(device_entry* device, const std::string& from, const std::string& to) {
  const device_type& type = *device->type;
  // The target is deleted only after a first rename has failed, so the usual case costs a single
  // call.
  if (type.rename_file(device, from.c_str(), to.c_str()) >= 0) return true;
  return type.delete_file(device, to.c_str()) >= 0 &&
         type.rename_file(device, from.c_str(), to.c_str()) >= 0;
}

bool queue_page(device_entry* device, const Page& finished) {
  std::string name;
  int number;
  file_status_record status;
  // Numbers are drawn until status_file fails for the name, which is taken to mean that it is
  // free. Number 26 gives 0000001A.PGB.
  do {
    number = host_services.next_page_buffer_number();
    name = FwFormat(FormatMode::plain, "%08X.PGB", number);
  } while (device->type->status_file(device, name.c_str(), &status) >= 0);
  if (!rename_finished(device, finished.name, name)) return false;
  // Announced after the rename, so the listener finds the file under the name it is given.
  if (host_services.page_buffer_complete) host_services.page_buffer_complete(number, name);
  return true;
}

int32_t page_close(device_entry*, int32_t) {
  if (!page) return Output::refuse();
  // Taken out of `page` at once, so that whatever fails below, the next page can be opened.
  // `finished` also keeps `header` valid until the function returns.
  std::unique_ptr<Page> finished = std::move(page);
  settings.rip_can_compress = -1;
  device_entry* device = finished->file.device;
  const PageHeader& header = finished->description.header;
  // The stored size is asked through the open handle, so this has to come before the close.
  if (settings.print_page && header.compressed >= 0) report_size(finished->file, header);
  if (!finished->file.close()) return Output::refuse(finished->file.error());
  // A partial page keeps its paint name, under which page_open can find it again with kOpenBoth.
  if (!settings.print_page) return Output::accept();
  if (!queue_page(device, *finished)) return Output::refuse();
  if (host_services.page_output_done) host_services.page_output_done(true);
  return Output::accept();
}

// Accepted without a page too, so it can be called after any failure.
int32_t page_abort(device_entry*, int32_t) {
  if (page) page->file.abort();
  page.reset();
  settings.rip_can_compress = -1;
  return Output::accept();
}

// The name passed in is ignored. The file is worked out from the current settings, which must
// therefore still be those it was painted with.
int32_t delete_paint_file(device_entry*, const char*) {
  device_entry* device = painting_device();
  if (!device || device->type->delete_file(device, paint_file_name().c_str()) < 0) {
    return Output::refuse();
  }
  return Output::accept();
}

// ---------------------------------------------------------------- parameters

ParamResult controller_set_param(device_entry*, const device_param* param) {
  return set_output_setting(settings, *param);
}

// Starts an enumeration: it answers with the number of settings, found by counting up to the first
// empty name, and rewinds the cursor that controller_get_param moves.
int32_t controller_start_param(device_entry*) {
  next_param = 0;
  int32_t count = 0;
  while (!output_setting_name(count).empty()) ++count;
  return Output::accept(count);
}

ParamResult controller_get_param(device_entry*, device_param* param) {
  // No name means "the next one" of the enumeration. The length is passed along because a
  // string_view need not end in a zero.
  if (!param->name) {
    std::string_view name = output_setting_name(next_param++);
    param->name = name.data();
    param->name_length = static_cast<int32_t>(name.size());
  }
  return get_output_setting(settings, *param);
}

}  // namespace

// Built at compile time, so it is complete before any dynamic initialiser runs.
constinit device_type page_output_device_type = [] {
  device_type type = Output::type(4, kDeviceWriteable);
  type.open_file = page_open;
  type.read_file = page_read;
  type.write_file = page_write;
  type.close_file = page_close;
  type.abort_file = page_abort;
  type.seek_file = page_seek;
  type.delete_file = delete_paint_file;
  type.set_param = controller_set_param;
  type.start_param = controller_start_param;
  type.get_param = controller_get_param;
  type.dismount_device = [](device_entry*) { return Output::accept(); };
  return type;
}();

}  // namespace rip
