/*
 * Checks display list colours, which are shared table entries that hold levels for colorants and,
 * if wanted, a list for overprinting. A cursor stands for a reference to one entry, so operations
 * that change a colour leave the cursor or entry pointer they were given on another entry. Most
 * checks turn the result into a short text, in which colorants come in ascending order and the
 * level for further ones comes last. Memory has to be set up before the table, and each test
 * starts with both new.
 */
#include "core/dl/dl_color.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "core/interp/errors.h"
#include "memory/mm.h"

namespace rip {
namespace {

using Colorants = std::vector<int32_t>;
using Levels = std::vector<uint16_t>;

class DlColorTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(mm_init({size_t{1} << 28, size_t{1} << 27, 0, true}));
    dl_color_table_init();
  }
  // Tests may leave colours unreleased, as the memory is shut down as a whole.
  void TearDown() override { mm_shutdown(); }

  static dl_color_cursor make(const Colorants& colorants, const Levels& levels) {
    // The two lists run in parallel, and the count is taken from the colorants, so there must be
    // at least as many levels.
    dl_color_cursor cursor;
    EXPECT_TRUE(dl_color_make(static_cast<int>(colorants.size()), colorants.data(), levels.data(),
                              cursor, 0));
    return cursor;
  }
  static void overprint(dl_color_cursor& cursor, OverprintList kind, OverprintMerge mode,
                        const Colorants& list) {
    EXPECT_TRUE(
        dl_color_set_overprint(kind, mode, static_cast<int>(list.size()), list.data(), cursor));
  }

  // "0:100 3:20 +:7 keep 3", or the kind of a colour without colorants.
  static std::string text(dl_color_cursor cursor) {
    switch (cursor.kind()) {
      case ColorKind::white:
        return "white";
      case ColorKind::black:
        return "black";
      case ColorKind::none:
        return "none";
      default:
        break;
    }
    std::string text;
    ColorWalk walk;
    int32_t colorant;
    uint16_t level;
    // The step decides what was found: a named colorant, or the level for all further ones, for
    // which the number isn't printed. Both kinds use the same `level`.
    for (ColorStep step;
         (step = dl_color_next_colorant(cursor, walk, colorant, level)) != ColorStep::end;) {
      std::string name = step == ColorStep::all_further ? "+" : std::to_string(colorant);
      text += (text.empty() ? "" : " ") + name + ":" + std::to_string(level);
    }
    const dl_color_entry& entry = *cursor.entry;
    if (entry.overprint != Overprint::absent) {
      text += entry.overprint == Overprint::kept ? " keep" : " drop";
      for (int i = 0; i < entry.overprinted; ++i) {
        text += " " + std::to_string(entry.overprint_list()[i]);
      }
    }
    return text;
  }
};

TEST_F(DlColorTest, equalColoursAreOneEntry) {
  dl_color_cursor a = make({0, 1}, {10, 20}), b = make({0, 1}, {10, 20}),
                  c = make({0, 1}, {20, 10});
  EXPECT_EQ(a.entry, b.entry);
  EXPECT_NE(a.entry, c.entry);
  // The pointer is kept because the cursors are let go of next. With no references left the entry
  // stays in the table, and making the same colour finds it again with a count of one.
  dl_color_entry* entry = a.entry;
  dl_color_release(a);
  dl_color_release(b);
  // It comes back without being made again.
  EXPECT_EQ(make({0, 1}, {10, 20}).entry, entry);
  EXPECT_EQ(entry->references, 1u);
}

// More colours than the table has places for: all stay readable, and what is let go of is freed.
TEST_F(DlColorTest, manyColours) {
  std::mt19937 random(1);
  std::vector<dl_color_cursor> colors;
  std::vector<std::string> texts;
  size_t before = mm_pool_size(mm_pool_dl);
  for (int i = 0; i < 20000; ++i) {
    // The middle level is i, which stays below 65536, so all 20000 colours differ whatever the
    // random level is.
    colors.push_back(make({0, 5, 900}, {uint16_t(random()), uint16_t(i), 7}));
    texts.push_back(text(colors.back()));
  }
  for (size_t i = 0; i < colors.size(); ++i) ASSERT_EQ(text(colors[i]), texts[i]);
  for (dl_color_cursor& color : colors) dl_color_release(color);
  // Releasing the colours alone keeps their entries for reuse; this is the step that frees them.
  // The pool may stay up to 0x20000 bytes, or 128 KiB, above its first size.
  dl_color_purge_unreferenced();
  EXPECT_LE(mm_pool_size(mm_pool_dl), before + 0x20000);
  EXPECT_EQ(text(make({1}, {1})), "1:1");
}

TEST_F(DlColorTest, making) {
  EXPECT_EQ(text(make({}, {})), "none");
  EXPECT_EQ(text(make({kColorantNone}, {5})), "none");
  EXPECT_EQ(text(make({kColorantAll}, {5})), "+:5");
  // The level for all others is given first but is kept behind the named colorants.
  dl_color_cursor color = make({kColorantAll, 2, 4}, {5, 6, 7});
  EXPECT_EQ(text(color), "2:6 4:7 +:5");
  uint16_t level = 99;
  // Colorant 3 lies between the named ones and has no level, while 1000 lies beyond the last and
  // gets the common one. So that level holds for colorants after the named ones, not for gaps
  // among them.
  EXPECT_FALSE(dl_color_colorant_value(color, 3, level));
  EXPECT_TRUE(dl_color_colorant_value(color, 4, level) && level == 7);
  EXPECT_TRUE(dl_color_colorant_value(color, 1000, level) && level == 5);
  EXPECT_TRUE(dl_color_colorant_value(color, kColorantAll, level) && level == 5);
  // Setting a colorant that the colour lacks succeeds and changes nothing, and so does removing
  // one below.
  EXPECT_TRUE(dl_color_set_colorant_value(color, 4, 70) &&
              dl_color_set_colorant_value(color, 3, 1));
  EXPECT_EQ(text(color), "2:6 4:70 +:5");
  EXPECT_TRUE(dl_color_remove_colorant(color, 2) && dl_color_remove_colorant(color, 3));
  EXPECT_EQ(text(color), "4:70 +:5");
  dl_color_cursor only = make({3}, {1});
  EXPECT_TRUE(dl_color_remove_colorant(only, 3));
  EXPECT_EQ(text(only), "none");
}

TEST_F(DlColorTest, overprintLists) {
  dl_color_cursor color = make({0, 1, 2, 3}, {1, 2, 3, 4});
  overprint(color, OverprintList::keep, OverprintMerge::unite, {3, 1});
  EXPECT_EQ(text(color), "0:1 1:2 2:3 3:4 keep 1 3");
  // The lookup asks about the overprint list: colorant 2 has a level in this colour but isn't
  // listed.
  EXPECT_TRUE(dl_color_lookup_colorant(color, 1) && !dl_color_lookup_colorant(color, 2));
  // The list goes from 1 3 to 0 1 3 by uniting, and then to 0 3, as 1 is missing from the second
  // list and 2 from the first.
  overprint(color, OverprintList::keep, OverprintMerge::unite, {0});
  overprint(color, OverprintList::keep, OverprintMerge::intersect, {0, 2, 3});
  EXPECT_EQ(text(color), "0:1 1:2 2:3 3:4 keep 0 3");
  // Of the colorants 0 to 3 this keeps those not named, which leaves 3.
  overprint(color, OverprintList::keep_unlisted, OverprintMerge::replace, {0, 1, 2});
  EXPECT_EQ(text(color), "0:1 1:2 2:3 3:4 keep 3");
  dl_color_cursor other = make({0, 7}, {50, 60});
  // The list is copied as it is, even though this colour has no colorant 3.
  EXPECT_TRUE(dl_color_copy_overprint(other, color));
  EXPECT_EQ(text(other), "0:50 7:60 keep 3");
  overprint(color, OverprintList::drop, OverprintMerge::replace, {0, 3});
  // The listed colorants are taken out of the colour, and the list goes with them.
  EXPECT_TRUE(dl_color_drop_overprinted(color));
  EXPECT_EQ(text(color), "1:2 2:3");
}

TEST_F(DlColorTest, merging) {
  dl_color_entry* slot = make({1, 3}, {10, 30}).entry;
  dl_color_entry* other = make({0, 2, 7}, {5, 6, 7}).entry;
  EXPECT_FALSE(dl_color_colorants_overlap(slot, other));
  EXPECT_TRUE(dl_color_merge_disjoint(slot, other));
  EXPECT_EQ(text(dl_color_open(slot)), "0:5 1:10 2:6 3:30 7:7");
  EXPECT_TRUE(dl_color_colorants_overlap(slot, other));
  // Both now have 0, 2 and 7, so the merge is refused and the error set.
  EXPECT_FALSE(dl_color_merge_disjoint(slot, other));
  EXPECT_EQ(pending_error, PsError::undefinedresult);
  dl_color_entry* more = make({3, 4}, {99, 40}).entry;
  // Where both have a level the slot's own stays: colorant 3 keeps 30 and not 99, and 4 is added.
  EXPECT_TRUE(dl_color_merge_override(slot, more));
  EXPECT_EQ(text(dl_color_open(slot)), "0:5 1:10 2:6 3:30 4:40 7:7");
  dl_color_set_none(slot);
  EXPECT_FALSE(dl_color_colorants_overlap(slot, more));
  EXPECT_TRUE(dl_color_merge_disjoint(slot, more));
  // Merging into a colour without colorants gives the other entry itself, not a copy of it.
  EXPECT_EQ(slot, more);
}

TEST_F(DlColorTest, mixing) {
  dl_color_cursor a = make({0, 1}, {10, 200}), b = make({0, 1}, {21, 100}), result;
  const dl_color_cursor* sources[] = {&a, &b};
  const double weights[] = {0.5, 0.5};
  // Weights and sources go in pairs. For colorant 0 the sum is 5 + 10.5 = 15.5, which is rounded
  // to 16.
  EXPECT_TRUE(dl_color_blend(weights, result, sources));
  EXPECT_EQ(text(result), "0:16 1:150");
  // The larger level is taken for each colorant by itself, and the result replaces the first
  // colour.
  EXPECT_TRUE(dl_color_max_values(a, b));
  EXPECT_EQ(text(a), "0:21 1:200");
}

}  // namespace
}  // namespace rip
