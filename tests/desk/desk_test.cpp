// An operator at a whole RIP, through its windows only.
#include "app/shell/windows/desk.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <set>
#include <source_location>
#include <sstream>

#include "app/shell/channels/input_channels.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/queue_edits.h"
#include "app/shell/output/throughput.h"
#include "app/shell/start_up.h"
#include "app/shell/windows/dials.h"
#include "app/shell/windows/output_controller.h"
#include "app/shell/windows/views.h"
#include "framework/config/config_files.h"
#include "framework/control.h"
#include "framework/data_folders.h"
#include "framework/gui/pixel_view.h"
#include "framework/gui/toolkit.h"
#include "framework/locale.h"
#include "tests/calibration/judge.h"
#include "tests/server/server.h"
#include "tests/tools/driver.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

// Seconds, for a job that must not use them up while it waits.
constexpr const char* kShortLimit = " 3 statusdict /setjobtimeout get exec ";
// Milliseconds for wait(), half a second more than the three seconds above.
constexpr int kLongerThanThat = 3500;
// The first is also the label of a menu in the main window, so menu({kMain, ...}) uses it in a
// second sense.
const std::string kMain = "Corvel RIP", kController = "Output Controller";
// It ends in showpage, so each copy of it in a job makes a page of its own.
constexpr const char* kDrawing =
    "0 1 0 0 setcmykcolor 0 0 moveto 72 144 lineto 72 0 lineto fill 0.6 0 0.3 0 setcmykcolor "
    "/Times-Bold 40 selectfont 2 110 moveto (Rg) show showpage";

// Runs a RIP with its windows in a forked child and works it through a driver. work() forks,
// be_the_rip() starts the RIP and waits until it has come to rest or asks something, and then the
// script runs and leave() ends the child. Failures in the child reach the test as its exit status.
// The data folder outlives the child: files written before work() are what the RIP starts with,
// the test can look at them afterwards, and a second work() is a restart on what the first has
// left.
class Desk : public testing::Test, public Server {
 protected:
  // From the start to a kill, unless the script ends the program.
  void work(const std::function<void()>& script) {
    // Text still in the buffer would be copied by the fork and printed by both processes.
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) be_the_rip(script);
    int status = 0;
    waitpid(child, &status, 0);
    // The raw status is 0 only after an ordinary exit with 0, so a child that was killed by a
    // signal fails here too.
    EXPECT_EQ(status, 0);
  }

  // Files that are there at the start would be asked about.
  void drop_later(const std::string& name, const std::string& text,
                  const std::string& channel = "Proof") {
    // It is set in the parent and run in the child. It stays set for later calls of work() in the
    // same test, so a test that restarts the RIP and wants no second copy of the job has to give
    // another one.
    at_start_ = [=, this] { drop(name, text, channel); };
  }

  // It returns only when the condition holds; otherwise it ends the child, so what follows may
  // rely on it. The default argument takes the line of the caller, which for the helpers below is
  // the line in the helper.
  void until(const std::function<bool()>& holds,
             std::source_location at = std::source_location::current()) {
    if (op->wait_until(holds)) return;
    ADD_FAILURE_AT(at.file_name(), int(at.line())) << "waited in vain under " << op->title();
    leave();
  }
  // It counts in the whole log, so a text that was said earlier counts as well. To wait for a
  // repetition, give the total number expected.
  void until_said(const std::string& text, int times = 1) {
    until([&] { return count_of(dv.read("LOGFILE"), text) >= times; });
  }
  void menu(const Texts& labels) {
    op->use_window(kMain);
    op->choose_menu(labels);
  }
  // The channels end some time after the command. Tests that later wait for RunningJobSources() to
  // become 0 again have to begin with none running.
  void stop_inputs() {
    menu({"Input Queue", "Stop Input Queue"});
    until([] { return RunningJobSources() == 0; });
    op->run([] {});
  }
  // The first letter chooses the queue: "active" is the active one, anything else the held one.
  // The number has to match exactly. Pages can be queued before their job is over, hence the
  // second wait. The controller stays the window in use.
  void until_rows(const char* list, size_t count) {
    op->use_window(kController);
    until([&] {
      return GetQueue(list[0] == 'a' ? kActiveQueue : kHeldQueue).entries.size() == count;
    });
    until([] { return !IsJobRunning(); });
    op->run([] {});
  }
  void wait(int milliseconds) {
    // The end is worked out once, when the lambda is made, not at each test of the condition.
    until([end = GuiClock() + milliseconds] { return GuiClock() >= end; });
  }
  // The stand-in imagesetter takes what is dropped into Proof, at once.
  void use_setter(const std::string& keys = "") {
    add_plugin("setter_plugin", "Devices/Setter");
    set(kProof,
        "/PageBufferType (Setter) /CSSID 3 /HWResolution [100 100] /CurrentCassette 1 "
        "/FrequencyIndex 0 " +
            keys);
    set("Cassette Manager", "/Remaining 1000.0");
    set("Media Manager", "/OnLineDeveloper true");
    // It replaces the file as a whole, so a test that wants output disabled at the start has to
    // write its own after this call.
    dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 /OutputDisabled false >>");
  }
  // Numbers 2 and 3.
  void add_cassettes() {
    std::string rolls;
    // The setter's page setup says cassette 1, so a page that asks for 2 or 3 finds the wrong one.
    // Messages then name it by its letter, (B) for number 2.
    for (const char* roll : {"/Number 1 /Name (A)", "/Number 2 /Name (B)", "/Number 3 /Name (C)"}) {
      rolls += "<< " + std::string(roll) +
               " /PagesSinceCut 0 /JustCutMedia false /Width 12.0 /Remaining 1000.0 /Exposed 0.0 "
               "/MediaType () >> ";
    }
    set("Cassette Manager", "/Cassette [ " + rolls + "]");
  }
  void choose_setter() {
    // The menu bears the name of the chosen device: it is called Preview before this choice and
    // Setter after it.
    menu({"Preview", "Select Device..."});
    const Texts devices = op->rows("list");
    op->select_rows("list", {int(std::ranges::find(devices, "Setter") - devices.begin())});
    op->click("ok");
    menu({"Setter", "Select Cassette..."});
    op->select_rows("list", {0});
    op->click("ok");
  }
  static size_t count_running() {
    return size_t(std::ranges::count(InputChannels(), true, &InputChannel::running));
  }
  // It finds the first visible window whose title begins with the text, or null. As the beginning
  // has to match, "Roam 1" does not find "Reduced Roam 1".
  static FxDialogRecord* window(const std::string& title) {
    for (FxDialogRecord* dialog : FxOpenDialogs()) {
      if (FxDialogIsVisible(*dialog) && dialog->items[0].label.starts_with(title)) return dialog;
    }
    return nullptr;
  }
  void until_window(const std::string& title) {
    until([&] { return window(title); });
    op->use_window(title);
  }
  // With SHOTS=FOLDER it leaves a picture there.
  void look_at(const std::string& name) {
    // The check for flaws is made on every call, whether pictures are wanted or not.
    EXPECT_THAT(op->flaws(), IsEmpty()) << name;
    if (const char* folder = getenv("SHOTS")) op->save_picture(folder + ("/" + name + ".png"));
  }
  // The most by which the view's top left corner differs from a netpbm picture.
  int difference(const std::string& title, const std::string& command) {
    // The command's output is turned into a PPM with 8 bits per channel: a magic word, width,
    // height and greatest value as text, then the bytes in the order red, green, blue.
    std::istringstream file(shell(dv, command + " | ppmtoppm | pamdepth 255"));
    std::string word;
    int width = 0, height = 0, most = 0;
    file >> word >> width >> height >> word;
    // One white space character stands between the header and the pixels. Left unread, it would
    // shift every byte by one.
    file.get();
    // A command that failed leaves no size. 256 is more than two bytes can differ by, so it fails
    // against any tolerance.
    if (width == 0) return 256;
    std::vector<uint32_t> pixels(size_t(width * height));
    (*window(title))["view"].paint({{0, 0, width, height}, pixels.data(), width});
    for (const uint32_t pixel : pixels) {
      // The file is read once per channel, so the shifts must go in the order of its bytes, with
      // red in bits 16 to 23.
      for (int shift : {16, 8, 0})
        most = std::max(most, std::abs(int(pixel >> shift & 255) - file.get()));
    }
    return most;
  }
  // It ends the child without the RIP's orderly shutdown, as a crash would. _exit also skips
  // destructors and exit handlers, which belong to the parent's copy of the test; it does not
  // flush either, so that is done first. The log is printed only if something has failed.
  [[noreturn]] void leave() {
    if (HasFailure()) std::printf("%s", dv.read("LOGFILE").c_str());
    std::fflush(nullptr);
    _exit(HasFailure());
  }

  // Set in the child once the driver runs. In the parent it stays null, so code after work() can
  // look only at files.
  Driver* op = nullptr;
  // Command line of the RIP, to be filled before work().
  Texts arguments;

 private:
  std::function<void()> at_start_;

  // An exception that leaves the script ends the child with a bad status, because of noexcept.
  // Otherwise it would unwind into the child's copy of the test runner.
  [[noreturn]] void be_the_rip(const std::function<void()>& script) noexcept {
    // The child dies with its parent, and the alarm ends it if it hangs, so that no RIP is left
    // behind.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    alarm(280);
    std::setvbuf(stdout, nullptr, _IONBF, 0);
    // Set after the fork, so these reach the child alone. The second keeps settings in the user's
    // own home out of the test.
    setenv("RIP_DV", dv.path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", (dv / "home").c_str(), 1);
    FpControlInit({.caption = "test"});
    FpLocaleInit();
    start_test_gui();
    ConnectWindows();
    // The handlers are wrapped here and below, so ConnectWindows() has to come first: each wrapper
    // keeps the earlier handler and calls it.
    operator_side.pump = [pump = operator_side.pump] { return pump(), false; };  // it never rests
    // When a script makes the RIP quit, leave() is never reached. The last stage is therefore the
    // place where earlier failures are turned into a bad status.
    operator_side.reached = [reached = operator_side.reached](ShellStage stage) {
      if (stage == ShellStage::closed && HasFailure()) _exit(1);
      if (stage != ShellStage::closed) reached(stage);
    };
    bool idle = false;
    // Once the window has been seen between jobs this stays true, even after the window has gone.
    operator_side.between_jobs = [&] { idle = window("About") || idle; };
    drive([&] { boot_gui_rip(arguments, kCfgRiphost); },
          [&](Driver& driver) {
            op = &driver;
            // A start may also stop at a question, which the script has to answer first. The two
            // input channels are awaited only if it has not.
            until([&] { return idle || FxModalDepth() > 0; });
            if (idle) until([] { return count_running() == 2; });
            if (at_start_) at_start_();
            op->run([] {});
            script();
            leave();
          });
    // Reached if the driver returns, which no script should bring about; the status is then bad.
    std::abort();
  }
};

TEST_F(Desk, PagesAreHeldReorderedChangedAndReprinted) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 /OutputDisabled true >>");
  drop_later("a", "4 { 0 0 9 9 rectfill showpage } repeat");
  work([&] {
    until_rows("active", 4);
    EXPECT_EQ(op->text("status") + op->text("active_items"), "Disabled4");
    // Two rows are selected, and information is offered for one page at a time. Dragging one row
    // of a selection takes the whole selection along, so pages 2 and 4 move together.
    op->select_rows("active", {1, 3});
    EXPECT_FALSE(op->is_enabled("info"));
    op->drag("active", 1, "held", 0);
    EXPECT_THAT(op->rows("held"), ElementsAre(" |2. a", " |4. a"));
    op->select_rows("active", {1});
    // A selection in one list clears that in the other.
    EXPECT_THAT(op->selected_rows("held"), IsEmpty());
    op->drag("active", 1, "active", 0);
    EXPECT_THAT(op->rows("active"), ElementsAre(" |3. a", " |1. a"));
    look_at("output_controller");

    op->click("info");
    look_at("page_info");
    op->enter("copies", "2");
    op->click("negative");
    op->click("locked");
    op->click("whole_job");
    op->click("colours");
    op->choose("colour", "Orange");
    EXPECT_THAT(op->rows("list")[0], HasSubstr("|1.000|0.500|0.000|Orange"));
    // 2 is out of range and refused. 0.9 is accepted, but no longer is the red of Orange, so the
    // name changes to Other.
    op->enter("red", "2");
    EXPECT_THAT(op->answer(), HasSubstr("between 0.000 and 1.000"));
    op->enter("red", "0.9");
    EXPECT_EQ(op->text("colour"), "Other");
    look_at("roam_colour");
    op->click("ok");
    op->click("configure");
    op->click("ok");
    op->click("ok");
    op->run([] {});
    EXPECT_THAT(op->rows("active"), ElementsAre("*|3. a", " |1. a"));

    op->select_rows("held", {0});
    op->click("remove");
    EXPECT_THAT(op->answer("yes"), StartsWith("Are you sure"));
    // The button works both ways: output was disabled at the start, and this click turns it on.
    // Pages 1 and 3 then go out and join page 4 among the held.
    op->click("disable");
    until_rows("held", 3);
    // One file of page 1 and two of page 3, which was given two copies.
    EXPECT_EQ(files("Output").size(), 3u);
    // For each file it prints the brightest pixel and the one in the top left corner. Page 1 has a
    // bare corner, 255 and 255. Both copies of page 3 are negative: the corner is 0 and the
    // painted square is the 255.
    EXPECT_EQ(shell(dv,
                    "for f in Output/*/[13]*; do tifftopnm -quiet \"$f\" | pamsumm -max -brief;"
                    "tifftopnm -quiet \"$f\" | pamcut 0 0 1 1 | pamsumm -max -brief; done"),
              "255\n255\n255\n0\n255\n0\n");
    // Dragging a held page back to the active queue prints it again: a fourth file, and three held
    // pages as before.
    op->select_rows("held", {0});
    op->drag("held", 0, "active", 0);
    until([&] { return files("Output").size() == 4; });
    until_rows("held", 3);
    op->choose("delete", "Always");
    EXPECT_THAT(op->answer("yes"), StartsWith("Unlocked pages exist"));
    // The locked page 3 is the one that remains.
    until_rows("held", 1);
  });
}

TEST_F(Desk, RoamShowsWhatTheFileHas) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 /OutputDisabled false >>");
  set("ConfigureRIP", "/MinReducedRoamWidth 150");
  set("ConfigureRIP", "/BandSize 64");
  const char* setups[] = {"/CSSID 1", "/CSSID 3", "/CSSID 2 /NegativePrint true",
                          "/CSSID 2 /NegativePrint false"};
  // The digit is used twice: less '1' it is the index of the setup, less '0' the number of pages
  // held by then.
  for (const char* style : {"1", "2", "3", "4"}) {
    SCOPED_TRACE(style);
    set(kProof, "/HWResolution [600 600] " + std::string(setups[*style - '1']));
    for (const char* old : {"Output", "Config/Page Setups", "Config/GeneralPreferences"}) {
      fs::remove_all(dv / old);
    }
    const std::string runs = "<< /RunLength true /ValuesPerComponent 256 >> setpagedevice ";
    drop_later("a", (*style == '4' ? runs : "") + "0 40 translate 1 0.5 scale " +
                        kDrawing);  // with blank bands
    work([&] {
      until_rows("held", size_t(*style - '0'));
      op->select_rows("held", {*style - '1'});
      op->click("roam");
      EXPECT_EQ(op->text("status"), "ROAMING...");
      EXPECT_FALSE(op->is_enabled("remove"));
      until_window("Roam 1. a");
      // The view has to match the file pixel for pixel.
      EXPECT_EQ(difference("Roam 1", "tifftopnm -quiet Output/*/*"), 0);
      op->drag("view", 100, 300, 100, 100);
      FxPixelView& view = *FxViewOf((*window("Roam 1"))["view"]);
      // The content follows the pointer: drawn from 300 up to 100, it shows what lies 200 lines
      // further down.
      EXPECT_EQ(view.visible().y, 200);
      op->drag("view", 5, 0, 5, 0, true);
      EXPECT_EQ(view.visible().y, 0);
      look_at("roam" + std::string(style));

      op->choose_menu({"Roam", "Reduced Roam"});
      until_window("Reduced Roam 1. a");
      EXPECT_THAT(op->title(), HasSubstr("600H*600V dpi)  [1:4]"));
      // Sixteen pixels are averaged into one, and the two programs may round differently.
      EXPECT_LE(difference("Reduced",
                           "tifftopnm -quiet Output/*/* | pamdepth -quiet 255 | "
                           "pamscale -quiet -linear -reduce 4"),
                2);
      op->drag("view", 75, 150, 75, 150, true);
      EXPECT_EQ(view.visible().y, 600 - view.visible().height / 2);
      op->use_window("Roam 1");
      op->close_window();
      // Closing the full view leaves the reduced one open, and it still counts as a roam view.
      EXPECT_TRUE(IsRoamViewOpen());
      op->use_window("Reduced");
      op->press("Ctrl+W");
      EXPECT_FALSE(IsAnyViewOpen());
    });
  }
}

TEST_F(Desk, PlatesAreSwitchedAndADamagedOneIsReported) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /OutputDisabled true >>");
  set("Page Setups/Plates", "/PageSize [1 4] /HWResolution [600 600]");
  set("ConfigureRIP", "/BandSize 64");
  drop_later("a",
             std::string("0 0 9 9 rectfill 0 1 0 0 setcmykcolor 0 150 9 9 rectfill ") + kDrawing,
             "Plates");
  work([&] {
    until_rows("active", 4);
    op->select_rows("active", {0, 1, 2, 3});
    op->click("roam");
    until_window("Roam 1. a (CMYK 600H*600V dpi)");
    look_at("roam_plates");
    op->drag("view", 5, 590, 5, 590, true);
    op->choose_menu({"Roam", "Options..."});
    // Taken before the plate is switched off, to compare the same place afterwards.
    const uint32_t magenta = op->pixel("view", 580, 100);
    op->use_window("Roam Options");
    op->select_rows("list", {0, 1, 2, 3});
    // Off is not offered while all four plates are selected. A double click switches a single one.
    EXPECT_FALSE(op->is_enabled("off"));
    op->double_click("list", 1);
    EXPECT_THAT(op->rows("list"), Contains("Magenta|Off"));
    look_at("roam_options");
    op->use_window("Roam 1");
    EXPECT_NE(op->pixel("view", 580, 100), magenta);

    // The second buffer file is the plate that has just been switched off. Cut to 100 bytes, it
    // still exists, but its bands can no longer be read.
    const fs::path file = dv / ("PageBuffers/" + files("PageBuffers", ".PGB")[1]);
    fs::resize_file(file, 100);
    op->use_window("Roam Options");
    op->click("on");
    // To a band that has not been read.
    op->run([] { FxViewOf((*window("Roam 1"))["view"])->scroll_to(0, 900); });
    until([] { return FxModalDepth() > 0; });
    EXPECT_THAT(op->answer(), StartsWith("Error during rectangle drawing"));
    op->use_window("Roam 1");
    op->close_window();
    op->use_window(kController);
    // With the views closed, the damage is met on opening, which gives another message than during
    // drawing.
    op->click("roam");
    EXPECT_EQ(op->answer(), "Error 2 occured whilst trying to roam.");
  });
}

TEST_F(Desk, APreviewHoldsItsJobUntilItIsClosedOrTheJobIsKilled) {
  set(kProof, "/PageBufferType (Preview) /CSSID 1");
  set("ConfigureRIP", "/MinReducedRoamWidth 20");
  // A string object, because two character pointers can't be joined with +.
  const std::string page = kDrawing;
  // Once its window is closed the job goes on, and must still be there to be killed.
  drop_later("a", kShortLimit + page + " (after) = flush " + page +
                      " usertime 2000 add { dup usertime lt { exit } if } loop (never) = flush");
  // The job has three parts: a page and "after", a second page, then a loop of two seconds that
  // gives the kill time to arrive before "never".
  work([&] {
    until_window("Preview ");
    look_at("preview");
    op->use_window(kController);
    EXPECT_EQ(op->text("status"), "PREVIEWING");
    // The three seconds run out while the preview is open. If waiting counted, the job would end
    // in a timeout and never say "after".
    wait(kLongerThanThat);
    op->use_window("Preview ");
    EXPECT_EQ(op->pixel("view", 70, 2) & 0xFFFFFF, 0xFFFFFFu);
    op->choose_menu({"Preview", "Reduced Preview"});
    until_window("Reduced Preview ");
    op->close_window();
    op->use_window(kMain);
    EXPECT_THAT(op->menu({"Input Queue"}), Contains("(Kill Current Job)"));
    // The reduced window has been closed by now, and that did not let the job go on; closing the
    // full one does.
    EXPECT_EQ(count_of(dv.read("LOGFILE"), "after"), 0);
    op->use_window("Preview ");
    op->close_window();
    until_said("after");

    until_window("Preview ");
    op->choose_menu({"Preview", "Reduced Preview"});
    until_window("Reduced Preview ");
    op->use_window("Preview ");
    // This time the reduced window is still open. It has to go along with the full one, as the
    // check for open views below shows.
    op->close_window();
    menu({"Input Queue", "Kill Current Job"});
    until_said("Error: interrupt");
    EXPECT_FALSE(IsAnyViewOpen());
    EXPECT_THAT(dv.read("LOGFILE"), Not(HasSubstr("never")));
    EXPECT_THAT(files("PageBuffers", ".RP0"), IsEmpty());
  });
}

TEST_F(Desk, TheMenusOpenTheManagersAndPrintAFileToThePreview) {
  set(kProof, "/PageBufferType (Preview) /CSSID 1");
  dv.write("job.ps", kDrawing);
  work([&] {
    stop_inputs();
    const std::pair<std::string, std::string> managers[] = {
        {kMain, "Page Setup"},    {kMain, "Device"},      {"Color", "Separations"},
        {"Color", "Color Setup"}, {"Output", "Cassette"}, {"Output", "Calibration"}};
    for (const auto& [title, what] : managers) {
      menu({title, what + " Manager..."});
      EXPECT_THAT(op->title(), HasSubstr(what));
      op->close_window();
      // A manager that stayed open would block the menu in the next round.
      EXPECT_EQ(FxModalDepth(), 0) << what;
    }
    menu({"Output", "Media Manager..."});
    // No device here is media managed, so there is a message in place of a window.
    EXPECT_EQ(op->answer(), "No Media Managed output devices");
    menu({kMain, "Print File..."});
    // This list chooses the page setup for the files.
    op->choose("extra", "Proof");
    op->choose_files({dv / "job.ps"});
    until_window("Preview ");
    op->close_window();
    until([] { return RunningJobSources() == 0; });
  });
}

TEST_F(Desk, AFlatComesOutThoughTheFilesBeforeItAreAborted) {
  set(kProof, "/MediaSaving true /MediaWidth 2 /MediaLength 4 /MediaCenterPageWidth true");
  fs::create_directories(dv / "MediaSavingDir");
  dv.write("PageBuffers/CNTL", "/ThroughPut << /OutputDisabled false >>");
  dv.write("five.ps", "%!\n5 { clippath fill showpage } repeat");
  dv.write("endless.ps", "%!\n(endless) = flush {} loop");
  dv.write("waiting.ps", "%!\n(wrongly) = flush");
  work([&] {
    stop_inputs();
    menu({kMain, "Print File..."});
    op->choose("extra", "Proof");
    op->choose_files({dv / "five.ps", dv / "endless.ps", dv / "waiting.ps"});
    // When this is said, the five pages of the first file are already on the flat, which is not
    // full yet.
    until_said("endless");
    // All three requests are still listed, including the first, whose file has been run.
    until([] { return GetJobRequests().size() == 3; });
    menu({"Print File", "Abort Printing File"});
    // Aborting stops the endless file and forgets the waiting one, but the flat that was begun is
    // still put out.
    until([&] { return !files("Output/Proof", ".TIF").empty(); });
    until([] { return RunningJobSources() == 0; });
  });
  EXPECT_THAT(dv.read("LOGFILE"), Not(HasSubstr("wrongly")));
}

TEST_F(Desk, TheExecutiveAnswersSurvivesAndEnds) {
  work([&] {
    // The answer includes the prompt where the command ends, so the whole reply has come before
    // the next line is typed. The number of turns is limited, and on a miss the check after the
    // loop shows the text there was.
    auto answers = [&](const std::string& line, const std::string& answer) {
      op->type(line);
      op->press("Return");
      for (int turn = 0; turn < 1500 && !op->text("text").ends_with(answer); ++turn) op->run([] {});
      EXPECT_THAT(op->text("text"), testing::EndsWith(answer));
    };
    stop_inputs();
    // Two sessions, because there are two ways to end one: with Ctrl+D, and with quit and Return.
    // The longer checks are made in the first.
    for (const bool by_key : {true, false}) {
      menu({kMain, "Executive"});
      EXPECT_EQ(op->title(), "Select Page Setup to Pre-load");
      op->click("ok");
      until_window("Executive");
      op->focus("text");
      answers("6 7 mul =", "42\nPS>");
      // A long line has to arrive whole, not cut at some buffer's size.
      answers("(" + std::string(600, 'x') + ") length =", "600\nPS>");
      answers("foo", "PS>");
      EXPECT_THAT(op->text("text"), HasSubstr("undefined; OffendingCommand: foo"));
      // Repeated, since the session has to survive each interrupt. The number of messages must
      // grow by one per round.
      for (int time = 1; time <= (by_key ? 4 : 0); ++time) {
        answers("(on) = flush {} loop", "on\n");
        op->run([] {});
        op->press("Alt+.");
        answers("(still) =", "still\nPS>");
        EXPECT_EQ(count_of(op->text("text"), "Error: interrupt"), time);
      }
      look_at("executive");
      if (by_key) {
        // The limit is set within the session, and then nothing is typed for longer than it
        // allows. Waiting at the prompt must not count.
        answers(kShortLimit + std::string("(limited) ="), "limited\nPS>");
        wait(kLongerThanThat);
        answers("(awake) =", "awake\nPS>");
        EXPECT_THAT(op->text("text"), Not(HasSubstr("Error: timeout")));
      }
      if (!by_key) op->type("quit");
      op->press(by_key ? "Ctrl+D" : "Return");
      until([] { return RunningJobSources() == 0 && !window("Executive"); });
      op->run([] {});
    }
  });
}

TEST_F(Desk, AnEndlessJobShowsItsDialAndIsKilled) {
  // The job loops until the file "go" appears, so the windows can be looked at without hurry. The
  // short limit is set only after that.
  drop_later("endless", "(" + std::string(2000, 'x') +
                            "\\377) = flush { (%os%go) status { clear exit } if } loop" +
                            kShortLimit + "(limited) = flush {} loop");
  work([&] {
    until_window("Read Dial");
    look_at("dial");
    op->use_window(kMain);
    // The byte 377 at the end has no character to show and appears as a question mark.
    EXPECT_THAT(op->text("monitor"), HasSubstr(std::string(2000, 'x') + "?"));
    look_at("main_window");
    dv.write("go", "");
    until_said("limited");
    menu({kMain, "Quit"});
    // The question stays up for longer than the job's limit. The job must still be there
    // afterwards, to be ended by the interrupt and not by a timeout.
    wait(kLongerThanThat);
    EXPECT_EQ(op->answer("no"), "The RIP is busy:\n  A job is being ripped\nDo you want to quit?");
    op->press("Alt+.");
    until_said("Error: interrupt");
    until([] { return !window("Read Dial"); });
    menu({kMain, "Quit"});
    // With nothing left to do, Quit asks no question and ends the program inside the line above.
    // Coming here means that it did not.
    ADD_FAILURE();
  });
  // The mark of a RIP in use is removed by an orderly end.
  EXPECT_FALSE(fs::exists(dv / "Config/inUse"));
}

TEST_F(Desk, QuitTellsHowManyChosenFilesItForgets) {
  dv.write("first.ps", "%!\n(runs) = flush {} loop");
  for (const char* name : {"second.ps", "third.ps"}) dv.write(name, "%!\n(through) = flush");
  work([&] {
    menu({kMain, "Print File..."});
    op->choose_files({dv / "first.ps", dv / "second.ps", dv / "third.ps"});
    until_said("runs");
    menu({kMain, "Quit"});
    // The file that is being printed counts as well, hence three and not two.
    EXPECT_EQ(op->answer("no"),
              "The RIP is busy:\n  A job is being ripped\n"
              "  3 files chosen in Print File would not be printed\nDo you want to quit?");
    op->press("Alt+.");
    // After "no" nothing has been forgotten: the two other files are printed once the first is
    // interrupted.
    until_said("through", 2);
  });
}

// Each begins with files in the folders, of which a start would tell and ask.
TEST_F(Desk, ARestartThatNobodyHasAskedForAsksNothing) {
  work([&] {
    // An error and three quits, while other jobs may still lie in the folder. Each job has to run,
    // and no question may come up between them.
    drop("failing", "%!\n(runs) = flush nonsense");
    for (const char* name : {"a", "b", "c"}) drop(name, "%!\n(runs) = flush quit");
    until_said("runs", 4);
    until([&] { return files("Spool").empty() && !IsJobRunning(); });
    EXPECT_EQ(FxModalDepth(), 0);

    drop("long", "%!\n(begun) = flush { (%os%go) status { exit } if } loop");
    drop("next", "%!\n(through the renamed one) = flush");
    until_said("begun");
    // Delete and add happen in one go while a job from that channel is running. The settings are
    // copied first, because the reference is not to be used after the deletion. "next" was dropped
    // before the change and has to come through the new channel.
    op->run([] {
      InputChannel& channel = *FindVisibleInputChannel("Proof");
      InputChannelSettings settings = channel.settings;
      settings.name = "Renamed";
      DeleteInputChannel(channel);
      AddInputChannel(settings);
    });
    dv.write("go", "");
    until_said("through the renamed one");
  });
}

TEST_F(Desk, ChannelsAreMadeEditedAndDeleted) {
  fs::create_directories(dv / "Spool/More");
  work([&] {
    menu({kMain, "Input Controller..."});
    until_window("Input Controller");
    // The number of rows is also the index that the new channel will get at the end of the list.
    const size_t count = op->rows("list").size();
    op->select_rows("list", {0});
    op->click("copy");
    look_at("channel");
    // A refused name leaves the dialog open, so the next one can be typed at once. The first is
    // the name that the copy was offered with.
    const std::pair<std::string, const char*> refusals[] = {
        {op->text("name"), "already in use"},
        {"x ", "whitespace"},
        {"(x)", "reserved"},
        {std::string(31, '/'), "too many special"}};
    for (const auto& [name, why] : refusals) {
      op->type("name", name);
      op->click("ok");
      EXPECT_THAT(op->answer(), HasSubstr(why));
    }
    op->type("name", "Zusatz");
    op->choose("setup", "Proof");
    op->click("configure");
    op->enter("102", dv / "Spool/More");
    op->click("ok");
    op->click("ok");
    // The two from the start and the new one.
    until([] { return count_running() == 3; });
    drop("a", "%!\n(through more) = flush", "More");
    until_said("through more");
    op->select_rows("list", {int(count)});
    look_at("input_controller");
    op->click("off");
    EXPECT_THAT(op->rows("list")[count], StartsWith("Zusatz|SpoolFolder|Proof|Off"));
    op->click("edit");
    op->type("name", "Zweit");
    op->click("ok");
    op->select_rows("list", {int(count)});
    EXPECT_THAT(op->rows("list")[count], StartsWith("Zweit|"));
    op->click("edit");
    // The channel is deleted while its dialog is open. OK then has to make a channel from the
    // dialog's values instead of changing one that is gone.
    op->run([] { DeleteInputChannel(*FindVisibleInputChannel("Zweit")); });
    op->type("name", "Dritt");
    op->click("ok");
    op->select_rows("list", {int(count)});
    EXPECT_THAT(op->rows("list")[count], StartsWith("Dritt|"));
    op->click("delete");
    EXPECT_EQ(op->rows("list").size(), count);
  });
}

TEST_F(Desk, AChannelThatIsEditedGoesOnInItsNewFolderOrInTheOldOne) {
  for (const char* folder : {"Spool/New", "Spool/Full"}) fs::create_directories(dv / folder);
  // A file already in the folder makes the RIP ask before it uses the folder.
  dv.write("Spool/Full/old", "(this must not be seen) =");
  work([&] {
    auto move_to = [&](const std::string& setup, const std::string& folder) {
      op->use_window("Input Controller");
      op->select_rows("list", {0});
      op->click("edit");
      op->choose("setup", setup);
      op->click("configure");
      op->enter("102", dv / folder);
      op->click("ok");
      op->click("ok");
    };
    // An edited channel takes its new parameters some time after OK. It is ready when those in use
    // equal those in the settings and no call is under way.
    auto until_changed = [&] {
      until([] {
        const InputChannel& proof = *FindVisibleInputChannel("Proof");
        return proof.parameters == proof.settings.parameters && !proof.channel_class->call;
      });
    };
    menu({kMain, "Input Controller..."});
    until_window("Input Controller");
    move_to("Plates", "Spool/New");
    until_changed();
    drop("a", "%!\n(through the new folder) = flush", "New");
    until_said("through the new folder");
    EXPECT_THAT(dv.read("LOGFILE"), HasSubstr("Setup loaded: \"Plates\""));

    move_to("Proof", "Spool/Full");
    until([&] { return op->has_alert(); });
    EXPECT_THAT(op->answer("no"), HasSubstr("Proceed although already files in"));
    until_changed();
    // "No" was the answer, so the channel has to go on watching the folder it had.
    drop("b", "%!\n(through the old one) = flush", "New");
    until_said("through the old one");
  });
  EXPECT_THAT(dv.read("Config/Inputs"), HasSubstr("Spool/New"));
}

TEST_F(Desk, TheRipIsConfiguredAndAsksWhetherToReprint) {
  work([&] {
    stop_inputs();
    for (const char* item : {"About Corvel RIP", "Language..."}) {
      menu({kMain, item});
      look_at(item);
      op->click("ok");
    }
    menu({kMain, "Configure RIP..."});
    // The field is in minutes and the file in seconds: 5 is accepted and saved as 300.
    op->enter("/JobTimeout", "4");
    op->click("ok");
    EXPECT_THAT(op->answer(), HasSubstr("between 5 and 9999"));
    op->enter("/JobTimeout", "5");
    op->choose("/PageBuffering", "Single");
    look_at("configure_rip");
    op->click("options");
    op->enter("/BandSize", "256");
    look_at("configure_options");
    op->click("ok");
    op->click("ok");
    EXPECT_THAT(op->answer("no"), StartsWith("Some changes require reboot"));
    for (const char* line : {"/JobTimeout 300", "/MinMemoryForSys -1", "/BandSize 256"}) {
      EXPECT_THAT(dv.read("Config/ConfigureRIP"), HasSubstr(line));
    }
    menu({"Output", "Hold and Reprint"});
    // With single buffering there are no queues, and so no controller window.
    EXPECT_FALSE(window(kController));
    op->click("start");
    // The channels were announced once at the start already, so a second announcement shows the
    // restart.
    until_said("Publishing SpoolFolder channel Plates", 2);
    drop("a", kDrawing);
    // "Yes" prints the page again and brings the question back; "no" ends it. That makes two
    // files.
    for (const char* button : {"yes", "no"}) {
      until([] { return FxModalDepth() > 0; });
      EXPECT_EQ(op->answer(button), "Re-print page?");
    }
    until([&] { return files("Output").size() == 2; });
  });
}

TEST_F(Desk, AnImagesetterBlinksCountsDownFeedsAndCuts) {
  use_setter();
  set("Cassette Manager", "/Remaining 100.0");
  work([&] {
    choose_setter();
    op->press("Ctrl+3");
    // At 100 lines per inch this is a feed of three inches.
    until_said("setter: fed 300 lines");
    drop("a",
         "<< /OutputDeviceParameters << /SetterStatus 16#3050 /SetterTimes 1 >> >> "
         "setpagedevice showpage");
    // The fault makes the RIP disable output by itself.
    until([] { return !IsOutputEnabled(); });
    // Both icons have to be seen in turn, which is the blinking.
    for (const char* icon : {"status_normal", "status_paperjam"}) {
      until([&] { return (*window(kController))["icon"].shown.text == icon; });
    }
    op->use_window(kController);
    look_at("paper_jam");
    // Output is off because of the fault, so this click turns it on again.
    op->click("disable");
    until_rows("held", 1);
    op->use_window("Media Monitor");
    EXPECT_LE(std::stod(op->text("length")), 95);
    look_at("media_monitor");

    op->use_window(kController);
    op->double_click("held", 0);
    op->enter("exposure", "55");
    op->click("layout");
    op->enter("/Margins[1]", "0.5");
    op->click("ok");
    op->click("ok");
    op->drag("held", 0, "active", 0);
    // A margin of 0.5 inch at 100 dots per inch is 50.
    until_said("exposure 55, cassette 1, margins 0 50 ");
    until_rows("held", 1);
    op->double_click("held", 0);
    op->choose("device", "TIFF");
    // A device that writes files has no cassette to choose.
    EXPECT_FALSE(op->is_enabled("cassette"));
    op->click("ok");
    op->drag("held", 0, "active", 0);
    // The file can be there before the page has left the output queue, so both are awaited.
    until([&] { return files("", ".TIF").size() == 1 && !GetQueue(kOutputQueue).total_size; });
    op->run([] {});
    menu({"Setter", "Cut media with feed"});
    until_said("setter: cut after");
  });
}

TEST_F(Desk, APageOnItsWayIsPicturedStoppedAndHeld) {
  use_setter("/PageSize [40 80]");
  set("ConfigureRIP", "/BandSize 64 /PrinterBuffer 1024");
  drop_later("a",
             "<< /OutputDeviceParameters << /SetterStalls 2 >> >> setpagedevice "
             "2 { clippath fill showpage } repeat");
  work([&] {
    const FxControlItem& picture = (*window(kController))["page"];
    until([&] { return picture.shown.shapes.size() == 4; });  // paper, exposed, waiting, frame
    until_rows("active", 1);
    look_at("being_output");
    op->select_rows("output", {0});
    EXPECT_FALSE(op->is_enabled("remove") || op->is_enabled("roam"));
    op->click("info");
    EXPECT_FALSE(op->is_enabled("copies"));
    op->click("ok");
    // A page that is going out can still be taken back: the device drops it, it lands among the
    // held and stays selected, and the next page starts.
    op->drag("output", 0, "held", 0);
    until_said("setter: dropped 1. a");
    until([] { return !GetQueue(kOutputQueue).entries.empty(); });
    op->run([] {});
    EXPECT_THAT(op->rows("held"), ElementsAre(" |1. a"));
    EXPECT_THAT(op->selected_rows("held"), ElementsAre(0));
    op->select_rows("output", {0});
    // Put back into the active queue, the page is dropped by the device and then sent again, so it
    // ends as exposed. With the first page that makes two drops.
    op->drag("output", 0, "active", 0);
    until_said("setter: exposed 2. a");
    EXPECT_EQ(count_of(dv.read("LOGFILE"), "setter: dropped"), 2);
  });
}

TEST_F(Desk, WithoutQueuesTheOutputDialShowsWhatTheDeviceHasTaken) {
  use_setter("/PageSize [40 80]");
  set("ConfigureRIP", "/BandSize 64 /PageBuffering (Single)");
  // The limit is set right before showpage, so that its three seconds would fall on the wait for
  // the device.
  drop_later("a",
             "<< /OutputDeviceParameters << /SetterStalls 1 >> >> setpagedevice clippath fill" +
                 std::string(kShortLimit) + "showpage");
  work([&] {
    until_window("Output Dial");
    EXPECT_EQ(op->text("name"), "Setter");
    const FxControlItem& picture = (*window("Output Dial"))["page"];
    until([&] { return picture.shown.shapes.size() == 4; });
    wait(kLongerThanThat);
    op->use_window(kMain);
    op->press("Alt+.");
    until_said("setter: dropped 1. a");
    // An interrupt and not a timeout: the job was still alive after the wait.
    until_said("Error: interrupt");
  });
}

TEST_F(Desk, OnlyThePageThatWasReportedFindsItsCassetteMounted) {
  use_setter();
  add_cassettes();
  // One page for cassette 2 and one for cassette 3, while cassette 1 is mounted. Output therefore
  // stops at the first page.
  drop_later("a", "[2 3] { << exch /Cassette exch >> setpagedevice showpage } forall");
  work([&] {
    until_rows("active", 2);
    until([] { return !IsOutputEnabled(); });
    op->run([] {});
    op->drag("active", 0, "held", 0);
    // Turning output on again means that the reported cassette has been mounted. That was number
    // 2, but its page is now held, so the page for number 3 is reported in turn and nothing is
    // exposed.
    op->click("disable");
    until([] { return !IsOutputEnabled(); });
    op->run([] {});
    EXPECT_EQ(count_of(dv.read("LOGFILE"), "setter: exposed"), 0);
    // Now number 3 is the one that was reported, and its page goes out.
    op->click("disable");
    until_said("setter: exposed 2. a");
    until_said("cassette 3");
  });
}

class DeskWithoutQueues : public Desk, public testing::WithParamInterface<const char*> {};
// The tests are named by index, because test names may not contain the spaces and brackets of
// these values.
INSTANTIATE_TEST_SUITE_P(All, DeskWithoutQueues, testing::Values("Single (if required)", "Single"),
                         [](const auto& info) { return std::to_string(info.index); });

TEST_P(DeskWithoutQueues, AJobWaitsUntilItsDeviceHasBeenPutRight) {
  use_setter();
  add_cassettes();
  set("ConfigureRIP", "/PageBuffering (" + std::string(GetParam()) + ")");
  work([&] {
    const auto answer = [&](const char* button) {
      until([] { return FxModalDepth() > 0; });
      return op->answer(button);
    };
    const std::string plates = "<< /Cassette 2 >> setpagedevice 2 { showpage } repeat ";
    drop("a", plates);
    EXPECT_THAT(answer("no"), StartsWith("A page was not output: wrongcassette (B)\n"));
    // "No" fails the job before a page is out, and it does not count as mounting the cassette: the
    // next job is asked about the same one.
    until_said("File \"a\" failed after 0 pages: wrongcassette (B)");
    EXPECT_EQ(count_of(dv.read("LOGFILE"), "setter: exposed"), 0);

    // After two pages for the wrong cassette, the job has the device report a fault once. The
    // first "yes" therefore lets two pages out and the second lets the job go on.
    drop("b", plates +
                  "<< /OutputDeviceParameters << /SetterStatus 16#3031 /SetterTimes 1 >> >> "
                  "setpagedevice 2 { showpage } repeat");
    EXPECT_THAT(answer("yes"), StartsWith("A page was not output: wrongcassette (B)\n"));
    EXPECT_THAT(answer("yes"), StartsWith("A page was not output: nomedia (B)\n"));
    until_said("File \"b\" gave 4 bare pages");
    // Page 3 is dropped by the fault and sent again, so all four are exposed, in order and none
    // twice.
    EXPECT_EQ(lines_after(dv.read("LOGFILE"), "setter: "),
              "exposed 1. b; exposed 2. b; dropped 3. b; exposed 3. b; exposed 4. b; end of job");
  });
}

TEST_F(Desk, PagesGoOnUnderAQuestionButNotUnderThatOfACut) {
  use_setter();
  // Written after use_setter(), which has put its own version there.
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 1 /OutputDisabled true >>");
  drop_later("a", "2 { showpage } repeat");
  work([&] {
    until_rows("active", 2);
    op->select_rows("active", {0, 1});
    op->click("remove");
    // Output goes on while the question about removing is open. Both pages go out and are deleted
    // before the answer, so "yes" is about pages that no longer exist.
    op->run(EnableOutput);
    until([&] { return files("PageBuffers", ".PGB").empty() && !IsOutputActive(); });
    op->answer("yes");
    EXPECT_THAT(op->rows("active"), IsEmpty());
    EXPECT_FALSE(op->is_enabled("remove"));

    op->click("disable");
    drop("b", "showpage");
    until_rows("active", 1);
    choose_setter();
    menu({"Setter", "Cut media no feed"});
    until([] { return FxModalDepth() > 0; });
    op->run(EnableOutput);
    // Some turns in which the page could go out, if the question about the cut did not hold it
    // back.
    for (int turn = 0; turn < 5; ++turn) op->run([] {});
    op->answer("yes");
    until_said("setter: exposed 1. b");
    EXPECT_THAT(dv.read("LOGFILE"), testing::ContainsRegex("setter: cut after.*exposed 1. b"));
  });
}

TEST_F(Desk, RemovedPagesDoNotComeBackAfterACrash) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /OutputDisabled true >>");
  drop_later("a", "showpage");
  work([&] {
    until_rows("active", 1);
    // With the job's file gone, the restart has nothing to print again.
    until([&] { return files("Spool").empty(); });
    // Removing and ending happen in one call, so the program gets no turn in between to tidy up.
    op->run([&] {
      const uint32_t page = GetQueue(kActiveQueue).entries[0].number;
      RemovePages({&page, 1});
      leave();
    });
  });
  fs::remove(dv / "Config/GeneralPreferences");  // which keeps the inputs off after a crash
  // It replaces the first job, which would otherwise be dropped again at the second start.
  drop_later("b", "");
  work([&] {
    EXPECT_EQ(GetActiveQueueLength() + GetQueue(kHeldQueue).entries.size(), 0u);
    until([&] { return files("PageBuffers", ".PGB").empty(); });
  });
}

TEST_F(Desk, AJobWhosePagesNobodySeesWaitingTellsSo) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /OutputDisabled true /Visible false >>");
  drop_later("a", "showpage showpage");
  work([&] { until_said("Output is disabled, and 2 pages wait in the Output Controller"); });
}

TEST_F(Desk, AStartAsksAboutThePagesThatWait) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /OutputDisabled true >>");
  drop_later("a", "showpage showpage");
  work([&] {
    until_rows("active", 2);
    until([&] { return files("Spool").empty(); });
  });
  // The queue file is changed between the two runs, so that the second start finds waiting pages
  // with output enabled, and has to ask.
  std::string queues = dv.read("PageBuffers/CNTL");
  const std::string disabled = "/OutputDisabled true";
  queues.replace(queues.find(disabled), disabled.size(), "/OutputDisabled false");
  dv.write("PageBuffers/CNTL", queues);
  work([&] {
    EXPECT_EQ(op->answer("no"),
              "The Output Controller's active queue contains 2 pages.\n"
              "Do you want to start outputting them?");
    until_rows("active", 2);
  });
}

TEST_F(Desk, OnASmallScreenAFirstStartHidesNoWindow) {
  constexpr int kFrame = 8, kTitle = 30, kWidth = 1280, kHeight = 768;
  work([&] {
    std::vector<FxRect> places;
    for (const char* title : {"Corvel", "Output", "Media", "About"}) {
      op->use_window(title);
      FxRect place = op->window_rect();
      // The width is 0 for a window that is not there.
      if (place.width == 0) continue;  // the last goes after ten seconds
      // The driver's rectangle is taken without the frame, so room for the borders and the title
      // bar is added.
      place.width += 2 * kFrame;
      place.height += kTitle;
      EXPECT_LE(place.x + place.width, kWidth) << title;
      EXPECT_LE(place.y + place.height, kHeight) << title;
      for (const FxRect& other : places) {
        // A window has to lie wholly to the right of each earlier one or below it. Windows are
        // taken in the order of the list, so this also fixes how they are arranged.
        EXPECT_TRUE(place.x >= other.x + other.width || place.y >= other.y + other.height) << title;
      }
      places.push_back(place);
    }
    EXPECT_GE(places.size(), 3u);
  });
}

TEST_F(Desk, EachStatusBlinksItsOwnIcon) {
  work([&] {
    std::set<std::string> icons;
    for (int32_t code = 1; code <= 161; ++code) {
      const std::string name = PrinterStatusName(code);
      // Codes without a name of their own are called "Error" with something after it. They are
      // skipped, except 161, which has to show the icon for an unknown status.
      if (name.starts_with("Error") && code != 161) continue;
      op->run([code] { ShowPrinterStatus(code); });
      const std::string icon = (*window(kController))["icon"].shown.text;
      op->use_window(kController);
      EXPECT_EQ(op->text("status"), name);
      if (icon != "status_normal") {  // it may have blinked already
        EXPECT_EQ(icon, code == 161 ? "status_unknown" : "status_" + name);
      }
      EXPECT_THAT(gui_resource(icon + ".svg"), HasSubstr("<svg")) << icon;
      // One tick changes the icon, so both halves of the blinking get into the set.
      op->run(TickThroughputWindow);
      icons.insert({icon, (*window(kController))["icon"].shown.text});
    }
    // It guards against a loop that skips nearly all codes and so proves little.
    EXPECT_GE(icons.size(), 30u);
  });
}

TEST_F(Desk, EachDialShowsItsLines) {
  struct {
    int slot;
    std::string title;
    Texts lines;
  } const dials[] = {{0, "Read", {"job", "bytes", "bar", "kill"}},
                     {1, "Halftone", {"percentage", "bar", "kill"}},
                     {2, "Trapping", {"percentage", "bar", "kill"}},
                     {3, "Recombine", {"percentage", "bar", "kill"}},
                     {4, "Output", {"page", "kill"}},
                     {6, "Paint", {"percentage", "bar", "kill"}},
                     {7, "Reduce Roam", {"percentage", "bar", "abort"}},
                     {8, "Input Manager", {}},
                     {9, "Color Rendering", {"percentage", "bar", "kill"}}};
  work([&] {
    for (const auto& [index, title, lines] : dials) {
      ProgressSlot slot;
      // The assignment fills only the base part of the slot. The index and the elapsed time belong
      // to the slot itself and are set after it.
      static_cast<ProgressReport&>(slot) = {3, 0, {1536, 512, 4096}, "name"};
      slot.index = index;
      slot.elapsed = 3725;
      op->run([&] { OpenDial(slot); });
      op->use_window(title + " Dial");
      for (const char* line : {"job", "bytes", "percentage", "bar", "page", "kill", "abort"}) {
        // The check goes both ways: listed lines must be visible, and the others hidden.
        EXPECT_EQ(op->is_visible(line), std::ranges::count(lines, line) > 0) << title << line;
      }
      // 3725 seconds are 1:02:05. 1536 of 4096 is 37.5, shown as 38%, and 1536 bytes are 1.5 Kb,
      // shown as 2Kb.
      EXPECT_EQ(op->text("time") + op->text("percentage") + op->text("bytes"),
                "1:02:0538%2Kb (4Kb)");
      look_at("dial" + std::to_string(index));
      op->run([&] { CloseDial(slot); });
    }
  });
}

TEST_F(Desk, ItEndsInOrderAtAnyDepthOfDialogs) {
  // A termination signal, a hangup and the menu's own command all have to end in the same order.
  const std::function<void()> endings[] = {[] { kill(getpid(), SIGTERM); },
                                           [] { kill(getpid(), SIGHUP); }, FcMenuQuit};
  // Whoever starts the tests may have SIGHUP ignored, and the child would inherit that.
  signal(SIGHUP, SIG_DFL);
  // In place of this file the script makes a folder with something in it, which can't be
  // overwritten. Saving then fails, with an alert.
  const fs::path unwritable = dv / "Config/Media Monitor";
  for (const auto& ending : endings) {
    work([&] {
      menu({kMain, "Input Controller..."});
      until_window("Input Controller");
      op->select_rows("list", {0});
      op->click("edit");
      op->click("configure");
      op->click("102.browse");
      // Three dialogs lie on top of each other: the channel, its configuration and the choice of a
      // folder.
      ASSERT_EQ(FxModalDepth(), 3);
      // An alert that nobody answers must not cost what is saved after it.
      if (&ending != &endings[2] && fs::remove(unwritable))
        fs::create_directories(unwritable / "x");
      op->run(ending);
      // It waits for the program to end. If it does not, the wait runs out and fails.
      until([] { return false; });
    });
    fs::remove_all(unwritable);
    EXPECT_FALSE(fs::exists(dv / "Config/inUse"));
    // Saved after the file that could not be written, so the alert has not stopped the rest.
    EXPECT_THAT(dv.read("Config/GeneralPreferences"), HasSubstr("/StartupQueues 1"));
  }
}

TEST_F(Desk, OutputThatHasWaitedForAManagerIsOnAtTheNextStart) {
  dv.write("PageBuffers/CNTL", "/ThroughPut << /OutputDisabled false >>");
  work([&] {
    menu({"Output", "Cassette Manager..."});
    // An open manager holds output back without changing the operator's setting, and it is the
    // setting that must be saved.
    EXPECT_FALSE(IsOutputAllowed());
    op->run([] { kill(getpid(), SIGTERM); });
    until([] { return false; });
  });
  EXPECT_THAT(dv.read("PageBuffers/CNTL"), HasSubstr("/OutputDisabled false"));
}

TEST_F(Desk, FlatsAreSeenAndPrinted) {
  use_setter("/MediaSaving true /MediaWidth 12");
  dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 0 /OutputDisabled true >>");
  drop_later("a", "3 { 0 0 9 9 rectfill showpage } repeat (done) = flush");
  work([&] {
    until_said("done");
    menu({"Output", "Media Saving"});
    until_window("Media Saving");
    // The first row is the flat and the other three are its pages. That is why Print is refused
    // for row 1 and offered for row 0.
    ASSERT_EQ(op->rows("list").size(), 4u);
    op->click("time_out");
    // Three days are 4320 minutes, so this is one too many.
    op->enter("time", "4321");
    op->click("apply");
    EXPECT_EQ(op->answer(), "Time range is 1 minute to 3 days");
    op->select_rows("list", {1});
    look_at("media_saving");
    EXPECT_FALSE(op->is_enabled("print"));
    op->click("roam");
    until_window("Roam ");
    op->close_window();
    op->use_window("Media Saving");
    op->run([] {});
    op->click("delete");
    EXPECT_EQ(op->rows("list").size(), 3u);
    op->select_rows("list", {0});
    op->click("print");
    until_rows("active", 1);
  });
}

TEST_F(Desk, AnotherLanguageIsChosenAtAFirstStart) {
  fs::remove(dv / "Config/SelLang");
  work([&] {
    EXPECT_THAT(op->answer(), StartsWith("Please select the user-interface language."));
    op->select_rows("list", {1});
    op->click("ok");
    EXPECT_THAT(op->answer("yes"), StartsWith("Selecting this language requires"));
    EXPECT_EQ(op->text("message"), "RIP will boot into Inverted Case on next run. ");
    op->answer();
    // The answer above ends the program, so this line is reached only if it did not.
    ADD_FAILURE();
  });
  // The next start uses the chosen language, in which capitals and small letters are exchanged.
  work([&] {
    op->use_window("oUTPUT cONTROLLER");
    EXPECT_EQ(op->text("status"), "dISABLED");
    look_at("inverted_controller");
    op->use_window("cORVEL rip");
    EXPECT_THAT(op->menu(), Contains("oUTPUT"));
    EXPECT_THAT(op->text("monitor"), HasSubstr("tOTAL mEMORY aVAILABLE: "));
    look_at("inverted_main");
  });
}

TEST_F(Desk, ADamagedTranslationFileIsToldOfOnceAndAnotherLanguageOffered) {
  // The reference leads to the folder's stored name. It is changed in this process before the
  // fork, so the child inherits it, and it has to be put back for the tests that follow.
  std::string& folder = const_cast<std::string&>(FwFindMessagesFolder());
  const std::string shared = std::exchange(folder, dv.path() + "/");
  fs::create_directory(dv / "Message");
  fs::copy(shared + "Message/INV", dv / "Message/INV");
  // The line "Font" has no value and there is no "Local Text", so the header has two faults. Both
  // have to be told of in one message.
  dv.write("Message/ENU", "[Header]\nLocale=ENU\nFont\nUS Text=US:\nend\n");
  work([&] {
    const std::string told = op->answer();
    EXPECT_THAT(told, HasSubstr("Ignoring invalid line in header"));
    EXPECT_THAT(told, HasSubstr("\"Local Text\" not found\nError loading translations file"));
    EXPECT_FALSE(op->has_alert()) << op->text("message");
    EXPECT_THAT(op->rows("list"), ElementsAre("English (United States)", "Inverted Case"));
    // No row has been selected yet.
    EXPECT_FALSE(op->is_enabled("ok"));
    op->click("cancel");
  });
  folder = shared;
}

TEST_F(Desk, AResetAsksAboutEachStore) {
  dv.write("Config/ConfigureRIP", "/ConfigureRIP << /JobTimeout 777 >>");
  arguments = {"-RESET"};
  work([&] {
    EXPECT_EQ(op->answer("yes"), "Revert Corvel RIP from factory defaults?");
    // The number of questions is left open. "Yes" is given for one store alone, the one that was
    // changed.
    while (op->has_alert()) {
      op->answer(op->text("message") == "Revert \"Configure RIP\"?" ? "yes" : "no");
    }
    until_window(kController);
  });
  // The 777 from before the start has given way to the value that the RIP comes with.
  EXPECT_THAT(dv.read("Config/ConfigureRIP"), HasSubstr("/JobTimeout 7200"));
}

TEST_F(Desk, WithoutADisplayItPointsToTheServer) {
  // All three variables are removed, because any of them could still lead the toolkit to a
  // display. The echo adds the exit status to the text.
  EXPECT_EQ(shell(dv, "env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM RIP_DV=. " +
                          in_build("bin/riphost 2>&1; echo $?")),
            "riphost: there is no display; ripserver is the RIP that needs none\n1\n");
}

TEST_F(Desk, OnARealScreenAJobGivesTheServersPixels) {
  // Only the end of the script's output is compared, and on a failure the whole of it appears in
  // the message.
  EXPECT_THAT(shell(dv, in_project("tests/desk/on_a_screen ") + in_build("bin 2>&1")),
              testing::EndsWith("passed\n"));
}

}  // namespace
}  // namespace rip
