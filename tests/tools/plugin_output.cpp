// Pages for an output plug-in: a byte for each sample, and the planes of a band one behind the
// other.
#include "tests/tools/plugin_output.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <stdexcept>

#include "core/devices/device_stubs.h"
#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/device_settings.h"
#include "host/plugins/device_output.h"
#include "platform/clock.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {
namespace {

namespace fs = std::filesystem;

// Lines in a band, and how many bands can be with the device at the same time.
constexpr int kBandHeight = 64, kBuffers = 4;

// Owned here from load_output_plugin to unload_output_plugin. Null means that no plug-in was asked
// for.
DevicePlugin* plugin = nullptr;
// The plug-in's settings. Page headers point into it, so it must not change its size while a page
// is being sent.
std::vector<uint32_t> record;
// The plug-in's call block keeps a pointer to these characters, so they have to stay put as long
// as it is loaded.
std::string own_folder;
// The first says whether the plug-in has a job to end. The second gathers failures until
// end_plugin_job reports them.
bool job_has_pages = false, device_failed = false;

// Looks through all folders below Devices and takes the first file of that name. A missing folder
// throws from the iterator, and that is a std::runtime_error, too.
fs::path find_plugin(const fs::path& data_folder, const std::string& name) {
  for (const fs::directory_entry& entry :
       fs::recursive_directory_iterator(data_folder / "Devices")) {
    if (entry.path().filename() == name + ".i32") return entry.path();
  }
  throw std::runtime_error("there is no output plug-in " + name);
}

// The text is tried as each type that it could be.
void set_key(std::span<const ConfigKey> keys, const std::string& key, const std::string& value) {
  // The first reading that the plug-in accepts wins, and the string comes first: "300" is tried as
  // a string, as 300 and as 300.0, but "2.5" not as an integer.
  std::vector<device_param> readings = {string_param(key, value)};
  char* end = nullptr;
  const double number = std::strtod(value.c_str(), &end);
  // The whole text has to be a number. The limit keeps the conversion to int32_t within its range
  // and shuts out infinities and NaN.
  if (!value.empty() && !*end && std::abs(number) < 2e9) {
    if (number == int32_t(number)) readings.push_back(integer_param(key, int32_t(number)));
    readings.push_back(real_param(key, float(number)));
  }
  if (value == "true" || value == "false") readings.push_back(boolean_param(key, value == "true"));
  for (const device_param& reading : readings) {
    if (set_device_setting(keys, record, reading) == ParamResult::accepted) return;
  }
  throw std::runtime_error("the plug-in does not take " + key + " " + value);
}

// Describes the page as read_band lays it out, not as it is stored. Lines are filled up to whole
// words: 1001 pixels take 1004 bytes, or 8032 bits. A page of 130 lines has (130 + 63) / 64 = 3
// bands.
PageHeader header_for(const PageHeader& page, const std::string& job) {
  PageHeader header = page;
  set_page_text(header.job_name, std::to_string(page.page_number) + ". " + job);
  header.left_margin = header.right_margin = header.top_margin = header.bottom_margin = 0;
  header.media_center_page_width = header.media_center_page_length = 0;
  header.raster_depth = 8;
  header.interleaving_style = page.num_channels == 1 ? 1 : 3;
  header.run_length = 0;
  header.bytes_in_line = (page.image_width + 3) / 4 * 4;
  header.data_width = header.bytes_in_line * 8;
  header.band_height = kBandHeight;
  header.bytes_in_band = header.bytes_in_line * kBandHeight * page.num_channels;
  header.max_band = (page.image_height + kBandHeight - 1) / kBandHeight;
  header.device_config = record.data();
  return header;
}

void read_band(PageBufferReader& page, int first, int lines, size_t line_bytes, uint8_t* band) {
  const size_t channels = size_t(page.channels()), width = size_t(page.width());
  std::vector<uint8_t> samples;
  for (int y = 0; y < lines; ++y) {
    page.read_samples(first + y, samples);
    for (size_t channel = 0; channel < channels; ++channel) {
      uint8_t* line = band + (channel * size_t(lines) + size_t(y)) * line_bytes;
      for (size_t x = 0; x < width; ++x) line[x] = samples[x * channels + channel];
    }
  }
}

// Returns when no more than `most` bands are still with the device. A negative number is an error
// and ends the wait at once, so callers have to look at the sign. It sleeps only when another
// round is needed.
int wait_for_device(DeviceOutput& output, int pending, int most) {
  while (pending > most) {
    pending = output.poll();
    if (pending > most) platform::sleep_milliseconds(1);
  }
  return pending;
}

}  // namespace

void load_output_plugin(const fs::path& data_folder, const std::string& name,
                        const DeviceSettingTexts& settings, const std::string& folder) {
  const fs::path file = find_plugin(data_folder, name);
  std::string message;
  plugin =
      DevicePlugin::load(file.parent_path().string() + "/", "", file.filename(), message).release();
  if (!plugin) throw std::runtime_error(message);
  fs::create_directories(folder);
  // canonical needs a path that exists, so the folder is made first.
  own_folder = fs::canonical(folder).string() + "/";
  plugin->call_block.data_folder = own_folder.c_str();
  // The first device is selected before the configuration is asked for. The texts are applied
  // last, as they change the values in `record`.
  if (!plugin->devices().empty()) plugin->select(plugin->devices().front());
  const std::optional<PluginConfig> config = plugin->default_config();
  if (!config) throw std::runtime_error(name + " has no configuration");
  record = config->values;
  for (const auto& [key, value] : settings) set_key(config->keys, key, value);
}

// Sends the bands through a ring of buffers that the device reads while the next one is filled.
void send_to_plugin(const std::string& page_buffer, const PageHeader& page,
                    const std::string& job) {
  if (!plugin) return;
  job_has_pages = true;
  PageBufferReader reader(page_buffer);
  const PageHeader header = header_for(page, job);
  // Whole words, because header_for makes each line a multiple of four bytes.
  const size_t words = size_t(header.bytes_in_band) / 4;
  std::vector<uint32_t> buffers(kBuffers * words);
  DeviceOutput output(*plugin);
  int pending = output.open(header, kBandHeight, kBuffers);
  for (int band = 0; band < header.max_band && pending >= 0; ++band) {
    // Band 5 goes into buffer 1 again. At most three bands may be pending after each one is sent,
    // which leaves a buffer for the next.
    uint32_t* data = buffers.data() + size_t(band % kBuffers) * words;
    const int lines = std::min(kBandHeight, header.image_height - band * kBandHeight);
    read_band(reader, band * kBandHeight, lines, size_t(header.bytes_in_line),
              reinterpret_cast<uint8_t*>(data));
    pending = wait_for_device(output, output.band(data, lines), kBuffers - 1);
  }
  // The buffers go away with this function, so everything has to be back from the device first.
  // After an error this returns at once, and close is told of it.
  pending = wait_for_device(output, pending, 0);
  device_failed |= output.close(pending < 0) < 0;
  output.take_status();
}

bool end_plugin_job() {
  // Only send_to_plugin sets the flag, and only with a plug-in loaded, so the null pointer is not
  // touched here. The flag is cleared even if the plug-in declines.
  if (std::exchange(job_has_pages, false) && plugin->call(Selector::job_end_begin) == 0) {
    DeviceOutput output(*plugin);
    while (plugin->call_block.busy) {
      output.poll();
      platform::sleep_milliseconds(1);
    }
    CloseBlock close = {0};
    output.require(Selector::job_end_finish, "DEVCLOSEENDJOB", &close);
    device_failed |= output.take_status().word != 0;
  }
  // Answers for everything since the last call and starts afresh.
  return !std::exchange(device_failed, false);
}

void unload_output_plugin() {
  // Leaves null behind, so that later pages are ignored and a second call does no harm.
  delete std::exchange(plugin, nullptr);
}

}  // namespace rip
