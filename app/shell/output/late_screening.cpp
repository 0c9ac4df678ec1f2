// A page through the accelerator, a step at a time.
#include "app/shell/output/late_screening.h"

#include "app/shell/monitor.h"
#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/run_pool.h"

namespace rip {
namespace {

using Step = BandRun::Step;

// A device that is absent counts as a refusal, so the chain in upload_screens() stops there and
// start() reports a failure instead of screening without the parameter.
bool set(Screening device_for, const device_param& param) {
  device_entry* device = screening_device(device_for);
  return device && device->type->set_param(device, &param) == ParamResult::accepted;
}

// Bands that are trimmed off go through the board as well: it counts its lines from the page's top.
class ScreeningSender final : public PageSender {
 public:
  ScreeningSender(PageBuffer& file, StoredRunLines& lines, DevicePage& page,
                  const BandRunShape& shape, BandRun& run)
      : PageSender(page),
        file_(file),
        lines_(lines),
        stored_(file.page().header),
        shape_(shape),
        run_(run) {}

 private:
  bool all_sent() const override { return closed_; }

  // One step either takes a finished band from the board or, when none is ready, feeds it more
  // lines. Once every band has been fed there is nothing to do but wait for those still in the
  // board. A trimmed band is read like the others but not sent, and still counts as progress.
  Progress send() override {
    const int32_t band = run_.next_to_read();
    // All bands have been read. closed_ is set only when the run closes without failure, and
    // all_sent() stays false until then.
    if (band == stored_.max_band) return (closed_ = run_.close()) ? Progress::sent : failure();
    uint32_t* buffer = free_buffer();
    const Step step = run_.read_band({reinterpret_cast<uint8_t*>(buffer), shape_.bytes_of(band)});
    if (step == Step::failed) return failure();
    if (step == Step::later)
      return run_.bands_ended() < stored_.max_band ? feed() : Progress::waiting;
    // Bands are numbered through all frames, while the trim applies within each. With 10 bands in
    // a frame, band 23 has place 3 and is sent if trim_start <= 3 <= trim_end; both ends are
    // included.
    const int32_t place = band % shape_.bands_in_frame();
    if (place >= header_.trim_start && place <= header_.trim_end) {
      send_buffer(shape_.lines_of(band));
    }
    return Progress::sent;
  }

  // As much of a band as the board takes.
  Progress feed() {
    // line_, has_line_ and the line's data outlive the call, so a band the board takes in pieces
    // goes on where it stopped.
    const int32_t band = run_.bands_ended();
    // A run-length band is counted in lines of the page, a raster band in lines of each plane: 64
    // lines in 4 planes make 64 writes for runs, but 256 for raster.
    const int32_t lines = shape_.lines_of(band) * (stored_.run_length ? 1 : shape_.planes);
    // Kept to tell progress from waiting. It is -1 for a new band, so a band that has been begun
    // counts as progress even if none of its lines was taken.
    const int32_t before = line_;
    Step step = line_ < 0 ? run_.begin_band(band) : Step::done;
    if (line_ < 0 && step == Step::done) line_ = 0;
    while (step == Step::done && line_ < lines) {
      // A line the board put off is kept and offered again. Reading anew would move on in the
      // stored runs and leave that line out.
      if (!has_line_ && !(has_line_ = read_line(band))) return Progress::damaged;
      if ((step = write_line()) != Step::done) break;
      has_line_ = false;
      ++line_;
    }
    if (step == Step::later) return line_ > before ? Progress::sent : Progress::waiting;
    // Cleared before the outcome is known, so that the next call begins a new band. The band is
    // ended only if all its lines were taken.
    line_ = -1;
    return step == Step::done && run_.end_band() ? Progress::sent : failure();
  }

  bool read_line(int32_t band) {
    if (stored_.run_length) return lines_.read_line(band, runs_);
    size_t got = 0;
    raster_.resize(size_t(stored_.bytes_in_line) * size_t(shape_.lines_of(band) * shape_.planes));
    return line_ > 0 || file_.read_band(band, raster_, got) == DeviceError::none;
  }

  Step write_line() {
    if (stored_.run_length) return run_.write_line(LentRunLine(runs_).bytes());
    const auto size = size_t(stored_.bytes_in_line);
    // In three planes of DeviceRGB the values are amounts of light, not of ink, so the board is
    // told. Run-length lines go without this mark.
    const bool light =
        shape_.planes == 3 && std::string_view(stored_.colorant_family) == "DeviceRGB";
    return run_.write_raster_line(std::span(raster_).subspan(size_t(line_) * size, size), light);
  }

  static Progress failure() {
    gui_monitor_puts("%%[Error: Screening Accelerator failed (output)]%%\n");
    return Progress::accelerator_failed;
  }

  PageBuffer& file_;
  StoredRunLines& lines_;
  const PageHeader& stored_;
  const BandRunShape& shape_;
  BandRun& run_;
  bool closed_ = false;
  int32_t line_ = -1;  // of the band that is fed; -1 until the board has taken that
  bool has_line_ = false;
  RunChain runs_ = {};
  std::vector<uint8_t> raster_;
};

}  // namespace

// The shape comes from the stored page, before describe() turns a header into that of the bitmaps.
// Only interleaving style 3 counts its channels as planes; other styles are fed as one plane.
LateScreening::LateScreening(PageBuffer& file, StoredRunLines& lines) : file_(file), lines_(lines) {
  const PageHeader& page = file.page().header;
  shape_ = {page.image_width,
            page.image_height,
            page.band_height,
            page.interleaving_style == 3 ? page.num_channels : 1,
            page.raster_depth,
            1,
            2};
}

// Rewrites the copy that goes to the device; the stored header must keep its own depth and line
// size, for the sender still reads by them. The width follows from the whole bytes of a line: 100
// bytes give 800 pixels.
void LateScreening::describe(PageHeader& page) const {
  page.run_length = page.run_overlap = false;
  page.compressed = page.plugin_decompression = -1;
  page.raster_depth = 1;
  std::ranges::fill(page.color_bits, 1);
  page.bytes_in_line = shape_.line_bytes();
  page.data_width = page.bytes_in_line * 8;
  page.bytes_in_band = int32_t(shape_.bytes_of(0));
}

bool LateScreening::upload_screens() {
  const PageHeader& page = file_.page().header;
  return set(Screening::early, string_param("Accelerator", page.accelerator)) &&
         set(Screening::late, integer_param("UploadGenNum", page.rle_screen_gen_num)) &&
         set(Screening::late, string_param("UploadControl", page.rle_screen_control));
}

// It may be called again after `waiting`, since nothing has been uploaded or opened by then.
// Screens are uploaded only once the claim is ours, and the run is opened after them.
LateScreening::Start LateScreening::start() {
  const AcceleratorClaim::Answer answer = claim_.ask();
  if (answer == AcceleratorClaim::Answer::busy) return Start::waiting;
  if (answer != AcceleratorClaim::Answer::ours || !upload_screens()) {
    gui_monitor_puts("%%[Error: Screening Accelerator failed to initialize (output)]%%\n");
    return Start::failed;
  }
  if (run_.open(shape_)) return Start::ready;
  gui_monitor_puts("%%[Error: Screening Accelerator failed to open (output)]%%\n");
  return Start::failed;
}

// The sender keeps references to the file, the lines, the shape and the run, so it must be gone
// before this object is.
std::unique_ptr<PageSender> LateScreening::sender(DevicePage& page) {
  return std::make_unique<ScreeningSender>(file_, lines_, page, shape_, run_);
}

}  // namespace rip
