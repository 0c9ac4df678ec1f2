// From the program's bands to strips.
#include "plugins/tiffout/page_fetcher.h"

#include <algorithm>
#include <utility>

namespace rip::plugin::tiffout {
namespace {

struct Damaged {};

}  // namespace

bool PageFetcher::Workshop::make_room(size_t band_size) {
  free_.clear();
  if (!rasters_.allocate(coders_, band_size)) return false;
  for (size_t i = 0; i < rasters_.count(); ++i) free_.push_back(rasters_[i].data());
  return true;
}

PageFetcher::PageFetcher(Workshop& workshop, const PageSourceBlock& source, const Shape& shape,
                         TiffWriter& writer, OutputFile& file)
    : workshop_(workshop), source_(source), shape_(shape), writer_(writer), file_(file) {
  over_ = workshop.writing_.run([this] { outcome_ = write(); });
}

PageFetcher::~PageFetcher() {
  constexpr size_t kMostKept = 64 << 20;
  dropped_ = true;
  if (over_.valid()) over_.wait();
  workshop_.rasters_.keep_at_most(kMostKept);
}

PageFetcher::Outcome PageFetcher::outcome() {
  if (over_.valid()) over_.get();
  return outcome_;
}

// Into a raster that is free again once the band is coded.
std::shared_ptr<const uint8_t> PageFetcher::fetch(int64_t band) {
  const auto give_back = [&workshop = workshop_](uint8_t* raster) {
    const std::lock_guard lock(workshop.mutex_);
    workshop.free_.push_back(raster);
  };
  std::unique_lock lock(workshop_.mutex_);
  uint8_t* free = workshop_.free_.back();
  workshop_.free_.pop_back();
  lock.unlock();
  const std::shared_ptr<uint8_t> raster(free, give_back);
  if (source_.fetch(source_.source, band, reinterpret_cast<uint32_t*>(raster.get())) != 0) {
    throw Damaged();
  }
  return raster;
}

PageFetcher::Outcome PageFetcher::write() try {
  struct Threads {
    TiffWriter& writer;
    ~Threads() { writer.drop_threads(); }  // before anything that they read goes
  } threads{writer_};
  size_t line = 0;
  for (int64_t band = 0; line < shape_.lines; ++band) {
    const size_t height = std::min(shape_.band_lines, shape_.lines - line);
    writer_.write_band(height, shape_.line_bytes, [this, band] { return fetch(band); });
    line += height;
    while (!file_.has_room()) file_.rest();
    if (!writer_.fits()) return Outcome::too_large;
    if (dropped_ || file_.result().failed()) return Outcome::written;
    lines_done_ = line - writer_.rows_out();
  }
  if (!writer_.finish()) return Outcome::too_large;
  for (file_.close(); !dropped_ && !file_.closed();) file_.rest();
  return Outcome::written;
} catch (const Damaged&) {
  return Outcome::damaged;
}

}  // namespace rip::plugin::tiffout
