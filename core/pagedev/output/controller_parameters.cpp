// The parameters of the page output controller.
#include "core/pagedev/output/controller_parameters.h"

#include <algorithm>

#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/device_settings.h"
#include "framework/format.h"

namespace rip {

// Holds the one set of settings that the whole controller shares. A parameter that is set goes to
// the table of known settings first, and then to the keys of the current output device, if there
// is one. Reading works out the derived settings anew before it looks anything up. To list the
// parameters, call `controller_start_param`, which resets the position, and then read without a
// name as often as it has counted.
OutputSettings controller_settings;

namespace {

// Position of the next nameless read, shared by the start and get calls.
int32_t next_param = 0;

// The device must be there, and one for page buffers must know where it has its files.
bool can_paint_on(const device_param& param) {
  device_entry* device = device_for_pages(std::string(param.text()));
  if (!device || device->type->device_number != page_buffer_device_type.device_number) {
    // A device of another kind is good enough when it exists; null turns into false here.
    return device;
  }
  device_param files = named_param("IODevice", {});
  // Accepted but empty is not enough: the files need a place.
  return device->type->get_param(device, &files) == ParamResult::accepted && files.length > 0;
}

// What the renderer may leave to the controller.
void derive_settings() {
  bool queued = queues_pages();
  bool converted = controller_settings.resampling_factor > 1 ||
                   controller_settings.multi_level_bits_per_sample != 0;
  controller_settings.multiple_copies = queued;
  // True for a preview whatever else holds. Otherwise the page must print, and a queued one must
  // also be resampled or multi-level.
  controller_settings.write_all_output = controller_settings.page_buffer_type == "Preview" ||
                                         (controller_settings.print_page && (!queued || converted));
  controller_settings.dynamic_bands = !queued && controller_settings.print_page;
  if (host_services.printer_buffer_size) {
    // Half of the buffer, in kilobytes: 67108864 bytes give 32768.
    size_t kilobytes = host_services.printer_buffer_size() / 2 / 1024;
    controller_settings.max_band_memory =
        static_cast<int32_t>(std::min<size_t>(kilobytes, INT32_MAX));
  }
  controller_settings.band_memory = controller_settings.min_band_compress_ratio;
}

}  // namespace

device_entry* device_for_pages(const std::string& name) {
  device_entry* device = device_find(name);
  return device && device->type ? device : nullptr;
}

device_entry* painting_files() {
  device_entry* device = device_for_pages(controller_settings.raster_rdwr);
  return device ? page_buffer_files(device) : nullptr;
}

std::string paint_file_name() {
  // Twelve bits of the separation count: 3 gives 00000003.RIP, and 4097 gives 00000001.RIP, the
  // same as 1. A preview gets FFFFFFFF.RIP, which no separation can reach.
  uint32_t number = controller_settings.page_buffer_type == "Preview"
                        ? UINT32_MAX
                        : static_cast<uint32_t>(controller_settings.separation) & 0xFFF;
  return FwFormat(FormatMode::plain, "%08X.RIP", number);
}

PageBuffering page_buffering() {
  // With no callback from the host the answer is `multiple`, so pages queue unless the throughput
  // is overridden.
  return host_services.page_buffering ? host_services.page_buffering() : PageBuffering::multiple;
}

bool queues_pages() {
  PageBuffering buffering = page_buffering();
  return !controller_settings.override_throughput &&
         (buffering == PageBuffering::parallel || buffering == PageBuffering::multiple);
}

const OutputDevice* output_device() {
  return host_services.find_output_device
             ? host_services.find_output_device(controller_settings.page_buffer_type)
             : nullptr;
}

ParamResult controller_set_param(device_entry* /*device*/, const device_param* param) {
  std::string_view name = param->key();
  bool paints = name == "RasterRDWR" || name == "RasterRedirectRDWR";
  // Checked before anything is stored, so a refused device leaves the old name in place. A value
  // that is no text passes on to the table, which answers wrong_type.
  if (paints && param->value_type == ParamType::string && !can_paint_on(*param)) {
    return ParamResult::configuration_error;
  }
  ParamResult result = set_output_setting(controller_settings, *param);
  // Looked up after storing, so that a new PageBufferType already finds its own device.
  const OutputDevice* device = output_device();
  if (result == ParamResult::ignored && device) {
    return set_device_setting(device->keys, controller_settings.device_values, *param);
  }
  if (result != ParamResult::accepted) return result;
  // A redirect device of its own has to be set after RasterRDWR, since this overwrites it.
  if (name == "RasterRDWR")
    controller_settings.raster_redirect_rdwr = controller_settings.raster_rdwr;
  // Each page says anew what is special about it.
  if (name == "BandWidth")
    controller_settings.collate_copies = controller_settings.reverse_page_order = false;
  // The values belong to the keys of one device. A new type drops them and starts from that
  // device's configured record, or from nothing when no device is found.
  if (name == "PageBufferType") {
    controller_settings.run_length = controller_settings.plugin_decompression = false;
    controller_settings.device_values.clear();
    if (device)
      controller_settings.device_values.assign(device->values.begin(), device->values.end());
  }
  // The plug-in may have a key of the same name. What that can't take is still good for the page.
  if (device) set_device_setting(device->keys, controller_settings.device_values, *param);
  return result;
}

int32_t controller_start_param(device_entry* /*device*/) {
  next_param = 0;
  int32_t count = 0;
  while (!output_setting_name(controller_settings, count).empty()) ++count;
  return ControllerStubs::accept(count);
}

ParamResult controller_get_param(device_entry* /*device*/, device_param* param) {
  constexpr int32_t kLongestName = 32;
  if (param->name && param->name_length > kLongestName) {
    ControllerStubs::refuse(DeviceError::limitcheck);
    return ParamResult::failed;
  }
  derive_settings();
  if (!param->name) {
    std::string_view name = output_setting_name(controller_settings, next_param++);
    // Points into the table's own names, which last as long as the program.
    param->name = name.data();
    param->name_length = static_cast<int32_t>(name.size());
  }
  return get_output_setting(controller_settings, *param);
}

}  // namespace rip
