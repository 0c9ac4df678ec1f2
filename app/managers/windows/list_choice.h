// Choosing from a list of names.
#pragma once

#include "app/managers/windows/form.h"

namespace rip {

struct ListChoice {
  std::string title, button;
  Names items;
  bool multiple = false;
  std::vector<int> selected = {};  // the rows, afterwards
  bool* long_format = nullptr;     // the check box of a font proof, where there is one
  // With a label there is a text below the list, or with entries a choice.
  std::string input_label = {}, input = {};
  Names entries = {};
  std::function<void()> on_input = {};  // after another entry was chosen; it may change the items
  std::function<bool()> accepts = {};   // false, having said why, keeps the dialog open
};
// True when it was confirmed.
bool RunListChoice(ListChoice& choice);

}  // namespace rip
