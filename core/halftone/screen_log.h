// What the operator is told about screens, through "HalftoneInfo" of the progress device. Nothing
// happens without one; false after an error of that device.
#pragma once

#include "core/halftone/halftone_table.h"

namespace rip {

// What the operator knows a screen's dot shape by. `pdf_name` is what the halftone called it.
std::string screen_display_name(std::string_view pdf_name, std::string_view spot_name);

[[nodiscard]] bool log_screen_search(double frequency);
[[nodiscard]] bool log_screen_about_to_generate(const std::string& shape,
                                                const screen_description& screen);
[[nodiscard]] bool log_screen_finished(const std::string& shape, const screen_description& screen);

// The lines for a screen on a page; none for ordinary ones.
std::string screen_usage_text(const screen_entry& entry);
[[nodiscard]] bool report_screen_usage(const std::string& lines);
// After the last separation of a page.
void halftone_report_close();

}  // namespace rip
