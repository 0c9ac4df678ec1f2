// Files as people send them: in formats of their own, cut short, or under the same name.
#include <gtest/gtest.h>

#include "tests/calibration/made_profile.h"
#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;

// A program cut short often runs without an error, so its end has to be judged by other signs: the
// pages it announces, data that stop early, a dictionary or a save left open, or marks painted and
// not shown. What seems cut must be kept in ERROR, and what is merely odd must still count as
// printed.
TEST(SentFiles, WhatHasLostItsEndIsKeptAndNamed) {
  // picture wants 2 * 2 bytes from the job file itself, but just the two of 00ff follow, so its
  // data end with the file. sheets redefines showpage to print at every second call: two pages of
  // the document make one sheet, and the announced number need not be the number printed.
  const std::string begun = "%!PS-Adobe-3.0\n%%Pages: 2\n%%Page: 1 1\n",
                    document = begun + "0 0 9 9 rectfill showpage\n",
                    eps = "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 9 9\n9 9 scale\n",
                    picture =
                        "/s 2 string def 2 2 8 [2 0 0 2 0 0] { currentfile s readhexstring pop } "
                        "image\n00ff\n",
                    sheets =
                        "%!PS-Adobe-3.0\n/n 0 def /show2 /showpage load def /showpage { /n n 1 add "
                        "def n 2 mod 0 eq { show2 } if } def\n%%Pages: ",
                    two = "\n%%Page: 1 1\n0 0 9 9 rectfill showpage\n%%Page: 2 2\nshowpage\n",
                    one =
                        "%!PS-Adobe-3.0\n%%Pages: 1\n%%Page: 1 1\n0 0 9 9 rectfill\nshowpage\n"
                        "%%Trailer\n%%EOF\n",
                    inner =
                        "%%BeginDocument: a.eps\n%%Pages: 1\n%%Page: 1 1\n%%Trailer\n%%EOF\n"
                        "%%EndDocument\n",
                    unnamed = "%!PS-Adobe-3.0 EPSF-3.0\n%%Page: 1 1\n%%Trailer\n%%EOF\n";
  // The entries come in near pairs that differ in one sign. "home-made page" paints its second
  // page without showing it and fails after 1 page; "home-made and whole" adds the showpage and
  // gives 2. "drawing" announces a page and stops without a line end, while "drawing with a last
  // word" has a closing comment and counts as whole.
  const struct {
    const char* name;
    // The line is what the server has to say after the name of the file.
    std::string text, line;
  } kFiles[] = {
      {"page", document + "%%Page: 2 2\n0 0 5 5 rectfill", "failed after 1 page"},
      {"atend", "%!PS-Adobe-3.0\n%%Pages: (atend)\n0 0 9 9 rectfill showpage",
       "failed after 1 page"},
      {"figure", document + "%%Page: 2 2\n" + inner + "0 0 5 5 rectfill", "failed after 1 page"},
      {"figure on an earlier page", begun + inner + inner + "0 0 9 9 rectfill showpage\n",
       "failed after 1 page"},
      {"home-made", begun + unnamed + unnamed + "0 0 9 9 rectfill showpage\n",
       "failed after 1 page"},
      {"home-made page", document + "%%Page: 2 2\n" + unnamed + "0 0 5 5 rectfill",
       "failed after 1 page"},
      {"home-made and whole", document + "%%Page: 2 2\n" + unnamed + "0 0 5 5 rectfill showpage",
       "gave 2 pages; it is deleted"},
      {"home-made without showpage",
       "%!PS-Adobe-3.0\n%%Pages: 1\n%%Page: 1 1\n%!PS-Adobe-2.0 EPSF-2.0\n%%Page: 1 1\n"
       "0 0 9 9 rectfill\n%%Trailer\n%%Trailer\n%%EOF\n",
       "gave 1 page; it is deleted"},
      {"two files", one + one, "gave 2 pages; it is deleted"},
      {"two files, one cut", one + one.substr(0, one.find("showpage")), "failed after 1 page"},
      {"hex", "%!\n" + picture, "failed after 0 pages"},
      {"logo", eps + picture, "failed after 0 pages"},
      {"base85", eps + "2 2 8 [2 0 0 2 0 0] currentfile /ASCII85Decode filter image\n!!",
       "failed after 0 pages"},
      {"shown",
       "%!\n/go { 2 2 8 [2 0 0 2 0 0] { currentfile 2 string readstring pop } image showpage } def "
       "go\nab",
       "failed after 0 pages"},
      {"sheet", sheets + "(atend)" + two + "%%Page: 3 3\nshowpage", "failed after 1 page"},
      {"sheets", sheets + "3" + two, "failed after 1 page"},
      {"two on a sheet", sheets + "2" + two, "gave 1 page; it is deleted"},
      {"no trailer", sheets + "(atend)" + two, "gave 1 page; it is deleted"},
      {"poor picture", eps + "2 2 8 [2 0 0 2 0 0] { () } image\n", "gave no page"},
      {"poorer picture", eps + "0 0 1 1 rectfill 2 2 8 [2 0 0 2 0 0] { () } image",
       "gave 1 page; it is deleted"},
      {"whole", document + inner + "0 0 9 9 rectfill showpage", "gave 2 pages; it is deleted"},
      {"ended", document + "%%Trailer\n%%EOF", "gave 1 page; it is deleted"},
      {"range",
       "%!PS-Adobe-3.0\n%%Pages: 3\n<< /PageRange [1] >> setpagedevice 3 { 0 0 9 9 rectfill "
       "showpage } repeat",
       "gave 1 page; it is deleted"},
      {"range cut",
       "%!PS-Adobe-3.0\n%%Pages: 3\n<< /PageRange [1 3] >> setpagedevice 2 { 0 0 9 9 rectfill "
       "showpage } repeat",
       "failed after 1 page"},
      {"plain", eps + "0 0 1 1 rectfill", "gave 1 page; it is deleted"},
      {"old drawing", eps + "%%Page: 1 1\n1 dict begin end 0 0 1 1 rectfill",
       "gave 1 page; it is deleted"},
      {"drawing", eps + "%%Pages: 1\n0 0 1 1 rectfill", "failed after 0 pages"},
      {"closed drawing", eps + "%%Pages: 1\n%%Page: 1 1\n1 dict begin 0 0 1 1 rectfill end\n",
       "gave 1 page; it is deleted"},
      {"drawing cut behind a line", eps + "%%Pages: (atend)\n0 0 1 1 rectfill\n",
       "failed after 0 pages"},
      {"drawing cut in a comment", eps + "%%Pages: 1\n0 0 1 1 rectfill\n% lay",
       "failed after 0 pages"},
      {"drawing with a last word", eps + "%%Pages: 1\n0 0 1 1 rectfill\n%%End\r\n",
       "gave 1 page; it is deleted"},
      {"plot", eps + "1 dict begin 0 0 1 1 rectfill", "failed after 0 pages"},
      {"figure with a save", eps + "save 0 0 1 1 rectfill", "failed after 0 pages"},
      {"left open", eps + "%%Pages: 1\n1 dict begin 0 0 1 1 rectfill\n%%EOF",
       "gave 1 page; it is deleted"},
      {"shown and left open", eps + "1 dict begin 0 0 1 1 rectfill showpage",
       "gave 1 page; it is deleted"},
      {"short", "%!\n0 0 9 9 rectfill 2 2 8 [2 0 0 2 0 0] { () } image showpage\n%",
       "gave 1 page; it is deleted"},
  };
  Server server;
  server.set("Page Setups/Plates", "/HWResolution [72 72]");
  for (const auto& file : kFiles) {
    // The same text goes through two page setups, and a third time behind a Ctrl-D, so the verdict
    // may depend neither on the setup nor on the text being at the start of the file.
    for (const char* channel : {"Proof", "Plates"}) server.drop(file.name, file.text, channel);
    // No line of PostScript opens it there, nor where an operator chooses a file.
    server.drop("later " + std::string(file.name), "%!\n\4" + file.text);
  }
  const std::string said = server.run();
  for (const auto& file : kFiles) {
    // The closing quote and the blank belong to the search, or "sheet" would find the lines of
    // "sheets" as well.
    const std::string name = std::string(file.name) + "\" ",
                      told = lines_after(said, "File \"" + name) +
                             lines_after(said, "File \"later " + name);
    // Two page setups and the "later" copy make three.
    EXPECT_EQ(count_of(told, file.line), 3) << told;
    // The expected lines begin with "failed" or "gave", so an f marks the files that have to be
    // moved.
    EXPECT_EQ(count_of(told, ": the file has lost its end; it is now " + server.dv / "ERROR/"),
              file.line[0] == 'f' ? 3 : 0)
        << told;
  }
}

TEST(SentFiles, APhotoWhoseCopyHasBrokenOffIsNotWhole) {
  const std::string photo = output_of("pgmramp -diag 400 400 | pnmtojpeg");
  Server server;
  server.drop("whole", photo);
  // The last two bytes of a JPEG file are its end marker. The picture is complete without them.
  server.drop("no end mark", photo.substr(0, photo.size() - 2));
  server.drop("padded", photo + std::string(512, '\0'));
  // Half of the photo is missing, or a twentieth of it.
  for (const size_t rest : {photo.size() / 2, photo.size() / 20}) {
    const std::string begun = photo.substr(0, photo.size() - rest);
    server.drop("short " + std::to_string(rest), begun);
    // Has the full length of the photo, but zeros where the rest should be, so the size of the
    // file can't tell.
    server.drop("with room for " + std::to_string(rest), begun + std::string(rest, '\0'));
  }
  const std::string said = server.run();
  // The whole one, the one without the end mark and the padded one.
  EXPECT_EQ(count_of(said, "gave 1 page; it is deleted"), 3) << said;
  // Two lengths, each with and without zeros behind it.
  EXPECT_EQ(count_of(said, "failed after 0 pages: ioerror in image"), 4) << said;
}

TEST(SentFiles, NoAdvertisementEndsItsMagazineUnseen) {
  // Announces two pages and holds the first of them, so a program that ends right after it is one
  // page short.
  const std::string page = "%%Page: 1 1\n0 0 9 9 rectfill showpage\n",
                    magazine = "%!PS-Adobe-3.0\n%%Pages: 2\n" + page;
  // Home-made layout programs don't say how many pages there are, or where a picture begins.
  const std::string place = "%!\n0 0 9 9 rectfill save /showpage { } def\n",
                    rest = "\nrestore showpage\n", open = "%%BeginDocument: ad.eps\n",
                    picture = "%!PS-Adobe-3.0 EPSF-3.0\n9 9 9 9 rectfill showpage\n%%EOF\n";
  Server server;
  for (const std::string end : {"quit", "stop"}) {
    // The word ends the whole job inside the advertisement, while the second page still lies
    // behind it.
    server.drop(end, magazine + open + end + "\n%%EndDocument\n" + page);
    // Here both announced pages have been shown, so the same word is a proper end.
    server.drop("whole-" + end, magazine + page + end + "\n");
    // Neither a number of pages nor a comment tells where the picture begins. What follows the
    // word, a restore and a showpage, has to be enough.
    server.drop("bare-" + end, place + picture + end + rest);
    server.drop("second-" + end, "%!\nshowpage " + open + end + "\n%%EndDocument\nshowpage");
    // The embedded document is never closed by a comment, yet the page has been shown before the
    // word comes. This must not be taken for an end inside the picture.
    server.drop("unclosed-" + end, place + open + picture + rest + end + "\n");
  }
  // Ends within the picture, whose own showpage does nothing, so no page has come out.
  server.drop("cut", place + open + picture);
  server.drop("unclosed", place + open + picture + rest);
  const std::string said = server.run();
  for (const std::string end : {"quit", "stop"}) {
    const std::string why = "ioerror in " + end + ": there are more pages";
    EXPECT_EQ(count_of(said, "\"" + end + "\" failed after 1 page: " + why), 1) << said;
    EXPECT_EQ(count_of(said, "\"whole-" + end + "\" gave 2 pages; it is deleted"), 1) << said;
    EXPECT_EQ(count_of(said, "\"bare-" + end + "\" failed after 0 pages: " + why), 1) << said;
    EXPECT_EQ(count_of(said, "\"second-" + end + "\" failed after 1 page: " + why), 1) << said;
    EXPECT_EQ(count_of(said, "\"unclosed-" + end + "\" gave 1 page; it is deleted"), 1) << said;
  }
  EXPECT_EQ(count_of(said, "\"cut\" failed after 0 pages"), 1) << said;
  EXPECT_EQ(count_of(said, "\"unclosed\" gave 1 page; it is deleted"), 1) << said;
}

TEST(SentFiles, TextsThatAreNoProgramsStay) {
  Server server;
  server.drop("letter.rtf", "{\\rtf1\\ansi My thesis (second version).\\par}");
  server.drop("data.json", "{ \"a\": 1 }");
  // Shows no page either, but begins as a program does, so it is taken from the spool.
  server.drop("defines", "%!\n/a 1 def");
  const std::string said = server.run();
  // The two texts have to stay where they are, neither run nor deleted.
  EXPECT_EQ(server.files("Spool"), (Names{"data.json", "letter.rtf"})) << said;
}

TEST(SentFiles, OtherFormatsAreNamedAndMarksOfEditorsPassedOver) {
  using namespace std::string_literals;
  // Strings with zero bytes need the s suffix, as a plain literal would end at the first zero.
  // WEBP and CDR both begin with RIFF and differ from the ninth byte on. The HEIC literal is in
  // two parts because the f of ftyp would otherwise be read as another digit of the \x24 before
  // it.
  const std::pair<const char*, std::string> kFormats[] = {
      {"PNG", "\x89PNG\r\n\x1A\n"},
      {"WEBP", "RIFF\x24\0\0\0WEBPVP8 "s},
      {"CDR", "RIFF\x24\0\0\0CDR9vrsn"s},
      {"JP2", "\0\0\0\x0CjP  \r\n\x87\n"s},
      {"PSD", "8BPS\0\1"s},
      {"ZIP", "PK\3\4"},
      {"SVG", "<svg xmlns"},
      {"XML", "<?xml ?>"},
      {"HEIC",
       "\0\0\0\x24"
       "ftypheic"s},
      {"RTF", "{\\rtf1\\ansi}"},
      {"DOC", "\xD0\xCF\x11\xE0"},
      {"GZIP", "\x1F\x8B\b"},
      {"PCLXL", "\033%-12345X@PJL ENTER LANGUAGE = PCLXL\n) HP-PCL XL;2;0\n"},
  };
  const std::string section = "%!PS-Adobe-3.0 EPSF-3.0\n0 0 9 9 rectfill\n";
  // A Ctrl-D followed by the header of a DOS EPS file. The offset 0x1E counts from the header's
  // first byte: its 12 bytes here and the 18 braces dropped below make the 30 after which the
  // PostScript begins. The braces would be a syntax error if they were run.
  std::string header("\4\xC5\xD0\xD3\xC6\x1E\0\0\0?\0\0\0", 13);
  // The lowest byte of the length. The section has 41 bytes, so one byte holds it.
  header[9] = char(section.size());
  Server server;
  for (const auto& [name, text] : kFormats) server.drop(name, text + "\n");
  // A UTF-8 byte order mark stands before the program.
  server.drop("mark", "\xEF\xBB\xBF%!\n0 0 9 9 rectfill showpage");
  // In the tagged binary protocol a control character is sent as \1 and the character with 64
  // added, so \1A, \1D and \1[ stand for the bytes 01, 04 and 1B. The rectangle is painted just if
  // the string was decoded to these.
  server.drop("tagged",
              "\33%-12345X@PJL ENTER LANGUAGE=POSTSCRIPT\n\1M%!\n"
              "(\1A\1D\1[) <01041B> eq { 0 0 9 9 rectfill showpage } if\n\4\33%-12345X");
  server.drop("eps", header + std::string(18, '}') + section);
  const std::string letter = "%!\r0 0 9 9 rectfill showpage\r";
  // A MacBinary header of 128 bytes: a zero, the length of the name, the name and the rest filled
  // up, 8 + 120.
  std::string wrapper = "\0\6Letter"s + std::string(120, 0);
  // The lowest byte of the length of the data, which has to end the program before the padding and
  // the resources behind it.
  wrapper[86] = char(letter.size());
  server.drop("wrapped", wrapper + letter + std::string(128 - letter.size(), 0) + "\0\1icon)"s);
  // FFC2 is the marker of a progressive JPEG, which has to be named in the message.
  server.drop("photo", "%!\n<FFD8FFC2> /DCTDecode filter read");
  const std::string said = server.run();
  EXPECT_EQ(count_of(said, "progressive JPEG"), 1) << said;
  for (const auto& [name, text] : kFormats) {
    EXPECT_EQ(count_of(said, "[ "s + name + " files can't be printed by this RIP"), 1) << name;
  }
  // Files in foreign formats stay in the spool, and everything else has left it.
  EXPECT_EQ(server.files("Spool").size(), std::size(kFormats));
  // The files mark, tagged, eps and wrapped each give a page.
  EXPECT_EQ(server.files("Output").size(), 4u) << said;
}

TEST(SentFiles, WhoeverIsCutByThePageIsTold) {
  const std::string eps = "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: ", marks = "\n0 0 9 9 rectfill";
  Server server;
  // The boxes are compared with a page of 72 by 144 points, the one that the expected warnings
  // name.
  server.drop("large", eps + "0 0 4256 2352" + marks);
  // The real box comes after the trailer. It would fit by its size, but begins at -40, left of and
  // below the page.
  server.drop("left", eps + "(atend)" + marks + "\n%%Trailer\n%%BoundingBox: -40 -40 40 40\n");
  // Exactly as large as the page, which cuts nothing.
  server.drop("inside", eps + "0 0 72 144\n8 8 scale" + marks);
  // The job sets a page of 100 by 200 and moves its box, 40 50 140 250, to 0 0 100 200, so there
  // is nothing to warn of.
  server.drop("fitted",
              eps + "40 50 140 250\n<< /PageSize [100 200] >> setpagedevice -40 -50 translate" +
                  marks + " showpage");
  // Engravers of music name the paper in a comment alone.
  const std::string paper = "%!PS-Adobe-3.0\n%%DocumentMedia: ", rest = marks + " showpage";
  // The size is rounded in the warning, 841.89 1190.55 to 842 1191.
  server.drop("paper", paper + "a3 841.89 1190.55 80 () ()" + rest);
  // The paper of the document counts, not the box of the figure in it.
  server.drop("figure", paper + "a3 841.89 1190.55 80 () ()\n%%BeginDocument: fig.eps\n" + eps +
                            "0 0 9 9" + marks + "\n%%EOF\n%%EndDocument\nshowpage");
  // Has the area of the page, but lies across it.
  server.drop("across", paper + "label 144 72 0 () ()" + rest);
  // The same paper, but the job itself has chosen the page, so no warning may come.
  server.drop("turned",
              paper + "label 144 72 0 () ()\n<< /PageSize [72 144] >> setpagedevice" + rest);
  server.drop("scan", "%!PS-Adobe-3.0\n%%BoundingBox: (atend)" + rest +
                          "\n%%Trailer\n%%BoundingBox: -9 0 60 144\n%%EOF\n");
  // Three points wider than the page, and still without a warning, unlike the scan before it that
  // begins at -9.
  server.drop("letter", "%!PS-Adobe-3.0\n%%BoundingBox: 0 0 75 140" + rest);
  // With two papers in one list no warning is expected, while the next file has two separate
  // comments, of which the first counts.
  server.drop("two papers", paper + "a3 842 1191 80 () ()\n%%+ a4 595 842 80 () ()" + rest);
  server.drop("sheet",
              paper + "sheet 1152 720 0 () ()\n%%DocumentMedia: a4 595 842 80 () ()" + rest);
  // Plotter units are 1016 to the inch: 3000 / 1016 * 72 = 213 points, and 1016 gives 72. The
  // small plot needs about 35 points each way and fits.
  server.drop("plot", "IN;SP1;PA0,0;PD3000,1016;PU;");
  server.drop("small", "IN;SP1;PA0,0;PD500,500;PU;");
  const std::string said = server.run();
  // One string in the order of the files, so a missing warning, an extra one or a wrong box is
  // noticed.
  EXPECT_EQ(lines_after(said, "%%[ Warning: The page cuts the "),
            "EPS file, whose box is 0 0 4256 2352 and the page's 0 0 72 144 ]%%; "
            "EPS file, whose box is -40 -40 40 40 and the page's 0 0 72 144 ]%%; "
            "document, whose paper is 842 1191 and the page 72 144 ]%%; "
            "document, whose paper is 842 1191 and the page 72 144 ]%%; "
            "document, whose paper is 144 72 and the page 72 144 ]%%; "
            "document, whose box is -9 0 60 144 and the page's 0 0 72 144 ]%%; "
            "document, whose paper is 1152 720 and the page 72 144 ]%%; "
            "plot, whose box is 0 0 213 72 and the page's 0 0 72 144 ]%%")
      << said;
}

// Else a room full of people would wait for their papers.
TEST(SentFiles, CopiesThatAPrinterShouldMakeAreNamed) {
  // The sequence by which one leaves the current printer language for PJL.
  const std::string leave = "\33%-12345X";
  Server server;
  // The later order of 30 counts, though written in small letters, with the other word for copies
  // and blanks around the sign.
  server.drop(
      "letter",
      leave + "@PJL SET COPIES=1\r\n@PJL set qty = 30\r\n@PJL ENTER LANGUAGE=PCL\r\n\33Ehello\33E" +
          leave + "@PJL EOJ\r\n" + leave);
  server.drop("page",
              leave + "@PJL SET COPIES=1\n@PJL ENTER LANGUAGE=POSTSCRIPT\n%!\nshowpage\n" + leave);
  // The second job orders one copy, which is what it gets, so there is one warning in all.
  EXPECT_EQ(lines_after(server.run(), "%%[ Warning: The job orders "),
            "30 copies of its printer; here its page setup does that ]%%");
}

TEST(SentFiles, AFlatCountsAsAPage) {
  Server server;
  server.drop("page", "0 0 9 9 rectfill showpage");
  // Its slot names 00000000.PGB, the page buffer of the job dropped before it, so the order of the
  // two matters.
  server.drop("flats", R"(%!TsnFlatDescription
    /Flats [ << /Background << /Device (tpPGBRDWRDevice) /Filename () /Width 840 /Height 595 >>
      /Slots [ << /Device (tpPGBRDWRDevice) /Filename (00000000.PGB) /X 0 /Y 0 /Width 0 /Height 0
                  /Orientation (Normal) /Operation (Overwrite) /Color (Composite) >> ] >> ])");
  server.dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 2 >>");
  server.start();
  server.wait_for("File \"flats\" gave");
  EXPECT_EQ(count_of(lines_after(server.said(), "File \"flats\" "), "gave 1 page; it is deleted"),
            1)
      << server.said();
}

// A segment with a small TIFF file in it.
std::string exif(const std::string& order, uint32_t dots, uint16_t unit, uint32_t turned = 1) {
  std::string tiff = order;
  auto put = [&](uint32_t value, int size) {
    // Writes the lowest byte first for II and the highest first for MM: 42 in two bytes becomes 2A
    // 00 or 00 2A.
    for (int i = 0; i < size; ++i) tiff += char(value >> 8 * (order == "II" ? i : size - 1 - i));
  };
  auto entry = [&](int tag, int type, int count) { put(tag, 2), put(type, 2), put(count, 4); };
  // The directory begins at 8, right behind the header, and has four entries.
  put(42, 2), put(8, 4), put(4, 2);
  // A value of two bytes is filled up to the four that an entry has for it.
  entry(274, 3, 1), put(turned, 2), put(0, 2);
  // Both resolutions point to one fraction at 62, which is 8 for the header, 2 for the count, 4 *
  // 12 for the entries and 4 for the end of the list. Another entry would move it.
  entry(282, 5, 1), put(62, 4);
  entry(283, 5, 1), put(62, 4);
  entry(296, 3, 1), put(unit, 2), put(0, 2);
  // The four zeros end the list of directories. The fraction is ten times the resolution over ten,
  // for 300 dots 3000 / 10.
  put(0, 4), put(dots * 10, 4), put(10, 4);
  const std::string text = std::string("Exif\0\0", 6) + tiff;
  // The length counts its own two bytes: 6 + 70 + 2 = 78. The high byte is the zero in the marker
  // string, so the segment has to stay below 256.
  return std::string("\xFF\xE1\0", 3) + char(text.size() + 2) + text;
}

TEST(SentFiles, PhotosAreAsLargeAsTheirProgramsHaveThem) {
  // The same picture with three densities: a mere ratio, 200 dots per inch, and one dot per inch.
  const std::string jpeg = output_of("pbmmake -gray 100 40 | pnmtojpeg -density=1x1"),
                    dense = output_of("pbmmake -gray 100 40 | pnmtojpeg -density=200x200dpi"),
                    field = output_of("pbmmake -gray 100 40 | pnmtojpeg -density=1x1dpi");
  // The first 2 bytes open the file and the next 18 are the JFIF segment, so an Exif segment can
  // take the place of the latter or follow it.
  const std::string start = jpeg.substr(0, 2), jfif = jpeg.substr(2, 18), rest = jpeg.substr(20);
  const struct {
    const char* name;
    std::string text;
    uint32_t width;
  } kFiles[] = {
      {"camera", start + exif("II", 300, 2) + rest, 24},
      {"metric", start + exif("MM", 100, 3) + rest, 28},
      {"ratio", start + jfif + exif("MM", 300, 2) + rest, 24},
      {"both", dense.substr(0, 20) + exif("MM", 300, 2) + rest, 36},
      {"neither", start + exif("MM", 300, 1) + rest, 100},
      {"thumbnail",
       dense.substr(0, 20) + std::string("\xFF\xE0\0\x20JFXX\0\x10\xFF\xD8\xFF\xDB\0\x43", 16) +
           std::string(18, 'x') + dense.substr(20),
       36},
      {"field", field.substr(0, 20) + exif("MM", 1, 2) + rest, 100},
      {"damaged", start + exif("MM", 300, 2).replace(14, 4, "\xFF\xFF\xFF\xFF") + rest, 100},
  };
  Server server;
  for (const auto& file : kFiles) server.drop(file.name, file.text);
  const std::string said = server.run();
  for (const auto& file : kFiles) {
    // Tag 256 is the width of the page in pixels.
    const TiffFile page(server.dv / "Output/Proof/1. " + file.name + "00.TIF");
    EXPECT_NEAR(page.value(256), file.width, 1) << file.name << said;
  }
}

TEST(SentFiles, PhotosLookAsTheirProfilesSay) {
  const std::string jpeg = output_of("ppmmake rgb:ff/40/20 100 40 | pnmtojpeg"),
                    ink = output_of("pgmmake .5 100 40 | pnmtojpeg");
  const std::string rgb = output_of("cat /usr/share/color/argyll/ref/ProPhoto.icm");
  auto with_profile = [&](const std::string& photo, const std::string& profile) {
    std::string parts;
    // Each part carries its number and the total of two, by which the reader has to put the
    // profile together again.
    for (size_t part = 0; part < 2; ++part) {  // as a large one comes
      const size_t half = profile.size() / 2;
      const std::string text = std::string("ICC_PROFILE\0", 12) + char(part + 1) + '\2' +
                               profile.substr(part * half, part ? profile.npos : half);
      // The length has its high byte first and includes its own two bytes.
      parts += "\xFF\xE2" + std::string{char((text.size() + 2) >> 8), char(text.size() + 2)} + text;
    }
    // The segments go behind the first 20 bytes, which are the start marker and the JFIF segment.
    return photo.substr(0, 20) + parts + photo.substr(20);
  };
  Server server;
  server.drop("plain", jpeg);
  server.drop("photo", with_profile(jpeg, rgb));
  server.drop("gray", ink);
  server.drop("other", with_profile(ink, rgb));
  const std::string said = server.run();
  auto pixels = [&](const std::string& name) {
    return TiffFile(server.dv / ("Output/Proof/1. " + name + "00.TIF")).data();
  };
  // An RGB profile doesn't fit a gray photo and must change nothing.
  EXPECT_TRUE(pixels("gray") == pixels("other")) << said;
  const std::vector<uint8_t> plain = pixels("plain"), photo = pixels("photo");
  ASSERT_EQ(plain.size(), photo.size());
  EXPECT_GT(photo[0], 0) << int(photo[0]) << ' ' << int(photo[1]) << ' ' << int(photo[2]) << said;
  // A printer of photographs takes a gray one's profile, too. A proof shows the black ink of a
  // press.
  MadeProfile linear("mntr", "GRAY", "XYZ ");
  // A curve without entries is the identity, so this profile says that the gray values are linear,
  // which makes a visible difference where it is used.
  linear.add("kTRC", "curv", big_endian(0));
  for (const std::string emulation : {"", "Press"}) {
    Server printer;
    // The emulation is set by a prep file, which runs before the photo.
    printer.dv.write("PrepFiles/prep", "%!PS\n<< /Other << /ProfileDate 0 /Emulation (" +
                                           emulation + ") >> >> setreproductioncriteria");
    printer.set(Server::kProof, "/CSSID 3 /JobPrepFlag true /JobPrepFile (prep)");
    printer.drop("gray", ink);
    printer.drop("linear", with_profile(ink, linear.bytes()));
    const std::string printed = printer.run();
    const TiffFile gray(printer.dv / "Output/Proof/1. gray00.TIF"),
        managed(printer.dv / "Output/Proof/1. linear00.TIF");
    // With the emulation Press both pages must be equal, without it they must differ. So the test
    // notices a profile that is ignored as well as one that is used in the wrong place.
    EXPECT_EQ(gray.data() == managed.data(), emulation == "Press") << printed;
  }
}

// All pages of one size, as a laboratory has them.
TEST(SentFiles, PhotosKeepTheirShapeOnAPageOfAnother) {
  Server server;
  server.dv.write("PrepFiles/prep",
                  "%!PS\n<< /PageSize [60 60] >> setpagedevice << /Override 1 >> setpagedevice");
  server.set(Server::kProof, "/JobPrepFlag true /JobPrepFile (prep)");
  server.drop("wide", output_of("pbmmake -black 100 40 | pnmtojpeg"));
  server.drop("tall", output_of("pbmmake -black 40 100 | pnmtojpeg"));
  const std::string said = server.run();
  for (const char* name : {"wide", "tall"}) {
    const TiffFile page(server.dv / "Output/Proof/1. " + name + "00.TIF");
    const std::vector<uint8_t> pixels = page.data();
    // The pixel in the middle, row 30 and column 30 of a page of 60 by 60, belongs to the photo
    // wherever it is centered. Its value tells how black looks in the file.
    const auto black =
        double(std::ranges::count(pixels, pixels.at(pixels.size() / 2 + page.value(256) / 2)));
    // 100 by 40 shrinks to 60 by 24, which covers 24 / 60 = .4 of the page, and the tall one
    // covers as much. A photo that was stretched or cut would give another share.
    EXPECT_NEAR(black / double(pixels.size()), .4, .02) << name << said;
  }
}

// Several on a sheet, whose size none of them may change.
TEST(SentFiles, LettersPlotsAndPhotosLieInTheirPlacesAsTheyComeAlone) {
  // Two places of 150 by 200 and a margin of 20 around them make the sheet of 340 by 240 below.
  constexpr size_t kWidth = 150, kHeight = 200, kMargin = 20;
  const struct {
    const char* name;
    std::string text;
    size_t pages;
  } kFiles[] = {
      {"letter", "\033E\033&s0CLetters wrap at the edge of their page\r\n\fBack\033E", 2},
      {"list", "\033@Lists wrap at the edge of their page\r\n\fSecond", 2},
      {"plot", "IN;SP1;SC0,9,0,9;PD8,8;PU;PG;RO90;SC;PA200,200;LBturned\3;PG;", 2},
      {"photo", output_of("pbmmake -black 100 40 | pnmtojpeg"), 1},
  };
  Server alone, shared;
  alone.dv.write("PrepFiles/prep", "%!PS\n<< /PageSize [150 200] /Override 1 >> setpagedevice");
  // BeginPage moves the origin by 20 or 170 and clips to the place. EndPage prints the sheet after
  // its second page, when the count is 1; at the end of the job, reason 2, it prints a sheet with
  // one page on it, as the photo needs.
  shared.dv.write("PrepFiles/prep",
                  "%!PS\n<< /PageSize [340 240] /Imposition true /BeginPage { 2 mod "
                  "150 mul 20 add 20 translate 0 0 150 200 rectclip } /EndPage { 2 eq { 2 mod 0 ne "
                  "} { 2 mod 1 eq } ifelse } >> setpagedevice");
  std::string said;
  // Both servers get the same files in the same order, so the sole difference is the prep.
  for (Server* server : {&alone, &shared}) {
    server->set(Server::kProof, "/JobPrepFlag true /JobPrepFile (prep)");
    for (const auto& file : kFiles) server->drop(file.name, file.text);
    said += server->run();
  }
  for (const auto& file : kFiles) {
    const std::string end = std::string(". ") + file.name + "00.TIF";
    const TiffFile sheet(shared.dv / ("Output/Proof/1" + end));
    const std::vector<uint8_t> all = sheet.data();
    for (size_t page = 0; page < file.pages; ++page) {
      const std::vector<uint8_t> own =
          TiffFile(alone.dv / ("Output/Proof/" + std::to_string(page + 1) + end)).data();
      // One byte per pixel at 72 dots per inch, on which the row arithmetic below relies.
      ASSERT_EQ(own.size(), kWidth * kHeight) << file.name << said;
      // An empty page would match an empty place, so at least one pixel has to differ from the
      // first.
      EXPECT_NE(std::ranges::count(own, own[0]), kWidth * kHeight) << file.name << said;
      size_t same = 0;
      for (size_t y = 0; y < kHeight; ++y) {
        // The first row of the second page starts at 20 * 340 + 20 + 150 = 6970.
        const size_t place = (y + kMargin) * sheet.value(256) + kMargin + page * kWidth;
        same += std::equal(&own[y * kWidth], &own[y * kWidth] + kWidth, &all.at(place));
      }
      EXPECT_EQ(same, kHeight) << file.name << page + 1 << said;
    }
  }
}

// So that one knows which page to go on with.
TEST(SentFiles, AFailedFileCountsTheSheetsThatAreFull) {
  Server server;
  // Two pages to a sheet, which is printed when the second is done.
  server.dv.write("PrepFiles/prep",
                  "%!PS\n<< /PageSize [300 200] /Imposition true /BeginPage { 2 mod 150 mul 0 "
                  "translate 0 0 150 200 rectclip } /EndPage { 2 eq { 2 mod 0 ne } { 2 mod 1 eq } "
                  "ifelse } >> setpagedevice");
  server.set(Server::kProof, "/JobPrepFlag true /JobPrepFile (prep)");
  // Five pages fill two sheets and half of a third.
  const std::string five = "%!PS\n5 { 9 9 9 9 rectfill showpage } repeat ";
  // Fails with the third sheet half full, while the next file fails with paint on its sixth page.
  // That sheet counts in neither case.
  server.drop("between", five + "nonsense");
  server.drop("within", five + "9 9 9 9 rectfill nonsense");
  const std::string said = server.run();
  for (const char* name : {"between", "within"})
    EXPECT_EQ(count_of(said, "File \"" + std::string(name) + "\" failed after 2 pages"), 1) << said;
}

// Whatever coordinates they are painted in, and whatever words the prep's names are in a language.
TEST(SentFiles, APrepStampsNumbersOnPagesOfEveryKind) {
  const std::string plot = "SP1;PU800,2000;PD1600,2400;PU;PG;";
  const struct {
    const char* name;
    std::string text;
    int pages;
  } kFiles[] = {
      {"program", "%!PS\n2 { gsave 9 9 scale 5 15 5 5 rectfill grestore showpage } repeat", 2},
      {"letter", "\033EFront\r\n\fBack\033E", 2},
      {"list", "\033@First\r\n\fSecond", 2},
      {"plot", "IN;" + plot + plot, 2},
      {"photo", output_of("pbmmake -black 100 40 | pnmtojpeg"), 1},
      {"drawing", output_of("pbmmake -black 100 40 | pamtogif -quiet"), 1},
  };
  Server server;
  // EndPage draws a bar 5 high at 20 10, whose width is 30 for the first page and 60 for the
  // second. It skips reason 2, the end of the job, so the number grows with real pages alone. The
  // prep relies on its own names s, width and line, so a language must neither hide nor change
  // them.
  server.dv.write("PrepFiles/prep",
                  "%!PS\n/s 0 def /width 30 def /line { 5 rectfill } def << /PageSize [150 200] "
                  "/Override 1 /EndPage { exch pop 2 ne dup { /s s 1 add def 20 10 s width mul "
                  "line } if } >> setpagedevice");
  server.set(Server::kProof, "/JobPrepFlag true /JobPrepFile (prep)");
  for (const auto& file : kFiles) server.drop(file.name, file.text);
  const std::string said = server.run();
  for (const auto& file : kFiles) {
    for (int page = 1; page <= file.pages; ++page) {
      const std::string name = std::to_string(page) + ". " + file.name + "00.TIF";
      ASSERT_TRUE(fs::exists(server.dv / "Output/Proof/" + name)) << name << said;
      const std::vector<uint8_t> pixels = TiffFile(server.dv / "Output/Proof/" + name).data();
      ASSERT_EQ(pixels.size(), 150 * 200) << name << said;
      // The last 20 rows are the foot of the page. Row 7 and column 25 in it lie within the bar,
      // at a height of 12 to 13 points, and give its color.
      const auto foot = pixels.end() - 20 * 150;
      // The bar touches one pixel more each way than its size says, so page 1 has 31 * 6 = 186 and
      // page 2 has 61 * 6 = 366. A wrong scale or origin left over from the job would change the
      // count.
      EXPECT_EQ(std::count(foot, pixels.end(), foot[7 * 150 + 25]), (page * 30 + 1) * 6)
          << name << said;
    }
  }
}

TEST(SentFiles, PhotosStandUprightHoweverTheCameraWasHeld) {
  constexpr int kWidth = 60, kHeight = 40;
  std::string upright = "P5 60 40 255\n";
  // The light grows by 2 to the right and by 3 downwards, so a turned or mirrored picture can't
  // look the same. The largest value is 2 * 59 + 3 * 39 = 235, which a byte holds.
  for (int i = 0; i < kWidth * kHeight; ++i) upright += char(2 * (i % kWidth) + 3 * (i / kWidth));
  // What the camera has stored, for each orientation from 1 on.
  const char* const kTurns[] = {"-null",
                                "-leftright",
                                "-rotate180",
                                "-topbottom",
                                "-transpose",
                                "-rotate90",
                                "-xform=transpose,leftright,topbottom",
                                "-rotate270"};
  Server server;
  server.dv.write("upright.pgm", upright);
  for (uint32_t i = 0; i < std::size(kTurns); ++i) {
    // The best quality keeps the loss of the JPEG within the tolerance at the end.
    const std::string jpeg = output_of("pamflip " + std::string(kTurns[i]) + " " +
                                       server.dv / "upright.pgm" + " | pnmtojpeg -quality=100");
    // The orientation is i + 1, and the byte order alternates so that both are read.
    const std::string tags = exif(i % 2 ? "II" : "MM", 72, 2, i + 1);
    // In the first the Exif segment replaces the JFIF one, in the second it follows it.
    server.drop("camera" + std::to_string(i + 1), jpeg.substr(0, 2) + tags + jpeg.substr(20));
    server.drop("phone" + std::to_string(i + 1), jpeg.substr(0, 20) + tags + jpeg.substr(20));
  }
  const std::string said = server.run();
  for (const std::string& name : server.files("Output/Proof")) {
    const TiffFile page(server.dv / "Output/Proof/" + name);
    // Half of the orientations store the picture as 40 by 60, so the sides have to be swapped back
    // as well.
    ASSERT_EQ(page.value(256), kWidth) << name;
    ASSERT_EQ(page.value(257), kHeight) << name;
    const std::vector<uint8_t> pixels = page.data();
    int furthest = 0;
    for (size_t i = 0; i < pixels.size(); ++i) {
      // Counted from the end, which skips the header of the PGM text. The page holds ink and not
      // light, hence 255 minus its value.
      const int light = uint8_t(upright[upright.size() - pixels.size() + i]);
      furthest = std::max(furthest, std::abs(255 - pixels[i] - light));
    }
    EXPECT_LE(furthest, 2) << name;
  }
  // The loop sees just the files that exist. This makes sure that none of the 16 is missing.
  EXPECT_EQ(server.files("Output/Proof").size(), 2 * std::size(kTurns)) << said;
}

std::string told_by_rip(const TestFolder& folder, const std::string& arguments) {
  // The test program lies two levels below the build folder, where the script is to find the
  // server.
  const std::string build = fs::path(platform::program_path()).parent_path().parent_path();
  // Runs in the folder, so the names in the answer are relative. Both output streams are joined,
  // which lets a test compare names and messages in one text, and the fixed locale keeps the
  // wording and the encoding the same on each machine.
  return output_of("cd " + folder.path() + " && LC_ALL=C.UTF-8 RIP_BUILD=" + build + " " +
                   in_project("rip") + " " + arguments + " 2>&1");
}

TEST(SentFiles, OneCallReplacesNoneOfItsPages) {
  TestFolder folder;
  fs::create_directories(folder / "a");
  for (const char* file : {"a/logo.ps", "a/logo.eps"}) {
    folder.write(file, "%!\n<< /PageSize [72 72] >> setpagedevice 0 0 9 9 rectfill showpage");
  }
  // The second round has to use the same names again: the pages of an earlier call with the same
  // files are replaced, not numbered further.
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(told_by_rip(folder, "a/logo.ps a/logo.eps --out pages"),
              "pages/logo-1.tif\n"
              "rip: the pages of a/logo.eps are called logo_2, as logo is taken\n"
              "pages/logo_2-1.tif\n");
  }
  // Of another call, a file whose name begins the same.
  folder.write("pages/logo", folder.read("a/logo.ps"));
  // logo and logo_2 belong to the two files of the other call, so the next free name is logo_3.
  EXPECT_EQ(
      told_by_rip(folder, "pages/logo"),
      "rip: the pages of pages/logo are called logo_3, as logo is taken\npages/logo_3-1.tif\n");
}

TEST(SentFiles, ScansNamedAsThePagesWouldBeStay) {
  TestFolder folder;
  folder.write("scan.ps", "%!\n<< /PageSize [72 72] >> setpagedevice 0 0 9 9 rectfill showpage");
  // Has the name of the first page but was not made by the program.
  folder.write("scan-1.tif", "the only one");
  // In the second round scan_2-1.tif is there already, yet it comes from the same file, so the
  // name stays and no scan_3 appears.
  for (int times = 0; times < 2; ++times) {
    EXPECT_EQ(told_by_rip(folder, "scan.ps"),
              "rip: the pages of scan.ps are called scan_2, as scan is taken\n./scan_2-1.tif\n");
  }
  EXPECT_EQ(folder.read("scan-1.tif"), "the only one");
}

TEST(SentFiles, APageSetupMayBeInAnotherEncodingThanTheTerminal) {
  TestFolder folder;
  folder.write("job", "%!\n0 0 9 9 rectfill showpage");
  // The factory page setup with a folder name whose bytes are not valid UTF-8, while told_by_rip()
  // sets a UTF-8 locale.
  folder.write("old", Server::changed(Server().dv.read("Config/Factory Settings/Page Setups/Proof"),
                                      "/TiffFolder (Output/\307\375kt\375/)"));
  // The whole answer is the name of the page, so a complaint about the encoding would fail the
  // test, too.
  EXPECT_EQ(told_by_rip(folder, "job --setup ./old"), "./job-1.tif\n");
}

}  // namespace
}  // namespace rip
