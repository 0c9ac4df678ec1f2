// Drawing on a canvas, from its item's `draw`. Coordinates lie in the unit square, y upwards.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

enum class FxColour {
  background = 0,
  black = 1,
  red = 2,
  green = 3,
  blue = 4,
  cyan = 5,
  magenta = 6,
  yellow = 7,
  frame = 8,  // black
  light_grey = 9,
  grey = 10,
  dark_grey = 11,
  white = 12,
};

struct FxPen {
  FxColour colour = FxColour::black;
  int width_code = 0;   // 1 is two pixels wide, 2 four
  bool dashed = false;  // only the thinnest pen is
};

void FxCanvasLine(FxControlItem& canvas, double x0, double y0, double x1, double y1,
                  FxPen pen = {});
// (x, y) is the lower left corner.
void FxCanvasFillRect(FxControlItem& canvas, double x, double y, double width, double height,
                      FxColour colour);
void FxCanvasRectangle(FxControlItem& canvas, double x, double y, double width, double height,
                       FxPen pen = {});

}  // namespace rip
