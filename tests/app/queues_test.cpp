// The queues as an operator has them.
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "app/managers/cassettes.h"
#include "app/managers/media_config.h"
#include "app/managers/media_rules.h"
#include "app/managers/output_devices.h"
#include "app/shell/leftovers.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/current_device.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/queue_edits.h"
#include "app/shell/rip_configuration.h"
#include "core/devices/device_stubs.h"
#include "core/host_services.h"
#include "core/pagedev/output/output_settings.h"
#include "core/pagedev/output/page_output_description.h"
#include "core/pagedev/output/page_parameters.h"
#include "framework/unfinished_page.h"
#include "tests/app/shell.h"

// What a power cut leaves of the queues' log.
static off_t synced_log_size = 0;
// Takes the place of the library's function in this program, and notes how long the log was when
// it was last synced. A test can then cut off what a power cut would lose.
extern "C" int fsync(int file) {
  const std::string link = "/proc/self/fd/" + std::to_string(file);
  struct stat info;
  if (std::filesystem::read_symlink(link).filename() == "CNTL.LOG" && fstat(file, &info) == 0)
    synced_log_size = info.st_size;
  // The kernel is called directly, since calling `fsync` would lead back here.
  return int(syscall(SYS_fsync, file));
}

namespace rip {
namespace {

class Queues : public Shell {
 protected:
  Queues() {
    // The page number is one more than this, so the first page wraps round to 0.
    made = UINT32_MAX;
    SetPageBufferFolder(pages.path() + "/");
    LoadThroughputState();
    SetThroughputSettings({});
    ChangeMediaConfig({.on_line_developer = true}, "Setter");
    MountCassette("Setter", 1);
  }
  ~Queues() override { CloseThroughput(); }

  // Describes a small page of 32 by 32 at a resolution of 100. Its number is that of the file
  // which `add` makes next.
  static PageDescription page_of(int32_t job) {
    OutputSettings settings;
    settings.page_buffer_type = "Setter";
    settings.band_width = settings.image_width = settings.band_height = settings.image_height = 32;
    settings.x_resolution = settings.y_resolution = 100;
    settings.input_attributes = 1;
    settings.color_name = "Cyan";
    settings.page_number = static_cast<int32_t>(made + 1);
    PageDescription page;
    EXPECT_TRUE(describe_page(settings, host_services.find_output_device("Setter"), page));
    page.header.job_number = job;
    return page;
  }
  // The device's keys are a status and how often it comes.
  static void add_page(int32_t job, std::vector<uint32_t> keys = {0, 0, 0, 0, 0},
                       int32_t cassette = 1) {
    PageDescription page = page_of(job);
    page.set_device_parameters(keys);
    page.header.media_select = cassette;
    add(page);
  }
  // Writes the page's file completely and only then reports it, as the queues expect to read a
  // finished file.
  static void add(const PageDescription& page) {
    PageBuffer file;
    made = NextPageBufferNumber();
    ASSERT_TRUE(OpenPageBuffer(file, made, kOpenWrite | kOpenCreate | kOpenTruncate));
    ASSERT_EQ(file.set_page(page), DeviceError::none);
    ASSERT_EQ(file.close(), DeviceError::none);
    OnPageBufferComplete(made, false, page);
  }
  static void output() {
    EnableOutput();
    // Returns when nothing is due any more, which may also mean that a trouble has switched output
    // off.
    run_timers_until([] { return !IsOutputDue(); });
  }
  // Active and Held; a page that is locked or has failed has a star.
  static std::string state() {
    // "2|1*0|" means that 2 is active, and 1, with a star, is held before 0. Nothing separates the
    // numbers, so the text is clear only for pages below 10.
    std::string text;
    for (QueueIndex queue : {kActiveQueue, kHeldQueue}) {
      for (const auto& entry : GetQueue(queue).entries)
        text += std::to_string(entry.number) + (entry.locked || entry.failed ? "*" : "");
      text += "|";
    }
    return text;
  }
  // Read from the page's file and not from the queue, so it shows what has been saved.
  static PageDescription stored(uint32_t number) {
    PageBuffer file;
    EXPECT_TRUE(OpenPageBuffer(file, number));
    return file.page();
  }

  TestFolder pages;
  static inline uint32_t made = 0;
};

TEST_F(Queues, PagesAreHeldReprintedAndRemovedAndStaySoOverAStart) {
  for (int i = 0; i < 4; ++i) add_page(1);
  // They arrive in the order given, so Held reads 10. With page 3 removed only 2 is still active.
  MovePages(std::vector<uint32_t>{1, 0}, {kHeldQueue, 0});
  RemovePages(std::vector<uint32_t>{3});
  DeleteRemovedPages();
  LoadThroughputState();
  EXPECT_EQ(state(), "2|10|");
  output();
  // Page 2 goes out a second time. It comes back behind the others in Held, and its count of
  // copies is 2.
  MovePages(std::vector<uint32_t>{2}, {kActiveQueue, 0});
  output();
  EXPECT_EQ(state(), "|102|");
  EXPECT_EQ(stored(2).header.ct_copies, 2);

  MovePages(std::vector<uint32_t>{1, 0}, {kActiveQueue, 0});
  output();
  EXPECT_EQ(state(), "|210|");
  LockQueueEntry({kHeldQueue, 0}, true);
  // Page 2 is the oldest but locked, so page 1 goes.
  EXPECT_TRUE(DeleteOldestHeldPage());
  answer = false;
  // With `answer` false, page 0 is kept too, and has a star from then on.
  ChangeDeleteMode(DeleteMode::always);
  EXPECT_EQ(state(), "|2*0*|");
  EXPECT_EQ(GetQueue(kHeldQueue).total_size, PageBufferSize(2) + PageBufferSize(0));
}

// Pages 0 and 1 are the two sides of a sheet, as are 3 and 4, while 2 stands alone. All are to
// have three copies, except 4 with one.
TEST_F(Queues, EachCopyOfASheetHasBothItsSides) {
  for (int side : {2, 3, 4, 6, 7}) {
    PageDescription page = page_of(1);
    page.header.sheet_side = side;
    add(page);
  }
  PageDescription copies = stored(0);
  copies.header.no_copies = 3;
  // The last argument extends the change to the whole job, so page 4 is set back by itself below.
  ASSERT_TRUE(SavePageChanges(0, copies, true));
  copies = stored(4);
  copies.header.no_copies = 1;
  ASSERT_TRUE(SavePageChanges(4, copies, false));
  EnableOutput();
  std::string printed;
  while (const auto page = TakeNextOutputPage()) {
    printed += std::to_string(*page);
    FinishOutputPage(PageOutcome::completed, stored(*page));
  }
  // Sheet by sheet this is 01 three times, 2 three times, then 34 and twice 3 alone, because page
  // 4 is done after its first copy.
  EXPECT_EQ(printed, "0101012223433");
}

// In the end only page 3 has been out and owes nothing. Page 0 was not printed, 1 lacks its second
// copy, 2 was to be printed again, and 4 came straight into Held.
TEST_F(Queues, AHeldPageThatOwesCopiesGoesOnlyWhenItIsRemoved) {
  for (int i = 0; i < 5; ++i) add_page(1);
  PageDescription twice = stored(1);
  twice.header.no_copies = 2;
  ASSERT_TRUE(SavePageChanges(1, twice, false));
  const auto hold = [](uint32_t page) { MovePages({&page, 1}, {kHeldQueue, SIZE_MAX}); };
  const auto print = [](uint32_t page) {
    EXPECT_EQ(TakeNextOutputPage(), page);
    FinishOutputPage(PageOutcome::completed, stored(page));
  };
  hold(0);
  EnableOutput();
  print(1);
  hold(1);  // before its second copy
  print(2);
  MovePages(std::vector<uint32_t>{2}, {kActiveQueue, 0});
  hold(2);  // before it is printed again
  print(3);
  DisableOutput();
  RemoveQueueEntry(*FindPageInQueues(4));
  ASSERT_TRUE(QueuePageBuffer(4, {kHeldQueue, SIZE_MAX}));  // as a job may do
  EXPECT_EQ(state(), "|01234|");

  // Tries both ways of deleting, one page at a time and by the mode. No text may appear, so nobody
  // is asked about pages that must stay.
  const auto delete_all_that_may_go = [] {
    while (DeleteOldestHeldPage()) continue;
    told.clear();
    ChangeDeleteMode(DeleteMode::always);
    EXPECT_EQ(told, "");
    ChangeDeleteMode(DeleteMode::when_necessary);
  };
  delete_all_that_may_go();
  // Only page 3 has gone, and a new start below must not forget what the others owe.
  EXPECT_EQ(state(), "|0124|");
  LoadThroughputState();
  delete_all_that_may_go();
  EXPECT_EQ(state(), "|0124|");

  // The server neither deletes nor outputs what an operator has held.
  LockQueueEntry({kHeldQueue, 0}, true);
  // Without `ask` there is no operator, as on a server. It is shared by the tests and so put back
  // afterwards.
  const auto operators = std::exchange(operator_side.ask, nullptr);
  LoadThroughputState();
  run_timers_until([] { return !IsOutputDue(); });
  delete_all_that_may_go();
  operator_side.ask = operators;
  EXPECT_EQ(state(), "|0*124|");

  // Removing a page outright works even when it is locked or owes copies.
  RemovePages(std::vector<uint32_t>{0, 1});
  // Once page 2 has been printed it owes nothing and may be deleted, so only 4 is left.
  MovePages(std::vector<uint32_t>{2}, {kActiveQueue, 0});
  output();
  delete_all_that_may_go();
  EXPECT_EQ(state(), "|4|");
}

// As after a kill, and after a power cut that has torn the last record.
TEST_F(Queues, AStartOpensNoPageThatIsOnlyKept) {
  for (int i = 0; i < 4; ++i) add_page(1);
  output();
  add_page(1);
  // Page 4 is held without having been out, while 0 to 3 are held because they are done.
  MovePages(std::vector<uint32_t>{4}, {kHeldQueue, 0});
  LoadThroughputState();
  EXPECT_EQ(state(), "|40123|");
  pages.write("00000004.PGB", "unreadable");  // it has never been out
  // Held reads 40123, so index 2 is page 1.
  LockQueueEntry({kHeldQueue, 2}, true);
  for (const char* page : {"00000000.PGB", "00000001.PGB"}) pages.write(page, "unreadable");
  LoadThroughputState();
  // Pages 4 and 1 are dropped, so their files were opened. Page 0 is just as unreadable but stays:
  // it was only kept, and its file was left alone.
  EXPECT_EQ(state(), "|023|");
  // The name cannot have come from the file, which no longer holds a page.
  EXPECT_TRUE(GetQueue(kHeldQueue).entries[0].job_name.ends_with(". Untitled (C)"));

  MovePages(std::vector<uint32_t>{3, 2}, {kActiveQueue, 0});
  output();
  const std::filesystem::path log = pages / "CNTL.LOG";
  // The last record loses its final byte. Page 2 was printed last and is due again, while page 3
  // before it stays out.
  std::filesystem::resize_file(log, std::filesystem::file_size(log) - 1);
  answer = false;
  LoadThroughputState();
  EXPECT_EQ(state(), "2|03|");
}

// The program may be killed between the two, and again in the start behind it.
TEST_F(Queues, ACopyWhoseFileIsThereIsCountedOnce) {
  add_page(1);
  PageDescription copies = stored(0);
  copies.header.no_copies = 3;
  ASSERT_TRUE(SavePageChanges(0, copies, false));
  answer = false;
  // Both starts find the same note of a finished copy. The first takes the three copies down to
  // two, and the second must leave them there.
  for (int start = 0; start < 2; ++start) {
    folder().dv.write(kUnfinishedPageNote,
                      "/gone.TMP" + whole_page_note(1, 0, copies.header.job_name));
    RemoveLeftovers();
    LoadThroughputState();
    EXPECT_EQ(stored(0).header.no_copies, 2);
  }
}

TEST_F(Queues, PagesOfARunningJobAreOutOnlyOnceWhenThePowerFails) {
  for (int i = 0; i < 3; ++i) add_page(1);
  // The file as it was before output, to be put back as if its later changes had not reached the
  // disk.
  const std::string as_painted = pages.read("00000000.PGB");
  // Output stops as soon as two pages are held, which leaves page 2 active and the job still
  // running.
  operator_side.holds_up_output = [] { return GetQueue(kHeldQueue).entries.size() == 2; };
  output();
  const int64_t end = GuiClock() + 300;
  // The timers go on for a while, so that what they put off can still be done before the power
  // fails.
  run_timers_until([&] { return GuiClock() > end; });
  // Only what had been synced survives.
  std::filesystem::resize_file(pages / "CNTL.LOG", uintmax_t(synced_log_size));
  pages.write("00000000.PGB", as_painted);
  LoadThroughputState();
  // Page 0 counts as out although its file says otherwise, so the log must have been synced in
  // time.
  EXPECT_EQ(state(), "2|01|");
  operator_side.holds_up_output = nullptr;
}

TEST_F(Queues, ThatTheyCannotBeSavedIsToldOnce) {
  const std::filesystem::path file = pages / "CNTL";
  for (int time = 1; time <= 2; ++time) {
    std::filesystem::remove(file);
    // A directory that is not empty cannot be replaced by a file, so each attempt to save fails.
    std::filesystem::create_directories(file / "x");
    DisableOutput();
    EnableOutput();
    DisableOutput();
    // Three failures in a row give one message.
    EXPECT_EQ(count_of(told, "Failed to save the ThroughPut state"), time);
    std::filesystem::remove_all(file);
    // This save succeeds, so the next failure is a new one and is told again.
    EnableOutput();
  }
}

TEST_F(Queues, TroubleSwitchesOutputOffUntilHeHasLooked) {
  add_page(1, {0x3031, 50, 0, 0, 0});
  add_page(1);
  output();
  EXPECT_FALSE(IsOutputEnabled());
  // The trouble came before page 0 was out, so both pages wait in their old order and nothing is
  // held.
  EXPECT_EQ(state(), "01||");
  EXPECT_EQ(GetOutputStatus(StatusKind::printer).icon, "nomedia");

  PageDescription page = stored(0);
  // With this status the page itself fails: it is held with a star, and page 1 waits behind the
  // disabled output.
  page.set_device_parameters(std::vector<uint32_t>{0x4050, 50, 0, 0, 0});
  ASSERT_TRUE(SavePageChanges(0, page, false));
  output();
  EXPECT_FALSE(IsOutputEnabled());
  EXPECT_EQ(state(), "1|0*|");
  const std::string name = stored(0).header.job_name;  // pages that are out lie beside it
  EXPECT_EQ(count_of(told, "Page \"" + name + "\" has failed: it is held.\n"), 1);
}

TEST_F(Queues, WhoHasClosedTheControllerIsToldThatPagesStandStill) {
  const std::string waiting = "Output is disabled, and 2 pages wait in the Output Controller\n";
  // With the controller out of sight the trouble has to reach the operator as messages.
  SetThroughputSettings({.visible = false});
  add_page(1, {0x3031, 50, 0, 0, 0});
  add_page(1);
  output();
  EXPECT_EQ(count_of(told, "Output status: nomedia\n"), 1);
  EXPECT_EQ(count_of(told, waiting), 1);
  // A new start finds output still disabled and tells it once more.
  LoadThroughputState();
  EXPECT_EQ(count_of(told, waiting), 2);
}

// One that fails again has a trouble of its own.
TEST_F(Queues, WithoutAnOperatorPagesFollowTheFirstThatGetsToTheirDeviceAgain) {
  const auto operators = std::exchange(operator_side.ask, nullptr);
  for (int i = 0; i < 3; ++i) add_page(1);
  EnableOutput();
  // Checks which page is next, ends it with the given outcome, and then lets those return whose
  // time has come.
  const auto finish = [](uint32_t page, PageOutcome outcome) {
    EXPECT_EQ(TakeNextOutputPage(), page);
    FinishOutputPage(outcome, stored(page));
    RetryFailedPages(false);
  };
  finish(0, PageOutcome::held_for_a_time);
  finish(1, PageOutcome::held_for_a_time);
  EXPECT_EQ(state(), "2|0*1*|");
  finish(2, PageOutcome::completed);
  // Page 2 got to the device, so the two that had failed before it are due again at once.
  EXPECT_EQ(state(), "01|2|");
  finish(0, PageOutcome::held_for_a_time);
  finish(1, PageOutcome::completed);
  // Page 0 has failed again since, so the success of page 1 does not bring it back.
  EXPECT_EQ(state(), "|20*1|");
  RetryFailedPages(true);
  finish(0, PageOutcome::given_up);
  // A page that was given up stays held even when all are to be tried again, as page 0 was just
  // before.
  RetryFailedPages(true);
  EXPECT_EQ(state(), "|210*|");
  operator_side.ask = operators;
}

// One page after the other would fail there, and be due again before the last had its turn.
TEST_F(Queues, WithoutAnOperatorAFullFolderHoldsUpNoOther) {
  const auto operators = std::exchange(operator_side.ask, nullptr);
  for (int i = 0; i < 7; ++i) add_page(1);
  // The fifth key differs from that of the other pages and sends page 7 to another folder.
  const std::vector<uint32_t> other_folder = {0, 0, 0, 0, 1};
  add_page(2, other_folder);
  EnableOutput();
  const auto finish = [](uint32_t page, PageOutcome outcome) {
    ASSERT_EQ(TakeNextOutputPage(), page);
    FinishOutputPage(outcome, stored(page));
  };
  // Nothing may be due at first. Then it asks again every 10 milliseconds until a page is active,
  // and fails if that takes too long.
  const auto wait_for_next_try = [] {
    EXPECT_EQ(TakeNextOutputPage(), std::nullopt);
    for (const int64_t end = GuiClock() + 10'000; GetActiveQueueLength() == 0;) {
      ASSERT_LT(GuiClock(), end);
      platform::sleep_milliseconds(10);
      RetryFailedPages(false);
    }
  };
  for (uint32_t page : {0, 1, 2}) finish(page, PageOutcome::held_for_a_time);
  // After three failures pages 3 to 6 are not tried, so page 7 has its turn at once.
  finish(7, PageOutcome::completed);
  wait_for_next_try();
  // Two are tried again: the oldest that failed, and the first that has not been tried yet.
  EXPECT_EQ(state(), "03|1*2*4*5*6*7|");
  finish(0, PageOutcome::held_for_a_time);  // it is too large for the room that is left
  // Page 3 shows that there is room again, so the others come back although page 0 has just
  // failed.
  finish(3, PageOutcome::completed);
  wait_for_next_try();
  for (uint32_t page : {0, 1, 2}) finish(page, PageOutcome::held_for_a_time);  // full once more
  wait_for_next_try();
  finish(0, PageOutcome::completed);
  wait_for_next_try();
  for (uint32_t page : {1, 2, 4, 5, 6}) finish(page, PageOutcome::completed);
  // Held lists them as they went out: 7, 3, 0, then the rest in their old order.
  EXPECT_EQ(state(), "|73012456|");

  // Nor do the pages of a job that never get out.
  for (int i = 0; i < 6; ++i) add_page(3);
  // Page 14, from a job of its own but with the same keys as pages 8 to 13 of job 3.
  PageDescription letter = page_of(4);
  set_page_text(letter.header.job_name, "1. letter (C)");
  letter.set_device_parameters(std::vector<uint32_t>{0, 0, 0, 0, 0});
  letter.header.media_select = 1;
  add(letter);
  for (uint32_t page : {8, 9, 10}) finish(page, PageOutcome::held_for_a_time);
  wait_for_next_try();
  finish(8, PageOutcome::held_for_a_time);
  // The second try goes to the other job, not to page 11, so job 3 cannot keep page 14 waiting.
  finish(14, PageOutcome::completed);
  operator_side.ask = operators;
}

TEST_F(Queues, WithoutAnOperatorNoPageOvertakesAnOlderOneForItsPlace) {
  const auto operators = std::exchange(operator_side.ask, nullptr);
  // Gives the page a job name such as "1. a (C)", from its number, its job's name and the first
  // letter of its plate.
  const auto add_plate = [](const char* name, int number, const char* plate) {
    PageDescription page = page_of(1);
    page.header.page_number = number;
    set_page_text(page.header.color_name, plate);
    set_page_text(page.header.job_name,
                  std::to_string(number) + ". " + name + " (" + plate[0] + ")");
    add(page);
  };
  const auto finish = [](uint32_t page, PageOutcome outcome) {
    EXPECT_EQ(TakeNextOutputPage(), page);
    FinishOutputPage(outcome, stored(page));
  };
  add_plate("a", 1, "Cyan");     // 0
  add_plate("a", 1, "Magenta");  // 1
  add_plate("a", 2, "Cyan");     // 2
  add_plate("b", 1, "Cyan");     // 3
  add_plate("a", 1, "Cyan");     // 4: the correction
  EnableOutput();
  finish(0, PageOutcome::held_for_a_time);
  finish(2, PageOutcome::held_for_a_time);
  // Page 1 is another plate of the page that failed, so it is set aside untried. Page 2 is a
  // different one and had its own try.
  EXPECT_EQ(state(), "34|0*1*2*|");
  finish(3, PageOutcome::completed);
  EXPECT_EQ(TakeNextOutputPage(), std::nullopt);
  // Page 4 is the same plate of the same page as 0. Were it to go first, the older one would later
  // take its place, so it waits with a star.
  EXPECT_EQ(state(), "|0*1*2*34*|");
  RetryFailedPages(false);
  finish(0, PageOutcome::held_for_a_time);
  finish(2, PageOutcome::completed);
  // Page 2 is out, but 1 and 4 still have to wait for 0.
  EXPECT_EQ(TakeNextOutputPage(), std::nullopt);
  // The order has to survive a new start: 0 and 1 go first and the correction last.
  LoadThroughputState();  // the next run
  for (uint32_t page : {0, 1}) finish(page, PageOutcome::completed);
  finish(4, PageOutcome::completed);
  EXPECT_EQ(state(), "|32014|");

  // What has failed for good holds nobody up, and stays behind for good.
  add_plate("b", 1, "Cyan");
  add_plate("b", 1, "Cyan");
  // Page 6 has the same name and plate as 5, but is not held up, since 5 is held for good. After
  // the next start 5 is still not due.
  finish(5, PageOutcome::held);
  finish(6, PageOutcome::completed);
  LoadThroughputState();
  EXPECT_EQ(TakeNextOutputPage(), std::nullopt);
  operator_side.ask = operators;
}

TEST_F(Queues, AStartKnowsWholePages) {
  for (int i = 0; i < 2; ++i) add_page(1);
  // All the copies have the same content, so only their names can make the difference.
  const auto copy = [&](const char* name) {
    std::filesystem::copy_file(pages / "00000001.PGB", pages / name);
  };
  copy("00000007.RIP.00000001");
  copy("00000008.RIP.00000008");
  copy("00000009.RIP.00000008");
  LoadThroughputState();
  // The copy that ends in 1 is taken in as page 7. The two that end in 8 are not, and one of them
  // must be gone.
  EXPECT_EQ(state(), "017||");
  EXPECT_FALSE(std::filesystem::exists(pages / "00000009.RIP.00000008"));
}

TEST_F(Queues, APageWaitsForItsCassette) {
  cassette_manager.put({.number = 2, .remaining = 50, .name = "Two", .media_type = "Film"});
  add_page(1, {0, 0, 0, 0}, 2);
  output();
  // The page asks for cassette 2 while 1 is mounted, so it stays active.
  EXPECT_EQ(GetOutputStatus(StatusKind::printer).icon, "wrongcassette");
  EXPECT_EQ(state(), "0||");
  // Switching output on again confirms that the cassette has been changed, so 2 counts as mounted
  // and the page goes out.
  output();
  EXPECT_EQ(state(), "|0|");
  EXPECT_EQ(GetMountedCassette("Setter"), 2);
  RunMediaMenuOption("Setter", 1);
  EXPECT_EQ(count_of(told, "fed 300 lines"), 1);
  // At a resolution of 100 the page's 32 lines use 0.32 and the 300 lines fed use 3, which leaves
  // 46.68.
  EXPECT_NEAR(GetCassette(2).remaining, 50 - 0.32 - 3, 1e-4);
  EXPECT_EQ(GetOutputBusyCount(), 0);
}

// Clearing the box lets those go that were put before it, and a job may output its own pages next.
TEST_F(Queues, ACassetteIsOnlyMountedForThePageThatAskedForIt) {
  cassette_manager.put({.number = 2, .name = "Two", .media_type = "Film"});
  constexpr int32_t kWrongCassette = 0x3090;
  PageDescription film = page_of(1), paper = film;
  film.header.media_select = 2;
  set_page_text(paper.device_name, "Printer");
  EXPECT_EQ(PreparePageMedia(film), kWrongCassette);
  // A page for another device comes between, so the next call for film has to ask again and does
  // not count as the answer.
  EXPECT_EQ(PreparePageMedia(paper), 0);
  EXPECT_EQ(PreparePageMedia(film), kWrongCassette);
  // The same holds when the buffering changes between two calls: the request made under one
  // setting does not confirm the other.
  const ConfigName queued = std::exchange(rip_configuration.page_buffering, "Single");
  EXPECT_EQ(PreparePageMedia(film), kWrongCassette);
  rip_configuration.page_buffering = queued;
  EXPECT_EQ(PreparePageMedia(film), kWrongCassette);
  // Only now do two calls for the same page follow each other with nothing between them, and the
  // second mounts the cassette.
  EXPECT_EQ(PreparePageMedia(film), 0);
}

TEST_F(Queues, APageForAnotherDeviceTakesTheCassetteThatIsMountedThere) {
  cassette_manager.put({.number = 2, .name = "Two", .media_type = "Film"});
  // The cassette used last differs from the one on the Setter, so the result shows which of the
  // two was taken.
  cassette_manager.current = 1;  // on the device used last
  MountCassette("Setter", 2);
  PageDescription page = page_of(1);
  OutputPluginRecord& plugin = *find_device_record("Setter")->plugin;
  int32_t& usual = plugin.types.begin()->second.capabilities.cassette;
  // With 0 the device type names no usual cassette that could decide the matter. The record is
  // shared, so the value is put back.
  const int32_t before = std::exchange(usual, 0);
  ChangePageDevice(page, "Setter");
  usual = before;
  EXPECT_EQ(page.header.media_select, 2);
}

TEST_F(Queues, AChangeGoesToTheWholeJob) {
  for (int job : {1, 2, 1}) add_page(job);
  PageDescription page = stored(0);
  page.header.no_copies = 3;
  page.header.locked = true;
  ASSERT_TRUE(SavePageChanges(0, page, true));
  // Pages 0 and 2 belong to job 1 and are both locked. Page 1 is of job 2 and keeps its single
  // copy.
  EXPECT_EQ(state(), "0*12*||");
  EXPECT_EQ(stored(2).header.no_copies, 3);
  EXPECT_EQ(stored(1).header.no_copies, 1);
  // For this device a page without a cassette is refused, and nothing is saved.
  page.header.media_select = 0;
  EXPECT_FALSE(SavePageChanges(0, page, false));
  set_page_text(page.device_name, "Gone");
  EXPECT_TRUE(FixUpPageDevice(page));
  EXPECT_EQ(count_of(told, "Device \"Gone\" was not found"), 1);
}

TEST_F(Queues, APageDescribesItselfToTheControllerAgain) {
  // Static, because the lambda below becomes a plain function pointer and so cannot capture a
  // local.
  static OutputSettings settings;
  device_type type = DeviceStubs<struct Controller>::type(4, 0);
  type.set_param = [](device_entry*, const device_param* param) {
    return set_output_setting(settings, *param);
  };
  device_entry controller = {0, nullptr, &type, nullptr, nullptr};
  PageDescription page = page_of(0), again;
  set_page_text(page.add_colorant().name, "Cyan");
  page.header.left_margin = 17;
  // Each parameter of the page goes through `set_param` into the settings, and describing a page
  // from these must give the same values again.
  ASSERT_EQ(pgb_set_params(&controller, page), ParamResult::accepted);
  ASSERT_TRUE(describe_page(settings, nullptr, again));
  EXPECT_STREQ(again.header.job_name, page.header.job_name);
  EXPECT_STREQ(again.header.colorants->name, "Cyan");
  EXPECT_EQ(again.header.left_margin, 17);
  // Worked out from the other settings and not set here, so it shows that those arrived too.
  EXPECT_EQ(again.header.bytes_in_band, page.header.bytes_in_band);
}

}  // namespace
}  // namespace rip
