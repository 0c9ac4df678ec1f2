// What job control does for pages.
#include "tests/tools/page_setup.h"

#include <cstdio>
#include <filesystem>
#include <map>
#include <stdexcept>

#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/output/output_device.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {

bool pages_failed = false;

namespace {

constexpr const char* kDeviceName = "runjob";
constexpr const char* kFolder = "PageBuffers/";

const std::map<std::string, std::string> kRasters = {
    {"mono", "/ProcessColorModel /DeviceGray /ValuesPerComponent 2 /InterleavingStyle 1"},
    {"gray", "/ProcessColorModel /DeviceGray /ValuesPerComponent 256 /InterleavingStyle 1"},
    {"rgb", "/ProcessColorModel /DeviceRGB /ValuesPerComponent 256 /InterleavingStyle 2"},
    {"cmyk", "/ProcessColorModel /DeviceCMYK /ValuesPerComponent 256 /InterleavingStyle 2"},
};

std::string job_name;
int jobs = 0, page_buffers = 0;

void show_page(const PageOptions& options, const std::string& path) {
  try {
    PageBufferReader page(path);
    std::string name = job_name + "-" + std::to_string(page.number("PageNumber"));
    std::string plate = page.text("ColorName").substr(1);
    if (!plate.empty() && plate != "Gray" && plate != "Composite") name += "-" + plate;
    for (char& c : name) {
      if (c == '/') c = '_';
    }
    std::string made = write_picture(path, options.folder + "/" + name, options.format);
    if (options.format == PictureFormat::digest) std::printf("%s ", name.c_str());
    // Files in these formats are looked for by programs, PNG files by people.
    if (options.format != PictureFormat::pnm) std::printf("%s\n", made.c_str());
  } catch (const std::runtime_error& error) {
    std::fprintf(stderr, "runjob: %s\n", error.what());
    pages_failed = true;
  }
}

}  // namespace

bool known_raster(const std::string& raster) {
  return kRasters.count(raster);
}

void name_pages(const std::string& job) {
  job_name = job;
  ++jobs;
}

void take_pages(const PageOptions& options, HostServices& services) {
  static const OutputDevice device = {"Files", "None", "", {}, {}};
  services.find_output_device = [](std::string_view name) {
    return name == kDeviceName ? &device : nullptr;
  };
  services.current_job_number = [] { return jobs; };
  services.next_page_buffer_number = [] { return ++page_buffers; };
  std::string folder = services.data_folder + "/" + kFolder;
  services.page_buffer_complete = [options, folder](int, const std::string& name,
                                                    const PageDescription& page, bool) {
    bool sheet = page.header.image_height == 0;  // inserted between pages
    if (!sheet && !options.discard) show_page(options, folder + name);
  };
  std::error_code exists;
  if (options.format != PictureFormat::digest && !options.discard) {
    std::filesystem::create_directories(options.folder, exists);
  }
}

std::string page_setup_text(const PageOptions& options) {
  int factor = options.smooth && options.raster != "mono" ? 4 : 1;
  char page[200];
  std::snprintf(page, sizeof page, "/PageSize [%g %g] /HWResolution [%g %g] /ResamplingFactor %d",
                options.width, options.height, options.dpi * factor, options.dpi * factor, factor);
  std::string files = "(%pagefiles%)", buffers = "(%tpPGBRDWRDevice%)";
  return "currentpagedevice length 0 eq { " + files + " devmount pop " + files +
         " << /DeviceType 0 /Enable true /Prefix (" + kFolder + ") >> setdevparams " + buffers +
         " devmount pop " + buffers +
         " << /DeviceType 30 /Enable true /IODevice (pagefiles) >> setdevparams "
         "<< /RasterRDWR (tpPGBRDWRDevice) /PageBufferType (" +
         kDeviceName + ") " + page + " " + kRasters.at(options.raster) + " >> setpagedevice " +
         (options.smooth ? "<< /OverrideResolution true >> setpagedevice " : "") + "} if\n" +
         (options.auto_showpage ? "<< /AutoShowpage true >> setsystemparams\n" : "");
}

}  // namespace rip
