// The lists of patches in a profile's file.
#include "calibration/patch_collector.h"

#include <algorithm>

namespace rip {
namespace {

using Type = FwCfgNode::Type;

// By PatchCollector::Key.
constexpr std::string_view kPatchKeys[] = {"", "NumPatches", "PatchName", "PatchColor",
                                           "MeasurementXYZ"};
// Filters a profile's nodes during parsing: the patch lists go straight into patches and
// color_values, while other nodes are kept for the parser. A key from kPatchKeys inside a top
// dictionary sets key_, and what follows goes to take_count or take_of_list until the value is
// complete. The lists fill the same patches by position, so known_count_ ties their lengths
// together. At list depth lie the list's own brackets and the patch names, at patch depth the
// subarrays and their numbers.
constexpr int kListDepth = 2, kPatchDepth = 3;

bool inconsistent() {
  return calprofile_set_error("Color tables have inconsistent sizes");
}

}  // namespace

FwCfgVerdict PatchCollector::calprofile_color_data_hook(const FwCfgNode& node, bool ended) {
  // The depth rises before a container's opening is handled and falls after its end, so both are
  // seen at the same depth.
  if (node.is_container() && !ended) ++depth_;
  FwCfgVerdict verdict = FwCfgVerdict::skip;
  if (key_ == Key::none) {
    const bool may_select = depth_ == 1 && node.is_key && node.type == Type::name;
    const auto* key = may_select ? std::find(kPatchKeys + 1, std::end(kPatchKeys), node.text)
                                 : std::end(kPatchKeys);
    if (key == std::end(kPatchKeys)) {
      verdict = FwCfgVerdict::keep;
    } else {
      // The index doubles as the enum's value, so kPatchKeys and Key must keep the same order.
      key_ = Key(key - kPatchKeys);
      in_list_ = 0;
      if (key_ == Key::colors) color_values.clear();
    }
  } else if (node.type != Type::comment) {
    const bool taken = key_ == Key::count ? take_count(node) : take_of_list(node, ended);
    if (!taken) verdict = FwCfgVerdict::fail;
  }
  if (ended) --depth_;
  return verdict;
}

bool PatchCollector::take_count(const FwCfgNode& node) {
  // A count is a single node, so the key is done with whatever comes of the checks.
  key_ = Key::none;
  if (node.type != Type::integer || node.integer <= 0) {
    return calprofile_set_error("Bad value for /NumPatches");
  }
  if (known_count_ && *known_count_ != size_t(node.integer)) {
    return calprofile_set_error("/NumPatches does not match size of color tables");
  }
  known_count_ = size_t(node.integer);
  return true;
}

bool PatchCollector::take_of_list(const FwCfgNode& node, bool ended) {
  const bool is_array = node.type == Type::array;
  if (is_array && depth_ == kListDepth) return !ended || end_list();
  if (key_ == Key::names) {
    if (node.type == Type::string && depth_ == kListDepth) {
      if (!begin_patch()) return false;
      patches[in_list_ - 1].set_name(node.text);
      return true;
    }
  } else if (depth_ == kPatchDepth) {
    if (is_array) return ended ? end_patch() : begin_patch();
    if (float number; FwCfgGenericConvert(node, number)) return take_number(number);
  }
  return calprofile_set_error("/%s array is invalid", kPatchKeys[int(key_)]);
}

bool PatchCollector::take_number(float number) {
  if (key_ == Key::colors) {
    color_values.push_back(number);
  } else if (in_patch_ < 3) {
    patches[in_list_ - 1].xyz[in_patch_] = number;
  } else {
    return calprofile_set_error("Too many values in /MeasurementXYZ subarray");
  }
  ++in_patch_;
  return true;
}

// The table grows with what the file has, whatever count that has announced.
bool PatchCollector::begin_patch() {
  if (known_count_ && in_list_ == *known_count_) return inconsistent();
  // The first list makes the patches and later ones revisit them. From here in_list_ counts the
  // open patch too, whose index is therefore in_list_ - 1.
  if (in_list_++ == patches.size()) patches.emplace_back();
  in_patch_ = 0;
  return true;
}

bool PatchCollector::end_patch() {
  if (key_ == Key::looks) {
    return in_patch_ == 3 ||
           calprofile_set_error("/MeasurementXYZ subarray does not have 3 values");
  }
  // The first patch fixes the number of components: after one of 4 values, one of 3 fails.
  if (in_list_ == 1) components = in_patch_;
  return (in_patch_ > 0 && in_patch_ == components) ||
         calprofile_set_error("/PatchColor subarrays have inconsistent sizes");
}

bool PatchCollector::end_list() {
  key_ = Key::none;
  if (known_count_ && *known_count_ != in_list_) return inconsistent();
  known_count_ = in_list_;
  return true;
}

}  // namespace rip
