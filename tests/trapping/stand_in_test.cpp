// A plug-in that misbehaves: no page goes out without its traps, and the next one is right.
#include <cmath>
#include <functional>

#include "core/interp/errors.h"
#include "core/separation/trapping/trapped_page.h"
#include "framework/plugin_records.h"
#include "tests/trapping/fixture.h"

namespace rip {
namespace {

using Callbacks = const trap_callback_table&;

// It agrees to everything, and makes its traps by a script.
struct StandIn {
  // Set by bind, which has to run before the table's functions are called, since they reach the
  // host through it.
  static inline const trap_callback_table* callbacks;
  static inline std::function<bool(Callbacks)> script;
  // A negative count never gets to 0 by counting down, so -1 means that no call fails.
  static inline int calls_left;  // until one fails without a word

  template <typename... Arguments>
  static int32_t agree(Arguments...) {
    // With 3 left, three calls succeed, the fourth returns 0, and those after it succeed again
    // because the count has gone below zero. Just one call fails.
    return calls_left-- != 0;
  }

  static std::string bind(trapping_binding& binding) {
    // One template fills nearly all the slots, as its arguments are deduced from the type of each.
    // The table is static because the host keeps using it after bind returns. The last entry runs
    // the script, and only if its own turn in the count of calls succeeds.
    static constexpr trap_function_table kCalls = {
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        agree,
        [](TrapObject object) {
          // Object 3 gets the primitive 103, a value that a test can recognise when the host hands
          // it back. This entry does not use up calls_left.
          return callbacks->trapcb_object_set_prim(nullptr, object, 100 + object);
        },
        agree,
        [] { return int32_t{agree() && script(*callbacks)}; }};
    callbacks = binding.callbacks;
    binding.version = trapping_binding::kVersion;
    binding.functions = &kCalls;
    return "Stand-in";
  }
};

// Magenta over the columns 2 and 3 of the first bar.
bool make_trap(Callbacks c) {
  // The tints follow the head directly, in the order C, M, Y, K. Those of -1 leave the ink below
  // as it is: full magenta over the cyan bar gives blue, the B in the expected rows.
  const struct {
    SpreadColor head;
    float tints[4];
  } colour = {{1}, {-1, 1, -1, -1}};
  // A line at x = 3 stroked 2 wide covers x from 2 to 4, the columns 2 and 3. Its ends lie far
  // beyond the page, so the host must also cope with huge coordinates. The chain stops at the
  // first callback that fails.
  return c.trapcb_select_object(nullptr, 2) && c.trapcb_set_trap_color(nullptr, &colour.head) &&
         c.trapcb_trap_begin(nullptr, 0) && c.trapcb_moveto(nullptr, 3, -1e300) &&
         c.trapcb_lineto(nullptr, 3, 1e300) && c.trapcb_stroke(nullptr, 2);
}

class StandInTest : public TrappingTest {
 protected:
  // Cyan fills the columns 0 to 19 and yellow then covers 6 to 13, both ends included. With the
  // paper as object 1, the bars are the objects 2 and 3.
  static constexpr const char* kBars = "<< >> all C 0 19 bar Y 6 13 bar";

  // The members of StandIn are static and outlast a test, so each test sets them afresh.
  StandInTest() {
    host_services.bind_trapping_plugin = StandIn::bind;
    StandIn::script = make_trap;
    StandIn::calls_left = -1;
  }

  // What showpage ends with; then it must have had no page.
  std::string error() {
    kept_pages.clear();
    run("/job save def << " + trapped() + " /PageSize [32 32] >> setpagedevice matrix setmatrix " +
        kBars);
    // showpage runs apart from the drawing, so that the outcome is its own.
    const std::string outcome = run("showpage");
    // Either there is an error or a page was kept, never both and never neither.
    EXPECT_EQ(kept_pages.empty(), !outcome.empty());
    run("erasepage job restore");
    // The name of the error stands before the colon. Without a colon find gives npos and the whole
    // text is returned, so success stays an empty string.
    return outcome.substr(0, outcome.find(':'));
  }

  // Whatever a test did, an ordinary page must come out right afterwards. This is what shows that
  // a failure leaves nothing behind in the host.
  void TearDown() override {
    host_services.bind_trapping_plugin = StandIn::bind;
    StandIn::script = make_trap;
    StandIn::calls_left = -1;
    EXPECT_EQ(row(kBars), "CCBBCCYYYYYYYYCCCCCC");
  }
};

TEST_F(StandInTest, ThereMustBeOneOfTheRightVersion) {
  host_services.bind_trapping_plugin = nullptr;
  EXPECT_EQ(error(), "configurationerror");
  // The binding is filled in properly and only then made one version too low, so the version alone
  // can be the cause. The name returned appears in the message.
  host_services.bind_trapping_plugin = [](trapping_binding& binding) {
    return StandIn::bind(binding), --binding.version, "Old";
  };
  EXPECT_EQ(error(), "configurationerror");
  EXPECT_EQ(said_,
            "%%[ Error: Trapping plugin not found ]%%\n"
            "%%[ Error: Trapping plugin Old: interface version mismatch ]%%\n");
}

TEST_F(StandInTest, EachFailureHasItsError) {
  // The page is drawn but not shown, so that make can be called on it again and again, once for
  // each script.
  run("/job save def << " + trapped() + " >> setpagedevice " + kBars + " pagebbox");
  auto error_of = [](std::function<bool(Callbacks)> script) {
    StandIn::script = script;
    EXPECT_FALSE(TrappedPage().make());
    // An interrupt requested by one script must not reach the next. The pending error is read
    // after this.
    clear_interrupt();
    return pending_error;
  };
  const PsError kErrors[] = {PsError::VMerror, PsError::interrupt, PsError::timeout,
                             PsError::undefinedresult, PsError::undefinedresult};
  for (int32_t kind = 1; kind <= 5; ++kind) {
    // The trap is made first, so a page that already has traps is still given up when an error is
    // reported. Kinds count from 1 and the table from 0.
    EXPECT_EQ(error_of([=](Callbacks c) { return make_trap(c), c.trapcb_error(kind, 7), false; }),
              kErrors[kind - 1]);
  }
  // So close to SIZE_MAX that adding even a few bytes of bookkeeping would wrap round to a small
  // size. It must be refused as too much memory.
  EXPECT_EQ(error_of([](Callbacks c) { return c.trapcb_alloc(SIZE_MAX - 4); }), PsError::VMerror);
  interrupts_enabled = true;
  // The script succeeds if the poll answers -1, so make has to fail because of the interrupt and
  // not because of the script's result.
  EXPECT_EQ(error_of([](Callbacks c) { return request_interrupt(), c.trapcb_poll() == -1; }),
            PsError::interrupt);
  run("job restore");
}

TEST_F(StandInTest, ACallThatFailsWithoutAWordLosesThePage) {
  int calls = 0;
  // Each round lets one more call through before the failure, so every call of the page gets its
  // turn to be the one that fails.
  for (; calls < 99; ++calls) {
    StandIn::calls_left = calls;
    if (error() != "undefinedresult") break;
  }
  EXPECT_LT(0, calls);
  // At 0 the page took exactly as many calls as were allowed. Had a failure been overlooked, the
  // count would be below zero.
  EXPECT_EQ(StandIn::calls_left, 0);  // the first time that none has failed
}

TEST_F(StandInTest, NonsenseLosesThePageEvenIfThePluginCarriesOn) {
  // Static, so that the lambdas can use them without a capture. The value nan is not static, hence
  // the [=] further down.
  static float real;
  static int32_t word;
  static double box[4];
  static uintptr_t handle;
  const double nan = std::nan("");
  // The bars make three objects, so 0 and 4 are just outside the range. The deed that puts a NaN
  // into box comes last, as the NaN stays there.
  const std::function<int32_t(Callbacks)> kDeeds[] = {
      [](Callbacks c) { return c.trapcb_select_object(nullptr, 0); },
      [](Callbacks c) { return c.trapcb_select_object(nullptr, 4); },
      [](Callbacks c) { return c.trapcb_object_set_prim(nullptr, UINTPTR_MAX, 1); },
      [](Callbacks c) { return c.trapcb_object_bbox(nullptr, 99, box, box, box, box); },
      [](Callbacks c) { return c.trapcb_object_color(nullptr, 2, nullptr); },
      [](Callbacks c) { return c.trapcb_color_density(nullptr, 99, &real); },
      [](Callbacks c) { return c.trapcb_color_value(nullptr, 1, 4, &real, &word); },
      [](Callbacks c) { return c.trapcb_tint_density(nullptr, -1, 1, &real); },
      [](Callbacks c) { return c.trapcb_glyph_outline(1, 0, 0); },
      [](Callbacks c) { return c.trapcb_glyph_bbox(0, box); },
      [](Callbacks c) { return c.trapcb_cliprestore(nullptr); },
      [](Callbacks c) { return c.trapcb_newpath(nullptr), c.trapcb_lineto(nullptr, 1, 1); },
      [](Callbacks c) { return c.trapcb_lineto(nullptr, HUGE_VAL, 1); },
      [=](Callbacks c) { return c.trapcb_moveto(nullptr, 1, nan); },
      [=](Callbacks c) { return c.trapcb_stroke(nullptr, float(nan)); },
      [=](Callbacks c) { return box[0] = nan, c.trapcb_find_object(nullptr, box, 0, &handle); },
  };
  for (const auto& deed : kDeeds) {
    // The trap is made and the script reports success, so only the host's own memory of the
    // refused call can lose the page. The script refers to the loop's variable, and TearDown
    // replaces it before another page is run.
    StandIn::script = [&](Callbacks c) {
      EXPECT_TRUE(make_trap(c));
      EXPECT_EQ(deed(c), 0) << &deed - kDeeds;
      return true;
    };
    EXPECT_EQ(error(), "undefinedresult") << &deed - kDeeds;
  }
}

// An outline would have a point for nearly every pixel.
TEST_F(StandInTest, ADitheredPictureHasNoOutline) {
  constexpr int kPlenty = 1'000'000;
  // A row of 300 bits takes 38 bytes, at the indices 0 to 37, and each byte gets a random value.
  const std::string lines = "{ 38 string 0 1 37 { 1 index exch rand 8 idiv 255 and put } for } ";
  const std::string size = " /Width 300 /Height 300 /ImageMatrix [300 0 0 300 0 0] ";
  for (const std::string& picture :
       {"300 300 true [300 0 0 300 0 0] " + lines + "imagemask",
        "/DeviceGray setcolorspace << /ImageType 4 /BitsPerComponent 1 /Decode [0 1] /MaskColor "
        "[0]" +
            size + "/DataSource " + lines + ">> image",
        "/DeviceGray setcolorspace << /ImageType 3 /InterleaveType 3 /DataDict << /ImageType 1 "
        "/BitsPerComponent 8 /Decode [0 1] /DataSource { 300 string }" +
            size + ">> /MaskDict << /ImageType 1 /BitsPerComponent 1 /Decode [0 1] /DataSource " +
            lines + size + ">> >> image"}) {
    // Used as a meter here: what is missing from kPlenty afterwards is the number of calls made.
    // There must be at least one, so the plug-in did run, and fewer than 100 for 90,000 pixels.
    StandIn::calls_left = kPlenty;
    page(trapped() + " /PageSize [300 300]",
         "clippath settrapzone Y 0 0 300 300 rectfill K gsave 300 300 scale " + picture +
             " grestore");
    EXPECT_GT(StandIn::calls_left, kPlenty - 100) << picture;
    EXPECT_LT(StandIn::calls_left, kPlenty) << picture;
  }
}

TEST_F(StandInTest, AClipThatIsLeftSavedEndsWithItsZone) {
  // The empty path makes an empty clip, which would hide anything painted later. It is never
  // restored, and the memory is not given back either.
  StandIn::script = [](Callbacks c) {
    return make_trap(c) && c.trapcb_clipsave(nullptr) && c.trapcb_newpath(nullptr) &&
           c.trapcb_clip(nullptr) && c.trapcb_alloc(1000);
  };
  // A second zone follows the first, so a clip left over from one would still be in force for the
  // other.
  EXPECT_EQ(row(kBars + std::string(" 3 31 << >> zone")), "CCBBCCYYYYYYYYCCCCCC");
}

TEST_F(StandInTest, WhatTheRealOneNeverAsksIsAnswered) {
  StandIn::script = [](Callbacks c) {
    TrapPrimitive found[3];
    int32_t equal[2];
    // The search goes from object 3 down to object 1. At 7.5 it meets the yellow bar, hence 103,
    // and at 25, beyond both bars, the paper, hence 101. The third call asks about object 3 alone,
    // which does not reach x = 2, so it gets 0.
    c.trapcb_object_at_point(nullptr, 3, 1, 7.5, 9, &found[0]);
    c.trapcb_object_at_point(nullptr, 3, 1, 25, 9, &found[1]);
    c.trapcb_object_at_point(nullptr, 3, 3, 2, 9, &found[2]);
    EXPECT_EQ(std::vector(found, found + 3), (std::vector<TrapPrimitive>{103, 101, 0}));
    c.trapcb_colors_equal(nullptr, 0, 0, &equal[0]);
    c.trapcb_colors_equal(nullptr, 2, 3, &equal[1]);
    EXPECT_TRUE(equal[0] && !equal[1]);
    auto* block = static_cast<char*>(c.trapcb_alloc_at(1, __FILE__, __LINE__));
    *block = 'x';
    // The block may move as it grows, but its contents must go with it.
    EXPECT_EQ(*static_cast<char*>(c.trapcb_realloc(block, 9999)), 'x');
    return c.trapcb_debug_mark(nullptr, 4) && make_trap(c);
  };
  // The debug mark was set before the trap, and the columns 2 and 3 come out as Y where the same
  // trap otherwise gives B.
  EXPECT_EQ(row(kBars), "CCYYCCYYYYYYYYCCCCCC");
}

}  // namespace
}  // namespace rip
