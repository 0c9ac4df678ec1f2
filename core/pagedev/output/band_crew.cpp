// The ring of orders, and what a worker does with one.
#include "core/pagedev/output/band_crew.h"

#include <algorithm>
#include <chrono>
#include <new>
#include <system_error>

#include "platform/threads.h"

namespace rip {

// Two conversions are compared by what they do, so terms that were built separately can match. If
// either is missing, the pointers decide: both null is equal, one null is not.
bool BandTerms::operator==(const BandTerms& other) const {
  return write_all == other.write_all && coding == other.coding &&
         (conversion && other.conversion ? *conversion == *other.conversion
                                         : conversion == other.conversion);
}

// ---------------------------------------------------------------- the interpreter's thread

BandCrew::Worker::Worker(BandCrew& crew, size_t workers)
    : painter(
          crew.raster_, [&crew] { return !crew.cancelled_.load(std::memory_order_relaxed); }, kHeap,
          workers) {}

size_t BandCrew::bytes_for_worker(const BandRaster& raster, size_t band_size) {
  constexpr size_t kScratch = 2 << 20;
  // One bit for each pixel of the raster.
  const size_t mask = size_t(row_bytes(raster.width, 1)) * size_t(raster.lines);
  return 2 * band_size + mask + kScratch;
}

std::unique_ptr<BandCrew> BandCrew::hire(const BandRaster& raster, size_t band_size,
                                         size_t workers) {
  std::unique_ptr<BandCrew> crew(new BandCrew(raster, band_size));
  // The slots, rooms and painters must be there before the first thread starts, since it uses them
  // at once. If a later thread can't start, the destructor ends those that did.
  if (!crew->equip(workers)) return nullptr;
  try {
    for (Worker& worker : crew->workers_) {
      worker.thread = std::thread(&BandCrew::work, crew.get(), std::ref(worker));
    }
  } catch (const std::system_error&) {
    return nullptr;
  }
  return crew;
}

bool BandCrew::equip(size_t workers) {
  constexpr size_t kOrdersForWorker = 8;
  slots_.resize(workers * kOrdersForWorker);
  // Two rooms for each worker and one to share. Three workers have seven: 0 to 2 are canvases, 3
  // to 5 shelves, and 6 is what the newest order paints over.
  if (!memory_.allocate(2 * workers + 1, band_size_)) return false;
  for (size_t i = 0; i < workers; ++i) {
    Worker& worker = workers_.emplace_back(*this, workers);
    *worker.canvas = BandRoom(memory_[i]);
    *worker.shelf = BandRoom(memory_[workers + i]);
    if (!worker.painter.allocate()) return false;
  }
  earlier_ = BandRoom(memory_[2 * workers]);
  return true;
}

BandCrew::~BandCrew() {
  // After this a worker has at most one occupied room, that of the band still held, so none is
  // stuck waiting for room. Each then gets to the wait that looks at `dismissed_`.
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
    // The caller must have seen has_room(), or this would overwrite an order not yet taken. The
    // whole slot is replaced, so `finished` is false again.
    slot(ordered_++) = {order, {}, {}, false};
  }
  earlier_waits_ = order.plate->paints_over();
  work_waits_.notify_one();
}

// Needs the mutex. The oldest is the right one to drop, because a worker's bands are taken in the
// order in which it kept them.
void BandCrew::release_held() {
  if (!held_.room) return;
  std::exchange(held_.room, nullptr)->drop_oldest();
  held_.worker->room_freed.notify_one();
}

// Needs an order that is still to be taken. Without a result in time the caller can do something
// else and ask again.
std::optional<FinishedBand> BandCrew::take() {
  constexpr std::chrono::milliseconds kMoment(5);
  std::unique_lock lock(mutex_);
  const Slot& oldest = slot(taken_);
  // It may need the whole room in which the last one lies.
  if (oldest.order.terms.coding) release_held();
  // Also wakes when the newest order has been begun, because then the shared room is free to be
  // filled for the next one.
  work_done_.wait_for(lock, kMoment,
                      [&] { return oldest.finished || (earlier_waits_ && begun_ == ordered_); });
  if (begun_ == ordered_) earlier_waits_ = false;
  if (!oldest.finished) return std::nullopt;
  // Does nothing if the band was already released before the wait.
  release_held();
  held_ = oldest.place;
  ++taken_;
  return oldest.result;
}

void BandCrew::cancel() {
  std::unique_lock lock(mutex_);
  // Orders not yet begun are dropped. With 9 ordered, 7 begun and 4 taken, this leaves 7; the loop
  // below gives up 6, 5 and 4, and the counts all end at 4.
  ordered_ = begun_;
  cancelled_ = true;
  // Wakes those that wait for shelf space in `compress`. Painters ask for `cancelled_` themselves.
  for (Worker& worker : workers_) worker.room_freed.notify_one();
  work_done_.wait(lock, [this] { return at_work_ == 0; });
  // From the newest back, as drop_newest takes off what was kept last. The band that the receiver
  // holds is not touched.
  for (; ordered_ > taken_; --ordered_) {
    const Place& place = slot(ordered_ - 1).place;
    if (!place.room) continue;
    place.room->drop_newest();
    place.worker->room_freed.notify_one();
  }
  begun_ = taken_;
  cancelled_ = earlier_waits_ = false;
}

// ---------------------------------------------------------------- a worker's

// Onto the shelf; nothing when the band is better left as it is. What is coded does not depend on
// the space that it gets, so a try in less than is its due costs only time.
std::span<uint8_t> BandCrew::compress(Worker& worker, const BandCoding& coding,
                                      std::span<const uint8_t> band) {
  const size_t due = coding.capacity(band.size());
  // The first try asks for a quarter more than the last band took: 40000 bytes then means 50000
  // now. If that fails in less than its due, the second waits for the full amount.
  for (size_t wanted = std::min(worker.last_coded + worker.last_coded / 4, due);; wanted = due) {
    std::unique_lock lock(mutex_);
    worker.room_freed.wait(
        lock, [&] { return cancelled_ || worker.shelf->free_space().size() >= wanted; });
    std::span<uint8_t> space = worker.shelf->free_space();
    // The space stays free without the lock, since only this worker puts bands on its shelf.
    lock.unlock();
    if (cancelled_) return {};
    space = space.first(std::min(space.size(), due));
    const std::optional<size_t> size = coding.compress(band, space);
    // After a failure the next band asks for its full due at once.
    worker.last_coded = size.value_or(due);
    if (size || space.size() == due) return space.first(size.value_or(0));
  }
}

FinishedBand BandCrew::paint(Worker& worker, const BandOrder& order) {
  const auto& [plate, position, terms] = order;
  BandPainter& painter = worker.painter;
  // The painter is set up once for a plate and used for its later bands. A failure sets the serial
  // to 0, so that the next order starts afresh.
  if (std::exchange(worker.plate, plate->serial()) != plate->serial()) {
    painter.start_page();
    if (!plate->set_up(painter)) throw std::bad_alloc();
  }
  if (plate->needs_scratch()) worker.scratch.resize(band_size_);
  std::span<uint8_t> data(worker.canvas->data(), plate->bytes(position));
  const auto painted =
      plate->paint(painter, position, data, worker.scratch.data(), terms.write_all);
  if (painted == PlateBands::Painted::failed) {
    worker.plate = 0;
    return {painter.disk_failed() ? FinishedBand::disk_failed : FinishedBand::no_memory};
  }
  if (painted == PlateBands::Painted::too_large) return {FinishedBand::too_large};
  if (painted == PlateBands::Painted::zeros && !terms.write_all) return {FinishedBand::left_out};
  if (terms.conversion) {
    // The result can't be written over its own source, so it goes through the scratch and back.
    // `data` is cut to the new length.
    terms.conversion->convert(position, data, worker.scratch);
    data = {data.data(), std::ranges::copy(worker.scratch, data.data()).out};
  }
  if (terms.coding) {
    const std::span<uint8_t> coded = compress(worker, *terms.coding, data);
    if (!coded.empty()) return {FinishedBand::ready, {coded, true}};
  }
  return {FinishedBand::ready, {data, false}};
}

// Null when the crew is dismissed. No order is taken without room to paint it in: those before it
// could be waiting for nothing else.
BandCrew::Slot* BandCrew::begin_order(Worker& worker, std::unique_lock<std::mutex>& lock) {
  // Called with the lock held. One of the two rooms must be empty, and the swap makes it the
  // canvas.
  worker.room_freed.wait(lock, [&] { return worker.canvas->empty() || worker.shelf->empty(); });
  if (!worker.canvas->empty()) std::swap(worker.canvas, worker.shelf);
  work_waits_.wait(lock, [this] { return dismissed_ || begun_ < ordered_; });
  if (dismissed_) return nullptr;
  Slot& mine = slot(begun_++);
  if (mine.order.plate->paints_over()) {
    // The worker gets the room with the earlier contents, and its empty one becomes the next to be
    // filled.
    worker.canvas->swap(earlier_);
    work_done_.notify_one();
  }
  return &mine;
}

void BandCrew::work(Worker& worker) {
  platform::run_as_worker();
  std::unique_lock lock(mutex_);
  while (Slot* mine = begin_order(worker, lock)) {
    // Counted under the same lock as `begun_`, so `cancel` can't miss an order that has just been
    // begun. The painting itself is done without the lock.
    ++at_work_;
    lock.unlock();
    FinishedBand result = {FinishedBand::no_memory};
    try {
      result = paint(worker, mine->order);
    } catch (const std::bad_alloc&) {
      // The set-up may have stopped halfway, so the painter isn't used for this plate again
      // without a new one.
      worker.plate = 0;
    }
    worker.painter.let_go();
    lock.lock();
    if (result.outcome == FinishedBand::ready) {
      mine->place = {&worker, result.band.compressed ? worker.shelf : worker.canvas};
      // Until now the bytes lay in free space. This marks them as occupied until they are taken or
      // cancelled.
      mine->place.room->keep(result.band.bytes);
    }
    mine->result = result;
    mine->finished = true;
    // The interpreter's thread has no use for a later one, and waking it is not cheap.
    if (--at_work_ == 0 || mine == &slot(taken_)) work_done_.notify_one();
  }
}

}  // namespace rip
