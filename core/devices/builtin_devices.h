// The device types that are always there.
#pragma once

#include "core/devices/device.h"

namespace rip {

extern device_type os_device_type;           // 0: files in folders
extern device_type null_device_type;         // 1: swallows what is written
extern device_type boot_device_type;         // 3: the PostScript compiled into the program
extern device_type monitor_device_type;      // 6: text for the operator
extern device_type progress_device_type;     // 9: activities and how far they are
extern device_type single_file_device_type;  // 10: one file of the os device
extern device_type absolute_device_type;     // 17: a device of another type for each path
extern device_type resource_device_type;     // 21: files by the paths of resources
extern device_type calendar_device_type;     // 51: date and time

// Where the files of an os device lie; empty for any other device, and for null.
std::string os_device_folder(device_entry* device);

}  // namespace rip
