// What a device answers where it has no method of its own.
#include "plugins/support/output_device.h"

#include <algorithm>

#include "plugins/support/text.h"

namespace rip::plugin {
namespace {

// Null for an index that the program has made up.
template <class List>
auto* element(const List& list, int64_t index) {
  return index >= 0 && size_t(index) < list.size() ? &list[size_t(index)] : nullptr;
}

}  // namespace

void give_text(std::string_view text, char* buffer, size_t size) {
  if (!buffer) return;
  const std::string_view fits = whole_characters(text, size - 1);
  *std::ranges::copy(fits, buffer).out = 0;
}

void OutputDevice::config_defaults(const DeviceCall&, void* record) const {
  parameters.write_record(record);
}

void OutputDevice::dialog(DialogBlock& block) {
  open_dialog_ = block.config_class == 1;
  block.dialog = int64_t(open_dialog_);
  block.item_count = int64_t(dialogs[open_dialog_].items.size());
  block.resource = dialogs[open_dialog_].resource;
}

void OutputDevice::dialog_items(const DialogItemsBlock& block) const {
  std::ranges::copy(dialogs[block.dialog == 1].items, block.items);
}

std::string_view OutputDevice::dialog_choice(int64_t item, int64_t index) const {
  const auto& choices = dialogs[open_dialog_].choices;
  const auto list = choices.find(item);
  const std::string* text = list == choices.end() ? nullptr : element(list->second, index);
  return text ? std::string_view(*text) : "";
}

std::string OutputDevice::error_text(int64_t number) const {
  const auto error = errors.find(number);
  return error == errors.end() ? "" : error->second.text;
}

std::optional<int64_t> OutputDevice::error_code(int64_t number) const {
  const auto error = errors.find(number);
  return error == errors.end() ? std::nullopt : error->second.code;
}

bool OutputDevice::raster_format(int64_t index, RasterFormat& format) const {
  const ColourMode* mode = element(colour_modes, index);
  if (!mode) return false;
  const RasterFormat asked = format;
  format = mode->format;
  give_text(mode->colour_space, format.colour_space = asked.colour_space, format.kTextSize);
  give_text(mode->colorant_procedure, format.colorant_procedure = asked.colorant_procedure,
            format.kTextSize);
  give_text(mode->family, format.family = asked.family, format.kTextSize);
  format.colorant_groups = int64_t(mode->colorants.size());
  format.group_size = 0;
  for (const Colorant& colorant : mode->colorants) {
    format.group_size = std::max(format.group_size, int64_t(colorant.names.size()));
  }
  return true;
}

void OutputDevice::raster_format_of(const void*, RasterFormat& format) const {
  raster_format(0, format);
}

void OutputDevice::colorant_names(const ColorantNamesBlock& block) const {
  const ColourMode* mode = element(colour_modes, block.index);
  for (int64_t i = 0; mode && i < block.group_count; ++i) {
    const Colorant* colorant = element(mode->colorants, i);
    if (!colorant) break;
    ColorantGroup& group = block.groups[i];
    std::ranges::copy(colorant->srgb, group.srgb);
    group.presence = colorant->presence;
    group.type = colorant->type;
    for (int64_t k = 0; k < block.group_size; ++k) {
      const std::string* name = element(colorant->names, k);
      give_text(name ? *name : "", group.names[k], RasterFormat::kTextSize);
    }
  }
}

void OutputDevice::page_lines(DeviceCall& call) {
  call.lines_taken = call.lines_done = call.lines_available;
}

void OutputDevice::add_menu_option(std::string_view name, MenuOption::Kind kind, float value,
                                   MenuHandler handler) {
  MenuOption option = {int32_t(menu_options.size()), "", kind, value};
  give_text(name, option.name, sizeof(option.name));
  menu_options.push_back(option);
  if (handler) menu_handlers_[option.index] = std::move(handler);
}

void OutputDevice::menu_action(DeviceCall& call, const MenuOption& option) {
  const auto handler = menu_handlers_.find(option.index);
  if (handler != menu_handlers_.end()) handler->second(call);
}

}  // namespace rip::plugin
