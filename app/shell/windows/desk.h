// Joins the operator's windows to the shell.
#pragma once

namespace rip {

// Fills `operator_side`, before the shell starts. Without a display that start ends the program.
void ConnectWindows();

}  // namespace rip
