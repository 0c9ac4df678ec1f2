/*
 * Checks integer conversions that clamp to the range of the target type, and the hooks that
 * FpControlInit installs for allocation, release, polling and fatal errors. The hooks stay
 * installed until the next FpControlInit, so the last test ends by installing default parameters.
 */
#include "framework/control.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <cstring>
#include <thread>

#include "framework/integers.h"

namespace rip {
namespace {

TEST(Integers, Bounds) {
  // The low 32 bits of 2^40 are zero, so a plain cast would give 0 here instead of the limit.
  EXPECT_EQ(bounded<int32_t>(int64_t{1} << 40), INT32_MAX);
  EXPECT_EQ(bounded<int32_t>(-(int64_t{1} << 40)), INT32_MIN);
  EXPECT_EQ(bounded<uint32_t>(int64_t{-5}), 0u);
  EXPECT_EQ(bounded<int64_t>(UINT64_MAX), INT64_MAX);
  EXPECT_EQ(bounded<int32_t>(uint64_t{7}), 7);
}

TEST(Integers, FromDoubles) {
  EXPECT_EQ(integer_from_double<int32_t>(-1.9), -1);
  EXPECT_EQ(integer_from_double<int32_t>(2147483647.5), INT32_MAX);
  EXPECT_EQ(integer_from_double<int32_t>(-1e300), INT32_MIN);
  // 2^63 is one more than INT64_MAX, which a double cannot hold exactly, so the range has to be
  // judged before the cast.
  EXPECT_EQ(integer_from_double<int64_t>(9223372036854775808.0), INT64_MAX);
  EXPECT_EQ(integer_from_double<int64_t>(-9223372036854775808.0), INT64_MIN);
  EXPECT_EQ(integer_from_double<uint64_t>(18446744073709551616.0), UINT64_MAX);
  EXPECT_EQ(integer_from_double<uint64_t>(9223372036854775808.0), uint64_t{1} << 63);
  EXPECT_EQ(integer_from_double<uint8_t>(-0.5), 0);
  EXPECT_EQ(integer_from_double<int32_t>(NAN), 0);
}

TEST(Control, HooksServeAllocationAndPolls) {
  static size_t allocated;
  FcControlParams params;
  // The 0xFF fill makes sure that the zeros seen below come from fcMemZero. Sizes above 1000 play
  // the part of exhausted memory.
  params.allocate = [](size_t size) -> void* {
    allocated = size;
    return size > 1000 ? nullptr : std::memset(std::malloc(size), 0xFF, size);
  };
  params.release = std::free;
  params.poll = [](bool wait, bool may_abort) { return !wait && may_abort; };
  params.fatal = [](const std::string& text) { std::fprintf(stderr, "hook: %s", text.c_str()); };
  FpControlInit(params);
  char* block = static_cast<char*>(FcMemAlloc_INTERNAL(10, fcMemMustSucceed | fcMemZero));
  EXPECT_EQ(allocated, 10u);
  EXPECT_EQ(std::string(block, 10), std::string(10, '\0'));
  FcMemFree_INTERNAL(block);
  EXPECT_EQ(FcMemAlloc_INTERNAL(1001, fcMemMayFail), nullptr);
  // The exit happens in a child process, so the hooks remain usable afterwards.
  EXPECT_EXIT(FcMemAlloc_INTERNAL(1001, fcMemMustSucceed), testing::ExitedWithCode(1),
              "hook: Run out of memory");
  EXPECT_TRUE(FcControlPoll(false, true));
  EXPECT_FALSE(FcControlPoll(false, false));
  EXPECT_TRUE(FpIsMainThread());
  std::thread([] { EXPECT_FALSE(FpIsMainThread()); }).join();
  FpControlInit({});
  EXPECT_FALSE(FcControlPoll(false, true));
}

}  // namespace
}  // namespace rip
