// The configuration of the RIP: memory, buffers, folders and time limits. Sizes are in kilobytes.
#pragma once

#include <span>

#include "app/shell/settings_files.h"
#include "core/host_services.h"

namespace rip {

struct RipOptions {
  ConfigFlag stop_start = false;  // a device may stop within a page
  ConfigFlag auto_prep_load = true;
  ConfigFlag disable_sounds = false;
  int32_t disk_free = 5;  // megabytes that are left to the system
  ConfigFlag load_prep_on_startup = false;
  float min_band_compress_ratio = 0.667f;
  int32_t max_address_space_size = 524288;
  int32_t memory_reserve = 0;
  ConfigFlag allow_rip_use_all_memory = false;
  int32_t min_memory_for_sys = -1;  // -1: by the size of the machine
  int32_t band_size = 128;
  float band_fact = 0;
  ConfigName startup_prep = "AppleLaserPrep6.0";
  int32_t dv_memory = 49152;
  ConfigFlag limit_memory = false;  // to `dv_memory`
};

struct RipConfiguration {
  int32_t compress_bands = 7;    // -1: not at all
  int32_t job_timeout = 360000;  // seconds
  int32_t network_buffer = 64;
  int32_t printer_buffer = 1024;
  int32_t dv_threads = 1;
  int32_t throughput_period = 50;  // milliseconds between looks at a device that is at work
  int32_t reduced_roam_factor = 1024;
  int32_t min_reduced_roam_width = 600;
  int32_t min_reduced_roam_height = 450;
  ConfigFlag can_print_file_when_outputting = true;
  ConfigName page_buffering = "Multiple (Parallel)";
  ConfigText<2048> pgb_prefix = "PageBuffers/";
  ConfigText<2048> tmp_prefix = "WorkSpace/";
  RipOptions options;
};

// Whoever changes it saves it, which puts it into effect.
extern RipConfiguration rip_configuration;
extern const FwCfgRecordDescriptor kRipConfigurationRecord, kRipOptionsRecord;

void LoadRipConfiguration(SettingsLevel level = SettingsLevel::current);
bool SaveRipConfiguration();
inline void RevertRipConfiguration() {
  LoadRipConfiguration(SettingsLevel::factory);
}
// True once after each load and save: the interpreter is to hear of it.
bool TakeConfigureRipPending();
// Whether the change from one to the other shows only after a new start.
bool NeedsReboot(const RipConfiguration& before, const RipConfiguration& after);
void RaiseMemoryLimit(int32_t required);

struct PageBufferingName {
  const char* name;
  PageBuffering mode;
};
std::span<const PageBufferingName> PageBufferingNames();
PageBuffering PageBufferingMode();
// Whether pages wait in the queues, or go to their device at once.
bool PagesAreQueued();

}  // namespace rip
