// The operator's RIP, as the tests of the managers run it.
#include "tests/managers/office.h"

#include <cmath>
#include <complex>
#include <numbers>
#include <sstream>

#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/throughput.h"
#include "app/shell/start_up.h"
#include "framework/config/config_files.h"
#include "framework/control.h"
#include "framework/gui/alerts.h"
#include "framework/gui/dialog.h"
#include "framework/locale.h"
#include "tests/calibration/judge.h"

namespace rip {

// Averages over the pixels, where 0 is full ink and 255 is none; a value of 128 counts as about
// 0.498. The edges are cut to whole pixels: from 0.05 to 0.45 of a width of 72 are the columns 3
// to 31. A rectangle without pixels gives 0 / 0, which isn't a number and fails a comparison.
double Film::ink(double x0, double y0, double x1, double y1) const {
  double sum = 0, count = 0;
  for (int y = int(y0 * height); y < int(y1 * height); ++y) {
    for (int x = int(x0 * width); x < int(x1 * width); ++x, ++count) {
      // A char may be signed, so without the cast light pixels could count as negative.
      sum += 1 - uint8_t(pixels.at(size_t(y) * size_t(width) + size_t(x))) / 255.0;
    }
  }
  return sum / count;
}

// Multiplies a square of the film with a wave of the ruling and angle asked for, and sums it up.
// Marks that repeat with the wave add up, others cancel out. The film has to reach at least the
// margin and the side of the square in both directions.
double Film::strength_of_screen(double lines_a_pixel, double degrees) const {
  constexpr int kMargin = 100;
  constexpr double kWaves = 6;  // more would tell a plain screen's ruling from the one asked for
  // Six waves fit in the square: at 0.0625 lines a pixel it is 96 pixels wide.
  const int side = int(kWaves / lines_a_pixel);
  double best = 0;
  // Which way an angle turns depends on whether rows count downwards or upwards, so both signs are
  // tried and the stronger one counts.
  for (const double angle : {degrees, -degrees}) {
    const std::complex<double> wave = std::polar(lines_a_pixel, angle * std::numbers::pi / 180);
    std::complex<double> sum;
    for (int y = 0; y < side; ++y) {
      for (int x = 0; x < side; ++x) {
        // Ink counts 1 and bare film -1, so an even tint of a half sums up to about nothing.
        const double mark = pixels.at(size_t((y + kMargin) * width + x + kMargin)) ? -1 : 1;
        sum += mark * std::polar(1.0, 2 * std::numbers::pi * (x * wave.real() + y * wave.imag()));
      }
    }
    // A pure cosine of height 1 has a mean product of a half with its own wave, so twice the mean
    // gives 1.
    best = std::max(best, 2 * std::abs(sum) / (side * side));
  }
  return best;
}

Office::Office() {
  server_.set("Page Setups/Plates", "/PageSize [1 2] /PaperType (Other)");
  server_.set(Server::kProof, "/PaperType (Other)");
}

// Runs the script in a forked child, so nothing that it changes in memory comes back. What is left
// between two calls is the data folder, and a second call therefore shows what was really stored.
// The child's failures come back only as its exit status.
void Office::work(const std::function<void()>& script) {
  // Text still in the buffers would be copied by the fork and written twice.
  std::fflush(nullptr);
  const pid_t child = fork();
  if (child == 0) be_the_rip(script);
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  // After a kill it says that no channel is to start.
  fs::remove(server_.dv / "Config/GeneralPreferences");
}

// Sets up the program as at its start, but with the operator's side in the hands of the test, and
// never returns. Alerts and questions become real boxes that the script has to answer.
void Office::be_the_rip(const std::function<void()>& script) noexcept {
  // The child ends with the test program, and the alarm ends it if a script hangs; the status is
  // then not zero.
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  alarm(280);
  setenv("RIP_DV", server_.dv.path().c_str(), 1);
  FpControlInit({.caption = "test"});
  FpLocaleInit();
  start_test_gui();
  // monitor_ is emptied by said(), while all_ keeps the whole text, for the order of the films and
  // for the printout after a failure.
  operator_side.show_monitor_text = [&](std::string_view text) { all_ += text, monitor_ += text; };
  operator_side.show_alert = [](const std::string& text) {
    FxSysMessageBox(FxAlertKind::warning, text);
  };
  operator_side.show_fatal = [](const std::string& text) { ADD_FAILURE() << text; };
  operator_side.ask = [](const std::string& question, bool usual) {
    return FxSysQuestion(FxAlertKind::question, usual, question);
  };
  operator_side.pump = [] { return FcControlPumpIfIdle(), false; };  // the driver never rests
  // Each turn between jobs is counted; the start and finish_jobs wait for this number to grow.
  operator_side.between_jobs = [&] {
    ++idle_turns_;
    FcControlPumpMessages();
  };
  // The fork also copies failures from before. The log is printed only if this script has added
  // the first one.
  const bool had_failed = HasFailure();
  drive([] { boot_gui_rip({}, kCfgRipserver); },
        [&](Driver& driver) {
          op = &driver;
          // Waits for the first turn between jobs, so that the script meets a program that has
          // started.
          driver.wait_until([&] { return idle_turns_ > 0; });
          driver.run(EnableOutput);
          script();
          // A script has to close each dialog that it opened; if a message is left, its text is
          // shown.
          EXPECT_EQ(driver.title(), "") << (driver.has_alert() ? driver.text("message") : "");
          if (HasFailure() && !had_failed) std::printf("%s", all_.c_str());
          std::fflush(nullptr);
          // _exit writes out no buffers, hence the flush before it. It also runs no destructors,
          // so the copied fixture doesn't clean up what the parent still uses.
          _exit(HasFailure());
        });
  std::abort();
}

// The "#" is looked at first, so a row's name may hold a "=". Otherwise the first "=" divides the
// choice from its entry.
void Office::follow(const Texts& steps) {
  for (const std::string& step : steps) {
    const size_t sign = step.find('=');
    if (step[0] == '#') {
      select(step.substr(1));
    } else if (sign != step.npos) {
      op->choose(step.substr(0, sign), step.substr(sign + 1));
    } else {
      op->click(step);
    }
  }
}

void Office::select(const std::string& name, const std::string& list) {
  const Texts rows = op->rows(list);
  // Takes the first row that is the name, begins with it as a cell, or has it as second cell after
  // at most one character. "Roll" is found in "|Roll||1.00" at 0 and in ">|Roll||1.00" at 1, but
  // not in a later cell.
  const auto found = std::ranges::find_if(rows, [&](const std::string& row) {
    return row == name || row.starts_with(name + "|") || row.find("|" + name + "|") < 2;
  });
  ASSERT_NE(found, rows.end()) << name << " is not among " << testing::PrintToString(rows);
  op->select_rows(list, {int(found - rows.begin())});
}

// Leaves two dialogs open, the manager and the page setup, so callers mostly end with "ok" twice.
void Office::open_page_setup(const std::string& name) {
  op->run(OpenPageSetupManager);
  select(name);
  op->click("edit");
}

void Office::save_as(const std::string& name) {
  op->click("ok");
  // If the setup is refused, a message is up instead of this dialog, and its text tells why.
  ASSERT_EQ(op->title(), "Save Setup") << (op->has_alert() ? op->text("message") : "");
  op->type("text", name);
  op->click("ok");
}

void Office::choose_small_pages(const std::string& width, const std::string& height) {
  op->click("layout");
  op->choose("/PaperType", "Other");
  op->enter("/PageSize[0]", width);
  op->enter("/PageSize[1]", height);
  op->click("ok");
}

void Office::finish_jobs() {
  // With 5 turns so far it takes a seventh, so at least one whole turn lies between the call and
  // the end of the wait.
  const int turns = idle_turns_ + 1;
  EXPECT_TRUE(op->wait_until([&] {
    // With output off the page buffers are kept, and waiting for them to go would never end.
    const bool is_out = !IsOutputEnabled() || server_.files("PageBuffers", ".PGB").empty();
    const bool is_idle = !TakeJobRequest() && is_out;
    // A dialog that opens ends the wait too, since only the script can answer it.
    return FxModalDepth() > 0 || (idle_turns_ > turns && is_idle);
  }));
}

// Each job is written to the same file, so one has to be finished before the next. It is also why
// the films of all jobs are named after "job.ps".
void Office::print(const std::string& job, const std::string& page_setup) {
  server_.dv.write("job.ps", job);
  op->run(PrintFile);
  op->choose("extra", page_setup);
  op->choose_files({server_.dv / "job.ps"});
  finish_jobs();
}

std::vector<Film> Office::take_films() {
  std::vector<Film> films;
  // The paths are gathered before the first file is renamed, so the walk through the folder isn't
  // disturbed.
  std::vector<fs::path> paths;
  for (const auto& entry : fs::recursive_directory_iterator(server_.dv.path())) {
    if (entry.path().extension() == ".TIF") paths.push_back(entry.path());
  }
  // The order is that of the last mention on the monitor, as names may come again from job to job.
  // A file that wasn't mentioned comes last.
  std::ranges::sort(paths, {}, [&](const fs::path& path) { return all_.rfind(path.filename()); });
  for (const fs::path& path : paths) {
    // Under this name the file no longer ends with .TIF, so the next call passes over it, and the
    // commands below need no quoting. The film keeps its former name.
    fs::rename(path, server_.dv / "film");
    Film& film = films.emplace_back(Film{path.filename(), shell(server_.dv, "tiffinfo film")});
    // Any kind of TIFF becomes a gray map with one byte a pixel, so ink() can read them all alike.
    std::istringstream file(shell(server_.dv, "tifftopnm film | ppmtopgm | pamdepth 255"));
    std::string word;
    file >> word >> film.width >> film.height >> word;
    // After the header's last number comes one whitespace character, and then the pixels.
    film.pixels = file.str().substr(size_t(file.tellg()) + 1);
  }
  return films;
}

void Office::look_at(const std::string& name) {
  EXPECT_THAT(op->flaws(), IsEmpty()) << name;
  const FxRect rect = op->window_rect();
  // The window has to fit on a small screen of 1366 by 720.
  EXPECT_TRUE(rect.width <= 1366 && rect.height <= 720) << name;
  if (const char* folder = getenv("SHOTS")) op->save_picture(folder + ("/" + name + ".png"));
}

std::map<std::string, std::string> Office::settings() const {
  std::map<std::string, std::string> files;
  for (const auto& entry : fs::recursive_directory_iterator(server_.dv / "Config")) {
    const std::string name = fs::relative(entry.path(), server_.dv.path());
    // The names are relative to the data folder, so they begin with "Config/". The files left out
    // here don't count as settings.
    const bool is_setting = !name.ends_with("WindowPositions") && !name.ends_with("JobID") &&
                            !name.ends_with("inUse") && !name.starts_with("Config/Factory");
    if (entry.is_regular_file() && is_setting) files[name] = server_.dv.read(name);
  }
  return files;
}

}  // namespace rip
