// Configuration through the os device.
#include "core/devices/config_io.h"

#include <filesystem>

#include "tests/devices/fixture.h"

namespace rip {
namespace {

using ConfigIoTest = DevicesTest;

TEST_F(ConfigIoTest, aFileIsReplacedAndReadBackAndNothingElseStays) {
  const DeviceCfgIo io(*device_list);
  fwError error;
  FwCfgNode root;
  FwCfgError cause;
  EXPECT_EQ(FwCfgParseFile(error, "Config/Set", root, cause, {}, io), FwCfgResult::file_failed);
  EXPECT_TRUE(error.is(fwErrorNonExistent));
  // The same error object serves for all the calls, so it is cleared before the next.
  FwErrorClear(error);

  // The short file comes after the long one, so anything left of the 3000 keys would show. `root`
  // is used again as well, and parsing must replace what it holds.
  for (int32_t count : {3000, 2}) {
    FwCfgNode written;
    for (int32_t i = 0; i < count; ++i) FwCfgNodeAdd(written, "Key", FwCfgNode(i));
    ASSERT_EQ(FwCfgWriteFile(error, "Config/Set", written, {}, io), FwCfgResult::ok);
    ASSERT_EQ(FwCfgParseFile(error, "Config/Set", root, cause, {}, io), FwCfgResult::ok);
    EXPECT_EQ(FwCfgFormat(root), FwCfgFormat(written));
  }
  EXPECT_EQ(folder_.read("Config/Set"), "/Key 0\r\n/Key 1\r\n");
  EXPECT_TRUE(std::filesystem::is_empty(folder_ / "tmp"));

  // Config/Set is a file, so nothing can be put below it. The failed write must clear away its
  // temporary file too.
  EXPECT_EQ(FwCfgWriteFile(error, "Config/Set/Below", root, {}, io), FwCfgResult::file_failed);
  EXPECT_TRUE(std::filesystem::is_empty(folder_ / "tmp"));
}

}  // namespace
}  // namespace rip
