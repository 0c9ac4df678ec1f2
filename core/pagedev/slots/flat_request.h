// What a job asks for when it wants a flat: one page put together from a background and the
// finished pages that lie on it, its slots. Sizes are in points.
#pragma once

#include <string>
#include <vector>

#include "core/devices/device.h"
#include "core/pagedev/slots/flat_placement.h"
#include "core/pagedev/slots/row_kernels.h"

namespace rip {

enum class SlotOrientation { normal = 1, rotate90, rotate180, rotate270 };  // against the clock

// A page buffer, and the part of it that is shown.
struct RasterRequest {
  std::string device;
  std::string filename;
  float width = 0;  // 0: all of it
  float height = 0;
  AxisPosition horizontal = AxisPosition::start;
  AxisPosition vertical = AxisPosition::start;
  MarginPolicy margins = MarginPolicy::use_all;
  bool delete_pgb = false;  // once the flat is safe
};

// Its size and positions are those of the page before it is turned.
struct slot_record : RasterRequest {
  float x = 0;  // from the sheet's top left corner, y downwards
  float y = 0;
  SlotOrientation orientation = SlotOrientation::normal;
  RowOperation operation = RowOperation::overwrite;
  bool knockout = false;  // the background's other colorants become paper under it
  std::string color;      // the background's colorant that it goes into, or "Composite"
};

struct FlatRequest {
  RasterRequest background;  // without a file name it is blank
  std::vector<slot_record> slots;
};

// Reads the value of /Flat. All that is wrong with it is said on the monitor.
ParamResult slot_read_dictionaries(const device_param& flat, FlatRequest& request);

}  // namespace rip
