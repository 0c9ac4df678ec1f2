// The plug-in that makes traps. Once it is bound, the program uses only its table of calls.
#include <algorithm>

#include "host/plugins/plugin.h"
#include "plugins/trapper/front/calls.h"

namespace {

// Those from 400 on, but for the binding, belong to trapping and need no work here.
constexpr int64_t kSelectors[] = {13, 28, 29, 30, 40, 400, 401, 402, 403, 404, 407, 408};

int16_t answer(bool success) {
  return success ? 0 : -1;
}
bool is_supported(int64_t selector) {
  return std::ranges::count(kSelectors, selector) > 0;
}

}  // namespace

RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void*, void* parameters) {
  using namespace rip;
  switch (Selector(selector)) {
    case Selector::supports:
      return answer(is_supported(static_cast<SupportsBlock*>(parameters)->selector));
    case Selector::identify: {
      IdentifyBlock& block = *static_cast<IdentifyBlock*>(parameters);
      block.kind = PluginKind::trapping;
      block.compatible = block.major >= kInterfaceMajor;
      return 0;
    }
    case Selector::initialise:
      static_cast<InitialiseBlock*>(parameters)->private_size = 0;
      return 0;
    case Selector::start:
      static_cast<StartBlock*>(parameters)->failed = 0;
      return 0;
    case Selector::trap_bind:
      return answer(plugin::trapper::bind_trapper(*static_cast<trapping_binding*>(parameters)));
    default:
      return answer(is_supported(selector));
  }
}
