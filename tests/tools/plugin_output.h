// For runjob --device: finished pages go to an output plug-in, as they would from a queue.
#pragma once

#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "framework/plugin_records.h"

namespace rip {

using DeviceSettingTexts = std::vector<std::pair<std::string, std::string>>;

// The plug-in takes `folder` for the data folder, which would not outlast the run. Throws
// std::runtime_error when there is no such plug-in, or it refuses a setting.
void load_output_plugin(const std::filesystem::path& data_folder, const std::string& name,
                        const DeviceSettingTexts& settings, const std::string& folder);

// These do nothing without one.
void send_to_plugin(const std::string& page_buffer, const PageHeader& page, const std::string& job);
bool end_plugin_job();  // false when the device has reported an error since the last call
void unload_output_plugin();

}  // namespace rip
