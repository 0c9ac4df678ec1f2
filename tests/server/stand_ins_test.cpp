// Devices and channels that do more than TIFF files and folders.
#include <gtest/gtest.h>

#include "tests/server/server.h"

namespace rip {
namespace {

// Runs a whole RIP with plug-ins in place of its output device and input channels, and judges it
// by what it says and the files it leaves. The fixture is itself a server with the setter plug-in
// added. A test sets more configuration, drops jobs and compares the plug-in's lines behind
// "setter: " with the order it expects. Page keys tell the plug-in which trouble to make, and a
// later start shows what the RIP remembers of it. The last tests use the stream plug-in, whose
// jobs count by ones, so that a lost or doubled piece changes the answer.
class Setter : public testing::Test, public Server {
 protected:
  Setter() {
    add_plugin("setter_plugin", "Devices/Setter");
    set(kProof,
        "/PageBufferType (Setter) /CSSID 3 /HWResolution [100 100] /CurrentCassette 1 "
        "/FrequencyIndex 0");
    set("Cassette Manager", "/Remaining 100.0");
    set("Media Manager", "/OnLineDeveloper true");
  }

  // The plug-in troubles a page while it has made fewer than `times` troubles, so with 1 the first
  // try fails and a second one passes. The status goes out in decimal: 0x1050 becomes 4176.
  static std::string troubled(int status, int times, int stops = 0) {
    return "%!\n<< /OutputDeviceParameters << /SetterStatus " + std::to_string(status) +
           " /SetterTimes " + std::to_string(times) + " /SetterStops " + std::to_string(stops) +
           " >> >> setpagedevice showpage";
  }
  // A last job shows when all before it is through.
  std::string run_to_the_end() {
    drop("z", "showpage");
    start();
    // rfind gives npos when there is no "end of job" yet, and npos + 1 wraps to 0, so the
    // comparison stays false. Otherwise the last end of job must stand behind the last mention of
    // z's page.
    wait_until([&] {
      return count_of(said(), "exposed 1. z") &&
             said().rfind("end of job") + 1 > said().rfind("1. z");
    });
    // The plug-in may report the end before the job's file has left the spool, and a stop in
    // between could leave it for the next start.
    wait_until([&] { return files("Spool").empty(); });
    EXPECT_EQ(stop(), 0);
    return said();
  }
  static std::string without_job_ends(std::string text) {
    // 12 is the length of "; end of job". An end of job that comes first has no semicolon before
    // it and would stay.
    for (size_t at; (at = text.find("; end of job")) != text.npos;) text.erase(at, 12);
    return text;
  }
};

TEST_F(Setter, GetsThePageAsTheSetupDescribesIt) {
  set(kProof,
      "/Exposure 77 /Margins [0.1 0.2 0.3 0.4] /MediaWidth 12 /TrimPage true /PageSize [8 40]");
  set("ConfigureRIP", "/BandSize 64");
  // At 100 dots to the inch the square runs from 0.14 to 9.86 dots each way. It touches 10 by 10
  // dots, hence ink 100.
  drop("a", "0.1 0.1 7 7 rectfill showpage");
  // What follows "800 by " begins with the image height, where stoi stops at the comma. The page
  // is 40 inches or 4000 lines long, so a height below 1000 shows that it was trimmed. The media
  // keep the full length: 4000 and margins of 20 and 40 make 4060.
  const std::string header = lines_after(run_to_the_end(), "header: 800 by ");
  EXPECT_LT(std::stoi(header), 1000) << header;
  EXPECT_EQ(
      count_of(header, "ink 100, exposure 77, cassette 1, margins 10 20 30 40, media 1200 by 4060"),
      1)
      << header;
}

TEST_F(Setter, GetsFourChannelsInPasses) {
  set(kProof, "/CSSID 2");
  // The colour has no magenta, so three of the four passes carry 100 dots each: ink 300. The lines
  // of all passes add up, 4 times 200.
  drop("a", "1 0 1 1 setcmykcolor 0.1 0.1 7 7 rectfill showpage");
  EXPECT_EQ(count_of(run_to_the_end(), "100 by 200, 800 lines, ink 300,"), 1) << said();
}

TEST_F(Setter, FeedsCutsAndWarnsByTheMediaRules) {
  set("Media Manager",
      "/PostJobFeed 1.0 /EnableCutAfterNthPage true /CutAfterNthPage 2 /PreCutFeed 0.5 "
      "/MediaWarnings [99.0 95.0 1.0]");
  // With a cut after two pages, the third page of this job and the one of z make the second pair.
  // Half an inch is fed before a cut, which is 50 lines, and one inch behind the first job, which
  // is 100.
  drop("a", "3 { showpage } repeat");
  const std::string text = run_to_the_end();
  EXPECT_EQ(
      lines_after(text, "setter: "),
      "exposed 1. a; exposed 2. a; cut after 50 lines; exposed 3. a; end of job; fed 100 lines; "
      "exposed 1. z; cut after 50 lines; end of job");
  EXPECT_GE(count_of(text, "status: Media low"), 1) << text;
  EXPECT_GE(count_of(text, "status: Media very low"), 1);
  // Four pages of 2 inches use 8, the two cuts 0.5 each and the feed 1, which leaves 90 of 100. On
  // the way the rest falls below 99 and below 95, which gives the two warnings.
  EXPECT_EQ(count_of(dv.read("Config/Cassette Manager"), "/Remaining 90.0"), 1)
      << dv.read("Config/Cassette Manager");
}

TEST_F(Setter, APageForAnotherCassetteIsHeld) {
  // Takes away the `/Remaining` that the constructor has put there.
  dv.write("Config/Cassette Manager", "");
  set("Cassette Manager", "/LastNewCassette 2");
  drop("a", "<< /Cassette 2 >> setpagedevice showpage");
  const std::string text = run_to_the_end();
  EXPECT_EQ(lines_after(text, "setter: exposed "), "1. z");
  EXPECT_EQ(count_of(text, "status: deletedcassette"), 1) << text;
}

// One case: how pages are buffered, what the plug-in is told to do to the page of job a, and what
// must come of it.
struct Trouble {
  const char* mode;
  int status, times, stops;
  // The plug-in's lines up to the page of z, without the ends of jobs.
  const char* seen;
  // Something that the RIP must say at least once.
  const char* said;
};
// googletest finds this by the type of its argument and shows it for a failed case in place of the
// raw bytes of the struct.
void PrintTo(const Trouble& trouble, std::ostream* out) {
  *out << trouble.mode << " " << std::hex << trouble.status;
}
class SetterTrouble : public Setter, public testing::WithParamInterface<Trouble> {};

TEST_P(SetterTrouble, EndsAsItsClassSays) {
  const Trouble& trouble = GetParam();
  set("ConfigureRIP", "/PageBuffering (" + std::string(trouble.mode) + ")");
  drop("a", troubled(trouble.status, trouble.times, trouble.stops));
  const std::string text = run_to_the_end();
  EXPECT_EQ(without_job_ends(lines_after(text, "setter: ")),
            trouble.seen + std::string("; exposed 1. z"));
  EXPECT_GE(count_of(text, trouble.said), 1) << text;
  // The RIP must announce as many pages as out as the setter has exposed, so a dropped try may not
  // count as one.
  EXPECT_EQ(count_of(text, " is out: "), count_of(text, "setter: exposed")) << text;
}

// The cases are named by their index, since the modes hold blanks and brackets, which a test name
// can't have. The 9 at 0x3031 makes the trouble outlast the tries: the page is dropped twice and
// then held, though the plug-in would go on failing it.
INSTANTIATE_TEST_SUITE_P(
    All, SetterTrouble,
    testing::ValuesIn(std::vector<Trouble>{
        {"Multiple", 0x0021, 1, 0, "exposed 1. a", "status: medialow"},
        {"Multiple", 0x1050, 1, 0, "dropped 1. a", "it is held"},
        {"Multiple", 0x2014, 1, 0, "dropped 1. a; exposed 1. a", "status: coveropen"},
        {"Multiple", 0x2063, 1, 0, "dropped 1. a; exposed 1. a", "status: dataunderun"},
        {"Multiple", 0x3031, 9, 0, "dropped 1. a; dropped 1. a", "it is held"},
        {"Multiple", 0x4071, 1, 0, "dropped 1. a", "status: laserfailed"},
        {"Multiple", 0, 1, 2, "dropped 1. a; exposed 1. a", "status: stopped"},
        {"Single (if required)", 0x1050, 1, 0, "dropped 1. a",
         "File \"a\" failed after 0 pages: paperjam (Cassette 1)"},
        {"Single (if required)", 0x2014, 1, 0, "dropped 1. a; exposed 1. a", "re-sending page"},
        {"Single (if required)", 0x2063, 1, 0, "dropped 1. a; exposed 1. a",
         "Painting page to disk"},
        {"Single", 0, 1, 2, "dropped 1. a", "stop/started 2 time(s)"},
    }),
    [](const auto& info) { return std::to_string(info.index); });

TEST_F(Setter, APageThatHasFailedIsTriedAgainAtTheNextStart) {
  drop("a", troubled(0x1050, 1));
  run_to_the_end();
  EXPECT_EQ(files("PageBuffers", ".PGB").size(), 1u);
  // The plug-in counts its troubles anew in a new process, so the page fails once more, and that
  // line proves the new try.
  start();
  wait_for("dropped 1. a");
}

// By its count of copies it can't be told from a page that is done.
TEST_F(Setter, SoIsALastCopyAndOnlyOnce) {
  drop("a",
       "<< /NumCopies 2 /OutputDeviceParameters << /SetterStatus 16#1050 /SetterTimes -1 "
       ">> >> setpagedevice showpage");
  // With -1 a page has trouble once more than one page was opened. In the first run that is the
  // second copy. In the next run that copy is the first page and passes, and in the third nothing
  // of it may be left.
  for (const char* seen : {"exposed 1. a; dropped 1. a; ", "exposed 1. a; ", ""}) {
    EXPECT_EQ(without_job_ends(lines_after(run_to_the_end(), "setter: ")),
              seen + std::string("exposed 1. z"));
  }
}

TEST(PluginDevices, CanBeMountedByTheirNumbers) {
  Server server;
  server.add_plugin("echo_device_plugin", "Extensions/PSDevices");
  // The job mounts a device of its own, gives it type 4711 and enables it. The line that it can
  // then read there is the proof that the number led to the plug-in.
  server.drop("job",
              "(%echo%) dup devmount pop << /DeviceType 4711 /Enable true >> setdevparams "
              "(%echo%hello) (r) file 99 string readline pop = flush");
  const std::string said = server.run();
  EXPECT_EQ(count_of(said, "hello found\n"), 1) << said;
  EXPECT_EQ(count_of(said, "offers device type 0, which is taken"), 1);
}

TEST_F(Setter, APageThatItDiedOfIsHeld) {
  // With the output off, the page is only made and kept. The next start is the one that sends it
  // to the setter, which raises SIGILL in `page_open`.
  drop("a",
       "true 0 startjob pop (%pagefiles%) << /OutputState (Off) >> setdevparams "
       "<< /OutputDeviceParameters << /SetterCrash 1 >> >> setpagedevice showpage");
  start();
  wait_until([&] { return files("Spool").empty(); });
  stop();
  start();
  // The RIP dies of the signal, so it can't end with 0.
  EXPECT_NE(stop(0), 0);
  EXPECT_EQ(count_of(run_to_the_end(), "middle of page \"1. a\": it is held"), 1);
}

constexpr unsigned kStuck = 4000;  // before a stop, to be told from what is only slow

TEST_F(Setter, APageInWhichItHadToBeEndedIsHeld) {
  drop("a",
       "true 0 startjob pop (%pagefiles%) << /OutputState (Off) >> setdevparams false 0 startjob "
       "pop "
       "<< /OutputDeviceParameters << /SetterCrash 2 >> >> setpagedevice showpage");
  // This start only makes the page; the second one outputs it and gets stuck in `page_open`, in a
  // thread that waits for its vfork child.
  start();
  wait_until([&] { return files("Spool").empty(); });
  EXPECT_EQ(stop(), 0);
  start();
  wait_for("Outputting...");
  platform::sleep_milliseconds(kStuck);
  // Even with that thread stuck the RIP has to end in order, with 0.
  EXPECT_EQ(stop(), 0);
  EXPECT_EQ(count_of(run_to_the_end(), "middle of page \"1. a\": it is held"), 1);
}

TEST_F(Setter, AJobThatItDiedOfIsNotRunAgain) {
  set("ConfigureRIP", "/PageBuffering (Single)");
  // With single buffering the job itself drives the setter, so the job is to blame here and not a
  // kept page. It goes to ERROR.
  drop("a", "%!\n<< /OutputDeviceParameters << /SetterCrash 1 >> >> setpagedevice showpage");
  start();
  EXPECT_NE(stop(0), 0);
  EXPECT_EQ(count_of(run_to_the_end(), "it is not run again"), 1);
  EXPECT_EQ(files("ERROR"), std::vector<std::string>{"a"});
}

class HangingSetter : public Setter, public testing::WithParamInterface<const char*> {
 protected:
  void drop_job_that_meets_it() {
    set("ConfigureRIP", "/PageBuffering (" + std::string(GetParam()) + ")");
    // The empty loop keeps the job from ending, so it is still in the spool when the RIP is
    // stopped.
    drop("a",
         "%!\n<< /OutputDeviceParameters << /SetterCrash 2 >> >> setpagedevice 2 { showpage } "
         "repeat { } loop");
  }
  std::string stopped_after(unsigned milliseconds) {
    start();
    // `fs::remove` is true only if the plug-in had made the file, and it clears it for the next
    // start. An empty spool ends the wait when the job is no longer run and nothing can hang.
    wait_until([&] { return fs::remove(dv / "hangs") || files("Spool").empty(); });
    platform::sleep_milliseconds(milliseconds);
    EXPECT_EQ(stop(), 0);
    return said();
  }
};

// Even where its pages are held, the job would make them again.
TEST_P(HangingSetter, GetsAJobThatAlwaysMeetsItOnlyTwice) {
  drop_job_that_meets_it();
  std::string told;
  // Six starts are a bound, in case the RIP never gives the job up.
  for (int starts = 0; starts < 6 && count_of(told, "a\": it is not run again") == 0; ++starts) {
    told += stopped_after(kStuck);
  }
  EXPECT_EQ(count_of(told, "a\": it is run once more"), 1) << told;
  EXPECT_EQ(files("ERROR"), std::vector<std::string>{"a"});
}

// On a busy machine, or with a disk that takes its time, good jobs don't end sooner.
TEST_P(HangingSetter, IsNobodysFaultWhenItMayOnlyBeSlow) {
  drop_job_that_meets_it();
  std::string told;
  // Stopped at once after the hang, it must not count against the job, however often that happens.
  for (int starts = 0; starts < 4; ++starts) told += stopped_after(0);
  EXPECT_EQ(count_of(told, "The RIP "), 0) << told;
  EXPECT_EQ(files("Spool"), std::vector<std::string>{"a"});
}

INSTANTIATE_TEST_SUITE_P(All, HangingSetter, testing::Values("Multiple", "Single"));

// `count` goes into the text as it is, and the plug-in takes 13 and 14 as special cases.
std::string channel(const std::string& name, const std::string& count) {
  return "<< /Device (%ip:" + name +
         "%) /ChannelClass (Stream) /PageSetup (Proof) /Enable true "
         "/InputChannelParameters << /Count " +
         count + " >> >>";
}

// Its job's time runs on, or no other would ever print.
TEST(Stream, ASenderThatFallsSilentLosesItsTurn) {
  Server server;
  server.add_plugin("stream_plugin", "Inputs");
  server.dv.write("Config/Inputs", "/InputChannels [" + channel("A", "14") + "]");
  server.start();
  server.wait_for("stream A: failed");
  EXPECT_EQ(count_of(server.said(), "Error: timeout"), 1) << server.said();
  // The sender may have gone without an answer.
  server.wait_for("A job failed after 0 pages: timeout");
}

TEST(Stream, ChannelsStartTogetherAndSendTheirJobsThroughTheRing) {
  Server server;
  server.add_plugin("stream_plugin", "Inputs");
  // C++ halves the four backslashes, the PostScript string halves them again, and the last one
  // shields the slash in the device's name. The plug-in is told B/C.
  server.dv.write("Config/Inputs",
                  "/InputChannels [" + channel("A", "100000") + channel("B\\\\/C", "7") + "]");
  server.start();
  server.wait_for(": done", 2);
  EXPECT_EQ(server.stop(), 0);
  // A's job is "1 add" 100000 times, some 600000 bytes, so its answer is right only if each piece
  // came through the ring once and in order.
  EXPECT_EQ(lines_after(server.said(), "stream"),
            ": 2 started;  A: answer 100000;  A: done;  B/C: answer 7;  B/C: done")
      << server.said();
}

TEST(Stream, AJobMountsAChannelOfItsOwn) {
  Server server;
  server.add_plugin("stream_plugin", "Inputs");
  // The plug-in refuses a count of 13, which `stopped` reports as true. The 42 that is printed
  // afterwards shows that the refused value didn't replace the old one.
  server.drop("job", R"(/own (%own%) def own devmount pop
    own << /DeviceType 15 /Enable true /ChannelClass (Stream) >> setdevparams
    own << /Count 42 >> setdevparams
    (told ) print { own << /Count 13 >> setdevparams } stopped =
    own (r) file cvx exec own devdismount)");
  const std::string said = server.run();
  EXPECT_EQ(count_of(said, "told true\n"), 1) << said;
  EXPECT_EQ(count_of(said, "\n42\n"), 1);
  EXPECT_EQ(count_of(said, "Stopping Stream channel (own)"), 1);
  // A channel that a job has mounted must not get into the configuration.
  EXPECT_EQ(count_of(server.dv.read("Config/Inputs"), "own"), 0);
}

}  // namespace
}  // namespace rip
