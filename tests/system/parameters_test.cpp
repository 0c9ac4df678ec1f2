// User, system and PDF parameters: what is stored, what is refused, what comes back.
#include "core/interp/dict.h"
#include "core/interp/names.h"
#include "core/interp/parameters/system_params.h"
#include "tests/interp/fixture.h"

namespace rip {
namespace {

// Each row pairs a program with the text it must leave: the operand stack written bottom first, or
// for an error its name and operator, then a bar and the operands still there. With no operands
// left the bar is missing too.
struct Case {
  const char* program;
  // Compared as text, so the type of a number counts: /ResolutionFactor set to 2 has to read back
  // as 2.0.
  const char* left;
};

class ParametersTest : public InterpreterTest {
 protected:
  ParametersTest() {
    run_and_keep("<< /waittimeout 300 /jobname () >>");
    // The dictionary is read from the operand stack, so it may be popped only after this line.
    EXPECT_TRUE(dict_insert_name(systemdict, sys::statusdict, operand(0)));
    pop_operands(1);
    // Set back on both sides of a test, since a password left by SystemPassword would make the
    // next test's changes fail.
    system_params = {};
  }
  ~ParametersTest() override { system_params = {}; }

  template <size_t N>
  void check(const Case (&cases)[N]) {
    // Rows run in order and share their state, so one may build on what an earlier one has set. A
    // mismatch doesn't stop the table, and the printed program tells which row it was.
    for (const Case& test : cases) EXPECT_EQ(run(test.program), test.left) << test.program;
  }
};

TEST_F(ParametersTest, Operands) {
  // The 5 for /GouraudLinearity is dropped when /NeverRender gets an integer in place of a
  // boolean, and 1 reads back; next to /BlendLinearity -1, which has the right type but a refused
  // value, the 5 stays. Unknown keys are passed over when set, yet undefined when read. The clear
  // after stopped removes the operands that the failed operator has left.
  check({
      {"setuserparams", "stackunderflow: --setuserparams--"},
      {"1 setuserparams", "typecheck: --setuserparams-- | 1"},
      {"<< /a 1 >> noaccess setuserparams", "invalidaccess: --setuserparams-- | -dict-"},
      {"<< /NoSuchKey 1 >> setuserparams <<>> setsystemparams << >> setpdfparams", ""},
      {"<< /MaxOpStack 1.5 >> setuserparams", "typecheck: --setuserparams-- | -dict-"},
      {"{<< /MaxOpStack 1.5 >> setuserparams} stopped clear "
       "$error /ErrorParams get /errorinfo get",
       "[/MaxOpStack null]"},
      // Nothing is applied when a key has the wrong type; what fails later leaves the keys before.
      {"{<< /GouraudLinearity 5 /NeverRender 1 >> setuserparams} stopped clear "
       "/GouraudLinearity currentuserparam",
       "1"},
      {"{<< /GouraudLinearity 5 /BlendLinearity -1 >> setuserparams} stopped clear "
       "/GouraudLinearity currentuserparam",
       "5"},
      {"/NoSuchKey currentuserparam", "undefined: --currentuserparam-- | /NoSuchKey"},
      {"/add currentsystemparam", "undefined: --currentsystemparam-- | /add"},
      {"1 currentuserparam", "undefined: --currentuserparam-- | 1"},
      {"(MaxOpStack) currentuserparam", "65536"},
  });
}

TEST_F(ParametersTest, UserParameters) {
  // What reads back may differ from what was set: 1000 for /MaxOpStack becomes 1024. A
  // /MinSmoothness of 0.5 above the /MaxSmoothness of 0.2 changes neither. /JobTimeout is only
  // held between 98 and 100, because the time may already be running down when it is read.
  check({
      {"<< /MaxOpStack 1000 >> setuserparams /MaxOpStack currentuserparam", "1024"},
      {"<< /MaxOpStack 0 >> setuserparams", "rangecheck: --setuserparams-- | -dict-"},
      {"<< /ResolutionFactor 2 >> setuserparams /ResolutionFactor currentuserparam", "2.0"},
      {"<< /ResolutionFactor null >> setuserparams /ResolutionFactor currentuserparam", "null"},
      {"<< /ResolutionFactor 0.0 >> setuserparams", "rangecheck: --setuserparams-- | -dict-"},
      {"<< /HalftoneMode 3 >> setuserparams", "rangecheck: --setuserparams-- | -dict-"},
      {"<< /ShadingAntiAliasDefault /Maybe >> setuserparams "
       "<< /ShadingAntiAliasDefault /ForceTrue >> setuserparams "
       "/ShadingAntiAliasDefault currentuserparam",
       "/ForceTrue"},
      {"<< /ForceFontCompress [1 2 3 4 5 6 7 8 9 0] >> setuserparams "
       "/ForceFontCompress currentuserparam",
       "[1 2 3 4 5 6 7 8 9 0]"},
      {"<< /ForceFontCompress [1 2] >> setuserparams", "rangecheck: --setuserparams-- | -dict-"},
      {"<< /RecombineTrapWidth 36.5 >> setuserparams", "rangecheck: --setuserparams-- | -dict-"},
      {"<< /TransferFunction [0 0 1 1] >> setuserparams /TransferFunction currentuserparam",
       "[0 0 1 1]"},
      {"<< /TransferFunction {pop 1} >> setuserparams /TransferFunction currentuserparam",
       "{pop 1}"},
      {"<< /TransferFunction [0 0 1] >> setuserparams", "rangecheck: --setuserparams-- | -dict-"},
      {"<< /MinSmoothness 0.1 /MaxSmoothness 0.2 >> setuserparams "
       "{<< /MinSmoothness 0.5 >> setuserparams} stopped clear "
       "/MinSmoothness currentuserparam /MaxSmoothness currentuserparam",
       "0.1 0.2"},
      {"<< /WaitTimeout 40 /JobTimeout 0 >> setuserparams /WaitTimeout currentuserparam "
       "statusdict /waittimeout get /JobTimeout currentuserparam",
       "40 40 0"},
      {"<< /JobTimeout 100 >> setuserparams /JobTimeout currentuserparam dup 98 gt exch 100 le",
       "true true"},
      {"currentuserparams /NeverRender get", "false"},
  });
}

TEST_F(ParametersTest, SaveAndRestore) {
  // In the first row exch brings the save object back to the top, where restore needs it, and
  // leaves the value read before below it. In the last, 3 1 roll puts the length under the two
  // save objects so that they can be popped.
  check({
      // They belong to the job.
      {"save << /NeverRender true >> setuserparams /NeverRender currentuserparam exch restore "
       "/NeverRender currentuserparam",
       "true false"},
      {"save << /Strict true >> setpdfparams restore currentpdfparams /Strict get", "false"},
      {"save save << /CurInputDevice (%x%) >> setsystemparams /CurInputDevice currentsystemparam "
       "length 3 1 roll pop pop",
       "0"},
  });
}

TEST_F(ParametersTest, JobName) {
  run("statusdict begin /ForDSC (Ann) def /TitleDSC (Plan) def end");
  // (Ann) equals /ForDSC and (Ann;x) continues it with a semicolon, so both get the title added;
  // (Annie) merely begins with the same letters and stays as it is. The last row shows that
  // /sendprinterstate runs during setuserparams, when the new name can already be read.
  check({
      {"<< /JobName (Ann;x) >> setuserparams /JobName currentuserparam", "(Ann; document: Plan)"},
      {"<< /JobName (Ann) >> setuserparams /JobName currentuserparam", "(Ann; document: Plan)"},
      {"<< /JobName (Annie) >> setuserparams /JobName currentuserparam", "(Annie)"},
      {"statusdict /sendprinterstate {/sent /JobName currentuserparam def} put "
       "<< /JobName (x) >> setuserparams sent",
       "(x)"},
  });
}

TEST_F(ParametersTest, SystemParameters) {
  // Many values are adjusted instead of refused: 1003 for /MaxScreenTable becomes 1000, and a
  // screen angle of 135 becomes 45, a quarter turn less. The pair [512 256] shrinks to 512, while
  // the rising pair [256 512] is kept. The row that defines /revision stands last, where its
  // definition can't reach another row.
  check({
      {"<< /LanguageLevel 4 >> setsystemparams",
       "configurationerror: --setsystemparams-- | -dict-"},
      {"<< /HintedFonts 95 >> setsystemparams /HintedFonts currentsystemparam", "100"},
      {"<< /HintedFonts true >> setsystemparams /HintedFonts currentsystemparam", "true"},
      {"<< /HintedFonts null >> setsystemparams /HintedFonts currentsystemparam", "300"},
      {"<< /JobTimeout 5 /WaitTimeout 0 >> setsystemparams /JobTimeout currentsystemparam "
       "/WaitTimeout currentsystemparam",
       "15 300"},
      {"<< /ScreenLevels [512 256] >> setsystemparams /ScreenLevels currentsystemparam", "512"},
      {"<< /ScreenLevels [256 512] >> setsystemparams /ScreenLevels currentsystemparam",
       "[256 512]"},
      {"<< /MinLineWidth [2 3] >> setsystemparams /MinLineWidth currentsystemparam", "[2 3]"},
      {"<< /MinLineWidth [0] >> setsystemparams", "rangecheck: --setsystemparams-- | -dict-"},
      {"<< /MinLineWidth [1 2 3] >> setsystemparams", "limitcheck: --setsystemparams-- | -dict-"},
      {"<< /DetectScreenAngles [15 15 0 45] >> setsystemparams /DetectScreenAngles "
       "currentsystemparam",
       "null"},
      {"<< /DetectScreenAngles [15 null 0 135] >> setsystemparams /DetectScreenAngles "
       "currentsystemparam",
       "[15.0 null 0.0 45.0]"},
      {"<< /PoorClippath [true true] >> setsystemparams /PoorClippath currentsystemparam 0 4 "
       "getinterval",
       "[true true true false]"},
      {"<< /CurInputDevice (%os) /CurOutputDevice (%a%b%) >> setsystemparams /CurInputDevice "
       "currentsystemparam /CurOutputDevice currentsystemparam",
       "(%os%) (%a%)"},
      {"<< /MaxScreenTable 1003 >> setsystemparams /MaxScreenTable currentsystemparam", "1000"},
      {"<< /TransferFunction [0 1 1 0] >> setsystemparams /TransferFunction currentsystemparam",
       "[0.0 1.0 1.0 0.0]"},
      {"/BuildDate currentsystemparam length /RealFormat currentsystemparam", "24 (IEEE)"},
      {"/PreAllocation currentsystemparam", "undefined: --currentsystemparam-- | /PreAllocation"},
      {"/revision 1 def currentsystemparams", "unregistered: --currentsystemparams--"},
  });
}

TEST_F(ParametersTest, SystemPassword) {
  // The order matters, because the first row sets the password that the others meet. It is given
  // as the integer 123 and matched by the string (123). Reading needs no password, and the 0 shows
  // that both refused attempts have changed nothing.
  check({
      {"<< /SystemParamsPassword 123 >> setsystemparams", ""},
      {"<< /MaxGsaves 7 >> setsystemparams", "invalidaccess: --setsystemparams-- | -dict-"},
      {"<< /MaxGsaves 7 /Password (12) >> setsystemparams",
       "invalidaccess: --setsystemparams-- | -dict-"},
      {"/MaxGsaves currentsystemparam", "0"},
      {"<< /MaxGsaves 7 /Password (123) >> setsystemparams /MaxGsaves currentsystemparam", "7"},
      {"<< /SystemParamsPassword () /Password 123 >> setsystemparams << >> setsystemparams", ""},
  });
}

TEST_F(ParametersTest, PdfParameters) {
  // The 1 for /TextFieldFontLeading is refused although it is two dictionaries down: a real is
  // wanted there, and an integer isn't converted as it is for /ResolutionFactor.
  check({
      {"<< /PageCropTo 5 >> setpdfparams", "rangecheck: --setpdfparams-- | -dict-"},
      {"<< /PageCropTo 4 /HonorPrintPermissionFlag false /OwnerPasswords [(a)] >> setpdfparams "
       "currentpdfparams dup /PageCropTo get exch dup /HonorPrintPermissionFlag known exch dup "
       "/OwnerPasswords get exch length",
       "4 false () 12"},
      {"<< /AnnotationParams << /AcroFormParams << /TextFieldFontLeading 1 >> >> >> setpdfparams",
       "typecheck: --setpdfparams-- | -dict-"},
      {"<< /AnnotationParams << /AlwaysPrint true /AcroFormParams << /TextFieldFontLeading 1.5 >> "
       ">> >> setpdfparams currentpdfparams /AnnotationParams get dup /AlwaysPrint get exch "
       "/AcroFormParams get /TextFieldFontLeading get",
       "true 1.5"},
  });
}

}  // namespace
}  // namespace rip
