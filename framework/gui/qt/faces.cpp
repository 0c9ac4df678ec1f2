// The controls that are looked at or pressed: buttons, check boxes, labels, pictures and canvases.
#include <QCheckBox>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QShortcutEvent>
#include <QStyleOptionFocusRect>
#include <QStylePainter>
#include <QTextLayout>
#include <QToolButton>

#include "framework/gui/qt/control.h"

namespace rip {
namespace {

// Turns item descriptions into widgets and keeps the two in step. The make_ functions at the end
// choose a class by the item's kind, picture or handler, and each class joins a Qt widget to
// Control. A change on the owner's side arrives in apply, which reads item_ again. A click goes
// the other way: Pressed first has half-typed text committed and then sends its event. Labels and
// buttons are painted by Qt, while pictures and canvases paint themselves.
template <typename Button>
class Pressed : public Button, public Control {
 public:
  Pressed(const FxControlItem& item, FxEvent kind) : Control(item) {
    // A click doesn't have to move the focus, so text still being typed elsewhere is committed
    // here, before the owner hears of the press. For the item named "cancel" that commit is a
    // quiet one.
    QObject::connect(this, &QAbstractButton::clicked, this, [this, kind](bool checked) {
      commit_typing(*this, item_.name == "cancel");
      send({.kind = kind, .value = checked});
    });
  }

  // Gives up a press that is under way. With the button no longer down, Qt makes no click of the
  // release, and dropped_ keeps it from going down again.
  void drop_press() override {
    dropped_ = this->isDown();
    this->setDown(false);
  }

 protected:
  bool hitButton(const QPoint& point) const override {
    // Qt asks this at each mouse move while the mouse button is held, and would press a dropped
    // button again if the answer were yes.
    return !dropped_ && Button::hitButton(point);
  }

  bool event(QEvent* event) override {
    const QEvent::Type type = event->type();
    // Must come before the base class sees the event, whose press handler asks hitButton. The
    // second press of a quick pair arrives as a double click, so both types count.
    if (type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick) dropped_ = false;
    // When several widgets share a mnemonic, Qt's own handling merely moves the focus to the next
    // of them, and that is left as it is.
    if (type != QEvent::Shortcut || static_cast<QShortcutEvent*>(event)->isAmbiguous()) {
      return Button::event(event);
    }
    // Qt would click a moment later, behind the keys that follow the mnemonic.
    if (this->focusPolicy() & Qt::ClickFocus) this->setFocus(Qt::ShortcutFocusReason);
    this->click();
    return true;
  }

 private:
  // True from a dropped press until the next press of the mouse.
  bool dropped_ = false;
};

class CheckBox : public Pressed<QCheckBox> {
 public:
  explicit CheckBox(const FxControlItem& item) : Pressed(item, FxEvent::changed) {}

  void apply(uint32_t changes) override {
    if (changes & kFxLabelChanged) setText(translated(item_.label));
    if (changes & kFxEnablingChanged) setEnabled(!item_.has(kFxReadOnly));
    // setChecked doesn't emit clicked, so showing the owner's value isn't sent back as a change.
    if (changes & kFxValueChanged) setChecked(item_.shown.number != 0);
  }
};

template <typename Widget>
class Button : public Pressed<Widget> {
 public:
  explicit Button(const FxControlItem& item) : Pressed<Widget>(item, FxEvent::activated) {
    // Taking the focus would commit the field, with a complaint that nobody wants any more.
    if (item.name == "cancel") this->setFocusPolicy(Qt::TabFocus);
    if (item.image.empty()) return;
    this->setIcon(picture_icon(item.image));
    // A button with nothing but a picture shows it in its natural size; beside a text the style's
    // icon size stays.
    if (item.label.empty()) this->setIconSize(picture_size(item.image));
  }

  void apply(uint32_t) override {
    const FxControlItem& item = this->item_;
    const QString value = to_qt(item.shown.text);
    if (item.field.get) this->setAccessibleName(value);
    // A value may contain "&", which Qt would take for a mnemonic: "A&B" is set as "A&&B" and seen
    // as "A&B". A label keeps its single "&", since there the mnemonic is meant. The accessible
    // name gets the value undoubled.
    this->setText(item.field.get ? QString(value).replace("&", "&&") : translated(item.label));
  }
};

// Broken at blanks where there are any, and within a long path where there are none.
QString wrapped(const QString& text, const QFont& font, int width) {
  QTextOption option;
  option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
  QStringList lines;
  for (const QString& paragraph : text.split('\n')) {
    QTextLayout layout(paragraph, font);
    layout.setTextOption(option);
    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
      // The line's length is known only once it has a width, and the next createLine goes on where
      // this one ended.
      line.setLineWidth(width);
      lines << paragraph.mid(line.textStart(), line.textLength());
    }
    layout.endLayout();
  }
  return lines.join('\n');
}

// Shows either a fixed text or a value, in one of three ways: broken into lines, shortened to the
// width at hand, or as it is. whole_ keeps the full text, because text() may hold a shortened one.
class Label : public QLabel, public Control {
 public:
  explicit Label(const FxControlItem& item) : Control(item) {
    // Otherwise Qt would guess, and a value that looks like markup would be shown as rich text.
    setTextFormat(Qt::PlainText);
    if (item.has(kFxCentred)) setAlignment(Qt::AlignCenter);
    if (!item.has(kFxHeading)) return;
    QFont bold = font();
    bold.setBold(true);
    setFont(bold);
  }

  void apply(uint32_t) override {
    whole_ = item_.field.get ? to_qt(item_.shown.text) : translated(item_.label);
    setAccessibleName(whole_);
    show_text();
  }

  QSize sizeHint() const override {
    const QSize size = QLabel::sizeHint();
    // The hint of a shortening label must not depend on its text, or the shortened text would set
    // the width that it is shortened to.
    return shortens() ? QSize(width_of(*this, item_.width ? item_.width : 10), size.height())
                      : size;
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

 private:
  // A value that was given its room stays in it, so that a long name does not widen the window.
  bool shortens() const {
    return item_.field.get && !item_.has(kFxWraps) && (item_.width || item_.has(kFxStretch));
  }

  void show_text() {
    if (item_.has(kFxWraps)) {
      return setText(wrapped(whole_, font(), width_of(*this, item_.width ? item_.width : 50)));
    }
    setText(shortens() ? fitted(whole_, item_.fit(), width(), fontMetrics()) : whole_);
    // A shortened text has the whole one as its tip; once it fits again, the item's own tip comes
    // back.
    set_tip(*this, text() == whole_ ? translated(item_.tip) : whole_);
  }

  void resizeEvent(QResizeEvent*) override {
    if (shortens()) show_text();
  }

  QString whole_;
};

// Base is Passive for a picture that is just looked at, or Pressed<QAbstractButton> for one that
// can be clicked. QAbstractButton paints nothing itself, so paintEvent serves both.
template <typename Base>
class Picture : public Base {
 public:
  using Base::Base;

  void apply(uint32_t) override {
    const std::string& name = this->item_.field.get ? this->item_.shown.text : this->item_.image;
    if (name == name_) return;
    name_ = name;
    icon_ = picture_icon(name);
    // It never shrinks, so that nothing jumps while pictures take turns.
    natural_ = natural_.expandedTo(picture_size(name));
    this->updateGeometry();
    this->update();
  }

  QSize sizeHint() const override {
    const int width = width_of(*this, this->item_.width);
    const int height = height_of(*this, this->item_.lines);
    if (width && height) return {width, height};
    if (!width && !height) return natural_;
    // One of the two is 0 here, so the sum is the side that was given, and an empty picture holds
    // a square. Scaling an empty size would return the bounds below, 100 times too long on one
    // side.
    if (natural_.isEmpty()) return {width + height, width + height};
    // The side that wasn't given gets a bound too large to matter. A picture of 32 by 16 with a
    // width of 64 is scaled within 64 by 6400, which gives 64 by 32.
    return natural_.scaled(width ? width : 100 * height, height ? height : 100 * width,
                           Qt::KeepAspectRatio);
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

 private:
  void paintEvent(QPaintEvent*) override {
    QStylePainter painter(this);
    QRect place = this->rect();
    // Without kFxStretch the picture keeps its hinted size in the middle, however large the cell
    // is.
    if (!this->item_.has(kFxStretch)) place.setSize(sizeHint());
    place.moveCenter(this->rect().center());
    icon_.paint(&painter, place, Qt::AlignCenter,
                this->isEnabled() ? QIcon::Normal : QIcon::Disabled);
    if (!this->hasFocus()) return;
    QStyleOptionFocusRect frame;
    frame.initFrom(this);
    painter.drawPrimitive(QStyle::PE_FrameFocusRect, frame);
  }

  std::string name_;
  QIcon icon_;
  // The largest width and height of the pictures shown so far.
  QSize natural_ = {0, 0};
};

class Passive : public QLabel, public Control {
 public:
  using Control::Control;
};

class Canvas : public Passive {
 public:
  using Passive::Passive;

  void apply(uint32_t) override { update(); }
  QSize sizeHint() const override {
    return {width_of(*this, item_.width ? item_.width : 20),
            height_of(*this, item_.lines ? item_.lines : 8)};
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

 private:
  // In the screen's own pixels, so that lines are even at a scale factor of 1.5 too.
  void paintEvent(QPaintEvent*) override {
    const qreal scale = devicePixelRatioF();
    QImage image(size() * scale, QImage::Format_ARGB32_Premultiplied);
    // A canvas without width or height gives a null image, which can't be painted on.
    if (image.isNull()) return;
    image.fill(Qt::transparent);
    QPainter painter(&image);
    // Shapes replace what lies beneath them instead of blending with it, so that one without a
    // colour clears its place down to the window's background.
    painter.setCompositionMode(QPainter::CompositionMode_Source);
    for (const FxShape& shape : item_.shown.shapes) draw(painter, shape, image.size(), scale);
    painter.end();
    // Set after the painting, as a painter would otherwise scale the coordinates, which are in
    // screen pixels already.
    image.setDevicePixelRatio(scale);
    QPainter(this).drawImage(0, 0, image);
  }

  static void draw(QPainter& painter, const FxShape& shape, QSize size, qreal scale) {
    const QColor colour = shape.rgb ? QColor(QRgb(*shape.rgb)) : QColor(Qt::transparent);
    const int pen = shape.form == FxShape::kFill ? 0 : qRound(shape.width * scale);
    // A line on the edge of the unit square is seen whole.
    const auto point = [&](double x, double y) {
      // With 200 pixels and a pen of 3, x = 0 gives 1.5 and x = 1 gives 198.5, so the line covers
      // pixels 0 to 3 or 197 to 200. The y axis is turned round: 0 is at the bottom.
      return QPointF(qRound(x * (size.width() - pen)) + pen / 2.0,
                     qRound((1 - y) * (size.height() - pen)) + pen / 2.0);
    };
    const QPointF from = point(shape.x0, shape.y0), to = point(shape.x1, shape.y1);
    if (shape.form == FxShape::kFill)
      return painter.fillRect(QRectF(from, to).normalized(), colour);
    painter.setRenderHint(QPainter::Antialiasing);
    // A width that rounds to 0 still draws, since Qt takes a pen of 0 as one pixel wide.
    painter.setPen(QPen(colour, pen, shape.dashed ? Qt::DashLine : Qt::SolidLine, Qt::SquareCap,
                        Qt::MiterJoin));
    if (shape.form == FxShape::kLine) return painter.drawLine(from, to);
    painter.drawRect(QRectF(from, to).normalized());
  }
};

}  // namespace

QWidget* make_button(const FxControlItem& item) {
  if (item.kind == FxKind::check) return new CheckBox(item);
  // The parent index is used unchecked, so the item must have a parent. A toolbar's button without
  // a picture becomes an ordinary push button.
  if (item.dialog->items[size_t(item.parent)].kind == FxKind::toolbar && !item.image.empty()) {
    auto* tool = new Button<QToolButton>(item);
    tool->setAutoRaise(true);
    return tool;
  }
  auto* button = new Button<QPushButton>(item);
  // In a dialog Qt would make a push button the default as soon as it has the focus; Enter is to
  // stay with the item marked kFxDefault.
  button->setAutoDefault(false);
  button->setDefault(item.has(kFxDefault));
  return button;
}

QWidget* make_browse_button(const FxControlItem& item) {
  // It shares the item with the field beside it, and so is a bare Pressed: a Button would show the
  // item's value or picture on its face.
  auto* button = new Pressed<QPushButton>(item, FxEvent::browse);
  button->setAutoDefault(false);
  button->setText(translated(item.button.empty() ? "Browse..." : item.button));
  return button;
}

QWidget* make_label(const FxControlItem& item) {
  return new Label(item);
}

QWidget* make_picture(const FxControlItem& item) {
  if (item.on_activate) return new Picture<Pressed<QAbstractButton>>(item, FxEvent::activated);
  return new Picture<Passive>(item);
}

QWidget* make_canvas(const FxControlItem& item) {
  return new Canvas(item);
}

}  // namespace rip
