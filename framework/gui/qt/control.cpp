// Texts and pictures on their way into Qt.
#include "framework/gui/qt/control.h"

#include <QGuiApplication>
#include <QIconEngine>
#include <QPainter>
#include <QSvgRenderer>

#include "framework/code_page.h"
#include "framework/gui/lists.h"
#include "framework/text.h"

namespace rip {
namespace {

QByteArray picture_source(std::string_view name) {
  const std::string_view bytes = gui_resource(std::string(name) + ".svg");
  return {bytes.data(), qsizetype(bytes.size())};
}

class PictureEngine : public QIconEngine {
 public:
  explicit PictureEngine(QByteArray source) : source_(std::move(source)) {}
  QIconEngine* clone() const override { return new PictureEngine(source_); }

  // For the window manager, which asks what there is.
  QList<QSize> availableSizes(QIcon::Mode, QIcon::State) override {
    return {{16, 16}, {32, 32}, {64, 64}, {128, 128}};
  }

  void paint(QPainter* painter, const QRect& rect, QIcon::Mode mode, QIcon::State) override {
    const QByteArray ink = QGuiApplication::palette().color(QPalette::WindowText).name().toLatin1();
    QSvgRenderer renderer(QByteArray(source_).replace("currentColor", ink));
    QRectF place({}, QSizeF(renderer.defaultSize()).scaled(rect.size(), Qt::KeepAspectRatio));
    place.moveCenter(QRectF(rect).center());
    painter->save();
    if (mode == QIcon::Disabled) painter->setOpacity(0.3);
    renderer.render(painter, place);
    painter->restore();
  }

  QPixmap pixmap(const QSize& size, QIcon::Mode mode, QIcon::State state) override {
    QPixmap pixmap(size);
    if (pixmap.isNull()) return pixmap;
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    paint(&painter, pixmap.rect(), mode, state);
    return pixmap;
  }

 private:
  QByteArray source_;
};

}  // namespace

void commit_typing(const QWidget& widget, bool quiet) {
  if (auto* control = dynamic_cast<Control*>(widget.window()->focusWidget()))
    control->commit(quiet);
}

QString to_qt(std::string_view text) {
  return QString::fromStdU16String(FwStrTextToWide(text));
}

std::string from_qt(const QString& text) {
  // Names of files must not get the escapes that stand for characters beyond 16 bits.
  return code_page().is_utf8 ? text.toStdString() : FwStrWideToText(text.toStdU16String());
}

QString translated(std::string_view text) {
  return to_qt(FxTextToDisplay(text));
}

QString plain_tool_tip(const QString& text) {
  if (text.isEmpty()) return {};
  return "<p style='white-space:pre'>" + text.toHtmlEscaped() + "</p>";
}

void set_tip(QWidget& widget, const QString& text) {
  widget.setToolTip(plain_tool_tip(text));
  widget.setAccessibleDescription(text);  // or a screen reader gets the markup
}

QString fitted(const QString& text, FxFit fit, int width, const QFontMetrics& metrics) {
  if (metrics.horizontalAdvance(text) <= width) return text;
  const auto measure = [&](std::string_view part) {
    return metrics.horizontalAdvance(to_qt(part));
  };
  return to_qt(FxFitText(from_qt(text), fit, width, measure));
}

int width_of(const QWidget& widget, int characters) {
  return characters * widget.fontMetrics().horizontalAdvance('0');
}

int height_of(const QWidget& widget, int lines) {
  return lines * widget.fontMetrics().lineSpacing();
}

QIcon picture_icon(std::string_view name) {
  QByteArray source = picture_source(name);
  return source.isEmpty() ? QIcon() : QIcon(new PictureEngine(std::move(source)));
}

QSize picture_size(std::string_view name) {
  const QByteArray source = picture_source(name);
  return source.isEmpty() ? QSize(0, 0) : QSvgRenderer(source).defaultSize();
}

}  // namespace rip
