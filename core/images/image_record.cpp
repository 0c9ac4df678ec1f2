// What is asked of a finished image.
#include "core/images/image_record.h"

#include <algorithm>

#include "core/dl/member_collector.h"
#include "core/graphics/paths/edge_builder.h"
#include "core/interp/errors.h"
#include "core/render/images/image_samples.h"

namespace rip {

void image_dl_record_free(image_dl_record* record) {
  if (!record) return;
  image_dl_record_free(record->mask);
  dl_members_free(record->on_page);
  dl_fill_shape_free(record->outline);
  image_store_free(record->store);
  image_expander_free(record->expander);
  mm_free(mm_pool_dl, record, sizeof *record);
}

Flatness image_expander_samples_flat(const image_dl_record& record, const ExpanderChannel& channel,
                                     uint16_t level) {
  constexpr int32_t kAtOnce = 4096;
  uint16_t levels[kAtOnce];
  ImageSamples samples;
  StoreInUse in_use(&record.store);
  for (int32_t row = 0; row < record.window.rows; ++row) {
    if (!poll_interrupt()) return Flatness::failed;
    for (int32_t column = 0; column < record.window.columns; column += kAtOnce) {
      int32_t count = std::min(kAtOnce, record.window.columns - column);
      samples.expand(record.store, channel, column, row, count, levels);
      if (samples.failed()) return Flatness::failed;
      if (std::count(levels, levels + count, level) < count) return Flatness::not_flat;
    }
  }
  return Flatness::flat;
}

std::optional<uint16_t> image_expander_only_level(const image_dl_record& record,
                                                  const ExpanderChannel& channel) {
  if (record.window.empty()) return std::nullopt;
  uint16_t level;
  {
    ImageSamples samples;
    StoreInUse in_use(&record.store);
    samples.expand(record.store, channel, 0, 0, 1, &level);
  }
  if (image_expander_samples_flat(record, channel, level) != Flatness::flat) return std::nullopt;
  return level;
}

Flatness image_colorant_flat(const image_dl_record& record, int32_t colorant, uint16_t level) {
  const ExpanderChannel* channel = image_expander_channel(record.expander, colorant);
  if (!channel) return Flatness::not_flat;
  if (image_expander_tables_flat(*channel, level) == Flatness::flat) return Flatness::flat;
  return image_expander_samples_flat(record, *channel, level);
}

}  // namespace rip
