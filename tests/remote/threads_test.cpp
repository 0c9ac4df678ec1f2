// The server's parts in the test's own process, for what a whole RIP is too slow or too sound to
// show.
#include "remote/system/threads.h"

#include <gtest/gtest.h>

#include <future>

#include "app/shell/jobs/running_job.h"
#include "app/shell/progress_slots.h"
#include "core/pagedev/page_device.h"
#include "remote/hooks/hooks.h"
#include "remote/hooks/link.h"
#include "remote/notify/channels.h"
#include "remote/server/font_list.h"
#include "tests/remote/stand_ins.h"

namespace rip {
namespace {

using namespace std::chrono_literals;

// Tests the server's command queue, font list and notification channels without a RIP, the test's
// own thread taking the device's part. Requests run on threads of their own and wait until
// drained() empties the queue here, or until their time is up. The Channels fixture starts the
// remote side with little more than a queue to post to; what is then sent as monitor text or
// progress reaches a listener's journal some time later, so the journal is compared only after
// wait_for_delivery().
template <typename Answer>
Answer drained(std::future<Answer> request) {
  while (request.wait_for(1ms) != std::future_status::ready) command_queue_drain(10);
  return request.get();
}

// In one, since queues that are closed stay so.
TEST(Commands, EndWithWhatTheyRaiseOrWithTransient) {
  // The async policy is needed: a deferred future is never ready, and drained() would not end.
  auto outcome = [](std::function<void()> request) {
    return std::async(std::launch::async, raised_by, request);
  };
  EXPECT_EQ(drained(outcome([] { command_queue_run([] { throw std::bad_alloc(); }); })),
            "NO_MEMORY");

  // Answers at once in the device's place. The empty line between the names is not a font.
  remote_services.request_service_interrupt = [](int32_t) {
    rip_font_list_receive("Times\n\nCourier");
  };
  EXPECT_EQ(drained(std::async(std::launch::async, await_font_list, 60s)),
            (std::vector<std::string>{"Times", "Courier"}));
  remote_services.request_service_interrupt = [](int32_t) {};
  rip_font_list_receive("Unasked");
  EXPECT_EQ(drained(outcome([] { await_font_list(20ms); })), "TRANSIENT");

  // The client sends it again, so the first must not run when the device goes on.
  int runs = 0;
  // Nothing drains the queue here, so this request times out; the drain in the next line must then
  // pass it over.
  EXPECT_EQ(outcome([&] { command_queue_run([&] { ++runs; }, 20ms); }).get(), "TRANSIENT");
  EXPECT_EQ(drained(outcome([&] { command_queue_run([&] { ++runs; }); })), "");
  EXPECT_EQ(runs, 1);

  auto command = outcome([] { command_queue_run([] {}); });
  auto listing = outcome([] { await_font_list(1h); });
  platform::sleep_milliseconds(20);
  command_queue_close();
  font_list_close();
  EXPECT_EQ(command.get() + " " + listing.get(), "TRANSIENT TRANSIENT");
}

struct Channels : testing::Test {
  Channels() {
    // Static because remote_server keeps its address after the constructor.
    static constexpr RemoteServer kChannelsAlone = {
        nullptr, [](const RemoteOptions&) -> const char* { return nullptr; },
        nullptr, nullptr,
        nullptr, notify_queue_post};
    remote_server = &kChannelsAlone;
    EXPECT_EQ(rip_remote_start({}, -1, -1, {}), nullptr);
  }
  static void wait_for_delivery() {
    while (!notification_channels_idle()) platform::sleep_milliseconds(1);
  }
};

TEST_F(Channels, MonitorTextArrivesWhereverItIsCutAndHoweverLongItIs) {
  const Served<MonitorListener> listener{TsnSystem::ServerInfo{}};
  const uint32_t id = consumer_register("test", kMonitorTopic, adapter_for(listener));
  // E2 82 AC is "€" and F0 9D 84 9E is "𝄞", both cut across calls. A piece that completes no
  // character gives no line, and E4, which "b" breaks off, becomes U+FFFD.
  for (const char* piece : {"a\xE2", "\x82", "\xAC\xF0\x9D\x84", "\x9E \xE4", "b"}) {
    remote_monitor_text(piece, 1);
    wait_for_delivery();
  }
  EXPECT_EQ(listener->journal.text(), "1:a\n1:€\n1:𝄞 \n1:\uFFFDb\n");

  constexpr int kCharacters = 1'100'000;  // more than a message holds
  std::string text;
  for (int i = 0; i < kCharacters; ++i) text += "→";
  remote_monitor_text(text, 2);
  wait_for_delivery();
  EXPECT_EQ(count_of(listener->journal.text(), "→"), kCharacters);
  EXPECT_GT(count_of(listener->journal.text(), "2:"), 1);
  consumer_remove_by_id(id);
}

struct Progress : Channels {
  ~Progress() override { consumer_remove_by_id(id); }

  std::string heard() {
    wait_for_delivery();
    return listener->journal.text();
  }

  const Served<ProgressListener> listener{TsnSystem::ServerInfo{}};
  const uint32_t id = consumer_register("test", kProgressTopics, adapter_for(listener));
};

TEST_F(Progress, HasTheNumbersOfItsDial) {
  constexpr int64_t kHuge = (int64_t{1} << 32) + 5;
  constexpr unsigned kDone = RemoteDial::kDone, kSecond = RemoteDial::kSecond;
  // Two of the dials are to leave no line: the second, which moves only kSecond of a bound job,
  // and the one with a title that its kind does not know. 3 of 4 becomes 75 percent, 0 of 0
  // becomes 0, and kHuge painted becomes 2147483647, the most that a signed 32-bit field holds.
  for (const RemoteDial& dial : std::initializer_list<RemoteDial>{
           {0, true, 7, 2, 3, 0, kHuge, "job", kDone},
           {0, true, 7, 2, 3, 9, kHuge, "job", kSecond},
           {1, false, 7, 2, 3, 0, 4, "", kDone},
           {2, false, 7, 2, 3, 0, 4, "Another title", kDone},
           {6, false, 7, 2, kHuge, 0, kHuge, "", kDone},
           {4, false, 7, 2, kHuge, 2, 9, "", kSecond},
           {8, false, 7, 2, 3, 0, 4, "", kDone},
           {9, false, 7, 2, 3, 0, 0, "", kDone},
       }) {
    remote_progress_update(dial);
  }
  remote_progress_end({});
  EXPECT_EQ(heard(),
            "start 1\nbound 7 job 3 0 5 1\nstart 5\nscreening 7 2 75\n"
            "start 8\npaint 7 2 2147483647 2147483647\n"
            "start 9\noutput 7 2 -2147483647 2147483647 9\nstart 0\nstart 3\ncrd 7 0\nend 1\n");
}

TEST_F(Progress, OfTwoActivitiesOnOneDialEndsTwice) {
  remote_progress_start({.kind = 2, .title = "Trapping transfer"});
  // Both titles are of kind 2, and only the title tells type 6 from type 7. Its change has to end
  // 6 before 7 starts.
  for (const char* title : {"Trapping transfer", "Trap generation"}) {
    remote_progress_update({2, false, 7, 2, 3, 0, 4, title, RemoteDial::kDone});
  }
  remote_progress_end({.kind = 2, .title = "Trapping transfer"});  // a third that nobody has seen
  EXPECT_EQ(heard(), "start 6\ntransfer 7 2 75\nend 6\nstart 7\ntraps 7 2 75\nend 7\n");
}

TEST_F(Progress, CountsPagesAndNotTheirPlates) {
  JobStarted(7);
  page_device.pages_rendered = 1;
  // Three plates of one page: the slot still has to name page 2, one past pages_rendered, where a
  // count of plates would give 4.
  for (int plate = 0; plate < 3; ++plate) JobPageRipped(1, false);
  OpenProgressSlot("Trapping transfer", 2, 0, 0);
  while (ProgressTick(), heard().empty()) platform::sleep_milliseconds(50);
  CloseAllProgressSlots();
  JobEnded(false);
  EXPECT_EQ(heard(), "start 6\ntransfer 7 2 0\nend 6\n");
}

TEST_F(Progress, OfAJobIsUnboundUntilItsSizeIsKnown) {
  OpenProgressSlot("%os%stream", 0, 0, 0);
  // The second argument picks the number, 0 for what is done and 2 for the total. Until a total is
  // set the job is unbound, and its total is heard as -1.
  SetProgressValue(10, 0, 0);
  while (ProgressTick(), heard().empty()) platform::sleep_milliseconds(50);
  // Now it is 10 of 40 and bound: type 1 starts inside type 2 and ends before it.
  SetProgressValue(40, 2, 0);
  ProgressTick();
  EndJobProgress();
  EXPECT_EQ(heard(),
            "start 2\nunbound 0 stream 10 0 -1\nstart 1\nbound 0 stream 10 0 40 0\nend 1\nend 2\n");
}

}  // namespace
}  // namespace rip
