// What the page output controller is told about the pages that come, parameter by parameter.
#pragma once

#include <bitset>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "core/devices/device.h"
#include "framework/plugin_records.h"

namespace rip {

// Each field is the parameter of its name.
struct OutputSettings {
  // The raster.
  int32_t band_width = 0;  // bits of a line
  int32_t band_height = 0;
  int32_t image_width = 0;
  int32_t image_height = 0;
  int32_t raster_depth = 1;
  int32_t raster_format = 0;
  int32_t num_channels = 1;
  int32_t interleaving_style = 1;
  std::string colorant_family;
  int32_t resampling_factor = 1;
  int32_t multi_level_bits_per_sample = 0;
  bool trim_page = false;
  int32_t trim_start = 0;
  int32_t trim_end = 0;

  // The separation.
  int32_t separation = 0;
  int32_t num_separations = 0;
  int32_t num_colorants = 0;
  std::string color_name;
  int32_t color_type = 0;
  float cyan = 0;
  float magenta = 0;
  float yellow = 0;
  float black = 0;

  // The page on its device.
  std::string page_buffer_type;  // the output device, "Preview" or "None"
  int32_t x_resolution = 0;
  int32_t y_resolution = 0;
  float x_res_frac = 0;
  float y_res_frac = 0;
  int32_t left_margin = 0;
  int32_t right_margin = 0;
  int32_t top_margin = 0;
  int32_t bottom_margin = 0;
  int32_t media_width = 0;
  int32_t media_height = 0;
  int32_t media_offset = 0;
  bool x_feed = false;
  bool media_center_page_width = false;
  bool media_center_page_length = false;
  int32_t advance_before = 0;
  int32_t advance_after = 0;
  bool cut_media = false;
  bool insert_sheet = false;
  bool negative_print = false;
  int32_t exposure = 0;
  int32_t input_attributes = 0;
  int32_t output_attributes = 0;
  int32_t ffff = 10000;
  int32_t num_copies = 1;
  bool collate_copies = false;
  bool reverse_page_order = false;

  // The job.
  std::string job_name = "Untitled";
  int32_t job_number = 0;
  int32_t page_number = 1;

  // The way out.
  bool print_page = true;  // false while the page is painted in several passes
  int32_t compress_bands = 7;
  float min_band_compress_ratio = 1;
  bool plugin_decompression = false;
  bool output_redirect = false;
  bool redirect_file_named_with_jobname = true;
  bool override_throughput = false;
  std::string raster_rdwr;           // the device for page buffers
  std::string raster_redirect_rdwr;  // the one for redirected pages
  int32_t num_bands = 1;

  // Run-length pages and screening accelerators.
  bool run_length = false;
  bool run_overlap = false;
  bool run_line_output = false;
  bool run_line_complete = false;
  std::string rle_screen_control;
  int32_t rle_screen_gen_num = 0;
  std::string accelerator;

  // Kept for those who set them.
  int32_t seek_unit = 1;
  int32_t thread_number = -1;
  int32_t trace_level = 0;

  // Told, not set.
  int32_t current_band = 0;
  int32_t bands_copied = 0;
  int32_t printer_status = 2147483520;
  std::string printer_message = "unknown error";
  bool multiple_copies = false;
  bool write_all_output = true;
  bool dynamic_bands = true;
  int32_t max_band_memory = 0;
  float band_memory = 1;
  bool compressed_by_rip = false;
  bool band_is_compressed = false;
  int32_t rip_can_compress = -1;

  std::vector<PageColorant> colorants;
  std::vector<std::string> paper_types;
  std::vector<uint32_t> device_values;  // the output device's record, as the job has changed it

  std::bitset<128> given;  // the parameters that were set, by their places in the table
};

// Neither looks after what a value means to the controller.
ParamResult set_output_setting(OutputSettings& settings, const device_param& param);
ParamResult get_output_setting(const OutputSettings& settings, device_param& param);
// The name of the readable parameter with this number; empty behind the last. Each that has been
// set can be read.
std::string_view output_setting_name(const OutputSettings& settings, int32_t number);
// Whether a page can be opened: the parameters that every page needs were given.
bool output_settings_suffice(const OutputSettings& settings);

}  // namespace rip
