// The controls in which a value is typed, chosen or slid.
#include <QComboBox>
#include <QFocusEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QSlider>
#include <algorithm>

#include "framework/gui/qt/control.h"

namespace rip {
namespace {

// Text that the operator types. It is sent when the focus moves on, and until then no new value of
// the owner's takes its place.
template <typename Widget>
class Typed : public Widget, public Control {
 public:
  using Control::Control;

  // settled_ changes before the sending, so that a second commit, caused by whatever the owner
  // does in reply, finds nothing left to send.
  void commit(bool quiet) override {
    if (!is_half_typed()) return;
    settled_ = typed_text();
    send({.value = from_qt(settled_), .quiet = quiet});
  }

 protected:
  virtual QString typed_text() const = 0;
  virtual void set_typed_text(const QString& text) = 0;
  // Compares texts rather than noting keystrokes: text that was changed and changed back counts as
  // untouched.
  bool is_half_typed() const { return typed_text() != settled_; }
  void settle() { settled_ = typed_text(); }
  // Makes refused text count as half typed again. If the owner holds "5" and "abc" was sent,
  // settled_ goes from "abc" back to "5" while the field keeps "abc", which the next commit sends
  // once more. It has to run before show_value, which would otherwise put "5" in its place.
  void note_refusal(uint32_t changes) {
    if (changes & kFxTextRefused) settled_ = to_qt(item_.shown.text);
  }

  void show_value() {
    if (is_half_typed()) return;
    const QString text = to_qt(item_.shown.text);
    // Setting a text moves the cursor and drops the undo history, so an equal one is left alone.
    if (text != settled_) set_typed_text(text);
    // Reads back what the widget made of the text; if it was cut to the greatest length, the
    // difference must not pass for typing.
    settle();
  }

  // With Alt a letter is a mnemonic, also where no label has it; Qt would type it.
  void keyPressEvent(QKeyEvent* event) override {
    // Shift may be held as well, but Ctrl with Alt doesn't count, because some keyboards type
    // characters that way.
    const bool has_alt = (event->modifiers() & ~Qt::ShiftModifier) == Qt::AltModifier;
    if (has_alt && !event->text().isEmpty() && event->text()[0].isPrint()) return event->ignore();
    Widget::keyPressEvent(event);
  }

  void focusOutEvent(QFocusEvent* event) override {
    // An alert or a menu that comes between leaves the operator in the middle of the text.
    const Qt::FocusReason reason = event->reason();
    const bool comes_back = reason == Qt::ActiveWindowFocusReason ||
                            reason == Qt::PopupFocusReason || reason == Qt::MenuBarFocusReason;
    if (!comes_back) commit(false);
    Widget::focusOutEvent(event);
  }

 private:
  QString settled_;  // as it was last shown or sent
};

class LineField : public Typed<QLineEdit> {
 public:
  explicit LineField(const FxControlItem& item) : Typed(item) {
    if (item.has(kFxMasked)) setEchoMode(Password);
    if (is_number()) setAlignment(Qt::AlignRight);
    // A path is refused when it is too long, which it can only be if all of it gets in.
    const bool is_path =
        item.field.is_path || item.kind == FxKind::file || item.kind == FxKind::folder;
    // A size of 16 lets in 15 characters, a size of 0 sets no limit here, and 32767 is Qt's own
    // limit.
    if (item.field.size > 0 && !is_path)
      setMaxLength(int(std::min<size_t>(item.field.size - 1, 32767)));
  }

  void apply(uint32_t changes) override {
    note_refusal(changes);
    if (changes & kFxValueChanged) show_value();
    if (changes & kFxEnablingChanged) show_read_only(item_.has(kFxReadOnly));
  }
  void select_text() override { selectAll(); }

  QSize sizeHint() const override {
    const bool is_path = item_.kind == FxKind::file || item_.kind == FxKind::folder;
    // Widths for items that give none. With the 2 added below, a number asks for 10, a path for 36
    // and other text for 22.
    const int usual = is_number() ? 8 : is_path ? 34 : 20;
    return {width_of(*this, (item_.width ? item_.width : usual) + 2),
            QLineEdit::sizeHint().height()};
  }
  QSize minimumSizeHint() const override {
    // A wide field may be squeezed to 14, while a number's 10 is below that and stays as it is.
    return sizeHint().boundedTo({width_of(*this, 14), QWIDGETSIZE_MAX});
  }

 private:
  bool is_number() const { return item_.kind == FxKind::integer || item_.kind == FxKind::real; }
  QString typed_text() const override { return text(); }
  void set_typed_text(const QString& text) override { setText(text); }

  void show_read_only(bool read_only) {
    if (read_only == isReadOnly()) return;
    setReadOnly(read_only);
    // A read-only field is passed over by Tab, but a click still reaches it, so that its text can
    // be selected and copied.
    setFocusPolicy(read_only ? Qt::ClickFocus : Qt::StrongFocus);
    // A fresh palette sets no colours of its own, which gives the field its usual background back
    // when it can be written in again.
    QPalette flat;
    if (read_only) flat.setColor(QPalette::Base, Qt::transparent);
    setPalette(flat);
  }
};

class LinesField : public Typed<QPlainTextEdit> {
 public:
  // Tab moves on to the next control instead of being typed into the text.
  explicit LinesField(const FxControlItem& item) : Typed(item) { setTabChangesFocus(true); }

  void apply(uint32_t changes) override {
    if (changes & kFxValueChanged) show_value();
    if (changes & kFxEnablingChanged) setReadOnly(item_.has(kFxReadOnly));
  }

  QSize sizeHint() const override {
    // The frame and the document's margin take room on both sides, beyond that of the text.
    const int border = 2 * (frameWidth() + int(document()->documentMargin())) + 2;
    return {width_of(*this, item_.width ? item_.width : 30) + border,
            height_of(*this, item_.lines) + border};
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

 private:
  QString typed_text() const override { return toPlainText(); }
  void set_typed_text(const QString& text) override { setPlainText(text); }
};

class Choice : public Typed<QComboBox> {
 public:
  explicit Choice(const FxControlItem& item) : Typed(item) {
    setSizeAdjustPolicy(AdjustToContents);
    // Else Enter would add the typed text to the list, whose rows must stay those of entries_.
    setInsertPolicy(NoInsert);
    setMaxVisibleItems(24);
    // Qt emits activated for the operator's choices and not for setCurrentIndex, so apply causes
    // no echo. Settling first keeps the chosen text from being sent again as typed text when the
    // focus leaves.
    connect(this, &QComboBox::activated, this, [this](int row) {
      settle();
      if (!itemText(row).isEmpty()) send({.value = from_qt(itemText(row)), .row = row});
    });
  }

  void apply(uint32_t changes) override {
    if (changes & kFxLabelChanged) name_for_screen_readers();
    // The entries come before the value, which is a row among them.
    if (changes & kFxListChanged) show_entries();
    if (changes & kFxEnablingChanged) setEnabled(!item_.has(kFxReadOnly));
    note_refusal(changes);
    if (!(changes & kFxValueChanged) || is_half_typed()) return;
    setCurrentIndex(int(item_.shown.number));
    // setCurrentIndex also replaces the text of an editable choice. Without settling, that would
    // look half typed, and show_value would not put the owner's text there.
    settle();
    if (isEditable()) show_value();
  }
  void select_text() override {
    if (isEditable()) lineEdit()->selectAll();
  }

  QSize sizeHint() const override {
    const QSize size = QComboBox::sizeHint();
    const int least = width_of(*this, item_.width ? item_.width + 4 : 10);
    // The width follows the entries between the least and 60. An item width of 70 gives a least of
    // 74, which then serves as the upper bound too, since clamp needs its bounds in order.
    return {std::clamp(size.width(), least, std::max(least, width_of(*this, 60))), size.height()};
  }
  QSize minimumSizeHint() const override { return sizeHint(); }

  void showPopup() override {
    // Opening the list takes the focus for a popup, which commits nothing, and a chosen row would
    // then overwrite the typed text.
    commit(false);
    QComboBox::showPopup();
  }

 private:
  // Without typing this is empty, as settled_ is then, so such a choice is never half typed.
  QString typed_text() const override { return isEditable() ? currentText() : QString(); }
  void set_typed_text(const QString& text) override { setEditText(text); }

  // Qt gives a choice's value as its name, and looks for its label among its siblings only.
  void name_for_screen_readers() {
    // Made once, and as a sibling, since that is where Qt looks. It is hidden and serves just to
    // carry the name.
    if (!spoken_label_) spoken_label_ = new QLabel(parentWidget());
    spoken_label_->hide();
    spoken_label_->setBuddy(this);
    spoken_label_->setAccessibleName(accessibleName());
    setAccessibleDescription(accessibleName());
  }

  void show_entries() {
    const bool editable = item_.kind == FxKind::combo && item_.mode == FxComboMode::typing;
    if (editable != isEditable()) {
      setEditable(editable);
      if (editable) setCompleter(nullptr);
      settle();
    }
    if (entries_ == item_.shown.entries) return;  // an open list stays as it is
    entries_ = item_.shown.entries;
    // Clearing and filling the list changes the edit text as well, so what was typed is kept and
    // put back at the end.
    const QString typed = typed_text();
    QStringList texts;
    for (const std::string& entry : entries_) {
      if (!entry.empty()) texts << to_qt(FxControlTranslate(item_, entry));
    }
    clear();
    addItems(texts);
    for (size_t row = 0; row < entries_.size(); row++) {
      // An empty entry stands for a separator. Of "a", "" and "b" the texts are added first, and
      // the separator then goes in at row 1 and moves "b" to row 2, so that rows and indices in
      // entries_ agree.
      if (entries_[row].empty()) insertSeparator(int(row));
    }
    if (editable) setEditText(typed);
  }

  std::vector<std::string> entries_;
  QLabel* spoken_label_ = nullptr;
};

// A list, a list with typing or a field, whichever its owner wants at the time.
class Combo : public QWidget, public Control {
 public:
  explicit Combo(const FxControlItem& item)
      : Control(item), choice_(new Choice(item)), field_(new LineField(item)) {
    auto* both = new QHBoxLayout(this);
    setFocusPolicy(Qt::StrongFocus);  // or its label's mnemonic would pass it by
    both->setContentsMargins({});
    both->addWidget(choice_);
    both->addWidget(field_);
  }

  void apply(uint32_t changes) override {
    const bool is_field = item_.mode == FxComboMode::field;
    choice_->setHidden(is_field);
    field_->setHidden(!is_field);
    choice_->setAccessibleName(accessibleName());
    field_->setAccessibleName(accessibleName());
    // Both parts follow the item, the hidden one too, so that either is up to date when the mode
    // changes.
    choice_->apply(changes);
    field_->apply(changes);
    setFocusProxy(is_field ? static_cast<QWidget*>(field_) : choice_);
  }
  // Relies on the focus proxy, which the first apply sets.
  void select_text() override { dynamic_cast<Control&>(*focusProxy()).select_text(); }

 private:
  Choice* choice_;
  LineField* field_;
};

// Steps are counted, not taken: the kit takes them from the value itself, and the knob follows.
class Slider : public QSlider, public Control {
 public:
  explicit Slider(const FxControlItem& item) : QSlider(Qt::Horizontal), Control(item) {
    // Qt's sliders count in whole numbers, so the value's range from 0 to 1 is spread over a
    // million positions: 0.25 stands at 250000.
    setRange(0, kPositions);
    setSingleStep(kPositions / 200);
    setPageStep(kPositions / 20);
    setMinimumWidth(width_of(*this, item.width ? item.width : 16));
    connect(this, &QSlider::actionTriggered, this, [this](int action) { send_action(action); });
  }

  void apply(uint32_t changes) override {
    if (changes & kFxEnablingChanged) setEnabled(!item_.has(kFxReadOnly));
    // A knob that is being dragged isn't pulled from under the mouse by the owner's value.
    if (!isSliderDown()) setValue(qRound(item_.shown.number * kPositions));
  }

 private:
  static constexpr int kPositions = 1000000;

  // Qt reports an action when sliderPosition has moved but value() has not, hence the position is
  // read. Steps go out as whole counts, 10 for a page, and other movements as a fraction.
  void send_action(int action) {
    const auto step = [this](int32_t count) { send({.kind = FxEvent::step, .value = count}); };
    if (action == SliderSingleStepAdd) return step(1);
    if (action == SliderSingleStepSub) return step(-1);
    if (action == SliderPageStepAdd) return step(10);
    if (action == SliderPageStepSub) return step(-10);
    send({.value = float(sliderPosition()) / kPositions});
  }
};

}  // namespace

QWidget* make_field(const FxControlItem& item) {
  if (item.kind == FxKind::choice) return new Choice(item);
  if (item.kind == FxKind::combo) return new Combo(item);
  // Only text can have several lines; a path or a number becomes a line field whatever its lines
  // say.
  if (item.kind == FxKind::text && item.lines > 1) return new LinesField(item);
  return new LineField(item);
}

QWidget* make_slider(const FxControlItem& item) {
  return new Slider(item);
}

}  // namespace rip
