// The plug-in that makes colour rendering dictionaries of the patches measured on a device.
#include <exception>
#include <memory>
#include <new>
#include <string>
#include <string_view>

#include "plugins/crdmaker/generation.h"
#include "plugins/crdmaker/refusal.h"
#include "plugins/support/blocks.h"
#include "plugins/support/config_keys.h"
#include "plugins/support/messages.h"
#include "plugins/support/services.h"

namespace rip::plugin::crdmaker {
namespace {

// Answers the numbered calls of the host program. The exported function passes each to answer(),
// which replies to questions about styles and settings directly and sends conversions through
// work_or_tell(). The start call creates the shared `state` and the stop call drops it;
// conversions need it in between. It holds the messages and the one generation that crd_generate
// begins and crd_write goes on with, and a refused conversion ends as a message and a failure
// code.
constexpr int16_t kDone = 0, kFailed = -1;
constexpr int64_t kOldestHost = 15;
// Not the time of the build: the same sources give the same plug-in.
constexpr std::string_view kBuildStamp = "Tue Dec 29 12:00:00 2026";

struct crd_plugin_state {
  explicit crd_plugin_state(PluginContext& context) : messages(context) {}

  PfiMessageBuffer messages;
  std::unique_ptr<Generation> generation;
};
std::unique_ptr<crd_plugin_state> state;

bool is_supported(int64_t selector) {
  return selector == 13 || selector == 14 || (selector >= 21 && selector <= 30) || selector == 40 ||
         (selector >= 300 && selector <= 305);
}

void crd_plugin_kind(IdentifyBlock& block) {
  block.kind = PluginKind::colour_rendering;
  block.compatible = block.layout > 0 && block.major >= kOldestHost;
}

void crd_get_render_style(RenderStyleBlock& block) {
  const crd_render_style* style = render_style_at(block.wanted);
  // A number without a style is no failure of the call: it is told by `valid`, and the other
  // fields stay as they were.
  block.valid = style != nullptr;
  if (!style) return;
  block.index = block.wanted;
  *block.style = {};
  // The block has just been cleared and the copies stop one short of the end, so even a name that
  // is cut keeps its closing zero.
  std::string_view(style->name).copy(block.style->name, sizeof block.style->name - 1);
  kBuildStamp.copy(block.style->version, sizeof block.style->version - 1);
}

int16_t answer_config(Selector selector, ConfigBlock& block) {
  const crd_render_style* style = render_style_at(block.type);
  if (!style) return kFailed;
  // What `result` points to depends on the selector: a 32-bit number for the two sizes, otherwise
  // room for the whole key table or the settings.
  if (selector == Selector::config_keys_size) {
    *static_cast<uint32_t*>(block.result) = uint32_t(pfi_key_table_size(config_keys(*style)));
  } else if (selector == Selector::config_size) {
    *static_cast<uint32_t*>(block.result) = uint32_t(config_size(*style));
  } else if (selector == Selector::config_keys) {
    pfi_key_table_copy(block.result, config_keys(*style));
  } else {
    config_defaults(*style, block.result);
  }
  return kDone;
}

int16_t crd_config_dialog(DialogBlock& block) {
  const crd_render_style* style = render_style_at(block.style);
  if (!style) return kFailed;
  block.dialog = block.config_class;
  // The dialog has one item for each configuration key of the style.
  block.item_count = std::ssize(config_keys(*style));
  return kDone;
}

// No step of a conversion records anything, so the dictionary is empty.
void crd_dump_analysis(CrdAnalysisBlock& block) {
  constexpr int64_t kLeastRoom = 11;
  constexpr std::string_view kText = "<<\n>>";
  block.too_small = block.size < kLeastRoom;
  // copy() returns the 5 characters written, which is where the closing zero goes. When the room
  // is too small, the text is left alone.
  if (!block.too_small) block.text[kText.copy(block.text, kText.size())] = 0;
}

void work(Selector selector, const PluginContext& context, void* parameters) {
  std::unique_ptr<Generation>& generation = state->generation;
  // Analysis works on its own block alone and needs no generation to have been started.
  if (selector == Selector::crd_analyse) {
    const auto& block = block_of<CrdAnalysisBlock>(parameters);
    Generation::crd_analyse(*block.request, {block.xyz[0], block.xyz[1], block.xyz[2]});
    return;
  }
  // State 0 marks the first step, and replaces a generation that may be left from before. Later
  // steps go on with the one that is there.
  if (selector == Selector::crd_generate && block_of<CrdGenerateBlock>(parameters).state == 0) {
    generation = std::make_unique<Generation>(context.milliseconds);
  }
  // Catches a write, or a later generating step, that comes before a first step or after a failure
  // has dropped the generation.
  require(generation != nullptr, "no generation has been started");
  selector == Selector::crd_generate
      ? generation->crd_generate_step(block_of<CrdGenerateBlock>(parameters))
      : generation->crd_write_step(block_of<CrdWriteBlock>(parameters));
}

// Turns the two expected kinds of failure into a message for the user. Other exceptions pass on to
// the exported function, which answers with -1 and no message.
int16_t work_or_tell(Selector selector, const PluginContext& context, void* parameters) {
  if (!state) return kFailed;
  std::string reason;
  try {
    work(selector, context, parameters);
    return kDone;
  } catch (const Refusal& refusal) {
    reason = refusal.what();
  } catch (const std::bad_alloc&) {
    reason = "there is not enough memory";
  }
  // A generation that failed halfway must not be continued, so later steps are refused until a new
  // one starts. A failed analysis has not touched it and leaves it in place.
  if (selector != Selector::crd_analyse) state->generation.reset();
  state->messages.print("Can't make a color rendering dictionary: " + reason + "\n");
  return kFailed;
}

int16_t answer(Selector selector, PluginContext& context, void* parameters) {
  switch (selector) {
    case Selector::supports:
      return is_supported(block_of<SupportsBlock>(parameters).selector) ? kDone : kFailed;
    case Selector::messages:
      // Before the start call there is no message buffer, so the exchange fails.
      return state && state->messages.exchange(block_of<MessageBlock>(parameters)) ? kDone
                                                                                   : kFailed;
    case Selector::config_keys_size:
    case Selector::config_size:
    case Selector::config_keys:
    case Selector::config_defaults:
      return answer_config(selector, block_of<ConfigBlock>(parameters));
    case Selector::dialog:
      return crd_config_dialog(block_of<DialogBlock>(parameters));
    // Nothing has to be done for these, but they must not fall through to the failure at the end.
    case Selector::dialog_items:
    case Selector::dialog_choice:
      return kDone;
    case Selector::identify:
      crd_plugin_kind(block_of<IdentifyBlock>(parameters));
      return kDone;
    case Selector::initialise:
      block_of<InitialiseBlock>(parameters).private_size = 0;
      return kDone;
    case Selector::start:
      state = std::make_unique<crd_plugin_state>(context);
      block_of<StartBlock>(parameters).failed = 0;
      return kDone;
    case Selector::stop:
      state.reset();
      pfi_unbind();
      return kDone;
    case Selector::render_style:
      crd_get_render_style(block_of<RenderStyleBlock>(parameters));
      return kDone;
    case Selector::crd_generate:
    case Selector::crd_write:
    case Selector::crd_analyse:
      return work_or_tell(selector, context, parameters);
    case Selector::crd_release:
      // Releasing is allowed at any time, also twice or before the start.
      if (state) state->generation.reset();
      return kDone;
    case Selector::crd_analysis:
      crd_dump_analysis(block_of<CrdAnalysisBlock>(parameters));
      return kDone;
    default:
      return kFailed;
  }
}

}  // namespace
}  // namespace rip::plugin::crdmaker

// The only way in. Both pointers come untyped: the selector decides which block `parameters` is
// read as, and `context` is dereferenced at once and must not be null. An unknown selector ends in
// the default case and fails.
RIP_PLUGIN_EXPORT int16_t PLUGIN(int16_t selector, void* context, void* parameters) {
  // Nothing may be thrown into the program.
  try {
    return rip::plugin::crdmaker::answer(rip::Selector(selector),
                                         *static_cast<rip::PluginContext*>(context), parameters);
  } catch (const std::exception&) {
    return -1;
  }
}
