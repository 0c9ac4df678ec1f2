// What job control does for pages.
#include "tests/tools/page_setup.h"

#include <cstdio>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>

#include "app/shell/media_saving/media_saving.h"
#include "app/shell/monitor.h"
#include "core/pagedev/buffers/page_description.h"
#include "core/pagedev/buffers/page_header.h"
#include "core/pagedev/output/output_device.h"
#include "tests/tools/page_buffer_reader.h"
#include "tests/tools/plugin_output.h"

namespace rip {

bool pages_failed = false;

namespace {

// page_setup_text writes this name as the PageBufferType, and take_pages answers an output device
// to this name alone, so the two have to agree.
constexpr const char* kDeviceName = "runjob";
constexpr const char* kFolder = "PageBuffers/";
constexpr const char* kFlatFolder = "MediaSavingDir//";  // its names are the system's own

// The keys are what known_raster accepts. page_setup_text looks them up with at(), which throws
// std::out_of_range for another name, so a raster has to be checked before it gets there.
const std::map<std::string, std::string> kRasters = {
    {"mono", "/ProcessColorModel /DeviceGray /ValuesPerComponent 2 /InterleavingStyle 1"},
    {"gray", "/ProcessColorModel /DeviceGray /ValuesPerComponent 256 /InterleavingStyle 1"},
    {"rgb", "/ProcessColorModel /DeviceRGB /ValuesPerComponent 256 /InterleavingStyle 2"},
    {"cmyk", "/ProcessColorModel /DeviceCMYK /ValuesPerComponent 256 /InterleavingStyle 2"},
};

std::string job_name;
// Neither goes back to zero, so job and page buffer numbers don't repeat within a run. Page buffer
// numbers start with 1.
int jobs = 0, page_buffers = 0;

// Runs inside the page_buffer_complete callback, so a std::runtime_error is printed and remembered
// in pages_failed, and the job goes on to its next page. The file is opened here for the parts of
// the name only; write_picture opens it again.
void show_page(const PageOptions& options, const std::string& path) {
  try {
    PageBufferReader page(path);
    std::string name = job_name + "-" + std::to_string(page.number("PageNumber"));
    // Texts keep their opening parenthesis, so "(Cyan" becomes "Cyan". For page 2 of job "a" the
    // name is then "a-2-Cyan", while a gray or composite page is just "a-2".
    std::string plate = page.text("ColorName").substr(1);
    if (!plate.empty() && plate != "Gray" && plate != "Composite") name += "-" + plate;
    // A slash would point into a folder that nobody has made: "x/y-1" becomes "x_y-1".
    for (char& c : name) {
      if (c == '/') c = '_';
    }
    // For a digest this is the hash and not a path, which is why the name is printed in front of
    // it.
    std::string made = write_picture(path, options.folder + "/" + name, options.format);
    if (options.format == PictureFormat::digest) std::printf("%s ", name.c_str());
    // Files in these formats are looked for by programs, PNG files by people.
    if (options.format != PictureFormat::pnm) std::printf("%s\n", made.c_str());
  } catch (const std::runtime_error& error) {
    std::fprintf(stderr, "runjob: %s\n", error.what());
    pages_failed = true;
  }
}

// The header has the time of day in it.
void note_stored(const std::string& list, const std::string& path) {
  // Adds one line for each page buffer: the job, the number of bytes hashed, and their hash.
  std::ostringstream bytes;
  bytes << std::ifstream(path, std::ios::binary).rdbuf();
  const std::string_view all = bytes.view();
  // Hashing starts at the mark that ends the header. Without a mark, find() gives npos, which
  // min() cuts to the size, so the view is empty and substr does not throw.
  const std::string_view bands = all.substr(std::min(all.find(kPageHeaderEnd), all.size()));
  std::ofstream(list, std::ios::app)
      << job_name << " " << bands.size() << " " << std::hash<std::string_view>()(bands) << "\n";
}

// Stays empty when flat_width is 0, so next_flat asks for it before it uses it.
std::optional<MediaSaving> media_saving;
// Full paths, the oldest first. The queue_flat service adds at the back and next_flat takes from
// the front.
std::deque<std::string> due_flats;

void save_media(const PageOptions& options, HostServices& services) {
  const std::string folder = services.data_folder + "/" + kFlatFolder;
  // These functions are called long after save_media has returned, so the folder is captured as a
  // copy.
  media_saving.emplace(
      folder,
      MediaSavingServices{
          .media_of = [](std::string_view) { return FlatMedia(); },
          .queue_flat = [folder](const std::string& name) { due_flats.push_back(folder + name); },
          .warn = [](std::string_view text) { host_services.monitor(translated(text) + "\n"); },
          .clock = [] { return 0; }});
  MediaSavingSettings settings;
  settings.margin = float(options.flat_margin);
  settings.strategy = options.flat_order;
  media_saving->set_settings(settings);
  // Pages for other devices may be redirected as well; those are left alone.
  services.page_buffer_redirected = [](std::string_view device, const std::string& name,
                                       const PageDescription&) {
    if (device == "mediaredirect") media_saving->AddPGBToMediaSaving(name);
  };
}

// A device for files in the folder, and one for the page buffers among them.
std::string mount_text(const std::string& folder, const std::string& files,
                       const std::string& buffers) {
  // The second device names the first as its IODevice, so the first is set up before it. The dup
  // keeps the device's name for setdevparams, and the pop drops the boolean that devmount leaves.
  return "(%" + files + "%) dup devmount pop << /DeviceType 0 /Enable true /Prefix (" + folder +
         ") >> setdevparams (%" + buffers +
         "%) dup devmount pop << /DeviceType 30 /Enable true /IODevice (" + files +
         ") >> setdevparams ";
}

}  // namespace

// A flat that is not full is put out only when no other is waiting, and one at a time. A caller
// that wants them all asks again until the answer is empty.
std::string next_flat(bool all) {
  if (all && due_flats.empty() && media_saving && !media_saving->flats().empty()) {
    media_saving->OutputFlat(media_saving->flats().front().number);
  }
  if (due_flats.empty()) return {};
  std::string path = std::move(due_flats.front());
  due_flats.pop_front();
  return path;
}

bool known_raster(const std::string& raster) {
  return kRasters.count(raster);
}

// Has to come before the job's first page, since pictures, stored hashes and job numbers all take
// what is set here.
void name_pages(const std::string& job) {
  job_name = job;
  ++jobs;
}

void take_pages(const PageOptions& options, HostServices& services) {
  // Static, because the service hands out its address after take_pages has returned.
  static const OutputDevice device = {"Files", "None", "", {}, {}};
  services.find_output_device = [](std::string_view name) {
    return name == kDeviceName ? &device : nullptr;
  };
  services.current_job_number = [] { return jobs; };
  services.next_page_buffer_number = [] { return ++page_buffers; };
  std::string folder = services.data_folder + "/" + kFolder;
  // Options and folder are copied into the callback, which outlives both. A sheet is still noted
  // in the list of stored pages, but it has no lines, so it gets no picture and doesn't go to the
  // plug-in.
  services.page_buffer_complete = [options, folder](int, const std::string& name,
                                                    const PageDescription& page, bool) {
    bool sheet = page.header.image_height == 0;  // inserted between pages
    if (!options.stored.empty()) note_stored(options.stored, folder + name);
    if (!sheet && !options.discard) show_page(options, folder + name);
    if (!sheet) send_to_plugin(folder + name, page.header, job_name);
  };
  if (options.flat_width > 0) save_media(options, services);
  std::error_code exists;
  // The error code keeps this from throwing. If the folder can't be made, write_picture fails to
  // open its file, and that is reported page by page.
  if (options.format != PictureFormat::digest && !options.discard) {
    std::filesystem::create_directories(options.folder, exists);
  }
}

std::string page_setup_text(const PageOptions& options) {
  // At 72 dpi a smooth page is painted at 288 and reduced by 4. Mono has no shades to gain, so it
  // stays at 1.
  int factor = options.smooth && options.raster != "mono" ? 4 : 1;
  char page[200];
  std::snprintf(page, sizeof page, "/PageSize [%g %g] /HWResolution [%g %g] /ResamplingFactor %d",
                options.width, options.height, options.dpi * factor, options.dpi * factor, factor);
  std::string devices = mount_text(kFolder, "pagefiles", "tpPGBRDWRDevice"), flats;
  if (options.flat_width > 0) {
    devices += mount_text(kFlatFolder, "mediasaving", "mediaredirect");
    flats = " /MediaSaving true /MediaSize [" + std::to_string(options.flat_width) + " " +
            std::to_string(options.flat_height) + "]";
  }
  // Puts a new setupjob into serverdict; its first pop drops the operand that it is called with.
  // The devices are mounted before setpagedevice names one of them, the resolution is set before
  // OverrideResolution, and the caller's own PostScript comes last so that it finds the page
  // ready.
  return "serverdict /setupjob { pop " + devices +
         "<< /RasterRDWR (tpPGBRDWRDevice) /PageBufferType (" + kDeviceName + ") " + page + flats +
         " " + kRasters.at(options.raster) + (options.join ? " /Preseparation << >>" : "") +
         (options.run_length ? " /RunLength true /RunPartialOverprint true" : "") +
         " >> setpagedevice " +
         (options.smooth ? "<< /OverrideResolution true >> setpagedevice " : "") +
         "<< /AutoShowpage " + (options.auto_showpage ? "true" : "false") +
         " >> setsystemparams\n" + options.prep + "} bind put\n";
}

}  // namespace rip
