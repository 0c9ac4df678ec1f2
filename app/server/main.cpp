// The RIP without windows, as a shop leaves it running.
#include "app/shell/start_up.h"
#include "framework/config/config_files.h"

int main(int count, char** arguments) {
  rip::boot_gui_rip({arguments + 1, arguments + count}, rip::kCfgRipserver);
}
