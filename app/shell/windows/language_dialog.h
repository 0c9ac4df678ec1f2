// The choice of the operator's language. Another language ends the program.
#pragma once

namespace rip {

void SelectUiLanguage();  // at start-up, where none is chosen that can be used
void ChangeUiLanguage();

}  // namespace rip
