// A scrolling view of pixels that its owner supplies, each on one pixel of the screen at any scale
// factor. Scroll bars, wheel and arrow keys are the view's own; the item's `on_change` hears of
// what they did and of a new size, its `on_pointer` of the mouse.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

// What the item's `paint` is to fill. The area lies within the extent.
struct FxPixels {
  uint32_t* row(int y) const { return data + ptrdiff_t(y) * stride; }  // from the area's top

  FxRect area;
  uint32_t* data;  // 0x00RRGGBB
  int stride;      // in pixels
};

class FxPixelView {
 public:
  virtual void set_extent(int width, int height) = 0;
  // Which pixel is in the top left corner, and how many the window has room for.
  virtual FxRect visible() const = 0;
  virtual void scroll_to(int x, int y) = 0;  // as far as the extent allows
  virtual void redraw() = 0;                 // the owner's pixels have changed
  // A picture whose middle is the pointer's place; empty for the arrow.
  virtual void set_cursor(std::string_view picture) = 0;
  // Two lines that invert what is under them, from the view's corner.
  virtual void show_crosshair(int x, int y) = 0;
  virtual void hide_crosshair() = 0;

 protected:
  ~FxPixelView() = default;
};

// Null while the dialog is not open.
FxPixelView* FxViewOf(const FxControlItem& view);

}  // namespace rip
