// White, black, grays and a tint of every colour space over all inks, on every kind of page, and
// the same pages as negatives.
#include "tests/colour/managed.h"

namespace rip {
namespace {

// In the order of `spaces` below.
struct Space {
  const char* name;
  bool gray;  // what it gives is taken as DeviceGray, which knocks out whatever it is painted over
};
// The order is that of "spaces" in the chart, since patch() works out a column from the index. The
// names go into failure messages, but has_tint() also compares one of them with "Lab".
constexpr Space kSpaces[] = {
    {"DeviceGray", true}, {"DeviceRGB", false},  {"DeviceCMYK", false}, {"CalGray", true},
    {"CalRGB", false},    {"Lab", false},        {"CIEBasedA", true},   {"CIEBasedABC", false},
    {"ICCBased 1", true}, {"ICCBased 3", false},
};
// In the order in which "column" paints them: the space itself, then Indexed, then Separation.
constexpr const char* kForms[] = {"", "Indexed over ", "Separation over "};
// Ten spaces in three forms, without and with overprint, make 60 columns of 4 pixels, which fill
// the page width of 240. A new space or form needs a wider page in pixels() and in the chart.
constexpr int kSpaceCount = std::size(kSpaces), kFormCount = std::size(kForms);

// White, three grays, black, and bright yellow, which spaces of one component or without primaries
// leave out.
constexpr int kColors = 6, kWhite = 0, kTint = 5;
// The tint is left out where the chart has an empty tint procedure. Both must agree, or the test
// would look at a patch that was never painted.
bool has_tint(int space) {
  const std::string_view name = kSpaces[space].name;
  return !kSpaces[space].gray && name != "Lab";
}

// "chart" lays down a ground of process inks, overprints it with Gold, and then runs through
// "spaces" without and with overprint. "column" paints three strips for a space, with colour n at
// height 4n, so the six colours reach up to 24 and the top 4 rows stay bare. Each strip gets the
// same colours through "color": directly, as an Indexed lookup, or from a Separation tint, where
// colour 3 is set as 0.6 and "5 mul round cvi" turns it back into 3.
const std::string kChart = R"(
/d65 [0.9505 1 1.089] def
/primaries [0.4124 0.2126 0.0193 0.3576 0.7152 0.1192 0.1805 0.0722 0.9505] def
/abc [/CIEBasedABC << /WhitePoint d65 /DecodeABC [{2.2 exp} dup dup] /MatrixABC primaries
  >>] def
/a [/CIEBasedA << /WhitePoint d65 /DecodeA {2.2 exp} /MatrixA d65 >>] def  % as pdftops writes them
% The "profile" is the text of what the converted one gives.
/TsnImportICC << /InstallJobProfile { 4 dict begin
  3 1 roll pop pop 99 string readstring pop cvx exec /made exch def /device exch def
  << device made >> setinterceptcolorspace end } >> /ProcSet defineresource pop
/icc { [/ICCBased 4 2 roll /ReusableStreamDecode filter] } def
/neutral { dup dup } def

% A space, and what makes a gray of it, and the tint.
/spaces [
  [[/DeviceGray] {} {}]
  [[/DeviceRGB] /neutral load {1 1 0.5}]
  [[/DeviceCMYK] {1 exch sub 0 0 0 4 -1 roll} {0 0 0.5 0}]
  [[/CalGray << /WhitePoint d65 /Gamma 2.2 >>] {} {}]
  [[/CalRGB << /WhitePoint d65 /Gamma [2.2 2.2 2.2] /Matrix primaries >>]
   /neutral load {1 1 0.5}]
  [[/Lab << /WhitePoint d65 >>] {100 mul 0 0} {}]
  [a {} {}]
  [abc /neutral load {1 1 0.5}]
  [(1 /DeviceGray a) << /N 1 >> icc {} {}]
  [(3 /DeviceRGB abc) << /N 3 >> icc /neutral load {1 1 0.5}]
] def

/lights [1 0.8 0.5 0.2 0] def
/patch { x y 4 4 rectfill } def
/place { /y exch 4 mul def } def
% With the number of the colour on the stack, that of the tint being 5.
/color { dup 5 eq { pop tint } { lights exch get gray } ifelse } bind def
/column {
  aload pop /tint exch def /gray exch def /space exch def
  0 1 5 { dup place dup 5 eq /tint load length 0 eq and { pop } {
    space setcolorspace color setcolor patch } ifelse } for
  /x x 4 add def
  [/Indexed space 5 /color load] setcolorspace
  0 1 5 { dup place dup 5 eq /tint load length 0 eq and { pop } { setcolor patch } ifelse } for
  /x x 4 add def
  [/Separation /Unprinted space {5 mul round cvi color}] setcolorspace
  0 1 5 { dup place dup 5 eq /tint load length 0 eq and { pop } { 5 div setcolor patch } ifelse } for
  /x x 4 add def
} def
/chart {
  1 0.6 0.3 0.1 setcmykcolor 0 0 240 24 rectfill
  [/Separation /Gold /DeviceCMYK {pop 1 0.6 0.3 0.1}] setcolorspace 0.7 setcolor
  true setoverprint 0 0 240 24 rectfill
  /x 0 def
  [false true] { setoverprint spaces { column } forall } forall
} def
)";

class EverySpace : public ManagedTest {
 protected:
  // The procedures are defined once, outside the save and restore that pixels() puts around each
  // page, so all pages of a test can use them.
  EverySpace() { EXPECT_EQ(run(kChart), ""); }

  // What each pixel of the chart has of each ink or light: [place][channel].
  std::vector<Ink> pixels(const std::string& device, int channels, const std::string& setup) {
    // Pages of earlier calls would otherwise be appended to every pixel.
    kept_pages.clear();
    EXPECT_EQ(run("save << /PageSize [240 28] " + device + " >> setpagedevice " + setup +
                  " chart showpage restore"),
              "")
        << device << setup;
    std::vector<Ink> found;
    for (int y = 0; y < 28; ++y) {
      for (int x = 0; x < 240; ++x) {
        Ink& pixel = found.emplace_back();
        // Separations come as one page for each plate, so the values of all pages are strung
        // together. Four plates of one channel then give four values, just like one page with four
        // channels.
        for (const KeptPage& page : kept_pages) {
          for (int value : page.pixel(x, y, channels)) pixel.push_back(value);
        }
      }
    }
    return found;
  }
};

// Goes through the chart on each device in two ways. First, each colour must touch the same
// channels as the same colour set directly in DeviceGray or DeviceRGB. Second, each way of asking
// for a negative must turn the whole page around.
TEST_F(EverySpace, coversOrOverprintsAlikeAndTurnsAround) {
  // The number beside each setup is the channels in one kept page: separated devices have 1,
  // however many plates they give.
  const std::tuple<const char*, int> devices[] = {
      {"/ProcessColorModel /DeviceCMYK /InterleavingStyle 2", 4},
      {"/ProcessColorModel /DeviceCMYK /InterleavingStyle 1 /Separations true", 1},
      {"/ProcessColorModel /DeviceCMYK /InterleavingStyle 1 /Separations true "
       "/SeparationColorNames [/Gold] /SeparationOrder [/Cyan /Magenta /Yellow /Black /Gold]",
       1},
      {"/ProcessColorModel /DeviceRGB /InterleavingStyle 2", 3},
      {"/ProcessColorModel /DeviceGray /InterleavingStyle 1", 1},
      {"/ProcessColorModel /DeviceGray /InterleavingStyle 1 /Separations true "
       "/SeparationColorNames [/Gray /Gold] /SeparationOrder [/Gray /Gold]",
       1},
  };
  // Three ways to install the same inversion. The erasepage after it paints the paper again
  // through the new transfer function, so that bare paper is turned around as well.
  const char* negatives[] = {
      "{1 exch sub} settransfer erasepage",
      "{1 exch sub} dup dup dup setcolortransfer erasepage",
      "<< /HalftoneType 1 /Frequency 60 /Angle 45 /SpotFunction /Round /TransferFunction "
      "{1 exch sub} >> sethalftone erasepage",
  };
  for (const auto& [device, channels] : devices) {
    const bool prints_gold = std::string_view(device).find("Gold") != std::string_view::npos;
    const std::vector<Ink> positive = pixels(device, channels, "");
    // The top row lies above the 24 rows that the chart covers, so its first pixel is bare paper.
    const Ink paper = positive[0];
    const Ink below = positive[size_t(27 * 240 + 239)];
    // Reads a pixel well inside the 4 by 4 patch, clear of its edges. Rows count from the top and
    // the chart from the bottom: Separation over CalGray with overprint is column (10 + 3) * 3 + 2
    // = 41, so x is 166, and the tint is in row 27 - 20 - 2 = 5.
    auto patch = [&](bool overprint, int space, int form, int color) {
      const int column = (overprint * kSpaceCount + space) * kFormCount + form;
      return positive[size_t((27 - 4 * color - 2) * 240 + 4 * column + 2)];
    };
    auto left_alone = [&](const Ink& pixel) {
      std::vector<bool> left;
      for (size_t i = 0; i < pixel.size(); ++i) left.push_back(pixel[i] == below[i]);
      return left;
    };
    for (int space = 0; space < kSpaceCount; ++space) {
      for (int form = 0; form < kFormCount; ++form) {
        for (bool overprint : {false, true}) {
          const std::string what = std::string(overprint ? "overprinted " : "") + kForms[form] +
                                   kSpaces[space].name + " on " + device;
          // White has to come out as bare paper in every form, with overprint or without.
          EXPECT_EQ(patch(overprint, space, form, kWhite), paper) << what;
          for (int color = 1; color < kColors; ++color) {
            if (color == kTint && !has_tint(space)) continue;
            // The index of the space to compare with: DeviceGray for spaces that count as gray,
            // DeviceRGB for the others, in both cases in its direct form.
            const int like = kSpaces[space].gray ? 0 : 1;
            // Where other inks stand for the gold, gray leaves it whole, but a spot colour doesn't.
            const bool covers_gold = !prints_gold && kSpaces[space].gray && form == 2;
            EXPECT_EQ(left_alone(patch(overprint, space, form, color)),
                      left_alone(patch(overprint && !covers_gold, like, 0, color)))
                << what << ", colour " << color;
          }
        }
      }
    }
    for (const char* setup : negatives) {
      const std::vector<Ink> negative = pixels(device, channels, setup);
      ASSERT_EQ(negative.size(), positive.size());
      int wrong = 0;
      for (size_t i = 0; i < positive.size(); ++i) {
        for (size_t c = 0; c < positive[i].size(); ++c) {
          // A sum one off 255 is let through, since both pages are rounded: 102 goes with 153, but
          // also with 152 or 154.
          wrong += std::abs(negative[i][c] + positive[i][c] - 255) > 1;
        }
      }
      // The differences are counted first, so a bad page gives one failure and not thousands.
      EXPECT_EQ(wrong, 0) << setup << " on " << device;
      // With this parameter the same setups must give exactly the positive page. It is set back
      // afterwards because the next round needs its negatives.
      run("<< /ForcePositive true >> setsystemparams");
      EXPECT_EQ(pixels(device, channels, setup), positive) << setup << " on " << device;
      run("<< /ForcePositive false >> setsystemparams");
    }
  }
}

TEST_F(EverySpace, graysOfASeparatedPageGiveOnePlate) {
  for (int space = 0; space < kSpaceCount; ++space) {
    kept_pages.clear();
    // Takes the space and its gray procedure from "spaces" and drops the tint. For DeviceCMYK the
    // 0.3 becomes 0 0 0 0.7, black alone; the three equal components of an RGB space also have to
    // end up on a single plate.
    EXPECT_EQ(run("save << /PageSize [8 8] /ProcessColorModel /DeviceCMYK /InterleavingStyle 1 "
                  "/Separations true /SeparationDetails << /SeparationStyle 1 >> >> setpagedevice "
                  "spaces " +
                  std::to_string(space) +
                  " get aload pop pop exch setcolorspace 0.3 exch exec setcolor "
                  "0 0 8 8 rectfill showpage restore"),
              "");
    EXPECT_EQ(kept_pages.size(), 1u) << kSpaces[space].name;
  }
}

}  // namespace
}  // namespace rip
