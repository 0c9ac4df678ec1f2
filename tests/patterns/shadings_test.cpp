// Shadings, against what the language says of each pixel.
#include <functional>
#include <optional>
#include <set>

#include "core/dl/display_list.h"
#include "tests/patterns/fixture.h"

namespace rip {
namespace {

// The gray at a point, or nothing where the shading does not paint.
using Truth = std::function<std::optional<double>(double x, double y)>;

class ShadingsTest : public DrawingTest {
 protected:
  // Grays go up to 0.8, so that paper shows. Each pixel lies between what is true around it.
  void expect_picture(const std::string& shading, const Truth& truth, int tolerance = 2) {
    // The highest gray is 0.8 * 255 = 204, which cannot be taken for paper at 255.
    const Bytes8 raster = page(kGray, "/ramp << /C1 [.8] >> ramp with def " + shading + " shfill");
    for (int i = 0; i < size_ * size_; ++i) {
      const int x = i % size_, y = i / size_;
      double low = 255, high = 0;
      // Seven by seven points, 0.75 apart, reach 2.25 pixels to each side of the pixel's center.
      // Where the shading does not paint, the truth is paper.
      for (int k = 0; k < 49; ++k) {
        const double gray = 255 * truth(x - 1.75 + k % 7 * .75, y - 1.75 + k / 7 * .75).value_or(1);
        low = std::min(low, gray), high = std::max(high, gray);
      }
      if (high == 255 && low < 255) low -= 16;  // along the edge of a cone it changes fast
      // The raster holds ink while the truth is light, so light turns the byte round.
      ASSERT_TRUE(light(raster, x, y) >= low - tolerance && light(raster, x, y) <= high + tolerance)
          << shading << " at " << x << " " << y << ": " << light(raster, x, y) << ", not " << low
          << " to " << high;
    }
  }

  size_t grays_of(const std::string& program) {
    // Counts different bytes, so bare paper is one of them if it shows.
    const Bytes8 raster = page(kGray, program);
    return std::set(raster.begin(), raster.end()).size();
  }
};

std::optional<double> extended(double s, bool before, bool behind) {
  if ((s < 0 && !before) || (s > 1 && !behind)) return {};
  return 0.8 * std::clamp(s, 0.0, 1.0);
}

// Bit 1 extends the start and bit 2 the end, the same bits that the tests hand to extended.
std::string extend_of(int both) {
  return std::string(" /Extend [") + (both & 1 ? "true " : "false ") +
         (both & 2 ? "true] " : "false] ");
}

TEST_F(ShadingsTest, axial) {
  // Besides ordinary axes there is one far longer than the page and one of 1.5 pixels, which is
  // nearly an edge.
  const std::array<double, 4> cases[] = {
      {20, 0, 70, 0}, {5, 80, 5, 30}, {30, 20, 60, 70}, {-4e4, 0, 1e5, 9}, {40, 40, 41.5, 40}};
  for (const auto& c : cases) {
    for (int both : {0, 1, 2}) {
      const double dx = c[2] - c[0], dy = c[3] - c[1];
      expect_picture("<< /Coords [" + str(c[0]) + str(c[1]) + str(c[2]) + str(c[3]) + "]" +
                         extend_of(both) + ">> axial",
                     [&](double x, double y) {
                       // The point is projected on the axis: for the first case x = 45 gives 25 *
                       // 50 / 2500 = 0.5, a gray of 0.4.
                       return extended(((x - c[0]) * dx + (y - c[1]) * dy) / (dx * dx + dy * dy),
                                       both & 1, both & 2);
                     });
    }
  }
}

// The last circle that passes through the point.
std::optional<double> radial_gray(const std::array<double, 6>& c, int both, double x, double y) {
  // The point lies on the circle s if its distance from the center c + s * d equals the radius r +
  // s * dr. Squared and sorted, this is a * s^2 - 2b * s + rest = 0, with the two roots below.
  const double dx = c[3] - c[0], dy = c[4] - c[1], dr = c[5] - c[2];
  x -= c[0], y -= c[1];
  const double a = dx * dx + dy * dy - dr * dr, b = x * dx + y * dy + c[2] * dr;
  // Without a solution the root is not a number. The comparison with 0 in the loop then fails, and
  // the point stays unpainted.
  const double rest = x * x + y * y - c[2] * c[2], root = std::sqrt(b * b - a * rest);
  const auto [low, high] = a == 0 ? std::pair(rest / (2 * b), rest / (2 * b))
                                  : std::minmax({(b - root) / a, (b + root) / a});
  // Later circles cover earlier ones, so the larger s is tried first. It does not count if its
  // radius is negative or its side not extended. For the first case, 20 pixels from the center, s
  // is 0.5 or -0.5, and the second would have a radius of -20.
  for (double s : {high, low}) {
    if (c[2] + s * dr >= 0 && extended(s, both & 1, both & 2)) return extended(s, true, true);
  }
  return {};
}

TEST_F(ShadingsTest, radial) {
  // In order: growing from a point, shrinking with one circle inside the other, two cones, equal
  // radii, circles that touch inside, where a is 0 and one root remains, and circles so large that
  // on the page they look like straight lines from x = 10 to 80.
  const std::array<double, 6> cases[] = {
      {48, 48, 0, 48, 48, 40},
      {40, 45, 35, 50, 50, 9},
      {30, 30, 6, 60, 55, 17},
      {25, 60, 22, 70, 40, 5},
      {30, 48, 14, 60, 48, 14},
      {-9, 48, 10, 11, 48, 30},
      {-3e4, 48, 30010, -3e4, 48, 30080},
  };
  for (const auto& c : cases) {
    std::string coords;
    for (double value : c) coords += str(value);
    for (int both = 0; both < 4; ++both) {
      expect_picture(
          "<< /ShadingType 3 /Coords [" + coords + "]" + extend_of(both) + ">> axial",
          [&](double x, double y) { return radial_gray(c, both, x, y); }, 4);
    }
  }
}

// Rises from 0 to 1 twice, falling back at .3.
constexpr const char* kSawtooth =
    "<< /FunctionType 3 /Domain [0 1] /Bounds [.3] /Encode [0 1 0 1] /Functions [ramp ramp] >>";

TEST_F(ShadingsTest, functionsOfEveryTypeAndTheirJumps) {
  // The three shapes spread the parameter evenly over x, as an axis, two triangles and a patch, so
  // one truth serves all of them.
  const std::string function = std::string(" /Function ") + kSawtooth;
  const Truth saw = [](double x, double) {
    x = std::clamp(x / 96, 0.0, 1.0);
    return 0.8 * (x < .3 ? x / .3 : (x - .3) / .7);
  };
  for (const char* shape :
       {"/Coords [0 0 96 0]", "/ShadingType 4 /DataSource [0 0 0 0  0 96 0 1  0 0 96 0  1 96 96 1]",
        "/ShadingType 6 /DataSource [0 0 0 0 9 0 80 0 96 32 96 64 96 96 96 96 64 96 32 96 0 64 0 "
        "32 0 0 0 1 1]"}) {
    expect_picture("<< " + (shape + function) + " >> axial", saw);
    const Bytes8 raster = page(kGray, "<< " + (shape + function) + " >> axial shfill");
    // The jump is at 0.3 * 96 = 28.8. Here the ramp goes to 1 again, so pixel 26 is at 26.5 / 28.8
    // * 255, about 235, and pixel 31 at about 10. No gray from between may appear.
    for (int x = 26; x < 32; ++x) EXPECT_GT(std::abs(light(raster, x, 50) - 128), 100) << shape;
  }
  expect_picture(
      "<< /Domain [0 .01] /Coords [0 0 96 0] /Function [<< /C1 [8000] /N 2 >> ramp with] >> axial",
      [](double x, double) { return .8 * x * x / 96 / 96; });
  // A narrow stripe that three samples of the whole would miss.
  expect_picture(
      "<< /Coords [0 0 96 0] /Function << /FunctionType 0 /Domain [0 1] /Range [0 1] "
      "/Size [17] /BitsPerSample 8 /DataSource <0000cc0000 000000000000 000000000000> >> >> axial",
      [](double x, double) { return .8 * std::max(1 - std::abs(x - 12) / 6, 0.0); }, 6);
  expect_picture(
      "<< /ShadingType 1 /Domain [-1 1 -1 1] /Matrix [40 0 0 30 48 48] /Function "
      "<< /FunctionType 4 /Domain [-1 1 -1 1] /Range [0 1] /DataSource "
      "({ dup mul exch dup mul add .4 mul }) /ReusableStreamDecode filter >> >> gray",
      [](double x, double y) -> std::optional<double> {
        // Undoes the matrix: x = 68 is 0.5 in the domain, and the domain covers x from 8 to 88 and
        // y from 18 to 78.
        x = (x - 48) / 40, y = (y - 48) / 30;
        if (std::abs(x) > 1 || std::abs(y) > 1) return {};
        return .4 * (x * x + y * y);
      });
}

// Highlights of metal are a small part of a wide page, between stops that the function names.
TEST_F(ShadingsTest, aStripeBetweenTwoStopsIsPaintedHoweverNarrow) {
  // A stripe from .48 to .484 is then 4 pixels wide.
  size_ = 1000;
  const std::string dark = "<< /C0 [.2] /C1 [.2] >> ramp with ";
  for (const char* stops : {".48 .482 .484", ".48 .484 .488", ".48 .49 .5"}) {
    for (const char* shape :
         {"/Coords [0 0 1000 0]", "/ShadingType 3 /Coords [0 500 0 0 500 1000]"}) {
      const Bytes8 raster =
          page(kGray, std::string("<< /Function << /FunctionType 3 /Domain [0 1] /Bounds [") +
                          stops + "] /Encode [0 1 0 1 0 1 0 1] /Functions [" + dark +
                          "<< /C0 [.2] /C1 [.9] >> ramp with << /C0 [.9] /C1 [.2] >> ramp with " +
                          dark + "] >> " + shape + " >> axial shfill");
      int most = 0;
      // Row 500 passes through the center of the circles, so on it x / 1000 is the parameter for
      // both shapes. The stripe peaks at 0.9 * 255, about 230, on a ground of 51.
      for (int x = 470; x < 510; ++x) most = std::max(most, light(raster, x, 500));
      EXPECT_GT(most, 140) << stops << " " << shape;
    }
  }
}

// ---------------------------------------------------------------- meshes

// A vertex or a patch. Coordinates and grays are 0 or 1, which every number of bits has.
struct MeshItem {
  // Lattices have vertices without flags.
  int flag;  // -1: there is none
  // One character for a coordinate or a gray, in the order of the data.
  std::string_view points, grays;
};

// Writes 3 and 90 for the coordinates and 0 and .8 for the grays, the ends of the Decode array
// that the test gives, so both forms describe the same mesh.
std::string as_array(const std::vector<MeshItem>& mesh) {
  std::string text = "[";
  for (const MeshItem& item : mesh) {
    if (item.flag >= 0) text += str(item.flag);
    for (char digit : item.points) text += digit == '0' ? " 3" : " 90";
    for (char digit : item.grays) text += digit == '0' ? " 0" : " .8";
  }
  return text + "]";
}

// A digit becomes a number of equal bits, and all zeros or all ones decode to an end of the range
// at any width. The flag goes highest bit first, and an item is filled up to a whole byte. With
// widths 2, 1 and 1 the item 3, "10", "1" is 11 1 0 1 and three bits of filling.
std::string as_string(const std::vector<MeshItem>& mesh, int flag, int coordinate, int component) {
  Samples bits;
  for (const MeshItem& item : mesh) {
    for (int bit = flag; item.flag >= 0 && bit-- > 0;) bits.push_back(item.flag >> bit & 1);
    for (char digit : item.points) bits.insert(bits.end(), size_t(coordinate), digit - '0');
    for (char digit : item.grays) bits.insert(bits.end(), size_t(component), digit - '0');
    // Filled with ones, so that a reader which takes the filling for data gets wrong values and
    // not harmless zeros.
    bits.resize((bits.size() + 7) / 8 * 8, 1);
  }
  return packed(bits, 1, bits.size());
}

TEST_F(ShadingsTest, meshDataInEveryForm) {
  // Within a new triangle the flags of the second and third vertex are ignored, hence the odd 3
  // and 1 in the first mesh. The vertices after them carry on from an edge.
  const std::pair<int, std::vector<MeshItem>> meshes[] = {
      {4, {{0, "00", "0"}, {3, "10", "1"}, {1, "01", "1"}, {1, "11", "0"}, {2, "00", "1"}}},
      {5, {{-1, "00", "0"}, {-1, "10", "1"}, {-1, "01", "1"}, {-1, "11", "0"}}},
      {6, {{0, "000001010111111110101000", "0101"}, {2, "1000000001010111", "10"}}},
      {7, {{0, "00000101011111111010100000011110", "0110"}, {3, "000001011111101000111001", "01"}}},
  };
  // Bits of a flag, a coordinate and a component.
  const int bit_counts[][3] = {{2, 1, 1},   {4, 2, 2},   {8, 4, 4},  {2, 8, 8},
                               {2, 12, 12}, {4, 16, 16}, {8, 24, 2}, {2, 32, 12}};
  for (const auto& [type, mesh] : meshes) {
    // A structured binding is captured through a copy of the same name.
    auto painted = [&, type = type](const std::string& keys) {
      return page(kGray, "<< /ShadingType" + str(type) +
                             "/VerticesPerRow 2 /Decode [3 90 3 90 0 .8] " + keys +
                             " >> gray shfill");
    };
    const Bytes8 wanted = painted("/DataSource " + as_array(mesh));
    // Two blank pages would agree as well, so the picture must have many levels.
    EXPECT_GT(std::set(wanted.begin(), wanted.end()).size(), 50u) << type;
    for (auto [flag, coordinate, component] : bit_counts) {
      const std::string keys = "/BitsPerFlag" + str(flag) + "/BitsPerCoordinate" + str(coordinate) +
                               "/BitsPerComponent" + str(component) + "/DataSource " +
                               as_string(mesh, flag, coordinate, component);
      // The same bytes as a string, as a file and as a reusable stream. That stream has been read
      // to its end, so the shading has to go back to the start by itself.
      for (const char* source :
           {"", " 0 () /SubFileDecode filter", " /ReusableStreamDecode filter dup flushfile"}) {
        EXPECT_TRUE(painted(keys + source) == wanted) << type << keys << source;
      }
    }
  }
}

TEST_F(ShadingsTest, edgeFlagsShareWhatTheyShould) {
  auto painted = [&](int type, const std::string& data) {
    return page(kGray, "<< /ShadingType" + str(type) + "/DataSource [" + data + "] >> gray shfill");
  };
  const std::string triangle = "0 30 30 0  0 60 30 .4  0 45 60 .8 ";
  // Flag 1 goes on from the second and third vertex, flag 2 from the first and third. The other
  // side of the comparison writes these vertices out again as a new triangle.
  EXPECT_TRUE(painted(4, triangle + "1 80 70 .1") ==
              painted(4, triangle + "0 60 30 .4  0 45 60 .8  0 80 70 .1"));
  EXPECT_TRUE(painted(4, triangle + "2 9 70 .1") ==
              painted(4, triangle + "0 30 30 0  0 45 60 .8  0 9 70 .1"));
  const std::string patch =
      "0 30 30 28 40 33 50 30 60 40 62 50 57 60 60 63 50 58 40 60 30 50 27 40 33 0 .2 .5 .8 ";
  const std::string rest = " 9 9 20 5 40 9 80 20 90 40 85 60 80 90 50 85 ";
  // The four points and two grays that a patch takes over for flags 1, 2 and 3: the following
  // sides of the patch before it, in the direction in which they run round it. The third ends at
  // the first point, 30 30.
  const std::pair<const char*, const char*> edges[] = {{"30 60 40 62 50 57 60 60", ".2 .5"},
                                                       {"60 60 63 50 58 40 60 30", ".5 .8"},
                                                       {"60 30 50 27 40 33 30 30", ".8 0"}};
  for (int flag : {1, 2, 3}) {
    const auto [points, grays] = edges[flag - 1];
    EXPECT_TRUE(painted(6, patch + str(flag) + rest + ".1 .6") ==
                painted(6, patch + "0 " + points + rest + grays + " .1 .6"))
        << flag;
  }
}

// Bent sides that neighbours cut differently, since their colours bend differently.
TEST_F(ShadingsTest, neighboursLeaveNoCrack) {
  size_ = 320;
  // Moves a point of a grid by sines, so that the sides are bent. The grid starts at -40 and ends
  // near 360, more than the sines take back, so the mesh covers the 320 pixels of the page.
  const std::string words =
      "/place { /v exch def /u exch def u 100 mul v 170 mul u 77 mul add sin 16 mul add 40 sub "
      "  v 100 mul u 140 mul cos 18 mul add 40 sub } def "
      "/tint { 37 mul exch 91 mul add sin 1 add 2 div } def "
      "/curve << /N 3 /C1 [.8] >> ramp with def ";
  // From 0 to 4 in halves are the 9 vertices of a row.
  const std::string lattice =
      "/ShadingType 5 /VerticesPerRow 9 /DataSource [ 0 .5 4 { /j exch def 0 .5 4 { "
      "dup j place 3 -1 roll j tint } for } for ] ";
  // Patches are one unit wide, with points at thirds. Neighbours compute their common side from
  // the same grid points and the same tints, so a crack can come only from the way they are cut.
  const std::string patches =
      "/ShadingType 6 /DataSource [ 0 1 3 { /j exch def 0 1 3 { /i exch def 0 "
      "[[0 0] [0 1] [0 2] [0 3] [1 3] [2 3] [3 3] [3 2] [3 1] [3 0] [2 0] [1 0]] "
      "{ aload pop 3 div j add exch 3 div i add exch place } forall "
      "i j tint i j 1 add tint i 1 add j 1 add tint i 1 add j tint } for } for ] ";
  for (const std::string& shape :
       {lattice, patches, std::string("/ShadingType 3 /Coords [-300 0 300 700 400 500] "),
        std::string("/ShadingType 3 /Coords [100 170 0 200 100 500] /Extend [true true] ")}) {
    for (const char* smoothness : {"0", ".05"}) {
      const Bytes8 raster = page(kGray, words + smoothness + " setsmoothness << " + shape +
                                            "/Function curve >> gray shfill");
      // The gray ends at .8, so a painted pixel has at least 51 of ink and a 0 is bare paper.
      EXPECT_EQ(std::ranges::count(raster, 0), 0) << shape;
    }
  }
}

TEST_F(ShadingsTest, whereAPatchFoldsTheLaterPartLiesOnTop) {
  // It goes out to x = 70 as v grows, and comes back.
  const Bytes8 raster =
      page(kGray,
           "<< /ShadingType 6 /DataSource [0 10 10 90 10 90 10 10 10 10 30 10 60 10 80 "
           "90 80 90 80 10 80 10 60 10 30  0 .8 .8 0] >> gray shfill");
  // Along the bottom x is 10 + 240v(1 - v), which is 20 for v = 0.044 and again for v = 0.956. The
  // later part has the gray 0.8 * 0.956 * 255, about 195; the earlier would give about 9.
  EXPECT_GT(light(raster, 20, 40), 180);
  EXPECT_LT(light(raster, 20, 40), 204);
}

// ---------------------------------------------------------------- colours and settings

TEST_F(ShadingsTest, colourSpaces) {
  const std::string flat = "/ShadingType 4 /DataSource ";
  auto middle = [&](const std::string& keys) {
    // From -.5 to 99.5 the center of pixel 49 lies exactly halfway, at 0.5, which is 128 of ink.
    return inks_at(49, 9, "<< /Coords [-.5 0 99.5 0] " + keys + " >> shfill");
  };
  auto near = [](std::vector<int> a, std::vector<int> b) {
    return std::ranges::equal(a, b, [](int x, int y) { return std::abs(x - y) <= 2; });
  };
  EXPECT_PRED2(
      near, middle("/ShadingType 2 /Function ramp /ColorSpace [/Separation /Gold /DeviceGray {}]"),
      (std::vector{0, 0, 0, 0, 128}));
  // The procedure keeps the first tint and the product of the next two: 0.5 and 0.25, thus 128 and
  // 64.
  EXPECT_PRED2(near,
               middle("/ShadingType 2 /Function [ramp ramp ramp ramp ramp ramp] /ColorSpace "
                      "[/DeviceN [/a /b /c /d /e /f] /DeviceCMYK { pop pop pop mul 0 0 }]"),
               (std::vector{128, 64, 0, 0, 0}));
  // The colorant All goes to all five plates, the spot color included.
  EXPECT_PRED2(
      near,
      middle(flat +
             "[0 -.5 0 0  0 99.5 0 1  0 -.5 99 0] /ColorSpace [/Separation /All /DeviceGray {}]"),
      (std::vector{128, 128, 128, 128, 128}));
  // Not through the colour in between.
  EXPECT_PRED2(near,
               middle(flat + "[0 -.5 0 0  0 99.5 0 2  0 -.5 99 0] /ColorSpace "
                             "[/Indexed /DeviceCMYK 2 <ff000000 00ff0000 0000ff00>]"),
               (std::vector{128, 0, 128, 0, 0}));
}

// Magenta runs out, and goes on clearing its plate.
TEST_F(ShadingsTest, overprintLeavesThePlatesThatNoColourHas) {
  // The ground leaves .4 * 255 = 102 on the process plates. The fade has no cyan and no yellow at
  // either end, and black throughout.
  const std::string ground =
      ".4 .4 .4 .4 setcmykcolor 0 0 96 96 rectfill /fade << /C0 [0 1 0 1] "
      "/C1 [0 0 0 1] >> ramp with def ";
  for (const char* shape :
       {"/ShadingType 2 /Coords [0 0 40 0]", "/ShadingType 3 /Coords [0 0 0 0 0 40]",
        "/ShadingType 4 /DataSource [0 0 0 0  0 400 0 10  0 0 99 0]"}) {
    const std::string paint =
        std::string(" setoverprint << ") + shape +
        " /Extend [true true] /ColorSpace /DeviceCMYK /Function fade >> shfill";
    // Pixel 60 is beyond the end at 40, where magenta has come down to 0. It is still one of the
    // shading's inks, so its plate shows 0 and not the 102 of the ground, while cyan and yellow
    // keep theirs.
    EXPECT_EQ(inks_at(60, 9, ground + "true" + paint), (std::vector{102, 0, 102, 255, 0})) << shape;
    EXPECT_EQ(inks_at(9, 9, ground + "true" + paint)[0], 102) << shape;
    // Without overprinting the zero of cyan clears the ground.
    EXPECT_EQ(inks_at(9, 9, ground + "false" + paint)[0], 0) << shape;
    // The rule must hold too where the inks of a pixel lie together in one raster.
    page(kCmyk, ground + "true" + paint);
    EXPECT_EQ(kept_pages[0].pixel(60, 9, 4), (std::vector{102, 0, 102, 255})) << shape;
    EXPECT_EQ(kept_pages[0].pixel(9, 9, 4)[2], 102) << shape;
  }
}

TEST_F(ShadingsTest, everyLayoutAndBandHeightAgrees) {
  // The two places marked %s take an operator between the shadings: nothing, or paintpart, which
  // has the page painted so far in parts.
  const std::string job =
      "screened /tints << /C0 [1 0 .3 0] /C1 [0 .7 1 .2] /N 2 >> ramp with def "
      "/inks { << /ColorSpace /DeviceCMYK /Function tints >> with shfill } def "
      "48 48 47 0 360 arc clip << /ShadingType 2 /Coords [0 0 90 50] >> inks %s "
      "<< /ShadingType 3 /Coords [20 20 0 30 30 30] >> inks %s "
      "<< /ShadingType 4 /DataSource [0 0 90 0  0 99 0 1  0 80 99 .3] >> inks";
  // The program is longer than an ordinary line but has to fit in the 1000 characters with both
  // insertions.
  auto with = [&](const char* between) {
    char text[1000];
    std::snprintf(text, sizeof text, job.c_str(), between, between);
    return std::string(text);
  };
  std::vector<Bytes8> rasters;
  for (const std::string& device : all_devices()) {
    // One picture with ample memory, one with small bands and parts; they must agree to the byte.
    boot_settings.band_memory = 8 << 20;
    rasters.push_back(page(device, with("")));
    boot_settings.band_memory = 2000;
    EXPECT_TRUE(page(device, with("paintpart")) == rasters.back()) << device;
  }
  const size_t pixels = size_t(size_ * size_);
  for (size_t i = 0; i < 4 * pixels; ++i) {
    for (size_t planar : {4u, 5u, 6u}) {
      // Planar rasters hold one ink after another, the raster at index 3 the four inks of a pixel
      // side by side. With 9216 pixels, byte 9217 is ink 1 of pixel 1, which is byte 1 * 4 + 1 = 5
      // there.
      ASSERT_EQ(rasters[planar][i], rasters[3][i % pixels * 4 + i / pixels]) << planar;
    }
  }
  // Screened, cyan covers as much.
  page(all_devices().back(), with(""));
  // Adds up the signed differences between dots and tints, so single pixels may differ as long as
  // the sum stays within 2 percent of the page, about 184 pixels.
  double difference = 0;
  for (int i = 0; i < size_ * size_; ++i) {
    difference += kept_pages[0].ink(i % size_, i / size_) - rasters[6][size_t(i)] / 255.0;
  }
  EXPECT_LT(std::abs(difference), 0.02 * double(pixels));
}

TEST_F(ShadingsTest, settingsTakeEffect) {
  const std::string across = " << /Coords [0 0 96 0] >> axial shfill";
  // The ramp is as wide as the page, so that its steps can be counted: at least one for each
  // column, 4 for a smoothness of a quarter, and 96 / 12 = 8 when no step may be narrower than 12.
  EXPECT_GE(grays_of(across), 96u);
  EXPECT_EQ(grays_of(".25 setsmoothness" + across), 4u);
  EXPECT_EQ(grays_of("<< /MinShadingSize 12 >> setuserparams" + across), 8u);

  // A wave that is 0 at both ends and in the middle, or in the corners and the centroid.
  const std::string wave =
      " /wave << /FunctionType 4 /Domain [0 1] /Range [0 1] /DataSource "
      "({ 1080 mul sin abs }) /ReusableStreamDecode filter >> def ";
  const std::pair<const char*, const char*> linearities[] = {
      {"/BlendLinearity", " << /Coords [0 0 96 0] /Function wave >> axial shfill"},
      {"/GouraudLinearity",
       " << /ShadingType 4 /DataSource [0 0 0 0 0 300 0 1 0 0 300 0] "
       "/Function wave >> gray shfill"}};
  for (auto [key, paint] : linearities) {
    // With the check switched off the samples at those points see a flat color, and the wave is
    // lost. With it on, the wave must be found.
    EXPECT_LE(grays_of(wave + "<<" + key + " 0 >> setuserparams" + paint), 2u) << key;
    EXPECT_GT(grays_of(wave + paint), 10u) << key;
  }

  // Dithered steps differ along their length.
  auto dithers = [&](const char* mode, const char* key) {
    // At 144 pixels an inch the page is 192 pixels wide.
    const Bytes8 raster = page("/HWResolution [144 144]",
                               std::string("<< /ShadingAntiAliasDefault /") + mode +
                                   " >> setuserparams .25 setsmoothness << /Coords [0 0 192 0] " +
                                   key + " >> axial shfill");
    // The color changes along x only, so without dithering rows 0 and 9 are equal.
    return !std::equal(raster.begin(), raster.begin() + 192, raster.begin() + 192 * 9);
  };
  // The default modes give way to the key in the dictionary, the forced ones do not.
  EXPECT_TRUE(dithers("DefaultTrue", "") && dithers("ForceTrue", "/AntiAlias false") &&
              dithers("DefaultFalse", "/AntiAlias true"));
  EXPECT_FALSE(dithers("DefaultFalse", "") || dithers("ForceFalse", "/AntiAlias true") ||
               dithers("DefaultTrue", "/AntiAlias false"));
}

TEST_F(ShadingsTest, onlyPatternsHaveABackground) {
  const std::string shading = "<< /Background [.2] /BBox [0 0 90 50] >> axial ";
  const Bytes8 filled = page(kGray, shading + "shfill");
  const Bytes8 pattern =
      page(kGray, "<< /PatternType 2 /Shading " + shading +
                      ">> matrix makepattern 9 9 scale setpattern 0 0 99 99 rectfill");
  // The axis starts at x = 10 and is not extended. So pixel 3 is paper for shfill, and .2 * 255 =
  // 51 for the pattern, which paints its background there.
  EXPECT_EQ(light(filled, 3, 3), 255);
  EXPECT_EQ(light(pattern, 3, 3), 51);
  EXPECT_EQ(light(pattern, 40, 3), light(filled, 40, 3));
  // Outside the BBox the background does not show either.
  EXPECT_EQ(light(pattern, 40, 60), 255);
}

// ---------------------------------------------------------------- hostile jobs

TEST_F(ShadingsTest, anErrorPaintsNothingAndLeavesTheDictionary) {
  // Comes after a case's own keys and repeats some of them, so the expected errors need the key
  // that was given first to win, such as the 3 for BitsPerCoordinate.
  const std::string bits =
      "/Decode [0 9 0 9 0 1] /BitsPerFlag 8 /BitsPerComponent 8 /BitsPerCoordinate 8 ";
  // One complete triangle; the cases add a vertex that starts a second one and leaves it
  // unfinished, has a flag out of range, or has a flag that is no integer.
  const std::string triangle = "/ShadingType 4 /DataSource [0 0 0 0 0 50 0 0 0 0 50 0 ";
  const std::pair<std::string, const char*> cases[] = {
      {"/BBox [9 0 0 9]", "rangecheck"},
      {"/Coords [0 0 1]", "rangecheck"},
      {"/Domain [1 0]", "rangecheck"},
      {"/Extend [1 0]", "typecheck"},
      {"/ColorSpace /Pattern", "typecheck"},
      {"/ColorSpace /DeviceRGB", "rangecheck"},
      {"/ColorSpace [/Indexed /DeviceGray 0 <00>]", "rangecheck"},
      {"/ShadingType 1", "typecheck"},
      {"/ShadingType 3 /Coords [0 0 -1 0 0 1]", "rangecheck"},
      {triangle + "0 9 9 0]", "rangecheck"},
      {triangle + "3 9 9 0]", "rangecheck"},
      {triangle + "1.0 9 9 0]", "typecheck"},
      {"/ShadingType 4 /DataSource [1 0 0 0]", "rangecheck"},
      {"/ShadingType 5 /VerticesPerRow 2 /DataSource [0 0 0 9 9 0]", "rangecheck"},
      {"/ShadingType 5 /VerticesPerRow 2147483647 /DataSource [0 0 0]", "rangecheck"},
      {"/ShadingType 6 /DataSource [1]", "undefined"},
      {"/ShadingType 4 /DataSource <000000> " + bits, "rangecheck"},
      {"/ShadingType 4 /DataSource () /BitsPerCoordinate 3 " + bits, "rangecheck"},
      {"/ShadingType 4 /DataSource () /Decode [0 9 0 9 0 /a] " + bits, "typecheck"},
      {"/ShadingType 4 /DataSource () noaccess " + bits, "invalidaccess"},
  };
  run("<< /PageSize [96 96] >> setpagedevice");
  // The keys lie over a valid axial shading. The text after the error shows that the dictionary is
  // still the operand.
  for (const auto& [keys, error] : cases) {
    EXPECT_EQ(run("<< " + keys + " >> axial shfill"), error + std::string(": --shfill-- | -dict-"))
        << keys;
    EXPECT_FALSE(dl_page_has_objects()) << keys;
  }
  // On a null device nothing is painted and the operand is taken without a look at it, so even a
  // number passes.
  EXPECT_EQ(run("gsave nulldevice 5 shfill grestore"), "");
}

TEST_F(ShadingsTest, aTintTransformDamagesNothing) {
  // The body runs inside the tint transform, with a save object and the shading itself at hand, so
  // that it can try to restore or to start the same shading again.
  auto shading = [](const std::string& body) {
    return "save /s exch def /again << /ShadingType 4 /DataSource [0 0 0 0 0 50 0 1 0 0 50 0] "
           "/ColorSpace "
           "[/Separation /Odd /DeviceGray { " +
           body + " }] >> def again shfill";
  };
  const Bytes8 wanted = page(kGray, shading(""));
  // These change the graphics state or save and restore, and the picture must not show it.
  for (const char* body : {"grestoreall", "save restore", "gsave 9 9 scale initclip"}) {
    EXPECT_TRUE(page(kGray, shading(body)) == wanted) << body;
  }
  for (const char* body :
       {"showpage", "s restore", "<< /PageSize [9 9] >> setpagedevice", "again shfill"}) {
    // These would pull the page away from under the shading, or nest it without end. They must
    // fail, and the page must still print.
    EXPECT_NE(error_of(shading(body)), "") << body;
    EXPECT_EQ(run("0 0 9 9 rectfill showpage"), "") << body;
  }
}

TEST_F(ShadingsTest, extremeSizesEndSoon) {
  for (const char* size : {"1e30", "1e-30", "1e9"}) {
    for (const char* shape :
         {"/Coords [0 0 z z]", "/Coords [n n z z] /BBox [n n z z] /AntiAlias true",
          "/ShadingType 3 /Coords [0 0 0 9 9 z]", "/ShadingType 3 /Coords [n 0 z z 9 z]",
          "/ShadingType 4 /DataSource [0 n n 0 0 z n 1 0 0 z .5]",
          "/ShadingType 6 /DataSource [0 0 0 n z z n 0 z z z n n z 9 n 0 0 z z 0 9 n n z 0 1 0 "
          "1]"}) {
      const std::string error =
          error_of(std::string("/z ") + size + " def /n z neg def << /Extend [true true] " + shape +
                   " >> axial shfill showpage");
      // The numbers may be too much for a limit, but the job has to end, and no other error is
      // accepted.
      EXPECT_TRUE(error == "" || error == "limitcheck") << size << shape << error;
    }
  }
}

TEST_F(ShadingsTest, aLinearTriangleIsSmall) {
  run("<< /PageSize [96 96] /ProcessColorModel /DeviceCMYK /InterleavingStyle 2 >> setpagedevice");
  // Memory of the display list in use, without what is free in its pool.
  auto used = [] { return mm_pool_size(mm_pool_dl) - mm_pool_free_size(mm_pool_dl); };
  const size_t before = used();
  EXPECT_EQ(run("<< /ShadingType 4 /ColorSpace /DeviceCMYK /DataSource [ 3000 { 0 2 { rand 96 mod "
                "} repeat "
                "4 { rand 99 mod 99 div } repeat } repeat ] >> shfill"),
            "");
  // 3000 vertices with flag 0 are 1000 triangles, and each may take less than 300 bytes on
  // average.
  EXPECT_LT(used() - before, 1000u * 300);
}

}  // namespace
}  // namespace rip
