// What consumers hear, and what becomes of those whose clients fail.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <regex>
#include <thread>

#include "tests/remote/stand_ins.h"

namespace rip {
namespace {

using namespace RIPInterface;
using namespace testing;

struct Events : Test, Site {
  Events() { start(); }

  bool is_registered(ULong id) {
    return raised_by([&] { jobs->unregister_consumer_1(id); }) != "NotConnected_1";
  }
  // Each question costs a registration, so there have to be many.
  static std::vector<ULong> many(const std::function<ULong()>& registration) {
    std::vector<ULong> ids(100);
    std::ranges::generate(ids, registration);
    return ids;
  }
  bool end_by_themselves(const std::vector<ULong>& ids) {
    return !std::ranges::all_of(ids, [&](ULong id) {
      return is_registered(id) && (platform::sleep_milliseconds(300), true);
    });
  }
  // A process that has a reference, and nobody behind it.
  TsnSystem::ServerProcess_ptr dead_process() {
    const std::string port = std::to_string(names.ports.base + 2);
    return object_at<TsnSystem::ServerProcess>("corbaloc::127.0.0.1:" + port + "/gone")._retn();
  }

  const Process client{"client"};
};

TEST_F(Events, ComeInOrderAsMasksAndVersionsAllow) {
  const Served<JobListener> all(client), oldest(client, 1), picky(client), late(client, 0);
  const Served<StatusListener> state(client);
  const ULong first = jobs->register_consumer_1(all);
  jobs->register_persistent_consumer_2(oldest, sequence_of<JobEventList>({0, 1, 2, 3, 4, 5}));
  jobs->register_consumer_2(picky, sequence_of<JobEventList>({34, 3, 6, 7}));
  jobs->register_persistent_consumer_1(late);
  EXPECT_EQ(status->register_consumer_1(state), first + 4);
  late->version = 2;

  const std::string a = queue("Größe", "showpage showpage");
  all->journal.wait_for("finished");
  server.drop("spooled", "%!PS\nshowpage nonsense");
  const std::string b = std::to_string(std::stoi(a) + 1);
  all->journal.wait_for("finished", 2);
  server.wait_for_all();
  bool active = true, running = true;
  rip->set_input_channels_running_4(false);
  rip->get_input_channels_running_4(active, running);
  EXPECT_FALSE(active);
  rip->set_input_channels_running_4(true);
  rip->get_input_channels_running_4(active, running);
  EXPECT_TRUE(active && running);

  const std::string heard = all->journal.wait_for("inputs 1");
  const std::string inputs = "inputs 0\ninputs 1\n";
  const std::string usual = "started " + a + "\npage " + a + " 1\npage " + a + " 2\nfinished " + a +
                            " 0\nstarted " + b + "\npage " + b + " 1\nfinished " + b + " 1\n";
  EXPECT_EQ(std::regex_replace(heard, std::regex("name .*\n"), ""), usual + inputs);
  EXPECT_LT(heard.find("name " + a + " Größe\n"), heard.find("finished " + a)) << heard;
  EXPECT_LT(heard.find("name " + b + " spooled\n"), heard.find("finished " + b)) << heard;
  EXPECT_EQ(oldest->journal.text(), usual);
  EXPECT_EQ(late->journal.text(), usual + inputs);
  EXPECT_EQ(picky->journal.text(), "finished " + a + " 0\nfinished " + b + " 1\n" + inputs);
  EXPECT_EQ(state->journal.text(), inputs);

  EXPECT_TRUE(is_registered(first));
  EXPECT_FALSE(is_registered(first));
  run_one_more();
  picky->journal.wait_for("finished", 3);
  EXPECT_EQ(all->journal.text(), heard);
}

TEST_F(Events, MonitorTextArrivesWholeThoughCallsFailOrHang) {
  const Process stuck("stuck");
  const Served<MonitorListener> reader(client), old(client, 1), hanging(stuck);
  const Served<JobListener> beside(client);
  hanging->journal.hold();
  reader->refusals = 1;
  monitor->register_consumer_1(reader);
  monitor->register_consumer_1(old);
  monitor->register_consumer_1(hanging);
  jobs->register_consumer_1(beside);
  const std::string job =
      queue("talk", "1 1 20000 { (Zeile ä ) print = } for (\\000\\007the end) print flush");
  beside->journal.wait_for("finished");
  std::string expected = "Setup loaded: \"Proof\"\n";
  for (int i = 1; i <= 20000; ++i) expected += "Zeile ä " + std::to_string(i) + "\n";
  expected += "the end";
  // Without the marks between one call and the next.
  auto joined = [](std::string text, const std::string& mark) {
    text = "\n" + text;
    for (size_t at = 0; (at = text.find("\n" + mark, at)) != text.npos;)
      text.erase(at, mark.size() + 1);
    return text;
  };
  EXPECT_TRUE(joined(reader->journal.text(), job + ":").find(expected) != std::string::npos)
      << reader->journal.text().substr(0, 300);
  EXPECT_TRUE(joined(old->journal.text(), "-:").find(expected) != std::string::npos);
  EXPECT_LT(count_of(reader->journal.text(), job + ":"), 2000);
  hanging->journal.hold(false);
  hanging->journal.wait_for("the end");
}

TEST_F(Events, AConsumerThatIsGoneIsDroppedAndOneThatIsRemovedHoldsUpNoOther) {
  const Served<JobListener> lasting(client), gone(client), unreachable(client);
  jobs->register_consumer_1(lasting);
  const ULong gone_id = jobs->register_consumer_1(gone);
  const ULong unreachable_id = jobs->register_persistent_consumer_1(unreachable);
  gone.withdraw();
  unreachable->refusals = 1000;
  run_one_more();
  server.wait_until([&] { return unreachable->refusals < 1000; });
  EXPECT_EQ(lasting->journal.text(), "");
  EXPECT_TRUE(is_registered(unreachable_id));
  lasting->journal.wait_for("finished");
  EXPECT_FALSE(is_registered(gone_id));
}

TEST_F(Events, ADeadClientLosesAllButItsPersistentRegistrations) {
  Process dead("dead"), busy("busy");
  dead.info.process = dead_process();
  dead.info.ping_period = busy.info.ping_period = 1;
  busy.object->busy = true;
  const Served<JobListener> of_dead(dead), of_busy(busy);
  const int64_t start = platform::monotonic_microseconds();
  const ULong kept = jobs->register_consumer_1(of_busy);
  const ULong persistent = jobs->register_persistent_consumer_1(of_dead);
  EXPECT_TRUE(end_by_themselves(many([&] { return jobs->register_consumer_1(of_dead); })));
  EXPECT_TRUE(is_registered(persistent));
  busy.object->journal.wait_for("ping", 4);
  EXPECT_GE(platform::monotonic_microseconds() - start, 4'000'000);
  EXPECT_TRUE(is_registered(kept));
}

TEST_F(Events, OfTwoClientsWithOneIdentityTheOlderIsKilled) {
  Process january("client"), november("client");
  january.info.started = {5, 1 << 16 | 2002};
  november.info.started = {99999, 11 << 16 | 2001};
  const Served<JobListener> plain(client), survivor(client), lost(client);
  const auto plain_ids = many([&] { return jobs->register_consumer_1(plain); });
  jobs->register_persistent_consumer_1(survivor);
  const auto lost_ids = many([&] { return jobs->register_persistent_consumer_2(lost, {}); });
  lost.withdraw();

  const Served<JobListener> newer(january), older(november);
  jobs->register_consumer_1(newer);
  client.object->journal.wait_for("kill");
  EXPECT_EQ(raised_by([&] { jobs->register_consumer_1(older); }), "OBJECT_NOT_EXIST");
  november.object->journal.wait_for("kill");
  EXPECT_TRUE(end_by_themselves(plain_ids));
  EXPECT_TRUE(end_by_themselves(lost_ids));
  run_one_more();
  newer->journal.wait_for("finished");
  survivor->journal.wait_for("finished");
  EXPECT_EQ(january.object->journal.text() + older->journal.text(), "");
}

TEST_F(Events, ACallToAClientThatHasBeenReplacedIsMadeAgainUnlessItIsAnswered) {
  for (const bool answered : {true, false}) {
    const char* name = answered ? "answers" : "is silent";
    Process old(name), back(name);
    ++back.info.started.milliseconds;
    const Served<JobListener> persistent(old);
    jobs->register_persistent_consumer_1(persistent);
    persistent->journal.hold();
    queue("job", "");
    persistent->journal.wait_for("started");
    const auto replaced = std::chrono::steady_clock::now();
    jobs->register_consumer_1(Served<JobListener>(back));
    if (answered) {
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
    } else {
      persistent->journal.wait_for("started", 2);
    }
    persistent->journal.hold(false);
    run_one_more();
    const std::string heard = persistent->journal.wait_for("finished", 2);
    // On a busy machine the answer may come when the RIP has given the call up.
    const bool in_time = std::chrono::steady_clock::now() - replaced < std::chrono::seconds(2);
    if (!answered || in_time) {
      EXPECT_EQ(count_of(heard, "started"), answered ? 2 : 3) << heard;
    }
  }
}

}  // namespace
}  // namespace rip
