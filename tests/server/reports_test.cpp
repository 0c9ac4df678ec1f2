// What a stranger reads in the log, and where the files of jobs end.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>

#include "framework/text.h"
#include "tests/server/server.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;

// Each row is one job, and its report is found again by file name. Jobs are numbered in the order
// of the drops, so a row's place in the table is also its job number, whichever channel it goes
// to.
TEST(Reports, EachFileHasItsLine) {
  // The job in this row paints from 700 to 799 across and from 900 to 999 up, which lies inside
  // the box declared here.
  const std::string beside = "%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 700 900 900 1000\n";
  const struct {
    const char *name, *channel;
    // What is expected between the file's name and the bracket with channel and job number.
    std::string text, line;
  } kFiles[] = {
      {"two", "Proof", "%!\n2 { 0 0 9 9 rectfill showpage } repeat", "gave 2 pages; it is deleted"},
      {"blank", "Proof", "%!\nshowpage", "gave 1 bare page; it is deleted"},
      {"numbers", "Proof",
       "%!\n<< /EndPage { exch pop 2 ne dup { 0 0 9 9 rectfill } if } >> setpagedevice showpage",
       "gave 1 page; it is deleted"},
      {"defines", "Proof", "%!\n/a 1 def",
       "gave no page: it ended with nothing on it; it is deleted"},
      {"beside", "Plates", beside + "700 900 99 99 rectfill showpage",
       "gave no page: nothing was in the inks that are printed; it is deleted"},
      {"half", "Plates", "%!\n0 0 9 9 rectfill showpage showpage",
       "gave 1 page, without those that had nothing in the inks that are printed; it is deleted"},
      {"bad", "Proof", "%!\nshowpage (a\nb) cvn load",
       "failed after 1 page: undefined in load; it is now ERROR/bad"},
      {"%!odd", "Proof", "\1%-12345X",
       "failed after 0 pages: undefined in ?; it stays at Spool/Proof/%!odd"},
      {"talks", "Proof", "%!\n([1]) print flush 0 0 9 9 rectfill showpage ([2]) print",
       "gave 1 page; it is deleted"},
      {"stops", "Proof", "%!\nstop", "gave no page: it ended with nothing on it; it is deleted"},
      {"list\r", "Proof", "%!\n0 0 9 9 rectfill showpage", "gave 1 page; it is deleted"},
  };
  Server server;
  server.set("Page Setups/Plates", "/HWResolution [72 72]");
  // Nothing can be made under /proc, so this folder fails for certain. The jobs have to run
  // without it, and the complaint may come once for all eleven, not once a job.
  server.set("ConfigureRIP", "/TMPPrefix (/proc/nowhere/)");
  for (const auto& file : kFiles) server.drop(file.name, file.text, file.channel);
  std::string said = server.run();
  // Takes the server's own folder out of the text, together with the slash behind it, so that the
  // table can say "ERROR/bad" whatever the temporary folder is called.
  for (size_t at; (at = said.find(server.dv.path() + "/")) != said.npos;)
    said.erase(at, server.dv.path().size() + 1);
  int job = 0;
  for (const auto& file : kFiles) {
    std::string name = file.name;
    // A carriage return in a file name would break the line in the log, so the report is expected
    // to have an underscore there.
    std::ranges::replace(name, '\r', '_');
    const std::string line = lines_after(said, "File \"" + name + "\" ");
    const std::string origin = std::string(" (") + file.channel + ", job " + std::to_string(++job);
    // Cuts the line at its last comma, since what follows the job number differs from run to run.
    // For the first row "gave 2 pages; it is deleted (Proof, job 1" is left to compare.
    EXPECT_EQ(line.substr(0, line.rfind(", ")), file.line + origin) << said;
  }
  EXPECT_EQ(count_of(said, "Workspace folder \"/proc/nowhere/\" can't be written"), 1) << said;
}

TEST(Reports, AJobThatPrintsWithoutEndLeavesTheDiskToTheOthers) {
  Server server;
  // Prints 400 times 60000 characters, 24 million in all, which is more than twice what the log
  // may grow to below.
  server.drop("loop", "%!\n/s 60000 string def 400 { s print } repeat 0 0 9 9 rectfill showpage");
  server.drop("next", "%!\n(heard) print 0 0 9 9 rectfill showpage");
  const std::string said = server.run();
  EXPECT_LT(said.size(), 11'000'000u);
  EXPECT_EQ(count_of(said, "The rest of what job 1 prints is left out\n"), 1);
  // Past its limit a job loses only its own words: the report on it still comes, and the next job
  // is heard again.
  for (const char* line : {"File \"loop\" gave 1 page", "heard", "File \"next\" gave 1 page"})
    EXPECT_EQ(count_of(said, line), 1) << line;
}

// Of the three files only the first ends with marks on a page that no showpage has followed at
// all. Marks after a job's last showpage, or a job without marks, are no failure.
TEST(Reports, APageThatNobodyHasShownFailsItsJob) {
  Server server;
  server.set(Server::kProof, "/AutoShowpage false");
  server.drop("logo.eps", "%!PS-Adobe-3.0 EPSF-3.0\n0 0 9 9 rectfill");
  server.drop("shown", "%!\n0 0 9 9 rectfill showpage 0 0 5 5 rectfill");
  server.drop("defines", "%!\n/a 1 def");
  const std::string said = server.run();
  const std::string line = lines_after(said, "File \"logo.eps\" ");
  // The path is whole here, as this test doesn't cut the server's folder out. The slash operator
  // binds before the plus, so the path is joined first.
  EXPECT_EQ(
      line.substr(0, line.find(" (Proof")),
      "failed after 0 pages: nobody has shown its page, and \"Auto showpage\" is off; it is now " +
          server.dv / "ERROR/logo.eps");
  EXPECT_EQ(server.files("ERROR"), Names{"logo.eps"}) << said;
}

TEST(Reports, AFileThatGoesBeforeItsTurnIsNotTheOneBeforeIt) {
  Server server;
  server.set("Inputs", "/Scan 3 /SizeWait 0");
  // Runs until the test writes the file "go", which keeps job a busy for as long as the test
  // needs.
  server.drop("a", "(it begins) = flush { (%os%go) status { exit } if } loop showpage");
  server.drop("b", "showpage");
  server.start();
  server.wait_for("it begins");
  // Job a is still in its loop, so b goes while it waits for its turn. Only then is a let go.
  fs::remove(server.dv / "Spool/Proof/b");
  server.dv.write("go", "");
  server.wait_for("finished on");
  server.drop("c", "showpage");
  server.wait_for("File \"c\" gave");
  // If the turn of the missing b were reported with what is known of the job before it, a would be
  // named twice or called failed.
  EXPECT_EQ(count_of(server.said(), "File \"a\" "), 1) << server.said();
  EXPECT_EQ(count_of(server.said(), "failed"), 0) << server.said();
}

TEST(Reports, NoJobsOnlyCopyIsReplaced) {
  Server server;
  server.set("Inputs", "/DelOK false");
  // The third round repeats the text of the second. That makes three different texts for four
  // rounds, and so three files for each name: an equal copy is not kept twice.
  for (const char* text : {"%!\none", "%!\ntwo", "%!\ntwo", "%!\nthree"}) {
    server.drop("bad.ps", text);
    server.drop("good", std::string(text) + " { } pop");
    server.run();
  }
  EXPECT_EQ(server.files("ERROR"),
            (Names{"bad-1.ps", "bad-2.ps", "bad.ps", "good", "good-1", "good-2"}));
  // The newest copy has the plain name and the older ones have moved to a number, which is put
  // before the suffix. "two" is at -2, which leaves -1 to "one".
  EXPECT_EQ(server.dv.read("ERROR/bad.ps"), "%!\nthree");
  EXPECT_EQ(server.dv.read("ERROR/bad-2.ps"), "%!\ntwo");
}

TEST(Reports, FilesThatNobodyTakesAreNamedOnce) {
  Server server;
  server.dv.write("Spool/Proof/empty", "");
  std::filesystem::create_directory(server.dv / "Spool/Proof/pictures");
  server.start();
  server.wait_for("Can't take " + server.dv / "Spool/Proof/empty: it is empty");
  server.wait_for("Can't take " + server.dv / "Spool/Proof/pictures: it is a folder");
  // This job can be found only by another look at the folder. Once it has run, the server has
  // passed the empty file and the subfolder again, and the count must still be two.
  server.drop("job", "showpage");
  server.wait_for("File \"job\" gave");
  EXPECT_EQ(count_of(server.said(), "Can't take"), 2);
}

// Scripts look for what has failed line by line, and take the log for text.
TEST(Reports, TheLogIsTextToItsEnd) {
  Server server;
  // A log as a power cut may leave it: good text, then a block of zero bytes that never got their
  // contents.
  server.dv.write("LOGFILE", "\nbefore the power cut\n" + std::string(5000, '\0'));
  // The first print ends with the first half of a two-byte character and the second print begins
  // with the other half. The lone \xE9, the zero byte and the last \xC3 belong to no character.
  // The name at the end is two such bytes, and running it fails the job.
  server.drop("latin.ps",
              "(\xC3\xA9\xE9t\\000\xC3) print flush (\xA9\n) print flush (\n\xC3) print flush "
              "\xF5\xF1 showpage");
  constexpr int kEmpty = 50;
  for (int i = 0; i < kEmpty; ++i) server.drop("a title " + std::to_string(i) + ".ps", "");
  server.start();
  server.wait_for("it is empty", kEmpty);
  server.wait_for("File \"latin.ps\" failed");
  const std::string log = server.dv.read("LOGFILE");
  EXPECT_TRUE(FwStrIsValidText(log) && log.find('\0') == log.npos) << log;
  EXPECT_EQ(lines_after(log, "before the power cut"), "") << log;
  // Traced: the whole character stays, \xE9 becomes a question mark, t stays, the zero byte
  // becomes a question mark, and the halves from two prints meet as one character before the line
  // end.
  EXPECT_EQ(count_of(log, "\xC3\xA9?t?\xC3\xA9\n"), 1) << "characters in two pieces are whole";
  EXPECT_EQ(count_of(log, "failed after 0 pages: undefined in ??"), 1) << log;
}

TEST(Reports, AStartSaysWhatIsNotServedAndWhy) {
  Server server;
  std::string setup = server.dv.read("Config/Factory Settings/Page Setups/Plates");
  // Without its decimal point the number is an integer, and the setup is refused for the kind of
  // the value though its size is the same. A failed find would make replace throw, so the test
  // can't pass unnoticed with an unchanged file.
  setup.replace(setup.find("2400.0"), 6, "2400");
  server.dv.write("Config/Factory Settings/Page Setups/Plates", setup);
  server.start({"-L/nowhere/log"});
  server.wait_for("uses invalid page setup Plates");
  server.stop();
  EXPECT_EQ(count_of(server.said(), "The value of /HWResolution is missing or of another kind"), 1)
      << server.said();
  EXPECT_EQ(count_of(server.said(), "Can't write to /nowhere/log"), 1);

  std::string inputs = server.dv.read("Config/Inputs");
  // Takes the last entry of the file, which is that of Plates, as the message below shows. The
  // lengths given to replace here and below are those of the text searched for.
  inputs.replace(inputs.rfind("/Enable true"), 12, "/Enable false");
  server.dv.write("Config/Inputs", inputs);
  server.start();
  server.wait_for("Channel Plates is switched off");
  server.stop();

  // A copied entry that has kept its name. It stays in the file for whoever mends it.
  inputs.replace(inputs.find("%ip:Plates%"), 11, "%ip:Proof%");
  server.dv.write("Config/Inputs", inputs);
  server.start();
  server.wait_for("Input channel \"%ip:Proof%\" takes no jobs");
  server.stop();
  // Two entries with one name must both survive a start and a stop, so the server may neither drop
  // nor rename the second.
  EXPECT_EQ(count_of(server.dv.read("Config/Inputs"), "(%ip:Proof%)"), 2);

  std::string preferences = server.dv.read("Config/GeneralPreferences");
  preferences.replace(preferences.find("/StartupQueues 1"), 16, "/StartupQueues 0");
  server.dv.write("Config/GeneralPreferences", preferences);
  server.start();
  server.wait_for("The inputs are stopped: no folder is served.");
}

TEST(Reports, ALogThatIsMovedAwayIsMadeAnew) {
  Server server;
  server.start({"-L" + server.dv / "copy"});
  // Both logs must have their starting lines before they are taken away. Otherwise those lines
  // could land in the new files and spoil the last count.
  server.wait_for("Publishing", 2);
  fs::remove(server.dv / "copy");
  fs::rename(server.dv / "LOGFILE", server.dv / "old");
  server.drop("job", "showpage");
  server.wait_for("finished on");
  for (const char* file : {"LOGFILE", "copy"}) {
    // Each new file has what came after the move and nothing from before it, so neither writing to
    // the old file nor copying it over would pass.
    EXPECT_EQ(count_of(server.dv.read(file), "finished on"), 1) << file;
    EXPECT_EQ(count_of(server.dv.read(file), "Publishing"), 0) << file;
  }
}

}  // namespace
}  // namespace rip
