// The command line of runjob.
#pragma once

#include <string>
#include <vector>

#include "core/boot_settings.h"
#include "tests/tools/page_setup.h"
#include "tests/tools/plugin_output.h"

namespace rip {

struct RunOptions {
  std::vector<std::string> files;
  size_t band_memory = 8192;  // KB
  double dl_band = 0.5;
  size_t memory_block = 0;  // MB; 0: address space as it is needed
  bool times = false;
  size_t workers = workers_for_machine();
  bool definition_cache = true;
  std::string screen_cache;  // empty: screens are made anew
  bool accelerator = false;
  std::string keep;
  bool screen_log = false;
  std::string device;  // an output plug-in
  DeviceSettingTexts device_settings;
  PageOptions pages;
};

// Ends the program after --help, and with status 2 when the line is wrong.
RunOptions read_options(int count, char** arguments);

}  // namespace rip
