// The tool with somebody in front of it.
#pragma once

#include <string>

namespace rip {

// Until he leaves. The dialog kit has been started; `folder` is the tool's own.
void run_calmeter_windows(const std::string& folder);

}  // namespace rip
