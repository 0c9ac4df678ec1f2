// Configuration as it stands in files: a tree of keys and values in PostScript's notation.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// The numbers are known to those who read the program's messages.
enum class FwCfgResult {
  ok = 1,
  refused = 0,  // by a filter
  no_memory = -2,
  no_member = -3,  // an empty dictionary or array, or one that ends too early
  wrong_type = -9,
  wrong_key = -10,  // a container or a coded string where a key is expected
  array_short = -13,
  too_long = -14,  // an array or string
  key_missing = -15,
  bad_kind = -27,   // a kind of key or node that does not exist
  bare_word = -29,  // other than true and false
  unexpected_end = -30,
  token_too_long = -31,  // also containers nested too deeply
  not_accepted = -32,    // a coded string or a procedure
  value_missing = -33,
  file_failed = -34,
  parse_failed = -35,
};

struct FwCfgNode {
  enum class Type : uint8_t {
    integer = 0,
    real = 1,
    boolean = 2,
    deferred = 3,  // whoever writes the tree says what stands here; `integer` is its to use
    comment = 4,
    name = 5,
    string = 6,
    array = 8,
    dictionary = 9,
  };

  FwCfgNode() = default;
  explicit FwCfgNode(int32_t value) : type(Type::integer), integer(value) {}
  explicit FwCfgNode(float value) : type(Type::real), real(value) {}
  explicit FwCfgNode(bool value) : type(Type::boolean), boolean(value) {}
  FwCfgNode(const char*) = delete;  // it would be a boolean
  explicit FwCfgNode(Type type, std::string_view text = {}) : type(type), text(text) {}

  bool is_container() const { return type >= Type::array; }
  size_t count() const;  // of the members that are no comments

  Type type = Type::dictionary;
  bool is_key = false;  // the value is the member after it
  union {
    int32_t integer = 0;
    float real;
    bool boolean;
  };
  std::string text;
  std::vector<FwCfgNode> members;
};

// The value of a name among the members of a dictionary, or null.
const FwCfgNode* FwCfgNodeFind(const FwCfgNode& dictionary, std::string_view key);
FwCfgNode* FwCfgNodeFind(FwCfgNode& dictionary, std::string_view key);
// Adds a name and its value at the end; the answer stays valid until the next is added.
FwCfgNode& FwCfgNodeAdd(FwCfgNode& dictionary, std::string_view key, FwCfgNode value);

// Each stores the value and answers true where the node has one of the kind asked for. An integer
// does for a real, an array for a vector.
bool FwCfgGenericConvert(const FwCfgNode& node, int32_t& value);
bool FwCfgGenericConvert(const FwCfgNode& node, float& value);
bool FwCfgGenericConvert(const FwCfgNode& node, bool& value);
bool FwCfgGenericConvert(const FwCfgNode& node, std::string& value);  // a name or string
template <typename Element>
bool FwCfgGenericConvert(const FwCfgNode& node, std::vector<Element>& values) {
  if (node.type != FwCfgNode::Type::array) return false;
  values.clear();
  for (const FwCfgNode& member : node.members) {
    if (member.type == FwCfgNode::Type::comment) continue;
    if (!FwCfgGenericConvert(member, values.emplace_back())) return false;
  }
  return true;
}
template <typename Value>
bool FwCfgGenericFind(const FwCfgNode& dictionary, std::string_view key, Value& value) {
  const FwCfgNode* node = FwCfgNodeFind(dictionary, key);
  return node && FwCfgGenericConvert(*node, value);
}

}  // namespace rip
