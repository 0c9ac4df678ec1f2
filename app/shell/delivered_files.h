// The files of the data folder that come with the program.
#pragma once

namespace rip {

// An upgrade renews only the data folder beside the program. Tells of another one in use that has
// plug-ins or procedure sets of another version.
void ReportOldDataFolder();

}  // namespace rip
