// What other programs wrote must decode, and what we write they must read. The programs are run on
// data made here; tools/setup installs them.
#include <zlib.h>

#include <cmath>

#include "core/interp/string_text.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

// The tests pass data through named files in the test's own folder: an outside program writes one,
// a filter of ours reads it, or the other way round. `filter` and `encode` return what the
// interpreter reports, which is an empty string when the program ran without error and left
// nothing on the stack.
class InterchangeTest : public DevicesTest {
 protected:
  // Runs a command line in the test's folder.
  void shell(const std::string& command) {
    // The quotes keep a folder path with spaces in one piece. ASSERT_EQ leaves this helper but not
    // the test that called it, so a failed command is reported and the test runs on.
    ASSERT_EQ(std::system(("cd '" + folder_.path() + "' && " + command).c_str()), 0) << command;
  }
  // The file `in` through filters of PostScript into `out`, and how that ended.
  std::string filter(const std::string& in, const std::string& filters, const std::string& out) {
    // Each round leaves readstring's flag below the write, so the short last piece is written
    // before the flag ends the loop. The pop drops the decoding file, and closing t puts the
    // buffered output on disk before the test reads it.
    return run("/s 5003 string def /t (" + out + ") (w) file def (" + in + ") (r) file " + filters +
               " {dup s readstring exch t exch writestring not {exit} if} loop pop t closefile");
  }
  // The same, written through an encoding filter.
  std::string encode(const std::string& in, const std::string& filters, const std::string& out) {
    // Here the filter wraps the output file and stays on the stack during the loop. It must be
    // closed before t, because an encoder writes its last codes and end mark on closing and needs
    // its target still open.
    return run("/s 5003 string def /f (" + in + ") (r) file def /t (" + out + ") (w) file def t " +
               filters +
               " {dup f s readstring 3 1 roll writestring not {exit} if} loop closefile t "
               "closefile");
  }
};

// Smooth areas, edges and noise, so that every kind of code is used.
std::string picture(int width, int height, int colors) {
  // Samples are interleaved by pixel, one byte each, row after row without padding. The sequence
  // starts from a fixed value, so the same arguments give the same picture each time.
  std::string samples;
  uint32_t random = 7;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      random = random * 1664525 + 1013904223;
      for (int c = 0; c < colors; ++c) {
        double wave = 100 * std::sin(x / (7.0 + 9 * c)) * std::cos(y / (11.0 - 2 * c));
        // Tiles of 20 by 30 pixels take turns among components 0, 1 and 2. A fourth component gets
        // no edges, since the remainder is never 3.
        int edge = (x / 20 + y / 30) % 3 == c ? 60 : 0;
        int noise = x > width / 2 ? static_cast<int>(random >> 28) : 0;
        // The sum stays within a byte: the wave adds at most 70 either way, the edge 30 and the
        // noise 15, which gives 40 to 225. Larger terms would wrap around and put false edges into
        // the picture.
        samples += static_cast<char>(std::lround(110 + wave * 0.7 + edge / 2 + noise));
      }
    }
  }
  return samples;
}

// The header is a single line, with spaces between its parts, so `samples_of` can't take it apart
// again.
std::string pnm(const std::string& samples, int width, int height, int colors) {
  return (colors == 3 ? "P6 " : "P5 ") + std::to_string(width) + " " + std::to_string(height) +
         " 255\n" + samples;
}
std::string samples_of(const std::string& pnm) {
  // This expects the header that djpeg writes, with the kind, the size and the maximum on three
  // lines. The samples begin after the third line feed, and later bytes of that value do no harm.
  size_t at = 0;
  for (int lines = 0; lines < 3; ++lines) at = pnm.find('\n', at) + 1;
  return pnm.substr(at);
}

// ---------------------------------------------------------------- Flate and PNG

TEST_F(InterchangeTest, GzipAtEveryLevel) {
  // The three parts give the coder noisy data, a very long run and text with short repeats. The
  // largest square, 19999 * 19999, still fits an int.
  std::string data = picture(400, 300, 3) + std::string(100'000, 'a');
  for (int i = 0; i < 20'000; ++i) data += std::to_string(i * i) + ", ";
  folder_.write("data", data);
  // A zlib stream ends with the Adler-32 of the plain data, whereas gzip stores a CRC-32, so this
  // sum has to be worked out here.
  uLong adler = adler32(1, reinterpret_cast<const Bytef*>(data.data()), data.size());
  for (int level = 1; level <= 9; ++level) {
    shell("gzip -n -" + std::to_string(level) + " < data > gz");
    std::string gz = folder_.read("gz");
    // With -n and input from a pipe the gzip header is exactly 10 bytes, and its trailer of
    // checksum and length is 8, so 18 bytes go. What remains is the bare deflate data, which gets
    // a zlib header in front and the Adler sum behind, highest byte first.
    std::string zlib = "\x78\x9c" + gz.substr(10, gz.size() - 18);
    for (int shift = 24; shift >= 0; shift -= 8) zlib += static_cast<char>(adler >> shift);
    folder_.write("zlib", zlib);
    EXPECT_EQ(filter("zlib", "/FlateDecode filter", "out"), "");
    EXPECT_TRUE(folder_.read("out") == data) << level;
  }
}

// PNG numbers have their highest byte first. The caller sees to it that four bytes follow `at`.
uint32_t big_endian(const std::string& text, size_t at) {
  uint32_t value = 0;
  for (size_t i = 0; i < 4; ++i) value = value << 8 | static_cast<uint8_t>(text[at + i]);
  return value;
}

TEST_F(InterchangeTest, PngPredictors) {
  std::string samples = picture(123, 77, 3);
  folder_.write("in.ppm", pnm(samples, 123, 77, 3));
  // Each option forces one row filter on the whole image, and the empty one leaves the choice to
  // pnmtopng.
  for (const char* kind : {"-nofilter", "-sub", "-up", "-avg", "-paeth", ""}) {
    shell(std::string("pnmtopng -quiet -force ") + kind + " in.ppm > png 2> /dev/null");
    std::string png = folder_.read("png");
    std::string data;
    // Chunks start after the 8 bytes of signature. Each has a length, a name, its data and a
    // checksum, so the next is 12 bytes plus the length further on. The IDAT chunks have to be
    // joined, because together they are one zlib stream that may be cut anywhere.
    for (size_t at = 8; at + 8 < png.size(); at += 12 + big_endian(png, at)) {
      if (png.compare(at + 4, 4, "IDAT") == 0) data += png.substr(at + 8, big_endian(png, at));
    }
    folder_.write("idat", data);
    // With Predictor 15 each row names its own filter in a leading byte, as PNG rows do, so one
    // dictionary serves all the kinds.
    EXPECT_EQ(filter("idat", "<</Predictor 15 /Columns 123 /Colors 3>> /FlateDecode filter", "out"),
              "");
    EXPECT_TRUE(folder_.read("out") == samples) << kind;
  }
}

// ---------------------------------------------------------------- TIFF

void put(std::string& text, uint32_t value, int bytes) {
  // The lowest byte goes first, which is the order the "II" at the start of the TIFF file
  // announces.
  for (; bytes > 0; --bytes, value >>= 8) text += static_cast<char>(value);
}

// An uncompressed image in one strip.
std::string tiff(const std::string& samples, int width, int height, int bits, int colors) {
  // Each entry is a tag, a type and a value, and TIFF wants the tags in ascending order. Type 3 is
  // a number of 16 bits and type 4 one of 32. The strip's offset is 8 because the samples follow
  // the file header directly.
  const uint32_t entries[][3] = {{256, 4, static_cast<uint32_t>(width)},
                                 {257, 4, static_cast<uint32_t>(height)},
                                 {258, 3, static_cast<uint32_t>(bits)},
                                 {259, 3, 1},
                                 {262, 3, colors == 3 ? 2u : 1u},
                                 {273, 4, 8},
                                 {277, 3, static_cast<uint32_t>(colors)},
                                 {278, 4, static_cast<uint32_t>(height)},
                                 {279, 4, static_cast<uint32_t>(samples.size())}};
  std::string text = "II*";
  put(text, 0, 1);
  // The directory must begin at an even offset, so an odd number of samples gets one byte of
  // padding. For 35100 bytes it starts at 35108.
  put(text, static_cast<uint32_t>(8 + samples.size() + samples.size() % 2), 4);
  text += samples + std::string(samples.size() % 2, '\0');
  put(text, static_cast<uint32_t>(std::size(entries)), 2);
  for (const auto& [tag, type, value] : entries) {
    put(text, tag, 2);
    put(text, type, 2);
    put(text, 1, 4);
    // Four bytes are right for the 16-bit type too: with the lowest byte first, the value lands in
    // the first two and the rest are zero.
    put(text, value, 4);
  }
  put(text, 0, 4);
  return text;
}

// The data of the only strip.
std::string strip_of(const std::string& tiff) {
  // This reads the file as little-endian, so the programs must keep the byte order of the input
  // they were given.
  auto number = [&](size_t at, int bytes) {
    uint32_t value = 0;
    for (int i = bytes - 1; i >= 0; --i) {
      value = value << 8 | static_cast<uint8_t>(tiff[at + static_cast<size_t>(i)]);
    }
    return value;
  };
  uint32_t offset = 0, size = 0;
  size_t at = number(4, 4);
  for (uint32_t left = number(at, 2); left > 0; --left) {
    size_t entry = at + 2 + 12 * (left - 1);
    // A 16-bit value fills just the first half of its field. Offset and size stand in the entry
    // itself only while there is one strip, which is why the calls to tiffcp set the rows per
    // strip to the image's height.
    uint32_t value = number(entry + 8, number(entry + 2, 2) == 3 ? 2 : 4);
    if (number(entry, 2) == 273) offset = value;
    if (number(entry, 2) == 279) size = value;
  }
  return tiff.substr(offset, size);
}

TEST_F(InterchangeTest, FaxRows) {
  constexpr int kWidth = 2603, kHeight = 190;
  std::string gray = picture(kWidth, kHeight, 1);
  std::string bits;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; x += 8) {
      // The first pixel goes into the highest bit. As 2603 is 325 * 8 + 3, each row takes 326
      // bytes and its last five bits stay zero, which a decoder must reproduce for the comparison
      // to hold. The threshold rises with y, so from row 135 on no gray value exceeds it and the
      // rows are empty but for the solid one at 160.
      int byte = 0;
      for (int i = 0; i < 8 && x + i < kWidth; ++i) {
        // White and black rows, runs of all lengths, and single pixels.
        bool set = y % 40 == 0 ||
                   (y % 40 > 3 &&
                    static_cast<uint8_t>(gray[static_cast<size_t>(y * kWidth + x + i)]) > 90 + y);
        byte |= set << (7 - i);
      }
      bits += static_cast<char>(byte);
    }
  }
  folder_.write("in.tif", tiff(bits, kWidth, kHeight, 1, 1));
  folder_.write("bits", bits);
  // Where EndOfBlock is false, Rows tells the decoder when to stop, instead of a closing pattern
  // in the data.
  const struct {
    const char* compression;
    const char* params;
  } kinds[] = {
      {"g4", "/K -1"},
      {"g3:1d", "/K 0 /EndOfLine true /EndOfBlock false /Rows 190"},
      {"g3:2d", "/K 4 /EndOfLine true /EndOfBlock false /Rows 190"},
      {"g3:1d:fill", "/K 0 /EndOfLine true /EncodedByteAlign true /EndOfBlock false /Rows 190"},
  };
  // Whatever the image means by them, a run of zeros is coded as a white one.
  for (const auto& kind : kinds) {
    shell(std::string("tiffcp -r 190 -c ") + kind.compression + " in.tif out.tif");
    folder_.write("strip", strip_of(folder_.read("out.tif")));
    std::string params = std::string("<</Columns 2603 /BlackIs1 true ") + kind.params + ">> ";
    EXPECT_EQ(filter("strip", params + "/CCITTFaxDecode filter", "out"), "") << kind.compression;
    EXPECT_TRUE(folder_.read("out") == bits) << kind.compression;
    // Our coding is read back by our own decoder here, since the Group 3 bytes needn't match those
    // of tiffcp.
    EXPECT_EQ(encode("bits", params + "/CCITTFaxEncode filter", "coded"), "") << kind.compression;
    EXPECT_EQ(filter("coded", params + "/CCITTFaxDecode filter", "out"), "") << kind.compression;
    EXPECT_TRUE(folder_.read("out") == bits) << kind.compression;
  }
  // Group 4 leaves no choices: both write the same.
  shell("tiffcp -r 190 -c g4 in.tif out.tif");
  encode("bits", "<</Columns 2603 /K -1 /BlackIs1 true>> /CCITTFaxEncode filter", "coded");
  EXPECT_TRUE(folder_.read("coded") == strip_of(folder_.read("out.tif")));
}

TEST_F(InterchangeTest, TiffCompressions) {
  std::string samples = picture(130, 90, 3);
  folder_.write("in.tif", tiff(samples, 130, 90, 8, 3));
  const struct {
    const char* compression;
    const char* filter;
  } kinds[] = {
      {"lzw", "/LZWDecode filter"},
      {"lzw:2", "<</Predictor 2 /Columns 130 /Colors 3>> /LZWDecode filter"},
      {"zip:2", "<</Predictor 2 /Columns 130 /Colors 3>> /FlateDecode filter"},
      {"packbits", "<</EODCount 35100 /EODString ()>> /SubFileDecode filter"},
  };
  for (const auto& kind : kinds) {
    // The image has three samples of 8 bits, which the directory written here can't list.
    shell("tiffset -s 258 8 8 8 in.tif 2> /dev/null");
    shell(std::string("tiffcp -r 90 -c ") + kind.compression + " in.tif out.tif 2> /dev/null");
    folder_.write("strip", strip_of(folder_.read("out.tif")));
    std::string decode = kind.filter;
    // RunLengthDecode comes first, so the count applies to decoded bytes: 130 * 90 * 3 is 35100.
    if (kind.compression == std::string("packbits")) decode = "/RunLengthDecode filter " + decode;
    EXPECT_EQ(filter("strip", decode, "out"), "") << kind.compression;
    EXPECT_TRUE(folder_.read("out") == samples) << kind.compression;
  }
}

// ---------------------------------------------------------------- JPEG

struct Difference {
  int largest = 0;
  double mean = 0;
};
Difference difference(const std::string& a, const std::string& b) {
  // A difference in size is reported but doesn't stop the comparison, so the loop keeps to the
  // shorter string. For bytes 10 20 against 12 20 the largest is 2 and the mean 1. Two empty
  // strings give 0, as the divisor is at least 1.
  EXPECT_EQ(a.size(), b.size());
  Difference result;
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
    int apart = std::abs(static_cast<uint8_t>(a[i]) - static_cast<uint8_t>(b[i]));
    result.largest = std::max(result.largest, apart);
    result.mean += apart;
  }
  result.mean /= static_cast<double>(std::max<size_t>(a.size(), 1));
  return result;
}

TEST_F(InterchangeTest, JpegFiles) {
  for (int colors : {1, 3}) {
    folder_.write("in.pnm", pnm(picture(203, 117, colors), 203, 117, colors));
    for (const char* options : {"-quality 90 -sample 1x1", "-quality 50 -sample 2x2",
                                "-quality 75 -sample 2x1 -restart 3B", "-quality 100 -sample 1x2",
                                "-quality 30 -optimize -sample 4x1", "-rgb -quality 80"}) {
      // A gray picture has no RGB to keep, so that option is left out for it.
      if (colors == 1 && std::string(options) == "-rgb -quality 80") continue;
      shell(std::string("cjpeg -dct int -baseline ") + options + " in.pnm > jpg");
      // With -nosmooth djpeg repeats the colour samples that pixels share instead of interpolating
      // them. The narrow limits below leave room for rounding, not for another way of enlarging.
      shell("djpeg -dct int -nosmooth -pnm jpg > out.pnm");
      EXPECT_EQ(filter("jpg", "/DCTDecode filter", "out"), "") << options;
      // Rounding may differ by one, and a colour's three parts add up.
      Difference apart = difference(folder_.read("out"), samples_of(folder_.read("out.pnm")));
      EXPECT_LE(apart.largest, 3) << colors << options;
      EXPECT_LT(apart.mean, 0.2) << colors << options;
    }
  }
  // Without the marker that says so, the components' names tell that they are RGB.
  shell("cjpeg -rgb in.pnm > jpg");
  std::string bare = folder_.read("jpg");
  // The segment is the 2 bytes of its marker and the 14 its length counts, 16 in all. The file
  // in.pnm is still the three-colour one from the loop's last round.
  bare.erase(bare.find("\xff\xee"), 16);
  folder_.write("jpg", bare);
  shell("djpeg -dct int -pnm jpg > out.pnm");
  EXPECT_EQ(filter("jpg", "/DCTDecode filter", "out"), "");
  EXPECT_LT(difference(folder_.read("out"), samples_of(folder_.read("out.pnm"))).mean, 0.2);
  // Programs for the web and old ones for pictures leave notes of their own.
  const std::string jpg = folder_.read("jpg");
  // Both segments go right after the two bytes that start the file. The second gives its length as
  // 0x21, which is 33: the 14 bytes here and 19 of filling, which the reader must skip. Its
  // transform byte is 0, so the picture stays RGB and must equal the one just decoded. The literal
  // is split after \x21 because the A and d that follow would count as hex digits.
  folder_.write("noted", jpg.substr(0, 2) + "\xFF\xEF" + std::string("\0\x07Q 85\0", 7) +
                             "\xFF\xEE" +
                             std::string("\0\x21"
                                         "Adobe\0\x64\0\0\0\0\0",
                                         14) +
                             std::string(19, '\x7f') + jpg.substr(2));
  EXPECT_EQ(filter("noted", "/DCTDecode filter", "noted.pnm"), "");
  EXPECT_EQ(folder_.read("noted.pnm"), folder_.read("out"));

  shell("cjpeg -progressive in.pnm > jpg");
  // Making the filter and the first read are enough to get the error for a progressive file.
  EXPECT_EQ(run("(jpg) (r) file /DCTDecode filter read").substr(0, 7), "ioerror");
}

TEST_F(InterchangeTest, JpegFilesOfOurs) {
  for (int colors : {1, 3}) {
    std::string samples = picture(203, 117, colors);
    folder_.write("in", samples);
    for (const char* options :
         {"", "/ColorTransform 0 /QFactor 0.5", "/HSamples [2 1 1] /VSamples [2 1 1]"}) {
      if (colors == 1 && std::string(options).starts_with("/H")) continue;
      std::string params =
          "<</Columns 203 /Rows 117 /Colors " + std::to_string(colors) + " " + options + ">> ";
      EXPECT_EQ(encode("in", params + "/DCTEncode filter", "jpg"), "") << options;
      shell("djpeg -dct int -pnm jpg > out.pnm");
      Difference apart = difference(samples, samples_of(folder_.read("out.pnm")));
      // Our coder has lost detail before djpeg sees the file, so the limit is wider than between
      // two decoders of one file. Only the mean is checked, as single samples at edges and in
      // noise may be far off.
      EXPECT_LT(apart.mean, 5) << colors << options;
    }
  }
}

// What other readers have no use for comes back through our own.
TEST_F(InterchangeTest, JpegColours) {
  // The case with samples 2 1 1 2 both ways needs 4 + 1 + 1 + 4 = 10 blocks in a unit, the most
  // that JPEG allows. In the last case 3 isn't a multiple of 2, so the components' sizes don't
  // divide evenly.
  const struct {
    int colors;
    const char* options;
  } cases[] = {{2, ""},
               {4, ""},
               {4, "/ColorTransform 2"},
               {4, "/ColorTransform 1 /HSamples [2 1 1 2] /VSamples [2 1 1 2]"},
               {3, "/HSamples [3 1 2]"}};
  for (const auto& test : cases) {
    std::string samples = picture(101, 67, test.colors);
    folder_.write("in", samples);
    std::string params = "<</Columns 101 /Rows 67 /QFactor 0.2 /Colors " +
                         std::to_string(test.colors) + " " + test.options + ">> ";
    EXPECT_EQ(encode("in", params + "/DCTEncode filter", "jpg"), "") << test.options;
    EXPECT_EQ(filter("jpg", "/DCTDecode filter", "out"), "") << test.options;
    EXPECT_LT(difference(samples, folder_.read("out")).mean, 6) << test.colors << test.options;
  }
  // Three components of 4 blocks make 12 in a unit, over the limit of ten.
  EXPECT_EQ(run("9 string <</Columns 8 /Rows 8 /Colors 3 /HSamples [4 4 4]>> /DCTEncode filter")
                .substr(0, 7),
            "ioerror");
  // JPEG stores the height in 16 bits, so 80000 rows can't be written down.
  EXPECT_EQ(run("9 string <</Columns 8 /Rows 80000 /Colors 3>> /DCTEncode filter").substr(0, 10),
            "rangecheck");
  // The image needs 64 samples and gets 4, and the error comes at the latest when the filter is
  // closed.
  EXPECT_EQ(
      run("99 string <</Columns 8 /Rows 8 /Colors 1>> /DCTEncode filter dup (half) writestring "
          "closefile")
          .substr(0, 7),
      "ioerror");
}

}  // namespace
}  // namespace rip
