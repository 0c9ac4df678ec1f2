// The numbers that the files of a job have behind their names, one for each copy of its pages. They
// are kept on disk, since some pages may have to wait for the next start.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/error.h"

namespace rip::plugin::tiffout {

// `path` is what the files have in common.
std::vector<uint32_t> numbers_of_job(const std::string& data_folder, int32_t job,
                                     const std::string& path);
// Those of all its pages, also of ones that still wait. Where names don't tell the page, its number
// stands between the folder and the title.
std::vector<uint32_t> numbers_of_pages(const std::string& data_folder, int32_t job,
                                       const std::string& folder, const std::string& title);
// After a failure the number must not be used: the job's next file would get another.
platform::Error note_number_of_job(const std::string& data_folder, int32_t job,
                                   const std::string& path, uint32_t number);

}  // namespace rip::plugin::tiffout
