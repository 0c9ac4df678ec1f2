// The frame of an output-device plug-in: it answers the program's selectors for the devices that
// the plug-in offers, and carries their messages to the monitor.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "host/plugins/plugin.h"
#include "plugins/support/messages.h"
#include "plugins/support/output_device.h"

namespace rip::plugin {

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
