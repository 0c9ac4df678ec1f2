// Finding the screening devices, and taking turns.
#include "core/pagedev/runs/accelerator.h"

#include <utility>

#include "core/devices/device_stubs.h"
#include "core/devices/monitor_output.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "platform/clock.h"

namespace rip {
namespace {

bool raise_answer(device_entry* device, ParamResult result) {
  switch (result) {
    case ParamResult::accepted:
    case ParamResult::ignored:
      return true;
    case ParamResult::wrong_type:
      return raise_error(PsError::typecheck);
    case ParamResult::out_of_range:
      return raise_error(PsError::rangecheck);
    case ParamResult::configuration_error:
      return raise_error(PsError::configurationerror);
    default:
      return device_error_to_ps(device);
  }
}

std::string_view flag_of(Screening side) {
  return side == Screening::early ? "InUseEarly" : "InUseLate";
}

int early_claims, late_claims;  // that are held

int& claims_of(Screening side) {
  return side == Screening::early ? early_claims : late_claims;
}

void accelerator_mark_in_use(Screening side, bool in_use) {
  const device_param flag = boolean_param(flag_of(side), in_use);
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
  if (!raise_answer(device, device->type->get_param(device, &param))) return false;
  value = param.value.integer;
  return true;
}

void delete_screen_control(int32_t generation, std::string_view name) {
  device_entry* manager = screening_device(Screening::late);
  if (!manager || name.empty()) return;
  for (const device_param& param :
       {integer_param("DeleteGenNum", generation), string_param("DeleteControl", name)}) {
    manager->type->set_param(manager, &param);
  }
}

void clear_unheld_accelerator_claims() {
  for (Screening side : {Screening::early, Screening::late}) {
    if (claims_of(side) == 0) accelerator_mark_in_use(side, false);
  }
}

AcceleratorClaim::~AcceleratorClaim() {
  if (!held_) return;
  --claims_of(side_);
  accelerator_mark_in_use(side_, false);
}

AcceleratorClaim::Answer AcceleratorClaim::ask() {
  const bool early = side_ == Screening::early;
  device_entry* device = screening_device(Screening::early);
  device_param other = boolean_param(flag_of(early ? Screening::late : Screening::early), false);
  if (!device || device->type->get_param(device, &other) != ParamResult::accepted) {
    return Answer::no_accelerator;
  }
  const char* who = early ? "interpreter" : "output";
  const bool busy = other.value.boolean;
  if (busy != waits_) {
    monitor_printf(busy ? "%%%%[Warning: Waiting for Screening Accelerator to be free (%s)]%%%%\n"
                        : "%%%%[Info: Screening Accelerator is now free (%s)]%%%%\n",
                   who);
  }
  waits_ = busy;
  if (busy) return Answer::busy;
  if (!std::exchange(held_, true)) ++claims_of(side_);
  accelerator_mark_in_use(side_, true);
  return Answer::ours;
}

bool ScreenReceiver::accelerator_acquire(std::string_view plugin) {
  while (screening_ == Screening::early && claim_.ask() == AcceleratorClaim::Answer::busy) {
    if (!wait_for_accelerator()) return false;
  }
  const device_param name = string_param("Accelerator", plugin);
  return (device() && device()->type->set_param(device(), &name) == ParamResult::accepted) ||
         raise_error(PsError::configurationerror);
}

bool wait_for_accelerator() {
  platform::sleep_milliseconds(1);
  return poll();
}

}  // namespace rip
