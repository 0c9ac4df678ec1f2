// Pages that are corrected while their first version is on its way, and folders that go away.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <cstdlib>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "platform/volumes.h"
#include "tests/plugins/tiff_reader.h"
#include "tests/server/server.h"

namespace rip {
namespace {

using Names = std::vector<std::string>;

// Its width tells the version, on each of four plates.
std::string version(int width) {
  // All four inks are painted, so that no plate is empty. version(40) is a page of 40 by 20
  // points, and where a point is one pixel version_of() gives 40 for each of its files.
  return "%!\n<< /PageSize [" + std::to_string(width) +
         " 20] >> setpagedevice 1 1 1 1 setcmykcolor 2 2 9 9 rectfill showpage\n";
}
// Tag 256 is the width of the image in pixels. A file without it gives 0, which no test uses as a
// version, so it can't pass for one.
int version_of(const std::string& path) {
  const TiffFile file(path);
  const auto width = file.tags.find(256);
  return width == file.tags.end() || width->second.empty() ? 0 : int(width->second[0]);
}

void use_small_plates(Server& server) {
  // At 72 dots per inch a point is one pixel, so the width of a plate is that of its PageSize.
  server.set("Page Setups/Plates", "/HWResolution [72 72] /TiffCompress (None)");
}

TEST(Versions, AJobThatIsKilledInAPageLeavesNoPlate) {
  Server server;
  server.set("Page Setups/Plates", "/HWResolution [1200 1200]");
  // The last plates take a moment, for the end to come in.
  server.drop("a",
              "%!\n0 0 9 9 rectfill showpage 1 1 1 1 setcmykcolor "
              "100000 { rand 500 mod rand 700 mod 99 99 rectfill } repeat showpage",
              "Plates");
  server.start();
  server.wait_for("Painting separation \"Yellow\"");
  server.stop(SIGKILL);
  // Only .TIF files count here, for the kill may leave one half written under another name. After
  // the second start the files of page 2 are counted whatever their ending is.
  const Names before = server.files("Output", ".TIF");
  for (const std::string& name : before) EXPECT_EQ(name.find("2. a"), name.npos) << name;
  server.start();
  server.wait_for_all();
  EXPECT_EQ(server.stop(), 0);
  int second = 0;
  for (const std::string& name : server.files("Output")) second += name.starts_with("2. a");
  // On a busy machine the page was whole before the end came, and comes twice.
  EXPECT_TRUE(second == 4 || second == 8) << second << server.said();
}

TEST(Versions, NoPageIsMadeOfTwoFiles) {
  Server server;
  server.set("Inputs", "/Scan 1 /SizeWait 0");
  const std::string file = "Spool/Proof/a", comment(70000, '%');
  // The loop holds the job at its beginning. The 70'000 characters keep the page far behind it,
  // out of reach of a smaller read buffer, so the file is changed while its page is still unread.
  const std::string old = "%!\n(it begins) = flush { (%os%go) status { exit } if } loop\n" +
                          comment + "\n0 0 9 9 rectfill showpage\n",
                    corrected = "%!\n" + comment + "\n<< /PageSize [50 50] >> setpagedevice\n" +
                                comment + "\n0 0 9 9 rectfill showpage\n";
  server.drop("a", old);
  server.start();
  server.wait_for("it begins");
  // Changes the very file that is being read. A rename, as in the next test, would leave the open
  // one as it was.
  server.dv.write(file, corrected);
  server.dv.write("go", "");
  server.wait_until([&] { return server.files("Spool").empty(); });
  server.wait_for("finished on");
  server.stop();
  EXPECT_EQ(count_of(server.said(), "another version was written over it while it was read"), 1)
      << server.said();
  ASSERT_EQ(server.files("Output"), Names{"1. a00.TIF"}) << server.said();
  EXPECT_EQ(version_of(server.dv / "Output/Proof/1. a00.TIF"), 50);
}

// What a driver sends ends with Ctrl-D, and others may follow in the file.
TEST(Versions, AJobsFileIsReadToItsEndWhateverTakesItsName) {
  const std::string waits = "%!\n(it begins) = flush { (%os%go) status { exit } if } loop\n";
  for (const bool replaced : {true, false}) {
    Server server;
    server.set("Inputs", "/Scan 1 /SizeWait 0");
    // Ctrl-D parts two jobs here, and the pages of both come after the loop.
    server.drop("a", waits + version(40) + "\4" + version(41) + "\4");
    server.start();
    server.wait_for("it begins");
    if (replaced) {
      // The old file is 238 characters long. At that place the new one has only spaces, so a job
      // that was read on from there would lack the page of 50.
      server.dv.write("new", version(50) + std::string(500, ' ') + version(51) + "\4");
      fs::rename(server.dv / "new", server.dv / "Spool/Proof/a");
    } else {
      fs::remove(server.dv / "Spool/Proof/a");
    }
    server.dv.write("go", "");
    server.wait_for("File \"a\"", replaced ? 2 : 1);
    server.wait_for_all();
    server.stop();
    std::set<int> versions;
    for (const std::string& name : server.files("Output")) {
      versions.insert(version_of(server.dv / "Output/Proof/" + name));
    }
    EXPECT_EQ(versions, replaced ? std::set({40, 41, 50, 51}) : std::set({40, 41}))
        << server.said();
    EXPECT_EQ(count_of(server.said(), "Error"), 0) << server.said();
  }
}

// Between the choice of a file and its opening lies the job's set-up.
TEST(Versions, ACorrectionThatComesAtItsTurnPrintsOnce) {
  Server server;
  fs::create_directory(server.dv / "PrepFiles");
  // This runs before the job's own file and holds the server there until go exists. For a file
  // that exists status leaves four numbers beneath its true, and clear takes them off again.
  server.dv.write("PrepFiles/waits",
                  "(it begins) = flush { (%os%go) status { exit } if } loop clear");
  server.set("Inputs", "/Scan 1 /SizeWait 0");
  server.set(Server::kProof, "/JobPrepFlag true /JobPrepFile (waits)");
  server.drop("a", version(40));
  server.start();
  server.wait_for("it begins");
  server.drop("a", version(50));
  server.dv.write("go", "");
  server.wait_for_all();
  // b comes after it, so a second print of a would be in the list by the time b has ended.
  server.drop("b", version(60));
  server.wait_for("File \"b\" gave");
  server.wait_for_all();
  server.stop();
  ASSERT_EQ(server.files("Output"), (Names{"1. a00.TIF", "1. b00.TIF"})) << server.said();
  EXPECT_EQ(version_of(server.dv / "Output/Proof/1. a00.TIF"), 50);
}

TEST(Versions, ACorrectionStaysWhileTheOldFileIsCopiedToAnotherDisk) {
  const TestFolder disk("/dev/shm");
  // Within one disk a file can be moved by renaming it, which takes no time. Between two disks
  // there is a copy that a correction can run into.
  if (platform::mount_point(disk.path()) == "/") GTEST_SKIP() << "/dev/shm is no disk of its own";
  Server server;
  server.set("Inputs", "/Scan 1 /SizeWait 0 /DelOK false /Complete (" + disk.path() + "/)");
  // 200 << 20 is 209'715'200 spaces behind the page: they print nothing, but copying them takes
  // long enough for the rename below.
  server.drop("a", version(40) + std::string(200 << 20, ' '));
  server.dv.write("new", version(50));
  server.start();
  server.wait_until([&] { return !fs::is_empty(disk.path()); });
  fs::rename(server.dv / "new", server.dv / "Spool/Proof/a");
  server.wait_for("File \"a\" gave 1 page; it is now " + disk.path(), 2);
  server.wait_for_all();
  server.stop();
  EXPECT_EQ(server.files("Output").size(), 2u) << server.said();
  // The correction ends up under the name itself and the large old file as a-1, so neither has
  // replaced the other.
  EXPECT_EQ(fs::file_size(disk / "a"), version(50).size());
  EXPECT_GT(fs::file_size(disk / "a-1"), 200u << 20);
}

TEST(Versions, EachOfABatchsCorrectionsPrintsOnce) {
  Server server;
  server.set("Inputs", "/Scan 1 /SizeWait 0");
  // Names from 100 to 199 have three digits each, so that page.substr(3, 3) finds 101 in "1.
  // 10100.TIF".
  const auto name = [](int file) { return std::to_string(100 + file); };
  constexpr int kFiles = 100;
  for (int file = 0; file < kFiles; ++file) {
    server.drop(name(file), version(40));
    server.dv.write("new" + name(file), version(50));
  }
  server.start();
  std::mt19937 random(1);
  for (int file = 1; file < kFiles; file += 2) {
    const std::string before = server.dv / ("Spool/Proof/" + name(file - 1));
    // The file before this one has just left the folder, so this one's turn is near. A wait of 0
    // to 9.999 milliseconds lets the correction come before the old file is opened, while it is
    // read, or after. The seed is always 1, so the waits asked for are the same in each run.
    server.wait_until([&] { return !fs::exists(before); });
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 10000));
    fs::rename(server.dv / ("new" + name(file)), server.dv / ("Spool/Proof/" + name(file)));
  }
  server.wait_for_all();
  server.stop();
  std::map<std::string, int> came;
  for (const std::string& page : server.files("Output")) {
    if (version_of(server.dv / "Output/Proof/" + page) == 50) ++came[page.substr(3, 3)];
  }
  // The old version may have been printed or not; the correction must come once in either case.
  for (int file = 1; file < kFiles; file += 2) EXPECT_EQ(came[name(file)], 1) << name(file);
}

// In the moment in which a finished file is taken out of the folder it has another name.
TEST(Versions, AFileThatWasBeingTakenAwayWhenTheServerWasKilledIsFound) {
  Server server;
  server.dv.write("Spool/Proof/.taken-a", version(40));
  server.dv.write("Spool/Proof/.taken-b", version(40));
  server.dv.write("Spool/Proof/b", version(50));
  server.run();
  ASSERT_EQ(server.files("Output"), (Names{"1. a00.TIF", "1. b00.TIF"})) << server.said();
  // Where a newer file has the name, it is printed and the one that was being taken away is not.
  EXPECT_EQ(version_of(server.dv / "Output/Proof/1. b00.TIF"), 50);
}

// Beneath a share that is not mounted they would be lost, as in a new folder.
TEST(Versions, PagesWaitForTheFolderThatTheyKnow) {
  Server server;
  const std::string folder = server.dv / "Output/Proof", away = server.dv / "away",
                    record = "Config/OutputFolders";
  server.start();
  server.drop("a", "showpage");
  server.wait_for("finished on");
  fs::rename(folder, away);
  server.drop("b", "showpage");
  server.wait_for("it is held.");
  EXPECT_FALSE(fs::exists(folder));
  fs::rename(away, folder);
  server.wait_for("finished on", 2);
  server.stop();
  EXPECT_FALSE(fs::exists(server.dv / record));

  // A line of the record names a folder and the place where its disk is mounted, each in quotes.
  // The first line is cut off within its quotes; the message about /media/setter shows that the
  // second is read all the same.
  server.dv.write(record, "\"/elsewhere/\n\"" + folder + "/\" \"/media/setter\"\n");
  server.start();
  server.drop("c", "showpage");
  server.wait_for("nothing is mounted at /media/setter");
  server.wait_for("it is held.");
  // Without its line the folder is bound to no mount, and the held page goes out while the server
  // runs.
  server.dv.write(record, "");
  server.wait_for("finished on");
  EXPECT_EQ(server.files("Output"), (Names{"1. a00.TIF", "1. b00.TIF", "1. c00.TIF"}));
}

// A larger one, or a share that has come late.
TEST(Versions, PagesGoToADiskThatIsMountedOnTheirFolder) {
  const TestFolder disk("/dev/shm");
  if (platform::mount_point(disk.path()) == "/") GTEST_SKIP() << "/dev/shm is no disk of its own";
  Server server;
  const std::string record = "Config/OutputFolders", folder = disk.path() + "/";
  server.set("Page Setups/Proof", "/TiffFolder (" + folder + ")");
  // As if the folder had been on the root disk the last time. Unlike a disk that is missing, one
  // that has been added holds no page up.
  server.dv.write(record, "\"" + folder + "\" \"/\"\n");
  server.drop("a", "showpage");
  server.run();
  EXPECT_TRUE(fs::exists(disk / "1. a00.TIF")) << server.said();
  EXPECT_EQ(server.dv.read(record), "\"" + folder + "\" \"/dev/shm\"\n");
}

TEST(Versions, AnOperatorsPagesKeepTheirOrderWhileTheirFolderTakesNone) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "ThreadSanitizer can't see the locks between the toolkit's own threads";
#endif
  Server server;
  const std::string folder = server.dv / "Output/Proof";
  server.use_riphost();
  fs::create_directories(folder);
  fs::permissions(folder, fs::perms::owner_write, fs::perm_options::remove);
  server.start();
  server.wait_for("Publishing", 2);
  for (const char* page : {"a", "b", "a"}) {
    server.drop(page, "showpage");
    // The next one is dropped only when the spool folder is empty, or the second a could take the
    // place of the first.
    server.wait_until([&] { return server.files("Spool").empty(); });
  }
  server.wait_for("aborted on");
  server.stop();
  const std::string queues = server.dv.read("PageBuffers/CNTL");
  EXPECT_NE(queues.find("/OutputDisabled true"), queues.npos) << queues;
  EXPECT_NE(queues.find("/Active [ 0 1 2 ]"), queues.npos) << queues << server.said();
  fs::permissions(folder, fs::perms::owner_write, fs::perm_options::add);
}

TEST(Versions, JobsWaitForTheDiskOfThePageBuffers) {
  Server server;
  const std::string record = "Config/OutputFolders", folder = server.dv / "PageBuffers/";
  // Nothing is mounted at /media/pages, so the server has to wait and must not make the folder
  // itself. Once the record is empty it goes on.
  server.dv.write(record, "\"" + folder + "\" \"/media/pages\"\n");
  fs::remove_all(folder);
  server.drop("a", "showpage");
  server.start();
  server.wait_for("Waiting for the folder of page buffers");
  EXPECT_FALSE(fs::exists(folder));
  server.dv.write(record, "");
  server.wait_for("finished on");
  EXPECT_EQ(server.files("Output"), Names{"1. a00.TIF"});
}

// Two customers send a letterhead, to two RIPs that share the folder of the plate setter.
TEST(Versions, FilesWithOneNumberAreOfOneJob) {
  Server servers[2];
  const std::string folder = servers[0].dv / "Output/Plates";
  fs::create_directories(folder);
  for (Server& server : servers) {
    use_small_plates(server);
    // Both write into the folder of the first server, so wait() finds the plates of both there. A
    // plate that was written over would be missing from its count.
    server.set("Page Setups/Plates", "/TiffFolder (" + folder + "/)");
    server.start();
  }
  // Each job has a width of its own, and prints a plate for each ink that is not 0: job(31, "1 1 0
  // 1", 3) gives C, M and K three times, that is 9.
  const auto job = [](int width, const std::string& inks, int pages) {
    std::string text = "%!\n<< /PageSize [" + std::to_string(width) + " 20] >> setpagedevice\n";
    while (pages-- > 0) text += inks + " setcmykcolor 2 2 9 9 rectfill showpage\n";
    return text;
  };
  int plates = 0;
  const auto print = [&](Server& server, const std::string& text, int gives) {
    server.drop("letter", text, "Plates");
    plates += gives;
  };
  const auto wait = [&] {
    for (Server& server : servers) server.wait_for_all();
    EXPECT_EQ(int(servers[0].files("Output", ".TIF").size()), plates);
  };
  print(servers[0], job(30, "0 0 0 1", 2), 2);
  wait();
  // Black already has files from the job before, but C and M have none. Counted for each ink
  // alone, C would begin with 00 beside the first job's black.
  print(servers[0], job(31, "1 1 0 1", 3), 9);
  wait();
  print(servers[1], job(32, "0 1 1 0", 4), 8);
  wait();
  for (int round = 0; round < 5; ++round) {  // at the same time
    print(servers[0], job(40 + round, "1 0 0 1", 6), 12);
    print(servers[1], job(50 + round, "0 1 1 0", 6), 12);
    wait();
  }
  std::map<std::string, std::set<int>> versions;
  for (const std::string& name : servers[0].files("Output", ".TIF")) {
    // "1. letter (K)00.TIF" gives "00.TIF". Two widths for one number would mean that two jobs
    // have used it.
    versions[name.substr(name.rfind(')') + 1)].insert(version_of(folder + "/" + name));
  }
  // 3 jobs one after the other and 5 rounds of 2 make 13, and each takes one number for all its
  // pages.
  EXPECT_EQ(versions.size(), 13u);
  for (const auto& [number, widths] : versions) EXPECT_EQ(widths.size(), 1u) << number;
}

// A newspaper's pages come one by one, and their names tell which they are. What was black is in
// colour in the next edition.
TEST(Versions, FilesWithOneNumberAreOfOnePageWhereNamesDoNotTellIt) {
  Server server;
  use_small_plates(server);
  server.set("Page Setups/Plates", "/TiffJobnameprefix true");
  server.start();
  const auto page = [](int width, const std::string& inks) {
    return "<< /PageSize [" + std::to_string(width) + " 20] >> setpagedevice " + inks +
           " setcmykcolor 2 2 9 9 rectfill showpage\n";
  };
  const std::string colour = "1 0 0 1", black = "0 0 0 1";
  for (const std::string& job :
       {page(30, black), page(31, colour) + page(32, black) + page(33, colour)}) {
    server.drop("04 sports", "%!\n" + job, "Plates");
    server.wait_for_all();
  }
  std::map<std::string, int> versions;
  for (const std::string& name : server.files("Output")) {
    versions[name] = version_of(server.dv / "Output/Plates/" + name);
  }
  // The first job's page has 00. In the second the pages take 01, 02 and 03: the black one has no
  // C, so there is no (C)02, and the next C is 03 like its black.
  EXPECT_EQ(versions, (std::map<std::string, int>{{"04 sports (K)00.TIF", 30},
                                                  {"04 sports (C)01.TIF", 31},
                                                  {"04 sports (K)01.TIF", 31},
                                                  {"04 sports (K)02.TIF", 32},
                                                  {"04 sports (C)03.TIF", 33},
                                                  {"04 sports (K)03.TIF", 33}}));
}

// The first page waits, since its number can't be written down; the next finds a file with room.
TEST(Versions, PlatesHaveOneNumberAlsoWhileTheDiskIsFull) {
  Server server;
  use_small_plates(server);
  server.start();
  for (const std::string name : {"a", "b"}) {
    // A folder that isn't empty lies where the new list would be written, so writing it fails
    // until the folder is taken away.
    fs::create_directories(server.dv / "Config/OutputNumbers.NEW/in the way");
    server.drop(name, "1 1 0 1 setcmykcolor 0 0 9 9 rectfill showpage", "Plates");
    server.wait_for(name == "a" ? "Can't write Config/OutputNumbers"
                                : "1. b (K)\" of job 2 is out");
    fs::remove_all(server.dv / "Config/OutputNumbers.NEW");
    server.wait_until([&] { return server.files("PageBuffers", ".PGB").empty(); });
  }
  EXPECT_EQ(server.files("Output"), (Names{"1. a (C)00.TIF", "1. a (K)00.TIF", "1. a (M)00.TIF",
                                           "1. b (C)00.TIF", "1. b (K)00.TIF", "1. b (M)00.TIF"}))
      << server.said();
}

// Both have begun a file before there is room for one: black of the first would lie beside the
// second's colours.
TEST(Versions, PagesThatHaveWaitedHaveTheirOwnNumbersWhereNamesDoNotTellThem) {
  Server server;
  use_small_plates(server);
  server.set("Page Setups/Plates", "/TiffJobnameprefix true");
  server.start();
  server.wait_for("Publishing", 2);
  // Only the soft limit is small: with the hard one unlimited, prlimit() can raise it again. 9000
  // by 1000 pixels need 1'125'000 bytes even at one bit each, so an uncompressed plate does not
  // fit into 1'000'000.
  const rlimit unlimited = {RLIM_INFINITY, RLIM_INFINITY}, small = {1'000'000, RLIM_INFINITY};
  prlimit(server.process(), RLIMIT_FSIZE, &small, nullptr);
  server.drop("a",
              "%!\n<< /PageSize [9000 1000] >> setpagedevice 2 2 9 9 rectfill showpage\n"
              "1 0 0 1 setcmykcolor 2 2 9 9 rectfill showpage\n",
              "Plates");
  server.wait_for("\"2. a (C)\" has failed");
  prlimit(server.process(), RLIMIT_FSIZE, &unlimited, nullptr);
  server.wait_until([&] { return server.files("PageBuffers", ".PGB").empty(); });
  EXPECT_EQ(server.files("Output"), (Names{"a (C)01.TIF", "a (K)00.TIF", "a (K)01.TIF"}))
      << server.said();
}

// All but the large page of the first version has been taken away when the second comes.
TEST(Versions, ACorrectionComesBehindAllOfTheOlderVersion) {
  Server server;
  server.start();
  server.wait_for("Publishing", 2);
  // The page of width 30 fits into this limit and that of 9000 doesn't, so page 2 gets out before
  // page 1.
  const rlimit unlimited = {RLIM_INFINITY, RLIM_INFINITY}, small = {100'000, RLIM_INFINITY};
  prlimit(server.process(), RLIMIT_FSIZE, &small, nullptr);
  const std::string page = " 20] >> setpagedevice 2 2 9 9 rectfill showpage\n";
  server.drop("a", "%!\n<< /PageSize [9000" + page + "<< /PageSize [30" + page);
  server.wait_for("\"2. a\" of job 1 is out");
  // The name with 00 is free again on the disk, but page 1 of this version still has to come. The
  // correction must take 01 for both its pages, or its page 2 would look as old as that page 1.
  fs::remove(server.dv / "Output/Proof/2. a00.TIF");
  server.drop("a", "%!\n<< /PageSize [40" + page + "<< /PageSize [40" + page);
  server.wait_for("\"2. a\" comes behind an older one");
  prlimit(server.process(), RLIMIT_FSIZE, &unlimited, nullptr);
  server.wait_until([&] { return server.files("PageBuffers", ".PGB").empty(); });
  EXPECT_EQ(server.files("Output"), (Names{"1. a00.TIF", "1. a01.TIF", "2. a01.TIF"}));
  EXPECT_EQ(version_of(server.dv / "Output/Proof/1. a00.TIF"), 9000);
}

TEST(Versions, EachCopyHasOneNumber) {
  Server server;
  use_small_plates(server);
  // showpage sets the colour back to black, and grestore brings the cyan and black back for the
  // second page. 2 pages in 2 copies and 2 inks are 8 files; the number tells the copy.
  server.drop("flyer",
              "%!\n<< /NumCopies 2 >> setpagedevice 1 0 0 1 setcmykcolor\n"
              "2 { gsave 2 2 9 9 rectfill showpage grestore } repeat",
              "Plates");
  server.run();
  EXPECT_EQ(server.files("Output"),
            (Names{"1. flyer (C)00.TIF", "1. flyer (C)01.TIF", "1. flyer (K)00.TIF",
                   "1. flyer (K)01.TIF", "2. flyer (C)00.TIF", "2. flyer (C)01.TIF",
                   "2. flyer (K)00.TIF", "2. flyer (K)01.TIF"}));
}

TEST(Versions, AStartLeavesWhatAnotherRipIsWriting) {
  Server server;
  fs::create_directories(server.dv / "Output/Proof");
  server.dv.write("Output/Proof/old.TMP", "from a kill");
  const std::string others = server.dv / "Output/Proof/TIFF00.TMP";
  // This process stands for the other RIP by holding the file open. Without O_CLOEXEC the server
  // could inherit the descriptor and would itself have the file open.
  const int file = open(others.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
  server.run();
  EXPECT_EQ(server.files("Output"), Names{"TIFF00.TMP"});
  close(file);
  server.run();
  EXPECT_EQ(server.files("Output"), Names());
}

// A plate setter that takes all files away as they come, and a newsroom that corrects its pages,
// while the setter's folder goes and comes and the server is stopped and killed.
class Night {
 public:
  explicit Night(unsigned seed) : random_(seed) {
    use_small_plates(server_);
    server_.set("Inputs", "/Scan 1 /SizeWait 0");
    fs::create_directory(folder_);
    server_.set("Page Setups/Plates", "/TiffFolder (" + folder_ + "/)");
    server_.start();
    correct();
    server_.wait_for("is out");  // it knows the folder now
  }

  void play(int64_t seconds) {
    const int64_t end = platform::monotonic_microseconds() + seconds * 1'000'000;
    while (platform::monotonic_microseconds() < end) {
      // Of 100 turns about 50 correct a page, 12 move the folder, 5 stop the server and 33 do
      // nothing but collect. Then comes a pause of 0 to 119 milliseconds.
      const int what = chance(100);
      if (what < 50) correct();
      if (what >= 50 && what < 62) switch_folder();
      if (what >= 62 && what < 67) restart();
      take_plates();
      platform::sleep_milliseconds(unsigned(chance(120)));
    }
    if (is_away_) switch_folder();
    correct();  // the first that arrives takes those along that wait for another try
    // The condition works as well as checks: each time it collects plates and puts failed jobs
    // back, which may fill Spool again. It ends only when Spool, PageBuffers and ERROR are all
    // empty.
    server_.wait_until([&] {
      take_plates();
      put_back();
      return server_.files("Spool").empty() && server_.files("PageBuffers", ".PGB").empty() &&
             server_.files("ERROR").empty();
    });
    EXPECT_EQ(server_.stop(), 0);
    take_plates();
  }

  void judge() {
    constexpr const char* kPlates[] = {"C", "M", "Y", "K"};
    for (const auto& [page, newest] : newest_) {
      std::set<int> versions[4];
      for (int plate = 0; plate < 4; ++plate) {
        // The widths that came for one plate, such as "1. p3 (C)", oldest first. They must not go
        // down, though one may come twice; the last must be the newest; and all four plates must
        // have had the same versions, or a page was left incomplete.
        const std::vector<int>& came = came_["1. " + page + " (" + kPlates[plate] + ")"];
        EXPECT_TRUE(std::ranges::is_sorted(came)) << page << kPlates[plate] << listed(came);
        EXPECT_EQ(came.empty() ? 0 : came.back(), newest) << page << kPlates[plate];
        versions[plate] = {came.begin(), came.end()};
        EXPECT_EQ(versions[plate], versions[0]) << page << kPlates[plate] << listed(came);
      }
    }
  }
  std::string log() const { return server_.dv.read("LOGFILE"); }

 private:
  static std::string listed(const std::vector<int>& versions) {
    std::string text;
    for (int version : versions) text += " " + std::to_string(version);
    return text;
  }
  int chance(int most) { return int(random_() % unsigned(most)); }

  void correct() {
    const std::string page = "p" + std::to_string(chance(6));
    // Widths count up from 101 over all pages, so the larger one is the newer.
    const int width = newest_[page] = 100 + ++made_;
    if (chance(3) > 0) return server_.drop(page, version(width), "Plates");
    server_.dv.write("Spool/Plates/" + page, version(width));  // as cp does
  }
  void switch_folder() {
    if (is_away_) {
      // Takes away the file that lay in the way, and does nothing if there is none. A folder with
      // pages in it would make it throw.
      fs::remove(folder_);
      fs::rename(away_, folder_);
    } else {
      fs::rename(folder_, away_);
      if (chance(2)) setter_.write("plates", "in the way");
    }
    is_away_ = !is_away_;
  }
  void restart() {
    server_.stop(chance(2) ? SIGKILL : SIGTERM);
    put_back();
    server_.start();
  }
  // Jobs that were hit twice.
  void put_back() {
    for (const std::string& name : server_.files("ERROR")) {
      const fs::path file = server_.dv / ("ERROR/" + name);
      const std::string text = server_.dv.read("ERROR/" + name), page = name.substr(0, 2);
      const fs::path spool = server_.dv / ("Spool/Plates/" + page);
      // Only the newest version is put back, and only if no file of the page waits already. An
      // older one is dropped, since printing it now could bring it out behind its correction.
      const bool is_newest = text == version(newest_[page]);
      is_newest && !fs::exists(spool) ? fs::rename(file, spool) : void(fs::remove(file));
    }
  }
  // In their order: a number that is free again is taken by a later file.
  void take_plates() {
    std::error_code gone;
    std::set<std::pair<fs::file_time_type, fs::path>> plates;
    // With gone a folder that is missing gives no entries instead of an exception. While it is
    // away the plates are collected at its other place.
    for (const auto& entry : fs::directory_iterator(is_away_ ? away_ : folder_, gone)) {
      if (entry.path().extension() == ".TIF")
        plates.insert({entry.last_write_time(), entry.path()});
    }
    for (const auto& [time, plate] : plates) {
      const std::string name = plate.filename();
      // "1. p3 (C)00.TIF" counts for "1. p3 (C)", the key that judge() looks up.
      came_[name.substr(0, name.rfind(')') + 1)].push_back(version_of(plate));
      fs::remove(plate);
    }
  }

  Server server_;
  TestFolder setter_;
  const std::string folder_ = setter_ / "plates", away_ = setter_ / "away";
  std::mt19937 random_;
  int made_ = 0;
  bool is_away_ = false;
  std::map<std::string, int> newest_;             // of each page
  std::map<std::string, std::vector<int>> came_;  // of each plate, in their order
};

// RIP_NIGHT=3600 plays an hour.
TEST(Versions, AfterANightEachPlaceHasTheWholeNewestVersion) {
  const char* seconds = std::getenv("RIP_NIGHT");
  // Without RIP_NIGHT the seed is the same in each run, which lasts 12 seconds and then the time
  // to finish. With it the seed is new, and the trace names it when a check fails.
  const unsigned seed = seconds ? std::random_device()() : 1;
  SCOPED_TRACE(seed);
  Night night(seed);
  night.play(seconds ? std::atoi(seconds) : 12);
  night.judge();
  if (testing::Test::HasFailure()) std::cout << night.log();
}

}  // namespace
}  // namespace rip
