// A plug-in's file.
#include "host/plugins/plugin_library.h"

#include <utility>

#include "core/devices/activation.h"
#include "core/host_services.h"
#include "platform/process.h"

namespace rip {
namespace {

constexpr std::string_view kEnding = ".i32";

std::string name_of(const std::string& path) {
  std::string name = path.substr(path.rfind('/') + 1);
  if (name.ends_with(kEnding)) name.resize(name.size() - kEnding.size());
  return name;
}

bool ask(const std::string& question) {
  return host_services.ask_yes_no && host_services.ask_yes_no(question);
}

void tell(const std::function<void(std::string_view)>& where, const std::string& text) {
  if (where) where(text);
}

// What a plug-in asks of the program may poll. While the plug-in is at work it finds nothing due,
// so that the program never calls a plug-in from within a plug-in.
int calls_in_progress = 0;
std::atomic<int32_t> never_due = INT32_MAX;
std::atomic<int32_t>* real_timer = nullptr;

void SuspendDvTimer() {
  if (calls_in_progress++ == 0) real_timer = std::exchange(DvTimer, &never_due);
}

void ResumeDvTimer() {
  if (--calls_in_progress == 0) DvTimer = real_timer;
}

}  // namespace

bool plugin_call_in_progress() {
  return calls_in_progress > 0;
}

bool PluginLibrary::open(const std::string& path, std::string& message) {
  name_ = name_of(path);
  void* library = platform::open_library(path, message);
  if (!library) {
    message = "Error loading plugin `" + name_ + "' - " + message;
    return false;
  }
  entry_ = reinterpret_cast<PluginEntry*>(platform::library_symbol(library, "PLUGIN"));
  if (entry_) return true;
  platform::close_library(library);
  message = "Error loading plugin `" + name_ + "' - unsupported plugin type.";
  return false;
}

template <class Context>
int16_t PluginLibrary::call_and_show(Selector selector, Context& context, void* parameters) {
  SuspendDvTimer();
  const int16_t result = entry_(int16_t(selector), &context, parameters);
  ResumeDvTimer();
  // A long text is announced again until all of it has been fetched.
  while (context.message != MessageKind::none) {
    const MessageKind kind = std::exchange(context.message, MessageKind::none);
    char text[kMessageSize];
    MessageBlock block = {.type = MessageBlock::kFetchText, .size = sizeof(text), .text = text};
    if (entry_(int16_t(Selector::messages), &context, &block) != 0) break;
    text[sizeof(text) - 1] = 0;
    switch (kind) {
      case MessageKind::yes_no:
      case MessageKind::ok_cancel:
        context.answer = ask(text) ? kAnswerYes : kAnswerNo;
        break;
      case MessageKind::alert:
        tell(host_services.alert, text);
        break;
      default:
        tell(host_services.monitor, text);
        break;
    }
  }
  return result;
}

int16_t PluginLibrary::call(Selector selector, PluginContext& context, void* parameters) {
  return call_and_show(selector, context, parameters);
}

int16_t PluginLibrary::call(Selector selector, DeviceCall& context, void* parameters) {
  return call_and_show(selector, context, parameters);
}

}  // namespace rip
