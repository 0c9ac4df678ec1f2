// The folders that finished pages are written to. While a share is not mounted, what is written to
// its place vanishes beneath it; so does what goes to a new folder in place of one that somebody
// has moved away. Then a page has failed, and is tried again.
#pragma once

#include <string>

namespace rip::platform {

// Why nothing may be written there, or made; empty when all is well. Both paths end in a separator.
// The first looks at the volume alone, for a folder that may be made anew, but has files that
// another disk would hide.
std::string lost_volume(const std::string& data_folder, const std::string& folder);
std::string lost_output_folder(const std::string& data_folder, const std::string& folder);

// It is there now. A record tells later runs of those that don't belong to the data folder: what is
// missing there was left out of a copy or a backup, and is made anew.
void note_output_folder(const std::string& data_folder, const std::string& folder);

}  // namespace rip::platform
