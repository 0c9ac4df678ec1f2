// The kit's life, its queue of events, and the pump that delivers them.
#include "framework/gui/gui.h"

#include <algorithm>
#include <deque>
#include <ranges>
#include <utility>

#include "framework/control.h"
#include "framework/gui/row_identities.h"
#include "framework/gui/toolkit.h"
#include "framework/messages.h"
#include "platform/clock.h"

namespace rip {
namespace {

struct Queued {
  uint32_t window;  // its serial number
  FxControlEvent event;
  std::vector<int64_t> identities;  // of the rows that it names
};

struct Modal {
  uint32_t window;
  const std::function<bool()>* is_open;
};

struct Kit {
  FxGuiParams params;
  FxToolkit* toolkit = nullptr;
  std::span<const FxResource> resources;
  std::deque<Queued> queue;
  std::vector<Modal> modals;
  bool menus_or_logs_changed = false;
  int pumping = 0;
};

// Never destroyed: a handler may end the program while windows are open.
Kit& kit() {
  static Kit* const instance = new Kit;
  return *instance;
}

// What was done in a window before a modal one covered it waits until that has gone.
bool is_deliverable(const Queued& queued) {
  const FxEvent kind = queued.event.kind;
  if (kit().modals.empty() || kind == FxEvent::placed) return true;
  const Modal& top = kit().modals.back();
  return queued.window == top.window && (*top.is_open)();
}

// Whether the later event says all that the earlier one did.
bool supersedes(const FxControlEvent& later, const FxControlEvent& earlier,
                const FxDialogRecord& dialog) {
  if (later.kind != earlier.kind || later.item != earlier.item) return false;
  if (later.kind == FxEvent::placed || later.kind == FxEvent::close) return true;
  if (later.item < 0) return false;
  if (later.kind == FxEvent::pointer) {
    return later.pointer.action == FxPointer::kMove && earlier.pointer.action == FxPointer::kMove;
  }
  const FxKind kind = dialog.items[size_t(later.item)].kind;
  return later.kind == FxEvent::changed && (kind == FxKind::list || kind == FxKind::view);
}

// The second half of a double click on a button must not open its dialog again.
void drop_repeated_presses() {
  const auto is_press = [](const Queued& queued) {
    const FxEvent kind = queued.event.kind;
    return kind == FxEvent::activated || kind == FxEvent::browse || kind == FxEvent::menu;
  };
  std::erase_if(kit().queue, is_press);
}

bool deliver_queue() {
  bool delivered = false;
  for (;; delivered = true) {
    const auto next = std::ranges::find_if(kit().queue, is_deliverable);
    if (next == kit().queue.end()) return delivered;
    Queued queued = std::move(*next);
    kit().queue.erase(next);
    if (FxDialogRecord* dialog = FxDialogFindRecord(queued.window)) {
      follow_rows_in_event(*dialog, queued.event, queued.identities);
      FxDialogDispatchEvent(*dialog, std::move(queued.event));
    }
  }
}

}  // namespace

void FxDialogKitInit(FxGuiParams params, std::unique_ptr<FxToolkit> toolkit,
                     std::span<const FxResource> resources) {
  kit().params = std::move(params);
  kit().toolkit = toolkit.release();
  kit().resources = resources;
}

void FxGuiShutdown() {
  if (!FxGuiIsInitialised()) return;
  close_all_dialogs();
  save_window_positions();
  kit().queue.clear();
  FxToolkit* toolkit = std::exchange(kit().toolkit, nullptr);
  // From the poll inside one of the toolkit's own loops, it is left to the end of the process.
  if (!toolkit->is_running()) delete toolkit;
}

bool FxGuiIsInitialised() {
  return kit().toolkit != nullptr;
}

FxToolkit* gui_toolkit() {
  return kit().toolkit;
}

const FxGuiParams& gui_params() {
  return kit().params;
}

std::string_view gui_resource(std::string_view name) {
  const auto found = std::ranges::find(kit().resources, name, &FxResource::name);
  return found == kit().resources.end() ? std::string_view() : found->bytes;
}

void FxSendControlEvent(const FxDialogRecord* dialog, FxControlEvent event) {
  if (!dialog->window) return;
  const uint32_t window = dialog->window->serial;
  std::deque<Queued>& queue = kit().queue;
  if (!queue.empty() && queue.back().window == window &&
      supersedes(event, queue.back().event, *dialog)) {
    queue.pop_back();
  }
  std::vector<int64_t> identities = identities_in_event(*dialog, event);
  queue.push_back({window, std::move(event), std::move(identities)});
}

std::vector<int> FxListNewestSelection(const FxControlItem& list) {
  for (const Queued& queued : kit().queue | std::views::reverse) {
    if (queued.window != list.dialog->window->serial || queued.event.item != list.index ||
        queued.event.kind != FxEvent::changed) {
      continue;
    }
    FxControlEvent event = queued.event;
    follow_rows_in_event(*list.dialog, event, queued.identities);
    return event.rows;
  }
  return list.shown.selected;
}

bool has_deliverable_event() {
  return std::ranges::any_of(kit().queue, is_deliverable);
}

std::vector<FxControlEvent> take_queued_events(const FxDialogRecord& dialog) {
  std::vector<FxControlEvent> events;
  std::erase_if(kit().queue, [&](const Queued& queued) {
    if (queued.window != dialog.window->serial) return false;
    events.push_back(queued.event);
    return true;
  });
  return events;
}

void show_at_next_pump() {
  kit().menus_or_logs_changed = true;
}

bool FxPumpMessage() {
  if (!FxGuiIsInitialised()) return false;
  if (std::exchange(kit().menus_or_logs_changed, false)) show_menus_and_logs();
  autosave_window_positions();
  const bool ran = kit().toolkit->run(0);
  return deliver_queue() || ran;
}

void FxSleepBriefly(int milliseconds) {
  if (!FxGuiIsInitialised()) return platform::sleep_milliseconds(unsigned(milliseconds));
  if (kit().menus_or_logs_changed || has_deliverable_event()) return;
  kit().pumping++;
  kit().toolkit->run(milliseconds);
  kit().pumping--;
}

bool FcControlPumpMessages() {
  kit().pumping++;
  const bool handled = FxPumpMessage();
  kit().pumping--;
  return handled;
}

bool FcControlPumpIfIdle() {
  return !FcControlIsPumping() && FcControlPumpMessages();
}

bool FcControlIsPumping() {
  return kit().pumping > 0;
}

void wait_modally(uint32_t serial, const std::function<bool()>& is_open) {
  drop_repeated_presses();
  if (const auto begin = kit().params.modal_begin) begin();
  kit().modals.push_back({serial, &is_open});
  const auto goes_on = [&] { return FxGuiIsInitialised() && is_open(); };
  while (goes_on()) {
    FcControlPoll(true, false);
    FcControlPumpMessages();
    if (!goes_on()) break;
    kit().params.modal_sleep ? kit().params.modal_sleep() : FxSleepBriefly();
  }
  kit().modals.pop_back();
  if (const auto end = kit().params.modal_end) end();
}

int FxModalDepth() {
  return int(kit().modals.size());
}

void FxBeep() {
  if (!FxGuiIsInitialised()) return;
  if (!kit().params.may_beep || kit().params.may_beep()) kit().toolkit->beep();
}

std::string FxTextToDisplay(std::string_view text) {
  std::string shown;
  if (!text.empty()) FwMessageTranslate(text, shown);
  return shown;
}

}  // namespace rip
