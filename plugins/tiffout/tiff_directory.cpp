// The directory of a TIFF file.
#include "plugins/tiffout/tiff_directory.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace rip::plugin::tiffout {
namespace {

struct KindTags {
  TiffKind kind;
  uint16_t photometric, samples, depth;
};
constexpr KindTags kKinds[] = {
    {TiffKind::bilevel, 0, 1, 1}, {TiffKind::gray, 0, 1, 8}, {TiffKind::palette, 3, 1, 8},
    {TiffKind::rgb, 2, 3, 8},     {TiffKind::cmyk, 5, 4, 8}, {TiffKind::lab, 8, 3, 8},
};

}  // namespace

size_t TiffField::word_size() const {
  constexpr size_t kSizes[] = {1, 1, 2, 4, 4, 1, 1, 2, 4, 4, 4, 8};
  return kSizes[size_t(type) - 1];
}

size_t TiffField::words_in_value() const {
  return type == TiffType::rational || type == TiffType::signed_rational ? 2 : 1;
}

double TiffField::value(size_t index) const {
  const uint64_t* word = &words[index * words_in_value()];
  switch (type) {
    case TiffType::signed_byte:
      return int8_t(*word);
    case TiffType::signed_short:
      return int16_t(*word);
    case TiffType::signed_long:
      return int32_t(*word);
    case TiffType::rational:
      return word[1] ? double(word[0]) / double(word[1]) : 0;
    case TiffType::signed_rational:
      return word[1] ? double(int32_t(word[0])) / int32_t(word[1]) : 0;
    case TiffType::float_:
      return std::bit_cast<float>(uint32_t(*word));
    case TiffType::double_:
      return std::bit_cast<double>(*word);
    default:
      return double(*word);
  }
}

void TiffBytes::put(uint64_t value, size_t size) {
  for (size_t i = 0; i < size; i++) {
    out_.push_back(uint8_t(value >> 8 * (big_endian_ ? size - 1 - i : i)));
  }
}

void TiffDirectory::set_shorts(TiffTag tag, std::span<const uint16_t> values) {
  entries_[tag] = {TiffType::short_, {values.begin(), values.end()}};
}

void TiffDirectory::set_longs(TiffTag tag, std::span<const uint32_t> values) {
  entries_[tag] = {TiffType::long_, {values.begin(), values.end()}};
}

void TiffDirectory::set_rational(TiffTag tag, uint32_t numerator, uint32_t denominator) {
  entries_[tag] = {TiffType::rational, {numerator, denominator}};
}

void TiffDirectory::set_ascii(TiffTag tag, std::string_view text) {
  TiffField& entry = entries_[tag] = {TiffType::ascii, {}};
  for (const char c : text) entry.words.push_back(uint8_t(c));
  entry.words.push_back(0);
}

void TiffDirectory::set_kind(TiffKind kind) {
  const KindTags& tags = kKinds[size_t(kind) - 1];
  set_short(TiffTag::photometric, tags.photometric);
  set_short(TiffTag::samples_per_pixel, tags.samples);
  set_shorts(TiffTag::bits_per_sample, std::vector<uint16_t>(tags.samples, tags.depth));
  set_rational(TiffTag::x_resolution, 72, 1);
  set_rational(TiffTag::y_resolution, 72, 1);
}

const TiffField* TiffDirectory::find(TiffTag tag) const {
  const auto found = entries_.find(tag);
  return found == entries_.end() ? nullptr : &found->second;
}

std::optional<double> TiffDirectory::default_value(TiffTag tag, size_t index) const {
  using enum TiffTag;
  const bool each_sample =
      tag == bits_per_sample || tag == min_sample_value || tag == max_sample_value;
  if (index >= (each_sample ? integer(samples_per_pixel).value_or(0) : 1)) return {};
  switch (tag) {
    case min_sample_value:
      return 0;
    case bits_per_sample:
    case compression:
    case threshholding:
    case fill_order:
    case orientation:
    case samples_per_pixel:
    case planar_configuration:
      return 1;
    case gray_response_unit:
    case resolution_unit:
      return 2;
    case rows_per_strip:
      return UINT32_MAX;
    case max_sample_value:
      return std::exp2(std::min(integer(bits_per_sample, index).value_or(1), 32u)) - 1;
    default:
      return {};
  }
}

std::optional<double> TiffDirectory::value(TiffTag tag, size_t index) const {
  const TiffField* field = find(tag);
  if (!field) return default_value(tag, index);
  return index < field->count() ? std::optional(field->value(index)) : std::nullopt;
}

std::optional<uint32_t> TiffDirectory::integer(TiffTag tag, size_t index) const {
  const double number = value(tag, index).value_or(-1);
  if (!(number >= 0 && number <= UINT32_MAX) || number != std::floor(number)) return {};
  return uint32_t(number);
}

std::string TiffDirectory::text(TiffTag tag) const {
  const TiffField* field = find(tag);
  if (!field || field->type != TiffType::ascii) return "";
  return {field->words.begin(), std::ranges::find(field->words, 0)};
}

std::optional<TiffKind> TiffDirectory::kind() const {
  const auto photometric = integer(TiffTag::photometric);
  const uint32_t samples = integer(TiffTag::samples_per_pixel).value_or(0);
  const auto depth = integer(TiffTag::bits_per_sample);
  for (const KindTags& tags : kKinds) {
    // Either end of a gray scale may be dark, and colours may have further samples behind them.
    const bool same_colours =
        photometric == tags.photometric || (photometric == 1u && !tags.photometric);
    const bool single = tags.samples == 1;
    const bool same_depth = depth == tags.depth || (depth == 4u && single && tags.depth == 8);
    if (same_colours && same_depth && (single ? samples == 1 : samples >= tags.samples))
      return tags.kind;
  }
  return {};
}

std::vector<uint8_t> TiffDirectory::bytes(uint32_t offset, bool big_endian) const {
  std::vector<uint8_t> out, values;
  TiffBytes numbers(big_endian, out);
  const uint32_t values_offset = offset + 2 + uint32_t(entries_.size()) * 12 + 4;
  numbers.put_short(uint32_t(entries_.size()));
  for (const auto& [tag, entry] : entries_) {
    numbers.put_short(uint32_t(tag));
    numbers.put_short(uint32_t(entry.type));
    numbers.put_long(uint32_t(entry.count()));
    std::vector<uint8_t> value;
    for (const uint64_t word : entry.words)
      TiffBytes(big_endian, value).put(word, entry.word_size());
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
