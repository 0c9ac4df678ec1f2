// The printer's configuration record.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "framework/plugin_records.h"
#include "plugins/support/text.h"

namespace rip::plugin::jetprint {

constexpr size_t kTrays = 4;  // manual feed, main, and two optional ones

struct JetprintConfig {
  char calibration_file[32];
  char correction_file[32];
  char anti_alias[32];
  char tray_papers[kTrays][32];
  char tray[32];
  char output_bin[32];
  char destination[32];
  char port[32];
  int32_t copies;
  int32_t fit_page;
  int32_t add_separator;
  int32_t tiling;
  int32_t duplex;
  int32_t rotate;
  char file_name[32];
  char file_extension[32];
  char folder[256];
  int32_t over_rip;  // only carried
  char setup[2500];
};
static_assert(sizeof(JetprintConfig) == 3200 && offsetof(JetprintConfig, copies) == 352 &&
              offsetof(JetprintConfig, folder) == 440 && offsetof(JetprintConfig, setup) == 700);

// The choices that the plug-in itself tells apart.
constexpr std::string_view kTopBin = "Top (Face Down)", kToPort = "Output Port", kToFile = "File";

std::span<const ConfigKey> config_keys();
JetprintConfig default_config();

}  // namespace rip::plugin::jetprint
