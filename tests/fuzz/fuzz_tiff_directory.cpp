// Hostile TIFF files: what is read of them can be asked anything, and written again.
// links: tiffout_parts
#include <cstring>

#include "plugins/tiffout/tiff_reading.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace rip::plugin::tiffout;
  auto source = [&](int64_t position, std::span<uint8_t> bytes) {
    std::memcpy(bytes.data(), data + position, bytes.size());
    return true;
  };
  TiffImage image;
  if (read_tiff_directory(source, int64_t(size), image) != TiffReadResult::ok) return 0;
  image.tags.kind();
  for (uint16_t tag = 254; tag < 330; ++tag) {
    image.tags.integer(TiffTag(tag), size % 5);
    image.tags.text(TiffTag(tag));
  }
  image.tags.bytes(8, image.big_endian);
  return 0;
}
