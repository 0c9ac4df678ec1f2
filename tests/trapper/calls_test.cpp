// The plug-in's entry, and what its calls do with bad input and a host that refuses.
#include <gtest/gtest.h>

#include "host/plugins/plugin.h"
#include "platform/process.h"
#include "plugins/trapper/primitives/ve_error.h"
#include "tests/tools/places.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

using Report = std::pair<int32_t, int32_t>;

// One of each kind of object, and a trap of each kind.
void paint_small_scene(TestHost& host) {
  host.params.trap_width = host.params.black_width = host.points(1);
  host.add(rectangle(0, 0, 30, 60), cmyk(1, 0, 0, 0), SceneObject::kRectangle);
  host.add(rectangle(30, 0, 60, 30), cmyk(0.5f, 0, 0.5f, 0), SceneObject::kImage);
  host.add(rectangle(30, 55, 60, 60), cmyk(0.5f, 0, 0.5f, 0), SceneObject::kVignette);
  // The triangle's upper side falls from (20, 50) to (40, 40), so it cuts the top right corner off
  // this square and gives it a slanting edge.
  host.add(rectangle(20, 20, 40, 50), cmyk(0, 1, 0, 0)).clips = {
      polygon({{0, 0}, {60, 30}, {0, 60}})};
  host.add_glyph(Figure().move({0, 0}).line({4, 0}).curve({3, 1.5}, {1.5, 3}, {0, 4}), {42, 4},
                 cmyk(0, 0, 0, 1));
  host.add(rectangle(44, 3, 50, 5), cmyk(0, 0, 0, 1));
  // Same colour as the clipped square, which it overlaps, and it reaches 3 units above it.
  host.add(rectangle(20, 45, 25, 53), cmyk(0, 1, 0, 0));
}

TEST(Calls, TheModuleAnswersItsSelectorsAndTraps) {
  std::string message;
  void* library = platform::open_library(in_build("plugins/trapper.i32"), message);
  ASSERT_TRUE(library) << message;
  auto* entry = reinterpret_cast<PluginEntry*>(platform::library_symbol(library, "PLUGIN"));
  // Selector 13 is asked about each number in turn, itself included: 0 means that the module
  // answers it, -1 that it does not.
  for (const auto& [selector, answer] :
       {std::pair(13, 0), {404, 0}, {408, 0}, {405, -1}, {14, -1}}) {
    SupportsBlock block = {selector};
    EXPECT_EQ(entry(13, nullptr, &block), answer) << selector;
  }
  EXPECT_EQ(entry(406, nullptr, nullptr), -1);
  IdentifyBlock identity;
  EXPECT_EQ(entry(28, nullptr, &identity), 0);
  EXPECT_EQ(identity.kind, PluginKind::trapping);
  EXPECT_TRUE(identity.compatible);

  TestHost host(60);
  paint_small_scene(host);
  ASSERT_TRUE(host.trap());
  const Plates expected = host.plates();
  // From here the host gets its calls from the loaded module instead of the code linked into the
  // test, so the two runs can be compared pixel by pixel.
  host.binder = [&](trapping_binding& binding) { return entry(404, nullptr, &binding) == 0; };
  ASSERT_TRUE(host.trap());
  EXPECT_TRUE(host.plates().pixels == expected.pixels);
  // Without this difference the match above would prove nothing, as two runs that changed no pixel
  // would agree too.
  EXPECT_FALSE(expected.pixels == host.plates(false).pixels);
}

// Refuses the n-th, for every n.
void expect_one_report_and_a_right_next_zone(TestHost::Refusal TestHost::*refusal,
                                             TrapFailure kind) {
  TestHost host(60, 300);
  paint_small_scene(host);
  const auto output = [&] {
    std::vector<Rings> paths;
    for (const Mark& mark : host.marks()) paths.push_back(mark.figure.rings(2));
    return paths;
  };
  ASSERT_TRUE(host.trap());
  const std::vector<Rings> expected = output();
  host.countdown = kind == kTrapInterrupt ? 0 : 1;
  // There is no upper bound here: the loop ends in the first run that finishes before its refusal
  // is due.
  for (int64_t n = 0;; n++) {
    (host.*refusal).left = n;
    // Even rounds answer -2, which has to be reported as a timeout, and odd rounds -1, reported as
    // an interrupt. For the other kinds the answer makes no difference to the expected report.
    host.poll_answer = n % 2 ? -1 : -2;
    const bool trapped = host.trap();
    // Reads the count and disarms it in one step, so that the retry below runs unhindered. A count
    // of zero or more means that the refusal was never reached; more than 300 must have been tried
    // by then, or the scene is too small to prove much.
    if (std::exchange((host.*refusal).left, -1) >= 0) {
      EXPECT_GT(n, 300);
      return;
    }
    ASSERT_FALSE(trapped) << n;
    ASSERT_EQ(host.errors.size(), 1u) << n;
    ASSERT_EQ(host.errors[0].first, kind == kTrapInterrupt && n % 2 == 0 ? kTrapTimeout : kind)
        << n;
    // Only rounds 0, 16, 32 and so on trap again. The marks must equal those of the first run,
    // which shows that the failed zone left nothing behind.
    if (n % 16 > 0) continue;
    ASSERT_TRUE(host.trap());
    ASSERT_EQ(output(), expected) << n;
  }
}

TEST(Calls, AnyAllocationMayBeRefused) {
  expect_one_report_and_a_right_next_zone(&TestHost::refused_allocation, kTrapNoMemory);
}

TEST(Calls, AnyPollMayInterrupt) {
  expect_one_report_and_a_right_next_zone(&TestHost::refused_poll, kTrapInterrupt);
}

TEST(Calls, AnyCallbackMayRefuse) {
  expect_one_report_and_a_right_next_zone(&TestHost::refused_callback, kTrapInternal);
}

TEST(Calls, BadCallsAreReported) {
  using Table = const trap_function_table&;
  constexpr int32_t kValue = VE_ILLEGAL_PARAM_VALUE;
  // Static, so that the lambdas below can take its address without a capture; with a capture they
  // would not convert to plain function pointers.
  static constexpr trap_param_record kWildRule = {.object_to_image_rule = TrapImageRule(5)};
  static constexpr trap_param_record kWildWidth = {.trap_width = NAN};
  // Each call is paired with the number its report must carry. Numbers that are not finite give
  // kValue, unknown enumerators and a negative glyph give 0, a line without a current point gives
  // -1, and calls out of order give VE_FAILED. The last case returns 1 if trap_prepare fails, so
  // it cannot pass by accident.
  const std::pair<int32_t (*)(Table), int32_t> cases[] = {
      {[](Table t) { return t.trap_moveto(NAN, 0); }, kValue},
      {[](Table t) { return t.trap_rectfill(0, 0, 0, INFINITY, 1); }, kValue},
      {[](Table t) { return t.trap_rectclip(0, NAN, 1, 1); }, kValue},
      {[](Table t) { return t.trap_fill(NAN, 0); }, kValue},
      {[](Table t) { return t.trap_show_glyph(0, 1, 0, -INFINITY); }, kValue},
      {[](Table t) { return t.trap_set_params(&kWildWidth); }, kValue},
      {[](Table t) { return t.trap_set_params(&kWildRule); }, 0},
      {[](Table t) { return t.trap_show_glyph(-1, 1, 0, 0); }, 0},
      {[](Table t) { return t.trap_fill(0, 2); }, 0},
      {[](Table t) { return t.trap_clip(2); }, 0},
      {[](Table t) { return t.trap_lineto(1, 1); }, -1},
      {[](Table t) { return t.trap_end_clip(); }, VE_FAILED},
      {[](Table t) { return t.trap_generate(); }, VE_FAILED},
      {[](Table t) { return t.trap_set_resolution(72, 72); }, VE_FAILED},
      {[](Table t) { return t.trap_prepare() ? t.trap_fill(0, 0) : 1; }, VE_FAILED},
  };
  TestHost host;
  for (const auto& [call, number] : cases) {
    host.bind();
    ASSERT_TRUE(host.calls->trap_reset() && host.calls->trap_begin_area(0, 0, 9, 9));
    // A stroke of no path succeeds, which shows that the area was in working order before the bad
    // call.
    EXPECT_EQ(host.calls->trap_stroke(0), 1);
    EXPECT_EQ(call(*host.calls), 0);
    EXPECT_EQ(host.errors, std::vector{Report(kTrapInternal, number)});
    // Even a harmless call is turned down after a failure, and so each case starts with a new
    // bind, reset and area.
    EXPECT_EQ(host.calls->trap_newpath(), 0) << "the zone is lost";
  }
  // The pool has gone with the zone before, and nothing of it may be touched.
  ASSERT_TRUE(host.trap());
  host.bind();
  EXPECT_EQ(host.calls->trap_generate(), 0);
}

TEST(Calls, AFailureInsideAGlyphFailsTheOuterCallToo) {
  TestHost host;
  // The NAN comes up only while the outline is being fetched, inside the call that shows the
  // glyph. One report is expected, not one for each level.
  host.add_glyph(Figure().move({0, 0}).line({9, 0}).line({NAN, 9}), {}, cmyk(1, 0, 0, 0));
  EXPECT_FALSE(host.trap());
  EXPECT_EQ(host.errors, std::vector{Report(kTrapInternal, VE_ILLEGAL_PARAM_VALUE)});
}

TEST(Calls, TextThatNeedsNoTrapIsFetchedOncePerGlyph) {
  TestHost host;
  // Glyphs 3 wide stand 4 apart, so none touch. The indices alternate between 254 and 255, hence
  // two outlines for thirty glyphs.
  for (int i = 0; i < 30; i++) {
    host.add_glyph(rectangle(0, 0, 3, 5), {i * 4.0, 9}, cmyk(0, 0, 0, 1)).glyph_index = 254 + i % 2;
  }
  ASSERT_TRUE(host.trap());
  EXPECT_EQ(host.outlines_sent, 2u);
  EXPECT_TRUE(host.marks().empty());
}

TEST(Calls, ClipsMayNestVeryDeep) {
  TestHost host;
  host.add(rectangle(0, 0, 60, 120), cmyk(1, 0, 0, 0));
  host.add(rectangle(40, 40, 80, 80), cmyk(0, 0, 1, 0))
      .clips.assign(30000, rectangle(50, 0, 120, 120));
  ASSERT_TRUE(host.send_scene());
  ASSERT_TRUE(host.calls->trap_generate());
  // The clips leave x from 50 on, and the lower object ends at x = 60, so the edges between the
  // colours span 50 to 60 and 40 to 80. The trap must reach all of that and stick out by no more
  // than 0.5.
  const GPS_box trap = host.marks().at(0).figure.box(), edge = {50, 40, 60, 80};
  EXPECT_TRUE(trap.contains(edge) && edge.grown(0.5).contains(trap));
}

}  // namespace
}  // namespace rip::plugin::trapper
