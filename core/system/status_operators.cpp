// The operators that earlier printers offered in statusdict: settings, timeouts, passwords and
// interrupts.
#include <algorithm>

#include "core/devices/device.h"
#include "core/interp/errors.h"
#include "core/interp/job_timer.h"
#include "core/interp/operators.h"
#include "core/interp/parameters/passwords.h"
#include "core/interp/parameters/statusdict.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "core/pagedev/output/page_output.h"
#include "core/pagedev/page_cycle.h"
#include "core/pagedev/page_device.h"
#include "core/seams/pdf.h"
#include "core/separation/trapping/trap_zones.h"
#include "core/system/status_operands.h"
#include "core/system/status_settings.h"
#include "memory/mm.h"

namespace rip {

// Answers and changes what statusdict offers, mostly from one record that lasts as long as the
// process. Plain settings go through templates that take a pointer to the member; timeouts, page
// counts, passwords and interrupts reach into the job timer, the page device, the system
// parameters and `vm`. The template setters check their operand first, store it next and pop it
// last, so a refused call leaves the stack and the setting as they were. Settings that belong to
// the machine also ask `outside_nested_saves` before they store.
status_settings_record status_settings;

namespace {

using Status = status_settings_record;

template <auto Field>
bool push_setting() {
  // An expression with `.*` is an lvalue, so its decltype is a reference. Compared with plain bool
  // the test would fail for every field, and flags would be pushed as integers.
  if constexpr (std::is_same_v<decltype(status_settings.*Field), bool&>) {
    return push_boolean(status_settings.*Field);
  } else {
    return push_integer(status_settings.*Field);
  }
}

// The save level is not looked at here. A setting that depends on it needs a check before this
// call, as in `setpagetype`.
template <auto Field>
bool set_integer(int32_t lowest, int32_t highest) {
  if (!integer_operands(1, lowest, highest)) return false;
  status_settings.*Field = operand(0).integer;
  pop_operands(1);
  return true;
}

template <auto Field>
bool set_boolean() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  if (!outside_nested_saves()) return false;
  // A boolean object carries its value in `integer`.
  status_settings.*Field = operand(0).integer != 0;
  pop_operands(1);
  return true;
}

// Old programs multiply the answer by 1024 in 32 bits.
bool push_kilobytes(uint64_t bytes) {
  constexpr uint64_t kMost = 2097251;
  // Rounds up to whole kilobytes: 1 byte and 1024 bytes both give 1, 1025 bytes give 2.
  return push_integer(static_cast<int32_t>(std::min((bytes + 1023) / 1024, kMost)));
}

// Fourteen groups of five.
constexpr uint8_t kIdleFonts[70] = {0, 100, 100, 0, 94, 4, 100, 100, 0, 81, 8, 100, 100, 0, 81,
                                    4, 120, 120, 0, 81, 8, 120, 120, 0, 81, 4, 140, 140, 0, 62,
                                    8, 140, 140, 0, 81, 5, 100, 100, 0, 26, 9, 100, 100, 0, 26,
                                    5, 120, 120, 0, 26, 9, 120, 100, 0, 26, 5, 140, 140, 0, 26,
                                    9, 140, 100, 0, 26, 1, 100, 100, 0, 26};

}  // namespace

// The types of all operands are checked before any range, so a string among numbers that are too
// large gives a typecheck, not a rangecheck. With a count of 0 it succeeds, which `setidlefonts`
// needs for an empty list.
bool integer_operands(int count, int32_t lowest, int32_t highest) {
  if (operand_count() < count) return raise_error(PsError::stackunderflow);
  for (int i = 0; i < count; ++i) {
    if (!operand(i).is(PsType::integer)) return raise_error(PsError::typecheck);
  }
  for (int i = 0; i < count; ++i) {
    if (operand(i).integer < lowest || operand(i).integer > highest) {
      return raise_error(PsError::rangecheck);
    }
  }
  return true;
}

// Raises the error itself, so callers have only to return false.
bool outside_nested_saves() {
  return vm->save_level <= kServerLevel || raise_error(PsError::invalidaccess);
}

namespace op {

bool blink() {
  return push_setting<&Status::blink>();
}
bool setblink() {
  return set_integer<&Status::blink>(0, 10);
}
bool hardwareiomode() {
  return push_setting<&Status::hardware_io_mode>();
}
bool sethardwareiomode() {
  return set_integer<&Status::hardware_io_mode>(0, 2);
}
bool softwareiomode() {
  return push_setting<&Status::software_io_mode>();
}
bool setsoftwareiomode() {
  return set_integer<&Status::software_io_mode>(0, 5);
}
bool userdiskpercent() {
  return push_setting<&Status::user_disk_percent>();
}
bool setuserdiskpercent() {
  return set_integer<&Status::user_disk_percent>(0, 100);
}
bool pagetype() {
  return push_setting<&Status::page_type>();
}
bool setpagetype() {
  // The range is tested first, so a 2 gives a rangecheck even where the save level would have been
  // refused as well.
  return integer_operands(1, 0, 1) && outside_nested_saves() &&
         set_integer<&Status::page_type>(0, 1);
}
bool switchsetting() {
  return push_setting<&Status::switch_setting>();
}
bool dosysstart() {
  return push_setting<&Status::do_system_start>();
}
bool setdosysstart() {
  return set_boolean<&Status::do_system_start>();
}
bool dostartpage() {
  return push_setting<&Status::do_start_page>();
}
bool setdostartpage() {
  return set_boolean<&Status::do_start_page>();
}
bool pagestackorder() {
  return push_setting<&Status::page_stack_order>();
}
bool setpagestackorder() {
  return set_boolean<&Status::page_stack_order>();
}
bool getsccconfig() {
  return push_setting<&Status::serial_configuration>();
}
bool setsccconfig() {
  return set_boolean<&Status::serial_configuration>();
}

bool margins() {
  return push_integer(status_settings.margins[0]) && push_integer(status_settings.margins[1]);
}

bool setmargins() {
  if (!integer_operands(2, INT32_MIN, INT32_MAX) || !outside_nested_saves()) return false;
  // Operand 0 is the top of the stack. `10 20 setmargins` therefore stores 10 first and 20 second,
  // and `margins` pushes them back in that order.
  status_settings.margins[0] = operand(1).integer;
  status_settings.margins[1] = operand(0).integer;
  pop_operands(2);
  return true;
}

bool ramsize() {
  // Sizes beyond 32 bits are reported as 2147483647.
  return push_integer(static_cast<int32_t>(std::min<size_t>(mm_ram_size(), INT32_MAX)));
}

bool diskonline() {
  return push_boolean(true);
}

bool resetprinter() {
  return push_boolean(true);
}

bool pagecount() {
  return push_integer(page_device.pages_rendered);
}

// Only a job that has printed counts, and the next one's pages start again from 1.
bool endofjob() {
  // Trapping is reset before pages are counted, so this happens for a job that printed nothing
  // too.
  trapzone_list_free();
  if (!trap_default_zone_renew()) return false;
  if (page_device.pages_rendered < 1) return true;
  page_device.pages_rendered = 0;
  ++status_settings.job_counter;
  return page_output_set("PageNumber", 0);
}

// What is free on the disk, and its size.
bool diskstatus() {
  device_entry* disk = device_find("os");
  device_status_record status{};
  // A failed query may have left some numbers behind, so the record is cleared and both answers
  // are 0.
  if (!disk || !disk->type || disk->type->status_device(disk, &status) < 0) status = {};
  return push_kilobytes(status.free_bytes) && push_kilobytes(status.total_bytes);
}

bool sendpcmd() {
  return integer_operands(1, INT32_MIN, INT32_MAX);  // answered with the command itself
}

// Takes its two operands and touches no disk.
bool initializedisk() {
  if (!integer_operands(2, 0, INT32_MAX)) return false;
  pop_operands(2);
  return true;
}

// ---------------------------------------------------------------- timeouts and passwords

bool jobtimeout() {
  return push_integer(job_timer_remaining());
}

// Restarts the timer only; the default in `system_params.JobTimeout` is left to
// `setdefaulttimeouts` and `setsystemparams`.
bool setjobtimeout() {
  if (!integer_operands(1, 0, INT32_MAX)) return false;
  job_timer_start(operand(0).integer);
  pop_operands(1);
  return true;
}

// Pushes the job, manual feed and wait timeouts in the order in which `setdefaulttimeouts` takes
// them. The wait timeout is looked up first, so that nothing has been pushed if it is missing.
bool defaulttimeouts() {
  const ps_object* wait = statusdict_value(sys::waittimeout);
  return wait && push_integer(system_params.JobTimeout) &&
         push_integer(status_settings.manual_feed_timeout) && push_operand(*wait);
}

// For the job itself, not for what it saves; the server's own call changes nothing.
bool setdefaulttimeouts() {
  if (!integer_operands(3, 0, INT32_MAX)) return false;
  if (vm->save_level > kJobLevel) return raise_error(PsError::invalidaccess);
  if (vm->save_level == kJobLevel) {
    // The one store that can fail comes first; if it does, the other two timeouts are still the
    // old ones.
    if (!statusdict_store(sys::waittimeout, operand(0))) return false;
    status_settings.manual_feed_timeout = operand(1).integer;
    system_params.JobTimeout = operand(2).integer;
  }
  pop_operands(3);
  return true;
}

bool checkpassword() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  operand(0) = ps_boolean(job_password_check(operand(0)));
  return true;
}

bool setpassword() {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  // A wrong old password or a refused new one is answered with false and not with an error, so
  // whatever the two calls leave in `pending_error` is replaced by what was there before.
  PsError before = pending_error;
  // Operand 1 is the old password, operand 0 the new one, which is not tried unless the old one is
  // right.
  bool changed = job_password_check(operand(1)) && job_password_set(operand(0));
  pending_error = before;
  pop_operands(1);
  // After the pop this is the place of the old password, which the answer overwrites.
  operand(0) = ps_boolean(changed);
  return true;
}

// A PDF file that the job makes says in its end whether the job went well.
bool joberrorstatus() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::boolean)) return raise_error(PsError::typecheck);
  // Without a PDF file in the making the operand is still checked, then dropped.
  if (pdfout_is_active()) pdfout_set_job_error(operand(0).integer != 0);
  pop_operands(1);
  return true;
}

// ---------------------------------------------------------------- interrupts

bool setinterrupt() {
  request_interrupt();
  return true;
}

bool clearinterrupt() {
  clear_interrupt();
  return true;
}

bool enableinterrupt() {
  interrupts_enabled = true;
  // The flag is already up when the poll runs. Whatever the poll says, the operator itself
  // succeeds.
  if (!poll_interrupt()) call_attention();
  return true;
}

bool disableinterrupt() {
  interrupts_enabled = false;
  return true;
}

bool interruptenabled() {
  return push_boolean(interrupts_enabled);
}

// ---------------------------------------------------------------- idle fonts

bool idlefonts() {
  const std::vector<uint8_t>& chosen = status_settings.idle_fonts;
  // An empty list stands for the built-in one, so `setidlefonts` with nothing above the mark
  // brings that back.
  const uint8_t* first = chosen.empty() ? kIdleFonts : chosen.data();
  size_t count = chosen.empty() ? std::size(kIdleFonts) : chosen.size();
  if (!push_operand(ps_mark())) return false;
  for (size_t i = 0; i < count; ++i) {
    if (!push_integer(first[i])) return false;
  }
  return true;
}

bool setidlefonts() {
  int count = operands_above_mark();
  if (count < 0) return raise_error(PsError::unmatchedmark);
  // Whole groups of five, thirty at most. No numbers at all are allowed.
  if (count % 5 || count > 150) return raise_error(PsError::rangecheck);
  if (!integer_operands(count, 0, 255) || !outside_nested_saves()) return false;
  status_settings.idle_fonts.resize(static_cast<size_t>(count));
  for (int i = 0; i < count; ++i) {
    // The top of the stack is the last number, so reading starts at the deepest: of five operands,
    // entry 0 comes from operand 4 and entry 4 from operand 0.
    status_settings.idle_fonts[static_cast<size_t>(i)] =
        static_cast<uint8_t>(operand(count - 1 - i).integer);
  }
  // One more than the count, for the mark.
  pop_operands(count + 1);
  return true;
}

}  // namespace op
}  // namespace rip
