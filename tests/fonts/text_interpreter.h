// What the bare interpreter needs to find fonts and to show text. For tests, fuzz targets and
// measurements.
#pragma once

#include <fstream>
#include <iterator>
#include <string>

#include "core/devices/boot_files.h"
#include "core/devices/device.h"
#include "core/devices/files/file_record.h"
#include "core/fonts/character_cache.h"
#include "core/fonts/encodings.h"
#include "core/fonts/font_bytes.h"
#include "core/fonts/fonts.h"
#include "core/host_services.h"
#include "core/interp/parameters/system_params.h"
#include "core/pagedev/page_device.h"
#include "tests/interp/bare_interpreter.h"
#include "tests/pagedev/kept_pages.h"

namespace rip {

// Leaves the interpreter inside a job's save.
inline bool start_text(const std::string& data_folder) {
  system_params = {};
  host_services = {};
  host_services.data_folder = data_folder;
  init_os_device();
  init_files_and_devices();
  mount_kept_pages();
  page_device_init();
  fonts_init();
  cache_limits_init();
  character_cache_limits_init();
  bool done = encodings_init() && run_text("systemdict begin");
  for (std::string_view name : {"internal.ps", "printing.ps", "errors.ps", "statusdict.ps",
                                "devices.ps", "pagedev.ps", "resources.ps", "fonts.ps"}) {
    for (const BootFile& file : boot_files())
      done = done && (file.name != name || run_text(file.text));
  }
  return done && run_text(
                     "<< /PageSize [595 842] /HWResolution [600 600] /ValuesPerComponent 2 >> "
                     "setpagedevice end save pop save pop");
}

inline void stop_text() {
  page_device_shutdown();
  shut_down_devices();
}

inline std::string file_contents(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline ByteSpan bytes_of(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Where the entry of a table lies in the directory of a TrueType or OpenType file.
inline size_t table_entry(const std::string& file, std::string_view tag) {
  size_t at = 12;
  while (file.compare(at, 4, tag) != 0) at += 16;
  return at;
}

inline std::string table_of(const std::string& file, std::string_view tag) {
  ByteReader entry(bytes_of(file), table_entry(file, tag) + 8);
  size_t offset = entry.u32();
  return file.substr(offset, entry.u32());
}

// Defines `name` in userdict as a string of these bytes, at most 65535.
inline bool define_bytes(const char* name, std::string_view bytes) {
  ps_object string;
  return make_string(bytes.data(), bytes.size(), string) &&
         dict_insert(userdict, ps_name(cache_name(name)), string);
}

}  // namespace rip
