// Lines to the controller or the accelerator, and bitmaps back.
#include "core/pagedev/runs/run_outlet.h"

#include "core/devices/device_stubs.h"
#include "core/dl/display_list.h"
#include "core/host_services.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "core/pagedev/band_geometry.h"
#include "core/pagedev/buffers/run_pool.h"
#include "core/pagedev/page_device.h"
#include "framework/format.h"

namespace rip {

// Takes a plate's run lines to the separation file, or sends its bands through the accelerator and
// writes the bitmaps that come back in their place. prepare() gets screens and slots ready, open()
// starts the run on the board, each band then goes through begin_band(), its lines and end_band(),
// and drain() fetches what is left. Calls that the board may put off go through until_done(),
// which stores finished bitmaps between the tries. shape_, completed by prepare(), must be settled
// before open() hands it on. Where screens_ is false, the lines go straight to the file.
RunOutlet::RunOutlet(PlateBands& bands, SeparationFile& file, bool partial)
    : bands_(bands),
      file_(file),
      partial_(partial),
      screens_(screened_early(partial)),
      shape_{page_raster.width,
             page_raster.height,
             page_raster.lines,
             int32_t(bands.planes_at_once()),
             page_runs.format.bits,
             page_runs.screen_bit_depth,
             1,
             page_runs.run_length && dl_page_is_rendered_in_parts()},
      bitmaps_(screens_ && bands.count() ? shape_.bytes_of(0) : 0) {}

RunOutlet::~RunOutlet() {
  run_.abort();
  // control_ is filled only once name_screen_control() has settled a name, and keep_screens()
  // empties it again, so the screens of a page that is to keep them aren't named here.
  delete_screen_control(control_);
  // It may have got some of the screens, and no name for them.
  device_entry* manager = screening_device(Screening::late);
  if (manager && page_runs.screening == Screening::late) {
    manager->type->delete_file(manager, "screendel.all");
  }
}

// ---------------------------------------------------------------- before the first band

// Numbers of jobs and pages come round again, while the pages that had them may still wait.
bool RunOutlet::name_screen_control() {
  device_entry* manager = receiver_->device();
  ScreenControl control;
  if (!accelerator_get_param(manager, "RleScreenGenNum", control.generation)) return false;
  const int32_t job = host_services.current_job_number ? host_services.current_job_number() : 0;
  // The job is in the upper half and the page in the lower, each cut to 16 bits. Job 5, page 3 and
  // plate number 0 give the name 00050003.01.
  uint32_t number = uint32_t(job) << 16 | uint16_t(page_device.pages_rendered);
  do {
    control.name = FwFormat(FormatMode::plain, "%04X%04X.%02X", number >> 16, number & 0xFFFF,
                            bands_.plate().number + 1);
    // A name already taken moves on to the next number, and a carry may run into the half of the
    // job: 0005FFFF is followed by 00060000.
    ++number;
  } while (screen_control_exists(control));
  const std::string provisional = provisional_control(control).name;
  if (!accelerator_set_param(manager, string_param("RleScreenControl", provisional))) return false;
  // Kept only after the manager has taken the provisional name, but before the controller is told,
  // so that the destructor deletes the screens if telling it fails.
  control_ = control;
  return page_output_set_text("RleScreenControl", control.name) &&
         page_output_set("RleScreenGenNum", control.generation);
}

bool RunOutlet::prepare() {
  const bool late = page_runs.screening == Screening::late;
  // receiver_ stays empty here, which is why open() and drain() also test for a plate without
  // bands before they use it.
  if (bands_.count() == 0) return true;
  RunScreenIndexes indexes;
  // A raster that will be painted further only has the use of its screens noted, so it neither
  // takes the accelerator nor gets any indexes for its painters.
  if (!page_runs.run_length && partial_)
    return rle_screens_prepare(bands_.plate(), nullptr, true, indexes);
  if (page_runs.screening != Screening::none &&
      !receiver_.emplace(page_runs.screening).accelerator_acquire(page_runs.accelerator)) {
    return false;
  }
  // Without a receiver the screens are numbered for the page buffer. Only a late page that is
  // complete gets a name, for a partial one has sent the manager no screens.
  if (!rle_screens_prepare(bands_.plate(), receiver_ ? receiver_->device() : nullptr, partial_,
                           indexes) ||
      (late && !partial_ && !name_screen_control())) {
    return false;
  }
  // Read out now, because the indexes are moved away on the next line.
  const int32_t background = indexes.background;
  bands_.use_run_screens(std::move(indexes), partial_);
  if (bands_.plate().sheet && page_runs.run_length) sheet_.emplace(bands_);
  if (!screens_) return !page_runs.run_length || page_output_set("RunScreen", background);
  if (!bitmaps_.allocate()) return false;
  // The board has bands to read and to write whatever the controller wants.
  bitmaps_.fill(page_raster, std::max(bands_.count(), shape_.has_earlier_bitmaps ? 4 : 3), 0);
  // The board and the controller must count the same slots: open() passes this number to the one,
  // and NumBands tells it to the other.
  shape_.slots = bitmaps_.count();
  // Band 0 is as large as any, so one buffer does for all. While it is empty, begin_band() reads
  // nothing back from the file.
  if (shape_.has_earlier_bitmaps) earlier_.resize(shape_.bytes_of(0));
  return page_output_set("NumBands", shape_.slots);
}

bool RunOutlet::open() {
  if (!screens_ || bands_.count() == 0) return true;
  // The separation may begin again; the output has had no chance to take the accelerator between.
  run_.abort();
  return receiver_->accelerator_acquire(page_runs.accelerator) &&
         (run_.open(shape_) || raise_device_error(run_.error()));
}

// ---------------------------------------------------------------- the accelerator

bool RunOutlet::collect_accelerator_bitmaps() {
  for (;;) {
    // Taken before the read, after which next_to_read() may already name the following band.
    const int32_t band = run_.next_to_read();
    const std::span<uint8_t> data(bitmaps_.peek(), shape_.bytes_of(band));
    const BandRun::Step step = run_.read_band(data);
    if (step == BandRun::Step::failed) return raise_device_error(run_.error());
    if (step == BandRun::Step::later) return true;
    // The slot is passed on only when a band has really been read; a try that ends in `later`
    // leaves it for the next one.
    bitmaps_.next();
    if (!file_.write_band(band, data)) return false;
  }
}

// A board that takes no more may be waiting to be rid of its bitmaps.
template <typename Step>
bool RunOutlet::until_done(Step&& step) {
  for (int tries = 0;; ++tries) {
    const BandRun::Step result = step();
    if (result == BandRun::Step::done) return true;
    if (result == BandRun::Step::failed) return raise_device_error(run_.error());
    if (!collect_accelerator_bitmaps() || (tries > 1 && !wait_for_accelerator())) return false;
  }
}

bool RunOutlet::drain() {
  if (!screens_ || bands_.count() == 0) return true;
  auto all_read = [this] {
    // This step does no work itself: the bands are read by until_done() between the tries. With 5
    // bands it is done when next_to_read() is 5.
    return run_.next_to_read() == bands_.count() ? BandRun::Step::done : BandRun::Step::later;
  };
  // Closing gives the accelerator up, and the controller may still want the separation again.
  return until_done(all_read) && (run_.close() || raise_device_error(run_.error())) &&
         receiver_->accelerator_acquire(page_runs.accelerator);
}

// ---------------------------------------------------------------- bands and lines

bool RunOutlet::begin_band(int32_t position) {
  // Needed without the accelerator too, since take() reckons the place in the file from it.
  position_ = position;
  if (!screens_) return true;
  const auto earlier = std::span(earlier_).first(earlier_.empty() ? 0 : shape_.bytes_of(position));
  // The earlier bitmaps are read once, before the tries, so each try offers the board the same
  // bytes.
  return (earlier.empty() || file_.read_band(position, earlier)) &&
         until_done([&] { return run_.begin_band(position, earlier); });
}

bool RunOutlet::end_band() {
  if (!screens_) return true;
  return (run_.end_band() || raise_device_error(run_.error())) && collect_accelerator_bitmaps();
}

bool RunOutlet::take(int32_t y, const RunChain& line, bool complete) {
  if (screens_) {
    return until_done([&] { return run_.write_line(LentRunLine(line).bytes(), complete); });
  }
  const int64_t place = int64_t{position_} * page_raster.lines + y % page_raster.lines;
  if (page_runs.line_output) return file_.write_line(place, line, complete);
  return line.for_blocks([&](uint32_t, std::span<const uint32_t> record) {
    return file_.write_band(place,
                            {reinterpret_cast<const uint8_t*>(record.data()), record.size_bytes()});
  });
}

bool RunOutlet::take_band(int32_t position, std::span<uint8_t> data) {
  if (!screens_ && !page_runs.run_length) return file_.write_band(position, data);
  if (!begin_band(position)) return false;
  if (page_runs.run_length) {
    for (int32_t y = 0; y < shape_.lines_of(position); ++y) {
      if (!take(y, RunLines::line_in(as_run_pool(data), y), true)) return false;
    }
    return end_band();
  }
  // Only a board that wants rasters gets here. Each row of the band goes to it as a line of its
  // own, and is tried again until taken.
  for (size_t at = 0; at < data.size(); at += size_t(page_raster.bytes_per_row)) {
    const auto line = data.subspan(at, size_t(page_raster.bytes_per_row));
    if (!until_done([&] { return run_.write_raster_line(line, page_raster.light); })) return false;
  }
  return end_band();
}

bool RunOutlet::paint_in_pieces(BandPainter& painter, int32_t position, std::span<uint8_t> room) {
  if (!begin_band(position)) return false;
  // The painters hand their lines to take() as they go, so the band must have been begun before.
  const bool painted = sheet_ ? sheet_->paint(painter, position, as_run_pool(room), *this)
                              : bands_.paint_in_pieces(painter, position, as_run_pool(room), *this);
  // A failure gives false either way, but an ioerror is raised only for the disk; the band is then
  // not ended.
  return painted ? end_band() : painter.disk_failed() && raise_error(PsError::ioerror);
}

}  // namespace rip
