// The tags that objects keep on the page.
#include "core/dl/display_list.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

using Tags = PagesTest;

// Paints one rectangle before tags exist and three with n set to 1, 2 and 1, then compares the
// states along the band's list: equal tags must lead to one shared state, even with another in
// between.
TEST_F(Tags, objectsKeepAndShareThoseThatTheyWerePaintedWith) {
  ASSERT_EQ(
      run("<< /PageSize [8 8] >> setpagedevice 0 0 1 1 rectfill "
          "/fields << /n << /Start 24 /Width 8 /Type /integertype >> >> def "
          "<< /Plain << /Width 40 /Tags fields >> /Typed << /Width 64 /TagType 3 /Tags fields >> "
          ">> setgstatetagdict /Plain /n 9 setgstatetag "
          "[1 2 1] { dup /Typed /n 3 -1 roll setgstatetag 2 mul 3 1 1 rectfill } forall"),
      "");
  std::vector<const dl_state*> states;
  for (const dl_node* node = dl_page.bands[0].head->next; node; node = node->next) {
    states.push_back(node->object->state);
  }
  ASSERT_EQ(states.size(), 4u);
  EXPECT_EQ(states[0]->tags, nullptr);
  EXPECT_EQ(states[1], states[3]);
  const dl_tags& tags = *states[2]->tags;
  // 40 and 64 bits take two words each; the typed pair comes first, then the plain one with 9 in
  // bits 24 to 31.
  EXPECT_EQ(std::vector(tags.words().begin(), tags.words().end()),
            (std::vector<uint32_t>{2, 0, 9, 0}));
  EXPECT_EQ(tags.typed[3], (dl_tags::Set{0, 2}));
}

}  // namespace
}  // namespace rip
