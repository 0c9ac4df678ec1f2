// What the RIP leaves in "caldata" for each target that it prints: a file in "trgetpnd" that says
// how it is to be measured, and its description in "trgetmap".
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "tools/calmeter/operator.h"

namespace rip {

struct PendingInfo {
  static constexpr int32_t kSimple = 1, kWithSystems = 2;

  std::string mapped_target_name;
  bool negative_print = false;
  int32_t calmeter_type = kSimple;

  // ---- Not of the simple type. The lists have an element for each channel of the target. ----
  std::string device;
  std::string profile;
  std::vector<std::string> colorants;  // "None" for one that was not printed
  std::vector<std::vector<std::string>> systems;
  std::vector<std::vector<std::string>> filters;  // one for each system
  std::string default_system;
};

// Nothing for a key that is missing, or a type that is unknown.
std::optional<PendingInfo> parse_pending_info(std::string_view text);

// One that stays in the folder in which it is looked for.
bool is_plain_file_name(std::string_view name);

// False when there are none, or too many.
bool list_pending(const std::string& caldata, std::vector<std::string>& names, Operator& op);
bool purge_pending_command(const std::string& caldata, Operator& op);

}  // namespace rip
