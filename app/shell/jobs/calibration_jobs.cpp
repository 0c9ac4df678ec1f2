// Writes a job that runs the target of its page device, and queues it.
#include "app/shell/jobs/calibration_jobs.h"

#include <algorithm>

#include "app/shell/alerts.h"
#include "app/shell/jobs/generated_jobs.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "calibration/safe_text.h"
#include "framework/dv_files.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// One row for each CalibrationJobKind, whose value is the index: a new kind needs its row at the
// same place. `procedure` is run from the TsnTarget procedure set.
struct Kind {
  const char* title;
  const char* procedure;
  JobRequestKind request;
  bool of_press;
};
constexpr Kind kKinds[] = {
    {"Uncalibrated Job", "uncalibratedtarget", JobRequestKind::uncalibrated_target, false},
    {"Calibrated Job", "calibratedtarget", JobRequestKind::calibrated_target, false},
    {"Uncalibrated Press Job", "uncalibratedpresstarget", JobRequestKind::uncalibrated_press_target,
     true},
    {"Calibrated Press Job", "calibratedpresstarget", JobRequestKind::calibrated_press_target,
     true},
    {"Exposure Sweep", "exposuresweep", JobRequestKind::exposure_sweep, false},
};

// Leaves pieces of a file's name above the mark. Where the page device has no calibration color
// model, the name of its colorant family stands in.
constexpr const char* kPressTarget =
    "(/Target/Press)\n"
    "currentpagedevice /CalibrationColorModel get\n"
    "dup null eq {\n"
    "  pop currentpagedevice /Private get /ColorantFamilyName get\n"
    "} if\n";
constexpr const char* kDeviceTarget =
    "(/Target)\n"
    "currentpagedevice /CalibrationColorModel get\n"
    "dup null eq {\n"
    "  pop currentpagedevice /Separations get {\n"
    "    /DeviceGray\n"
    "  } {\n"
    "    currentpagedevice /Private get /ColorantFamilyName get\n"
    "  } ifelse\n"
    "} if\n";

std::string colorant_flags(TargetColorants colorants) {
  using enum TargetColorants;
  auto flag = [](const char* key, bool on, const char* what) {
    return FwFormat(FormatMode::plain, "dup /%s %s put    %% Print %s\n", key,
                    on ? "true" : "false", what);
  };
  const bool both = colorants == process_and_spot;
  return flag("printblack", colorants == monochrome, "gray only") +
         flag("printprocesscolors", both || colorants == process, "process colorants") +
         flag("printspotcolors", both || colorants == spot, "spot colorants");
}

// The job joins the pieces above the mark to a file's name and runs that file. The flags are put
// into what the run leaves on the stack, so they must follow it; the sweep's numbers come last, on
// top for the procedure.
std::string job_text(const CalibrationJob& job, const Kind& kind, const std::string& file) {
  std::string text = put_ps_job_header(kind.title);
  if (!job.page_setup.empty()) text += "% Using Page Setup: " + comment_text(job.page_setup) + "\n";
  text += "1000 string mark\n";
  text += kind.of_press ? kPressTarget : kDeviceTarget;
  text += "(%fs%)\n1183615869 internaldict /concattomark get exec\nrun exch pop\n";
  text += colorant_flags(job.colorants);
  if (job.kind == CalibrationJobKind::exposure_sweep) {
    // A step of 0 or less becomes 1: start 10, step 0 and end 50 are written as "10 1 50".
    text += FwFormat(FormatMode::plain, "%d %d %d\n", job.sweep_start, std::max(job.sweep_step, 1),
                     job.sweep_end);
  }
  // The braces have the interpreter read the whole ending before it runs any of it: once the job's
  // file is closed, "deletefile" could no longer be read from it.
  return text + "\n/TsnTarget /ProcSet findresource begin\n  " + kind.procedure +
         "\nend\n{\n  currentfile closefile " + PutPsString(file) + " deletefile\n} exec\n";
}

}  // namespace

int32_t queue_calibration_job(const CalibrationJob& job) {
  const Kind& kind = kKinds[int(job.kind)];
  const bool sweeps = job.kind == CalibrationJobKind::exposure_sweep;
  // The text holds the name of its own file, to delete it, so the name is made before the request
  // is queued and has a number.
  const std::string file =
      FwFormat(FormatMode::plain, "tmp/%s %d", sweeps ? "Exposure Sweep Job" : "Calibration Job",
               PeekNextJobNumber());
  if (!WriteDvFile(file, job_text(job, kind, file))) {
    alert("Unable to write the job \"%s\"", file);
    return 0;
  }
  const int32_t number =
      queue_job_request({file, job.page_setup, job.override_ps, job.text, kind.request});
  StartGuiJobQueue();
  return number;
}

}  // namespace rip
