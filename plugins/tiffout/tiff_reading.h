// Reads the directory of a TIFF file's first image.
#pragma once

#include <functional>

#include "plugins/tiffout/tiff_directory.h"

namespace rip::plugin::tiffout {

// The numbers are known to those who read the plug-in's messages.
enum class TiffReadResult {
  ok = 0,
  read_failed = -2,
  not_tiff = -6,
  unknown_type = -7,
  no_tags = -17,
  cut_short = -18,  // also values that claim more room than the file has
  no_width = -20,
  no_length = -21,
  wrong_planes = -23,
};

struct TiffImage {
  TiffDirectory tags;
  bool big_endian = false;
  uint32_t next_directory = 0;  // where that of the next image is; 0 for none
  uint64_t row_bytes = 0;       // in one plane
};

// Fills `bytes` from that place, which lies within the file. False when the disk fails.
using TiffSource = std::function<bool(int64_t position, std::span<uint8_t> bytes)>;

TiffReadResult read_tiff_directory(const TiffSource& source, int64_t file_size, TiffImage& image);

}  // namespace rip::plugin::tiffout
