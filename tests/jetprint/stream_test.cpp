// What the printer gets: commands, pixels and papers.
#include <random>

#include "platform/process.h"
#include "plugins/jetprint/job_stream.h"
#include "plugins/jetprint/row_encoder.h"
#include "tests/jetprint/printer.h"

namespace rip::plugin::jetprint {
namespace {

// Checks the byte stream of the printer from the inside out. The reader is first tried on files of
// a foreign program, ppmtolj, so that later tests may rely on it; then come the row encoder, the
// commands around a page, and the choice of paper, tray and side. Tests with the Printer fixture
// change config, hand MadePage pages to print() and look at the finished job through printed(),
// whose rows must equal those of the made page.
TEST(PclReaderTest, ReadsWhatAnotherProgramWrites) {
  const TestFolder folder;
  std::string pixels;
  for (const std::string& row : MadePage(70, 9, "Composite").rows()) pixels += row;
  folder.write("a.ppm", "P6 70 9 255\n" + pixels);
  for (const std::string option : {"", "-delta"}) {
    int status = 0;
    platform::run_shell("cd " + folder.path() + " && ppmtolj " + option + " a.ppm > a.pcl", status);
    const PclReader reader(folder.read("a.pcl"));
    ASSERT_EQ(reader.pages.size(), 1u);
    EXPECT_TRUE(reader.pages[0].rows == MadePage(70, 9, "Composite").rows()) << option;
  }
}

std::string encoded(int method, const std::string& row, const std::string& seed) {
  // Row and seed get kRowSlack more bytes behind their end, which the size passed to encode_row
  // does not count.
  const std::string slack(kRowSlack, 0), padded_row = row + slack, padded_seed = seed + slack;
  std::vector<uint8_t> out(longest_encoded_row(row.size()));
  const auto bytes = [](const std::string& text) {
    return reinterpret_cast<const uint8_t*>(text.data());
  };
  const size_t size = encode_row(Compression(method), bytes(padded_row), bytes(padded_seed),
                                 row.size(), out.data());
  return {reinterpret_cast<const char*>(out.data()), size};
}

TEST(RowEncoder, EveryMethodIsReadBack) {
  // The fixed start value makes a failing round come back in the next run.
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::string seed(random() % 2000 + 1, 0);
    for (char& byte : seed) byte = char(random() % 3);
    std::string row = seed;
    for (size_t at = 0; at < row.size();) {
      // A piece keeps the seed, repeats one value or is random, so each method meets what it packs
      // well and what it does not. Odd rounds have pieces of 1 to 4 bytes, even ones up to 600.
      const size_t kind = random() % 3, value = random();
      const size_t end = std::min(row.size(), at + 1 + random() % (round % 2 ? 4 : 600));
      for (; at < end; ++at) row[at] = kind == 0 ? row[at] : char(kind == 1 ? value : random());
    }
    for (const int method : {0, 1, 2, 3, 9}) {
      // Methods that store only differences change the row before, so decoding has to start from
      // the seed.
      std::string decoded = seed;
      decode_pcl_row(method, encoded(method, row, seed), decoded);
      ASSERT_TRUE(decoded == row) << "method " << method << ", round " << round;
    }
  }
}

TEST(RowEncoder, Bytes) {
  using namespace std::string_literals;
  // 0xff is -1 and means two times "a", 3 means four bytes as they are, and 0xfe is -2 for three
  // times "e". The pair "cc" stays inside the plain bytes.
  EXPECT_EQ(encoded(2, "aabccdeee", ""),
            "\xff"
            "a\3bccd\xfe"
            "e");
  const std::string seed(400, '.');
  // A row like its seed needs no bytes at all.
  EXPECT_EQ(encoded(3, seed, seed), "");
  // The top three bits hold the count less one, the lower five the offset. 0xff is 8 bytes at 31 +
  // 19 = 50, and 0x20 is 2 more right behind. From 60 to 346 are 286 = 31 + 255, and since 255
  // announces another offset byte, a zero has to follow.
  EXPECT_EQ(encoded(3, std::string(seed).replace(50, 10, "0123456789").replace(346, 1, "x"), seed),
            "\xff\x13"
            "01234567\x20"
            "89\x1f\xff\0x"s);
}

TEST_F(Printer, CommandsOfAJob) {
  using namespace std::string_literals;
  set(config.tray_papers[0], "Letter");
  set(config.output_bin, "Left (Face Up)");
  config.copies = 2;
  MadePage page(40, 3, "Composite", 600);
  page.header.left_margin = 600;
  page.header.top_margin = 300;
  set(config.tray, "Main Tray");
  // Three pages make one full sheet and a front: the first and third begin with a reset, the
  // second goes without.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(print(page), 0);
  // Positions count 254 to the inch. The left margin of 600 pixels is one inch, hence 254; the top
  // margin of 300 is 127, less 30 on a page with a reset, which gives 97.
  const std::string place = "\033*c0T\033*c5234X\033*c7696Y\033*r640S\033*r3T";
  const std::string rest = "\033*b3M\033*rC\f";
  // The octal 10 stands for 8 bits in each colour. The data has zero bytes, so the literal needs
  // its suffix to keep its full length.
  const std::string full =
      "\033E\033*t600R\033*r0F\033&l0O\033&l0S\033&l1H\033&l26A\033*p254X\033*p97Y" + place +
      "\033&a0P\033*v6W\0\3\0\10\10\10\033&l2X"s + rest;
  EXPECT_EQ(printed().without_rows,
            "\033%-12345X@PJL JOB NAME=\"Report\"\n@PJL RDYMSG DISPLAY=\"Report\"\n"
            "@PJL SET DUPLEX=OFF\n@PJL SET ECONOMODE=OFF\n@PJL SET RENDERMODE=COLOR\n"
            "@PJL SET OUTBIN=LOWER\n@PJL SET PAGEPROTECT=AUTO\n@PJL SET RESOLUTION=600\n"
            "@PJL ENTER LANGUAGE=PCL\n" +
                full + "\033*t600R\033*p254X\033*p127Y" + place + rest + full +
                "\033%-12345X@PJL EOJ NAME=\"Report\"\n@PJL RDYMSG DISPLAY=\"\"\n\033%-12345X");
}

TEST(JobNames, ForPrinterAndSpooler) {
  // The number goes, and 12 characters are left, the last of them a blank.
  EXPECT_EQ(printer_job_name("12. A very long name"), "A very long ");
  EXPECT_EQ(printer_job_name("Report"), "Report");
  EXPECT_EQ(printer_job_name("end."), "");
  // A quote, a line break or an escape would end the name inside its PJL line, so each becomes an
  // underscore.
  EXPECT_EQ(printer_job_name("1. a\"\n@PJL\033"), "a__@PJL_");
  EXPECT_EQ(document_name("1. Annual report"), "Annual");
  // Three characters are taken off whatever the number, so one with two digits leaves its blank in
  // front.
  EXPECT_EQ(document_name("12. Annual report"), " Annual");
  EXPECT_EQ(document_name("1."), "");
}

TEST_F(Printer, PixelsOfEveryColourWithAShortLastBand) {
  for (const char* colour : {"Gray", "Composite", "Cyan", "Magenta", "Yellow", "Black", "Gold"}) {
    for (const int dpi : {300, 600}) {
      const MadePage page(dpi / 3 + 1, 37, colour, dpi);
      ASSERT_EQ(print(page), 0);
      const PclReader reader = printed();
      ASSERT_EQ(reader.pages.size(), 1u);
      EXPECT_TRUE(reader.pages[0].rows == page.rows()) << colour << dpi;
      // Only a gray page may switch the printer to gray; a single ink still needs colour.
      EXPECT_EQ(reader.without_rows.find("GRAYSCALE") != std::string::npos,
                colour == std::string("Gray"));
    }
  }
}

TEST_F(Printer, FitsAndCentres) {
  config.fit_page = 1;
  MadePage page(301, 120, "Composite");
  ASSERT_EQ(print(page), 0);
  PclPage fitted = printed().pages.at(0);
  // Fitting cuts 82 columns and 47 rows off, which leaves 120 - 47 = 73 rows.
  EXPECT_TRUE(fitted.rows == page.rows(0, 82, 47));
  EXPECT_EQ(fitted.values["*rT"], 73);
  EXPECT_EQ(fitted.values["*pY"], -30);

  ASSERT_EQ(print(MadePage(20, 20)), 0);
  // Nothing of 20 by 20 pixels is left after the cut, yet the page itself still comes, or the
  // sides behind it would shift.
  EXPECT_EQ(printed().pages.at(0).rows.size(), 0u);

  config.fit_page = 0;
  set(config.tray, "Main Tray");
  page.header.media_center_page_width = page.header.media_center_page_length = 1;
  ASSERT_EQ(print(page), 0);
  PclPage centred = printed().pages.at(0);
  // Centring counts in whole hundredths of an inch. 301 pixels are 100 of them, and (827 - 100) /
  // 2 = 363 gives 1089 pixels of white on the left.
  EXPECT_TRUE(centred.rows == page.rows((827 - 100) / 2 * 3));
  // 120 rows are 40 hundredths, so the top is 564 * 3 = 1692 pixels, or 1432 in units of 254 to
  // the inch, less 30.
  EXPECT_EQ(centred.values["*pY"], (1169 - 40) / 2 * 3 * 254 / 300 - 30);
}

TEST_F(Printer, TurnsTheBackOfASheet) {
  config.duplex = config.rotate = config.fit_page = 1;
  for (const char* colour : {"Gray", "Composite"}) {
    const MadePage page(201, 101, colour);
    for (int i = 0; i < 4; ++i) ASSERT_EQ(print(page), 0);
    const PclReader reader = printed();
    for (size_t i = 0; i < 4; ++i) {
      // The last argument turns the expected rows for the second and fourth page, the backs.
      EXPECT_TRUE(reader.pages.at(i).rows == page.rows(0, 82, 47, i % 2)) << colour << i;
    }
  }
  // Turning must leave no temporary file behind once the jobs are done.
  for (const auto& left : std::filesystem::directory_iterator(folder / "own"))
    EXPECT_NE(left.path().extension(), ".tmp");
}

TEST_F(Printer, EachPageHasItsOwnSizeAndOtherPaperBeginsAPair) {
  // The fourth page is 11.33 by 8.33 inches, just too much for a turned ISO A4, and goes on ISO
  // A3. The fifth fits ISO A4 again, so both begin a sheet and the third page keeps an empty back.
  const MadePage pages[] = {{10, 5}, {90, 7}, {30, 3}, {3400, 2500}, {3300, 4}};
  for (const MadePage& page : pages) ASSERT_EQ(print(page), 0);
  PclReader reader = printed();
  std::string pairs;
  for (size_t i = 0; i < std::size(pages); ++i) {
    EXPECT_TRUE(reader.pages.at(i).rows == pages[i].rows()) << i;
    if (reader.pages[i].was_reset) pairs += " " + std::to_string(reader.pages[i].values["&lA"]);
    pairs += "|";
  }
  EXPECT_EQ(pairs, " 26|| 26| 27| 26|");
}

// Pages behind a table that lies across its sheet would change sides.
TEST_F(Printer, ATurnedPageSharesItsSheet) {
  config.duplex = 1;
  // At 100 dpi a pixel is a hundredth of an inch, so both shapes fit the same paper, one of them
  // turned. Only the orientation changes within a pair.
  const MadePage upright(800, 1100, "Gray", 100), across(1100, 800, "Gray", 100);
  for (const MadePage* page : {&upright, &across, &across, &upright, &upright, &upright})
    ASSERT_EQ(print(*page), 0);
  std::string sides;
  for (PclPage& page : printed().pages)
    sides += (page.was_reset ? " " : "") + std::to_string(page.values["&lO"]);
  EXPECT_EQ(sides, " 01 10 00");
}

// As when an operator removes pages, or the port fails between two.
TEST_F(Printer, ABackWithoutItsFrontComesBehindAnEmptyOne) {
  config.duplex = 1;
  MadePage page(30, 3);
  // Even numbers are fronts and odd ones backs; 0 leaves the pairing to the printer. 3 lies behind
  // 2, 4 stays alone, and 7 and 5 come without their fronts and get empty ones.
  for (const int side : {2, 3, 4, 7, 8, 9, 5, 0, 0}) {
    page.header.sheet_side = side;
    ASSERT_EQ(print(page), 0);
  }
  std::string sides;
  for (const PclPage& printed : printed().pages)
    sides += (printed.was_reset ? " " : "") + std::string(printed.rows == page.rows() ? "x" : ".");
  EXPECT_EQ(sides, " xx x .x xx .x xx");
}

TEST(Papers, AndTrays) {
  const struct {
    // In hundredths of an inch: 827 by 1169 is ISO A4.
    Extent image;
    const char* setting;
    // The places in this list have the tray codes 2, 1, 5 and 20.
    const char* papers[kTrays];
    const char* chosen;  // with the code of its tray
  } cases[] = {
      {{827, 1169}, "Auto Select", {"Letter", "ISO A4", "ISO A4", "ISO A3"}, "ISO A4 1"},
      {{827, 1169}, "Auto Select", {"ISO A3", "Legal", "ISO A4", "ISO A3"}, "ISO A4 5"},
      {{827, 1169}, "Auto Select", {"ISO A5", "Letter", "Separator", "no such"}, "ISO A4 20"},
      {{850, 1100}, "Auto Select", {"ISO A4", "ISO A4", "ISO A4", "ISO A3"}, "ISO A3 20"},
      {{850, 1100}, "Auto Select", {"ISO A3", "Legal", "ISO A4", "ISO A4"}, "Legal 1"},
      {{850, 1100}, "Auto Select", {"Legal", "ISO A3", "ISO A4", "ISO A4"}, "Legal 2"},
      {{500, 800}, "Auto Select", {"ISO A4", "ISO A4", "ISO A4", "ISO A3"}, "ISO A4 7"},
      {{500, 800}, "Auto Select", {"Separator", "JIS B5", "ISO A5", "ISO A4"}, "ISO A5 5"},
      {{827, 583}, "Auto Select", {"Separator", "ISO A4", "ISO A5", "ISO A3"}, "ISO A5 5 turned"},
      {{1100, 1700}, "Auto Select", {"ISO A3", "ISO A3", "Ledger", "ISO A3"}, "Ledger 5"},
      {{500, 800}, "Optional Tray 2", {"ISO A4", "ISO A4", "ISO A4", "ISO A3"}, "ISO A3 20"},
      {{500, 800}, "Manual Feed Tray", {"Separator", "ISO A4", "ISO A4", "ISO A3"}, ""},
      {{850, 1100}, "Main Tray", {"Letter", "ISO A4", "Letter", "Letter"}, ""},
      {{850, 1100}, "Auto Select", {"ISO A4", "ISO A4", "ISO A4", "Separator"}, ""},
      {{1150, 1690}, "Auto Select", {"Ledger", "ISO A3", "ISO A3", "ISO A3"}, ""},
      {{1169, 826}, "Auto Select", {"ISO A4", "ISO A4", "ISO A4", "ISO A3"}, "ISO A4 2 turned"},
      {{1169, 826}, "Auto Select", {"ISO A3", "ISO A3", "ISO A3", "ISO A3"}, "ISO A3 2"},
      {{1169, 826}, "Main Tray", {"ISO A3", "ISO A4", "ISO A3", "ISO A3"}, "ISO A4 1 turned"},
      {{1170, 1700}, "Auto Select", {"Ledger", "ISO A3", "ISO A3", "ISO A3"}, ""},
  };
  // Automatic choice takes the smallest loaded paper that holds the image, turned if need be, and
  // passes a tray of separators over. A named tray does not fall back on others: Letter does not
  // fit ISO A4 in the main tray, though three others hold Letter. An unknown paper name counts as
  // ISO A4. 1150 by 1690 is too wide for Ledger and too long for ISO A3, so the answer is empty.
  for (const auto& one : cases) {
    JetprintConfig config = default_config();
    set(config.tray, one.setting);
    for (size_t i = 0; i < kTrays; ++i) set(config.tray_papers[i], one.papers[i]);
    const auto choice = choose_paper(one.image, config);
    EXPECT_EQ(choice ? std::string(choice->paper->name) + " " + std::to_string(choice->tray_code) +
                           (choice->turned ? " turned" : "")
                     : "",
              one.chosen)
        << &one - cases;
  }
}

TEST_F(Printer, RefusesPagesThatItCannotPrint) {
  // 5100 pixels at 300 dpi are 17 inches, longer than ISO A3.
  EXPECT_EQ(print({5100, 2}), 0x3FFE);
  EXPECT_TRUE(said.ends_with("The image does not fit to print on the selected media.\n"));
  MadePage bits(64, 2), oblong(64, 2);
  bits.header.raster_depth = 1;
  EXPECT_EQ(print(bits), 0x3FFE);
  EXPECT_TRUE(said.ends_with("Invalid raster format.\n"));
  // The other resolution stays at 300; unequal ones have a code of their own.
  oblong.header.y_resolution = 600;
  EXPECT_EQ(print(oblong), 0x3080);
  // A page without rows is no error but prints nothing. As the pages before it were refused, the
  // job ends without a file.
  EXPECT_EQ(print({64, 0}), 0);
  EXPECT_EQ(end_job(), 0);
  EXPECT_FALSE(std::filesystem::exists(folder / "jetprint.RTL"));
}

}  // namespace
}  // namespace rip::plugin::jetprint
