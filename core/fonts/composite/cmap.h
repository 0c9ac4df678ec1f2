// Looking codes up in a CMap: how many bytes of a text make a code, and what the code selects.
//
// The CMap's `CodeMap` has arrays of blocks, which CIDInit makes: `codespacerangeblock` of
// [[low high] ...]; `mappingblock` of font, kind (0 CIDs, 1 characters), [[low high target] ...];
// `notdefrangeblock` of font, [[low high CID] ...]; and `usematrixblock` of matrices by font. The
// first range that has a code counts.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/geometry/matrix.h"
#include "core/interp/object.h"

namespace rip {

struct cmap_code {
  static constexpr size_t kLongest = 4;

  uint8_t bytes[kLongest] = {};
  size_t length = 0;

  uint32_t value() const { return big_endian_number(bytes, length); }
};

struct cmap_result {
  enum class Kind : uint8_t { nothing, cid, name, bytes };

  Kind kind = Kind::nothing;
  int32_t font = 0;
  int32_t cid = 0;
  name_record* name = nullptr;
  cmap_code bytes;
};

// All of these answer false after raising the error.
class CMap {
 public:
  [[nodiscard]] bool open(const ps_object& cmap);

  // Takes a code off the front of the text, which is not empty; also one that the CMap doesn't
  // know.
  [[nodiscard]] bool lookup(ByteSpan& text, cmap_code& code, cmap_result& result) const;
  // The CID that stands in for a code without a glyph: CID 0 of font 0 unless the CMap says.
  [[nodiscard]] bool lookup_notdef(const cmap_code& code, cmap_result& result) const;

 private:
  bool match_codespace(ByteSpan& text, cmap_code& code, bool& matched) const;
  bool lookup_mapping(const cmap_code& code, cmap_result& result) const;
  bool lookup_notdef_ranges(const cmap_code& code, cmap_result& result) const;

  ps_object codespaces_;
  ps_object mappings_;
  ps_object notdefs_;  // or null
};

// The matrix that the CMap has for a descendant, if any.
[[nodiscard]] bool cmap_get_use_matrix(const ps_object& cmap, size_t font, ps_matrix& matrix,
                                       bool& found);
// Leaves `wmode` alone when the CMap has none. False, with no error, for one that is no integer.
[[nodiscard]] bool cmap_get_wmode(const ps_object& cmap, int32_t& wmode);

}  // namespace rip
