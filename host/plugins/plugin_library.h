// A plug-in's file: loading it, calling it, and showing the operator what it has to say.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>

#include "host/plugins/plugin.h"
#include "host/plugins/services.h"

namespace rip {

bool plugin_call_in_progress();

class PluginLibrary {
 public:
  // Opens "FOLDER/NAME.i32". When it can't be used, `message` says why and nothing stays loaded.
  // Once opened it stays mapped until the program ends: threads of its own may still be running.
  bool open(const std::string& path, std::string& message);

  const std::string& name() const { return name_; }  // the file's, without its ending

  // Calls the plug-in, then shows the message that the call left in its context.
  int16_t call(Selector selector, PluginContext& context, void* parameters = nullptr);
  int16_t call(Selector selector, DeviceCall& context, void* parameters = nullptr);
  template <class Context>
  bool supports(Selector selector, Context& context) {
    SupportsBlock block = {int64_t(selector)};
    return call(Selector::supports, context, &block) == 0;
  }

  // The first question to every plug-in. Null when it is of one of these kinds and fits this
  // program, else what is wrong.
  template <class Context>
  const char* identify(Context& context, std::initializer_list<PluginKind> kinds) {
    IdentifyBlock block;
    if (!supports(Selector::identify, context)) return "unsupported plugin type.";
    if (call(Selector::identify, context, &block) != 0 ||
        std::find(kinds.begin(), kinds.end(), block.kind) == kinds.end()) {
      return "unexpected plugin type.";
    }
    return block.compatible ? nullptr : "plugin interface version mismatch";
  }

  // Hands over the resolver through which the plug-in finds the program's services.
  template <class Context>
  bool offer_services(Context& context) {
    MessageBlock block = {.type = MessageBlock::kTakeResolver, .resolver = pfi_resolve};
    return call(Selector::messages, context, &block) == 0;
  }

 private:
  template <class Context>
  int16_t call_and_show(Selector selector, Context& context, void* parameters);

  std::string name_;
  PluginEntry* entry_ = nullptr;
};

}  // namespace rip
