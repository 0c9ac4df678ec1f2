// The frame of an output-device plug-in.
#include "plugins/support/trellis.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <exception>

#include "plugins/support/blocks.h"
#include "plugins/support/config_keys.h"
#include "plugins/support/services.h"

namespace rip::plugin {
namespace {

constexpr int64_t kOldestHost = 14;

// The plug-in that hears of calls of services which could not be made.
Trellis* reporting = nullptr;

void report_api_failure(uint32_t service, uint32_t code, const char* text) {
  reporting->report(
      ": %s (error %u) in function 0x%x\nPlease report this error to your supplier.\n", text, code,
      service);
}

// Every selector of output devices but those for menus and texts of its own.
bool is_supported(int64_t selector) {
  static constexpr int64_t kRanges[][2] = {{0, 0},   {2, 6},   {8, 8},   {10, 15}, {17, 17},
                                           {19, 28}, {41, 41}, {43, 48}, {52, 52}, {900, 900}};
  return std::any_of(std::begin(kRanges), std::end(kRanges), [=](const int64_t(&range)[2]) {
    return selector >= range[0] && selector <= range[1];
  });
}

template <size_t count>
void give_texts(const std::array<std::string, count>& texts, TextsBlock<count>& block) {
  for (size_t i = 0; i < count; ++i) give_text(texts[i], block.texts[i], sizeof(block.texts[i]));
}

// What a device tells of itself.
bool answer_description(const OutputDevice& device, Selector selector, void* parameters) {
  switch (selector) {
    case Selector::error_text: {
      auto& block = block_of<ErrorTextBlock>(parameters);
      const std::string text = device.error_text(block.number);
      give_text(text, block.text, kErrorTextSize);
      return !text.empty();
    }
    case Selector::error_code: {
      auto& block = block_of<ErrorCodeBlock>(parameters);
      const std::optional<int64_t> code = device.error_code(block.number);
      if (code) block.code = *code;
      return code.has_value();
    }
    case Selector::raster_format: {
      auto& block = block_of<RasterFormatBlock>(parameters);
      block.found = device.raster_format(block.index, block.format);
      return true;
    }
    case Selector::config_format: {
      auto& block = block_of<ConfigFormatBlock>(parameters);
      device.raster_format_of(block.config, block.format);
      return true;
    }
    case Selector::colorant_names:
      device.colorant_names(block_of<ColorantNamesBlock>(parameters));
      return true;
    case Selector::product_texts:
      give_texts(device.product_texts, block_of<TextsBlock<3>>(parameters));
      return true;
    case Selector::device_texts:
      give_texts(device.device_texts, block_of<TextsBlock<2>>(parameters));
      return true;
    case Selector::device_flag:
      block_of<FlagBlock>(parameters).flag = device.flag;
      return true;
    default:
      return is_supported(int64_t(selector));  // and nothing to do
  }
}

// Its record of settings, and the dialogs that edit it.
bool answer_configuration(OutputDevice& device, Selector selector, DeviceCall& call,
                          void* parameters) {
  switch (selector) {
    case Selector::config_keys_size:
      *static_cast<uint32_t*>(block_of<ConfigBlock>(parameters).result) =
          uint32_t(pfi_key_table_size(device.config_keys()));
      return true;
    case Selector::config_size:
      *static_cast<uint32_t*>(block_of<ConfigBlock>(parameters).result) = device.config_size();
      return true;
    case Selector::config_keys:
      pfi_key_table_copy(block_of<ConfigBlock>(parameters).result, device.config_keys());
      return true;
    case Selector::config_defaults:
      device.config_defaults(call, block_of<ConfigBlock>(parameters).result);
      return true;
    case Selector::dialog:
      device.dialog(block_of<DialogBlock>(parameters));
      return true;
    case Selector::dialog_items:
      device.dialog_items(block_of<DialogItemsBlock>(parameters));
      return true;
    case Selector::dialog_choice: {
      auto& block = block_of<DialogChoiceBlock>(parameters);
      const std::string_view text = device.dialog_choice(block.item, block.index);
      if (block.size < 1) return false;
      give_text(text, block.text, size_t(block.size));
      block.size = int64_t(std::strlen(block.text));
      return true;
    }
    default:
      return answer_description(device, selector, parameters);
  }
}

}  // namespace

int16_t Trellis::call(Selector selector, void* context, void* parameters) {
  // Nothing may be thrown into the program.
  try {
    return answer(selector, *static_cast<DeviceCall*>(context), parameters) ? 0 : -1;
  } catch (const std::exception&) {
    return -1;
  }
}

void Trellis::report(const char* format, ...) {
  if (!messages_) return;
  va_list arguments;
  va_start(arguments, format);
  char text[kMessageSize];
  std::vsnprintf(text, sizeof(text), format, arguments);
  va_end(arguments);

  std::string heading = identity_.banner;
  if (current_) heading = heading + " (" + current_->description.name + ")";
  messages_->print(heading + "\n");
  messages_->print(text);
}

bool Trellis::supports(int64_t selector) const {
  switch (selector) {
    case int64_t(Selector::menu_option):
      return current_ && !current_->menu_options.empty();
    case int64_t(Selector::product_texts):
      return current_ && !std::ranges::all_of(current_->product_texts, &std::string::empty);
    case int64_t(Selector::device_texts):
      return current_ && !current_->device_texts[1].empty();
    case int64_t(Selector::device_flag):
      return current_ && current_->flag;
    default:
      return is_supported(selector);
  }
}

// Selectors that concern the plug-in as a whole.
bool Trellis::answer(Selector selector, DeviceCall& call, void* parameters) {
  switch (selector) {
    case Selector::attach:
      if (!parameters) return false;
      messages_.emplace(call);
      return true;
    case Selector::supports:
      return supports(block_of<SupportsBlock>(parameters).selector);
    case Selector::messages:
      return exchange(block_of<MessageBlock>(parameters));
    case Selector::identify:
      return identify(block_of<IdentifyBlock>(parameters));
    case Selector::next_device:
      return next_device(block_of<NextDeviceBlock>(parameters));
    case Selector::select_device:
      return select_device(block_of<SelectDeviceBlock>(parameters));
    case Selector::shut_down:
      shut_down();
      call.plugin_object = nullptr;
      return true;
    case Selector::clear_error:
      call.error = 0;
      return true;
    case Selector::type_question:
    case Selector::device_flags:
      block_of<FlagBlock>(parameters).flag = 1;
      return true;
    default:
      return current_ && answer_device(selector, call, parameters);
  }
}

// Selectors that the device of the moment answers.
bool Trellis::answer_device(Selector selector, DeviceCall& call, void* parameters) {
  OutputDevice& device = *current_;
  switch (selector) {
    case Selector::page_open:
      device.page_open(call);
      return true;
    case Selector::page_band:
    case Selector::page_idle:
      device.page_lines(call);
      return true;
    case Selector::page_source:
      return device.page_source(call, block_of<PageSourceBlock>(parameters));
    case Selector::page_finish: {
      auto& block = block_of<FinishBlock>(parameters);
      block.again = device.page_finish(call, block.abort != 0);
      return true;
    }
    case Selector::job_end_begin:
      return device.job_end_begin(call);
    case Selector::job_end_finish:
      device.job_end_finish(call);
      return true;
    case Selector::menu_option: {
      auto& option = block_of<MenuOption>(parameters);
      const int32_t index = option.index;
      const bool known = index >= 0 && size_t(index) < device.menu_options.size();
      option = known ? device.menu_options[size_t(index)] : MenuOption{};
      option.index = index;
      return true;
    }
    case Selector::menu_action:
      device.menu_action(call, block_of<MenuOption>(parameters));
      return true;
    case Selector::loaded_media:
      device.loaded_media(block_of<LoadedMedia>(parameters));
      return true;
    default:
      return answer_configuration(device, selector, call, parameters);
  }
}

bool Trellis::identify(IdentifyBlock& block) {
  shut_down();
  host_major_ = block.major;
  block.kind = PluginKind::output_device;
  block.spare = 0;
  block.compatible = block.layout >= 1 && block.major >= kOldestHost;
  return true;
}

bool Trellis::exchange(MessageBlock& block) {
  if (!messages_ || !messages_->exchange(block)) return false;
  return block.type != MessageBlock::kTakeResolver || !devices_.empty() || bind();
}

bool Trellis::bind() {
  reporting = this;
  int64_t major = kOldestHost, minor = 0;
  if (pfi_bind(identity_.services, major, minor, report_api_failure)) return false;
  devices_ = make_devices_(*this);
  if (devices_.empty()) return false;
  report("\tPlugin Version %d.%dr%d - %s\n", identity_.major, identity_.minor, identity_.revision,
         identity_.notice);
  return true;
}

bool Trellis::next_device(NextDeviceBlock& block) {
  const auto is_current = [this](const auto& device) { return device.get() == current_; };
  auto next = devices_.begin();
  if (!block.first) {
    next = std::find_if(next, devices_.end(), is_current);
    if (next != devices_.end()) ++next;
  }
  block.found = next != devices_.end();
  if (!block.found) return true;
  current_ = next->get();
  // The records' first words are the program's.
  const int32_t layouts[] = {block.config->layout, block.capabilities->layout};
  *block.config = current_->description;
  *block.capabilities = current_->capabilities;
  block.config->layout = layouts[0];
  block.config->media_flags |= kMediaOfEveryDevice;
  block.capabilities->layout = layouts[1];
  return true;
}

bool Trellis::select_device(const SelectDeviceBlock& block) {
  if (block.count < 1 || !block.config) return false;
  for (const auto& device : devices_) {
    if (device->description.device_id != block.config->device_id) continue;
    current_ = device.get();
    return true;
  }
  return false;
}

void Trellis::shut_down() {
  current_ = nullptr;
  devices_.clear();
  messages_.reset();
  pfi_unbind();
}

}  // namespace rip::plugin
