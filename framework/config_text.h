// The text of configuration files: what PostScript has for numbers, booleans, names, strings,
// arrays and dictionaries, and its comments, which stay with the tree.
#pragma once

#include <string>
#include <string_view>

#include "framework/config_tree.h"

namespace rip {

// What is wrong with a text, and where. Lines count from 1.
struct FwCfgError {
  FwCfgResult cause = FwCfgResult::ok;
  int line = 0;
};

// Reads the text into a dictionary; `ok` or `parse_failed`. What stands before the error is there.
FwCfgResult FwCfgParse(std::string_view text, FwCfgNode& root, FwCfgError& error);

std::string FwCfgFormat(const FwCfgNode& root, bool indent = true);

// The part of a longer file that holds configuration: up to and with the terminator's `count`-th
// place, or for a count of 0 up to the first.
std::string_view FwCfgSection(std::string_view text, std::string_view terminator, int count);

}  // namespace rip
