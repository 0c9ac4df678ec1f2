// What is asked of a finished image.
#include "core/images/image_record.h"

#include <algorithm>

#include "core/dl/member_collector.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/interp/errors.h"
#include "core/render/images/image_cells.h"

namespace rip {

// Frees a record with all that hangs from it, mask included, and searches a finished image's
// stored samples for what can be seen. samples_flat expands the window's rows directly or, behind
// a mask, lines up the painter's cells of image and mask. Both walks feed a LevelComparison, which
// notes the level in the caller's optional, and they stop early at a difference, an interrupt or
// failed samples.
void image_dl_record_free(image_dl_record* record) {
  if (!record) return;
  image_dl_record_free(record->mask);
  dl_members_free(record->on_page);
  dl_fill_shape_free(record->outline);
  image_store_free(record->store);
  image_expander_free(record->expander);
  mm_free(mm_pool_dl, record, sizeof *record);
}

namespace {

// Whether all levels that it is shown are the same.
class LevelComparison {
 public:
  // An empty level is filled by the first painted one that is met; a preset one is what the others
  // must equal. Copies of the comparison share it, as it is held by reference.
  LevelComparison(const image_dl_record& record, std::optional<uint16_t>& level)
      : transparent_(record.expander.transparent), level_(level) {}

  bool same(const uint16_t* levels, size_t count) {
    if (level_ && std::count(levels, levels + count, *level_) == ptrdiff_t(count)) return true;
    return std::all_of(levels, levels + count, [this](uint16_t level) {
      if (transparent_ && level == kUnpaintedLevel) return true;
      if (!level_) level_ = level;
      return level == *level_;
    });
  }

 private:
  const bool transparent_;
  std::optional<uint16_t>& level_;
};

Flatness all_samples_flat(const image_dl_record& record, const ExpanderChannel& channel,
                          LevelComparison levels) {
  constexpr int32_t kAtOnce = 4096;
  uint16_t row_levels[kAtOnce];
  ImageSamples samples;
  StoreInUse in_use(&record.store);
  for (int32_t row = 0; row < record.window.rows; ++row) {
    if (!poll_interrupt()) return Flatness::failed;
    for (int32_t column = 0; column < record.window.columns; column += kAtOnce) {
      // A window of 10000 columns comes in pieces of 4096, 4096 and 1808, which keeps within
      // row_levels.
      int32_t count = std::min(kAtOnce, record.window.columns - column);
      samples.expand(record.store, channel, column, row, count, row_levels);
      if (samples.failed()) return Flatness::failed;
      if (!levels.same(row_levels, size_t(count))) return Flatness::not_flat;
    }
  }
  return Flatness::flat;
}

// The mask may have another size, so only the painter's cells tell which samples meet its own.
Flatness shown_samples_flat(const image_dl_record& record, const ExpanderChannel& channel,
                            LevelComparison levels) {
  const image_dl_record& mask = *record.mask;
  const pixel_box& box = record.bounds;
  StoreInUse image_in_use(&record.store), mask_in_use(&mask.store);
  ImageSamples samples, mask_samples;
  ImageCells cells(samples), mask_cells(mask_samples);
  cells.start(record, box);
  mask_cells.start(mask, box);
  std::vector<uint16_t> row_levels;
  // Both lines of cells run from left to right.
  auto shown_are_same = [&] {
    const int32_t *edges = cells.edges(), *mask_edges = mask_cells.edges();
    const uint8_t* bits = mask_cells.pixels(0);
    // `cell` is kept from one mask cell to the next, since both lines only advance. With image
    // edges 0, 4, 8, 12 and a painted mask cell from 3 to 9, cells 0 to 2 are compared; a mask
    // cell from 9 on starts at cell 2.
    for (int32_t i = 0, cell = 0; i < mask_cells.count(); ++i) {
      if (bits[i] != mask.polarity) continue;
      while (cell < cells.count() && edges[cell + 1] <= mask_edges[i]) ++cell;
      int32_t end = cell;
      while (end < cells.count() && edges[end] < mask_edges[i + 1]) ++end;
      if (!levels.same(&row_levels[size_t(cell)], size_t(end - cell))) return false;
    }
    return true;
  };
  for (int32_t y = box.y1, last; y <= box.y2; y = last + 1) {
    if (!poll_interrupt()) return Flatness::failed;
    last = cells.seek(y);
    if (cells.count() == 0) continue;
    pixels_to_levels(record.store.planes[channel.plane]->format(), channel,
                     cells.pixels(channel.plane), cells.count(),
                     room_for(row_levels, size_t(cells.count()) + 1));
    for (int32_t end; y <= last; y = end + 1) {
      // One line of image cells may meet several of the mask. If the image's covers 10 to 13 and
      // the mask's end at 11 and 15, the comparisons end at 11 and, cut off, at 13.
      end = std::min(mask_cells.seek(y), last);
      if (mask_cells.count() > 0 && !shown_are_same()) return Flatness::not_flat;
    }
    if (samples.failed() || mask_samples.failed()) return Flatness::failed;
  }
  return Flatness::flat;
}

Flatness samples_flat(const image_dl_record& record, const ExpanderChannel& channel,
                      std::optional<uint16_t>& level) {
  return (record.mask ? shown_samples_flat : all_samples_flat)(record, channel,
                                                               LevelComparison(record, level));
}

}  // namespace

std::optional<uint16_t> image_expander_only_level(const image_dl_record& record,
                                                  const ExpanderChannel& channel) {
  std::optional<uint16_t> level;
  // Flat without a level means that no painted sample was met. The caller gets nothing then, as
  // after a difference or a failure.
  return samples_flat(record, channel, level) == Flatness::flat ? level : std::nullopt;
}

bool stencil_paints(const image_dl_record& record) {
  StoreInUse in_use(&record.store);
  ImageSamples samples;
  ImageCells cells(samples);
  cells.start(record, record.bounds);
  for (int32_t y = record.bounds.y1; y <= record.bounds.y2;) {
    // An interrupt or failed samples leave the question open, so the stencil counts as painting
    // and is not taken for empty.
    if (!poll_interrupt()) return true;
    y = cells.seek(y) + 1;
    if (cells.count() == 0) continue;
    const uint8_t* bits = cells.pixels(0);
    if (samples.failed() ||
        std::find(bits, bits + cells.count(), record.polarity) != bits + cells.count())
      return true;
  }
  return false;
}

Flatness image_colorant_flat(const image_dl_record& record, int32_t colorant, uint16_t level) {
  const ExpanderChannel* channel = image_expander_channel(record.expander, colorant);
  if (!channel) return Flatness::not_flat;
  // Tables that are flat settle it without reading samples. Any other answer does not, because a
  // table may hold levels that no visible sample uses.
  if (image_expander_tables_flat(*channel, level) == Flatness::flat) return Flatness::flat;
  // Being preset, the level is compared from the first sample on. An image of which nothing is
  // visible is therefore flat at whatever level is asked.
  std::optional<uint16_t> wanted = level;
  return samples_flat(record, *channel, wanted);
}

}  // namespace rip
