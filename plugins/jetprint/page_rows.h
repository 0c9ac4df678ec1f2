// The rows of one page: the program's thread brings the bands, and the writer prints them.
#pragma once

#include <atomic>
#include <optional>

#include "host/plugins/plugin.h"
#include "plugins/jetprint/plane_files.h"
#include "plugins/jetprint/port.h"

namespace rip::plugin::jetprint {

class PageRows {
 public:
  explicit PageRows(const PagePlan& plan) : plan_(plan), rows_(plan) {}

  // Has it printed upside down, once all of it has come. False when the disk won't have it.
  bool turn(const std::string& folder);

  // ---- For the program's thread

  // Takes the band, if there is one, and those that found the queue full before.
  void take_bands(const DeviceCall& call, const BandBlock* band);
  // The last row is done only when the end of the page has been taken by the port.
  int64_t rows_done() const { return rows_done_; }
  bool is_complete() const { return rows_done_ == plan_.height; }
  bool take_underrun() { return queue_.take_underrun() && !planes_; }
  void give_up();

  // ---- For the writer

  // Also a page that is given up gets its end.
  Status print(Port& port);

 private:
  bool add(const uint32_t* data, int64_t rows);
  void count_done(int64_t rows);
  bool is_like_row_above(const PlaneLines& lines) const;
  Status print_band(const Band& band, int64_t first_row, int64_t rows, Port& port);
  Status print_turned(Port& port);
  Status print_rows(Port& port);

  const PagePlan plan_;
  BandQueue queue_;
  std::atomic<int64_t> rows_done_ = 0;
  std::atomic<bool> given_up_ = false;

  int64_t bands_received_ = 0, rows_received_ = 0;  // the program's thread's
  bool has_backlog_ = false;

  RasterRows rows_;  // the writer's
  std::optional<PlaneFiles> planes_;
};

}  // namespace rip::plugin::jetprint
