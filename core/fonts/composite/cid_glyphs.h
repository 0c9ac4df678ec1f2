// The glyph of a CID in the two kinds of CIDFont that keep their glyphs as data.
#pragma once

#include "core/fonts/font_bytes.h"
#include "core/interp/object.h"

namespace rip {

// All of these answer false after raising the error. That there is no glyph is none.

struct cid_charstring {
  bool found = false;
  uint32_t font_dict = 0;  // in FDArray
  Fragment program;
};
[[nodiscard]] bool cid0_glyph_source(const ps_object& font, int32_t cid, cid_charstring& glyph);
// One of those that a Private dictionary has in the glyph data, by its SubrMapOffset.
[[nodiscard]] bool cid_subr_fetch(const ps_object& font, const ps_object& private_dict,
                                  int32_t number, Fragment& program);

// The index in the TrueType font; -1 when there is no glyph.
[[nodiscard]] bool cid2_glyph_source(const ps_object& font, int32_t cid, int32_t& glyph);

bool cid_data_purge(size_t kept);
void cid_data_init();

}  // namespace rip
