// Reading and checking the description of a target.
#include "calibration/caltarget.h"

#include <algorithm>

#include "calibration/calprofile.h"
#include "calibration/record_text.h"
#include "calibration/services.h"

namespace rip {
namespace {

// Says whether the file's values are tints.
bool read_channels(const FwCfgNode& keys, caltarget& target, bool& subtractive) {
  using Kind = calprofile_color_kind;
  // Holds for a plain list of channel names as well as for CMYK; only the names of the gray and
  // RGB spaces turn it off.
  subtractive = true;
  // The key may hold a list of channels or the name of a space. The list is tried first, and a
  // name is then turned into the channels of its kind.
  if (FwCfgGenericFind(keys, "PatchColorSpace", target.channels)) return true;
  std::string space;
  if (!FwCfgGenericFind(keys, "PatchColorSpace", space)) return false;
  for (Kind kind : {Kind::gray, Kind::rgb, Kind::cmyk}) {
    if (space != calprofile_space_name(kind)) continue;
    target.channels = calprofile_channels_of(kind);
    subtractive = kind == Kind::cmyk;
    return true;
  }
  return calibration_refuse("Unhandled PatchColorSpace in %s\n", target.name);
}

// Tries a flat list, one value for each patch, and then a list of lists. A flat value is wrapped
// in a list of one, so both forms are stored alike and `nested` tells them apart.
bool read_colors(const FwCfgNode& keys, caltarget& target, bool subtractive) {
  std::vector<float> flat;
  target.nested = !FwCfgGenericFind(keys, "PatchColor", flat);
  if (!target.nested) {
    for (float value : flat) target.patch_colors.push_back({value});
  } else if (!FwCfgGenericFind(keys, "PatchColor", target.patch_colors)) {
    return false;
  }
  for (std::vector<float>& color : target.patch_colors) {
    // A file's tint of 0.3 becomes 0.7 and no ink becomes 1, so that from here on 1 is paper for
    // every kind of target.
    for (float& value : color) value = subtractive ? 1 - value : value;
  }
  return true;
}

// Either key will do. The names must match the target's channels, which check_colors insists on,
// hence the change of Monochrome to Gray.
bool read_colorants(const FwCfgNode& keys, caltarget& target) {
  if (FwCfgGenericFind(keys, "PatchColorant", target.patch_colorants)) return true;
  if (!FwCfgGenericFind(keys, "PatchGroup", target.patch_colorants)) return false;
  std::ranges::replace(target.patch_colorants, std::string("Monochrome"), std::string("Gray"));
  return true;
}

bool read_keys(const FwCfgNode& keys, caltarget& target) {
  auto get = [&](const char* key, auto& value) { return FwCfgGenericFind(keys, key, value); };
  bool subtractive;
  // The order matters in two places: the name is read first because read_channels puts it in its
  // alert, and read_channels sets `subtractive` before read_colors uses it. The first key that
  // cannot be read ends the chain, so every key here is required.
  return get("TargetName", target.name) && read_channels(keys, target, subtractive) &&
         get("NumberOfPages", target.page_count) && get("PageWidth", target.page_width) &&
         get("PageHeight", target.page_height) && get("PageReferenceX", target.reference_x) &&
         get("PageReferenceY", target.reference_y) &&
         get("PageReferenceName", target.reference_names) &&
         get("NumberOfPatches", target.patch_count) && get("PatchName", target.patch_names) &&
         read_colors(keys, target, subtractive) && get("PatchPage", target.patch_pages) &&
         get("PatchWidth", target.patch_widths) && get("PatchHeight", target.patch_heights) &&
         get("PatchOriginX", target.patch_origin_x) && get("PatchOriginY", target.patch_origin_y) &&
         read_colorants(keys, target);
}

// Later code indexes these lists by patch without looking at their sizes, so this must hold before
// any of it runs. A negative count matches no list and is refused too.
bool check_lengths(const caltarget& target) {
  auto fits = [&](const char* key, const auto& list) {
    return std::ssize(list) == target.patch_count ||
           calibration_refuse(std::string("Length of ") + key + " != NumberOfPatches in %s\n",
                              target.name);
  };
  return fits("PatchName", target.patch_names) && fits("PatchColor", target.patch_colors) &&
         fits("PatchPage", target.patch_pages) && fits("PatchWidth", target.patch_widths) &&
         fits("PatchHeight", target.patch_heights) && fits("PatchOriginX", target.patch_origin_x) &&
         fits("PatchOriginY", target.patch_origin_y) &&
         fits("PatchColorant", target.patch_colorants);
}

bool check_colors(const caltarget& target) {
  for (const std::vector<float>& color : target.patch_colors) {
    // With this, a channel's index is also a valid index into each nested colour, which
    // caltarget_patch_value depends on.
    if (target.nested && color.size() != target.channels.size()) return false;
    // Asking whether a value is inside the range, and not whether it is outside, also refuses one
    // that is not a number.
    if (!std::ranges::all_of(color, [](float value) { return value >= 0 && value <= 1; })) {
      return calibration_refuse("A PatchColor is < 0 or > 1 in %s\n", target.name);
    }
  }
  // Gives a count, where anything but zero means yes.
  auto is_channel = [&](const std::string& name) {
    return std::ranges::count(target.channels, name);
  };
  return std::ranges::all_of(target.patch_colorants, is_channel) ||
         calibration_refuse(
             "An element of PatchColorant does not match a color from PatchColorSpace in %s\n",
             target.name);
}

// Counts the values that are not exactly paper. {1, 0.4, 1, 1} has one ink, {1, 1, 1, 1} none, and
// two or more make a mix.
size_t inks_of(const caltarget& target, size_t patch) {
  return size_t(std::ranges::count_if(target.patch_colors[patch], [](float v) { return v != 1; }));
}

// A channel that has patches needs exactly one without ink among them. A channel with no patches
// at all passes, so a target need not measure all that it names.
bool check_paper_patch(const caltarget& target, const std::string& channel) {
  const std::vector<size_t> patches = caltarget_patches_of(target, channel);
  const auto papers = std::ranges::count_if(patches, [&](size_t i) { return !inks_of(target, i); });
  if (papers > 1) {
    return calibration_refuse("PatchColorant %s has 2 white point patches in %s\n", channel,
                              target.name);
  }
  return papers == 1 || patches.empty() ||
         calibration_refuse("PatchColorant %s does not have a white-point patch in %s\n", channel,
                            target.name);
}

bool check_order(const caltarget& target, const std::string& channel) {
  const std::vector<size_t> patches = caltarget_patches_of(target, channel);
  // Looks back at the patch before, so it may only be called from the second patch on.
  auto step = [&](size_t i) {
    return caltarget_patch_value(target, patches[i]) -
           caltarget_patch_value(target, patches[i - 1]);
  };
  // The first two patches set the direction and the rest must keep to it; equal neighbours are
  // allowed. An equal first pair counts as rising, so 0.5, 0.5, 0.4 is refused while 0.5, 0.4, 0.4
  // passes. Lists of two or fewer pass without a comparison.
  for (size_t i = 2; i < patches.size(); ++i) {
    if (step(1) >= 0 ? step(i) < 0 : step(i) > 0) {
      return calibration_refuse("PatchColorant %s is not monotonic in %s\n", channel, target.name);
    }
  }
  return true;
}

bool check(const caltarget& target) {
  if (target.channels.empty())
    return calibration_refuse("Invalid PatchColorSpace in cmyk target\n");
  auto each_channel = [&](auto test) {
    return std::ranges::all_of(target.channels, [&](auto& name) { return test(target, name); });
  };
  // Lengths come first and colours second, since the tests for each channel index the lists by
  // patch and pick values by channel. The first failure stops the rest, so one alert is shown and
  // not a row of them.
  return check_lengths(target) && check_colors(target) && each_channel(check_paper_patch) &&
         each_channel(check_order);
}

}  // namespace

std::optional<caltarget> caltarget_parse(std::string_view text) {
  FwCfgNode root;
  if (FwCfgError error; FwCfgParse(text, root, error) != FwCfgResult::ok) return {};
  const FwCfgNode* keys = FwCfgNodeFind(root, "Target");
  caltarget target;
  // A missing section is caught before it is dereferenced, and the checks run only on a target
  // that was read completely.
  const bool sound = keys && keys->type == FwCfgNode::Type::dictionary &&
                     read_keys(*keys, target) && check(target);
  return sound ? std::optional(std::move(target)) : std::nullopt;
}

std::optional<caltarget> caltarget_read(std::string_view path) {
  const std::optional<std::string> text = read_record_text(path);
  return text ? caltarget_parse(*text) : std::nullopt;
}

// A target that came through caltarget_parse has at least one channel, so -1 is for one that was
// not filled from a file.
int caltarget_channel_count(const caltarget& target) {
  if (!target.channels.empty()) return int(target.channels.size());
  calibration_refuse("Unrecognised color space in target file");
  return -1;
}

// The channel is the one named as the patch's colorant, not the one whose value shows ink. That is
// how a patch of bare paper still belongs to a channel.
int caltarget_patch_channel(const caltarget& target, size_t patch) {
  auto found = std::ranges::find(target.channels, target.patch_colorants[patch]);
  const bool measures = found != target.channels.end() && inks_of(target, patch) <= 1;
  return measures ? int(found - target.channels.begin()) : -1;
}

// The view points into the target's own list of names, so it lasts only as long as that list is
// left alone.
std::string_view caltarget_patch_channel_name(const caltarget& target, size_t patch) {
  const int channel = caltarget_patch_channel(target, patch);
  return channel < 0 ? std::string_view() : target.channels[size_t(channel)];
}

float caltarget_patch_value(const caltarget& target, size_t patch) {
  // A flat colour has just one value, at 0. For a nested one the channel picks it: {1, 0.4, 1, 1}
  // gives 0.4 when the colorant is the second channel. The lower limit keeps the -1 of a mix from
  // being used as an index.
  const int channel = target.nested ? std::max(caltarget_patch_channel(target, patch), 0) : 0;
  return target.patch_colors[patch][size_t(channel)];
}

// Keeps the order of the file, which check_order relies on. The channel's paper patch is included
// and mixes are left out.
std::vector<size_t> caltarget_patches_of(const caltarget& target, std::string_view channel) {
  std::vector<size_t> patches;
  for (size_t i = 0; i < target.patch_colorants.size(); ++i) {
    if (target.patch_colorants[i] == channel && inks_of(target, i) <= 1) patches.push_back(i);
  }
  return patches;
}

}  // namespace rip
