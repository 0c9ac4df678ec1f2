// What the page output controller has been told, and what follows from it for the pages that come:
// which device they are for, where they are painted, and whether they wait in a queue.
#pragma once

#include <string>

#include "core/devices/device_stubs.h"
#include "core/host_services.h"
#include "core/pagedev/output/output_device.h"
#include "core/pagedev/output/output_settings.h"

namespace rip {

extern OutputSettings controller_settings;  // for the controller's own sources
using ControllerStubs = DeviceStubs<struct PageOutputDevice>;

// Null for a name under which no device is mounted.
device_entry* device_for_pages(const std::string& name);
// The device on which page buffers are painted has them here, under this name.
device_entry* painting_files();
std::string paint_file_name();

PageBuffering page_buffering();
bool queues_pages();
const OutputDevice* output_device();  // null when nobody has it

// Of the controller's device type.
ParamResult controller_set_param(device_entry* device, const device_param* param);
int32_t controller_start_param(device_entry* device);
ParamResult controller_get_param(device_entry* device, device_param* param);

}  // namespace rip
