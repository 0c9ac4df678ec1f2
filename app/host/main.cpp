// The RIP with an operator in front of it.
#include "app/shell/start_up.h"
#include "app/shell/windows/desk.h"
#include "framework/config/config_files.h"

int main(int count, char** arguments) {
  rip::ConnectWindows();
  rip::boot_gui_rip({arguments + 1, arguments + count}, rip::kCfgRiphost);
}
