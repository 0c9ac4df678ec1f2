// Has the page output controller write a page like one that exists, as if it had been rendered: for
// those who put pages together from page buffers.
#pragma once

#include <vector>

#include "core/devices/device.h"
#include "core/pagedev/buffers/page_description.h"

namespace rip {

// All that describes the page but `NumBands`. The first answer that is not `accepted` ends it.
ParamResult pgb_set_params(device_entry* controller, const PageDescription& page);
// The page's own values of its plug-in's keys; after the others, which put the device's there.
// `failed` for a device that is unknown.
ParamResult pgb_set_plugin_params(device_entry* controller, const PageDescription& page);

// All that the page has, and no plate. Where there are colours Gray is an ink that is called so.
bool is_whole_page(std::string_view plate, std::string_view colorant_family, bool alone);
// The document's, without the number of the page and the mark of the plate.
std::string_view bare_job_name(const PageHeader& page);

// A status without a block size or without sizes is all zeros.
int32_t CallPageBufferStatusDevice(device_entry* device, device_status_record& status);

int32_t colorant_count(const PageColorant* list);
struct ColorantName {
  int32_t index;
  std::string_view name;
};
std::vector<ColorantName> colorant_name_map_build(const PageColorant* list);

}  // namespace rip
