// The Executive: a window in which the operator types PostScript, and the device %exec% through
// which a job reads that and answers.
#pragma once

#include <string>

namespace rip {

void RegisterExecutiveDevice();

void StartExecutive();
void EndExecutive();  // its job has ended
std::string GetExecutivePreloadSetup();
void UpdateExecutiveMenus();

}  // namespace rip
