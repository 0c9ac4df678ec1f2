// How the machine's memory is shared out at start-up. All figures are kilobytes.
#pragma once

#include <cstdint>

#include "app/shell/rip_configuration.h"
#include "core/boot_settings.h"

namespace rip {

constexpr int64_t kRequiredMemory = 5184;

struct MemoryShares {
  int64_t system = 0;
  int64_t network = 0;
  int64_t printer = 0;
  int64_t band = 0;
};

struct MemorySizes {
  int64_t total = 0;
  MemoryShares requested;
  MemoryShares actual;
  int64_t rip = 0;
};

// What is left to the system where the configuration doesn't say.
int64_t DefaultMemoryForSystem(int64_t physical);
// Tells the operator of each share that is less than he has asked for.
MemorySizes size_memory(const RipConfiguration& configuration, int64_t physical);
BootSettings BootSettingsFor(const MemorySizes& sizes, const RipOptions& options);

// Those that the program runs with.
extern MemorySizes memory_sizes;
void PrintMemoryReport();

inline int64_t GetBandSizeKb() {
  return memory_sizes.actual.band;
}
inline int64_t GetPrinterBufferKb() {
  return memory_sizes.actual.printer;
}

}  // namespace rip
