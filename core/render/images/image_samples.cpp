// Fetching pixels from the blocks of a plane.
#include "core/render/images/image_samples.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <type_traits>
#include <utility>

namespace rip {

// ---------------------------------------------------------------- blocks

namespace {

// Links are 16 bits wide and count from 1, so kMostLoaded has to stay below 65536.
constexpr size_t kMostLoaded = (size_t{24} << 20) / kLargestBlock, kChains = 1024;

}  // namespace

// At least one block each, however many painters there are: with a share of 0, place_for would
// look for the oldest block in an empty list.
ImageSamples::ImageSamples(size_t painters) : share_(std::max<size_t>(kMostLoaded / painters, 1)) {}

// Only those that come to be loaded cost memory.
void ImageSamples::reserve_blocks(size_t count) {
  // Growing this moves the samples, so pointers to them go stale. The links are indexes and
  // survive it.
  loaded_.reserve(std::min(count, kMostLoaded));
  // New chains start at 0, which means empty. Chains that are already there keep their links.
  chains_.resize(kChains);
}

void ImageSamples::provide(size_t row_bytes, size_t blocks) {
  constexpr size_t kBesideRow = 16;  // pixels that share a byte with its first or last
  bytes_.reserve(row_bytes + kBesideRow + 2 * kSpareBytes);
  pixels_.reserve(row_bytes + kBesideRow);
  reserve_blocks(blocks);
}

void ImageSamples::forget() {
  // Empty chains tell image_store_load_block that nothing is loaded. The first block of the next
  // page finds no capacity either, unless provide came first, and so place_for sets both up again.
  chains_.clear();
  oldest_ = 0;
  given_up_.reset();
  // A new vector hands the memory back, which clear() would not do.
  loaded_ = std::vector<Loaded>();
  failed_ = false;
}

// It is 0 when the block is not loaded.
uint16_t& ImageSamples::link_to(const BlockKey& key) {
  // The answer is the link itself, not its value. A caller can write to it to take a block out of
  // its chain, or to append one where the chain ends.
  uint16_t* link = &chains_[key.hash() % kChains];
  while (*link && loaded_[*link - 1].key != key) link = &loaded_[*link - 1].next;
  return *link;
}

// Every row of a band asks for the same blocks in the same order. When they are too many, giving up
// the oldest would give up each just before its turn; one taken by chance keeps most.
ImageSamples::Loaded& ImageSamples::place_for(const BlockKey& key) {
  // With a share of 2 and rows that need A, B and C, C takes the place of A and marks it. The next
  // row asks for A again, finds the mark and adds a third place, after which all three stay. Two
  // keys with the same mark only cost some extra memory.
  auto given_up = [this](const BlockKey& one) { return given_up_[one.hash() % given_up_.size()]; };
  Loaded* place;
  if (loaded_.size() == kMostLoaded) {
    chance_ = chance_ * 1103515245 + 12345;
    // The low bits of such a generator repeat after a few steps, so they are dropped.
    place = &loaded_[(chance_ >> 8) % kMostLoaded];
  } else if (loaded_.size() < share_ || given_up(key)) {
    if (loaded_.size() == loaded_.capacity()) reserve_blocks(kMostLoaded);
    return loaded_.emplace_back();
  } else {
    // Places are given up in a ring, starting with the one that was filled first.
    place = &loaded_[oldest_];
    oldest_ = (oldest_ + 1) % loaded_.size();
    given_up(place->key) = true;
  }
  // The old block leaves its chain while its key is still there to find it by. A place that was
  // just added is in no chain and has returned above.
  link_to(place->key) = place->next;
  return *place;
}

const uint8_t* ImageSamples::image_store_load_block(const image_store_plane& plane, size_t index) {
  BlockKey key = {plane.serial(), index};
  // Before the first reservation there are no chains to index, so link_to must not be called.
  if (const uint16_t found = chains_.empty() ? 0 : link_to(key)) return loaded_[found - 1].samples;
  Loaded* place = &place_for(key);
  place->key = key;
  place->next = 0;
  // This is looked up only after place_for, which may have changed the end of this same chain. The
  // place becomes the new end, hence its `next` of 0.
  link_to(key) = uint16_t(place - loaded_.data() + 1);
  if (!plane.load_block(index, place->samples)) {
    // The zeros stay under this key like any other block, so later rows don't try the failed read
    // again.
    std::memset(place->samples, 0, kLargestBlock);
    failed_ = true;
  }
  return place->samples;
}

inline const uint8_t* ImageSamples::block_at(const image_store_plane& plane, int32_t column,
                                             int32_t row) {
  size_t index = plane.block_index(column, row);
  const uint8_t* block = plane.resident_block(index);
  return block ? block : image_store_load_block(plane, index);
}

// ---------------------------------------------------------------- stretches of a row

const uint8_t* ImageSamples::bytes(const image_store_plane& plane, int32_t column, int32_t row,
                                   int32_t count) {
  const PlaneFormat& format = plane.format();
  const int32_t block_width = 1 << plane.column_shift();
  constexpr size_t kCacheLine = 64;
  const size_t last_line = (size_t{1} << plane.row_shift()) - 1, line = size_t(row) & last_line;
  // Only the first block is entered in its middle. With pixels of a byte and blocks 64 wide, 10
  // pixels from column 60 are 4 bytes after skipping 60, then 6 from the start of the next block.
  size_t left = format.bytes(count), skipped = format.bytes(column & (block_width - 1));
  uint8_t* to = room_for(bytes_, left + 2 * kSpareBytes) + kSpareBytes;
  // `column` keeps its offset within the block and from here on only chooses the block; `skipped`
  // says where to read.
  for (; left > 0; column += block_width, skipped = 0) {
    size_t row_bytes = plane.block_row_bytes(column), part = std::min(row_bytes - skipped, left);
    const uint8_t* from = block_at(plane, column, row) + line * row_bytes + skipped;
    std::memcpy(to, from, part);
    // The processor doesn't foresee reads that go from block to block.
    for (size_t i = 0; line < last_line && i < part; i += kCacheLine) {
      __builtin_prefetch(from + row_bytes + i);
    }
    to += part;
    left -= part;
  }
  return bytes_.data() + kSpareBytes;
}

namespace {

template <int kBits>
uint8_t small_sample(const uint8_t* row, uint32_t column) {
  // The first pixel has the highest bits. With 2 bits, column 5 is in byte 1 and is shifted down
  // by 8 - 2 - 2 = 4.
  constexpr uint32_t kInByte = 8 / kBits;
  return row[column / kInByte] >> (8 - kBits - column % kInByte * kBits) & ((1 << kBits) - 1);
}

// The samples of each byte there is.
template <int kBits>
struct SpreadBytes {
  uint8_t samples[256][8 / kBits] = {};

  constexpr SpreadBytes() {
    // With 4 bits, byte 0xA7 becomes the two samples 10 and 7.
    for (int i = 0; i < 256 * 8 / kBits; ++i) {
      int byte = i / (8 / kBits), place = i % (8 / kBits);
      samples[byte][place] = uint8_t(byte >> (8 - kBits - place * kBits) & ((1 << kBits) - 1));
    }
  }
};

template <int kBits>
void spread(const uint8_t* bytes, size_t count, uint8_t* to) {
  static constexpr SpreadBytes<kBits> kSpread;
  for (size_t i = 0; i < count; ++i, to += 8 / kBits) {
    std::memcpy(to, kSpread.samples[bytes[i]], 8 / kBits);
  }
}

}  // namespace

const uint8_t* ImageSamples::stretch(const image_store_plane& plane, int32_t column, int32_t row,
                                     int32_t count) {
  const PlaneFormat& format = plane.format();
  if (format.bits >= 8) return bytes(plane, column, row, count);
  // Eight pixels always end on a whole byte, so reading starts at a multiple of 8. For 4 pixels of
  // one bit from column 13, it reads 9 from column 8, spreads them and returns the sixth.
  int32_t before = column & 7;
  const uint8_t* packed = bytes(plane, column - before, row, count + before);
  size_t size = format.bytes(count + before);
  // Eight samples a byte is the most there can be, with one bit each; 2 and 4 bits fill less of
  // it.
  uint8_t* to = room_for(pixels_, 8 * size);
  (format.bits == 1 ? spread<1> : format.bits == 2 ? spread<2> : spread<4>)(packed, size, to);
  return to + before;
}

// ---------------------------------------------------------------- single pixels

namespace {

struct Place {
  int32_t column, row;
};

constexpr int kAnySize = 0;

// Calls the function with the bits of a pixel as a constant.
template <typename Function>
void with_pixel_bits(const PlaneFormat& format, Function&& function) {
  // Each case makes its own copy of the loop, in which the size of a copy is known to the
  // compiler. Other sizes share the one that asks the format.
  switch (format.bits * format.samples) {
    case 1:
      return function(std::integral_constant<int, 1>());
    case 2:
      return function(std::integral_constant<int, 2>());
    case 4:
      return function(std::integral_constant<int, 4>());
    case 8:
      return function(std::integral_constant<int, 8>());
    case 16:
      return function(std::integral_constant<int, 16>());
    case 24:
      return function(std::integral_constant<int, 24>());
    case 32:
      return function(std::integral_constant<int, 32>());
    default:
      return function(std::integral_constant<int, kAnySize>());
  }
}

template <int kBits>
size_t pixel_size(const PlaneFormat& format) {
  // Pixels smaller than a byte still take a whole one in the output.
  return kBits == kAnySize ? format.bytes(1) : std::max(kBits / 8, 1);
}

template <int kBits>
void copy_pixel(const uint8_t* row, size_t column, size_t size, uint8_t* to) {
  if constexpr (kBits != kAnySize && kBits < 8) {
    *to = small_sample<kBits>(row, uint32_t(column));
  } else {
    std::memcpy(to, row + column * size, size);
  }
}

// One coordinate of a line within a block of 2^block_shift samples.
struct BlockWalk {
  BlockWalk(int64_t line_place, int64_t line_step, int shift, int block_shift) {
    int64_t whole = int64_t{1} << (shift + block_shift), within = line_place & (whole - 1);
    if (line_step != 0) {
      // The current pixel counts too. If `whole` is 256, a step of 3 from 250 gives 5 / 3 + 1 = 2
      // pixels, 250 and 253; a step of -3 from 7 gives 3, which are 7, 4 and 1.
      pixels = (line_step > 0 ? whole - 1 - within : within) / std::abs(line_step) + 1;
    }
    // With the fraction always at kMostShift, next() shifts by a constant. `shift` may not be
    // larger than that. Unsigned numbers let negative steps wrap around, and a place beyond the
    // block is never used.
    place = uint64_t(within) << (SampleLine::kMostShift - shift);
    step = uint64_t(line_step) << (SampleLine::kMostShift - shift);
  }

  size_t next() { return std::exchange(place, place + step) >> SampleLine::kMostShift; }

  int64_t pixels = INT32_MAX;  // until it leaves the block
  uint64_t place, step;
};

}  // namespace

// `places` gives the next one each time it is called.
template <int kBits, typename Places>
void ImageSamples::gather_pixels(const image_store_plane& plane, Places places, int32_t count) {
  const size_t size = pixel_size<kBits>(plane.format());
  const uint32_t width = 1u << plane.column_shift(), height = 1u << plane.row_shift();
  uint8_t* to = room_for(pixels_, size * size_t(count));
  uint8_t* const end = to + size * size_t(count);
  // The block is looked up again only when a place falls outside it. `count` must be at least 1,
  // because the end is tested after a pixel is written.
  for (Place place = places();;) {
    const uint8_t* block = block_at(plane, place.column, place.row);
    const size_t row_bytes = plane.block_row_bytes(place.column);
    const uint32_t left = uint32_t(place.column) & ~(width - 1);
    const uint32_t top = uint32_t(place.row) & ~(height - 1);
    // A place left of the block or above it wraps to a huge number, so one comparison covers both
    // sides.
    for (uint32_t x, y;
         (x = uint32_t(place.column) - left) < width && (y = uint32_t(place.row) - top) < height;
         place = places()) {
      copy_pixel<kBits>(block + y * row_bytes, x, size, to);
      // Returning before `places` is called again keeps it from reading behind the caller's
      // arrays.
      if ((to += size) == end) return;
    }
  }
}

template <typename Places>
const uint8_t* ImageSamples::gather(const image_store_plane& plane, Places places, int32_t count) {
  with_pixel_bits(plane.format(), [&](auto bits) { gather_pixels<bits>(plane, places, count); });
  return pixels_.data();
}

const uint8_t* ImageSamples::from_row(const image_store_plane& plane, const int32_t* columns,
                                      int32_t row, int32_t count) {
  return gather(
      plane,
      [=]() mutable {
        return Place{*columns++, row};
      },
      count);
}

const uint8_t* ImageSamples::from_column(const image_store_plane& plane, int32_t column,
                                         const int32_t* rows, int32_t count) {
  return gather(
      plane,
      [=]() mutable {
        return Place{column, *rows++};
      },
      count);
}

const uint8_t* ImageSamples::scattered(const image_store_plane& plane, const int32_t* columns,
                                       const int32_t* rows, int32_t count) {
  return gather(
      plane,
      [=]() mutable {
        return Place{*columns++, *rows++};
      },
      count);
}

// How long the line stays in a block is known when it enters, so no pixel has to ask.
template <int kBits>
void ImageSamples::gather_line(const image_store_plane& plane, SampleLine line, int32_t count) {
  const size_t size = pixel_size<kBits>(plane.format());
  uint8_t* to = room_for(pixels_, size * size_t(count));
  for (int64_t left = count, now; left > 0; left -= now) {
    auto column = int32_t(line.column >> line.shift);
    const uint8_t* block = block_at(plane, column, int32_t(line.row >> line.shift));
    const size_t row_bytes = plane.block_row_bytes(column);
    BlockWalk x(line.column, line.column_step, line.shift, plane.column_shift());
    BlockWalk y(line.row, line.row_step, line.shift, plane.row_shift());
    // Both walks give at least 1, so each round moves on.
    now = std::min({left, x.pixels, y.pixels});
#pragma GCC unroll 4
    for (int64_t i = 0; i < now; ++i, to += size) {
      copy_pixel<kBits>(block + y.next() * row_bytes, x.next(), size, to);
    }
    // The line advances in its own precision from where it was, so no error builds up from block
    // to block.
    line.column += now * line.column_step;
    line.row += now * line.row_step;
  }
}

const uint8_t* ImageSamples::along(const image_store_plane& plane, const SampleLine& line,
                                   int32_t count) {
  with_pixel_bits(plane.format(), [&](auto bits) { gather_line<bits>(plane, line, count); });
  return pixels_.data();
}

// ---------------------------------------------------------------- levels

namespace {

template <typename Sample>
void look_up(const uint8_t* from, size_t step, const uint16_t* table, size_t count,
             uint16_t* levels, size_t stride) {
  // Samples of 16 bits may lie at odd addresses, so they are copied out rather than read through a
  // pointer.
  auto next = [&] {
    Sample sample;
    std::memcpy(&sample, from, sizeof sample);
    from += step;
    return sample;
  };
  // Without a table the sample is the level.
  if (table) {
    for (; count > 0; --count, levels += stride) *levels = table[next()];
  } else {
    for (; count > 0; --count, levels += stride) *levels = next();
  }
}

}  // namespace

void pixels_to_levels(const PlaneFormat& format, const ExpanderChannel& channel,
                      const uint8_t* pixels, int32_t count, uint16_t* levels, size_t stride) {
  // Samples below 8 bits have been spread to a byte each by now. For the third of three 8-bit
  // samples, reading starts at byte 2 and goes on in steps of 3.
  size_t size = format.bits == 16 ? 2 : 1;
  (size == 2 ? look_up<uint16_t> : look_up<uint8_t>)(pixels + size_t(channel.sample) * size,
                                                     format.bytes(1), channel.table, size_t(count),
                                                     levels, stride);
}

void ImageSamples::expand(const image_store& store, const ExpanderChannel& channel, int32_t column,
                          int32_t row, int32_t count, uint16_t* levels, size_t stride) {
  const image_store_plane& plane = *store.planes[channel.plane];
  pixels_to_levels(plane.format(), channel, stretch(plane, column, row, count), count, levels,
                   stride);
}

}  // namespace rip
