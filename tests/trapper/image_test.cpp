// The graphics library's images, and the files that the recording device keeps them in.
#include "plugins/trapper/graphics/image.h"

#include <gtest/gtest.h>

#include <cstring>

#include "plugins/trapper/graphics/gstate.h"
#include "plugins/trapper/primitives/bounds.h"
#include "plugins/trapper/primitives/contents.h"
#include "plugins/trapper/primitives/ve_state.h"
#include "plugins/trapper/recording/prim_device.h"
#include "tests/trapper/support/raster_device.h"
#include "tests/trapper/support/scratch_folder.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

using Bytes = std::vector<uint8_t>;
using Pixel = RasterDevice::Pixel;

// The length of the data sets the stride: 8 bytes in 2 rows make 4 bytes a row. The image only
// borrows the bytes, so they must outlive its painting, and the height must not be zero.
GPS_image image_of(const Bytes& data, int width, int height, int bits = 8) {
  GPS_image image;
  image.width = width;
  image.height = height;
  image.bits_per_component = bits;
  image.bytes_per_row = int(data.size()) / height;
  image.data[0] = data.data();
  return image;
}

class GpsImages : public testing::Test {
 protected:
  GpsImages() { GPSsetdevice(device_); }
  const Pixel& at(int x, int y) const { return device_.samples[device_.index(x, y)]; }

  TestHost host_;
  RasterDevice device_;
};

TEST_F(GpsImages, EveryDepthInGrayAndCmyk) {
  const Bytes data = {0b00011011, 0b11100100, 0b01001110, 0b10110001, 0x12, 0x34, 0x56, 0x78};
  // The sample at an index, counted through the packed bits from the high end and stretched to
  // 0..255. With 2 bits, index 1 is the second pair of 00011011, which is 1 of 3, or 85.
  const auto sample = [&](size_t index, int bits) {
    const int most = (1 << bits) - 1;
    return uint8_t((data[index * bits / 8] >> (8 - bits - index * bits % 8) & most) * 255 / most);
  };
  GPSconcat(GPSscalematrix(10, 10));
  for (const int bits : {1, 2, 4, 8}) {
    GPSsetgray(0);
    ASSERT_EQ(GPSimage(image_of(data, 4, 2, bits)), 0);
    // The second row starts at byte 4, which is sample 32 / bits. Each sample covers ten pixels,
    // so column x * 10 + 9 is the last one that still belongs to it.
    for (size_t x = 0; x < 4; x++)
      EXPECT_EQ(at(int(x) * 10 + 9, 10)[0], sample(32 / bits + x, bits)) << bits;
    GPSsetcmykcolor(0, 0, 0, 0);
    ASSERT_EQ(GPSimage(image_of(data, 2, 1, bits)), 0);
    // After a CMYK colour the same bytes are read as four samples a pixel, so the second pixel
    // takes samples 4 to 7.
    EXPECT_EQ(at(15, 5),
              (Pixel{sample(4, bits), sample(5, bits), sample(6, bits), sample(7, bits)}))
        << bits;
  }
}

TEST_F(GpsImages, PlanesFromASourceDecodeTransferAndTurning) {
  GPSsetcmykcolor(0, 0, 0, 0);
  const GPS_function same = GPS_identity_function;
  GPSsetcolortransfer(
      same, same, [](double light) { return light / 5; }, same);
  // The leftmost matrix applies first: (x, y) goes to (50 - 10y, 20 + 10x). The two pixels thus
  // lie above each other, in x 40..50 and y 20..40.
  GPSconcat(GPSscalematrix(10, 10) * GPSrotatematrix(90) * GPStranslatematrix({50, 20}));
  GPS_image image = image_of(Bytes(2), 2, 1);
  image.data = {};
  image.multiple_sources = true;
  EXPECT_EQ(GPSimage(image), -1);
  EXPECT_EQ(gps().error, GPSundefinedresult);
  image.decode[1] = {1, 0};
  // The source deals its bytes out to the four planes in turn, so the pixels are 0, 10, 20, 30 and
  // 40, 50, 60, 70.
  image.data_source = [](size_t size, std::span<uint8_t* const> buffers) {
    for (size_t i = 0; i < 4 * size; i++) buffers[i % 4][i / 4] = uint8_t(i * 10);
  };
  ASSERT_EQ(GPSimage(image), 0);
  EXPECT_EQ(device_.box(), (GPS_box{40, 20, 50, 40}));
  // Magenta is inverted by its decode: 255 - 10 = 245. Yellow goes through the transfer function
  // as light: 255 - 20 = 235, a fifth of it is 47, and 255 - 47 = 208.
  EXPECT_EQ(at(45, 25), (Pixel{0, 245, 208, 30}));
  EXPECT_EQ(at(45, 35), (Pixel{40, 205, 216, 70}));
}

TEST_F(GpsImages, TheDirectCopyRepeatsTheLastRowAndColumn) {
  const Bytes data = {1, 2, 3, 4, 5, 6};
  // Moved by -1, the image loses its first column at the page's edge and ends at x = 1 and y = 8.
  // The 3 by 3 pixels read below therefore include one column and one row beyond it, which repeat
  // the last.
  GPStranslate({-1, 7});
  ASSERT_EQ(GPSimage(image_of(data, 3, 2)), 0);
  Bytes seen;
  for (int i = 0; i < 9; i++) seen.push_back(at(i % 3, 7 + i / 3)[0]);
  EXPECT_EQ(seen, (Bytes{2, 3, 3, 5, 6, 6, 5, 6, 6}));
}

TEST_F(GpsImages, KindsAndRanges) {
  struct Choosy : RasterDevice {
    DeviceAnswer kind0_image(const GPS_image&, ColourSpace) override { return answer; }
    DeviceAnswer special_image(const GPS_image&) override { return answer; }
    DeviceAnswer answer;
  } choosy;
  const Bytes data(4);
  GPS_image image = image_of(data, 2, 2);
  // A kind that the device is not asked about in this test succeeds without painting.
  image.kind = -3;
  EXPECT_EQ(GPSimage(image), 0);
  EXPECT_EQ(device_.count(), 0u);
  GPSsetdevice(choosy);
  for (const int kind : {0, -1, -6}) {
    // The library paints the image itself only when the device declines. An image that the device
    // handled succeeds with no pixel from the library, and a failure comes back as -1.
    for (const DeviceAnswer answer :
         {DeviceAnswer::failed, DeviceAnswer::handled, DeviceAnswer::declined}) {
      choosy.clear();
      choosy.answer = answer;
      image.kind = kind;
      EXPECT_EQ(GPSimage(image), answer == DeviceAnswer::failed ? -1 : 0);
      EXPECT_EQ(choosy.count() > 0, answer == DeviceAnswer::declined);
    }
  }
  // A negative width, a depth of 12 bits, and a row of 3 samples in a stride of 4 / 2 = 2 bytes.
  for (const GPS_image& bad :
       {image_of(data, -1, 2), image_of(data, 1, 2, 12), image_of(data, 3, 2)}) {
    EXPECT_EQ(GPSimage(bad), -1);
    EXPECT_EQ(gps().error, GPSrangecheck);
  }
}

struct IflImage {
  std::string description;
  std::array<int32_t, 5> numbers;  // type, bits, width, height, bytes of a line
  Bytes samples;
};

// Reads one image that starts at the offset, since a file can hold several. The description lies
// at byte 12, the five numbers at 28 and the samples at 64. It returns a value, so it can use
// EXPECT but not ASSERT.
IflImage read_ifl(const std::string& file, int64_t offset) {
  const std::string rest = file.substr(size_t(offset));
  EXPECT_EQ(rest.substr(0, 12), std::string("IFL file\x40\0\0\0", 12));
  // Going through c_str() cuts the description at its first zero byte, if the 16 hold one.
  IflImage image = {rest.substr(12, 16).c_str(), {}, {}};
  std::memcpy(image.numbers.data(), &rest.at(28), 20);
  const std::string samples = rest.substr(64, size_t(image.numbers[3] * image.numbers[4]));
  image.samples.assign(samples.begin(), samples.end());
  return image;
}

TEST_F(GpsImages, ThoseThatTheRecorderRefusesGoToOneFile) {
  const ScratchFolder folder;
  VeSetActiveDl(&VeCreateDl());
  const VePageDescription page = {
      .width = 4, .height = 4, .resolution = 1, .in_millimetres = false, .font_names = {}};
  GPSsetdevice(*create<PrimDevice>(page, folder.path + "page#.ifl", true));
  // Maps (x, y) to (40 - 3y, 10 + 7x), so the mask of 9 by 2 samples below fills the box from (34,
  // 10) to (40, 73).
  const GPS_matrix place = {0, 7, -3, 0, 40, 10};
  GPSsetmatrix(place);

  // An image with a data procedure is recorded without a file, which the empty folder shows. It
  // still counts as the first primitive.
  GPS_image whole = image_of(Bytes(1), 1, 1);
  whole.data_procedure = [] { return 1; };
  ASSERT_EQ(GPSimage(whole), 0);
  EXPECT_TRUE(std::filesystem::is_empty(folder.path));
  const Bytes bits = {0b10100000, 0b01000000, 0b11000000, 0b00000000},
              inks = {1, 2, 3, 4, 5, 6, 7, 8};
  // Nine samples a row need two bytes, and the rest of the second is ignored. The decode turns the
  // bits over, so the first row 101000000 comes out as 0, 255, 0 and then six times 255.
  GPS_image mask = image_of(bits, 9, 2, 1);
  mask.decode[0] = {1, 0};
  ASSERT_EQ(GPSimage(mask), 0);
  GPSsetcmykcolor(0, 0, 0, 0);
  ASSERT_EQ(GPSimage(image_of(inks, 1, 2)), 0);
  EXPECT_EQ(gstate().ctm, place);

  const Vec<VePrim*>& prims = ve().active_dl->members.at(0)->members;
  ASSERT_EQ(prims.size(), 3u);
  EXPECT_EQ(VeGetPrimSimpleClip(*prims[1]), (GPS_box{34, 10, 40, 73}));
  EXPECT_EQ(VeGetPrimContentViewMatrix(*prims[1]), place);
  // Both images must name the same file and are told apart by their offsets alone.
  const auto read = [&](const VePrim& prim) {
    const VeRasterZone& raster = *veFindZone<VeRasterZone>(prim);
    EXPECT_EQ(std::string(raster.file_name), folder.path + "page1.ifl");
    return read_ifl(folder.read("page1.ifl"), raster.offset);
  };
  const IflImage first = read(*prims[1]), second = read(*prims[2]);
  EXPECT_EQ(first.numbers, (std::array{2, 8, 9, 2, 9}));
  EXPECT_EQ(first.samples, (Bytes{0, 255, 0, 255, 255, 255, 255, 255, 255, 0, 0, 255, 255, 255, 255,
                                  255, 255, 255}));
  EXPECT_EQ(second.numbers, (std::array{0, 32, 1, 2, 4}));
  EXPECT_EQ(second.samples, inks);
  // It is the third image on the page, though only the second in the file.
  EXPECT_EQ(second.description, "3");

  // The folder does not exist, so the failure has to reach both the caller and the device's error.
  GPSsetdevice(*create<PrimDevice>(page, folder.path + "missing/file", true));
  EXPECT_EQ(GPSimage(mask), -1);
  EXPECT_EQ(gstate().device->error, kImageLineNotWritten);
}

TEST_F(GpsImages, TheFileWriterPadsLinesAndKeepsItsErrors) {
  const ScratchFolder folder;
  IflWriter writer;
  writer.file_name = folder.path + "file";
  writer.description = "twenty characters...";
  writer.pixel_type = 3;
  ASSERT_EQ(IflRasPixels(writer, 10, 1), 0);
  EXPECT_EQ(IflWriteLine(writer, 3, Bytes{9}), 0);
  // A line of three bytes is refused, and then one of two gets the same answer, though that is the
  // length of a line here: the single byte 9 was padded to 9, 0.
  EXPECT_EQ(IflWriteLine(writer, 3, Bytes(3)), kIflLineTooLong);
  EXPECT_EQ(IflWriteLine(writer, 3, Bytes(2)), kIflLineTooLong);
  const IflImage image = read_ifl(folder.read("file"), 0);
  EXPECT_EQ(image.description, "twenty character");
  EXPECT_EQ(image.samples, (Bytes{9, 0}));

  // The hook's lambda captures nothing, so the text that it stores must be static.
  static std::string report;
  const Setting<decltype(ifl_error_hook)> hook(ifl_error_hook,
                                               [](int32_t, const char* text) { report = text; });
  IflWriter other;
  EXPECT_EQ(IflWriteLine(other, kIflGray, {}), kIflWrongPixelType);
  other.pixel_type = 8;
  EXPECT_EQ(IflRasPixels(other, 1, 1), kIflUnsupportedPixelType);
  EXPECT_TRUE(report.ends_with("\n\tUnsupported pixel type in IFlRasPixels\n"));
}

}  // namespace
}  // namespace rip::plugin::trapper
