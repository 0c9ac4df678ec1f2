// The server is killed, stopped or crashes, and starts again.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <set>

#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;

// Kills the server at many moments and then counts pages: each of the 30 * 3 must be there at
// least once, and repeats are allowed within a bound set by the number of kills.
TEST(Endings, NoPageIsLostWheneverItIsKilled) {
  constexpr int kJobs = 30, kPages = 3;
  Server server;
  server.dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 >>");
  for (int i = 0; i < kJobs; ++i)
    server.drop("job" + std::to_string(i) + "-", "%!\n3 { 0 0 9 9 rectfill showpage } repeat");
  // A job that is hit twice.
  auto put_back = [&] {
    for (const std::string& name : server.files("ERROR"))
      fs::rename(server.dv / "ERROR/" + name, server.dv / "Spool/Proof/" + name);
  };
  // First all through its start, then after ever other amounts of work.
  int kills = 0;
  for (; kills < 12; ++kills) {
    put_back();
    server.start();
    platform::sleep_milliseconds(unsigned(kills) * 5);
    server.stop(SIGKILL);
  }
  for (; !server.files("Spool").empty() && kills < 40; ++kills) {
    put_back();
    server.start();
    server.wait_until([&] {
      // The number of lines to wait for changes from kill to kill: more than 16 + 24 = 40 at kill
      // 12, more than 16 + 31 = 47 at kill 13.
      return server.files("Spool").empty() || count_of(server.said(), "\n") > 16 + kills * 7 % 60;
    });
    server.stop(SIGKILL);
  }
  server.start();
  server.wait_until([&] {
    // Jobs come back to the spool folder at each look, so this start goes on until both folders
    // are empty.
    put_back();
    return server.files("Spool").empty() && server.files("ERROR").empty();
  });
  server.drop("last", "showpage");
  server.wait_for("Job output for \"1. last\"");
  server.wait_until([&] { return server.files("Spool").empty(); });
  EXPECT_EQ(server.stop(), 0);

  std::set<std::string> pages;
  const Names files = server.files("Output");
  for (const std::string& name : files) {
    ASSERT_TRUE(name.ends_with(".TIF")) << name;
    EXPECT_EQ(TiffFile(server.dv / "Output/Proof/" + name).data().size(), 72u * 144) << name;
    // The number before the name is the page, the two digits behind it count files of one name:
    // "2. job7-00.TIF" and "2. job7-01.TIF" are one page and become "2. job7" here.
    pages.insert(name.substr(0, name.find('-')));
  }
  EXPECT_EQ(pages.size(), kJobs * kPages + 1u);
  // Each kill may bring at most kPages + 1 = 4 files once more.
  EXPECT_LE(files.size(), pages.size() + size_t(kills) * (kPages + 1));
  EXPECT_EQ(server.files("ERROR"), Names());
  EXPECT_EQ(server.files("tmp"), Names());
  EXPECT_EQ(server.files("PageBuffers", ".RIP"), Names());

  // All are held now, and stay so.
  server.start();
  server.drop("one more", "showpage");
  server.wait_for("finished on");
  server.stop();
  EXPECT_EQ(server.files("Output").size(), files.size() + 1);
}

TEST(Endings, AJobThatIsCutOffRunsAgain) {
  for (int signal : {SIGTERM, SIGINT}) {
    Server server;
    // The first run makes the file once and loops until it is stopped; the second finds the file
    // and prints.
    server.drop("long",
                "(%os%once) status { showpage } { (%os%once) (w) file closefile (running) = flush "
                "{ } loop } ifelse");
    server.start();
    server.wait_for("running");
    EXPECT_EQ(server.stop(signal), 0);
    EXPECT_EQ(count_of(server.said(), "Stopping SpoolFolder channel"), 2);
    EXPECT_EQ(server.files("Spool"), Names{"long"});
    server.run();
    EXPECT_EQ(server.files("Output"), Names{"1. long00.TIF"});
  }
}

// As the system does it when a job takes all the memory.
TEST(Endings, AJobThatItIsAlwaysKilledInGetsTwoTries) {
  Server server;
  const std::string killed =
      "The RIP was killed in the middle of \"%/%" + server.dv / "Spool/Proof/";
  server.drop("bad", "%!\n(bad runs) = flush { } loop");
  // This one prints and then waits for a file that the test doesn't make, so the server is still
  // busy with it when it is stopped.
  server.drop("good", "%!\nshowpage (good runs) = flush { (%os%go) status { exit } if } loop");
  // What the start says of the kill before it: nothing at first, then that bad is run once more.
  for (const char* said : {"", "bad\": it is run once more."}) {
    server.start();
    server.wait_for("bad runs");
    server.stop(SIGKILL);
    EXPECT_EQ(lines_after(server.said(), killed), said);
  }
  server.start();
  server.wait_for("good runs");
  EXPECT_EQ(lines_after(server.said(), killed), "bad\": it is not run again.");
  EXPECT_EQ(server.files("ERROR"), Names{"bad"});
  EXPECT_EQ(count_of(server.said(), "failed after 0 pages: it was begun before, "), 1);
  server.stop();

  // Neither a stop nor a power cut is its fault.
  fs::rename(server.dv / "ERROR/bad", server.dv / "Spool/Proof/bad");
  // Three stops by SIGTERM, then three kills whose record is altered: with its first character
  // replaced, the next start must not report a kill in the middle of a job, so bad keeps being
  // run.
  for (int i = 0; i < 6; ++i) {
    server.start();
    server.wait_for("bad runs");
    server.stop(i < 3 ? SIGTERM : SIGKILL);
    EXPECT_EQ(count_of(server.said(), "killed"), 0);
    if (i >= 3) server.dv.write("Config/Running", "-" + server.dv.read("Config/Running").substr(1));
  }
}

// Such a file stays in its folder when it fails, and most run again at the next start. Pages of
// this one are out.
TEST(Endings, AFileInAWrapperThatItIsAlwaysKilledInDoesNotRunAtALaterStart) {
  Server server;
  server.drop("tickets",
              "\33%-12345X@PJL ENTER LANGUAGE=POSTSCRIPT\r\n%!\n"
              "showpage (runs) = flush { (%os%go) status { exit } if } loop\n\4\33%-12345X");
  for (int i = 0; i < 2; ++i) {
    server.start();
    server.wait_for("runs");
    server.stop(SIGKILL);
  }
  // With go there, the job would end by itself if it were run.
  server.dv.write("go", "");
  // The first start after the two kills says that it refuses the file, the second says nothing,
  // and neither runs it.
  for (int refused : {1, 0}) {
    const std::string said = server.run();
    EXPECT_EQ(count_of(said, "it was begun before, "), refused) << said;
    EXPECT_EQ(count_of(said, "runs"), 0) << said;
  }
  EXPECT_EQ(server.files("Spool"), Names{"tickets"});
}

// Numbered tickets must not come twice. The moment is that in which the folder goes to the disk.
TEST(Endings, APageIsOutOnlyOnceWhenItIsKilledAsSoonAsTheFileIsThere) {
  for (int i = 0; i < 5; ++i) {
    Server server;
    server.drop("job", "showpage showpage");
    server.start();
    // Looks without a pause, to kill as early as can be; the bound keeps a server that prints
    // nothing from holding the test for ever.
    for (int looks = 0; looks < 500000 && server.files("Output", ".TIF").empty(); ++looks) continue;
    server.stop(SIGKILL);
    // Without its file the job can't run again, so what comes out after this start was already
    // painted before the kill.
    fs::remove(server.dv / "Spool/Proof/job");
    server.start();
    server.wait_for_all();
    const Names files = server.files("Output");
    EXPECT_EQ(std::ranges::count(files, "1. job01.TIF"), 0) << server.said();
  }
}

// Its workers are at the page when the memory goes.
TEST(Endings, ItCanBeStoppedWhilePicturesArePainted) {
  Server server;
  // A page has 99 shadings and the loop never ends, so there is painting to interrupt at each of
  // the starts.
  server.drop(
      "long",
      "%!\n{ 99 { << /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 500 500] /Function "
      "<< /FunctionType 2 /Domain [0 1] /C0 [1 0 0 0] /C1 [0 1 1 0] /N 1 >> >> shfill } "
      "repeat showpage } loop",
      "Plates");
  for (int i = 0; i < 6; ++i) {
    server.start();
    server.wait_for("Painting separation");
    platform::sleep_milliseconds(100 + unsigned(i) * 30);
    EXPECT_EQ(server.stop(), 0);
  }
}

// Its folder can't be made.
void hold_a_page(Server& server) {
  server.dv.write("Output", "in the way");
  server.drop("job", "showpage");
  server.start();
  server.wait_for("it is held");
}

TEST(Endings, APageComesOutWhenItsFolderIsBack) {
  Server server;
  hold_a_page(server);
  // The server isn't started again: it has to try once more by itself.
  fs::remove(server.dv / "Output");
  server.wait_until([&] { return server.files("PageBuffers", ".PGB").empty(); });
  EXPECT_EQ(server.files("Output"), Names{"1. job00.TIF"});
}

TEST(Endings, PagesThatWaitInTheUsualFolderAreNamedAndCanBeMovedWhenAnotherIsSet) {
  Server server;
  hold_a_page(server);
  // A job still in the spool folder would run again at the next start and add a page.
  server.wait_until([&] { return server.files("Spool").empty(); });
  server.stop();
  const std::string settings = "Config/ConfigureRIP";
  server.dv.write(settings, Server::changed(server.dv.read(settings), "/PGBPrefix (new/)"));
  server.start();
  server.wait_for("There are pages in " + server.dv / "PageBuffers/");
  server.drop("later", "showpage");
  server.wait_for("File \"later\" gave 1 bare page");
  server.stop();
  fs::remove(server.dv / "Output");
  // Moves the older page beside the later one, into the folder that the settings now name.
  for (const auto& file : fs::directory_iterator(server.dv / "PageBuffers")) {
    fs::rename(file, fs::path(server.dv / "new") / file.path().filename());
  }
  server.start();
  server.wait_until([&] {
    return server.files("Output", ".TIF") == Names{"1. job00.TIF", "1. later00.TIF"};
  });
  EXPECT_EQ(count_of(server.said(), "There are pages in"), 0);
}

// It must not go into whatever has been opened in its place.
TEST(Endings, AllPrintsWhenNobodyTakesWhatIsSaid) {
  Server server;
  server.drop("job", "0 1 20000 { = } for showpage");
  server.start({}, true);
  server.wait_for_all();
  EXPECT_EQ(server.stop(), 0);
  EXPECT_EQ(server.files("Output"), Names{"1. job00.TIF"});
}

TEST(Endings, AllPrintsWhileTheReaderOfWhatIsSaidStandsStill) {
  Server server;
  const std::string pipe = server.dv / "said";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  // The reading end is opened first and without waiting, as a plain open would block until
  // somebody opens the pipe to write.
  const int reader = open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
  // The numbers make about 109 kB, more than the 64 kB that a pipe usually holds on Linux, so a
  // server that waited for the reader would stand still.
  server.drop("job", "0 1 20000 { = } for showpage");
  server.start();
  // Takes away the name alone; ends that are already open stay joined.
  fs::remove(pipe);
  server.wait_for_all();
  EXPECT_EQ(server.stop(), 0);
  EXPECT_EQ(server.files("Output"), Names{"1. job00.TIF"});
  close(reader);
}

TEST(Endings, ADamagedPageIsReportedAndThoseBehindItComeOut) {
  Server server;
  // With the output off, the three pages stay in PageBuffers, where two can be spoilt while the
  // server is down.
  server.drop(
      "job",
      "true 0 startjob pop "
      "(%pagefiles%) << /OutputState (Off) >> setdevparams 3 { 0 0 9 9 rectfill showpage } repeat");
  server.start();
  server.wait_until([&] { return server.files("Spool").empty(); });
  server.stop();
  // One file gets foreign content, the next is cut 5 bytes short; the third is left whole and must
  // come out under its own number.
  server.dv.write("PageBuffers/00000000.PGB", "nothing");
  const std::string second = server.dv / "PageBuffers/00000001.PGB";
  fs::resize_file(second, fs::file_size(second) - 5);
  server.start();
  server.wait_for("finished on");
  server.stop();
  EXPECT_EQ(count_of(server.said(), "is damaged"), 2) << server.said();
  EXPECT_EQ(server.files("Output"), Names{"3. job00.TIF"});
}

TEST(Endings, NoDamageToTheFileOfTheQueuesPrintsAPageAgain) {
  Server server;
  const std::string queues = "PageBuffers/CNTL";
  server.dv.write(queues, "/ThroughPut << /DeleteMode 0 >>");
  size_t pages = 0;
  // Exactly one file may be added in each round, so an earlier page that came out again would
  // break the count.
  const auto print_one_more = [&](const std::string& name) {
    server.drop(name, "showpage");
    server.start();
    server.wait_for("\"1. " + name + "\" of job");
    server.wait_until([&] { return server.files("Spool").empty(); });  // or it would run again
    EXPECT_EQ(server.stop(), 0);
    EXPECT_EQ(server.files("Output").size(), ++pages) << server.said();
  };
  print_one_more("first");
  const std::string sound = server.dv.read(queues);
  std::string wrong = sound;
  wrong.replace(wrong.find("/DeleteMode 0"), 13, "/DeleteMode always");
  // A value of the wrong type, a file cut in half, a dictionary that isn't closed, and nothing at
  // all.
  const std::string kinds[] = {wrong, sound.substr(0, sound.size() / 2), "/ThroughPut <<", ""};
  for (const std::string& damaged : kinds) {
    server.dv.write(queues, damaged);
    print_one_more("job" + std::to_string(pages));
    EXPECT_EQ(count_of(server.said(), "The file of the queues is damaged"), 1) << damaged;
  }
  // A damaged file is put aside, and the second gets a number so that the first isn't overwritten.
  EXPECT_EQ(server.dv.read(queues + ".bad"), wrong);
  EXPECT_EQ(server.dv.read(queues + "-1.bad"), kinds[1]);
  server.dv.write(queues, "/ThroughPut << /DeleteMode 1 >>");
  print_one_more("last");
}

// What is left of the file doesn't tell it from one that somebody holds.
TEST(Endings, APageThatWaitsForAnotherTryOutlivesDamageToTheFileOfTheQueues) {
  Server server;
  hold_a_page(server);
  server.stop(SIGKILL);
  const std::string queues = "PageBuffers/CNTL", text = server.dv.read(queues);
  server.dv.write(queues, text.substr(0, text.find("/Owed")));
  fs::remove(server.dv / "Output");
  server.start();
  server.wait_for("is out");
  EXPECT_EQ(server.files("Output"), Names{"1. job00.TIF"});
}

TEST(Endings, JobsWaitForTheFolderOfPageBuffers) {
  Server server;
  const std::string disk = server.dv / "disk";
  // A plain file stands where the disk would be, so the folder pages can't be made below it until
  // the file is gone.
  server.dv.write("disk", "not mounted");
  server.set("ConfigureRIP", "/PGBPrefix (" + disk + "/pages/)");
  server.drop("a", "showpage");
  server.start();
  server.wait_for("pages can't be written to " + disk);
  EXPECT_EQ(server.files("Spool"), Names{"a"});
  fs::remove(disk);
  server.wait_for("finished on");
  EXPECT_EQ(server.files("Output"), Names{"1. a00.TIF"});
}

TEST(Endings, WhatKeepsItFromStartingIsSaid) {
  Server server;
  server.start();
  server.wait_for("Publishing");
  // Runs a second server on the same folder; echo adds its exit status, the 1 at the end of the
  // expected texts.
  const std::string program =
      "RIP_DV=" + server.dv.path() + " " + in_build("bin/ripserver; echo $?");
  EXPECT_EQ(output_of(program),
            "Fatal error:\nAnother Corvel RIP is already using this \"DV\" folder,\n1\n");
  // The refused start must not take away the lock of the one that runs.
  EXPECT_TRUE(fs::exists(server.dv / "Config/inUse"));
  server.stop();
  fs::create_directory(server.dv / "Config/inUse");  // which nobody can write either
  EXPECT_EQ(output_of(program),
            "Fatal error:\nNo write access to the \"DV\" folder,\nCorvel RIP can't boot\n(" +
                server.dv.path() + "/)\n1\n");
  fs::remove(server.dv / "fonts");
  // inUse is still a folder here, yet the missing fonts are what is told, so they are looked for
  // first.
  EXPECT_EQ(output_of(program),
            "Fatal error:\nNo \"DV/fonts/\" folder,\nCorvel RIP can't boot\n1\n");
}

// Somebody has started it as root once, whose files are for root's eyes only.
TEST(Endings, PagesThatItMayNotReadAreNotJustCalledDamaged) {
  Server server;
  server.dv.write("PageBuffers/0000000A.PGB", "a page");
  // The text is no page, so a server that could read it would call it damaged; without permissions
  // it has to name the real cause.
  fs::permissions(server.dv / "PageBuffers/0000000A.PGB", fs::perms::none);
  server.start();
  server.wait_for("1 of the RIP's files may not be read by its account, such as " +
                  server.dv / "PageBuffers/0000000A.PGB");
}

TEST(Endings, AStartWaitsForTheProgramThatIsStillEnding) {
  Server server;
  server.start();
  server.wait_for("Publishing");
  // Kept here because the next start replaces the process that server knows of, and this one still
  // has to be signalled and waited for.
  const pid_t older = server.process();
  server.start();
  platform::sleep_milliseconds(300);
  kill(older, SIGTERM);
  server.wait_for("Publishing");
  EXPECT_EQ(waitpid(older, nullptr, 0), older);
}

TEST(Endings, WhatAnotherAccountHasLeftIsNoLock) {
  Server server;
  fs::create_directories(server.dv / "Config");
  server.dv.write("Config/inUse", "");
  fs::permissions(server.dv / "Config/inUse", fs::perms::owner_read);
  server.drop("job", "showpage");
  server.run();
  EXPECT_EQ(server.files("Output"), Names{"1. job00.TIF"});
}

TEST(Endings, ACommandOfAJobEndsWithTheServer) {
  Server server;
  // The true after sleep keeps a shell from giving its own process to sleep, so the command is a
  // shell with a child.
  server.drop("job", "(echo $$ >" + server.dv / "command; sleep 1000; true) system");
  server.start();
  // The newline shows that the number has been written in full.
  server.wait_until([&] { return server.dv.read("command").ends_with('\n'); });
  server.stop();
  const pid_t command = std::stoi(server.dv.read("command"));
  // Signal 0 just asks whether the process exists; it gets 10000 looks, about ten seconds, to go.
  for (int waited = 0; kill(command, 0) == 0 && waited < 10000; ++waited)
    platform::sleep_milliseconds(1);
  EXPECT_NE(kill(command, 0), 0);
}

TEST(Endings, APageThatItWasKilledInLeavesNothingInFoldersElsewhere) {
  Server server;
  TestFolder output;
  // The high resolution and LZW make the page slow to write, so that the kill can come halfway
  // through the file.
  server.set(Server::kProof,
             "/HWResolution [2000 2000] /TiffCompress (LZW) /TiffFolder (" + output.path() + "/)");
  auto files = [&] {
    Names names;
    for (const auto& file : fs::directory_iterator(output.path()))
      names.push_back(file.path().filename());
    return names;
  };
  server.drop("job", "0 1 999 { 0 exch rand 999 mod 1 add 1 rectfill } for showpage");
  server.start();
  server.wait_until([&] { return !files().empty(); });
  server.stop(SIGKILL);
  server.run();
  // On a busy machine the page was whole by then, and comes twice.
  for (const std::string& name : files()) EXPECT_TRUE(name.ends_with(".TIF")) << name;
}

TEST(Endings, AnOldDataFolderIsNamed) {
  const fs::path build = fs::path(platform::program_path()).parent_path().parent_path();
  // Lays out an installation with its data in dv and a second data folder, bin/DV, beside the
  // program.
  TestFolder installed;
  for (const char* folder : {"bin/DV/ProcSet", "bin/DV/Inputs"})
    fs::create_directories(installed / folder);
  fs::create_directory_symlink(build / "dv", installed / "dv");
  fs::create_directory_symlink(build / "bin/Messages", installed / "bin/Messages");
  fs::copy_file(build / "bin/ripserver", installed / "bin/ripserver");
  fs::copy_file(build / "dv/Inputs/spool.i32", installed / "bin/DV/Inputs/spool.i32");
  // A nearly empty bin/DV gives no message; once it has a procset with other content, the message
  // comes once.
  for (const bool is_old : {false, true}) {
    if (is_old) installed.write("bin/DV/ProcSet/TsnPageSetup", "% newer");
    Server server(installed.path());
    EXPECT_EQ(count_of(server.run(), "of another version than the program"), is_old);
  }
}

TEST(Endings, AChannelThatCanNotBeUsedIsOffAloneAndStaysInItsList) {
  Server server;
  const std::string name(40, 'x');
  server.run();
  const std::string list = server.dv.read("Config/Inputs");
  // The first (Plates) behind a /PageSetup, 8 characters with its brackets, gives way to a name of
  // 40 letters.
  const size_t at = list.find("(Plates)", list.find("/PageSetup"));
  const std::string wrong = std::string(list).replace(at, 8, "(" + name + ")");
  server.dv.write("Config/Inputs", wrong);
  server.drop("job", "showpage");
  // One job for each channel: Proof still prints, and the job of the channel that is off stays in
  // the spool folder.
  server.drop("job", "showpage", "Plates");
  server.start();
  server.wait_for("finished on");
  server.stop();
  EXPECT_EQ(count_of(server.said(), "The value of /PageSetup is too long"), 1) << server.said();
  EXPECT_EQ(server.files("Spool"), Names{"job"});
  // Writing the list back without the refused channel would lose its settings.
  EXPECT_EQ(server.dv.read("Config/Inputs"), wrong);
}

TEST(Endings, SettingsWithAnErrorAreKeptAndResetTakesTheFactorysButForWhatAShopHasMade) {
  Server server;
  server.run();
  // This file is sound but changed, the next one is broken: the reset brings /JobTimeout back to
  // 7200, and the broken text is kept as .bad.
  server.dv.write("Config/ConfigureRIP", "/ConfigureRIP << /JobTimeout 777 >>");
  server.dv.write("Config/UIPreferences", "/Preferences <<");
  server.dv.write("Config/Page Setups/Mine", server.dv.read("Config/Page Setups/Proof"));
  server.drop("job", "showpage");
  // The reset is known in any capitals, -x is no option, and -L names a file that gets a copy of
  // what is said.
  server.start({"-ResET", "-x", "-L" + server.dv / "copy"});
  server.wait_for("finished on");
  server.stop();
  EXPECT_EQ(server.dv.read("Config/UIPreferences.bad"), "/Preferences <<");
  EXPECT_EQ(server.files("Config/Page Setups"),
            (Names{"Default Page Setup", "Mine", "Plates", "Proof"}));
  EXPECT_NE(server.dv.read("Config/ConfigureRIP").find("/JobTimeout 7200"), std::string::npos);
  // The warning is said before the copy begins, so the copy lacks that line.
  EXPECT_EQ("Unknown command line option ignored\n" + server.dv.read("copy"), server.said());
}

TEST(Endings, AJobThatOpensFilesWithoutEndLeavesSomeToTheProgram) {
  Server server;
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  // A process inherits its limits when it is started, so the test lowers its own for that moment
  // and then puts it back.
  const rlimit few = {200, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  server.start();
  setrlimit(RLIMIT_NOFILE, &usual);
  // Tries to open 200 files and keeps them in an array, so that they stay in use. 14 is where the
  // digits begin in the name, and adding 1000 makes them four, from 1000 to 1199.
  server.drop("many", R"(%!
    /open 200 array def
    0 1 199 {
      open exch (%os%Spool/many0000) dup length string copy
      dup 14 3 index 1000 add 4 string cvs putinterval (w) file put
    } for)");
  server.drop("next", "showpage");
  server.wait_for("limitcheck");
  server.wait_for("finished on");
}

TEST(Endings, ItGoesOnWithoutTheTemporaryFolder) {
  Server server;
  server.start();
  server.wait_for("no filename exclusions", 2);
  fs::remove_all(server.dv / "tmp");
  // Four backslashes here are one in the PostScript string.
  server.drop("job", "(%os%Spool/a\\\\/b) (w) file closefile showpage");
  server.wait_for("finished on");
}

TEST(Endings, AFileThatIsReplacedWhileItRunsIsANewJob) {
  Server server;
  server.drop("job", "(running) = flush { (%os%go) status { exit } if } loop");
  server.start();
  server.wait_for("running");
  // Takes the same name while the first job still loops. go then lets that one end, and the new
  // content must be run, not removed along with it.
  server.drop("job", "showpage");
  server.dv.write("go", "");
  server.wait_for("finished on");
  server.wait_for_all();
}

// A job that says quit has the folders read anew, as a start has.
TEST(Endings, AFileThatStaysGivesItsPagesOnce) {
  Server server;
  // plain prints its page and then fails, so its file stays in the spool folder, while that of
  // quits is taken away.
  server.drop("plain", "0 0 9 9 rectfill showpage nonsense");
  server.drop("quits", "%!\n0 0 9 9 rectfill showpage quit");
  std::string said = server.run();
  server.drop("next", "%!\n0 0 9 9 rectfill showpage");
  server.start();
  server.wait_for("File \"next\" gave");
  server.wait_for("of job 3 is out");
  server.stop();
  said += server.said();
  EXPECT_EQ(server.files("Spool"), std::vector<std::string>{"plain"}) << said;
  // One page from each of the three jobs: the second start must not print that of plain again.
  EXPECT_EQ(server.files("Output").size(), 3u) << said;
}

// It may have installed a font that has been replaced since.
TEST(Endings, AFileWithoutAPageThatHasRunToItsEndDoesNotRunAgain) {
  Server server;
  // Neither job has a page. The one that ended properly isn't run at the next start, the one that
  // failed is, and both files stay.
  server.drop("installs", "(has run) = flush");
  server.drop("fails", "(has failed) = flush nonsense");
  std::string said = server.run();
  server.start();
  server.wait_for("File \"fails\"");
  server.stop();
  said += server.said();
  EXPECT_EQ(count_of(said, "has run"), 1) << said;
  EXPECT_EQ(count_of(said, "has failed"), 2) << said;
  EXPECT_EQ(server.files("Spool"), (std::vector<std::string>{"fails", "installs"})) << said;
}

TEST(Endings, AChannelWithoutAFolderIsRefused) {
  Server server;
  server.set("Inputs", "/Folder ()");
  server.start();
  // Both channels fail to start, yet the server keeps running and ends normally.
  server.wait_for("Failed to start channel", 2);
  EXPECT_EQ(server.stop(), 0);
  // The refusal isn't written back as a setting, and a file in the data folder itself is still
  // there.
  EXPECT_EQ(count_of(server.dv.read("Config/Inputs"), "/Enable true"), 2);
  EXPECT_TRUE(fs::exists(server.dv / "FILEMAP.PS"));
}

}  // namespace
}  // namespace rip
