// The interpreter: operators a second, dictionaries, strings, save and restore.
#include <cstdlib>
#include <string>

#include "bench/bench.h"
#include "platform/process.h"
#include "tests/interp/bare_interpreter.h"

namespace rip {
namespace {

// Times PostScript programs in a bare interpreter and divides by the number of objects, lookups or
// calls that each makes. Every program goes as text through this function, which ends the run on
// an error, so scanning the text is part of each measurement. The groups share userdict:
// bench_dictionaries defines `mine` and `call`, which bench_objects uses, and so has to run before
// it. Two of the larger programs are also timed in Lua.
void run_or_die(std::string_view program) {
  if (run_text(program)) return;
  fprintf(stderr, "bench_interp: failed: %.60s\n", std::string(program).c_str());
  exit(1);
}

void bench_program(const char* name, size_t count, std::string_view program) {
  bench(name, count, [&] { run_or_die(program); });
}

// Each round of the loop executes four objects: the continuation, 1, add and pop.
void bench_loops() {
  bench_program("0 1 N {1 add pop} for, an object", 4000000, "0 1 999999 {1 add pop} for");
  // bind puts the operators themselves in place of the names add and pop, which saves two lookups
  // in each round.
  bench_program("the same with the procedure bound", 4000000, "0 1 999999 {1 add pop} bind for");
}

void bench_dictionaries() {
  run_or_die("userdict /mine 1 put userdict /call {} put");
  bench_program("name defined in userdict", 1000000, "1000000 {mine pop} bind repeat");
  // `true` is a name for a value and not an operator, so bind leaves it alone and each round
  // really looks it up.
  bench_program("name defined in systemdict", 1000000, "1000000 {true pop} bind repeat");
  bench_program("def over a known name", 1000000, "1000000 {/mine 5 def} bind repeat");
  bench_program("begin, def of a local name, end", 200000,
                "5 dict 200000 {dup begin /x 1 def /y 2 def end} bind repeat pop");
  bench_program("name defined in two dictionaries", 1000000,
                "5 dict begin /mine 2 def 1000000 {mine pop} bind repeat end");
  bench_program("get from a dictionary", 1000000, "1000000 {userdict /mine get pop} bind repeat");
  run_or_die("/numbers 5000 dict def 0 1 4999 {numbers exch dup put} for");
  bench_program("get of one integer key among 5000", 5000, "0 1 4999 {numbers exch get pop} for");
  bench_program("put of 1000 new integer keys", 1000,
                "1000 dict 0 1 999 {1 index exch dup put} bind for pop");
  // The restore gives back the dictionary's memory in each run. The pop has to come first, since
  // restore fails while the stack holds a composite object newer than the save.
  bench_program("put of 60000 new integer keys", 60000,
                "save 60000 dict 1 1 60000 {1 index exch dup put} bind for pop restore");
}

void bench_objects() {
  bench_program("string putinterval of 4 bytes", 1000000,
                "100 string 1000000 {dup 10 (abcd) putinterval} bind repeat pop");
  bench_program("save and restore", 20000, "20000 {save restore} bind repeat");
  // Each restore has to undo a change: `mine` goes from 5, where bench_dictionaries left it, to 6
  // and back.
  bench_program("save, def in userdict, restore", 20000,
                "20000 {save /mine 6 def restore} bind repeat");
  bench_program("procedure call", 1000000, "1000000 {call} bind repeat");
  bench_program("if", 1000000, "1000000 {true {} if} bind repeat");
}

// The time of the same program in Lua, where that is installed.
void bench_lua(const char* name, size_t count, const std::string& program) {
  int status = 1;
  auto run = [&] { return platform::run_program({"lua5.4", "-e", program}, status); };
  // The trial run comes before the test of `status`, which it sets; where Lua is missing or fails,
  // the comparison is left out without an error. The timed runs include starting the process.
  if (RUNNING_ON_VALGRIND || run() != platform::Error::none || status != 0) return;
  bench(name, count, run);
}

void bench_programs() {
  // fib(n) makes 2 * F(n + 1) - 1 calls, and with F(33) = 3524578 that is 7,049,155 for n = 32.
  constexpr size_t kCalls = 7049155, kNumbers = 100 * 60000;
  run_or_die("/fib { dup 2 ge { dup 1 sub fib exch 2 sub fib add } if } bind def");
  bench_program("recursive call, in the 32nd Fibonacci number", kCalls, "32 fib pop");
  bench_lua("the same in Lua", kCalls,
            "local function fib(n) if n < 2 then return n end return fib(n - 1) + fib(n - 2) end "
            "fib(32)");
  run_or_die("/flags 60001 array def");
  // The count of primes lies below the loop variable. For a prime i, `dup dup add exch` leaves 2i
  // and i as start and step, so 3 clears 6, 9, 12 and so on.
  bench_program("sieve over an array, a number", kNumbers,
                "100 { 0 1 60000 { flags exch true put } for 0 2 1 60000 { flags 1 index get { "
                "dup dup add exch 60000 { flags exch false put } for 1 add } { pop } ifelse } for "
                "pop } bind repeat");
  bench_lua("the same sieve in Lua", kNumbers,
            "local flags = {} for _ = 1, 100 do for i = 0, 60000 do flags[i] = true end "
            "local count = 0 for i = 2, 60000 do if flags[i] then for k = i + i, 60000, i do "
            "flags[k] = false end count = count + 1 end end end");
}

void bench_scanner() {
  std::string program = "0 ";
  for (int i = 0; i < 4000; ++i) program += "12 add 3.5 pop ";
  // The leading 0 and 4,000 times four tokens.
  bench_program("token read from a string", 16001, program);
}

}  // namespace
}  // namespace rip

int main() {
  using namespace rip;
  if (!start_bare_interpreter()) return 1;
  run_or_die("save pop save pop");  // where jobs run
  bench_loops();
  bench_dictionaries();
  bench_objects();
  bench_programs();
  bench_scanner();
}
