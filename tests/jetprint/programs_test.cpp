// From a job to a print file, through runjob and through the server.
#include <gtest/gtest.h>

#include <cmath>
#include <regex>
#include <set>

#include "tests/jetprint/pcl_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Sends whole PostScript and PCL jobs through runjob or a running server and judges the outcome by
// reading the print files back with PclReader. JetprintServer prepares the device in set_up(),
// which has to come before the first job is dropped, and finds print files by job name.
// PrintCentre puts a shell script called lp at the head of PATH, and its sheets() turns the
// documents which that script took whole into a line of text such as " 1/2 3". The tests steer the
// script through marker files in its folder, and stop or kill the server to see which pages come
// out again.
TEST(JetprintRunjob, PrintsThePixelsOfThePageAndGoesOnAfterAnError) {
  const TestFolder folder;
  folder.write("large.ps", "<< /PageSize [1210 9] >> setpagedevice showpage");
  folder.write("a.ps", "0.3 setgray 9 9 moveto 60 20 lineto 30 70 lineto fill showpage");
  int status = 0;
  // large.ps goes first and is refused, so the status is 1 although a.ps behind it still prints.
  platform::run_shell(
      "cd " + folder.path() + " && " +
          in_build("bin/runjob --dpi 300 --size 73 72 --device jetprint --set CslOutDest File "
                   "--set CslFitPage false --set PSopCopies 2 large.ps a.ps > said"),
      status);
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(folder.read("said").ends_with("on the selected media.\n")) << folder.read("said");
  const PclReader reader(folder.read("jetprint.RTL"));
  EXPECT_EQ(count_of(reader.without_rows, "JOB NAME=\"a\""), 1);
  EXPECT_EQ(reader.pages.at(0).values.at("&lX"), 2);
  std::string gray;
  for (const std::string& row : reader.pages[0].rows) {
    // A pixel has three bytes in the print file and one in the PGM, so the first of the three is
    // enough to compare.
    for (size_t i = 0; i < row.size(); i += 3) gray += row[i];
  }
  // 73 points at 300 dpi are 304.17 pixels, cut to 304, and 72 points are 300 rows.
  EXPECT_EQ(gray.size(), 304u * 300);
  // Comparing only the end of the file leaves the PGM header out.
  EXPECT_TRUE(folder.read("a-1.pgm").ends_with(gray));
}

class JetprintServer : public testing::Test, public Server {
 protected:
  static constexpr const char* kTriangle = "9 9 moveto 60 20 lineto 30 70 lineto fill showpage ";

  // The first start gives the page setup the keys of its new device.
  void set_up(const std::string& parameters) {
    set(kProof, "/PageBufferType (Pardell Printer) /PageSize [1 1] /HWResolution [300 300]");
    // This run has to lie between the two settings: the second one changes keys that exist only
    // after it.
    run();
    set(std::string("../") + kProof,
        "/CslOutDest (File) /CslFolderName (Output/Printer) /CslFitPage false " + parameters);
  }
  // Each job has a print file of its own.
  void job(const std::string& name, const std::string& text) {
    // The file name goes in as a PostScript string in parentheses, so that a job name with a blank
    // such as "old sets" works too.
    drop(name, "%!\n<< /OutputDeviceParameters << /CslFileName (" + name +
                   ") >> >> setpagedevice " + text);
  }
  std::vector<PclPage> pages(const std::string& name) {
    return PclReader(dv.read("Output/Printer/" + name + ".RTL")).pages;
  }
  // Gives the copy count of each page with a blank behind it. Three copies made by the printer
  // read "3 ", while two sets sent page by page read "1 1 ".
  std::string copies(const std::string& name) {
    std::string counts;
    for (const PclPage& page : pages(name)) counts += std::to_string(page.values.at("&lX")) + " ";
    return counts;
  }
};

TEST_F(JetprintServer, ThePrinterMakesTheCopies) {
  set_up("/ColorCorFile (Warm.Cor) /CslDuplex true");
  job("plain", "1 0 0 0 setcmykcolor 0 0 72 72 rectfill showpage");
  job("old", "/#copies 3 def showpage");
  // NumCopies 4 rules the first page. Once it is null again the second page falls back to #copies,
  // which gives "4 2 ".
  job("new",
      "<< /NumCopies 4 >> setpagedevice showpage << /NumCopies null >> setpagedevice "
      "/#copies 2 def showpage");
  job("sets", "<< /NumCopies 2 /Collate true >> setpagedevice showpage");
  job("old sets", "/#copies 2 def << /Collate true >> setpagedevice showpage");
  job("both", "/#copies 3 def << /NumCopies 2 /Collate true >> setpagedevice showpage");
  const std::string text = run();
  EXPECT_EQ(copies("plain") + copies("old") + copies("new"), "1 3 4 2 ") << text;
  // The printer can repeat a page but not a set, so collated sets are sent as pages of one copy
  // each. For "both" the two pages show that NumCopies 2 goes before #copies 3.
  for (const char* sets : {"sets", "old sets", "both"}) EXPECT_EQ(copies(sets), "1 1 ") << sets;
  // Byte 300 is the first one of pixel 100. Pure cyan is no red with full green and blue; the
  // length is given because the text begins with a zero byte, which would otherwise end it.
  EXPECT_EQ(pages("plain").at(0).rows.at(150).substr(300, 3), std::string("\0\xff\xff", 3));
  EXPECT_TRUE(dv.read("Output/Printer/new.RTL").ends_with("\033%-12345X"));
}

TEST_F(JetprintServer, ThePagesOfAJobGoWhereTheirOwnSettingsSay) {
  set_up("/CslDuplex true");
  const std::string to = "<< /OutputDeviceParameters << /CslFileName ";
  job("a", "showpage " + to + "(b) >> >> setpagedevice showpage showpage " + to +
               "(a) >> >> setpagedevice showpage");
  const std::string text = run();
  // The side follows the place in the job, not in the file. Page 4 is a back, so "a" holds page 1,
  // an empty front and page 4; "b" holds an empty front and pages 2 and 3.
  EXPECT_EQ(pages("a").size(), 3u) << text;
  EXPECT_EQ(pages("b").size(), 3u) << "behind an empty front";
}

// Each would need a thread and a descriptor until the job ends.
TEST_F(JetprintServer, AJobWithAFileForEachLetterKeepsFewOpen) {
  set_up("");
  // "5 -1 roll" fetches the loop number from below the two marks and two keys to make it the file
  // name. The job then stays alive until 0.RTL contains its EOJ line, which shows that the file
  // was finished while the job still ran. After 20000 milliseconds of usertime it gives up and
  // prints the sentence that the test looks for.
  drop("letters",
       "%!\n0 1 19 { << /OutputDeviceParameters << /CslFileName 5 -1 roll 9 string cvs >> >> "
       "setpagedevice showpage } for /patience usertime 20000 add def\n"
       "{ usertime patience gt { (The first is open.) = exit } if\n"
       "(%os%Output/Printer/0.RTL) status { 4 { pop } repeat (%os%Output/Printer/0.RTL) (r) file "
       "dup dup bytesavailable string readstring pop exch closefile\n"
       "(@PJL EOJ) search { pop pop pop exit } { pop } ifelse } if } loop\n");
  const std::string text = run();
  EXPECT_EQ(count_of(text, "The first is open."), 0) << text;
  EXPECT_EQ(files("Output/Printer").size(), 20u);
}

// Smoothing works on finer samples, but resolution and row count have to stay those of the 300 dpi
// page.
TEST_F(JetprintServer, SmoothEdgesAtTheSameSize) {
  set_up("/CslAntiAlias (2x2)");
  job("a", kTriangle);
  const std::string text = run();
  const PclPage page = pages("a").at(0);
  EXPECT_EQ(page.values.at("*tR"), 300) << text;
  EXPECT_EQ(page.values.at("*rS"), 300);
  EXPECT_EQ(page.rows.size(), 300u);
  std::set<char> levels;
  for (const std::string& row : page.rows) levels.insert(row.begin(), row.end());
  // Four samples make one pixel, of which 0 to 4 can be painted: five levels. The slanted sides of
  // the triangle bring out the ones in between.
  EXPECT_EQ(levels.size(), 5u);
}

TEST_F(JetprintServer, EachSeparationIsASheet) {
  set_up("/CSSID 1");
  job("a", "1 0.5 0.2 0.1 setcmykcolor 0 0 72 72 rectfill showpage");
  const std::string text = run();
  EXPECT_EQ(pages("a").size(), 4u) << text;
  // The first sheet is the cyan one, printed in its own colour: full cyan has no red.
  EXPECT_EQ(pages("a").at(0).rows.at(9).substr(0, 3), std::string("\0\xff\xff", 3));
}

TEST_F(JetprintServer, APageWaitsForItsPort) {
  // The parameters stand last in the text of set_up(), so this folder replaces the one given
  // there.
  set_up("/CslFolderName (share/printer)");
  // A plain file where a folder is needed makes the port fail until it is removed.
  dv.write("share", "a file in its place");
  job("a", kTriangle);
  start();
  wait_for("it waits");
  EXPECT_GE(count_of(said(), "Communication fail."), 1) << said();
  fs::remove(dv / "share");
  wait_for("Page \"1. a\" of job");
  stop();
  // Exactly one page: the failed attempts before it must leave nothing behind in the file.
  EXPECT_EQ(PclReader(dv.read("share/printer/a.RTL")).pages.size(), 1u);
}

// A duplex printer behind an `lp` that can be told to fail. What does not come whole is thrown
// away. Sheets are listed as "1/2", with a dot for an empty side; a page tells its number by how
// far it is painted.
class PrintCentre : public JetprintServer {
 protected:
  PrintCentre() : path_(std::getenv("PATH")) {
    make_folders();
    // A document is named after the count of those before it, from 000, padded so that names sort
    // by arrival. "away" fails each call at once, "no Jet" only those whose second argument is
    // Jet. "trouble" is renamed before it acts, so it strikes once: lp keeps the given number of
    // bytes, runs the command and fails. With "full" the document is read to its end, but the last
    // test fails and with it the script, so no mark appears in "whole".
    dv.write("lp/lp",
             "#!/bin/sh\ncd \"$(dirname \"$0\")\"\n[ -e away ] || [ -e \"no $2\" ] && exit 1\n"
             "to=$(ls documents | wc -l | xargs printf %03d)\n"
             "if [ -e trouble ]; then\n"
             "  mv trouble begun; head -c $(head -n 1 begun) >documents/$to\n"
             "  $(tail -n 1 begun); exit 1\n"
             "fi\ncat >documents/$to; [ ! -e full ] && touch whole/$to\n");
    fs::permissions(dv / "lp/lp", fs::perms::all);
    // The path has to be in place before set_up(), which already starts the server, and the
    // destructor puts the old one back for the tests that follow.
    setenv("PATH", (dv / "lp:" + path_).c_str(), 1);
    set_up("/CslOutDest (Output Port) /CslOutPort (Jet) /CslDuplex true /CslAddSep false");
  }
  ~PrintCentre() override { setenv("PATH", path_.c_str(), 1); }

  void make_folders() {
    for (const char* folder : {"lp/documents", "lp/whole"}) fs::create_directories(dv / folder);
  }
  // Paints as many points from the bottom edge as the number says, which is how sheets()
  // recognises the page. Numbers therefore have to stay below 72, the height of the usual page.
  static std::string page(int number, const std::string& before = "") {
    return before + " 0 0 72 " + std::to_string(number) + " rectfill showpage\n";
  }
  // Both ends are included. The name hides the pages() of the base class, which reads print files.
  static std::string pages(int first, int last) {
    std::string text = "%!PS\n";
    for (int number = first; number <= last; ++number) text += page(number);
    return text;
  }
  // After so many bytes of the next document `lp` does that.
  void plan_trouble(int bytes, const std::string& what) {
    dv.write("lp/trouble", std::to_string(bytes) + "\n" + what + "\n");
  }
  // Documents without a mark in "whole" are left out, so a broken attempt does not show. A reset
  // begins a sheet and gives a blank; a page without one is a back and gives a slash.
  std::string sheets() {
    std::string text;
    for (const std::string& name : files("lp/whole")) {
      for (const PclPage& page : PclReader::pages_of_cut(dv.read("lp/documents/" + name))) {
        const auto painted = std::ranges::count_if(
            page.rows, [](const std::string& row) { return row.find('\0') != row.npos; });
        // Page 3 is 3 points high, or 12.5 rows at 300 dpi. 12 rows give 2.88 and 13 give 3.12,
        // and both round to 3.
        const long number = std::lround(double(painted) * 72 / 300);
        text += page.was_reset ? " " : "/";
        text += painted ? std::to_string(number) : ".";
      }
    }
    return text;
  }

 private:
  std::string path_;
};

TEST_F(PrintCentre, EachPageKeepsItsSideOfTheSheet) {
  const auto wish = [](const std::string& keys) {
    return "%!PS\n<< " + keys + " >> setpagedevice\n";
  };
  // In "cover" pages 3 and 4 lie on the large paper and the others on the usual one, so the full
  // job would be 1/2 3/4 5/6 7.
  const std::string other_paper = wish("/PageSize [800 1100]"), usual = wish("/PageSize [72 72]"),
                    cover = page(1) + page(2) + page(3, other_paper) + page(4) + page(5, usual) +
                            page(6) + page(7);
  // A side is settled by the place in the full job, before pages are left out or reversed. Thus 4
  // to 8 backwards are 8 6/7 4/5, and a lone page 2 comes as "./2". An end-of-file byte, other
  // paper or a new set begins a sheet; %%EOF with a new header line does not.
  const std::pair<std::string, std::string> jobs[] = {
      {pages(1, 3) + '\4' + pages(4, 4) + '\4' + pages(5, 6) + '\4', " 1/2 3 4 5/6"},
      {"%!PS\n" + page(7) + page(8, other_paper) + page(9, usual) + page(10), " 7 8 9/10"},
      {wish("/NumCopies 2 /Collate true") + pages(1, 3), " 1/2 3 1/2 3"},
      {wish("/NumCopies 2 /Collate true") + pages(1, 2) + '\4' +
           wish("/NumCopies 3 /Collate true") + pages(3, 4) + "%%EOF\n%!PS-Adobe-3.0\n" +
           pages(5, 6),
       " 1/2 1/2 3/4 5/6 3/4 5/6 3/4 5/6"},
      {wish("/ReversePageOrder true") + pages(4, 8), " 8 6/7 4/5"},
      {wish("/PageRange [ 2 [ 5 6 ] 9 [ 12 99 ] ]") + pages(1, 15), " ./2 5/6 9 ./12 13/14 15"},
      {wish("/PageRange [ [ 2 4 ] 6 ] /ReversePageOrder true") + pages(1, 6), " ./6 3/4 ./2"},
      // What is left out may lie on other paper than what is printed.
      {wish("/PageRange [ 1 [ 3 7 ] ]") + cover, " 1 3/4 5/6 7"},
      {wish("/PageRange [ [ 4 7 ] ] /NumCopies 2 /Collate true") + cover, " ./4 5/6 7 ./4 5/6 7"},
      {wish("/PageRange [ 6 7 ]") + cover, " ./6 7"},
  };
  std::string expected;
  for (const auto& [job, printed] : jobs) {
    // The text grows with each job, so its length gives each one a name of its own.
    drop("job " + std::to_string(expected.size()), job);
    expected += printed;
  }
  const std::string text = run();
  EXPECT_EQ(sheets(), expected) << text;
}

TEST_F(PrintCentre, PagesWaitForTheirPrinterInOrder) {
  dv.write("lp/away", "");
  drop("a", pages(1, 5));
  drop("b", "%!PS\n<< /ReversePageOrder true >> setpagedevice\n" + page(6) + page(7) + page(8));
  start();
  wait_for("it waits, and so do those behind it");
  wait_for("File \"b\" gave");
  drop("c", pages(9, 10));
  // This one goes to another device and must get through while the printer holds up a, b and c.
  drop("d", pages(1, 1), "Plates");
  wait_for("Page \"1. d");
  wait_for("File \"c\" gave");
  // The waiting pages have to outlast a restart and keep their order.
  stop();
  start();
  wait_for("it waits, and so do those behind it");
  fs::remove(dv / "lp/away");
  wait_for_all();
  const std::string text = said();
  stop();
  EXPECT_EQ(sheets(), " 1/2 3/4 5 8 6/7 9/10") << text;
}

// A prep that insists on its page range has the requests of the job passed over.
TEST_F(PrintCentre, EachLetterOfAPostScriptFileBeginsASheet) {
  // Asking for duplex again begins a letter even if nothing changes. Asking for the same paper
  // does not, so page 2 stays behind page 1.
  const std::string both = "<< /Duplex true /Tumble false >> setpagedevice",
                    first = "statusdict begin true setduplexmode end",
                    usual = "<< /PageSize [72 72] >> setpagedevice";
  const auto letters = [&](const std::string& prep) {
    return "%!PS\n" + prep + page(1, both) + page(2, usual) + page(3) + page(4, both) +
           page(5, first) + page(6) + page(7) + page(8, first);
  };
  drop("all", letters(""));
  // With pages 1 and 2 left out, the remaining sheets have to be divided as in the first job.
  drop("rest", letters("<< /PageRange [ [ 3 99 ] ] /Override 2 >> setpagedevice "));
  const std::string text = run();
  EXPECT_EQ(sheets(), " 1/2 3 4 5/6 7 8 3 4 5/6 7 8") << text;
}

// Its letters begin with a reset, with job control or by naming the side; some sheets have no back.
TEST_F(PrintCentre, EachLetterOfAPclFileBeginsASheet) {
  // The height is in decipoints, ten to a point, so a page is as tall as one from the PostScript
  // page() and sheets() can read both.
  const auto page = [](int number) {
    return "\033*p0x-150Y\033*c99a" + std::to_string(number * 10) + "v0P\f";
  };
  // Repeating the duplex command before page 2 changes nothing, hence 1/2. "&a2G" asks for a back:
  // page 6 finds the back of page 5 free, but page 15 follows a finished sheet and gets an empty
  // front. "&a1G" leaves page 7 without a back, and "&l0S" puts 11 and 12 on sheets of their own.
  drop("letters", "\033E\033&l1S" + page(1) + "\033&l1S" + page(2) + page(3) + "\033E\033E" +
                      page(4) + "\033%-12345X@PJL JOB\n\033%-12345X" + page(5) + "\033&a2G" +
                      page(6) + page(7) + "\033&a1G" + page(8) + page(9) + page(10) + "\033&l0S" +
                      page(11) + page(12) + "\033&l1S" + page(13) + page(14) + "\033&a2G" +
                      page(15) + page(16) + page(17));
  const std::string text = run();
  EXPECT_EQ(sheets(), " 1/2 3 4 5/6 7 8/9 10 11 12 13/14 ./15 16/17") << text;
}

TEST_F(PrintCentre, PagesForOtherDevicesDoNotDivideAJob) {
  fs::create_directories(dv / "Output");
  fs::remove_all(dv / "Output/Plates");
  // The file stands where the plates need a folder, so the plate is held until the test removes
  // it.
  dv.write("Output/Plates", "a file in its place");
  drop("plate", pages(1, 1), "Plates");
  start();
  wait_for("it is held");
  fs::remove(dv / "Output/Plates");
  // The loop turns false into true once a file is found in the folder. Page 2 is therefore made
  // only after the plate has gone out between the two pages.
  const std::string until_plate_is_out =
      "{ false (%os%Output/Plates/*) { pop pop true } 99 string filenameforall { exit } if } loop ";
  drop("a", pages(1, 1) + until_plate_is_out + page(2));
  wait_for("Page \"2. a");
  const std::string text = said();
  stop();
  EXPECT_EQ(sheets(), " 1/2") << text;
}

// One that is out of order is tried again and again.
TEST_F(PrintCentre, PagesForOtherPrintersDoNotDivideAJob) {
  const std::string files = "{ pop true } 99 string filenameforall",
                    until = "{ false (%os%lp/documents/",
                    there = "*) " + files + " { exit } if } loop ";
  // The script refuses the port Line as long as this file exists, while Jet goes on working.
  dv.write("lp/no Line", "");
  drop("other", "%!PS\n<< /OutputDeviceParameters << /CslOutPort (Line) >> >> setpagedevice\n" +
                    page(9) + page(10));
  start();
  wait_for("it waits");
  // Page 1 has to reach lp as document 000 before the job itself frees the other printer. Page 2
  // then waits for document 001, so the two documents are open side by side and neither may cut
  // the other.
  drop("a", pages(1, 1) + until + "000" + there + "(%os%lp/no Line) deletefile " + until + "001" +
                there + page(2) + page(3));
  wait_for_all();
  const std::string text = said();
  stop();
  EXPECT_EQ(sheets(), " 1/2 3 9/10") << text;
}

TEST_F(PrintCentre, ADocumentComesOnceTheSpoolerHasTakenItWhole) {
  // lp takes 4500 bytes and fails. That part has no mark, so the sheets have to come once from a
  // second, complete attempt.
  plan_trouble(4500, "false");
  drop("a", pages(1, 8));
  run();
  EXPECT_EQ(sheets(), " 1/2 3/4 5/6 7/8");
  // It refuses others at their end, when their pages are out, and no page comes behind them.
  dv.write("lp/full", "");
  drop("b", pages(1, 3));
  start();
  wait_for("Communication fail.");
  fs::remove(dv / "lp/full");
  while (sheets() != " 1/2 3/4 5/6 7/8 1/2 3") platform::sleep_milliseconds(20);
  dv.write("lp/full", "");
  // This time the server is stopped while its document is refused, and the next run has to deliver
  // it.
  drop("c", pages(4, 5));
  wait_for("Communication fail.", 2);
  stop();
  fs::remove(dv / "lp/full");
  run();
  EXPECT_EQ(sheets(), " 1/2 3/4 5/6 7/8 1/2 3 4/5");
  // The program is killed while `lp` has a part of it, and the file a part of a page.
  const std::string kept = "Devices/Pardell/Documents/Jet";
  // The sleep keeps lp busy with a part of the document, so that the kill falls into the middle of
  // it.
  plan_trouble(4500, "sleep 9");
  drop("d", pages(6, 9));
  start();
  wait_for("File \"d\" gave");
  wait_for("Page \"1. d\"");
  stop(SIGKILL);
  // The command promises 9 bytes of a row and only 3 follow, like a write that was cut off.
  dv.write(kept, dv.read(kept) + "\033*b9W123");
  dv.write("Devices/Pardell/Documents/Line", "");
  const std::string text = run();
  // A page that nobody has noted as out comes once more.
  const std::regex printed(" 1/2 3/4 5/6 7/8 1/2 3 4/5 6( \\.)?/7( \\./7)? 8/9");
  // Besides " 6/7" the pattern takes " 6 ./7", where the back comes alone behind an empty front,
  // and one more "./7" after either. Pages 8 and 9 must come once.
  EXPECT_TRUE(std::regex_match(sheets(), printed)) << sheets() << text;
}

// Which page it hits is left to chance.
TEST_F(PrintCentre, AnInterruptionDoesNotTurnTheSheetsBehindIt) {
  // Odd pages may stand only in front and even ones only behind; a dot may take either place. A
  // page on the wrong side breaks the match.
  const std::regex sound("( ([1357]|\\.)(/[.2468])?)+");
  // Zero stands for no signal: there lp itself fails and the server lives on.
  for (int signal : {0, SIGTERM, SIGKILL}) {
    // Both folders go together, so that numbering starts at 000 again and sheets() sees this round
    // alone.
    for (const char* folder : {"lp/documents", "lp/whole"}) fs::remove_all(dv / folder);
    make_folders();
    plan_trouble(4500, signal ? "sleep 9" : "false");
    drop("a", pages(1, 8));
    if (signal) {
      start();
      wait_for("File \"a\" gave");
      wait_for("Page \"1. a\"");
      stop(signal);
    }
    const std::string text = run(), printed = sheets();
    EXPECT_TRUE(std::regex_match(printed, sound)) << printed << text;
    // A page may come twice after an interruption, but none may be lost.
    for (char page = '1'; page <= '8'; ++page) EXPECT_NE(printed.find(page), printed.npos);
  }
}

}  // namespace
}  // namespace rip
