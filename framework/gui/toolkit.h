// What the kit asks of the toolkit that draws its windows, and what that may ask of the kit. Owners
// of windows need nothing of it.
#pragma once

#include "framework/gui/dialog.h"
#include "framework/gui/file_selection.h"
#include "framework/gui/gui.h"
#include "framework/gui/menus.h"
#include "framework/gui/pixel_view.h"

namespace rip {

class FxWindowView {
 public:
  virtual ~FxWindowView() = default;

  // Carries `item.shown` and its flags into the control; then, once, `applied`.
  virtual void apply(const FxControlItem& item, uint32_t changes) = 0;
  virtual void applied() = 0;
  virtual void apply_menus() = 0;
  virtual void append_to_log(const FxControlItem& log, std::string_view text) = 0;
  virtual void clear_log(const FxControlItem& log) = 0;
  virtual FxPixelView* pixel_view(const FxControlItem& view) = 0;

  virtual void show() = 0;
  virtual void hide() = 0;
  virtual void remember(FxPlacement& placement) const = 0;
  virtual void focus(const FxControlItem& item) = 0;  // and selects its text
  virtual void drop_press() = 0;                      // of a button that is down now
  virtual void edit(FcMenuKind command) = 0;
  virtual bool save_picture(const std::string& path) = 0;
};

// A file chooser that is on the screen as long as this lives.
class FxChooserView {
 public:
  virtual ~FxChooserView() = default;
  virtual bool is_open() const = 0;
  virtual std::vector<std::string> names() const = 0;  // none when it was cancelled
  virtual int filter_index() const = 0;
  virtual int extra_row() const = 0;
};

class FxToolkit {
 public:
  virtual ~FxToolkit() = default;
  virtual std::unique_ptr<FxWindowView> make_window(FxDialogRecord& dialog) = 0;
  // The descriptor's path is the folder to start in.
  virtual std::unique_ptr<FxChooserView> make_chooser(const FxSelectListDescriptor& request) = 0;
  // Handles what has come, after waiting for it no longer than this. True when there was something.
  virtual bool run(int milliseconds) = 0;
  virtual bool is_running() const = 0;  // further up the stack
  virtual void beep() = 0;
};

struct FxDialogWindow {
  uint32_t serial = 0;  // what queued events know it by
  bool modal = false;
  bool visible = false;
  int update_depth = 0;
  bool refresh_pending = false;
  bool menus_changed = true;
  int last_typed = -1;  // the item whose value the operator typed last
  std::unique_ptr<FxWindowView> view;
};

// A layout or picture that is compiled in.
struct FxResource {
  std::string_view name;  // of its file
  std::string_view bytes;
};
std::span<const FxResource> dialog_resources();  // only programs with a toolkit have it

// ---- For the toolkit ----

void FxDialogKitInit(FxGuiParams params, std::unique_ptr<FxToolkit> toolkit,
                     std::span<const FxResource> resources);
// All that the toolkit does about the operator's actions.
void FxSendControlEvent(const FxDialogRecord* dialog, FxControlEvent event);
// The rows that are selected once the operator's last choice, which may still wait in the queue,
// has been delivered.
std::vector<int> FxListNewestSelection(const FxControlItem& list);
bool FxListAcceptsDrop(const FxControlItem& target, const FxControlItem& source, int row);

// ---- Between the kit's own files ----

FxToolkit* gui_toolkit();  // null unless the kit runs
const FxGuiParams& gui_params();
std::string_view gui_resource(std::string_view name);  // empty when there is none

FxDialogRecord* FxDialogFindRecord(uint32_t serial);  // null once it is closed
void FxDialogDispatchEvent(FxDialogRecord& dialog, FxControlEvent event);
void FxDialogRememberPlacement(FxDialogRecord& dialog);
void close_all_dialogs();

bool has_deliverable_event();
std::vector<FxControlEvent> take_queued_events(const FxDialogRecord& dialog);
// Menus and logs change often and from anywhere, so the next pump shows them all at once.
void show_at_next_pump();
void show_menus_and_logs();

// The one loop in which modal windows wait. Only the window with this serial number gets events.
void wait_modally(uint32_t serial, const std::function<bool()>& is_open);

// Puts the selection back on the rows that had it before the list changed.
void follow_selection(FxControlItem& list);

}  // namespace rip
