// A data folder for one run, with all that the build's has.
#pragma once

#include <filesystem>

namespace rip {

// In the folder for temporary files, and the caller's to remove. Throws filesystem_error.
std::filesystem::path make_fresh_data_folder();

}  // namespace rip
