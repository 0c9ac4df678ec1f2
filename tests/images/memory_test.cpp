// Pages with more samples than they may keep in memory.
#include <fstream>

#include "core/boot_settings.h"
#include "core/devices/paging_file.h"
#include "core/images/image_memory.h"
#include "core/interp/low_memory.h"
#include "tests/images/fixture.h"

namespace rip {
namespace {

// Checks that limits on image memory change where samples are kept and never what a page shows.
// `limited` paints the same `job` under given system parameters, compares it with an unlimited
// page, and returns the usage that its own operator `look` noted before showpage. Other tests
// follow the paging files in the folder `tmp`, from an open page through a partial paint to a
// damaged file. The last ones bound the memory that reduced, run-coded and oversized images may
// take.
class ImageMemoryTest : public ImagesTest {
 protected:
  ImageMemoryTest() {
    size_ = 200;
    for (const BootFile& file : boot_files()) {
      if (file.name == "devices.ps") run(file.text);
    }
  }

  // Pictures upright, on their side and turned, a scan and a mask.
  static std::string job() {
    // 4001 bytes are repeated to fill 900000 for each colour picture. As 4001 does not divide the
    // 1800 bytes of a row, neighbouring rows differ and a misplaced block shows.
    std::string bytes = packed(random_samples(4001, 8), 8, 1);
    auto rgb = "600 500 8 [4 0 0 3 0 0] " + bytes + " false 3 colorimage ";
    return rgb + "gsave 200 90 translate 90 rotate " + rgb +
           "grestore gsave 90 0 translate 20 rotate " + rgb +
           "grestore 3000 900 1 [30 0 0 9 0 0] <00000000ff0f00> image "
           "3000 900 true [30 0 0 9 -2000 -900] <0000ff0000> imagemask ";
  }

  std::vector<std::string> paging_files() {
    std::vector<std::string> names;
    (void)platform::list_folder(folder_.path() + "/tmp",
                                [&](std::string_view name) { names.emplace_back(name); });
    return names;
  }

  // What is in memory and on disk before the page is shown.
  ImageMemory::Usage limited(const std::string& parameters, const Bytes8& wanted) {
    // Static, since the operator is a lambda without captures. Only a page that reaches `look`
    // updates it, so a failed job would return the figures of the call before.
    static ImageMemory::Usage usage;
    static operator_entry look = {[] { return usage = image_memory.usage, true; },
                                  system_name(sys::image)};
    define_operator("look", look);
    EXPECT_TRUE(
        page(kRgb,
             "<< " + parameters +
                 " /TotalMemoryImages 2147483647 /MaxMemoryImage 2147483647 >> setsystemparams " +
                 job() + "look") == wanted)
        << parameters;
    EXPECT_TRUE(paging_files().empty());
    return usage;
  }
};

TEST_F(ImageMemoryTest, limitsMoveBlocksAndChangeNoPixel) {
  Bytes8 wanted = page(kRgb, job());
  ImageMemory::Usage free = limited("", wanted);
  EXPECT_EQ(free.disk, 0);

  ImageMemory::Usage paged =
      limited("/TotalMemoryImages 100000 /CompressImageSource false", wanted);
  EXPECT_LE(paged.memory, 100000);
  // Without compression, blocks only move: what leaves memory is found on disk, byte for byte.
  EXPECT_EQ(paged.memory + paged.disk, free.memory);
  ImageMemory::Usage each = limited("/MaxMemoryImage 0", wanted);
  // The job paints five images, and each may hold on to one block even at a limit of 0.
  EXPECT_LE(each.memory, 5 * kLargestBlock);

  // Bits compress well enough to stay; with no room at all they are written out compressed.
  const std::string nearly = "/TotalMemoryImages" + str(free.memory - 100000);
  // The limit is 100000 below the need, so the total has to shrink by at least that much, which
  // moving blocks to disk could not achieve.
  ImageMemory::Usage compressed = limited("/CompressImageSource true " + nearly, wanted);
  EXPECT_LT(compressed.memory + compressed.disk, free.memory - 99999);
  ImageMemory::Usage both =
      limited("/TotalMemoryImages 0 /CompressImageParms << 8 true >>", wanted);
  EXPECT_EQ(both.memory, 0);
  EXPECT_LT(both.disk, compressed.memory);
}

// Their shares are far smaller than the page needs.
TEST_F(ImageMemoryTest, manyWorkersShareWhatIsBroughtBack) {
  // The reference is made with ordinary settings before workers and bands are changed.
  Bytes8 wanted = page(kRgb, job());
  const BootSettings before = boot_settings;
  boot_settings.workers = 100;
  boot_settings.band_memory = 2000;  // two lines
  limited("/TotalMemoryImages 0 /CompressImageParms << 8 true >>", wanted);
  boot_settings = before;
}

TEST_F(ImageMemoryTest, withoutAPlaceOnDiskTheBlocksStay) {
  Bytes8 wanted = page(kRgb, job());
  // The prefix names a plain file, so nothing can be created beneath it. The page must still come
  // out right, with all its blocks in memory despite the limit of 0.
  std::ofstream(folder_.path() + "/file") << "no folder";
  EXPECT_EQ(run("(%tmp%) << /Prefix (file/) >> setdevparams"), "");
  EXPECT_EQ(limited("/TotalMemoryImages 0", wanted).disk, 0);
  EXPECT_EQ(run("(%tmp%) devdismount"), "");
  EXPECT_EQ(limited("/TotalMemoryImages 0", wanted).disk, 0);
}

TEST_F(ImageMemoryTest, pagingFilesGoWithTheirPageOrAtTheNextStart) {
  EXPECT_EQ(
      run("<< /PageSize [200 200] >> setpagedevice << /TotalMemoryImages 0 >> setsystemparams "
          "100 100 8 matrix <00> image"),
      "");
  // There has been no showpage, so the page is still open and its one paging file in use.
  ASSERT_EQ(paging_files().size(), 1u);
  EXPECT_EQ(paging_files()[0].substr(0, 5), "P0001");
  // What a killed run has left goes; what is in use, or no paging file, stays.
  std::ofstream(folder_.path() + "/tmp/P0007123.IMG") << "old";
  std::ofstream(folder_.path() + "/tmp/other") << "mine";
  // Setting the prefix again starts the sweep. Of three files the stale one goes; the open page's
  // file and `other` remain.
  EXPECT_EQ(run("(%tmp%) << /Prefix (tmp/) >> setdevparams"), "");
  EXPECT_EQ(paging_files().size(), 2u);
  EXPECT_EQ(run("paintpart"), "");
  // 100 by 100 samples of one byte. The partial paint uses up the image, so its file goes at once,
  // and showpage then has nothing on disk to release.
  EXPECT_EQ(image_memory.released.disk, 10000);
  EXPECT_EQ(paging_files(), std::vector<std::string>{"other"});
  EXPECT_EQ(run("showpage"), "");
  EXPECT_EQ(image_memory.released.disk, 0);
}

TEST_F(ImageMemoryTest, aPagingFileThatHasLostItsBlocksIsAnError) {
  run("<< /PageSize [200 200] >> setpagedevice << /TotalMemoryImages 0 >> setsystemparams "
      "100 100 8 matrix <00> image");
  // Opening the file for writing empties it, so the blocks that showpage wants to read back are
  // gone.
  std::ofstream(folder_.path() + "/tmp/" + paging_files().at(0)) << "cut";
  EXPECT_EQ(run("showpage").substr(0, 7), "ioerror");
}

// One in nine, whichever way the samples come, and go to the page.
TEST_F(ImageMemoryTest, onlySamplesThatPixelsShowAreKept) {
  constexpr size_t kPixels = 16, kSamples = 3 * kPixels;
  for (int bits : {8, 12}) {
    std::string fine[3], shown[3];
    for (unsigned c = 0; c < 3; ++c) {
      Samples all = random_samples(kSamples * kSamples, bits, c + 1), some;
      for (size_t i = 0; i < kPixels * kPixels; ++i) {
        // Picks the middle of each 3 by 3 group, the sample under the pixel's centre. For i = 17
        // it is (48 + 1) * 3 + 49 = 196, which is row 4, column 4.
        some.push_back(all[(i / kPixels * kSamples + i % kPixels) * 3 + kSamples + 1]);
      }
      fine[c] = packed(all, bits, kSamples);
      shown[c] = packed(some, bits, kPixels);
    }
    // Gray uses the first source alone; colour takes three separate ones.
    auto paint = [&](size_t size, const char* matrix, const std::string* data, bool gray) {
      return str(double(size)) + str(double(size)) + str(bits) + matrix + data[0] +
             (gray ? " image " : data[1] + data[2] + " true 3 colorimage ");
    };
    for (const char* device : {kGray, kRgb, kCmyk}) {
      for (const char* turn : {"", "200 0 translate 90 rotate ", "0 200 translate 1 -1 scale "}) {
        for (bool gray : {true, false}) {
          const std::string job = turn + paint(kSamples, "[3 0 0 3 0 0]", fine, gray);
          EXPECT_TRUE(page(device, job) ==
                      page(device, turn + paint(kPixels, "[1 0 0 1 0 0]", shown, gray)))
              << device << turn << bits << gray;
        }
      }
    }
    run("<< /PageSize [200 200] >> setpagedevice");
    EXPECT_EQ(run(paint(kSamples, "[3 0 0 3 0 0]", fine, false)), "");
    // Two bytes for each sample shown, 1536 in all, enough for 12 bits. All 48 by 48 samples in
    // three colours would take 6912 even at 8 bits.
    EXPECT_LE(image_memory.usage.memory, int64_t(kPixels * kPixels * 3 * 2));
  }
}

TEST_F(ImageMemoryTest, lineWorkTakesTheMemoryOfItsRuns) {
  run("<< /PageSize [200 200] >> setpagedevice");
  // Measured after the page is set up, so that only the image counts. Unpacked, it would take 64
  // million bytes.
  size_t before = mm_committed();
  EXPECT_EQ(run(image_dict(8000, 8000, 8,
                           "/ImageType 10 /ImageMatrix [40 0 0 40 0 0] "
                           "/DataSource <0000 ff000fa0 00000fa0 0000>") +
                "image"),
            "");
  EXPECT_LT(mm_committed() - before, 4000000u);
}

TEST_F(ImageMemoryTest, anImageLargerThanAllMemoryIsPainted) {
  low_memory_init();
  // Rows of 60000 bytes, enough to make one and a half times the base commit.
  int rows = int(1.5 * double(mm_base_commit()) / 60000);
  // 300 samples make a pixel across, and the first 300 of the repeated row are white, hence one
  // bare pixel before the black.
  EXPECT_EQ(picture(3, 1,
                    "/row 60000 string def 0 1 299 {row exch 255 put} for 60000" + str(rows) +
                        "8 [300 0 0" + str(rows / 200.0) + "0 0] row image"),
            ".##");
}

}  // namespace
}  // namespace rip
