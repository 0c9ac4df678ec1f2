// How the stored samples of an image become tint levels, colorant by colorant.
#pragma once

#include <span>

#include "core/images/image_store.h"

namespace rip {

// In transparent line work: what lies below stays.
constexpr uint16_t kUnpaintedLevel = 0xffff;

struct ExpanderChannel {
  int32_t colorant;  // kColorantAll: every one that no other channel has
  int32_t plane;     // of the store
  int32_t sample;    // of the plane's pixels
  int32_t entries;
  uint16_t* table;  // by sample; null where the store holds levels

  uint16_t level(uint16_t stored) const { return table ? table[stored] : stored; }
};

// Lies in the page's pool.
struct image_expander {
  ExpanderChannel* channels = nullptr;  // by ascending colorant
  int32_t count = 0;
  bool transparent = false;  // levels may be kUnpaintedLevel

  std::span<ExpanderChannel> all() const { return {channels, size_t(count)}; }
};

// Channels for these colorants, each with a table of `entries` levels unless that is 0. False after
// VMerror.
[[nodiscard]] bool image_expander_create(std::span<const int32_t> colorants, int32_t entries,
                                         image_expander& expander);
void image_expander_free(image_expander& expander);

// Null when the image has no levels for the colorant.
const ExpanderChannel* image_expander_channel(const image_expander& expander, int32_t colorant);

// Beside image_store_merge. False after VMerror.
[[nodiscard]] bool image_expander_merge_planes(image_expander& from, image_expander& into);
// One more channel, which has level 0 whatever the samples in the store are. False after VMerror.
[[nodiscard]] bool image_expander_add_blank(const image_store& store, int32_t colorant,
                                            image_expander& expander);

enum class Flatness { failed = 0, flat = 1, not_flat = 2, unknown = 3 };
// Whether every sample that there could be gives the level.
Flatness image_expander_tables_flat(const ExpanderChannel& channel, uint16_t level);

}  // namespace rip
