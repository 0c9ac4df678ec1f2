// The menus of the main window, and the rules of what they show and allow.
#pragma once

#include <string>
#include <vector>

#include "framework/gui/menus.h"

namespace rip {

// All that the rules go by.
struct MenuState {
  bool booted = true;
  unsigned sources = 0, current = 0, stopping = 0;  // masks of job sources
  bool busy = false;                                // a page is being output
  bool locked = false;                              // a profile is being installed
  bool view = false, preview = false;
  bool page_buffering = true;
  bool reduced = false;  // by the feature level
  bool can_print_file_when_outputting = true;
  bool manages_media = false;  // the menu's device
  bool hold_and_reprint = false;
  bool input_controller = false, logo = false, media_monitor = false, output_controller = false,
       media_saving = false;  // are shown
};

inline bool can_choose(const FcMenuElement& item) {
  return !(FcMenuEffectiveFlags(item) & (kFxHidden | kFxDisabled));
}

class MainMenus {
 public:
  explicit MainMenus(FxDialogRecord& window);

  void update(const MenuState& state);
  // Its name is the menu's title, its feeds and cuts are the menu's end.
  void show_device(const std::string& device);
  // By the end of its text, as "Print File...".
  FcMenuElement& item(std::string_view label);

 private:
  using Holds = std::function<bool(const MenuState& state)>;
  struct Rules {
    Holds shown = {}, enabled = {}, checked = {};  // the first two hold where they are missing
  };

  FcMenuElement& keep(FcMenuElement& element, Rules rules);
  FcMenuElement& add(FcMenuElement& menu, std::string_view text, FcMenuHandler command,
                     Rules rules);
  void add_product_menu();
  void add_device_menu();
  void add_color_menu();
  void add_output_menu();
  void add_fonts_menu();
  void add_job_menus();

  FcMenuElement& bar_;
  FcMenuElement *device_menu_ = nullptr, *kill_request_ = nullptr, *kill_channel_ = nullptr;
  std::string device_;
  std::vector<FcMenuElement*> device_options_;
  bool options_are_own_ = false;  // the plug-in's
  std::vector<std::pair<FcMenuElement*, Rules>> rules_;
};

}  // namespace rip
