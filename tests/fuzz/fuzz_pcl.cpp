// Hostile bytes for the emulator of PCL: what it writes must scan, and be nothing but its own
// calls.
#include "tests/emulators/emulation.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static rip::Emulation& session = *new rip::Emulation;
  session.must_be_harmless("PCL", "TsnPCL", {reinterpret_cast<const char*>(data), size});
  return 0;
}
