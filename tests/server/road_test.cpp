// From a file in a folder to TIFF files.
#include <gtest/gtest.h>

#include <map>

#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;
const std::string kJobs = in_project("tests/jobs/drivers/");

TEST(Road, JobsOfOtherProgramsBecomeFilesThatLibtiffReads) {
  Server server;
  // The two channels are set apart on purpose: this one gives LZW files at 72 dpi, the other one
  // separations in Group 4.
  server.set(Server::kProof,
             "/PageSize [8.27 11.7] /TiffAntiAlias (2x2) /TiffCompress (LZW) /CSSID 3");
  server.set("Page Setups/Plates", "/HWResolution [300 300]");
  for (const char* channel : {"Proof", "Plates"}) {
    server.drop("groff", output_of(kJobs + "from_groff.make"), channel);
    server.drop("cairo", output_of(kJobs + "from_cairo.make"), channel);
    server.drop("enscript", output_of("echo plain text | enscript -q -o -"), channel);
  }
  const std::string said = server.run();
  EXPECT_EQ(server.files("ERROR"), Names()) << said;
  EXPECT_EQ(server.dv.read("LOGFILE"), said);
  for (const char* job : {"groff", "cairo", "enscript"}) {
    for (const std::string& name :
         {"Proof/1. " + std::string(job), "Plates/1. " + std::string(job) + " (K)"}) {
      // With -D tiffinfo also unpacks the image data, so damaged strips show up and not just a bad
      // directory.
      const std::string told =
          output_of("tiffinfo -D '" + server.dv / "Output/" + name + "00.TIF'");
      // The second letter tells the channels apart, r in Proof and l in Plates. A missing file
      // fails here too, for then neither text is found.
      EXPECT_EQ(count_of(told, name[1] == 'r' ? "Resolution: 72, 72" : "Group 4"), 1) << told;
      EXPECT_EQ(count_of(told, "(failed)"), 0) << told;
    }
  }
}

// Many bands, some of them blank, and a screen of its own.
constexpr const char* kPicture = R"(20 30 { pop } setscreen
  0.2 0.5 0.8 0.1 setcmykcolor 30 40 25 0 360 arc fill
  0 0 0 1 setcmykcolor /Helvetica 40 selectfont 3 100 moveto (Ink) show showpage)";

// The pixels of a PNM file are its last bytes, so its header needn't be read. A file that is too
// short gives all it has.
std::vector<uint8_t> last_bytes(const std::string& text, size_t count) {
  return {text.end() - ptrdiff_t(std::min(count, text.size())), text.end()};
}

// As runjob has them: by pixel, and for gray with 255 as paper.
std::vector<uint8_t> pixels_of(const TiffFile& tiff) {
  std::vector<uint8_t> data = tiff.data(), pixels = data;
  const size_t plane = data.size() / 4;
  // Tag 284 is 2 when each ink has a plane of its own, and four planes are taken for granted. With
  // 8 bytes a plane has 2, and byte 3, the second pixel of the second ink, goes to 1 * 4 + 1 = 5.
  // For other files the loop ends at once, before any division by the plane's size.
  for (size_t i = 0; tiff.value(284) == 2 && i < data.size(); ++i)
    pixels[i % plane * 4 + i / plane] = data[i];
  // Only files with one sample a pixel are turned round. Eight-bit ones are when 0 means white, so
  // that paper becomes 255. One-bit ones are when 0 means black, so that a set bit becomes ink.
  const bool inverted = tiff.value(277) == 1 && (tiff.value(258) == 8) == (tiff.value(262) == 0);
  for (uint8_t& byte : pixels) byte = inverted ? uint8_t(~byte) : byte;
  return pixels;
}

std::vector<uint8_t> bits_as_gray(const std::vector<uint8_t>& bits) {
  std::vector<uint8_t> gray(bits.size() * 8);
  // The highest bit is the leftmost pixel, and a set bit is ink, which is 0 in gray. From 0x40 the
  // first pixel comes out as 255 and the second as 0.
  for (size_t i = 0; i < gray.size(); ++i) gray[i] = bits[i / 8] << i % 8 & 0x80 ? 0 : 255;
  return gray;
}

// Each picture is made once by runjob and then by the server in four ways of buffering. All of
// them must agree to the last byte, so a difference in one mode only points to the bands or the
// buffers rather than to the drawing.
TEST(Road, PixelsAreRunjobsInEveryStyleAndMode) {
  const struct {
    int style;
    const char *options, *device, *tiff, *picture;
  } kStyles[] = {
      {1, "mono", "", "", "1.pbm"},
      {2, "gray", "", "", "1.pgm"},
      {3, "rgb", "", "", "1.ppm"},
      {4, "cmyk", "", "", "1.pam"},
      {5, "mono", "<< /ProcessColorModel /DeviceCMYK /Separations true >> setpagedevice ", " (M)",
       "1-Magenta.pgm"},
      {6, "cmyk", "", "", "1.pam"},
  };
  for (const auto& style : kStyles) {
    TestFolder expected;
    const std::string job =
        std::string("<< /DefaultScreenAngles null >> setpagedevice ") + kPicture;
    // Only runjob needs the device settings written into the job. The server gets the plain job
    // and takes its style from the page setup.
    expected.write("job.ps", style.device + job);
    output_of(in_build("bin/runjob --dpi 576 --size 72 144 --out ") + expected.path() +
              " --raster " + style.options + " " + expected / "job.ps");
    for (const char* mode : {"Multiple (Parallel)", "Multiple", "Single (if required)", "Single"}) {
      SCOPED_TRACE(std::string(mode) + ", style " + std::to_string(style.style));
      Server server;
      server.set(Server::kProof, "/HWResolution [576 576] /CSSID " + std::to_string(style.style));
      // Keeps the server to the screen that the job sets itself. With overrides the dots would
      // differ from runjob's.
      server.set("Devices/DevCSS/TIFF",
                 "/AccurateScreens false /OverrideScreenAngles false /OverrideDotShape false "
                 "/OverrideFrequency false");
      server.set("ConfigureRIP", "/BandSize 64 /PageBuffering (" + std::string(mode) + ")");
      server.drop("job", job);
      const std::string said = server.run();
      auto pixels = pixels_of(TiffFile(server.dv / "Output/Proof/1. job" + style.tiff + "00.TIF"));
      // Only the separation has a suffix in its name. Its TIFF has a bit a pixel while runjob's
      // picture has a byte, so it is widened first.
      if (*style.tiff) pixels = bits_as_gray(pixels);
      // At 576 dpi the page of 72 by 144 points is 576 by 1152 pixels, at least 82944 bytes.
      // Without this check an empty file would equal the last zero bytes of anything.
      ASSERT_GE(pixels.size(), 576u * 1152 / 8) << said;
      EXPECT_TRUE(pixels ==
                  last_bytes(expected.read(std::string("job-") + style.picture), pixels.size()));
      // No page buffer may be left once the pages are out.
      EXPECT_EQ(server.files("PageBuffers"), (Names{"CNTL", "CNTL.LOG"}));
    }
  }
}

std::string pages_out(const std::string& said) {
  std::string pages = lines_after(said, "\tJob output for \"");
  // Cuts each entry from the quote behind the page's name up to the next semicolon, or to the end
  // for the last one. What is left reads "1. a; 2. a". A name with a quote or a semicolon in it
  // would be cut wrongly.
  for (size_t at; (at = pages.find('"')) != pages.npos;) pages.erase(at, pages.find(';', at) - at);
  return pages;
}

TEST(Road, FilesOfOneMomentRunAsTheyAreNumbered) {
  Server server;
  // The time lies ahead so that it counts as given. A time in the past gives way to the moment of
  // copying, as a test below shows.
  const auto moment = fs::file_time_type::clock::now() + std::chrono::hours(1);
  const std::vector<std::string> names = {"b10", "b9", "b100", "first", "b1"};
  for (const std::string& name : names) {
    server.drop(name, "showpage");
    // A tenth of a millisecond is enough to go before all the others. Among files of exactly the
    // same time the number in the name decides, so b9 comes before b10.
    fs::last_write_time(server.dv / ("Spool/Proof/" + name),
                        name == "first" ? moment - std::chrono::microseconds(100) : moment);
  }
  EXPECT_EQ(pages_out(server.run()), "1. first; 1. b1; 1. b9; 1. b10; 1. b100");
}

// As a shell lists them, in two languages. Somebody who wants the last sheet on top sends it first.
TEST(Road, WhatOneMoveBringsInRunsAsItIsNumbered) {
  // The times say in which order the files came, and numbers change it only where a shell's
  // sorting has put p10 before p2. A list that comes in falling order, such as p11, p10, p9, is
  // left as it is. The sheets of f and of b are put in order apart from each other.
  for (const auto& [came, wanted] :
       {std::pair(Names{"p1.ps", "p10.ps", "a", "p2.ps"}, "1. p1.ps; 1. p2.ps; 1. a; 1. p10.ps"),
        {{"p10.ps", "p1.ps", "p2.ps"}, "1. p1.ps; 1. p2.ps; 1. p10.ps"},
        {{"12-p1", "12-p10", "12-p2", "13-p1"}, "1. 12-p1; 1. 12-p2; 1. 12-p10; 1. 13-p1"},
        {{"p1-new", "p10-a", "p2-b"}, "1. p1-new; 1. p2-b; 1. p10-a"},
        {{"1a", "10b", "2c"}, "1. 1a; 1. 10b; 1. 2c"},
        {{"p1-f", "p10-f", "p2-f", "p1-b", "p10-b", "p2-b"},
         "1. p1-f; 1. p2-f; 1. p10-f; 1. p1-b; 1. p2-b; 1. p10-b"},
        {{"p11", "p10", "p9"}, "1. p11; 1. p10; 1. p9"},
        {{"p10", "p9"}, "1. p10; 1. p9"}}) {
    Server server;
    auto moment = fs::file_time_type::clock::now() + std::chrono::hours(1);
    for (const std::string& name : came) {
      server.drop(name, "showpage");
      fs::last_write_time(server.dv / ("Spool/Proof/" + name), moment);
      moment += std::chrono::milliseconds(20);
    }
    EXPECT_EQ(pages_out(server.run()), wanted);
  }
}

TEST(Road, CopiesThatKeepTheirTimeRunAsTheyWereCopied) {
  Server server;
  const auto now = fs::file_time_type::clock::now();
  // The files' own times would give plan 3, plan 1, plan 2, and their numbers yet another order.
  // Only the order of copying gives the result below.
  for (const auto& [name, days] : {std::pair("plan 2", 1), {"plan 3", 3}, {"plan 1", 2}}) {
    server.drop(name, "showpage");
    fs::last_write_time(server.dv / (std::string("Spool/Proof/") + name),
                        now - std::chrono::hours(24 * days));
    platform::sleep_milliseconds(20);  // more than a tick of the file system's clock
  }
  EXPECT_EQ(pages_out(server.run()), "1. plan 2; 1. plan 3; 1. plan 1");
}

// A letter's sheets lie in a folder for each tray. Some come between the looks at two folders, of
// which one takes long.
TEST(Road, FilesOfAllFoldersRunInTheOrderInWhichTheyCame) {
  Server server;
  server.set("Inputs", "/SizeWait 2 /Exclude true /Prefixes (.)");
  // These names begin with the excluded prefix, so none of them is a job, but each look at this
  // folder has 5000 entries to go through.
  for (int i = 0; i < 5000; ++i) server.dv.write("Spool/Plates/." + std::to_string(i), "");
  server.start();
  server.wait_for("filename exclusion", 2);
  std::string came;
  // Counts from 249 down to 0, so sorting by name or number can't give the right order by chance.
  // Odd sheets go to one folder and even ones to the other.
  for (int i = 250; i--;) {
    const std::string name = std::to_string(i);
    server.drop(name, "%!\n(sheet " + name + ") = showpage", i % 2 ? "Proof" : "Plates");
    came += (came.empty() ? "" : "; ") + name;
    platform::sleep_milliseconds(12);  // more than a tick of the file system's clock
  }
  server.wait_for("\nsheet ", 250);
  server.stop();
  EXPECT_EQ(lines_after(server.said(), "sheet "), came);
}

TEST(Road, AFolderThatIsHaltedHoldsUpNoOther) {
  Server server;
  server.set("Inputs", "/SizeWait 3");
  std::string inputs = server.dv.read("Config/Factory Settings/Inputs");
  // Gives the first channel a folder of its own for failed files, so that spoiling it leaves the
  // other channel alone. Both names have the same length.
  inputs.replace(inputs.find("(ERROR)"), 7, "(Share)");  // that of the first
  server.dv.write("Config/Factory Settings/Inputs", inputs);
  server.drop("bad", "%!\n(bad runs) = flush { (%os%go) status { nonsense } if } loop");
  server.start();
  server.wait_for("bad runs");
  fs::remove(server.dv / "Share");
  // A file now has the folder's name, so the folder can't be made again and the failed job has
  // nowhere to go.
  server.dv.write("Share", "");
  server.drop("found, but not ready", "%!\nshowpage");
  // Long enough for the new file to be noticed while it still waits to be taken. A halt must cope
  // with a file in that state.
  platform::sleep_milliseconds(1500);
  server.dv.write("go", "");
  server.wait_for("halted");
  // This goes to the second channel after the first has halted, and it has to run all the same.
  server.drop("other", "%!\n(other runs) =", "Plates");
  server.wait_for("other runs");
}

TEST(Road, JobsOrderTheirPages) {
  Server server;
  auto job = [](const std::string& keys) {
    return "<<" + keys + ">> setpagedevice 3 { showpage } repeat";
  };
  // Copies without /Collate follow each other page by page, and with it whole sets do. Job d sets
  // nothing and shows that no order is handed on from the jobs before it.
  server.drop("a", job("/NumCopies 2"));
  server.drop("b", job("/NumCopies 2 /Collate true"));
  server.drop("c", job("/ReversePageOrder true"));
  server.drop("d", job(""));
  // The number of copies falls to 1 after three pages. Page 4 comes at the end of the first set,
  // and the second set has only the three pages that were asked for twice.
  server.drop("e", job("/NumCopies 2 /Collate true") + "<< /NumCopies 1 >> setpagedevice showpage");
  EXPECT_EQ(
      pages_out(server.run()),
      "1. a; 1. a; 2. a; 2. a; 3. a; 3. a; 1. b; 2. b; 3. b; 1. b; 2. b; 3. b; 3. c; 2. c; 1. c; "
      "1. d; 2. d; 3. d; 1. e; 2. e; 3. e; 4. e; 1. e; 2. e; 3. e");
}

TEST(Road, PagesKeepTheirNumbersWhicheverGoOut) {
  Server server;
  // Pages 2 and 4 are blank. Where blank pages are left out, the third page must still be called
  // 3.
  const std::string job =
      "%!\n0 0 9 9 rectfill showpage showpage 1 1 9 9 rectfill showpage showpage";
  server.drop("all", job);
  server.drop("plates", job, "Plates");  // blank ones are left out
  // The first line of three characters is dropped, because the page range has to stand before the
  // rest of the job.
  server.drop("again", "<< /PageRange [3] >> setpagedevice " + job.substr(3));
  EXPECT_EQ(pages_out(server.run()),
            "1. all; 2. all; 3. all; 4. all; 1. plates (K); 3. plates (K); 3. again");
}

TEST(Road, WhatTheRipRunsIsNotTheJobs) {
  Server server;
  const std::string own_words = output_of("cat " + in_project("tests/jobs/interp/own_words.ps"));
  for (const char* channel : {"Proof", "Plates"}) server.drop(channel, own_words, channel);
  // The same words, for good.
  server.drop("lasting", "serverdict begin 0 exitserver " +
                             own_words.substr(0, own_words.find("/scenes")) +
                             "systemdict { //redefine exec } bind forall");
  server.drop("picture", output_of("pgmramp -lr 9 9 | pamtogif -quiet"));
  // A map is walked in the order of its keys, so these are dropped as escp, hpgl, pcl. With the
  // picture they make the four equal entries expected below.
  const std::map<std::string, std::string> printer_files = {
      {"hpgl", "IN;SP1;PU100,100;PD900,900;PU;"}, {"pcl", "\033EText\f"}, {"escp", "\033@Text\f"}};
  for (const auto& [name, file] : printer_files) server.drop(name, file);
  for (const char* channel : {"Proof", "Plates"})
    server.drop("next", "0 0 9 9 rectfill showpage", channel);
  const std::string said = server.run();
  const std::string jobs = "handleerror was called; ";  // which is there for that
  // What the server looks up is still its own.
  const std::string setup = "serverdict was called; statusdict was called; ";
  const std::string format = setup + "runformat was called; ";
  const std::string next = setup + "rectfill was called; showpage was called";
  // The first two entries are from the jobs that bring the words along. The last two are the same
  // small job on both channels, which calls the lasting words itself.
  EXPECT_EQ(lines_after(said, "The job's "),
            jobs + jobs + format + format + format + format + next + "; " + next)
      << said;
  EXPECT_EQ(server.files("Output", "picture00.TIF").size(), 1u) << said;
  for (const auto& [name, file] : printer_files)
    EXPECT_EQ(server.files("Output", name + "00.TIF").size(), 1u) << said;
}

// As an EPS file is put under each page, whose own showpage has to do nothing.
TEST(Road, ALetterheadLiesUnderPagesOfEveryLanguage) {
  const std::vector<std::pair<std::string, std::string>> kFiles = {
      {"ps", "%!\n0 0 9 9 rectfill showpage"},
      {"hpgl", "IN;SP1;PU100,100;PD900,900;PU;"},
      {"pcl", "\033EText\f"},
      {"escp", "\033@Text\f"}};
  Server server;
  server.set(Server::kProof, "/Feature true /FeatureFile (Head)");
  // The letterhead's showpage is emptied inside a save, and the restore gives the page its own one
  // back. Without that the sheet would go out before the page is drawn on it, and each file would
  // give two pages.
  server.dv.write("Page Features/Head",
                  "<< /BeginPage { pop save userdict /showpage { } put"
                  " (0 0 9 9 rectfill showpage) cvx exec restore } >> setpagedevice");
  for (const auto& [name, file] : kFiles) server.drop(name, file);
  EXPECT_EQ(pages_out(server.run()), "1. ps; 1. hpgl; 1. pcl; 1. escp");
}

TEST(Road, AFailedJobGoesToErrorAndTheNextPrints) {
  Server server;
  server.drop("quits", "%!\nshowpage quit");
  server.drop("half", "%!\nshowpage nonsense showpage");
  server.drop("paper.pdf", "%PDF-1.4\n");
  // The length is given because the text has zero bytes in it, at which a plain string would end.
  server.drop("scan.tif", std::string("II*\0\x08\0\0\0", 8));
  server.drop("wrapped", "\033%-12345X@PJL ENTER LANGUAGE=PCLXL\n) HP-PCL XL;2;0\n");
  // The job sets itself a limit of one second, empties the handler for the timeout and catches all
  // errors. The server has to end it all the same.
  server.drop("endless",
              "%!\n1 statusdict /setjobtimeout get exec errordict /timeout { } put { { { } loop } "
              "stopped } loop");
  // These characters mean something in PostScript strings and in formats, so the name must come
  // through unchanged. The page has no showpage and still prints.
  server.drop("a name (with) % and \\", "%!\n0 0 9 9 rectfill");
  const std::string said = server.run();
  EXPECT_EQ(pages_out(said), "1. quits; 1. half; 1. a name (with) % and \\") << said;
  Names failed = server.files("ERROR");
  // Failed jobs are in ERROR, and files of a format that nobody knows stay in Spool. The list is
  // made of both and sorted, as it doesn't matter here which is where.
  for (const std::string& left : server.files("Spool")) failed.push_back(left);
  std::ranges::sort(failed);
  EXPECT_EQ(failed, (Names{"endless", "half", "paper.pdf", "scan.tif", "wrapped"}));
  for (const char* line : {"PDF files can't be", "TIFF files can't be", "Error: timeout"}) {
    EXPECT_EQ(count_of(said, line), 1) << said;
  }
}

TEST(Road, AJobThatFailsBetweenThePartsOfAPageLeavesNoFile) {
  Server server;
  server.set(
      "ConfigureRIP",
      "/LimitMemory true /DVMemory 10000 /MinMemoryForSys 1000 /PrinterBuffer 512 /BandSize 128");
  // With so little memory the page goes to disk in parts while it is drawn. The job paints until
  // the first part is there and then fails, so the failure surely falls between two parts.
  server.drop("job",
              "%!\n{ rand 70 mod rand 140 mod 2 0 360 arc fill "
              "(%pagefiles%00000001.RIP) status { nonsense } if } loop");
  EXPECT_EQ(count_of(server.run(), "OffendingCommand: nonsense"), 1) << server.said();
  // A half-made page buffer must not stay behind, or it could be taken for a page.
  EXPECT_EQ(server.files("PageBuffers", ".PGB"), Names());
}

TEST(Road, PicturesAreOnePageOfTheirSize) {
  Server server;
  server.set(Server::kProof, "/LanguageLevel 2");
  TestFolder folder;
  output_of("cd " + folder.path() +
            " && pgmramp -ellipse 40 21 >ramp && pnmtojpeg -quality=100 ramp >jpeg &&"
            " pamthreshold -simple ramp >lines");
  server.drop("plain", output_of("pamtogif -quiet " + folder / "ramp"));
  server.drop("laced", output_of("pamtogif -quiet -interlace " + folder / "ramp"));
  server.drop("jpeg", folder.read("jpeg"));
  server.drop("lines", output_of("pamtogif -quiet " + folder / "lines"));
  const std::string section = "%!PS-Adobe-3.0 EPSF-3.0\n(section) = 0 0 9 9 rectfill\n";
  // The binary header of an EPS file with a preview. The section begins at byte 0x22, which is 34:
  // 12 bytes of header and 22 of filling. Its length is written over the question mark, and at 53
  // bytes it fits into that one byte.
  std::string header("\xC5\xD0\xD3\xC6\x22\0\0\0?\0\0\0", 12);
  header[8] = char(section.size());
  // The braces on both sides would be syntax errors, so the job runs only if exactly the section
  // is read.
  server.drop("eps", header + std::string(22, '}') + section + "}}} a preview");
  const std::string said = server.run();
  EXPECT_EQ(pages_out(said), "1. plain; 1. laced; 1. jpeg; 1. lines; 1. eps") << said;
  EXPECT_EQ(server.files("ERROR"), Names()) << said;
  const std::vector<uint8_t> ramp = last_bytes(folder.read("ramp"), 40 * 21);
  for (const std::string name : {"plain", "laced", "jpeg"}) {
    const auto pixels = pixels_of(TiffFile(server.dv / "Output/Proof/1. " + name + "00.TIF"));
    ASSERT_EQ(pixels.size(), ramp.size()) << name;
    // JPEG doesn't give back every value exactly, so a difference of 2 is allowed. The sizes must
    // be equal, one pixel for each of the picture's.
    EXPECT_TRUE(std::ranges::equal(pixels, ramp, [](int a, int b) { return std::abs(a - b) <= 2; }))
        << name;
  }
}

TEST(Road, NothingOfAJobReachesTheNext) {
  Server server;
  // Prints as one line what an earlier job could have changed. The first entry is true if /left is
  // known, so it shows definitions that have stayed.
  const std::string tell =
      "(state ) print [ /left where dup { exch pop } if /MinLineWidth currentsystemparam "
      "currentpagedevice /PageSize get 0 get languagelevel rand currenthalftonephase "
      "(%jobicc%) currentdevparams /JobLocal get ] == showpage";
  server.drop("before", tell);
  server.drop("messy",
              "/left 1 def << /PageSize [9 9] /OutputDeviceParameters << /TiffSuffix (X) >> >> "
              "setpagedevice "
              "(%pagebuffer%) << /OutputRedirect true >> setdevparams "
              "(%pagefiles%) << /OutputState (Off) >> setdevparams "
              "(%jobicc%) << /JobLocal false >> setdevparams "
              "3 3 sethalftonephase nulldevice 5 { save } repeat "
              "<< /MinLineWidth 5 /SystemParamsPassword (x) /LanguageLevel 1 >> setsystemparams");
  server.drop("after", tell);
  server.drop("download", "serverdict begin 0 exitserver /left 1 def showpage");
  server.drop("last", tell);
  const std::string said = server.run();
  const std::string state = lines_after(said, "state [false ");
  // The line before the messy job and the one after it must be the same, down to the next random
  // number.
  EXPECT_EQ(state.substr(0, state.find(';')), state.substr(state.find(';') + 2)) << said;
  // Only the last job sees /left, because the one before it has defined it outside its save. That
  // is the one allowed way to leave something behind.
  EXPECT_EQ(count_of(said, "state [true"), 1);
  EXPECT_EQ(server.files("Output"),
            (Names{"1. after00.TIF", "1. before00.TIF", "1. download00.TIF", "1. last00.TIF"}));
}

// Lasting definitions would be gone with the server that has to begin again for want of memory.
TEST(Road, JobsLeaveNoMemoryBehind) {
  Server server;
  server.drop("a", "serverdict begin 0 exitserver /lasting 1 def");
  for (const char* job : {"b", "c", "d"}) {
    // vmstatus gives the level, the memory in use and the maximum, and the words after it leave
    // just the memory in use.
    server.drop(job, "%!\n(used ) print vmstatus pop exch pop = 0 0 9 9 rectfill showpage");
  }
  const std::string used = lines_after(server.run(), "used ");
  const std::string first = used.substr(0, used.find(';'));
  EXPECT_EQ(used, first + "; " + first + "; " + first);
}

// Only a restore would give it back, and many programs write none around their pages.
TEST(Road, PagesCostAJobNoMemory) {
  Server server;
  // Runs four pages and takes the memory in use, twice. The first round pays for whatever is
  // needed once, so the difference between the two must be exactly 0.
  const std::string pages =
      "/pages { 4 { 0 0 9 9 rectfill showpage } repeat vmstatus pop exch pop } def pages pages ";
  for (const char* channel : {"Proof", "Plates"}) {
    server.drop(channel, "%!\n" + pages + "exch sub (grown ) print =", channel);
  }
  EXPECT_EQ(lines_after(server.run(), "grown "), "0; 0") << server.said();
}

// They get their page setup when they first need it. Marks that are made inside a save stay.
TEST(Road, JobsThatLastCostWhatTheyDefine) {
  const std::string tell = "%!\n(used ) print vmstatus pop exch pop =";
  const std::string paint = "save 0 0 9 9 rectfill restore showpage\n";
  Server server;
  server.drop("first", "serverdict begin 0 exitserver statusdict /jobname get =");
  server.drop("a", tell);
  // A hundred jobs that last and define nothing. What they cost together is the difference between
  // jobs a and c.
  for (int i = 100; i < 200; ++i) {
    server.drop("b" + std::to_string(i), "serverdict begin 0 exitserver");
  }
  server.drop("c", tell);
  server.drop("defines", "true 0 startjob pop /kept 60000 string def");
  server.drop("e", tell);
  server.drop("paints", "true 0 startjob pop " + paint + paint);
  server.drop("plain", paint);
  const std::string said = server.run(), used = lines_after(said, "used ");
  int before = 0, empty = 0, defined = 0;
  // The three numbers come from a, c and e in that order. Without this check a missing one would
  // stay 0 and could pass the comparisons.
  ASSERT_EQ(std::sscanf(used.c_str(), "%d; %d; %d", &before, &empty, &defined), 3) << said;
  // Leaves each of the hundred jobs at most 300 bytes.
  EXPECT_LE(empty - before, 100 * 300);
  EXPECT_NEAR(defined - empty, 60000, 10000);  // the first also has a dictionary saved
  EXPECT_EQ(count_of(said, "\nfirst\n"), 1) << said;
  const std::string pages = server.dv / "Output/Proof/";
  const std::vector<uint8_t> plain = TiffFile(pages + "1. plain00.TIF").data();
  for (const char* page : {"1. paints00.TIF", "2. paints00.TIF"}) {
    // The marks are made inside a save and shown after its restore. If the restore took them
    // along, or if the page setup came too late, these pages would differ from the plain one.
    EXPECT_TRUE(TiffFile(pages + page).data() == plain) << page << "\n" << said;
  }
  EXPECT_EQ(count_of(said, "%%[ Error"), 0) << said;
}

// Each job is followed by one that needs a font and a page, so harm done to the server shows at
// once. The table says only whether the job itself counts as failed.
TEST(Road, AJobIsJudgedByItselfAndLeavesTheServerWhole) {
  const struct {
    const char* text;
    bool fails;
  } kJobs[] = {
      {"serverdict begin 0 exitserver /downloaded 1 def", false},
      {"false 0 startjob pop", false},
      {"/userdict 1 def /get 2 def 1 dict begin /closefile { nonsense } def", false},
      {"(%os%) << /Searchable false >> setdevparams", false},
      {"<< /SystemParamsPassword (x) >> setsystemparams nonsense", true},
      {"(%config%) (r) file read", true},
      {"<< /EndPage { nonsense } >> setpagedevice showpage", true},
      {"<< /EndPage { pop } >> setpagedevice 0 0 9 9 rectfill copypage", true},
      {"serverdict begin 0 exitserver (%config%) (r) file read", true},
      {"(%stdin%) devmount pop quit", true},
      {"{ nosuchname } stopped clear quit", false},
      {"true 0 startjob pop << /MaxGsaves 1 /MaxInterpreterLevel 1 >> setsystemparams", false},
      {"<< /if { pop pop } /exec { pop } /stopped { pop } >> shadowop nonsense", true},
      {"/TsnConfigProvider /ProcSet findresource { exch pop dup type /arraytype eq "
       "{ { dup type /stringtype eq { 0 88 put } { pop } ifelse } forall } { pop } ifelse } forall",
       true},
      {"true 0 startjob pop statusdict { pop statusdict exch { {} loop } put } forall", false},
      {"true 0 startjob pop statusdict { pop statusdict exch undef } forall", false},
      {"(%config%) << /Enable false >> setdevparams", true},
      {"(%monitor%) << /Mounted false >> setdevparams", true},
      {"(%os%) << /Prefix (elsewhere/) >> setdevparams", true},
      {"statusdict begin (%pagefiles%) devdismount", true},
      {"statusdict begin (%fs%) devdismount", true},
      {"statusdict begin (%keptcrd%) devdismount", true},
      {"errordict /undefinedfilename { pop pop } put (on no device) run", false},
  };
  Server server;
  Names failing;
  // Names the jobs a, b, c and so on. As the letters rise, the list of failing jobs is already in
  // the order of a sorted folder. More than 26 rows would run past z.
  char letter = 'a';
  for (const auto& job : kJobs) {
    const std::string name(1, letter++);
    server.drop(name, std::string("%!\n") + job.text);
    server.drop("after " + name, "%!\n/Times-Roman findfont pop showpage");
    if (job.fails) failing.push_back(name);
  }
  const std::string said = server.run();
  EXPECT_EQ(server.files("ERROR"), failing) << said;
  // One file for each row, and those are the pages of the jobs between. None of the jobs in the
  // table may print anything.
  EXPECT_EQ(server.files("Output").size(), std::size(kJobs)) << said;
}

TEST(Road, AFolderForFinishedFilesIsMadeAnewWhenItIsGone) {
  Server server;
  server.drop("job", "%!\n(running) = flush { (%os%go) status { nonsense } if } loop");
  server.start();
  server.wait_for("running");
  // The job is still running, so the folder is empty and can be removed. The server has made it at
  // its start and must now make it again to put the file there.
  fs::remove(server.dv / "ERROR");
  server.dv.write("go", "");
  server.wait_until([&] { return server.files("ERROR") == Names{"job"}; });
}

TEST(Road, ALinkThatLeadsNowhereHidesNoFile) {
  Server server;
  // The link points at itself, so asking for its state gives an error. That error must not end the
  // look at the folder before the job is found.
  fs::create_symlink("circle", server.dv / "Spool/Proof/circle");
  server.drop("job", "showpage");
  server.start();
  server.wait_for("finished on");
}

TEST(Road, AFileIsNotTakenWhileItIsWritten) {
  Server server;
  std::ofstream slow(server.dv / "Spool/Proof/slow");
  // What is on disk now is already a whole job of one page. If the file were taken at this point,
  // its second page would be lost.
  slow << "showpage" << std::flush;
  // The second file comes later and is finished, so it goes first. The open one must not hold it
  // up.
  server.drop("quick", "showpage");
  server.start();
  server.wait_for("finished on");
  slow << " showpage";
  slow.close();
  server.wait_for_all();
  server.stop();  // what the device says comes a little behind its pages
  EXPECT_EQ(pages_out(server.said()), "1. quick; 1. slow; 2. slow");
}

TEST(Road, HeldPagesMakeWayOnAFullDisk) {
  Server server;
  server.dv.write("PageBuffers/CNTL", "");
  // Asks for so much free space that the disk counts as full from the start. The three pages still
  // have to go out, with one warning and not one for each page.
  server.set("ConfigureRIP", "/DiskFree 2000000000");
  server.drop("job", "3 { showpage } repeat");
  const std::string said = server.run();
  EXPECT_EQ(pages_out(said), "1. job; 2. job; 3. job");
  EXPECT_EQ(count_of(said, "Free disk space gone below"), 1);
}

TEST(Road, PagesGoWhereTheConfigurationSaysAndPreviewsToError) {
  Server server;
  const TestFolder elsewhere;
  // The folder's name has a blank in it. The closing bracket in the path belongs to the PostScript
  // string around it.
  server.set("ConfigureRIP", "/PGBPrefix (" + elsewhere / "a b)");
  server.set("Page Setups/Plates", "/PageBufferType (Preview) /CSSID 1 /HWResolution [72 72]");
  server.drop("preview", "%!\n0 0 9 9 rectfill showpage", "Plates");
  // Output is switched off before the page is made, so the page is still held while the job looks.
  // It prints the index and then the names it finds, which together give the line expected below.
  server.drop("job",
              "(%pagefiles%) << /OutputState (Off) >> setdevparams showpage "
              "(%pagefiles%) << /Index (00000000.PGB) >> setdevparams (told ) print "
              "(%pagefiles%) currentdevparams /Index get =print (%pagefiles%*) { = } 99 string "
              "filenameforall");
  server.start();
  server.wait_for("finished on");
  server.wait_for_all();
  EXPECT_EQ(server.stop(), 0);
  EXPECT_EQ(lines_after(server.said(), "told "), "0%pagefiles%00000000.PGB") << server.said();
  EXPECT_EQ(server.files("Output"), Names{"1. job00.TIF"});
  // A preview needs windows to be shown in. Without them the job fails and its file is kept, and
  // the message names the page setup to change.
  EXPECT_EQ(server.files("ERROR"), Names{"preview"});
  EXPECT_EQ(count_of(server.said(),
                     "Preview, and there are no windows here. Give page setup "
                     "\"Plates\""),
            1)
      << server.said();
  EXPECT_EQ(count_of(server.said(), "File \"preview\" failed after 0 pages: "), 1);
  EXPECT_TRUE(fs::exists(elsewhere / "a b/00000000.PGB"));
}

TEST(Road, AnInsertedSheetIsNoFile) {
  for (const char* mode : {"Multiple (Parallel)", "Single (if required)", "Single"}) {
    Server server;
    server.set("ConfigureRIP", "/PageBuffering (" + std::string(mode) + ")");
    // The first page is a sheet to be inserted and has nothing to convert. It still counts, so the
    // real page is number 2 and gives the only file.
    server.drop("a",
                "<< /InsertSheet true >> setpagedevice showpage "
                "<< /InsertSheet false >> setpagedevice showpage");
    const std::string said = server.run();
    EXPECT_EQ(server.files("Output"), Names{"2. a00.TIF"}) << mode << said;
    // Adds the complaints and the files in ERROR, so both must be none.
    EXPECT_EQ(count_of(said, "Cannot convert") + std::ssize(server.files("ERROR")), 0) << said;
  }
}

TEST(Road, RipLeavesPagesBesideItsFiles) {
  TestFolder folder;
  folder.write("two.ps", "%!\n(hello) = showpage 0 0 9 9 rectfill showpage");
  folder.write("bad.ps", "%!\nnonsense");
  // These lines look like the server's own. A job may print them, and they have to reach the
  // reader as they are instead of being taken for news from the server.
  const std::string claims =
      "Setup loaded: \nDisabling failed channel\nStopping SpoolFolder\nPage buffer size: none\n";
  folder.write("liar.ps", "%!\n(" + claims +
                              ") print flush (%stderr) (w) file (too\n) writestring "
                              "0 1 300000 { pop } for showpage");
  auto rip = [&](const std::string& arguments, const std::string& setting = "") {
    // The blank given to in_build ends the value of RIP_BUILD and parts it from the command.
    // Errors are mixed into the output, and the exit status is added as the last line.
    return output_of("cd " + folder.path() + " && " + setting + "RIP_BUILD=" + in_build(" ") +
                     in_project("rip ") + arguments + " 2>&1; echo $?");
  };
  EXPECT_EQ(rip("two.ps --raster mono --dpi 36 --size 144 72"),
            "hello\n./two-1.tif\n./two-2.tif\n0\n");
  // 144 points at 36 dpi are 72 pixels, and tag 256 is the width of the image.
  EXPECT_EQ(TiffFile(folder / "two-2.tif").value(256), 72u);
  EXPECT_EQ(rip("bad.ps"),
            "%%[ Error: undefined; OffendingCommand: nonsense ]%%\nrip: bad.ps gave no page\n1\n");
  folder.write("empty.ps", "");
  EXPECT_EQ(rip("empty.ps"), "rip: empty.ps gave no page\n1\n");
  EXPECT_EQ(
      count_of(rip("two.ps --setup Plates --dpi 72 --out plates"), "plates/two-2-Black.tif\n"), 1);
  EXPECT_EQ(rip("liar.ps --out plates"), claims + "too\nplates/liar-1.tif\n0\n");
  // Status 2 means that nothing could be started, here for want of a page setup and below for want
  // of a temporary folder. A job that ran without giving a page ends with 1.
  EXPECT_EQ(rip("two.ps --setup Nothing"), "rip: there is no page setup Nothing\n2\n");
  EXPECT_TRUE(rip("two.ps", "TMPDIR=/nowhere ").ends_with("\n2\n"));
  // With -A hidden files are listed too, so nothing but the pages may be left in the user's
  // folder.
  EXPECT_EQ(output_of("ls -A " + folder.path()),
            "bad.ps\nempty.ps\nliar.ps\nplates\ntwo-1.tif\ntwo-2.tif\ntwo.ps\n");
}

}  // namespace
}  // namespace rip
