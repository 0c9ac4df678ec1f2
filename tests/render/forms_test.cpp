// Stencils on the page, as cached characters are painted, and the device that characters are built
// on.
#include <random>

#include "core/dl/device_operations.h"
#include "core/dl/display_list.h"
#include "core/fonts/character_device.h"
#include "core/graphics/gstate.h"
#include "core/render/run_form.h"
#include "tests/pagedev/fixture.h"

namespace rip {
namespace {

// Puts bitmaps on the page as stencils and compares each pixel looked at with the bits they were
// made from. The fixture builds six forms of noise and a ring, which must stay last in forms_
// because the tests find it there, and keeps a coded copy of the ring beside it. To paint, a test
// calls prepare_paint(), then dl_commit_object() with the number of forms to come, then add_form()
// for each. The last test turns this round and lets PostScript paint into a form.
class FormsTest : public PagesTest {
 protected:
  FormsTest() {
    // A fixed seed gives the same forms at each run.
    std::mt19937 random(3);
    for (int i = 0; i < 6; ++i) {
      auto width = static_cast<int32_t>(1 + random() % 90), height = 1 + width / 3;
      bitmap_form* form = form_alloc(mm_pool_temp, width, height);
      // Noise, and runs longer than a word.
      for (int32_t y = 0; y < height; ++y) {
        for (int32_t x = 0; x < width; ++x) {
          // Rows whose number divides by 3 are one run from column 4 to width - 3, the others are
          // noise.
          if (y % 3 ? random() % 2 : x > 3 && x < width - 2) set(*form, x, y);
        }
      }
      forms_.push_back(form);
    }
    // A large one that is worth coding.
    bitmap_form* ring = form_alloc(mm_pool_temp, 150, 150);
    for (int32_t y = 0; y < 150; ++y) {
      for (int32_t x = 0; x < 150; ++x) {
        int32_t distance = (x - 75) * (x - 75) + (y - 75) * (y - 75);
        // The squares are compared, so the ring lies between the radii of about 45 and 71.
        if (distance < 5000 && distance > 2000) set(*ring, x, y);
      }
    }
    forms_.push_back(ring);
    coded_ring_ = form_compress(mm_pool_temp, *ring);
  }
  ~FormsTest() override {
    for (bitmap_form* form : forms_) form_free(mm_pool_temp, form);
    form_free(mm_pool_temp, coded_ring_);
  }

  // A row is made of words of 32 pixels whose leftmost pixel is the highest bit. Pixel 35 is in
  // word 1 under the mask 0x80000000 >> 3 = 0x10000000.
  static uint32_t* word(const bitmap_form& form, int32_t x, int32_t y) {
    return reinterpret_cast<uint32_t*>(form.row(y)) + x / 32;
  }
  static void set(bitmap_form& form, int32_t x, int32_t y) {
    *word(form, x, y) |= 0x80000000u >> (x % 32);
  }
  static bool is_set(const bitmap_form& form, int32_t x, int32_t y) {
    return *word(form, x, y) << (x % 32) & 0x80000000u;
  }

  std::vector<bitmap_form*> forms_;
  bitmap_form* coded_ring_;
};

// Where a disc lets them through, on rasters of both depths, painted as one string.
TEST_F(FormsTest, stencilsUnderAShapedClip) {
  struct Place {
    int form;
    int32_t x, y;
  };
  std::vector<Place> places;
  std::mt19937 random(9);
  for (int i = 0; i < 60; ++i) {
    // Places run from -30 to 229 on a page of 200, so some forms hang over its edges. Values in
    // braces are evaluated from left to right, which keeps the sequence fixed.
    places.push_back({static_cast<int>(random() % forms_.size()),
                      static_cast<int32_t>(random() % 260) - 30,
                      static_cast<int32_t>(random() % 260) - 30});
  }
  for (const char* depth : {"256", "2"}) {
    kept_pages.clear();
    // Page 0 is solid, page 1 shows the disc that the clip lets through, and the stencils go on
    // page 2. showpage resets the clip, so it is set again for them.
    ASSERT_EQ(run(std::string("<< /PageSize [200 200] /ValuesPerComponent ") + depth +
                  " >> setpagedevice 0 setgray 0 0 200 200 rectfill showpage "
                  "100 100 80 0 360 arc clip newpath 0 0 200 200 rectfill showpage "
                  "100 100 80 0 360 arc clip newpath"),
              "");
    ASSERT_TRUE(device_ops.prepare_paint(0));
    ASSERT_TRUE(dl_commit_object(static_cast<int>(places.size())));
    for (const Place& place : places) {
      bool ring = size_t(place.form) == forms_.size() - 1;
      // The ring is painted from its coded copy but checked below against the plain one.
      const bitmap_form* form = ring ? coded_ring_ : forms_[size_t(place.form)];
      ASSERT_TRUE(device_ops.add_form(form, place.x, place.y));
    }
    ASSERT_EQ(run("showpage"), "");
    bool one_bit = std::string(depth) == "2";
    auto painted = [&](const KeptPage& page, int32_t x, int32_t y) {
      return one_bit ? page.ink(x, y) : page.pixel(x, y)[0] != 0;
    };
    for (int32_t y = 0; y < 200; y += 3) {
      for (int32_t x = 0; x < 200; x += 3) {
        bool inside = false;
        for (const Place& place : places) {
          const bitmap_form& form = *forms_[size_t(place.form)];
          int32_t column = x - place.x, row = y - place.y;
          inside |= column >= 0 && column < form.width && row >= 0 && row < form.height &&
                    is_set(form, column, row);
        }
        // Page 1 serves as the mask, so the rim of the disc need not be computed here.
        inside &= painted(kept_pages[1], x, y);
        ASSERT_EQ(painted(kept_pages[2], x, y), inside) << depth << ": " << x << " " << y;
      }
    }
  }
}

TEST_F(FormsTest, codedStencilsAreSmall) {
  ASSERT_TRUE(coded_ring_);
  EXPECT_LT(coded_ring_->size, forms_.back()->size / 3);
  // Coding gives null when it does not pay.
  EXPECT_FALSE(form_compress(mm_pool_temp, *forms_[0]));  // noise
}

TEST_F(FormsTest, aStringInOneBandIsOneObject) {
  ASSERT_EQ(run("<< /PageSize [200 200] >> setpagedevice 0 setgray"), "");
  // Room for five is asked for, and seven forms follow.
  ASSERT_TRUE(device_ops.prepare_paint(0) && dl_commit_object(5));
  for (int32_t i = 0; i < 7; ++i) ASSERT_TRUE(device_ops.add_form(forms_[0], 10 * i, 50));
  int objects = 0;
  for (const dl_node* node = dl_page.bands[0].head->next; node; node = node->next) ++objects;
  EXPECT_EQ(objects, 3);  // five forms, then each by itself
}

// What a character procedure paints lands in its bitmap, whatever the colour.
TEST_F(FormsTest, charactersAreBuiltAsStencils) {
  // Under the identity matrix a unit is a pixel of the form. White is set to show that the colour
  // does not matter.
  ASSERT_EQ(run("<< /PageSize [200 200] >> setpagedevice gsave matrix setmatrix 1 setgray"), "");
  bitmap_form* form = form_alloc(mm_pool_temp, 40, 30);
  {
    // The device lives only for this block. Both the graphics state and the table of operations
    // have to be switched to it, and both are switched back below before the form is freed.
    CharacterDevice device(*form);
    current_gstate->device_kind = DeviceKind::character_cache;
    select_device_operations(DeviceKind::character_cache);
    EXPECT_EQ(
        run("5 5 10 10 rectfill 20 2 moveto 39 2 lineto 39 40 lineto fill "
            "0 20 moveto 20 20 lineto 20 30 lineto 0 30 lineto clip newpath 0 0 99 99 rectfill"),
        "");
  }
  EXPECT_TRUE(is_set(*form, 5, 5) && is_set(*form, 15, 15) && is_set(*form, 39, 29));
  EXPECT_TRUE(is_set(*form, 0, 25) && is_set(*form, 20, 20));
  // The square ends with the touched pixel 15 and the clip with 20, and at x = 22 the triangle
  // reaches only to y = 2 + 2 * 2 = 6.
  EXPECT_FALSE(is_set(*form, 16, 15) || is_set(*form, 21, 25) || is_set(*form, 22, 20));
  current_gstate->device_kind = DeviceKind::page;
  select_device_operations(DeviceKind::page);
  form_free(mm_pool_temp, form);
}

}  // namespace
}  // namespace rip
