// Smoothing images that are far coarser than the device, and averaging those that are far finer.
// The procset ImageFiltering decides for each filter whether it takes part, and to what size.
#pragma once

#include "core/images/image_rows.h"

namespace rip {

// When a filter takes part, the record gets its pipeline and describes what comes out of that.
// False after an error.
[[nodiscard]] bool image_filtering_setup(image_args& args);

// As image_rows_read, for a record with filters.
[[nodiscard]] bool image_filtered_rows_read(const image_args& args, RowSink& image_sink,
                                            RowSink& mask_sink);

}  // namespace rip
