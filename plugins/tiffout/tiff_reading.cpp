// No count or offset of the file is used before it has been held against the file's size.
#include "plugins/tiffout/tiff_reading.h"

namespace rip::plugin::tiffout {
namespace {

using Result = TiffReadResult;

// Reads the first directory in one pass. The byte order from the header is kept in the image,
// where number() looks it up, so it has to be set before any number is read.
class Reader {
 public:
  Reader(const TiffSource& source, int64_t file_size, TiffImage& image)
      : source_(source), size_(uint64_t(file_size)), room_(size_), image_(image) {}

  Result read_directory() {
    std::vector<uint8_t> header, count, entries;
    if (Result result = read(0, 8, header); result != Result::ok) {
      // A file with fewer than 8 bytes is no TIFF at all, while one that ends later is a damaged
      // one.
      return result == Result::cut_short ? Result::not_tiff : result;
    }
    image_.big_endian = header[0] == 'M';
    if (header[0] != header[1] || (header[0] != 'I' && header[0] != 'M') ||
        number(&header[2], 2) != 42) {
      return Result::not_tiff;
    }
    const uint64_t start = number(&header[4], 4);
    if (Result result = read(start, 2, count); result != Result::ok) return result;
    const size_t size = number(count.data(), 2) * kEntrySize;
    if (size == 0) return Result::no_tags;
    // Four more bytes than the entries take: the offset of the next directory follows them. Ten
    // entries are read as 124 bytes.
    if (Result result = read(start + 2, size + 4, entries); result != Result::ok) return result;
    image_.next_directory = uint32_t(number(&entries[size], 4));
    for (size_t at = 0; at < size; at += kEntrySize) {
      if (Result result = read_entry(&entries[at]); result != Result::ok) return result;
    }
    return Result::ok;
  }

 private:
  static constexpr size_t kEntrySize = 12;

  // All that is read together is no more than the file, however often entries name the same place.
  Result read(uint64_t position, uint64_t count, std::vector<uint8_t>& bytes) {
    // The first test keeps count within the file's size, so the subtraction can't wrap round. Both
    // come before the resize, so a false count can't ask for more memory than the file has bytes.
    if (count > room_ || position > size_ - count) return Result::cut_short;
    room_ -= count;
    bytes.resize(count);
    return source_(int64_t(position), bytes) ? Result::ok : Result::read_failed;
  }

  uint64_t number(const uint8_t* bytes, size_t size) const {
    uint64_t value = 0;
    for (size_t i = 0; i < size; ++i)
      value = value << 8 | bytes[image_.big_endian ? i : size - 1 - i];
    return value;
  }

  Result read_entry(const uint8_t* entry) {
    TiffField field = {TiffType(number(entry + 2, 2)), {}};
    // Checked before word_size() is asked, which then gets known types only.
    if (field.type < TiffType::byte || field.type > TiffType::double_) return Result::unknown_type;
    const size_t width = field.word_size();
    // In 64 bits this can't overflow, as the count has 32 bits and a value a few bytes.
    const uint64_t size = number(entry + 4, 4) * field.words_in_value() * width;
    std::vector<uint8_t> bytes(entry + 8, entry + kEntrySize);
    // Up to four bytes stand in the entry itself: two shorts do, three need 6 bytes and are found
    // at the offset that stands there instead.
    if (size > bytes.size()) {
      if (Result result = read(number(entry + 8, 4), size, bytes); result != Result::ok)
        return result;
    }
    for (size_t at = 0; at < size; at += width) field.words.push_back(number(&bytes[at], width));
    // Of two entries with the same tag the later one stays.
    image_.tags.set(TiffTag(number(entry, 2)), std::move(field));
    return Result::ok;
  }

  const TiffSource& source_;
  uint64_t size_;
  uint64_t room_;
  TiffImage& image_;
};

Result measure_rows(TiffImage& image) {
  const TiffDirectory& tags = image.tags;
  const auto width = tags.integer(TiffTag::image_width);
  if (!width) return Result::no_width;
  if (!tags.integer(TiffTag::image_length)) return Result::no_length;
  const uint32_t planes = tags.integer(TiffTag::planar_configuration).value_or(0);
  const uint32_t samples = tags.integer(TiffTag::samples_per_pixel).value_or(0);
  const uint32_t depth = tags.integer(TiffTag::bits_per_sample).value_or(0);
  // A missing or unusable value has become 0 and is refused here. The upper limits keep the
  // product below within 64 bits, even for the greatest width.
  if ((planes != 1 && planes != 2) || samples < 1 || samples > 0xFFFF || depth < 1 ||
      depth > 0xFFFF) {
    return Result::wrong_planes;
  }
  // Rounded up to whole bytes: 100 pixels of one bit take 13. Of three samples of 8 bits they take
  // 300 together, or 100 in separate planes.
  image.row_bytes = (uint64_t{*width} * depth * (planes == 1 ? samples : 1) + 7) / 8;
  return Result::ok;
}

}  // namespace

// The rows are measured only once all tags are there, as they may refer to any of them. After a
// failure the image holds what had been read until then.
TiffReadResult read_tiff_directory(const TiffSource& source, int64_t file_size, TiffImage& image) {
  image = {};
  const Result result = Reader(source, file_size, image).read_directory();
  return result == Result::ok ? measure_rows(image) : result;
}

}  // namespace rip::plugin::tiffout
