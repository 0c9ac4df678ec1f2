// The frame of an input plug-in with one class of channels: it answers the program's selectors.
// What a plug-in doesn't override succeeds and does nothing.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "host/plugins/plugin.h"
#include "plugins/support/messages.h"

namespace rip::plugin {

class InputPlugin {
 public:
  struct Identity {
    const char* name;  // heads what is said when a service of the program is missing
    const char* greeting = "";
    ChannelClass channels;
    std::span<const uint32_t> services = {};  // of the program, that the channels use
    // How the operator sets up a channel: the record that the program keeps, its keys, and their
    // controls in the layout FILE.100.dialog.
    size_t config_size = 0;
    std::span<const ConfigKey> keys = {};
    std::span<const DialogItem> controls = {};
  };

  explicit InputPlugin(const Identity& identity) : identity_(identity) {}
  virtual ~InputPlugin() = default;
  InputPlugin(const InputPlugin&) = delete;
  InputPlugin& operator=(const InputPlugin&) = delete;

  // What PLUGIN answers.
  int16_t call(Selector selector, void* context, void* parameters);

 protected:
  // The plug-in as a whole: it may be loaded again after its end.
  virtual void begin(PluginContext&) {}
  virtual void end() {}
  // Fills a new channel's record, which holds zeros.
  virtual void set_defaults(const PluginContext&, void* /*record*/) {}

  // A channel, and the jobs that come through it. The blocks are marked as done: who needs more
  // time clears `done`, and is called again.
  virtual void start(ChannelStartBlock&) {}
  virtual void change(ChannelChangeBlock&) {}
  virtual void stop(ChannelStopBlock&) {}
  virtual void open_job(JobOpenBlock&) {}
  virtual void close_job(JobCloseBlock&) {}
  // The time that a running channel gets, also to put the job's bytes into its ring; false when it
  // can't go on.
  virtual bool serve(ChannelBlock&) { return true; }
  virtual void take_answer(ChannelBlock&, std::string_view) {}  // that the job writes to its sender

  PfiMessageBuffer& messages() { return *messages_; }

 private:
  int16_t answer(Selector selector, PluginContext& context, void* parameters);
  int16_t answer_config(Selector selector, const PluginContext& context, ConfigBlock& block);
  int16_t answer_channel(Selector selector, void* parameters);
  int16_t exchange(MessageBlock& block);
  void load(PluginContext& context);
  void unload();

  Identity identity_;
  std::optional<PfiMessageBuffer> messages_;  // while it is loaded
  bool bound_ = false;
};

}  // namespace rip::plugin
