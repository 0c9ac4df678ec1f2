// The writers that an import hands its loaded and checked tables to.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "calibration/icc/icc_import.h"
#include "calibration/icc/icc_responses.h"
#include "calibration/icc/icc_tables.h"

namespace rip {

// A table, or else tone curves.
struct IccSource {
  std::optional<IccLut> lut;
  // For a space whose profile has another table for colours that are to be kept as they are.
  std::optional<IccLut> colorimetric_lut = {};
  IccToneCurves tones;
};

// "Gray", "RGB" or "CMYK".
std::string icc_space_word(int channels);

IccResult icc_color_space_text(const IccProfile& profile, const IccSource& source,
                               IccCapability kind, std::string_view name, std::string& text);
IccResult icc_rendering_text(const IccProfile& profile, const IccSource& source, size_t intent,
                             std::string& text);
IccResult icc_make_calprofile(const icc_import_state& state, const IccSource& source,
                              const std::vector<IccResponse>& responses, IccCapability kind,
                              const IccCalprofileOptions& options);
// Patches all over the table's grid, with their white and black.
void icc_sample_patches(const IccProfile& profile, const IccLut& lut, bool reduce,
                        calprofile& made);

}  // namespace rip
