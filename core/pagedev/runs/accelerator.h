// The interpreter's way to the two screening devices. It takes turns at the accelerator with the
// output of pages that are screened late.
#pragma once

#include "core/devices/device.h"
#include "core/pagedev/runs/run_settings.h"

namespace rip {

constexpr int32_t kAcceleratorDevice = 20, kScreeningManagerDevice = 24;

// "screeningaccelerator", or for late screening "screeningmanager"; null unless it is mounted as
// what its name says.
device_entry* screening_device(Screening screening);

// Both raise the error that fits the device's answer.
[[nodiscard]] bool accelerator_set_param(device_entry* device, const device_param& param);
[[nodiscard]] bool accelerator_get_param(device_entry* device, std::string_view name,
                                         int32_t& value);

// Between jobs. One that has set "InUseEarly" or "InUseLate" itself would keep the other side
// waiting for ever.
void clear_unheld_accelerator_claims();

// One side's claim on the accelerator: "InUseEarly" or "InUseLate".
class AcceleratorClaim {
 public:
  explicit AcceleratorClaim(Screening side) : side_(side) {}
  ~AcceleratorClaim();
  AcceleratorClaim(const AcceleratorClaim&) = delete;
  AcceleratorClaim& operator=(const AcceleratorClaim&) = delete;

  enum class Answer { ours, busy, no_accelerator };
  // To be asked until it is no longer busy. The monitor is told of a wait, and of its end. Whoever
  // has had to wait is next, so neither side keeps the other out for more than a page.
  Answer ask();

 private:
  bool must_wait(device_entry* device) const;

  Screening side_;
  bool held_ = false;
};

// The device that gets the screens of a page, while it is the interpreter's.
class ScreenReceiver {
 public:
  explicit ScreenReceiver(Screening screening) : screening_(screening) {}

  // Waits for the accelerator if that is the receiver, and has it use the plug-in.
  [[nodiscard]] bool accelerator_acquire(std::string_view plugin);
  // After that, and until PostScript runs.
  device_entry* device() const { return screening_device(screening_); }

 private:
  Screening screening_;
  AcceleratorClaim claim_{Screening::early};
};

// Lets everything else go on for a moment. False when the job is to stop.
[[nodiscard]] bool wait_for_accelerator();

}  // namespace rip
