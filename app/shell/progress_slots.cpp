// The slots behind the progress device, and the running job's name.
#include "app/shell/progress_slots.h"

#include <algorithm>
#include <array>
#include <utility>

#include "app/shell/channels/channel_names.h"
#include "app/shell/channels/input_channels.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/running_job.h"
#include "app/shell/operator_side.h"
#include "core/devices/progress_dials.h"
#include "core/pagedev/output/page_output_controller.h"
#include "core/pagedev/page_device.h"
#include "framework/ps_path.h"
#include "platform/clock.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

constexpr int kSlots = 10, kJobSlot = 0, kOutputSlot = 4, kThroughputSlot = 5, kPaintSlot = 6;
constexpr int64_t kPatience = 1000;

std::array<ProgressSlot, kSlots> slots;
// Indexed by the depth itself, from 1 to `kSlots`, hence the extra element; element 0 is not used.
std::array<ProgressReport, kSlots + 1> hidden;  // by the depth of the file that hides them
PageShape page_shape;

// `changed` is for the dials and lasts until a full tick; `pending` is for the remote side and is
// cleared by the announcement.
struct {
  std::string text;
  int32_t job = -1;  // that was announced last
  bool changed = false;
  bool announcing = false;  // this job's names
  bool pending = false;
} job_name;

ProgressSlot* slot_at(int index) {
  return index >= 0 && index < kSlots ? &slots[index] : nullptr;
}

// A job from an input channel goes by the channel's name, any other by the last part of its file's
// path.
std::string job_title(std::string_view file) {
  std::string channel = ChannelDisplayName(file);
  return FindInputChannel(channel) ? channel : FwPsPathUnescaped(FwPsPathLeafName(file));
}

// A page gets its number on its way out. What is done before is done for the next one.
int32_t page_number_for(int index) {
  const bool goes_out = index == kOutputSlot || index == kPaintSlot;
  return goes_out ? page_output_number() : page_device.pages_rendered + 1;
}

RemoteDial remote_dial(const ProgressSlot& slot) {
  static_assert(ProgressSlot::kValue >> 1 == RemoteDial::kDone &&
                ProgressSlot::kTitle >> 1 == RemoteDial::kTitle);
  // A job whose size is known. Its total is passed on even when 0, whereas for the others a total
  // of 0 becomes -1.
  const bool bound = slot.index == kJobSlot && slot.kind == 1;
  return {.kind = slot.index,
          .bound = bound,
          .job = slot.job_number,
          .page = slot.page_number,
          .done = slot.values[0],
          .second = slot.values[1],
          .total = bound || slot.values[2] != 0 ? slot.values[2] : -1,
          .title = slot.title,
          .changes = slot.changes >> 1};
}

void hide(ProgressSlot& slot) {
  // Does nothing for a dial that is not up, so each close and remote end answers an earlier open
  // and start.
  if (!std::exchange(slot.shown, false)) return;
  tell_operator(operator_side.close_dial, slot);
  remote_progress_end(remote_dial(slot));
}

void tick(ProgressSlot& slot) {
  slot.elapsed = platform::seconds_since_1970() - slot.start_time;
  slot.changes |= ProgressSlot::kElapsed;
  if (job_name.changed) {
    slot.document = DocumentName(job_name.text);
    slot.changes |= ProgressSlot::kDocument;
  }
  // The same wait serves both ways. A slot opened at 5000 comes up from 6000 on, and one closed at
  // 5600 without having been up stays unseen. One that is up stays for the wait after its close,
  // so that reopening it meanwhile keeps the same dial.
  bool due = slot.index == kThroughputSlot || GuiClock() - slot.since >= kPatience;
  if (!slot.active && due) hide(slot);
  if (slot.active && !slot.shown && due) {
    slot.shown = true;
    tell_operator(operator_side.open_dial, slot);
    remote_progress_start(remote_dial(slot));
  }
  // Returning here leaves `changes` set, so what happens while the dial is down is still reported
  // by its first update.
  if (!slot.active || !slot.shown) return;
  tell_operator(operator_side.update_dial, slot);
  remote_progress_update(remote_dial(slot));
  slot.changes = 0;
}

}  // namespace

void OpenProgressSlot(std::string_view title, int index, int kind, int depth) {
  ProgressSlot* slot = slot_at(index);
  if (!slot || depth < 0 || depth > kSlots) return;
  ProgressReport& report = *slot;
  // The outer file's report is put away before the new one overwrites it; `CloseProgressSlot`
  // brings it back at the same depth.
  if (depth > 0) hidden[depth] = report;
  report = {kind, platform::seconds_since_1970(), {}, ""};
  SetProgressTitle(index == kJobSlot ? job_title(title) : title, index);
  slot->changes = ProgressSlot::kAll;
  // An inner file changes only the report. Job, page and the time of opening remain those of the
  // outer job.
  if (depth > 0) return;
  slot->index = index;
  slot->job_number = CurrentJobNumber();
  slot->page_number = page_number_for(index);
  slot->active = true;
  slot->since = GuiClock();
}

void SetProgressTitle(std::string_view text, int index) {
  ProgressSlot* slot = slot_at(index);
  if (!slot) return;
  slot->title = ConfigName(text).text();
  slot->changes |= ProgressSlot::kTitle;
}

void SetProgressValue(int64_t value, int which, int index) {
  ProgressSlot* slot = slot_at(index);
  if (!slot || which < 0 || which > 2) return;
  // Only a real change sets a bit; `which` of 2 sets 2 << 2, that is 8.
  if (std::exchange(slot->values[which], value) != value) {
    slot->changes |= ProgressSlot::kValue << which;
  }
  // A total for the job makes its dial one with a known end.
  if (index == kJobSlot && which == 2 && std::exchange(slot->kind, 1) != 1) {
    slot->changes |= ProgressSlot::kKind;
  }
}

void CloseProgressSlot(int index, int depth) {
  ProgressSlot* slot = slot_at(index);
  if (!slot || depth < 0 || depth > kSlots) return;
  if (depth > 0) {
    static_cast<ProgressReport&>(*slot) = hidden[depth];
    slot->changes = ProgressSlot::kAll;
  } else {
    slot->active = false;
    slot->since = GuiClock();
  }
}

void ProgressTick() {
  // Comes before the dials, so that remote clients have the job's name ahead of its progress.
  AnnounceJobName();
  for (ProgressSlot& slot : slots) tick(slot);
  // Cleared only after every slot has seen it. `ProgressTickOpening` leaves it set, since it
  // passes over some slots.
  job_name.changed = false;
}

void ProgressTickOpening(int index) {
  for (ProgressSlot& slot : slots) {
    // The named slot still has to be due before it comes up. An index out of range gives null,
    // which matches no slot.
    if (slot.shown || &slot == slot_at(index)) tick(slot);
  }
}

void CloseAllProgressSlots() {
  for (ProgressSlot& slot : slots) {
    slot.active = false;
    hide(slot);
  }
}

void EndJobProgress() {
  // A job shorter than the interval between ticks would otherwise end with its name unannounced.
  AnnounceJobName();
  slots[kJobSlot].active = false;
  hide(slots[kJobSlot]);
}

void ConnectProgressSlots() {
  progress_dials = {OpenProgressSlot, SetProgressTitle, SetProgressValue, CloseProgressSlot,
                    ProgressTick};
}

void SetDialPageShape(double width, double height) {
  constexpr double kThinnest = 0.1;
  const double longer = std::max(width, height);
  page_shape = {};
  // Sizes that are not positive leave the square shape set above, and the divisions below are
  // never reached with 0.
  if (!(width > 0 && height > 0)) return;
  // Measures 200 by 100 give 1 and 0.5; 1000 by 10 give 1 and 0.1 instead of 0.01, so a thin page
  // keeps some width.
  page_shape = {std::max(width / longer, kThinnest), std::max(height / longer, kThinnest)};
}

PageShape DialPageShape() {
  return page_shape;
}

void NoteJobStarted(std::string_view name) {
  job_name.text = name;
  job_name.changed = true;
  // The first name under a new job number starts the announcing. After `NoteJobPrinting`, later
  // names of the same job still reach the dials through `changed`, but not the remote side.
  if (!job_name.announcing && job_name.job == CurrentJobNumber()) return;
  job_name.job = CurrentJobNumber();
  job_name.announcing = job_name.pending = true;
}

void NoteJobPrinting() {
  job_name.announcing = false;
}

void AnnounceJobName() {
  // Names that follow each other before this runs are merged: only the latest is sent.
  if (std::exchange(job_name.pending, false)) remote_job_name(job_name.job, job_name.text);
}

std::string DocumentName(std::string_view name) {
  constexpr std::string_view kMark = "; document: ";
  size_t mark = name.find(kMark);
  if (mark == name.npos) return std::string(name);
  return std::string(name.substr(mark + kMark.size())) + " (" + std::string(name.substr(0, mark)) +
         ")";
}

}  // namespace rip
