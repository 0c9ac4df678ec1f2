// Adding the runs of a sheet's colorants.
#include "core/pagedev/runs/run_sheets.h"

#include <algorithm>
#include <utility>

#include "core/pagedev/band_geometry.h"
#include "core/pagedev/runs/run_settings.h"

namespace rip {
namespace {

// Paints a sheet by adding the inks of its colorants, each shifted to its own place, into a single
// channel of runs. paint() goes through a band a few lines at a time: add_colorant() has the
// page's lines painted into take(), which decodes them into own_ and adds them to sums_, and
// write() makes new runs of the sums. The pool serves the painting first and the output after it,
// so sums_ must hold all that is needed between the two.
constexpr int32_t kLinesAtOnce = 16;

}  // namespace

RunSheet::RunSheet(const PlateBands& plate)
    : plate_(plate),
      width_(page_raster.width),
      bits_(page_runs.format.bits),
      reader_(width_, bits_, 0),
      own_(size_t(width_)),
      sums_(size_t(std::min(kLinesAtOnce, page_raster.lines)) * size_t(width_)) {}

void RunSheet::tint(int32_t x, int32_t length, uint16_t ink) {
  // Levels of 16 bits are cut to those of the format: with 8 bits, 0xFF00 becomes 255.
  std::fill_n(own_.begin() + x, length, Pixel{uint16_t(ink >> (16 - bits_)), 0, screen_});
}

void RunSheet::add_own_line(Pixel* sums) const {
  const int64_t shift = place_.x;
  // Clips whatever falls off the sheet. With a width of 1000, a shift of 100 fills 100 to 999 from
  // pixel 0 on, and one of -100 fills 0 to 899 from pixel 100 on.
  for (int64_t x = std::max<int64_t>(shift, 0); x < width_ + std::min<int64_t>(shift, 0); ++x) {
    const Pixel& own = own_[size_t(x - shift)];
    Pixel& sum = sums[x];
    sum.ink = uint16_t(std::min<int>(sum.ink + own.ink, page_raster.run_top_level));
    // The sum gets the screen of its largest single ink, and on a tie the earlier colorant keeps
    // it. Inks of 60, 90 and 90 add up to 240 with the second one's screen.
    if (own.ink > sum.largest) sum = {sum.ink, own.ink, own.screen};
  }
}

bool RunSheet::take(int32_t y, const RunChain& line, bool complete) {
  // A line may come in several pieces; only the first clears own_ and restarts the reader.
  if (!std::exchange(within_line_, !complete)) {
    std::ranges::fill(own_, Pixel());
    screen_ = -1;
    reader_.begin_line(*this);
  }
  const bool read = line.for_blocks([&](uint32_t, std::span<const uint32_t> record) {
    return reader_.read_records(record.subspan(1));
  });
  if (complete) add_own_line(&sums_[size_t(y - place_.y - first_) * size_t(width_)]);
  return read;
}

// What it has for the lines of the sheet up to `end`, from one or two bands of the page.
bool RunSheet::add_colorant(BandPainter& painter, size_t colorant, int32_t end,
                            std::span<uint32_t> pool) {
  place_ = plate_.plate().colorants[colorant].place;
  within_line_ = false;
  const int64_t last = std::min<int64_t>(int64_t{end} + place_.y, page_raster.height);
  for (int64_t y = std::max<int64_t>(int64_t{first_} + place_.y, 0), next; y < last; y = next) {
    next = std::min(last, (y / page_raster.lines + 1) * page_raster.lines);
    if (!plate_.paint_lines(painter, {colorant, 1}, int32_t(y), int32_t(next - y), pool, *this)) {
      return false;
    }
  }
  return true;
}

// Into lines that have been begun.
void RunSheet::write(RunLines& lines, int32_t y) const {
  const Pixel* row = &sums_[size_t(y - first_) * size_t(width_)];
  RenderContext context = {};
  context.runs = &lines;
  for (int32_t x = 0, end; x < width_; x = end) {
    const Pixel& pixel = row[x];
    end = x + 1;
    while (end < width_ && row[end].ink == pixel.ink && row[end].screen == pixel.screen) ++end;
    if (pixel.ink == 0) continue;
    Paint paint = {};
    std::ranges::fill(paint.levels, kUnpaintedLevel);
    // Runs hold light, not ink: an ink of 55 under a top level of 255 is written as 200.
    paint.levels[0] = uint16_t(page_raster.run_top_level - pixel.ink);
    lines.use_plane(0, pixel.screen);
    lines.select(paint);
    lines.layer(false).span(context, y, x, end - 1);
  }
}

bool RunSheet::paint(BandPainter& painter, int32_t band, std::span<uint32_t> pool,
                     RunLineTaker& taker) {
  RunLines& lines = painter.run_lines();
  const int32_t top = band * page_raster.lines;
  const int32_t bottom = std::min(top + page_raster.lines, page_raster.height);
  for (first_ = top; first_ < bottom; first_ += kLinesAtOnce) {
    const int32_t end = std::min(first_ + kLinesAtOnce, bottom);
    std::ranges::fill(sums_, Pixel());
    for (size_t i = 0; i < plate_.plate().colorants.size(); ++i) {
      if (!add_colorant(painter, i, end, pool)) return false;
    }
    // Begun anew for each group of lines, since painting the colorants has used the pool.
    lines.start_band(page_runs.format, {}, pool, taker);
    for (int32_t y = first_; y < end; ++y) {
      lines.begin(y, 1);
      write(lines, y);
      if (!lines.finish()) return false;
    }
  }
  return true;
}

}  // namespace rip
