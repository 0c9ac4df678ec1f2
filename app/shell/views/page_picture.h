// The separations of a page set, overlaid in their colours, as pixels of 0x00RRGGBB.
#pragma once

#include <array>
#include <map>

#include "app/shell/views/page_set.h"
#include "framework/gui/pixel_view.h"

namespace rip {

class RoamContext {
 public:
  explicit RoamContext(RoamPageSet& pages);  // which are open

  // One for each colorant.
  void RoamSetVisibleSeparations(const std::vector<bool>& visible);
  // What lies far outside it is forgotten.
  void RoamSetViewRect(FxRect view);
  // The area lies within the page. False when a band can't be read.
  [[nodiscard]] bool RoamDraw(const FxPixels& to);

 private:
  static constexpr int kTileWidth = 256, kTileHeight = 64;
  using Tile = std::vector<uint32_t>;
  using Cell = std::pair<int, int>;  // row and column

  // The pixel of each sample; for one bit, the four pixels of each four bits.
  using Ramp = std::array<uint32_t, 256>;

  struct Layer {
    const RoamPageSet::Colorant& colorant;
    Ramp ramp;
    bool is_light, visible = true;
  };

  bool render_row(int row, int first_column, int last_column);
  bool overlay_layer(const Layer& layer, int row, std::map<Cell, Tile>& tiles);
  void overlay(const RoamPageSet::Lines& from, int lines, const Ramp& ramp, int column,
               uint32_t* to) const;

  RoamPageSet& pages_;
  std::vector<Layer> layers_;
  std::map<Cell, Tile> tiles_;
};

}  // namespace rip
