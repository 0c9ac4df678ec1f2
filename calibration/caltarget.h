// A calibration target: the patches of a chart, and the channel that each of them measures. Colours
// run from 0 to 1, which is paper, whatever the file has.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

struct caltarget {
  std::string name;
  std::vector<std::string> channels;
  int32_t page_count = 0;
  float page_width = 0, page_height = 0;  // in points, as all places are
  std::vector<float> reference_x, reference_y;
  std::vector<std::string> reference_names;

  int32_t patch_count = 0;  // each of the lists below has so many
  std::vector<std::string> patch_names;
  std::vector<std::vector<float>> patch_colors;  // one value, or with `nested` one for each channel
  bool nested = false;
  std::vector<int32_t> patch_pages;
  std::vector<float> patch_widths, patch_heights, patch_origin_x, patch_origin_y;
  std::vector<std::string> patch_colorants;
};

// `path` is a resource's, or with "%os%" that of a file in the data folder. What is wrong with the
// patches is said in an alert; a file that is missing or malformed is for the caller to report.
std::optional<caltarget> caltarget_read(std::string_view path);
std::optional<caltarget> caltarget_parse(std::string_view text);

int caltarget_channel_count(const caltarget& target);
inline const std::string& caltarget_channel_name(const caltarget& target, size_t index) {
  return target.channels[index];
}
// -1 and empty for a patch that mixes channels.
int caltarget_patch_channel(const caltarget& target, size_t patch);
std::string_view caltarget_patch_channel_name(const caltarget& target, size_t patch);
// Of one that measures a channel.
float caltarget_patch_value(const caltarget& target, size_t patch);
// Those that measure it, in their order.
std::vector<size_t> caltarget_patches_of(const caltarget& target, std::string_view channel);

}  // namespace rip
