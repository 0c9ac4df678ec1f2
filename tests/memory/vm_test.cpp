/*
 * Checks the memory that save and restore work on, local and global. An allocation belongs to the
 * save level at which it is made; a restore drops what came after the save, and mm_vm_is_newer
 * compares the level of an address with a given one. The tests watch addresses, pool sizes and the
 * contents of older blocks as levels come and go. They run between mm_init and mm_shutdown, start
 * at level 0 and save levels in rising order.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <vector>

#include "memory/mm.h"

namespace rip {
namespace {

constexpr size_t kVmMegabyte = 0x100000;

class VmTest : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(mm_init({1024 * kVmMegabyte, 512 * kVmMegabyte, 0, true})); }
  void TearDown() override { mm_shutdown(); }
};

TEST_F(VmTest, allocationsAreAlignedAndApart) {
  EXPECT_TRUE(mm_vm_alloc_string(mm_vm_local, 0));
  char* text = static_cast<char*>(mm_vm_alloc_string(mm_vm_local, 17));
  char* next = static_cast<char*>(mm_vm_alloc_string(mm_vm_local, 1));
  EXPECT_EQ(reinterpret_cast<uintptr_t>(text) % 16, 0u);
  // 17 bytes round up to 32, the next multiple of 16.
  EXPECT_EQ(next - text, 32);
  void* objects = mm_vm_alloc_objects(mm_vm_local, 16);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(objects) % 16, 0u);
  LowMemoryMode quiet(kNoVMerror);
  // SIZE_MAX wraps to 0 when it is rounded up to 16, and SIZE_MAX - 20 rounds to the last multiple
  // of 16 before the wrap. 1 << 40 does not wrap, but exceeds the address space.
  for (size_t size : {SIZE_MAX, SIZE_MAX - 20, size_t{1} << 40}) {
    EXPECT_EQ(mm_vm_alloc_string(mm_vm_local, size), nullptr);
  }
}

TEST_F(VmTest, levelsTellNewerFromOlder) {
  const auto allocate = [](mm_pool* vm) { return mm_vm_alloc_objects(vm, 32); };
  void* oldest = allocate(mm_vm_local);
  void* global0 = allocate(mm_vm_global);
  mm_vm_save(1);
  void* local1 = allocate(mm_vm_local);
  void* global1 = allocate(mm_vm_global);
  mm_vm_save(2);
  mm_vm_save(3);
  void* local3 = allocate(mm_vm_local);
  void* global3 = allocate(mm_vm_global);  // level 2: global VM follows no further

  EXPECT_FALSE(mm_vm_is_newer(0, nullptr));
  // An address on the stack belongs to no VM and is not newer, just like null.
  EXPECT_FALSE(mm_vm_is_newer(0, &local1));
  EXPECT_FALSE(mm_vm_is_newer(0, oldest));
  EXPECT_FALSE(mm_vm_is_newer(0, global0));
  EXPECT_TRUE(mm_vm_is_newer(0, local1));
  EXPECT_TRUE(mm_vm_is_newer(0, global1));
  EXPECT_FALSE(mm_vm_is_newer(1, local1));
  // local3 belongs to level 3 and is newer than 2; global3 stopped at level 2 and is not.
  EXPECT_TRUE(mm_vm_is_newer(2, local3));
  EXPECT_FALSE(mm_vm_is_newer(2, global3));

  mm_vm_restore(2);
  EXPECT_FALSE(mm_vm_is_newer(0, local3));  // gone
  EXPECT_TRUE(mm_vm_is_newer(0, global3));  // a restore to level 2 leaves global VM alone
  mm_vm_restore(1);
  EXPECT_FALSE(mm_vm_is_newer(0, global3));
  EXPECT_TRUE(mm_vm_is_newer(0, global1));
  mm_vm_restore(0);
  EXPECT_FALSE(mm_vm_is_newer(0, global1));
}

TEST_F(VmTest, aRestoreGivesBackJustWhatCameSince) {
  std::vector<std::pair<unsigned char*, size_t>> kept;
  std::mt19937 random(3);
  std::vector<size_t> size_at(33);
  const auto fill = [&](int level) {
    for (int i = 0; i < 300; ++i) {
      const size_t size = random() % 50 == 0 ? random() % 200000 : random() % 400;
      auto* block = static_cast<unsigned char*>(
          i % 2 ? mm_vm_alloc_string(mm_vm_local, size)
                : mm_vm_alloc_objects(mm_vm_local, (size + 15) & ~size_t{15}));
      ASSERT_TRUE(block);
      memset(block, level, size);
      kept.push_back({block, size});
    }
  };
  fill(0);
  std::vector<size_t> count_at(33);
  for (int level = 1; level <= 32; ++level) {
    size_at[level] = mm_pool_size(mm_vm_local);
    count_at[level] = kept.size();
    mm_vm_save(level);
    fill(level);
  }
  for (int level : {20, 19, 5, 1}) {
    // Undoes the save of this level and those after it: at 5, the saves 5 to 18 end together, and
    // the pool is back to its size just before save 5.
    mm_vm_restore(level - 1);
    EXPECT_EQ(mm_pool_size(mm_vm_local), size_at[level]);
    kept.resize(count_at[level]);
    fill(level - 1);  // in what is left at this level, and in new segments
    for (size_t i = 0; i < count_at[level]; ++i) {
      for (size_t j = 0; j < kept[i].second; ++j) ASSERT_LE(kept[i].first[j], level - 1);
    }
  }
}

// vmstatus shows it: small first segments, then steps of 64 KB, and no room is forgotten.
TEST_F(VmTest, segmentsAreRoundedAsTheyAlwaysWere) {
  mm_vm_save(1);
  const size_t before = mm_pool_size(mm_vm_local);
  const auto grown = [&] { return mm_pool_size(mm_vm_local) - before; };
  EXPECT_TRUE(mm_vm_alloc_string(mm_vm_local, 100));
  EXPECT_EQ(grown(), 4096u);
  EXPECT_TRUE(mm_vm_alloc_objects(mm_vm_local, 5008));
  EXPECT_EQ(grown(), 3 * 4096u);
  // The first string took 112 bytes of its 4096 and left 3984, too few for this one, so a step of
  // 64 KB follows.
  EXPECT_TRUE(mm_vm_alloc_string(mm_vm_local, 4096));
  EXPECT_EQ(grown(), 3 * 4096u + 0x10000);
  EXPECT_TRUE(mm_vm_alloc_string(mm_vm_local, 0x10000));
  EXPECT_TRUE(mm_vm_alloc_string(mm_vm_local, 0x10000 - 4096));  // what the second segment has left
  EXPECT_TRUE(mm_vm_alloc_string(mm_vm_local, 4096 - 112));      // what the first has left
  EXPECT_EQ(grown(), 3 * 4096u + 0x20000);
  // The strings have filled their segments to the last byte; what is free lies behind the objects,
  // 8192 - 5008 = 3184 bytes.
  EXPECT_EQ(mm_pool_free_size(mm_vm_local), 2 * 4096u - 5008);
}

}  // namespace
}  // namespace rip
