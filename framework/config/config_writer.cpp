// A tree becomes configuration text.
#include <algorithm>
#include <cmath>
#include <limits>

#include "framework/config/config_text.h"
#include "framework/real_text.h"

namespace rip {
namespace {

using Type = FwCfgNode::Type;

constexpr char kLineEnd[] = "\r\n";

std::string real_text(float value) {
  // What is no number can't be read again.
  if (std::isnan(value)) value = 0;
  constexpr float kLargest = std::numeric_limits<float>::max();
  std::string text = real_to_text(std::clamp(value, -kLargest, kLargest), {'g', 8});
  return text.find_first_of(".e") == std::string::npos ? text + ".0" : text;
}

std::string string_text(std::string_view value) {
  std::string text = "(";
  for (char c : value) {
    switch (c) {
      case '\b':
        text += "\\b";
        break;
      case '\f':
        text += "\\f";
        break;
      case '\r':
        text += "\\r";
        break;
      case '\n':
        text += kLineEnd;
        break;
      case '(':
      case ')':
      case '\\':
        text += '\\';
        [[fallthrough]];
      default:
        text += c;
    }
  }
  return text + ")";
}

class Writer {
 public:
  Writer(bool indent, const FwCfgDeferred& deferred) : indent_(indent), deferred_(deferred) {}

  void members(const FwCfgNode& container, size_t depth) {
    bool after_key = false;
    FwCfgNode supplied;
    for (const FwCfgNode& member : container.members) {
      const bool waits = member.type == Type::deferred;
      if (waits && !(deferred_ && deferred_(supplied = member))) continue;
      const FwCfgNode& node = waits ? supplied : member;
      if (after_key && node.is_container()) text_ += kLineEnd;
      if (!after_key || node.is_container()) tabs(depth);
      write(node, depth);
      text_ += node.is_key ? " " : kLineEnd;
      after_key = node.is_key;
    }
  }

  std::string take() { return std::move(text_); }

 private:
  static constexpr size_t kMostTabs = 16;

  void tabs(size_t depth) { text_.append(std::min(depth, kMostTabs), '\t'); }

  void write(const FwCfgNode& node, size_t depth) {
    switch (node.type) {
      case Type::integer:
        text_ += std::to_string(node.integer);
        break;
      case Type::real:
        text_ += real_text(node.real);
        break;
      case Type::boolean:
        text_ += node.boolean ? "true" : "false";
        break;
      case Type::deferred:
        break;
      case Type::comment:
        text_ += "%" + node.text;
        break;
      case Type::name:
        text_ += "/" + node.text;
        break;
      case Type::string:
        text_ += string_text(node.text);
        break;
      case Type::array:
      case Type::dictionary:
        text_ += node.type == Type::array ? "[" : "<<";
        text_ += kLineEnd;
        members(node, depth + indent_);
        tabs(depth);
        text_ += node.type == Type::array ? "]" : ">>";
        text_ += kLineEnd;
    }
  }

  bool indent_;
  const FwCfgDeferred& deferred_;
  std::string text_;
};

}  // namespace

std::string FwCfgFormat(const FwCfgNode& root, bool indent, const FwCfgDeferred& deferred) {
  Writer writer(indent, deferred);
  writer.members(root, 0);
  return writer.take();
}

}  // namespace rip
