// CIE-based spaces, rendering dictionaries, tables and embedded profiles.
#include "core/colour/cie/parsed_record.h"
#include "core/colour/converted_colors.h"
#include "tests/colour/managed.h"

namespace rip {
namespace {

class Cie : public ManagedTest {
 protected:
  // The dictionary helpers are procedures, so each use of "plain" or "white" builds a new
  // dictionary. That matters because "with" puts the entries of its second dictionary into the
  // first and returns that same one; a shared dictionary would carry changes from one case to the
  // next.
  Cie() {
    // Shows X, Y and Z as red, green and blue.
    run("/plain { << /ColorRenderingType 1 /WhitePoint D50 /TransformPQR [{} {} {}] >> } def "
        "/with { exch dup 3 -1 roll { 2 index 3 1 roll put } forall pop } def "
        "/white { << /WhitePoint D50 >> } def");
  }

  // A table file of 2 x 2 x 2 x 2 points that turns the inks around, in 16.16.
  void write_reversing_table(const std::string& name) {
    std::string table = "%%EndResource\n\x95\x90..";
    for (int point = 0; point < 16; ++point) {
      // The last input runs fastest, so point 1 is the ink set 0 0 0 1. Its lowest bit goes to the
      // first output, which gives 1 0 0 0. The third byte of a 16.16 number with the low byte
      // first counts whole units.
      for (int ink = 0; ink < 4; ++ink) table += {0, 0, char(point >> ink & 1), 0};
    }
    folder_.write(name, table);
  }
};

TEST_F(Cie, everyFamilyComesToXyz) {
  // With the "plain" rendering the expected inks are X, Y and Z times 255. The second case sets no
  // colour: the initial 0 is brought into RangeA as 0.2, DecodeA halves it to 0.1, and MatrixA
  // makes 0.1 0.2 0.4 of it, that is 26 51 102. In the CalGray case 0.8 squared is 0.64, which
  // gives 163 for Y, and the D50 white scales X and Z down to 157 and 135.
  const std::pair<const char*, Ink> cases[] = {
      {"[/CIEBasedA white] setcolorspace 0.4 setcolor", {102, 102, 102}},
      {"[/CIEBasedA white << /RangeA [0.2 4] /DecodeA {2 div} /MatrixA [1 2 4] >> with] "
       "setcolorspace",
       {26, 51, 102}},
      {"[/CIEBasedABC white] setcolorspace 0.2 7 -1 setcolor", {51, 255, 0}},
      {"[/CIEBasedABC white << /MatrixABC [0 1 0 0 0 1 1 0 0] /DecodeLMN [{2 mul} {} {pop .6}] "
       "/MatrixLMN [1 0 0 0 2 0 0 0 1] >> with] setcolorspace 0.1 0.9 0.4 setcolor",
       {204, 51, 153}},
      {"[/CIEBasedDEF white << /RangeDEF [0 10 0 1 0 1] /DecodeDEF [{10 div} {} {}] "
       "/Table [2 1 2 [[<000000 0000ff>] [<ff6600 ff66ff>]]] >> with] setcolorspace 10 0 0.2 "
       "setcolor",
       {255, 102, 51}},
      // Ends that are the same, and no table at all.
      {"[/CIEBasedDEF white << /RangeHIJ [0 0 1 1 0 1] /Table [2 1 1 [<336699> <ffffff>]] >> with] "
       "setcolorspace 1 1 1 setcolor",
       {51, 102, 153}},
      {"[/CIEBasedDEF white << /Table [0 0 0 []] >> with] setcolorspace .2 .4 .6 setcolor",
       {51, 102, 153}},
      {"[/CIEBasedDEFG white << /Table [1 1 1 2 [[<ffffff 003366>]]] /RangeABC [0 1 0 2 0 1] "
       ">> with] setcolorspace 0 0 0 1 setcolor",
       {0, 102, 102}},
      {"[/CalGray white << /Gamma 2 >> with] setcolorspace 0.8 setcolor", {157, 163, 135}},
      {"[/CalRGB white << /Gamma [1 2 1] /Matrix [0 0 1 0 1 0 1 0 0] >> with] setcolorspace "
       "0.2 0.8 0.4 setcolor",
       {102, 163, 51}},
      {"lab setcolorspace 100 0 0 setcolor", {246, 255, 210}},
      {"[/Indexed lab 0 <ff ff 00>] setcolorspace", {255, 255, 255}},
      {"[/Indexed lab 0 {pop 50 0 0}] setcolorspace", {45, 47, 39}},
      {"[/Separation /Gold lab {50 mul 0 0}] setcolorspace", {45, 47, 39}},
      {"[/CIETableABC << /MatrixABC [0 1 0 0 0 1 0 0 0] /TransferInput [[0 100] [-50 50] []] "
       "/RangeEFG [0 100 -50 50 0 1] /RangeTable [0 100 -99 99 -99 99] >> lab] setcolorspace "
       "0 0.5 0.5 setcolor",
       {45, 47, 39}},
  };
  for (const auto& [program, rgb] : cases) {
    EXPECT_EQ(ink("RGB", "plain setcolorrendering " + std::string(program)), rgb) << program;
  }
  // Components outside the range of the space are clipped when they are set, so currentcolor gives
  // back 100 100 -20 and not the operands. The white of the space then reads as gray 1.
  EXPECT_EQ(run("lab setcolorspace 120 150 -20 setcolor currentcolor 100 0 0 setcolor "
                "currentgray 1000 mul round"),
            "100.0 100.0 -20.0 1000.0");
}

TEST_F(Cie, everyKindOfPage) {
  // These are the Lab values of the sRGB red, so the default rendering should give full red with
  // no green or blue, and on a CMYK page full magenta and yellow without black.
  const char* red = "lab setcolorspace 54.29 80.81 69.89 setcolor";
  EXPECT_EQ(ink("RGB", red), (Ink{255, 0, 0}));
  EXPECT_EQ(ink("CMYK", red), (Ink{0, 255, 255, 0}));
  EXPECT_EQ(ink("Gray", red), Ink{178});
  EXPECT_EQ(
      ink("Gray", "plain setcolorrendering [/CIEBasedABC white] setcolorspace .2 1 1 setcolor"),
      Ink{204});
  // A table may lead to any space.
  EXPECT_EQ(ink("CMYK",
                "plain << /RenderTable [1 1 1 [<336699>] [/DeviceN [/Black /Cyan /Yellow] "
                "/DeviceGray {pop pop}] {} {2 mul} {}] >> with setcolorrendering " +
                    std::string(red)),
            (Ink{204, 0, 153, 51}));
}

TEST_F(Cie, whitePointsAreAdapted) {
  // "scale3" multiplies a component by the white of the page and divides it by the white of the
  // space, reading entry 3 of each white point array. "show3" takes an array of three such
  // procedures and builds a rendering with a white point of 1 1 1 around them.
  run("/bluish [/CIEBasedABC << /WhitePoint [.5 .5 .5] /RelativeWhitePoint [.25 .25 .25] >>] def "
      "/scale3 {4 index 3 get div 2 index 3 get mul 4 {exch pop} repeat} def "
      "/show3 {plain exch << /WhitePoint [1 1 1] /TransformPQR 5 -1 roll >> with setcolorrendering "
      "bluish setcolorspace .1 .1 .1 setcolor} def");
  // Built in, compiled, and interpreted.
  const std::string transforms =
      "[/scale3 load {exch pop exch 4 get mul exch pop exch 4 get div} {scale3}] show3";
  // Relative neutrals are on here, so the white of the space is taken from /RelativeWhitePoint:
  // 0.1 / 0.25 = 0.4, or 102. All three components must agree although their procedures are
  // written differently.
  EXPECT_EQ(ink("RGB", transforms), (Ink{102, 102, 102}));
  // Without relative neutrals /WhitePoint counts instead: 0.1 / 0.5 = 0.2, or 51.
  EXPECT_EQ(ink("RGB", "false false setrelativeneutrals " + transforms), (Ink{51, 51, 51}));
  // The setting made inside the ink() call above did not outlast it.
  EXPECT_EQ(run("currentrelativeneutrals"), "true false");
}

TEST_F(Cie, transferComesBeforeSpacesThatAreLikeDeviceSpaces) {
  const std::string program =
      "plain setcolorrendering {2 div} settransfer [/CIEBasedA white << /DecodeA {dup mul} >> "
      "with] "
      "setcolorspace 0.8 setcolor";
  // Here the transfer function halves the component before the space sees it: 0.8 becomes 0.4,
  // squared 0.16, which is 41.
  EXPECT_EQ(ink("RGB", program)[0], 41);
  // With the parameter on, the transfer function comes after the space: 0.8 squared is 0.64,
  // halved 0.32, which is 82.
  EXPECT_EQ(ink("RGB", "<< /AdobeCIETransfers true >> setuserparams " + program)[0], 82);
}

TEST_F(Cie, wrongDictionariesChangeNothing) {
  // The colour and the rendering are noted before the cases, so the last check can tell that none
  // of the refused dictionaries left a trace. The file is empty on purpose: a case that names it
  // has no table data to read.
  run("/file0 (none) (w) file closefile (none) (r) file def 1 0 0 setrgbcolor "
      "/before currentcolorrendering def");
  const std::pair<const char*, const char*> spaces[] = {
      {"/Lab << >>", "undefined"},
      {"/Lab << /WhitePoint [0 1 1] >>", "rangecheck"},
      {"/Lab white << /Range [10 -10 0 1] >> with", "rangecheck"},
      {"/CalGray white << /Gamma [2.2] >> with", "typecheck"},
      {"/CalRGB white << /Gamma 2.2 >> with", "typecheck"},
      {"/CIEBasedA 1", "typecheck"},
      {"/CIEBasedA white << /XUID [1 /a] >> with", "typecheck"},
      {"/CIEBasedABC white << /DecodeABC [{} {}] >> with", "rangecheck"},
      {"/CIEBasedABC white << /DecodeABC [{} {} []] >> with", "typecheck"},
      {"/CIEBasedDEF white << /Table [1 1 2 [<000000>]] >> with", "rangecheck"},
      {"/CIEBasedDEF white << /Table [1 -1 -1 [<000000>]] >> with", "rangecheck"},
      {"/CIEBasedDEFG white << /Table [1 1 1 1 [<000000>]] >> with", "typecheck"},
      {"/CIETableABC << >> /DeviceRGB", "undefined"},
      {"/CIETableABC << /Table file0 /TableSize [2 2 1] >> /DeviceRGB", "rangecheck"},
      {"/CIETableABC << /Table file0 /TableSize [9999 9999 9999] >> /DeviceRGB", "limitcheck"},
      {"/CIETableABC << /TransferInput [[] [] []] /RangeABCD [] >> /DeviceRGB", "typecheck"},
      {"/CIETableABC << /TransferInput [[] [] []] >> /DeviceCMYK", "rangecheck"},
      {"/Separation /Gray [/Lab << >>] {}", "undefined"},
  };
  for (auto [space, error] : spaces) {
    EXPECT_EQ(error_of("[" + std::string(space) + "] setcolorspace"), error) << space;
  }
  // Each entry is merged into a fresh "plain" dictionary, so it alone accounts for the error. The
  // matrix of nine ones, for example, has no inverse.
  const std::pair<const char*, const char*> renderings[] = {
      {"/ColorRenderingType 2", "rangecheck"},
      {"/RangeABC [0 2 0 1 0 1]", "rangecheck"},
      {"/MatrixPQR [1 1 1 1 1 1 1 1 1]", "limitcheck"},
      {"/RenderTable [1 1 1 [<0000>] 2 {} {}]", "typecheck"},
      {"/RenderTable [1 1 1 [<0000>] 2 {} {} {}]", "rangecheck"},
      {"/RenderTable [1 0 1 [<>] 3 {} {} {}]", "rangecheck"},
      {"/RenderTable [1 1 1 [<000000>] lab {} {} {}]", "rangecheck"},
  };
  for (auto [entries, error] : renderings) {
    EXPECT_EQ(error_of("plain <<" + std::string(entries) + ">> with setcolorrendering"), error)
        << entries;
  }
  EXPECT_EQ(run("currentcolor currentcolorrendering before eq"), "1.0 0.0 0.0 true");
}

// A decoding procedure can fail with an error of its own, leave too few or wrong results, or call
// operators that it must not use. The last case is let through, although it leaves a 7 beneath its
// result and calls grestore on the way.
TEST_F(Cie, proceduresThatMisbehaveGiveTheirErrors) {
  const std::pair<const char*, const char*> cases[] = {
      {"{0 div}", "undefinedresult"},
      {"{-1 mul sqrt}", "rangecheck"},
      {"{pop}", "stackunderflow"},
      {"{pop /a}", "typecheck"},
      {"{0 setgray}", "undefined"},
      {"{pop currentgray}", "limitcheck"},
      {"{pop outer restore 1}", "invalidrestore"},
      {"{grestore grestoreall 7 exch}", ""},
  };
  for (auto [procedure, error] : cases) {
    // The space and the colour are set outside error_of(), because the errors looked for are those
    // of the fill, where the procedure has to give its value.
    run("/space [/CIEBasedA white << /RangeA [0 2] /DecodeA " + std::string(procedure) +
        " >> with] def /outer save def space setcolorspace 1 setcolor");
    EXPECT_EQ(error_of("0 0 1 1 rectfill"), error) << procedure;
    // Whatever the procedure did, the save made outside it must still be good and nothing may be
    // left on the stack. This also undoes the case before the next one starts.
    EXPECT_EQ(run("outer restore"), "") << procedure;
  }
}

TEST_F(Cie, spacesAreToldByWhatTheyHoldNow) {
  // The /XUID stays the same through all the changes below, so it cannot be what tells one state
  // of the space from another. The table is a string with a name of its own, which lets a program
  // change it in place.
  run("plain setcolorrendering /bytes <336699> def "
      "/space [/CIEBasedDEF white << /XUID [1 2] /Table [1 1 1 [bytes]] >> with] def "
      "/patch { space setcolorspace 0 0 0 setcolor } def");
  EXPECT_EQ(ink("RGB", "patch"), (Ink{51, 102, 153}));
  // The same space is painted before and after its first byte turns from 33 to ff, and the second
  // patch must show the new byte.
  EXPECT_EQ(ink("RGB", "patch bytes 0 255 put patch"), (Ink{255, 102, 153}));
  // The space is spoiled after it was set without error. The length 99 no longer fits the three
  // bytes of the table, and the fill has to report it.
  EXPECT_EQ(error_of("patch space 1 get /Table get 2 99 put save restore 0 0 1 1 rectfill"),
            "rangecheck");
  EXPECT_EQ(error_of("space 0 /CalGray put save restore 0 0 1 1 rectfill"), "rangecheck");
}

TEST_F(Cie, tablesAreReadOnceFromTheirFiles) {
  write_reversing_table("table");
  run("/source (table) (r) file def "
      "/space [/CIETableABCD << /TableSize [2 2 2 2] /Table source >> /DeviceCMYK] def");
  const char* patch = "space setcolorspace 0.2 0.4 0.6 1 setcolor";
  // The table turns 0.2 0.4 0.6 1 into 1 0.6 0.4 0.2, which is 255 153 102 51.
  EXPECT_EQ(ink("CMYK", patch), (Ink{255, 153, 102, 51}));
  run("source closefile");
  // With its file closed the table cannot be read again, so 1000 rounds of save and restore must
  // all get by with what was read before.
  EXPECT_EQ(run("1000 { save " + std::string(patch) + " 0 0 1 1 rectfill restore } repeat"), "");
  EXPECT_EQ(ink("CMYK", patch), (Ink{255, 153, 102, 51}));

  // Writes the file at once and returns the program that opens it, so each program has to run
  // before the next call replaces "other". The first input runs from the first four samples to the
  // last four. At 0.2 with ends 0 and 1 the table gives 0.2, which /TransferOutput doubles to 0.4,
  // or 102.
  auto with_table = [&](const std::string& bytes) {
    folder_.write("other", bytes);
    return "[/CIETableABC << /TableSize [2 2 2] /Table (other) (r) file /TransferOutput [[0 2]] >> "
           "/DeviceGray] setcolorspace 0.2 0 0 setcolor";
  };
  // Reals, of which the last four are far too large; 16 bits with the low byte first.
  EXPECT_EQ(ink("RGB", with_table("\x95\x30.." + std::string(16, 0) + std::string(16, 'A')))[0],
            102);
  // The upper samples are about one half here, so 0.2 * 0.5 * 2 = 0.2, or 51.
  EXPECT_EQ(ink("RGB", with_table("\x95\xaf.." + std::string(8, 0) + " @ @ @ @"))[0], 51);
  // A file without the binary header is a typecheck, one that ends before its eight samples a
  // rangecheck. Both come up by the time of the fill.
  EXPECT_EQ(error_of(with_table("no table") + std::string(" 0 0 1 1 rectfill")), "typecheck");
  EXPECT_EQ(error_of(with_table("\x95\x30..short") + std::string(" 0 0 1 1 rectfill")),
            "rangecheck");
}

TEST_F(Cie, embeddedProfilesAreConvertedOnceForEachStream) {
  // The "profile" is the text of a space, or of whatever is to go wrong.
  run("plain setcolorrendering /calls 1 string def "
      "/TsnImportICC << /InstallJobProfile { calls 0 calls 0 get 1 add put 3 1 roll pop pop "
      "99 string readstring pop cvx exec dup type /arraytype eq "
      "{ << /DeviceRGB 3 -1 roll >> setinterceptcolorspace 3 } if } >> /ProcSet defineresource pop "
      "/icc { [/ICCBased 4 2 roll /ReusableStreamDecode filter] } def "
      "/own (lab) << /N 3 /Range [0 100 -9 9 -9 9] >> icc def");
  // The profile is the text "lab", so the components are taken as Lab: 50 0 0 gives the same inks
  // as in the plain Lab case. The space is set twice with a gray in between, and the count below
  // covers both.
  EXPECT_EQ(ink("RGB", "own setcolorspace 0 setgray own setcolorspace 50 0 0 setcolor"),
            (Ink{45, 47, 39}));
  EXPECT_EQ(ink("RGB", "[/Indexed own 0 <ff8080>] setcolorspace"), (Ink{246, 255, 209}));
  // "own" was set three times and converted twice. The interception that the conversion set up for
  // DeviceRGB is gone again.
  EXPECT_EQ(run("calls 0 get currentinterceptcolorspace /DeviceRGB get"), "2 null");
  // The second stream gets the record of the first.
  EXPECT_EQ(ink("RGB",
                "(lab) << /N 3 >> icc dup setcolorspace 1 get closefile "
                "(0) << /N 3 >> icc setcolorspace 0.2 0.4 0.6 setcolor"),
            (Ink{51, 102, 153}));
  // A conversion that answers 0 hands over to /Alternate. The initial tint of a Separation space
  // is 1, which DeviceGray shows as white; an initial 0 would have been black.
  EXPECT_EQ(
      ink("RGB", "(0) << /N 1 /Alternate [/Separation /Red /DeviceGray {}] >> icc setcolorspace"),
      (Ink{255, 255, 255}));
  EXPECT_EQ(ink("RGB", "(0) << /N 3 /Alternate lab >> icc setcolorspace 50 0 0 setcolor"),
            (Ink{45, 47, 39}));
  EXPECT_EQ(error_of("(0) << /N 2 >> icc setcolorspace"), "rangecheck");
  EXPECT_EQ(error_of("(/text) << /N 3 >> icc setcolorspace"), "undefined");
  // The division error inside the conversion does not come through under its own name; the
  // operator reports undefined.
  EXPECT_EQ(error_of("(1 0 div) << /N 3 >> icc setcolorspace"), "undefined");
  EXPECT_EQ(run("reported currentcolorspace"), "true [/DeviceGray]");
}

TEST_F(Cie, whatIsKeptIsGivenUpForMemory) {
  EXPECT_EQ(run("[/CalGray white] setcolorspace 20 { 0 0 1 1 rectfill } repeat"), "");
  converted_colors::purge(false);
  // A mild purge finds nothing more to give up after the one before it, whereas purge(true) still
  // does.
  EXPECT_FALSE(converted_colors::purge(false));
  EXPECT_TRUE(converted_colors::purge(true));  // the one that has paid
  // Going over to gray means that CalGray is no longer the current space when its parsed record is
  // to be purged. The last check then needs that record to be made again.
  run("0 setgray 0 0 1 1 rectfill save restore");
  EXPECT_TRUE(parsed_records_purge());
  EXPECT_EQ(ink("RGB", "[/CalGray white] setcolorspace 1 setcolor"), (Ink{255, 255, 255}));
}

TEST_F(Cie, renderingsAreFoundByName) {
  // The same intent is looked up before and after a resource with the full name exists, first as a
  // name and then as a string. Without a match the default name comes back with false.
  EXPECT_EQ(run("/Perceptual findcolorrendering /Perceptual.none.none plain /ColorRendering "
                "defineresource pop (Perceptual) findcolorrendering"),
            "/DefaultColorRendering false /Perceptual.none.none true");
}

}  // namespace
}  // namespace rip
