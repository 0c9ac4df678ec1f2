// A page setup's trap set, from its file to the plates.
#include "tests/server/server.h"

#include <gtest/gtest.h>

#include "app/managers/trap_sets.h"
#include "tests/plugins/tiff_reader.h"

namespace rip {
namespace {

// Its own device does not end the operator's trapping.
constexpr const char* kJob =
    "<< /PageSize [72 72] >> setpagedevice 1 0 0 0 setcmykcolor 0 0 72 72 rectfill "
    "0 0 1 0 setcmykcolor 20.25 0 29.5 72 rectfill "
    "(told ) print [ /TrapSetName /BlackWidth ] { currenttrapparams exch get 9 string cvs print } "
    "forall (\\n) print showpage";

// Two methods have a file of trap sets each: Seamfold holds Wide and Narrow, Edgeward holds Film
// and Own. The tests pick a set by its method and name, as a page setup does.
class TrappingServer : public testing::Test {
 protected:
  TrappingServer() {
    TrapPrefs narrow, wide;
    narrow.name = "Narrow";
    narrow.trap_width = 0;
    wide.name = "Wide";
    wide.trap_width = 4;
    wide.black_width = 6;
    fs::create_directories(server_.dv / "Config/Trapping");
    server_.dv.write("Config/Trapping/Seamfold", text_of({wide, narrow}));
    TrapPrefs film, own;
    film.name = "Film";
    own.name = "Own";
    // Film leaves the black width at its default and Own sets it to 6, so the two show whether the
    // ratio told by a job follows the set: Own must give 6 / 4 = 1.5.
    film.method = own.method = "Edgeward";
    film.trap_width = own.trap_width = 4;
    own.black_width = 6;
    server_.dv.write("Config/Trapping/Edgeward", text_of({film, own}));
  }

  static std::string text_of(const std::vector<TrapPrefs>& sets) {
    return FwCfgFormat(ConfigTreeOf(kTrapSetsRecord, &sets));
  }

  void choose(const std::string& method, const std::string& set) {
    server_.set(Server::kProof, "/CSSID 4 /TrapType (" + method + ") /TrapSet (" + set + ")");
  }

  // As the column "Ink" of the styles says.
  void set_yellow(const std::string& ink) {
    const std::string file = "Config/Factory Settings/Devices/DevCSS/TIFF",
                      key = "/ColorantInkType (";
    std::string styles = server_.dv.read(file);
    // The loop visits every "(Yellow)", not just the first. It goes on from the start of the value
    // just replaced, which lies past that name, so no name is found twice.
    for (size_t at = 0; (at = styles.find("(Yellow)", at)) != styles.npos;) {
      at = styles.find(key, at) + key.size();
      styles.replace(at, styles.find(')', at) - at, ink);
    }
    // The text came from this same file, so a later call finds the ink left by this one and
    // replaces it, whatever it was.
    server_.dv.write(file, styles);
    fs::create_directories(server_.dv / "Config/Devices/DevCSS");
    server_.dv.write("Config/Devices/DevCSS/TIFF", styles);
  }

  // How many pixels of the first row have yellow ink.
  int yellow_of(const std::string& file) {
    // A pixel has four bytes, CMYK, with yellow as the third. The first row starts the data, so 4
    // * x + 2 finds it without knowing the stride.
    const std::vector<uint8_t> data = TiffFile(server_.dv / ("Output/Proof/" + file)).data();
    int count = 0;
    for (size_t x = 0; x < 72; ++x) count += data[4 * x + 2] > 0;
    return count;
  }

  Server server_;
};

TEST_F(TrappingServer, ASetTrapsTheJobsOfItsPageSetup) {
  // A job tells the set's name and then BlackWidth, a ratio to the trap width: 6 / 4 gives
  // "Wide1.5". The yellow bar runs from 20.25 to 49.75 and touches the 30 columns 20 to 49. A trap
  // 4 wide on both sides makes 38, so 30 means that yellow has not spread.
  const struct {
    const char *method, *set, *told;
    int yellow;
    const char* ink = "Normal";
  } kCases[] = {{"Seamfold", "Wide", "Wide1.5", 38},
                {"Seamfold", "Wide", "Wide1.5", 30, "Opaque"},
                {"Seamfold", "Narrow", "Narrow0", 30},
                {"Edgeward", "Film", "Film1.66667", 38},  // the other widths go with the one shown
                {"Edgeward", "Own", "Own1.5", 38},
                {"settrap (Quark)", "Wide", "1", 30}};
  for (const auto& one : kCases) {
    choose(one.method, one.set);
    set_yellow(one.ink);
    fs::remove_all(server_.dv / "Config/Page Setups");
    // The checks below expect a single file and read the one at index 0, so the page of the case
    // before has to go.
    fs::remove_all(server_.dv / "Output");
    server_.drop("job", kJob);
    const std::string said = server_.run();
    EXPECT_EQ(lines_after(said, "told "), one.told) << said;
    ASSERT_EQ(server_.files("Output").size(), 1u) << said;
    EXPECT_EQ(yellow_of(server_.files("Output")[0]), one.yellow) << one.set;
    // Through string_view the texts are compared, not the addresses. The bool counts as 0 or 1:
    // the message must come once for the settrap case and not at all for the others.
    EXPECT_EQ(count_of(said, "makes no traps"), std::string_view(one.told) == "1") << said;
  }
}

TEST_F(TrappingServer, WithoutItsSetOrThePluginAJobFailsAndTheNextOnePrints) {
  const std::string whole = server_.dv.read("Config/Trapping/Seamfold");
  choose("Seamfold", "Wide");
  server_.start();
  server_.wait_for("Publishing");
  int jobs = 0;
  // A file without sets, one cut off after a third of its length, and one with an unbalanced
  // parenthesis. Each replaces the file while the server runs, so the set must be looked up again
  // for each job.
  for (const std::string& file :
       {text_of({}), whole.substr(0, whole.size() / 3), std::string("1 2 ) 3")}) {
    server_.dv.write("Config/Trapping/Seamfold", file);
    server_.drop(std::to_string(++jobs), kJob);
    // Waiting for as many messages as there are jobs so far keeps the next file from replacing
    // this one too early.
    server_.wait_for("Plugin: Ignoring ", jobs);
  }
  EXPECT_EQ(count_of(server_.said(), "Error: Trap set \"Wide\" of Seamfold is missing"), 3)
      << server_.said();
  server_.stop();
  EXPECT_TRUE(server_.files("Output").empty());

  // The failed jobs are still in the spool. They are removed so that the counts below are about
  // the three new jobs only.
  for (const std::string& failed : server_.files("Spool"))
    fs::remove(server_.dv / ("Spool/Proof/" + failed));
  // With the right sets back, the plug-in is all that is missing.
  server_.dv.write("Config/Trapping/Seamfold", whole);
  fs::remove_all(server_.dv / "Extensions/Trapping");
  server_.drop("trapped", kJob);
  server_.drop("never shown", "0 0 9 9 rectfill");
  // This job turns trapping off and so needs no plug-in. The other two must both fail, even the
  // one that has no showpage, which is why the counts are 2.
  server_.drop("plain", "<< /Trapping false >> setpagedevice showpage");
  const std::string said = server_.run();
  EXPECT_EQ(count_of(said, "Trapping plugin not found"), 2) << said;
  EXPECT_EQ(count_of(said, "Error: configurationerror"), 2) << said;
  ASSERT_EQ(server_.files("Output").size(), 1u) << said;
  EXPECT_TRUE(server_.files("Output")[0].ends_with("plain00.TIF"));
}

}  // namespace
}  // namespace rip
