// What a graphics state says about the conversion of colours. Graphics states share the record; it
// is copied before a change, and the copy gets a serial of its own.
#pragma once

#include "core/colour/intercepts.h"
#include "core/colour/shared_record.h"
#include "core/colour/tones/calibration_warnings.h"
#include "core/halftone/halftone_state.h"
#include "core/interp/object.h"

namespace rip {

class calibration_record;
class rendering_record;

// An empty procedure: the function that does nothing.
inline ps_object ps_no_function() {
  ps_object procedure = ps_simple(ps_tag(PsType::array, kUnlimited, true));
  procedure.flags = ps_object::kGlobal;
  return procedure;
}

// A procedure, function dictionary or stream that the job has set; to begin with an empty
// procedure.
struct tone_setting {
  ps_object function = ps_no_function();
  uint64_t fingerprint = 0;  // of a procedure, when it was set
};

struct color_settings {
  uint32_t references = 1;
  uint32_t serial = 0;  // colour chains are built for one

  tone_setting black_generation;
  tone_setting undercolor_removal;
  enum { kRed, kGreen, kBlue, kGray, kTransfers };
  tone_setting transfer[kTransfers];

  Shared<calibration_record> calibration;

  Shared<rendering_record> rendering;
  ps_object rendering_dictionary = ps_null();
  bool relative_white = false, relative_black = false;  // of setrelativeneutrals
  intercept_spaces intercepts;
  ps_object reproduction_criteria = ps_null();  // a read-only dictionary, by kind of object

  halftone_ref halftone;
  warnings_criteria criteria;  // of the calibration
};

struct gstate_record;

// The record of this graphics state alone, with a new serial. Null after VMerror.
[[nodiscard]] color_settings* color_settings_for_change(gstate_record& gstate);

}  // namespace rip
