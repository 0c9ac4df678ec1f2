// Opens the pages of a view, and believes nothing that their headers say until it is checked.
#include "app/shell/views/page_set.h"

#include <algorithm>
#include <new>
#include <tuple>

#include "framework/simpmem.h"

namespace rip {
namespace {

constexpr int64_t kLargestBand = 1 << 28, kLongestSide = 1 << 24;
constexpr int32_t kMostChannels = 256;

bool is_sound(const PageHeader& page) {
  const int32_t style = page.interleaving_style;
  if (style < 1 || style > 4 || page.num_channels < 1 || page.num_channels > kMostChannels ||
      page.image_width < 1 || page.image_width > kLongestSide || page.image_height < 1 ||
      page.image_height > kLongestSide || page.band_height < 1 || page.run_length) {
    return false;
  }
  const int64_t samples = style == 2 ? page.num_channels : 1;
  if (page.raster_depth != 8 && (page.raster_depth != 1 || samples > 1)) return false;
  const int64_t least_line = (page.image_width * samples * page.raster_depth + 31) / 32 * 4;
  const int64_t lines = std::min(page.band_height, page.image_height);
  const int64_t bands = (page.image_height - 1) / page.band_height + 1;
  return page.bytes_in_line >= least_line && page.bytes_in_line % 4 == 0 &&
         page.bytes_in_band >= lines * page.bytes_in_line * (style == 3 ? page.num_channels : 1) &&
         page.bytes_in_band <= kLargestBand && (style != 1 || page.num_channels == 1) &&
         page.max_band == bands * (style == 4 ? page.num_channels : 1);
}

auto common_values(const PageHeader& page) {
  return std::tuple(page.color_type, page.interleaving_style, page.raster_depth, page.x_resolution,
                    page.y_resolution, page.image_width, page.image_height, page.bytes_in_band,
                    page.band_height, is_additive(page));
}

char letter_of(std::string_view colorant) {
  constexpr std::pair<std::string_view, char> kLetters[] = {
      {"Cyan", 'C'},  {"Magenta", 'M'}, {"Yellow", 'Y'}, {"Black", 'K'}, {"Red", 'R'},
      {"Green", 'G'}, {"Blue", 'B'},    {"C", 'c'},      {"M", 'm'},     {"Y", 'y'},
      {"B", 'k'},     {"K", 'k'},       {"O", 'o'},      {"G", 'g'},     {"HexC", 'c'},
      {"HexM", 'm'},  {"HexY", 'y'},    {"HexK", 'k'},   {"HexB", 'k'},  {"HexO", 'o'},
      {"HexG", 'g'},  {"Grey", '%'},    {"Gray", '%'}};
  for (const auto& [name, letter] : kLetters) {
    if (name == colorant) return letter;
  }
  return '*';
}

}  // namespace

bool is_additive(const PageHeader& page) {
  return std::string_view(page.colorant_family) == "DeviceRGB";
}

bool holds_light(const PageHeader& page) {
  return is_additive(page) && page.raster_depth == 8 &&
         (page.interleaving_style == 2 || page.interleaving_style == 3);
}

RoamPageSet::RoamPageSet(const std::string& folder, size_t printer_buffer_bytes)
    : files_(folder),
      printer_buffer_bytes_(printer_buffer_bytes),
      printer_buffer_(printer_buffer_bytes ? new (std::nothrow) uint8_t[printer_buffer_bytes]
                                           : nullptr) {
  if (printer_buffer_) simpMformat(printer_buffer_.get(), printer_buffer_bytes_, false);
}

bool RoamPageSet::allocate_buffer(Page& page, size_t bytes) {
  void* block =
      printer_buffer_ ? simpMalloc(printer_buffer_.get(), printer_buffer_bytes_, bytes) : nullptr;
  if (!block) {
    page.heap_buffer.reset(new (std::nothrow) uint8_t[bytes]);
    block = page.heap_buffer.get();
  }
  if (block) page.buffer = {static_cast<uint8_t*>(block), bytes};
  return block;
}

RoamError RoamPageSet::open_page(const std::string& name) {
  Page& added = pages_.emplace_back();
  if (added.file.open(files(), name, kOpenRead) != DeviceError::none) return RoamError::unreadable;
  const PageHeader& page = added.file.page().header;
  if (!added.file.present_as_raster() || !is_sound(page)) return RoamError::unreadable;
  if (!page.colorants || common_values(page) != common_values(header())) {
    return RoamError::mismatched;
  }
  for (const PageColorant* entry = page.colorants; entry; entry = entry->next) {
    if (entry->channel < 0 || entry->channel >= page.num_channels) return RoamError::unreadable;
    colorants_.push_back({pages_.size() - 1, entry});
  }
  const bool has_room =
      colorants_.size() <= kMostChannels && allocate_buffer(added, size_t(page.bytes_in_band));
  return has_room ? RoamError::none : RoamError::out_of_memory;
}

RoamError RoamPageSet::open(std::span<const std::string> names) {
  RoamError error = RoamError::unreadable;
  for (const std::string& name : names.first(std::min(names.size(), kMostPages))) {
    error = open_page(name);
    if (error != RoamError::none) break;
  }
  return error;
}

std::span<const uint8_t> RoamPageSet::RoamFetchBand(size_t index, int32_t band) {
  Page& page = pages_[index];
  PageBuffer::BandShape shape;
  if (!page.file.band_shape(band, shape)) return {};
  if (page.band != band) {
    page.band = -1;
    size_t got = 0;
    if (page.file.read_band(band, page.buffer, got) != DeviceError::none) return {};
    if (got != 0 && got < shape.bytes) return {};
    page.band = band;
  }
  return page.buffer.first(shape.bytes);
}

std::optional<RoamPageSet::Lines> RoamPageSet::lines(const Colorant& colorant, int32_t y) {
  const PageHeader& own = page(colorant.page).header;
  const int32_t style = own.interleaving_style, channel = colorant.entry->channel;
  const int32_t first_band = style == 4 ? own.max_band / own.num_channels * channel : 0;
  const std::span<const uint8_t> band =
      RoamFetchBand(colorant.page, first_band + y / own.band_height);
  if (band.empty()) return {};
  const auto line_bytes = size_t(own.bytes_in_line), channels = size_t(own.num_channels);
  const size_t channel_step = style == 2 ? 1 : style == 3 ? band.size() / channels : 0;
  return Lines{
      band.data() + size_t(y % own.band_height) * line_bytes + size_t(channel) * channel_step,
      line_bytes, style == 2 ? channels : 1};
}

std::string RoamPageSet::RoamGetJobTitle() const {
  const std::string name = header().job_name;
  return name.ends_with(')') ? name.substr(0, name.rfind('(')) : name;
}

std::string RoamPageSet::RoamGetSeparationLetters() const {
  std::string letters;
  for (const Colorant& colorant : colorants_) letters += letter_of(colorant.entry->name);
  return letters;
}

}  // namespace rip
