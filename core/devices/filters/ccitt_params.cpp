// The parameters that both CCITTFax filters share.
#include "core/devices/filters/ccitt_params.h"

#include "core/interp/dictmatch.h"

namespace rip {

bool read_ccitt_params(const ps_object* dict, CcittParams& params, PsError& error) {
  if (!dict) return true;
  constexpr DictKey kKeys[] = {
      {sys::K, {PsType::integer}},
      {sys::Columns, {PsType::integer}},
      {sys::Rows, {PsType::integer}},
      {sys::EndOfLine, {PsType::boolean}},
      {sys::EncodedByteAlign, {PsType::boolean}},
      {sys::EndOfBlock, {PsType::boolean}},
      {sys::BlackIs1, {PsType::boolean}},
      {sys::Uncompressed, {PsType::boolean}},
  };
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(*dict, kKeys, values)) return false;
  int32_t* integers[] = {&params.k, &params.columns, &params.rows};
  bool* booleans[] = {&params.end_of_line, &params.byte_align, &params.end_of_block,
                      &params.black_is_1};
  for (int i = 0; i < 3; ++i) {
    if (values[i]) *integers[i] = values[i]->integer;
  }
  for (int i = 0; i < 4; ++i) {
    if (values[3 + i]) *booleans[i] = values[3 + i]->integer != 0;
  }
  // More than the widest plate has at any resolution; each costs eight bytes while it is decoded.
  constexpr int32_t kMostColumns = 1 << 24;
  if (params.columns < 1 || params.columns > kMostColumns || params.rows < 0) {
    error = PsError::rangecheck;
    return false;
  }
  return true;
}

}  // namespace rip
