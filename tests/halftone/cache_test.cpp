// What is kept of screens, in memory and on disk, saves time and changes nothing.
#include <filesystem>

#include "tests/halftone/fixture.h"

namespace rip {
namespace {

namespace fs = std::filesystem;

class ScreenCache : public ScreensTest {
 protected:
  ScreenCache() {
    use_device(8, 8, 600);
    // calls counts how often the spot function runs; the rest computes (x * x + y * y) / 2.
    run("/calls 0 def /counted { /calls calls 1 add def dup mul exch dup mul add 2 div } def");
  }

  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder_.path())) {
      if (entry.is_regular_file()) names.push_back(entry.path().lexically_relative(folder_.path()));
    }
    // Directory iteration has no fixed order, so the names are sorted to be comparable.
    std::ranges::sort(names);
    return names;
  }

  // The text ends with a space so that callers can append more PostScript.
  static std::string member(const std::string& keys) {
    return "<< /HalftoneType 5 /Default << " + keys + " >> >> sethalftone ";
  }
  // Whether the procedure had to run. Only a shape of the operator's may do more than arithmetic
  // and be known by its name.
  bool set_named(const std::string& name) {
    // The count starts at zero and is left on the stack, where run() returns it as text. "0" means
    // that the order came from memory or disk.
    return run("/calls 0 def $printerdict /switchscreens get (" + name +
               ") cvn /counted load put " +
               member("/HalftoneType 1 /Frequency 50 /Angle 15 /SpotFunction (" + name + ") cvn") +
               "calls") != "0";
  }
};

TEST_F(ScreenCache, ANamedScreenIsMadeOnce) {
  EXPECT_TRUE(set_named("Mine"));
  std::vector<uint16_t> made = order();
  // The file name is the cell 12, 3, 12, 3 in hexadecimal: 600 / 50 = 12 pixels, turned by 15
  // degrees, give 11.6 and 3.1. Its 12 * 12 + 3 * 3 = 153 pixels take 4 bytes each, two 16-bit
  // coordinates, after the first 232 bytes.
  EXPECT_EQ(files(), std::vector<std::string>{"Screens/Mine/Default/0C030C03.001"});
  EXPECT_EQ(folder_.read(files()[0]).size(), 232u + 4 * 153);
  EXPECT_FALSE(set_named("Mine"));
  forget_screens_in_memory();
  // With memory emptied, only the file can spare the procedure its run.
  EXPECT_FALSE(set_named("Mine"));
  EXPECT_EQ(order(), made);
  EXPECT_TRUE(set_named("MINE"));
}

TEST_F(ScreenCache, NamesStayInsideTheFolder) {
  set_named("../../a*b");
  // Characters that could leave the folder or trouble a file system become # and their hexadecimal
  // code: 2E for the dot, 2F for the slash, 2A for the star.
  EXPECT_EQ(files(),
            std::vector<std::string>{"Screens/#2E#2E#2F#2E#2E#2Fa#2Ab/Default/0C030C03.001"});
}

TEST_F(ScreenCache, DamagedFilesAreMadeAnew) {
  set_named("Mine");
  std::vector<uint16_t> made = order();
  const std::string name = files()[0], whole = folder_.read(name);
  auto changed = [&](size_t place, char value) {
    return std::string(whole).replace(place, 1, 1, value);
  };
  // Byte 232 is where the order begins. The short files end at 100, before the order, and at 800,
  // inside it, since the whole has 844 bytes. Each must be refused, made again and written back as
  // it was.
  for (const std::string& damaged :
       {changed(0, 'x'), changed(84, 1), changed(233, 9), changed(232, char(whole[232] ^ 1)),
        whole.substr(0, 100), whole.substr(0, 800)}) {
    forget_screens_in_memory();
    folder_.write(name, damaged);
    EXPECT_TRUE(set_named("Mine"));
    EXPECT_EQ(order(), made);
    EXPECT_EQ(folder_.read(name), whole);
  }
  // Levels and sizes are not taken from it.
  forget_screens_in_memory();
  folder_.write(name, changed(212, 3).replace(200, 4, "\xff\xff\xff\x7f"));
  // The file is accepted with its changed numbers, and the level count still follows from the 153
  // pixels.
  EXPECT_FALSE(set_named("Mine"));
  EXPECT_EQ(entry().form->top_level(), 153);
}

TEST_F(ScreenCache, AFolderThatCannotBeWrittenIsNoError) {
  // A plain file with the folder's name keeps the folder from being created.
  folder_.write("Screens", "a file in its place");
  EXPECT_EQ(run("<< /AccurateScreens true >> setsystemparams 60 45 /TDS-A setscreen"), "");
}

TEST_F(ScreenCache, ThresholdsCountAndNotTheirName) {
  const std::string keys = "/HalftoneType 6 /HalftoneName /Same /Width 2 /Height 1 /Thresholds ";
  // The hexadecimal text gives the two threshold bytes 1 and 2; the next screen swaps them under
  // the same name.
  EXPECT_EQ(run(member(keys + "(0102>) /ASCIIHexDecode filter")), "");
  std::vector<uint16_t> first = order();
  EXPECT_EQ(run(member(keys + "(0201>) /ASCIIHexDecode filter")), "");
  std::vector<uint16_t> second = order();
  EXPECT_NE(first, second);
  // Without data, the name is all there is.
  forget_screens_in_memory();
  EXPECT_EQ(run(member(keys + "() /ASCIIHexDecode filter dup closefile")), "");
  EXPECT_EQ(order(), second);
}

TEST_F(ScreenCache, OneNameMayHaveSeveralShapes) {
  auto order_of = [&](const char* procedure) {
    const std::string keys =
        "/HalftoneType 1 /HalftoneName /Same /Frequency 50 /Angle 15 /SpotFunction ";
    EXPECT_EQ(run(member(keys + procedure)), "");
    return order();
  };
  // The first pair is pure arithmetic and may be kept on disk; the second defines y as it runs.
  const std::pair<const char*, const char*> shapes[] = {
      {"{ dup mul exch dup mul add 2 div }", "{ pop 2 div }"},
      {"{ /y exch def dup mul y dup mul add 2 div }", "{ /y exch def 2 div }"}};
  for (const auto& [dot, line] : shapes) {
    const std::vector<uint16_t> dots = order_of(dot), lines = order_of(line);
    EXPECT_NE(dots, lines);
    // The shapes are asked for in the opposite order now, so one taken for the other by its name
    // would show.
    forget_screens_in_memory();
    EXPECT_EQ(order_of(line), lines);
    EXPECT_EQ(order_of(dot), dots);
  }
  EXPECT_EQ(files().size(), 2u);  // what does more than arithmetic may give other dots next time
}

// As page setups do whose features were copied.
TEST_F(ScreenCache, ANameOfTheShopMayHaveSeveralShapesToo) {
  auto order_of = [&](const std::string& procedure) {
    // The override puts /House in place of { pop }, so the shape changes with switchscreens while
    // the name stays.
    EXPECT_EQ(run("$printerdict /switchscreens get /House " + procedure + " put " +
                  "<< /OverrideSpotFunctionName /House >> setsystemparams " +
                  member("/HalftoneType 1 /Frequency 50 /Angle 15 /SpotFunction { pop }")),
              "");
    return order();
  };
  const char *dot = "{ dup mul exch dup mul add 2 div }", *line = "{ pop 2 div }";
  const std::vector<uint16_t> dots = order_of(dot), lines = order_of(line);
  EXPECT_NE(dots, lines);
  forget_screens_in_memory();
  EXPECT_EQ(order_of(dot), dots);
  EXPECT_EQ(order_of(line), lines);
}

TEST_F(ScreenCache, ProceduresAreNamedByWhatTheyHold) {
  auto name_of = [&](const char* procedure) {
    run(std::string("60 45 ") + procedure + " setscreen");
    return entry().form->key.name;
  };
  std::string name = name_of("{ mul .5 mul }");
  EXPECT_NE(name, "");
  EXPECT_EQ(name_of("{ mul .5 mul } bind"), name);
  // The constants differ only in the seventh decimal, yet the names must differ, or one screen
  // would be taken for the other.
  EXPECT_NE(name_of("{ mul .5000001 mul }"), name);
  EXPECT_NE(name_of("{ true { mul } { pop } ifelse }"), name_of("{ true { pop } { mul } ifelse }"));
  // The empty procedure and the nested exec do not hide a known shape.
  EXPECT_EQ(name_of("{ {} exec { dup mul exch dup mul add 1.0 exch sub } exec }"), "Round");
  // PostScript forbids reading an executeonly procedure, so there is nothing to make a name from.
  EXPECT_EQ(name_of("{ mul .25 mul } executeonly"), "");
}

TEST_F(ScreenCache, SearchesAreKeptAndChecked) {
  const std::string name = "Screens/SCREENCACHESTRUCTS";
  auto ruling = [] {
    // Starting the cache anew makes each call go back to the file.
    search_cache_init();
    found_screen found;
    EXPECT_TRUE(accurate_screen_find({2400, 2400}, 150, 75, ZeroAdjust::none, found));
    return std::tuple(found.achieved_frequency, found.achieved_angle, found.deviated_frequency,
                      found.multiplier);
  };
  auto wanted = ruling();
  const std::string whole = folder_.read(name);
  ASSERT_EQ(whole.size(), 5672u);
  // Found there, it is not written again.
  folder_.write(name, whole + "more");
  EXPECT_EQ(ruling(), wanted);
  EXPECT_EQ(folder_.read(name), whole + "more");
  for (size_t place = 0; place < 36 + 2 * 88; ++place) {
    std::string damaged = whole;
    // The exclusive or changes the byte whatever it was. The result must stay the same whether the
    // damage is noticed or does not matter.
    damaged[place] ^= 0x11;
    folder_.write(name, damaged);
    ASSERT_EQ(ruling(), wanted) << place;
  }
}

}  // namespace
}  // namespace rip
