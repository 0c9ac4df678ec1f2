// Which pixels small glyphs get.
#include "core/fonts/glyph_fill.h"

#include "core/graphics/paths/path_shape.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

class GlyphFillTest : public InterpreterTest {
 protected:
  // Rows of "#" and ".", with "/" between them.
  std::string fill(std::initializer_list<ps_point> points, int32_t size = 4) {
    OwnedPath path;
    std::vector<ps_point> list(points);
    EXPECT_TRUE(path_append_polygon(path, list.data(), static_cast<int>(list.size())));
    bitmap_form* form = form_alloc(mm_pool_temp, size, size);
    EXPECT_TRUE(glyph_fill(path, 0, 0, *form));
    std::string text;
    for (int32_t y = 0; y < size; ++y) {
      if (y) text += '/';
      for (int32_t x = 0; x < size; ++x) {
        text += *reinterpret_cast<uint32_t*>(form->row(y)) << x & 0x80000000 ? '#' : '.';
      }
    }
    form_free(mm_pool_temp, form);
    return text;
  }
  std::string box(double x1, double y1, double x2, double y2) {
    return fill({{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}});
  }
};

TEST_F(GlyphFillTest, centresCount) {
  EXPECT_EQ(box(1, 1, 3, 3), "..../.##./.##./....");
  EXPECT_EQ(box(0.6, 0.4, 2.4, 2.6), ".#../.#../.#../....");
}

TEST_F(GlyphFillTest, whatIsThinStays) {
  EXPECT_EQ(box(1.6, 0, 1.9, 4), ".#../.#../.#../.#..");  // a stem between two centres
  EXPECT_EQ(box(0, 1.6, 4, 1.9), "..../####/..../....");  // and a bar
  EXPECT_EQ(box(1.9, 0, 2.3, 4), "..#./..#./..#./..#.");  // the side that holds more of it
  EXPECT_EQ(box(1.7, 1.7, 1.8, 1.8), "..../..../..../....");
  // A hairline has no gaps.
  EXPECT_EQ(fill({{0, 0.1}, {4, 3.9}, {4, 4}, {0, 0.2}}), "#.../.#../..#./...#");
}

}  // namespace
}  // namespace rip
