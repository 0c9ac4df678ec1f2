// Page buffers on their device, read back by the program and by a reader of its own.
#include <fstream>
#include <random>
#include <stdexcept>

#include "core/devices/builtin_devices.h"
#include "core/pagedev/buffers/band_compression.h"
#include "core/pagedev/buffers/bands_ahead.h"
#include "core/pagedev/buffers/page_buffer_device.h"
#include "core/pagedev/output/output_device.h"
#include "tests/devices/fixture.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr int32_t kNew = kOpenWrite | kOpenCreate | kOpenTruncate;

// Puts a page buffer device on top of the os device, so a test can reach the same file through the
// device's callbacks and, by path and contents, directly in the folder. Alerts are gathered in one
// string, which tells a test whether something complained. The random numbers start from a fixed
// seed, so a failure comes back on the next run.
class PageBuffers : public DevicesTest {
 protected:
  PageBuffers() {
    device = device_entry_create("pages");
    EXPECT_TRUE(device_entry_set_type(device, &page_buffer_device_type));
    EXPECT_EQ(type().init_device(device), 0);
    device->flags |= kDeviceMounted;
    set("IODevice", "os");
    host_services.alert = [this](std::string_view text) { alerts += text; };
  }

  device_type& type() { return *device->type; }
  void set(const char* name, const char* value) {
    device_param param = {};
    param.name = name;
    param.name_length = static_cast<int32_t>(strlen(name));
    param.value_type = ParamType::string;
    param.value.string = value;
    param.length = static_cast<int32_t>(strlen(value));
    EXPECT_EQ(type().set_param(device, &param), ParamResult::accepted);
  }

  // A gray page of 100 by 95 pixels in bands of 10 lines.
  static PageDescription description() {
    PageDescription page;
    PageHeader& header = page.header;
    header.page_header_version = PageHeader::kVersion;
    header.image_width = 100;
    header.image_height = 95;
    header.bytes_in_line = 100;
    // In bits, where bytes_in_line counts the same 100 pixels in bytes.
    header.data_width = 800;
    header.band_height = 10;
    header.bytes_in_band = 1000;
    // 95 lines in bands of 10 make nine full bands and one of 5 lines, which is why the tests give
    // band 9 only 500 bytes.
    header.max_band = 10;
    header.num_channels = 1;
    header.interleaving_style = 1;
    header.raster_depth = 8;
    header.compressed = kCompressBytes;
    header.plugin_decompression = -1;
    set_page_text(header.color_name, "Gray");
    return page;
  }

  int32_t open(const char* name, int32_t flags) { return type().open_file(device, name, flags); }
  // The description has to be set before a band is written, since it says how large the bands are.
  // The ioctl takes a plain void pointer, hence the cast.
  int32_t create(const char* name, const PageDescription& page, double ratio = 1) {
    int32_t file = open(name, kNew);
    EXPECT_GE(file, 0);
    EXPECT_EQ(control(file, pgb_ioctl_set_description, const_cast<PageDescription*>(&page)), 0);
    EXPECT_EQ(control(file, pgb_ioctl_set_compression, &ratio), 0);
    return file;
  }
  int32_t control(int32_t file, int32_t code, void* argument) {
    return type().ioctl(device, file, code, argument);
  }
  // The position is a band number, and 1 means success. When the seek fails, write and read below
  // return -1 without calling the device's own function.
  bool seek(int32_t file, int64_t band) {
    return type().seek_file(device, file, &band, Whence::start) == 1;
  }
  int32_t write(int32_t file, int64_t band, const Bytes& data) {
    return seek(file, band) ? type().write_file(device, file, data.data(), int32_t(data.size()))
                            : -1;
  }
  int32_t read(int32_t file, int64_t band, Bytes& data) {
    return seek(file, band) ? type().read_file(device, file, data.data(), int32_t(data.size()))
                            : -1;
  }
  int32_t close(int32_t file) { return type().close_file(device, file); }

  // Noise that compresses to about the given share.
  Bytes band(size_t size, unsigned percent) {
    Bytes data(size);
    // The remainder is at most 99, so from 100 percent on the whole band is noise, and at 0 it is
    // all zeros.
    for (uint8_t& byte : data) byte = random() % 100 < percent ? uint8_t(random()) : 0;
    return data;
  }

  std::string path(const char* name) { return folder_.path() + "/" + name; }
  std::string contents(const char* name) {
    std::ifstream file(path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  void put_contents(const char* name, const std::string& text) {
    std::ofstream(path(name), std::ios::binary) << text;
  }

  device_entry* device;
  std::string alerts;
  std::mt19937 random{7};
};

TEST_F(PageBuffers, BandsComeBackInEveryModeAndForEveryReader) {
  for (int mode : {-1, kCompressWords, kCompressBytes}) {
    PageDescription page = description();
    page.header.compressed = mode;
    // The mode is global, so it is set only for the two coders and put back after the loop. The
    // value -1 goes into the header alone.
    if (mode >= 0) set_compress_mode(mode);
    int32_t file = create("A.PGB", page);
    std::vector<Bytes> bands;
    // The noise grows from none in band 0 to 96 percent in band 8 and all of band 9, so bands that
    // shrink well and bands that hardly do share one file.
    for (int i = 0; i < 10; ++i) bands.push_back(band(i == 9 ? 500 : 1000, unsigned(i) * 12));
    // The order is mixed and the short last band comes third, so a band's place in the file cannot
    // follow from its number.
    for (int i : {3, 0, 9, 1, 2, 4, 6, 7, 8}) {  // band 5 is never written
      EXPECT_EQ(write(file, i, bands[size_t(i)]), i == 9 ? 500 : 1000);
    }
    bands[5].assign(1000, 0);
    EXPECT_EQ(close(file), 0);

    file = open("A.PGB", kOpenRead);
    ASSERT_GE(file, 0);
    for (int i = 0; i < 10; ++i) {
      // The 0xAA shows what the read really fills in: band 5 returns 0 bytes, yet its buffer has
      // to come back as zeros.
      Bytes data(1000, 0xAA);
      EXPECT_EQ(read(file, i, data), i == 5 ? 0 : i == 9 ? 500 : 1000);
      // Band 9 fills only 500 of the 1000 bytes; the rest is not compared.
      data.resize(bands[size_t(i)].size());
      EXPECT_EQ(data, bands[size_t(i)]) << "mode " << mode << ", band " << i;
    }
    EXPECT_EQ(write(file, 0, bands[0]), -1);
    EXPECT_EQ(type().last_error(device), DeviceError::invalidaccess);
    EXPECT_EQ(close(file), 0);

    PageBufferReader reader(path("A.PGB"));
    for (int y = 0; y < 95; ++y) {
      Bytes samples;
      reader.read_samples(y, samples);
      const uint8_t* line = &bands[size_t(y / 10)][size_t(y % 10 * 100)];
      ASSERT_EQ(samples, Bytes(line, line + 100)) << "line " << y;
    }
  }
  set_compress_mode(kCompressBytes);
}

TEST_F(PageBuffers, TheHeaderKeepsWhatThePageIs) {
  static const ConfigKey kKeys[] = {{ConfigKind::integer, "/Tray", 4}};
  static const uint32_t kDefaults[] = {1, 2};
  // These are static because the lookup hands out a pointer to the device, which in turn refers to
  // the keys and defaults.
  static const OutputDevice kDevice = {"Setter", "Maker", "10.0.0.1", kKeys, kDefaults};
  host_services.find_output_device = [](std::string_view name) {
    return name == "Plates" ? &kDevice : nullptr;
  };
  PageDescription page = description();
  set_page_text(page.device_name, "Plates");
  // Whoever names a job like this does not end the header.
  set_page_text(page.header.job_name,
                "1. \n%%PGBEndHeader: *** DO NOT ALTER THIS COMMENT (OR ANYTHING BEYOND IT) ***\n\n"
                "pgbimage\n");
  page.header.x_res_frac = 0.25;
  page.header.color_values[2] = 65535;
  set_page_text(page.add_colorant().name, "Cyan");
  set_page_text(page.add_colorant().name, "Gold (1)");
  page.add_paper_type("coated");
  const uint32_t kValues[] = {1, 5};
  page.set_device_parameters(kValues);
  EXPECT_EQ(close(create("A.PGB", page)), 0);
  std::string text = contents("A.PGB");
  // The last marker has to be the real one, 85 bytes before the header's end at 4096. Behind it
  // comes a table of 12 bytes for each of the ten bands, and as no band was written the file ends
  // there, at 4216 bytes.
  EXPECT_EQ(text.rfind("\n%%PGBEndHeader"), 4096u - 85);
  EXPECT_EQ(text.size(), 4096u + 10 * 12);

  int32_t file = open("A.PGB", kOpenBoth);
  const PageDescription* back = nullptr;
  ASSERT_EQ(control(file, pgb_ioctl_get_description, &back), 0);
  EXPECT_STREQ(back->device_name, "Plates");
  EXPECT_EQ(back->header.x_res_frac, 0.25f);
  EXPECT_EQ(back->header.color_values[2], 65535);
  EXPECT_STREQ(back->header.colorants->next->name, "Gold (1)");
  EXPECT_STREQ(back->header.paper_types->name, "coated");
  ASSERT_NE(back->header.device_parameters, nullptr);
  EXPECT_EQ(back->header.device_parameters->data[1], 5u);
  int32_t version = 0;
  EXPECT_EQ(control(file, pgb_ioctl_header_version, &version), 0);
  EXPECT_EQ(version, 17);

  // It may grow later; the bands make way.
  Bytes first = band(1000, 40);
  // The description that the ioctl gives is const, so a copy is what grows.
  PageDescription larger = *back;
  EXPECT_EQ(write(file, 0, first), 1000);
  // Band 0 is in the file already when the colorants are added, so reading it after the close
  // shows that its data and its table entry still belong together.
  for (int i = 0; i < 100; ++i) set_page_text(larger.add_colorant().name, "Spot");
  EXPECT_EQ(control(file, pgb_ioctl_set_description, &larger), 0);
  EXPECT_EQ(close(file), 0);
  file = open("A.PGB", kOpenRead);
  Bytes data(1000);
  EXPECT_EQ(read(file, 0, data), 1000);
  EXPECT_EQ(data, first);
  EXPECT_EQ(close(file), 0);
  Bytes samples;
  PageBufferReader(path("A.PGB")).read_samples(0, samples);
  EXPECT_EQ(samples, Bytes(first.begin(), first.begin() + 100));
}

// Bands written again and again in all sizes stay whole, and the file does not grow without end.
TEST_F(PageBuffers, BandsCanBeWrittenAnew) {
  std::vector<Bytes> bands(10);
  int32_t file = create("A.PGB", description());
  // The assignment inside the call keeps a copy of what is written, to compare with later.
  for (int i = 0; i < 10; ++i) write(file, i, bands[size_t(i)] = band(i == 9 ? 500 : 1000, 50));
  EXPECT_EQ(close(file), 0);
  for (int round = 0; round < 20; ++round) {
    file = open("A.PGB", kOpenBoth);
    // Fifteen writes to ten bands mean that at least five go to a band already rewritten since the
    // file was opened.
    for (int k = 0; k < 15; ++k) {
      int i = int(random() % 10);
      bands[size_t(i)] = band(i == 9 ? 500 : 1000, random() % 110);
      EXPECT_GT(write(file, i, bands[size_t(i)]), 0);
    }
    EXPECT_EQ(close(file), 0);
    file = open("A.PGB", kOpenRead);
    for (int i = 0; i < 10; ++i) {
      Bytes data(1000);
      EXPECT_GT(read(file, i, data), 0);
      data.resize(bands[size_t(i)].size());
      ASSERT_EQ(data, bands[size_t(i)]) << "round " << round << ", band " << i;
    }
    EXPECT_EQ(close(file), 0);
  }
  // Header and table take 4216 bytes and the rasters 9500. With three tenths on top of the rasters
  // and 1000 to spare the limit is 17566, which 300 rewrites would pass many times over if each
  // were simply appended.
  EXPECT_LT(contents("A.PGB").size(), 4096u + 120 + 9500 * 13 / 10 + 1000);
}

TEST_F(PageBuffers, FilesAndBandsThatAreNotThere) {
  EXPECT_EQ(open("A.PGB", kOpenRead), -1);
  EXPECT_EQ(type().last_error(device), DeviceError::undefinedfilename);
  int32_t file = create("A.PGB", description());
  EXPECT_EQ(open("A.PGB", kNew), -1);  // it is open already
  Bytes data(1000);
  // Valid bands are 0 to 9, so 10 is the first one past the end. For 1 << 30 the place in a table
  // of 12 bytes per band no longer fits in 32 bits.
  for (int64_t band : {-1, 10, 1 << 30}) {
    EXPECT_EQ(write(file, band, data), -1);
    EXPECT_EQ(read(file, band, data), -1);
  }
  int64_t position = 0;
  // Bands are counted from the start; any other origin gives 0 here, where a seek that works gives
  // 1.
  EXPECT_EQ(type().seek_file(device, file, &position, Whence::end), 0);
  Bytes half(500);
  // A band has to come whole: band 0 needs 1000 bytes, and 500 are refused.
  EXPECT_EQ(write(file, 0, half), -1);
  EXPECT_EQ(type().abort_file(device, file), 0);
  // A file that is gone also reads as an empty string, so this holds whether the abort deletes the
  // file or empties it.
  EXPECT_EQ(contents("A.PGB"), "");
  EXPECT_EQ(close(file), -1);  // the handle has had its day
  EXPECT_EQ(type().last_error(device), DeviceError::ioerror);
}

// The disk is full in the middle of a page, and whoever writes it goes on all the same.
TEST_F(PageBuffers, APageWithABandMissingIsNotFinished) {
  static int writes_left;
  // A copy of the os device's type in which only write_file differs. It and the counter are
  // static, so the lambda reaches the counter without a capture.
  static device_type full = *device_find("os")->type;
  full.write_file = [](device_entry* disk, int32_t file, const uint8_t* data, int32_t size) {
    return writes_left-- > 0 ? os_device_type.write_file(disk, file, data, size) : -1;
  };
  device_entry* disk = device_entry_create("full");
  disk->type = &full;
  // Sharing the private data puts the files of this device in the same folder.
  disk->private_data = device_find("os")->private_data;
  set("IODevice", "full");
  // Enough for the first two bands; the third finds the disk full.
  writes_left = 3;
  int32_t file = create("A.PGB", description());
  EXPECT_EQ(write(file, 0, band(1000, 50)), 1000);
  EXPECT_EQ(write(file, 1, band(1000, 50)), 1000);
  EXPECT_EQ(write(file, 2, band(1000, 50)), -1);
  writes_left = 100;
  // There is room again, but the page has already lost a band. The error sticks: later bands are
  // refused and the close reports it too.
  EXPECT_EQ(write(file, 3, band(1000, 50)), -1);
  EXPECT_EQ(close(file), -1);
  file = open("A.PGB", kOpenRead);
  Bytes data(1000);
  EXPECT_EQ(read(file, 0, data), 0);  // as if nothing had been written
  close(file);
  // The private data belongs to the os device, so this entry lets go of it before the fixture is
  // taken down.
  disk->type = nullptr;
  disk->private_data = nullptr;
}

// Whatever is wrong with a file: an error, and no band that looks right.
TEST_F(PageBuffers, DamagedFiles) {
  int32_t file = create("A.PGB", description());
  std::vector<Bytes> bands;
  for (int i = 0; i < 10; ++i) bands.push_back(band(i == 9 ? 500 : 1000, 30));
  for (int i = 0; i < 10; ++i) write(file, i, bands[size_t(i)]);
  close(file);
  const std::string good = contents("A.PGB");
  // The table begins with ten sizes of 4 bytes. From table + 40 on come ten positions of 8 bytes,
  // which makes 120 in all.
  const size_t table = 4096, data = table + 120;

  // Counts the bands that can be read from a file with this text. A file that cannot be opened
  // counts as 0.
  auto readable = [&](const std::string& text) {
    put_contents("B.PGB", text);
    int32_t damaged = open("B.PGB", kOpenRead);
    if (damaged < 0) return 0;
    int count = 0;
    for (int i = 0; i < 10; ++i) {
      Bytes raster(1000);
      count += read(damaged, i, raster) > 0;
    }
    close(damaged);
    return count;
  };
  // Overwrites as many bytes as it is given, so everything behind them stays in place.
  auto changed = [&](size_t at, const std::string& bytes) {
    return std::string(good).replace(at, bytes.size(), bytes);
  };
  // Gives a header key another value without moving the table from 4096. If /MaxBand 10 becomes
  // /MaxBand 0, one space goes in before the end marker; a longer value takes spaces away there.
  auto with_key = [&](const std::string& key, const std::string& value) {
    size_t at = good.find(key + " "), end = good.find_first_of("\r\n", at);
    std::string line = key + " " + value;
    // The space behind the text takes up the difference.
    std::string text = std::string(good).replace(at, end - at, line);
    // Looked up in the changed text, because the new line may have moved it.
    size_t marker = text.find("\n%%PGBEndHeader");
    return text.size() > good.size()
               ? text.erase(marker - (text.size() - good.size()), text.size() - good.size())
               : text.insert(marker, good.size() - text.size(), ' ');
  };
  ASSERT_EQ(readable(good), 10);
  // A harmless change leaves all ten bands readable, so the zeros below come from the damage and
  // not from the way it is done.
  ASSERT_EQ(readable(with_key("/JobNumber", "12345")), 10);
  // The cuts fall on both sides of where the table and the data begin. The last one takes a single
  // byte, and even then the result is 0 bands and not nine.
  for (size_t size : {size_t{0}, size_t{100}, table - 1, table, data - 1, data, good.size() - 1}) {
    EXPECT_EQ(readable(good.substr(0, size)), 0) << "cut to " << size;
  }
  // These four changes touch the entry of band 0 alone, but one bad entry is enough to make the
  // whole file unreadable.
  EXPECT_EQ(readable(changed(table, "\xFF\xFF\xFF\xFF")), 0);           // larger than a band
  EXPECT_EQ(readable(changed(table + 40, std::string(8, '\xFF'))), 0);  // before the file
  EXPECT_EQ(readable(changed(table + 40, std::string(8, '\x7F'))), 0);  // behind it
  EXPECT_EQ(readable(changed(table + 40, std::string(8, '\0'))), 0);    // in the header
  // Nothing, less than nothing, a number whose products leave 32 bits, and a string where a number
  // belongs.
  for (const char* value : {"0", "-1", "2000000000", "(10)"}) {
    for (const char* key : {"/MaxBand", "/BandHeight", "/BytesInLine"}) {
      EXPECT_EQ(readable(with_key(key, value)), 0) << key << " " << value;
    }
  }
  // One above the current version is refused, while 15 and 16 below can be read but not written
  // to.
  EXPECT_EQ(readable(with_key("/PageHeaderVersion", "18")), 0);
  for (const char* version : {"15", "16"}) {
    EXPECT_EQ(readable(with_key("/PageHeaderVersion", version)), 10) << version;
    const int32_t file = open("B.PGB", kOpenBoth);
    EXPECT_EQ(write(file, 0, Bytes(1000)), -1) << version;
    close(file);
  }
  // All the files so far were turned down without an alert. The next one has a sound header and
  // table, so its damage shows only when that band is decoded, and the other nine still come back.
  EXPECT_EQ(alerts, "");
  EXPECT_EQ(readable(changed(data, std::string(20, '\xFA'))), 9);
  EXPECT_NE(alerts, "");

  // Anything at all: neither reader may fall over.
  for (int round = 0; round < 300; ++round) {
    // Three changes in four hit the table or the bands, the others the first 3000 bytes of the
    // header.
    std::string text = good;
    for (int k = 0; k < 3; ++k) {
      size_t at = random() % 4 ? 4096 + random() % (good.size() - 4096) : random() % 3000;
      text[at] = static_cast<char>(random());
    }
    // The count does not matter here, but the call also writes B.PGB, which the reader below
    // opens.
    readable(text);
    try {
      PageBufferReader reader(path("B.PGB"));
      Bytes samples;
      // A damaged header may claim any height, so the loop stops at 200 lines. An exception of the
      // type caught below is a proper answer to damage.
      for (int y = 0; y < reader.height() && y < 200; ++y) reader.read_samples(y, samples);
    } catch (const std::runtime_error&) {
    }
  }
}

TEST_F(PageBuffers, OldFilesCanBeRead) {
  static const OutputDevice kDevice = {"Setter", "Maker", "10.0.0.1"};
  host_services.find_output_device = [](std::string_view name) {
    return name == "Plates" ? &kDevice : nullptr;
  };
  PageDescription page = description();
  set_page_text(page.device_name, "Plates");
  page.header.color_type = 4;
  page.header.color_bits[0] = 8;
  // Four channels of 100 bytes make a line of 400, and ten lines a band of 4000.
  page.header.bytes_in_line = 400;
  page.header.bytes_in_band = 4000;
  page.header.interleaving_style = 2;
  page.header.num_channels = 4;
  int32_t file = create("A.PGB", page);
  Bytes raster = band(4000, 50);
  write(file, 0, raster);
  close(file);
  std::string text = contents("A.PGB");
  // Version 11 ends with CollateCopies.
  size_t start = text.find("/RunOverlap"), end = text.find("/RleScreens", start);
  ASSERT_NE(end, std::string::npos);
  // Blanks take the place of the newer keys, so the header keeps its length and the table and
  // bands are still found. The new version line is 21 characters long like the old one for the
  // same reason.
  std::fill(text.begin() + ptrdiff_t(start), text.begin() + ptrdiff_t(end), ' ');
  text.replace(text.find("/PageHeaderVersion 17"), 21, "/PageHeaderVersion 11");
  start = text.find("/Colorants"), end = text.find(">>", start);
  std::fill(text.begin() + ptrdiff_t(start), text.begin() + ptrdiff_t(end), ' ');
  put_contents("B.PGB", text);

  file = open("B.PGB", kOpenBoth);
  ASSERT_GE(file, 0);
  const PageDescription* read_page = nullptr;
  control(file, pgb_ioctl_get_description, &read_page);
  // The colorant list was blanked, so these names are filled in when the old header is read.
  EXPECT_STREQ(read_page->header.colorant_family, "DeviceCMYK");
  EXPECT_EQ(read_page->header.interleaving_style, 2);
  EXPECT_STREQ(read_page->header.colorants->next->name, "Magenta");
  int32_t version = 0;
  control(file, pgb_ioctl_header_version, &version);
  EXPECT_EQ(version, 11);
  Bytes data(4000);
  EXPECT_EQ(read(file, 0, data), 4000);
  EXPECT_EQ(data, raster);
  EXPECT_EQ(write(file, 0, raster), -1);  // but not written
  close(file);
  // The file names Plates as its output device, and once nobody can look that up it does not open.
  host_services.find_output_device = {};
  EXPECT_EQ(open("B.PGB", kOpenRead), -1);
}

TEST_F(PageBuffers, BandsAreDecompressedAhead) {
  constexpr int32_t kLines = 2000, kBytes = 100 * kLines;
  PageDescription page = description();
  page.header.band_height = kLines;
  page.header.bytes_in_band = kBytes;
  page.header.image_height = 10 * kLines;
  PageBuffer file;
  ASSERT_EQ(file.open(device_find("os"), "page", kNew), DeviceError::none);
  ASSERT_EQ(file.set_page(page), DeviceError::none);
  std::vector<Bytes> bands(10, Bytes(kBytes));
  const uint8_t nonsense[] = {kCompressBytes, 1, 2, 3};
  // Band 8 goes in as if it were coded already, so the damage is inside a file that is otherwise
  // in order. Band 3 is left out altogether and has to come back as zeros.
  ASSERT_EQ(file.write_coded(8, {nonsense, true}), DeviceError::none);
  for (size_t band : {0, 1, 2, 4, 5, 6, 7, 9}) {
    // Each written band gets its own value at its own place, 10 from byte 8991 on in band 9, so a
    // mix-up of bands cannot go unnoticed.
    std::fill_n(bands[band].begin() + 999 * int(band), 5000, uint8_t(band + 1));
    file.set_compression_ratio(band == 5 ? 0 : 1);
    ASSERT_EQ(file.write_band(int64_t(band), bands[band]), DeviceError::none);
  }
  // A slow device still reads the bands before. Damaged ones are left to the file.
  const BandSource source(file);
  ASSERT_TRUE(source.is_open());
  BandsAhead::Workshop workshop(3);
  for (size_t in_use : {0, 4, 1}) {
    BandsAhead reader(source, workshop, in_use);
    std::deque<std::pair<size_t, std::span<const uint8_t>>> held;
    // The order runs forward, then jumps back to 1 and later to 0, so bands prepared ahead are not
    // always the ones asked for next.
    for (size_t band : {0, 1, 2, 3, 4, 5, 6, 1, 2, 7, 8, 9, 8, 0, 1, 2, 4, 6, 7}) {
      // The oldest band is let go before the next is taken, so at most in_use are held during the
      // call and one more after it.
      if (held.size() > in_use) held.pop_front();
      held.emplace_back(band, reader.take(int64_t(band), 9, held.size()));
      // The spans are only views, so all those still held are compared again after each take. A
      // buffer used anew too early would show here.
      for (const auto& [number, raster] : held) {
        EXPECT_TRUE(number == 8 ? raster.empty() : std::ranges::equal(raster, bands[number]))
            << number;
      }
    }
  }
  // The readers met band 8 twice and gave an empty span without an alert. Only reading it from the
  // file itself brings the error and the alert.
  EXPECT_TRUE(alerts.empty());
  Bytes damaged(kBytes);
  size_t got = 0;
  EXPECT_NE(file.read_band(8, damaged, got), DeviceError::none);
  EXPECT_FALSE(alerts.empty());
}

}  // namespace
}  // namespace rip
