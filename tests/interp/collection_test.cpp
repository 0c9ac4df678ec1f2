// Collections of PostScript VM between the steps of a program.
#include "core/interp/dict.h"
#include "core/interp/operators.h"
#include "core/interp/vm_format.h"
#include "memory/trace.h"
#include "memory/vm_pool.h"
#include "tests/devices/fixture.h"
#include "tests/fonts/fixture.h"

namespace rip {
namespace {

// Leaves only garbage, and when run after a collection it also overwrites memory that was freed.
// The blank at the end lets more program text follow.
constexpr const char* kLitter = "300 { 60 array 500 string 3 dict pop pop pop } repeat ";

size_t in_use() {
  return mm_pool_size(mm_vm_local) - mm_pool_free_size(mm_vm_local) + mm_pool_size(mm_vm_global) -
         mm_pool_free_size(mm_vm_global);
}

// What these roots reach survives; a pointer held only in a C++ variable doesn't count. The stacks
// are taken as they are now, so operands popped before the call can be freed. The roots are named
// locals because they must last until the collection is done.
size_t collect() {
  Arena& arena = mm_vm_local->vm->arena();
  ps_object held[] = {systemdict, globaldict, userdict, internaldict};
  Root permanent(arena, Rank::exact, ps_object_scan, held, std::end(held));
  Root operands(arena, Rank::exact, ps_object_scan, operand_stack.base, operand_stack.next);
  Root scopes(arena, Rank::exact, ps_object_scan, dictionary_stack.base, dictionary_stack.next);
  Root tables(arena, Rank::exact, ps_vm_roots_scan);
  EXPECT_TRUE(mm_collect(*mm_vm_local->vm));
  return in_use();
}

class CollectionTest : public DevicesTest {
 protected:
  CollectionTest() { vm_format_init(); }

  // A program's own text would be in the way of its restore.
  std::string after_restore(const char* save, const char* program) {
    // The name is run first to leave its save object on the operand stack, where the operator
    // called directly from C++ finds it.
    run_and_keep(save);
    return op::restore() ? run(program) : "no restore";
  }
};

// Nothing tells how large it is, so it could only be kept in part.
TEST_F(CollectionTest, whatLiesInPostScriptMemoryCantBeGuarded) {
  run_and_keep("64 string");
  EXPECT_FALSE(mm_vm_local->vm->arena().messages.guard(operand(0).string));
}

TEST_F(CollectionTest, whatIsHeldReadsTheSameAndRestoreStillPutsBack) {
  // The names defined as null exist before the first save, so later definitions only replace their
  // values.
  run("/a [1 (one) [/deep (er)] 0] def /d 1 dict def 0 1 99 { d exch dup 3 string cvs put } for "
      "/first null def /second null def /part null def /far null def");
  const size_t before = collect();
  run(std::string("/first save def a 1 (two) put d 7 [(seven)] put ") + kLitter);
  // part and far are the only references to their big array and string, and both point into the
  // middle.
  run(std::string(
          "/second save def a 2 (gone) put true setglobal a 3 [(global)] put false setglobal "
          "/part 1000 array dup 501 (middle) put 500 3 getinterval def "
          "/far 9000 string dup 8000 (end) putinterval 8000 3 getinterval def ") +
      kLitter);
  // The order matters: the first value is taken before collect() changes it.
  const size_t littered = in_use(), kept = collect();
  // Two runs of litter, 300 rounds each, at no less than 1400 bytes a round: 840000 bytes.
  EXPECT_GT(littered - kept, 2 * 300 * 1400u);
  EXPECT_LT(kept - before, 24000u);
  // A second collection with nothing new must find nothing more to free.
  EXPECT_EQ(collect(), kept);

  const size_t size = mm_pool_size(mm_vm_local);
  run("3 { 60 array pop } repeat");
  // Small arrays must fit into what was freed, without the pool growing.
  EXPECT_EQ(mm_pool_size(mm_vm_local), size);
  run(kLitter);  // over whatever has been freed by mistake
  EXPECT_EQ(run("a part far d 7 get d 99 get"),
            "[1 (two) (gone) [(global)]] [null (middle) null] (end) [(seven)] (99)");
  // Only what changed since the second save goes back: elements 2 and 3 do, while (two) is older
  // and stays until the first is restored.
  EXPECT_EQ(after_restore("second", "a"), "[1 (two) [/deep (er)] 0]");
  collect();
  EXPECT_EQ(after_restore("first", "a d 7 get"), "[1 (one) [/deep (er)] 0] (7)");
  EXPECT_LE(collect(), before);
}

TEST_F(CollectionTest, recordsAreNotReadAsObjectsAndKeepWhatTheyReferTo) {
  // One byte of f is read here, so (BCD) afterwards shows that the filter kept its place and its
  // source.
  run("/keeper save def [3 4] 0 setdash {dup mul} settransfer /g gstate def "
      "[] 0 setdash {} settransfer "
      "/f (41424344>) /ASCIIHexDecode filter def f read pop pop "
      "/long 70000 longstring def long 69999 7 put "
      "/pair [{1 2 add} bind {(three)}] defineidiom");
  run("save pop g currentgstate pop");
  collect();
  run(kLitter);
  EXPECT_EQ(run("f 9 string readstring pop long 69999 get {1 2 add} bind exec"), "(BCD) 7 (three)");
  EXPECT_EQ(after_restore("keeper", "/f where"), "false");

  run("[5 6] 0 setdash {dup mul} settransfer /g gstate def [] 0 setdash {} settransfer");
  // Overwriting g after the save leaves the old dash and transfer procedure to be found only
  // through the save, and the restore must bring them back.
  run("/keeper save def g currentgstate pop");
  collect();
  run(kLitter);
  EXPECT_EQ(after_restore("keeper", "g setgstate currentdash pop currenttransfer"),
            "[5 6] {dup mul}");
}

TEST_F(CollectionTest, whatOnlyASaveLevelRemembersIsKept) {
  run_and_keep("{(first)} {(second)}");
  vm->user.TransferFunction = operand(1);
  vm->hooks.objects[0] = operand(0);
  run("clear /keeper save def");
  // With the operands cleared as well, only the save level still knows the two procedures.
  vm->user.TransferFunction = vm->hooks.objects[0] = ps_null();
  collect();
  after_restore("keeper", kLitter);
  EXPECT_EQ(written(vm->user.TransferFunction) + written(vm->hooks.objects[0]),
            "{(first)}{(second)}");
}

using FontCollectionTest = FontsTest;

// The same font with the same UniqueID is defined before the collection, after it, and again after
// the restore, and must be accepted each time.
TEST_F(FontCollectionTest, whatIsKnownOfFontsOutlastsACollection) {
  vm_format_init();
  font_info_init();
  const std::string define =
      "/F << /FontType 3 /FontMatrix matrix /FontBBox [0 0 1 1] /Encoding StandardEncoding "
      "/BuildChar {pop pop} /UniqueID 7 >> definefont pop ";
  ASSERT_EQ(outcome("/keeper save def " + define), "");
  collect();
  EXPECT_EQ(outcome(kLitter + define), "");
  run_and_keep("keeper");
  EXPECT_TRUE(op::restore());
  EXPECT_EQ(outcome(define + "/F findfont /UniqueID get"), "7");
}

#if defined(__SANITIZE_ADDRESS__)
TEST_F(CollectionTest, aStringThatHasBeenFreedIsReportedWhenItIsTouched) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // the clock has a thread
  run_and_keep("100 string 100 string");
  // Volatile, so that the read below really happens. The pointer is no root and doesn't keep the
  // string alive.
  const volatile uint8_t* freed = operand(0).string;
  pop_operands(1);
  collect();
  EXPECT_DEATH(operand(0).string[0] = *freed, "use-after-poison");
}
#endif

}  // namespace
}  // namespace rip
