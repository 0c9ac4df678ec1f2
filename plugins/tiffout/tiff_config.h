// How an operator sets up the TIFF device: the record that the program keeps and hands back with
// every page.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

#include "plugins/support/text.h"

namespace rip::plugin::tiffout {

struct TiffConfig {
  char color_gen[32];  // the colours to render in, where the program leaves that to the device
  char folder[257];
  char stem[257];
  char suffix[257];
  char format[32];  // strips and planes
  int32_t resolution_in_path;
  int32_t jobname_as_stem;
  int32_t delete_jobname_prefix;
  int32_t keep_jobname;
  int32_t reverse_bits;
  char byte_order[32];
  char compression[32];
  char anti_alias[32];
  char setup[768];  // for the program
  int32_t pad_to_32_bits;
  int32_t use_8dot3;
  int32_t reset_counter;
  int32_t run_command;
  int32_t command_window;
  char command[768];
  int32_t proxy_tag;
  int32_t description_type;
  char description[100];
};
static_assert(offsetof(TiffConfig, resolution_in_path) == 836 &&
                  offsetof(TiffConfig, setup) == 952 && offsetof(TiffConfig, description) == 2516,
              "Programs know where each field lies. New ones go to the end.");

}  // namespace rip::plugin::tiffout
