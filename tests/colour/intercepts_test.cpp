// Intercepted device colours, renderings by kind of object, and named colours.
#include "core/colour/color_chain.h"
#include "core/colour/named_colors.h"
#include "core/colour/op_record.h"
#include "core/colour/rendering_intents.h"
#include "core/graphics/gstate.h"
#include "tests/colour/managed.h"

namespace rip {
namespace {

// PostScript programs set substitute spaces, rendering dictionaries and named colours, and the
// resulting inks are compared in bytes, 255 for full ink. ink() tests a page from a colour model
// and a program, while sample() sends one colour through the chain as an image, shading or fill
// would. Both draw on the spaces and books that the constructor defines. State carries over from
// one run() to the next, so the order of statements within a test counts.
class Intercepts : public ManagedTest {
 protected:
  // dull runs in a line between the two numbers of each pair: cyan c becomes 0.2 + 0.4c and
  // another ink x becomes 0.4x, so 0 1 0 0.5 gives 51 102 0 51. The tint procedure of spot just
  // puts three zeros behind the tint, so a name that no book has comes out as cyan.
  Intercepts() {
    // Stands in for CMYK: every ink at half its strength, and some cyan in all.
    run("/dull [/CIETableABCD << /TransferInput [[0.2 0.6] [0 0.4] [0 0.4] [0 0.4]] >> "
        "/DeviceCMYK] "
        "def /intercept { setinterceptcolorspace } def "
        "/Book << /ColorSpace /DeviceCMYK /Colors << /Gold [0 0.2 1 0] /Rust [0 0.4 0.4 0.4] "
        "(Gr\\303\\274n) [0.8 0 1 0] (Wei\\337) [0 0 0.2 0] >> >> "
        "/NamedColor defineresource pop "
        "/Looks << /ColorSpace lab /Colors << /Gold [1 1 1] /Night [0 0 0] >> >> "
        "/NamedColor defineresource pop "
        "/spot { [/Separation 3 -1 roll /DeviceCMYK {0 0 0}] setcolorspace } def");
  }

  // The inks of one sample of an image or a shading in the current colour space.
  Ink sample(int color_type, const std::vector<float>& values) {
    gstate_record& gstate = *current_gstate;
    run_and_keep("currentcolorspace");
    std::span<const int32_t> colorants;
    uint16_t levels[4];
    // Space, overprint record and conversion build on each other in this order. A step that fails
    // skips the rest, and the empty colorants then give no inks.
    EXPECT_TRUE(set_color_space(gstate, color_type, operand(0)) &&
                op_record_activate(gstate, color_type) &&
                color_chain_invoke_block(gstate, color_type, values.data(), levels, 1) &&
                color_chain_output_colorants(gstate, color_type, colorants));
    pop_operands(1);
    Ink inks;
    // A level counts light: 204 is 51 of ink.
    for (size_t i = 0; i < colorants.size(); ++i) inks.push_back(255 - levels[i]);
    return inks;
  }
};

// Later dictionaries add to the interception by dull: in the last case /Black true sends the full
// black of 0 setgray through it as well, giving 51 0 0 102.
TEST_F(Intercepts, deviceColoursGoThroughTheirSpaces) {
  // Gray and RGB enter ink spaces as complements: <cc9966> is 0.2 black, 0.4 yellow and 0.6 cyan.
  // The inverting transfer turns 0 1 0 0.5 into 1 0 1 0.5 before dull. Once erasepage has made the
  // page a negative, dull gets the colour as set, and its 51 102 0 51 is inverted to 204 153 255
  // 204.
  const std::pair<const char*, Ink> cases[] = {
      {"0 1 0 0.5 setcmykcolor", {51, 102, 0, 51}},
      {"0.5 setgray", {51, 0, 0, 51}},
      {"<< /DeviceGray [/DeviceGray] >> intercept 0.6 setgray", {0, 0, 0, 102}},
      {"<< /DeviceGray [/Separation /Yellow /DeviceGray {}] >> intercept 0.6 setgray",
       {0, 0, 102, 0}},
      {"1 0 0 setrgbcolor", {0, 255, 255, 0}},
      {"<< /DeviceRGB [/DeviceN [/Black /Yellow /Cyan] /DeviceRGB {}] >> intercept "
       "[/Indexed /DeviceRGB 0 <cc9966>] setcolorspace",
       {153, 0, 102, 51}},
      {"/Gold spot", {153, 0, 0, 0}},
      {"/Magenta spot", {51, 102, 0, 0}},
      {"<< /AdobeProcessSeparations true >> setuserparams /Magenta spot", {0, 255, 0, 0}},
      {"/All spot", {255, 255, 255, 255}},
      // Transfer functions come first, but a page that is a negative becomes one last.
      {"{0.5 mul} settransfer 0 0 0 0 setcmykcolor", {102, 51, 51, 51}},
      {"1 0 1 0.5 setcmykcolor", {153, 0, 102, 51}},
      {"{1 exch sub} settransfer 0 1 0 0.5 setcmykcolor 1 1 6 6 rectclip", {153, 0, 102, 51}},
      {"{1 exch sub} settransfer erasepage 0 1 0 0.5 setcmykcolor", {204, 153, 255, 204}},
      {"erasepage 0 0 1 1 rectclip", {0, 0, 0, 0}},
      {"0 setgray", {0, 0, 0, 255}},
      {"0 0 0 1 setcmykcolor", {0, 0, 0, 255}},
      {"0.003 0.003 0.003 setrgbcolor", {0, 0, 0, 255}},  // as LibreOffice writes it
      {"[/Indexed /DeviceCMYK 0 <000000ff>] setcolorspace", {0, 0, 0, 255}},
      {"<< /Black true >> intercept 0 setgray", {51, 0, 0, 102}},
  };
  for (const auto& [program, cmyk] : cases) {
    EXPECT_EQ(ink("CMYK", "<< /DeviceCMYKOther dull >> intercept " + std::string(program)), cmyk)
        << program;
  }
  const std::string picture =
      "<< /DeviceCMYKOther dull >> intercept {1 exch sub} settransfer 0 1 0 0.5 setcmykcolor "
      "1 1 6 6 rectclip";
  // ForcePositive drops the inversion, so dull answers 0 1 0 0.5 itself. A system parameter
  // outlives the program and has to be put back.
  run("<< /ForcePositive true >> setsystemparams");
  EXPECT_EQ(ink("CMYK", picture), (Ink{51, 102, 0, 51}));
  run("<< /ForcePositive false >> setsystemparams");
  // One bad entry refuses the whole dictionary: DeviceCMYKOther is null below although dull was
  // valid.
  EXPECT_EQ(error_of("<< /DeviceCMYKOther dull /DeviceRGB /DeviceGray >> intercept"), "typecheck");
  EXPECT_EQ(error_of("<< /NamedColor [/Gold (Silver) 3] >> intercept"), "typecheck");
  EXPECT_EQ(run("currentinterceptcolorspace dup length exch /DeviceCMYKOther get"), "9 null");
}

// flat_rendering gives 51 51 51 153 whatever the colour, so pure black shows that the dictionary
// was bypassed. The fill uses the initial black first, and setting the same zeros afterwards must
// still count as a new colour.
TEST_F(Intercepts, theInitialBlackIsNoColourThatWasSet) {
  const std::string space = flat_rendering("33333399") +
                            "setcolorrendering [/CalRGB << /WhitePoint D50 >>] setcolorspace ";
  EXPECT_EQ(ink("CMYK", space), (Ink{0, 0, 0, 255}));
  EXPECT_EQ(ink("CMYK", space + "0 0 8 8 rectfill 0 0 0 setcolor"), (Ink{51, 51, 51, 153}));
}

TEST_F(Intercepts, coloursOverprintAsTheyWereSet) {
  // This is painted before dull is in force, so a 204 in a result is an ink that was left alone.
  const std::string below =
      "0 0.8 0.8 0 setcmykcolor 0 0 8 8 rectfill << /DeviceCMYKOther dull >> intercept ";
  // Zeros are judged before interception: yellow, set to 0, keeps its 204, while magenta becomes
  // 0.4 times 0.5, 51. With the overprint mode off, yellow is cleared, unless the space names
  // magenta alone. A colour of four zeros clears the inks below.
  const std::pair<const char*, Ink> cases[] = {
      {"0 0.5 0 0 setcmykcolor", {51, 51, 0, 0}},
      {"true setoverprint 0 0.5 0 0 setcmykcolor", {51, 51, 204, 0}},
      {"true setoverprint false setoverprintmode 0 0.5 0 0 setcmykcolor", {51, 51, 0, 0}},
      {"true setoverprint false setoverprintmode /Magenta spot", {51, 102, 204, 0}},
      {"<< /OverprintBlack true >> setuserparams 0 setgray", {0, 204, 204, 255}},
      {"<< /OverprintBlack true >> setuserparams 0.003 0.003 0.003 setrgbcolor",
       {0, 204, 204, 255}},
      {"true setoverprint 0 0 0 0 setcmykcolor", {51, 0, 0, 0}},
  };
  for (const auto& [program, cmyk] : cases)
    EXPECT_EQ(ink("CMYK", below + program), cmyk) << program;
  // Gray lettering stays so on a dark panel, whatever it has been set to.
  for (const char* gray : {"0 0 0 0.2 setcmykcolor", "/Black spot 0.2 setcolor"}) {
    // 0.2 of black through dull is 0.08, or 20, and replaces the panel's darker 102.
    EXPECT_EQ(ink("CMYK",
                  "0 0.8 0.8 0.4 setcmykcolor 0 0 8 8 rectfill true setoverprint "
                  "<< /DeviceCMYKOther dull >> intercept " +
                      std::string(gray))
                  .at(3),
              20)
        << gray;
  }
  EXPECT_EQ(ink("CMYK",
                "0.2 0.8 0 0 setcmykcolor 0 0 8 8 rectfill true setoverprint "
                "false setoverprintmode << /TransformedSpotOverprint true >> setuserparams "
                "/Gold spot"),
            (Ink{255, 204, 0, 0}));
}

TEST_F(Intercepts, imagesHaveTheirOwnAndSayHowTheyOverprint) {
  // Returns the colorants that the record of the last sample() spares, or -1 for a knockout, which
  // differs from an empty list. The record is freed here, so call sample() again before asking
  // about the same kind.
  auto overprinted = [](int color_type) {
    const int32_t colorants[] = {0, 1, 2, 3};
    const uint16_t levels[] = {1, 2, 3, 4};
    dl_color_cursor color;
    EXPECT_TRUE(dl_color_make(4, colorants, levels, color, 0) &&
                op_record_make_color(*current_gstate, color_type, color));
    op_record_free(*current_gstate, color_type);
    if (color.color_flags & kColorKnockout) return Ink{-1};
    return Ink(color.entry->overprint_list(),
               color.entry->overprint_list() + color.entry->overprinted);
  };
  ink("CMYK", "");
  run("<< /DeviceCMYKPicture dull >> intercept /DeviceCMYK setcolorspace");
  EXPECT_EQ(sample(kImageColor, {0, 1, 0, 0}), (Ink{51, 102, 0, 0}));
  EXPECT_EQ(overprinted(kImageColor), Ink{-1});
  run("true setoverprint");
  sample(kImageColor, {0, 1, 0, 0});
  EXPECT_EQ(overprinted(kImageColor), Ink{});
  EXPECT_EQ(sample(kShadingColor, {0, 1, 0, 0}), (Ink{0, 255, 0, 0}));
  // These two colours join the record of the sample above. Magenta was used there and black here,
  // so cyan and yellow, 0 and 2, are left.
  const float more[] = {0, 0, 0, 0, 0, 0, 0, 1};
  uint16_t levels[8];
  EXPECT_TRUE(color_chain_invoke_block(*current_gstate, kShadingColor, more, levels, 2));
  EXPECT_EQ(overprinted(kShadingColor), (Ink{0, 2}));
  run("0 setgray");
  sample(kImageColor, {0.5f});
  EXPECT_EQ(overprinted(kImageColor), (Ink{0, 1, 2}));
}

TEST_F(Intercepts, imageEditorsSpacesAreReplacedOnRequest) {
  // Read as DeviceRGB, 0.2 0.4 0.6 is 51 102 153. That takes PhotoshopInput, and the /Logo intent
  // brings the calibrated reading back.
  const std::string program =
      "<< /PhotoshopRGB /DeviceRGB >> intercept [/CalRGB << /WhitePoint D50 >>] setcolorspace "
      "0.2 0.4 0.6 setcolor";
  const std::string wanted = "<< /PhotoshopInput true >> setuserparams ";
  EXPECT_EQ(ink("RGB", wanted + program), (Ink{51, 102, 153}));
  EXPECT_NE(ink("RGB", program), (Ink{51, 102, 153}));
  EXPECT_EQ(ink("RGB", wanted + program + " /Logo setcolorrenderingintent"), ink("RGB", program));
}

TEST_F(Intercepts, useCieColorTakesTheDefaultSpaces) {
  run("/DefaultCMYK dull /ColorSpace defineresource pop /cie { << /UseCIEColor 3 -1 roll >> "
      "setpagedevice 0 1 0 0 setcmykcolor } def");
  EXPECT_EQ(ink("CMYK", "true cie"), (Ink{51, 102, 0, 0}));
  EXPECT_EQ(ink("CMYK", "true cie false cie"), (Ink{0, 255, 0, 0}));
  EXPECT_EQ(ink("CMYK", "<< /UseCIEColorDetails << /Override true >> >> setpagedevice true cie"),
            (Ink{0, 255, 0, 0}));
}

TEST_F(Intercepts, everyKindOfObjectGetsItsRendering) {
  auto entry = [](const char* kind, const char* cmyk) {
    return std::string(kind) + " << /ProfileDate 0 /ColorRendering " + flat_rendering(cmyk) + ">> ";
  };
  ink("CMYK", "");
  EXPECT_EQ(run("/Detect setcolorrenderingintent /Logo findcolorrenderingintent"), "false");
  // The second dictionary is merged into the first: Picture goes from 255 to 2 and Other stays 1,
  // until grestore brings the first pair back.
  EXPECT_EQ(run("<< " + entry("/Other", "01000000") + entry("/Picture", "ff000000") +
                ">> setreproductioncriteria gsave << " + entry("/Picture", "02000000") +
                entry("/Vignette", "03000000") + entry("/NamedColor", "04000000") +
                ">> setreproductioncriteria /Detect setcolorrenderingintent "
                "<< /NamedColor [/Looks] >> intercept lab setcolorspace"),
            "");
  set_object_kind_intent(*current_gstate, kImageColor, ObjectKind::picture);
  EXPECT_EQ(sample(kImageColor, {50, 0, 0})[0], 2);
  EXPECT_EQ(sample(kFillColor, {50, 0, 0})[0], 1);
  EXPECT_EQ(sample(kShadingColor, {50, 0, 0})[0], 3);
  // Looks is in Lab and needs a rendering; NamedColor goes before Picture here.
  run("/Night spot");
  EXPECT_EQ(sample(kImageColor, {1})[0], 4);
  EXPECT_EQ(run("currentcolorrenderingintent /Logo setcolorrenderingintent lab setcolorspace"),
            "/Detect");
  EXPECT_EQ(sample(kImageColor, {50, 0, 0})[0], 1);
  EXPECT_EQ(run("grestore currentreproductioncriteria dup length exch wcheck"), "2 false");
  EXPECT_EQ(error_of("/Pretty setcolorrenderingintent"), "rangecheck");
  EXPECT_EQ(error_of("<< /Other << >> >> setreproductioncriteria"), "rangecheck");
}

TEST_F(Intercepts, imagesAreManagedLikeFills) {
  // Two by two samples of one colour over the left half of the page; the fill is on the right.
  run("/picture { /data exch def /decode exch def << /ImageType 1 /Width 2 /Height 2 /Decode "
      "decode "
      "/BitsPerComponent 8 /ImageMatrix [.5 0 0 .25 0 0] /DataSource {data} >> image } def "
      "/rest { 6 0 2 8 rectclip } def");
  // The matrix spreads two samples over 4 units across, and the data procedure returns the same
  // string at each call. x = 2 is in the image, x = 7 in the strip that rest leaves to the fill.
  auto halves = [&](const std::string& program) {
    ink("CMYK", program + " rest");
    return std::pair(kept_pages.at(0).pixel(2, 4, 4), kept_pages.at(0).pixel(7, 4, 4));
  };
  // The bytes decode to the fill's numbers: 0x99 is 0.6 and gives L 60, 0xff gives 100, and 0x33
  // is 0.2 and gives -100 + 0.2 * 200 = -60.
  for (const char* program :
       {"lab setcolorspace 60 100 -60 setcolor [0 100 -100 100 -100 100] <99ff33> picture",
        "[/Indexed lab 1 <000000 99ff33>] setcolorspace 1 setcolor [0 255] <01> picture",
        "[/DeviceN [/A /B] lab {50 mul exch 90 mul exch 0}] setcolorspace 0.6 0.2 setcolor "
        "[0 1 0 1] <9933> picture",
        "<< /DeviceCMYKPicture dull /DeviceCMYKOther dull >> intercept 0.6 setgray [0 1] <99> "
        "picture"}) {
    auto [image, fill] = halves(program);
    EXPECT_EQ(image, fill) << program;
    // Two blank halves would be equal too.
    EXPECT_NE(image, (Ink{0, 0, 0, 0})) << program;
  }
  EXPECT_EQ(
      halves("<< /Picture << /ProfileDate 0 /ColorRendering " + flat_rendering("02000000") +
             ">> /Other << /ProfileDate 0 /ColorRendering " + flat_rendering("01000000") +
             ">> >> setreproductioncriteria /Detect setcolorrenderingintent lab setcolorspace "
             "[0 100 0 1 0 1] <80> picture"),
      std::pair(Ink{2, 0, 0, 0}, Ink{1, 0, 0, 0}));
  // Gray names black alone.
  EXPECT_EQ(
      halves("0 0.8 0 0 setcmykcolor 0 0 8 8 rectfill << /DeviceCMYKPicture dull >> intercept "
             "true setoverprint 0 setgray [0 1] <00> picture")
          .first,
      (Ink{51, 204, 0, 102}));
  // A soft shadow on a spot colour that the page makes of process inks, and one on black ink.
  const std::string shadow =
      " 0 0 8 8 rectfill true setoverprint /Black spot 0 setcolor [0 1] <33> picture";
  // The shadow is 0.2 of black, 51. On a spot colour the 153 from its own 0.6 of black stays;
  // where the same inks were set as process colours, 51 replaces it.
  const std::string on_spot =
      "[/Separation /Wine /DeviceCMYK {pop 0 0.8 0 0.6}] setcolorspace" + shadow;
  EXPECT_EQ(halves(on_spot.c_str()).first, (Ink{0, 204, 0, 153}));
  const std::string on_black = "0 0.8 0 0.6 setcmykcolor" + shadow;
  EXPECT_EQ(halves(on_black.c_str()).first, (Ink{0, 204, 0, 51}));
}

TEST_F(Intercepts, choosingARenderingCannotSpoilWhatIsBeingPainted) {
  // The procedure can run in the middle of painting, where each deed would disturb the path, clip
  // or page. The empty clip at the end keeps later painting off, so the 255 of cyan must come from
  // the clippath fill.
  for (std::string deed : {"newpath", "initgraphics", "0 0 1 1 rectclip", "{erasepage} stopped pop",
                           "{copypage} stopped pop"}) {
    EXPECT_EQ(ink("CMYK",
                  "/Detect setcolorrenderingintent 1183615869 internaldict "
                  "/setcolorrenderingintent {" +
                      deed +
                      " true} put "
                      "1 1 8 [1 0 0 1 0 0] (a) image 1 0 0 0 setcmykcolor clippath fill newpath "
                      "0 0 0 0 rectclip"),
              (Ink{255, 0, 0, 0}))
        << deed;
  }
}

TEST_F(Intercepts, aRenderingThatFailsLeavesNoFile) {
  EXPECT_EQ(
      error_of("1183615869 internaldict begin /setcolorrenderingintent { 1183615869 "
               "internaldict dup /crdfileinprogress (half) put /crdstreaminprogress (half) (w) "
               "file put 1 0 div } def end /Logo setcolorrenderingintent"),
      "undefinedresult");
  // The procedure failed with its file open; the file must be gone and the intent unchanged.
  EXPECT_EQ(run("(half) status currentcolorrenderingintent"), "false /None");
}

TEST_F(Intercepts, spotColoursAreLookedUpByName) {
  // Book comes before Looks, so Gold is 0 0.2 1 0, and at 0.6 gives 31 and 153. Inks of several
  // names are added and stop at full: half of Rust with Gold makes yellow 0.2 + 1, 255. Rust and
  // Night are from books in different spaces and cannot be added, so the tint procedure's 1 1 0 0
  // is used. Book has one accented name in UTF-8 and one in Latin-1, and each is asked for in the
  // other.
  const std::pair<const char*, Ink> cases[] = {
      {"(Gold) spot 0.6 setcolor", {0, 31, 153, 0}},
      {"/Night spot", {0, 0, 0, 255}},
      {"/Night spot 0 setcolor", {0, 0, 0, 0}},
      {"/Silver spot", {255, 0, 0, 0}},
      {"[/DeviceN [/Rust /None /Gold] /DeviceCMYK {0}] setcolorspace 0.5 1 1 setcolor",
       {0, 102, 255, 51}},
      // programs write accents in UTF-8 or Latin-1, and so do those who make books
      {"(Gr\\374n) cvn spot", {204, 0, 255, 0}},
      {"[/DeviceN [(Gr\\374n) (Wei\\303\\237)] /DeviceCMYK {0}] setcolorspace 0 1 setcolor",
       {0, 0, 51, 0}},
      {"[/DeviceN [/Rust /Night] /DeviceCMYK {0 0}] setcolorspace", {255, 255, 0, 0}},
      // a picture's shadow on a spot colour, and one on the spot colour of a book in Lab
      {"[/DeviceN [/Black /Rust /Cyan] /DeviceCMYK {0}] setcolorspace 0.2 1 0.4 setcolor",
       {102, 102, 102, 153}},
      {"[/DeviceN [/Black /Night] /DeviceCMYK {0 0}] setcolorspace 0 1 setcolor", {0, 0, 0, 255}},
  };
  for (const auto& [program, cmyk] : cases) {
    EXPECT_EQ(
        ink("CMYK", "<< /NamedColor [/Lost (Book) /Looks] >> intercept " + std::string(program)),
        cmyk)
        << program;
  }
  // Beside colours of the setup half a tone of black is as light as it is there.
  const std::string half_black =
      " >> intercept [/DeviceN [/Black /Night] /DeviceCMYK {0 0}] setcolorspace 0.5 0 setcolor";
  EXPECT_EQ(ink("Gray", "<< /NamedColor [/Looks]" + half_black), (Ink{136}));
  EXPECT_EQ(ink("Gray", "<< /NamedColor [/Looks] /DeviceCMYKOther dull" + half_black), (Ink{105}));
  const std::string setup = "$printerdict /ColorSetupInstalled ";
  EXPECT_EQ(ink("Gray", setup + "true put << /NamedColor [/Looks]" + half_black), (Ink{105}));
  run(setup + "undef");
  run("<< /NamedColor [/Book] >> intercept "
      "/answer { /TsnNamedColor << /NClookupColor 4 -1 roll >> /ProcSet defineresource pop } def");
  // Three answers without a colour: false, true with no colour behind it, and an emptied stack.
  EXPECT_EQ(error_of("{ pop pop false } answer /Gold spot"), "undefined");
  EXPECT_EQ(error_of("{ pop true } answer /Gold spot"), "typecheck");
  EXPECT_EQ(error_of("{ clear } answer /Gold spot"), "stackunderflow");
}

TEST_F(Intercepts, platesHaveProcessEquivalents) {
  using Cmyk = std::array<float, 4>;
  auto asked = [](const char* name, process_color color = {}) {
    EXPECT_TRUE(process_equivalent(name, color));
    return std::pair(color.cmyk, color.priority);
  };
  // Book exists, but no NamedColorOrder lists it yet.
  EXPECT_EQ(asked("Gold").second, process_color::none);
  run("/Recombine [/Book /Looks] /NamedColorOrder defineresource pop systemdict /statusdict "
      "statusdict "
      "put "
      "statusdict /CMYKCustomColors << /Cyan [0 0 0 1] /Rust [0 1 1 0 (Rust)] >> put");
  // The sources disagree to show their rank: the process name beats the custom Cyan, and the
  // custom Rust beats the one in Book.
  EXPECT_EQ(asked("Cyan"), std::pair(Cmyk{1, 0, 0, 0}, process_color::process_name));
  EXPECT_EQ(asked("Rust"), std::pair(Cmyk{0, 1, 1, 0}, process_color::custom_colors));
  EXPECT_EQ(asked("Gold"), std::pair(Cmyk{0, 0.2f, 1, 0}, process_color::named_colors));
  EXPECT_EQ(asked("Night").first, (Cmyk{0, 0, 0, 1}));
  // The job's array is searched past Rust for Gold, and its 0.5 of magenta outranks Book's 0.2.
  process_color color;
  run_and_keep("[[1 1 1 1 (Rust) 1] [0 0.5 1 0 (Gold) 1]]");
  recombine_note_custom_colors(operand(0), "Gold", color);
  pop_operands(1);
  EXPECT_EQ(asked("Gold", color), std::pair(Cmyk{0, 0.5f, 1, 0}, process_color::job_array));
  // A look in Lab comes out of the colour setup as on composite pages.
  const std::string book =
      "/Proof << /ColorSpace lab /Colors << /Rose [70 9 3] >> >> /NamedColor defineresource pop "
      "/Recombine [/Proof] /NamedColorOrder defineresource pop "
      "<< /NamedColor [/Proof] /DeviceCMYKOther dull >> intercept ";
  const Ink composite = ink("RGB", book + "/Rose spot");
  run(book);
  const Cmyk rose = asked("Rose").first;
  std::string separated;
  for (float share : rose) separated += std::to_string(share) + " ";
  // The shares go back in through setcmykcolor under the same interception, and must give the
  // pixel of the composite page.
  EXPECT_EQ(ink("RGB", book + separated + "setcmykcolor"), composite) << separated;
}

}  // namespace
}  // namespace rip
