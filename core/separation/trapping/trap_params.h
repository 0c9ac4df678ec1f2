// The trap parameters. They lie in a dictionary of local VM, which is replaced whenever they
// change, and so follow save and restore.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "framework/plugin_records.h"

namespace rip {

enum class TrapHighlight { none, red, green };

// As a zone keeps them.
struct trap_settings {
  struct OfColorant {
    std::optional<float> step_limit, color_scaling;
  };

  trap_param_record record;
  std::map<std::string, OfColorant, std::less<>> colorants;
  TrapHighlight highlight = TrapHighlight::none;
  bool default_zone = false;

  // The farthest that a trap gets from its edge, in points.
  float widest_trap() const;
};

[[nodiscard]] bool current_trap_settings(trap_settings& settings);

}  // namespace rip
