// What colour spaces and rendering dictionaries share: the comments at their top, and how their
// text is put together.
#pragma once

#include <string>
#include <string_view>

#include "calibration/icc/icc_import.h"
#include "calibration/icc/icc_tables.h"
#include "framework/format.h"

namespace rip {

struct IccText {
  template <typename... Arguments>
  void put(std::string_view format, const Arguments&... arguments) {
    text += FwFormat(FormatMode::plain, format, arguments...);
  }
  void put_xyz(std::string_view format, const XyzColor& color) {
    put(format, color[0], color[1], color[2]);
  }
  // Nine numbers, row by row, behind a key that is indented so far.
  void put_matrix_abc(size_t indent, const IccMatrix& matrix);

  void icc_write_header_comments(const IccProfile& profile, IccCapability kind,
                                 std::string_view title = {});
  void icc_write_profile_comments(const IccProfile& profile);

  std::string text;
};

// The numbers of an XUID: who made it, of which kind, when, and from a profile of which date.
std::string icc_identity(const IccProfile& profile, int32_t kind);

}  // namespace rip
