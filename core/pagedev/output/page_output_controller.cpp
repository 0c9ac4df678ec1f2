// The page output controller.
#include "core/pagedev/output/page_output_controller.h"

#include <algorithm>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "core/devices/progress_dial.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/buffers/band_reduction.h"
#include "core/pagedev/buffers/held_run_lines.h"
#include "core/pagedev/buffers/page_buffer.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/buffers/run_pool.h"
#include "core/pagedev/output/band_conversion.h"
#include "core/pagedev/output/controller_parameters.h"
#include "core/pagedev/output/finished_page.h"
#include "core/pagedev/output/page_file.h"
#include "core/pagedev/output/page_output_description.h"
#include "core/pagedev/output/page_parameters.h"
#include "core/pagedev/page_device.h"
#include "core/pagedev/runs/screen_control.h"
#include "core/pagedev/runs/screen_info_device.h"
#include "framework/format.h"

namespace rip {

namespace {

using Output = ControllerStubs;

constexpr int32_t kHandle = 1;  // there is one page at a time
constexpr int32_t kNewPage = kOpenWrite | kOpenCreate | kOpenTruncate;

constexpr const char *kBeside = ".NEW", *kKept = ".TMP";  // behind the name of a paint file
constexpr int kPendingLines = 8192;

OutputSettings& settings = controller_settings;

int32_t refuse(PageOutputError error) {
  return Output::refuse(static_cast<DeviceError>(error));
}

// ---------------------------------------------------------------- the page in progress

enum class Way {
  nowhere,  // nobody wants the page
  to_disk,
  to_device,
};

struct Page {
  Way way = Way::to_disk;
  bool preview = false;
  PageDescription description;  // as it leaves
  PageHeader painted;           // as it comes: larger when it is reduced on its way
  std::shared_ptr<const BandConversion> conversion;  // if it is, or leaves with fewer levels
  std::vector<uint8_t> converted;                    // the band after that

  PageFile file;     // that the page is painted to
  PageFile earlier;  // that it was painted to before, when that is another one
  DirectOutput* device = nullptr;
  bool device_waits = false;  // for the band that it has, since it reported an error
  bool failed = false;        // the device doesn't want the rest
  ProgressDial dial;
  int32_t band = 0;  // the next to be written or read
  int32_t bands_written = 0;
  int32_t bands_pending = 0;  // that the device has yet to take
  int32_t lines_of_band = 0;
  HeldRunLines lines;          // that the device has
  bool between_lines = false;  // it has some pending, and is in no call

  PageFile& source() { return earlier.is_open() ? earlier : file; }
};
std::unique_ptr<Page> page;

// Between the closing of a page and its next opening.
bool retry_asked = false;     // the page is to come again, band by band from what was painted
bool force_painting = false;  // the device can't take pages while they are rendered
// Whether the page in progress comes for that reason.
bool is_retry = false;

// ---------------------------------------------------------------- what the device says

// Notes a request to the renderer, which PostScript can look up as well.
int32_t ask(PageOutputError error, const char* message, int32_t status = 0x7FF80080) {
  settings.printer_status = status;
  settings.printer_message = message;
  return refuse(error);
}

// The page goes once more the way that it came.
int32_t ask_for_page_again(const char* message) {
  retry_asked = is_retry;
  return ask(is_retry ? kOutputBandStore : kOutputRestartSeparation, message);
}

// The answer to a negative result of the device.
int32_t device_failure(int result) {
  page->failed = result != kOutputDeviceError;
  switch (result) {
    case kOutputInterrupted:
      return Output::refuse(DeviceError::interrupt);
    case kOutputDeviceError: {
      int status = 0;
      std::string message = page->device->message(status);
      page->device_waits = true;
      return ask(kOutputRetryCall, message.c_str(), ((status & 0xFFF) | 0xFFF000) * 128);
    }
    case kOutputPaintToDisk:
      if (is_retry) return refuse(kOutputPageFinished);
      force_painting = true;
      return ask(kOutputRestartSeparation, "forcing paint to disk");
    case kOutputSendAgain:
      return ask_for_page_again("re-sending page");
    case kOutputJobError:
      if (host_services.page_lost) host_services.page_lost();
      return refuse(kOutputPageFinished);
    default:
      return Output::refuse();
  }
}

// A whole page may fit into the buffers, long before the device has exposed it.
void show_progress() {
  const int32_t waiting = std::min(page->bands_pending, page->band);
  page->dial.show(page->band - waiting);
  if (page->way == Way::to_device) page->dial.show_waiting(waiting);
}

// Run lines count as delivered when the device is done with them.
void note_pending(int pending) {
  if (pending < 0) return;
  page->bands_pending = pending;
  if (page->painted.run_length) {
    page->lines.keep_newest(size_t(pending));
    const int32_t height = std::max(page->painted.band_height, 1);
    page->bands_pending = (std::max(pending - page->lines_of_band, 0) + height - 1) / height;
    settings.bands_copied = page->bands_written - page->bands_pending;
  }
  show_progress();
}

// Until no more than `most` bands are pending, and there is room for another run line. The renderer
// paints the next one meanwhile.
int32_t wait_for_device(int& pending, int most) {
  for (;;) {
    note_pending(pending);
    if (pending < 0) return device_failure(pending);
    if (pending <= most && !page->lines.is_full()) return Output::accept();
    // The device may have served the poll that brought an interrupt.
    if (!poll() || !check_interrupt() || !page) {
      const bool timed_out = pending_error == PsError::timeout;
      return Output::refuse(timed_out ? DeviceError::timeout : DeviceError::interrupt);
    }
    pending = page->device->poll();
  }
}

// A device that lives on run lines gets time while a band is slow to be painted. What is wrong with
// it, it will say again at the next line.
int32_t page_tickle(device_type* type, int32_t depth) {
  constexpr int32_t kPeriod = 50;
  type->tick_countdown = kPeriod;
  if (depth > 0 || !page || !std::exchange(page->between_lines, false)) return kTickleDone;
  const int pending = page->device->poll();
  if (!page) return kTickleDone;
  note_pending(pending);
  page->between_lines = pending > 0;
  return kTickleDone;
}

// ---------------------------------------------------------------- opening

// `was_retry` tells of the opening before this one.
Way choose_way(bool again, bool was_retry) {
  const OutputDevice* device = output_device();
  if (!device) return Way::nowhere;
  bool forced = std::exchange(force_painting, false) || device->paints_to_disk ||
                page_buffering() == PageBuffering::single;
  // Run lines and pages for late screening are not what every device takes, and only the page
  // buffer can join the parts of run lines.
  bool from_file = !settings.rle_screen_control.empty() ||
                   (settings.run_length && (again || !device->takes_runs));
  bool to_disk = from_file || !settings.print_page || device->is_preview ||
                 settings.output_redirect || queues_pages() || (again && !is_retry && !was_retry) ||
                 (forced && !is_retry) || !host_services.direct_output;
  return to_disk ? Way::to_disk : Way::to_device;
}

void report_page() {
  const std::string_view part = settings.print_page ? "" : " partial";
  const std::string_view name = settings.color_name;
  bool painting = page->way == Way::to_disk;
  page->dial.open(painting ? "Paint To Disk" : "Output", page->description.header.max_band);
  if (!host_services.report) return;
  if (is_whole_page(name, settings.colorant_family, true)) {
    const char* text = painting ? "Painting%s page to disk...\n" : "Outputting%s page...\n";
    return host_services.report(FwFormat(FormatMode::plain, text, part));
  }
  const char* text = painting ? "Painting%s separation \"%s\" to disk...\n"
                              : "Outputting%s separation \"%s\"...\n";
  host_services.report(FwFormat(FormatMode::plain, text, part, name));
}

// What was painted before, for another pass or for the device. The description says more than the
// settings: how often the page has been painted.
bool open_earlier(PageFile& file, device_entry* device, const std::string& name, int32_t flags,
                  int32_t& passes) {
  PageDescription described;
  if (!file.open(device, name, flags) || !file.read_description(described)) {
    return false;
  }
  passes = described.header.paint_no;
  return true;
}

// Run lines are not painted over but added to, so the earlier ones move to where the page leaves.
DeviceError move_earlier_runs(device_entry* device, std::string& name) {
  device_entry *from = painting_files(), *to = page_buffer_files(device);
  if (!from || !to) return DeviceError::ioerror;
  const DeviceError error = copy_device_file(from, name, to, name + kBeside);
  from->type->delete_file(from, name.c_str());
  name += kBeside;
  return error;
}

// A page that is redirected may be brought to the queue later, without the folder of its screens.
DeviceError prepare_runs(device_entry* device, bool moves, std::string& name) {
  device_entry* const places[] = {page_buffer_files(device), painting_files()};
  if (!places[0] || !places[1]) return DeviceError::ioerror;
  const DeviceError error = record_rle_screens(std::span(places, places[0] == places[1] ? 1 : 2),
                                               declared_rle_screens(), page->description);
  return error == DeviceError::none && moves ? move_earlier_runs(device, name) : error;
}

// True with the page open; else `error` says what went wrong.
bool open_to_disk(bool again, DeviceError& error) {
  bool redirect = settings.output_redirect && settings.print_page;
  device_entry* device =
      device_for_pages(redirect ? settings.raster_redirect_rdwr : settings.raster_rdwr);
  std::string name = paint_file_name();
  int32_t passes = 0;
  if (settings.run_length &&
      (error = prepare_runs(device, again && redirect, name)) != DeviceError::none) {
    return false;
  }
  // A page that leaves in another place, size or depth needs a file of its own beside the earlier.
  bool screened = !settings.accelerator.empty() && settings.print_page;
  bool beside = again && !settings.run_length && (redirect || page->conversion || screened);
  PageFile& earlier = beside ? page->earlier : page->file;
  device_entry* earlier_device = beside ? device_for_pages(settings.raster_rdwr) : device;
  if (again &&
      !open_earlier(earlier, earlier_device, name, beside ? kOpenRead : kOpenBoth, passes)) {
    error = earlier.error();
    return false;
  }
  if (beside) name += kBeside;
  page->description.header.paint_no = passes + 1;
  if ((page->file.is_open() || page->file.open(device, name, kNewPage)) &&
      page->file.describe(page->description, settings.min_band_compress_ratio)) {
    return true;
  }
  error = page->file.error();
  return false;
}

int32_t open_to_device(bool again) {
  int32_t passes;
  if (again && !open_earlier(page->earlier, device_for_pages(settings.raster_rdwr),
                             paint_file_name(), kOpenRead, passes)) {
    return Output::refuse(page->earlier.error());
  }
  page->device = host_services.direct_output();
  if (!page->device) return Output::refuse();
  PageDescription shown = page->description;
  PageHeader& header = shown.header;
  if (settings.trim_page) {
    int64_t lines = std::max<int64_t>(int64_t{settings.trim_end} - settings.trim_start + 1, 0);
    const int32_t factor = page->conversion ? page->conversion->factor() : 1;
    header.image_height = static_cast<int32_t>((lines + factor - 1) / factor);
  }
  // Between two tries a job's procedure may have told any number.
  const auto bands = size_t(std::min(settings.num_bands, kPendingLines));
  DirectOutput::Opening how = {is_retry, bands, nullptr};
  if (settings.run_length) {
    how = {is_retry, kPendingLines, declared_rle_screens().first()};
    header.screen_data_count = int32_t(declared_rle_screens().all().size());
  }
  int result = page->device->open(shown, how);
  return result < 0 ? device_failure(result) : Output::accept();
}

// Pages that can't be made as they are asked for are refused before anything is done.
bool can_open(int32_t flags) {
  bool described =
      flags != kNewPage || settings.num_colorants <= int32_t(settings.colorants.size());
  bool unknown = settings.run_length && !settings.run_line_output;
  return (flags == kNewPage || flags == kOpenBoth) && !page && described && !unknown &&
         output_settings_suffice(settings) && device_for_pages(settings.raster_rdwr) &&
         (!settings.output_redirect || device_for_pages(settings.raster_redirect_rdwr));
}

bool has_planes_of_bytes(const PageHeader& header) {
  return header.raster_depth == 8 && !header.run_length &&
         (header.interleaving_style != 2 || header.num_channels == 1) &&
         std::min({header.image_width, header.image_height, header.band_height,
                   header.num_channels}) > 0 &&
         header.image_width <= header.bytes_in_line;
}

// The finished page may leave smaller than it is painted, and with fewer levels.
bool set_reduction() {
  page->painted = page->description.header;
  if (!settings.print_page) return true;
  const int32_t factor = std::max(settings.resampling_factor, 1);
  if (factor > 1 && (settings.raster_depth != 8 || settings.run_length)) return false;
  if (factor > BandReducer::kLargestFactor) return false;
  const int32_t bits = settings.multi_level_bits_per_sample;
  const bool few_levels = bits >= 1 && bits < 8 && has_planes_of_bytes(page->painted);
  if (factor == 1 && !few_levels) return true;
  page->conversion = std::make_shared<BandConversion>(page->painted, factor, few_levels ? bits : 0);
  page->description.header = page->conversion->leaving();
  // Otherwise its lines were too short for its width.
  return page->description.header.bytes_in_line <= page->painted.bytes_in_line;
}

int32_t page_open(device_entry* /*device*/, const char* /*name*/, int32_t flags) {
  if (!can_open(flags)) return Output::refuse();
  settings.colorants.resize(
      std::min(settings.colorants.size(), size_t(std::max(settings.num_colorants, 0))));
  if (settings.compress_bands >= 0) set_compress_mode(settings.compress_bands);
  bool again = flags == kOpenBoth, was_retry = is_retry;
  is_retry = std::exchange(retry_asked, false);
  auto opened = std::make_unique<Page>();
  opened->way = choose_way(again, was_retry);
  const OutputDevice* device = output_device();
  opened->preview = device && device->is_preview;
  if ((!device && settings.page_buffer_type != "None") ||
      !describe_page(settings, device, opened->description)) {
    return Output::refuse(DeviceError::limitcheck);
  }
  page = std::move(opened);
  DeviceError error = DeviceError::ioerror;
  int32_t result = Output::accept();
  const bool reduced = set_reduction();
  // Pages that are kept for a flat are not printed themselves.
  if (settings.print_page && !settings.output_redirect && host_services.sheet_side) {
    page->description.header.sheet_side = host_services.sheet_side(page->description);
  }
  if (!reduced || (page->way == Way::to_disk && !open_to_disk(again, error))) {
    result = Output::refuse(error);
  } else if (page->way == Way::to_device) {
    result = open_to_device(again);
  }
  if (result < 0) {
    page.reset();
    return result;
  }
  report_page();
  settings.rle_screen_control.clear();
  settings.current_band = settings.bands_copied = 0;
  settings.rip_can_compress = 0;
  return Output::accept(kHandle);
}

// ---------------------------------------------------------------- bands

int32_t page_seek(device_entry* /*device*/, int32_t /*handle*/, int64_t* position, Whence whence) {
  if (!page) return Output::refuse() + 1;
  int64_t bands = page->painted.max_band;
  int64_t base = whence == Whence::start ? 0 : whence == Whence::current ? page->band : bands;
  const int64_t unit = page->painted.run_length ? std::max(page->painted.band_height, 1) : 1;
  int64_t band;
  if (*position < 0 && whence == Whence::start) return Output::refuse() + 1;
  if (__builtin_add_overflow(base, *position / unit, &band) || band < 0 || band >= bands) {
    return Output::refuse() + 1;
  }
  page->band = static_cast<int32_t>(band);
  *position = band * unit + *position % unit;
  return Output::accept(1);
}

// The device has been told of a page without these bands.
bool band_is_trimmed() {
  const PageHeader& header = page->painted;
  const int32_t frames = header.interleaving_style == 4 ? std::max(header.num_channels, 1) : 1;
  const int32_t band = page->band % std::max(header.max_band / frames, 1);
  return header.trim_the_page && (band < header.trim_start || band > header.trim_end);
}

int32_t band_to_device(std::span<const uint8_t> data) {
  const bool trimmed = band_is_trimmed();
  int pending;
  if (std::exchange(page->device_waits, false) || trimmed) {
    pending = page->device->poll();
  } else {
    const PageHeader& header = page->description.header;
    int64_t line_bytes = header.bytes_in_line;
    if (header.interleaving_style == 3) line_bytes *= header.num_channels;
    pending = page->device->band(data.data(), static_cast<int>(int64_t(data.size()) / line_bytes));
  }
  // The device must be done with a band whose memory the next one takes: what was reduced here,
  // or the one before a band that is left out.
  const bool is_reused = page->conversion || trimmed;
  return wait_for_device(pending, is_reused ? 0 : settings.num_bands - 1);
}

void note_band_written() {
  settings.current_band = page->band++;
  settings.bands_copied = ++page->bands_written;
  show_progress();
}

void note_line_written() {
  const PageHeader& header = page->painted;
  const int32_t bands = (header.image_height + header.band_height - 1) / header.band_height;
  const int32_t top = page->band % bands * header.band_height;
  if (++page->lines_of_band < std::min(header.band_height, header.image_height - top)) return;
  page->lines_of_band = 0;
  note_band_written();
}

int32_t line_to_device(const RunChain& line) {
  if (!settings.run_line_complete) return Output::refuse(DeviceError::VMerror);
  page->between_lines = false;
  int pending =
      std::exchange(page->device_waits, false)
          ? page->device->poll()
          : page->device->band(reinterpret_cast<const uint8_t*>(page->lines.add(line)), 1);
  if (wait_for_device(pending, kPendingLines - 1) < 0) return -1;
  note_line_written();
  note_pending(pending);
  page->between_lines = pending > 0;
  return Output::accept();
}

int32_t write_line(const uint8_t* buffer, int32_t size) {
  const std::optional<RunChain> line = LentRunLine::written(buffer, size);
  if (!line) return Output::refuse();
  if (page->way == Way::to_device && !band_is_trimmed()) {
    return line_to_device(*line) < 0 ? -1 : size;
  }
  if (page->way == Way::to_disk &&
      !page->file.write_line(page->band, {buffer, size_t(size)}, settings.run_line_complete)) {
    return Output::refuse(page->file.error());
  }
  if (settings.run_line_complete) note_line_written();
  return Output::accept(size);
}

// As it leaves.
int32_t write_band(std::span<const uint8_t> data) {
  if (page->way == Way::to_disk && !page->file.write(page->band, data)) {
    return Output::refuse(page->file.error());
  }
  if (page->way == Way::to_device && band_to_device(data) < 0) return -1;
  note_band_written();
  return Output::accept();
}

// Of room for a painted band, what it takes once it is converted.
size_t converted_size(size_t size) {
  const PageHeader &from = page->painted, &to = page->description.header;
  const size_t planes = from.interleaving_style == 3 ? size_t(from.num_channels) : 1;
  const size_t lines = size / planes / size_t(std::max(from.bytes_in_line, 1));
  const auto factor = size_t(page->conversion->factor());
  return (lines + factor - 1) / factor * planes * size_t(to.bytes_in_line);
}

int32_t page_write(device_entry* /*device*/, int32_t /*handle*/, const uint8_t* buffer,
                   int32_t size) {
  if (page && page->painted.run_length && page->painted.max_band > 0)
    return write_line(buffer, size);
  if (!page || size < 0 || size > page->painted.bytes_in_band) return Output::refuse();
  std::span<const uint8_t> data(buffer, size_t(size));
  if (page->conversion && is_retry) {
    data = data.first(converted_size(data.size()));  // it has come back from the disk so
  } else if (page->conversion) {
    page->conversion->convert(page->band, data, page->converted);
    data = page->converted;
  }
  return write_band(data) < 0 ? -1 : Output::accept(size);
}

// Bands may come converted already, and those that go to the disk compressed.
int32_t page_control(device_entry* /*device*/, int32_t /*handle*/, int32_t code, void* argument) {
  const bool to_disk = page && page->way == Way::to_disk;
  if (code == pgb_ioctl_get_conversion && page) {
    *static_cast<std::shared_ptr<const BandConversion>*>(argument) = page->conversion;
  } else if (code == pgb_ioctl_write_converted) {
    const auto data = *static_cast<const std::span<const uint8_t>*>(argument);
    const bool fits = page && std::ssize(data) <= page->description.header.bytes_in_band;
    return fits ? write_band(data) : Output::refuse();
  } else if (code == pgb_ioctl_get_coding && to_disk) {
    *static_cast<std::optional<BandCoding>*>(argument) = page->file.coding();
  } else if (code == pgb_ioctl_write_coded) {
    if (!to_disk) return Output::refuse();
    if (!page->file.write_coded(page->band, *static_cast<const CodedBand*>(argument))) {
      return Output::refuse(page->file.error());
    }
    note_band_written();
  }
  return Output::accept();
}

int32_t page_read(device_entry* /*device*/, int32_t /*handle*/, uint8_t* buffer, int32_t size) {
  if (!page || size < 0) return Output::refuse();
  if (page->way == Way::nowhere) {
    std::fill_n(buffer, size, uint8_t{0});
  } else if (!page->source().is_open() ||
             !page->source().read(page->band, {buffer, size_t(size)})) {
    return Output::refuse(page->source().is_open() ? page->source().error() : DeviceError::ioerror);
  }
  ++page->band;
  return Output::accept(size);
}

// ---------------------------------------------------------------- the end of a page

std::string size_text(double bytes) {
  constexpr double kMostKilobytes = 10240;
  double kilobytes = bytes / 1024;
  return kilobytes > kMostKilobytes ? FwFormat(FormatMode::plain, "%.1fMb", kilobytes / 1024)
                                    : FwFormat(FormatMode::plain, "%.0fKb", kilobytes);
}

void report_size(double stored) {
  const PageHeader& header = page->description.header;
  if (stored <= 0 || !settings.print_page || header.compressed < 0 || !host_services.report) return;
  double raw = double(header.image_height) * header.bytes_in_line *
               (header.interleaving_style >= 3 ? header.num_channels : 1);
  host_services.report(FwFormat(
      FormatMode::plain, "Page buffer size: Raw - %s, Compressed - %s, Ratio - %.2f:1\n",
      std::string_view(size_text(raw)), std::string_view(size_text(stored)), raw / stored));
}

void page_done(bool output) {
  if (host_services.page_output_done) host_services.page_output_done(output);
}

// False for a page that would be lost, as nobody can see it.
bool preview(const Page& finished) {
  if (finished.bands_written > 0 && host_services.preview_page) {
    return host_services.preview_page(finished.file.name());
  }
  if (host_services.alert) host_services.alert("Blank page not previewed");
  return true;
}

// For a page that is not kept.
void release_screens(const Page& gone) {
  delete_screen_control(ScreenControl::of(gone.description.header));
}

// Until the device has taken it, or given it up.
int32_t output_from_file(device_entry* device, const std::string& name,
                         const ScreenControl& screens) {
  device_entry* files = page_buffer_files(device);
  int result = kOutputSendAgain;
  while (files && result == kOutputSendAgain) {
    PageBuffer file;
    if (file.open(files, name, kOpenRead) != DeviceError::none) return Output::refuse();
    result = host_services.direct_output()->output_page(file);
    if (result != 0) continue;
    page_done(true);
    if (host_services.prints_page_again && host_services.prints_page_again())
      result = kOutputSendAgain;
  }
  doom_screen_control(screens);
  device->type->delete_file(device, name.c_str());
  delete_screen_control(screens);
  if (result == kOutputInterrupted) return Output::refuse(DeviceError::interrupt);
  if (result != kOutputJobError) return result == 0 ? Output::accept() : Output::refuse();
  if (host_services.page_lost) host_services.page_lost();
  return refuse(kOutputPageFinished);
}

int32_t finish_painted(const Page& finished) {
  device_entry* device = finished.file.device();
  const std::string& name = finished.file.name();
  if (!settings.print_page) return Output::accept();
  const ScreenControl screens = ScreenControl::of(finished.description.header);
  if (!finished.preview && confirm_screen_control(screens) != DeviceError::none) {
    return Output::refuse();
  }
  if (finished.preview) {
    const bool shown = preview(finished);
    release_screens(finished);
    if (!shown) return Output::refuse();
    page_done(false);
  } else if (settings.output_redirect) {
    if (keep_screen_control(screens) != DeviceError::none ||
        !redirect_page(device, name, finished.description,
                       settings.redirect_file_named_with_jobname, settings.separation)) {
      return Output::refuse();
    }
  } else if (queues_pages() || !host_services.direct_output) {
    if (!queue_page(device, name, finished.description, settings.reverse_page_order)) {
      return Output::refuse();
    }
  } else if (const PageHeader& header = finished.description.header;
             header.run_length || *header.accelerator) {
    return output_from_file(device, name, screens);
  } else {
    // It may have been painted beside its earlier parts.
    if (name != paint_file_name() &&
        replace_device_file(device, name, paint_file_name()) != DeviceError::none) {
      return Output::refuse();
    }
    retry_asked = true;
    return ask(kOutputBandStore, "re-output for single mode", 0x7FF80000);
  }
  return Output::accept();
}

int32_t close_to_disk() {
  report_size(page->file.stored_size());
  std::unique_ptr<Page> finished = std::move(page);
  if (PageFile& file = finished->file; !file.close()) {
    const DeviceError error = file.error();
    file.device()->type->delete_file(file.device(), file.name().c_str());
    return Output::refuse(error);
  }
  finished->earlier.remove();
  if (finished->preview) finished->dial.close();
  return finish_painted(*finished);
}

void drop_page() {
  page->device->close(true);
  page.reset();
}

int32_t close_to_device() {
  if (page->failed) {
    drop_page();
    return Output::accept();
  }
  page->device_waits = false;
  if (int pending = page->device->poll(); wait_for_device(pending, 0) < 0) {
    // The renderer closes again only when the device has reported an error.
    if (page && !page->device_waits) drop_page();
    return -1;
  }
  int32_t result = Output::accept();
  if (int closed = page->device->close(false); closed < 0) result = device_failure(closed);
  if (page->device_waits) return result;
  if (result == 0) {
    page_done(true);
    if (host_services.prints_page_again && host_services.prints_page_again()) {
      result = ask_for_page_again("re-print for hold and re-print");
    }
  }
  std::unique_ptr<Page> finished = std::move(page);
  // The page may be wanted once more.
  if (!retry_asked) finished->earlier.remove();
  return result;
}

int32_t page_close(device_entry* /*device*/, int32_t /*handle*/) {
  if (!page) return Output::refuse();
  settings.rip_can_compress = -1;
  page->between_lines = false;
  if (page->way == Way::to_device) return close_to_device();
  if (page->way == Way::to_disk) return close_to_disk();
  release_screens(*page);
  page.reset();
  if (settings.print_page) page_done(false);
  return Output::accept();
}

int32_t page_abort(device_entry* /*device*/, int32_t /*handle*/) {
  if (page) page->between_lines = false;
  if (page && page->way == Way::to_device) page->device->close(true);
  page.reset();
  retry_asked = is_retry = false;
  settings.printer_status = OutputSettings().printer_status;
  settings.rip_can_compress = -1;
  return Output::accept();
}

int32_t delete_painted(device_entry* /*device*/, const char* /*name*/) {
  device_entry* device = device_for_pages(settings.raster_rdwr);
  if (!device || device->type->delete_file(device, paint_file_name().c_str()) < 0) {
    return Output::refuse();
  }
  return Output::accept();
}

// ---------------------------------------------------------------- the device

int32_t controller_init(device_entry* /*device*/) {
  page.reset();
  settings = {};
  retry_asked = force_painting = is_retry = false;
  return Output::accept();
}

}  // namespace

int32_t page_output_number() {
  return settings.page_number;
}

BorrowedController::BorrowedController() : before_(std::make_unique<OutputSettings>(settings)) {}

BorrowedController::~BorrowedController() {
  settings = std::move(*before_);
}

KeptPaintedPage::~KeptPaintedPage() {
  device_entry* files = name_.empty() ? nullptr : painting_files();
  if (files) files->type->delete_file(files, (name_ + kKept).c_str());
}

bool KeptPaintedPage::keep() {
  device_entry* files = painting_files();
  if (!files || !output_device()) return true;  // such pages go nowhere
  name_ = paint_file_name();
  const DeviceError error = copy_device_file(files, name_, files, name_ + kKept);
  return error == DeviceError::none || raise_device_error(error);
}

bool KeptPaintedPage::give_back() {
  if (name_.empty()) return true;
  device_entry* files = painting_files();
  return (files && replace_device_file(files, name_ + kKept, name_) == DeviceError::none) ||
         raise_error(PsError::ioerror);
}

constinit device_type page_output_device_type = [] {
  device_type type = Output::type(4, kDeviceWriteable);
  type.tickle = page_tickle;
  type.init_device = controller_init;
  type.open_file = page_open;
  type.read_file = page_read;
  type.write_file = page_write;
  type.close_file = page_close;
  type.abort_file = page_abort;
  type.seek_file = page_seek;
  type.ioctl = page_control;
  type.delete_file = delete_painted;
  type.set_param = controller_set_param;
  type.start_param = controller_start_param;
  type.get_param = controller_get_param;
  type.dismount_device = [](device_entry*) { return Output::accept(); };
  return type;
}();

}  // namespace rip
