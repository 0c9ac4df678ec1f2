// What the widgets of all controls have in common. They read their item and send events; they never
// change it.
#pragma once

#include <QIcon>
#include <QString>
#include <QWidget>

#include "framework/gui/toolkit.h"

namespace rip {

// Mixed into a widget, which its window owns.
class Control {
 public:
  explicit Control(const FxControlItem& item) : item_(item) {}
  virtual ~Control() = default;

  const FxControlItem& item() const { return item_; }
  virtual void apply(uint32_t /*changes*/) {}
  virtual void commit(bool /*quiet*/) {}  // sends what was typed since the value was shown
  virtual void select_text() {}
  virtual void drop_press() {}

 protected:
  void send(FxControlEvent event) const {
    event.item = item_.index;
    FxSendControlEvent(item_.dialog, std::move(event));
  }

  const FxControlItem& item_;
};

// Each makes a widget that is also a Control.
QWidget* make_field(const FxControlItem& item);  // for all kinds that are typed or chosen
QWidget* make_slider(const FxControlItem& item);
QWidget* make_button(const FxControlItem& item);  // a check box too
QWidget* make_browse_button(const FxControlItem& item);
QWidget* make_label(const FxControlItem& item);
QWidget* make_picture(const FxControlItem& item);
QWidget* make_canvas(const FxControlItem& item);
QWidget* make_list(const FxControlItem& item);
QWidget* make_log(const FxControlItem& item);
QWidget* make_pixel_view(const FxControlItem& item);

class LogControl : public Control {
 public:
  using Control::Control;
  virtual void append(std::string_view text) = 0;
  virtual void empty() = 0;
};

// Commits the field that has the focus in this widget's window.
void commit_typing(const QWidget& widget, bool quiet = false);

QString to_qt(std::string_view text);
std::string from_qt(const QString& text);
QString translated(std::string_view text);
QString plain_tool_tip(const QString& text);  // Qt would take "<b>" for markup
void set_tip(QWidget& widget, const QString& text);
QString fitted(const QString& text, FxFit fit, int width, const QFontMetrics& metrics);

// Sizes in a layout count characters and lines of the widget's font.
int width_of(const QWidget& widget, int characters);
int height_of(const QWidget& widget, int lines);

// One of our pictures, sharp at every size. Its "currentColor" is the colour of text.
QIcon picture_icon(std::string_view name);
QSize picture_size(std::string_view name);  // empty when there is no such picture

}  // namespace rip
