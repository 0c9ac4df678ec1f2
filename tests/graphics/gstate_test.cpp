// Matrices, the graphics state and its stack, as programs see them.
#include "core/graphics/ctm.h"
#include "core/graphics/imposition.h"
#include "core/graphics/page_frame.h"
#include "core/interp/parameters/system_params.h"
#include "memory/mm.h"
#include "tests/graphics/fixture.h"

namespace rip {
namespace {

// Runs short programs through the interpreter and compares what they leave on the operand stack,
// printed as text, with what is expected. A failed operator shows as its error, its name and,
// after the bar, the operands still in place. Where a program can't see enough, the tests call the
// matrix functions directly or read current_gstate. Two tests change global settings, MaxGsaves
// and the imposition, and set them back by hand at their end.
class GstateTest : public GraphicsTest {};

TEST_F(GstateTest, MatrixOperators) {
  // Later operators apply first: after "2 3 scale 10 20 translate", the point 1 1 becomes (1 + 10)
  // * 2 = 22 and (1 + 20) * 3 = 63. Whether a matrix can be inverted hangs on an exact zero: [1 2
  // 2 4 0 0] has 1 * 4 - 2 * 2 = 0 and is refused, while 1e-30 on the diagonal gives a determinant
  // of 1e-60 and must still pass.
  expect({
      {"90 rotate matrix currentmatrix", "[0.0 1.0 -1.0 0.0 0.0 0.0]"},
      {"3600 rotate -90 rotate 90 rotate matrix currentmatrix", "[1.0 0.0 0.0 1.0 0.0 0.0]"},
      {"1e10 rotate 1 0 dtransform sub abs 1e-6 lt", "true"},
      {"-1e-16 rotate matrix currentmatrix", "[1.0 0.0 0.0 1.0 0.0 0.0]"},
      {"5 6 matrix translate", "[1.0 0.0 0.0 1.0 5 6]"},
      {"2 3 scale 10 20 translate 1 1 transform", "22.0 63.0"},
      {"2 3 scale 10 20 translate 22 63 itransform", "1.0 1.0"},
      {"[2 0 0 2 0 0] [0 1 -1 0 5 5] matrix concatmatrix", "[0.0 2.0 -2.0 0.0 5.0 5.0]"},
      {"[1 2 2 4 0 0] matrix invertmatrix",
       "undefinedresult: --invertmatrix-- | [1 2 2 4 0 0] [1.0 0.0 0.0 1.0 0.0 0.0]"},
      {"[1e-30 0 0 1e-30 0 0] matrix invertmatrix 0 get 1e29 gt", "true"},
      {"0 0 scale 3 4 itransform", "undefinedresult: --itransform-- | 3 4"},
      {"7 8 translate 0 0 scale 3 4 transform", "7.0 8.0"},
      {"1 2 (a) transform", "typecheck: --transform-- | 1 2 (a)"},
      {"[1 2 3] concat", "rangecheck: --concat-- | [1 2 3]"},
      {"1 0 0 1 0 0 6 packedarray dup concat currentmatrix",
       "typecheck: --currentmatrix-- | [1 0 0 1 0 0]"},
      // The inverse is kept, and has to notice every change.
      {"10 10 moveto 2 2 scale currentpoint 5 0 translate currentpoint 90 rotate currentpoint",
       "5.0 5.0 0.0 5.0 5.0 0.0"},
      {"10 10 moveto 0 1 scale currentpoint", "undefinedresult: --currentpoint--"},
  });
}

TEST_F(GstateTest, KindsMatchTheEntries) {
  // Terms that a kind hides would be lost from here on.
  const double values[] = {0, 1, -2};
  // The eight entries of two matrices, with three values each, make 3^8 = 81 * 81 pairs.
  for (int i = 0; i < 81 * 81; ++i) {
    int n = i;
    double e[8];
    // Reads i as a number in base three, lowest digit first: i = 5 gives e[0] = -2, e[1] = 1 and
    // zeros after that.
    for (double& v : e) v = values[n % 3], n /= 3;
    ps_matrix a = make_matrix(e[0], e[1], e[2], e[3], 1, 2),
              b = make_matrix(e[4], e[5], e[6], e[7], 3, 4);
    ps_matrix product;
    matrix_mult(a, b, product);
    ps_point p = transform_point(transform_point({5, 7}, a), b),
             q = transform_point({5, 7}, product);
    // Exact comparison is right here, since small whole numbers are multiplied and added without
    // rounding.
    ASSERT_TRUE(p.x == q.x && p.y == q.y) << i;
    ps_matrix kind = product;
    matrix_set_kind(kind);
    // The kind that matrix_mult derived must equal the one worked out afresh from the entries.
    ASSERT_EQ(kind.kind, product.kind) << i;
    ps_matrix inverse;
    if (matrix_inverse(a, inverse)) {
      q = transform_point(transform_point({5, 7}, a), inverse);
      // A determinant such as 1 * 1 - 2 * 2 = -3 brings in thirds, so the way back is only nearly
      // exact.
      ASSERT_NEAR(q.x, 5, 1e-9);
      ASSERT_NEAR(q.y, 7, 1e-9);
    } else {
      // An inverse may be refused for a zero determinant and for nothing else.
      ASSERT_EQ(a.a * a.d - a.b * a.c, 0) << i;
    }
  }
}

TEST_F(GstateTest, CleaningMatrices) {
  ps_matrix m = make_matrix(0.9999999, 0, 0, -1.0000004, 72.0004, -0.0002);
  matrix_clean(m);
  // The offsets are cleaned more coarsely than the other entries: 72.0004 is off by 0.0004 and
  // still becomes 72.
  EXPECT_EQ(m, make_matrix(1, 0, 0, -1, 72, 0));
  m = make_matrix(0.3333333, 2.5000004, 1e-7, 0, 0, 0);
  matrix_clean(m);
  EXPECT_EQ(m, make_matrix(0.3333333, 2.5, 0, 0, 0, 0));
  matrix_snap_rational(m, 100000);
  // 0.3333333 survives cleaning, but snapping turns it into the very double that 1.0 / 3 yields,
  // hence no tolerance.
  EXPECT_EQ(m.a, 1.0 / 3);
}

TEST_F(GstateTest, Parameters) {
  // Flatness is clamped rather than refused: 500 becomes 100, 0 becomes 0.2, and -1 gives 1. The
  // length of a dash array is checked before its elements, so 17 nulls are a limitcheck and not a
  // typecheck. initgraphics resets line width, dash and path but leaves the flatness at 2.
  expect({
      {"-3 setlinewidth currentlinewidth", "3.0"},
      {"4 setlinecap", "rangecheck: --setlinecap-- | 4"},
      {"-1 setlinejoin", "rangecheck: --setlinejoin-- | -1"},
      {"0.99 setmiterlimit", "rangecheck: --setmiterlimit-- | 0.99"},
      {"500 setflat currentflat 0 setflat currentflat -1 setflat currentflat", "100.0 0.2 1.0"},
      {"[] 0 setdash currentdash", "[] 0.0"},
      {"[0 3] 1 setdash currentdash", "[0 3] 1.0"},
      {"[0 0] 0 setdash", "rangecheck: --setdash-- | [0 0] 0"},
      {"[3 -1] 0 setdash", "rangecheck: --setdash-- | [3 -1] 0"},
      {"17 array 0 setdash",
       "limitcheck: --setdash-- | [null null null null null null null null "
       "null null null null null null null null null] 0"},
      {"3 setlinewidth 2 setflat [1] 0 setdash 2 2 scale 1 1 moveto initgraphics currentlinewidth "
       "currentflat currentdash {currentpoint} stopped exch pop",
       "1.0 2.0 [] 0.0 true"},
      {"3 4 sethalftonephase currenthalftonephase", "3 4"},
  });
}

TEST_F(GstateTest, SavingAndRestoring) {
  // In the case with "1 index currentgstate", the gstate made at width 3 is overwritten with width
  // 4 after the save. The restore must undo that as well, so setgstate brings back 3 and not 4.
  expect({
      {"3 setlinewidth 1 2 moveto gsave 5 setlinewidth newpath 2 2 scale grestore "
       "currentlinewidth currentpoint",
       "3.0 1.0 2.0"},
      // The state of a save is restored from, never popped.
      {"3 setlinewidth save 4 setlinewidth grestore currentlinewidth 5 setlinewidth grestore "
       "currentlinewidth 3 -1 roll restore currentlinewidth",
       "3.0 3.0 3.0"},
      {"3 setlinewidth save gsave gsave 4 setlinewidth grestoreall currentlinewidth exch restore",
       "3.0"},
      // An outer save may be restored past inner ones.
      {"1 setlinewidth save 2 setlinewidth save pop 3 setlinewidth save pop gsave 4 setlinewidth "
       "restore currentlinewidth",
       "1.0"},
      {"3 setlinewidth gstate 4 setlinewidth gstate 5 setlinewidth exch setgstate currentlinewidth "
       "exch setgstate currentlinewidth",
       "3.0 4.0"},
      {"3 setlinewidth gstate save 4 setlinewidth 1 index currentgstate pop restore 9 setlinewidth "
       "setgstate currentlinewidth",
       "3.0"},
      {"1 2 3 4 setgstate", "typecheck: --setgstate-- | 1 2 3 4"},
      // The phase belongs to the device.
      {"gsave 3 4 sethalftonephase grestore currenthalftonephase", "3 4"},
  });
}

TEST_F(GstateTest, DepthIsLimitedByMemoryAndMaxGsaves) {
  EXPECT_EQ(run("1 1 moveto 100000 {gsave} repeat 100000 {grestore} repeat currentpoint"),
            "1.0 1.0");
  system_params.MaxGsaves = 3;
  // These two gsaves stay in force for the next run, so its single gsave is the one that goes over
  // the limit.
  EXPECT_EQ(run("gsave gsave"), "");
  EXPECT_EQ(run("gsave"), "limitcheck: --gsave--");
  system_params.MaxGsaves = 0;
}

// A page placed on a sheet: half as large, to the right. Jobs see nothing of it.
TEST_F(GstateTest, ImposedPages) {
  gstate_record& gstate = *current_gstate;
  gstate.device_kind = DeviceKind::page;
  gstate.device.width = gstate.device.height = 200;
  ASSERT_TRUE(set_default_matrix(make_matrix(1, 0, 0, -1, 0, 200), true) && init_clip());
  // The gsave keeps a state without this clip, made before the imposition; the grestore further
  // down needs it.
  run("gsave 20 20 60 60 rectclip");
  page_frame.imposition = true;
  imposition.page_base = make_matrix(0.5, 0, 0, 0.5, 100, 0);
  EXPECT_EQ(run("initmatrix matrix currentmatrix"), "[1.0 0.0 0.0 -1.0 0.0 200.0]");
  EXPECT_EQ(run("[2 0 0 -2 5 200] setmatrix matrix currentmatrix 10 10 transform"),
            "[2.0 0.0 0.0 -2.0 5.0 200.0] 25.0 180.0");
  // The page base works in default user space, before the flip of y. The 5 becomes 5 * 0.5 + 100 =
  // 102.5, while the 200 comes from the flip and isn't halved.
  EXPECT_EQ(current_gstate->ctm, make_matrix(1, 0, 0, -1, 102.5, 200));
  // States saved before follow the page, and their clips are worked out again.
  ++imposition.page_stamp;
  ASSERT_TRUE(gstates_retransform(imposition.page_base, gstate.device.serial));
  run("grestore");
  EXPECT_EQ(current_gstate->ctm, make_matrix(0.5, 0, 0, -0.5, 100, 200));
  run("20 20 60 60 rectclip");
  // The user square from 20 to 80 becomes x 20 / 2 + 100 = 110 to 80 / 2 + 100 = 140, and y 200 -
  // 40 = 160 to 200 - 10 = 190.
  EXPECT_EQ(current_gstate->clip.box, (pixel_box{110, 160, 140, 190}));
  page_frame.imposition = false;
  imposition = {};
}

TEST_F(GstateTest, NothingIsLeftBehind) {
  auto work = [&] {
    EXPECT_EQ(run("100 {save gsave 0 0 100 100 rectclip 5 5 moveto 9 9 lineto clip gstate pop "
                  "clipsave initclip cliprestore gsave grestoreall restore} repeat"),
              "");
  };
  // The first pass may make the pool grow to its working size; only the second one is measured. A
  // leak would then lower the free size or enlarge the pool.
  work();
  size_t free = mm_pool_free_size(mm_pool_temp), size = mm_pool_size(mm_pool_temp);
  work();
  EXPECT_EQ(mm_pool_free_size(mm_pool_temp), free);
  EXPECT_EQ(mm_pool_size(mm_pool_temp), size);
}

}  // namespace
}  // namespace rip
