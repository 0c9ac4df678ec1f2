// Hooks whose procedures do anything. Each byte stands for a word, and 0 begins the next procedure.
#include <cstdlib>

#include "tests/pagedev/fixture.h"

namespace {

using namespace rip;

// Paints a small page under hooks whose procedures are made of these words. The entry point splits
// the input into four procedures; Session::paint defines them as p0 to p3, installs them for
// targets and objects, then clips, fills, strokes, paints an image and shows the page, each under
// its own stopped. Errors are allowed; only an invalidrestore at the end aborts.
constexpr const char* kWords[] = {
    "pop",
    "dup",
    "clear",
    "1",
    "/Add",
    "/Discard",
    "/Accept",
    "/Ignore",
    "/RetryTarget",
    "/Replace",
    "/Equivalent",
    "{clippath fill}",
    "gsave",
    "grestore",
    "grestoreall",
    "save",
    "restore",
    "before restore",
    "showpage",
    "erasepage",
    "nulldevice",
    "initclip",
    "dlclearcaches",
    "<< >> setdlhooks",
    "stop",
    "newpath",
    "0 0 scale",
    "/Recache",
    "data /BoundingBox 1 put",
    "0 0 2 2 rectfill",
    "0 0 2 2 rectclip",
    "<< >> setpagedevice",
};

class Session : public PagesTest {
 public:
  Session() { run("<< /PageSize [16 16] >> setpagedevice"); }
  void TestBody() override {}

  // Each runs only so often, since hooks that ask for ever are the job's own affair.
  void paint(const std::string (&procedures)[4]) {
    kept_pages.clear();
    run("/before save def /turns [0] def /data << /Path 0 /Clipping 0 /BoundingBox 4 array "
        "/Color << /ColorSpace 0 /ColorValue 0 >> >> def");
    for (int i = 0; i < 4; ++i) {
      // All four share one counter: calls that find it at 0 to 40 go on, and the next one stops.
      run("/p" + std::to_string(i) + " { turns 0 2 copy get dup 40 gt { stop } if 1 add put " +
          procedures[i] + "} def");
    }
    // The names with // are looked up while this text is scanned, so the procedures must be
    // defined by earlier runs.
    run("/class << /Data data /Callback //p3 >> def /target << /Begin //p1 /End //p2 >> def "
        "<< /Targets << /Page << /Begin //p0 >> /Clip target /UserPath target >> /Objects << "
        "/Fill class /Clip class /Path class /Stroke << /Callback [/Fill] >> "
        "/Image << /Callback [/Fill] >> >> >> setdlhooks");
    run("[ { 1 1 9 9 rectclip } { 2 2 5 5 rectfill } { 2 2 5 5 rectstroke } "
        "  { {ucache 0 0 9 9 setbbox 0 0 moveto 9 0 lineto 9 9 lineto} ufill } "
        "  { 2 1 8 [1 0 0 1 -2 -2] { {1 p2} stopped pop (ab) } image } { showpage } "
        "] { stopped clear } forall");
    // Other errors pass, since a hook may already have run "before restore" itself.
    std::string outcome = run("before restore");
    if (outcome.starts_with("invalidrestore")) fprintf(stderr, "%s\n", outcome.c_str()), abort();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Session& session = *new Session;
  if (size > 200) return 0;
  std::string procedures[4];
  for (size_t i = 0, which = 0; i < size; ++i) {
    if (data[i] == 0) {
      // After the fourth procedure a 0 goes back to the first and adds to it.
      which = (which + 1) % std::size(procedures);
    } else {
      (procedures[which] += kWords[(data[i] - 1u) % std::size(kWords)]) += ' ';
    }
  }
  session.paint(procedures);
  return 0;
}
