// A view of the owner's pixels. It counts in the screen's own pixels throughout, and keeps what it
// shows, so that a step of scrolling asks only for the strip that comes into sight.
#include <QAbstractScrollArea>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <cmath>
#include <cstring>

#include "framework/gui/qt/control.h"

namespace rip {
namespace {

constexpr int kLineStep = 8;
constexpr int kCrosshairWidth = 4;
constexpr QRgb kOpaque = 0xFF000000, kBeyondExtent = 0xFF7F7F7F;

// Counts in pixels of four bytes, as in Format_RGB32. The point must lie within the image.
uint32_t* pixel_at(QImage& image, QPoint point) {
  return reinterpret_cast<uint32_t*>(image.scanLine(point.y())) + point.x();
}

// Scrolling, resizing and the owner's calls only schedule a repaint. paintEvent() then compares
// what is in sight with kept_, moves over what both share and has item_.paint fill in the rest.
class PixelView : public QAbstractScrollArea, public Control, public FxPixelView {
 public:
  explicit PixelView(const FxControlItem& item) : Control(item) {
    setFrameShape(NoFrame);
    // With bars that came and went, a new extent could change the size of the viewport, from which
    // the ranges are worked out.
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    // The image covers the whole viewport, so Qt need not clear it first.
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
  }

  void set_extent(int width, int height) override {
    extent_ = {0, 0, width, height};
    set_ranges();
    redraw();
  }
  FxRect visible() const override {
    const QRect rect = in_sight();
    return {rect.x(), rect.y(), rect.width(), rect.height()};
  }
  void scroll_to(int x, int y) override {
    // The bars call scrollContentsBy() from within setValue(), so the flag keeps the owner from
    // being told of its own move.
    is_owners_move_ = true;
    horizontalScrollBar()->setValue(x);
    verticalScrollBar()->setValue(y);
    is_owners_move_ = false;
  }
  void redraw() override {
    // With nothing kept, the next paint asks for all that is in sight, even if the position is the
    // same.
    kept_ = {};
    viewport()->update();
  }
  void set_cursor(std::string_view picture) override {
    if (picture_size(picture).isEmpty()) return viewport()->unsetCursor();
    QPixmap pixmap = picture_icon(picture).pixmap(picture_size(picture), devicePixelRatioF());
    // X11 takes the middle of a scaled picture in the wrong unit.
    if (QGuiApplication::platformName() == "xcb") pixmap.setDevicePixelRatio(1);
    viewport()->setCursor(QCursor(pixmap));
  }
  void show_crosshair(int x, int y) override {
    // Counted from the corner of what is in sight, not of the extent. It is drawn over the image
    // and never into it, so moving it asks the owner for nothing.
    crosshair_ = QPoint(x, y);
    viewport()->update();
  }
  void hide_crosshair() override {
    crosshair_.reset();
    viewport()->update();
  }

  QSize sizeHint() const override {
    return {width_of(*this, item_.width ? item_.width : 80),
            height_of(*this, item_.lines ? item_.lines : 30)};
  }

 private:
  QSizeF room() const { return QSizeF(viewport()->size()) * devicePixelRatioF(); }
  // Rounded up, so that a pixel partly in sight is painted too. A viewport 101 wide at a scale of
  // 1.25 has room for 126.25 pixels: 127 are painted, but set_ranges() counts 126.
  QRect in_sight() const {
    const QSizeF size = room();
    return {horizontalScrollBar()->value(), verticalScrollBar()->value(),
            int(std::ceil(size.width())), int(std::ceil(size.height()))};
  }

  void set_ranges() {
    const auto set = [](QScrollBar& bar, int extent, int side) {
      // For an extent of 1000 and a side of 126 the bar goes to 874. An extent smaller than the
      // side leaves only 0.
      bar.setRange(0, std::max(extent - side, 0));
      bar.setSingleStep(kLineStep);
      bar.setPageStep(std::max(side / 2, 1));
    };
    // Rounded down: a scroll bar may cover the last pixel that is partly in sight.
    set(*horizontalScrollBar(), extent_.width(), int(room().width()));
    set(*verticalScrollBar(), extent_.height(), int(room().height()));
  }

  // The origin is the point of the extent at the image's top left corner. The last member is the
  // distance between rows in pixels, not bytes.
  void ask_owner(const QRect& area, QPoint origin) {
    const FxPixels pixels = {{area.x(), area.y(), area.width(), area.height()},
                             pixel_at(image_, area.topLeft() - origin),
                             int(image_.bytesPerLine() / 4)};
    if (item_.paint) item_.paint(pixels);
    // The owner need not set the top byte: 0x00123456 becomes 0xFF123456, as Format_RGB32 expects.
    for (int y = 0; y < area.height(); y++) {
      for (uint32_t& pixel : std::span(pixels.row(y), size_t(area.width()))) pixel |= kOpaque;
    }
  }

  void bring_up_to_date(const QRect& wanted) {
    // The old picture becomes the source and the other buffer the target, so copying can't
    // overwrite rows still to be read.
    std::swap(image_, spare_);
    if (image_.size() != wanted.size()) image_ = QImage(wanted.size(), QImage::Format_RGB32);
    // Must come before the copying and painting, which then cover the part within the extent.
    if (!extent_.contains(wanted)) image_.fill(kBeyondExtent);
    // If a sight of 100 by 50 goes from row 0 to row 8, rows 8 to 49 are copied to the top of the
    // image and the owner is asked for rows 50 to 57. With nothing kept, the loop doesn't run.
    const QRect common = kept_ & wanted;
    for (QPoint start = common.topLeft(); start.y() <= common.bottom(); start.ry()++) {
      std::memcpy(pixel_at(image_, start - wanted.topLeft()),
                  pixel_at(spare_, start - kept_.topLeft()), size_t(common.width()) * 4);
    }
    // A slanting move leaves an L-shaped rest, which the region hands out as separate rectangles.
    for (const QRect& area : QRegion(wanted & extent_) - common) ask_owner(area, wanted.topLeft());
    kept_ = wanted;
  }

  void paintEvent(QPaintEvent*) override {
    const QRect wanted = in_sight();
    if (wanted.isEmpty()) return;
    if (wanted != kept_) bring_up_to_date(wanted);
    QPainter painter(viewport());
    // Undoes Qt's scaling, so that one pixel of the image is one of the screen.
    painter.scale(1 / devicePixelRatioF(), 1 / devicePixelRatioF());
    painter.drawImage(0, 0, image_);
    if (!crosshair_) return;
    const QPoint corner = *crosshair_ - QPoint(kCrosshairWidth / 2, kCrosshairWidth / 2);
    // Difference with white inverts what lies below, 0x20 to 0xDF. Where the two bars cross, it is
    // inverted twice and shows as it was.
    painter.setCompositionMode(QPainter::CompositionMode_Difference);
    painter.fillRect(corner.x(), 0, kCrosshairWidth, wanted.height(), Qt::white);
    painter.fillRect(0, corner.y(), wanted.width(), kCrosshairWidth, Qt::white);
  }

  void scrollContentsBy(int, int) override {
    viewport()->update();
    if (!is_owners_move_) send({});
  }

  void resizeEvent(QResizeEvent*) override {
    // New ranges may pull the position back, so they are set before the owner is told.
    set_ranges();
    send({});
  }

  // A notch is 120 pixels. Three line steps would get nowhere on a plate.
  void wheelEvent(QWheelEvent* event) override {
    QPoint delta = event->angleDelta();
    if (event->modifiers() & Qt::ShiftModifier) delta = delta.transposed();
    horizontalScrollBar()->setValue(horizontalScrollBar()->value() - delta.x());
    verticalScrollBar()->setValue(verticalScrollBar()->value() - delta.y());
  }

  void send_pointer(FxPointer::Action action, const QMouseEvent& event) {
    // Rounded down rather than towards zero: a drag may leave the view, and -0.5 must give -1, not
    // 0.
    const QPointF point = event.position() * devicePixelRatioF();
    const bool shift = event.modifiers() & Qt::ShiftModifier;
    send({.kind = FxEvent::pointer,
          .pointer = {action, int(std::floor(point.x())), int(std::floor(point.y())), shift}});
  }
  void send_shift(bool down) {
    send({.kind = FxEvent::pointer, .pointer = {.action = FxPointer::kShift, .shift = down}});
  }

  void mousePressEvent(QMouseEvent* event) override {
    if (event->button() == Qt::LeftButton) send_pointer(FxPointer::kPress, *event);
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    // A move has no button of its own, so the buttons held are looked at.
    if (event->buttons() & Qt::LeftButton) send_pointer(FxPointer::kMove, *event);
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (event->button() == Qt::LeftButton) send_pointer(FxPointer::kRelease, *event);
  }
  void keyPressEvent(QKeyEvent* event) override {
    if (event->key() == Qt::Key_Shift) return send_shift(true);
    QAbstractScrollArea::keyPressEvent(event);
  }
  void keyReleaseEvent(QKeyEvent* event) override {
    if (event->key() == Qt::Key_Shift) send_shift(false);
  }
  // Once the focus is gone, the release of Shift would go elsewhere, so it is reported as up here.
  void focusOutEvent(QFocusEvent*) override { send_shift(false); }

  QRect extent_;
  // The picture shown and the one before it, which change places at each update.
  QImage image_, spare_;
  QRect kept_;  // which of the owner's pixels the image holds
  std::optional<QPoint> crosshair_;
  bool is_owners_move_ = false;
};

}  // namespace

QWidget* make_pixel_view(const FxControlItem& item) {
  return new PixelView(item);
}

}  // namespace rip
