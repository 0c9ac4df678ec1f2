// The rows of one page, from the program's bands to the port.
#include "plugins/jetprint/page_rows.h"

#include <algorithm>

#include "plugins/jetprint/job_stream.h"

namespace rip::plugin::jetprint {

// Brings the bands of one page from the program's thread to the writer through a queue. The writer
// prints them row by row as they come or, for a turned page, stores them all in plane files and
// then prints from the last row back. Both threads share the queue, the count of rows done and the
// flag of a page given up. Turning has to be set up before print() runs, as the presence of the
// plane files decides the way.
bool PageRows::turn(const std::string& folder) {
  return planes_.emplace(plan_).open(folder);
}

bool PageRows::add(const uint32_t* data, int64_t rows) {
  if (!queue_.add({reinterpret_cast<const uint8_t*>(data), rows})) return false;
  ++bands_received_;
  rows_received_ += rows;
  return true;
}

// What had to wait is still in the program's list of buffers.
void PageRows::take_bands(const DeviceCall& call, const BandBlock* band) {
  // A new band is added directly only when none waits before it, or the rows would change their
  // order.
  if (band && band->lines > 0 && !has_backlog_) has_backlog_ = !add(band->data, band->lines);
  while (has_backlog_ && call.buffer_count > 0) {
    const int64_t rows = std::min(call.band_height, call.lines_available - rows_received_);
    has_backlog_ = rows > 0;
    // The count of bands received picks the buffer: with 4 buffers and 9 bands received, the next
    // is in buffer 1. A refused band changes no counter, so the next call tries the same one
    // again.
    if (!has_backlog_ || !add(call.buffers[bands_received_ % call.buffer_count], rows)) break;
  }
}

void PageRows::give_up() {
  given_up_ = true;
  queue_.close();
}

void PageRows::count_done(int64_t rows) {
  // Stops one short, at 99 for a page of 100 rows, so that only print() can make the page
  // complete.
  rows_done_ = std::min(rows, plan_.height - 1);
}

bool PageRows::is_like_row_above(const PlaneLines& lines) const {
  return std::all_of(lines.begin(), lines.begin() + plan_.planes(), [this](const uint8_t* line) {
    return std::memcmp(line, line - plan_.line_bytes, size_t(plan_.width)) == 0;
  });
}

Status PageRows::print_band(const Band& band, int64_t first_row, int64_t rows, Port& port) {
  // With a clip of 10 and a band that begins at row 8, its first two rows are skipped.
  const int64_t first_printed = std::max<int64_t>(plan_.top_clip - first_row, 0);
  for (int64_t row = first_printed; row < rows && !given_up_; ++row) {
    PlaneLines lines = {};
    for (size_t plane = 0; plane < plan_.planes(); ++plane) {
      lines[plane] = band.data + (int64_t(plane) * band.rows + row) * plan_.line_bytes;
    }
    // The first printed row has no printed one above it in this band to compare with.
    const bool repeats = row > first_printed && is_like_row_above(lines);
    if (!port.write_to_port(repeats ? rows_.repeat() : rows_.next(lines))) {
      return Status::communication;
    }
    count_done(first_row + row + 1);
  }
  return Status::none;
}

Status PageRows::print_turned(Port& port) {
  for (int64_t row = plan_.top_clip; row < plan_.height && !given_up_; ++row) {
    PlaneLines lines = {};
    if (!planes_->read_turned(row, rows_.spare(), lines)) return Status::unknown;
    if (!port.write_to_port(rows_.next(lines))) return Status::communication;
  }
  return Status::none;
}

Status PageRows::print_rows(Port& port) {
  for (int64_t row = 0; row < plan_.height;) {
    const std::optional<Band> band = queue_.take();
    if (!band) return Status::none;
    const int64_t rows = std::min(band->rows, plan_.height - row);
    if (planes_) {
      if (!planes_->write(*band, row, rows)) return Status::unknown;
    } else if (const Status status = print_band(*band, row, rows, port); status != Status::none) {
      return status;
    }
    count_done(row += rows);
  }
  return planes_ ? print_turned(port) : Status::none;
}

Status PageRows::print(Port& port) {
  const Status status = print_rows(port);
  // Here the port is lost, but after a disk error the page still gets its end.
  if (status == Status::communication) return status;
  std::string end;
  end_pcl_page(end);
  const bool ended = port.write_to_port(end) && port.drain();
  if (status != Status::none) return status;
  if (ended && !given_up_) rows_done_ = plan_.height;
  return ended ? Status::none : Status::communication;
}

}  // namespace rip::plugin::jetprint
