// Colours that leave colorants alone, in every layout of a CMYK raster.
#include "core/dl/device_operations.h"
#include "core/dl/dl_color.h"
#include "core/graphics/clip.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

struct Mark {
  std::vector<int32_t> colorants;
  std::vector<uint16_t> levels;  // 0 is full ink
  uint8_t flags;
  std::vector<int32_t> kept;  // combined with what lies below
};

class OverprintTest : public PagesTest {
 protected:
  // The inks of a pixel that the marks have been painted on, one over the other.
  std::vector<int> inks(int style, const std::vector<Mark>& marks) {
    kept_pages.clear();
    EXPECT_EQ(run("<< /PageSize [20 20] /ProcessColorModel /DeviceCMYK /Separations true "
                  "/InterleavingStyle " +
                  std::to_string(style) + " >> setpagedevice"),
              "");
    for (const Mark& mark : marks) {
      EXPECT_TRUE(device_ops.prepare_paint(0));
      auto count = static_cast<int>(mark.colorants.size());
      EXPECT_TRUE(dl_color_make(count, mark.colorants.data(), mark.levels.data(), current_dl_color,
                                mark.flags));
      EXPECT_TRUE(dl_color_set_overprint(OverprintList::keep, OverprintMerge::replace,
                                         static_cast<int>(mark.kept.size()), mark.kept.data(),
                                         current_dl_color));
      EXPECT_TRUE(device_ops.fill_rectangle({2, 2, 17, 17}));
    }
    EXPECT_EQ(run("showpage"), "");
    if (style == 2) return kept_pages[0].pixel(10, 10, 4);
    std::vector<int> result;
    for (int32_t i = 0; i < 4; ++i) {
      result.push_back(style == 1 ? kept_pages[size_t(i)].pixel(10, 10)[0]
                                  : kept_pages[0].pixel(10, 10, 1, i)[0]);
    }
    return result;
  }
};

TEST_F(OverprintTest, everyLayoutAgrees) {
  const Mark all = {{0, 1, 2, 3}, {55, 155, 205, 255}, kColorKnockout, {}};
  for (int style = 1; style <= 4; ++style) {
    EXPECT_EQ(inks(style, {all}), (std::vector{200, 100, 50, 0})) << style;
    // Without the knockout flag what a colour lacks stays; with it, it becomes paper.
    EXPECT_EQ(inks(style, {all, {{1}, {5}, 0, {}}}), (std::vector{200, 250, 50, 0})) << style;
    EXPECT_EQ(inks(style, {all, {{1}, {5}, kColorKnockout, {}}}), (std::vector{0, 250, 0, 0}))
        << style;
    // Kept colorants take the stronger ink of the two.
    EXPECT_EQ(inks(style, {all, {{0, 1}, {155, 5}, 0, {0, 1}}}), (std::vector{200, 250, 50, 0}))
        << style;
    EXPECT_EQ(inks(style, {all, {{0, 2}, {155, 5}, 0, {2}}}), (std::vector{100, 100, 250, 0}))
        << style;
    // One level for all colorants.
    EXPECT_EQ(inks(style, {{{kColorantAll}, {100}, kColorKnockout, {}}}),
              (std::vector{155, 155, 155, 155}))
        << style;
  }
}

}  // namespace
}  // namespace rip
