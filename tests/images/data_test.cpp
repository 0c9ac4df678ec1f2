// Operands, data sources, masks within the data, and runs.
#include "core/images/image_memory.h"
#include "tests/images/fixture.h"

namespace rip {
namespace {

// Runs small PostScript programs and checks the pixels they paint or the error they raise. They
// cover wrong operands, data from strings, files and procedures, what a data procedure may do
// while its image is being painted, masks, and data given as runs or rectangles. picture returns a
// page as rows of characters, and error_of takes the error's name from what run returns. Programs
// that fail inside a save are followed by a restore, so that the next one starts from the same
// state.
const std::string kUnit = " [1 0 0 1 0 0] ";

// Keeps what stands before the first colon. Without a colon find returns npos and the whole text
// comes back, so an unexpected success shows up in full.
std::string error_of(const std::string& outcome) {
  return outcome.substr(0, outcome.find(':'));
}

TEST_F(ImagesTest, badOperandsStayOnTheStack) {
  const std::string data = "/DataSource <00>", gray = image_dict(2, 4, 8, data);
  // The rows for masks change one thing at a time around a gray image of 2 by 4. Where mask and
  // image rows alternate, one height must divide the other, so a mask of 3 rows does not go with
  // an image of 4.
  const std::pair<std::string, const char*> cases[] = {
      {"1 8" + kUnit + "<00> image", "stackunderflow"},
      {"1 1 8" + kUnit + "<00> <00> true 3 colorimage", "stackunderflow"},
      {"1 1 8" + kUnit + "<00> false 2 colorimage", "rangecheck"},
      {"1 1 8" + kUnit + "<00> {} <00> true 3 colorimage", "typecheck"},
      {"-1 1 8" + kUnit + "<00> image", "rangecheck"},
      {"1 1 16" + kUnit + "<00> image", "rangecheck"},
      {"1 1 1" + kUnit + "<00> imagemask", "typecheck"},
      {"1 1 8" + kUnit + "7 image", "typecheck"},
      {"1 1 8" + kUnit + "<00> noaccess image", "invalidaccess"},
      {"1 1 8" + kUnit + "() /ASCIIHexDecode filter dup closefile image", "ioerror"},
      {image_dict(1, 1, 8, "") + "image", "undefined"},
      {image_dict(1, 1, 8, data + " /Decode [0 1 0 1]") + "image", "typecheck"},
      {image_dict(1, 1, 8, data + " /ImageType 2") + "image", "typecheck"},
      {image_dict(1, 1, 4, data + " /ImageType 10") + "image", "rangecheck"},
      {image_dict(1, 1, 8, "/MultipleDataSources true /DataSource [<00> <00>]") + "image",
       "rangecheck"},
      {image_dict(1, 1, 8, data + " /ImageType 4 /MaskColor [1 2 3]") + "image", "rangecheck"},
      {masked(4, image_dict(2, 4, 1, data), gray), "rangecheck"},
      {masked(1, image_dict(2, 4, 1, ""), gray), "rangecheck"},
      {masked(2, image_dict(2, 3, 1, ""), gray), "rangecheck"},
      {masked(2, image_dict(2, 4, 1, data), gray), "rangecheck"},
      {masked(3, image_dict(2, 4, 1, ""), gray), "undefined"},
      {"/Pattern setcolorspace " + gray + "image", "rangecheck"},
  };
  for (const auto& [program, error] : cases) {
    std::string outcome = run(program);
    EXPECT_EQ(error_of(outcome), error) << program;
    EXPECT_NE(outcome.find(" | "), std::string::npos) << program;
    // An operator that fails must also have taken its own entries off the temporary stack.
    EXPECT_EQ(temporary_stack.count(), 0);
  }
}

TEST_F(ImagesTest, everyKindOfSourceGivesTheSameRows) {
  // One character stands for one pixel: # for 00, 4 for 80 and a dot for ff.
  const std::string wanted = "#.4 .4# 4#.";
  auto with = [&](const std::string& source) {
    return picture(3, 3, "3 3 8" + kUnit + source + " image");
  };
  EXPECT_EQ(with("<00ff80 ff8000 8000ff>"), wanted);
  EXPECT_EQ(with("(00ff80 ff8000 8000ff>) /ASCIIHexDecode filter"), wanted);
  EXPECT_EQ(with("/f <00ff80 ff8000 8000ff 77> 0 () /SubFileDecode filter def {f}"), wanted);
  // Strings of 2 bytes do not line up with rows of 3, so rows are pieced together. The fifth
  // string brings the last ff and a 77 that is left over.
  EXPECT_EQ(with("/f <00ff80 ff8000 8000ff 77> 0 () /SubFileDecode filter def "
                 "{f 2 string readstring pop}"),
            wanted);
  // A string that runs out starts again, here as 00ff00, ff00ff, 00ff00. An empty one ends the
  // image before anything is painted.
  EXPECT_EQ(with("<00ff>"), "#.# .#. #.#");
  EXPECT_EQ(with("()"), "... ... ...");
  // No file is read further than the image goes, not on a device that paints nothing either.
  EXPECT_EQ(run("/f (abcdefg) 0 () /SubFileDecode filter def gsave nulldevice 3 2 8" + kUnit +
                "f image grestore 0 5 8" + kUnit + "f image f read"),
            "103 true");
}

TEST_F(ImagesTest, proceduresKeepStepAndFilesNeedNot) {
  const std::string image = "4 2 8" + kUnit;
  Bytes8 wanted = page(kRgb, image + "(abcdefgh) (ijklmnop) (qrstuvwx) true 3 colorimage");
  // The second file has two bytes in its buffer at a time.
  EXPECT_EQ(page(kRgb, "/text {0 () /SubFileDecode filter} def /g (ijklmnop) text def " + image +
                           "(abcdefgh) text {g 2 string readstring pop} text (qrstuvwx) text "
                           "true 3 colorimage"),
            wanted);
  // Each gives a string that the next one writes over.
  EXPECT_EQ(page(kRgb,
                 "/all 8 string def /give {all copy} def 4 2 8 matrix "
                 "{(abcdefgh) give} {(ijklmnop) give} {(qrstuvwx) give} true 3 colorimage"),
            wanted);
  // Procedures have to return strings of equal length in each round; the third gives one byte
  // where the others give two.
  EXPECT_EQ(error_of(run(image + "{(ab)} {(ab)} {(a)} true 3 colorimage")), "rangecheck");
}

TEST_F(ImagesTest, anImageKeepsWhatItBeganWithWhateverItsProcedureDoes) {
  // The string has 12 bytes and a row needs 24 * 2 = 48, so the procedure runs four times a row
  // and meanwhile takes effect in the middle of rows as well as between them.
  auto image = [](const std::string& meanwhile) {
    return "1 1 20 20 rectclip {.5 mul} settransfer [/DeviceN [/A /B] /DeviceGray {mul}] "
           "setcolorspace gsave " +
           image_dict(24, 24, 8,
                      "/Decode [0 1 0 1] /DataSource {" + meanwhile + " (any bytes do)}") +
           "image grestore";
  };
  Bytes8 wanted = page(kGray, image(""));
  for (const char* meanwhile :
       {"initgraphics {} settransfer", "grestore gsave 0 0 2 2 rectclip /DeviceCMYK setcolorspace",
        "save {} settransfer 2 2 8 [1 0 0 1 -3 -3] <00> false 3 colorimage restore",
        "3 3 5 5 rectfill", "nulldevice"}) {
    EXPECT_TRUE(page(kGray, image(meanwhile)) == wanted) << meanwhile;
  }
  run("<< /PageSize [32 32] >> setpagedevice");
  // These must fail inside the procedure, and the error has to come out of the image operator
  // under its own name. Restoring s fails because that would undo a save older than the running
  // image.
  const std::pair<const char*, const char*> failures[] = {
      {"showpage", "undefinedresult"}, {"foo", "undefined"}, {"s restore", "invalidrestore"}};
  for (const auto& [meanwhile, error] : failures) {
    EXPECT_EQ(error_of(run("/s save def " + image(meanwhile))), error);
    run("s restore");
  }
  EXPECT_EQ(run("{" + image("stop") + "} stopped"), "true");
  // Whichever way the images ended, by an error, by stop or normally, no image memory may still be
  // counted as in use.
  EXPECT_EQ(image_memory.usage.memory, 0);
  EXPECT_EQ(temporary_stack.count(), 0);
}

TEST_F(ImagesTest, masksComeInFourWays) {
  // The ground is a 4, so a 4 in the result is a pixel that the mask hid, provided that its sample
  // would have looked different.
  const std::string ground = ".5 setgray 0 0 4 2 rectfill ", wanted = "#44. 4.#4";
  auto data = [](int bits, const char* bytes, const char* more = "") {
    return image_dict(4, 2, bits, std::string(more) + " /DataSource " + bytes);
  };
  auto with = [&](const std::string& image) { return picture(4, 2, ground + image); };
  // Mask and gray alternate by pixel, so 00 f7 97 0f is mask 0, f, 9, 0 with gray 0, 7, 7, f. In
  // the soft version below, 7 of 15 still paints and 8 of 15 hides.
  EXPECT_EQ(with(masked(1, image_dict(4, 2, 4, ""), data(4, "<00f7970f 870f00f7>"))), wanted);
  // A soft one ends where it is half covered.
  EXPECT_EQ(with(masked(1, image_dict(4, 2, 4, ""), data(4, "<30f7f77f 8f7f10f7>"))), wanted);
  EXPECT_EQ(with(masked(2, image_dict(4, 2, 1, ""), data(4, "<60 077f 90 7f07>"))), wanted);
  EXPECT_EQ(with(masked(3, data(1, "<9060>", "/Decode [1 0]"), data(4, "<077f 7f07>"))), wanted);
  EXPECT_EQ(with(data(4, "<077f 7f07>", "/ImageType 4 /MaskColor 7") + "image"), wanted);
  // A pixel is hidden if each component lies in its own range: 1 to 2, 3 to 4 and 5 to 6. So 135
  // and 246 are hidden, and 000 and fff are painted.
  EXPECT_EQ(with("/DeviceRGB setcolorspace " +
                 data(4, "<000135246fff 146fff000235>",
                      "/ImageType 4 /Decode [0 1 0 1 0 1] /MaskColor [1 2 3 4 5 6]") +
                 "image"),
            wanted);
  // Masks of another size, and one whose data end before the image's.
  const std::string wide = "/ImageMatrix [.25 0 0 .5 0 0]";
  // Two mask rows, 60 and 90, belong to the single image row that follows them. In the next case
  // one mask row, 40, serves two image rows and hides their right half.
  EXPECT_EQ(
      with(masked(2, image_dict(4, 2, 1, ""), image_dict(1, 1, 8, wide + "/DataSource <609000>"))),
      "#44# 4##4");
  EXPECT_EQ(with(masked(2, image_dict(2, 1, 1, "/ImageMatrix [.5 0 0 .5 0 0]"),
                        data(4, "<40 0fff f0ff>"))),
            "#.44 .#44");
  // The mask has data for its first row only, so the second row of the image is not painted and
  // the ground stays.
  EXPECT_EQ(with(masked(3, data(1, "<60> once"), data(4, "<077f 7f07>"))), "#44. 4444");
}

// Index 254 becomes -1, which means transparent. Any other index i becomes 1 - i / 255, so 255 is
// black and 0 is white.
const std::string kLineWork =
    "[/Indexed /TransparentGray 255 {dup 254 eq {pop -1.0} {255 div 1 exch sub} ifelse}] "
    "setcolorspace ";

TEST_F(ImagesTest, lineWorkLeavesWhatIsTransparent) {
  auto runs = [](const char* bytes) {
    return kLineWork +
           image_dict(5, 2, 8, std::string("/ImageType 10 /Decode [0 255] /DataSource ") + bytes) +
           "image";
  };
  const std::string ground = ".5 setgray 0 0 9 9 rectfill ";
  // Each pair is an index and a length, and a row stands between two pairs of 0000. The first row
  // is two black, one transparent and two white, 5 in all; the 0000 in its middle adds no pixel.
  const char* rows = "<0000 ff02 fe01 0000 0002 0000  0000 fe04 ff01 0000>";
  EXPECT_EQ(picture(5, 2, ground + runs(rows)), "##4.. 4444#");
  // The slant moves the middle of the second row by .4 * 1.5 = .6, so the centre of the last pixel
  // falls on the transparent run and the black one leaves the picture.
  EXPECT_EQ(picture(5, 2, ground + "[1 0 .4 1 0 0] concat " + runs(rows)), "##4.. 44444");
  // The second row lacks its closing 0000, so none of it is painted. Below, a run of 6 in a row of
  // 5 and a row without its opening 0000 are errors.
  EXPECT_EQ(picture(5, 2, runs("<0000 ff05 0000 0000 ff04> once")), "##### .....");
  EXPECT_EQ(error_of(run(runs("<0000 ff06 0000>"))), "typecheck");
  EXPECT_EQ(error_of(run(runs("<ff05>"))), "typecheck");

  // Gray clears the other inks only where it paints.
  page(kCmyk, "1 0 0 0 setcmykcolor 0 0 9 9 rectfill " + runs(rows));
  EXPECT_EQ(kept_pages.at(0).pixel(1, 0, 4), (std::vector{0, 0, 0, 255}));
  EXPECT_EQ(kept_pages.at(0).pixel(2, 0, 4), (std::vector{255, 0, 0, 0}));
}

TEST_F(ImagesTest, colourRunsLeaveSingleInksAlone) {
  // Each entry is a two-byte length and four values. Value 00 decodes to -1 and leaves its ink at
  // 51, ff gives 255, and 80 gives 128 / 255 * 2 - 1, about .004, which is level 1. The first
  // entry has length 0 and paints nothing; the last asks for 65,535 pixels and is cut at the end
  // of the row.
  const std::string job =
      ".2 .2 .2 .2 setcmykcolor 0 0 9 9 rectfill /TransparentCMYK setcolorspace " +
      image_dict(4, 1, 8,
                 "/ImageType 11 /Decode [-1 1 -1 1 -1 1 -1 1] "
                 "/DataSource <000011223344 0001ff0080ff 000100000000 ffff80808080>") +
      "image";
  page(kCmyk, job);
  EXPECT_EQ(kept_pages.at(0).pixel(0, 0, 4), (std::vector{255, 51, 1, 255}));
  EXPECT_EQ(kept_pages.at(0).pixel(1, 0, 4), (std::vector{51, 51, 51, 51}));
  EXPECT_EQ(kept_pages.at(0).pixel(3, 0, 4), (std::vector{1, 1, 1, 1}));
  EXPECT_EQ(picture(5, 1, job), "#4004");
  // Three components take three of the four values.
  page(kRgb, "/DeviceRGB setcolorspace " +
                 image_dict(9, 1, 8,
                            "/ImageType 11 /Decode [0 1 0 1 0 1] "
                            "/DataSource <000000000000 ffff01020304>") +
                 "image");
  EXPECT_EQ(kept_pages.at(0).pixel(8, 0, 3), (std::vector{1, 2, 3}));
}

TEST_F(ImagesTest, rectanglesBecomeLineWork) {
  // The stream becomes a PostScript string, so parentheses in it have to balance, as those of (a)
  // do below.
  auto fed = [](const std::string& operands, const std::string& stream) {
    return kLineWork + operands +
           image_dict(6, 5, 8,
                      "/ImageType 10 /Decode [0 255] /DataSource (" + stream +
                          ") /ZiredOZAZavEVID filter") +
           "image restore";
  };
  // Numbers such as -9 and 99 reach far beyond the 6 by 5 picture, so this also checks that
  // rectangles are cut to it.
  EXPECT_EQ(picture(6, 5,
                    fed("/half .5 def 2 5 6 false false",
                        "B /dm 1 2 foo def 254 S 0 0 1 -9 4 R [3 -1 9 0] /half S R "
                        "B dm 255 S 1 1 add 0 0 0 4 R B 255 SC -9 0 99 -1 4 R restore")),
            "....## 444.## ...#.. ...... ######");
  // The first two fail because of their operands, the 0 and the 7. In the others the trouble lies
  // in the stream, and the image operator has to report it: an unknown name comes out as
  // undefined, and showpage as undefinedresult.
  const std::pair<std::string, const char*> cases[] = {
      {fed("2 5 0 false false", "B"), "rangecheck"},
      {fed("2 5 6 false 7", "B"), "typecheck"},
      {fed("2 5 6 false false", "B /nothing S"), "undefined"},
      {fed("2 5 6 false null true", "B (a) 0 S"), "typecheck"},
      {fed("2 5 6 true false", "B 1 S"), "ioerror"},
      {fed("2 5 6 false false", "B B"), "ioerror"},
      {fed("2 5 6 false false", "B 1 S 9 R"), "stackunderflow"},
      {fed("2 5 6 false false", "B showpage"), "undefinedresult"},
  };
  run("<< /PageSize [32 32] >> setpagedevice");
  for (const auto& [program, error] : cases) {
    EXPECT_EQ(error_of(run("/s save def " + program)), error) << program;
    run("s restore");
  }
}

}  // namespace
}  // namespace rip
