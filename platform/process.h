// This process, the libraries that it loads and the programs that it starts. Threads are
// std::thread.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/error.h"

namespace rip::platform {

// The full path of the running program.
std::string program_path();
std::string current_folder();
std::string host_name();
// How many processors it may keep busy: those that it may run on, within its control group's share.
size_t usable_cores();
int process_id();
// Another each time that the machine has been started.
std::string machine_run();
size_t most_open_files();
Error set_niceness(int niceness);
// The user's folder for settings ($XDG_CONFIG_HOME, else ~/.config); empty when there is none.
std::string settings_folder();

// Some launchers close standard input and output. Then the first files that the program opens would
// get their places, and with that all that it prints. May be called before anything else.
void fill_standard_files();

// A shared library, opened by its full path with its symbols kept to itself.
void* open_library(const std::string& path, std::string& message);
void* library_symbol(void* library, const char* name);
void close_library(void* library);

// Runs a program with these arguments, the first of which names it, and waits for its end.
// No shell looks at the arguments; a name without "/" is searched for in the PATH.
Error run_program(const std::vector<std::string>& arguments, int& status);
// Starts a program in a folder and leaves it to itself. While many such run it waits for one to
// end.
Error start_program(const std::vector<std::string>& arguments, const std::string& folder);
// A program at the other end of a pipe. Ours is a descriptor that never blocks.
struct PipedProgram {
  int process = -1;
  int descriptor = -1;
};
// Starts one that reads what is written there; what it prints is dropped. It ends with the thread
// that has started it, and so never takes what has broken off for the whole.
Error start_reader(std::vector<std::string> arguments, PipedProgram& program);
// Without waiting. The status counts as that of `run_program`.
bool has_ended(int process, int& status);
// Nobody is going to ask for its end.
void leave_to_itself(int process);
// Runs a program for what it prints. One that takes longer is ended, which is the error `busy`.
Error read_program(const std::vector<std::string>& arguments, int milliseconds, std::string& text);
// Runs a command line through /bin/sh, for those whose job that is. When `goes_on`, which is asked
// now and then, says no, the command is ended with all that it has started.
Error run_shell(
    const std::string& command, int& status,
    const std::function<bool()>& goes_on = [] { return true; });
// Ends the one that runs. From any thread, for a program that does not come back to it.
void end_shell_command();

}  // namespace rip::platform
