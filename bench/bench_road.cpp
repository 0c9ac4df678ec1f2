// What the road from a folder to TIFF files costs beside the painting and the writing themselves.
// `bench_road plates` measures only those.
#include <cstdio>
#include <cstdlib>

#include "platform/process.h"
#include "tests/server/server.h"

namespace rip {
namespace {

// Two folders up from the program, where bin/runjob is looked for.
const std::string kBuild = fs::path(platform::program_path()).parent_path().parent_path();

template <typename Work>
double milliseconds(Work work) {
  const int64_t start = platform::monotonic_microseconds();
  work();
  return double(platform::monotonic_microseconds() - start) / 1000;
}

// Flushed at once, because the next row can take minutes and other processes write in between.
void row(const std::string& name, double value, const char* unit) {
  std::printf("%s\t=%.1f %s\n", name.c_str(), value, unit);
  std::fflush(stdout);
}

// A word of one of the files that Linux has on a process.
double figure(const Server& server, const char* file, int word) {
  std::ifstream text("/proc/" + std::to_string(server.process()) + "/" + file);
  std::string found;
  for (int i = 0; i <= word; ++i) text >> found;
  return std::stod(found);
}
double processor_milliseconds(const Server& server) {
  // The first word is the time spent on the processor, in nanoseconds.
  return figure(server, "schedstat", 0) / 1e6;
}
double resident_kilobytes(const Server& server) {
  // The second word is the resident size in pages, here of 4 KB.
  return figure(server, "statm", 1) * 4;
}

// Without reading all that it has said, again and again.
void wait_for_file(Server& server, const std::string& name) {
  while (!fs::exists(server.dv / name)) platform::sleep_milliseconds(1);
}

// From the job's first word to its last file.
double through_server(Server& server, const std::string& job, int pages) {
  // The job lies in the folder before the server starts and its first act is to create "begun".
  // Timing starts at that file, so the start-up is left out, and ends when the TIFF of the last
  // page appears. The folder must hold neither file beforehand, or a wait would end at once.
  server.drop("j", "(%os%begun) (w) file closefile " + job);
  server.start();
  wait_for_file(server, "begun");
  const double taken = milliseconds(
      [&] { wait_for_file(server, "Output/Proof/" + std::to_string(pages) + ". j00.TIF"); });
  // Stopped here so that the caller can change the server's files before another run.
  server.stop();
  return taken;
}

double through_runjob(const std::string& job, const std::string& options) {
  TestFolder folder;
  auto run = [&](const std::string& text) {
    folder.write("j", text);
    const std::string command = kBuild + "/bin/runjob --discard " + options + " " + folder / "j";
    return milliseconds([&] { return std::system(command.c_str()); });
  };
  // The time for an empty job is taken off, so that starting the process does not count.
  return run(job) - run("");
}

// The best of three.
void compare(const std::string& name, const std::string& setup, const std::string& options,
             const std::string& job, int pages) {
  double whole_road = 1e9, alone = 1e9;
  for (int i = 0; i < 3; ++i) {
    // A fresh server for each turn, so no output of the last one is taken for new.
    Server server;
    server.dv.write("PageBuffers/CNTL", "");
    server.set(Server::kProof, setup);
    whole_road = std::min(whole_road, through_server(server, job, pages));
    alone = std::min(alone, through_runjob(job, options));
  }
  row(name + ": folder to TIFF", whole_road, "ms");
  row(name + ": runjob alone", alone, "ms");
}

// Setup and options must describe the same plate: 8.25 by 11.75 inches are 594 by 846 points.
void plates() {
  const std::string setup =
      "/CSSID 1 /HWResolution [2400 2400] /PageSize [8.25 11.75] /TiffCompress (CCITT Group 4)";
  const std::string options = "--raster mono --dpi 2400 --size 594 846";
  // 81 lines of type, from 20 to 820 points in steps of 10, with the phrase eight times on each.
  const std::string text =
      "/Times-Roman 9 selectfont 20 10 820 { 20 exch moveto 8 { (Ink on paper, 0123 ) show } "
      "repeat } for showpage";
  // A screen of 150 lines to the inch under a ramp of 1,000 by 1,000 samples. The row is filled
  // once with values from 0 to 249 and handed out again for every line, so the job itself does
  // little.
  const std::string picture =
      "150 45 { 180 mul cos exch 180 mul cos add 2 div } setscreen 594 846 scale "
      "1000 1000 8 [1000 0 0 1000 0 0] /row 1000 string def "
      "0 1 999 { row exch dup 4 idiv put } for { row } image showpage";
  compare("a plate", setup, options, text, 1);
  compare("a screened plate", setup, options, picture, 1);
  compare("the same in one strip", setup + " /TiffFormat (Single strip)", options, picture, 1);
}

std::string small_pages(int count) {
  return std::to_string(count) + " { 9 9 40 40 rectfill showpage } repeat";
}

void start_and_idle() {
  Server server;
  server.run();
  row("start-up", milliseconds([&] { server.start(), server.wait_for("Publishing"); }), "ms");
  // Lets the work of starting die down before the first reading.
  platform::sleep_milliseconds(200);
  const double before = processor_milliseconds(server);
  const double idle = milliseconds([] { platform::sleep_milliseconds(3000); });
  // Divided by the time that really passed, which can be longer than the sleep asked for: 30 ms of
  // work in 3,000 ms are 1 %.
  row("idle", (processor_milliseconds(server) - before) / idle * 100, "% of a core");
}

void many_jobs(int count) {
  Server server;
  server.start();
  double first = 0;
  for (int done = 0; done < count; done += 250) {
    // The next 250 jobs are dropped only when the spool is empty. They make no page, so what grows
    // is the cost of a job itself.
    for (int i = 0; i < 250; ++i) server.drop(std::to_string(done + i), "1 pop");
    server.wait_until([&] { return server.files("Spool").empty(); });
    // Read after the second lot, at 500 jobs, so that what the server allocates once is not taken
    // for growth. A count of 250 or less would never set it.
    if (done == 250) first = resident_kilobytes(server);
  }
  row("growth over " + std::to_string(count) + " jobs", resident_kilobytes(server) - first, "KB");
}

// Times the same 200 pages twice, first alone and then with held pages before them. The first run
// also leaves the page buffer that the held ones are made from.
void many_held_pages(int count) {
  constexpr int kPages = 200;
  Server server;
  server.dv.write("PageBuffers/CNTL", "");
  row("a page", through_server(server, small_pages(kPages), kPages) / kPages, "ms");
  std::string held;
  // Numbers from 1,000 on stay clear of the 200 pages of the first run.
  for (int number = 1000; number < 1000 + count; ++number) {
    char name[32];
    std::snprintf(name, sizeof name, "PageBuffers/%08X.PGB", number);
    // Hard links give each held page a file with a real page in it, without writing its data
    // again. The name is the number in hexadecimal: 1,000 becomes 000003E8.
    fs::create_hard_link(server.dv / "PageBuffers/00000000.PGB", server.dv / name);
    held += " " + std::to_string(number);
  }
  // The pages left by the first run are held as well.
  for (int number = 0; number < kPages; ++number) held += " " + std::to_string(number);
  server.dv.write("PageBuffers/CNTL", "/ThroughPut << /Held [" + held + "] >>");
  // The files of the first run have to go, or the second would find "begun" and its last TIFF at
  // once and measure nothing.
  fs::remove_all(server.dv / "Output");
  fs::remove(server.dv / "begun");
  row("a page behind " + std::to_string(count) + " held ones",
      through_server(server, small_pages(kPages), kPages) / kPages, "ms");
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  // The work is another process's: there are no instructions to count.
  const char* preloaded = std::getenv("LD_PRELOAD");
  if (preloaded && std::string(preloaded).find("vgpreload") != std::string::npos) return 0;
  plates();
  if (count > 1 && std::string(arguments[1]) == "plates") return 0;
  start_and_idle();
  compare("500 small pages", "/CSSID 2", "--raster gray --dpi 72 --size 72 144", small_pages(500),
          500);
  many_held_pages(10000);
  many_jobs(10000);
}
