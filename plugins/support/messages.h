// What a plug-in has to tell the operator: text that waits here until the program fetches it.
#pragma once

#include <string>
#include <string_view>

#include "host/plugins/plugin.h"

namespace rip::plugin {

class PfiMessageBuffer {
 public:
  // An output device's messages are announced in its call block, those of other plug-ins in their
  // context.
  explicit PfiMessageBuffer(DeviceCall& target) : device_(&target) {}
  explicit PfiMessageBuffer(PluginContext& target) : context_(&target) {}
  ~PfiMessageBuffer();
  PfiMessageBuffer(const PfiMessageBuffer&) = delete;
  PfiMessageBuffer& operator=(const PfiMessageBuffer&) = delete;

  // Appends to what waits, and announces it. The last kind wins.
  void post(std::string_view text, MessageKind kind);
  void print(std::string_view text) { post(text, MessageKind::monitor); }

  // Answers selector `messages`; false when it asks for something else. What the program has no
  // room for is announced again.
  bool exchange(MessageBlock& block);

 private:
  void announce(MessageKind kind);

  DeviceCall* device_ = nullptr;
  PluginContext* context_ = nullptr;
  MessageKind kind_ = MessageKind::none;
  std::string text_;
};

}  // namespace rip::plugin
