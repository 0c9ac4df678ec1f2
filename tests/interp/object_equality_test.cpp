// The deep comparison of objects.
#include "core/interp/object_equality.h"

#include "core/interp/dict.h"
#include "core/interp/errors.h"
#include "core/interp/names.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

using ObjectEquality = InterpreterTest;

TEST_F(ObjectEquality, GoesByContents) {
  // Stricter than `eq` in places, which holds 1 and 1.0, or two marks, to be equal. An array and a
  // procedure with the same elements are equal here, but an array and a packed array are not.
  const std::pair<const char*, bool> cases[] = {
      {"1 1.0", false},
      {"mark mark", false},
      {"(a\\000b) (a\\000c)", false},
      {"[ 1 (x) [ /n ] ] { 1 (x) { n } }", true},
      {"[ 1 ] 1 1 packedarray", false},
      {"<< /a [ 2.5 ] 7 () >> 1 dict dup 7 () put dup /a [ 2.5 ] put", true},
      {"<< /a 1 >> << /b 1 >>", false},
      {"<< /a 1 >> << /a 1 /b 1 >>", false},
      {"2 { 1 array dup 0 2 index put } repeat", true},
      {"1 array dup 0 2 index put  1 array dup 0 [ 3 index ] put", false},
      {"2 { 1 32 { << /a 3 -1 roll >> } repeat } repeat", true},
  };
  // The operands must leave exactly two objects: the upper becomes b, the lower a.
  auto are_equal = [&](const std::string& operands) {
    EXPECT_EQ(run(operands + " /b exch def /a exch def"), "");
    return ps_object_equal(*userdict_lookup(ps_name(cache_name("a"))),
                           *userdict_lookup(ps_name(cache_name("b"))));
  };
  for (const auto& [operands, equal] : cases) EXPECT_EQ(are_equal(operands), equal) << operands;
  // False alone could mean different contents, so the pending limitcheck is tested as well.
  EXPECT_FALSE(are_equal("2 { 1 32 { 1 array astore } repeat } repeat"));
  EXPECT_EQ(pending_error, PsError::limitcheck);
}

}  // namespace
}  // namespace rip
