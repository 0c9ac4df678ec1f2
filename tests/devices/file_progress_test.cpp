// What the operator learns about the files that a job reads.
#include "core/devices/files/file_progress.h"

#include <array>
#include <string>
#include <vector>

#include "core/devices/device_stubs.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

// The listener's callbacks below fill this and the test reads it, clearing it before a new part so
// that the list compared holds that part alone.
std::vector<std::string> events;

TEST_F(DevicesTest, FilesWithinFilesAreFollowed) {
  using Listener = DeviceStubs<struct ListenerDevice>;
  static device_type listener = Listener::type(902, 0);
  listener.open_file = [](device_entry*, const char* name, int32_t) {
    events.push_back(std::string("open ") + name);
    // The open was pushed just before, so the handle is at least 1 and differs between files open
    // together: outer gets 1, inner gets 3.
    return Listener::accept(int32_t(events.size()));
  };
  listener.seek_file = [](device_entry*, int32_t, int64_t* position, Whence whence) {
    // The value of Whence is the index, so the three words must stand in the order of its values
    // 0, 1 and 2.
    events.push_back(std::array{"at ", "left ", "of "}[int(whence)] + std::to_string(*position));
    return Listener::accept(1);
  };
  listener.close_file = [](device_entry*, int32_t) {
    events.emplace_back("close");
    return Listener::accept();
  };
  device_entry* entry = device_entry_create("listener");
  ASSERT_TRUE(entry && device_entry_set_type(entry, &listener));
  entry->flags |= kDeviceMounted;

  folder_.write("inner", "2 3 add");
  folder_.write("outer", "1 (%os%inner) run currentfile 4 string readstring pop 5");
  events.clear();
  run("(%progress%) devmount pop (%progress%) <</DeviceType 9 /Enable true>> setdevparams "
      "(%progress%) <</Slave (listener)>> setdevparams");
  EXPECT_EQ(run("(outer) run"), "1 5 (pop ) true 5");
  // The two programs are 55 and 7 bytes long. The inner file comes to its end and closes while the
  // outer one is still being read.
  EXPECT_EQ(events,
            std::vector<std::string>({"open %os%outer", "of 55", "open %os%inner", "of 7", "left 0",
                                      "at 7", "close", "left 0", "at 55", "close"}));
  // One that was left open is over, and its record goes with the restore.
  events.clear();
  EXPECT_EQ(run("/before save def (outer) (r) file read pop pop before restore"), "");
  progress_update();
  // One byte of the 55 was read, hence 54 left and position 1 at the close.
  EXPECT_EQ(events,
            std::vector<std::string>({"open %os%outer", "of 55", "left 54", "at 1", "close"}));
  // Files for the program's own use are no news.
  events.clear();
  run("(procsets/p) (w) file dup (6) writestring closefile");
  EXPECT_EQ(run("(procsets/p) run"), "6");
  EXPECT_EQ(events, std::vector<std::string>());
  EXPECT_EQ(run("(%progress%) devdismount"), "");
}

}  // namespace
}  // namespace rip
