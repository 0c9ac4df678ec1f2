// The table directory, the tables that a font is set up from, and the data of a glyph.
#include "core/fonts/truetype/tt_font.h"

#include <algorithm>

namespace rip {

// Finds the tables of a TrueType font through its directory, takes what scaling needs from `head`,
// `hhea` and `maxp`, and then fetches the outline data and side metrics of single glyphs. `open`
// has to come first: it fills `tables_`, through which the later reads go, and then the limits and
// the metric count that `glyph_data` relies on. The bytes come from the record that the caller
// passes in, and a table of length 0 counts as missing.
TtError TtFont::table_part(tt_font_record& record, Table table, uint64_t offset, size_t count,
                           Fragment& fragment) const {
  const Place& place = tables_[table];
  if (place.length == 0) return TtError::missing_table;
  return record.get_fragment(place.offset + offset, count, fragment) ? TtError::none
                                                                     : TtError::missing_bytes;
}

TtError TtFont::whole_table(tt_font_record& record, Table table, Fragment& fragment) const {
  fragment.bytes = {};
  uint32_t length = tables_[table].length;
  return length == 0 ? TtError::none : table_part(record, table, 0, length, fragment);
}

TtError TtFont::read_directory(tt_font_record& record) {
  constexpr size_t kMostTables = 256;
  // In the order of `Table`, because a tag's place here is its index in `tables_`.
  constexpr uint32_t kTags[kTables] = {
      tt_tag("head"), tt_tag("hhea"), tt_tag("loca"), tt_tag("maxp"), tt_tag("cvt "),
      tt_tag("prep"), tt_tag("glyf"), tt_tag("hmtx"), tt_tag("fpgm"), tt_tag("gdir")};
  Fragment fragment;
  if (!record.get_fragment(0, 12, fragment)) return TtError::missing_bytes;
  size_t count = ByteReader(fragment.bytes, 4).u16();
  if (count > kMostTables) return TtError::no_memory;
  if (!record.get_fragment(12, 16 * count, fragment)) return TtError::missing_bytes;
  for (ByteReader entries(fragment.bytes); entries.left() > 0;) {
    const uint32_t* tag = std::ranges::find(kTags, entries.u32());
    entries.skip(4);  // the checksum
    // Braces read from left to right: first the offset, then the length. A repeated tag replaces
    // the earlier place.
    Place place = {true, entries.u32(), entries.u32()};
    if (tag != std::end(kTags)) tables_[tag - kTags] = place;
  }
  return TtError::none;
}

TtError TtFont::read_headers(tt_font_record& record) {
  constexpr uint16_t kWholePpem = 1 << 3;
  Fragment fragment;
  // 52 bytes end just behind the offset format, the last field read here.
  if (TtError error = table_part(record, head, 0, 52, fragment); failed(error)) return error;
  ByteReader header(fragment.bytes, 12);
  if (header.u32() != kTtHeadMagic) return TtError::bad_head;
  whole_ppem = header.u16() & kWholePpem;
  units_per_em = header.u16();
  if (units_per_em == 0) return TtError::bad_head;
  header.skip(16);  // two dates
  for (int32_t* side : {&x_min, &y_min, &x_max, &y_max}) *side = header.s16();
  header.skip(6);
  long_offsets_ = header.u16() != 0;

  if (TtError error = table_part(record, hhea, 34, 2, fragment); failed(error)) return error;
  metric_pairs_ = ByteReader(fragment.bytes).u16();

  if (TtError error = table_part(record, maxp, 0, 32, fragment); failed(error)) return error;
  ByteReader most(fragment.bytes, 4);
  // The reads run in the order of the fields of TtLimits, so the two have to change together.
  limits = {most.u16(), most.u16(), most.u16(), most.u16(), most.u16(), most.u16(),
            most.u16(), most.u16(), most.u16(), most.u16(), most.u16()};
  return TtError::none;
}

TtError TtFont::open(tt_font_record& record) {
  if (TtError error = read_directory(record); failed(error)) return error;
  return read_headers(record);
}

// The last glyphs share an advance, and have their bearings behind the pairs.
TtError TtFont::side_metrics(tt_font_record& record, uint16_t glyph, TtSideMetrics& metrics) const {
  if (metric_pairs_ == 0) return TtError::missing_table;
  Fragment fragment;
  // Glyphs behind the pairs take the advance of the last pair. The check for 0 above keeps the
  // subtraction from wrapping.
  uint64_t pair = std::min<uint16_t>(glyph, metric_pairs_ - 1);
  if (TtError error = table_part(record, hmtx, 4 * pair, 4, fragment); failed(error)) return error;
  ByteReader both(fragment.bytes);
  metrics = {both.u16(), both.s16()};
  if (glyph < metric_pairs_) return TtError::none;
  // This is 4 * pairs + 2 * (glyph - pairs), shortened. With 3 pairs, glyph 5 has its bearing at
  // 12 + 4 = 16 = 2 * (3 + 5).
  TtError error = table_part(record, hmtx, 2 * (uint64_t{metric_pairs_} + glyph), 2, fragment);
  if (!failed(error)) metrics.bearing = ByteReader(fragment.bytes).s16();
  return error;
}

TtError TtFont::glyph_data(tt_font_record& record, uint16_t glyph, Fragment& description,
                           TtSideMetrics& metrics) const {
  if (glyph >= limits.glyphs) return TtError::no_such_glyph;
  if (has_glyph_directory()) {
    std::optional<TtSideMetrics> own;
    if (!record.directory_glyph(glyph, description.bytes, own)) return TtError::not_in_directory;
    // Metrics that come with the glyph count only when the font has no `hmtx`.
    if (!own || tables_[hmtx].length != 0) return side_metrics(record, glyph, metrics);
    metrics = *own;
    return TtError::none;
  }
  if (TtError error = side_metrics(record, glyph, metrics); failed(error)) return error;
  // Short offsets are stored halved: 50 and 80 mean bytes 100 to 160.
  size_t width = long_offsets_ ? 4 : 2, unit = long_offsets_ ? 1 : 2;
  // A glyph ends where the next one starts, so two neighbouring offsets are read. `description`
  // only lends its space here and is emptied before the outline is fetched.
  if (TtError error = table_part(record, loca, glyph * width, 2 * width, description);
      failed(error)) {
    return error;
  }
  ByteReader offsets(description.bytes);
  uint64_t start = offsets.number(width) * unit, end = offsets.number(width) * unit;
  description.bytes = {};
  // Some embedded fonts have their glyphs in any order: then a glyph's own data tell where it ends.
  if (end < start) end = std::max<uint64_t>(start, tables_[glyf].length);
  return end == start ? TtError::none : table_part(record, glyf, start, end - start, description);
}

}  // namespace rip
