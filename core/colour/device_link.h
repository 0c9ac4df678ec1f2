// The end of a colour chain: values of colorants become tint levels, and those a display-list
// colour.
#pragma once

#include "core/colour/colorant_link.h"
#include "core/colour/tones/tone_table.h"

namespace rip {

struct gstate_record;

class device_link {
 public:
  // Null with an error pending.
  static std::unique_ptr<device_link> create(const gstate_record& gstate,
                                             const DeviceLinkRequest& request);

  // Replaces the values of a colour that was set as device black by those of black ink.
  void keep_black(float* values) const;
  // Leaves the colour in current_dl_color. That of a shading has all its colorants and lists the
  // overprinted ones as dropped, so that colours can be blended first.
  [[nodiscard]] bool make_color(const float* values, const overprinting& overprint);
  // A level for each of `colorants`, colour after colour.
  [[nodiscard]] bool convert_block(const float* values, uint16_t* levels, int count, bool as_fills);

  // Its colorants take only what is painted in them, and that is no mark on the page.
  bool paints_background() const { return background_; }
  SpaceKind kind() const { return kind_; }
  const colorant_link& inks() const { return inks_; }
  std::span<const int32_t> colorants() const { return inks_.colorants(); }

  static void* operator new(size_t size) noexcept { return mm_sac_alloc(mm_pool_color, size); }
  static void operator delete(void* block, size_t size) { mm_sac_free(mm_pool_color, block, size); }

 private:
  explicit device_link(const DeviceLinkRequest& request)
      : kind_(request.kind), use_(request.use), tracks_black_(request.tracks_black) {}

  SpaceKind kind_;
  ColorUse use_;
  bool tracks_black_;
  bool background_ = false;
  colorant_link inks_;
  PoolArray<tone_table> tones_;  // of the outputs
};

}  // namespace rip
