// Jobs that a program with windows or clients asks for. Each test is such a program.
#include <gtest/gtest.h>

#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/preferences.h"
#include "app/shell/shutdown.h"
#include "app/shell/start_up.h"
#include "tests/server/server.h"

namespace rip {
namespace {

// Answers the log.
std::string run_requests(
    Server& server, const std::vector<JobRequest>& requests,
    const std::function<void()>& prepare = [] {}) {
  // The program runs in a child process, so the hooks, the environment and the alarm set below
  // never touch the test or the tests after it. The child has no answer to return: it ends inside
  // boot_gui_rip, and the parent reads the log once it is gone.
  if (const pid_t program = fork()) {
    int status = 0;
    waitpid(program, &status, 0);
    EXPECT_EQ(status, 0);
    return server.dv.read("LOGFILE");
  }
  // A program that hangs is ended by the signal after 100 seconds. Its status is then not 0, and
  // the parent fails instead of waiting for ever.
  alarm(100);
  setenv("RIP_DV", server.dv.path().c_str(), 1);
  // A job asks for its own end by printing this, so the interrupt comes at a known point of the
  // job and not after a guessed time.
  operator_side.show_monitor_text = [](std::string_view text) {
    if (text.starts_with("kill me")) RequestJobInterrupt();
  };
  operator_side.reached = [&](ShellStage stage) {
    if (stage != ShellStage::booted) return;
    // Runs before anything is queued, so a test can still change preferences or replace the hooks,
    // between_jobs among them.
    prepare();
    for (const JobRequest& request : requests) queue_job_request(request);
    StartGuiJobQueue();
  };
  operator_side.between_jobs = [] {
    // Takes one request a time. It asks to quit only when no request is left and no page is still
    // on its way out.
    if (!TakeJobRequest() && !IsOutputDue()) QuitIfIdle(true);
  };
  boot_gui_rip({}, 1);
}

TEST(Requests, RunWithTheirOverridesAndCanBeKilled) {
  Server server;
  server.dv.write("tell",
                  "(told ) print /extra where { pop extra length } { 0 } ifelse = showpage");
  // The inner loop is caught by stopped and begun again, so an interrupt that acts as an ordinary
  // error would not end this job.
  server.dv.write("stubborn", "(kill me) = flush { { { } loop } stopped } loop");
  const std::string file = "%/%" + server.dv / "tell";
  const std::string log =
      run_requests(server, {{file, "Proof", "/extra (" + std::string(20000, 'x') + ") def"},
                            {"stubborn"},
                            {"missing"},
                            {file},
                            {.file = "tell", .kind = JobRequestKind::list_fonts}});
  // Three of the five requests run "tell". The override reaches the first of them only, with its
  // full 20000 characters, and the other two find no /extra.
  EXPECT_EQ(lines_after(log, "told "), "20000; 0; 0") << log;
  EXPECT_EQ(lines_after(log, "%%[ Error: "),
            "interrupt ]%%; undefinedfilename; OffendingCommand: file ]%%");
  // The request that lists fonts runs "tell" as well but leaves no picture. Both files are page 1
  // of the same name, so the counter at the end tells them apart.
  EXPECT_EQ(server.files("Output"), (std::vector<std::string>{"1. tell00.TIF", "1. tell01.TIF"}));
}

// What is no known format stays in its folder.
TEST(Requests, AFileWhoseJobIsKilledDoesNotRunAtTheNextStart) {
  Server server;
  server.drop("plot", "(kill me) = flush { } loop");
  // There are no requests here, so the usual hook could quit before the folder is looked at. This
  // one waits until the log names the file.
  const std::string log = run_requests(server, {}, [&] {
    StartJobQueue(kChannelSource);
    operator_side.between_jobs = [&] {
      if (count_of(server.dv.read("LOGFILE"), "plot")) QuitIfIdle(true);
    };
  });
  EXPECT_EQ(count_of(log, "File \"plot\" failed after 0 pages: interrupt"), 1) << log;
  server.drop("next", "%!\nshowpage");
  server.start();
  server.wait_for("File \"next\"");
  server.stop();
  // A second run of the file would print its words again and then loop, so the count shows that
  // the file in Spool was passed over.
  EXPECT_EQ(count_of(server.said(), "kill me"), 0) << server.said();
  EXPECT_EQ(server.files("Spool"), std::vector<std::string>{"plot"});
}

TEST(Requests, AnOperatorMayHaveADirectPageAgain) {
  Server server;
  server.set("ConfigureRIP", "/PageBuffering (Single)");
  server.dv.write("page", "showpage");
  run_requests(server, {{"page"}}, [] {
    ui_preferences.hold_and_reprint = true;
    // The answers are yes, yes and no, as the counter goes 1, 2, 3. The page itself and two more
    // make three files.
    operator_side.ask = [asked = 0](const std::string&, bool) mutable { return ++asked < 3; };
  });
  EXPECT_EQ(server.files("Output").size(), 3u);
}

}  // namespace
}  // namespace rip
