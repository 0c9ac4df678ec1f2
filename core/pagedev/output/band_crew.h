// Workers that paint and compress bands side by side, and give them back in the order in which they
// were asked for. All calls come from the interpreter's thread.
//
// Orders wait in a ring of slots, each with room for a band. A worker paints in room of its own,
// which stays in its processor's cache, and compresses from there into the slot; a band that stays
// as it is painted changes places with the slot's room. None of this is memory of the pools, and a
// failure comes back with its band.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/output/plate_bands.h"

namespace rip {

// How the receiver wants its bands.
struct BandTerms {
  bool write_all = true;  // those of zeros too
  std::optional<BandCoding> coding;

  bool operator==(const BandTerms&) const = default;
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

  bool has_room() const { return ordered_ - taken_ < slots_.size() - kHeldByReceiver; }
  // Of the next order, for a plate that paints over what is there.
  uint8_t* next_room() { return slot(ordered_).room.get(); }
  // The plate stays until the band has been taken, or until `cancel`.
  void order(const BandOrder& order);
  int32_t orders() const { return static_cast<int32_t>(ordered_ - taken_); }
  bool is_next(const BandOrder& order) { return orders() > 0 && slot(taken_).order == order; }
  // The oldest order. Null when it isn't finished within a moment. Its bytes stay until the next
  // one has been taken.
  const FinishedBand* take();
  // Forgets all orders. When it returns no worker looks at the page any more.
  void cancel();

 private:
  static constexpr size_t kHeldByReceiver = 1;

  struct Free {
    void operator()(uint8_t* room) const { std::free(room); }
  };
  using Room = std::unique_ptr<uint8_t, Free>;

  struct Slot {
    Room room;
    BandOrder order;
    FinishedBand result;
    bool finished = false;
  };
  struct Worker {
    explicit Worker(BandCrew& crew);

    BandPainter painter;
    Room room;
    uint64_t plate = 0;  // the serial of that which the painter is set up for
    std::thread thread;
  };

  explicit BandCrew(const BandRaster& raster) : raster_(raster) {}
  bool equip(size_t band_size, size_t workers);
  Slot& slot(size_t number) { return slots_[number % slots_.size()]; }
  void work(Worker& worker);
  static FinishedBand paint(Worker& worker, Slot& slot);

  const BandRaster raster_;
  std::deque<Worker> workers_;
  std::vector<Slot> slots_;
  std::atomic<bool> cancelled_ = false;
  size_t taken_ = 0;

  std::mutex mutex_;  // over what follows, and `finished` of the slots
  std::condition_variable work_waits_, work_done_;
  size_t ordered_ = 0;
  size_t begun_ = 0;
  size_t at_work_ = 0;
  bool dismissed_ = false;
};

}  // namespace rip
