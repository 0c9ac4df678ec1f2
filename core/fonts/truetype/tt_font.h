// A TrueType font file as the scaler reads it: its tables, and what they say of the whole font.
#pragma once

#include <optional>

#include "core/fonts/font_bytes.h"

namespace rip {

enum class [[nodiscard]] TtError : int{
    none = 0,
    no_memory = 0x1000,  // or more tables than a font has
    no_such_glyph = 0x100A,
    not_in_directory = 0x100B,
    bad_instruction = 0x1101,
    too_many_points = 0x1401,
    too_many_contours = 0x1403,
    bad_head = 0x1405,
    bad_contour_count = 0x1407,
    missing_bytes = 0x1408,
    missing_table = 0x1409,
};
inline bool failed(TtError error) {
  return error != TtError::none;
}

constexpr uint32_t tt_tag(std::string_view letters) {
  uint32_t tag = 0;
  for (char letter : letters) tag = tag << 8 | static_cast<uint8_t>(letter);
  return tag;
}
constexpr uint32_t kTtHeadMagic = 0x5F0F3CF5;

struct TtSideMetrics {
  int32_t advance = 0;
  int32_t bearing = 0;
};

// Where the bytes of a font come from. The scaler never sees PostScript objects.
class tt_font_record {
 public:
  virtual bool get_fragment(uint64_t offset, size_t count, Fragment& fragment) = 0;
  // For fonts whose glyphs come one by one. Some have their metrics with them.
  virtual bool directory_glyph(uint16_t /*glyph*/, ByteSpan& /*description*/,
                               std::optional<TtSideMetrics>& /*metrics*/) {
    return false;
  }

 protected:
  ~tt_font_record() = default;
};

class TtFileInMemory final : public tt_font_record {
 public:
  explicit TtFileInMemory(ByteSpan file) : file_(file) {}
  bool get_fragment(uint64_t offset, size_t count, Fragment& fragment) override {
    ByteReader data(file_, offset);
    fragment.bytes = data.take(count);
    return data.sound();
  }

 private:
  ByteSpan file_;
};

// What `maxp` promises.
struct TtLimits {
  uint16_t glyphs, points, contours, composite_points, composite_contours, zones, twilight_points,
      storage, functions, instruction_definitions, stack;
};

class TtFont {
 public:
  enum Table { head, hhea, loca, maxp, cvt, prep, glyf, hmtx, fpgm, gdir, kTables };

  TtError open(tt_font_record& record);

  TtError table_part(tt_font_record& record, Table table, uint64_t offset, size_t count,
                     Fragment& fragment) const;
  // Empty when the font has none.
  TtError whole_table(tt_font_record& record, Table table, Fragment& fragment) const;

  // The description is empty for a glyph without an outline.
  TtError glyph_data(tt_font_record& record, uint16_t glyph, Fragment& description,
                     TtSideMetrics& metrics) const;
  bool has_glyph_directory() const { return tables_[gdir].present || tables_[loca].length == 0; }

  int32_t units_per_em = 0;
  bool whole_ppem = false;                             // hinted for whole sizes only
  int32_t x_min = 0, y_min = 0, x_max = 0, y_max = 0;  // around all glyphs
  TtLimits limits = {};

 private:
  struct Place {
    bool present = false;
    uint32_t offset = 0;
    uint32_t length = 0;
  };

  TtError read_directory(tt_font_record& record);
  TtError read_headers(tt_font_record& record);
  TtError side_metrics(tt_font_record& record, uint16_t glyph, TtSideMetrics& metrics) const;

  Place tables_[kTables];
  bool long_offsets_ = false;
  uint16_t metric_pairs_ = 0;
};

}  // namespace rip
