// An input plug-in that does nothing but ask questions, for the tests of the plug-in host.
#include <cstring>
#include <optional>

#include "plugins/support/messages.h"

namespace rip::plugin {
namespace {

// Answers the host's calls through one exported entry point, which turns a true result into 0 and
// a false one into -1. The start call builds the message buffer on the context, and the calls that
// fetch messages or open a job use it until stop destroys it. A job's question is posted when it
// opens, and the answer is read from the context when it closes.
std::optional<PfiMessageBuffer> messages;

bool answer(Selector selector, PluginContext& context, void* parameters) {
  switch (selector) {
    case Selector::supports:
      return static_cast<SupportsBlock*>(parameters)->selector != int64_t(Selector::channel_stop);
    case Selector::identify: {
      auto& block = *static_cast<IdentifyBlock*>(parameters);
      block.kind = PluginKind::input;
      block.compatible = block.major >= 14;
      return true;
    }
    case Selector::initialise:
      static_cast<InitialiseBlock*>(parameters)->private_size = 100;
      return true;
    case Selector::start:
      // Fills all 100 bytes that initialise asked for, so the two numbers have to change together.
      std::memset(context.private_data, 1, 100);
      messages.emplace(context);
      messages->print("! Sample\n");
      return true;
    case Selector::messages:
      // Without a buffer, before start or after stop, a fetch fails here and the empty optional is
      // not touched.
      return messages && messages->exchange(*static_cast<MessageBlock*>(parameters));
    case Selector::job_open:
      messages->post("Shall it?", MessageKind::yes_no);
      return true;
    case Selector::job_close:  // succeeds when the answer was yes
      return context.answer == kAnswerYes;
    case Selector::stop:
      messages.reset();
      return true;
    default:
      return false;
  }
}

}  // namespace
}  // namespace rip::plugin

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  using namespace rip;
  auto& block = *static_cast<PluginContext*>(context);
  return plugin::answer(Selector(selector), block, parameters) ? 0 : -1;
}
