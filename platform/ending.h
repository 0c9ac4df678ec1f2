// How a program that runs for long learns that it is to end, and leaves word when it crashes.
#pragma once

#include <string>

namespace rip::platform {

// From here on SIGTERM, SIGINT and SIGHUP only ask. A program that has not ended so many
// milliseconds later ends with status 0 wherever it is. If it could have ended only seconds ago it
// isn't stuck, but slow, as its machine may be: then `excuse` is called, on a thread of its own. A
// reader of its output that goes away no longer ends it.
void take_stop_signals(
    unsigned grace_milliseconds, void (*excuse)() = [] {});
// The program could end here.
void note_chance_to_end();
bool stop_requested();
void request_stop();  // as the first of these signals does
// The last of that alone, for when a library has seen to it in its own way.
void survive_broken_pipes();

// What a crash writes into a new file of that path before it takes its course; nothing while the
// text is empty. Main thread only.
void set_crash_note(const std::string& path, const std::string& text);
// Writes it now, for an end that is as good as a crash.
void write_crash_note();

// Around a call that may never return. The crash note is written, too, when the program is stuck in
// it and has to be ended, and beforehand when it takes long. Main thread only.
void begin_watched_call();
void end_watched_call();

// Without destructors: the program ends from deep inside its own calls.
[[noreturn]] void end_process(int status);
// From any thread: not even for output that another is stuck in does it wait.
[[noreturn]] void end_process_at_once(int status);

}  // namespace rip::platform
