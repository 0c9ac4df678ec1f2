// The order of calls on the accelerator's band files.
#include "core/pagedev/runs/band_run.h"

#include <algorithm>
#include <utility>

#include "core/devices/device_stubs.h"
#include "core/pagedev/runs/accelerator.h"

namespace rip {

// Feeds bands to the accelerator through three files, one for runs, one for earlier bitmaps and
// one for finished bitmaps. open() sends the shape and opens them; each band then goes through
// begin_band(), its lines and end_band(), while read_band() fetches results in the same order.
// Step::later means that the device isn't ready and the call is to be repeated. ended_ and read_
// count the bands handed over and fetched, and close() or abort() finishes the run.
int32_t BandRunShape::lines_of(int32_t band) const {
  // With 1000 lines, bands of 256 and 4 bands in a frame, band 3 has 1000 - 768 = 232 lines, and
  // band 4 starts the next frame with 256.
  return std::min(band_lines, height - band % bands_in_frame() * band_lines);
}

// Looked up for each call: a job may take it away during a poll.
device_entry* BandRun::device() {
  device_entry* found = screening_device(Screening::early);
  if (!found) error_ = DeviceError::ioerror;
  return found;
}

bool BandRun::fail() {
  // If the device has gone, device() has already recorded an ioerror. A device that reports no
  // error gets one too, so a failure never leaves error_ at none.
  if (device_entry* board = device()) error_ = board->type->last_error(board);
  if (error_ == DeviceError::none) error_ = DeviceError::ioerror;
  return false;
}

bool BandRun::set_shape(const BandRunShape& shape) {
  device_entry* board = device();
  auto capped = [&](std::string_view name, int32_t wanted) {
    device_param most = integer_param(name, 0);
    board->type->get_param(board, &most);
    // A maximum below 1 is taken as no limit.
    return most.value.integer < 1 ? wanted : std::min(wanted, most.value.integer);
  };
  // 20 slots give 23 / 6 = 3 buffers each way with earlier bitmaps, and 22 / 5 = 4 for reading
  // without them. There is at least one.
  const int32_t buffers =
      std::max(shape.has_earlier_bitmaps ? (shape.slots + 3) / 6 : (shape.slots + 2) / 5, 1);
  const char out[4] = {char(shape.depth)}, in[4] = {char(shape.bits)};
  const device_param params[] = {
      integer_param("ImageWidth", shape.width),
      integer_param("ImageHeight", shape.height),
      integer_param("BandWidth", shape.line_bytes() * 8),
      integer_param("BandHeight", shape.band_lines),
      integer_param("NumberColorants", shape.planes),
      integer_param("NumBands", shape.slots),
      integer_param("NumReadBitsBands", capped("MaxNumReadBitsBands", buffers)),
      integer_param("NumWriteBitsBands",
                    shape.has_earlier_bitmaps ? capped("MaxNumWriteBitsBands", buffers) : 0),
      integer_param("ScanLineComplete", 1),
      string_param("ColorBits", {out, 4}),
      string_param("ScreenAccelBits", {in, 4}),
  };
  // Sent in the order listed, stopping at the first that isn't accepted.
  return std::ranges::all_of(params, [&](const device_param& param) {
    return board->type->set_param(board, &param) == ParamResult::accepted;
  });
}

bool BandRun::open(const BandRunShape& shape) {
  static constexpr const char* kNames[kFiles] = {"rlebnd-write", "bitmap-write", "bitmap-read"};
  ended_ = read_ = 0;
  earlier_written_ = false;
  lines_complete_ = true;
  device_entry* board = device();
  bool opened = board && set_shape(shape);
  for (int file = 0; opened && file < kFiles; ++file) {
    handles_[file] =
        board->type->open_file(board, kNames[file], file == kBitmapsOut ? kOpenRead : kOpenWrite);
    opened = handles_[file] >= 0;
  }
  // Names band 0 on the input file, as end_band() does for each later band. Here an answer of
  // "later" fails the opening as well.
  if (opened && seek(kBitmapsIn, 0) == Step::done) return true;
  // Picks up the device's error before abort() makes further calls on it.
  fail();
  abort();
  return false;
}

BandRun::Step BandRun::seek(File file, int32_t band) {
  device_entry* board = device();
  int64_t position = band;
  if (board && board->type->seek_file(board, handles_[file], &position, Whence::start)) {
    // The device writes back the position it has reached; one other than that asked for means it
    // can't take this band yet.
    return position == band ? Step::done : Step::later;
  }
  fail();
  return Step::failed;
}

BandRun::Step BandRun::write(File file, std::span<const uint8_t> data) {
  device_entry* board = device();
  const int32_t taken =
      board ? board->type->write_file(board, handles_[file], data.data(), int32_t(data.size()))
            : -1;
  if (taken >= 0) return taken ? Step::done : Step::later;
  fail();
  return Step::failed;
}

BandRun::Step BandRun::begin_band(int32_t band, std::span<const uint8_t> earlier) {
  // If the seek below answers "later", the whole call is repeated, and this flag keeps the earlier
  // bitmap from being written twice.
  if (!earlier.empty() && !earlier_written_) {
    if (const Step step = write(kBitmapsIn, earlier); step != Step::done) return step;
    earlier_written_ = true;
  }
  return seek(kRuns, band);
}

BandRun::Step BandRun::write_line(std::span<const uint8_t> line, bool complete) {
  device_entry* board = device();
  // The parameter is sent only when it changes, and ahead of the line it applies to. The
  // remembered value starts as true because set_shape() sends 1.
  if (board && std::exchange(lines_complete_, complete) != complete) {
    const device_param param = integer_param("ScanLineComplete", complete);
    board->type->set_param(board, &param);
  }
  return write(kRuns, line);
}

BandRun::Step BandRun::write_raster_line(std::span<const uint8_t> line, bool holds_light) {
  // Where set bits stand for light the line is complemented first, so 0xF0 goes out as 0x0F.
  if (!holds_light) return write_line(line);
  inverted_.resize(line.size());
  std::ranges::transform(line, inverted_.begin(), [](uint8_t light) { return uint8_t(~light); });
  return write_line(inverted_);
}

// A band is complete once the next one has been named.
bool BandRun::end_band() {
  earlier_written_ = false;
  return seek(kBitmapsIn, ++ended_) == Step::done;
}

BandRun::Step BandRun::read_band(std::span<uint8_t> data) {
  // Every band handed over has been fetched, so there is nothing to ask the device for.
  if (read_ == ended_) return Step::later;
  if (seek(kBitmapsOut, read_) != Step::done) return Step::failed;
  device_entry* board = device();
  const int32_t got =
      board->type->read_file(board, handles_[kBitmapsOut], data.data(), int32_t(data.size()));
  if (got == 0) return Step::later;
  // Only a whole band moves read_ on; a shorter non-empty answer is a failure.
  if (got == std::ssize(data)) return ++read_, Step::done;
  fail();
  return Step::failed;
}

bool BandRun::close() {
  bool closed = true;
  // A failure doesn't end the loop, so the remaining files still get their close.
  for (int32_t& handle : handles_) {
    device_entry* board = device();
    if (!board || board->type->close_file(board, std::exchange(handle, -1)) < 0) closed = fail();
  }
  return closed;
}

void BandRun::abort() {
  // Looked up without device(), which would overwrite the error_ that led here if the accelerator
  // is gone.
  device_entry* board = screening_device(Screening::early);
  for (int32_t& handle : handles_) {
    if (board && handle >= 0) board->type->abort_file(board, handle);
    handle = -1;
  }
}

}  // namespace rip
