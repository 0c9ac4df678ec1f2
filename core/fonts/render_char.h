// One character of the current font: painted, measured or added to the path that charpath collects.
#pragma once

#include "core/geometry/matrix.h"
#include "core/interp/object.h"

namespace rip {

struct char_spec {
  int32_t code = -1;                  // or the CID; -1 when the glyph is chosen by name
  name_record* glyph_name = nullptr;  // null: by the code, through the font's Encoding
  int32_t show_code = -1;   // what widthshow compares: in a composite font with all its bytes
  int32_t type3_cid = -1;   // what a CMap gave to a Type 3 font
  uint8_t code_length = 0;  // the bytes of show_code, when a CMap has mapped them
};

enum class CharMode : uint8_t {
  paint = 0,
  metrics = 1,  // only the advance is wanted
  path = 2,
};

// At the given point in device space. False after raising an error. For a CID without a glyph,
// CID 0 is drawn, unless the caller wants to be told.
[[nodiscard]] bool render_char(const char_spec& spec, CharMode mode, ps_point position,
                               bool* missing = nullptr);

// How far the character last drawn moves the current point, in device space.
extern ps_point char_device_advance;

// Characters of one string are painted with the device prepared once. Whatever else may have
// painted or changed the graphics state meanwhile makes that stale.
struct text_preparation {
  bool ready = false;
  int32_t characters = 1;  // still to come, this one included
};
extern text_preparation text_device;
[[nodiscard]] bool prepare_text_device();

// Runs a procedure of the font that is not to paint the character; see call_protected.
[[nodiscard]] bool call_beside_text(const ps_object& procedure, int operands, int results);

}  // namespace rip
