// The loops over separations, bands and colorants.
#include "core/pagedev/output/page_render.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "core/boot_settings.h"
#include "core/colour/tones/calibration_warnings.h"
#include "core/devices/activation.h"
#include "core/dl/display_list.h"
#include "core/graphics/protected_call.h"
#include "core/halftone/screen_log.h"
#include "core/interp/dict.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/output/band_crew.h"
#include "core/pagedev/output/band_slots.h"
#include "core/pagedev/output/colorant_param.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/output/page_trim.h"
#include "core/pagedev/page_device.h"
#include "core/pagedev/runs/run_outlet.h"
#include "framework/text.h"

namespace rip {

namespace {

// ---------------------------------------------------------------- what the controller is told

// Without its middle where it is too long: at the end inks have their numbers.
std::string shortened(const std::string& name, size_t room) {
  constexpr std::string_view kGap = "...";
  if (name.size() <= room) return name;
  size_t end = name.size();
  for (std::string_view rest = name; name.size() - rest.size() <= room / 2;) {
    end = rest.size();
    FwStrGetPrevTextCharacter(rest);
  }
  const size_t start = FwStrWholeCharacters(name, room - kGap.size() - (name.size() - end));
  return name.substr(0, start).append(kGap).append(name, end);
}

// What a page buffer has room for of an ink's name. Inks that are the same so get numbers.
std::string cut_name(const PagePlates& plates, const std::string& name, size_t room) {
  if (name.size() <= room) return name;
  const std::string cut = shortened(name, room);
  std::vector<std::string> alike;
  for (const Plate& plate : plates.plates) {
    for (const produced_colorant& colorant : plate.colorants) {
      const std::string& other = colorant.name;
      if (shortened(other, room) == cut && !std::ranges::count(alike, other))
        alike.push_back(other);
    }
  }
  const auto place = std::ranges::find(alike, name) - alike.begin();
  if (place == 0) return cut;
  const std::string number = "-" + std::to_string(place + 1);
  return shortened(name, room - number.size()) + number;
}

bool announce_colorant(const PagePlates& plates, const Plate& plate, int32_t number) {
  const produced_colorant& colorant = plate.colorants[size_t(number)];
  const std::string name = cut_name(plates, colorant.name, sizeof PageColorant::name - 1);
  const bool known = colorant.srgb[0] >= 0 && !plate.detected;
  static constexpr float kNoLight[3] = {}, kBlack[4] = {0, 0, 0, 1};
  ColorantParam told(number, plate.sheet ? 0 : number, name, known ? colorant.srgb : kNoLight,
                     known ? colorant.cmyk : kBlack, 0, colorant.neutral_density);
  return page_output_set(told.param());
}

bool announce_runs(bool partial) {
  const bool lines = page_runs.run_length && !screened_early(partial);
  return page_output_set_boolean("RunLength", lines) &&
         page_output_set_boolean("RunOverlap", lines) &&
         page_output_set_boolean("RunLineOutput", page_runs.line_output) &&
         page_output_set_text("Accelerator", page_runs.accelerator) &&
         page_output_set_text("RleScreenControl", "");
}

// Jobs can tell the controller anything. What it is told last is what is painted; the order of
// the pages stays as it was asked for.
bool announce_raster_again(const PagePlates& plates, bool partial) {
  bool collates = false, reverses = false;
  return page_output_get_boolean("CollateCopies", collates) &&
         page_output_get_boolean("ReversePageOrder", reverses) &&
         announce_raster(page_raster, plates, partial) &&
         page_output_set_boolean("CollateCopies", collates) &&
         page_output_set_boolean("ReversePageOrder", reverses) &&
         page_output_set("RasterDepth", delivered_depth(page_raster, partial)) &&
         announce_runs(partial) &&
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
    if (!announce_colorant(plates, plate, i)) return false;
  }
  return page_output_set("NumColorants", count) &&
         page_output_set("NumChannels", plate.sheet ? 1 : count) &&
         page_output_set_text("ColorName",
                              cut_name(plates, plate.name, sizeof PageHeader::color_name - 1)) &&
         announce_process_colorants(plates, plate);
}

// ---------------------------------------------------------------- memory

struct RenderMemory {
  explicit RenderMemory(const BandRaster& raster, int32_t planes)
      : raster(raster),
        painter(this->raster, [] { return !poll_due() || poll(); }),
        slots(raster.plane_bytes() * size_t(planes)) {}

  bool allocate() { return painter.allocate() && slots.allocate(); }

  // As many workers as are allowed and have bands to paint, within half of the memory that is free.
  void hire_crew(size_t bands) {
    const size_t affordable =
        mm_free_estimate() / 2 / BandCrew::bytes_for_worker(raster, slots.size());
    const size_t wanted = std::min({boot_settings.workers, affordable, bands > 1 ? bands : 0});
    if (crew && crew->size() == wanted) return;
    crew.reset();
    if (wanted > 0) crew = BandCrew::hire(raster, slots.size(), wanted);
  }

  BandRaster raster;
  BandPainter painter;
  std::unique_ptr<BandCrew> crew;       // without one, `painter` paints into `slots`
  std::optional<BandTerms> last_terms;  // of a raster
  BandSlots slots;
};

RenderMemory* memory;

int32_t partial_separations;  // with a page buffer that waits for more

// ---------------------------------------------------------------- one separation

class SeparationRender {
 public:
  // Workers that have nothing left to do for these bands begin with those that follow, if any do.
  SeparationRender(const PagePlates& plates, PlateBands& bands, PlateBands* following,
                   PageRender purpose)
      : plates_(plates), bands_(bands), following_(following), purpose_(purpose) {
    if (page_runs.is_plain_raster()) return;
    outlet_.emplace(bands, file_, purpose == PageRender::part);
    following_ = nullptr;  // its screens can't be sent before its turn
  }
  ~SeparationRender() { memory->painter.use_screens(nullptr); }

  bool run() {
    if (!page_output_get_boolean("WriteAllOutput", write_all_) || !announce_slots() ||
        !announce_plate(plates_, bands_.plate()) ||
        !(outlet_ ? outlet_->prepare() : bands_.prepare_screens())) {
      return false;
    }
    if (outlet_) write_all_ = true;
    // The earlier parts of the page are needed again, and its page buffer takes them along.
    KeptPaintedPage kept;
    if (purpose_ == PageRender::copy && dl_page_is_rendered_in_parts() && !kept.keep())
      return false;
    bool done = render();
    while (!done) {
      switch (file_.request()) {
        case OutputRequest::restart_separation:
          if (!announce_again()) return false;
          done = render();
          break;
        case OutputRequest::copy_bands:
          if (!announce_again()) return false;
          done = copy_bands();
          break;
        case OutputRequest::page_finished:
          return true;
        default:
          return false;
      }
    }
    if (outlet_) outlet_->keep_screens();
    return kept.give_back();
  }

 private:
  // The job's own procedure has heard of the request, and may have told the controller anything.
  bool announce_again() const {
    return announce_raster_again(plates_, purpose_ == PageRender::part) &&
           announce_plate(plates_, bands_.plate());
  }

  // Workers have a ring of their own, which leaves one band with the controller.
  bool announce_slots() {
    return (outlet_ || memory->slots.band_slots_allocate(page_raster, bands_.count())) &&
           page_output_set("NumBands", std::max(memory->slots.count(), memory->crew ? 2 : 1));
  }

  // A band of the workers, in a place where a device may take its time over it.
  std::span<const uint8_t> lasting(int32_t position, std::span<const uint8_t> data) const {
    if (outlet_ || memory->slots.count() <= 2) return data;
    const std::span<uint8_t> slot = next_band(position);
    std::ranges::copy(data, slot.begin());
    return slot;
  }

  // No worker is left with a plate that has failed: it may be the last that is heard of it.
  bool render() {
    if (begin_ahead() && render_to_file()) return true;
    if (memory->crew) memory->crew->cancel();
    return false;
  }

  // While the file is opened: it will hardly want its bands otherwise than the last one did.
  bool begin_ahead() {
    if (!memory->crew || !memory->last_terms || outlet_ || bands_.paints_over()) return true;
    return keep_busy(*memory->crew, {&bands_, 0, *memory->last_terms});
  }

  bool render_to_file() {
    if (!file_.open(dl_page_is_rendered_in_parts()) || (outlet_ && !outlet_->open())) return false;
    if (!bands_.set_up(memory->painter)) return false;
    return (memory->crew ? render_with(*memory->crew) : render_alone()) &&
           (!outlet_ || outlet_->drain()) && file_.close();
  }

  bool deliver(int32_t position, std::span<const uint8_t> data) {
    if (!outlet_) return file_.write_band(position, data);
    // The room is the renderer's own.
    return outlet_->take_band(position, {const_cast<uint8_t*>(data.data()), data.size()});
  }

  std::span<uint8_t> next_band(int32_t position) const {
    return {memory->slots.next(), bands_.bytes(position)};
  }

  // A band that is missing from the file reads as zeros, so such are left out.
  bool render_alone() {
    PoolArray<uint32_t> scratch;
    if (bands_.needs_scratch()) {
      scratch = pool_array<uint32_t>(mm_pool_temp, memory->slots.size() / 4 + 1);
      if (!scratch) return false;
    }
    BandPainter& painter = memory->painter;
    for (int32_t position = 0; position < bands_.count(); ++position) {
      const std::span<uint8_t> data = next_band(position);
      if (bands_.paints_over() && !file_.read_band(position, data)) return false;
      const PlateBands::Painted painted = bands_.paint(
          painter, position, data, reinterpret_cast<uint8_t*>(scratch.get()), write_all_);
      if (painted == PlateBands::Painted::failed) {
        return painter.disk_failed() && raise_error(PsError::ioerror);
      }
      if (painted == PlateBands::Painted::zeros && !write_all_) continue;
      const bool whole = painted != PlateBands::Painted::too_large;
      if (!poll() ||
          !(whole ? deliver(position, data) : outlet_->paint_in_pieces(painter, position, data))) {
        return false;
      }
    }
    return true;
  }

  bool render_with(BandCrew& crew) {
    const BandTerms terms =
        outlet_ ? BandTerms{} : BandTerms{write_all_, file_.conversion(), file_.coding()};
    if (!outlet_) memory->last_terms = terms;
    for (int32_t position = 0; position < bands_.count(); ++position) {
      std::optional<FinishedBand> finished;
      while (!finished) {
        if (!keep_busy(crew, {&bands_, position, terms})) return false;
        finished = crew.take();
        count_time_passed();
        if (poll_due() && !poll()) return false;
      }
      if (!hand_over(position, *finished, terms)) return false;
    }
    return true;
  }

  // Fills the crew's list of orders, from the one on that is needed next.
  bool keep_busy(BandCrew& crew, const BandOrder& needed) {
    // What was begun ahead of its turn took the terms of the plate before.
    if (!crew.is_next(needed)) crew.cancel();
    for (int32_t position = needed.position + crew.orders(); crew.has_room(); ++position) {
      if (position < bands_.count()) {
        const std::span<uint8_t> room(crew.next_room(), bands_.bytes(position));
        if (bands_.paints_over() && !file_.read_band(position, room)) return false;
        crew.order({&bands_, position, needed.terms});
        continue;
      }
      if (following_ && (following_->paints_over() || !following_->prepare_screens_ahead())) {
        following_ = nullptr;
      }
      if (!following_ || position - bands_.count() >= following_->count()) break;
      crew.order({following_, position - bands_.count(), needed.terms});
    }
    return true;
  }

  bool hand_over(int32_t position, const FinishedBand& finished, const BandTerms& terms) {
    if (finished.outcome == FinishedBand::no_memory) return raise_error(PsError::VMerror);
    if (finished.outcome == FinishedBand::disk_failed) return raise_error(PsError::ioerror);
    if (finished.outcome == FinishedBand::left_out) return true;
    if (finished.outcome == FinishedBand::too_large) {
      return outlet_->paint_in_pieces(memory->painter, position, next_band(position));
    }
    if (!poll()) return false;
    if (terms.coding) return file_.write_coded(position, finished.band);
    return terms.conversion ? file_.write_converted(position, finished.band.bytes)
                            : deliver(position, lasting(position, finished.band.bytes));
  }

  // For a controller that has kept the painted bands and now wants them in order.
  bool copy_bands() {
    if (!memory->slots.band_slots_allocate(page_raster, bands_.count()) ||
        !page_output_set("NumBands", memory->slots.count()) || !file_.open(true)) {
      return false;
    }
    for (int32_t position = 0; position < bands_.count(); ++position) {
      std::span<uint8_t> data = next_band(position);
      if (!file_.read_band(position, data) || !file_.write_band(position, data) || !poll()) {
        return false;
      }
    }
    return file_.close();
  }

  const PagePlates& plates_;
  PlateBands& bands_;
  PlateBands* following_;
  PageRender purpose_;
  bool write_all_ = true;
  SeparationFile file_;
  std::optional<RunOutlet> outlet_;  // unless the page is a plain raster
};

// Whatever goes wrong in the procedure is no concern of the page.
bool log_separation_time() {
  const ps_object* server = dict_lookup(systemdict, "serverdict");
  const ps_object* procedure =
      server && server->is(PsType::dict) ? dict_lookup(*server, "logprogressseptime") : nullptr;
  if (!procedure) return true;
  ProtectedState state(0, 0);
  const int operands = operand_count(), dictionaries = dictionary_stack.count();
  bool stopped;
  const bool done = state.ready() && run_stopped(*procedure, stopped);
  if (done) clear_stacks_to(operands, dictionaries);
  return state.leave(done);
}

// Whatever touches the display list in the middle of a render has the page to itself.
void stop_workers() {
  if (memory && memory->crew) memory->crew->cancel();
}

bool render_plates(const PagePlates& plates, PageRender purpose) {
  std::deque<PlateBands> waiting;
  size_t band_count = 0;
  for (const Plate& plate : plates.plates) {
    band_count += size_t(waiting.emplace_back(plates, plate).count());
  }
  memory->hire_crew(band_count);
  memory->painter.start_page();
  const DisplayListReaders readers(stop_workers);
  const bool partial = purpose == PageRender::part;
  for (; !waiting.empty(); waiting.pop_front()) {
    PlateBands &bands = waiting.front(), *following = waiting.size() > 1 ? &waiting[1] : nullptr;
    if (partial) partial_separations = std::max(partial_separations, bands.plate().number + 1);
    const bool done = SeparationRender(plates, bands, following, purpose).run();
    memory->slots.shrink();  // only now: a device may read them until its page is closed
    if (!done) return false;
    if (partial || plates.plates.size() == 1) continue;
    if (!log_separation_time() || !announce_raster_again(plates, partial)) return false;
  }
  return true;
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
  forget_run_screens();
  delete memory;
  memory = nullptr;
}

bool render_page(const PagePlates& plates, PageRender purpose) {
  bool partial = purpose == PageRender::part;
  if (!dl_page.bands || !memory) return raise_error(PsError::VMerror);
  if (dl_page.users) return raise_error(PsError::undefinedresult);
  if (!fit_raster(plates)) return false;
  DisplayListUse use;
  if (!report_uncalibrated_screens() || !announce_raster_again(plates, partial) ||
      !announce_trim(plates) || !page_output_set("CompressBands", system_params.CompressBands) ||
      !page_output_set_boolean("PrintPage", !partial) ||
      (partial && !page_output_set("PageNumber", page_device.pages_rendered + 1)) ||
      !page_output_set_boolean("MSBLeft", true) ||
      !page_output_set("NumSeparations", static_cast<int32_t>(plates.plates.size()))) {
    return false;
  }
  if (!render_plates(plates, purpose)) return false;
  halftone_report_close();
  if (purpose != PageRender::last) return true;
  // Parts of plates that have turned out to be blank are still there.
  if (std::ssize(plates.plates) < partial_separations) discard_partial_pages();
  partial_separations = 0;
  forget_run_screens();
  return true;
}

void discard_partial_pages() {
  if (partial_separations) page_output_delete_separations(partial_separations);
  partial_separations = 0;
}

}  // namespace rip
