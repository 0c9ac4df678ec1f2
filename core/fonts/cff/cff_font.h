// A file in the Compact Font Format, and the one of its fonts that is asked for. Everything points
// into the file's bytes.
#pragma once

#include <optional>

#include "core/fonts/cff/cff_dict.h"

namespace rip {

// An array of runs of bytes.
class cff_index {
 public:
  // Checks all of it, and leaves `data` behind it.
  [[nodiscard]] bool read(ByteReader& data);

  size_t count() const { return count_; }
  ByteSpan operator[](size_t i) const { return {base_ + offset(i), base_ + offset(i + 1)}; }

 private:
  size_t offset(size_t i) const { return big_endian_number(offsets_ + i * width_, width_); }

  size_t count_ = 0;
  size_t width_ = 0;
  const uint8_t* offsets_ = nullptr;
  const uint8_t* base_ = nullptr;  // offsets count from 1
};

class cff_font {
 public:
  // Up to the names of the fonts.
  PsError open(ByteSpan file);
  // The rest, for the font of that number.
  PsError select(size_t font);

  // Adds the Private DICT that `dict` names to it, and reads its subroutines.
  PsError read_private(CffDict& dict, cff_index& subroutines) const;
  std::optional<std::string_view> cff_sid_string(int64_t sid) const;
  bool is_cid_keyed() const { return top.has(CffKey::ROS); }

  cff_index names;
  cff_index global_subroutines;
  CffDict top;  // of a name-keyed font with the Private DICT
  cff_index charstrings;
  cff_index local_subroutines;            // name-keyed fonts
  cff_index font_dicts;                   // CID-keyed fonts
  GrowingArray<uint16_t, 1> charset;      // SID or CID by glyph; a predefined one may be too short
  GrowingArray<uint8_t, 1> font_dict_of;  // by glyph

  struct Encoded {
    enum : uint8_t { nothing, glyph, sid } kind = nothing;
    uint16_t number = 0;
  };
  bool has_own_encoding = false;
  Encoded encoding[256];

 private:
  std::optional<ByteReader> at(int64_t offset) const;
  PsError read_index_at(int64_t offset, cff_index& index) const;
  PsError read_top_dict(const cff_index& dicts, size_t font);
  PsError read_encoding();
  PsError read_charset();
  PsError take_standard_charset(int number);
  PsError read_font_dict_choice();

  ByteSpan file_;
  ByteReader rest_{{}};
  cff_index strings_;
};

}  // namespace rip
