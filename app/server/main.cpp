// The RIP without windows, as a shop leaves it running.
#include "app/shell/start_up.h"
#include "framework/config/config_files.h"
#include "platform/process.h"

namespace {

// Before the libraries, which open files of their own when they are loaded.
[[gnu::used,
  gnu::section(".preinit_array")]] void (*first_of_all)() = rip::platform::fill_standard_files;

}  // namespace

int main(int count, char** arguments) {
  rip::boot_gui_rip({arguments + 1, arguments + count}, rip::kCfgRipserver);
}
