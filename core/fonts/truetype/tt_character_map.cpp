// From character codes to glyphs, by the four formats of `cmap` that the scaler knows. What a
// subtable points at beyond the table reads as 0, the missing glyph.
#include "core/fonts/truetype/tt_font.h"

namespace rip {
namespace {

// `data` is what follows the subtable's format, length and language.
using Mapping = uint16_t (*)(ByteSpan data, uint16_t code);

uint16_t word_at(ByteSpan data, size_t offset) {
  return ByteReader(data, offset).u16();
}

// The offset to the array of glyphs counts from where it stands itself.
uint16_t from_glyph_array(ByteSpan data, size_t offset_at, size_t index, uint16_t delta) {
  // With the word at 100 holding 20, index 3 is read at 100 + 20 + 6 = 126.
  uint16_t glyph = word_at(data, offset_at + word_at(data, offset_at) + 2 * index);
  // Glyph 0 stays 0 whatever the delta. Other sums wrap at 65536, so a delta of 65535 takes one
  // away.
  return glyph == 0 ? 0 : static_cast<uint16_t>(glyph + delta);
}

uint16_t map_bytes(ByteSpan data, uint16_t code) {
  return code > 255 ? 0 : ByteReader(data, code).u8();
}

uint16_t map_high_byte(ByteSpan data, uint16_t code) {
  // The first 512 bytes hold a key for each high byte, which is an offset into the headers behind
  // them. Clearing three bits keeps it at the start of an eight-byte header: key 16 leads to 528,
  // the third.
  size_t high = code >> 8, key = word_at(data, 2 * high) & ~7u;
  size_t byte = key == 0 ? high : code & 255, header_at = 512 + key;
  ByteReader header(data, header_at);
  size_t first = header.u16(), count = header.u16();
  if (byte < first || byte >= first + count) return 0;
  // The header's third word is the delta; its fourth, at 6, is the offset to the glyphs.
  return from_glyph_array(data, header_at + 6, byte - first, header.u16());
}

uint16_t map_segments(ByteSpan data, uint16_t code) {
  // Ends start at 8, then come two unused bytes, starts, deltas and offsets. With 4 segments a
  // column is 8 bytes, so starts begin at 18, deltas at 26 and offsets at 34.
  size_t column = word_at(data, 0) & ~1u;  // bytes of each of the four arrays
  size_t low = 0, high = column / 2;
  // Finds the first segment whose end is not below the code, which needs the ends in rising order.
  while (low < high) {
    size_t middle = (low + high) / 2;
    if (word_at(data, 8 + 2 * middle) < code) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  size_t start_at = 10 + column + 2 * low, offset_at = start_at + 2 * column;
  uint16_t start = word_at(data, start_at), delta = word_at(data, start_at + column);
  // Either all segments end below the code, or it lies in the gap before the one found.
  if (2 * low == column || start > code) return 0;
  // The sum wraps: code 65 with delta 65500 gives glyph 29.
  if (word_at(data, offset_at) == 0) return static_cast<uint16_t>(code + delta);
  return from_glyph_array(data, offset_at, code - start, delta);
}

uint16_t map_trimmed(ByteSpan data, uint16_t code) {
  // A code below the first wraps to a large index, so one comparison covers both ends: with first
  // 32 and count 200, code 30 becomes 65534 and is refused.
  auto index = static_cast<uint16_t>(code - word_at(data, 0));
  return index < word_at(data, 2) ? word_at(data, 4 + 2 * size_t{index}) : 0;
}

Mapping mapping_of(uint16_t format) {
  constexpr Mapping kMappings[] = {map_bytes, map_high_byte, map_segments, map_trimmed};
  // Formats 0, 2, 4 and 6 are entries 0 to 3.
  return format <= 6 && format % 2 == 0 ? kMappings[format / 2] : nullptr;
}

}  // namespace

TtError TtFont::select_character_map(tt_font_record& record, uint16_t platform, uint16_t encoding) {
  // After a failure no earlier choice remains, and glyph_for_code() then answers 0.
  character_map_.reset();
  if (platform == kNoCharacterMap) return TtError::none;
  Fragment table;
  if (TtError error = whole_table(record, cmap, table); failed(error)) return error;
  if (table.bytes.empty()) return TtError::none;
  ByteReader entries(table.bytes);
  if (entries.u16() != 0) return TtError::no_character_map;
  for (int count = entries.u16(); count > 0; --count) {
    uint16_t its_platform = entries.u16(), its_encoding = entries.u16();
    uint32_t offset = entries.u32();
    // A list cut short isn't left early: its remaining rounds find nothing sound, and the search
    // ends as not found.
    if (!entries.sound() || its_platform != platform || its_encoding != encoding) continue;
    if (!mapping_of(word_at(table.bytes, offset))) return TtError::unknown_character_map;
    // The offset is kept and not the bytes, which glyph_for_code() fetches again; that is why it
    // checks the format again.
    character_map_ = offset;
    return TtError::none;
  }
  return TtError::no_character_map;
}

TtError TtFont::glyph_for_code(tt_font_record& record, uint16_t code, uint16_t& glyph) const {
  glyph = 0;
  if (!character_map_) return TtError::none;
  Fragment table;
  if (TtError error = whole_table(record, cmap, table); failed(error)) return error;
  ByteReader subtable(table.bytes, *character_map_);
  Mapping mapping = mapping_of(subtable.u16());
  if (!mapping) return TtError::unknown_character_map;
  subtable.skip(4);
  glyph = mapping(subtable.take(subtable.left()), code);
  return glyph < limits.glyphs ? TtError::none : TtError::no_such_glyph;
}

}  // namespace rip
