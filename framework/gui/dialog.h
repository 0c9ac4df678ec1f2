// A window as its owner sees it: the items of a layout, bound to values and given handlers.
//
// Handlers run from the pump, never from inside the toolkit: one may open other dialogs, close or
// delete its own, or end the program. Only the functions that are said to be "asked at once" are
// called while the toolkit runs; they must not poll, alert or change anything.
#pragma once

#include <memory>
#include <span>

#include "framework/gui/layout.h"
#include "framework/gui/values.h"
#include "framework/gui/window_positions.h"

namespace rip {

struct FxDialogRecord;
struct FxDialogWindow;
struct FxControlItem;
struct FxPixels;
struct FcMenuElement;

enum class FxEvent {
  changed = 0,
  activated = 1,
  ok = 2,
  close = 3,
  drop_query = 4,  // never queued: `accepts_drop` answers it
  drop = 5,
  browse,  // the button of a file or folder
  step,    // of a slider; the value counts line steps
  pointer,
  placed,  // the window was moved or resized
  menu,    // the value is the element's serial number
};

// What the mouse and the Shift key do in a view, in screen pixels from its top left corner.
struct FxPointer {
  enum Action { kPress, kMove, kRelease, kShift };
  Action action = kMove;
  int x = 0, y = 0;
  bool shift = false;
};

struct FxControlEvent {
  FxEvent kind = FxEvent::changed;
  int item = -1;  // -1 for the window itself
  FxValue value = {};
  int row = -1;
  int source = -1;             // the list that dropped rows come from
  std::vector<int> rows = {};  // those that are selected now
  FxPointer pointer = {};
  bool quiet = false;  // the dialog is being cancelled: a bad value is worth no complaint
};

// The rows of a list. All three are asked at once, the cells only while they are in sight.
struct FxRows {
  std::function<int()> count = {};
  std::function<std::string(int row, int column)> cell = {};
  // What a row stands for, so that its selection follows it when the list changes. Without it the
  // same row numbers stay selected.
  std::function<int64_t(int row)> identity = {};
};

// What was drawn on a canvas; see canvas.h.
struct FxShape {
  enum Form { kLine, kFill, kFrame };
  bool operator==(const FxShape&) const = default;
  Form form;
  double x0, y0, x1, y1;
  std::optional<uint32_t> rgb;  // none for the window's background
  int width;
  bool dashed;
};

enum FxChanges : uint32_t {
  kFxListChanged = 1,
  kFxValueChanged = 2,
  kFxEnablingChanged = 4,
  kFxVisibilityChanged = 8,
  kFxLabelChanged = 16,
  kFxSelectionChanged = 32,  // by the owner, which also brings it into sight
  kFxAllChanged = 63,
  kFxTextRefused = 64,  // what was typed is no value, and stays to be corrected
};

// What a control shows. The kit keeps it, the toolkit reads it.
struct FxShown {
  uint32_t changes = kFxAllChanged;  // that the control has not seen yet
  std::string text;                  // translated; of a log what is still to be added
  double number = 0;                 // a check mark, a slider's fraction, the row of a choice
  std::vector<std::string> entries;  // as the owner gave them
  std::vector<int> selected;         // ascending
  std::vector<int64_t> identities;   // of the selected rows
  std::vector<FxShape> shapes;
};

struct FxControlItem : FxLayoutLine {
  FxField field;
  std::function<std::vector<std::string>()> choices;  // an empty entry is a separator
  FxRows rows;

  // The operator changed the value, which is stored by now unless the control is `display`; or
  // selected other rows, scrolled a view, or typed a line into a log.
  std::function<void(const FxControlEvent&)> on_change;
  // A button was pressed, a picture clicked, or the one selected row double-clicked.
  std::function<void()> on_activate;
  // The selected rows of `source` are dropped before `row`. The question is asked at once; without
  // it a list that has `on_drop` takes its own rows only.
  std::function<bool(const FxControlItem& source, int row)> accepts_drop;
  std::function<void(FxControlItem& source, int row)> on_drop;
  std::function<void()> draw;                  // a canvas, at every refresh
  std::function<void(const FxPixels&)> paint;  // a view; asked at once
  std::function<void(const FxPointer&)> on_pointer;

  FxDialogRecord* dialog = nullptr;
  int index = 0;
  FxShown shown;
};

struct FxDialogRecord {
  // From resources/dialogs/NAME.dialog, with its /Keys bound to the record. After FxGuiInit.
  explicit FxDialogRecord(std::string_view name, std::span<const ConfigKey> keys = {},
                          void* record = nullptr);
  explicit FxDialogRecord(const FxLayout& layout);
  ~FxDialogRecord();
  FxDialogRecord(const FxDialogRecord&) = delete;
  FxDialogRecord& operator=(const FxDialogRecord&) = delete;

  // A name that the layout lacks is a fault of the program, and ends it.
  FxControlItem& operator[](std::string_view name);
  FxControlItem* find(std::string_view name);

  std::vector<FxControlItem> items;  // the first is the window itself; its label is the title

  // Runs before every refresh: the place for the rules of what is enabled and shown.
  std::function<void()> on_update;
  // `ok` was pressed and the ranges hold. True ends the dialog as confirmed.
  std::function<bool()> on_ok;
  // `cancel`, Escape or the close box. Without it a modal dialog ends and another is hidden.
  std::function<void()> on_close;

  bool running = false;
  int result = 0;
  int focus_item = -1;  // gets the focus at the next refresh
  FxPlacement placement;
  // What it is centred on, where the placement says so. A modeless one stays in front of it.
  FxDialogRecord* relative = nullptr;
  std::unique_ptr<FcMenuElement> menu_bar;
  std::unique_ptr<FxDialogWindow> window;  // while it is open
};

// Binds the items that are named "/Key" or "/Key[2]" after keys of this table.
void FxDialogBindKeys(FxDialogRecord& dialog, std::span<const ConfigKey> keys, void* record);
// The names that lack their value, entries or handler. Opening a dialog warns of them.
std::vector<std::string> FxDialogUnboundNames(const FxDialogRecord& dialog);

// ---- Opening and closing ----

// Answers the result; 0 for a dialog that was cancelled.
int FxDialogRunModal(FxDialogRecord& dialog);
void FxDialogEnd(FxDialogRecord& dialog, int result);

void FxDialogOpenModeless(FxDialogRecord& dialog);  // it stays hidden until it is shown
void FxDialogShow(FxDialogRecord& dialog);  // opens it if need be, or brings it to the front
void FxDialogHide(FxDialogRecord& dialog);
bool FxDialogIsVisible(const FxDialogRecord& dialog);
void FxDialogCloseModeless(FxDialogRecord& dialog);  // deleting the record does so too

// The open dialogs, the latest last; and the one whose layout says `main`, or null.
std::span<FxDialogRecord* const> FxOpenDialogs();
FxDialogRecord* FxGetMainWindow();

// ---- Changes ----

// Shows what has changed. It follows every handler by itself; whoever changes something from the
// poll calls it. Values are read anew each time; entries and rows only when they were marked.
void FxDialogRefresh(FxDialogRecord& dialog);
void FxDialogInvalidateAll(FxDialogRecord& dialog);  // marks everything

// Refreshes between the two wait for the outermost end.
void FxUpdateBegin(FxDialogRecord& dialog);
void FxUpdateEnd(FxDialogRecord& dialog);

// These work on groups, rows and columns too.
void FxControlEnable(FxControlItem& item, bool enabled);
void FxControlShow(FxControlItem& item, bool shown);
// Neither the item nor anything around it is hidden or disabled.
bool FxControlIsUsable(const FxControlItem& item);

void FxControlListChanged(FxControlItem& item);  // its entries or rows
void FxControlSetReadOnly(FxControlItem& item, bool read_only);
void FxControlSetUnset(FxControlItem& item, bool unset);
void FxControlSetMode(FxControlItem& combo, FxComboMode mode);
void FxControlSetLabel(FxControlItem& item, std::string_view label);
void FxControlSetUnit(FxControlItem& item, std::string_view unit);
void FxDialogSetTitle(FxDialogRecord& dialog, std::string_view title);
void FxControlFocus(FxControlItem& item);

// What the operator knows a control by: translated, without the mark of its mnemonic.
std::string FxControlCaption(const FxControlItem& item);
// The range of a number, the lower bound first.
FxRange FxControlRange(const FxControlItem& item);
// One of its values, entries or cells as the operator reads it.
std::string FxControlTranslate(const FxControlItem& item, std::string_view text);

// ---- Refusals ----

// Beeps, shows the message if there is one, and puts the focus back on the item with its text
// selected. What the operator did behind the refused input, such as pressing a button, is dropped.
// Answers false, for `on_ok` to end with.
bool FxControlRefuse(FxControlItem& item, std::string_view message = {});
// False, after the refusal, when a number that can be edited is outside its range.
bool FxDialogCheckRanges(FxDialogRecord& dialog);

// As PNG. False when it is not open or the file can't be written.
bool FxDialogSavePicture(FxDialogRecord& dialog, const std::string& path);

}  // namespace rip
