// The directory of a TIFF file: the tags of its image, and their bytes in the file.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string_view>
#include <vector>

namespace rip::plugin::tiffout {

enum class TiffTag : uint16_t {
  image_width = 256,
  image_length = 257,
  bits_per_sample = 258,
  compression = 259,
  photometric = 262,
  fill_order = 266,
  image_description = 270,
  strip_offsets = 273,
  samples_per_pixel = 277,
  rows_per_strip = 278,
  strip_byte_counts = 279,
  x_resolution = 282,
  y_resolution = 283,
  planar_configuration = 284,
  t4_options = 292,
  opi_proxy = 351,
  image_id = 32781,
};

// Appends numbers in the byte order of a file.
class TiffBytes {
 public:
  TiffBytes(bool big_endian, std::vector<uint8_t>& out) : big_endian_(big_endian), out_(out) {}
  void put_short(uint32_t value) { put(value, 2); }
  void put_long(uint32_t value) { put(value, 4); }

 private:
  void put(uint32_t value, int size);

  bool big_endian_;
  std::vector<uint8_t>& out_;
};

class TiffDirectory {
 public:
  void set_short(TiffTag tag, uint16_t value) { set_shorts(tag, {&value, 1}); }
  void set_shorts(TiffTag tag, std::span<const uint16_t> values);
  void set_long(TiffTag tag, uint32_t value) { set_longs(tag, {&value, 1}); }
  void set_longs(TiffTag tag, std::span<const uint32_t> values);
  void set_rational(TiffTag tag, uint32_t numerator, uint32_t denominator);
  void set_ascii(TiffTag tag, std::string_view text);

  // The directory and the values that do not fit in it, as they stand at `offset`, which is even.
  std::vector<uint8_t> bytes(uint32_t offset, bool big_endian) const;

 private:
  enum Type : uint16_t { kAscii = 2, kShort = 3, kLong = 4, kRational = 5 };
  struct Entry {
    Type type;
    std::vector<uint32_t> values;  // characters, numbers, or a rational's two halves
  };
  static void put_values(const Entry& entry, bool big_endian, std::vector<uint8_t>& out);

  std::map<TiffTag, Entry> entries_;  // readers expect them in ascending order
};

}  // namespace rip::plugin::tiffout
