// A damaged FILEMAP.DAT.
#include <cstdint>

#include "framework/file_mapping.h"

// Hands the bytes over as they are, with no terminating zero.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  rip::check_file_mapping_text({reinterpret_cast<const char*>(data), size});
  return 0;
}
