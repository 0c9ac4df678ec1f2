// The disk of the page buffers is short of room, and has some again; the machine is short of
// memory.
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <fstream>
#include <random>

#include "tests/server/server.h"

namespace rip {
namespace {

using namespace std::string_literals;

using Names = std::vector<std::string>;

// From now on what this process mounts is seen only by itself and its children.
bool have_own_mounts() {
  // Both are read before unshare, because in a new user namespace getuid and getgid give the
  // overflow id until the maps are written.
  const std::string user = std::to_string(getuid()), group = std::to_string(getgid());
  if (unshare(CLONE_NEWNS) != 0) {
    if (unshare(CLONE_NEWUSER | CLONE_NEWNS) != 0) return false;
    // The kernel lets an unprivileged process write gid_map only after setgroups is denied. These
    // streams are temporaries that close at their semicolons, so the three writes arrive in this
    // order.
    std::ofstream("/proc/self/setgroups") << "deny";
    std::ofstream("/proc/self/uid_map") << user + " " + user + " 1";
    std::ofstream("/proc/self/gid_map") << group + " " + group + " 1";
  }
  // A new namespace may still share its mounts with the old one; without MS_PRIVATE the small
  // disks could show up outside.
  return mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

class FullDisk : public testing::Test, public Server {
 protected:
  void SetUp() override {
    // Flags of 0 make a new mount, where the default would remount one that does not exist yet. It
    // comes before CNTL is written, as the mount would hide a file already there. A skip leaves
    // out the test's body, but not TearDown.
    if (!have_own_mounts() || !resize_disk(200, 0)) GTEST_SKIP() << "no disk can be mounted here";
    dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 1 >>");
    set("ConfigureRIP", "/DiskFree 100");
  }
  void TearDown() override { umount2((dv / "PageBuffers").c_str(), MNT_DETACH); }

  // Remounting keeps the files and changes the limits; tmpfs refuses a size below what is in use,
  // and the result is then false. For files, 0 means no limit: resize_disk(80) passes
  // "size=80m,nr_inodes=0".
  bool resize_disk(int megabytes, unsigned long flags = MS_REMOUNT, int files = 0) {
    const std::string size =
        "size=" + std::to_string(megabytes) + "m,nr_inodes=" + std::to_string(files);
    return mount("none", (dv / "PageBuffers").c_str(), "tmpfs", flags, size.c_str()) == 0;
  }
};

TEST_F(FullDisk, JobsThatHaveNotBegunWaitForRoom) {
  drop("a", "%!\n(running) = flush { (%os%go) status { exit } if } loop");
  drop("b", "%!\nshowpage");
  drop("c", "%!\nshowpage");
  start();
  wait_for("running");
  ASSERT_TRUE(resize_disk(1));
  dv.write("go", "");
  wait_for("Waiting for disk space");
  EXPECT_EQ(stop(), 0);
  EXPECT_EQ(files("Spool"), (Names{"b", "c"}));

  start();
  wait_for("Waiting for disk space");
  ASSERT_TRUE(resize_disk(80));  // still below the limit
  wait_for_all();
  EXPECT_EQ(files("Output"), (Names{"1. b00.TIF", "1. c00.TIF"}));
  EXPECT_EQ(count_of(said().substr(0, said().find("Setup loaded")), "Waiting for disk"), 1)
      << said();
}

// Its first page is through when the disk is full in the middle of the second.
class FullDiskOf : public FullDisk, public testing::WithParamInterface<const char*> {};

TEST_P(FullDiskOf, TheRunningJobGoesOnWhenThereIsRoom) {
  if (GetParam() == "riphost"s) use_riphost();
  set(kProof, "/HWResolution [1000 1000]");
  set("ConfigureRIP", "/DiskFree 1");
  start();
  wait_for("Publishing", 2);
  // The second page has 1000 by 2000 samples, one for each pixel, since 72 by 144 points are 1 by
  // 2 inches. Random pieces of 100 bytes keep them from compressing well.
  drop("a",
       "%!\n/noise 1000 string def 0 1 999 { noise exch rand 255 and put } for showpage "
       "(running) = flush { (%os%go) status { exit } if } loop 72 144 scale "
       "1000 2000 8 [1000 0 0 2000 0 0] { noise rand 900 mod 100 getinterval } image showpage");
  wait_for("finished on");
  ASSERT_TRUE(resize_disk(8));
  // 15 << 19 is 7864320 bytes, which leaves at most 524288 of the 8 megabytes, far less than the
  // 2000000 samples to come.
  dv.write("PageBuffers/something else", std::string(15 << 19, 'x'));
  dv.write("go", "");
  wait_for("Waiting for disk space");
  fs::remove(dv / "PageBuffers/something else");
  wait_for_all();
  EXPECT_EQ(files("Output"), (Names{"1. a00.TIF", "2. a00.TIF"})) << said();
  EXPECT_EQ(files("ERROR"), Names());
}
INSTANTIATE_TEST_SUITE_P(Programs, FullDiskOf, testing::Values("ripserver", "riphost"));

// Else the page would be output again after a power cut.
TEST_F(FullDisk, ThatAPageIsOutIsWrittenDownWhenThereIsRoom) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 2 >>");
  set("ConfigureRIP", "/DiskFree 1");
  drop("a",
       "(%pagefiles%) << /OutputState (Off) >> setdevparams showpage (running) = flush "
       "{ (%os%go) status { exit } if } loop");
  start();
  wait_for("running");
  ASSERT_TRUE(resize_disk(2));
  // Every piece is flushed, so a full disk fails the stream at once, and that ends the loop.
  std::ofstream filler(dv / "PageBuffers/filler");
  while (filler << std::string(4096, 'x') << std::flush) continue;
  filler.close();
  dv.write("go", "");
  wait_for("finished on");
  drop("b", "showpage");
  wait_for("Waiting for disk space");  // so the first job has ended
  // The second job was only there to show by its waiting that the first is over. It goes before
  // the filler does, or it could start in the room that this gives.
  fs::remove(dv / "Spool/Proof/b");
  fs::remove(dv / "PageBuffers/filler");
  wait_until([&] { return count_of(dv.read("PageBuffers/CNTL"), "/Held [ 0 ]") > 0; });
}

TEST_F(FullDisk, WhatJobsHaveLeftBehindMakesWay) {
  set("ConfigureRIP", "/DiskFree 2");
  ASSERT_TRUE(resize_disk(10));
  fs::create_directory(dv / "PageBuffers/work");
  fs::create_directory_symlink(dv / "PageBuffers/work", dv / "WorkSpace");
  // 140 times 65000 are 9100000 bytes of the disk's 10485760, so at most 1385760 stay free, less
  // than the 2 megabytes asked for. The job does not delete its file itself, so the next one
  // depends on its being cleared away.
  drop("a", "%!\n(%tmp%left) (w) file 140 { dup 65000 string writestring } repeat closefile");
  drop("b", "%!\nshowpage");
  start();
  wait_for_all();
  EXPECT_EQ(files("Output"), Names{"1. b00.TIF"}) << said();
}

TEST_F(FullDisk, APageThatFailedMeanwhileComesOutWhenThereIsRoom) {
  ASSERT_TRUE(resize_disk(80));
  fs::remove_all(dv / "Output");
  dv.write("Output", "in the way");
  drop("a", "showpage");
  start();
  wait_for("it is held");
  wait_for("Free disk space gone below");
  // The way is cleared first, because the room that comes next is what brings the held page out.
  fs::remove(dv / "Output");
  ASSERT_TRUE(resize_disk(200));
  wait_until([&] { return files("PageBuffers", ".PGB").empty(); });
  EXPECT_EQ(files("Output"), Names{"1. a00.TIF"});
}

// Small pages use up the files of a disk before its bytes.
TEST_F(FullDisk, KeptPagesMakeWayForMoreFiles) {
  constexpr int kFiles = 100;
  set("ConfigureRIP", "/DiskFree 1");
  // tmpfs cannot be given a limit on files by a remount when it was mounted without one. So a new
  // disk replaces that of SetUp, and CNTL has to be written again.
  umount2((dv / "PageBuffers").c_str(), MNT_DETACH);
  ASSERT_TRUE(resize_disk(200, 0, kFiles));
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 >>");
  for (int i = 0; i < 3; ++i) drop(std::to_string(i), "25 { showpage } repeat");
  start();
  wait_for("finished on", 75);
  stop();
  // The server is stopped while its file is changed. The 75 pages so far and the 75 to come are
  // more than the 100 files of the disk.
  dv.write("PageBuffers/CNTL", changed(dv.read("PageBuffers/CNTL"), "/DeleteMode 1"));
  for (int i = 3; i < 6; ++i) drop(std::to_string(i), "25 { showpage } repeat");
  start();
  wait_for("finished on", 75);
  EXPECT_EQ(files("ERROR"), Names());
}

// A banner's file is larger than what the limit leaves.
TEST_F(FullDisk, KeptPagesMakeWayForTheNextOnesFile) {
  set("ConfigureRIP", "/DiskFree 1");
  ASSERT_TRUE(resize_disk(14));
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 >>");
  fs::create_directory(dv / "PageBuffers/out");
  fs::remove_all(dv / "Output");
  fs::create_directory_symlink(dv / "PageBuffers/out", dv / "Output");
  const std::string page =
      "%!\n<< /PageSize [2048 1024] >> setpagedevice /noise 2048 string def 0 1 2047 { noise exch "
      "rand "
      "255 and put } for 2048 1024 scale 2048 1024 8 [2048 0 0 1024 0 0] { noise rand 1000 mod "
      "1000 "
      "getinterval } image showpage";
  start();
  for (int i = 0; i < 8; ++i) {
    drop(std::to_string(i), page);
    wait_until([&] { return files("Output", ".TIF").size() == 1; });
    wait_for("finished on", i + 1);
    // The file is deleted only when its page is finished. Output then takes no lasting room, and
    // the next pass can wait for exactly one file again.
    for (const auto& file : fs::directory_iterator(dv / "PageBuffers/out/Proof")) fs::remove(file);
  }
}

// Only their own job deletes them, and it needs room, too.
TEST_F(FullDisk, PagesForAFlatLeaveRoomToPutItTogether) {
  fs::create_directory(dv / "PageBuffers/saving");
  fs::remove(dv / "MediaSavingDir");
  fs::create_directory_symlink(dv / "PageBuffers/saving", dv / "MediaSavingDir");
  set(kProof, "/MediaSaving true /MediaWidth 120.0 /MediaLength 60.0");
  set("ConfigureRIP", "/DiskFree 1");
  ASSERT_TRUE(resize_disk(20));
  std::mt19937 random;
  std::string noise(2 << 20, ' ');
  // Values from 64 to 191 hold no line end and no Ctrl-D. The 2 << 20 bytes are just the 2048 by
  // 1024 samples that image reads, behind the single newline that ends its name.
  for (char& byte : noise) byte = char(64 + random() % 128);
  for (int i = 0; i < 12; ++i) {
    drop(std::to_string(i),
         "%!\n<< /PageSize [2048 1024] >> setpagedevice 2048 1024 scale "
         "2048 1024 8 [2048 0 0 1024 0 0] { currentfile 2048 string readstring pop } image\n" +
             noise + "\nshowpage");
  }
  start();
  wait_until([&] { return files("Spool").empty(); });
  EXPECT_GE(count_of(said(), "has the pages"), 2) << said();
  EXPECT_EQ(count_of(said(), "Waiting for disk"), 0) << said();
}

// It takes a while, in which the server is stopped, or killed.
TEST_F(FullDisk, AJobPrintsOnceAlsoWhenItsFileIsJustBeingCopied) {
  // A rename cannot cross from one file system to another, so the finished job is copied, and its
  // 300 megabytes give time to stop the server in between.
  fs::create_directory(dv / "PageBuffers/done");
  fs::create_directory_symlink(dv / "PageBuffers/done", dv / "Complete");
  set("Inputs", "/Scan 1 /SizeWait 0 /DelOK false");
  set("ConfigureRIP", "/DiskFree 0");
  ASSERT_TRUE(resize_disk(900));
  const std::string job = "showpage " + std::string(300 << 20, ' ');
  for (const int signal : {SIGTERM, SIGKILL}) {
    const std::string name = "job " + std::to_string(signal);
    drop(name, job);
    start();
    wait_until([&] { return !files("Complete", ".copy000").empty(); });
    stop(signal);
    EXPECT_EQ(files("Spool"), Names{name});
    start();
    wait_until([&] { return files("Spool").empty(); });
    EXPECT_EQ(count_of(said(), "File \"" + name), 0) << said();
    stop();
    EXPECT_EQ(files("Complete"), Names{name});
    fs::remove(dv / ("Complete/" + name));
  }
  EXPECT_EQ(files("Output").size(), 2u);
}

TEST_F(FullDisk, AFinishedFileFollowsWhenThereIsRoomForItAndPrintsOnce) {
  fs::create_directory(dv / "PageBuffers/done");
  fs::create_directory_symlink(dv / "PageBuffers/done", dv / "Complete");
  set("Inputs", "/Scan 1 /SizeWait 0 /DelOK false");
  set("ConfigureRIP", "/DiskFree 0");
  ASSERT_TRUE(resize_disk(4));
  const std::string job = "showpage " + std::string(5 << 20, ' ');
  drop("a", job);
  start();
  wait_for("File \"a\" ");
  platform::sleep_milliseconds(2100);  // and a few scans
  EXPECT_EQ(count_of(said(), "Spool: move"), 1) << said();
  EXPECT_EQ(stop(), 0);
  start();
  drop("b", "showpage");
  wait_for("File \"b\" ");
  ASSERT_TRUE(resize_disk(20));
  wait_until([&] { return files("Spool").empty(); });
  // Even after a restart the server has to know that this job is printed and only its file is left
  // to move.
  EXPECT_EQ(count_of(said(), "File \"a\" "), 0) << said();
  EXPECT_EQ(dv.read("Complete/a"), job);
}

TEST(TiffPages, OneThatIsTooLargeIsHeldUntilSomebodyAsks) {
  Server server;
  server.set(Server::kProof, "/HWResolution [2400 2400]");
  // At 2400 dpi this is 70000 by 63000 pixels. At a byte each they are 4410000000 bytes, beyond
  // the 4294967296 that the 32-bit offsets of TIFF reach.
  server.drop("large", "<< /PageSize [2100 1890] >> setpagedevice 0 0 9 9 rectfill showpage");
  EXPECT_EQ(count_of(server.run(), "The page is too large for a TIFF file"), 1);
  server.drop("small", "showpage");
  server.start();
  server.wait_for("finished on");
  EXPECT_EQ(count_of(server.said(), "large"), 0) << server.said();
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // these need memory themselves
// The system would end the server, which has a limit that goes by the size of the machine.
TEST(FullMachine, SamplesGoToDiskWhenOtherProgramsHaveTheMemory) {
  Server server;
  server.dv.write("meminfo", "MemTotal: 2000000 kB\nMemAvailable: 50000 kB\nSwapFree: 0 kB\n");
  if (!have_own_mounts() ||
      mount((server.dv / "meminfo").c_str(), "/proc/meminfo", nullptr, MS_BIND, nullptr) != 0) {
    GTEST_SKIP() << "nothing can be mounted here";
  }
  // A picture has 4000 by 4000 samples in 3 colours, 48000000 bytes, and five make 240000000.
  // Being .2 high, they stack without overlapping.
  server.drop("a",
              "%!\n/row 12000 string def 0 1 11999 { row exch rand 255 and put } for 72 144 scale "
              "5 { 4000 4000 8 [4000 0 0 20000 0 0] { row } false 3 colorimage 0 .2 translate } "
              "repeat showpage");
  server.start();
  server.wait_for("gave 1 page");
  // VmHWM is the peak of resident memory in kilobytes, and it can be read only while the process
  // lives. If the line is missing, most stays 0 and the first check fails.
  std::ifstream status("/proc/" + std::to_string(server.process()) + "/status");
  std::string name;
  int most = 0;
  while (status >> name && name != "VmHWM:") continue;
  status >> most;
  umount2("/proc/meminfo", MNT_DETACH);
  EXPECT_GT(most, 0);
  EXPECT_LT(most, 200000) << "kilobytes, of 240000 in pictures";
}
#endif

}  // namespace
}  // namespace rip
