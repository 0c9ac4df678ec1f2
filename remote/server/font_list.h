// The names of the installed fonts. Only PostScript knows them: a service procedure writes them to
// the bridge device, while the request waits.
#pragma once

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

namespace rip {

// Throws TRANSIENT when they have not come in that time, or the RIP ends.
std::vector<std::string> await_font_list(std::chrono::milliseconds limit);
// A name in each line. It answers all who wait.
void rip_font_list_receive(std::string_view listing);
// True when somebody was waiting.
bool font_list_close();

}  // namespace rip
