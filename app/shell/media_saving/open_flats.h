// The sheets that are being filled and the pages on them, as the file "MESCNTL" keeps them, and the
// files "Queued N" those that wait for their jobs. Sizes are in points, from the sheet's top left
// corner.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_fields.h"
#include "framework/config/config_tree.h"

namespace rip {

// Each has the rules of those before it.
enum FlatStrategy : int32_t {
  kAnyOrder = 0,
  kBySeparation = 1,    // a flat has plates of one ink
  kByPagePosition = 2,  // the plates of a page lie at the same place on their flats
  kByJob = 3,           // a flat has pages of one job
};
constexpr const char* kFlatStrategyNames[] = {
    "none", "by separation", "by separation, page position", "by separation, page position, job"};

struct PagePosition {
  static constexpr int32_t kNormal = 1, kRotate90 = 2;

  float x = 0;
  float y = 0;
  float xx = 0;  // the far corner, with the margin
  float yy = 0;
  int32_t orientation = kNormal;
};

struct FlatPage {
  ConfigText<256> job_name;
  ConfigName pgb_name;
  float x_resolution = 0;
  float y_resolution = 0;
  ConfigName device_name;
  int32_t raster_depth = 0;
  ConfigText<64> color_name;
  int32_t flat_number = -1;
  float width = 0;  // before it is turned
  float height = 0;
  PagePosition position;

  // ---- From its page buffer ----
  int32_t job_number = 0;
  std::string key;  // the same for all plates of a page
  int32_t channels = 1;
  uint64_t bytes_on_flat = 0;  // at most
  // All else that the pages of a flat must agree in, because the flat can only say it once.
  std::string kind;
};

// Where the next page goes.
struct FlatCursor {
  float x = 0;
  float y = 0;
  float width = 0;
  float height = 0;  // of the row so far
};

struct OpenFlat {
  int32_t number = 0;
  int32_t strategy = kAnyOrder;
  float coverage = 0;  // in per cent
  ConfigFlag full = false;
  float x_resolution = 0;
  float y_resolution = 0;
  float media_width = 0;
  float media_height = 0;  // of a roll it grows with the pages
  int32_t raster_depth = 0;
  ConfigFlag roll_fed = false;
  ConfigName device_name;
  ConfigName device_type;
  ConfigText<64> color;
  int32_t group = 0;             // the flats of one group register with each other
  ConfigFlag is_closed = false;  // the group takes no more pages, as one of its flats has gone
  std::vector<std::string> paper_types;
  FlatCursor cursor;
  std::vector<FlatPage> pages;  // in the order of their placing

  int64_t begun = 0;  // in milliseconds; its oldest page tells
};

struct MediaSavingSettings {
  int32_t strategy = kAnyOrder;
  ConfigFlag visible = false;  // the window
  ConfigName margin_units = "inches";
  float margin = 0;  // between pages, in points
  ConfigFlag time_out = false;
  ConfigName time_units = "minutes";
  float time = 1;  // that a flat waits for more pages, in minutes
};

struct MediaSavingState {
  MediaSavingSettings settings;
  int32_t max_flat_number = 0;
  std::vector<OpenFlat> flats;
};

MediaSavingSettings within_bounds(MediaSavingSettings settings);

// Takes what is sound, also of a file that has an error. Numbers that make no sense are put right;
// flats that have such are left out.
FwCfgResult read_media_saving_state(FwCfgNode root, MediaSavingState& state);
FwCfgNode media_saving_tree(const MediaSavingState& state);

std::string flat_name(int32_t number);
bool is_flat_name(std::string_view job);

// The job that puts the flat together, and then deletes its pages.
std::string flat_description(const OpenFlat& flat);

}  // namespace rip
