// Printer languages: the emulators by the byte that they read, a raster page from file to page
// buffer, and jetprint by the pixel.
// links: jetprint_parts
#include <chrono>
#include <random>

#include "bench/bench.h"
#include "platform/process.h"
#include "plugins/jetprint/page_rows.h"
#include "tests/emulators/emulation.h"
#include "tests/tools/places.h"

using namespace rip;

namespace {

// Times emulators as filters over repeated pieces of a language, whole raster pages as shell
// commands set against the same picture by imagemask, and the rows of jetprint printed to
// /dev/null. The first and the last are counted by the byte and by the pixel, while the pages are
// reported as a ratio of times. This generator feeds both the noise in the jobs and the samples
// for jetprint; with its fixed seed, the data stay the same only while the draws keep their order.
std::mt19937 dice(1);

std::string noise(size_t size) {
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = char(dice());
  return bytes;
}

class Translator : public Emulation {
 public:
  void measure(const char* name, const std::string& language, const std::string& piece) {
    std::string job;
    while (job.size() < 300000) job += piece;
    folder_.write("job", job);
    bench(name, job.size(), [&] { run("(%os%job) (r&) file /" + language + " filter flushfile"); });
  }
};

void emulators() {
  using namespace std::string_literals;
  const std::string line = "    for (int i = 0; i < count; ++i)\tsum += values[i];\r\n";
  Translator translator;
  translator.measure("HP-GL, a byte of lines", "HPGL", "PU;PA4045,8696;PD;PA3956,8619,3956,8696;");
  translator.measure("ESC/P, a byte of a listing", "ESCP", "\033E12\033F" + line);
  // The two bytes after ESC K are the number of columns, low byte first: 0xe0 + 1 * 256 = 480,
  // which must match the noise that follows.
  translator.measure("ESC/P, a byte of bit images", "ESCP", "\033K\xe0\1" + noise(480) + "\n");
  translator.measure("PCL, a byte of a listing", "PCL", "\033(s3B12\033(s0B" + line);
  translator.measure("PCL, a byte of placed words", "PCL", "\033*p1200x+40Yword");
  translator.measure("PCL, a byte of raster rows", "PCL", "\033*b600W" + noise(600));
}

// A dithered picture of 8 by 10 inches, against the same by imagemask.
void raster_pages() {
  if (RUNNING_ON_VALGRIND) return;
  const TestFolder folder;
  // Takes the shortest of the tries, as other work on the machine can only add time.
  const auto seconds = [&](const std::string& command, int tries) {
    double best = 1e9;
    for (int status = 0; tries-- > 0;) {
      const auto start = std::chrono::steady_clock::now();
      platform::run_shell("cd " + folder.path() + " && " + command, status);
      if (status != 0) exit(2);
      best = std::min(
          best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
  };
  const auto printing = [&](const std::string& writer) {
    seconds(writer + " > job", 1);
    return seconds(in_build("bin/runjob --raster mono --dpi 600 --discard job"), 5);
  };
  seconds("pgmramp -ellipse 4800 6000 | pamditherbw -floyd -randomseed=1 | pamtopnm > a.pbm", 1);
  // 4800 by 6000 pixels at 8 to the byte are 3,600,000 bytes, so tail leaves out the header of the
  // file. 576 by 720 points are the 8 by 10 inches, and the negative height in the matrix puts the
  // first row at the top.
  const double mask = printing(
      "(echo '576 720 scale 4800 6000 true [4800 0 0 -6000 0 6000] currentfile imagemask'; "
      "tail -c 3600000 a.pbm; echo showpage)");
  for (const std::string method : {"", " -packbits", " -delta"}) {
    bench_value(("a page of pbmtolj" + method + " to imagemask").c_str(),
                printing("pbmtolj -resolution 600 a.pbm" + method) / mask, "times");
  }
}

// `level` gets the plane, the column and the row.
template <class Level>
void proof(const char* name, Level level) {
  using namespace plugin::jetprint;
  constexpr int kWidth = 4960, kRows = 64;
  std::vector<uint8_t> planes;
  // The planes follow one another, each with its 64 rows of a byte to the pixel.
  for (int plane = 0; plane < 4; ++plane) {
    for (int i = 0; i < kWidth * kRows; ++i)
      planes.push_back(uint8_t(level(plane, i % kWidth, i / kWidth)));
  }
  PagePlan plan = {};
  plan.width = plan.line_bytes = kWidth;
  plan.height = kRows;
  Port port;
  if (!port.open_device("/dev/null")) exit(2);
  bench(name, kWidth * kRows, [&] {
    PageRows page(plan);
    const BandBlock band = {reinterpret_cast<const uint32_t*>(planes.data()), kRows, 1};
    page.take_bands({}, &band);
    if (page.print(port) != Status::none) exit(2);
  });
}

}  // namespace

int main() {
  emulators();
  raster_pages();
  proof("jetprint, a pixel of noise", [](int, int, int) { return dice() % 128; });
  // Flat patches with a little grain: plane 1 at x = 80, y = 16 gives 2 + 2 + 20 = 24 plus 0 to 3.
  proof("jetprint, a pixel of a photograph",
        [](int plane, int x, int y) { return (x / 40 + y / 8 + plane * 20) % 100 + dice() % 4; });
  proof("jetprint, a pixel of a blend of cyan",
        [](int plane, int, int y) { return plane ? 0 : y; });
  // The row number is not used, so all the rows of a plane are alike, and plane 0 is zero
  // throughout.
  proof("jetprint, a pixel of a row that repeats",
        [](int plane, int x, int) { return x * plane % 100; });
}
