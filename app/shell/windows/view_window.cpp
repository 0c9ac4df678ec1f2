// Painting a view, and the hand and the crosshair.
#include "app/shell/windows/view_window.h"

#include <algorithm>
#include <utility>

#include "app/shell/preferences.h"

namespace rip {
namespace {

// Joins a scrollable pixel view to the drawing of a page set. The constructor hooks up the paint,
// pointer and change callbacks. Dragging, jumping and centring all go through scroll_to, which
// then hands the visible rectangle to the picture and updates the crosshair. A failed drawing is
// only noted while painting, and take_failure lets a caller collect it later.
constexpr uint32_t kWhite = 0xFFFFFF;
constexpr FxRect kFullPlace = {40, 60, 800, 640}, kReducedPlace = {850, 60, 500, 660};

// The window's side stands for all that can be scrolled.
int scaled(int value, int from, int to) {
  // The product is formed in 64 bits because it can exceed an int, and `from` is raised to 1 so
  // that a page no larger than the window doesn't divide by zero. With a page 5000 wide in a
  // window of 800, x = 2100 gives 2100 * 799 / 4200 = 399.
  return int(int64_t{value} * std::max(to, 1) / std::max(from, 1));
}

}  // namespace

ViewWindow::ViewWindow(std::unique_ptr<RoamPageSet> pages, bool is_reduced)
    : ShellWindow("view", is_reduced ? kReducedPlace : kFullPlace,
                  is_reduced ? "Reduced Roam" : "Roam"),
      pages_(std::move(pages)),
      picture_(*pages_),
      width_(pages_->header().image_width),
      height_(pages_->header().image_height),
      is_reduced_(is_reduced) {
  FxControlItem& item = (*this)["view"];
  item.paint = [this](const FxPixels& pixels) { paint(pixels); };
  item.on_pointer = [this](const FxPointer& pointer) { follow_pointer(pointer); };
  item.on_change = [this](const FxControlEvent&) { follow_scrolling(); };
}

void ViewWindow::open(const std::string& title) {
  FxDialogSetTitle(*this, title);
  FxDialogOpenModeless(*this);
  view().set_extent(width_, height_);
  view().set_cursor("ROAMHAND");
  show(true);
}

void ViewWindow::paint(const FxPixels& pixels) {
  // Once broken_ is set, the || keeps RoamDraw from being called again.
  broken_ = broken_ || !picture_.RoamDraw(pixels);
  if (!broken_) return;
  for (int y = 0; y < pixels.area.height; ++y)
    std::fill_n(pixels.row(y), pixels.area.width, kWhite);
}

bool ViewWindow::take_failure() {
  // reported_ is set only if broken_ already is, so asking early doesn't use up the one report.
  if (!broken_ || std::exchange(reported_, true)) return false;
  view().redraw();
  return true;
}

void ViewWindow::show_separations(const std::vector<bool>& visible) {
  picture_.RoamSetVisibleSeparations(visible);
  if (window) view().redraw();
}

void ViewWindow::follow_scrolling() {
  const FxRect seen = view().visible();
  picture_.RoamSetViewRect(seen);
  if (!shift_ || is_reduced_) return view().hide_crosshair();
  view().show_crosshair(scaled(seen.x, width_ - seen.width, seen.width - 1),
                        scaled(seen.y, height_ - seen.height, seen.height - 1));
}

void ViewWindow::scroll_to(int x, int y) {
  view().scroll_to(x, y);
  follow_scrolling();
}

void ViewWindow::centre_on(double x, double y) {
  const FxRect seen = view().visible();
  scroll_to(int(x * width_) - seen.width / 2, int(y * height_) - seen.height / 2);
}

void ViewWindow::jump(const FxPointer& pointer) {
  const FxRect seen = view().visible();
  if (is_reduced_) {
    return on_point(double(seen.x + pointer.x) / width_, double(seen.y + pointer.y) / height_);
  }
  scroll_to(scaled(pointer.x, seen.width - 1, width_ - seen.width),
            scaled(pointer.y, seen.height - 1, height_ - seen.height));
}

void ViewWindow::follow_pointer(const FxPointer& pointer) {
  // Acts only when Shift changes, as exchange returns the state before this event.
  if (std::exchange(shift_, pointer.shift) != pointer.shift) {
    view().set_cursor(shift_ ? "ROAMXHRS" : "ROAMHAND");
    follow_scrolling();
  }
  if (pointer.action == FxPointer::kShift) return;
  if (pointer.action == FxPointer::kPress) {
    // A press with Shift jumps and starts no drag.
    if (shift_) return jump(pointer);
    dragged_from_ = pointer;
  }
  if (!dragged_from_) return;
  // The clamped preference gives 1, 2 or 4 page pixels for each pixel the hand moves.
  const int speed = 1 << std::clamp(ui_preferences.roam_hand_speed, 0, 2);
  const FxRect seen = view().visible();
  scroll_to(seen.x + speed * (dragged_from_->x - pointer.x),
            seen.y + speed * (dragged_from_->y - pointer.y));
  dragged_from_ = pointer;
  // The drag ends after its last movement has been applied.
  if (pointer.action == FxPointer::kRelease) dragged_from_.reset();
}

}  // namespace rip
