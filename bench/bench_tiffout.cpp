// How fast pages become TIFF files, and in how much memory. The argument is the folder to write to.
#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "host/plugins/device_output.h"
#include "platform/clock.h"
#include "platform/files.h"
#include "platform/process.h"
#include "plugins/tiffout/tiff_config.h"

namespace rip {
namespace {

// Writes synthetic pages through the TIFF plug-in and prints the speed and the growth in memory
// for each job. One band of strokes is made per job and handed over again and again, so making the
// data costs nothing while the clock runs. main loads the plug-in from the build folder and
// selects a device before any job; print() then configures, opens, feeds, closes and deletes the
// file.
constexpr int kBand = 64;

struct Job {
  const char* name;
  const char* compression;
  int width, height, channels, depth;
};
constexpr Job kJobs[] = {
    {"A3, 1200 dpi, CMYK, uncompressed", "None", 14031, 19843, 4, 8},
    {"A4, 2400 dpi, bilevel text, Group 4", "CCITT Group 4", 19843, 28063, 1, 1},
    {"A4, 600 dpi, CMYK, LZW", "LZW", 4961, 7016, 4, 8},
};

// A band of upright strokes, some way like text.
std::vector<uint32_t> strokes(size_t line_words) {
  std::vector<uint32_t> band(line_words * kBand);
  for (size_t y = 0; y < kBand; y++) {
    // Strokes stand in every third word, start one word later after each 8 rows, and lean by a bit
    // a row. Row 9 begins at word 1 with 0x007FFFE0.
    for (size_t i = y / 8; i < line_words; i += 3) band[y * line_words + i] = 0x00FFFFC0u >> y % 8;
  }
  return band;
}

// Linux gives ru_maxrss in kilobytes. It is a peak and never falls, so a job shows only what it
// needs beyond the jobs before it.
int64_t peak_kilobytes() {
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

void print(DevicePlugin& plugin, const Job& job, const std::string& folder) {
  PluginConfig config = *plugin.default_config();
  // A view onto the bytes of the copied config. The page header points at them too, so `config`
  // has to outlive the output.
  auto& settings = *reinterpret_cast<plugin::tiffout::TiffConfig*>(config.values.data());
  std::snprintf(settings.folder, sizeof(settings.folder), "%s", folder.c_str());
  std::strcpy(settings.compression, job.compression);
  std::strcpy(settings.stem, "rip-bench-");

  PageHeader page = {};
  page.page_header_version = PageHeader::kVersion;
  page.x_resolution = page.y_resolution = 1200;
  page.image_width = job.width;
  page.image_height = job.height;
  // Lines are padded to whole 32-bit words: 19843 bits become 19872.
  page.data_width = (job.width * job.channels * job.depth + 31) / 32 * 32;
  page.num_channels = job.channels;
  page.raster_depth = job.depth;
  page.interleaving_style = job.channels > 1 ? 2 : 1;
  page.device_config = config.values.data();
  const std::vector<uint32_t> band = strokes(size_t(page.data_width) / 32);

  const int64_t memory = peak_kilobytes(), start = platform::monotonic_microseconds();
  DeviceOutput output(plugin);
  int result = output.open(page, kBand, 2);
  // The last band may be short: 28063 lines leave 31 after 438 full bands. A positive result is
  // polled until it is 0, and a negative one ends the loop.
  for (int y = 0; result >= 0 && y < job.height; y += kBand) {
    result = output.band(band.data(), std::min(kBand, job.height - y));
    while (result > 0) result = output.poll();
  }
  const int64_t handed_over = platform::monotonic_microseconds() - start;
  // After a failure close() is told so, and its result then decides whether the row says FAILED.
  result = output.close(result < 0);
  const int64_t whole = platform::monotonic_microseconds() - start;
  // Bits a line over 8e6, times the lines: the A3 job comes to about 1114 MB.
  const double megabytes = page.data_width / 8e6 * job.height;
  std::printf("%-38s %6.0f MB/s to the disk, %6.0f MB/s before that, %5.1f MB of memory%s\n",
              job.name, megabytes * 1e6 / double(whole), megabytes * 1e6 / double(handed_over),
              double(peak_kilobytes() - memory) / 1024, result ? "  FAILED" : "");
  std::string path = folder + "/rip-bench-00.TIF";
  static_cast<void>(platform::delete_file(path));
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  const std::string program = platform::program_path();
  // Keeps the path up to and with the slash before "bin/". Without "/bin/" in it, npos + 1 wraps
  // to 0 and the folder is empty.
  const std::string build = program.substr(0, program.rfind("/bin/") + 1);
  std::string message;
  const auto plugin = DevicePlugin::load(build, "plugins/", "tiffout.i32", message);
  if (!plugin) return std::printf("%s\n", message.c_str()), 1;
  plugin->select(plugin->devices().at(0));
  for (const Job& job : kJobs) print(*plugin, job, count > 1 ? arguments[1] : "/tmp");
}
