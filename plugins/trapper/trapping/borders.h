// Who borders on whom on the finished page, and where. One pass over its pixels tells that,
// whatever lies hidden below them and however many outlines come close to each other. Pages with so
// many outlines that comparing them in pairs would take longer are trapped by it.
#pragma once

#include "plugins/trapper/primitives/prim_path.h"
#include "plugins/trapper/trapping/decision.h"

namespace rip::plugin::trapper {

// A trap, and the edges that it runs along.
struct VeBorder {
  enum Place { beside, on_twin, behind };

  VePrim *spreader, *receiver;  // others of the spreader's colour may share the trap
  // The receiver may lie beyond something thinner than a trap. A twin has that one's colour.
  Place place;
  PathRef edge;  // with round ends where the trap must meet others
};

class VeBorders {
 public:
  explicit VeBorders(VeVp& viewport);

  // Calls `each(border)` for the traps that are painted directly above the primitive, but for those
  // of images.
  template <typename Each>
  void for_each_painted_with(const VePrim& prim, Each each) const {
    for (auto at = borders_.lower_bound({.painted_with = prim.z_order});
         at != borders_.end() && at->first.painted_with == prim.z_order; ++at) {
      each(at->second);
    }
  }

  // Of one that shows in a flat colour beside it.
  PathRef edge_of_image(const VePrim& image, const VePrim& flat) const {
    const auto found = image_edges_.find(std::pair(image.z_order, flat.z_order));
    return found != image_edges_.end() ? found->second : GPS_new_path();
  }

 private:
  friend class VeBorderWalk;

  // What makes two of them one stroke.
  struct Key {
    int32_t painted_with;
    int32_t receiver = -1;
    VeBorder::Place place = VeBorder::beside;
    TrapColour colour = 0;  // of the spreader
    double line_width = 0;

    auto operator<=>(const Key&) const = default;
  };

  Map<Key, VeBorder> borders_;
  Map<std::pair<int32_t, int32_t>, PathRef> image_edges_;
};

// Null for a page that has few outlines in one place.
const VeBorders* veBorders(VeVp& viewport);

}  // namespace rip::plugin::trapper
