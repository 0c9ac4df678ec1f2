// Text: characters into the page, from the cache and drawn anew, and a page of them into its
// raster.
#include <cstdlib>
#include <string>

#include "bench/bench.h"
#include "core/interp/errors.h"
#include "tests/fonts/text_interpreter.h"
#include "tests/tools/places.h"

namespace rip {
namespace {

// Times text operators from single shows to a whole rendered page, as PostScript programs run in a
// bare interpreter. A program that fails prints the error with its first 60 characters and ends
// the process, so no row comes from a broken run. The programs build on one another: `text` and
// the current font are set up once in main and used by the later rows.
void run_or_die(std::string_view program) {
  if (run_text(program)) return;
  fprintf(stderr, "bench_text: %s in: %.60s\n", std::string(last_error_name()).c_str(),
          std::string(program).c_str());
  exit(1);
}

void bench_program(const char* name, size_t count, std::string_view program) {
  bench(name, count, [&] { run_or_die(program); });
}

// 70 lines of 72 characters in text size: an A4 page full.
constexpr char kText[] =
    "/text { 70 { 40 20 moveto (The quick brown fox jumps over the lazy dog, and 3 or 4 more "
    "follow it....) show 0 10.5 translate } repeat } def ";

}  // namespace
}  // namespace rip

int main() {
  using namespace rip;
  if (!start_bare_interpreter() || !start_text(in_build("dv"))) return 1;
  run_or_die(kText);
  // An untimed run first, so that the next row finds its characters in the cache.
  run_or_die("/Times-Roman findfont 10 scalefont setfont gsave text grestore");
  constexpr size_t kCharacters = 70 * 81;
  // `text` moves the origin down by 735 points, which grestore takes back.
  bench_program("show of a cached character", kCharacters, "gsave text grestore erasepage");
  bench_program("show one by one", 10000, "0 0 moveto 10000 { (a) show } repeat erasepage");
  // The string has 81 characters, shown to stringwidth 1000 times.
  bench_program("stringwidth, a character", 81000,
                "1000 { (The quick brown fox jumps over the lazy dog, and 3 or 4 more follow it"
                "...........) stringwidth pop pop } repeat");
  // The cache is emptied first, and none of the 52 letters occurs twice.
  bench_program("a character drawn for the first time", 52,
                "flushcache pop 100 400 moveto "
                "(abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ) show erasepage");
  bench_program("change of the font's size", 10000,
                "5000 { /Times-Roman 10 selectfont (a) stringwidth pop pop "
                "/Times-Roman 11 selectfont (a) stringwidth pop pop } repeat");
  bench_program("A4 with 5670 characters at 600 dpi, shown and rendered", 1,
                "gsave text grestore showpage");
}
