// Calibration, pages of any inks, and the operators for a prologue's overprinting.
#include "core/boot_settings.h"
#include "tests/colour/managed.h"

namespace rip {
namespace {

// Paints on devices with extra or unusual inks and checks the tint that lands on each plate. The
// constructor defines PostScript helpers for the life of a test, and plates() uses them to set up
// a device, run a program and read one value from each separated page. Results follow the order of
// the plates, process inks first and then the names added by the device. Composite pages go
// through ink() instead.
class Inks : public ManagedTest {
 protected:
  // split leaves the dark tint below the light one: 0.8 gives 0.6 and 0.4, while 0.2 gives 0 and
  // 0.4. six takes C M Y K and returns the six tints in plate order. sixinks rolls its operand
  // into CalibrationColorModel, so null or a model must be pushed before it. The three conversions
  // start from gray, RGB and CMYK; the RGB one makes no black.
  Inks() {
    // Light ink up to a half, and from there on dark ink in its place.
    run("/split { dup 0.5 le { 0 exch 2 mul } { 2 mul 1 sub 1 1 index sub } ifelse } def "
        "/six { /k exch def /y exch def split /lm exch def /m exch def split /lc exch def "
        "m y k lc lm } def "
        "/sixinks { << /ProcessColorModel /DeviceN /CalibrationColorModel 5 -1 roll "
        "/SeparationColorNames [/Cyan /Magenta /Yellow /Black /LightCyan (LightMagenta)] "
        "/CustomConversions [{1 exch sub 0 0 0 4 -1 roll six} "
        "{3 {1 exch sub 3 1 roll} repeat 0 six} {six}] >> setpagedevice } def");
  }

  // The tint that each plate has.
  Ink plates(const std::string& device, const std::string& program) {
    // Pages of an earlier call would otherwise be counted as plates of this one.
    kept_pages.clear();
    // Separations are asked for before the device string runs, so that string can override them,
    // as the test with composite pixels does.
    EXPECT_EQ(
        run("save << /PageSize [8 8] /InterleavingStyle 1 /Separations true >> setpagedevice " +
            device + " " + program + " 0 0 8 8 rectfill showpage restore"),
        "")
        << program;
    Ink tints;
    // Each page holds a single ink, so its first component is the tint, and the number of pages is
    // the number of plates.
    for (const KeptPage& page : kept_pages) tints.push_back(page.pixel(4, 4)[0]);
    return tints;
  }
};

// A bare array gives points in light: with lighter, 0.5 becomes 0.8, which leaves 0.2 of ink or
// 51. With darker it becomes 0.4, or 153. In the list of four the third entry chains two curves,
// 0.5 to 0.4 to 0.2, and Gold follows the fourth.
TEST_F(Inks, calibrationInItsFourForms) {
  // The roll in ink carries the key and its curve behind the type entry, so a call reads as key,
  // curve, ink and leaves a dictionary.
  run("/lighter [0 0 .5 .8 1 1] def /darker [0 0 .5 .4 1 1] def "
      "/ink { << /CalibrationType 1 5 -2 roll >> } def");
  const char* device =
      "<< /ProcessColorModel /DeviceCMYK /SeparationColorNames [/Gold] >> setpagedevice";
  // A ToneCurve is read backwards, so 0.8 to 0.5 lightens like 0.5 to 0.8. Equal intended and
  // actual curves cancel out. NegativePrint applies the curve on the ink side, giving 102 where
  // darker gave 153. In type 5, /Red reaches cyan and /Gray reaches black. Without a Default the
  // black curve also serves inks that have no entry, and an entry with only a ToneCurve still
  // takes its device curve from there.
  const std::pair<const char*, Ink> cases[] = {
      {"[]", {127, 127, 127, 127, 127}},
      {"lighter", {51, 51, 51, 51, 51}},
      {"[lighter [] [darker [0 0 1 .5]] darker]", {51, 127, 204, 153, 153}},
      {"/DeviceCurve lighter ink", {51, 51, 51, 51, 51}},
      {"/ToneCurve [0 0 .8 .5 1 1] ink", {51, 51, 51, 51, 51}},
      {"/IntendedPressCurve lighter ink dup /ActualPressCurve lighter put",
       {127, 127, 127, 127, 127}},
      {"/DeviceCurve darker ink dup /NegativePrint true put", {102, 102, 102, 102, 102}},
      {"<< /CalibrationType 5 /Red /DeviceCurve lighter ink /Gold /DeviceCurve [] ink "
       "/Black /DeviceCurve darker ink >>",
       {51, 153, 153, 153, 127}},
      {"<< /CalibrationType 5 /Default /DeviceCurve lighter ink /Black /DeviceCurve darker ink "
       "/Yellow /ToneCurve [0 0 1 1] ink >>",
       {51, 51, 51, 153, 51}},
      {"<< /CalibrationType 5 /Gray /DeviceCurve darker ink /Cyan /ToneCurve [] ink >>",
       {153, 153, 153, 153, 153}},
  };
  for (const auto& [calibration, tints] : cases) {
    // All five inks are set to 0.5 at once, so differences between the plates come from the
    // calibration alone.
    Ink found =
        plates(device, std::string(calibration) +
                           " setcalibration [/DeviceN [/Cyan /Magenta /Yellow /Black /Gold] "
                           "/DeviceGray {}] setcolorspace 5 {0.5} repeat setcolor");
    // A missing plate ends the test here, before the loop indexes it.
    ASSERT_EQ(found.size(), tints.size());
    for (size_t i = 0; i < tints.size(); ++i) EXPECT_NEAR(found[i], tints[i], 1) << calibration;
  }
  // A spot ink that is called like the complement of another has no part in that one's curve.
  EXPECT_EQ(
      plates("<< /ProcessColorModel /DeviceCMYK /SeparationColorNames [/Gray] >> setpagedevice",
             "<< /CalibrationType 5 /Default /DeviceCurve lighter ink /Black /DeviceCurve "
             "darker ink >> setcalibration [/Separation /Gray /DeviceGray {}] setcolorspace "
             ".5 setcolor"),
      (Ink{0, 0, 0, 0, 51}));
  // Nor has one that is called like a light in the transfer function of that one's complement.
  EXPECT_EQ(
      plates(
          "<< /ProcessColorModel /DeviceCMYK /SeparationColorNames [/Red /Teal] >> setpagedevice",
          "{dup mul} {} {} {0.8 mul} setcolortransfer [/DeviceN [/Red /Teal] /DeviceGray {pop}] "
          "setcolorspace 0 0 setcolor"),
      (Ink{0, 0, 0, 0, 51, 51}));
  // This curve raises zero light to 0.2, so even full ink is thinned to 0.8.
  const std::string solid = "/DeviceCurve [0 .2 1 1] ink ";
  EXPECT_EQ(ink("Gray", solid + "setcalibration"), Ink{204});
  // ForceSolids exempts full ink from the curve, which brings the 204 back to 255.
  EXPECT_EQ(ink("Gray", solid + "dup /ForceSolids true put setcalibration"), Ink{255});
  // On an RGB page the first curve acts on red: 0.5 becomes 0.8, or 204, while empty curves leave
  // 128.
  EXPECT_EQ(ink("RGB", "[lighter [] [] []] setcalibration 0.5 setgray"), (Ink{204, 128, 128}));

  const std::pair<const char*, const char*> wrong[] = {
      {"[0 0 1 0]", "rangecheck"},
      {"[0 0 .5 1 1 .5]", "rangecheck"},
      {"[[] [] []]", "rangecheck"},
      {"[[] [] [] 1]", "typecheck"},
      {"/DeviceCurve 1 ink", "typecheck"},
      {"<< /CalibrationType 2 >>", "rangecheck"},
      {"<< /CalibrationType 5 /Cyan << /CalibrationType 5 >> >>", "rangecheck"}};
  // The old value is read before the new one is set, so null shows that nothing was set so far. It
  // also puts darker in place for the check at the end.
  EXPECT_EQ(run("currentcalibration darker setcalibration"), "null");
  for (auto [calibration, error] : wrong) {
    EXPECT_EQ(error_of(std::string(calibration) + " setcalibration"), error) << calibration;
  }
  // None of the refused settings may have replaced the one in force.
  EXPECT_EQ(run("currentcalibration darker eq"), "true");
}

// Cyan of 0.2 is light ink only, at 102, and magenta of 0.8 splits into 153 dark and 102 light.
// RGB goes by plain complement, so 0.8 0 1 is 0.2 cyan and full magenta. The transfer function
// acts before the split: it leaves 0.2 of cyan on white, which prints as 0.4 of light cyan.
TEST_F(Inks, sixInksShareEveryDeviceColour) {
  const std::pair<const char*, Ink> cases[] = {
      {"0.2 0.8 0.4 0 setcmykcolor", {0, 153, 102, 0, 102, 102}},
      {"0.8 0 1 setrgbcolor", {0, 255, 0, 0, 102, 0}},
      {"0.4 setgray", {0, 0, 0, 153, 0, 0}},
      {"[/Separation /Gold /DeviceCMYK {0 0 0}] setcolorspace 0.2 setcolor", {0, 0, 0, 0, 102, 0}},
      {"{0.8 mul} {} {} {} setcolortransfer 0 0 0 0 setcmykcolor", {0, 0, 0, 0, 102, 0}},
  };
  // The calibration model may change where curves apply, but not these uncalibrated tints.
  for (const char* device : {"null sixinks", "/DeviceCMYK sixinks"}) {
    for (const auto& [program, tints] : cases) {
      EXPECT_EQ(plates(device, program), tints) << device << program;
    }
  }
  // A pixel may have any number of bytes.
  for (const std::string memory : {"8192", "3"}) {
    // The same composite page is made with ample band memory and with very little, and six
    // components must still fit in every pixel.
    boot_settings.band_memory = size_t(std::stoi(memory)) * 1024;
    plates("null sixinks << /InterleavingStyle 2 /Separations false >> setpagedevice",
           "0.2 0.8 0.4 0 setcmykcolor");
    // The result of plates() is of no use here, since it takes one component per page. The kept
    // page is read for all six.
    EXPECT_EQ(kept_pages.at(0).pixel(4, 4, 6), (Ink{0, 153, 102, 0, 102, 102})) << memory;
  }
  // These settings are global, so the defaults go back before anything else paints.
  boot_settings = {};
  // Inks are painted and calibrated by themselves, or as the components that they belong to.
  const std::string cyan =
      "[[0 0 .6 .8 1 1] [] [] []] setcalibration [/Separation /Cyan /DeviceGray {}] setcolorspace "
      "0.4 setcolor";
  // The curve takes 0.6 of light to 0.8, which leaves 0.2 of ink. With no model, that is 51 on the
  // dark cyan plate itself.
  EXPECT_EQ(plates("null sixinks", cyan), (Ink{51, 0, 0, 0, 0, 0}));
  // With CMYK as the model, the same 0.2 is a cyan component and is split afterwards, giving 0.4
  // of light cyan.
  EXPECT_EQ(plates("/DeviceCMYK sixinks", cyan), (Ink{0, 0, 0, 0, 102, 0}));
}

// The ground has 153 dark and 102 light of both cyan and magenta. Overprinting 0.2 of cyan makes a
// dark tint of 0, which should clear the dark plate only if both cyan plates count as one ink.
TEST_F(Inks, overprintingKeepsThePairsTogether) {
  const std::string program =
      "0.8 0.8 0 0 setcmykcolor 0 0 8 8 rectfill true setoverprint 0.2 0 0 0 setcmykcolor";
  const Ink together = {0, 153, 0, 0, 102, 102};
  EXPECT_EQ(plates("/DeviceCMYK sixinks", program), together);
  // Without a model the plates are independent, so the zero for dark cyan leaves the 153 below it.
  EXPECT_EQ(plates("null sixinks", program), (Ink{153, 153, 0, 0, 102, 102}));
  const std::string paired = "null sixinks << /Cyan [/Cyan (LightCyan)] >> setcolorantmapping ";
  // The mapping names the pair outright and so gives the result of the CMYK model.
  EXPECT_EQ(plates(paired, program), together);
  // A null entry takes the mapping away again, and is accepted for a name that was never mapped.
  EXPECT_EQ(plates(paired + "<< /Cyan null /Lost null >> setcolorantmapping", program)[0], 153);
  EXPECT_EQ(error_of("<< /All [/Cyan] >> setcolorantmapping"), "typecheck");
  EXPECT_EQ(error_of("<< /Cyan [/None] >> setcolorantmapping"), "typecheck");
}

// Two drums without a black one: shadows and colours that overprint take nothing of the other inks
// away.
TEST_F(Inks, inksThatShareAPlateOverprintEachOther) {
  // The roll brings the tint behind three zeros, so it stands for black in the alternative space.
  const std::string black = "[/Separation /Black /DeviceCMYK {0 0 0 4 -1 roll}] setcolorspace ";
  const std::string shadow =
      "<< /ImageType 1 /Width 1 /Height 1 /ImageMatrix [1 0 0 1 0 0] "
      "/BitsPerComponent 8 /Decode [0 1] /DataSource <33> >> ";
  // The ground is solid magenta. Black printed with cyan and magenta adds 51 to the empty cyan but
  // keeps 255 where magenta is darker already. White in CMYK still clears the plate. Mapping
  // Reflex to black does not make black overprint itself differently, so 0.2 replaces the solid.
  // When magenta prints in black, the shadow leaves that 255 alone.
  const std::tuple<const char*, std::string, Ink> cases[] = {
      {"/Black [/Cyan /Magenta]", "1 0 0 0 setcmykcolor", {255, 255, 0, 0}},
      {"/Black [/Cyan /Magenta]",
       black + "gsave 8 8 scale " + shadow + "image grestore 0 0 1 1 rectclip",
       {51, 255, 0, 0}},
      {"/Black [/Magenta]",
       black + "gsave 8 8 scale " + shadow + "image grestore 0 0 1 1 rectclip",
       {0, 255, 0, 0}},
      {"/Black [/Magenta]", black + "0 setcolor", {0, 255, 0, 0}},
      {"/Black [/Magenta]", "0 0 0 0 setcmykcolor", {0, 0, 0, 0}},
      {"/Reflex [/Black]",
       "0 0 0 1 setcmykcolor 0 0 8 8 rectfill " + black + "0.2 setcolor",
       {0, 255, 0, 51}},
      {"/Magenta [/Black]",
       black + "gsave 8 8 scale " + shadow + "image grestore 0 0 1 1 rectclip",
       {0, 0, 0, 255}},
      {"/Gold [/Cyan /Magenta]", "0 0.2 0 0 setcmykcolor", {0, 51, 0, 0}},
      {"/Gold [/Magenta] /Silver [/Magenta]",
       "[/Separation /Gold /DeviceCMYK {0 0 0}] setcolorspace 0.2 setcolor",
       {0, 51, 0, 0}},
  };
  for (const auto& [mapping, program, tints] : cases) {
    // The mapping is set as part of the device, before the ground, so the ground goes through it
    // too.
    EXPECT_EQ(plates("<< /ProcessColorModel /DeviceCMYK >> setpagedevice << " +
                         std::string(mapping) + " >> setcolorantmapping",
                     "0 1 0 0 setcmykcolor 0 0 8 8 rectfill true setoverprint " + program),
              tints)
        << mapping << program;
  }
}

// What overprints replaces the tint of a house ink, by whichever name that was painted. Spot
// colours that are printed in process inks stay below it.
TEST_F(Inks, aSpotInkUnderAnotherNameIsOverprintedLikeItself) {
  // The tint and the name come before ink, and the roll moves the name into the array while the
  // tint waits for setcolor. The alternative would show as cyan, so the zeros on that plate prove
  // that the inks found plates of their own.
  run("/ink { [/Separation 3 -1 roll /DeviceCMYK {0 0 0}] setcolorspace setcolor } def "
      "/both { [/DeviceN [/Green /Metal] /DeviceCMYK {0 0}] setcolorspace 1 1 setcolor } def");
  // Plates run C M Y K, Gold, Green. Metal that maps to Gold alone is replaced by Gold at 0.2,
  // giving 51. If Metal also uses black, or yellow is the one that shares the Gold plate, the
  // solid stays. In the row with both, only Green is replaced.
  const std::tuple<const char*, const char*, const char*, Ink> cases[] = {
      {"/Metal [/Gold]", "1 /Metal ink", "/Gold", {0, 0, 0, 0, 51, 0}},
      {"/Metal [/Gold]", "both", "/Green", {0, 0, 0, 0, 255, 51}},
      {"/Metal [/Gold /Black]", "1 /Metal ink", "/Gold", {0, 0, 0, 255, 255, 0}},
      {"/Metal [/Black]", "1 /Metal ink", "/Black", {0, 0, 0, 255, 0, 0}},
      {"/Metal [/Gold] /Yellow [/Gold]", "1 /Metal ink", "/Yellow", {0, 0, 0, 0, 255, 0}},
  };
  for (const auto& [mapping, ground, ink, tints] : cases) {
    EXPECT_EQ(
        plates("<< /ProcessColorModel /DeviceCMYK /SeparationColorNames [/Gold /Green] >> "
               "setpagedevice << " +
                   std::string(mapping) + " >> setcolorantmapping",
               std::string(ground) + " 0 0 8 8 rectfill true setoverprint 0.2 " + ink + " ink"),
        tints)
        << mapping << ground << ink;
  }
}

// OverprintBlack applies to full black only. At 0 setgray the gold keeps its 153, but at 0.2 the
// gray knocks it out.
TEST_F(Inks, blackTextStaysOnTopOfSpotColours) {
  const std::string program =
      "[/Separation /Gold /DeviceGray {1 exch sub}] setcolorspace 0.6 setcolor 0 0 8 8 rectfill "
      "<< /OverprintBlack true >> setuserparams ";
  const char* gray =
      "<< /ProcessColorModel /DeviceGray /SeparationColorNames [/Gray /Gold] "
      "/SeparationOrder [/Gray /Gold] >> setpagedevice";
  const char* cmyk =
      "<< /ProcessColorModel /DeviceCMYK /SeparationColorNames [/Gold] >> setpagedevice";
  // Black given as gray and as RGB must both be recognised.
  EXPECT_EQ(plates(gray, program + "0 setgray"), (Ink{255, 153}));
  EXPECT_EQ(plates(gray, program + "0 0 0 setrgbcolor"), (Ink{255, 153}));
  EXPECT_EQ(plates(gray, program + "0.2 setgray"), (Ink{204, 0}));
  EXPECT_EQ(plates(cmyk, program + "0 setgray"), (Ink{0, 0, 0, 255, 153}));
  // Black is sent to the plate called Gray, the last one, so full black must keep the gold there
  // as well, and the real black plate stays empty.
  const std::string house_ink =
      "<< /ProcessColorModel /DeviceCMYK /SeparationColorNames [/Gold /Gray] >> setpagedevice "
      "<< /Black [/Gray] >> setcolorantmapping";
  EXPECT_EQ(plates(house_ink, program + "0 setgray"), (Ink{0, 0, 0, 0, 153, 255}));
  EXPECT_EQ(plates(house_ink, program + "0.2 setgray"), (Ink{0, 0, 0, 0, 0, 204}));
}

// The conversions must be three procedures, from gray, RGB and CMYK, and here the device has two
// inks, /A and /B.
TEST_F(Inks, devicesThatMakeNoSenseAreRefused) {
  const std::pair<const char*, const char*> cases[] = {
      {"/CustomConversions [{dup} {pop} {pop pop 1 index add}] /CalibrationColorModel /DeviceCMYK",
       "configurationerror"},
      {"/CustomConversions [{dup} {pop}]", "rangecheck"},
      {"/CustomConversions [{dup} {pop} 1]", "typecheck"},
      {"/CustomConversions [{dup} {pop} {pop pop}] /CalibrationColorModel /Pattern", "rangecheck"},
      {"/ProcessColorModel /Lab", "rangecheck"},
  };
  run("save pop");
  for (auto [entries, error] : cases) {
    // The row's entries are put one by one into the base dictionary, so a row can add a key or
    // replace ProcessColorModel. The loop keeps a spare reference for the next put and drops it at
    // the end.
    EXPECT_EQ(error_of("<< /ProcessColorModel /DeviceN /SeparationColorNames [/A /B] >> dup << " +
                       std::string(entries) + " >> { put dup } forall pop setpagedevice"),
              error)
        << entries;
  }
  EXPECT_EQ(error_of("<< /InterleavingStyle 2 /ValuesPerComponent 2 >> setpagedevice null sixinks"),
            "configurationerror");
  // Two values per component would spoil the tint below, so the full range goes back first.
  run("<< /ValuesPerComponent 256 >> setpagedevice");
  // After all the refusals, an ordinary device can still be set and painted on.
  EXPECT_EQ(ink("Gray", "0.2 setgray"), Ink{204});
}

TEST_F(Inks, aProloguesOverprintingIsEmulated) {
  // Without a FreeHandDict the ink and process settings leave the overprint flag alone, and only
  // @setoverprint changes it.
  EXPECT_EQ(run("true @setinkoverprint [1 1 1 1] @overprintprocess currentoverprint "
                "true @setoverprint currentoverprint false setoverprint"),
            "false true");
  // From here on the dictionary is present, and the same operators take part in deciding the flag.
  run("/FreeHandDict 1 dict def /spots [[0 0 0 0 0 false] [0 0 0 0 0 true] 1 index dup] def");
  EXPECT_EQ(run("true @setinkoverprint false @setoverprint currentoverprint inkoverprint"),
            "true true");
  // One process ink that is marked is not enough to switch overprinting on, but two are, even when
  // one is only 0.5.
  EXPECT_EQ(run("[1 0 0 0] @overprintprocess currentoverprint inkoverprint "
                "[1 0.5 0 0] @overprintprocess currentoverprint inkoverprint"),
            "false false true true");
  EXPECT_EQ(error_of("[0 0 0 0 1] @overprintprocess"), "rangecheck");
  // A -1 keeps the plate below, so magenta and black stay at 255. The zero clears cyan because
  // overprint mode is off, and yellow becomes 51.
  EXPECT_EQ(ink("CMYK",
                "1 1 1 1 setcmykcolor 0 0 8 8 rectfill true setoverprint "
                "false setoverprintmode 0 -1 0.2 -1 @setcmykoverprint"),
            (Ink{0, 255, 51, 255}));
}

}  // namespace
}  // namespace rip
