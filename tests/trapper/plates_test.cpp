// Whole scenes through the 21 calls, judged on the plates.
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "plugins/trapper/primitives/ve_state.h"
#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

const Colour kCyan = cmyk(1, 0, 0, 0), kMagenta = cmyk(0, 1, 0, 0), kYellow = cmyk(0, 0, 1, 0);
const Colour kBlack = cmyk(0, 0, 0, 1), kRichBlack = cmyk(0.5f, 0.5f, 0, 1);
const Colour kPicture = cmyk(0.6f, 0.4f, 0, 0);
constexpr int kWidth = 6;  // of a trap, in pixels

// Tints as a plate shows them: an ink that is not there is 0, not kNo as in a colour that leaves
// it alone.
Tints inks(float c, float m, float y, float k, float spot1 = 0, float spot2 = 0) {
  return {c, m, y, k, spot1, spot2};
}

// The different colours within a circle around a pixel, cut off at the page's edges. Callers judge
// by their number: one means a flat area, two a single edge, and more a place where several edges
// meet.
std::set<Tints> colours_near(const Plates& plates, int x, int y, double radius) {
  std::set<Tints> found;
  const Tints* last = nullptr;
  for (int v = std::max(0, y - int(radius)); v <= std::min(plates.size - 1, y + int(radius)); v++) {
    for (int u = std::max(0, x - int(radius)); u <= std::min(plates.size - 1, x + int(radius));
         u++) {
      if (squared({double(u - x), double(v - y)}) > radius * radius) continue;
      // Neighbours mostly have the same colour, so remembering the last one spares a search in the
      // set for each pixel.
      if (!last || *last != plates.at(u, v)) found.insert(*(last = &plates.at(u, v)));
    }
  }
  return found;
}

// Pixels that are bare with one plate moved, and have just two colours near, neither of them paper.
int flashes(const Plates& printed, const Plates& design, double reach) {
  int count = 0;
  // The margin keeps the shifted reads on the page. It suffices while reach is below kWidth, as
  // with the callers' 4.5.
  for (int y = kWidth; y < design.size - kWidth; y++) {
    for (int x = kWidth; x < design.size - kWidth; x++) {
      const Tints& own = printed.at(x, y);
      // Only a pixel with at most one ink can turn bare when one plate moves, so all but one of
      // its tints must be 0.
      if (std::ranges::count(own, 0) < int(kSeparations) - 1) continue;
      const size_t plate = size_t(std::ranges::max_element(own) - own.begin());
      bool bare = false;
      // Tries sixteen directions, since a gap may open on only one side of an edge.
      for (int turn = 0; turn < 16; turn++) {
        const GPS_point shift = heading(turn * kPi / 8) * reach;
        bare = bare || printed.at(x + int(shift.x), y + int(shift.y))[plate] == 0;
      }
      if (!bare) continue;
      // Corners where three colours meet are left out, and so are edges against paper, where a
      // bare pixel is no fault.
      const std::set<Tints> near = colours_near(design, x, y, 2 * kWidth + 1);
      count += near.size() == 2 && !near.contains(Tints());
    }
  }
  return count;
}

// How often the trapper polls: its measure of work, since each step of a long loop then does.
double polls_during(TestHost& host, auto trap) {
  // The allowance is too large to run out, so no poll is refused, and what is missing from it
  // afterwards is the number of polls.
  host.countdown = 0;
  host.refused_poll.left = INT64_MAX;
  trap();
  return double(INT64_MAX - host.refused_poll.left);
}

class TrappedPlates : public testing::Test {
 protected:
  TrappedPlates() {
    // The parameters are in points, so widths in pixels are converted at the host's resolution.
    host_.params.trap_width = host_.params.image_trap_width = host_.points(kWidth);
    host_.params.black_width = host_.points(kWidth);
    // At 1 a trap lies on one side of its edge. Tests that want centre line traps set 0.7.
    host_.params.sliding_trap_limit = 1;
    host_.params.trap_width_ratio_limit = 99;  // the shapes are small
  }

  void begin_scene(const Colour& ground, SceneObject::Kind kind = SceneObject::kRectangle) {
    // Keeps only the host's first object, so a test can begin any number of scenes. The ground is
    // then objects[1] and what is added next objects[2], and several tests rely on these indices.
    host_.objects.resize(1);
    host_.add(rectangle(0, 0, 120, 120), ground, kind);
  }

  // Leaves the trapped plates in plates_. The plates without traps come from host_.plates(false),
  // and the tests compare the two. The clip saves must balance, as one left open would clip later
  // marks too.
  void trap() {
    ASSERT_TRUE(host_.trap()) << host_.errors.at(0).second;
    EXPECT_EQ(host_.open_clip_saves(), 0u);
    plates_ = host_.plates();
  }

  // The press's test: no paper with a plate moved, and no change far from an edge.
  void expect_tight() {
    // A failed ASSERT inside trap() only leaves trap(), so this stops the test before it judges
    // old plates.
    ASSERT_NO_FATAL_FAILURE(trap());
    const Plates design = host_.plates(false);
    // The untrapped design must flash, or the scene would prove nothing.
    EXPECT_GT(flashes(design, design, kWidth - 1.5), 0);
    EXPECT_EQ(flashes(plates_, design, kWidth - 1.5), 0);
    int strays = 0;
    for (int y = 0; y < design.size; y++) {
      for (int x = 0; x < design.size; x++) {
        if (plates_.at(x, y) == design.at(x, y)) continue;
        // A changed pixel is a stray when the design has a single colour within the trap's width
        // and 2 pixels more, that is, when no edge is near enough to explain it.
        strays += colours_near(design, x, y, kWidth + 2).size() == 1;
      }
    }
    EXPECT_EQ(strays, 0);
  }

  // A square from 40 to 80 on a ground, and where the trap lies on row 60 at its left edge: from
  // `first` up to `end`, with the edge at 0.
  struct Band {
    int first = 0, end = 0;
    // The colour of the last changed pixel in the row.
    Tints tints = {};
    bool operator==(const Band&) const = default;
    // GoogleTest finds this by its name and prints the band in its failure messages.
    friend void PrintTo(const Band& band, std::ostream* out) {
      *out << band.first << ".." << band.end << " " << testing::PrintToString(band.tints);
    }
  };
  SceneObject& square_on(const Colour& ground, const Colour& square,
                         SceneObject::Kind ground_kind = SceneObject::kRectangle,
                         SceneObject::Kind kind = SceneObject::kPath) {
    begin_scene(ground, ground_kind);
    return host_.add(rectangle(40, 40, 80, 80), square, kind);
  }
  Band band() {
    trap();
    const Plates design = host_.plates(false);
    Band band;
    // Looks at 20 pixels on each side of the edge. While first equals end nothing has been found.
    // A trap in pixels 34 to 39 gives first = 34 - 40 = -6 and end = 39 - 39 = 0. A gap inside the
    // trap would not show.
    for (int x = 20; x < 60; x++) {
      if (plates_.at(x, 60) == design.at(x, 60)) continue;
      band = {band.first == band.end ? x - 40 : band.first, x - 39, plates_.at(x, 60)};
    }
    return band;
  }
  Band band(const Colour& ground, const Colour& square) {
    square_on(ground, square);
    return band();
  }
  // A mark without a stroke width is a fill. Ordinary traps are strokes, so this counts the
  // objects that were painted anew, as for a choke.
  size_t fills() const { return size_t(std::ranges::count(host_.marks(), 0, &Mark::stroke_width)); }

  TestHost host_;
  Plates plates_;
};

TEST_F(TrappedPlates, AYellowSquareOnCyanComesBackAsOneGreenStroke) {
  square_on(kCyan, kYellow);
  trap();
  ASSERT_EQ(host_.marks().size(), 1u);
  const Mark& mark = host_.objects[1].marks.at(0);
  // The trap sets cyan and yellow and leaves the other plates alone with kNo, so it must
  // overprint.
  EXPECT_EQ(mark.colour.tints, (Tints{1, kNo, 1, kNo, kNo, kNo}));
  EXPECT_TRUE(mark.colour.overprint);
  // The stroke is centred on the edge and so twice as wide as the trap, of which only the half on
  // the cyan is to show.
  EXPECT_FLOAT_EQ(mark.stroke_width, 2 * kWidth);
  EXPECT_EQ(mark.figure.box(), (GPS_box{40, 40, 80, 80}));
  EXPECT_EQ(mark.figure.count(SegmentKind::closepath), 1u);
  // A second run must neither fail nor add the trap again.
  EXPECT_EQ(host_.calls->trap_generate(), 1);
  EXPECT_EQ(host_.marks().size(), 1u) << "nothing is damaged the second time";
}

struct Scene {
  const char* name;
  // Paints over a ground that is already there as objects[1], which some scenes change. The third
  // colour serves only scenes that need another neighbour.
  std::function<void(TestHost&, const Colour& ink, const Colour& third)> paint;
};

// Other tests pick scenes by name and by the positions 6 and 7, so a new one belongs at the end.
const Scene kScenes[] = {
    {"overlap",
     [](TestHost& h, auto ink, auto) {
       h.add(polygon({{20, 15}, {100, 30}, {55, 105}}), ink);
     }},
    {"off the page",
     [](TestHost& h, auto ink, auto) {
       // The long edge is the line y = x - 0.5 across the page. Its ends lie so far out that
       // clipping must not lose the half, and 1e300 does not fit in a float.
       h.add(polygon({{0.5 - 1e12, -1e12}, {0.5 + 1e12, 1e12}, {1e300, -1e300}}), ink);
     }},
    {"abutting",
     [](TestHost& h, auto ink, auto) {
       // The ground is cut back to the slanted line from (37, 0) to (83, 120), so the two shapes
       // share that edge and neither lies below the other.
       h.objects[1] = {SceneObject::kPath, polygon({{0, 0}, {37, 0}, {83, 120}, {0, 120}}),
                       h.objects[1].colour};
       h.add(polygon({{37, 0}, {120, 0}, {120, 120}, {83, 120}}), ink);
     }},
    {"abutting along curves",
     [](TestHost& h, auto ink, auto) {
       // The ground has a hole of just the circle's size, so the same curves are met once from
       // outside and once from inside.
       h.objects[1] = {SceneObject::kPath,
                       (rectangle(0, 0, 120, 120) + circle(60, 60, 33.3)).even_odd(),
                       h.objects[1].colour};
       h.add(circle(60, 60, 33.3), ink);
     }},
    {"hole", [](TestHost& h, auto ink,
                auto) { h.add((circle(60, 60, 45) + rectangle(45, 45, 75, 75)).even_odd(), ink); }},
    {"painted twice",
     [](TestHost& h, auto ink, auto) {
       h.add(circle(60, 60, 30), ink);
       h.add(circle(60, 60, 30), ink);
     }},
    {"nested clips",
     [](TestHost& h, auto ink, auto) {
       // The frame has a hole too, and the first object is also cut by a circle, so visible edges
       // come from the object, from either clip or from both.
       const Figure frame = (rectangle(15, 15, 105, 105) + rectangle(50, 50, 70, 70)).even_odd();
       h.add(rectangle(0, 0, 120, 80), ink).clips = {frame, circle(60, 50, 45)};
       h.add(rectangle(0, 95, 50, 120), ink).clips = {frame};
       h.add(rectangle(90, 100, 120, 120), ink);
     }},
    {"glyphs",
     [](TestHost& h, auto ink, auto) {
       h.add_glyph(glyph_figure("NimbusSans-Bold", 'B', 90), {3.3, 25}, ink);
       h.add_glyph(glyph_figure("NimbusSans-Bold", 'g', 90), {58, 35.7}, ink);
     }},
    {"partly hidden",
     [](TestHost& h, auto ink, auto third) {
       h.add(rectangle(0, 0, 45, 45), third);
       h.add(rectangle(25, 25, 95, 95), ink);
       h.add(circle(95, 85, 22), third);
     }},
    {"a cross of two bars",
     [](TestHost& h, auto ink, auto) {
       h.add(rectangle(15, 45, 105, 75), ink);
       h.add(rectangle(45, 15, 75, 105), ink);
     }},
    {"two halves of a square",
     [](TestHost& h, auto ink, auto) {
       h.add(polygon({{25, 25}, {95, 25}, {95, 95}}), ink);
       h.add(polygon({{25, 25}, {25, 95}, {95, 95}}), ink);
     }},
    {"a thin outline in the fill's colour",
     [](TestHost& h, auto ink, auto) {
       h.add(circle(60, 60, 35), ink);
       h.add((circle(60, 60, 36) + circle(60, 60, 34)).even_odd(), ink);
     }},
    {"a thin outline in the ground's colour",
     [](TestHost& h, auto ink, auto) {
       // The ring in the ground's colour covers the circle's edge, so the edge that shows is the
       // ring's inner one.
       h.add(circle(60, 60, 35), ink);
       h.add((circle(60, 60, 36) + circle(60, 60, 34)).even_odd(), h.objects[1].colour);
     }},
    {"painted again, a little smaller",
     [](TestHost& h, auto ink, auto) {
       h.add(rectangle(30, 30, 90, 90), ink);
       h.add(rectangle(32, 32, 88, 88), ink);
     }},
};

TEST_F(TrappedPlates, NoPaperShowsWhenAPlateMoves) {
  for (const Scene& scene : kScenes) {
    // With the limit at 1 one colour spreads whole under or over the other. With 0.7, cyan and
    // magenta are near enough in density for a trap along the centre line. Both orders are tried.
    for (const auto& [ground, ink, third, limit] : {std::tuple(kCyan, kYellow, kMagenta, 1.0f),
                                                    {kYellow, kCyan, kMagenta, 1.0f},
                                                    {kCyan, kMagenta, kYellow, 0.7f},
                                                    {kMagenta, kCyan, kYellow, 0.7f}}) {
      SCOPED_TRACE(testing::Message()
                   << scene.name << testing::PrintToString(ground.tints) << limit);
      host_.params.sliding_trap_limit = limit;
      begin_scene(ground);
      scene.paint(host_, ink, third);
      expect_tight();
    }
  }
}

TEST_F(TrappedPlates, EditPathsAndNoCacheGiveTheSamePlates) {
  host_.params.sliding_trap_limit = 0.7f;
  host_.params.object_to_image_rule = TrapImageRule::choke;
  for (const Scene& scene : kScenes) {
    begin_scene(kMagenta);
    host_.add(rectangle(70, 0, 120, 60), kPicture, SceneObject::kImage);
    scene.paint(host_, kCyan, kYellow);
    // A curve that returns to its start and a line without length, which must not upset either way
    // of building paths.
    host_.add(Figure().move({5, 5}).curve({60, 5}, {5, 60}, {5, 5}).move({9, 9}).line({9, 9}),
              kYellow);
    // The first run has the usual settings. Each later run turns off one of them, after the reset
    // so that the reset cannot undo it, and must give equal plates.
    host_.after_reset = nullptr;
    trap();
    const Plates usual = plates_;
    for (bool VeState::*setting : {&VeState::gps_path_primitives, &VeState::path_cache}) {
      host_.after_reset = [&] { ve().*setting = false; };
      trap();
      EXPECT_TRUE(plates_.pixels == usual.pixels) << scene.name;
    }
  }
}

TEST_F(TrappedPlates, AHiddenEdgeGetsNoTrap) {
  // The circle's radius of 29 just passes the square's corners, which are 28.3 from the centre.
  // The last cover has the very same edge as the square. All are cyan on cyan, so their own edges
  // need no trap.
  for (const Figure& cover :
       {rectangle(30, 30, 90, 90), circle(60, 60, 29), rectangle(40, 40, 80, 80)}) {
    square_on(kCyan, kYellow);
    host_.add(cover, kCyan);
    trap();
    EXPECT_EQ(host_.marks().size(), 0u);
  }
}

TEST_F(TrappedPlates, AnObstructorThatOnlySharesTheEdgesPixelsHidesNothing) {
  square_on(kCyan, kYellow);
  // The upper square starts at 40.2 and so touches the same pixels as the edge at 40, but a strip
  // of 0.2 stays visible below it. Judged by pixels alone, the edge would seem covered and lose
  // its trap.
  host_.add(rectangle(40.2, 40.2, 79.8, 79.8), kYellow);
  EXPECT_EQ(band(), (Band{-kWidth, 0, inks(1, 0, 1, 0)}));
}

TEST_F(TrappedPlates, ATrapGoesOnInItsOwnColourAndInNoOther) {
  square_on(kYellow, kCyan);
  SceneObject& outline =
      host_.add((rectangle(39, 39, 81, 81) + rectangle(41, 41, 79, 79)).even_odd(), kCyan);
  outline.stroke_width = host_.points(2);
  trap();
  // The outline reaches out to 39, so the trap starts there, and it must run on through the
  // outline into the fill of the same cyan, up to 45.
  for (int x = 41; x < 39 + kWidth; x++) EXPECT_EQ(plates_.at(x, 60), inks(1, 0, 1, 0)) << x;
  EXPECT_EQ(plates_.at(39 + kWidth, 60), inks(1, 0, 0, 0));

  square_on(kYellow, kCyan);
  // The bar has another colour and lies in the trap's way. Pixel 41 before it is trapped, and
  // pixel 43 on it keeps its own inks.
  host_.add(rectangle(42, 42, 44, 78), cmyk(1, 0.5f, 0, 0));
  host_.add((rectangle(39, 39, 81, 81) + rectangle(41, 41, 79, 79)).even_odd(), kCyan);
  trap();
  EXPECT_EQ(plates_.at(41, 60), inks(1, 0, 1, 0));
  EXPECT_EQ(plates_.at(43, 60), inks(1, 0.5f, 0, 0));
}

TEST_F(TrappedPlates, AThousandObstructorsOnOneEdge) {
  host_.params.trap_width_ratio_limit = 99;
  begin_scene(kCyan);
  host_.add(rectangle(60, 0, 120, 120), kYellow);
  for (int i = 0; i < 1000; i++)
    host_.add(rectangle(50, 10 + i * 0.1, 70, 10.05 + i * 0.1), Colour());
  ASSERT_TRUE(host_.trap());
  ASSERT_EQ(host_.objects[1].marks.size(), 1u);
  // The thousand thin bars cut the edge at x = 60 into 1001 pieces. Each piece is a subpath and so
  // is each of its two round ends, which makes 3003 subpaths in a single mark.
  const size_t pieces = 1001, round_ends = 2 * pieces;
  EXPECT_EQ(host_.marks()[0].figure.count(SegmentKind::moveto), pieces + round_ends);
}

TEST_F(TrappedPlates, LinesCostTheirCrossings) {
  host_.params.trap_width_ratio_limit = 0.25f;
  const auto polls_with = [&](int count, auto line) {
    begin_scene(kYellow);
    for (int i = 0; i < count; i++) {
      const auto [from, to] = line(double(i) / count);
      // Half a unit to the side, so every line is 1 wide, whatever its direction.
      const GPS_point side = turned_left(to - from) * (0.5 / length(to - from));
      host_.add(polygon({from - side, from + side, to + side, to - side}), kCyan).stroke_width =
          host_.points(1);
    }
    const double polls = polls_during(host_, [&] { trap(); });
    EXPECT_LE(host_.marks().size(), size_t(2 * count)) << "its own and what others left to it";
    return polls;
  };
  const auto net = [](double i) {
    // The parity of the thousandths decides whether a line runs across or upwards. The far ends go
    // in the opposite order to the near ones, so lines of the same kind cross each other as well.
    const bool is_level = int(i * 1000) % 2 == 0;
    const double at = 5 + 110 * i, other = 115 - 100 * i;
    return is_level ? std::pair(GPS_point{3, at}, GPS_point{117, other})
                    : std::pair(GPS_point{at, 3}, GPS_point{other, 117});
  };
  const auto star = [](double i) {
    // All lines meet at (60, 60), where each one is near every other.
    return std::pair(GPS_point{60, 60}, GPS_point{60, 60} + heading(2 * kPi * i) * 55);
  };
  // Four times the lines have sixteen times the crossings.
  EXPECT_LT(polls_with(160, net), 24 * polls_with(40, net));
  // The allowance of 24 is half as much again as the 16 that the crossings account for.
  EXPECT_LT(polls_with(160, star), 24 * polls_with(40, star));
}

const Colour& of_three(int i) {
  // Static, so the returned reference stays valid. Neighbouring numbers give different colours,
  // which makes every edge between them worth a trap.
  static const Colour kThree[] = {kCyan, kYellow, cmyk(0.2f, 1, 0, 0)};
  return kThree[i % 3];
}

// Where many colours meet, nobody may be compared with all others.
TEST_F(TrappedPlates, CrowdsCostTheirShapes) {
  struct Drawing {
    const char* name;
    void (*add)(TestHost& host, int count);
  };
  const Drawing drawings[] = {
      {"rings",
       [](TestHost& host, int count) {
         for (int i = 0; i < count; i++) {
           // Each ring has a colour of its own, so no two edges can share a trap colour.
           const float share = float(i) / float(count);
           host.add(circle(60, 60, 55 * (1 - share)), cmyk(share, 1 - share, 0.3f, 0));
         }
       }},
      {"slices of a wheel",
       [](TestHost& host, int count) {
         for (int i = 0; i < count; i++) {
           const GPS_point from = heading(2 * kPi * i / count),
                           to = heading(2 * kPi * (i + 1) / count);
           host.add(polygon({{60, 60}, GPS_point{60, 60} + from * 55, GPS_point{60, 60} + to * 55}),
                    of_three(i));
         }
       }},
      {"dots over each other",
       [](TestHost& host, int count) {
         // The fixed seed repeats the same places: the first 400 of 1600 dots are the dots of the
         // smaller run.
         std::minstd_rand random(3);
         const auto place = [&] { return 10 + 100 * double(random()) / random.max(); };
         for (int i = 0; i < count; i++) {
           const double x = place(), y = place();
           host.add(circle(x, y, 5), of_three(i));
         }
       }},
      {"cells",
       [](TestHost& host, int count) {
         // With 400 cells the size is 5.5, which gives 20 rows of 20. Stopping half a cell early
         // keeps rounding from adding a row.
         const double size = 110 / std::sqrt(count);
         for (double y = 5; y < 115 - size / 2; y += size) {
           for (double x = 5; x < 115 - size / 2; x += size) {
             host.add(rectangle(x, y, x + size, y + size),
                      cmyk(float(x / 120), 0, float(y / 120), 0));
           }
         }
       }},
  };
  for (const auto& [name, add] : drawings) {
    const auto polls_with = [&](int count) {
      begin_scene(kMagenta);
      add(host_, count);
      return polls_during(host_, [&] { trap(); });
    };
    // Four times the shapes may cost 5.29 times the polls. Comparing each with all others would
    // cost about 16 times.
    EXPECT_LT(polls_with(1600), 2.3 * 2.3 * polls_with(400)) << name;
  }
}

// As in the rosettes on a certificate.
TEST(LinesThatOverprint, CostWhatLiesOnThem) {
  const auto polls_with = [](bool overprint, const Colour& panel) {
    TestHost host(1000);
    for (int i = 0; i < 400; i++) {
      // The lines keep a distance of 250 from the centre and turn by 0.9 degrees each, so they
      // wrap a circle and cross each other many times.
      const Figure line = rectangle(-400, 250, 400, 251).transformed(GPSrotatematrix(0.9 * i));
      // Odd lines print on one spot plate and even ones on the other, with kNo for all the rest.
      // When they overprint, they take nothing away from each other or from the panel.
      const Tints inks = {kNo, kNo, kNo, kNo, i % 2 ? 1 : kNo, i % 2 ? kNo : 1};
      host.add(line.moved(500, 500), {inks, overprint}).stroke_width = host.points(1);
    }
    host.add(rectangle(450, 100, 550, 150), panel);
    const double polls = polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
    // Overprinting lines on paper with a white panel need no traps at all. Every other case must
    // have some, or the costs compared would mean little.
    EXPECT_EQ(host.marks().empty(), overprint && panel.tints == Colour().tints);
    return polls;
  };
  const double all_trapped = polls_with(false, kYellow);
  EXPECT_LT(polls_with(true, Colour()), all_trapped / 10) << "a white panel";
  EXPECT_LT(polls_with(true, kYellow), all_trapped / 5);
}

// As on a geological map, whose lines are cut by a coast. Each may go through that a few times, but
// compares itself only with what it meets.
TEST(Hatching, CostsItsLinesAndNotTheirClip) {
  constexpr int kLines = 76, kFew = 400, kMany = 1600, kTimes = 6;
  const auto polls_with = [](int corners) {
    TestHost host(1000);
    Ring coast;
    for (int i = 0; i < corners; i++) {
      // The radius alternates between 390 and 400, so every corner is a real one and the outline
      // cannot be made simpler.
      coast.push_back(GPS_point{500, 500} + heading(2 * kPi * i / corners) * (i % 2 ? 400 : 390));
    }
    host.add(polygon(coast), kYellow);
    for (int i = 0; i < kLines; i++) {
      const int y = 10 * (i - kLines / 2);
      const Figure line = rectangle(-450, y, 450, y + 2).transformed(GPSrotatematrix(40));
      SceneObject& hatching = host.add(line.moved(500, 500), kMagenta);
      hatching.clips = {polygon(coast)};
      hatching.stroke_width = host.points(2);
    }
    return polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
  };
  // Only the growth counts, which takes out the cost that does not depend on the corners. Each of
  // the 76 lines may go through the 1200 added corners six times.
  EXPECT_LT(polls_with(kMany) - polls_with(kFew), kTimes * kLines * (kMany - kFew));
}

// They are gone over in parts, of which a city plan has thousands.
TEST(LargePages, CostWhatLiesOnThem) {
  const auto polls_on = [](int size) {
    TestHost host(size);
    std::minstd_rand random(3);
    const auto place = [&] { return 10 + 100 * double(random()) / random.max(); };
    for (int i = 0; i < 1600; i++) {
      const double x = place(), y = place();
      host.add(circle(x, y, 5), of_three(i));
    }
    return polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
  };
  // The drawing is the same in both runs and fills one corner of the page. The larger page has 400
  // times the area and may cost less than four times the polls.
  EXPECT_LT(polls_on(20'000), 4 * polls_on(1000));
}

TEST(WordsOverEachOther, CostTheirNumber) {
  const auto polls_of = [](int letters) {
    TestHost host(200);
    std::minstd_rand random(3);
    const auto place = [&] { return 10 + 170 * double(random()) / random.max(); };
    for (int i = 0; i < letters; i++) {
      const double x = place(), y = place();
      host.add(circle(x, y, 6), of_three(i), SceneObject::kGlyph);
    }
    return polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
  };
  // Twice the letters may cost 2.5 times as much, though the page stays the same and they lie more
  // thickly on it.
  EXPECT_LT(polls_of(3000), 2.5 * polls_of(1500));
}

// As on a menu whose ground repeats the name of the house.
TEST(LettersOnAPattern, CostTheirNumber) {
  const auto polls_of = [](int rows) {
    TestHost host(20 * rows);
    host.add(rectangle(0, 0, 20 * rows, 20 * rows), cmyk(0.9f, 0.6f, 0, 0));
    const auto add_letters = [&](double x, double size, const Colour& colour) {
      for (int i = 0; i < rows * rows; i++) {
        host.add(circle(20 * (i % rows) + x, 20 * (i / rows) + 10, size), colour);
      }
    };
    // Each cell is 20 wide. The small dot spans 13 to 19 and the yellow one, painted later, 2 to
    // 16, so every pair overlaps.
    add_letters(16, 3, {{0.7f, 0.4f, kNo, kNo, kNo, kNo}, true});
    add_letters(9, 7, kYellow);
    // A hundred copies in one place make the page count as crowded, so the cost of that way of
    // trapping is measured.
    for (int i = 0; i < 100; i++) host.add(circle(9, 10, 7), kYellow);  // a crowd
    return polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
  };
  EXPECT_LT(polls_of(40), 5 * polls_of(20));
}

// It is one shape that comes near all the letters, whether they show below its traps or end them.
TEST(ALongLineAcrossAPattern, CostsItsLength) {
  for (const float yellow : {0.1f, 0.0f}) {
    const auto polls_of = [&](int rows) {
      TestHost host(20 * rows);
      host.add(rectangle(0, 0, 20 * rows, 20 * rows), cmyk(0.9f, 0.6f, yellow, 0));
      const double end = 20 * rows - 2;
      // One polygon with a spine from x = 2 to 6 and a tooth 4 high through each row of letters,
      // so a single shape passes all of them.
      Ring comb = {{2, end}, {2, 2}};
      for (int i = 0; i < rows; i++) {
        const double y = 20 * i + 10;
        for (int j = 0; j < rows; j++) {
          // Neighbouring letters differ a little in cyan, so the comb meets many colours along its
          // length.
          host.add(circle(20 * j + 10, y, 5),
                   {{j % 2 ? 0.7f : 0.6f, 0.4f, kNo, kNo, kNo, kNo}, true});
        }
        comb.insert(comb.end(), {{6, y - 2}, {end, y - 2}, {end, y + 2}, {6, y + 2}});
      }
      comb.push_back({6, end});
      host.add(polygon(comb), kYellow);
      return polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
    };
    EXPECT_LT(polls_of(40), 5 * polls_of(20)) << yellow;
  }
}

// The finer a page is, the more pixels lie along its lines.
TEST(FinePages, CostTheirLines) {
  const auto polls_at = [](int fineness) {
    const double size = 200 * fineness;
    TestHost host(int(size), 300 * fineness);
    host.add(rectangle(0, 0, size, size), kYellow);
    for (int i = 0; i < 300; i++) {
      // Everything grows with the fineness, resolution included, so both runs trap the same
      // picture. The finer one has four times as many pixels along each line and may cost only
      // half as much again.
      const Figure ray = rectangle(0, 0, 0.4 * size, 2 * fineness);
      host.add(ray.transformed(GPSrotatematrix(1.2 * i)).moved(size / 2, size / 2), kCyan)
          .stroke_width = host.points(2 * fineness);
    }
    return polls_during(host, [&] { EXPECT_TRUE(host.trap()); });
  };
  EXPECT_LT(polls_at(8), 1.5 * polls_at(2));
}

// Pages with a crowd are trapped in another way. Single edges keep their traps.
TEST_F(TrappedPlates, ACrowdChangesNoSingleEdge) {
  for (const Scene& scene : kScenes) {
    for (const float limit : {1.0f, 0.7f}) {
      SCOPED_TRACE(testing::Message() << scene.name << limit);
      host_.params.sliding_trap_limit = limit;
      const auto paint = [&](int slices) {
        begin_scene(kCyan);
        scene.paint(host_, kMagenta, kYellow);
        for (int i = 0; i < slices; i++) {
          const GPS_point hub = {112, 112};
          // A hundred slices of 0.06 radians make almost a full turn around one point. They have
          // the ground's own cyan, so they raise the number of shapes that meet without changing
          // the design where the ground shows.
          host_.add(polygon({hub, hub + heading(0.06 * i) * 5, hub + heading(0.06 * i + 0.06) * 5}),
                    kCyan);
        }
        trap();
        return plates_;
      };
      const Plates usual = paint(0), crowded = paint(100), design = host_.plates(false);
      int differing = 0;
      // The crowd lies beyond 106 in both directions, so it is outside the part that is compared.
      for (int y = 0; y < 100; y++) {
        for (int x = 0; x < 100; x++) {
          if (crowded.at(x, y) == usual.at(x, y)) continue;
          // Only places with two colours near count as single edges. Where more meet, the two ways
          // of trapping may differ.
          differing += colours_near(design, x, y, 2 * kWidth).size() == 2;
        }
      }
      EXPECT_LE(differing, 60);
    }
  }
}

TEST_F(TrappedPlates, AGroundThatOverprintsHasItsTrapsBesideACrowd) {
  const Colour spot = {{kNo, kNo, kNo, kNo, 0.7f, kNo}, true};
  for (const Colour& ground : {Colour{kYellow.tints, true}, spot}) {
    const auto paint = [&](int slices) {
      square_on(ground, kCyan);
      host_.add_glyph(glyph_figure("NimbusSans-Bold", 'g', 30), {10, 15}, kMagenta);
      for (int i = 0; i < slices; i++) {
        const GPS_point hub = {112, 112};
        host_.add(polygon({hub, hub + heading(0.06 * i) * 5, hub + heading(0.06 * i + 0.06) * 5}),
                  of_three(i));
      }
      trap();
      return plates_;
    };
    const Plates usual = paint(0), crowded = paint(100), design = host_.plates(false);
    // Makes sure that there is a trap at the square's edge, or equal plates would prove nothing.
    EXPECT_NE(usual.at(41, 60), design.at(41, 60));
    int differing = 0;
    for (int y = 0; y < 90; y++) {
      // Here no pixel may differ, unlike in the test above, which tolerates a few.
      for (int x = 0; x < 90; x++) differing += crowded.at(x, y) != usual.at(x, y);
    }
    EXPECT_EQ(differing, 0);
  }
}

// Charts hatch a bar with a square of long lines, which they clip to it.
TEST_F(TrappedPlates, ACrowdHasItsTrapsOnAGroundThatOverprintsPaper) {
  const auto paint = [&](bool overprints) {
    // On bare paper overprinting replaces nothing, so both grounds print alike and must have the
    // same traps, pixel for pixel.
    begin_scene({{kNo, kNo, kNo, kNo, 0.7f, kNo}, overprints});
    std::minstd_rand random(7);
    const auto place = [&] { return 10 + 100 * double(random()) / random.max(); };
    for (int i = 0; i < 300; i++) {
      const double x = place(), y = place();
      host_.add(circle(x, y, 9), of_three(i));
    }
    trap();
    return plates_;
  };
  const Plates usual = paint(false), overprinted = paint(true);
  for (int y = 0; y < usual.size; y++) {
    for (int x = 0; x < usual.size; x++)
      ASSERT_EQ(overprinted.at(x, y), usual.at(x, y)) << x << ' ' << y;
  }
}

TEST_F(TrappedPlates, HatchingCostsWhatShowsOfIt) {
  const auto polls_with_lines_of = [&](int length) {
    begin_scene(kCyan);
    host_.add(rectangle(5, 50, 115, 70), kYellow);
    Figure lines;
    // Both lengths are multiples of the spacing of 10, so the long and the short grids coincide
    // inside the clips. Only the hidden parts differ, and these may not double the cost.
    for (int at = -length / 2; at <= length / 2; at += 10) {
      lines = lines + rectangle(at, -length / 2, at + 2, length / 2) +
              rectangle(-length / 2, at, length / 2, at + 2);
    }
    lines = lines.transformed(GPSrotatematrix(40));
    for (int x = 10; x < 110; x += 20) {
      host_.add(lines.moved(x, 60), kMagenta).clips = {rectangle(x, 20, x + 12, 100)};
    }
    return polls_during(host_, [&] { trap(); });
  };
  const double short_lines = polls_with_lines_of(120);
  const Plates plates = plates_;
  const double long_lines = polls_with_lines_of(480);
  EXPECT_LT(long_lines, 2 * short_lines);
  EXPECT_TRUE(plates_.pixels == plates.pixels);
  // Guards against a pass without any traps.
  EXPECT_FALSE(plates_.pixels == host_.plates(false).pixels);
}

TEST_F(TrappedPlates, TheLighterColourSpreads) {
  // Yellow is the lighter, so it grows outwards from the square into the cyan. On a yellow ground
  // the same trap lies inside the square.
  EXPECT_EQ(band(kCyan, kYellow), (Band{-kWidth, 0, inks(1, 0, 1, 0)}));
  EXPECT_EQ(band(kYellow, kCyan), (Band{0, kWidth, inks(1, 0, 1, 0)}));
  EXPECT_EQ(band(Colour(), kCyan), Band());
  EXPECT_EQ(band(kCyan, Colour()), Band());
  // With equal densities the order of painting decides: the ground spreads into the square
  // whichever of the two colours it has.
  host_.ink_density[1] = host_.ink_density[0];
  EXPECT_EQ(band(kCyan, kMagenta), (Band{0, kWidth, inks(1, 1, 0, 0)}))
      << "of equals the lower one";
  EXPECT_EQ(band(kMagenta, kCyan), (Band{0, kWidth, inks(1, 1, 0, 0)}));
}

TEST_F(TrappedPlates, EachColourMustBeDarkerSomewhereByTheStepLimit) {
  // The square has all the cyan of the ground and yellow besides. The ground is darker in no ink,
  // so no gap can open and no trap is needed.
  EXPECT_EQ(band(kCyan, cmyk(1, 0, 1, 0)), Band());
  const Colour a = cmyk(0.5f, 0.4f, 0, 0), b = cmyk(0.4f, 0.5f, 0, 0);
  EXPECT_EQ(band(a, b).tints, inks(0.5f, 0.5f, 0, 0));
  host_.params.step_limit = 0.4f;
  EXPECT_EQ(band(a, b), Band());
  host_.params.step_limit = 0.1f;
  // A tint of 0.04 is less than the limit of 0.1 and yet gets a trap, until the rule for poor
  // traps takes it away.
  EXPECT_NE(band(cmyk(0.04f, 0, 0, 0), kYellow), Band());
  host_.params.poor_trap_rule = 1;
  EXPECT_EQ(band(cmyk(0.04f, 0, 0, 0), kYellow), Band());
}

TEST_F(TrappedPlates, ColourScalingLightensTheTrap) {
  // Adds up the density of the four process inks. A full tint gives the ink's own density, as the
  // logarithm then undoes the power, and a tint of 0 adds nothing.
  const auto density = [&](const Tints& tints) {
    double sum = 0;
    for (size_t i = 0; i < 4; i++)
      sum -= std::log10(1 - tints[i] * (1 - std::pow(10, -host_.ink_density[i])));
    return sum;
  };
  host_.params.trap_color_scaling = 0;
  // Without scaling the trap has both inks in full. At 0 it is made no darker than 0.61, and at
  // 0.5 it may reach 0.69.
  EXPECT_NEAR(density(band(kCyan, kYellow).tints), 0.61, 1e-4);
  host_.params.trap_color_scaling = 0.5f;
  EXPECT_NEAR(density(band(kCyan, kYellow).tints), 0.69, 1e-4);
  EXPECT_EQ(band(kYellow, kBlack).tints, inks(0, 0, 1, 1)) << "never against black";
}

// Labels are printed on tinted or white grounds, on which their fields need no traps, and bags on
// film with opaque white over all.
TEST_F(TrappedPlates, ACentreLineTrapEndsWhereItsColoursDo) {
  host_.params.sliding_trap_limit = 0.7f;
  // A trap of 20 pixels is wide beside rectangles of 30 by 40, so one that ran past their ends
  // would show clearly.
  host_.params.trap_width = host_.points(20);
  for (const auto& [slices, flooded] :
       {std::pair(0, false), {0, true}, {100, false}, {100, true}}) {
    SCOPED_TRACE(testing::Message() << slices << flooded);
    begin_scene(cmyk(0, 0, 0.1f, 0));
    // Both rectangles share the ground's yellow and add one ink to it, so only the edge between
    // them, at x = 60, needs a trap.
    host_.add(rectangle(30, 40, 60, 80), cmyk(0.7f, 0, 0.1f, 0));
    host_.add(rectangle(60, 40, 90, 80), cmyk(0, 0.6f, 0.1f, 0));
    for (int i = 0; i < slices; i++) {  // a crowd
      const GPS_point hub = {112, 112};
      host_.add(polygon({hub, hub + heading(0.06 * i) * 5, hub + heading(0.06 * i + 0.06) * 5}),
                kCyan);
    }
    if (flooded) host_.add(rectangle(0, 0, 120, 120), {{kNo, kNo, kNo, kNo, 1, kNo}, true});
    trap();
    for (int y = 0; y < 120; y++) {
      // Where a crowd's edges end is known to a step.
      if (slices > 0 && std::min(std::abs(y - 39), std::abs(y - 80)) < 3) continue;
      const Tints& tints = plates_.at(60, y);
      // Cyan and magenta may appear together only in the rows where both rectangles are, 40 to 79.
      EXPECT_EQ(tints[0] > 0 && tints[1] > 0, y >= 40 && y < 80) << y;
    }
  }
}

TEST_F(TrappedPlates, ACentreLineTrapIsPaintedOnceAboveBoth) {
  host_.params.sliding_trap_limit = 0.7f;
  for (const auto& [ground, square] : {std::pair(kCyan, kMagenta), {kMagenta, kCyan}}) {
    // The trap straddles the edge with 3 pixels on each side, and the order of the colours makes
    // no difference.
    EXPECT_EQ(band(ground, square), (Band{-kWidth / 2, kWidth / 2, inks(1, 1, 0, 0)}));
    EXPECT_EQ(host_.marks().size(), 1u);
  }
  // Yellow is too much lighter than cyan for a centre line even at this limit, so it spreads whole
  // and nothing lies inside the square.
  EXPECT_EQ(band(kCyan, kYellow).end, 0);
}

TEST_F(TrappedPlates, WidthsForBlackSmallTextAndThinStrokes) {
  // A quarter of the square's 40 pixels is 10, which just admits the width for black. A stroke of
  // 12 is limited to 3 in the same way.
  host_.params.trap_width_ratio_limit = 0.25f;
  host_.params.black_width = host_.points(10);
  host_.params.small_text_trap_width = host_.points(2);
  EXPECT_EQ(band(kYellow, kBlack), (Band{0, 10, inks(0, 0, 1, 1)}));
  // At size 8 the width for small text applies, but not at 12. A size of 0 does not count as
  // small.
  for (const auto& [size, width] : {std::pair(8.0f, 2), {12.0f, 10}, {0.0f, 10}}) {
    square_on(kYellow, kBlack, SceneObject::kRectangle, SceneObject::kGlyph).text_size = size;
    EXPECT_EQ(band().end, width) << size;
    EXPECT_EQ(fills(), 0u);
  }
  square_on(kYellow, kCyan).stroke_width = host_.points(12);
  EXPECT_EQ(band().end, 3);
  host_.params.trap_width = 0;
  EXPECT_EQ(band(kYellow, kCyan), Band());
  EXPECT_EQ(host_.marks().size(), 0u);
}

TEST_F(TrappedPlates, ARichBlackGetsARimOfPlainBlack) {
  // The other inks are held back 6 pixels inside the black, so they cannot show beyond its edge
  // when a plate moves. Against yellow the rim has the spreading yellow as well.
  EXPECT_EQ(band(Colour(), kRichBlack), (Band{0, kWidth, inks(0, 0, 0, 1)}));
  EXPECT_EQ(band(kRichBlack, Colour()), (Band{-kWidth, 0, inks(0, 0, 0, 1)}));
  EXPECT_EQ(band(kYellow, kRichBlack), (Band{0, kWidth, inks(0, 0, 1, 1)}));
  host_.params.auto_choke_super_black = 0;
  EXPECT_EQ(band(Colour(), kRichBlack), Band());
}

// Where two rich blacks meet, or one overprints the other, a gap would show in the inks below.
TEST_F(TrappedPlates, InksStayBackUnderBlackOnlyWhereItEnds) {
  // The panel is black with a spot ink below it. The bar overprints and leaves yellow and both
  // spots alone, so under it the panel's spot goes on.
  const Colour panel = {{0, 0, 0, 1, 0.5f, kNo}}, bar = {{0.5f, 1, kNo, 1, kNo, kNo}, true};
  const auto add_crowd = [&](bool wanted) {
    for (int i = 0; wanted && i < 100; i++) host_.add(circle(112, 8, 5), kCyan);
  };
  const auto count_gaps = [&] {
    const Plates design = host_.plates(false);
    int gaps = 0;
    for (int y = 0; y < design.size; y++) {
      for (int x = 0; x < design.size; x++) {
        if (plates_.at(x, y) == design.at(x, y)) continue;
        const std::set<Tints> near = colours_near(design, x, y, kWidth + 2);
        // A gap is a changed pixel that lacks an ink which every colour near it has: the trap has
        // taken away an ink that had no reason to end there.
        for (size_t i = 0; i < kSeparations; i++) {
          const auto has_ink = [&](const Tints& tints) { return tints[i] > 0; };
          gaps += !has_ink(plates_.at(x, y)) && std::ranges::all_of(near, has_ink);
        }
      }
    }
    return gaps;
  };
  for (const bool is_crowded : {false, true}) {
    for (const Scene& scene : kScenes) {
      SCOPED_TRACE(testing::Message() << scene.name << is_crowded);
      begin_scene(kYellow);
      scene.paint(host_, panel, panel);
      host_.add(polygon({{10, 0}, {50, 0}, {110, 120}, {70, 120}}), bar);
      add_crowd(is_crowded);
      trap();
      EXPECT_EQ(count_gaps(), 0);
    }

    begin_scene(kYellow);
    // Left of the panel's edge at 60 the bar goes on in black, except at a slit, a thin white rule
    // and a stretch that is overprinted down to a black of 0.4. The spot must draw back beside
    // these three and stay elsewhere.
    host_.add((rectangle(0, 0, 60, 120) + rectangle(54, 102, 56, 114)).even_odd(), bar);
    host_.add(rectangle(55, 30, 56, 40), Colour());
    host_.add(rectangle(0, 50, 60, 90), {{kNo, kNo, kNo, 0.4f, kNo, kNo}, true});
    host_.add(rectangle(60, 0, 120, 120), panel);
    add_crowd(is_crowded);
    trap();
    EXPECT_EQ(plates_.at(62, 20)[4], 0.5f);
    EXPECT_EQ(plates_.at(62, 35)[4], 0) << "near a thin white rule";
    EXPECT_EQ(plates_.at(62, 80)[4], 0) << "beside gray";
    EXPECT_EQ(plates_.at(62, 108)[4], 0) << "near a slit";
  }
}

TEST_F(TrappedPlates, SpotColoursOpaqueTransparentAndOverprinting) {
  const Colour spot = {{kNo, kNo, kNo, kNo, 1, kNo}}, overprinting = {spot.tints, true};
  EXPECT_EQ(band(kCyan, spot), (Band{-kWidth, 0, inks(1, 0, 0, 0, 1)}));
  // The cyan goes on under an overprinting spot, so no paper can show between them.
  EXPECT_EQ(band(kCyan, overprinting), Band());
  EXPECT_EQ(host_.marks().size(), 0u);

  // An opaque ink hides what lies below it, so the cyan goes under its edge instead of the spot
  // growing over the cyan.
  host_.ink_type[4] = InkType::opaque;
  EXPECT_EQ(band(kCyan, spot), (Band{0, kWidth, inks(1, 0, 0, 0, 1)}))
      << "though it is the lighter";
  EXPECT_EQ(band(kCyan, overprinting), Band());

  // A transparent ink gets no traps of its own and does not stop those of the colours below it.
  host_.ink_type[4] = InkType::transparent;
  EXPECT_EQ(band(kYellow, spot), Band());
  square_on(kCyan, kYellow);
  host_.add(rectangle(0, 0, 120, 120), overprinting);
  EXPECT_EQ(band(), (Band{-kWidth, 0, inks(1, 0, 1, 0, 1)})) << "a varnish hides no edge";
}

// Opaque white, varnish and die lines are drawn above the artwork, and overprint it.
TEST_F(TrappedPlates, AnInkThatOverprintsAllArtworkChangesNoneOfItsPlates) {
  const Colour art = {{0.5f, 0, 1, 0, kNo, kNo}}, flood = {{kNo, kNo, kNo, kNo, 1, kNo}, true},
               line = {{kNo, kNo, kNo, kNo, kNo, 1}, true};
  for (const InkType type : {InkType::normal, InkType::opaque, InkType::transparent}) {
    host_.ink_type[4] = host_.ink_type[5] = type;
    for (const Scene& scene : kScenes) {
      SCOPED_TRACE(testing::Message() << scene.name << int(type));
      begin_scene(art);
      scene.paint(host_, kCyan, kMagenta);
      trap();
      Plates wanted = plates_;
      host_.add(rectangle(0, 0, 120, 120), flood);
      host_.add(rectangle(58, 0, 62, 120), line);
      trap();
      for (int y = 0; y < 120; y++) {
        for (int x = 0; x < 120; x++) {
          // The plates wanted are those without the two objects, with only the fifth ink added
          // everywhere and the sixth in columns 58 to 61. Any new, moved or lost trap would show
          // as a difference.
          Tints& tints = wanted.pixels[size_t(y * 120 + x)];
          tints[4] = 1;
          if (x >= 58 && x < 62) tints[5] = 1;
        }
      }
      EXPECT_TRUE(plates_.pixels == wanted.pixels);
    }
  }
}

// The versions of a catalogue differ on its black plate only, and share the others.
TEST_F(TrappedPlates, BlackTextThatOverprintsChangesNoOtherPlate) {
  const auto without_black = [this] {
    trap();
    // Takes the black plate out of the comparison, as it is the only one that may change.
    for (Tints& tints : plates_.pixels) tints[3] = 0;
    return plates_.pixels;
  };
  for (const float tint : {1.0f, 0.1f}) {
    for (const Scene& scene : kScenes) {
      SCOPED_TRACE(testing::Message() << scene.name << tint);
      begin_scene(cmyk(0.5f, 0, 1, 0.2f));
      // All three colours have some black of their own, so the overprinting tint replaces it and
      // alters which neighbours are darker. The traps in the other inks must not follow that.
      scene.paint(host_, cmyk(1, 0, 0, 0.3f), cmyk(0, 1, 0, 0.6f));
      const std::vector<Tints> wanted = without_black();
      host_.add(polygon({{10, 0}, {30, 0}, {110, 120}, {90, 120}}),
                {{kNo, kNo, kNo, tint, kNo, kNo}, true});
      EXPECT_TRUE(without_black() == wanted);
    }
  }
}

TEST_F(TrappedPlates, WhatOverprintsHidesOnlyTheInksThatItReplaces) {
  const Colour shadow = {{kNo, kNo, kNo, 0.6f, kNo, kNo}, true};
  // Its zeros are real tints and not kNo, so even when it overprints it removes cyan, yellow and
  // black and hides the edges in them. The shadow touches only the black plate.
  const Colour magenta = {{0, 1, 0, 0, kNo, kNo}, true};
  EXPECT_EQ(band(kCyan, magenta), (Band{0, kWidth, inks(1, 1, 0, 0)})) << "it takes the cyan away";
  square_on(kCyan, kYellow);
  host_.add(rectangle(0, 0, 120, 120), shadow);
  EXPECT_EQ(band(), (Band{-kWidth, 0, inks(1, 0, 1, 0.6f)}));
  square_on(kCyan, kYellow);
  host_.add(rectangle(0, 0, 120, 120), magenta);
  EXPECT_EQ(band(), Band());
  EXPECT_EQ(host_.marks().size(), 0u);
  begin_scene(kCyan);
  host_.add(rectangle(0, 0, 120, 120), shadow);
  host_.add(rectangle(40, 40, 80, 80), kYellow);
  // The shadow lies between ground and square here, so the ground's colour with the shadow on it
  // is what meets the yellow.
  EXPECT_EQ(band(), (Band{-kWidth, 0, inks(1, 0, 1, 0.6f)})) << "both spread there";
}

// Each of these has its traps side by side, or in one place.
TEST_F(TrappedPlates, NoTrapTakesAwayTheInkOfAnother) {
  // Yellow meets magenta at x = 60, and the third shape brings cyan to that edge, so two or three
  // traps compete for the same pixels.
  const auto third_between = [&](const Figure& third) {
    begin_scene(kYellow);
    host_.add(rectangle(60, 0, 120, 120), kMagenta);
    host_.add(third, kCyan);
  };
  const auto bare_pixels = [&] {
    int count = 0;
    for (int turn = 0; turn < 8; turn++) {
      // Half the trap's width, 3 pixels, so traps that share their place still have room to cover
      // the shift.
      const GPS_point shift = heading(turn * kPi / 4) * (kWidth / 2);
      for (int y = kWidth; y < 120 - kWidth; y++) {
        for (int x = kWidth; x < 120 - kWidth; x++) {
          const Tints& moved = plates_.at(x + int(shift.x), y + int(shift.y));
          for (size_t plate = 0; plate < 3; plate++) {
            // The pixel as it looks with just one plate moved: one ink comes from the shifted
            // place and the others stay.
            Tints seen = plates_.at(x, y);
            seen[plate] = moved[plate];
            count += seen == Tints();
          }
        }
      }
    }
    return count;
  };
  for (const float limit : {1.0f, 0.7f}) {
    host_.params.sliding_trap_limit = limit;
    for (const Figure& third :
         {rectangle(60, 0, 63, 120), circle(60, 60, 20), rectangle(0, 60, 120, 120),
          polygon({{55, 60}, {120, 40}, {120, 80}}), polygon({{20, 20}, {70, 60}, {20, 100}})}) {
      third_between(third);
      trap();
      EXPECT_EQ(bare_pixels(), 0) << third.postscript() << limit;
    }
  }
}

TEST_F(TrappedPlates, TheFiveImageRules) {
  using Rule = TrapImageRule;
  // Every trap here holds the picture's inks and the yellow together, so the rules differ only in
  // where it lies.
  const Tints both = inks(0.6f, 0.4f, 1, 0);
  const struct {
    Rule rule;
    Band image_below, image_above;
  } cases[] = {
      {Rule::spread, {-kWidth, 0, both}, {0, kWidth, both}},
      {Rule::choke, {0, kWidth, both}, {0, kWidth, both}},
      {Rule::center, {-kWidth / 2, 0, both}, {0, kWidth / 2, both}},
      {Rule::normal, {-kWidth, 0, both}, {0, kWidth, both}},
      {Rule::none, {}, {}},
  };
  for (const auto& [rule, below, above] : cases) {
    for (const auto flat : {SceneObject::kPath, SceneObject::kGlyph}) {
      for (const auto image : {SceneObject::kImage, SceneObject::kVignette}) {
        SCOPED_TRACE(testing::Message() << int(rule) << flat << image);
        // The rule for the other kind of object is set to none, so a trap proves that the right
        // parameter was read.
        host_.params.object_to_image_rule = flat == SceneObject::kPath ? rule : Rule::none;
        host_.params.text_to_image_rule = flat == SceneObject::kGlyph ? rule : Rule::none;
        square_on(kPicture, kYellow, image, flat);
        EXPECT_EQ(band(), below);
        // To choke an object that lies on an image it must be painted again, smaller, which is the
        // one fill. With the image on top the strokes suffice.
        EXPECT_EQ(fills(), size_t(rule == Rule::choke));
        square_on(kYellow, kPicture, flat, image);
        EXPECT_EQ(band(), above);
        EXPECT_EQ(fills(), 0u);
      }
    }
  }
}

TEST_F(TrappedPlates, AColourSpreadsAcrossTheStripsOfAnImage) {
  // The strips are 2 wide, so the trap of 6 has to cross three of them instead of ending at the
  // first seam.
  for (int x = 0; x < 120; x += 2)
    host_.add(rectangle(x, 0, x + 2, 120), kPicture, SceneObject::kImage);
  host_.add(rectangle(40, 40, 80, 80), kYellow);
  EXPECT_EQ(band(), (Band{-kWidth, 0, inks(0.6f, 0.4f, 1, 0)}));
}

TEST_F(TrappedPlates, BlackAndOverprintAgainstImages) {
  const Tints both = inks(0.6f, 0.4f, 0, 1);
  square_on(kPicture, kBlack, SceneObject::kImage);
  EXPECT_EQ(band(), (Band{0, kWidth, both})) << "black does not grow: the image comes under it";
  host_.params.object_to_image_rule = TrapImageRule::center;
  EXPECT_EQ(band(), (Band{0, kWidth / 2, both}));
  host_.params.object_to_image_rule = TrapImageRule::spread;

  square_on(kBlack, kPicture, SceneObject::kPath, SceneObject::kImage);
  EXPECT_EQ(band(), (Band{0, kWidth, both}));
  host_.params.special_case_spread_into_image = 0;
  EXPECT_EQ(band(), Band());

  // Yellow overprints here, so the image goes on below it. Two images side by side are not trapped
  // either.
  square_on(kPicture, {{kNo, kNo, 1, kNo, kNo, kNo}, true}, SceneObject::kImage);
  EXPECT_EQ(band(), Band());
  square_on(kPicture, kYellow, SceneObject::kImage, SceneObject::kImage);
  EXPECT_EQ(band(), Band());
}

TEST_F(TrappedPlates, RealChokesOfShapesAndText) {
  host_.params.object_to_image_rule = host_.params.text_to_image_rule = TrapImageRule::choke;
  for (const char* name :
       {"hole", "glyphs", "nested clips", "overlap", "off the page", "painted twice",
        "a cross of two bars", "a thin outline in the fill's colour",
        "painted again, a little smaller"}) {
    SCOPED_TRACE(name);
    begin_scene(kMagenta, SceneObject::kImage);
    // Throws no light on a wrong name, so a scene that is renamed has to be renamed in the list
    // above as well.
    std::ranges::find(kScenes, std::string_view(name), &Scene::name)->paint(host_, kYellow, kCyan);
    expect_tight();
    EXPECT_GT(fills(), 0u);
  }
  begin_scene(kPicture, SceneObject::kImage);
  // The square is 8 wide and would lose 6 on each side, so nothing is left of it. Its mark must
  // still be there, with an empty figure.
  host_.add(rectangle(50, 50, 58, 58), kYellow);
  trap();
  EXPECT_TRUE(host_.objects[2].marks.at(0).figure.elements.empty()) << "choked away";
}

TEST_F(TrappedPlates, AChokeCutsOnlyOverTheImage) {
  host_.params.object_to_image_rule = TrapImageRule::choke;
  // The trap colour lacks the weak magenta, so a cut over paper would show.
  const Colour ink = cmyk(0, 0.1f, 1, 0);
  host_.add(rectangle(0, 0, 42, 120), kPicture, SceneObject::kImage);
  // The image reaches only 2 pixels under the object. The choke takes these 2, and the other 4 of
  // the trap's 6 go outwards, from -4 to 2.
  host_.add(rectangle(40, 40, 80, 80), ink);
  // What the image lacks under the object, the object makes up over the image.
  EXPECT_EQ(band(), (Band{2 - kWidth, 2, inks(0.6f, 0.4f, 1, 0)}));
  // Now the image just meets the object and has nothing below it to uncover, so the object spreads
  // the whole width and no fill is needed.
  host_.objects[1].figure = rectangle(0, 0, 40, 120);
  EXPECT_EQ(band(), (Band{-kWidth, 0, inks(0.6f, 0.4f, 1, 0)}));
  EXPECT_EQ(fills(), 0u);
}

TEST_F(TrappedPlates, AChokeUncoversTheImageAndNotWhatLiesBetween) {
  host_.params.object_to_image_rule = TrapImageRule::choke;
  for (const Colour& hidden : {kYellow, kBlack, Colour()}) {
    // The hidden circle has either the same outline as the upper one or one that is 2 smaller.
    // Choking the upper one by 6 would bare it in both cases, so it has to give way as well.
    for (const double inset : {0, 2}) {
      begin_scene(kPicture, SceneObject::kImage);
      host_.add(circle(70, 60, 30 - inset), hidden);
      host_.add(circle(70, 60, 30), kYellow);
      EXPECT_EQ(band(), (Band{0, kWidth, inks(0.6f, 0.4f, 1, 0)}));
      EXPECT_EQ(host_.objects[2].marks.at(0).figure.count(SegmentKind::moveto), 1u) << "slivers";
      for (int x = 40; x < 40 + kWidth; x++) EXPECT_EQ(plates_.at(x, 60), inks(0.6f, 0.4f, 1, 0));
    }
  }
  // What shows of the lower object stays.
  begin_scene(kPicture, SceneObject::kImage);
  // This shape ends at 38, beside the square and 2 pixels short of it, and also runs below its
  // lower part. On row 60 only the image lies below the square's edge.
  host_.add(rectangle(20, 20, 38, 100) + rectangle(20, 20, 100, 50), Colour());
  host_.add(rectangle(40, 40, 80, 80), kYellow);
  EXPECT_EQ(band(), (Band{0, kWidth, inks(0.6f, 0.4f, 1, 0)}));
}

TEST_F(TrappedPlates, ARingShapedVignetteKeepsItsHole) {
  begin_scene(kYellow);
  // The inner square runs the other way round from the outer one, so the hole exists only by the
  // winding rule. Were it filled, the trap would miss the inner edge.
  host_.add(rectangle(15, 15, 105, 105) + polygon({{45, 45}, {45, 75}, {75, 75}, {75, 45}}),
            kMagenta, SceneObject::kVignette);
  expect_tight();
}

TEST_F(TrappedPlates, TheTestModeSendsEveryObjectBackAndNoTrap) {
  host_.params.rtf_test = 1;
  begin_scene(kCyan);
  kScenes[6].paint(host_, kYellow, kMagenta);
  kScenes[7].paint(host_, kMagenta, kMagenta);
  trap();
  // One fill for each object and no mark besides, so the plates must come out just as without
  // trapping.
  EXPECT_EQ(fills(), host_.objects.size());
  EXPECT_EQ(host_.marks().size(), host_.objects.size());
  EXPECT_TRUE(plates_.pixels == host_.plates(false).pixels);
}

TEST_F(TrappedPlates, RandomDrawingsAtSeveralResolutions) {
  std::mt19937 random(7);
  // Coordinates are multiples of 20 from 0 to 120, so edges often coincide or meet exactly, and a
  // rectangle may even be empty.
  const auto place = [&] { return double(random() % 7 * 20); };
  host_.params.trap_width_ratio_limit = 99;  // a hairline between two shapes may show
  for (int page = 0; page < 24; page++) {
    SCOPED_TRACE(page);
    host_.dpi = std::array{150, 600, 1016, 2400}[page % 4];
    // Set again for every page, since the same 6 pixels are a different number of points at each
    // resolution.
    host_.params.trap_width = host_.points(kWidth);
    begin_scene(kCyan);
    for (int i = 0; i < 5; i++) {
      const Figure figure =
          i % 2 ? circle(place(), place(), 40) : rectangle(place(), place(), place(), place());
      // The page number shifts the colours, so the order of cyan, magenta and yellow changes from
      // page to page.
      SceneObject& object = host_.add(figure, std::array{kYellow, kCyan, kMagenta}[(i + page) % 3]);
      if (random() % 3 == 0) object.clips = {rectangle(place(), 0, 120, 120)};
    }
    trap();
    EXPECT_EQ(flashes(plates_, host_.plates(false), kWidth - 1.5), 0);
  }
}

}  // namespace
}  // namespace rip::plugin::trapper
