// How the machine's memory is shared out.
#include "app/shell/memory_sizes.h"

#include <algorithm>

#include "app/shell/shutdown.h"
#include "framework/integers.h"

namespace rip {

// Divides the machine's memory, in kilobytes, between the system, the network and printer buffers,
// the bands and the interpreter. size_memory clamps what the configuration asks for, serves the
// system first, lets fit_buffers settle printer buffer and bands, and then gives the network
// buffer its share of what remains; the interpreter gets the rest. The result is returned and not
// stored here, so this record must be filled before PrintMemoryReport or the header's getters are
// of use. BootSettingsFor turns the same figures into bytes.
MemorySizes memory_sizes;

namespace {

// kRequiredMemory in the header is the sum of the least sizes: 4096 + 512 + 64 + 128 + 6 * 64 =
// 5184. Whoever changes one of them has to change it too, or the shares no longer add up to the
// total.
constexpr int64_t kBase = 4096, kBands = 6;
// The required memory holds this much of each.
constexpr MemoryShares kLeast = {.system = 512, .network = 64, .printer = 128, .band = 64};
// What the operator may ask for. More can only come from a damaged file.
constexpr MemoryShares kMost = {
    .system = 4 << 20, .network = 1 << 20, .printer = 1 << 20, .band = 16384};

int32_t shown(int64_t kilobytes) {
  return bounded<int32_t>(kilobytes);
}

MemoryShares requested_shares(const RipConfiguration& configuration, int64_t physical) {
  int64_t system = configuration.options.min_memory_for_sys;
  auto wanted = [](int64_t MemoryShares::*share, int64_t kilobytes) {
    return std::clamp(kilobytes, kLeast.*share, kMost.*share);
  };
  // A negative setting means the default, which is raised to the least size but not held to kMost.
  return {system < 0 ? std::max(DefaultMemoryForSystem(physical), kLeast.system)
                     : wanted(&MemoryShares::system, system),
          wanted(&MemoryShares::network, configuration.network_buffer),
          wanted(&MemoryShares::printer, configuration.printer_buffer),
          wanted(&MemoryShares::band, configuration.options.band_size)};
}

// Fits printer buffer and bands into what is free beyond their least sizes; answers what remains.
int64_t fit_buffers(int64_t free, int64_t wanted_printer, MemoryShares& actual) {
  // free must not be negative. The printer buffer then gets at least 128 and half of it is at
  // least 64, so the bands stay at or above their least size.
  actual.printer = std::min(wanted_printer, free + kLeast.printer);
  for (;;) {
    actual.band = std::min(actual.band, actual.printer / 2);
    const int64_t beside_bands = free - kBands * (actual.band - kLeast.band) + kLeast.printer;
    if (actual.printer <= beside_bands) return beside_bands - actual.printer;
    if (beside_bands >= 2 * actual.band) {
      actual.printer = beside_bands;
    } else {
      // With free 1000, bands of 256 and a wanted printer buffer of 1024, the bands shrink through
      // 224 and 192 to 160. Beside them lie 1000 - 6 * 96 + 128 = 552, enough for two, and the
      // printer buffer becomes 552. The loop ends at bands of 64 at the latest, since the printer
      // buffer then fits.
      actual.band = std::max(actual.band - 32, kLeast.band);
      actual.printer = std::min(wanted_printer, free + kLeast.printer);
    }
  }
}

void report_shortfalls(const MemorySizes& sizes) {
  auto report = [&](int64_t MemoryShares::*share, const char* text) {
    int64_t requested = sizes.requested.*share, actual = sizes.actual.*share;
    if (actual < requested) alert(text, shown(requested), shown(actual));
  };
  report(&MemoryShares::system, "Could not leave %dKb Memory for System.  Reducing to %dKb");
  report(&MemoryShares::network, "Could not allocate %dKb Network Buffer.  Reducing to %dKb");
  report(&MemoryShares::printer, "Could not allocate %dKb Printer Buffer.  Reducing to %dKb");
  report(&MemoryShares::band, "Could not allocate %dKb Band Size.  Reducing to %dKb");
}

}  // namespace

int64_t DefaultMemoryForSystem(int64_t physical) {
  // A sixteenth of what lies beyond 65536 is added: 1048576 gives 18432 + 61440 = 79872.
  return 18432 + std::max<int64_t>(physical - 65536, 0) / 16;
}

MemorySizes size_memory(const RipConfiguration& configuration, int64_t physical) {
  MemorySizes sizes;
  sizes.total = physical - kBase;
  if (sizes.total < kRequiredMemory) {
    fatal_exit("Insufficient memory to boot up\n Memory required: %dKb, Memory available: %dKb",
               shown(kRequiredMemory), shown(sizes.total));
  }
  MemoryShares& actual = sizes.actual = sizes.requested = requested_shares(configuration, physical);
  // The least sizes of the other shares stay set aside. The system's is added back because its
  // whole share is taken off next, which leaves free at 0 or more.
  int64_t free = sizes.total - kRequiredMemory + kLeast.system;
  actual.system = std::min(actual.system, free);
  free -= actual.system;
  const RipOptions& options = configuration.options;
  if (options.limit_memory && options.dv_memory != -1) {
    const int64_t limit = std::max<int64_t>(options.dv_memory, kRequiredMemory);
    actual.band = std::min(actual.band, (limit - kBase) / kBands);
    // The limit is for the interpreter, which has these two buffers beside it.
    const int64_t most = limit - (kBase + kBands * kLeast.band) +
                         (actual.printer - kLeast.printer) + (actual.network - kLeast.network);
    if (free < most) {
      alert("Memory limited to %d K, Memory available is %d K", shown(limit),
            shown(limit - (most - free)));
    }
    free = std::min(free, most);
  }
  const int64_t room = fit_buffers(free, actual.printer, actual) + kLeast.network;
  actual.network = std::min(actual.network, room);
  // The bands are part of this figure. Without a limit, it adds up to the total with the system,
  // network and printer shares.
  sizes.rip = kBase + kBands * actual.band + room - actual.network;
  report_shortfalls(sizes);
  return sizes;
}

BootSettings BootSettingsFor(const MemorySizes& sizes, const RipOptions& options) {
  auto bytes = [](int64_t kilobytes) { return static_cast<size_t>(kilobytes) * 1024; };
  const int64_t reserve = std::max(options.memory_reserve, 0);
  // Rounds up to whole megabytes, below which the address space is not set: 10000 without a
  // reserve gives 10240.
  const int64_t needed = (sizes.rip + reserve + 1023) / 1024 * 1024;
  BootSettings settings;
  settings.workers = workers_for_machine();
  settings.memory = {bytes(std::max<int64_t>(options.max_address_space_size, needed)),
                     bytes(sizes.rip), bytes(reserve), options.allow_rip_use_all_memory};
  settings.band_memory = bytes(kBands * sizes.actual.band);
  if (options.band_fact > 0) settings.dl_band_inches = options.band_fact;
  return settings;
}

void PrintMemoryReport() {
  auto report = [](const char* text, int64_t MemoryShares::*share) {
    gui_monitor_printf(text, shown(memory_sizes.requested.*share),
                       shown(memory_sizes.actual.*share));
  };
  gui_monitor_printf("\nTotal Memory Available: %dKb\n", shown(memory_sizes.total));
  report("Memory Left For System - Requested: %dKb, Actual: %dKb\n", &MemoryShares::system);
  report("Network Buffer - Requested: %dKb, Actual: %dKb\n", &MemoryShares::network);
  report("Printer Buffer - Requested: %dKb, Actual: %dKb\n", &MemoryShares::printer);
  report("Band Size - Requested: %dKb, Actual: %dKb\n", &MemoryShares::band);
  gui_monitor_printf("Memory available for RIP: %dKb\n\n", shown(memory_sizes.rip));
}

}  // namespace rip
