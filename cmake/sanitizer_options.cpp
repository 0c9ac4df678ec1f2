// What the sanitizers ask each program for when it starts.

// A check for undefined behaviour ends the program with an illegal instruction, and the first
// option has it tell where. With the second, freed memory is soon warm again: fresh pages cost a
// server's tests a sixth of their time.
extern "C" const char* __asan_default_options() {
  return "handle_sigill=1:quarantine_size_mb=32";
}

// The check of an object's dynamic type opens pipes, which ThreadSanitizer takes for races.
extern "C" const char* __tsan_default_suppressions() {
  return "called_from_lib:libubsan.so";
}
