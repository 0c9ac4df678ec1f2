// The arrangements of colours and bits that output devices take.
#include "app/managers/raster_formats.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "app/managers/colorant_families.h"

namespace rip {
namespace {

constexpr int64_t kMostFormats = 256, kMostNames = 1024, kNoPosition = 65535;

using TextBuffer = std::array<char, RasterFormat::kTextSize>;

std::string text_of(const TextBuffer& buffer) {
  return {buffer.data(), strnlen(buffer.data(), buffer.size() - 1)};
}

// Room for the texts that a plug-in answers with.
class FormatTexts {
 public:
  explicit FormatTexts(RasterFormat& format) : format_(format) {
    format.colour_space = space_.data();
    format.colorant_procedure = procedure_.data();
    format.family = family_.data();
  }

  DeviceRasterFormat answer() const {
    DeviceRasterFormat format = {format_, text_of(space_), text_of(procedure_), text_of(family_)};
    format.colour_space = format.colorant_procedure = format.family = nullptr;
    NormaliseRasterFormat(format);
    return format;
  }

 private:
  RasterFormat& format_;
  TextBuffer space_ = {}, procedure_ = {}, family_ = {};
};

// False for a colour space that is none of the usual three.
bool complete_positions(DeviceRasterFormat& format) {
  int64_t* positions = format.colorants;
  if (format.space == "DeviceGray") {
    std::ranges::copy(std::array<int64_t, 4>{0, 0, 0, kNoPosition}, positions);
    return true;
  }
  const int count = format.space == "DeviceCMYK" ? 4 : (format.space == "DeviceRGB" ? 3 : 0);
  if (std::count(positions, positions + count, 0) > 0) {
    for (int i = 0; i < count; ++i) positions[i] = i + 1;
  }
  if (count == 3) positions[3] = 0;
  return count > 0;
}

std::vector<Colorant> plugin_query_colorant_names(DevicePlugin& plugin, int64_t index,
                                                  const RasterFormat& format) {
  const int64_t count = format.colorant_groups, size = format.group_size;
  if (count < 1 || size < 1 || count > kMostNames || size > kMostNames / count) return {};
  std::vector<TextBuffer> buffers(static_cast<size_t>(count * size));
  std::vector<char*> names;
  for (TextBuffer& buffer : buffers) names.push_back(buffer.data());
  std::vector<ColorantGroup> groups(static_cast<size_t>(count));
  for (int64_t i = 0; i < count; ++i) groups[i].names = &names[i * size];
  ColorantNamesBlock block = {index, count, size, groups.data()};
  if (plugin.call(Selector::colorant_names, &block) != 0) return {};

  std::vector<Colorant> colorants;
  for (int64_t i = 0; i < count; ++i) {
    const ColorantGroup& group = groups[i];
    Colorant colorant = {{group.srgb[0], group.srgb[1], group.srgb[2]}, group.presence, group.type};
    for (int64_t k = i * size; k < (i + 1) * size; ++k) {
      if (buffers[k][0]) colorant.names.push_back(text_of(buffers[k]));
    }
    if (!colorant.names.empty()) colorants.push_back(colorant);
  }
  return colorants;
}

void RegisterRasterFormatColorants(const DeviceRasterFormat& format, std::string_view type_name,
                                   std::string_view plugin_name, std::vector<Colorant> colorants) {
  if (colorants.empty()) colorants = DefaultProcessColorants(format.space, format.colorants);
  RegisterColorantDeviceType(format.family_name,
                             {type_name, plugin_name, format.procedure, std::move(colorants)});
}

}  // namespace

DeviceRasterFormat GetDefaultRasterFormat() {
  DeviceRasterFormat format;
  format.kind = format.bits[0] = 1;
  NormaliseRasterFormat(format);
  format.most_spots = INT32_MAX;
  format.ordering = 2;
  return format;
}

void NormaliseRasterFormat(DeviceRasterFormat& format) {
  const int64_t kind = format.kind;
  if (kind >= 1 && kind <= 8) {
    format.arrangement = (kind + 1) / 2;
    format.depth = kind == 1 ? 1 : (kind == 3 || kind == 4 ? 8 : format.bits[0]);
    format.space = kind <= 2 ? "DeviceGray" : (kind % 2 ? "DeviceRGB" : "DeviceCMYK");
    format.spare13 = format.ordering = 1;
    format.colorant_groups = format.group_size = format.most_spots = format.fewest_spots = 0;
  }
  bool usual = kind >= 0 && kind <= 8 && complete_positions(format);
  if (usual || format.procedure.empty()) format.procedure = DeviceRasterFormat().procedure;
  if (format.family_name.empty()) format.family_name = format.space;
}

RasterFormatList BuildRasterFormatList(DevicePlugin& plugin, std::string_view type_name) {
  RasterFormatList formats;
  const bool offers = plugin.supports(Selector::raster_format);
  for (int64_t index = 0; offers && index < kMostFormats; ++index) {
    RasterFormatBlock block = {index};
    FormatTexts texts(block.format);
    if (plugin.call(Selector::raster_format, &block) != 0 || !block.found) break;
    const DeviceRasterFormat& format = formats.emplace_back(texts.answer());
    RegisterRasterFormatColorants(format, type_name, plugin.name(),
                                  plugin_query_colorant_names(plugin, index, format));
  }
  if (formats.empty()) {
    formats.push_back(GetDefaultRasterFormat());
    RegisterRasterFormatColorants(formats[0], type_name, plugin.name(), {});
  }
  return formats;
}

RasterFormatList PreviewRasterFormats(std::string_view type_name, std::string_view plugin_name) {
  struct Row {
    const char* space;
    int colorants, depth;
  };
  RasterFormatList formats;
  for (Row row :
       {Row{"DeviceCMYK", 4, 8}, {"DeviceRGB", 3, 8}, {"DeviceGray", 1, 8}, {"DeviceGray", 1, 1}}) {
    DeviceRasterFormat& format = formats.emplace_back();
    format.space = format.family_name = row.space;
    format.procedure = "{{}{}{}} cvlit";
    for (int i = 0; i < row.colorants; ++i) format.colorants[i] = i + 1;
    format.screened = row.depth == 1;
    format.arrangement = row.colorants > 1 ? 2 : 1;
    format.ordering = row.colorants > 1 ? 1 : 2;
    format.spare13 = 1;
    format.depth = row.depth;
    RegisterRasterFormatColorants(format, type_name, plugin_name, {});
  }
  return formats;
}

bool device_query_raster_format(DevicePlugin& plugin, std::span<const uint32_t> values,
                                DeviceRasterFormat& format) {
  ConfigFormatBlock block = {values.data()};
  FormatTexts texts(block.format);
  if (plugin.call(Selector::config_format, &block) != 0) return false;
  format = texts.answer();
  return true;
}

}  // namespace rip
