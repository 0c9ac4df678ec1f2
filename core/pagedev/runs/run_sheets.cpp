// Adding the runs of a sheet's colorants.
#include "core/pagedev/runs/run_sheets.h"

#include <algorithm>

#include "core/pagedev/band_geometry.h"
#include "core/pagedev/runs/run_settings.h"
#include "core/render/run_reader.h"

namespace rip {
namespace {

constexpr int32_t kLinesAtOnce = 16;

class SheetLines final : public RunLineTaker, RunSink {
 public:
  SheetLines()
      : width_(page_raster.width),
        bits_(page_runs.format.bits),
        reader_(width_, bits_, 0),
        own_(size_t(width_)) {}

  void begin(int32_t first, int32_t count) {
    first_ = first;
    sums_.assign(size_t(count) * size_t(width_), {});
  }
  // Of the colorant whose lines come next.
  void move_to(const colorant_placement& place) { place_ = place; }

  bool take(int32_t y, const RunChain& line, bool complete) override {
    line.for_blocks([&](uint32_t, std::span<const uint32_t> record) {
      words_.insert(words_.end(), record.begin() + 1, record.end());
      return true;
    });
    if (!complete) return true;
    std::ranges::fill(own_, Pixel());
    screen_ = -1;
    const bool read = reader_.read_line(words_, *this);
    words_.clear();
    add_own_line(&sums_[size_t(y - place_.y - first_) * size_t(width_)]);
    return read;
  }

  // Into lines that have been begun.
  void write(RunLines& lines, int32_t y) const {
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
      paint.levels[0] = uint16_t(page_raster.run_top_level - pixel.ink);
      lines.use_plane(0, pixel.screen);
      lines.select(paint);
      lines.layer(false).span(context, y, x, end - 1);
    }
  }

 private:
  struct Pixel {
    uint16_t ink = 0;
    uint16_t largest = 0;  // share of it
    int32_t screen = -1;
  };

  void screen(int32_t index) override { screen_ = index; }
  void tint(int32_t x, int32_t length, uint16_t ink) override {
    std::fill_n(own_.begin() + x, length, Pixel{uint16_t(ink >> (16 - bits_)), 0, screen_});
  }
  void color(int32_t, int32_t, const RunColor&, const uint16_t*) override {}

  void add_own_line(Pixel* sums) const {
    const int64_t shift = place_.x;
    for (int64_t x = std::max<int64_t>(shift, 0); x < width_ + std::min<int64_t>(shift, 0); ++x) {
      const Pixel& own = own_[size_t(x - shift)];
      Pixel& sum = sums[x];
      sum.ink = uint16_t(std::min<int>(sum.ink + own.ink, page_raster.run_top_level));
      if (own.ink > sum.largest) sum = {sum.ink, own.ink, own.screen};
    }
  }

  int32_t width_;
  int bits_;
  RunReader reader_;
  std::vector<uint32_t> words_;
  std::vector<Pixel> own_, sums_;
  colorant_placement place_ = {};
  int32_t first_ = 0, screen_ = -1;
};

// What one colorant has for the lines first..end of the sheet, from one or two bands of the page.
bool add_colorant(const PlateBands& plate, BandPainter& painter, size_t colorant, int32_t first,
                  int32_t end, std::span<uint32_t> pool, SheetLines& sheet) {
  const colorant_placement& place = plate.plate().colorants[colorant].place;
  sheet.move_to(place);
  const int64_t last = std::min<int64_t>(int64_t{end} + place.y, page_raster.height);
  for (int64_t y = std::max<int64_t>(int64_t{first} + place.y, 0), next; y < last; y = next) {
    next = std::min(last, (y / page_raster.lines + 1) * page_raster.lines);
    if (!plate.paint_lines(painter, {colorant, 1}, int32_t(y), int32_t(next - y), pool, sheet)) {
      return false;
    }
  }
  return true;
}

}  // namespace

bool paint_run_sheet(const PlateBands& plate, BandPainter& painter, int32_t band,
                     std::span<uint32_t> pool, RunLineTaker& taker) {
  SheetLines sheet;
  RunLines& lines = painter.run_lines();
  const int32_t top = band * page_raster.lines;
  const int32_t bottom = std::min(top + page_raster.lines, page_raster.height);
  for (int32_t first = top; first < bottom; first += kLinesAtOnce) {
    const int32_t end = std::min(first + kLinesAtOnce, bottom);
    sheet.begin(first, end - first);
    for (size_t i = 0; i < plate.plate().colorants.size(); ++i) {
      if (!add_colorant(plate, painter, i, first, end, pool, sheet)) return false;
    }
    lines.start_band(page_runs.format, {}, pool, taker);
    for (int32_t y = first; y < end; ++y) {
      lines.begin(y, 1);
      sheet.write(lines, y);
      if (!lines.finish()) return false;
    }
  }
  return true;
}

}  // namespace rip
