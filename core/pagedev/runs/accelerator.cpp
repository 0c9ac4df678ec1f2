// Finding the screening devices, and taking turns.
#include "core/pagedev/runs/accelerator.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/devices/device_params.h"
#include "core/devices/device_stubs.h"
#include "core/devices/files/file_lists.h"
#include "core/devices/monitor_output.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "platform/clock.h"

namespace rip {
namespace {

// Finds the two screening devices, passes parameters to them and shares the accelerator between an
// early and a late side. Each side's use shows as a flag on the accelerator, next to a count of
// claims held here. A claim is asked repeatedly: must_wait() decides from the flags, the open
// files and the queue, and ask() then queues the claim or takes the device. Destroying the claim
// gives it back.
bool raise_answer(device_entry* device, ParamResult result) {
  return result == ParamResult::failed ? device_error_to_ps(device) : param_result_to_ps(result);
}

std::string_view flag_of(Screening side) {
  return side == Screening::early ? "InUseEarly" : "InUseLate";
}

int early_claims, late_claims;                 // that are held
std::vector<const AcceleratorClaim*> waiting;  // the longest first

int& claims_of(Screening side) {
  return side == Screening::early ? early_claims : late_claims;
}

bool is_in_use(device_entry* device, Screening side) {
  device_param flag = boolean_param(flag_of(side), false);
  // A flag that the device doesn't answer for counts as not in use.
  return device->type->get_param(device, &flag) == ParamResult::accepted && flag.value.boolean;
}

void accelerator_mark_in_use(Screening side, bool in_use) {
  const device_param flag = boolean_param(flag_of(side), in_use);
  // Both flags live on the accelerator, whichever side is meant; without that device nothing is
  // marked.
  if (device_entry* device = screening_device(Screening::early)) {
    device->type->set_param(device, &flag);
  }
}

}  // namespace

device_entry* screening_device(Screening screening) {
  const bool late = screening == Screening::late;
  device_entry* device = device_find(late ? "screeningmanager" : "screeningaccelerator");
  const int32_t number = late ? kScreeningManagerDevice : kAcceleratorDevice;
  return device && device->type && device->type->device_number == number ? device : nullptr;
}

bool accelerator_set_param(device_entry* device, const device_param& param) {
  return raise_answer(device, device->type->set_param(device, &param));
}

bool accelerator_get_param(device_entry* device, std::string_view name, int32_t& value) {
  device_param param = integer_param(name, value);
  // On failure `value` is left as the caller had it.
  if (!raise_answer(device, device->type->get_param(device, &param))) return false;
  value = param.value.integer;
  return true;
}

void clear_unheld_accelerator_claims() {
  for (Screening side : {Screening::early, Screening::late}) {
    if (claims_of(side) == 0) accelerator_mark_in_use(side, false);
  }
}

AcceleratorClaim::~AcceleratorClaim() {
  // The queue holds bare pointers, so a claim that goes away while waiting must leave it.
  std::erase(waiting, this);
  if (!held_) return;
  --claims_of(side_);
  accelerator_mark_in_use(side_, false);
}

// A job can set the flags, and open the device's files, without a claim. The other side then waits
// for it, and can't be let go first.
bool AcceleratorClaim::must_wait(device_entry* device) const {
  const bool early = side_ == Screening::early;
  if (is_in_use(device, early ? Screening::late : Screening::early)) return true;
  if (!device_files_closed(device)) return !early;
  // Gives way to a longer wait: if a late claim heads the queue, a new early claim waits even
  // though the device is free. A claim already held, or whose side is in use, isn't held up by the
  // queue.
  return !held_ && !is_in_use(device, side_) && !waiting.empty() && waiting[0]->side_ != side_;
}

AcceleratorClaim::Answer AcceleratorClaim::ask() {
  device_entry* device = screening_device(Screening::early);
  if (!device) return Answer::no_accelerator;
  const char* who = side_ == Screening::early ? "interpreter" : "output";
  const bool busy = must_wait(device);
  // Being in the queue records that the wait was announced, so repeated asking prints one message
  // when it starts and one when it ends.
  if (busy != (std::ranges::count(waiting, this) > 0)) {
    monitor_printf(busy ? "%%%%[Warning: Waiting for Screening Accelerator to be free (%s)]%%%%\n"
                        : "%%%%[Info: Screening Accelerator is now free (%s)]%%%%\n",
                   who);
    busy ? waiting.push_back(this) : void(std::erase(waiting, this));
  }
  if (busy) return Answer::busy;
  // Asking again while holding the claim must not count it twice, as the destructor subtracts only
  // one.
  if (!std::exchange(held_, true)) ++claims_of(side_);
  accelerator_mark_in_use(side_, true);
  return Answer::ours;
}

bool ScreenReceiver::accelerator_acquire(std::string_view plugin) {
  // A missing accelerator also ends the loop, and then raises configurationerror below. Late
  // screening makes no claim.
  while (screening_ == Screening::early && claim_.ask() == AcceleratorClaim::Answer::busy) {
    if (!wait_for_accelerator()) return false;
  }
  const device_param name = string_param("Accelerator", plugin);
  return (device() && device()->type->set_param(device(), &name) == ParamResult::accepted) ||
         raise_error(PsError::configurationerror);
}

bool wait_for_accelerator() {
  platform::sleep_milliseconds(1);
  // The job can change the device during the poll, so callers look it up again afterwards.
  return poll() && check_interrupt();
}

}  // namespace rip
