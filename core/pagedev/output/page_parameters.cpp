// From a page's description back to the controller's parameters.
#include "core/pagedev/output/page_parameters.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "core/host_services.h"
#include "core/pagedev/output/colorant_param.h"
#include "core/pagedev/output/output_device.h"

namespace rip {
namespace {

using Params = std::vector<device_param>;

// The parameters go to the controller one at a time, in the order of the list. The first answer
// other than `accepted` is returned at once, and those told before it stay told.
ParamResult set_all(device_entry* controller, const Params& params) {
  for (const device_param& param : params) {
    const ParamResult result = controller->type->set_param(controller, &param);
    if (result != ParamResult::accepted) return result;
  }
  return ParamResult::accepted;
}

Params page_params(const PageDescription& described) {
  const PageHeader& page = described.header;
  // With a single channel the header holds a 16-bit amount, so 13107 becomes 0.2 and 65535 becomes
  // 1. With more channels the number goes out undivided, as a component number like those
  // `announce_process_colorants` sends, so a 4 stays 4.
  auto ink = [&](int i) {
    return static_cast<float>(page.color_values[i]) / (page.num_channels == 1 ? 65535 : 1);
  };
  // The header counts the trim in whole bands, the controller in lines. This is the line after the
  // last band, in 64 bits so that the product can't overflow. With bands of 100 lines, a
  // `trim_end` of 2 and an image of 250 lines it is 300, and `TrimEnd` becomes 249.
  const int64_t end = (page.trim_end + int64_t{1}) * page.band_height;
  return {
      integer_param("BandWidth", page.data_width),
      integer_param("BandHeight", page.band_height),
      integer_param("ImageWidth", page.image_width),
      integer_param("ImageHeight", page.image_height),
      integer_param("XResolution", page.x_resolution),
      integer_param("YResolution", page.y_resolution),
      integer_param("NumCopies", page.no_copies),
      integer_param("LeftMargin", page.left_margin),
      integer_param("RightMargin", page.right_margin),
      integer_param("TopMargin", page.top_margin),
      integer_param("BottomMargin", page.bottom_margin),
      integer_param("PageNumber", page.page_number),
      integer_param("CompressBands", page.compressed),
      integer_param("TraceLevel", 0),
      boolean_param("PrintPage", true),
      string_param("PageBufferType", described.device_name),
      integer_param("AdvanceBefore", page.pre_page_feed),
      integer_param("AdvanceAfter", page.post_page_feed),
      integer_param("MediaOffset", page.media_offset),
      integer_param("MediaWidth", page.media_width),
      boolean_param("NegativePrint", page.image_negate),
      integer_param("Exposure", page.exposure),
      string_param("JobName", bare_job_name(page)),
      boolean_param("CutMedia", page.cut_after_page),
      integer_param("TrimStart", int32_t(std::min<int64_t>(
                                     int64_t{page.trim_start} * page.band_height, INT32_MAX))),
      integer_param("TrimEnd", int32_t(std::min<int64_t>(end, page.image_height) - 1)),
      boolean_param("TrimPage", page.trim_the_page),
      integer_param("InputAttributes", page.media_select),
      integer_param("ColorType", page.color_type),
      string_param("ColorName", page.color_name),
      real_param("Cyan", ink(0)),
      real_param("Magenta", ink(1)),
      real_param("Yellow", ink(2)),
      real_param("Black", ink(3)),
      integer_param("RasterDepth", page.raster_depth),
      boolean_param("MediaCenterPageWidth", page.media_center_page_width),
      real_param("XResFrac", page.x_res_frac),
      real_param("YResFrac", page.y_res_frac),
      boolean_param("RunLength", page.run_length),
      boolean_param("RunOverlap", page.run_overlap),
      integer_param("MediaHeight", page.media_height),
      integer_param("OutputAttributes", page.output_attributes),
      integer_param("NumSeparations", page.num_separations),
      integer_param("JobNumber", page.job_number),
      boolean_param("PluginDecompression", page.plugin_decompression >= 0),
      boolean_param("InsertSheet", page.insert_sheet),
      boolean_param("MediaCenterPageLength", page.media_center_page_length),
      integer_param("RasterFormat", page.raster_format),
      integer_param("NumChannels", page.num_channels),
      string_param("ColorantFamily", page.colorant_family),
      integer_param("InterleavingStyle", page.interleaving_style),
      integer_param("NumColorants", colorant_count(page.colorants)),
      integer_param("MultiLevelBitsPerSample", 0),
      boolean_param("XFeed", false),  // the header's media size is turned already
      integer_param("FFFF", page.ffff),
  };
}

// `index` is the colorant's place in the list and is told apart from its channel, since the
// colorants of a sheet all have channel 0.
ParamResult set_colorant(device_entry* controller, const PageColorant& colorant, int32_t index) {
  ColorantParam told(index, colorant.channel, colorant.name, colorant.srgb_equivalent,
                     colorant.cmyk_equivalent, colorant.special_handling, colorant.neutral_density);
  return set_all(controller, {told.param()});
}

// The names travel as one array whose elements have no key of their own. A page without paper
// types still sends the array, empty.
ParamResult set_paper_types(device_entry* controller, const PagePaperType* type) {
  Params names;
  for (; type; type = type->next) names.push_back(string_param("", type->name));
  return set_all(controller, {list_param("PaperType", ParamType::array, names)});
}

// Needs a key that isn't empty, as its first character is skipped. The value is read from `record`
// at the key's own offset.
std::optional<device_param> key_param(const ConfigKey& key, const char* record) {
  const std::string_view name = key.key + 1;
  const char* field = record + key.offset;
  // A text that fills its field has no terminator, so the search for one ends at the field's size.
  if (key.kind == ConfigKind::text) return string_param(name, {field, strnlen(field, key.size)});
  device_param param = integer_param(name, 0);
  // Copied as bytes, because the record promises no alignment. For a real or a boolean the bits
  // stay as they are and only the type is changed below.
  std::memcpy(&param.value.integer, field, sizeof param.value.integer);
  if (key.kind == ConfigKind::real) param.value_type = ParamType::real;
  if (key.kind == ConfigKind::boolean) param.value_type = ParamType::boolean;
  // Still an integer here without being declared as one: a kind that can't be told, which makes
  // the caller fail.
  if (param.value_type == ParamType::integer && key.kind != ConfigKind::integer) return {};
  return param;
}

}  // namespace

// Gray counts as the whole page only when it is the sole separation and the family is empty or
// DeviceGray. Beside other separations, or in a family with colours, it is a plate.
bool is_whole_page(std::string_view plate, std::string_view colorant_family, bool alone) {
  const bool has_colors = !colorant_family.empty() && colorant_family != "DeviceGray";
  return plate.empty() || plate == "Composite" || (plate == "Gray" && alone && !has_colors);
}

// The controller puts the page's number before it, and the separation's mark behind.
std::string_view bare_job_name(const PageHeader& page) {
  // On page 3, the plate "3. Report (Cyan)" gives "Report". The result is a view into the header's
  // text and lasts no longer than that.
  std::string_view name = page.job_name;
  if (const std::string number = std::to_string(page.page_number) + ". ";
      name.starts_with(number)) {
    name.remove_prefix(number.size());
  }
  // A whole page keeps its brackets, since "Report (final)" may be the document's own name.
  const bool marked =
      !is_whole_page(page.color_name, page.colorant_family, page.num_separations <= 1) &&
      name.ends_with(')');
  // Only the last bracket goes, so "Report (final) (Cyan)" keeps "(final)". Without " (" the
  // search finds nothing and the name stays whole.
  return marked ? name.substr(0, name.rfind(" (")) : name;
}

ParamResult pgb_set_params(device_entry* controller, const PageDescription& page) {
  ParamResult result = set_all(controller, page_params(page));
  int32_t index = 0;
  // Colorants are numbered from 0 in list order. A refusal ends the loop and also keeps the paper
  // types from being sent.
  for (const PageColorant* one = page.header.colorants; one && result == ParamResult::accepted;
       one = one->next) {
    result = set_colorant(controller, *one, index++);
  }
  return result == ParamResult::accepted ? set_paper_types(controller, page.header.paper_types)
                                         : result;
}

ParamResult pgb_set_plugin_params(device_entry* controller, const PageDescription& page) {
  const auto& find = host_services.find_output_device;
  const OutputDevice* device = find ? find(page.device_name) : nullptr;
  if (!device) return ParamResult::failed;
  const ConfigData* values = page.header.device_parameters;
  // Each value takes four bytes, so a device with three values needs a record of 12. A record of
  // any other size doesn't fit the keys' offsets; it is passed over and the device's values stand.
  if (!values || values->size != device->values.size() * 4) return ParamResult::accepted;
  for (const ConfigKey& key : device->keys) {
    if (!*key.key) continue;
    const auto param = key_param(key, reinterpret_cast<const char*>(values->data));
    // Only `failed` ends this loop. Other answers are passed over, unlike in `pgb_set_params`, and
    // the remaining keys are still told.
    if (!param || set_all(controller, {*param}) == ParamResult::failed) return ParamResult::failed;
  }
  return ParamResult::accepted;
}

int32_t CallPageBufferStatusDevice(device_entry* device, device_status_record& status) {
  status = {};
  const int32_t result = device->type->status_device(device, &status);
  // A full device, with a total but nothing free, keeps its status; only when both sizes are zero
  // is it cleared. The device's own answer is returned either way.
  if (status.block_size == 0 || (status.total_bytes == 0 && status.free_bytes == 0)) status = {};
  return result;
}

int32_t colorant_count(const PageColorant* list) {
  return static_cast<int32_t>(colorant_name_map_build(list).size());
}

// Entries keep the list's order, and colorants that share a channel each get one. The names are
// views, so the map must not outlive the list. A null list gives an empty map, and so a count of
// 0.
std::vector<ColorantName> colorant_name_map_build(const PageColorant* list) {
  std::vector<ColorantName> map;
  for (; list; list = list->next) map.push_back({list->channel, list->name});
  return map;
}

}  // namespace rip
