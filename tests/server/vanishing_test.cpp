// Spool folders on shares that drop out, and come back.
#include <gtest/gtest.h>

#include "tests/server/server.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;

// Takes a spool folder away while the server is at work, and checks that each job still ends once
// and that the other folders go on. In the first two tests a job prints a word and then loops
// until a certain file appears in the data folder. So the test decides what happens between a
// job's beginning and its end: it waits for the word, moves the folder, writes the file and brings
// the folder back. The server's messages and the folders Complete and ERROR tell how it went.
TEST(Vanishing, AJobPrintsOnceWhateverItsFolderDoes) {
  Server server;
  const std::string spool = server.dv / "Spool/Proof", away = server.dv / "away";
  const struct {
    const char* name;
    std::function<void()> go, come_back;
  } kWays[] = {
      {"gone", [&] { fs::rename(spool, away); }, [&] { fs::rename(away, spool); }},
      {"unmounted",
       [&] {
         fs::rename(spool, away);
         // An empty folder stays where the share was, as a mount point does.
         fs::create_directory(spool);
       },
       [&] {
         // Throws if anything has been put into the empty folder meanwhile.
         fs::remove(spool);
         fs::rename(away, spool);
       }},
      {"closed", [&] { fs::permissions(spool, fs::perms::none); },
       [&] { fs::permissions(spool, fs::perms::owner_all); }},
  };
  // Longer than a /Scan, so that the folder is looked for while it is away.
  constexpr int kScan = 1100;
  server.set("Inputs", "/Scan 1 /SizeWait 0 /DelOK false");
  server.start();
  server.wait_for("Publishing");
  Names all;
  for (const auto& way : kWays) {
    for (const bool ends_meanwhile : {false, true}) {
      const std::string name = way.name + std::string(ends_meanwhile ? "-ends" : "-runs");
      SCOPED_TRACE(name);
      server.drop(name, "showpage (begun " + name + ") = flush { (%os%go " + name +
                            ") status { exit } if } loop showpage");
      server.wait_for("begun " + name);
      // This one lies in the folder when it goes, and has to be printed after it has come back.
      server.drop(name + "-waits", "showpage");
      way.go();
      platform::sleep_milliseconds(kScan);
      if (!ends_meanwhile) way.come_back();
      server.dv.write("go " + name, "");
      server.wait_for("File \"" + name + "\" gave");
      if (ends_meanwhile) way.come_back();
      server.wait_for("File \"" + name + "-waits\" ");
      server.wait_until([&] { return server.files("Spool").empty(); });
      all.insert(all.end(), {name, name + "-waits"});
    }
  }
  std::ranges::sort(all);
  EXPECT_EQ(server.files("Complete"), all) << server.said();
  for (const std::string& name : all) {
    // The closing quote and the space keep "gone-runs" from counting "gone-runs-waits" too.
    EXPECT_EQ(count_of(server.said(), "File \"" + name + "\" "), 1) << server.said();
  }
  EXPECT_EQ(count_of(server.said(), "Error: "), 0) << server.said();
}

TEST(Vanishing, TheNextStartDoesNotPrintAgainWhatHasEndedMeanwhile) {
  Server server;
  const std::string spool = server.dv / "Spool/Proof", away = server.dv / "away",
                    record = server.dv / "Config/EndedJobs";
  server.set("Inputs", "/Scan 1 /SizeWait 0 /DelOK false /Create false");
  fs::create_directories(server.dv / "Complete");
  fs::create_directories(server.dv / "ERROR");
  for (const char* text : {"showpage", "showpage undefined"}) {
    for (const int signal : {SIGTERM, SIGKILL}) {
      // On Linux SIGTERM gives a "15" and a line break: quotes and breaks are hard on a record
      // that is kept in lines.
      const std::string name = "a \"" + std::to_string(signal) + "\"\n";
      server.start();
      server.wait_for("Publishing");
      server.drop(name,
                  "%!\n(begun) = flush { (%os%go) status { exit } if } loop " + std::string(text));
      server.wait_for("begun");
      fs::rename(spool, away);
      fs::create_directory(record + ".NEW");  // at first it can't be written
      server.dv.write("go", "");
      server.wait_for("File \"");
      fs::remove(record + ".NEW");
      // The record must be on the disk before the stop, as SIGKILL leaves no time to write it.
      server.wait_until([&] { return server.dv.read("Config/EndedJobs").size() > 1; });
      server.stop(signal);
      server.dv.write("Config/EndedJobs", "1 damaged\n" + server.dv.read("Config/EndedJobs"));
      // Were the job read again, it would say "begun" and loop without end, since go is missing
      // now.
      fs::remove(server.dv / "go");
      server.start();
      server.wait_for("cannot find spool folder");
      fs::rename(away, spool);
      server.wait_until([&] { return server.files("Spool").empty(); });
      server.drop(name, "%!\n(new) =");  // another file of this name
      server.wait_for("File \"");
      EXPECT_EQ(count_of(server.said(), "begun"), 0) << server.said();
      EXPECT_EQ(server.stop(), 0);
    }
  }
  EXPECT_EQ(server.files("Complete").size(), 4) << server.said();  // those named alike are two
  EXPECT_EQ(server.files("ERROR").size(), 2);
}

// As when a share's server starts anew at night.
TEST(Vanishing, WithNobodyAtTheWindowsTheOtherFoldersGoOn) {
  Server server;
  const std::string spool = server.dv / "Spool/Plates", away = server.dv / "away";
  server.set("Inputs", "/Scan 1 /SizeWait 0");
  server.use_riphost();
  server.start();
  server.wait_for("no filename exclusions", 2);  // else it makes the folder anew
  fs::rename(spool, away);
  server.wait_for("cannot find spool folder");
  // Without a third argument the job goes to Proof, whose folder is still there.
  server.drop("a", "%!\n(others print) =");
  server.wait_for("others print");
  fs::rename(away, spool);
  server.drop("b", "%!\n(it is back) =", "Plates");
  server.wait_for("it is back");
}

}  // namespace
}  // namespace rip
