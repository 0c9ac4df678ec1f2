// What hooks add to a fill and to a character.
#include "bench/bench.h"
#include "core/interp/errors.h"
#include "tests/fonts/text_interpreter.h"
#include "tests/tools/places.h"

using namespace rip;

namespace {

// Times 20,000 fills and 20,000 characters in three ways: without hooks, with hooks that name no
// kind of object, and with a callback that adds each object. The definitions made once in main
// serve all the timed programs, each of which sets its hooks and draws between a save and a
// restore.
void must(const std::string& program) {
  if (run_text(program)) return;
  fprintf(stderr, "bench_hooks: %s\n", std::string(last_error_name()).c_str());
  exit(1);
}

}  // namespace

int main() {
  constexpr int kObjects = 20000;
  if (!start_bare_interpreter() || !start_text(in_build("dv"))) return 1;
  must(
      "/Times-Roman findfont 10 scalefont setfont /text (abcdefghij) def "
      "/accept << /Begin { pop 1 /Accept } >> def "
      "/add << /Callback { pop /Add } >> def "
      "/watch { << exch /Objects exch /Targets << /Page accept /Character accept >> >> setdlhooks "
      "} def");
  // `for` includes its limit, hence the 1 taken off. The small triangles go up the diagonal from 0
  // to 499 and then start again.
  const std::string fills = "0 1 " + std::to_string(kObjects - 1) +
                            " { 500 mod dup moveto 3 0 rlineto 0 3 rlineto fill } bind for";
  // `text` has ten letters, so a tenth of the rounds gives the same number of objects.
  const std::string characters = std::to_string(kObjects / 10) + " { 9 9 moveto text show } repeat";
  const std::pair<std::string, std::string> kHooks[] = {
      {"without hooks", ""},
      {"without a callback", "<< >> watch"},
      {"that a callback adds", "<< /Fill add /Character add >> watch"}};
  for (const auto& [what, program] :
       {std::pair("a fill ", fills), std::pair("a character ", characters)}) {
    for (const auto& [how, hooks] : kHooks) {
      bench((what + how).c_str(), kObjects,
            [&] { must("erasepage save " + hooks + " " + program + " restore"); });
    }
  }
}
