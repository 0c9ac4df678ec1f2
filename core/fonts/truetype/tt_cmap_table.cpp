// Formats 0, 4 and 6, all seen as segments of codes. Fonts have others beside them, for characters
// that no name and no encoding leads to.
#include "core/fonts/truetype/tt_cmap_table.h"

namespace rip {
namespace {

struct Segment {
  size_t first;
  size_t end;
  ByteSpan glyphs;  // one for each code; without them the code is the glyph
  size_t width;     // of each
  uint16_t delta;

  uint16_t glyph(size_t code) const {
    if (glyphs.empty()) return static_cast<uint16_t>(code + delta);
    uint32_t listed = big_endian_number(&glyphs[(code - first) * width], width);
    return listed == 0 ? 0 : static_cast<uint16_t>(listed + delta);
  }
};

template <typename Each>
bool each_of_format_4(ByteReader& data, size_t length, Each&& each) {
  const size_t column = data.u16();  // bytes of each of the four arrays
  data.skip(6);                      // what a binary search would need, which many a font has wrong
  const ByteSpan body = data.take(length - 14);
  if (column == 0 || column % 2 != 0 || body.size() < 4 * column + 2) return false;
  for (size_t at = 0; at < column; at += 2) {
    auto field = [&](size_t array) { return ByteReader(body, at + array * column + 2).u16(); };
    const size_t last = ByteReader(body, at).u16(), first = field(1), offset = field(3);
    if (first <= last && first != 0xFFFF) {
      ByteReader glyphs(body, at + 3 * column + 2 + offset);
      ByteSpan listed = offset == 0 ? ByteSpan() : glyphs.take(2 * (last + 1 - first));
      if (!glyphs.sound() || !each(Segment{first, last + 1, listed, 2, field(2)})) return false;
    }
    if (last == 0xFFFF) return true;
  }
  return false;
}

bool is_known(ByteSpan subtable) {
  const uint16_t format = ByteReader(subtable).u16();
  return format == 0 || format == 4 || format == 6;
}

// False when the subtable is malformed, or when `each` says so.
template <typename Each>
bool each_segment(ByteSpan subtable, Each&& each) {
  ByteReader data(subtable);
  const size_t format = data.u16(), length = data.u16();
  data.skip(2);
  if (format == 4) return each_of_format_4(data, length, each);
  const size_t first = format == 0 ? 0 : data.u16(), count = format == 0 ? 256 : data.u16();
  const size_t width = format == 0 ? 1 : 2;
  ByteSpan glyphs = data.take(count * width);
  return data.sound() && each(Segment{first, first + count, glyphs, width, 0});
}

}  // namespace

PsError TtCmapTable::read(ByteSpan table) {
  constexpr size_t kMostSubtables = 256;
  ByteReader records(table);
  const size_t version = records.u16(), count = records.u16();
  if (version != 0 || count == 0 || count > kMostSubtables) return PsError::invalidfont;
  for (size_t i = 0; i < count; ++i) {
    TtSubtable subtable = {records.u16(), records.u16(), {}};
    ByteReader data(table, records.u32());
    subtable.data = data.take(data.left());
    if (!records.sound()) return PsError::invalidfont;
    if (!is_known(subtable.data)) continue;
    if (!each_segment(subtable.data, [](const Segment&) { return true; })) {
      return PsError::invalidfont;
    }
    if (!subtables_.push(subtable)) return PsError::VMerror;
  }
  return subtables_.empty() ? PsError::invalidfont : PsError::none;
}

const TtSubtable* TtCmapTable::find(int platform, int encoding) const {
  constexpr std::pair<int, int> kPreferences[] = {
      {3, 1}, {1, 0}, {3, kAny}, {1, kAny}, {kAny, kAny}};
  auto fits = [](int wanted, int own) { return wanted == kAny || wanted == own; };
  for (auto [good_platform, good_encoding] : kPreferences) {
    for (const TtSubtable& each : subtables_) {
      if (fits(platform, each.platform) && fits(encoding, each.encoding) &&
          fits(good_platform, each.platform) && fits(good_encoding, each.encoding)) {
        return &each;
      }
    }
  }
  return nullptr;
}

// Where segments overlap, the earlier one counts.
bool TtCmapTable::expand(const TtSubtable& subtable, GrowingArray<int32_t, 1>& glyphs) {
  constexpr size_t kCodes = 65536;
  glyphs.clear();
  return each_segment(subtable.data, [&](const Segment& segment) {
    for (size_t code = glyphs.size(); code < std::min(segment.end, kCodes); ++code) {
      if (!glyphs.push(code < segment.first ? kUncovered : segment.glyph(code))) return false;
    }
    return true;
  });
}

}  // namespace rip
