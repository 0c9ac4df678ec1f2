// Everything that a shading paints goes onto the page as one object, or not at all.
#pragma once

#include <optional>

#include "core/dl/member_collector.h"
#include "core/dl/shading/shading_params.h"
#include "core/graphics/paths/path.h"

namespace rip {

// Collects for as long as it lives. Pending forms have been committed.
class ShadingGroup {
 public:
  explicit ShadingGroup(shading_params& params) : params_(params) { collector_.emplace(); }
  ~ShadingGroup();

  // Right after the device has been prepared, with something to paint: completes the parameters.
  [[nodiscard]] bool begin();
  // Hands the members to the device, if there are any.
  [[nodiscard]] bool end();

 private:
  bool find_channels();
  bool apply_overprint(dl_object& member) const;

  shading_params& params_;
  DisplayListUse page_;
  std::optional<MemberCollector> collector_;
};

// No raster shows differences of less than a level. Answers the colorants as well; the device has
// been prepared.
[[nodiscard]] bool shading_limit_smoothness(shading_params& params,
                                            std::span<const int32_t>& colorants);

// Makes the next object one of the shading: procedures may have painted since the last one.
void shading_use_device(const shading_params& params, const dl_color_cursor& color);

// The path is in device space, and `t` gives the colour.
[[nodiscard]] bool shading_fill_path(const shading_params& params, path_record& path, double t);

// The colorants that every colour so far overprints are those that the shading leaves alone. At the
// end this is done by itself.
[[nodiscard]] bool shading_settle_overprint(shading_params& params);

}  // namespace rip
