// What the page device says about run lines and screening accelerators.
#pragma once

#include <string>

#include "core/interp/object.h"
#include "core/render/run_lines.h"

namespace rip {

struct colorant_set;

// When an accelerator screens the page.
enum class Screening { none, early, late };

struct RunSettings {
  bool run_length = false;  // also under an accelerator, unless that wants rasters
  bool line_output = true;  // RunLineOutput
  Screening screening = Screening::none;
  std::string accelerator;
  int32_t screen_bit_depth = 1;  // of what it gives back
  RunFormat format;

  bool is_plain_raster() const { return !run_length && screening == Screening::none; }
};
extern RunSettings page_runs;

// Reads them, and tells the accelerator. False after an error.
[[nodiscard]] bool read_run_settings(const ps_object& page_device);
// After that: configurationerror when such a page can't be made of these colorants.
[[nodiscard]] bool fit_runs_to(const colorant_set& colorants);

}  // namespace rip
