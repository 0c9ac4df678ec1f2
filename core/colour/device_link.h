// The end of a colour chain: values of colorants become tint levels, and those a display-list
// colour.
#pragma once

#include <span>

#include "core/colour/color_link.h"
#include "core/colour/tone_table.h"

namespace rip {

struct gstate_record;

struct DeviceLinkRequest {
  SpaceKind kind;                      // in which the values come
  std::span<const int32_t> colorants;  // one for each value
  // What the colour was set as, leaving out spaces that name their colorants. Which colorants
  // overprint depends on it.
  SpaceKind source;
};

class device_link {
 public:
  // Null with an error pending.
  static std::unique_ptr<device_link> create(const gstate_record& gstate,
                                             const DeviceLinkRequest& request);

  // Leaves the colour in current_dl_color. With `overprint_mode` process inks that the colour lacks
  // overprint, too.
  [[nodiscard]] bool make_color(const float* values, color_marks marks, bool overprint_mode);
  // A level for each of `colorants`, colour after colour.
  [[nodiscard]] bool convert_block(const float* values, uint16_t* levels, int count);

  // In ascending order, each once.
  std::span<const int32_t> colorants() const { return {colorants_.get(), size_t(outputs_)}; }

  static void* operator new(size_t size) noexcept { return mm_sac_alloc(mm_pool_color, size); }
  static void operator delete(void* block, size_t size) { mm_sac_free(mm_pool_color, block, size); }

 private:
  device_link(SpaceKind kind, SpaceKind source, int inputs)
      : kind_(kind), source_(source), inputs_(inputs) {}

  [[nodiscard]] bool set_colorants(std::span<const int32_t> colorants);
  bool overprinted(const float* values, color_marks marks, bool mode, bool* kept) const;

  SpaceKind kind_, source_;
  int inputs_;
  int outputs_ = 0;
  int black_ = -1;                // the value of the black ink
  PoolArray<int32_t> colorants_;  // of the outputs
  PoolArray<int32_t> order_;      // the value that each output takes
  PoolArray<tone_table> tones_;   // of the outputs
};

}  // namespace rip
