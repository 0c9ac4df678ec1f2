// A log. The text before the boundary is output and protected; behind it the operator may type.
#include "framework/gui/log.h"

#include <QKeyEvent>
#include <QPlainTextEdit>
#include <QScrollBar>
#include <QStringDecoder>
#include <QTextBlock>

#include "framework/code_page.h"
#include "framework/gui/qt/control.h"

namespace rip {
namespace {

// Qt lays a line out again whenever it grows, so an endless one is broken.
constexpr int kLongestLine = 4096;
constexpr int kMostCharacters = int(kFxLogSize);

class Log : public QPlainTextEdit, public LogControl {
 public:
  explicit Log(const FxControlItem& item);

  void append(std::string_view bytes) override;
  void empty() override {
    boundary_ = 0;
    clear();
  }

  QSize sizeHint() const override {
    return {width_of(*this, item_.width ? item_.width : 70),
            height_of(*this, (item_.lines ? item_.lines : 16) + 1)};
  }

 private:
  QTextCursor range(int from, int to) const;
  QTextCursor input() const { return range(boundary_, document()->characterCount() - 1); }
  QString in_lines(const QString& text) const;
  void drop_oldest();
  void protect();
  void begin_line(const QString& typed);
  bool is_refused(const QKeyEvent& key) const;
  void keyPressEvent(QKeyEvent* event) override;

  int boundary_ = 0;
  int end_ = 0;  // of the scroll bar
  bool is_appending_ = false;
  QStringDecoder decoder_{QStringDecoder::Utf8};  // a character may come in two pieces
};

Log::Log(const FxControlItem& item) : LogControl(item) {
  setUndoRedoEnabled(false);
  setTabChangesFocus(true);
  setAcceptDrops(false);
  protect();
  connect(this, &QPlainTextEdit::cursorPositionChanged, this, [this] { protect(); });
  connect(this, &QPlainTextEdit::selectionChanged, this, [this] { protect(); });

  QScrollBar* bar = verticalScrollBar();
  // The end also moves when Qt gets round to breaking the lines, and with the window's size.
  connect(bar, &QScrollBar::rangeChanged, this, [this, bar](int, int end) {
    if (bar->value() >= std::exchange(end_, end) && !is_appending_) bar->setValue(end);
  });
}

QTextCursor Log::range(int from, int to) const {
  QTextCursor cursor(document());
  cursor.setPosition(from);
  cursor.setPosition(to, QTextCursor::KeepAnchor);
  return cursor;
}

// Being read-only wherever the selection touches old text stops every way of changing it: keys,
// menus, the middle button and input methods.
void Log::protect() {
  const bool may_type = item_.has(kFxTakesInput) && textCursor().selectionStart() >= boundary_;
  const Qt::TextInteractionFlags reading = Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard;
  setTextInteractionFlags(may_type ? reading | Qt::TextEditable : reading);
}

QString Log::in_lines(const QString& text) const {
  QString lines;
  lines.reserve(text.size());
  int length = boundary_ - document()->findBlock(boundary_).position();
  for (const QChar character : text.right(kMostCharacters)) {
    if (length >= kLongestLine && character != '\n' && !character.isLowSurrogate()) {
      lines += '\n';
      length = 0;
    }
    lines += character;
    length = character == '\n' ? 0 : length + 1;
  }
  return lines;
}

void Log::drop_oldest() {
  if (boundary_ <= kMostCharacters + kMostCharacters / 8) return;
  const QTextCursor top(firstVisibleBlock());
  const int end = document()->findBlock(boundary_ - kMostCharacters).position();
  boundary_ -= end;
  range(0, end).removeSelectedText();
  verticalScrollBar()->setValue(top.block().firstLineNumber());
}

// What the operator is typing stays behind the new text.
void Log::append(std::string_view bytes) {
  const QString text =
      code_page().is_utf8 ? QString(decoder_(QByteArrayView(bytes))) : to_qt(bytes);
  const bool follows = verticalScrollBar()->value() == verticalScrollBar()->maximum();
  is_appending_ = true;
  const QTextCursor selection = textCursor();
  const int anchor = selection.anchor(), position = selection.position();
  const bool selects_output = selection.hasSelection() && selection.selectionEnd() == boundary_;
  QTextCursor end = range(boundary_, boundary_);
  end.insertText(in_lines(text));
  boundary_ = end.position();
  if (selects_output) {  // Qt has let the selection grow with the text
    const int top = verticalScrollBar()->value();
    setTextCursor(range(anchor, position));
    verticalScrollBar()->setValue(top);
  }
  drop_oldest();
  if (follows) verticalScrollBar()->setValue(verticalScrollBar()->maximum());
  is_appending_ = false;
  protect();
}

void Log::begin_line(const QString& typed) {
  moveCursor(QTextCursor::End);
  textCursor().insertText("\n");
  boundary_ = textCursor().position();
  textCursor().insertText(typed);
  ensureCursorVisible();
  protect();
}

bool Log::is_refused(const QKeyEvent& key) const {
  const bool deletes_back = key.key() == Qt::Key_Backspace ||
                            key.matches(QKeySequence::Backspace) ||
                            key.matches(QKeySequence::DeleteStartOfWord);
  if (isReadOnly()) {
    const bool types = !key.text().isEmpty() && key.text()[0].isPrint();
    return types || deletes_back || key.matches(QKeySequence::Delete) ||
           key.matches(QKeySequence::Paste) || key.matches(QKeySequence::Cut);
  }
  if (!deletes_back || textCursor().hasSelection()) return false;
  QTextCursor start = textCursor();
  const bool word = key.matches(QKeySequence::DeleteStartOfWord);
  return start.position() == boundary_ ||
         (word && start.movePosition(QTextCursor::PreviousWord) && start.position() < boundary_);
}

void Log::keyPressEvent(QKeyEvent* event) {
  if (!item_.has(kFxTakesInput)) return QPlainTextEdit::keyPressEvent(event);
  const int key = event->key();
  const bool control = event->modifiers() == Qt::ControlModifier;
  const QString typed = input().selectedText().replace(QChar::ParagraphSeparator, '\n');
  if (key == Qt::Key_Return || key == Qt::Key_Enter) {
    begin_line({});
    send({.value = from_qt(typed) + "\n"});
  } else if (control && key == Qt::Key_R) {
    begin_line(typed);
  } else if (control && key == Qt::Key_U) {
    input().removeSelectedText();
    moveCursor(QTextCursor::End);
  } else if (control && key == Qt::Key_D) {
    FxSendControlEvent(item_.dialog, {.kind = FxEvent::close});
  } else if (event->modifiers() == Qt::AltModifier) {
    event->ignore();  // the key of a command that has nothing to do just now
  } else if (is_refused(*event)) {
    FxBeep();
  } else {
    QPlainTextEdit::keyPressEvent(event);
  }
}

}  // namespace

QWidget* make_log(const FxControlItem& item) {
  return new Log(item);
}

}  // namespace rip
