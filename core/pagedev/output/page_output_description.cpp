// From the controller's settings to the description of a page.
#include "core/pagedev/output/page_output_description.h"

#include <algorithm>
#include <string>

#include "core/host_services.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/pagedev/output/page_parameters.h"
#include "framework/integers.h"

namespace rip {

namespace {

// A page that was separated before it came is called by a number, and one of an ink with a long
// name by a part of that. But its colorant is the ink.
std::string ink_of(const OutputSettings& settings) {
  if (settings.colorants.size() != 1) return settings.color_name;
  const std::string ink = settings.colorants[0].name;
  const bool numbered = settings.color_name.starts_with("Separations-");
  return numbered || ink.size() >= sizeof PageHeader::color_name ? ink : settings.color_name;
}

// What follows the job's name in queues.
std::string separation_mark(const OutputSettings& settings) {
  const std::string ink = ink_of(settings);
  if (is_whole_page(ink, settings.colorant_family, settings.num_separations <= 1)) return {};
  if (ink == "Black") return " (K)";
  bool process = ink == "Cyan" || ink == "Magenta" || ink == "Yellow";
  return " (" + (process ? ink.substr(0, 1) : ink) + ")";
}

// Programs that print give the title behind their own name.
std::string_view document_title(std::string_view job_name) {
  constexpr std::string_view kBefore = "; document: ";
  size_t found = job_name.find(';');
  bool titled = found != std::string_view::npos && job_name.substr(found).starts_with(kBefore);
  return titled ? job_name.substr(found + kBefore.size()) : job_name;
}

// The mark is what tells the pages of a job apart, so a long title makes way for it.
void set_job_name(const OutputSettings& settings, PageHeader& page) {
  std::string mark = separation_mark(settings);
  std::string name = std::to_string(settings.page_number) + ". ";
  name += document_title(settings.job_name);
  size_t room = sizeof page.job_name - std::min(sizeof page.job_name - 1, mark.size());
  set_page_text(std::span(page.job_name, room), name);
  name = page.job_name + mark;
  set_page_text(page.job_name, name);
}

// The number by which older programs know an arrangement of channels.
int32_t color_type(const PageHeader& page) {
  if (page.num_channels == 1) return page.raster_depth == 1 ? 1 : 2;
  if (page.num_channels != 3 && page.num_channels != 4) return 0;
  return 2 * page.interleaving_style - 1 + (page.num_channels == 4);
}

void set_raster(const OutputSettings& settings, PageHeader& page) {
  page.image_width = page.raster_width = settings.image_width;
  page.image_height = page.raster_height = settings.image_height;
  page.data_width = settings.band_width;
  page.bytes_in_line = settings.band_width / 8;
  page.band_height = settings.band_height;
  page.num_channels = settings.num_channels;
  page.interleaving_style = settings.interleaving_style;
  page.raster_depth = settings.raster_depth;
  page.raster_format = settings.raster_format;
  std::fill_n(page.color_bits, 4, settings.raster_depth);
  page.color_type = settings.color_type ? settings.color_type : color_type(page);
  page.num_separations = settings.num_separations;
  set_page_text(page.colorant_family, settings.colorant_family);
  page.run_length = settings.run_length;
  page.run_overlap = settings.run_length && settings.run_overlap;
  set_page_text(page.accelerator, settings.accelerator);
  set_page_text(page.rle_screen_control, settings.rle_screen_control);
  if (!settings.rle_screen_control.empty()) page.rle_screen_gen_num = settings.rle_screen_gen_num;
  if (settings.band_height < 1) return;
  page.trim_start = settings.trim_start / settings.band_height;
  page.trim_end = settings.trim_end / settings.band_height;
}

// What a reader should have for a line of runs: whole bits a pixel, and four blocks at least.
int64_t run_line_bytes(int64_t width) {
  int64_t bits = 1;
  while (width > 0 && bits * width / 32 < 1032) bits *= 2;
  return (bits * width + 31) / 32 * 4;
}

// False for numbers that no raster has.
bool set_bands(PageHeader& page) {
  if (page.band_height < 1) return true;
  int64_t bands = (int64_t{page.image_height} + page.band_height - 1) / page.band_height;
  int64_t bytes = int64_t{page.band_height} * page.bytes_in_line;
  int32_t channels = std::max(page.num_channels, 1);
  if (page.interleaving_style == 4) bands *= channels;
  if (page.interleaving_style == 3 && __builtin_mul_overflow(bytes, channels, &bytes)) return false;
  if (page.run_length) bytes = run_line_bytes(page.image_width) * page.band_height;
  page.max_band = static_cast<int32_t>(bands);
  page.bytes_in_band = static_cast<int32_t>(bytes);
  return page.max_band == bands && page.bytes_in_band == bytes;
}

void set_media(const OutputSettings& settings, PageHeader& page) {
  page.x_resolution = settings.x_resolution;
  page.y_resolution = settings.y_resolution;
  page.x_res_frac = settings.x_res_frac;
  page.y_res_frac = settings.y_res_frac;
  page.media_width = settings.x_feed ? settings.media_height : settings.media_width;
  page.media_height = settings.x_feed ? settings.media_width : settings.media_height;
  page.media_offset = settings.media_offset;
  page.media_select = settings.input_attributes;
  page.output_attributes = settings.output_attributes;
  page.media_center_page_width = settings.media_center_page_width;
  page.media_center_page_length = settings.media_center_page_length;
  page.left_margin = settings.left_margin;
  page.right_margin = settings.right_margin;
  page.top_margin = settings.top_margin;
  page.bottom_margin = settings.bottom_margin;
  page.pre_page_feed = settings.advance_before;
  page.post_page_feed = settings.advance_after;
  page.cut_after_page = settings.cut_media;
  page.insert_sheet = settings.insert_sheet;
  page.image_negate = page.margin_negate = settings.negative_print;
  page.exposure = settings.exposure;
  page.trim_the_page = settings.trim_page;
  page.ffff = settings.ffff;
}

void set_colorants(const OutputSettings& settings, PageDescription& page) {
  set_page_text(page.header.color_name, settings.color_name);
  const float values[] = {settings.cyan, settings.magenta, settings.yellow, settings.black};
  // The looks of a single colorant; else the places of the process colorants.
  double scale = settings.num_channels == 1 ? 65535 : settings.num_channels <= 4 ? 1 : 0;
  for (int i = 0; i < 4; ++i) {
    page.header.color_values[i] = integer_from_double<int32_t>(values[i] * scale);
  }
  for (const PageColorant& colorant : settings.colorants) {
    PageColorant& added = page.add_colorant();
    PageColorant* next = added.next;
    added = colorant;
    added.next = next;
  }
}

}  // namespace

bool describe_page(const OutputSettings& settings, const OutputDevice* device,
                   PageDescription& page) {
  set_page_text(page.device_name, settings.page_buffer_type);
  if (device) {
    set_page_text(page.device_type, device->type);
    set_page_text(page.plugin, device->plugin);
    set_page_text(page.device_address, device->address);
    page.set_device_parameters(settings.device_values);
  }
  PageHeader& header = page.header;
  header.page_header_version = PageHeader::kVersion;
  set_raster(settings, header);
  set_media(settings, header);
  set_colorants(settings, page);
  for (const std::string& type : settings.paper_types) page.add_paper_type(type);
  header.compressed = settings.compress_bands;
  // The bands of a page that is screened late go to the accelerator, not to the plug-in.
  const bool plugin_decodes = settings.plugin_decompression && settings.rle_screen_control.empty();
  header.plugin_decompression = plugin_decodes ? settings.compress_bands : -1;
  header.no_copies = settings.num_copies;
  header.collate_copies = settings.collate_copies;
  header.queue_type = 1;
  header.job_number = host_services.current_job_number ? host_services.current_job_number() : 0;
  header.postscript_job_number = settings.job_number;
  header.document = job_in_file();
  header.page_number = settings.page_number;
  header.locked = host_services.holds_new_pages && host_services.holds_new_pages();
  header.paint_no = 1;
  set_job_name(settings, header);
  return set_bands(header);
}

}  // namespace rip
