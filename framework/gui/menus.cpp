// The tree of menus, its texts and its keys.
#include "framework/gui/menus.h"

#include <algorithm>
#include <utility>

#include "framework/control.h"
#include "framework/gui/toolkit.h"
#include "framework/locale.h"

namespace rip {
namespace {

using Form = FcMenuElement::Form;

struct Modifier {
  char letter;
  unsigned bit;
  const char* name;
};
constexpr Modifier kModifiers[] = {{'C', FcAccelerator::kCtrl, "Ctrl"},
                                   {'A', FcAccelerator::kAlt, "Alt"},
                                   {'S', FcAccelerator::kShift, "Shift"}};

template <typename Test>
FcMenuElement* find_element(FcMenuElement* root, const Test& test) {
  if (!root || test(*root)) return root;
  for (const auto& child : root->children) {
    if (FcMenuElement* found = find_element(child.get(), test)) return found;
  }
  return nullptr;
}

void changed(const FcMenuElement& element) {
  if (element.dialog->window) element.dialog->window->menus_changed = true;
  show_at_next_pump();
}

bool is_available(const FcMenuElement& element) {
  return (FcMenuEffectiveFlags(element) & (kFxHidden | kFxDisabled)) == 0;
}

void set_flag(FcMenuElement& element, uint32_t flag, bool on) {
  if (((element.flags & flag) != 0) == on) return;
  element.flags ^= flag;
  changed(element);
}

FcAccelerator parse_accelerator(std::string_view text) {
  FcAccelerator accelerator;
  for (; text.size() > 2 && text[1] == '-'; text.remove_prefix(2)) {
    const auto found = std::ranges::find(kModifiers, char(text[0] & ~0x20), &Modifier::letter);
    if (found == std::end(kModifiers)) return {};
    accelerator.modifiers |= found->bit;
  }
  if (text.empty() || text.size() > 3) return {};
  accelerator.key = text;
  return accelerator;
}

// Takes the part before the next comma off the text; nothing where there is no comma.
std::string_view take_part(std::string_view& text) {
  const size_t comma = text.find(',');
  if (comma == text.npos) return {};
  const std::string_view part = text.substr(0, comma);
  text.remove_prefix(comma + 1);
  return part;
}

// Where the label matches the mnemonic best: in the same case, then at the start of a word.
size_t place_of_mnemonic(std::string_view label, std::string_view mnemonic) {
  const TextCode wanted = first_character(mnemonic).code;
  size_t best = label.npos;
  int best_score = 0;
  for (size_t at = 0; at < label.size() && wanted != 0;) {
    const TextCharacter character = first_character(label.substr(at));
    if (FwCharChangeCase(character.code, true) == FwCharChangeCase(wanted, true)) {
      const bool starts_word = at == 0 || label[at - 1] == ' ';
      const int score = 1 + (starts_word ? 2 : 0) + (character.code == wanted ? 4 : 0);
      if (score > best_score) best = at;
      best_score = std::max(score, best_score);
    }
    at += std::max<size_t>(character.length, 1);
  }
  return best;
}

FcMenuElement& create(FcMenuElement& parent, Form form, std::string_view text, uint32_t options) {
  static int32_t last_serial = 0;
  FcMenuElement& element = *parent.children.emplace_back(std::make_unique<FcMenuElement>());
  element.form = form;
  element.serial = ++last_serial;
  element.flags = options;
  element.dialog = parent.dialog;
  element.parent = &parent;
  FcMenuElementSetText(element, text);
  changed(element);
  return element;
}

}  // namespace

FcMenuElement& FcMenuBarCreate(FxDialogRecord& dialog) {
  dialog.menu_bar = std::make_unique<FcMenuElement>();
  dialog.menu_bar->dialog = &dialog;
  changed(*dialog.menu_bar);
  return *dialog.menu_bar;
}

FcMenuElement& FcMenuPopupCreate(FcMenuElement& parent, std::string_view text, uint32_t options) {
  return create(parent, Form::popup, text, options);
}

FcMenuElement& FcMenuCommandCreate(FcMenuElement& parent, std::string_view text,
                                   FcMenuHandler handler, uint32_t options) {
  FcMenuElement& element = create(parent, Form::command, text, options);
  element.handler = std::move(handler);
  return element;
}

FcMenuElement& FcMenuCommandCreate(FcMenuElement& parent, std::string_view text, FcMenuKind kind,
                                   FcMenuHandler handler) {
  FcMenuElement& element = FcMenuCommandCreate(parent, text, std::move(handler));
  element.kind = kind;
  return element;
}

FcMenuElement& FcMenuCheckItemCreate(FcMenuElement& parent, std::string_view text,
                                     FcMenuHandler handler, bool checked, uint32_t options) {
  FcMenuElement& element = create(parent, Form::check, text, options);
  element.handler = std::move(handler);
  element.checked = checked;
  return element;
}

FcMenuElement& FcMenuSeparatorCreate(FcMenuElement& parent, uint32_t options) {
  return create(parent, Form::separator, {}, options);
}

void FcObjectDestroy(FcMenuElement& element) {
  changed(element);
  if (element.parent) {
    std::erase_if(element.parent->children,
                  [&](const auto& child) { return child.get() == &element; });
  } else {
    element.dialog->menu_bar.reset();
  }
}

void FcMenuElementShow(FcMenuElement& element, bool shown) {
  set_flag(element, kFxHidden, !shown);
}

void FcMenuElementEnable(FcMenuElement& element, bool enabled) {
  set_flag(element, kFxDisabled, !enabled);
}

void FcMenuElementCheck(FcMenuElement& element, bool checked) {
  if (std::exchange(element.checked, checked) != checked) changed(element);
}

void FcMenuElementSetText(FcMenuElement& element, std::string_view text) {
  if (text == element.text || !FwStrIsValidText(text)) return;
  element.text = text;
  const std::string shown = element.flags & kFxRaw ? element.text : FxTextToDisplay(text);
  std::string_view rest = shown;
  const std::string_view mnemonic = take_part(rest);
  const FcAccelerator accelerator = parse_accelerator(take_part(rest));
  element.label = rest;
  element.mnemonic = FwStrCountCharacters(mnemonic) == 1 ? mnemonic : "";
  element.accelerator = {};
  const auto has_it = [&](const FcMenuElement& other) { return other.accelerator == accelerator; };
  if (element.form != Form::popup && !find_element(element.dialog->menu_bar.get(), has_it)) {
    element.accelerator = accelerator;
  }
  changed(element);
}

uint32_t FcMenuEffectiveFlags(const FcMenuElement& element) {
  return element.flags | (element.parent ? FcMenuEffectiveFlags(*element.parent) : 0);
}

bool FcMenuElementPerform(FcMenuElement& element) {
  if (!is_available(element)) {
    if (FcMenuEffectiveFlags(element) & kFxDisabled) FxBeep();
    return false;
  }
  if (element.form == Form::check) FcMenuElementCheck(element, !element.checked);
  if (is_edit_command(element.kind)) {
    if (element.dialog->window) element.dialog->window->view->edit(element.kind);
  } else if (const FcMenuHandler handler = element.handler) {  // a copy: it may destroy the element
    handler();
  }
  return true;
}

void FcMenuQuit() {
  const FxDialogRecord* main = FxGetMainWindow();
  const auto quits = [](const FcMenuElement& element) { return element.kind == FcMenuKind::quit; };
  FcMenuElement* item = main ? find_element(main->menu_bar.get(), quits) : nullptr;
  if (!item || !FcMenuElementPerform(*item)) FcControlFatal({});
}

std::string FcMenuEntryText(const FcMenuElement& element) {
  const size_t marked = place_of_mnemonic(element.label, element.mnemonic);
  std::string text;
  for (size_t at = 0; at < element.label.size(); at++) {
    if (at == marked || element.label[at] == '&') text += '&';
    text += element.label[at] == '\t' ? ' ' : element.label[at];
  }
  if (element.accelerator.key.empty()) return text;
  text += '\t';
  for (const Modifier& modifier : kModifiers) {
    if (element.accelerator.modifiers & modifier.bit) text += FxTextToDisplay(modifier.name) + "+";
  }
  return text + element.accelerator.key;
}

const FcMenuElement* FcMenuFindAccelerator(const FxDialogRecord* dialog, const FcAccelerator& key) {
  if (FxModalDepth() > 0 || key.key.empty()) return nullptr;
  const auto answers = [&](const FcMenuElement& element) {
    // In another window, the keys of the edit commands are left to the field that has the focus.
    if (is_edit_command(element.kind) && element.dialog != dialog) return false;
    return element.accelerator == key && is_available(element);
  };
  const FxDialogRecord* main = FxGetMainWindow();
  for (const FxDialogRecord* window : {dialog, main}) {
    if (!window) continue;
    if (const FcMenuElement* found = find_element(window->menu_bar.get(), answers)) return found;
  }
  return nullptr;
}

bool FcMenuEditApplies(FcMenuKind command, const FcEditState& state) {
  if (command == FcMenuKind::copy) return state.has_selection;
  if (command == FcMenuKind::paste) return state.writable && state.clipboard_has_text;
  return state.writable && (command == FcMenuKind::undo || state.has_selection);
}

void choose_menu_element(FxDialogRecord& dialog, int32_t serial) {
  const auto is_it = [serial](const FcMenuElement& element) { return element.serial == serial; };
  FcMenuElement* element = find_element(dialog.menu_bar.get(), is_it);
  if (!element) return;
  changed(*element);  // the toolkit has turned its mark, whether or not the choice counts
  FcMenuElementPerform(*element);
}

}  // namespace rip
