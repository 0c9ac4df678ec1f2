// Runs PostScript files as jobs of a fresh interpreter and shows what they say.
//
// Each file is a job of its own for the server loop, which gets them from a small config device.
// What the monitor shows goes to standard output. `runjob --help` tells the rest.
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "calibration/icc/icc_device.h"
#include "calibration/renderings/crd_device.h"
#include "calibration/services.h"
#include "core/devices/device_stubs.h"
#include "core/interp/dict.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/runs/accelerator.h"
#include "core/pagedev/runs/screen_info_device.h"
#include "core/pagedev/slots/flat_device.h"
#include "core/startup.h"
#include "core/system/job_save.h"
#include "framework/dv_paths.h"
#include "framework/messages.h"
#include "host/plugins/plugin_list.h"
#include "host/plugins/render_styles.h"
#include "host/screening/screening_devices.h"
#include "platform/clock.h"
#include "tests/tools/fresh_data_folder.h"
#include "tests/tools/places.h"
#include "tests/tools/runjob_options.h"

namespace rip {
namespace {

namespace fs = std::filesystem;

RunOptions options;
fs::path data_folder;
size_t next_file = 0;
bool job_failed = false;

// What a parent learns of it includes the parent's own, from before the program was started.
void tell_peak_memory() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmHWM:")) std::puts(line.c_str());
  }
}

[[noreturn]] void finish(int status) {
  if (status != 2) unload_output_plugin();
  if (status != 2) stop_interpreter();  // after a failure nothing can be relied on
  if (options.times) tell_peak_memory();
  std::fflush(stdout);
  std::error_code ignored;
  for (const char* folder : {"PageBuffers", "SCRDB"}) {
    if (options.keep.empty()) break;
    fs::copy(data_folder / folder, fs::path(options.keep) / folder, fs::copy_options::recursive,
             ignored);
  }
  fs::remove_all(data_folder, ignored);
  // Not through the destructors: the interpreter is still in the middle of a call.
  std::_Exit(status);
}

std::string postscript_string(const std::string& text) {
  std::string result = "(";
  for (char c : text) {
    if (std::strchr("()\\", c)) result += '\\';
    result += c;
  }
  return result + ")";
}

// ---------------------------------------------------------------- the config device

using Config = DeviceStubs<struct ConfigDevice>;

std::string job_text;
bool job_text_read = false;

// Flats go before files, as in the server. Empty after the last.
fs::path next_job() {
  const bool files_left = next_file < options.files.size();
  const std::string flat = next_flat(!files_left);
  return flat.empty() && files_left ? options.files[next_file++] : flat;
}

// Puts the file into the data folder and says how it is to be run.
void prepare_job(const fs::path& source) {
  const fs::path folder = data_folder / "Jobs";
  std::error_code error;
  fs::create_directories(folder, error);
  fs::copy_file(source, folder / source.filename(), fs::copy_options::overwrite_existing, error);
  if (error) {
    std::fprintf(stderr, "runjob: %s: %s\n", source.c_str(), error.message().c_str());
    finish(2);
  }
  mount_screening_devices();
  clear_unheld_accelerator_claims();
  name_pages(source.stem());
  job_text = page_setup_text(options.pages) + "statusdict /jobname " +
             postscript_string(source.stem()) + " put " +
             postscript_string("%os%Jobs/" + source.filename().string()) +
             " (r) file (%monitor%) (w) file true";
}

int32_t config_open(device_entry*, const char*, int32_t flags) {
  if (job_is_running || !(flags & kOpenRead)) return Config::refuse(DeviceError::invalidaccess);
  job_text_read = false;
  return Config::accept(1);
}
int32_t config_read(device_entry*, int32_t, uint8_t* buffer, int32_t size) {
  if (job_text_read) return Config::accept(0);
  job_text_read = true;
  job_failed |= !end_plugin_job();
  const fs::path source = next_job();
  if (source.empty()) finish(pages_failed ? 2 : job_failed);
  prepare_job(source);
  if (static_cast<size_t>(size) < job_text.size()) return Config::refuse();
  std::memcpy(buffer, job_text.data(), job_text.size());
  return Config::accept(static_cast<int32_t>(job_text.size()));
}
ParamResult config_set_param(device_entry*, const device_param* param) {
  if (param->key() != "ConfigJobFailed") return ParamResult::ignored;
  if (param->value_type != ParamType::integer) return ParamResult::wrong_type;
  job_failed |= param->value.integer != 0;
  return ParamResult::accepted;
}

constinit device_type config_device_type = [] {
  constexpr int32_t kConfigDevice = 5;
  device_type type = Config::type(kConfigDevice, 0);
  type.open_file = config_open;
  type.read_file = config_read;
  type.close_file = [](device_entry*, int32_t) { return Config::accept(); };
  type.set_param = config_set_param;
  return type;
}();

// ----------------------------------------------------------------

// Whoever stops a job that does not end should not have to clean up behind it.
void clean_up_when_killed() {
  static sigset_t ends;
  sigemptyset(&ends);
  for (int signal : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&ends, signal);
  pthread_sigmask(SIG_BLOCK, &ends, nullptr);
  std::thread([] {
    int signal = 0;
    sigwait(&ends, &signal);
    std::error_code ignored;
    fs::remove_all(data_folder, ignored);
    std::_Exit(128 + signal);
  }).detach();
}

void keep_screens_in(const fs::path& folder) {
  std::error_code unwritable;  // costs time only
  fs::create_directories(folder / "Screens", unwritable);
  fs::remove_all(data_folder / "Screens");
  fs::create_directory_symlink(fs::absolute(folder / "Screens"), data_folder / "Screens");
}

void load_accelerator() {
  fs::create_directories(data_folder / "Screenin");
  fs::copy_file(in_build("plugins/softscreen.i32"), data_folder / "Screenin/softscreen.i32");
  plugins_load_kind(data_folder.string() + "/", PluginKind::screening);
}

// Profiles are installed for the job or for the press; there are no other devices here.
void connect_calibration() {
  SetDvFolder(data_folder.string() + "/");
  calibration_services.monitor = calibration_services.alert = [](std::string_view message) {
    std::string text;
    FwMessageTranslate(message, text);
    host_services.monitor(text);
  };
  plugins_load_kind(data_folder.string() + "/", PluginKind::colour_rendering);
  for (const auto& plugin : typed_plugins()) render_styles_register(*plugin);
}

// Its first words come before the interpreter has its services.
void load_device(const HostServices& services) {
  host_services.monitor = services.monitor;
  try {
    load_output_plugin(data_folder, options.device, options.device_settings, options.pages.folder);
  } catch (const std::runtime_error& error) {
    services.fatal_exit(2, error.what());
  }
}

HostServices host() {
  HostServices services;
  services.data_folder = data_folder.string();
  services.monitor = [](std::string_view text) {
    if (options.times) std::printf("[%.6f] ", double(platform::monotonic_microseconds()) / 1e6);
    std::fwrite(text.data(), 1, text.size(), stdout);
  };
  if (options.times) services.report = services.monitor;
  if (!options.screen_log) services.screen_log = [](std::string_view) {};
  services.fatal_exit = [](int, std::string_view text) {
    std::fprintf(stderr, "runjob: %.*s\n", static_cast<int>(text.size()), text.data());
    finish(2);
  };
  // Only jobs that trap pay for loading it.
  services.bind_trapping_plugin = [](trapping_binding& binding) {
    if (!plugin_find(PluginKind::trapping, ""))
      plugins_load_kind(data_folder.string() + "/", PluginKind::trapping);
    return bind_trapping_plugin(binding);
  };
  take_pages(options.pages, services);
  if (!options.device.empty()) load_device(services);
  return services;
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  options = read_options(count, arguments);
  definition_cache_enabled = options.definition_cache;
  try {
    data_folder = make_fresh_data_folder();
    if (!options.screen_cache.empty()) keep_screens_in(options.screen_cache);
    if (options.accelerator) load_accelerator();
  } catch (const fs::filesystem_error& error) {
    std::fprintf(stderr, "runjob: %s\n", error.what());
    return 2;
  }
  clean_up_when_killed();
  register_device_type(&config_device_type);
  register_device_type(&page_output_device_type);
  register_device_type(&page_buffer_device_type);
  register_device_type(&run_buffer_device_type);
  register_device_type(&screen_info_device_type);
  register_device_type(&screening_accelerator_type);
  register_device_type(&screening_manager_type);
  register_device_type(&flat_device_type);
  register_device_type(&icc_device_type);
  register_device_type(&crd_device_type);
  register_device_type(&kept_crd_device_type);
  connect_calibration();
  BootSettings settings;
  settings.memory = {size_t{4} << 30, size_t{1} << 30, size_t{256} << 20, true};
  if (const size_t size = options.memory_block << 20) {
    settings.memory = {size, size, 0, false, new char[size]};
  }
  settings.band_memory = options.band_memory * 1024;
  settings.dl_band_inches = options.dl_band;
  settings.workers = options.workers;
  start_interpreter(settings, host());
}
