// A window that shows a page set pixel for pixel, and is moved over it with the mouse.
#pragma once

#include "app/shell/views/page_picture.h"
#include "app/shell/windows/shell_window.h"

namespace rip {

class ViewWindow : public ShellWindow {
 public:
  ViewWindow(std::unique_ptr<RoamPageSet> pages, bool is_reduced);
  void open(const std::string& title);

  RoamPageSet& pages() { return *pages_; }
  void show_separations(const std::vector<bool>& visible);
  // In shares of the page's width and height.
  void centre_on(double x, double y);
  // True once, after a drawing has failed. The window stays white from then on.
  bool take_failure();

  // Of a reduced view: the operator has pointed at a place, with Shift.
  std::function<void(double x, double y)> on_point;

 private:
  FxPixelView& view() { return *FxViewOf((*this)["view"]); }
  void paint(const FxPixels& pixels);
  void follow_pointer(const FxPointer& pointer);
  void jump(const FxPointer& pointer);
  void scroll_to(int x, int y);
  void follow_scrolling();

  std::unique_ptr<RoamPageSet> pages_;
  RoamContext picture_;
  const int width_, height_;  // of the page
  const bool is_reduced_;
  bool broken_ = false, reported_ = false, shift_ = false;
  std::optional<FxPointer> dragged_from_;
};

}  // namespace rip
