// What the readers of profiles, lightings and targets share.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_text.h"

namespace rip {

// The file of a resource, or of a name that begins with "%os%". With a marker it is read only as
// far as that.
std::optional<std::string> read_record_text(std::string_view path, std::string_view marker = {});
// Makes folders as needed; the file is there whole, or as it was before.
bool write_resource_text(std::string_view path, std::string_view text);

// What is said of a text that can't be parsed, or without a place of one that can't be read.
std::string parse_failure_text(const FwCfgError& error = {});

// The members that are no comments.
std::vector<const FwCfgNode*> items_of(const FwCfgNode& container);
bool is_name(const FwCfgNode& node, std::string_view name);

// Each is false for a node of another form.
bool read_string(const FwCfgNode& node, std::string& text);
bool read_triple(const FwCfgNode& node, std::array<double, 3>& triple);
bool read_pairs(const FwCfgNode& node, std::vector<std::array<double, 2>>& pairs);

}  // namespace rip
