// Starts the core's subsystems in their order.
#include "core/startup.h"

#include <string>

#include "core/devices/activation.h"
#include "core/devices/device.h"
#include "core/devices/files/file_record.h"
#include "core/devices/monitor_output.h"
#include "core/fonts/character_cache.h"
#include "core/fonts/encodings.h"
#include "core/fonts/fonts.h"
#include "core/graphics/gstate.h"
#include "core/graphics/user_paths/user_path_cache.h"
#include "core/images/image_memory.h"
#include "core/interp/errors.h"
#include "core/interp/fatal.h"
#include "core/interp/low_memory.h"
#include "core/interp/names.h"
#include "core/interp/object_dump.h"
#include "core/interp/operators/idioms.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/permanent_dictionaries.h"
#include "core/interp/run.h"
#include "core/interp/shadow.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "core/interp/vm_format.h"
#include "core/pagedev/page_cycle.h"
#include "core/pagedev/page_device.h"
#include "core/system/bootstrap.h"
#include "core/system/job_save.h"
#include "framework/dv_paths.h"

namespace rip {

// Brings the interpreter up from bare memory to a running PostScript loop, and takes it down
// again. Settings and host services go into globals first, because the later steps read them from
// there. Memory comes next, then the OS device, the core's subsystems and the boot files. A step
// that reports failure ends in fatal_stop with its own message.
BootSettings boot_settings;

namespace {

constexpr int32_t kAutomaticBandLimit = -16384;

// A host may leave the monitor callback unset; the text is then dropped.
void print_on_monitor(std::string_view text) {
  if (host_services.monitor) host_services.monitor(text);
}

void start_memory() {
  mm_set_footing(print_on_monitor, fatal_stop);
  if (!mm_init(boot_settings.memory)) fatal_stop("Insufficient Physical Memory Provided");
  low_memory_init();
  vm_format_init();
  system_params.DynamicBandLimit = kAutomaticBandLimit;
}

// Every line may rely on those above it.
bool start_core() {
  vm_context_init();
  if (!stacks_init()) return false;
  name_table_init();
  idioms_init();
  shadows_init();
  system_names_register();
  if (!gstate_stack_init()) return false;
  init_files_and_devices();
  page_device_init();
  fonts_init();
  upath_cache_init();
  // The chain stops at the first failure, so here too nothing starts after a step that failed.
  return permanent_dictionaries_init() && encodings_init() && page_cycle_init() && seal_init() &&
         job_save_init();
}

}  // namespace

void start_interpreter(const BootSettings& settings, HostServices services) {
  boot_settings = settings;
  host_services = std::move(services);
  // A folder that was set earlier wins. Otherwise the slash is added here: "/opt/rip" becomes
  // "/opt/rip/". It has to be read from host_services, since services has been moved from.
  if (DvFolder().empty()) SetDvFolder(host_services.data_folder + "/");
  start_memory();
  init_os_device();
  if (!start_core()) fatal_stop("Failed to start interpreter");
  cache_limits_init();
  character_cache_limits_init();
  push_permanent_entries();
  std::string_view failed;
  if (!run_boot_files(failed)) {
    fatal_stop("PostScript error while initializing: " + std::string(last_error_name()) + " in " +
               std::string(failed));
  }
  async_memory_allocate();
  (void)run_interpreter(execution_stack.count());
  // Whatever run_interpreter returns, coming back from it counts as an error. The execution stack
  // is written out before the stop, to show where it was.
  monitor_write_string(execution_stack_dump());
  fatal_stop("Interpreter error out of stopped context");
}

// Largely the start order backwards, with memory last.
void stop_interpreter() {
  page_device_shutdown();
  image_memory.remove_paging_file();
  shut_down_devices();
  stacks_shutdown();
  mm_shutdown();
}

// Removes just the paging file, and leaves devices, stacks and memory as they are.
void abandon_interpreter() {
  image_memory.remove_paging_file();
}

}  // namespace rip
