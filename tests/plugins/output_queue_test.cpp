// In which order requests reach a back end, and what the one for files makes of them.
#include <gtest/gtest.h>

#include <cstring>

#include "plugins/support/file_back_end.h"
#include "tests/platform/test_folder.h"

namespace rip::plugin {
namespace {

using Action = OutputRequest::Action;
using Mode = OutputBackEnd::Mode;
using Whence = OutputRequest::Whence;

// Finishes nothing until the test says so.
struct SlowBackEnd : OutputBackEnd {
  explicit SlowBackEnd(Mode its_mode) : mode(its_mode) {}
  Mode start(Parameters&) override { return mode; }
  void stop() override {}
  void begin(OutputRequest& request) override {
    // The letter stands at the action's own number, in the same order as in submit(), so begun can
    // be compared with the letters submitted.
    begun += "qocrws"[int(request.action)];
    running.push_back(&request);
  }
  // Needs a running request, as front() of an empty deque is undefined. The queue isn't told; it
  // finds the result when next_completed() is called.
  void finish_one(int status = kStatusSuccess) {
    running.front()->status = status;
    running.front()->finished = true;
    running.pop_front();
  }

  Mode mode;
  std::string begun;
  std::deque<OutputRequest*> running;
};

// Turns letters into actions by their position. The question mark is position 6, one past the
// actions that SlowBackEnd has letters for, and serves as an unknown action.
void submit(OutputQueue& queue, std::string_view letters) {
  for (char letter : letters) {
    OutputRequest* request = queue.make_request();
    request->action = Action(std::string_view("qocrws?").find(letter));
    queue.submit(*request);
  }
}

std::string collect_statuses(OutputQueue& queue) {
  std::string statuses;
  while (OutputRequest* done = queue.next_completed()) statuses += std::to_string(done->status);
  return statuses;
}

// When queued, the four requests after the open start together, and the close waits until all four
// are finished. When direct, the first write runs alone, seek and read share a turn, and the next
// write waits for both. Close and the last request run alone in both modes. Seven bars stand for
// seven finished requests.
TEST(OutputQueue, RequestsStartWhenTheirRulesAllow) {
  // A bar each time the oldest is finished.
  for (auto [mode, order] :
       {std::pair{Mode::queued, "o|wsrw||||c|q|"}, {Mode::direct, "o|w|sr||w|c|q|"}}) {
    SlowBackEnd back_end(mode);
    OutputQueue queue(back_end);
    submit(queue, "owsrwcq");
    std::string statuses;
    while (!back_end.running.empty()) {
      back_end.begun += '|';
      back_end.finish_one();
      // Collecting is also what lets the queue start the next requests, so their letters land
      // behind the bar just written.
      statuses += collect_statuses(queue);
    }
    EXPECT_EQ(back_end.begun, order);
    EXPECT_EQ(statuses, "0000000");
  }
}

// The read is already running beside the first write when that write fails at time 105; the second
// write and the close still wait. The running read gets 30 units from the failure: at 135 it is
// still started, at 136 overdue.
TEST(OutputQueue, AFailedWriteCancelsWhatWaitsAndLimitsWhatRuns) {
  int64_t now = 100;
  SlowBackEnd back_end(Mode::direct);
  OutputQueue queue(back_end, [&] { return now; });
  submit(queue, "owrwc");
  back_end.finish_one();
  EXPECT_EQ(collect_statuses(queue), "0");
  now += 5;
  back_end.finish_one(kStatusTimeout);
  EXPECT_EQ(collect_statuses(queue), "2");

  const OutputRequest& read = *back_end.running.front();
  for (auto [time, state] :
       {std::pair{135, OutputRequest::State::started}, {136, OutputRequest::State::overdue}}) {
    now = time;
    // Nothing can be handed out while the oldest request runs, but the call makes the queue look
    // at the time again.
    EXPECT_EQ(collect_statuses(queue), "");
    EXPECT_EQ(read.state, state);
  }
  back_end.finish_one();
  submit(queue, "?");
  // Results come in the order of submission: the read's 0, two cancelled requests with 1, and 3
  // for the unknown action. The cancelled ones were settled long before but had to wait for the
  // read.
  EXPECT_EQ(collect_statuses(queue), "0113");
  EXPECT_EQ(back_end.begun, "owr");
}

TEST(OutputQueue, OnlySoManyRequestsAndOnlyFreeOnesAreReleased) {
  SlowBackEnd back_end(Mode::queued), broken(Mode::failed);
  EXPECT_FALSE(OutputQueue(broken).make_request());
  OutputQueue queue(back_end);
  // The argument is the number of requests that may exist at once. Releasing one that still runs
  // changes nothing, so the second call gets none until the first is finished, collected and
  // released.
  OutputRequest* request = queue.make_request(1);
  queue.submit(*request);
  queue.release(*request);
  EXPECT_FALSE(queue.make_request(1));
  back_end.finish_one();
  queue.release(*queue.next_completed());
  EXPECT_TRUE(queue.make_request(1));
}

TEST(FileBackEnd, WritesWhereItIsSentAndNeverOverAnotherFile) {
  TestFolder folder;
  FileBackEnd back_end;
  OutputQueue queue(back_end);
  ASSERT_EQ(queue.channels().size(), 1u);
  EXPECT_EQ(queue.channels()[0].name, "file");
  ASSERT_TRUE(queue.parameters().set("/FileFolder", folder.path()));

  OutputRequest& request = *queue.make_request();
  // One request serves for all steps, so each call sets every field that an earlier step may have
  // left behind.
  auto ask = [&](Action action, std::string text = "", Whence whence = {}, int64_t offset = 0) {
    request.action = action;
    request.data.assign(text.begin(), text.end());
    request.whence = whence;
    request.offset = offset;
    queue.submit_and_wait(request);
    return std::string(queue.status_text(request.status)->short_text);
  };
  auto write_at = [&](Whence whence, int64_t offset, std::string text) {
    return ask(Action::seek, "", whence, offset) == "Success" &&
           ask(Action::write, text) == "Success";
  };
  EXPECT_EQ(ask(Action::write, "early"), "WriteFile");
  // The failed write before it cancels this one; the open that follows clears the way again.
  EXPECT_EQ(ask(Action::write, "again"), "Cancelled");
  EXPECT_EQ(ask(Action::open), "Success");
  // The && keeps the steps in order: "abcdef", then B at 1 leaves the position at 2, one further
  // is 3 for D, and one before the end is 5, where FG makes the file 7 bytes long.
  EXPECT_TRUE(write_at(Whence::start, 0, "abcdef") && write_at(Whence::start, 1, "B") &&
              write_at(Whence::current, 1, "D") && write_at(Whence::end, -1, "FG"));
  EXPECT_EQ(request.detail, 2);
  // From position 7, 8 back would be -1. Unlike a failed write, neither this nor the refused read
  // cancels the close after them.
  EXPECT_EQ(ask(Action::seek, "", Whence::current, -8), "Seek error");
  EXPECT_EQ(ask(Action::read), "Error");
  EXPECT_EQ(ask(Action::close), "Success");
  EXPECT_EQ(ask(Action::open), "CreateFile");
  EXPECT_EQ(folder.read("output.dat"), "aBcDeFG");
  queue.parameters().clear();
  EXPECT_EQ(ask(Action::open), "Missing parameters");
  EXPECT_FALSE(queue.status_text(7));
}

TEST(Parameters, KeepTheirBoundsOnTheWayThroughARecord) {
  Parameters own, device;
  ASSERT_TRUE(own.add_int(1, "/Speed", 5, 1, 9) && own.add_real(2, "/Gap", 0.5f, 0, 2.5f) &&
              own.add_text(3, "/Port", "one", 4) && own.add_bool(4, "/Wait", true));
  EXPECT_FALSE(own.add_text(5, "/Short", "long", 3));
  EXPECT_FALSE(own.set("/Speed", 10) || own.set("/Speed", 1.0f) || own.set("/Port", "three"));
  // The device's own key comes first, so the exported ones follow at 1 to 4 and the record starts
  // with a field that isn't theirs.
  device.add_int(0, "/Own", 7, 0, 7);
  own.export_to(device);
  const std::vector<ConfigKey> keys = device.keys();
  ASSERT_EQ(keys.size(), 5u);
  // The key's bound is a whole number, so 2.5 is cut to 2. The text of 4 characters needs 5 bytes
  // with its end and gets 8, which keeps the next field aligned.
  EXPECT_EQ(keys[2].upper, 2);
  EXPECT_EQ(keys[3].size, 8u);

  struct {
    int32_t own, speed;
    float gap;
    char port[8];
    int32_t wait;
  } record;
  ASSERT_EQ(device.record_size(), sizeof record);
  device.write_record(&record);
  EXPECT_TRUE(record.speed == 5 && record.gap == 0.5f && record.wait == 1);
  EXPECT_STREQ(record.port, "one");
  // The speed of 99 is above its bound of 9, so the import reports failure and leaves 5 in place,
  // yet it still takes over the other three values.
  record = {0, 99, 2.25f, "four", 0};
  EXPECT_FALSE(own.import_from(device, &record));
  EXPECT_EQ(*own.get<int32_t>("/Speed"), 5);
  EXPECT_EQ(*own.get<float>("/Gap"), 2.25f);
  EXPECT_EQ(*own.get<std::string>("/Port"), "four");
  // Asking for a parameter as another type finds nothing.
  EXPECT_FALSE(*own.get<bool>("/Wait") || own.get<bool>("/Port"));
}

}  // namespace
}  // namespace rip::plugin
