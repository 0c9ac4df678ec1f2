// Configuration as it stands in files.
#include "framework/config/config_tree.h"

#include <algorithm>
#include <utility>

namespace rip {

using Type = FwCfgNode::Type;

size_t FwCfgNode::count() const {
  auto is_value = [](const FwCfgNode& member) { return member.type != Type::comment; };
  return static_cast<size_t>(std::count_if(members.begin(), members.end(), is_value));
}

const FwCfgNode* FwCfgNodeFind(const FwCfgNode& dictionary, std::string_view key) {
  for (size_t i = 0; i + 1 < dictionary.members.size(); ++i) {
    const FwCfgNode& member = dictionary.members[i];
    if (member.is_key && member.type == Type::name && member.text == key) return &member + 1;
  }
  return nullptr;
}

FwCfgNode* FwCfgNodeFind(FwCfgNode& dictionary, std::string_view key) {
  return const_cast<FwCfgNode*>(FwCfgNodeFind(std::as_const(dictionary), key));
}

FwCfgNode& FwCfgNodeAdd(FwCfgNode& dictionary, std::string_view key, FwCfgNode value) {
  dictionary.members.emplace_back(Type::name, key).is_key = true;
  return dictionary.members.emplace_back(std::move(value));
}

bool FwCfgGenericConvert(const FwCfgNode& node, int32_t& value) {
  if (node.type != Type::integer) return false;
  value = node.integer;
  return true;
}

bool FwCfgGenericConvert(const FwCfgNode& node, float& value) {
  if (node.type != Type::integer && node.type != Type::real) return false;
  value = node.type == Type::real ? node.real : static_cast<float>(node.integer);
  return true;
}

bool FwCfgGenericConvert(const FwCfgNode& node, bool& value) {
  if (node.type != Type::boolean) return false;
  value = node.boolean;
  return true;
}

bool FwCfgGenericConvert(const FwCfgNode& node, std::string& value) {
  if (node.type != Type::name && node.type != Type::string) return false;
  value = node.text;
  return true;
}

}  // namespace rip
