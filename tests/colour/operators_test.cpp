// What the colour operators answer.
#include "tests/colour/ink.h"

namespace rip {
namespace {

using ColorOperators = InkTest;
using Cases = std::pair<const char*, const char*>;

// Short PostScript programs exercise the colour operators, and what they leave on the stack, or
// the error text with the operands after a bar, is compared as a string. State carries over
// between programs, so the tables of cases put a prefix before each one that sets a known colour.
// The last test paints with ink() after procedures or names have changed, to catch results that
// were kept too long.
TEST_F(ColorOperators, colorsAndWhatTheyConvertTo) {
  // Values out of range are held to the nearest limit: 7.9 in a table up to 3 gives 3. For 0.5
  // 0.25 0.75, brightness is 0.75, saturation 0.5 / 0.75 = 0.666667 and hue (4 + 0.25 / 0.5) / 6 =
  // 0.75. In 0.5 0 0 0.75, red is 1 - 1.25, held at 0, and green is 1 - 0.75.
  const Cases cases[] = {
      {"currentcolorspace currentcolor", "[/DeviceGray] 0.0"},
      {"1.5 setgray currentgray -3 setgray currentgray", "1.0 0.0"},
      {"0 1 1 sethsbcolor currentrgbcolor 1 1 1 sethsbcolor currentrgbcolor",
       "1.0 0.0 0.0 1.0 0.0 0.0"},
      {"0.5 0.25 0.75 setrgbcolor currentrgbcolor currenthsbcolor",
       "0.5 0.25 0.75 0.75 0.666667 0.75"},
      {"0.5 0 0 0.75 setcmykcolor currentrgbcolor currentcolorspace",
       "0.0 0.25 0.25 [/DeviceCMYK]"},
      {"1 0 0 setrgbcolor currentcmykcolor currentgray", "0.0 1.0 1.0 0.0 0.3"},
      {"/DeviceRGB setcolorspace currentcolor /DeviceCMYK setcolorspace currentcolor",
       "0.0 0.0 0.0 0.0 0.0 0.0 1.0"},
      {"[/Indexed /DeviceRGB 3 <000000 0000ff 00ff00 ff0000>] setcolorspace currentcolor "
       "7.9 setcolor currentcolor currentrgbcolor",
       "0 3 1.0 0.0 0.0"},
      {"[/Separation /Gold /DeviceRGB {dup 0}] setcolorspace currentcolor 0.5 setcolor "
       "currentcolor "
       "currentrgbcolor",
       "1.0 0.5 0.5 0.5 0.0"},
      {"[/DeviceN [/A /B] /DeviceGray {add}] setcolorspace currentcolor", "1.0 1.0"},
      {"[/Pattern] setcolorspace currentcolor currentgray", "null 0.0"},
      {"gsave 1 0 0 setrgbcolor grestore currentcolor", "0.0"},
      {"{1 exch sub} settransfer currenttransfer currentcolortransfer pop pop pop eq", "true"},
      {"currentblackgeneration currentundercolorremoval currenttransfer", "{} {} {}"},
      {"75 45 {pop} setscreen currentscreen currenthalftone /Angle get",
       "75.0 45.0 {--pop--} 45.0"},
      {"/pat << /PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 "
       "/PaintProc {pop} >> "
       "matrix makepattern def "
       "0 0 0 setrgbcolor 1 0.5 0 pat setpattern currentcolor currentcolorspace 1 get",
       "1.0 0.5 0.0 -dict- [/DeviceRGB]"},
      {"true setoverprintmode currentoverprint currentoverprintmode", "false true"},
  };
  for (auto [program, wanted] : cases) {
    // initgraphics leaves the transfer function as it is, so the prefix also puts back {}.
    EXPECT_EQ(run(std::string("initgraphics {} settransfer ") + program), wanted) << program;
  }
}

TEST_F(ColorOperators, errorsLeaveEverythingAsItWas) {
  // A failed operator puts its operands back: the text after the bar is the stack it found.
  const Cases cases[] = {
      {"setgray", "stackunderflow: --setgray--"},
      {"/a setgray", "typecheck: --setgray-- | /a"},
      {"1 2 setrgbcolor", "stackunderflow: --setrgbcolor-- | 1 2"},
      {"/Foo setcolorspace", "undefined: --setcolorspace-- | /Foo"},
      {"/Indexed setcolorspace", "rangecheck: --setcolorspace-- | /Indexed"},
      {"[] setcolorspace", "rangecheck: --setcolorspace-- | []"},
      {"[/Pattern [/Pattern]] setcolorspace",
       "typecheck: --setcolorspace-- | [/Pattern [/Pattern]]"},
      {"[/Indexed /DeviceRGB 1 (AA)] setcolorspace",
       "rangecheck: --setcolorspace-- | [/Indexed /DeviceRGB 1 (AA)]"},
      {"[/Indexed /Pattern 1 {}] setcolorspace",
       "rangecheck: --setcolorspace-- | [/Indexed /Pattern 1 {}]"},
      {"[/DeviceN [] /DeviceGray {}] setcolorspace",
       "rangecheck: --setcolorspace-- | [/DeviceN [] /DeviceGray {}]"},
      {"[/Separation 1 /DeviceGray {}] setcolorspace",
       "typecheck: --setcolorspace-- | [/Separation 1 /DeviceGray {}]"},
      {"1 settransfer", "typecheck: --settransfer-- | 1"},
      {"<< /FunctionType 2 /Domain [0 2] /N 1 >> settransfer",
       "rangecheck: --settransfer-- | -dict-"},
      {"[1 2] setblackgeneration", "typecheck: --setblackgeneration-- | [1 2]"},
      {"0 45 {} setscreen", "rangecheck: --setscreen-- | 0 45 {}"},
      {"/Pattern setcolorspace << /PaintType 1 >> setcolor", "typecheck: --setcolor-- | -dict-"},
      {"[/Pattern /DeviceGray] setcolorspace /a << "
       "/PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 /PaintProc "
       "{pop} >> "
       "matrix makepattern setcolor",
       "rangecheck: --setcolor-- | /a -dict-"},
      {"1 setoverprint", "typecheck: --setoverprint-- | 1"},
  };
  for (auto [program, wanted] : cases) {
    EXPECT_EQ(run(std::string("0 1 0 setrgbcolor ") + program), wanted) << program;
  }
  // The failed call must leave both space and colour: the green from before is still there.
  EXPECT_EQ(run("0 1 0 setrgbcolor {/Foo setcolorspace} stopped clear currentcolor"),
            "0.0 1.0 0.0");
  // Procedures can be tried when they are set.
  for (std::string name : {"settransfer", "setblackgeneration", "setundercolorremoval"}) {
    // With ImmediateRepro off, {1 0 div} is stored without being run. With it on, the procedure is
    // tried with 0.0, and 0.0 0 div stops it, leaving the procedure below the operands of div.
    EXPECT_EQ(run("<< /ImmediateRepro false >> setsystemparams {1 0 div} " + name), "");
    EXPECT_EQ(run("<< /ImmediateRepro true >> setsystemparams {0 div} " + name),
              "undefinedresult: --div-- | {0 div} 0.0 0");
  }
  // The parameter and the procedure would otherwise reach into the programs that follow.
  run("<< /ImmediateRepro false >> setsystemparams {} settransfer");
  // A space that holds itself ends somewhere.
  EXPECT_EQ(run("[/Pattern 0] dup dup 1 exch put {setcolorspace} stopped clear"), "");
  // Coming back at all is what is tested; stopped accepts success and error alike. Here the
  // alternative space is the array itself.
  EXPECT_EQ(run("[/Separation /X 0 {}] dup dup 2 exch put {setcolorspace} stopped clear"), "");
}

// The array cs stays the same object while its procedure changes, so a chain recognised by the
// array alone would answer 0.25 twice.
TEST_F(ColorOperators, chainsDontOutliveWhatTheyAreBuiltFrom) {
  // A space that is changed in place, and procedures that a restore takes away.
  EXPECT_EQ(run("/cs [/Separation /A /DeviceGray {pop 0.25}] def cs setcolorspace currentgray "
                "cs 3 {pop 0.5} put cs setcolorspace currentgray"),
            "0.25 0.5");
  // The first transfer goes with its restore. If it stayed, 0.4 would become 0.2 and give 204
  // instead of 0.6 * 255 = 153.
  EXPECT_EQ(ink("Gray",
                "save [/Separation /A /DeviceGray {pop 0.2}] setcolorspace {0.5 mul} "
                "settransfer 0 0 1 1 rectfill restore save [/Separation /A /DeviceGray "
                "{pop 0.6}] setcolorspace 0 0 1 1 rectfill restore 0.4 setgray"),
            (std::vector{153}));
  // Procedures that look the same and mean something else.
  EXPECT_EQ(ink("Gray",
                "/k 0.5 def {k mul} settransfer 0 0 1 1 rectfill /k 0.2 def {k mul} "
                "settransfer 1 setgray"),
            (std::vector{204}));
  EXPECT_EQ(ink("Gray",
                "/k 1 def [/Separation /A /DeviceGray {pop k}] setcolorspace 0 0 1 1 "
                "rectfill /k 0.2 def [/Separation /A /DeviceGray {pop k}] setcolorspace"),
            (std::vector{204}));
  // A tint transform that sets another colour.
  EXPECT_EQ(ink("Gray",
                "[/Separation /A /DeviceGray {pop 0.8 setgray 0 0 1 1 rectfill 0.2}] "
                "setcolorspace 1 setcolor"),
            (std::vector{204}));
  // ... one that begins the page anew, and transfer functions that drop the graphics state or
  // install a device, which would ask for them again.
  EXPECT_EQ(
      ink("Gray", "[/Separation /A /DeviceGray {erasepage pop 0.2}] setcolorspace 1 setcolor"),
      (std::vector{204}));
  // Some error is expected, whichever it is; what must not happen is a quiet success or a run
  // without end.
  EXPECT_NE(run("save {grestore} settransfer erasepage"), "");
  EXPECT_NE(run("grestoreall {<< >> setpagedevice} settransfer erasepage"), "");
}

}  // namespace
}  // namespace rip
