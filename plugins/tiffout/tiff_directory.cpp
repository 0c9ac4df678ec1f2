// The directory of a TIFF file.
#include "plugins/tiffout/tiff_directory.h"

namespace rip::plugin::tiffout {

void TiffBytes::put(uint32_t value, int size) {
  for (int i = 0; i < size; i++) {
    out_.push_back(uint8_t(value >> 8 * (big_endian_ ? size - 1 - i : i)));
  }
}

void TiffDirectory::set_shorts(TiffTag tag, std::span<const uint16_t> values) {
  entries_[tag] = {kShort, {values.begin(), values.end()}};
}

void TiffDirectory::set_longs(TiffTag tag, std::span<const uint32_t> values) {
  entries_[tag] = {kLong, {values.begin(), values.end()}};
}

void TiffDirectory::set_rational(TiffTag tag, uint32_t numerator, uint32_t denominator) {
  entries_[tag] = {kRational, {numerator, denominator}};
}

void TiffDirectory::set_ascii(TiffTag tag, std::string_view text) {
  Entry& entry = entries_[tag] = {kAscii, {}};
  for (const char c : text) entry.values.push_back(uint8_t(c));
  entry.values.push_back(0);
}

void TiffDirectory::put_values(const Entry& entry, bool big_endian, std::vector<uint8_t>& out) {
  TiffBytes bytes(big_endian, out);
  for (const uint32_t value : entry.values) {
    switch (entry.type) {
      case kAscii:
        out.push_back(uint8_t(value));
        break;
      case kShort:
        bytes.put_short(value);
        break;
      case kLong:
      case kRational:
        bytes.put_long(value);
        break;
    }
  }
}

std::vector<uint8_t> TiffDirectory::bytes(uint32_t offset, bool big_endian) const {
  std::vector<uint8_t> out, values;
  TiffBytes numbers(big_endian, out);
  const uint32_t values_offset = offset + 2 + uint32_t(entries_.size()) * 12 + 4;
  numbers.put_short(uint32_t(entries_.size()));
  for (const auto& [tag, entry] : entries_) {
    numbers.put_short(uint32_t(tag));
    numbers.put_short(entry.type);
    numbers.put_long(uint32_t(entry.values.size()) / (entry.type == kRational ? 2 : 1));
    std::vector<uint8_t> value;
    put_values(entry, big_endian, value);
    if (value.size() <= 4) {
      value.resize(4);
      out.insert(out.end(), value.begin(), value.end());
    } else {
      numbers.put_long(values_offset + uint32_t(values.size()));
      values.insert(values.end(), value.begin(), value.end());
      if (values.size() % 2) values.push_back(0);  // every value starts at an even offset
    }
  }
  numbers.put_long(0);  // no further image
  out.insert(out.end(), values.begin(), values.end());
  return out;
}

}  // namespace rip::plugin::tiffout
