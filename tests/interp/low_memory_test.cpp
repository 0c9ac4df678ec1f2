// The order in which memory is given up, and who may bar what.
#include "core/interp/low_memory.h"

#include <vector>

#include "memory/mm.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// A log of the actions in the order they ran. It is a global because the actions are lambdas
// without captures.
std::string purged;

class LowMemorySequence : public InterpreterTest {
 protected:
  LowMemorySequence() {
    purged.clear();
    // The comma expression logs the action and then returns true, which reports that memory was
    // given up.
    set_purge_action(PurgeAction::image_tables, [](int) { return purged += "tables ", true; });
    set_purge_action(PurgeAction::partial_paint, [](int) { return purged += "paint ", true; });
    set_purge_action(PurgeAction::halftone_forms, [](int) { return purged += "forms ", true; });
  }
  // The actions are registered outside the fixture, so they are taken out again before another
  // test can trigger them.
  ~LowMemorySequence() override {
    for (PurgeAction action :
         {PurgeAction::image_tables, PurgeAction::partial_paint, PurgeAction::halftone_forms}) {
      set_purge_action(action, nullptr);
    }
  }

  // Feeds each returned step back in until the result is no longer positive, then returns the log
  // and empties it for the next call.
  static std::string all_steps(uint32_t mask) {
    for (int step = 0; (step = handle_low_memory(step, mask)) > 0;) {
    }
    return std::exchange(purged, "");
  }
};

TEST_F(LowMemorySequence, MasksChooseAndAPageIsPaintedOnce) {
  EXPECT_EQ(all_steps(kPurgeAll), "tables paint tables forms ");
  EXPECT_EQ(all_steps(kPurgeUsual), "tables paint tables ");
  EXPECT_EQ(all_steps(kPurgeWithoutPainting), "tables ");
  // An action that raises an error makes the call return -1, which also ends a loop such as the
  // one in all_steps.
  set_purge_action(PurgeAction::partial_paint, [](int) { return raise_error(PsError::ioerror); });
  EXPECT_EQ(handle_low_memory(0, kPurgePartialPaint), -1);
}

TEST_F(LowMemorySequence, WhatALockPutsOffIsTakenUpBehindIt) {
  attention_needed = false;
  {
    // The lock leaves out the paint and the second round of tables. The flag is raised when the
    // lock goes out of scope, not while it is held.
    PartialPaintLock lock;
    EXPECT_EQ(all_steps(kPurgeUsual), "tables ");
    EXPECT_FALSE(attention_needed);
  }
  EXPECT_TRUE(std::exchange(attention_needed, false));
  SuspendLowMemory suspended;
  EXPECT_EQ(all_steps(kPurgeAll), "");
}

TEST_F(LowMemorySequence, WhatWasNotFoundIsSearchedAgainOnlyWhenMemoryHasChanged) {
  static int searches;
  searches = 0;
  set_purge_action(PurgeAction::image_tables, nullptr);
  set_purge_action(PurgeAction::partial_paint, [](int) { return ++searches, false; });
  std::vector<void*> blocks;
  while (!mm_memory_low()) blocks.push_back(mm_alloc(mm_pool_temp, 1 << 16));
  // A thousand calls cost one search, since the first found nothing. The extra block allocated
  // afterwards counts as a change and permits one more.
  for (int i = 0; i < 1000; ++i) EXPECT_TRUE(low_memory_loop());
  EXPECT_EQ(searches, 1);
  blocks.push_back(mm_alloc(mm_pool_temp, 1 << 16));
  EXPECT_TRUE(low_memory_loop());
  EXPECT_EQ(searches, 2);
  for (void* block : blocks) mm_free(mm_pool_temp, block, 1 << 16);
  EXPECT_FALSE(mm_memory_low());
}

// The page is painted for an operator that has found no memory, which then begins again.
TEST_F(LowMemorySequence, AnOperatorWithoutMemoryIsTriedAgainBehindAPaint) {
  low_memory_init();
  static std::vector<void*> page;
  set_purge_action(PurgeAction::image_tables, nullptr);
  set_purge_action(PurgeAction::partial_paint, [](int level) {
    // Gives nothing at level 0 or once the page is gone, otherwise frees every block.
    if (level == 0 || page.empty()) return false;
    for (void* block : page) mm_free(mm_pool_temp, block, 1 << 16);
    page.clear();
    return true;
  });
  {
    // Allocates until mm_alloc returns null. The mode ends with this block, before the program
    // runs.
    LowMemoryMode quiet(kNoVMerror);
    while (void* block = mm_alloc(mm_pool_temp, 1 << 16)) page.push_back(block);
  }
  EXPECT_EQ(run("60000 array length 60000 eq"), "true");
  EXPECT_TRUE(page.empty());
}

TEST_F(LowMemorySequence, ReservesAreTestedAndGivenBack) {
  // Multiplied out, the modest requests come to 400,000 and the greedy one to about a thousand
  // million. Repeating the modest test shows that the failed one kept nothing.
  const ReserveRequest modest[] = {{1000, 100}, {100000, 3}}, greedy[] = {{1 << 20, 1000}};
  EXPECT_TRUE(reserve_test(modest));
  EXPECT_FALSE(reserve_test(greedy));
  EXPECT_TRUE(reserve_test(modest));
  EXPECT_EQ(purged, "");
}

}  // namespace
}  // namespace rip
