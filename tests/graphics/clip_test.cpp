// Clips as boxes, as records and as paths.
#include "core/interp/parameters/system_params.h"
#include "tests/graphics/fixture.h"

namespace rip {
namespace {

class ClipTest : public GraphicsTest {
 protected:
  // The page size has to be set before init_clip(), which takes the clip from it. The state pushed
  // after that is the one each grestoreall comes back to, with the clip at 0 to 99 both ways.
  ClipTest() {
    current_gstate->device_kind = DeviceKind::page;
    current_gstate->device.width = current_gstate->device.height = 100;
    EXPECT_TRUE(init_clip() && gstate_push(PushKind::save));
  }

  // Starts from the whole page without a path, so the programs don't depend on each other. The
  // state is left as the program made it, for has_shape() and clip_is_empty() to look at.
  pixel_box clip_after(const char* program) {
    run("grestoreall newpath");
    EXPECT_EQ(run(program), "") << program;
    return current_gstate->clip.box;
  }
  bool has_shape() { return current_clip_record(*current_gstate, true); }
};

// Draws the clip path of the program as "m x y l x y ... h", rounded.
std::string clip_path(const std::string& program) {
  // Each pair is rounded with y on top, then x, and the second exch puts them back in order. The
  // procedure for curves is empty, so a curve would show as six loose numbers.
  return "gsave " + program +
         " clippath {round cvi exch round cvi exch /m} {round cvi exch round cvi exch /l} {} {/h} "
         "pathforall grestore";
}

TEST_F(ClipTest, Boxes) {
  // Both corners of a box are inside it: x runs from 10 to 10 + 20 = 30.
  EXPECT_EQ(clip_after("10 20 20 10 rectclip"), (pixel_box{10, 20, 30, 30}));
  EXPECT_FALSE(has_shape());
  EXPECT_EQ(clip_after("10 10 50 50 rectclip 40 0 100 20 rectclip"), (pixel_box{40, 10, 60, 20}));
  EXPECT_EQ(clip_after("60 60 -50 -50 rectclip"), (pixel_box{10, 10, 60, 60}));
  EXPECT_EQ(clip_after("20 20 10 0 360 arc clip"), (pixel_box{10, 10, 30, 30}));
  EXPECT_TRUE(has_shape());
  // A turn of 1e-7 radians, written in degrees, is too small to cost the rectangle its plain box.
  EXPECT_EQ(clip_after("1e-7 57.29578 mul rotate 10 10 10 10 rectclip"),
            (pixel_box{10, 10, 20, 20}));
  EXPECT_FALSE(has_shape());
  // The corner 10 20 turns to x = 9.85 - 3.47 = 6.4, hence column 6.
  EXPECT_EQ(clip_after("10 rotate 10 10 10 10 rectclip").x1, 6);
  EXPECT_TRUE(has_shape());
  // The last column counts however little of it is left in.
  EXPECT_EQ(clip_after("99.5 0 50 50 rectclip"), (pixel_box{99, 0, 99, 50}));
  for (const char* nothing : {"clip", "-50 0 40 40 rectclip", "200 0 10 10 rectclip",
                              "0 0 10 10 rectclip 50 50 10 10 rectclip"}) {
    clip_after(nothing);
    EXPECT_TRUE(clip_is_empty(*current_gstate, true)) << nothing;
  }
  EXPECT_EQ(clip_after("clip initclip"), (pixel_box{0, 0, 99, 99}));
  // The clip must leave the path alone. If the current point isn't 2 3 any more, the undefined
  // name oops raises an error, which clip_after() reports.
  EXPECT_EQ(clip_after("1 1 moveto 2 2 lineto 2 3 lineto clip currentpoint 3 eq exch 2 eq and not "
                       "{oops} if"),
            (pixel_box{1, 1, 2, 3}));
}

TEST_F(ClipTest, SavedClips) {
  EXPECT_EQ(clip_after("10 10 50 50 rectclip clipsave 20 20 5 5 rectclip cliprestore"),
            (pixel_box{10, 10, 60, 60}));
  // With no clipsave since the gsave, cliprestore goes back to the clip the gsave found.
  EXPECT_EQ(clip_after("10 10 50 50 rectclip gsave 20 20 5 5 rectclip cliprestore"),
            (pixel_box{10, 10, 60, 60}));
  // Inside the gsave, cliprestore can't reach the two clips saved outside it, and the grestore
  // undoes whatever was clipped there.
  EXPECT_EQ(clip_after("clipsave clipsave 10 10 5 5 rectclip gsave cliprestore 1 1 2 2 rectclip "
                       "grestore"),
            (pixel_box{10, 10, 15, 15}));
}

TEST_F(ClipTest, ManyStatesShareOneClip) {
  // More holders than a small counter could tell apart.
  EXPECT_EQ(run("10 10 50 50 rectclip 70000 {gsave} repeat 69999 {grestore} repeat 30 30 99 99 "
                "rectclip grestore"),
            "");
  EXPECT_EQ(current_gstate->clip.box, (pixel_box{10, 10, 60, 60}));
  // With every gsave undone one holder is left. A count of 16 bits would have wrapped at 65536.
  EXPECT_EQ(current_gstate->clip.chain->references, 1u);
}

TEST_F(ClipTest, ClipPath) {
  // Paths follow the outer edges of pixels, so the page ends at 100 here though its box ends at
  // 99.
  EXPECT_EQ(run(clip_path("")), "0 0 /m 100 0 /l 100 100 /l 0 100 /l /h");
  EXPECT_EQ(run(clip_path("clip")), "0 0 /m 0 0 /l 0 0 /l 0 0 /l /h");
  EXPECT_EQ(run(clip_path("10 10 20 20 rectclip 20 5 90 20 rectclip")),
            "20 10 /m 30 10 /l 30 25 /l 20 25 /l /h");
  EXPECT_EQ(run(clip_path("10 10 moveto 30 10 lineto 20 30 lineto clip")),
            "10 10 /m 30 10 /l 20 30 /l /h");
  // A triangle whose tip another clip cuts off.
  EXPECT_EQ(run(clip_path("0 0 90 20 rectclip 10 10 moveto 30 10 lineto 20 30 lineto clip")),
            "10 10 /m 30 10 /l 25 20 /l 15 20 /l /h");
  // Crossing triangles have a diamond in common.
  EXPECT_EQ(run(clip_path("10 10 moveto 50 10 lineto 30 50 lineto clip newpath "
                          "10 40 moveto 50 40 lineto 30 0 lineto clip")),
            "25 10 /m 35 10 /l 43 25 /l 18 25 /l /h 18 25 /m 43 25 /l 35 40 /l 25 40 /l /h");
  // iclip leaves a frame.
  EXPECT_EQ(run(clip_path("10 10 30 30 rectclip 20 20 moveto 30 20 lineto 30 30 lineto 20 30 "
                          "lineto closepath iclip")),
            "10 10 /m 40 10 /l 40 20 /l 10 20 /l /h 10 20 /m 20 20 /l 20 30 /l 10 30 /l /h 30 20 "
            "/m 40 20 /l 40 30 /l 30 30 /l /h 10 30 /m 40 30 /l 40 40 /l 10 40 /l /h");

  // The same frame and the diamond as the lines around them.
  system_params.PoorClippath[7] = true;
  EXPECT_EQ(run(clip_path("10 10 30 30 rectclip 20 20 moveto 30 20 lineto 30 30 lineto 20 30 "
                          "lineto closepath iclip")),
            "10 10 /m 40 10 /l 40 40 /l 10 40 /l /h 20 20 /m 20 30 /l 30 30 /l 30 20 /l /h");
  EXPECT_EQ(run(clip_path("10 10 moveto 50 10 lineto 30 50 lineto clip newpath "
                          "10 40 moveto 50 40 lineto 30 0 lineto clip")),
            "25 10 /m 35 10 /l 43 25 /l 35 40 /l 25 40 /l 18 25 /l /h");
  // The parameters are global and would outlast this test.
  system_params.PoorClippath[7] = false;
}

}  // namespace
}  // namespace rip
