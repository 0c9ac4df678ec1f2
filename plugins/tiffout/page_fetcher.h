// Fetches the bands of a page and writes them, on threads of its own: the program's thread has the
// next page to paint, and comes by only now and then.
#pragma once

#include <atomic>

#include "host/plugins/plugin.h"
#include "plugins/tiffout/tiff_writer.h"

namespace rip::plugin::tiffout {

class PageFetcher {
 public:
  // What it works with, for one page after the other.
  class Workshop {
   public:
    explicit Workshop(size_t coders) : coders_(coders) {}
    // For the next page. False when the system has no memory for so many bands.
    [[nodiscard]] bool make_room(size_t band_size);

   private:
    friend class PageFetcher;

    const size_t coders_;  // threads that code bands, each in a raster of its own
    std::mutex mutex_;
    platform::LargeBuffers rasters_;
    std::vector<uint8_t*> free_;  // the last is the likeliest to be in the cache
    platform::TaskThreads writing_{1};
  };
  struct Shape {
    size_t lines, band_lines;
    size_t line_bytes;  // of a plane
  };
  enum class Outcome { written, too_large, damaged };

  // There is room for the source's bands, and the writer takes bands of that height. Until it is
  // over, writer and file are its own; then the file is closed, if nothing went wrong, and the
  // writer of no more use.
  PageFetcher(Workshop& workshop, const PageSourceBlock& source, const Shape& shape,
              TiffWriter& writer, OutputFile& file);
  ~PageFetcher();  // drops what is not written yet
  PageFetcher(const PageFetcher&) = delete;
  PageFetcher& operator=(const PageFetcher&) = delete;

  size_t lines_done() const { return lines_done_; }
  bool is_over() const { return platform::is_done(over_); }
  // Once it is over. Throws what the threads have met; the file tells itself what went wrong with
  // it.
  Outcome outcome();

 private:
  std::shared_ptr<const uint8_t> fetch(int64_t band);
  Outcome write();

  Workshop& workshop_;
  const PageSourceBlock source_;
  const Shape shape_;
  TiffWriter& writer_;
  OutputFile& file_;
  std::atomic<size_t> lines_done_ = 0;
  std::atomic<bool> dropped_ = false;
  Outcome outcome_ = Outcome::written;
  std::future<void> over_;
};

}  // namespace rip::plugin::tiffout
