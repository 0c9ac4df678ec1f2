// Takes the measured patches of a profile from the parser as they come, for there may be tens of
// thousands, and a tree of them would take ten times their size.
#pragma once

#include <optional>
#include <vector>

#include "calibration/calprofile.h"
#include "framework/config/config_text.h"

namespace rip {

class PatchCollector {
 public:
  // The parser's filter. A failure leaves its reason as the profile's error.
  FwCfgVerdict calprofile_color_data_hook(const FwCfgNode& node, bool ended);

  std::vector<calprofile_patch> patches;
  std::vector<double> color_values;
  size_t components = 0;  // of each patch's colour

 private:
  enum class Key { none, count, names, colors, looks };

  bool take_count(const FwCfgNode& node);
  bool take_of_list(const FwCfgNode& node, bool ended);
  bool take_number(float number);
  bool begin_patch();
  bool end_patch();
  bool end_list();

  Key key_ = Key::none;
  int depth_ = 0;  // 1 inside the dictionaries at the top
  std::optional<size_t> known_count_;
  size_t in_list_ = 0, in_patch_ = 0;
};

}  // namespace rip
