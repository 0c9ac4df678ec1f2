// The reduced copies of pages.
#include "app/shell/views/page_reduction.h"

#include <algorithm>
#include <tuple>

namespace rip {
namespace {

// Makes smaller copies of the pages of a view in files of their own, a step at a time. step()
// either begins a page or reduces one band of it, and whether file_ is set decides which.
// begin_page first tries to use an existing copy, after reading all of it; otherwise it opens the
// file and readies the reducer that reduce_next_band then feeds. The band that completes a page
// also closes its file. After the last page step() must not be called again, as there is no page
// left to begin.
int32_t divided_up(int32_t size, int32_t by) {
  return (size - 1) / by + 1;
}

// Its resolution stays that of the page.
PageDescription reduced_description(const PageDescription& source, int32_t factor) {
  PageDescription description = source;
  const PageHeader& from = source.header;
  PageHeader& page = description.header;
  const int32_t style = page.interleaving_style, channels = page.num_channels;
  page.image_width = page.raster_width = divided_up(from.image_width, factor);
  page.image_height = page.raster_height = divided_up(from.image_height, factor);
  // Lines are filled up to a multiple of four bytes: a width of 1001 reduced by 4 gives 251, with
  // three channels in style 2 that is 753, and so 756 bytes.
  page.bytes_in_line = divided_up(page.image_width * (style == 2 ? channels : 1), 4) * 4;
  page.data_width = page.bytes_in_line * 8;
  page.band_height = std::min(from.band_height, page.image_height);
  page.bytes_in_band = page.band_height * page.bytes_in_line * (style == 3 ? channels : 1);
  page.max_band = divided_up(page.image_height, page.band_height) * (style == 4 ? channels : 1);
  for (int32_t* band : {&page.trim_start, &page.trim_end}) {
    const int64_t line =
        std::clamp<int64_t>(int64_t{*band} * from.band_height, 0, from.image_height);
    *band = int32_t(line / factor / page.band_height);
  }
  if (page.color_type == 1) page.color_type = 2;
  page.raster_depth = 8;
  for (int32_t i = 0; i < 4; ++i) page.color_bits[i] = i < channels ? 8 : 0;
  page.raster_format = -1;
  // A page of one bit never holds light, but its copy of 8 bits may. Turning image_negate over in
  // that case keeps the meaning of the samples.
  page.image_negate = bool(from.image_negate) != (holds_light(from) != holds_light(page));
  page.run_length = page.collate_copies = false;
  page.plugin_decompression = -1;
  return description;
}

auto identity(const PageHeader& page) {
  return std::tuple(page.job_number, page.page_number, page.image_width, page.image_height,
                    page.bytes_in_line, page.band_height, page.max_band, page.num_channels,
                    page.interleaving_style, page.raster_depth, page.compressed,
                    std::string(page.job_name));
}

// Colours and sense may have been changed since it was made.
bool use_again(device_entry* files, const std::string& name, const PageDescription& wanted) {
  PageBuffer file;
  if (file.open(files, name, kOpenBoth) != DeviceError::none) return false;
  if (identity(file.page().header) != identity(wanted.header)) return false;
  file.decode_quietly();
  std::vector<uint8_t> band(size_t(wanted.header.bytes_in_band));
  // One band that is short or can't be read is enough to have the copy made anew.
  for (int32_t index = 0; index < wanted.header.max_band; ++index) {
    PageBuffer::BandShape shape;
    size_t got = 0;
    if (!file.band_shape(index, shape) || file.read_band(index, band, got) != DeviceError::none ||
        got < shape.bytes) {
      return false;
    }
  }
  return file.set_page(wanted) == DeviceError::none && file.close(false) == DeviceError::none;
}

}  // namespace

int32_t ChooseReductionFactor(int32_t width, int32_t height,
                              const RipConfiguration& configuration) {
  for (int32_t factor = configuration.reduced_roam_factor; factor >= 2; factor /= 2) {
    if (factor > BandReducer::kLargestFactor) continue;
    // One side that reaches its minimum is enough. For 5000 by 7000, a factor of 8 and minimums of
    // 1000, the first try gives 625 by 875; then 4 gives a width of 1250 and is taken.
    if (divided_up(width, factor) >= configuration.min_reduced_roam_width ||
        divided_up(height, factor) >= configuration.min_reduced_roam_height) {
      return factor;
    }
  }
  return 0;
}

std::string ReducedFileName(const std::string& name) {
  return name.substr(0, name.rfind('.')) + ".RP0";
}

PageReduction::~PageReduction() {
  // end_page clears file_ once it is closed, so one that is still here is unfinished.
  if (file_) file_->abort();
}

bool PageReduction::begin_page() {
  const std::string name = ReducedFileName(pages_.name(page_));
  const PageDescription wanted = reduced_description(pages_.page(page_), factor_);
  if (use_again(pages_.files(), name, wanted)) {
    ++page_;
    return true;
  }
  const int32_t flags = kOpenWrite | kOpenCreate | kOpenTruncate;
  if (file_.emplace().open(pages_.files(), name, flags) != DeviceError::none) return false;
  file_->set_compression_ratio(1);
  // Where zeros are no paper they would draw a dark line along two edges.
  const PageHeader& page = pages_.page(page_).header;
  using enum BandReducer::Edges;
  reducer_.emplace(page, factor_, holds_light(page) ? averaged : filled);
  return file_->set_page(wanted) == DeviceError::none;
}

bool PageReduction::reduce_next_band() {
  const PageHeader& page = pages_.page(page_).header;
  const RoamPageSet::Band band = pages_.read_band(page_, band_++);
  if (band.bytes.empty()) return false;
  band.is_zeros ? reducer_->add_zeros(band.bytes.size()) : reducer_->add(band.bytes);
  // band_ has already moved on: 1000 lines in bands of 100 end a channel when it is 10, 20 and so
  // on.
  const bool ends_channel = band_ % divided_up(page.image_height, page.band_height) == 0;
  if (ends_channel) reducer_->end_line();
  const auto height = size_t(file_->page().header.band_height);
  // Only full bands are written until the channel ends. Then the rest goes out, even as a shorter
  // band, so that the next channel starts a band of its own.
  while (reducer_->lines() >= (ends_channel ? 1 : height)) {
    reducer_->take(std::min(height, reducer_->lines()), lines_);
    if (file_->write_band(reduced_band_++, lines_) != DeviceError::none) return false;
  }
  return band_ < page.max_band || end_page();
}

bool PageReduction::end_page() {
  // If closing fails, file_ stays set and the destructor aborts it.
  if (file_->close(false) != DeviceError::none) return false;
  file_.reset();
  band_ = reduced_band_ = 0;
  ++page_;
  return true;
}

PageReduction::State PageReduction::step() {
  if (!(file_ ? reduce_next_band() : begin_page())) return State::failed;
  return page_ < pages_.page_count() ? State::going_on : State::done;
}

}  // namespace rip
