// Printing files and calibration targets.
#include "app/managers/editing/print_targets.h"
#include "app/managers/page_setup_manager.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/form.h"
#include "app/shell/jobs/calibration_jobs.h"
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "framework/dv_paths.h"
#include "framework/gui/file_selection.h"
#include "framework/gui/lists.h"

namespace rip {
namespace {

class PrintTargetDialog {
 public:
  PrintTargetDialog();
  void run() {
    if (run_dialog(form_)) SavePrintTarget(target_);
  }

 private:
  bool has(unsigned flags) const {
    return !FxListSelection(list_).empty() && (flags_ & flags) == flags;
  }
  bool has_plates() const { return target_.colorants != int32_t(TargetColorants::monochrome); }
  void offer(const char* button, CalibrationJobKind kind, Form::Condition enabled);
  void examine_selection();
  bool check();
  void print(CalibrationJobKind kind);

  PrintTarget target_ = LoadPrintTarget();
  const Names page_setups_ = UsablePageSetups();
  unsigned flags_ = 0;  // that all the selected have
  Form form_{"print_target", kPrintTargetRecord, &target_};
  FxControlItem& list_ = form_["page_setups"];
};

PrintTargetDialog::PrintTargetDialog() {
  using enum CalibrationJobKind;
  list_.rows = {.count = [this] { return int(page_setups_.size()); },
                .cell = [this](int row, int) { return page_setups_[size_t(row)]; }};
  form_.on_change("page_setups", [this] { examine_selection(); });
  auto choices = [this] {
    Names names = {"Process Colors only", "Spot Colors only", "Process & Spot Colors",
                   "Monochrome only"};
    names.resize(has(kHasSpots) ? names.size() : 1);
    for (std::string& name : names) name = translated(name);
    return names;
  };
  form_.pick_row(
      "/Colorants", choices, [this] { return has(kHasSpots) ? target_.colorants : 0; },
      [this](int row) { target_.colorants = row; });
  offer("uncalibrated", uncalibrated, [this] { return has(0); });
  offer("calibrated", calibrated, [this] { return has(kIsCalibrated); });
  offer("uncalibrated_press", uncalibrated_press,
        [this] { return has(kHasPress) && has_plates(); });
  offer("calibrated_press", calibrated_press,
        [this] { return has(kPressIsCalibrated) && has_plates(); });
  offer("sweep", exposure_sweep, [this] { return has(kCanSweep); });
}

void PrintTargetDialog::offer(const char* button, CalibrationJobKind kind,
                              Form::Condition enabled) {
  form_.enable_when(button, std::move(enabled));
  form_.on_press(button, [this, kind] { print(kind); });
}

void PrintTargetDialog::examine_selection() {
  flags_ = ~0u;
  for (const int row : FxListSelection(list_)) {
    const PageSetupEntry* entry = FindPageSetupEntry(page_setups_[size_t(row)]);
    flags_ &= entry ? GetPrintTargetFlags(entry->setup) : 0;
  }
  const bool is_known =
      target_.colorants >= 0 && target_.colorants <= int32_t(TargetColorants::monochrome);
  if (!(flags_ & kHasSpots) || !is_known) target_.colorants = int32_t(TargetColorants::process);
}

bool PrintTargetDialog::check() {
  if (!has(0)) return form_.refuse("page_setups", "Please select a Page Setup or Cancel");
  if (target_.start > target_.end) {
    return form_.refuse(
        "/StartVal",
        "Error: The Exposure Sweep start value must be less than or equal to the end value.");
  }
  return target_.step != 0 || target_.start == target_.end ||
         form_.refuse("/StepVal",
                      "Error: The Exposure Sweep step value must be greater than zero.");
}

void PrintTargetDialog::print(CalibrationJobKind kind) {
  if (!check()) return;
  for (const int row : std::vector(FxListSelection(list_))) {
    const CalibrationJob job = {kind,
                                TargetColorants(target_.colorants),
                                page_setups_[size_t(row)],
                                "",
                                "",
                                target_.start,
                                target_.step,
                                target_.end};
    if (queue_calibration_job(job) < 1) break;
  }
  FxDialogEnd(form_, 1);
}

FxSelectListDescriptor print_chooser() {
  FxSelectListDescriptor chooser;
  chooser.title = "Print File";
  chooser.ok_caption = "Print";
  chooser.multiple = true;
  chooser.extra_label = "Page Setup:";
  return chooser;
}

}  // namespace

// The jobs only join a queue here, and none starts before this has returned.
void PrintFile() {
  static FxSelectListDescriptor chooser = print_chooser();
  chooser.extra_entries = UsablePageSetups();
  if (row_of(chooser.extra_entries, chooser.extra_text) < 0) {
    chooser.extra_text = chooser.extra_entries.empty() ? "" : chooser.extra_entries[0];
  }
  const Names files = FxSelectListRun(chooser);
  if (files.empty()) return;
  for (const std::string& file : files) QueueJob(PutPsFileName(file), chooser.extra_text);
  chooser.path = files.back();
  StartGuiJobQueue();
}

void StopPrintingFile() {
  FlushJobRequests(false);
  // The flats behind the running job stop the queue when they are out.
  if (GetJobRequests().size() <= 1) StopJobQueues(kRequestSource);
}

void AbortPrintingFile() {
  RequestJobInterrupt();
  StopPrintingFile();
}

void PrintCalibration() {
  PrintTargetDialog().run();
}

}  // namespace rip
