// A canvas keeps the shapes, not their pixels, so it is sharp at every size.
#include "framework/gui/canvas.h"

#include <cmath>

namespace rip {
namespace {

constexpr uint32_t kColours[] = {0,        0x000000, 0xFF0000, 0x00FF00, 0x0000FF,
                                 0x00FFFF, 0xFF00FF, 0xFFFF00, 0x000000, 0xC0C0C0,
                                 0x808080, 0x404040, 0xFFFFFF};

void add(FxControlItem& canvas, FxShape::Form form, double x0, double y0, double x1, double y1,
         FxPen pen) {
  // A graph of wild readings must not hand the toolkit what no integer holds.
  for (const double coordinate : {x0, y0, x1, y1}) {
    if (!(std::fabs(coordinate) < 1000)) return;
  }
  std::optional<uint32_t> rgb;
  const auto index = size_t(pen.colour);
  if (pen.colour != FxColour::background) rgb = index < std::size(kColours) ? kColours[index] : 0;
  const int width = pen.width_code == 1 ? 2 : pen.width_code == 2 ? 4 : 1;
  canvas.shown.shapes.push_back({form, x0, y0, x1, y1, rgb, width, pen.dashed && width == 1});
}

}  // namespace

void FxCanvasLine(FxControlItem& canvas, double x0, double y0, double x1, double y1, FxPen pen) {
  add(canvas, FxShape::kLine, x0, y0, x1, y1, pen);
}

void FxCanvasFillRect(FxControlItem& canvas, double x, double y, double width, double height,
                      FxColour colour) {
  add(canvas, FxShape::kFill, x, y, x + width, y + height, {colour});
}

void FxCanvasRectangle(FxControlItem& canvas, double x, double y, double width, double height,
                       FxPen pen) {
  add(canvas, FxShape::kFrame, x, y, x + width, y + height, pen);
}

}  // namespace rip
