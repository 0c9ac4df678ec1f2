// Choosing from a list of names.
#pragma once

#include "app/managers/windows/form.h"

namespace rip {

struct ListChoice {
  std::string title, button;
  Names items;
  bool multiple = false;
  std::vector<int> selected = {};
  bool* long_format = nullptr;
  // A text, or with entries a choice.
  std::string input_label = {}, input = {};
  Names entries = {};
  std::function<void()> on_input = {};
  std::function<bool()> accepts = {};
};
bool RunListChoice(ListChoice& choice);

}  // namespace rip
