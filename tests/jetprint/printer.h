// The plug-in as the program loads it, with made-up pages for it.
#pragma once

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <functional>

#include "core/host_services.h"
#include "host/plugins/device_output.h"
#include "platform/clock.h"
#include "plugins/jetprint/jetprint_config.h"
#include "plugins/support/output_device.h"
#include "tests/jetprint/pcl_reader.h"
#include "tests/platform/test_folder.h"
#include "tests/tools/places.h"

namespace rip::plugin::jetprint {

// Gives the tests a loaded plug-in, a private folder and pages whose pixels can be worked out
// again at any time. MadePage makes both the bands that go in and the RGB rows that must come out,
// from the same level(). Printer hands the bands over with begin(), waits in finish() and reads
// the print file back in printed(), which ends the job first. The header points to the fixture's
// config and the output to its bands, so both must stay in place while a page is under way.
template <size_t size>
void set(char (&field)[size], std::string_view text) {
  give_text(text, field, size);
}

// Noise with flat stretches and repeated rows; the padding is never paper.
struct MadePage {
  MadePage(int width, int height, std::string_view colour = "Gray", int dpi = 300) {
    header.x_resolution = header.y_resolution = dpi;
    header.image_width = width;
    header.image_height = height;
    // Bits in a line, padded to whole 32-bit words: a width of 6 gives 2 * 32 = 64 bits, which is
    // 8 bytes.
    header.data_width = (width + 3) / 4 * 32;
    header.num_channels = colour == "Composite" ? 4 : 1;
    header.interleaving_style = colour == "Composite" ? 3 : 1;
    header.raster_depth = 8;
    set(header.job_name, "1. Report");
    set(header.color_name, colour);
    set(header.colorant_family, colour == "Gray" ? "DeviceGray" : "DeviceCMYK");
  }

  static uint8_t level(int plane, int x, int y) {
    // Of every 50 pixels the first 20 differ and the other 30 share one value. y % 4 / 3 is 1 only
    // for each fourth row, which thus repeats the one before.
    const uint32_t place = uint32_t((x % 50 < 20 ? x : x / 50) * 7919 + (y - y % 4 / 3) * 104729);
    // Takes the top bits of the product, where it is mixed best. Plane 3 gets seven bits, so its
    // levels end at 127.
    return uint8_t((place + uint32_t(plane) * 31) * 2654435761u >> (plane == 3 ? 25 : 24));
  }

  std::vector<uint32_t> band(int first, int lines) const {
    std::vector<uint32_t> words(size_t(header.data_width / 32 * lines * header.num_channels));
    auto* byte = reinterpret_cast<uint8_t*>(words.data());
    // All lines of one plane come before the next plane, each line with its padding.
    for (int plane = 0; plane < header.num_channels; ++plane) {
      for (int y = first; y < first + lines; ++y) {
        for (int x = 0; x < header.data_width / 8; ++x) *byte++ = level(plane, x, y);
      }
    }
    return words;
  }

  // As it must come out.
  std::vector<std::string> rows(int margin = 0, int left = 0, int top = 0,
                                bool turned = false) const {
    std::vector<std::string> rows;
    for (int y = top; y < header.image_height; ++y) {
      std::string& row = rows.emplace_back(size_t(3 * margin), '\xff');
      // A turned page is read from the opposite corner, and left and top are then cut from the
      // turned picture.
      for (int x = left; x < header.image_width; ++x) {
        row +=
            turned ? pixel(header.image_width - 1 - x, header.image_height - 1 - y) : pixel(x, y);
      }
    }
    return rows;
  }

  std::string pixel(int x, int y) const {
    const std::string colour = header.color_name, inks[] = {"Cyan", "Magenta", "Yellow"};
    std::string rgb;
    for (int i = 0; i < 3; ++i) {
      int ink = level(0, x, y);
      if (colour == "Composite") ink = level(i, x, y) + level(3, x, y);
      // A page of a single ink darkens only the channel opposite to it: for "Cyan" green and blue
      // stay 255, and red is 255 less the level. For other colours that aren't composite all three
      // get the same level.
      if (colour == inks[(i + 1) % 3] || colour == inks[(i + 2) % 3]) ink = 0;
      rgb += char(255 - std::min(ink, 255));
    }
    return rgb;
  }

  PageHeader header = {};
};

class Printer : public testing::Test {
 protected:
  Printer() : path_(std::getenv("PATH")) {
    host_services = {};
    host_services.monitor = [this](std::string_view text) { said += text; };
    std::filesystem::create_directory(folder / "own");
    std::filesystem::create_symlink(in_build("plugins/jetprint.i32"), folder / "own/jetprint.i32");
    load();
    std::memcpy(&config, plugin->default_config()->values.data(), sizeof config);
    set(config.destination, "File");
    config.fit_page = 0;
    // The test's folder comes first, so a script from stand_in() is found before a command of the
    // system.
    setenv("PATH", (folder.path() + ":" + path_).c_str(), 1);
  }
  ~Printer() override {
    // The plug-in goes first, while the monitor, which writes to this object, is still in place.
    plugin.reset();
    setenv("PATH", path_.c_str(), 1);
    host_services = {};
  }

  // Also for the next run of the program.
  void load() {
    std::string message;
    // Without this the new plug-in would be loaded while the old one is still there, which is not
    // what a new run of the program sees.
    plugin.reset();
    plugin = DevicePlugin::load(folder / "", "own/", "jetprint.i32", message);
    if (!plugin) throw std::runtime_error(message);
  }

  // A command of the spooler.
  void stand_in(const std::string& name, const std::string& script) {
    // The script changes to its own folder, so that relative names in it lie beside the print
    // file.
    folder.write(name, "#!/bin/sh\ncd \"$(dirname \"$0\")\"\n" + script + "\n");
    chmod((folder / name).c_str(), 0755);
  }

  static void wait_until(const std::function<bool()>& reached) {
    for (int waited = 0; !reached(); ++waited) {
      // At a millisecond or more a round this gives up after about a minute, instead of hanging.
      if (waited > 60000) throw std::runtime_error("waited in vain");
      platform::sleep_milliseconds(1);
    }
  }

  // Hands over all bands at once, and answers what is pending.
  int begin(DeviceOutput& output, MadePage& page, int band_height = 16) {
    const int height = page.header.image_height;
    page.header.device_config = reinterpret_cast<const uint32_t*>(&config);
    if (page.header.job_number == 0) page.header.job_number = job;
    bands.clear();
    int pending = output.open(page.header, band_height, size_t(height / band_height + 1));
    for (int y = 0; y < height && pending >= 0; y += band_height) {
      const int lines = std::min(band_height, height - y);
      // The bands are kept in the fixture because they are still being read after this returns.
      // When the outer vector grows, the inner ones move but their data stay where they are.
      pending = output.band(bands.emplace_back(page.band(y, lines)).data(), lines);
    }
    return pending;
  }

  // These answer the device's error word.
  int32_t finish(DeviceOutput& output) {
    // With an error already set there is nothing to wait for. A negative answer from poll() also
    // ends the wait.
    if (!plugin->call_block.error) wait_until([&] { return output.poll() <= 0; });
    output.close(false);
    return output.take_status().word;
  }
  // The page is a copy, so a job number filled in by begin() doesn't stick to the caller's page.
  int32_t print(MadePage page, int band_height = 16) {
    DeviceOutput output(*plugin);
    begin(output, page, band_height);
    return finish(output);
  }
  int32_t end_job() {
    DeviceOutput output(*plugin);
    plugin->call(Selector::job_end_begin);
    // The job may be finished only when the plug-in is no longer busy, and it gets on with its
    // work through poll().
    wait_until([&] { return output.poll(), !plugin->call_block.busy; });
    CloseBlock block = {0};
    plugin->call(Selector::job_end_finish, &block);
    return output.take_status().word;
  }

  PclReader printed() {
    EXPECT_EQ(end_job(), 0);
    // The next page without a number of its own then belongs to a new job.
    ++job;
    return PclReader(folder.read("jetprint.RTL"));
  }

  TestFolder folder;
  std::string said;
  std::vector<std::vector<uint32_t>> bands;
  std::unique_ptr<DevicePlugin> plugin;
  JetprintConfig config;
  int job = 1;  // of pages that name none

 private:
  std::string path_;
};

}  // namespace rip::plugin::jetprint
