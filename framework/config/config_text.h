// The text of configuration files: what PostScript has for numbers, booleans, names, strings,
// arrays and dictionaries, and its comments, which stay with the tree.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "framework/config/config_tree.h"

namespace rip {

// What is wrong with a text, and where. Lines count from 1.
struct FwCfgError {
  FwCfgResult cause = FwCfgResult::ok;
  int line = 0;
};

// Is shown each node before it joins the tree, a container while it is still empty and again when
// it has `ended`. A key and its value stay or go together; the members of a container that is
// skipped are shown all the same. So a file can be read without building its tree.
enum class FwCfgVerdict { keep, skip, fail };
using FwCfgFilter = std::function<FwCfgVerdict(const FwCfgNode& node, bool ended)>;

// Reads the text into a dictionary; `ok` or `parse_failed`. What stands before the error is there.
FwCfgResult FwCfgParse(std::string_view text, FwCfgNode& root, FwCfgError& error,
                       const FwCfgFilter& filter = {});

// Turns a copy of a deferred node into what is to be written, a key too. False leaves it out.
using FwCfgDeferred = std::function<bool(FwCfgNode& node)>;

std::string FwCfgFormat(const FwCfgNode& root, bool indent = true,
                        const FwCfgDeferred& deferred = {});

// The part of a longer file that holds configuration: up to and with the terminator's `count`-th
// place, or for a count of 0 up to the first.
std::string_view FwCfgSection(std::string_view text, std::string_view terminator, int count);

}  // namespace rip
