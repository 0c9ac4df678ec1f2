// The DICT of a CFF font: operands, each group followed by the operator that is its key.
#pragma once

#include <array>

#include "core/fonts/font_bytes.h"
#include "core/geometry/matrix.h"
#include "core/interp/errors.h"

namespace rip {

// In the order of their codes, those behind the escape from 22 on.
// clang-format off
enum class CffKey : uint8_t {
  version, Notice, FullName, FamilyName, Weight, FontBBox, BlueValues, OtherBlues, FamilyBlues,
  FamilyOtherBlues, StdHW, StdVW, escape, UniqueID, XUID, charset, Encoding, CharStrings, Private,
  Subrs, defaultWidthX, nominalWidthX,
  Copyright, isFixedPitch, ItalicAngle, UnderlinePosition, UnderlineThickness, PaintType, FontType,
  FontMatrix, StrokeWidth, BlueScale, BlueShift, BlueFuzz, StemSnapH, StemSnapV, ForceBold,
  ForceBoldThreshold, lenIV, LanguageGroup, ExpansionFactor, initialRandomSeed, SyntheticBase,
  PostScript, BaseFontName, BaseFontBlend, MultipleMaster, BlendDesignMap, BlendAxisTypes, NDV, CDV,
  lenBuildCharArray, ROS, CIDFontVersion, CIDFontRevision, CIDFontType, CIDCount, UIDBase, FDArray,
  FDSelect, FontName, Chameleon,
  kCount
};
// clang-format on

enum class CffKind : uint8_t { sid, boolean, integer, number, array, deltas };

struct cff_dict_entry {
  const char* name;
  CffKind kind;
  const char* standard = nullptr;  // what is written for it when the font has none
  uint8_t operands = 0;            // of an array; 0: any number
};
const cff_dict_entry& cff_key_entry(CffKey key);

struct CffNumber {
  double value;
  bool integer;
};
inline std::array<CffNumber, 6> cff_matrix(const ps_matrix& m) {
  return {{{m.a, false}, {m.b, false}, {m.c, false}, {m.d, false}, {m.tx, false}, {m.ty, false}}};
}

class CffDict {
 public:
  // Of a key that comes again, also in a later DICT, the first value stays.
  PsError parse(ByteSpan data);
  PsError take(CffKey key, std::span<CffNumber> operands);

  bool has(CffKey key) const { return place(key).count > 0; }
  std::span<const CffNumber> values(CffKey key) const {
    return {numbers_.data() + place(key).first, place(key).count};
  }
  // For offsets and sizes. -1, which is neither, when it is no integer.
  int64_t integer(CffKey key, size_t index = 0) const;
  void forget(CffKey key) { places_[static_cast<size_t>(key)] = {}; }

 private:
  struct Place {
    size_t first = 0;
    size_t count = 0;
  };
  const Place& place(CffKey key) const { return places_[static_cast<size_t>(key)]; }

  Place places_[static_cast<size_t>(CffKey::kCount)];
  GrowingArray<CffNumber, 64> numbers_;
};

}  // namespace rip
