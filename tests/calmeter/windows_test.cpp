// calmeter as its operator works it.
#include "tools/calmeter/windows.h"

#include "tests/calmeter/calmeter_folder.h"
#include "tests/gui/fixture.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using testing::EndsWith;
using testing::Not;

// Each test plays an operator against the running windows. The constructor fills the folder,
// work() opens the windows on it, and the test compares what they show with what ends up in
// caldata/import and in "calls", where the steps of the instrument are listed in order.
class CalmeterWindows : public GuiTest {
 protected:
  CalmeterWindows() {
    namespace fs = std::filesystem;
    for (const char* name : {"caldata/trgetpnd", "caldata/trgetmap"})
      fs::create_directories(tool / name);
    fs::copy(in_project("resources/dv/Config/Targets/DeviceRGB"), tool / "caldata/trgetmap/T");
    // A plain text sort would put Target10 before Target9, so begin_reading() also checks that the
    // pending list goes by number.
    for (const char* name : {"caldata/trgetpnd/Target9", "caldata/trgetpnd/Target10"}) {
      // Systems and filters pair up by position, colorant by colorant: Red can be read as Default
      // StatusT or Visual XYZ, Green and Blue as Cyan StatusT. The fourth, None, has empty lists
      // and gets no row in the Colorants window.
      tool.write(name,
                 "/PendingInfo << /MappedTargetName (T) /NegativePrint false /CalmeterType 2 "
                 "/Device (D) /Profile (P) /ColorSpace [(Red) (Green) (Blue) (None)] "
                 "/MeasurementSystems [[(StatusT) (XYZ)] [(StatusT)] [(StatusT)] []] "
                 "/MeasurementFilters [[(Default) (Visual)] [(Cyan)] [(Cyan)] []] "
                 "/DefaultMeasurementSystem (StatusT) >>");
    }
  }

  // The folder has to be configured before the script can find targets. A failed ASSERT inside the
  // script leaves just that lambda, so Exit is still chosen and the windows close.
  void work(const std::function<void(Driver&)>& script) {
    drive([&] { run_calmeter_windows(tool.own()); },
          [&](Driver& op) {
            op.choose_menu({"File", "Configure..."});
            op.type("/DravinelFolder", tool.path());
            look(op);
            op.click("ok");
            script(op);
            op.choose_menu({"File", "Exit"});
          });
  }
  // A failed ASSERT returns from here and not from the caller, which goes on with the wrong window
  // in front.
  static void await(Driver& op, const std::string& title) {
    ASSERT_TRUE(op.wait_until([&] { return op.title() == title; })) << title;
  }
  // Returns the text of the alert that was answered, for the caller to compare. ASSERT cannot
  // stand in a function that returns a value, hence EXPECT.
  static std::string answer(Driver& op, const std::string& button) {
    EXPECT_TRUE(op.wait_until([&] { return op.has_alert(); }));
    return op.answer(button);
  }
  static void look(Driver& op) {
    EXPECT_THAT(op.flaws(), IsEmpty()) << op.title();
    if (const char* folder = getenv("PICTURES_IN"))
      op.save_picture(folder + ("/" + op.title()) + ".png");
  }
  static void begin_reading(Driver& op) {
    op.choose_menu({"File", "Read Target"});
    await(op, "Pending Measurements");
    EXPECT_THAT(op.rows("pending"), ElementsAre("Target9", "Target10"));
    look(op);
    op.click("ok");
    await(op, "Colorants");
  }

  CalmeterFolder tool;
};

TEST_F(CalmeterWindows, ChosenStripsAreReadAndAJammedOneAgain) {
  tool.write("orders", "reading R100 1 2 3 4\nreading B100 1 2 3 4\njam B50 1");
  work([&](Driver& op) {
    begin_reading(op);
    op.choose("measurement", "Visual XYZ");
    // Rows count from 0, so this is Green, and "measure" switches it off. The choice of Visual XYZ
    // before it went to Red, the row current at the start.
    op.select_rows("colorants", {1});
    op.click("measure");
    EXPECT_THAT(op.rows("colorants"),
                ElementsAre("Red|Visual XYZ", "Green|(not measured)", "Blue|Cyan StatusT"));
    look(op);
    op.click("ok");
    EXPECT_EQ(answer(op, "yes"),
              "Target: RGB 21 steps;\n'Red' strip [1] may now be measured.\nConfirm to proceed.");
    // Strips keep the number of their colorant: Blue is still strip 3 although Green is left out.
    EXPECT_THAT(answer(op, "yes"), HasSubstr("'Blue' strip [3]"));
    EXPECT_EQ(answer(op, "ok"), "Strip reader Error: paper jam");
    EXPECT_EQ(answer(op, "yes"), "Error occured whilst reading strip - retry?");
    await(op, "Output File");
    look(op);
    op.type("name", "");
    op.click("ok");
    EXPECT_EQ(answer(op, "ok"), "The RIP may now import the linearization data");
  });
  const std::string file = tool.read("caldata/import");
  EXPECT_THAT(file, HasSubstr("#Colorants: 2\n"));
  EXPECT_THAT(file, HasSubstr("\"R100\",1.000000,2.000000,3.000000\n"));
  // Of the four values ordered for a patch, the XYZ reading of Red exports the first three, while
  // Blue through Cyan exports the second alone.
  EXPECT_THAT(file, HasSubstr("#Filter: Cyan\n#Readings: 21\n\"B100\",2.000000\n"));
  EXPECT_THAT(tool.read("calls"), HasSubstr("R0\nend 0\n"));
  // After the jam at B50 the strip starts again from B100 instead of going on where it stopped.
  EXPECT_THAT(tool.read("calls"), HasSubstr("B50\nB100\n"));
  // "end 0" closes a strip that another one follows, "end 1" the last.
  EXPECT_THAT(tool.read("calls"), EndsWith("B0\nend 1\nclose\n"));
}

TEST_F(CalmeterWindows, AbortAndExitWorkInTheMiddleOfAStrip) {
  tool.write("orders", "slow -1");
  work([&](Driver& op) {
    for (bool aborts : {true, false}) {
      begin_reading(op);
      op.click("ok");
      answer(op, "yes");
      // Waiting for this text makes sure that the strip is under way, with R100 as its latest
      // call, before the menu is used.
      ASSERT_TRUE(op.wait_until([&] { return op.text("strip").ends_with("Red, patch 1 of 21"); }));
      look(op);
      EXPECT_THAT(op.menu({"File"}),
                  ElementsAre("(Purge...)", "-", "(Configure...)", "Abort Target", "-", "Exit"));
      // On the second round the strip is left running, so that the Exit chosen by work() is what
      // interrupts it.
      if (!aborts) return;
      op.choose_menu({"File", "Abort Target"});
      // Entry 3 changes between "Abort Target" and "Read Target", which tells when the abort is
      // complete.
      ASSERT_TRUE(op.wait_until([&] { return op.menu({"File"}).at(3) == "Read Target"; }));
      EXPECT_THAT(tool.read("calls"), EndsWith("R100\nend 1\n"));
    }
  });
  EXPECT_THAT(tool.read("calls"), EndsWith("R100\nend 1\nclose\n"));
  EXPECT_EQ(tool.read("caldata/import"), "");
}

TEST_F(CalmeterWindows, ConfigurePurgeAndAbout) {
  work([&](Driver& op) {
    for (const char* button : {"cancel", "ok"}) {
      // On the second round this proves that "cancel" wrote nothing.
      EXPECT_THAT(tool.read("calmeter.d/cmconfig"), Not(HasSubstr("Film")));
      op.choose_menu({"File", "Configure..."});
      EXPECT_EQ(op.text("/MeasuringInstrument"), "Strip reader");
      op.choose("/MeasuringInstrument", "Film meter");
      op.click(button);
    }
    EXPECT_THAT(op.text("instrument"), EndsWith("Film meter"));
    EXPECT_THAT(tool.read("calmeter.d/cmconfig"), HasSubstr("/MeasuringInstrument (Film meter)"));
    op.choose_menu({"Help", "About Calmeter..."});
    look(op);
    op.click("ok");
    op.choose_menu({"File", "Purge..."});
    EXPECT_EQ(op.answer("yes"), "Purge Pending Measurements List ?");
    op.choose_menu({"File", "Read Target"});
    EXPECT_EQ(answer(op, "ok"), "No pending measurements to take");
  });
}

}  // namespace
}  // namespace rip
