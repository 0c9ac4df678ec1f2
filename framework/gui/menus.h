// Menus: a tree of elements that belongs to its window. It may be changed at any time, also while a
// menu is open.
//
// An element's text has three parts, as in "p,C-O,Open": the mnemonic, the accelerator (C- for
// Ctrl, A- for Alt, S- for Shift, then a capital, a digit, "." or F1 to F24) and the label. A text
// without commas is all label.
#pragma once

#include "framework/gui/dialog.h"

namespace rip {

enum class FcMenuKind {
  ordinary = 1,
  // These have no handler: they work on the text that has the focus, and are enabled by it.
  cut = 3,
  copy = 4,
  paste = 5,
  undo = 6,
  clear = 7,
  quit = 8,  // also chosen by closing the main window, and by the end of the desktop's session
};

constexpr bool is_edit_command(FcMenuKind kind) {
  return kind >= FcMenuKind::cut && kind <= FcMenuKind::clear;
}

struct FcAccelerator {
  enum Modifiers : unsigned { kCtrl = 1, kAlt = 2, kShift = 4 };
  bool operator==(const FcAccelerator&) const = default;

  std::string key;  // empty for none
  unsigned modifiers = 0;
};

using FcMenuHandler = std::function<void()>;

struct FcMenuElement {
  enum class Form { bar, popup, command, check, separator };

  Form form = Form::bar;
  FcMenuKind kind = FcMenuKind::ordinary;
  int32_t serial = 0;
  uint32_t flags = 0;  // kFxHidden, kFxDisabled and kFxRaw
  bool checked = false;
  std::string text;   // as it was given
  std::string label;  // its parts, translated
  std::string mnemonic;
  FcAccelerator accelerator;
  FcMenuHandler handler;

  FxDialogRecord* dialog = nullptr;
  FcMenuElement* parent = nullptr;
  std::vector<std::unique_ptr<FcMenuElement>> children;
};

// Each new element is the last of its parent. The options are those of `flags`.
FcMenuElement& FcMenuBarCreate(FxDialogRecord& dialog);  // in place of the one that it had
FcMenuElement& FcMenuPopupCreate(FcMenuElement& parent, std::string_view text,
                                 uint32_t options = 0);
FcMenuElement& FcMenuCommandCreate(FcMenuElement& parent, std::string_view text,
                                   FcMenuHandler handler, uint32_t options = 0);
// An edit command, or the quit item with its handler.
FcMenuElement& FcMenuCommandCreate(FcMenuElement& parent, std::string_view text, FcMenuKind kind,
                                   FcMenuHandler handler = {});
// Its mark has changed when the handler runs.
FcMenuElement& FcMenuCheckItemCreate(FcMenuElement& parent, std::string_view text,
                                     FcMenuHandler handler, bool checked = false,
                                     uint32_t options = 0);
FcMenuElement& FcMenuSeparatorCreate(FcMenuElement& parent, uint32_t options = 0);
void FcObjectDestroy(FcMenuElement& element);  // with all below it

// What is hidden or disabled hides or disables all below it, which keep their own states.
void FcMenuElementShow(FcMenuElement& element, bool shown);
void FcMenuElementEnable(FcMenuElement& element, bool enabled);
void FcMenuElementCheck(FcMenuElement& element, bool checked);
void FcMenuElementSetText(FcMenuElement& element, std::string_view text);
uint32_t FcMenuEffectiveFlags(const FcMenuElement& element);

// As if the operator had chosen it. False when it is hidden or disabled.
bool FcMenuElementPerform(FcMenuElement& element);
// Chooses the quit item; without one that can be chosen, the fatal hook ends the program.
void FcMenuQuit();

// ---- For the toolkit ----

// The label with '&' before its mnemonic and every other doubled, then a tab and the accelerator.
std::string FcMenuEntryText(const FcMenuElement& element);
// The element that a key chooses in this window, which may be null: its own, else the main
// window's. None while a modal window is open.
const FcMenuElement* FcMenuFindAccelerator(const FxDialogRecord* dialog, const FcAccelerator& key);

struct FcEditState {
  bool has_selection = false, writable = false, clipboard_has_text = false;
};
bool FcMenuEditApplies(FcMenuKind command, const FcEditState& state);

void choose_menu_element(FxDialogRecord& dialog, int32_t serial);

}  // namespace rip
