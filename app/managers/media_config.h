// When a device's media is fed and cut, and when the operator is warned of its end. Lengths are
// inches; the units are those that he sees.
#pragma once

#include <string_view>

#include "framework/config/config_resources.h"

namespace rip {

struct MediaConfig {
  ConfigFlag disabled = false;  // no accounts, and no cuts but that after each page
  ConfigFlag on_line_developer = false;
  ConfigFlag cut_after_job = false;
  ConfigFlag cut_after_each_page = false;
  ConfigFlag cut_after_pages = false;
  int32_t pages_before_cut = 0;
  ConfigFlag cut_before_length = false;
  float length_before_cut = 0;
  float warnings[3] = {};  // the longest first
  float post_job_feed = 0;
  float pre_page_feed = 0;
  float pre_cut_feed = 0;
  float built_in_feed_length = 0;
  float built_in_cut_length = 0;
  float manual_feed_length = 0;
  float manual_cut_length = 0;
  float min_length_before_cut = 0;
  ConfigName warn_unit = "feet";
  ConfigName feed_unit = "inches";
};

extern MediaConfig media_config;  // of the current output device
extern const FwCfgRecordDescriptor kMediaConfigRecord;

bool IsMediaManagedDevice(std::string_view device);
// The device's own, or else the usual one, which is also that of no device.
MediaConfig LoadMediaConfig(std::string_view device);
bool SaveMediaConfig(MediaConfig config, std::string_view device);
// Saves it, warns of cuts that come sooner than the operator may think, and puts it into effect.
bool ChangeMediaConfig(const MediaConfig& config, std::string_view device);
bool ResetMediaConfigToFactory();

}  // namespace rip
