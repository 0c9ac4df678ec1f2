// A filter that reads a colour profile as its reader does: the header, the tags, and back again.
#include "core/devices/filters/channel_stream.h"

#include "core/devices/device_stubs.h"
#include "core/devices/filters/external_filter.h"
#include "tests/devices/fixture.h"

namespace rip {
namespace {

using Reader = DeviceStubs<struct ProfileReader>;

// What the filter is expected to deliver. read_profile has a fixed signature and so finds it here,
// and it empties it when it has come to its end.
std::string profile;

// Gives only the bytes that arrived: fewer than asked at the end of the data, and none when the
// read reports an error below zero.
std::string read_at(int32_t handle, int64_t position, int32_t count) {
  std::string bytes(size_t(count), '\0');
  EXPECT_TRUE(kChannelStream.stream_seek(handle, position));
  bytes.resize(size_t(std::max(kChannelStream.stream_read(handle, bytes.data(), count), 0)));
  return bytes;
}

// The first byte is the highest, as numbers are stored in ICC profiles: 00 00 01 02 gives 258.
int32_t number(const std::string& bytes) {
  int32_t value = 0;
  for (char byte : bytes) value = value << 8 | uint8_t(byte);
  return value;
}

// Does all its reading in one call and then reports the end. The signature "acsp" stands at 36 and
// the number of tags at 128, followed by 12 bytes for each tag: for tag 2 the offset is at 160 and
// the size at 164. Counting down makes it seek backwards through the table.
int32_t read_profile(device_entry* device, int32_t, uint8_t*, int32_t) {
  int32_t handle = kChannelStream.stream_open(static_cast<filter_channel*>(device));
  EXPECT_EQ(read_at(handle, 36, 4), "acsp");
  for (int32_t tag = number(read_at(handle, 128, 4)); tag-- > 0;) {
    int32_t offset = number(read_at(handle, 136 + 12 * tag, 4)),
            size = number(read_at(handle, 140 + 12 * tag, 4));
    EXPECT_TRUE(read_at(handle, offset, size) == profile.substr(size_t(offset), size_t(size)));
  }
  EXPECT_FALSE(kChannelStream.stream_seek(handle, -1));
  // Three bytes are left there, so a request for ten must give three and no error.
  EXPECT_EQ(read_at(handle, int64_t(profile.size()) - 3, 10).size(), 3u);
  profile.clear();
  return Reader::accept(kChannelStream.stream_close(handle));
}

device_type reader_type = [] {
  device_type type = Reader::type(951, 0);
  type.open_file = [](device_entry*, const char*, int32_t) { return Reader::accept(1); };
  type.read_file = read_profile;
  type.close_file = type.abort_file = [](device_entry*, int32_t) { return Reader::accept(); };
  type.dismount_device = [](device_entry*) { return Reader::accept(); };
  return type;
}();

using ChannelStream = DevicesTest;

TEST_F(ChannelStream, SeeksToAndFroInAProfileOfManyBuffers) {
  std::ifstream file("/usr/share/color/icc/ITULab.icc", std::ios::binary);
  profile.assign(std::istreambuf_iterator<char>(file), {});
  ASSERT_GT(profile.size(), 40000u);
  // The job reads the "x" before it adds the filter. Position 0 of the stream must therefore be
  // where the filter began, not the start of the file.
  folder_.write("profile", "x" + profile);
  register_device_type(&reader_type);
  EXPECT_EQ(run("/Profile << /FilterType (d) /FilterNumber 951 >> externalfilter clear "
                "(profile) (r) file dup read pop pop /Profile filter read"),
            "false");
  // Only read_profile empties it, so this shows that the profile was read through and the job did
  // not just meet an early end.
  EXPECT_EQ(profile, "");
  run("/Profile -1 externalfilter");  // it would outlast this interpreter
}

}  // namespace
}  // namespace rip
