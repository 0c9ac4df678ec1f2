// What remote clients cost a RIP, and how fast it serves them.
// links: rip_remote
#include <algorithm>
#include <fstream>

#include "bench/bench.h"
#include "remote/hooks/hooks.h"
#include "remote/host/read_ahead.h"
#include "tests/remote/stand_ins.h"

namespace rip {
namespace {

// The clock is the monotonic one, so setting the system's time cannot spoil a measurement.
template <typename Work>
double milliseconds(Work work) {
  const int64_t start = platform::monotonic_microseconds();
  work();
  return double(platform::monotonic_microseconds() - start) / 1000;
}

void idle_hooks() {
  constexpr size_t kCalls = 1'000'000;
  // The loop lies inside the timed call, so a million calls of the hook share the cost of one
  // measurement.
  auto row = [](const char* name, auto hook) {
    bench(name, kCalls, [&] {
      for (size_t i = 0; i < kCalls; ++i) hook();
    });
  };
  row("monitor hook, no consumer", [] { remote_monitor_text("a line of some length\n", 1); });
  row("page hook, no consumer", [] { remote_job_ripped_page(1, 1); });
  // The dial is made once, with the lambda, and is not part of the time.
  row("progress hook, no consumer", [dial = RemoteDial{}] { remote_progress_update(dial); });
}

// By the job's own clock, from its first word to its last.
const std::string kBegin = "/begun realtime def ";
// Writes the milliseconds since kBegin to a file and then a full stop. The stop comes last and
// tells the reader that the number is complete.
const std::string kEnd =
    " (%os%taken) (w) file dup realtime begun sub 20 string cvs writestring "
    "dup (.) writestring closefile ";
// Waits for the full stop, since the file may be seen half written. It is then removed, or the
// next call would take the old time for that of its own job.
double time_taken(Site& site) {
  site.server.wait_until([&] { return site.server.dv.read("taken").ends_with('.'); });
  const double taken = std::stod(site.server.dv.read("taken"));
  fs::remove(site.server.dv / "taken");
  return taken;
}

double time_to_talk(Site& site) {
  site.queue("talk", kBegin + "1 1 100000 { (This is line ) print = flush } for" + kEnd);
  return time_taken(site);
}

// The same job runs on two servers, one of them with consumers, and the result is the ratio of
// their times.
void monitor_lines() {
  Site quiet, heard;
  quiet.start();
  heard.start();
  for (const char* name : {"a", "b", "c", "stuck"}) {
    const Served<MonitorListener> listener{Process(name)};
    // Only the consumer named "stuck" is held; the other three go on taking lines.
    listener->journal.hold(name == std::string("stuck"));
    heard.monitor->register_consumer_1(listener);
  }
  // The servers take turns and the best of five counts, so a disturbance of the machine hardly
  // shows. 1e9 is just a start above any real time.
  double alone = 1e9, followed = 1e9;
  for (int i = 0; i < 5; ++i) {
    alone = std::min(alone, time_to_talk(quiet));
    followed = std::min(followed, time_to_talk(heard));
  }
  bench_value("100,000 lines", alone, "ms");
  bench_value("with four consumers, one stuck", followed / alone, "times");
}

// Linux gives the highest resident size as VmHWM and the present one as VmRSS, both in kilobytes;
// the larger counts. The result is 0 if the file cannot be read.
double peak_megabytes(const Server& server) {
  std::ifstream status("/proc/" + std::to_string(server.process()) + "/status");
  double kilobytes = 0;
  for (std::string word; status >> word;) {
    if (double value; (word == "VmHWM:" || word == "VmRSS:") && status >> value)
      kilobytes = std::max(kilobytes, value);
  }
  return kilobytes / 1024;
}

// 4,404,019,200 bytes, which is more than 32 bits hold, hence the LL.
constexpr int64_t kSize = 4200LL << 20;

// For a process of its own: the ORB calls its own servants directly.
void print_bare_rate(const std::string& reference) {
  const HostInterface::File_var file = object_at<HostInterface::File>(reference);
  const double taken = milliseconds([&] {
    ULong count = ReadAhead::kChunkSize;
    // By the CORBA mapping the returned sequence belongs to the caller, so it is deleted at once;
    // otherwise the whole file would pile up in memory.
    for (int64_t at = 0; at < kSize; at += count) delete file->read_bytes_1(to_words(at), count);
  });
  // Bytes per millisecond divided by 1,000 are megabytes per second: the file in 4,404 ms gives
  // about 1,000.
  std::printf("%f\n", kSize / taken / 1000);
}

void host_file() {
  Site site;
  site.start();
  const TsnTypes::OctetString blanks = octets(std::string(ReadAhead::kChunkSize, ' '));
  const Served<HostFileServant> file(TsnSystem::ServerInfo{}, std::vector<std::string>{"huge"},
                                     FileContent{kSize, [=](int64_t, ULong& count) {
                                                   // The sequence only borrows the buffer, as it is
                                                   // made without the release argument, so no blanks
                                                   // are copied for a read. The buffer is that of the
                                                   // lambda's own copy, which must outlive the reply,
                                                   // and count must not exceed kChunkSize.
                                                   return TsnTypes::OctetString(
                                                       count, count,
                                                       const_cast<uint8_t*>(blanks.get_buffer()));
                                                 }});
  // Starts this program again with the reference as its argument; main then only prints the bare
  // rate, which is read from its output.
  const double bare = std::stod(output_of(platform::program_path() + " " + reference_of(file)));
  // Reads until readstring reports the end with false. 65,000 stays below the 65,535 bytes a
  // PostScript string may have.
  const std::string job = kBegin + "/f (%hostserver%" + reference_of(file) + ") (r) file def " +
                          "/s 65000 string def { f s readstring exch pop not { exit } if } loop" +
                          kEnd;
  const Served<HostFileServant> reader(TsnSystem::ServerInfo{}, std::vector<std::string>{"reader"},
                                       FileContent::of(job));
  site.rip->uni_queue_hostserver_file_8(reader, uni_string("Proof"), {});
  bench_value("bare read_bytes_1", bare, "MB/s");
  bench_value("a host file of 4.4 GB", kSize / time_taken(site) / 1000, "MB/s");
  bench_value("the RIP's memory after it", peak_megabytes(site.server), "MB");
}

void commands() {
  Site site;
  site.start();
  // The word is flushed before the endless loop begins, so once it is seen the job is surely
  // running while the commands are timed.
  site.queue("endless", "(\nlooping) = flush { } loop");
  site.server.wait_for("looping");
  double longest = 0;
  for (int i = 0; i < 20; ++i) {
    // The slowest call counts, since an average would hide a single long wait.
    longest = std::max(longest, milliseconds([&] { site.progress->progress_update_time_2(); }));
  }
  bench_value("slowest of 20 commands during a job", longest, "ms");
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  if (count > 1) return rip::print_bare_rate(arguments[1]), 0;
  rip::idle_hooks();
  // The rows below need servers of their own, and their times would mean nothing under Valgrind.
  if (RUNNING_ON_VALGRIND) return 0;
  rip::monitor_lines();
  rip::host_file();
  rip::commands();
}
