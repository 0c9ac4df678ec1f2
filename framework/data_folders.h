// Where the program's data is. It goes with the program, so the search starts from the program's
// own file and takes in the trees that stand beside the one it was built in.
#pragma once

#include <string>

namespace rip {

// Each ends in '/', or is empty when there is no such folder. What was found is kept for the run.
// The environment's RIP_DV names the first, where it is set.
const std::string& FwFindDvFolder();
const std::string& FwFindMessagesFolder();

// The search itself, from a program's folder and the one it was started in.
std::string find_data_folder(const std::string& app, const std::string& startup,
                             const std::string& name);

}  // namespace rip
