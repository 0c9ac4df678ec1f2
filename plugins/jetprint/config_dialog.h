// The items of the printer's dialog, and their lists. The layout is jetprint.9000.dialog.
#pragma once

#include <string>
#include <vector>

#include "host/plugins/plugin.h"

namespace rip::plugin::jetprint {

class ConfigDialog {
 public:
  static bool describe(DialogBlock& block);
  // Looks for correction files and printers anew.
  bool give_items(const DialogItemsBlock& block, const std::string& own_folder);
  bool give_choice(DialogChoiceBlock& block) const;

 private:
  using List = std::vector<std::string>;
  List choices(int64_t item) const;  // empty for an item that has none

  List corrections_ = {"none"};
  List ports_ = {"LPT1"};
};

}  // namespace rip::plugin::jetprint
