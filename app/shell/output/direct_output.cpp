// Pages that go to their device at once.
#include "app/shell/output/direct_output.h"

#include <utility>

#include "app/managers/media_rules.h"
#include "app/shell/alerts.h"
#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "app/shell/jobs/job_report.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/device_page.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/output_status.h"
#include "app/shell/output/page_sender.h"
#include "core/interp/job_timer.h"
#include "core/interp/run.h"
#include "host/plugins/plugin_library.h"

namespace rip {
namespace {

class Driver final : public DirectOutput {
 public:
  int open(const PageDescription& description, const Opening& how) override {
    const JobTimerHeld waiting;
    if (!wait_for_queue()) return kOutputInterrupted;
    Held nested(output_nesting);
    if (const int result = begin(description, how.again)) return result;
    page->open(how.buffers, how.screens);
    return page->verdict().over ? close(true) : 0;
  }

  int output_page(PageBuffer& file) override {
    const JobTimerHeld waiting;
    OutgoingPage way(file, file.files()->name);
    if (!wait_for_queue()) return kOutputInterrupted;
    if (!way.prepare(find_device_record(file.page().device_name))) return kOutputFailed;
    const PageDescription leaving = way.description();
    if ((!leaving.header.run_length && PrinterBufferBands(leaving.header) < 1) ||
        way.get_accelerator() != LateScreening::Start::ready) {
      return kOutputFailed;
    }
    Held nested(output_nesting);
    if (const int result = begin(leaving, true)) return result;
    const int result = send(*way.open(*page));
    const int closed = close(result != 0);
    return result ? result : closed;
  }

  int band(const uint8_t* data, int lines) override {
    if (!page->verdict().failed) page->band(reinterpret_cast<const uint32_t*>(data), lines);
    return answer();
  }

  int poll() override {
    if (!page) return kOutputFailed;
    const JobTimerHeld waiting;
    const int before = page->pending();
    page->idle();
    if (page->verdict().failed || (before > 0 && page->pending() == before)) RunGuiTimersOrSleep(1);
    return answer();
  }

  int close(bool failed) override {
    if (!page) return 0;
    const JobTimerHeld waiting;
    Held nested(output_nesting);
    const bool given_up = failed && !page->verdict().failed;
    if (failed) page->fail();
    page->begin_close();
    while (page->closing()) RunGuiTimersOrSleep(1);
    page->finish_media();
    const PageVerdict verdict = page->verdict();
    if (!verdict.failed) ReportPageOut(page->header());
    const int32_t cassette = page->header().media_select;
    page.reset();
    const int result = verdict.failed && !given_up ? failure(verdict, cassette) : 0;
    if (result == kOutputSendAgain) {
      tell_operator(operator_side.beep);
      gui_monitor_puts("PrinterError: re-sending page\n");
    }
    return result;
  }

  std::string message(int& status) override {
    const DeviceOutput::Status& last = page->verdict().status;
    status = last.word;
    return PrinterStatusText(status, last.text);
  }

  std::optional<DevicePage> page;
  std::string last_device;

 private:
  // Pages may be left from a Multiple mode.
  static bool wait_for_queue() {
    while (IsOutputActive() && !OutputWaitsForAccelerator()) {
      if (!WaitOnce()) return false;
    }
    return true;
  }

  int begin(const PageDescription& description, bool was_painted) {
    OutputDeviceRecord* device = find_device_record(description.device_name);
    if (!device || !PointPluginAt(*device)) return kOutputFailed;
    MarkJobProducedOutput();
    was_painted_ = was_painted;
    page.emplace(*device, description);
    if (!page->prepare_media()) {
      const PageVerdict verdict = page->verdict();
      page.reset();
      return failure(verdict, description.header.media_select);
    }
    last_device = device->name;
    return 0;
  }

  // What the device has to say of the page is left to its closing.
  int send(PageSender& sender) {
    using Progress = PageSender::Progress;
    while (!page->verdict().over) {
      const Progress progress = sender.step();
      if (progress == Progress::complete) break;
      if (progress != Progress::sent && progress != Progress::waiting) return kOutputFailed;
      if (progress == Progress::waiting ? !WaitOnce() : poll_due() && !rip::poll()) {
        return kOutputInterrupted;
      }
    }
    return 0;
  }

  // What a page that can't go on has come to is only asked once it has left its device.
  int answer() {
    const PageVerdict& verdict = page->verdict();
    if (!verdict.failed) return page->pending();
    return verdict.over ? close(true) : kOutputDeviceError;
  }

  // A device that could not wait for the renderer may keep up with the disk. Otherwise the job has
  // lost its page, unless somebody puts the device right first.
  int failure(const PageVerdict& verdict, int32_t cassette) const {
    if (!verdict.hold && !verdict.disable) return kOutputSendAgain;
    const int32_t status = verdict.status.word;
    const bool too_slow = status == kDataUnderrun || status == 0;
    if (too_slow && !was_painted_) return kOutputPaintToDisk;
    std::string trouble = PrinterStatusText(status ? status : kStopped, verdict.status.text);
    if (cassette > 0) trouble += " (" + std::string(GetCassette(cassette).name) + ")";
    const bool may_help = IsAttended() && !verdict.in_vain;
    if (may_help &&
        confirmf_default_no("A page was not output: %t\nDo you want to output it again?",
                            std::string_view(trouble))) {
      return kOutputSendAgain;
    }
    ForgetWrongCassette();
    NoteJobError(trouble);
    return may_help ? kOutputInterrupted : kOutputJobError;
  }

  bool was_painted_ = false;
} driver;

}  // namespace

DirectOutput* DirectOutputDriver() {
  return &driver;
}

bool direct_output_busy() {
  return driver.page.has_value();
}

void direct_output_end_job() {
  if (driver.last_device.empty() || direct_output_busy()) return;
  Held nested(output_nesting);
  DeviceJobEnd end(std::exchange(driver.last_device, {}));
  while (end.going_on()) RunGuiTimersOrSleep(1);
}

void AbortDirectOutput() {
  if (output_nesting == 0 && !plugin_call_in_progress()) driver.close(true);
}

}  // namespace rip
