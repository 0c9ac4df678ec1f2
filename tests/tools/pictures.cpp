// Page buffers as pictures.
#include "tests/tools/pictures.h"

#include <zlib.h>

#include <cinttypes>
#include <cstdio>
#include <functional>
#include <memory>
#include <stdexcept>
#include <vector>

#include "tests/tools/page_buffer_reader.h"

namespace {

using Row = std::vector<uint8_t>;
using Sink = std::function<void(const uint8_t* data, size_t size)>;

// In the order of kEndings in write_picture, which is indexed with it.
enum class Kind { bits, gray, rgb, inks };

// What both writers work from. `read` replaces the row with line y and holds a reference to the
// reader, so the reader has to outlive the picture. Lines are to be read from the top down, as
// pages of run lines need it.
struct Picture {
  Kind kind;
  int width, height, channels;
  std::function<void(int y, Row& row)> read;
};

// Turns ink into light and back: 0 becomes 255. On packed bits it flips eight pixels at once.
void invert(Row& row) {
  for (uint8_t& byte : row) byte = static_cast<uint8_t>(~byte);
}

// A plate of its own is always shown in grays, so that all plates of a page look alike.
Picture picture_of(PageBufferReader& page) {
  // Inks are the case for anything but one or three channels. Names keep their opening
  // parenthesis, so "(" is an empty one.
  Picture picture = {Kind::inks, page.width(), page.height(), page.channels(), {}};
  const std::string& name = page.text("ColorName");
  bool whole = name == "(Gray" || name == "(Composite" || name == "(";
  // A one-bit plate of some other colour falls through to gray, where read_samples makes 0 and 255
  // of its bits.
  if (page.channels() == 1 && page.one_bit() && whole) {
    picture.kind = Kind::bits;
    picture.read = [&](int y, Row& row) { page.read_bits(y, row); };
    return picture;
  }
  if (page.channels() == 1) picture.kind = Kind::gray;
  if (page.channels() == 3) picture.kind = Kind::rgb;
  // PGM and PPM want 255 for white, so samples that count ink are turned over. Inks stay as they
  // are, with 255 for full ink.
  bool inverted = picture.kind != Kind::inks && !page.holds_light();
  // The page is captured by reference, but the flag by value, as it ends with this function.
  picture.read = [&page, inverted](int y, Row& row) {
    page.read_samples(y, row);
    if (inverted) invert(row);
  };
  return picture;
}

void write_text(const Sink& sink, const std::string& text) {
  sink(reinterpret_cast<const uint8_t*>(text.data()), text.size());
}

// ---------------------------------------------------------------- PNM

std::string pnm_header(const Picture& picture) {
  std::string size = std::to_string(picture.width) + " " + std::to_string(picture.height) + "\n";
  // Bitmaps have no line for the highest value. Inks break out to the PAM header below, the one
  // that can state a number of channels.
  switch (picture.kind) {
    case Kind::bits:
      return "P4\n" + size;
    case Kind::gray:
      return "P5\n" + size + "255\n";
    case Kind::rgb:
      return "P6\n" + size + "255\n";
    case Kind::inks:
      break;
  }
  return "P7\nWIDTH " + std::to_string(picture.width) + "\nHEIGHT " +
         std::to_string(picture.height) + "\nDEPTH " + std::to_string(picture.channels) +
         "\nMAXVAL 255\nTUPLTYPE " + (picture.channels == 4 ? "CMYK" : "INKS") + "\nENDHDR\n";
}

// Also what digest hashes, so a change of the header or of the row layout changes every digest.
void write_pnm(const Picture& picture, const Sink& sink) {
  write_text(sink, pnm_header(picture));
  Row row;
  for (int y = 0; y < picture.height; ++y) {
    picture.read(y, row);
    sink(row.data(), row.size());
  }
}

// ---------------------------------------------------------------- PNG

void write_chunk(const Sink& sink, const char* type, const Row& data) {
  // PNG numbers have their highest byte first, whatever the machine's order is.
  auto word = [&](uint32_t value) {
    uint8_t bytes[] = {uint8_t(value >> 24), uint8_t(value >> 16), uint8_t(value >> 8),
                       uint8_t(value)};
    sink(bytes, 4);
  };
  word(static_cast<uint32_t>(data.size()));
  write_text(sink, std::string(type, 4));
  sink(data.data(), data.size());
  // The checksum covers type and data but not the length. Empty data is left out, because its
  // pointer may be null, and crc32 answers a null pointer with its starting value instead of the
  // sum so far.
  uLong sum = crc32(0, reinterpret_cast<const Bytef*>(type), 4);
  if (!data.empty()) sum = crc32(sum, data.data(), static_cast<uInt>(data.size()));
  word(static_cast<uint32_t>(sum));
}

// What the inks look like, near enough to see whether a page is right.
void inks_to_rgb(Row& row, int channels) {
  // Each ink darkens one of red, green and blue, and black darkens all three: ink 55 with black 55
  // gives 200 * 200 / 255 = 156. Inks that the page lacks count as 0, and those behind the fourth
  // are not shown. The row changes its length to three bytes a pixel.
  size_t pixels = row.size() / static_cast<size_t>(channels);
  Row rgb(3 * pixels);
  for (size_t i = 0; i < pixels; ++i) {
    const uint8_t* inks = &row[i * static_cast<size_t>(channels)];
    int black = channels > 3 ? 255 - inks[3] : 255;
    for (int k = 0; k < 3; ++k) {
      int ink = k < channels ? inks[k] : 0;
      rgb[3 * i + static_cast<size_t>(k)] = static_cast<uint8_t>((255 - ink) * black / 255);
    }
  }
  row = std::move(rgb);
}

void write_png(const Picture& picture, const Sink& sink) {
  Row header;
  for (int value : {picture.width, picture.height}) {
    for (int shift = 24; shift >= 0; shift -= 8) header.push_back(uint8_t(value >> shift));
  }
  bool color = picture.kind == Kind::rgb || picture.kind == Kind::inks;
  uint8_t depth = picture.kind == Kind::bits ? 1 : 8;
  // Bit depth, then colour type 2 for RGB or 0 for gray, then the standard compression, filter
  // method and no interlacing. With the two sizes that makes the 13 bytes of an IHDR.
  header.insert(header.end(), {depth, uint8_t(color ? 2 : 0), 0, 0, 0});
  write_text(sink, "\x89PNG\r\n\x1a\n");
  write_chunk(sink, "IHDR", header);

  z_stream stream = {};
  constexpr int kFast = 3;
  if (deflateInit(&stream, kFast) != Z_OK) throw std::runtime_error("no memory for a picture");
  Row row, packed(1 << 20);
  // Feeds one row to zlib and writes what comes out. A full output buffer may mean that more is
  // waiting, so it goes on until some room is left; by then the input is used up. zlib often keeps
  // small rows back, and then no chunk is written. No chunk holds more than the 1 MiB of `packed`.
  auto deflate_row = [&](int flush) {
    stream.next_in = row.data();
    stream.avail_in = static_cast<uInt>(row.size());
    do {
      stream.next_out = packed.data();
      stream.avail_out = static_cast<uInt>(packed.size());
      deflate(&stream, flush);
      size_t size = packed.size() - stream.avail_out;
      if (size) write_chunk(sink, "IDAT", Row(packed.begin(), packed.begin() + ptrdiff_t(size)));
    } while (stream.avail_out == 0);
  };
  for (int y = 0; y < picture.height; ++y) {
    picture.read(y, row);
    // In a PNG a set bit is white, in a PBM it is black.
    if (picture.kind == Kind::bits) invert(row);
    if (picture.kind == Kind::inks) inks_to_rgb(row, picture.channels);
    // Has to come after the conversions: invert would make 255 of it, and inks_to_rgb would take
    // it for an ink.
    row.insert(row.begin(), 0);  // no filter
    deflate_row(Z_NO_FLUSH);
  }
  // No input is left; this call only drives out what zlib still holds, in as many chunks as it
  // takes.
  row.clear();
  deflate_row(Z_FINISH);
  deflateEnd(&stream);
  write_chunk(sink, "IEND", {});
}

// ----------------------------------------------------------------

std::string digest(const Picture& picture) {
  // Each byte is mixed in before the multiplication, so the order of the bytes counts. Overflow
  // just wraps in an unsigned number. The PNM header is hashed too, so equal samples in another
  // width give another digest.
  uint64_t hash = 0xcbf29ce484222325;
  write_pnm(picture, [&](const uint8_t* data, size_t size) {
    for (size_t i = 0; i < size; ++i) hash = (hash ^ data[i]) * 0x100000001b3;
  });
  // Sixteen digits, leading zeros included, and the closing zero.
  char text[17];
  std::snprintf(text, sizeof text, "%016" PRIx64, hash);
  return text;
}

}  // namespace

std::string write_picture(const std::string& page_buffer, const std::string& name,
                          PictureFormat format) {
  PageBufferReader page(page_buffer);
  Picture picture = picture_of(page);
  if (format == PictureFormat::digest) return digest(picture);
  static constexpr const char* kEndings[] = {".pbm", ".pgm", ".ppm", ".pam"};
  bool png = format == PictureFormat::png;
  std::string path = name + (png ? ".png" : kEndings[static_cast<int>(picture.kind)]);
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "wb"), std::fclose);
  if (!file) throw std::runtime_error("cannot write " + path);
  // Results of single writes are not looked at here. The stream remembers an error, and the fflush
  // and ferror below catch it, including one that shows up only when the buffer is emptied.
  Sink sink = [&](const uint8_t* data, size_t size) {
    if (size > 0) std::fwrite(data, 1, size, file.get());
  };
  png ? write_png(picture, sink) : write_pnm(picture, sink);
  if (std::fflush(file.get()) || std::ferror(file.get())) {
    throw std::runtime_error("cannot write " + path);
  }
  return path;
}
