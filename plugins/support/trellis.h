// The frame of an output-device plug-in: it answers the program's selectors for the devices that
// the plug-in offers, and carries their messages to the monitor.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "host/plugins/plugin.h"
#include "plugins/support/messages.h"

namespace rip::plugin {

// One device. Where a question has no answer, `false` or an empty text tells the program so.
class OutputDevice {
 public:
  virtual ~OutputDevice() = default;

  // What the program is told when it looks for devices.
  DeviceConfig description = {};
  PluginCapabilities capabilities = {};

  // The record in which the program keeps the device's configuration.
  virtual std::span<const ConfigKey> config_keys() const = 0;
  virtual uint32_t config_size() const = 0;
  virtual void config_defaults(const DeviceCall& call, void* record) const = 0;
  virtual void dialog(DialogBlock& block) const = 0;
  virtual void dialog_items(const DialogItemsBlock& block) const = 0;
  virtual std::string_view dialog_choice(int64_t item, int64_t index) const = 0;

  // Errors by the numbers that the plug-in writes into DeviceCall::error.
  virtual std::string error_text(int64_t number) const = 0;
  virtual std::optional<int64_t> error_code(int64_t number) const = 0;

  // The formats that the device prints, and the one that a configuration asks for.
  virtual bool raster_format(int64_t index, RasterFormat& format) const = 0;
  virtual void raster_format_of(const void* config, RasterFormat& format) const = 0;

  virtual void page_open(DeviceCall& call) = 0;
  // Comes with new lines and also without; the device takes as many as it can.
  virtual void page_lines(DeviceCall& call) = 0;
  // True while the page is not finished yet and the program must ask again.
  virtual bool page_finish(DeviceCall& call, bool abort) = 0;
  // After the last page of a job; false when there is nothing to do. The second call comes once the
  // device is no longer busy.
  virtual bool job_end_begin(DeviceCall& /*call*/) { return true; }
  virtual void job_end_finish(DeviceCall& /*call*/) {}

  // Entries for the program's media menu in place of the usual ones, and what its own ones do.
  std::vector<MenuOption> menu_options;
  virtual void menu_action(DeviceCall& /*call*/, const MenuOption& /*option*/) {}
  virtual void loaded_media(LoadedMedia& /*media*/) {}
};

class Trellis {
 public:
  struct Identity {
    const char* banner;  // heads every message
    int major, minor, revision;
    const char* notice;
    std::span<const uint32_t> services;  // of the program, that the devices use
  };
  using MakeDevices = std::function<std::vector<std::unique_ptr<OutputDevice>>(Trellis&)>;

  // The devices are made each time the plug-in is loaded, once the services are there.
  Trellis(const Identity& identity, MakeDevices make_devices)
      : identity_(identity), make_devices_(std::move(make_devices)) {}

  // What PLUGIN answers.
  int16_t call(Selector selector, void* context, void* parameters);

  // Writes to the program's monitor, under a line that names the plug-in and the device.
  void report(const char* format, ...) __attribute__((format(printf, 2, 3)));

  int64_t host_major() const { return host_major_; }

 private:
  bool supports(int64_t selector) const;
  bool answer(Selector selector, DeviceCall& call, void* parameters);
  bool answer_device(Selector selector, DeviceCall& call, void* parameters);
  bool identify(IdentifyBlock& block);
  bool exchange(MessageBlock& block);
  bool bind();
  bool next_device(NextDeviceBlock& block);
  bool select_device(const SelectDeviceBlock& block);
  void shut_down();

  Identity identity_;
  MakeDevices make_devices_;
  int64_t host_major_ = 0;
  std::optional<PfiMessageBuffer> messages_;
  std::vector<std::unique_ptr<OutputDevice>> devices_;
  OutputDevice* current_ = nullptr;
};

}  // namespace rip::plugin
