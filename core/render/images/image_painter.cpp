// From rows of cells to lines of the raster.
#include "core/render/images/image_painter.h"

#include <algorithm>
#include <cstring>

#include "core/render/clip_mask.h"
#include "core/render/images/image_bytes.h"
#include "core/render/images/image_screening.h"
#include "core/render/paint_needs.h"
#include "core/render/run_lines.h"

namespace rip {

namespace {

// Calls write(first, last) for what the clip lets through of the stretches in a line.
template <typename Stretches, typename Function>
void for_visible(const RenderContext& context, bool masked, int32_t y, const Stretches& stretches,
                 Function&& write) {
  for (const auto& stretch : stretches) {
    if (masked) {
      context.mask->for_runs(y, stretch.first, stretch.last, write);
    } else {
      write(stretch.first, stretch.last);
    }
  }
}

// Both ends are included: pixels 30 to 33 touch two words, though they are only four.
size_t words_between(int32_t first, int32_t last) {
  return size_t((last >> 5) - (first >> 5)) + 1;
}

}  // namespace

void ImagePainter::provide(size_t width, const PaintNeeds& needs) {
  samples_.provide(width * needs.pixel_bytes, needs.image_blocks);
  cells_.provide(width);
  mask_cells_.provide(width);
  // Painted stretches have at least one unpainted pixel between them, so five pixels hold three at
  // most, which is 5 / 2 + 1.
  stretches_.reserve(width / 2 + 1);
  levels_.reserve(width * std::size(FillValue().bytes));
  all_levels_.reserve(width * needs.image_channels);
  // A row may begin and end inside a word: 34 pixels from pixel 31 on reach to pixel 64 and touch
  // three words, which is 34 / 32 + 2. The spare ones are for ImageCells::bits(), which writes
  // past the end.
  words_.reserve(width / 32 + 2 + ImageCells::kSpareWords);
}

// Those of a mask's row, within first..last.
ImagePainter::Stretches ImagePainter::painted_stretches(ImageCells& cells, bool polarity,
                                                        int32_t first, int32_t last) {
  // The list is used again by each call, so a caller has to be done with the last result before it
  // asks for another.
  stretches_.clear();
  if (cells.count() == 0) return {};
  const uint8_t *samples = cells.pixels(0), *end = samples + cells.count();
  // Answers `end` instead of null when nothing is found. That is a valid index into edges() too,
  // where the entry behind the last cell holds the pixel behind the row.
  auto find = [end](const uint8_t* from, bool value) {
    const void* found = std::memchr(from, value, size_t(end - from));
    return found ? static_cast<const uint8_t*>(found) : end;
  };
  // Goes from one change of value to the next. With polarity 1, samples 0 1 1 0 and edges 10 12 14
  // 16 18, it stops at cell 1 and then at cell 3, which gives the stretch 12 to 15.
  for (const uint8_t* at = find(samples, polarity); at < end; at = find(at, polarity)) {
    int32_t from = std::max(cells.edges()[at - samples], first);
    at = find(at, !polarity);
    int32_t to = std::min(cells.edges()[at - samples] - 1, last);
    // Cells wholly outside first..last come out with their ends crossed and are dropped here.
    if (from <= to) stretches_.push_back({from, to});
  }
  return stretches_;
}

// Calls prepare() for each row of cells, then write(y0, y1, stretches) for its lines, as many at a
// time as the image's mask has alike.
template <typename Prepare, typename Write>
void ImagePainter::for_rows(const RenderContext& context, const image_dl_record& record,
                            Prepare&& prepare, Write&& write) {
  pixel_box box;
  if (!intersect(record.bounds, context.clip, box)) return;
  // Both stay in scope until the last line is written, since the cells are read from the stores
  // row by row.
  StoreInUse image(&record.store), mask(record.mask ? &record.mask->store : nullptr);
  cells_.start(record, box);
  if (record.mask) mask_cells_.start(*record.mask, box);
  for (int32_t y = box.y1, last; y <= box.y2; y = last + 1) {
    last = cells_.seek(y);
    // A rotated image may miss a line of its bounds altogether; there is then no first or last
    // pixel to ask for.
    if (cells_.count() == 0) continue;
    // This has to come before painted_stretches(), whose fetch of the mask's row overwrites the
    // pixels of the image's. What write() needs must have been converted by then.
    prepare();
    const Stretch whole = {cells_.first(), cells_.last()};
    if (!record.mask) write(y, last, Stretches(&whole, 1));
    for (int32_t end; record.mask && y <= last; y = end + 1) {
      end = std::min(mask_cells_.seek(y), last);
      write(y, end, painted_stretches(mask_cells_, record.mask->polarity, whole.first, whole.last));
    }
  }
}

// ---------------------------------------------------------------- masks

void ImagePainter::paint_stencil(RenderContext& context, const image_dl_record& record) {
  auto as_blocks = [&](int32_t y0, int32_t y1, Stretches) {
    // The image's own samples say where to paint, so the stretches handed in are not looked at. A
    // run is one block over all the lines that the row of cells covers.
    for (Stretch run : painted_stretches(cells_, record.polarity, cells_.first(), cells_.last())) {
      context.place(y0);
      block_dispatch(context, y0, y1, run.first, run.last);
    }
  };
  auto as_form = [&](int32_t y0, int32_t y1, Stretches) {
    // The form starts at a whole word, as the words from bits() do: with a first pixel of 37 it is
    // placed at 32.
    int32_t first = cells_.first(), last = cells_.last(), left = first & ~31;
    size_t count = words_between(first, last), size = count * sizeof(uint32_t);
    uint32_t* words = room_for(words_, count + ImageCells::kSpareWords);
    cells_.bits(0, !record.polarity, words);
    // Beside the cells bits() leaves anything, and as a form those bits would be painted. For
    // pixels 37 to 70 the top five bits of the first word go, and all but the top seven of the
    // last. In a single word both cuts apply.
    words[0] &= ~0u >> (first & 31);
    words[count - 1] &= ~0u << (31 - (last & 31));
    bitmap_form row = {FormKind::bitmap,
                       last - left + 1,
                       1,
                       int32_t(size),
                       0,
                       size,
                       reinterpret_cast<uint8_t*>(words)};
    for (int32_t y = y0; y <= y1; ++y) form_dispatch(context, row, left, y);
  };
  // bits() only serves rows that are one to one; others are painted as blocks.
  if (record.one_to_one)
    return for_rows(
        context, record, [] {}, as_form);
  for_rows(
      context, record, [] {}, as_blocks);
}

// ---------------------------------------------------------------- rasters of bytes

const uint8_t* ImagePainter::widen(const uint8_t* bytes, size_t channels) {
  // With one pixel to each cell the bytes are a line already, so the result may point at the
  // caller's bytes and not into line_.
  if (cells_.single_pixels()) return bytes;
  size_t size = size_t(cells_.last() - cells_.first() + 1) * channels;
  widen_cells(bytes, channels, cells_.edges(), cells_.count(), room_for(line_, size + kWidenSpare));
  return line_.data();
}

void ImagePainter::paint_bytes(RenderContext& context, const image_dl_record& record,
                               std::span<const ImageChannel> channels, uint8_t invert,
                               bool masked) {
  // Made once, outside the rows, because filling its tables is work that does not depend on the
  // row.
  const CellBytes bytes(record, channels, invert);
  const size_t size = channels.size();
  const bool all = std::ranges::all_of(channels, &ImageChannel::painted);
  const uint8_t* line = nullptr;
  auto prepare = [&] {
    line = widen(bytes.convert(cells_, room_for(cell_bytes_, size_t(cells_.count()) * size)), size);
  };
  auto copy = [&](int32_t first, int32_t last) {
    // The raster's row is counted from x_origin, but `line` from the first cell, so the two
    // offsets differ.
    uint8_t* to = context.target_row + size_t(first + context.x_origin) * size;
    const uint8_t* from = line + size_t(first - cells_.first()) * size;
    size_t count = size_t(last - first + 1) * size;
    if (all) return void(std::memcpy(to, from, count));
    // Channels that are not painted hold anything in `line`, so they are stepped over and the
    // raster keeps its own bytes there.
    for (size_t c = 0; c < size; ++c) {
      if (!channels[c].painted()) continue;
      for (size_t i = c; i < count; i += size) to[i] = from[i];
    }
  };
  for_rows(context, record, prepare, [&](int32_t y0, int32_t y1, Stretches stretches) {
    for (int32_t y = y0; y <= y1; ++y) {
      // Must precede copy(), which is not told y and finds its destination through
      // context.target_row.
      context.place(y);
      for_visible(context, masked, y, stretches, copy);
    }
  });
}

// ---------------------------------------------------------------- rasters of bits

namespace {

// The pixels first..last of a line of words that begins with the word `first_word` of the row.
void copy_bits(const uint32_t* line, int32_t first_word, uint8_t* target, int32_t first,
               int32_t last) {
  uint32_t* to = reinterpret_cast<uint32_t*>(target) + (first >> 5);
  size_t count = words_between(first, last);
  // Whole words are copied, so the two outer ones are kept first and their bits outside
  // first..last put back afterwards. For pixels 5 to 40 those are the top five bits of word 0 and
  // the low 23 of word 1. If both are the same word, both hold its old value and each step mends
  // its own side.
  uint32_t left = to[0], right = to[count - 1];
  std::memcpy(to, line + ((first >> 5) - first_word), count * sizeof(uint32_t));
  to[0] ^= (to[0] ^ left) & ~(~0u >> (first & 31));
  to[count - 1] ^= (to[count - 1] ^ right) & ~(~0u << (31 - (last & 31)));
}

}  // namespace

void ImagePainter::write_bits(RenderContext& context, bool masked, int32_t y, Stretches stretches,
                              const uint32_t* words) const {
  // No x_origin is added, as words can only be copied when line and raster share their word
  // boundaries. paint_image_one_bit() comes this way only when the origin is 0.
  for_visible(context, masked, y, stretches, [&](int32_t first, int32_t last) {
    copy_bits(words, cells_.first() >> 5, context.target->row(y), first, last);
  });
}

// A scan at the device's resolution: its bits are the raster's.
void ImagePainter::paint_bits(RenderContext& context, const image_dl_record& record, int32_t plane,
                              bool ink_is_1, bool masked) {
  auto prepare = [&] {
    size_t count = words_between(cells_.first(), cells_.last());
    // Inverted where ink is 0, so that a set bit is ink in the raster whatever the scan means by
    // it.
    cells_.bits(plane, !ink_is_1, room_for(words_, count + ImageCells::kSpareWords));
  };
  for_rows(context, record, prepare, [&](int32_t y0, int32_t y1, Stretches stretches) {
    for (int32_t y = y0; y <= y1; ++y) write_bits(context, masked, y, stretches, words_.data());
  });
}

void ImagePainter::paint_screened(RenderContext& context, const image_dl_record& record,
                                  const ExpanderChannel& samples, const page_screen& screen,
                                  bool masked) {
  if (record.one_to_one && samples.entries == 2) {
    auto [dark, light] = std::minmax(samples.table[0], samples.table[1]);
    // Two levels at the ends of the screen's range need no screening, so the scan's bits are
    // copied. If entry 0 is the dark one, table[1] is not 0 and the bits are inverted on the way.
    if (dark == 0 && light >= screen.top_level) {
      return paint_bits(context, record, samples.plane, samples.table[1] == 0, masked);
    }
  }
  const ImageChannel channel = {&samples};
  LevelCells cells = {};
  auto prepare = [&] {
    cells = {cells_.edges(), cell_levels(record, {&channel, 1}), cells_.count()};
  };
  for_rows(context, record, prepare, [&](int32_t y, int32_t last, Stretches stretches) {
    size_t stride = words_between(cells_.first(), cells_.last());
    uint32_t* words = room_for(words_, stride * kMostScreenedLines);
    // Where the mask hides the whole row, the screening is saved as well.
    while (y <= last && !stretches.empty()) {
      int32_t lines = std::min(last - y + 1, kMostScreenedLines);
      // The levels are alike for all these lines but the screen is not, so each line gets words of
      // its own, `stride` apart.
      halftone_row_fill_direct(cells, screen, context.tint.hold, y, lines, words, stride);
      for (size_t i = 0; i < size_t(lines); ++i) {
        write_bits(context, masked, y++, stretches, words + i * stride);
      }
    }
  });
}

// ---------------------------------------------------------------- runs of levels

// A cell that paints none of the image's own colorants clears no others either.
void ImagePainter::hide_unpainted(const image_dl_record& record, size_t channels) {
  auto count = size_t(cells_.count()), own = size_t(record.expander.count);
  uint16_t* all = room_for(all_levels_, count * own);
  for (const ExpanderChannel& channel : record.expander.all()) {
    // Each channel starts one further on and steps by `own`, which puts a cell's levels side by
    // side. `all` has moved by the end, so the loop below goes by all_levels_ itself.
    pixels_to_levels(record.store.planes[channel.plane]->format(), channel,
                     cells_.pixels(channel.plane), cells_.count(), all++, own);
  }
  for (size_t i = 0; i < count; ++i) {
    const uint16_t* cell = &all_levels_[i * own];
    // One painted colorant is enough to keep the cell: of four, three may be unpainted. Only when
    // all four are does every channel in levels_ become unpainted, cleared ones included.
    if (size_t(std::count(cell, cell + own, kUnpaintedLevel)) < own) continue;
    std::fill_n(&levels_[i * channels], channels, kUnpaintedLevel);
  }
}

// Side by side for each cell.
const uint16_t* ImagePainter::cell_levels(const image_dl_record& record,
                                          std::span<const ImageChannel> channels) {
  const size_t size = channels.size(), count = size_t(cells_.count());
  uint16_t* levels = room_for(levels_, count * size);
  const uint8_t* pixels = nullptr;
  int32_t fetched = -1;
  bool clears = false;
  for (size_t c = 0; c < size; ++c) {
    if (const ExpanderChannel* samples = channels[c].samples) {
      if (samples->plane != fetched) pixels = cells_.pixels(fetched = samples->plane);
      pixels_to_levels(record.store.planes[fetched]->format(), *samples, pixels, cells_.count(),
                       levels + c, size);
    } else {
      for (size_t i = c; i < count * size; i += size) levels[i] = channels[c].level;
      clears |= channels[c].painted();
    }
  }
  // Comes last, because it overwrites what the loop has put into levels_ and fetches planes anew,
  // after which `pixels` is not to be used.
  if (clears && record.expander.transparent) hide_unpainted(record, size);
  return levels;
}

void ImagePainter::paint_runs(RenderContext& context, const image_dl_record& record,
                              std::span<const ImageChannel> channels, const SelectPaint& select) {
  const size_t size = channels.size();
  const uint16_t* levels = nullptr;
  auto write = [&](int32_t y0, int32_t y1, Stretches stretches) {
    for (Stretch stretch : stretches) {
      const uint16_t* end = levels + size_t(cells_.cell_at(stretch.last) + 1) * size;
      for (auto cell = size_t(cells_.cell_at(stretch.first)); levels + cell * size < end;) {
        const uint16_t* run = levels + cell * size;
        int32_t first = std::max(cells_.edges()[cell], stretch.first);
        // Compares each level with the one a cell earlier; the first that differs, divided by the
        // channels, names the cell where the run ends. With three channels and a third cell that
        // differs in its second level, the index is 7 and the cell 2. If none differs it is the
        // cell behind the stretch.
        cell = size_t(std::mismatch(run + size, end, run).first - levels) / size;
        // `cell` is already at the next run, so one that is not to be painted is just passed over.
        if (!select(run)) continue;
        context.place(y0);
        // `cell` may be the count of cells here, for which edges() still has an entry. The run is
        // cut to the stretch, as its outer cells may reach beyond.
        block_dispatch(context, y0, y1, first, std::min(cells_.edges()[cell] - 1, stretch.last));
      }
    }
  };
  for_rows(
      context, record, [&] { levels = cell_levels(record, channels); }, write);
}

void ImagePainter::paint_rows(RenderContext& context, const image_dl_record& record,
                              std::span<const ImageChannel> channels, bool masked) {
  RunRow row = {};
  auto prepare = [&] {
    // Nothing is selected for each run here: the paint that the caller installed serves the whole
    // row, and only the levels change along it.
    row = {cells_.edges(), cell_levels(record, channels), cells_.count(), channels.size()};
  };
  for_rows(context, record, prepare, [&](int32_t y0, int32_t y1, Stretches stretches) {
    // Through a shaped clip every line is another.
    for (int32_t y = y0, last_line; y <= y1; y = last_line + 1) {
      // Without a shaped clip all lines of the row go in a single call.
      last_line = masked ? y : y1;
      for_visible(context, masked, y, stretches, [&](int32_t first, int32_t last) {
        context.runs->row(row, first, last, y, last_line);
      });
    }
  });
}

}  // namespace rip
