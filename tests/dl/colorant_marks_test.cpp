// Which plates of a page hold nothing.
#include "core/dl/colorant_marks.h"

#include "core/dl/display_list.h"
#include "core/pagedev/partial_paint.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

class ColorantMarksTest : public PagesTest {
 protected:
  // "CK" when the marks are found on the plates of cyan and black.
  std::string marked(const std::string& marks, uint8_t ignored = 0) {
    // The page device is set anew on each call, so marks of an earlier call don't count in the
    // next. Separated plates of CMYK give the four colorants that `found` asks about.
    EXPECT_EQ(run("<< /PageSize [100 100] /ProcessColorModel /DeviceCMYK /InterleavingStyle 2 >> "
                  "setpagedevice " +
                  marks),
              "");
    return found(ignored);
  }
  using Search = bool (*)(int32_t colorant, uint8_t ignored);
  // The search can be exchanged because, after a partial paint, asking about the page and asking
  // about the current list give different answers.
  static std::string found(uint8_t ignored = 0, Search search = dl_colorant_marked) {
    std::string plates;
    for (int32_t colorant = 0; colorant < 4; ++colorant) {
      if (search(colorant, ignored)) plates += "CMYK"[colorant];
    }
    return plates;
  }
};

TEST_F(ColorantMarksTest, onlyWhatDiffersFromTheBackground) {
  EXPECT_EQ(marked(""), "");
  EXPECT_EQ(marked("0 0 0 0 setcmykcolor 5 5 50 50 rectfill"), "");
  // A level of 0.004 is about 1/255, so even so faint a yellow counts as a mark.
  EXPECT_EQ(marked("1 0 0.004 0 setcmykcolor 5 5 50 50 rectfill"), "CY");
  EXPECT_EQ(marked("0 0 0 0 setcmykcolor 0 0 99 99 rectfill "
                   "0 0 0 0.5 setcmykcolor 5 80 moveto 50 99 lineto 50 80 lineto fill"),
            "K");
  // What a colour leaves out isn't painted by it.
  EXPECT_EQ(marked("[/Separation /Magenta /DeviceCMYK { 0 exch 0 0 }] setcolorspace 1 setcolor "
                   "5 5 50 50 rectfill"),
            "M");
}

TEST_F(ColorantMarksTest, colouredBackground) {
  const std::string ground = "<< /EraseColor { 1 0.5 0 0 setcmykcolor } >> setpagedevice ";
  EXPECT_EQ(marked(ground), "");
  EXPECT_EQ(marked(ground + "1 0.5 0 0 setcmykcolor 5 5 50 50 rectfill"), "");
  // Cyan equals the ground and yellow is 0 in both. Magenta falls from 0.5 to 0 and black rises to
  // 1, so a plate is marked by less ink as well as by more.
  EXPECT_EQ(marked(ground + "1 0 0 1 setcmykcolor 5 5 50 50 rectfill"), "MK");
  // It stays what it was when the page has been painted in part.
  ASSERT_TRUE(partial_paint());
  EXPECT_EQ(run("1 0.5 0 0 setcmykcolor 5 5 50 50 rectfill"), "");
  EXPECT_EQ(found(0, dl_colorant_marked_in_list), "");
  // White differs from the ground in cyan and magenta, the two it takes away.
  EXPECT_EQ(run("0 0 0 0 setcmykcolor 5 5 50 50 rectfill"), "");
  EXPECT_EQ(found(0, dl_colorant_marked_in_list), "CM");
}

TEST_F(ColorantMarksTest, ignoredPaintAndEarlierParts) {
  // The flag is set while the page is made, so that its objects carry it. It is global and is put
  // back before anything is checked.
  dl_context_flags = kDlBeginPagePaint;
  std::string all = marked("0 1 0 0 setcmykcolor 5 5 50 50 rectfill");
  dl_context_flags = 0;
  EXPECT_EQ(all, "M");
  EXPECT_EQ(found(kDlBeginPagePaint), "");
  EXPECT_EQ(marked("0 0 1 0 setcmykcolor 5 5 50 50 rectfill"), "Y");
  ASSERT_TRUE(partial_paint());
  // Yellow alone was painted, but once a part has left the list each of the four plates is
  // reported as marked.
  EXPECT_EQ(found(), "CMYK");
}

}  // namespace
}  // namespace rip
