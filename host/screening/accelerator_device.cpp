// The screening accelerator device: requests and bands become calls of the plug-in.
#include <cstring>

#include "core/pagedev/buffers/held_run_lines.h"
#include "core/pagedev/buffers/run_pool.h"
#include "core/pagedev/runs/accelerator.h"
#include "host/screening/screening_device.h"
#include "host/screening/screening_devices.h"

namespace rip {
namespace {

// Drives a screening plug-in from file operations on a device. Opening the third of three band
// files begins a run. For a band, a seek on the bitmap input names it, an optional write gives it
// a bitmap, a seek on the run file begins its lines and writes deliver them; finished bands are
// read back through the bitmap output. The first close stops these transfers and the last one ends
// or aborts the run. Stage and band number, shared by the three files, enforce this order. Other
// handles go to ScreeningDevice, which calls back here for screen requests and tile chunks.
class Accelerator final : public ScreeningDevice {
 public:
  Accelerator();

 private:
  enum BandFile { kRuns = 10, kBitmapsOut = 11, kBitmapsIn = 12 };
  // Three adjacent bits from kRuns up: 7 << 10 is 0x1C00, which is bits 10, 11 and 12 of
  // band_files_.
  static constexpr uint32_t kAllBandFiles = 7 << kRuns;
  // How far the band that is being written has come.
  enum class Stage { set_up, named, bitmap_written, begun, runs_written };

  int32_t open(std::string_view name, int32_t flags) override;
  int32_t read(int32_t handle, std::span<uint8_t> data) override;
  int32_t write(int32_t handle, std::span<const uint8_t> data) override;
  int32_t close(int32_t handle, bool aborted) override;
  int32_t seek(int32_t handle, int64_t& position, Whence whence) override;
  bool is_busy() const override { return band_files_ || ScreeningDevice::is_busy(); }
  DeviceError answer(File file, std::span<const uint8_t> request, std::span<uint8_t> data) override;
  int32_t download(std::span<const uint8_t> bytes) override;
  DeviceError forget_screens(int32_t index) override;
  // Clearing the file bits as well means that a later close of one of these handles is no longer
  // handled as a band file, so the plug-in gets no second end or abort.
  void break_off() override {
    if (started_) static_cast<void>(binding_.call(Selector::band_run_abort, ScreeningBlock()));
    started_ = running_ = false;
    band_files_ = 0;
  }

  bool is_band_file(int32_t handle, BandFile file) const {
    return handle == handle_of(file) && (band_files_ >> file & 1);
  }
  bool start_run();
  int32_t begin_runs(int64_t& position);
  int32_t write_runs(std::span<const uint8_t> data);
  template <typename Block>
  int32_t result_of(Selector selector, Block block);

  int32_t image_width_ = 0, image_height_ = 0, band_width_ = 0, band_height_ = 0, bands_ = 0;
  int32_t read_bands_ = 0, write_bands_ = 0;
  int32_t line_complete_ = 1, generation_ = -2;
  int32_t in_use_early_ = false, in_use_late_ = false;

  uint32_t band_files_ = 0;  // a bit for each that is open
  bool running_ = false;     // all three are
  // started_ says that the plug-in is still owed an end or an abort. It outlasts running_, which
  // drops at the first close. One aborted close marks the whole run as aborted.
  bool started_ = false, aborted_ = false;
  int32_t run_number_ = 1;
  int32_t raster_width_ = 0;  // as the plug-in has been told
  Stage stage_ = Stage::set_up;
  int32_t band_ = -1, line_ = -1;
  // The band chosen by the last seek for reading, and the lowest one that may still be read. Both
  // are -1 at the start of a run.
  int32_t band_to_read_ = -1, next_to_read_ = -1;
  HeldRunLines lines_;
  std::vector<uint32_t> bitmap_;
};

Accelerator::Accelerator() : ScreeningDevice(0) {
  using Row = screening_param_entry;
  // The rows hold the addresses of the fields, and start_run reads those fields when the third
  // band file is opened. A size that is set later does not reach the run that has begun.
  add_params({{"MaxNumReadBitsBands", &capabilities_.read_bands, Row::kGet},
              {"MaxNumWriteBitsBands", &capabilities_.write_bands, Row::kGet},
              {"MaxBandSizeBytes", &capabilities_.band_bytes, Row::kGet},
              {"MaxBandScanlines", &capabilities_.band_lines, Row::kGet},
              {"ImageWidth", &image_width_},
              {"ImageHeight", &image_height_},
              {"BandWidth", &band_width_},
              {"BandHeight", &band_height_},
              {"NumBands", &bands_},
              {"ColorBits", &color_bits_},
              {"ScreenAccelBits", &accel_bits_},
              {"NumReadBitsBands", &read_bands_},
              {"NumWriteBitsBands", &write_bands_},
              {"ScanLineComplete", &line_complete_}});
  add_cache_params();
  add_params(
      {{"Contone", &capabilities_.contone}, {"Control", &control_}, {"Generation", &generation_}});
  add_screen_params();
  add_params({{"Accelerator", &plugin_name_, Row::kBoth, 99},
              {"InUseEarly", &in_use_early_, Row::kBoth, 0, true},
              {"InUseLate", &in_use_late_, Row::kBoth, 0, true}});
  add_cell_params();
}

// What the plug-in has put into the block's result word.
template <typename Block>
int32_t Accelerator::result_of(Selector selector, Block block) {
  // Starts negative, so a plug-in that reports success without writing a result counts as failed.
  // The block is a copy, and its pointer to this local is used during the call alone.
  int32_t result = -1;
  block.result = &result;
  return binding_.call(selector, block) && result >= 0 ? result : fail(DeviceError::ioerror);
}

// ---------------------------------------------------------------- screens

DeviceError Accelerator::answer(File file, std::span<const uint8_t> request,
                                std::span<uint8_t> data) {
  int32_t word = 0;
  // The request's contents are not looked at, just its length. The data carries one word in both
  // directions: it goes in as the preset answer and is overwritten with the plug-in's.
  if (request.size() != sizeof word || data.size() != sizeof word)
    return DeviceError::invalidaccess;
  std::memcpy(&word, data.data(), sizeof word);
  const ScreenParameters& s = screen_;
  ScreenRequestBlock block;
  if (file == kSetupResult) {
    block = {nullptr,
             s.frequency,
             s.angle,
             s.index,
             s.spot_name.c_str(),
             s.is_default,
             s.id,
             {s.cell[0], s.cell[1], s.cell[2], s.cell[3]},
             s.bits,
             s.phase[0],
             s.phase[1],
             std::max(s.colorant, 0)};
  }
  block.answer = word;
  const Selector selector = file == kSetupResult ? Selector::screen_set_up : Selector::screen_query;
  // Called in place because the plug-in changes the answer inside the block itself, where the next
  // line reads it.
  if (!binding_.call_in_place(selector, block)) return DeviceError::ioerror;
  word = int32_t(block.answer);
  std::memcpy(data.data(), &word, sizeof word);
  return DeviceError::none;
}

int32_t Accelerator::download(std::span<const uint8_t> bytes) {
  const std::optional<TileChunk> chunk = TileChunk::of(bytes);
  if (!chunk) return fail(DeviceError::ioerror);
  // What a job writes need not lie on a word's boundary.
  bitmap_.resize(chunk->bitmap.size() / 4);
  // The buffer was sized in whole words, so this copy relies on a bitmap whose length is a
  // multiple of 4.
  std::ranges::copy(chunk->bitmap, reinterpret_cast<uint8_t*>(bitmap_.data()));
  const int64_t size = std::ssize(chunk->bitmap);
  // Preset to the full length: a plug-in that leaves it alone has taken the whole chunk, and a
  // negative value is a failure.
  auto taken = int32_t(bytes.size());
  // The row length goes out in words and the row count is worked out from the size: 4096 bytes in
  // rows of 64 make 16 words a row and 64 rows.
  const ScreenChunkBlock block = {
      nullptr, chunk->phase == 1 ? 1 : 2, chunk->sequence,         bitmap_.data(),
      size,    chunk->row_bytes / 4,      size / chunk->row_bytes, screen_.index,
      &taken};
  return binding_.call(Selector::screen_chunk, block) && taken >= 0 ? taken
                                                                    : fail(DeviceError::ioerror);
}

DeviceError Accelerator::forget_screens(int32_t index) {
  const ScreenForgetBlock block = {nullptr, index, screen_.bits};
  return binding_.call(Selector::screen_forget, block) ? DeviceError::none : DeviceError::ioerror;
}

// ---------------------------------------------------------------- the band run

bool Accelerator::start_run() {
  // The band width goes from pixels to 32-bit words, so 4960 becomes 155. The multiplication
  // repeats the low byte of the accelerator bits in four bytes, 2 giving 0x02020202; it is done in
  // 64 bits because a byte of 0x80 or more would overflow a signed 32-bit product.
  const BandRunBlock block = {nullptr,          read_bands_,
                              write_bands_,     image_width_,
                              image_height_,    band_height_,
                              band_width_ / 32, std::max<uint8_t>(color_bits_[0], 1),
                              run_number_,      uint8_t(accel_bits_[0]) * int64_t{0x01010101},
                              control_,         colorants_,
                              dot_radius_};
  stage_ = Stage::set_up;
  band_ = line_ = band_to_read_ = next_to_read_ = -1;
  // Kept apart from the parameter, which can be set again during the run; write_runs must measure
  // lines by the width that the plug-in was told.
  raster_width_ = image_width_;
  lines_.keep_newest(0);
  // If the plug-in refuses, both flags stay false and open() returns before it marks the third
  // file as open, so that open can be tried again.
  return running_ = started_ = binding_.call(Selector::band_run_begin, block);
}

int32_t Accelerator::open(std::string_view name, int32_t flags) {
  if (name.size() >= 10 && name[9] == '.') return ScreeningDevice::open(name, flags);
  // A screen exchange that is under way keeps the band files shut.
  if (ScreeningDevice::is_busy()) return fail(DeviceError::limitcheck);
  constexpr std::string_view kNames[] = {"rlebnd-write", "bitmap-read", "bitmap-write"};
  // A name that is not in the list yields index 3, hence 13, which is above kBitmapsIn and is
  // refused.
  const auto file = int32_t(kRuns + (std::ranges::find(kNames, name) - kNames));
  if (file > kBitmapsIn) return fail(DeviceError::unregistered);
  // The whole access mode is compared, so opening for both reading and writing is refused for
  // these files.
  if ((flags & (kOpenRead | kOpenWrite | kOpenBoth)) !=
      (file == kBitmapsOut ? kOpenRead : kOpenWrite)) {
    return fail(DeviceError::invalidaccess);
  }
  // Once a run has started, no band file can be opened again until the last one has been closed,
  // even if one of them is closed already.
  if (started_ || (band_files_ >> file & 1)) return fail(DeviceError::limitcheck);
  if ((band_files_ | 1u << file) == kAllBandFiles && !start_run())
    return fail(DeviceError::ioerror);
  band_files_ |= 1u << file;
  return handle_of(file);
}

int32_t Accelerator::close(int32_t handle, bool aborted) {
  const int64_t file = int64_t{handle} - handle_of(0);
  // The range is tested before the shift, which would be undefined for a negative or large number.
  if (file < kRuns || file > kBitmapsIn || !(band_files_ >> file & 1)) {
    return ScreeningDevice::close(handle, aborted);
  }
  running_ = false;
  aborted_ |= aborted;
  // The other files are still open. The plug-in hears of the end at the last close, and that close
  // carries its verdict.
  if (band_files_ &= ~(1u << file)) return 0;
  const Selector end =
      std::exchange(aborted_, false) ? Selector::band_run_abort : Selector::band_run_end;
  last_ = kNoFile;
  end_cycle();
  // With fewer than three files opened there was no run, so there is nothing to end and the run
  // number stays.
  if (!std::exchange(started_, false)) return 0;
  in_use_early_ = in_use_late_ = false;
  ++run_number_;
  return binding_.call(end, ScreeningBlock()) ? 0 : fail(DeviceError::ioerror);
}

// A band that is not taken comes back as another position.
int32_t Accelerator::begin_runs(int64_t& position) {
  // Lines can be begun just for the band that the bitmap input named last. After a bitmap has been
  // taken, or when lines were begun but none written, no call is made; a named band is announced
  // with band_begin, and one that already has lines is started over with band_again.
  if (position != band_ || stage_ == Stage::set_up) return fail(DeviceError::ioerror);
  if (stage_ == Stage::named || stage_ == Stage::runs_written) {
    const Selector selector = stage_ == Stage::named ? Selector::band_begin : Selector::band_again;
    const int32_t taken = result_of(selector, BandBeginBlock{nullptr, band_, nullptr});
    // The substitute has to differ from what was asked for: band 0 comes back as -1, a later one
    // as 0.
    if (taken == 0) position = band_ == 0 ? -1 : 0;
    if (taken <= 0) return taken;
  }
  stage_ = Stage::begun;
  line_ = 0;
  return 0;
}

int32_t Accelerator::seek(int32_t handle, int64_t& position, Whence whence) {
  if (!running_ || whence != Whence::start || position < 0) return fail(DeviceError::ioerror);
  // Keeps the casts below in range, and with them the increment of band_.
  if (position >= INT32_MAX) return fail(DeviceError::limitcheck);
  if (is_band_file(handle, kRuns)) return begin_runs(position);
  if (is_band_file(handle, kBitmapsOut)) return band_to_read_ = int32_t(position), 0;
  if (!is_band_file(handle, kBitmapsIn)) return fail(DeviceError::unregistered);
  // Bands are named in sequence, from 0 since band_ starts at -1. After a bitmap or a begun band,
  // lines must be written before the next can be named.
  if (position != band_ + 1 || stage_ == Stage::bitmap_written || stage_ == Stage::begun) {
    return fail(DeviceError::ioerror);
  }
  ++band_;
  stage_ = Stage::named;
  return 0;
}

int32_t Accelerator::write_runs(std::span<const uint8_t> data) {
  if (stage_ != Stage::begun && stage_ != Stage::runs_written)
    return fail(DeviceError::invalidaccess);
  const void* line = data.data();
  // By the plug-in's own word: the parameter can be set.
  if (binding_.capabilities().contone) {
    // Contone lines take one byte a pixel, must cover the raster's width, and are passed on
    // straight from the caller's memory.
    if (std::ssize(data) < raster_width_) return fail(DeviceError::ioerror);
  } else if (const auto runs = LentRunLine::written(data.data(), int32_t(data.size()))) {
    // With no place for another line, 0 tells the caller that nothing was taken.
    if (lines_.is_full()) return 0;
    line = lines_.add(*runs);
  } else {
    return fail(DeviceError::ioerror);
  }
  // Set before the call, so even after a refused line a seek to the same band makes the plug-in
  // start it over.
  stage_ = Stage::runs_written;
  const int32_t taken = result_of(
      Selector::band_line, BandLineBlock{nullptr, band_, line_, line_complete_, line, nullptr});
  // A refused line gives its place back. A contone line was not put into lines_, which the pointer
  // shows.
  if (taken == 0 && line != data.data()) lines_.take_back();
  // A part of a line leaves the number as it is, so what follows belongs to the same line.
  if (taken > 0 && line_complete_ && line_ < INT32_MAX) ++line_;
  return taken;
}

int32_t Accelerator::write(int32_t handle, std::span<const uint8_t> data) {
  const bool runs = is_band_file(handle, kRuns);
  if (!runs && !is_band_file(handle, kBitmapsIn)) return ScreeningDevice::write(handle, data);
  if (!running_) return fail(DeviceError::ioerror);
  if (runs) return write_runs(data);
  // A band takes one bitmap, before its lines. If the plug-in takes nothing the stage stays named,
  // and the write can be repeated.
  if (stage_ != Stage::named) return fail(DeviceError::invalidaccess);
  const BandBitmapBlock block = {nullptr, band_, const_cast<uint8_t*>(data.data()),
                                 std::ssize(data), nullptr};
  const int32_t taken = result_of(Selector::band_bitmap_write, block);
  if (taken > 0) stage_ = Stage::bitmap_written;
  return taken;
}

int32_t Accelerator::read(int32_t handle, std::span<uint8_t> data) {
  if (!is_band_file(handle, kBitmapsOut)) return ScreeningDevice::read(handle, data);
  // Bands are read in rising order and none twice: after band 3 has been read the next must be 4
  // or higher, so a new seek is needed. Without a first seek the number is -1 and is refused here.
  if (!running_ || band_to_read_ < std::max(next_to_read_, 0)) return fail(DeviceError::ioerror);
  // The band being written is not ready. With band_ at 2, bands 0 and 1 can be read, and asking
  // for 2 gives 0 bytes.
  if (band_to_read_ >= band_) return 0;
  const BandBitmapBlock block = {nullptr, band_to_read_, data.data(), std::ssize(data), nullptr};
  const int32_t got = result_of(Selector::band_bitmap_read, block);
  // A count larger than the buffer cannot be true, so it must not reach the caller as a length.
  if (got > std::ssize(data)) return fail(DeviceError::ioerror);
  if (got > 0) next_to_read_ = band_to_read_ + 1;
  return got;
}

}  // namespace

constinit device_type screening_accelerator_type =
    ScreeningDevice::type<Accelerator>(kAcceleratorDevice);

}  // namespace rip
