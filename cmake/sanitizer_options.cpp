// AddressSanitizer asks each program for its options. A check for undefined behaviour ends the
// program with an illegal instruction, and the first has it tell where. With the second, freed
// memory is soon warm again: fresh pages cost a server's tests a sixth of their time.
extern "C" const char* __asan_default_options() {
  return "handle_sigill=1:quarantine_size_mb=32";
}
