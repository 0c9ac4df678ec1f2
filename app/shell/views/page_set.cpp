// Opens the pages of a view, and believes nothing that their headers say until it is checked.
#include "app/shell/views/page_set.h"

#include <algorithm>
#include <new>
#include <tuple>
#include <utility>

#include "framework/simpmem.h"
#include "platform/address_space.h"

namespace rip {
namespace {

// Opens a list of page buffers as one view and hands out their bands from a cache for each page.
// open_page refuses a header whose sizes don't fit together or differ from the first page's, and
// later code computes its offsets on the strength of that. lines() turns a colorant and a line
// into a band, RoamFetchBand looks for it among those kept, and read_band decodes a new one into
// the page's spare buffer, which find_spare provides. Buffers come from the printer buffer first,
// then from the heap, and are reused rather than given back.
constexpr int64_t kLargestBand = 1 << 28, kLongestSide = 1 << 24;
constexpr int32_t kMostChannels = 256;
// Bands are kept for the height of a large screen, as far as this memory goes.
constexpr size_t kKeptLines = 2304, kKeptBytes = 128 << 20;
constexpr size_t kHeapBlock = 32 << 20;

// Null without memory. With small pages, touching it would take longer than decoding bands into it.
std::unique_ptr<uint8_t[]> new_block(size_t bytes) {
  std::unique_ptr<uint8_t[]> block(bytes ? new (std::nothrow) uint8_t[bytes] : nullptr);
  if (block) platform::prefer_large_pages(block.get(), bytes);
  return block;
}

int32_t frames_of(const PageHeader& page) {
  return page.interleaving_style == 4 ? page.num_channels : 1;
}

// Among the bands that are kept.
int32_t place_of(const PageHeader& page, int32_t band) {
  // Bands at the same height in all frames get neighbouring places, so a distance between places
  // is one down the page. With 40 bands in 4 frames, band 23 is band 3 of frame 2, counted from 0,
  // and gets 3 * 4 + 2 = 14.
  const int32_t in_frame = page.max_band / frames_of(page);
  return band % in_frame * frames_of(page) + band / in_frame;
}

bool is_rgb(const PageHeader& page) {
  return std::string_view(page.colorant_family) == "DeviceRGB";
}

bool is_sound(const PageHeader& page) {
  const int32_t style = page.interleaving_style;
  if (style < 1 || style > 4 || page.num_channels < 1 || page.num_channels > kMostChannels ||
      page.image_width < 1 || page.image_width > kLongestSide / page.num_channels ||
      page.image_height < 1 || page.image_height > kLongestSide || page.band_height < 1 ||
      page.run_length) {
    return false;
  }
  const int64_t samples = style == 2 ? page.num_channels : 1;
  // The pixels of a raster have one bit or whole bytes.
  if (page.raster_depth != 8 && (page.raster_depth != 1 || samples > 1)) return false;
  // Counted in bits and filled up to 32: 1001 pixels of one bit need 128 bytes.
  const int64_t least_line = (page.image_width * samples * page.raster_depth + 31) / 32 * 4;
  const int64_t lines = std::min(page.band_height, page.image_height);
  const int64_t bands = (page.image_height - 1) / page.band_height + 1;
  // overlay_bits reads four bytes at a time and so needs whole words in a line. place_of and
  // lines() divide max_band among the frames and so need it exact.
  return page.bytes_in_line >= least_line && page.bytes_in_line % 4 == 0 &&
         page.bytes_in_band >= lines * page.bytes_in_line * (style == 3 ? page.num_channels : 1) &&
         page.bytes_in_band <= kLargestBand && (style != 1 || page.num_channels == 1) &&
         page.max_band == bands * frames_of(page);
}

// num_channels and bytes_in_line may differ between pages, so they must be taken from a page's own
// header, as lines() does.
auto common_values(const PageHeader& page) {
  return std::tuple(page.color_type, page.interleaving_style, page.raster_depth, page.x_resolution,
                    page.y_resolution, page.image_width, page.image_height, page.bytes_in_band,
                    page.band_height, is_rgb(page));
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

bool is_light(const PageHeader& page, const PageColorant& colorant) {
  const std::string_view name = colorant.name;
  // With several channels the family decides for all of them, whatever their names. On a page of
  // one channel, or with a longer family name, only the three names below count as lights.
  if (is_rgb(page) && page.num_channels > 1) return true;
  return std::string_view(page.colorant_family).starts_with("DeviceRGB") &&
         (name == "Red" || name == "Green" || name == "Blue");
}

bool holds_light(const PageHeader& page) {
  return page.raster_depth == 8 && page.num_channels == 3 &&
         (page.interleaving_style == 2 || (page.interleaving_style == 3 && is_rgb(page)));
}

RoamPageSet::RoamPageSet(const std::string& folder, size_t printer_buffer_bytes)
    : files_(folder),
      printer_buffer_bytes_(printer_buffer_bytes),
      printer_buffer_(new_block(printer_buffer_bytes)) {
  if (printer_buffer_) simpMformat(printer_buffer_.get(), printer_buffer_bytes_, false);
}

uint8_t* RoamPageSet::allocate_buffer() {
  const auto bytes = size_t(header().bytes_in_band);
  void* block =
      printer_buffer_ ? simpMalloc(printer_buffer_.get(), printer_buffer_bytes_, bytes) : nullptr;
  if (block) return static_cast<uint8_t*>(block);
  if (heap_room_.size() < bytes) {
    const size_t size = std::max(bytes, kHeapBlock);
    // What is left of the old block is given up. Bands of 5 MiB get six buffers from a block of 32
    // MiB, and 2 MiB stay unused.
    std::unique_ptr<uint8_t[]> more = new_block(size);
    if (!more) return nullptr;
    heap_room_ = {heap_blocks_.emplace_back(std::move(more)).get(), size};
  }
  return std::exchange(heap_room_, heap_room_.subspan(bytes)).data();
}

RoamError RoamPageSet::open_page(const std::string& name) {
  // Added before it is checked, so that header() has a page to read; the first is compared with
  // itself. After an error the page stays in the list, so the set must not be used then.
  Page& added = pages_.emplace_back();
  if (added.file.open(files(), name, kOpenRead) != DeviceError::none) return RoamError::unreadable;
  added.file.decode_quietly();
  const PageHeader& page = added.file.page().header;
  if (!added.file.present_as_raster() || !is_sound(page)) return RoamError::unreadable;
  if (!page.colorants || common_values(page) != common_values(header())) {
    return RoamError::mismatched;
  }
  for (const PageColorant* entry = page.colorants; entry; entry = entry->next) {
    // lines() uses the channel to find its place in the band, so it must be in range.
    if (entry->channel < 0 || entry->channel >= page.num_channels) return RoamError::unreadable;
    colorants_.push_back({pages_.size() - 1, entry});
  }
  // From here on the page has at least one buffer, either spare or in bands, and find_spare relies
  // on that when it can't get another. Too many colorants leave spare null and so are reported as
  // out_of_memory.
  if (colorants_.size() <= kMostChannels) added.spare = allocate_buffer();
  return added.spare ? RoamError::none : RoamError::out_of_memory;
}

RoamError RoamPageSet::open(std::span<const std::string> names) {
  RoamError error = RoamError::unreadable;
  for (const std::string& name : names.first(std::min(names.size(), kMostPages))) {
    error = open_page(name);
    if (error != RoamError::none) break;
  }
  return error;
}

// A new buffer, or that of the band farthest from this one.
void RoamPageSet::find_spare(Page& page, int32_t band) {
  const PageHeader& own = page.file.page().header;
  // With bands of 100 lines in one frame this is 2304 / 100 + 2 = 25 bands.
  const size_t useful = (kKeptLines / size_t(own.band_height) + 2) * size_t(frames_of(own));
  const size_t affordable = kKeptBytes / pages_.size() / size_t(own.bytes_in_band);
  if (page.bands.size() < std::min(useful, affordable)) page.spare = allocate_buffer();
  if (page.spare) return;
  const int32_t wanted = place_of(own, band);
  const auto top = page.bands.begin(), bottom = std::prev(page.bands.end());
  // With places 10 to 20 kept and 12 wanted, the distances are 2 and 8, so 20 is given up.
  const auto farthest = wanted - top->first > bottom->first - wanted ? top : bottom;
  page.spare = page.bands.extract(farthest).mapped();
}

RoamPageSet::Band RoamPageSet::read_band(size_t index, int32_t band) {
  Page& page = pages_[index];
  PageBuffer::BandShape shape;
  if (!page.file.band_shape(band, shape)) return {};
  if (!page.spare) find_spare(page, band);
  const std::span<uint8_t> bytes(page.spare, shape.bytes);
  size_t got = 0;
  if (page.file.read_band(band, bytes, got) != DeviceError::none) return {};
  if (got != 0 && got < shape.bytes) return {};
  return {bytes, got == 0};
}

std::span<const uint8_t> RoamPageSet::RoamFetchBand(size_t index, int32_t band) {
  Page& page = pages_[index];
  PageBuffer::BandShape shape;
  if (!page.file.band_shape(band, shape)) return {};
  const int32_t place = place_of(page.file.page().header, band);
  if (!page.bands.contains(place)) {
    if (read_band(index, band).bytes.empty()) return {};
    // The buffer moves to bands only after a good read; when reading fails it is still the spare,
    // and none is lost.
    page.bands[place] = std::exchange(page.spare, nullptr);
  }
  return {page.bands[place], shape.bytes};
}

std::optional<RoamPageSet::Lines> RoamPageSet::lines(const Colorant& colorant, int32_t y) {
  const PageHeader& own = page(colorant.page).header;
  const int32_t style = own.interleaving_style, channel = colorant.entry->channel;
  const int32_t first_band = style == 4 ? own.max_band / own.num_channels * channel : 0;
  const std::span<const uint8_t> band =
      RoamFetchBand(colorant.page, first_band + y / own.band_height);
  if (band.empty()) return {};
  const auto line_bytes = size_t(own.bytes_in_line), channels = size_t(own.num_channels);
  // In style 3 each band holds its channels one after another. The size of this band is divided,
  // not bytes_in_band, which may be larger.
  const size_t channel_step = style == 2 ? 1 : style == 3 ? band.size() / channels : 0;
  return Lines{
      band.data() + size_t(y % own.band_height) * line_bytes + size_t(channel) * channel_step,
      line_bytes, style == 2 ? channels : 1};
}

std::string RoamPageSet::RoamGetJobTitle() const {
  const std::string name = header().job_name;
  // Drops a last part in brackets but keeps the blank before it: "Job (2)" gives "Job ". Without
  // an opening bracket rfind gives npos, and the name stays whole.
  return name.ends_with(')') ? name.substr(0, name.rfind('(')) : name;
}

std::string RoamPageSet::RoamGetSeparationLetters() const {
  std::string letters;
  for (const Colorant& colorant : colorants_) letters += letter_of(colorant.entry->name);
  return letters;
}

}  // namespace rip
