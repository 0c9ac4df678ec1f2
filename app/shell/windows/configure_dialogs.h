// Configure RIP, with its options.
#pragma once

namespace rip {

void ConfigureRipCommand();

}  // namespace rip
