// pluginstaller LIST: ends with 0 when everything was copied, else with 1.
#include <cstdio>

#include "framework/control.h"
#include "framework/dv_files.h"
#include "framework/file_system.h"
#include "framework/gui/gui.h"
#include "framework/locale.h"
#include "platform/ending.h"
#include "platform/files.h"
#include "platform/process.h"
#include "tools/pluginstaller/installation.h"

namespace rip {
namespace {

// Sets up the framework, refuses to run beside another instance, installs the package named on the
// command line and turns the outcome into the exit code. The two functions for messages are handed
// to the framework as its handlers, so its fatal errors and warnings go to standard error as well.
void say(const std::string& text) {
  std::fprintf(stderr, "pluginstaller: %s\n", text.c_str());
}

[[noreturn]] void end_with(const std::string& text) {
  say(text);
  platform::end_process(1);
}

bool has_display() {
  // Tried once; the outcome, also a failure, is kept for later calls.
  static const bool started = FxGuiInit();
  return started;
}

// Where there is no place for the lock, nobody else can hold it either.
bool is_second_instance(platform::File& lock) {
  using namespace platform;
  // Only `busy` counts as another instance. With any other error the program goes on without the
  // lock.
  const std::string folder = settings_folder(), path = folder + "/pluginstaller.lock";
  return !folder.empty() && CreateFoldersForPath(path) &&
         open_file(path, kWrite | kCreate, lock) == Error::none && lock_file(lock) == Error::busy;
}

}  // namespace
}  // namespace rip

int main(int count, char** arguments) {
  using namespace rip;
  FpControlInit({.caption = "Plugin Installer", .fatal = end_with, .warning = say});
  FcFileInit();
  FpLocaleInit();
  if (count < 2) end_with("usage: pluginstaller LIST");
  // Lives in main so that it lasts for the whole installation.
  platform::File lock;
  if (is_second_instance(lock)) end_with("another one is running");
  const bool whole = install_package(arguments[1], has_display);
  // The kit was started only if something had to be shown.
  if (FxGuiIsInitialised()) FxGuiShutdown();
  return whole ? 0 : 1;
}
