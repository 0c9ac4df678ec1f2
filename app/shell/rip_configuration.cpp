// The configuration of the RIP.
#include "app/shell/rip_configuration.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "app/shell/operator_side.h"
#include "app/shell/preferences.h"

namespace rip {
namespace {

constexpr const char* kRipFile = "ConfigureRIP";

constexpr ConfigKey kOptionKeys[] = {
    RIP_KEY(RipOptions, stop_start, "/StopStart"),
    RIP_KEY(RipOptions, auto_prep_load, "/AutoPrepLoad"),
    RIP_KEY(RipOptions, disable_sounds, "/DisableSounds"),
    RIP_KEY(RipOptions, disk_free, "/DiskFree", 1, 8388608),
    RIP_KEY(RipOptions, load_prep_on_startup, "/LoadPrepOnStartup"),
    RIP_KEY(RipOptions, min_band_compress_ratio, "/MinBandCompressRatio", 0, 1),
    RIP_KEY(RipOptions, max_address_space_size, "/MaxAddressSpaceSize", 1, 4194304),
    RIP_KEY(RipOptions, memory_reserve, "/MemoryReserve", 0, 4194304),
    RIP_KEY(RipOptions, allow_rip_use_all_memory, "/AllowRIPUseAllMemory"),
    RIP_KEY(RipOptions, min_memory_for_sys, "/MinMemoryForSys", 512, 4194304),
    RIP_KEY(RipOptions, band_size, "/BandSize", 64, 16384),
    RIP_KEY(RipOptions, band_fact, "/BandFact", 0, 1),
    RIP_KEY(RipOptions, startup_prep, "/StartupPrep"),
    RIP_KEY(RipOptions, dv_memory, "/DVMemory", 1, 4194304),
    RIP_KEY(RipOptions, limit_memory, "/LimitMemory"),
};

constexpr ConfigKey kRipKeys[] = {
    RIP_KEY(RipConfiguration, compress_bands, "/CompressBands"),
    RIP_KEY(RipConfiguration, job_timeout, "/JobTimeout", 300, 599940),
    RIP_KEY(RipConfiguration, network_buffer, "/NetworkBuffer", 64, 1048576),
    RIP_KEY(RipConfiguration, printer_buffer, "/PrinterBuffer", 128, 1048576),
    RIP_KEY(RipConfiguration, dv_threads, "/DVThreads", 1, 16),
    RIP_KEY(RipConfiguration, throughput_period, "/ThroughputPeriod"),
    RIP_KEY(RipConfiguration, reduced_roam_factor, "/ReducedRoamFactor"),
    RIP_KEY(RipConfiguration, min_reduced_roam_width, "/MinReducedRoamWidth"),
    RIP_KEY(RipConfiguration, min_reduced_roam_height, "/MinReducedRoamHeight"),
    RIP_KEY(RipConfiguration, can_print_file_when_outputting, "/CanPrintFileWhenOutputting"),
    RIP_KEY(RipConfiguration, page_buffering, "/PageBuffering"),
    RIP_KEY(RipConfiguration, pgb_prefix, "/PGBPrefix"),
    RIP_KEY(RipConfiguration, tmp_prefix, "/TMPPrefix"),
};
// The options are a record nested in the main one, so loading and saving the configuration covers
// them too.
constexpr FwCfgSubRecord kRecords[] = {RIP_RECORD(RipConfiguration, options, kRipOptionsRecord)};

constexpr PageBufferingName kModes[] = {
    {"Multiple (Parallel)", PageBuffering::parallel},
    {"Multiple", PageBuffering::multiple},
    {"Single (if required)", PageBuffering::if_required},
    {"Single", PageBuffering::single},
};
// Chosen by position: reordering `kModes` changes the fallback, which is now "Single (if
// required)".
constexpr const PageBufferingName& kFallBack = kModes[2];

bool pending = false;

bool is_queued(PageBuffering mode) {
  return mode == PageBuffering::parallel || mode == PageBuffering::multiple;
}

void put_into_effect() {
  // Set before the shell is told, so that whoever reacts to the change at once already finds it
  // pending.
  pending = true;
  ShellChanged(ShellChange::configuration);
}

// The values whose change calls for a reboot; a new setting of that sort must be added here. Flags
// are turned into plain `bool` for the comparison. A change of `band_size` counts, one of
// `band_fact` or `dv_threads` does not.
auto boot_values(const RipConfiguration& all) {
  const RipOptions& options = all.options;
  return std::tuple(all.network_buffer, all.printer_buffer, bool(options.load_prep_on_startup),
                    options.startup_prep.text(), options.min_memory_for_sys, options.band_size,
                    options.memory_reserve, bool(options.allow_rip_use_all_memory),
                    options.dv_memory, bool(options.limit_memory));
}

}  // namespace

constinit const FwCfgRecordDescriptor kRipOptionsRecord = {"Options", kOptionKeys};
RipConfiguration rip_configuration;
constinit const FwCfgRecordDescriptor kRipConfigurationRecord = {"ConfigureRIP", kRipKeys,
                                                                 kRecords};

void LoadRipConfiguration(SettingsLevel level) {
  // Replaced by the level that the values really came from, which may differ from the one asked
  // for.
  level =
      LoadWithFallBack(level, kRipFile, kRipConfigurationRecord, rip_configuration,
                       "while loading %(built in%|factory settings%|current%) RIP configuration");
  if (level != SettingsLevel::current) SaveRipConfiguration();
  // Needed even after the save above, since a failed save puts nothing into effect. After a
  // successful one the shell is told twice, but `pending` is simply true.
  put_into_effect();
}

bool SaveRipConfiguration() {
  // On failure the values stay in memory as they are, and neither `pending` nor the shell hears of
  // them from here.
  if (!SaveSettings(kRipFile, kRipConfigurationRecord, &rip_configuration,
                    "while saving current RIP configuration")) {
    return false;
  }
  put_into_effect();
  return true;
}

bool TakeConfigureRipPending() {
  // Reading clears it, so one caller acts on it, and several changes before that call count as
  // one.
  return std::exchange(pending, false);
}

bool NeedsReboot(const RipConfiguration& before, const RipConfiguration& after) {
  return boot_values(before) != boot_values(after);
}

void RaiseMemoryLimit(int32_t required) {
  int32_t& limit = rip_configuration.options.dv_memory;
  // The limit only goes up, and -1 is left alone. At 1000, a need of 1500 makes it 1500 and saves
  // it; a need of 800 changes and saves nothing.
  if (limit == -1 || limit >= required) return;
  limit = required;
  // The result is not used: the raised limit holds in memory even when it can't be saved.
  SaveRipConfiguration();
}

std::span<const PageBufferingName> PageBufferingNames() {
  return kModes;
}

PageBuffering PageBufferingMode() {
  // A reference, because this query may also correct the setting.
  ConfigName& name = rip_configuration.page_buffering;
  auto found = std::ranges::find_if(kModes, [&](const auto& mode) { return name == mode.name; });
  // A name that is not in the table counts as the fallback mode, but the name itself stays in the
  // configuration.
  PageBuffering mode = found == std::end(kModes) ? kFallBack.mode : found->mode;
  // The queued modes are refused at a feature level above 0, so "Multiple" at level 1 becomes
  // "Single (if required)". The level comes from the general preferences, which must be loaded by
  // then, or the default of 0 refuses nothing.
  if (!name.empty() && !(is_queued(mode) && GetFeatureLevel() > 0)) return mode;
  // Replaced in memory only; the file gets the new name with the next save.
  name = kFallBack.name;
  return kFallBack.mode;
}

bool PagesAreQueued() {
  // Goes through `PageBufferingMode`, so it obeys the feature level and may replace the name as
  // well.
  return is_queued(PageBufferingMode());
}

}  // namespace rip
