// IFL files, in which the samples of a page's images can be kept. An image is a header of 64 bytes
// and its lines from the top; a file may hold several, one after the other.
#pragma once

#include <span>
#include <string_view>

#include "platform/files.h"
#include "plugins/trapper/base/pool.h"
#include "plugins/trapper/graphics/geometry.h"

namespace rip::plugin::trapper {

enum IflError : int32_t {
  kIflNoStream = 29001,
  kIflWrongPixelType = 29004,
  kIflNotOpened = 29006,
  kIflNotWritten = 29008,
  kIflNoFileName = 29013,
  kIflLineTooLong = 29015,
  kIflUnsupportedPixelType = 29017,
};

constexpr int32_t kIflCmyk = 0;
constexpr int32_t kIflGray = 2;

// Writes the text to the standard error stream.
void IflDefaultError(int32_t code, const char* text);
inline void (*ifl_error_hook)(int32_t code, const char* text) = IflDefaultError;

// One image, to be appended to a file. Nothing is written before its first line.
struct IflWriter {
  String file_name;
  String description;  // the first 16 bytes are kept
  GPS_point reference;
  int32_t pixel_type = kIflCmyk;

  // From IflRasPixels.
  int32_t bits_per_pixel = 0;
  int32_t width = 0;
  int32_t height = 0;
  int32_t bytes_per_line = 0;

  platform::File file;
  int64_t position = 0;
  bool header_written = false;
  int32_t error = 0;  // once set, the answer to every write
};

// Those that answer an int32_t answer 0 or an IflError.
int32_t IflRasPixels(IflWriter& writer, int32_t width, int32_t height);
// A short line is filled with zeros.
int32_t IflWriteLine(IflWriter& writer, int32_t pixel_type, std::span<const uint8_t> line);
int32_t IflClose(IflWriter& writer);
// Before the first line, where the image will begin. 0 when there is no such file.
int64_t IflFileSize(const IflWriter& writer);

}  // namespace rip::plugin::trapper
