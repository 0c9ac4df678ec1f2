// A table of configuration keys on its way from a plug-in to the program.
#include "host/plugins/config_keys.h"

#include <gtest/gtest.h>

#include <cstring>

#include "plugins/support/config_keys.h"

namespace rip {
namespace {

// The offsets lay out one record: the text takes bytes 0 to 256, the integer starts at the next
// multiple of 4, 260, and four reals of 4 bytes run from 264 to 280. That end is kRecordSize, so a
// record one byte shorter has to be refused.
constexpr ConfigKey kKeys[] = {
    {.kind = ConfigKind::text,
     .key = "/Folder",
     .offset = 0,
     .size = 257,
     .flags = kConfigPathText},
    {.kind = ConfigKind::integer, .key = "/Copies", .offset = 260, .lower = 1, .upper = 99},
    {.kind = ConfigKind::reals, .key = "", .offset = 264, .size = 4, .optional = true},
};
constexpr size_t kRecordSize = 280;

// The size is asked for first and the block made exactly that long, so its last byte belongs to
// the table. The tests below rely on this when they damage it.
std::vector<char> packed(std::span<const ConfigKey> keys) {
  std::vector<char> block(plugin::pfi_key_table_size(keys));
  plugin::pfi_key_table_copy(block.data(), keys);
  return block;
}

TEST(ConfigKeys, TravelWhole) {
  EXPECT_EQ(plugin::pfi_key_table_size({kKeys, 1}), 113u);
  const std::vector<char> block = packed(kKeys);
  std::vector<ConfigKey> keys;
  ASSERT_TRUE(read_config_keys(block, kRecordSize, keys));
  ASSERT_EQ(keys.size(), std::size(kKeys));
  for (size_t i = 0; i < keys.size(); i++) {
    EXPECT_STREQ(keys[i].key, kKeys[i].key);
    EXPECT_EQ(keys[i].kind, kKeys[i].kind);
    EXPECT_EQ(keys[i].offset, kKeys[i].offset);
    EXPECT_EQ(keys[i].size, kKeys[i].size);
    EXPECT_EQ(keys[i].lower, kKeys[i].lower);
    EXPECT_EQ(keys[i].upper, kKeys[i].upper);
    EXPECT_EQ(keys[i].flags, kKeys[i].flags);
    EXPECT_EQ(keys[i].optional, kKeys[i].optional);
  }
}

TEST(ConfigKeys, TablesThatReachOutsideAreRefused) {
  std::vector<ConfigKey> keys;
  std::vector<char> block = packed(kKeys);
  EXPECT_FALSE(read_config_keys(block, kRecordSize - 1, keys)) << "a value outside the record";
  // Three entries are the three keys; the cut falls just before the entry that closes the table.
  EXPECT_FALSE(read_config_keys({block.data(), 3 * sizeof(ConfigKeyEntry)}, kRecordSize, keys))
      << "no closing entry";
  EXPECT_FALSE(read_config_keys({}, kRecordSize, keys));

  // The last byte is the zero that ends the last key's text.
  block.back() = 'x';
  EXPECT_FALSE(read_config_keys(block, kRecordSize, keys)) << "a key without an end";

  block = packed(kKeys);
  // Just 16 below 2^32: a check that added even a small length to it in 32 bits would wrap round
  // to a position inside the block.
  const uint32_t far = 0xFFFFFFF0;
  std::memcpy(block.data() + offsetof(ConfigKeyEntry, key), &far, sizeof(far));
  EXPECT_FALSE(read_config_keys(block, kRecordSize, keys)) << "a key outside the block";
}

}  // namespace
}  // namespace rip
