// Runs become bytes.
#include "core/pagedev/buffers/run_expansion.h"

#include <cstring>
#include <string_view>
#include <utility>

#include "core/host_services.h"
#include "core/render/paint_levels.h"

namespace rip {
namespace {

using Sixteen = uint8_t __attribute__((vector_size(16)));

// Of a stretch that is no shorter than kSize.
template <size_t kSize>
void fill_both_ends(uint8_t* to, const Sixteen& bytes, size_t count) {
  std::memcpy(to, &bytes, kSize);
  std::memcpy(to + count - kSize, &bytes, kSize);
}

// The runs of text are too short for a call.
inline void fill_bytes(uint8_t* to, const Sixteen& bytes, size_t count) {
  constexpr size_t kWorthACall = 256;
  // Lengths of 16 to 32 pass with one comparison, as shorter ones wrap round to huge numbers. The
  // two stores may overlap: for 20 bytes they cover 0 to 15 and 4 to 19.
  if (count - 16 <= 16) {
    fill_both_ends<16>(to, bytes, count);
  } else if (count > kWorthACall) {
    std::memset(to, bytes[0], count);
  } else if (count > 32) {
    // For 70 bytes this fills from 0 and 32, and the last 32 go to 38, over some already filled.
    for (size_t at = 0; at + 32 < count; at += 32) fill_both_ends<16>(to + at, bytes, 32);
    fill_both_ends<16>(to + count - 32, bytes, 32);
  } else if (count >= 8) {
    fill_both_ends<8>(to, bytes, count);
  } else if (count >= 4) {
    fill_both_ends<4>(to, bytes, count);
  } else if (count > 0) {
    // Covers one to three bytes without a loop: for 2 the places are 0, 1 and 1.
    to[0] = to[count / 2] = to[count - 1] = bytes[0];
  }
}

}  // namespace

bool is_sound_run_page(const PageHeader& page) {
  constexpr int32_t kMostChannels = 1024;
  if (page.image_width < 1 || page.image_width >= kRunWidest || page.image_height < 1 ||
      page.band_height < 1 || page.num_channels < 1 || page.num_channels > kMostChannels ||
      (page.raster_depth != 8 && page.raster_depth != 10) || page.interleaving_style < 1 ||
      page.interleaving_style > 4 || (page.interleaving_style == 1 && page.num_channels > 1)) {
    return false;
  }
  const bool frames = page.interleaving_style == 4;
  // Rounded up: 1000 lines in bands of 300 make 4 bands. In style 4 each channel has its own, so
  // three channels make 12.
  const int64_t bands = (int64_t{page.image_height} + page.band_height - 1) / page.band_height;
  // The 3 allows for lines padded to four bytes. Reckoned in double, the product can't overflow
  // before it is compared, and the limit keeps bytes_in_band within its 32 bits.
  const double bytes =
      (page.image_width + 3.0) * page.band_height * (frames ? 1 : page.num_channels);
  return page.max_band == bands * (frames ? page.num_channels : 1) && bytes <= INT32_MAX;
}

int32_t run_color_channels(const PageHeader& page) {
  return page.interleaving_style == 2 ? page.num_channels : 0;
}

void report_lack_of_memory(const RunReader& reader) {
  if (reader.lacked_memory() && host_services.monitor) {
    host_services.monitor("COULD NOT ALLOCATE MEMORY\n");
  }
}

// The initializers take depth, width and style from the page as it was stored; the body then
// overwrites the header with the raster's numbers. That order matters, since the reader needs the
// old depth and of_colors_ must stay true even when the style turns from 2 into 3.
RunExpansion::RunExpansion(PageHeader& page, RunPixels pixels)
    : reader_(page.image_width, page.raster_depth, run_color_channels(page)),
      of_colors_(run_color_channels(page) > 0),
      channels_(page.interleaving_style == 4 ? 1 : size_t(page.num_channels)) {
  if (page.interleaving_style == 3 && channels_ > 1) {
    for (const PageRleScreen* one = page.rle_screens; one; one = one->next) {
      // A negative colorant becomes a huge number here and is left out like one that is too large.
      if (size_t(one->colorant) < channels_) channel_of_screen_[one->index] = size_t(one->colorant);
    }
  }
  page.rle_pixel_interleaved = page.interleaving_style == 2;
  page.rle_raster_depth = page.raster_depth;
  if (page.interleaving_style == 2 && pixels == RunPixels::in_planes) {
    page.interleaving_style = 3;
    if (page.color_type == 3 || page.color_type == 4) page.color_type += 2;
  }
  if (page.interleaving_style == 2) pixel_bytes_ = channels_;
  const bool rgb = std::string_view(page.colorant_family) == "DeviceRGB";
  // Inks are XORed with the paper, so where paper is 0xFF, ink 0 leaves 0xFF and full ink gives 0.
  if (channels_ == 3 && (page.interleaving_style == 2 || rgb)) paper_ = 0xFF;
  // Lines are padded to four bytes: 101 pixels of three bytes take 303, stored as 304.
  line_bytes_ = (size_t(page.image_width) * pixel_bytes_ + 3) & ~size_t{3};

  page.run_length = page.run_overlap = false;
  page.compressed = page.plugin_decompression = -1;
  page.raster_depth = 8;
  std::ranges::fill(page.color_bits, 8);
  page.bytes_in_line = int32_t(line_bytes_);
  page.data_width = int32_t(std::min<size_t>(line_bytes_ * 8, INT32_MAX));
  page.bytes_in_band = int32_t(line_bytes_ * (channels_ / pixel_bytes_)) * page.band_height;
}

// Chooses the plane for the tints that follow. An index that isn't in the map leaves no line, and
// the next tint then marks the band as lost.
void RunExpansion::screen(int32_t index) {
  if (channels_ == 1 || of_colors_) return;
  const auto found = channel_of_screen_.find(index);
  tint_line_ = found == channel_of_screen_.end() ? nullptr : line_ + found->second * channel_step_;
}

void RunExpansion::tint(int32_t x, int32_t length, uint16_t ink) {
  // The first run of a one-channel line lays paper only on either side of itself. In a line of 104
  // bytes a run of 5 at 10 gets 10 bytes before it and 89 behind.
  if (std::exchange(lacks_paper_, false)) {
    std::memset(line_, paper_, size_t(x));
    std::memset(line_ + x + length, paper_, line_bytes_ - size_t(x + length));
  }
  lost_ |= !tint_line_;
  if (tint_line_) std::memset(tint_line_ + x, ink >> 8 ^ paper_, size_t(length));
}

// A combined run keeps the stronger ink. On paper 0xFF a byte of 0x7F is ink 0x80, so new ink 0x40
// leaves it unchanged. The paper is taken off before the comparison and put back after it.
void RunExpansion::fill(size_t channel, int32_t x, int32_t length, uint16_t ink, bool combined) {
  const auto byte = uint8_t(ink >> 8);
  uint8_t* to = line_ + channel * channel_step_ + size_t(x) * pixel_bytes_;
  if (pixel_bytes_ == 1 && !combined) return void(std::memset(to, byte ^ paper_, size_t(length)));
  for (; length > 0; --length, to += pixel_bytes_) {
    *to = (combined ? std::max<uint8_t>(*to ^ paper_, byte) : byte) ^ paper_;
  }
}

void RunExpansion::color(int32_t x, int32_t length, const RunColor& color, const uint16_t* inks) {
  const std::vector<uint16_t>& named = color.channels;
  // Pixels of three or four bytes that are replaced whole are filled in one go; channels the run
  // doesn't name get paper.
  if ((pixel_bytes_ == 3 || pixel_bytes_ == 4) && !color.keeps_others && !color.combined) {
    FillValue pixel = {{paper_, paper_, paper_, paper_}, 0, FillValue::keep};
    for (size_t i = 0; i < named.size(); ++i) {
      if (named[i] < channels_) pixel.bytes[named[i]] = uint8_t(inks[i] >> 8 ^ paper_);
    }
    return fill_pixel_run(line_, x, length, pixel, int(channels_));
  }
  // Unnamed channels lose what lay under the run, unless the color keeps them.
  for (size_t channel = 0; !color.keeps_others && channel < channels_; ++channel) {
    if (!std::ranges::count(named, channel)) fill(channel, x, length, 0, false);
  }
  for (size_t i = 0; i < named.size(); ++i) {
    // Bit n of the mask belongs to channel n, for channels below 8.
    const bool combined = named[i] < 8 && (color.combined >> named[i] & 1);
    if (named[i] < channels_) fill(named[i], x, length, inks[i], combined);
  }
}

bool RunExpansion::read_block(RunReader::Words words) {
  auto for_ink = [this](uint16_t ink) {
    return [line = tint_line_, bytes = Sixteen{} + uint8_t(ink >> 8 ^ paper_)](
               size_t x, size_t length) { fill_bytes(line + x, bytes, length); };
  };
  while (!words.empty()) {
    // The quick way writes straight to the line and lays no paper. Until the first run has come
    // through tint, or while no screen has given a line, records go through the sink instead.
    if (tint_line_ && !lacks_paper_ && reader_.read_placed_runs(words, for_ink)) continue;
    if (!reader_.read_record(words)) return false;
  }
  return true;
}

// Of text on a fine raster most lines are that above once more.
void RunExpansion::repeat_line() {
  for (size_t plane = 0; plane < channels_ / pixel_bytes_; ++plane) {
    uint8_t* to = line_ + plane * channel_step_;
    std::memcpy(to, to - line_bytes_, line_bytes_);
  }
}

// Paper is laid line by line, so that the runs find it in the nearest cache.
DeviceError RunExpansion::expand_line(RunBandReader& band) {
  // With one channel paper waits for the first run, and a line without runs gets it at the end.
  // Otherwise all planes get paper now, and tints have nowhere to go until a screen is named.
  lacks_paper_ = channels_ == 1 && !of_colors_;
  tint_line_ = lacks_paper_ ? line_ : nullptr;
  for (size_t plane = 0; !lacks_paper_ && plane < channels_ / pixel_bytes_; ++plane) {
    std::memset(line_ + plane * channel_step_, paper_, line_bytes_);
  }
  reader_.begin_line(*this);
  for (uint32_t link = kLineGoesOn; link;) {
    std::span<uint32_t> record;
    if (const DeviceError error = band.next_block(link, record); error != DeviceError::none) {
      return error;
    }
    // The first word is the block's header, which the reader of runs doesn't take.
    if (!read_block(record.subspan(1)) || lost_) {
      report_lack_of_memory(reader_);
      return DeviceError::ioerror;
    }
  }
  if (lacks_paper_) std::memset(line_, paper_, line_bytes_);
  return DeviceError::none;
}

DeviceError RunExpansion::expand(RunBandReader& band, int32_t lines, std::span<uint8_t> data) {
  constexpr size_t kWorthCopying = 128;  // words: what is simpler is filled faster than copied
  if (band.at_end()) {
    std::ranges::fill(data, paper_);
    return DeviceError::none;
  }
  // Channels side by side are one byte apart, planes a whole band: 256 lines of 104 bytes put the
  // second at 26624.
  channel_step_ = pixel_bytes_ > 1 ? 1 : line_bytes_ * size_t(lines);
  lost_ = false;
  std::span<const uint32_t> last;
  for (size_t y = 0; y < size_t(lines); ++y) {
    line_ = &data[y * line_bytes_];
    if (band.skip(last)) {
      repeat_line();
      continue;
    }
    band.begin_line();
    if (const DeviceError error = expand_line(band); error != DeviceError::none) return error;
    // These words lie in the band's buffer. They hold until the next skip, because nothing refills
    // it in between.
    last = band.line();
    if (last.size() < kWorthCopying || reader_.has_stored_rows()) last = {};
  }
  // Words left over after the last line make the band as bad as one that ends early.
  return band.at_end() ? DeviceError::none : DeviceError::ioerror;
}

}  // namespace rip
