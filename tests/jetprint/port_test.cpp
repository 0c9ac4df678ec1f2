// Ports that are slow, stand still or fail, and the spooler.
#include "plugins/jetprint/port.h"

#include <fcntl.h>
#include <unistd.h>

#include "tests/jetprint/printer.h"

namespace rip::plugin::jetprint {
namespace {

// Drives the plug-in against outputs that take data slowly, refuse them or vanish, and compares
// what arrived with the made-up pages. A pipe in place of the print file lets a test decide when
// data are taken, and a script named lp plays the spooler. Bands are handed over through
// DeviceOutput, and poll() is called until nothing is pending or an error shows. Several tests
// then print again, since a failed page must not spoil the job after it.
constexpr int32_t kCommunicationFail = 0x3061;

// The print file is a pipe, which takes only what the test reads from it.
class SlowPrinter : public Printer {
 protected:
  SlowPrinter() {
    mkfifo((folder / "jetprint.RTL").c_str(), 0600);
    // O_NONBLOCK lets this open succeed before there is a writer, and makes a read of the empty
    // pipe return at once. O_CLOEXEC keeps the reading end out of child processes, which would
    // otherwise hold it open after switch_off().
    pipe_ = open((folder / "jetprint.RTL").c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
  }
  ~SlowPrinter() override { switch_off(); }

  void take_some() {
    char buffer[65536];
    const ssize_t got = read(pipe_, buffer, sizeof buffer);
    if (got > 0) taken.append(buffer, size_t(got));
  }
  // Leaves -1 behind, so that the second call, from the destructor, can't close a descriptor that
  // has since been given to something else.
  void switch_off() { close(std::exchange(pipe_, -1)); }

  std::string taken;

 private:
  int pipe_;
};

TEST_F(SlowPrinter, GetsAllOfMoreBandsThanTheQueueHolds) {
  MadePage page(200, 3000);
  DeviceOutput output(*plugin);
  EXPECT_GT(begin(output, page, 1), 1023);
  // The pipe has to be emptied between the polls, or the writer would stand still and the pending
  // bands would never run out.
  wait_until([&] { return take_some(), output.poll() <= 0; });
  EXPECT_EQ(finish(output), 0);
  EXPECT_TRUE(PclReader(taken).pages.at(0).rows == page.rows());

  plugin->call(Selector::job_end_begin);
  output.poll();
  // The end of the job also writes to the pipe, so it stays busy until the test reads again.
  EXPECT_TRUE(plugin->call_block.busy);
  wait_until([&] { return take_some(), output.poll(), !plugin->call_block.busy; });
  EXPECT_TRUE(taken.ends_with("DISPLAY=\"\"\n\033%-12345X"));
}

TEST_F(SlowPrinter, APageIsGivenUpInABlockedWrite) {
  MadePage page(2000, 200);
  DeviceOutput output(*plugin);
  EXPECT_GT(begin(output, page), 0);
  // Waits until the page is being written. Nothing reads the pipe in this test.
  wait_until([&] { return output.poll(), plugin->call_block.lines_done > 0; });
  EXPECT_EQ(output.close(true), 0);
  // After close() the plug-in may no longer touch the bands, so their memory goes before the job
  // is ended.
  bands.clear();
  EXPECT_EQ(end_job(), 0);
}

TEST_F(SlowPrinter, ThatIsSwitchedOffFailsThePage) {
  for (const int width : {2000, 4}) {
    MadePage page(width, 200);
    DeviceOutput output(*plugin);
    if (width == 4) {
      // All of it lies in the pipe when the reader goes.
      std::filesystem::remove(folder / "jetprint.RTL");
      // This lp never reads its input. The short sleep leaves time for the small page to go into
      // its pipe before the reader exits.
      stand_in("lp", "sleep 0.1; exit 1");
      set(config.destination, "Output Port");
      set(config.port, "Gone");
      // begin() gives the first page job 1, so this one belongs to another job.
      page.header.job_number = 2;
    }
    begin(output, page);
    switch_off();
    EXPECT_EQ(finish(output), kCommunicationFail);
    EXPECT_TRUE(said.ends_with("Communication fail.\n"));
  }
}

TEST_F(Printer, TellsOfAnUnderrunOnceAndGoesOn) {
  MadePage page(40, 20);
  // begin() would set this, but it hands over all bands, and here the second must come late.
  page.header.device_config = reinterpret_cast<const uint32_t*>(&config);
  const std::vector<uint32_t> first = page.band(0, 10), second = page.band(10, 10);
  DeviceOutput output(*plugin);
  output.open(page.header, 10, 2);
  said.clear();
  output.band(first.data(), 10);
  wait_until([&] { return output.poll(), !said.empty(); });
  // Ten more polls while the band is still missing must not bring the message again; the
  // comparison of the whole text below would show it.
  for (int i = 0; i < 10; ++i) EXPECT_EQ(output.poll(), 0);
  output.band(second.data(), 10);
  EXPECT_EQ(finish(output), 0);
  EXPECT_EQ(said, "Data underrun!!!\n");
  EXPECT_TRUE(printed().pages.at(0).rows == page.rows());
}

// By each run in turn. Of a page that fails nothing stays in it.
TEST_F(Printer, AJobGoesOnInItsPrintFileAndAnotherReplacesIt) {
  set(config.folder, folder / "new/deeper");
  const auto pages = [&] { return PclReader(folder.read("new/deeper/jetprint.RTL")).pages; };
  MadePage page(40, 20), failed(50, 20);
  page.header.job_number = failed.header.job_number = 7;
  // Each run adds two good pages to the same file, and the failed one between them adds none: two
  // after the first run, four after the second. The two prints after the loop make six.
  for (int run = 1; run <= 2; ++run) {
    ASSERT_EQ(print(page), 0);
    failed.header.device_config = reinterpret_cast<const uint32_t*>(&config);
    DeviceOutput output(*plugin);
    output.open(failed.header, 10, 2);
    const std::vector<uint32_t> band = failed.band(0, 10);
    output.band(band.data(), 10);
    output.close(true);
    ASSERT_EQ(print(page), 0);
    ASSERT_EQ(pages().size(), size_t(2 * run));
    load();
  }
  ASSERT_EQ(print(page), 0);
  EXPECT_EQ(end_job(), 0);
  ASSERT_EQ(print(page), 0);  // it had been held
  for (const PclPage& printed : pages()) EXPECT_TRUE(printed.rows == page.rows());
  EXPECT_EQ(pages().size(), 6u);
  EXPECT_EQ(end_job(), 0);
  // The job number is still 7, but with ct_copies at 1 the file starts anew, with one page instead
  // of seven.
  page.header.ct_copies = 1;
  ASSERT_EQ(print(page), 0);  // once more
  EXPECT_EQ(pages().size(), 1u);
  page.header.job_number = 9;
  ASSERT_EQ(print(page), 0);
  EXPECT_EQ(pages().size(), 1u);
}

TEST_F(Printer, PortsThatCannotBeOpenedOrWritten) {
  // /dev/full can be opened, but every write to it fails. The folder below /dev/null can't even be
  // made.
  std::filesystem::create_symlink("/dev/full", folder / "jetprint.RTL");
  EXPECT_EQ(print({40, 20}), kCommunicationFail);
  EXPECT_EQ(end_job(), 0);
  set(config.folder, "/dev/null/nowhere");
  EXPECT_EQ(print({40, 20}), kCommunicationFail);
  EXPECT_EQ(end_job(), 0);
  set(config.destination, "Pigeon");
  EXPECT_EQ(print({40, 20}), kCommunicationFail);
  EXPECT_TRUE(said.ends_with("Not a valid output port!!\nCommunication fail.\n"));
  // LPT and COM count from 1 and the devices from 0; a name that is neither gives an empty string.
  EXPECT_EQ(port_device("LPT2") + port_device("COM1") + port_device("Office"),
            "/dev/lp1/dev/ttyS0");
}

TEST_F(Printer, TheSpoolerGetsADocumentAndASeparator) {
  using namespace std::string_literals;
  // The arguments are noted in calls, and the input is kept under the sixth, the title. The port's
  // name must come as one argument, with no shell to act on its semicolon or star.
  stand_in("lp", "printf '[%s]' \"$@\" >> calls; cat > \"$6\"");
  set(config.destination, "Output Port");
  set(config.port, "Hall; rm *");
  config.copies = 4;
  const MadePage page(6, 20);
  ASSERT_EQ(print(page), 0);
  ASSERT_EQ(end_job(), 0);
  EXPECT_EQ(folder.read("calls"),
            "[-d][Hall; rm *][-o][raw][-t][Report][-d][Hall; rm *][-o][raw][-t][Separator]");
  const std::string document = folder.read("Report");
  EXPECT_TRUE(PclReader(document).pages.at(0).rows == page.rows());
  // The separator shares the start and the end of the document, but asks for one copy instead of
  // four and has a single row at 19, the last of 20. The s suffix keeps the zero bytes, at which a
  // plain literal would end.
  EXPECT_EQ(folder.read("Separator"),
            document.substr(0, document.find("\033&l4X")) +
                "\033&l1X\033*b0M\033*p19Y\033*r1A\033*b8W\x80\0\0\0\0\0\0\0"s +
                document.substr(document.rfind("\033*rC")));

  // All data are taken and only the exit status tells of the failure, so the page succeeds and the
  // end of the job doesn't.
  stand_in("lp", "cat > /dev/null; exit 1");
  EXPECT_EQ(print(page), 0);
  EXPECT_EQ(end_job(), kCommunicationFail);
}

// The port has all of the page, but the program ends, or gives it up, before it has seen that. So
// it comes again.
TEST_F(Printer, APageThatDoesNotCountAsOutLeavesNothing) {
  // Adds a document to the print file only when its input has ended, so both destinations can be
  // read back from the same place.
  stand_in("lp", "cat > part$$; cat part$$ >> jetprint.RTL");
  set(config.port, "Hall");
  // A separator would come out as one more page and upset the widths.
  config.add_separator = 0;
  for (const char* destination : {"File", "Output Port"}) {
    for (const bool ends : {false, true}) {
      std::filesystem::remove(folder / "jetprint.RTL");
      set(config.destination, destination);
      ASSERT_EQ(print({40, 20}), 0);
      MadePage last(50, 20);
      DeviceOutput output(*plugin);
      begin(output, last);
      wait_until([&] { return output.poll() <= 0; });
      ends ? load() : static_cast<void>(output.close(true));
      wait_until([&] { return print(last) == 0; });  // behind what was left of the document
      std::vector<int> widths;
      for (const PclPage& page : printed().pages) widths.push_back(int(page.rows.at(0).size() / 3));
      // The 50 wide page was handed over in full more than once, but may be there only once.
      EXPECT_EQ(widths, (std::vector{40, 50})) << destination << ends;
    }
  }
}

TEST_F(Printer, ADocumentThatTakesLongReachesASpoolerThatForgetsSuch) {
  stand_in("lp",
           "since=$(date +%s); cat > got$$; [ $(($(date +%s) - since)) -lt 3 ] && mv got$$ \"$6\"");
  const std::atomic<bool> impatient = false;
  SpoolerDocument document(impatient, 1000);
  ASSERT_EQ(document.open(folder / "kept/", "Hall", "Long"), platform::Error::none);
  for (const std::string page : {"first ", "second"}) {
    EXPECT_EQ(document.write(page), platform::Error::none);
    document.end_page();
    platform::sleep_milliseconds(2000);
  }
  EXPECT_EQ(document.write("."), platform::Error::none);
  EXPECT_EQ(document.close(), platform::Error::none);
  EXPECT_EQ(folder.read("Long"), "first second.");
}

}  // namespace
}  // namespace rip::plugin::jetprint
