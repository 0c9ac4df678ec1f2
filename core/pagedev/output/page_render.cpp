// The loops over separations, bands and colorants.
#include "core/pagedev/output/page_render.h"

#include <algorithm>
#include <utility>

#include "core/colour/calibration_warnings.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/halftone/cache_sizing.h"
#include "core/halftone/screen_log.h"
#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "core/interp/run.h"
#include "core/interp/string_text.h"
#include "core/interp/system_params.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/output/page_file.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/output/page_trim.h"
#include "core/pagedev/page_device.h"
#include "core/render/band_painter.h"
#include "core/render/sheet_rows.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- what the controller is told

device_param entry(const char* name, ParamType type) {
  device_param param = {};
  param.name = name;
  param.name_length = static_cast<int32_t>(std::string_view(name).size());
  param.value_type = type;
  return param;
}

bool announce_colorant(const Plate& plate, int32_t number) {
  const produced_colorant& colorant = plate.colorants[size_t(number)];
  const int32_t channel = plate.sheet ? 0 : number;
  bool known = colorant.srgb[0] >= 0 && !plate.detected;
  static constexpr float kBlack[4] = {0, 0, 0, 1};
  device_param srgb[3], cmyk[4];
  for (int i = 0; i < 3; ++i) {
    srgb[i] = entry("", ParamType::real);
    srgb[i].value.real = known ? colorant.srgb[i] : 0;
  }
  for (int i = 0; i < 4; ++i) {
    cmyk[i] = entry("", ParamType::real);
    cmyk[i].value.real = known ? colorant.cmyk[i] : kBlack[i];
  }
  device_param values[] = {
      entry("Colorant", ParamType::integer),        entry("ColorantName", ParamType::string),
      entry("Channel", ParamType::integer),         entry("sRGB", ParamType::array),
      entry("SpecialHandling", ParamType::integer), entry("CMYK", ParamType::array),
      entry("NeutralDensity", ParamType::real),
  };
  values[0].value.integer = number;
  values[1].value.string = colorant.name.data();
  values[1].length = static_cast<int32_t>(colorant.name.size());
  values[2].value.integer = channel;
  values[3].value.entries = srgb;
  values[3].length = 3;
  values[4].value.integer = 0;
  values[5].value.entries = cmyk;
  values[5].length = 4;
  values[6].value.real = colorant.neutral_density;
  device_param param = entry("Colorant", ParamType::dictionary);
  param.value.entries = values;
  param.length = 7;
  return page_output_set(param);
}

// Jobs can tell the controller anything. What it is told last is what is painted; the order of
// the pages stays as it was asked for.
bool announce_raster_again(const PagePlates& plates) {
  bool collates = false, reverses = false;
  return page_output_get_boolean("CollateCopies", collates) &&
         page_output_get_boolean("ReversePageOrder", reverses) && announce_raster(page_raster) &&
         page_output_set_boolean("CollateCopies", collates) &&
         page_output_set_boolean("ReversePageOrder", reverses) &&
         page_output_set("RasterDepth", plates.one_bit ? 1 : 8) &&
         page_output_set("InterleavingStyle", static_cast<int32_t>(plates.interleaving));
}

// Which component of a pixel each process colorant is, or what a single colorant looks like.
bool announce_process_colorants(const PagePlates& plates, const Plate& plate) {
  static constexpr const char* kNames[4] = {"Cyan", "Magenta", "Yellow", "Black"};
  for (int i = 0; i < 4; ++i) {
    double value = i == 3;
    if (plates.interleaving != Interleaving::none) {
      value = 0;
      for (size_t k = 0; k < plate.colorants.size(); ++k) {
        if (plate.colorants[k].name == kNames[i]) value = double(k + 1);
      }
    } else if (plate.colorants.size() == 1 && plate.colorants[0].srgb[0] >= 0) {
      value = plate.colorants[0].cmyk[i];
    }
    if (!page_output_set_real(kNames[i], value)) return false;
  }
  return true;
}

bool announce_plate(const PagePlates& plates, const Plate& plate) {
  auto count = static_cast<int32_t>(plate.colorants.size());
  if (!page_output_set("Separation", plate.number + 1)) return false;
  for (int32_t i = 0; i < count; ++i) {
    if (!announce_colorant(plate, i)) return false;
  }
  return page_output_set("NumColorants", count) &&
         page_output_set("NumChannels", plate.sheet ? 1 : count) &&
         page_output_set_text("ColorName", plate.name) && announce_process_colorants(plates, plate);
}

// ---------------------------------------------------------------- memory

// Where bands are painted. The controller may still be reading the one before, so there is a second
// place for them when memory allows.
struct RenderMemory {
  explicit RenderMemory(const BandRaster& raster, int32_t planes)
      : raster(raster),
        painter(this->raster, [] { return !poll_due() || poll(); }),
        slot_size(raster.plane_bytes() * size_t(planes) + sizeof(uint32_t)) {}
  ~RenderMemory() {
    for (int i = 0; i < slot_count; ++i) mm_free(mm_pool_temp, slots[i], slot_size);
  }

  bool allocate() { return painter.allocate() && add_slot(); }
  bool add_slot() {
    slots[slot_count] = static_cast<uint8_t*>(mm_alloc(mm_pool_temp, slot_size));
    return slots[slot_count] && ++slot_count;
  }
  void add_spare_slot() {
    LowMemoryMode without_pressure(kNoVMerror | kPurgeActions | kNoWholeArena | kNoCommitLevels |
                                   kNoLastReserve | kNoReserves);
    if (slot_count == 1) (void)add_slot();
  }
  uint8_t* next_slot() { return slots[next = (next + 1) % slot_count]; }

  BandRaster raster;
  BandPainter painter;
  size_t slot_size;  // with a spare word
  uint8_t* slots[2];
  int slot_count = 0;
  int next = 0;
};

RenderMemory* memory;

int32_t partial_separations;  // with a page buffer that waits for more

// ---------------------------------------------------------------- one separation

class SeparationRender {
 public:
  SeparationRender(const PagePlates& plates, const Plate& plate, PageRender purpose)
      : plates_(plates), plate_(plate), purpose_(purpose) {
    make_planes();
  }
  ~SeparationRender() { memory->painter.use_screens(nullptr); }

  bool run() {
    bool dynamic = true;
    if (!page_output_get_boolean("WriteAllOutput", write_all_) ||
        !page_output_get_boolean("DynamicBands", dynamic)) {
      return false;
    }
    if (dynamic) memory->add_spare_slot();
    if (!page_output_set("NumBands", memory->slot_count) || !announce_plate(plates_, plate_)) {
      return false;
    }
    if (!prepare_screens()) return false;
    bool done = render();
    while (!done) {
      switch (file_.request()) {
        case OutputRequest::restart_separation:
          done = render();
          break;
        case OutputRequest::copy_bands:
          done = copy_bands();
          break;
        case OutputRequest::page_finished:
          return true;
        default:
          return false;
      }
    }
    return !kept_.is_open() || give_back();
  }

 private:
  void make_planes() {
    ColorantPlane plane;
    int place = 0;
    for (const produced_colorant& colorant : plate_.colorants) {
      plane.colorants[place++] = colorant.index;
      plane.background = colorant_is_background(page_colorants(*current_gstate), colorant.index);
      if (place < page_raster.channels) continue;
      planes_.push_back(plane);
      plane = {};
      place = 0;
    }
    if (place) planes_.push_back(plane);
    if (plates_.interleaving == Interleaving::band) planes_at_once_ = planes_.size();
  }

  bool prepare_screens() {
    if (!page_raster.one_bit) return true;
    std::vector<int32_t> colorants;
    for (const ColorantPlane& plane : planes_) {
      const int32_t colorant = plane.colorants[0];
      if (colorant != kNoColorant && !std::ranges::count(colorants, colorant))
        colorants.push_back(colorant);
    }
    memory->painter.use_screens(&screens_);
    return halftone_cache_prepare_page(colorants, screens_);
  }

  bool render() {
    if (!file_.open(rendered_before())) return false;
    int32_t bands = page_raster.band_count();
    if (plate_.sheet) return render_sheet() && file_.close();
    auto passes = static_cast<int32_t>(planes_.size() / planes_at_once_);
    for (int32_t pass = 0; pass < passes; ++pass) {
      for (int32_t band = 0; band < bands; ++band) {
        if (!render_band(band, pass * bands + band, size_t(pass) * planes_at_once_)) return false;
      }
    }
    return file_.close();
  }

  static bool rendered_before() { return dl_page_is_rendered_in_parts(); }

  static bool paint(int32_t band, const ColorantPlane& plane, uint8_t* data) {
    const dl_node* objects = dl_page.bands[band / dl_page.bands_per_dl_band].head;
    return memory->painter.paint(objects, band, plane, data) ||
           (memory->painter.disk_failed() && raise_error(PsError::ioerror));
  }

  // Adds what a colorant of the sheet has for the band: rows from one or two bands of the page.
  bool add_to_sheet(size_t colorant, int32_t band, std::span<uint8_t> data, uint8_t* scratch) {
    const colorant_placement& place = plate_.colorants[colorant].place;
    const int64_t pitch = page_raster.bytes_per_row, lines = page_raster.lines;
    int32_t painted = -1;
    for (int64_t row = 0; row < std::ssize(data) / pitch; ++row) {
      const int64_t y = band * lines + row + place.y;
      if (y < 0 || y >= page_raster.height) continue;
      const auto source = static_cast<int32_t>(y / lines);
      if (std::exchange(painted, source) != source && !paint(source, planes_[colorant], scratch)) {
        return false;
      }
      add_row_ink(page_raster, scratch + y % lines * pitch, data.data() + row * pitch, place.x);
    }
    return true;
  }

  bool render_sheet() {
    PoolArray<uint32_t> scratch = pool_array<uint32_t>(mm_pool_temp, memory->slot_size / 4 + 1);
    if (!scratch) return false;
    for (int32_t band = 0; band < page_raster.band_count(); ++band) {
      std::span<uint8_t> data = next_band(band);
      std::ranges::fill(data, 0);
      for (size_t i = 0; i < planes_.size(); ++i) {
        if (!add_to_sheet(i, band, data, reinterpret_cast<uint8_t*>(scratch.get()))) return false;
      }
      if (!poll() || !file_.write_band(band, data)) return false;
    }
    return true;
  }

  size_t band_bytes(int32_t band) const {
    int32_t lines = std::min(page_raster.lines, page_raster.height - band * page_raster.lines);
    return size_t(page_raster.bytes_per_row) * size_t(lines);
  }

  int32_t band_positions() const {
    return page_raster.band_count() * static_cast<int32_t>(planes_.size() / planes_at_once_);
  }
  std::span<uint8_t> next_band(int32_t position) const {
    int32_t band = position % page_raster.band_count();
    return {memory->next_slot(), band_bytes(band) * planes_at_once_};
  }

  bool render_band(int32_t band, int32_t position, size_t first_plane) {
    size_t bytes = band_bytes(band);
    std::span<uint8_t> data = next_band(position);
    if (rendered_before() && !read_earlier(position, data)) return false;
    const dl_node* objects = dl_page.bands[band / dl_page.bands_per_dl_band].head;
    // A band that is missing from the file reads as zeros, which is paper in rasters of ink only.
    bool blank = !objects->next && objects->object->color->kind == ColorKind::black;
    if (blank && !page_raster.light && !write_all_) return true;
    bool marked = false;
    for (size_t i = 0; i < planes_at_once_; ++i) {
      const ColorantPlane& plane = planes_[first_plane + i];
      if (page_raster.one_bit && plane.colorants[0] == kNoColorant) {
        std::fill_n(data.data() + i * bytes, bytes, 0);
        continue;
      }
      if (!paint(band, plane, data.data() + i * bytes)) return false;
      marked |= memory->painter.marked();
    }
    return !(marked || write_all_) || (poll() && file_.write_band(position, data));
  }

  bool read_earlier(int32_t position, std::span<uint8_t> data) {
    if (!file_.read_band(position, data)) return false;
    if (purpose_ != PageRender::copy) return true;
    return ((kept_.is_open() || open_scratch_page(kept_)) && kept_.write(position, data)) ||
           raise_error(PsError::ioerror);
  }

  // Makes the page buffer anew that the next render paints over.
  bool give_back() {
    if (!page_output_set_boolean("PrintPage", false) || !file_.open(false)) return false;
    for (int32_t position = 0; position < band_positions(); ++position) {
      std::span<uint8_t> data = next_band(position);
      if (!kept_.read(position, data)) return raise_error(PsError::ioerror);
      if (!file_.write_band(position, data) || !poll()) return false;
    }
    return file_.close() && page_output_set_boolean("PrintPage", true);
  }

  // For a controller that has kept the painted bands and now wants them in order.
  bool copy_bands() {
    if (!file_.open(true)) return false;
    for (int32_t position = 0; position < band_positions(); ++position) {
      std::span<uint8_t> data = next_band(position);
      if (!file_.read_band(position, data) || !file_.write_band(position, data) || !poll()) {
        return false;
      }
    }
    return file_.close();
  }

  const PagePlates& plates_;
  const Plate& plate_;
  PageRender purpose_;
  bool write_all_ = true;
  std::vector<ColorantPlane> planes_;
  size_t planes_at_once_ = 1;
  PageScreens screens_;
  SeparationFile file_;
  PageFile
      kept_;  // the earlier parts of the page, which its page buffer takes along when it goes out
};

// Whatever goes wrong in the procedure is no concern of the page.
bool log_separation_time() {
  name_record* server = lookup_name("serverdict");
  if (!server || !systemdict_lookup(ps_name(server))) return true;
  return execute_object(ps_program("mark serverdict /logprogressseptime get stopped cleartomark"),
                        true);
}

}  // namespace

bool render_memory_setup(const BandRaster& raster, int32_t planes) {
  render_memory_release();
  memory = new RenderMemory(raster, planes);
  if (memory->allocate()) return true;
  render_memory_release();
  return false;
}

void render_memory_release() {
  delete memory;
  memory = nullptr;
}

bool render_page(const PagePlates& plates, PageRender purpose) {
  bool partial = purpose == PageRender::part;
  if (!dl_page.bands || !memory) return raise_error(PsError::VMerror);
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  DisplayListUse use;
  if (!report_uncalibrated_screens() || !announce_raster_again(plates) || !announce_trim(plates) ||
      !page_output_set("CompressBands", system_params.CompressBands) ||
      !page_output_set_boolean("PrintPage", !partial) ||
      !page_output_set_boolean("MSBLeft", true) ||
      !page_output_set("NumSeparations", static_cast<int32_t>(plates.plates.size()))) {
    return false;
  }
  memory->painter.start_page();
  for (const Plate& plate : plates.plates) {
    if (partial) partial_separations = std::max(partial_separations, plate.number + 1);
    if (!SeparationRender(plates, plate, purpose).run()) return false;
    if (!partial && plates.plates.size() > 1 && !log_separation_time()) return false;
  }
  halftone_report_close();
  if (purpose != PageRender::last) return true;
  // Parts of plates that have turned out to be blank are still there.
  if (std::ssize(plates.plates) < partial_separations) discard_partial_pages();
  partial_separations = 0;
  return true;
}

void discard_partial_pages() {
  if (partial_separations) page_output_delete_separations(partial_separations);
  partial_separations = 0;
}

}  // namespace rip
