// What a TrueType font file says about itself, and what its glyphs are called.
#pragma once

#include <string>

#include "core/fonts/truetype/tt_cmap_table.h"
#include "core/fonts/truetype/tt_font.h"

namespace rip {

struct TtTableEntry {
  uint32_t tag;
  uint32_t checksum;
  uint32_t offset;
  uint32_t length;
};

// Tables are looked at where they lie, so the font's bytes stay for as long as this does.
class tt_font_info {
 public:
  enum Name {
    copyright,
    family,
    subfamily,
    identifier,
    full,
    version,
    postscript,
    trademark,
    kNames
  };

  // Answers invalidfont for whatever is missing or malformed.
  PsError read(tt_font_record& record);
  const TtTableEntry* tt_find_table(std::string_view tag) const;

  // The next name of a glyph, which has one for each code that leads to it; empty when there is no
  // further one. `state` is 0 for the first.
  PsError tt_glyph_name(uint32_t& state, uint16_t glyph, std::string& name) const;
  // The one that the font itself gives a glyph, or else its number.
  PsError name_without_code(uint16_t glyph, std::string& name) const;
  bool has_own_name(uint16_t glyph) const { return glyph < name_number_.size(); }
  uint16_t tt_glyph_for_code(uint16_t code) const;

  uint32_t sfnt_version = 0;
  int32_t revision = 0;
  int32_t units_per_em = 0;
  int32_t x_min = 0, y_min = 0, x_max = 0, y_max = 0;
  uint16_t glyph_count = 0;
  int32_t ascender = 0, descender = 0;
  int32_t italic_angle = 0;  // 16.16
  int32_t underline_position = 0, underline_thickness = 0;
  bool fixed_pitch = false;
  uint32_t least_memory = 0, most_memory = 0;
  std::optional<std::string> names[kNames];  // one byte to a character
  TtCmapTable character_maps;

 private:
  static constexpr uint16_t kUnnamed = 65534;
  static constexpr uint32_t kNoMoreCodes = 0x10000;

  PsError read_directory(tt_font_record& record);
  bool read_table(tt_font_record& record, std::string_view tag, size_t count, Fragment& into) const;
  bool read_headers(tt_font_record& record);
  bool read_names(tt_font_record& record);
  PsError read_character_maps(tt_font_record& record);
  PsError read_post(tt_font_record& record);
  PsError read_name_numbers(ByteReader& data);
  std::string_view name_of_code(uint32_t code) const;

  GrowingArray<TtTableEntry, 32> directory_;
  Fragment cmap_;
  Fragment post_;

  const TtSubtable* best_map_ = nullptr;
  GrowingArray<int32_t, 1> glyph_of_code_;
  GrowingArray<uint32_t, 1> first_code_;  // by glyph
  GrowingArray<uint32_t, 1> next_code_;   // of the same glyph, by code

  uint32_t post_version_ = 0x30000;
  GrowingArray<uint16_t, 1> name_number_;  // by glyph: the standard names, then the font's own
  GrowingArray<std::string_view, 1> own_names_;
};

}  // namespace rip
