// Writing IFL files.
#include "plugins/trapper/raster/ifl.h"

#include <bit>
#include <cstdio>
#include <string>

namespace rip::plugin::trapper {
namespace {

// Appends an image to a file line by line. IflRasPixels has to come first, as the header and the
// padding use the sizes it stores; the first IflWriteLine then opens the file and puts the header
// at its end, and IflClose ends the work. A failed write closes the file, so that later lines get
// an error code and write nothing.
constexpr uint32_t kHeaderSize = 64;

bool failed(platform::Error error) {
  return error != platform::Error::none;
}

std::string path_of(const IflWriter& writer) {
  return std::string(writer.file_name);
}

// The default argument is evaluated where `report` is called, so the number in the text is the
// caller's line. The code comes back so that a caller can report and return at once.
int32_t report(int32_t code, const std::string& message, int line = __builtin_LINE()) {
  const std::string text =
      "Ifl: in file raster/ifl at line number " + std::to_string(line) + "\n\t" + message + "\n";
  ifl_error_hook(code, text.c_str());
  return code;
}

// 0 for an unknown type.
int32_t bits_per_pixel(int32_t pixel_type) {
  // The cast turns a negative type into a huge index, so one comparison covers both ends. Type 0
  // gives 32 bits and type 2 gives 8; the 0 inside the table makes type 8 as unknown as one past
  // the end.
  constexpr int32_t kBits[] = {32, 24, 8, 1, 8, 8, 8, 8, 0, 8, 8, 8, 8, 32};
  return size_t(pixel_type) < std::size(kBits) ? kBits[pixel_type] : 0;
}

// Longer text is cut and shorter text filled with zeros, so a field keeps its size: "12" in 16
// bytes is two characters and 14 zeros.
void put_text(Vec<uint8_t>& bytes, std::string_view text, size_t size) {
  for (size_t i = 0; i < size; i++) bytes.push_back(i < text.size() ? uint8_t(text[i]) : 0);
}

// The lowest byte goes first whatever the host's order: 64 in 4 bytes is 64, 0, 0, 0.
void put_number(Vec<uint8_t>& bytes, uint64_t number, size_t size) {
  for (size_t i = 0; i < size; i++) bytes.push_back(uint8_t(number >> 8 * i));
}

// After a failure the file is closed.
bool append(IflWriter& writer, std::span<const uint8_t> bytes) {
  if (failed(platform::write_at(writer.file, writer.position, bytes.data(), bytes.size()))) {
    writer.file = {};
    return false;
  }
  writer.position += int64_t(bytes.size());
  return true;
}

int32_t write_header(IflWriter& writer) {
  if (writer.file_name.empty()) return kIflNoFileName;
  // The position starts at the file's present size, so the image goes behind those already there.
  if (failed(platform::open_file(path_of(writer), platform::kWrite | platform::kCreate,
                                 writer.file)) ||
      failed(platform::file_size(writer.file, writer.position))) {
    return kIflNotOpened;
  }
  // The fields must add up to kHeaderSize: 8 + 4 + 16 + 5 * 4 + 8 + 8 = 64.
  Vec<uint8_t> header;
  put_text(header, "IFL file", 8);
  put_number(header, kHeaderSize, 4);
  put_text(header, writer.description, 16);
  for (const int32_t field : {writer.pixel_type, writer.bits_per_pixel, writer.width, writer.height,
                              writer.bytes_per_line}) {
    put_number(header, uint32_t(field), 4);
  }
  put_number(header, std::bit_cast<uint64_t>(writer.reference.x), 8);
  put_number(header, std::bit_cast<uint64_t>(writer.reference.y), 8);
  writer.header_written = append(writer, header);
  if (writer.header_written) return 0;
  return report(kIflNotWritten,
                "Can't write header to file " + path_of(writer) + " in write_header");
}

// The line is checked before the header is written, so a first line of the wrong type or length
// creates no file.
int32_t error_before_line(IflWriter& writer, int32_t pixel_type, size_t length) {
  if (pixel_type != writer.pixel_type) return kIflWrongPixelType;
  if (length > size_t(writer.bytes_per_line)) return kIflLineTooLong;
  if (!writer.header_written) return write_header(writer);
  return writer.file.is_open() ? 0 : kIflNoStream;
}

}  // namespace

void IflDefaultError(int32_t, const char* text) {
  std::fprintf(stderr, "%s\n", text);
  std::fflush(stderr);
}

int32_t IflRasPixels(IflWriter& writer, int32_t width, int32_t height) {
  const int32_t bits = bits_per_pixel(writer.pixel_type);
  if (bits == 0) return report(kIflUnsupportedPixelType, "Unsupported pixel type in IFlRasPixels");
  // Rounded up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2, and 10 of 32 bits take
  // 40. The product is made in 64 bits, so that a great width is refused below and does not
  // overflow here.
  const int64_t bytes = (int64_t(width) * bits + 7) / 8;
  if (width < 0 || bytes > INT32_MAX) return kIflLineTooLong;
  writer.bits_per_pixel = bits;
  writer.width = width;
  writer.height = height;
  writer.bytes_per_line = int32_t(bytes);
  return 0;
}

int32_t IflWriteLine(IflWriter& writer, int32_t pixel_type, std::span<const uint8_t> line) {
  if (!writer.error) writer.error = error_before_line(writer, pixel_type, line.size());
  if (writer.error) return writer.error;
  // The subtraction cannot wrap, as a longer line was refused above. A line of 30 bytes where 40
  // are due gets 10 zeros.
  const Vec<uint8_t> padding(size_t(writer.bytes_per_line) - line.size());
  if (append(writer, line) && append(writer, padding)) return 0;
  return report(kIflNotWritten,
                "Can't write pixel data to file " + path_of(writer) + " in IflWriteLine");
}

int32_t IflClose(IflWriter& writer) {
  // A writer that got no line has no open file, and answers 0.
  return writer.file.is_open() && failed(writer.file.close()) ? kIflNotWritten : 0;
}

// It asks by name, so it works while the writer's own file is still closed.
int64_t IflFileSize(const IflWriter& writer) {
  platform::FileInfo info;
  return failed(platform::stat_path(path_of(writer), info)) ? 0 : info.size;
}

}  // namespace rip::plugin::trapper
