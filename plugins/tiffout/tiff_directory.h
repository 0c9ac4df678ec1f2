// The directory of a TIFF file: the tags of its image, and their bytes in the file.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rip::plugin::tiffout {

enum class TiffTag : uint16_t {
  image_width = 256,
  image_length = 257,
  bits_per_sample = 258,
  compression = 259,
  photometric = 262,
  threshholding = 263,
  fill_order = 266,
  image_description = 270,
  strip_offsets = 273,
  orientation = 274,
  samples_per_pixel = 277,
  rows_per_strip = 278,
  strip_byte_counts = 279,
  min_sample_value = 280,
  max_sample_value = 281,
  x_resolution = 282,
  y_resolution = 283,
  planar_configuration = 284,
  gray_response_unit = 290,
  t4_options = 292,
  resolution_unit = 296,
  color_map = 320,
  opi_proxy = 351,
  image_id = 32781,
};

enum class TiffType : uint16_t {
  byte = 1,
  ascii,
  short_,
  long_,
  rational,
  signed_byte,
  undefined,
  signed_short,
  signed_long,
  signed_rational,
  float_,
  double_,
};

struct TiffField {
  TiffType type;
  std::vector<uint64_t> words;  // the bits of each value, of a rational's two halves

  size_t word_size() const;  // bytes in the file
  size_t words_in_value() const;
  size_t count() const { return words.size() / words_in_value(); }
  double value(size_t index) const;
};

// What the pixels of an image are.
enum class TiffKind { bilevel = 1, gray, palette, rgb, cmyk, lab };

// Appends numbers in the byte order of a file.
class TiffBytes {
 public:
  TiffBytes(bool big_endian, std::vector<uint8_t>& out) : big_endian_(big_endian), out_(out) {}
  void put_short(uint32_t value) { put(value, 2); }
  void put_long(uint32_t value) { put(value, 4); }
  void put(uint64_t value, size_t size);

 private:
  bool big_endian_;
  std::vector<uint8_t>& out_;
};

class TiffDirectory {
 public:
  void set(TiffTag tag, TiffField field) { entries_[tag] = std::move(field); }
  void set_short(TiffTag tag, uint16_t value) { set_shorts(tag, {&value, 1}); }
  void set_shorts(TiffTag tag, std::span<const uint16_t> values);
  void set_long(TiffTag tag, uint32_t value) { set_longs(tag, {&value, 1}); }
  void set_longs(TiffTag tag, std::span<const uint32_t> values);
  void set_rational(TiffTag tag, uint32_t numerator, uint32_t denominator);
  void set_ascii(TiffTag tag, std::string_view text);
  // With 72 pixels an inch. A palette's colours are the caller's to set.
  void set_kind(TiffKind kind);

  const TiffField* find(TiffTag tag) const;  // null for one that is absent
  // With what the format has for a tag that is absent. The second answers only whole numbers from
  // 0.
  std::optional<double> value(TiffTag tag, size_t index = 0) const;
  std::optional<uint32_t> integer(TiffTag tag, size_t index = 0) const;
  std::string text(TiffTag tag) const;
  std::optional<TiffKind> kind() const;

  // The directory and the values that do not fit in it, as they stand at `offset`, which is even.
  std::vector<uint8_t> bytes(uint32_t offset, bool big_endian) const;

 private:
  std::optional<double> default_value(TiffTag tag, size_t index) const;

  std::map<TiffTag, TiffField> entries_;  // readers expect them in ascending order
};

}  // namespace rip::plugin::tiffout
