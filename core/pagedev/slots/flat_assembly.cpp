// One composition, from opening the background to deleting what has been used.
#include "core/pagedev/slots/flat_assembly.h"

#include <algorithm>
#include <cstring>
#include <deque>

#include "core/devices/device_stubs.h"
#include "core/host_services.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/run.h"
#include "core/interp/string_text.h"
#include "core/pagedev/output/output_device.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/output/page_parameters.h"
#include "core/pagedev/page_device.h"
#include "core/pagedev/slots/placed_slot.h"
#include "framework/integers.h"

namespace rip {
namespace {

constexpr int64_t kBandBytes = 128 << 10;            // of a blank sheet
constexpr double kLargestSheet = 256.0 * (1 << 30);  // in bytes

std::string running_job_name() {
  const ps_object* statusdict = systemdict_lookup(sys_name(sys::statusdict));
  const ps_object* name = statusdict ? dict_lookup(*statusdict, sys::jobname) : nullptr;
  const bool named = name && name->is(PsType::string) && name->length > 0;
  return named ? std::string(string_text(*name).substr(0, 255)) : "Untitled";
}

// A header has the media of a drum as the drum sees them.
bool is_x_fed(const PageDescription& page) {
  const auto& find = host_services.find_output_device;
  const OutputDevice* device = find ? find(page.device_name) : nullptr;
  return device && device->is_x_fed;
}

// A flat is not put on a flat again.
bool saves_media(device_entry* controller) {
  device_param param = named_param("RasterRedirectRDWR", ParamType::string);
  return controller->type->get_param(controller, &param) == ParamResult::accepted &&
         param.value_type == ParamType::string && param.text() == "mediaredirect";
}

// `points` may make the image smaller, and the media cut it.
axis_placement place_background_on(int64_t image, float points, double resolution, int64_t media,
                                   int32_t before, int32_t after, MarginPolicy policy,
                                   AxisPosition position) {
  if (media <= 0) media = image;
  if (points > 0) image = std::clamp<int64_t>(pixels_of(points, resolution), 0, image);
  return place_on_axis({image, media, before, after}, policy, position);
}

class FlatAssembly {
 public:
  FlatAssembly(const FlatRequest& request, FlatBandLimits limits)
      : request_(request), limits_(limits) {}

  bool run() {
    if (!open_background() || !prepare_slots()) return false;
    const BorrowedController borrowed;
    return announce() && flat_pools_create() && output();
  }
  const std::string& error_string() const { return flat_.error_string; }

 private:
  bool is_blank() const { return request_.background.filename.empty(); }

  // ---- The sheet ----

  bool open_background() {
    const RasterRequest& asked = request_.background;
    if (asked.device.empty()) {
      return flat_.fail("no raster reader device (/Device) specified for background");
    }
    device_entry* device = raster_reader(asked.device);
    if (!device) {
      return flat_.fail("unable to load raster reader device (" + asked.device +
                        ") for background");
    }
    if (is_blank() && !(asked.width > 0 && asked.height > 0)) {
      return flat_.fail("background filename is empty string and /Width or /Height is zero");
    }
    if (is_blank() && request_.slots.empty())
      return flat_.fail("background filename not specified");
    // A blank sheet is of the kind of its first slot.
    const std::string& name = is_blank() ? request_.slots[0].filename : asked.filename;
    if (!background_.open(device, name)) {
      return flat_.fail("unable to open background source (" + name + ")");
    }
    if (!background_.read_description()) {
      return flat_.fail("unable to retrieve page header of background");
    }
    flat_.page = background_.page();
    x_fed_ = is_x_fed(flat_.page);
    is_blank() ? size_blank_sheet() : place_background();
    return describe_sheet() || flat_.fail("the background is empty or too large");
  }

  void size_blank_sheet() {
    const RasterGeometry& like = background_.geometry();
    PageHeader& page = flat_.page.header;
    columns_.shown = pixels_of(request_.background.width, like.x_resolution);
    rows_.shown = pixels_of(request_.background.height, like.y_resolution);
    page.media_width = static_cast<int32_t>(columns_.shown);
    page.media_height = static_cast<int32_t>(rows_.shown);
    page.media_center_page_width = page.media_center_page_length = false;
    const auto line_bytes = static_cast<int64_t>(like.format.words(columns_.shown) * 4);
    page.band_height = int32_t(std::max<int64_t>(kBandBytes / std::max<int64_t>(line_bytes, 1), 1));
  }

  void place_background() {
    const RasterRequest& asked = request_.background;
    const RasterGeometry& raster = background_.geometry();
    PageHeader& page = flat_.page.header;
    if (x_fed_) std::swap(page.media_width, page.media_height);
    columns_ =
        place_background_on(raster.width, asked.width, raster.x_resolution, page.media_width,
                            page.left_margin, page.right_margin, asked.margins, asked.horizontal);
    rows_ = place_background_on(raster.height, asked.height, raster.y_resolution, page.media_height,
                                page.top_margin, page.bottom_margin, asked.margins, asked.vertical);
    page.band_height = static_cast<int32_t>(raster.band_height);
  }

  bool describe_sheet() {
    const RasterGeometry& like = background_.geometry();
    const size_t words = like.format.words(columns_.shown);
    if (rows_.shown < 1 || words > INT32_MAX / 32 ||
        4.0 * double(words) * double(rows_.shown) * like.planes() > kLargestSheet) {
      return false;
    }
    PageHeader& page = flat_.page.header;
    page.image_width = static_cast<int32_t>(columns_.shown);
    page.image_height = static_cast<int32_t>(rows_.shown);
    page.band_height = std::min(page.band_height, page.image_height);
    page.bytes_in_line = static_cast<int32_t>(words * 4);
    page.data_width = page.bytes_in_line * 8;
    page.left_margin = static_cast<int32_t>(columns_.gap_before);
    page.right_margin = static_cast<int32_t>(columns_.gap_after);
    page.top_margin = static_cast<int32_t>(rows_.gap_before);
    page.bottom_margin = static_cast<int32_t>(rows_.gap_after);
    const int64_t bands = (rows_.shown + page.band_height - 1) / page.band_height;
    page.max_band = bounded<int32_t>(bands * like.frames);
    page.trim_start = 0;
    page.trim_end = static_cast<int32_t>(bands - 1);
    page.run_length = page.run_overlap = false;
    return raster_geometry_from_header(page, flat_.sheet);
  }

  bool prepare_slots() {
    return std::ranges::all_of(request_.slots, [&](const slot_record& slot) {
      return slots_.emplace_back(slot, int(slots_.size()), flat_).prepare() &&
             (!poll_due() || poll());
    });
  }

  // ---- The way out ----

  bool announce() {
    device_entry* controller = raster_reader("pagebuffer");
    if (!controller) return flat_.fail("unable to access pagebuffer device");
    const PageDescription& page = flat_.page;
    const std::string name = running_job_name();
    // The paint file of separation 0 is none that the job's own page may have begun.
    const bool described =
        pgb_set_params(controller, page) == ParamResult::accepted &&
        page_output_set_boolean("XFeed", x_fed_) && page_output_set("Separation", 0) &&
        page_output_set("ResamplingFactor", 1) && page_output_set_text("Accelerator", "") &&
        page_output_set_text("JobName", name) && page_output_set("JobNumber", page_job_number()) &&
        page_output_set("PageNumber", next_page_number()) &&
        (!saves_media(controller) || page_output_set_boolean("OutputRedirect", false)) &&
        page_output_get_boolean("WriteAllOutput", write_all_) &&
        page_output_get_boolean("DynamicBands", bands_stay_in_use_);
    if (!described) return flat_.fail("unable to set array devparam on pagebuffer device");
    return pgb_set_plugin_params(controller, page) != ParamResult::failed ||
           flat_.fail("unable to set plugin devparam on pagebuffer device");
  }

  // A device may still be reading one band while the next is made.
  bool flat_pools_create() {
    const int32_t most = std::min(limits_.max_bands, flat_.page.header.max_band);
    const int32_t least = std::clamp(limits_.min_bands, 1, most);
    const int32_t wanted = std::clamp(2, least, most);
    while (std::ssize(buffers_) < wanted) {
      LowMemoryMode quietly(kNoVMerror);
      PoolArray<uint32_t> buffer = raster_words(flat_.sheet.words_in(0));
      if (!buffer) break;
      buffers_.push_back(std::move(buffer));
    }
    if (std::ssize(buffers_) < least) {
      raise_error(PsError::VMerror);
      return flat_.fail("unable to get enough memory from the RIP for the band table");
    }
    return page_output_set("NumBands", static_cast<int32_t>(buffers_.size())) ||
           flat_.fail("unable to set array devparam on pagebuffer device");
  }

  uint32_t* next_buffer() {
    if (bands_stay_in_use_) turn_ = (turn_ + 1) % buffers_.size();
    return buffers_[turn_].get();
  }

  bool output() {
    // A device may ask for the page in another way as soon as it hears of it.
    const char* not_opened = "unable to open file on pagebuffer device";
    for (bool copies = false;; not_opened = "unable to reopen file on pagebuffer device") {
      const bool opened = file_.open(copies);
      if (opened && (copies ? copy_bands() : slot_band_loop())) return true;
      copies = file_.request() == OutputRequest::copy_bands;
      if (copies || file_.request() == OutputRequest::restart_separation) continue;
      if (!opened) return flat_.fail(not_opened);
      break;
    }
    if (flat_.error_string != flat_context().error_string) return false;
    return flat_.fail(file_.request() == OutputRequest::page_finished
                          ? "Job Cancelled"
                          : "IOError or DeviceInterrupted or VMError");
  }

  // For a controller that has kept the bands and now wants them in order.
  bool copy_bands() {
    for (int32_t position = 0; position < flat_.page.header.max_band; ++position) {
      const auto data =
          bytes_of(next_buffer(), flat_.sheet.words_in(position % flat_.sheet.bands()));
      if (!file_.read_band(position, data) || !file_.write_band(position, data) || !poll()) {
        return false;
      }
    }
    return file_.close();
  }

  // ---- Bands ----

  bool paint_background(const SheetRows& band) {
    const RowRun run = {0, columns_.cut_before, columns_.shown};
    for (int64_t y = 0; y < band.count; ++y) {
      const uint32_t* pixels = background_.row(band.plane, rows_.cut_before + band.top + y);
      if (!pixels) return false;
      row_combine(band.rows.row(y), pixels, run, RowOperation::overwrite, flat_.sheet.format);
    }
    return true;
  }

  bool paint(const SheetRows& band) {
    if (!is_blank() && !paint_background(band)) return false;
    return std::ranges::all_of(slots_, [&](PlacedSlot& slot) {
      if (!slot.reaches(band.top, band.count)) return true;
      if (!slot.paint(band)) return false;
      const bool last_plane = (band.plane + 1) % flat_.sheet.planes_per_band == 0;
      const int64_t next = band.top + band.count;
      if (last_plane && (next == flat_.sheet.height || !slot.reaches(next, 1)))
        slot.strip_release();
      return true;
    });
  }

  bool make_band(int32_t frame, int64_t band) {
    const RasterGeometry& sheet = flat_.sheet;
    const int64_t top = band * sheet.band_height, count = sheet.rows_in(band);
    auto reaches = [&](const PlacedSlot& slot) { return slot.reaches(top, count); };
    // A band that is missing from the file reads as zeros.
    if (is_blank() && !sheet.light && !write_all_ && std::ranges::none_of(slots_, reaches)) {
      return true;
    }
    const RowBlock<uint32_t> rows = {next_buffer(), sheet.row_words};
    const std::span<uint8_t> data = bytes_of(rows.first, sheet.words_in(band));
    std::memset(data.data(), sheet.light ? 0xFF : 0, data.size());
    for (int32_t plane = 0; plane < sheet.planes_per_band; ++plane) {
      if (!paint({{rows.row(plane * count), rows.stride}, frame + plane, top, count})) return false;
    }
    return file_.write_band(static_cast<int32_t>(frame * sheet.bands() + band), data);
  }

  bool slot_band_loop() {
    for (int32_t frame = 0; frame < flat_.sheet.frames; ++frame) {
      for (int64_t band = 0; band < flat_.sheet.bands(); ++band) {
        if (!make_band(frame, band) || (poll_due() && !poll())) return false;
      }
      background_.release(frame);
    }
    return file_.close();
  }

  const FlatRequest& request_;
  FlatBandLimits limits_;
  flat_context flat_;
  StoredRaster background_;
  axis_placement columns_, rows_;  // of the background; what is shown is the sheet
  bool x_fed_ = false;
  std::deque<PlacedSlot> slots_;
  std::vector<PoolArray<uint32_t>> buffers_;
  size_t turn_ = 0;
  bool write_all_ = true;
  bool bands_stay_in_use_ = true;
  SeparationFile file_;
};

void delete_if_asked(const RasterRequest& raster) {
  device_entry* device = raster_reader(raster.device);
  if (raster.delete_pgb && device && !raster.filename.empty()) {
    device->type->delete_file(device, raster.filename.c_str());
  }
}

}  // namespace

bool flat_assemble(const FlatRequest& request, FlatBandLimits limits, std::string& error_string) {
  // Painting the job's own page early would need the controller as well.
  const PartialPaintLock lock;
  pending_error = PsError::none;
  {
    FlatAssembly assembly(request, limits);
    const bool done = assembly.run();
    error_string = assembly.error_string();
    if (!done) return false;
  }
  delete_if_asked(request.background);
  std::ranges::for_each(request.slots, delete_if_asked);
  return true;
}

}  // namespace rip
