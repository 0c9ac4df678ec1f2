// A proofer with six inks of its own, which also takes every other kind of raster. It throws its
// pages away: what is in them is read from the page buffers.
#include <cstring>

#include "plugins/support/trellis.h"

namespace rip::plugin {
namespace {

class Inks final : public OutputDevice {
 public:
  Inks() {
    std::strcpy(description.name, "Inks");
    description.flags = 16;
    description.x_count = description.y_count = 1;
    description.x_resolutions[0] = description.y_resolutions[0] = 72;
    description.make_device = 1;
    capabilities.x_resolution = capabilities.y_resolution = 72;
    capabilities.exposure = -1;
    capabilities.x_values[0] = 1000000;  // ten lines an inch

    constexpr int64_t kPixel = 2, kBand = 3, kFrame = 4;
    for (const int64_t arrangement : {kPixel, kBand, kFrame}) {
      // The program knows what to do with usual inks; the last raster has black in orange as well.
      const char* own = "{{1 exch sub 0 0 0 4 -1 roll 0 0}{0 0 0}{dup 0}}cvlit";
      add("DeviceN", arrangement, 8, 0, 0, arrangement == kFrame ? own : "", "Six inks",
          {{{0, 1, 1}, 1, 1, {"Cyan"}},
           {{1, 0, 1}, 1, 1, {"Magenta"}},
           {{1, 1, 0}, 1, 1, {"Yellow"}},
           {{0, 0, 0}, 1, 2, {"Black"}},
           {{1, 0.5f, 0}, 1, 1, {"Orange"}},
           {{0, 0.5f, 0}, 1, 1, {"Green"}}});
    }
    for (const int64_t arrangement : {kPixel, kBand, kFrame}) {
      add("DeviceCMYK", arrangement, 8, 0, 0);
      add("DeviceRGB", arrangement, 8, 0, 0);
    }
    add("DeviceCMYK", kBand, 1, 2, 1);
    add("DeviceGray", 1, 8, INT32_MAX, 0);
    add("DeviceGray", 1, 1, INT32_MAX, 0);
  }

 private:
  void add(const std::string& space, int64_t arrangement, int64_t depth, int64_t most_spots,
           int64_t fewest_spots, const std::string& procedure = "", const std::string& family = "",
           std::vector<Colorant> colorants = {}) {
    RasterFormat format = {.screened = depth == 1,
                           .arrangement = arrangement,
                           .spare13 = 1,
                           .depth = depth,
                           .most_spots = most_spots,
                           .fewest_spots = fewest_spots,
                           .ordering = 1};
    colour_modes.push_back(
        {format, space, procedure, family.empty() ? space : family, std::move(colorants)});
  }
};

constexpr uint32_t kServices[] = {0x2001};
Trellis frame({"! Inks", 1, 0, 0, "A stand-in", kServices}, [](Trellis&) {
  std::vector<std::unique_ptr<OutputDevice>> devices;
  devices.push_back(std::make_unique<Inks>());
  return devices;
});

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  return rip::plugin::frame.call(rip::Selector(selector), context, parameters);
}
