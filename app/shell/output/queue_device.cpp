// The queues' parameters.
#include "app/shell/output/queue_device.h"

#include <utility>

#include "app/shell/heartbeat.h"
#include "app/shell/monitor.h"
#include "app/shell/operator_side.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/throughput.h"
#include "core/devices/device_stubs.h"
#include "core/devices/os_device.h"

namespace rip {
namespace {

// Lets PostScript steer the page queues through parameters of the device that holds the page
// buffers. A job selects a queue or a page with one parameter and acts on it with the next, so
// queue_ and index_ carry the selection between calls and also filter the device's file listing.
// Naming another folder closes the queues of the old one and loads those of the new.
bool bypass = false;
bool switched_off_by_job = false;

class QueueParameters final : public OsDeviceOwner {
  void folder_changed(const std::string& folder) override {
    if (folder == PageBufferFolder()) return;
    const bool was_enabled = DisableOutput();
    if (IsOutputActive()) {
      gui_monitor_puts("Waiting for output to finish before changing pagebuffer location...\n");
    }
    while (IsOutputActive() && WaitOnce()) continue;
    // Output is off here only for the wait. It goes on again before CloseThroughput() saves the
    // settings, or the old state would be stored as switched off.
    if (was_enabled) EnableOutput();
    CloseThroughput();
    SetPageBufferFolder(folder);
    LoadThroughputState();
  }

  ParamResult set_param(const device_param& param) override {
    const std::string_view name = param.key();
    // An integer "Index" sets the place for a later "AddPGBToQueue"; as a string it names a page
    // file, whose queue and place are then looked up.
    if (name == "Queue" || (name == "Index" && param.value_type != ParamType::string)) {
      if (param.value_type != ParamType::integer) return ParamResult::wrong_type;
      if (name == "Queue" && (param.value.integer < -1 || param.value.integer >= kQueueCount)) {
        return ParamResult::out_of_range;
      }
      (name == "Queue" ? queue_ : index_) = param.value.integer;
      return ParamResult::accepted;
    }
    const bool about_page =
        name == "Index" || name == "AddPGBToQueue" || name == "RemovePGBFromQueue";
    if (!about_page && name != "OutputState") return ParamResult::ignored;
    if (param.value_type != ParamType::string) return ParamResult::wrong_type;
    return about_page ? set_page(name, param.text()) : set_state(param.text());
  }

  static ParamResult set_state(std::string_view state) {
    if (state == "On") EnableOutput();
    // DisableOutput() answers true only if output was on, and |= keeps that when the job says
    // "Off" twice.
    if (state == "Off") switched_off_by_job |= DisableOutput();
    return state == "On" || state == "Off" ? ParamResult::accepted : ParamResult::out_of_range;
  }

  ParamResult set_page(std::string_view name, std::string_view file) {
    const auto number = PageBufferNumberFromName(file);
    const auto place = number ? FindPageInQueues(*number) : std::nullopt;
    if (name == "Index") {
      queue_ = place ? place->queue : -1;
      index_ = place ? static_cast<int32_t>(place->index) : -1;
    } else if (name == "AddPGBToQueue" && number && !place) {
      DeleteRasterSideFile(*number);
      // An index of -1 becomes the largest size_t, which InsertQueueEntry() cuts down to the end
      // of the queue.
      const QueuePlace wanted = {queue_ == kHeldQueue ? kHeldQueue : kActiveQueue, size_t(index_)};
      if (!QueuePageBuffer(*number, wanted)) return ParamResult::configuration_error;
    } else if (name == "RemovePGBFromQueue" && place && place->queue != kOutputQueue) {
      RemoveQueueEntry(*place);
      SaveThroughputState();
    }
    // A request that doesn't apply, such as adding a page that is already queued, changes nothing
    // and is accepted too.
    return ParamResult::accepted;
  }

  std::span<const std::string_view> param_names() const override {
    static constexpr std::string_view kNames[] = {"Queue", "Index"};
    return kNames;
  }

  ParamResult get_param(device_param& param) override {
    if (param.key() != "Queue" && param.key() != "Index") return ParamResult::ignored;
    param = integer_param(param.key(), param.key() == "Queue" ? queue_ : index_);
    return ParamResult::accepted;
  }

  bool lists(std::string_view name) const override {
    const auto number = PageBufferNumberFromName(name);
    // With no queue selected each page buffer is listed, queued or not; the bypass lists other
    // names as well.
    if (bypass || !number || queue_ < 0) return bypass || number;
    const auto place = FindPageInQueues(*number);
    return place && place->queue == queue_;
  }

  int32_t queue_ = -1, index_ = -1;
} parameters;

}  // namespace

void InitThroughput() {
  set_os_device_owner("pagefiles", &parameters);
}

void KeepOutputState() {
  switched_off_by_job = false;
}

void TakeBackOutputState() {
  // The mark is cleared even when an operator is there and output stays off.
  if (std::exchange(switched_off_by_job, false) && !IsAttended()) EnableOutput();
}

bool SetListingFilterBypass(bool on) {
  return std::exchange(bypass, on);
}

}  // namespace rip
