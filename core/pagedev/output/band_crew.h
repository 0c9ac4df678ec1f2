// Workers that paint and compress bands side by side, and give them back in the order in which they
// were asked for. All calls come from the interpreter's thread.
//
// A worker has two rooms of a band's size. It paints in one, which stays in its processor's cache,
// and compresses into the other, where bands wait until they are taken. The smaller they get, the
// further it can work ahead while the interpreter's thread is with the disk or a device. A band
// that stays as it is painted waits in its room, and the next is painted in the other. None of this
// is memory of the pools, and a failure comes back with its band.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/output/band_conversion.h"
#include "core/pagedev/output/band_room.h"
#include "core/pagedev/output/plate_bands.h"
#include "platform/large_buffers.h"

namespace rip {

// How the receiver wants its bands.
struct BandTerms {
  bool write_all = true;  // those of zeros too
  std::shared_ptr<const BandConversion> conversion;
  std::optional<BandCoding> coding;

  bool operator==(const BandTerms& other) const;
};

struct BandOrder {
  const PlateBands* plate = nullptr;
  int32_t position = 0;
  BandTerms terms;

  bool operator==(const BandOrder&) const = default;
};

struct FinishedBand {
  enum Outcome { ready, left_out, too_large, no_memory, disk_failed };

  Outcome outcome = ready;
  CodedBand band = {};
};

class BandCrew {
 public:
  // What a worker takes at most for its bands and masks.
  static size_t bytes_for_worker(const BandRaster& raster, size_t band_size);
  // Null when the system has no memory or no threads for it. `band_size` includes the spare word.
  static std::unique_ptr<BandCrew> hire(const BandRaster& raster, size_t band_size, size_t workers);
  ~BandCrew();

  size_t size() const { return workers_.size(); }

  bool has_room() const { return !earlier_waits_ && ordered_ - taken_ < slots_.size(); }
  // Of the next order, for a plate that paints over what is there.
  uint8_t* next_room() { return earlier_.data(); }
  // The plate stays until the band has been taken, or until `cancel`.
  void order(const BandOrder& order);
  int32_t orders() const { return static_cast<int32_t>(ordered_ - taken_); }
  bool is_next(const BandOrder& order) { return orders() > 0 && slot(taken_).order == order; }
  // The oldest order. Nothing when it isn't finished within a moment. Its bytes stay until the next
  // one has been taken; if that has a coding, only until it is asked for.
  std::optional<FinishedBand> take();
  // Forgets all orders. When it returns no worker looks at the page any more.
  void cancel();

 private:
  struct Worker {
    Worker(BandCrew& crew, size_t workers);

    BandPainter painter;
    BandRoom rooms[2];
    BandRoom *canvas = &rooms[0], *shelf = &rooms[1];
    std::vector<uint8_t> scratch;
    uint64_t plate = 0;     // the serial of that which the painter is set up for
    size_t last_coded = 0;  // bytes; the next band will be much the same
    std::condition_variable room_freed;
    std::thread thread;
  };
  // Where a finished band lies.
  struct Place {
    Worker* worker = nullptr;
    BandRoom* room = nullptr;  // null for one without bytes
  };
  struct Slot {
    BandOrder order;
    FinishedBand result;
    Place place;
    bool finished = false;
  };

  BandCrew(const BandRaster& raster, size_t band_size) : raster_(raster), band_size_(band_size) {}
  bool equip(size_t workers);
  Slot& slot(size_t number) { return slots_[number % slots_.size()]; }
  void release_held();

  void work(Worker& worker);
  Slot* begin_order(Worker& worker, std::unique_lock<std::mutex>& lock);
  FinishedBand paint(Worker& worker, const BandOrder& order);
  std::span<uint8_t> compress(Worker& worker, const BandCoding& coding,
                              std::span<const uint8_t> band);

  const BandRaster raster_;
  const size_t band_size_;
  platform::LargeBuffers memory_;  // of all rooms
  std::deque<Worker> workers_;
  std::atomic<bool> cancelled_ = false;
  bool earlier_waits_ = false;  // for a worker, for all that the interpreter's thread knows

  std::mutex mutex_;  // over what follows, and what the workers' rooms keep
  std::condition_variable work_waits_, work_done_;
  std::vector<Slot> slots_;  // a ring
  BandRoom earlier_;         // what the newest order paints over
  Place held_;               // by the receiver
  size_t ordered_ = 0;
  size_t begun_ = 0;
  size_t taken_ = 0;
  size_t at_work_ = 0;
  bool dismissed_ = false;
};

}  // namespace rip
