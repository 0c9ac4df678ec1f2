// One device of an output plug-in. Each method answers from the lists that stand beside it, so a
// device fills what it has and overrides only what a list cannot say. Where a question has no
// answer, `false` or an empty text tells the program so.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "host/plugins/plugin.h"
#include "plugins/support/parameters.h"

namespace rip::plugin {

class OutputDevice {
 public:
  virtual ~OutputDevice() = default;

  // What the program is told when it looks for devices, and when it asks for more.
  DeviceConfig description = {};
  PluginCapabilities capabilities = {};
  std::array<std::string, 3> product_texts;
  std::array<std::string, 2> device_texts;  // offered when the second is not empty
  bool flag = false;

  // The record in which the program keeps the device's configuration.
  Parameters parameters;
  virtual std::vector<ConfigKey> config_keys() const { return parameters.keys(); }
  virtual uint32_t config_size() const { return parameters.record_size(); }
  virtual void config_defaults(const DeviceCall& call, void* record) const;

  struct Dialog {
    int64_t resource = 0;
    std::vector<DialogItem> items;
    std::map<int64_t, std::vector<std::string>> choices;  // by the number of the item
  };
  std::array<Dialog, 2> dialogs;
  virtual void dialog(DialogBlock& block);
  virtual void dialog_items(const DialogItemsBlock& block) const;
  // Of the dialog that was last asked for.
  virtual std::string_view dialog_choice(int64_t item, int64_t index) const;

  // Errors by the numbers that the plug-in writes into DeviceCall::error.
  struct Error {
    std::string text;
    std::optional<int64_t> code;
  };
  std::map<int64_t, Error> errors;
  virtual std::string error_text(int64_t number) const;
  virtual std::optional<int64_t> error_code(int64_t number) const;

  // The formats that the device prints, and the one that a configuration asks for: the first.
  struct Colorant {
    std::array<float, 3> srgb;
    int32_t presence;
    int32_t type;
    std::vector<std::string> names;
  };
  struct ColourMode {
    RasterFormat format;  // its texts, and its counts of colorants and names, come from below
    std::string colour_space, colorant_procedure, family;
    std::vector<Colorant> colorants;
  };
  std::vector<ColourMode> colour_modes;
  virtual bool raster_format(int64_t index, RasterFormat& format) const;
  virtual void raster_format_of(const void* config, RasterFormat& format) const;
  virtual void colorant_names(const ColorantNamesBlock& block) const;

  virtual void page_open(DeviceCall& /*call*/) {}
  // Whether the page's bands will be fetched by the device itself.
  virtual bool page_source(DeviceCall& /*call*/, const PageSourceBlock& /*source*/) {
    return false;
  }
  // Comes with new lines and also without; the device takes as many as it can. Left as it is, it
  // takes all and does nothing with them.
  virtual void page_lines(DeviceCall& call);
  // True while the page is not finished yet and the program must ask again.
  virtual bool page_finish(DeviceCall& /*call*/, bool /*abort*/) { return false; }
  // After the last page of a job; false when there is nothing to do. The second call comes once the
  // device is no longer busy.
  virtual bool job_end_begin(DeviceCall& /*call*/) { return true; }
  virtual void job_end_finish(DeviceCall& /*call*/) {}

  // Entries for the program's media menu in place of the usual ones, and what its own ones do.
  std::vector<MenuOption> menu_options;
  using MenuHandler = std::function<void(DeviceCall&)>;
  void add_menu_option(std::string_view name, MenuOption::Kind kind, float value = 0,
                       MenuHandler handler = {});
  virtual void menu_action(DeviceCall& call, const MenuOption& option);
  virtual void loaded_media(LoadedMedia& /*media*/) {}

 private:
  size_t open_dialog_ = 0;
  std::map<int32_t, MenuHandler> menu_handlers_;
};

// As many whole characters as a buffer of the program holds, and a NUL. A null buffer gets nothing.
void give_text(std::string_view text, char* buffer, size_t size);

}  // namespace rip::plugin
