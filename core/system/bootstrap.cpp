// Running the boot files, and quit, which begins again behind them.
#include "core/system/bootstrap.h"

#include <algorithm>
#include <string>

#include "core/devices/device.h"
#include "core/fonts/fonts.h"
#include "core/graphics/user_paths/user_path_cache.h"
#include "core/host_services.h"
#include "core/interp/dictionary_stack.h"
#include "core/interp/errors.h"
#include "core/interp/execution_stack.h"
#include "core/interp/fatal.h"
#include "core/interp/job_timer.h"
#include "core/interp/names.h"
#include "core/interp/operators.h"
#include "core/interp/operators/random.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/run.h"
#include "core/interp/save_restore.h"
#include "core/interp/shadow.h"
#include "core/interp/string_text.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/pagedev/page_cycle.h"
#include "core/system/job_save.h"

namespace rip {
namespace {

// Each subsystem has one of its own. The first binds the operators, the last closes systemdict.
constexpr const char* kOrder[] = {
    "operators.ps",   "internal.ps", "printing.ps", "errors.ps",    "statusdict.ps",
    "devices.ps",     "pagedev.ps",  "screens.ps",  "resources.ps", "colour.ps",
    "separations.ps", "fonts.ps",    "server.ps",   "formats.ps",   "finish.ps",
};

constexpr std::string_view kFirstJob = "{ a4 save pop { start } stopped { handleerror } if } exec";
constexpr std::string_view kRestart =
    "{ a4 save pop serverdict begin /firstjobdone (0) def end "
    "$error /initializing false put start } exec";
constexpr std::string_view kSwitchBootDeviceOff =
    "(%boot%) 2 dict dup begin /Password 0 def /Enable false def end setdevparams";

// Those that a job has set for good go with its definitions: they may be why the server begins
// again.
system_params_record first_system_params;

bool push_program(std::string_view text) {
  return push_execution(ps_program(text));
}

bool run_program(std::string_view text) {
  return push_program(text) && run_interpreter(1);
}

bool run_boot_file(const char* name) {
  ps_object file;
  std::string path = std::string("%boot%") + name;
  if (!file_open_named(path, kOpenRead, kFileInput, false, false, file)) return false;
  file.set_executable(true);
  file.file->flags |= kFileOfSystem;
  return push_execution(file) && run_interpreter(1);
}

// Takes everything off the execution stack but the marker of the outermost run. False when a run
// from native code must end first: it will find `quit` again on its way out.
bool clear_execution_stack() {
  while (execution_stack.count() > 1) {
    ps_object& top = *stack_index(0, execution_stack);
    if (top.is(PsType::null) && top.length == kRunMarker) {
      top.integer = sys::quit;
      return false;
    }
    if (top.is(PsType::null) && top.length == kPathforallMarker) pathforall_release(top);
    pop_object(execution_stack);
  }
  return true;
}

// Nobody asks for the end of jobs that come behind his own in the same file.
bool leaves_other_jobs() {
  return std::any_of(execution_stack.base, execution_stack.next, [](const ps_object& entry) {
    return entry.is(PsType::file) && file_is_live(entry) && (entry.file->flags & kFileOfJobs) &&
           other_jobs_follow(entry.file);
  });
}

// A program asks for the end of the whole program by leaving this name here.
bool end_is_asked_for() {
  const ps_object* dict = dict_lookup(systemdict, sys::dollarprinterdict);
  if (!dict || !dict->is(PsType::dict)) return false;
  const ps_object* entry = dict_lookup(*dict, sys::superstop);
  return entry && is_sys_name(*entry, sys::superstop);
}

}  // namespace

void push_permanent_entries() {
  (void)push_execution(built_in_operator(sys::quit));
  (void)push_execution(ps_mark());
}

bool run_boot_files(std::string_view& failed) {
  const int32_t last_name = sys::kCount - 1;  // for operators.ps
  if (!push_program(kFirstJob) || !push_operand(ps_integer(last_name))) return false;
  for (const char* name : kOrder) {
    failed = name;
    if (!run_boot_file(name)) return false;
  }
  first_system_params = system_params;
  return run_program(kSwitchBootDeviceOff);
}

// Begins again behind the boot files, with everything that jobs have left behind gone.
bool op::quit() {
  // With an empty stack nobody is left whom superstop could reach.
  const bool ends_job = execution_stack.count() > 1 && (job_ends_alone() || leaves_other_jobs());
  if (ends_job) return op::superstop();
  stay_in_procedure = false;
  if (!clear_execution_stack()) return true;
  superexec_active = 0;
  currentfile_changed();
  pop_operands(operand_count());
  (void)op::cleardictstack();
  if (end_is_asked_for() && host_services.fatal_exit) host_services.fatal_exit(0, "");
  end_job_at_quit();
  const bool restored = job_ended_by == PsError::none && vm->save_level > 0 && restore_save(0);
  if (!restored && !restore_without_job(0)) fatal_stop("Fatal Error: The Start Up Routine (11)");
  job_is_running = false;
  system_params = first_system_params;
  (void)clear_execution_stack();  // of what a procedure has left that was ended meanwhile
  job_timer_start(0);
  random_seed_reset();
  (void)op::endofjob();
  fonts_restart();
  upath_cache_purge();
  interrupts_enabled = false;
  clear_interrupt();
  pending_error = PsError::none;
  push_permanent_entries();
  if (host_services.server_restarted) host_services.server_restarted();
  return push_program(kRestart);
}

}  // namespace rip
