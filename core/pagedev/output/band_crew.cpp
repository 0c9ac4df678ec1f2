// The ring of orders, and what a worker does with one.
#include "core/pagedev/output/band_crew.h"

#include <chrono>
#include <new>
#include <system_error>

namespace rip {

namespace {

// With two, a worker goes on while the band before its own is still painted or written.
constexpr size_t kSlotsForWorker = 2;

}  // namespace

// ---------------------------------------------------------------- the interpreter's thread

BandCrew::Worker::Worker(BandCrew& crew)
    : painter(
          crew.raster_, [&crew] { return !crew.cancelled_.load(std::memory_order_relaxed); },
          kHeap) {}

size_t BandCrew::bytes_for_worker(const BandRaster& raster, size_t band_size) {
  constexpr size_t kScratch = 2 << 20;
  const size_t mask = size_t(row_bytes(raster.width, 1)) * size_t(raster.lines);
  return (kSlotsForWorker + 1) * band_size + mask + kScratch;
}

std::unique_ptr<BandCrew> BandCrew::hire(const BandRaster& raster, size_t band_size,
                                         size_t workers) {
  std::unique_ptr<BandCrew> crew(new BandCrew(raster));
  if (!crew->equip(band_size, workers)) return nullptr;
  try {
    for (Worker& worker : crew->workers_) {
      worker.thread = std::thread(&BandCrew::work, crew.get(), std::ref(worker));
    }
  } catch (const std::system_error&) {
    return nullptr;
  }
  return crew;
}

// Nothing is cleared: of a slot that only ever holds compressed bands, most costs no memory.
bool BandCrew::equip(size_t band_size, size_t workers) {
  auto furnish = [&](Room& room) {
    room.reset(static_cast<uint8_t*>(std::malloc(band_size)));
    return room != nullptr;
  };
  slots_.resize(workers * kSlotsForWorker + kHeldByReceiver);
  for (Slot& slot : slots_) {
    if (!furnish(slot.room)) return false;
  }
  while (workers_.size() < workers) {
    Worker& worker = workers_.emplace_back(*this);
    if (!furnish(worker.room) || !worker.painter.allocate()) return false;
  }
  return true;
}

BandCrew::~BandCrew() {
  cancel();
  {
    const std::lock_guard lock(mutex_);
    dismissed_ = true;
  }
  work_waits_.notify_all();
  for (Worker& worker : workers_) {
    if (worker.thread.joinable()) worker.thread.join();
  }
}

void BandCrew::order(const BandOrder& order) {
  {
    const std::lock_guard lock(mutex_);
    Slot& next = slot(ordered_++);
    next.order = order;
    next.finished = false;
  }
  work_waits_.notify_one();
}

const FinishedBand* BandCrew::take() {
  constexpr std::chrono::milliseconds kMoment(5);
  std::unique_lock lock(mutex_);
  const Slot& oldest = slot(taken_);
  if (!work_done_.wait_for(lock, kMoment, [&] { return oldest.finished; })) return nullptr;
  ++taken_;
  return &oldest.result;
}

void BandCrew::cancel() {
  std::unique_lock lock(mutex_);
  ordered_ = begun_ = taken_;
  cancelled_ = true;
  work_done_.wait(lock, [this] { return at_work_ == 0; });
  cancelled_ = false;
}

// ---------------------------------------------------------------- a worker's

FinishedBand BandCrew::paint(Worker& worker, Slot& slot) {
  const auto& [plate, position, terms] = slot.order;
  BandPainter& painter = worker.painter;
  if (std::exchange(worker.plate, plate->serial()) != plate->serial()) {
    painter.start_page();
    painter.use_screens(plate->screens());
  }
  if (plate->paints_over()) std::swap(worker.room, slot.room);
  const std::span<uint8_t> data(worker.room.get(), plate->bytes(position));
  const auto painted = plate->paint(painter, position, data, slot.room.get(), terms.write_all);
  if (painted == PlateBands::Painted::failed) {
    worker.plate = 0;
    return {painter.disk_failed() ? FinishedBand::disk_failed : FinishedBand::no_memory};
  }
  if (painted == PlateBands::Painted::too_large) return {FinishedBand::too_large};
  if (painted == PlateBands::Painted::zeros && !terms.write_all) return {FinishedBand::left_out};
  if (terms.coding) {
    const std::span<uint8_t> room(slot.room.get(), terms.coding->capacity(data.size()));
    if (const std::optional<size_t> size = terms.coding->compress(data, room)) {
      return {FinishedBand::ready, {room.first(*size), true}};
    }
  }
  std::swap(worker.room, slot.room);
  return {FinishedBand::ready, {data, false}};
}

void BandCrew::work(Worker& worker) {
  std::unique_lock lock(mutex_);
  for (;;) {
    work_waits_.wait(lock, [this] { return dismissed_ || begun_ < ordered_; });
    if (dismissed_) return;
    Slot& mine = slot(begun_++);
    ++at_work_;
    lock.unlock();
    try {
      mine.result = paint(worker, mine);
    } catch (const std::bad_alloc&) {
      worker.plate = 0;
      mine.result = {FinishedBand::no_memory};
    }
    worker.painter.let_go();
    lock.lock();
    mine.finished = true;
    --at_work_;
    work_done_.notify_one();
  }
}

}  // namespace rip
