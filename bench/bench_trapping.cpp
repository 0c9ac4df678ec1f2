// What trapping a page costs, from its display list to the bands with traps.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>
#include <string>

#include "bench/bench.h"
#include "core/dl/vignettes/vignette.h"
#include "core/host_services.h"
#include "core/separation/trapping/trapped_page.h"
#include "host/plugins/plugin_list.h"
#include "tests/fonts/text_interpreter.h"
#include "tests/tools/places.h"

using namespace rip;

namespace {

double plugin_bytes;

void must(const std::string& program) {
  if (run_text(program)) return;
  fprintf(stderr, "bench_trapping: %s\n", std::string(last_error_name()).c_str());
  exit(2);
}

std::string str(double number) {
  return " " + std::to_string(int(number)) + " ";
}

// Each cell has a tint with 50 characters on it, and 10 shapes. Fewer lie as close, on a smaller
// page.
std::string cells(int columns, int rows, bool tinted) {
  const std::string ground = "0 0 .8 0 setcmykcolor 2 2 56 50 rectfill ";
  const std::string shapes =
      "0 1 8 { dup 2 mod dup 1 exch sub 0 0 setcmykcolor 6 mul 5 add 60 newpath 4 0 360 arc fill } "
      "for ";
  return "0 1" + str(columns * rows - 1) + "{ gsave dup" + str(columns) + "mod 59 mul exch" +
         str(columns) + "idiv 84 mul translate " + (tinted ? ground + shapes : "") +
         "0 0 0 1 setcmykcolor 5 9 45 { 3 exch moveto (Hamburgefo) show } for grestore } for ";
}

void measure(const char* name, int columns, int rows, bool tinted) {
  must("<< /PageSize [" + str(59.5 * columns) + str(84.2 * rows) + "] >> setpagedevice " +
       "/Times-Roman 10 selectfont " + cells(columns, rows, tinted));
  if (!end_vignette_run()) exit(2);
  const size_t before = mm_committed();
  size_t with_traps = 0;
  bench(name, size_t(columns * rows * (tinted ? 60 : 50)), [&] {
    TrappedPage trapped;
    if (!trapped.make()) exit(2);
    with_traps = mm_committed();
  });
  bench_value("  the plug-in's memory", plugin_bytes / 1e6, "MB");
  bench_value("  the traps", double(with_traps - std::min(before, with_traps)) / 1e6, "MB");
}

constexpr char kGround[] = "0 0 1 0 setcmykcolor 0 0 500 500 rectfill 1 0 0 0 setcmykcolor ";

std::string crossing_lines(int count) {
  return kGround + std::string("5 srand") + str(count) +
         "{ 4 { rand 500 mod } repeat moveto lineto stroke } repeat ";
}

const std::string kRays = std::string(kGround) +
                          "360 { 250 250 moveto 240 0 rlineto stroke "
                          "250 250 translate 1 rotate -250 -250 translate } repeat ";

const std::string kChart =
    std::string(kGround) +
    "5 srand 320 { /high rand 190 mod 50 add def /waves rand 1200 mod 200 add def "
    "/first rand 360 mod def 0 1 299 { dup 299 div dup 500 mul exch waves mul first add sin high "
    "mul 250 add 3 -1 roll 0 eq { moveto } { lineto } ifelse } for stroke } repeat ";

// What an autotracer makes of a photograph: the outlines of its tones, each painted over the one
// before. Empty without a tracer.
std::string traced_photograph() {
  constexpr int kSide = 700, kTones = 8, kWaves = 80;
  std::mt19937 random(4);
  std::uniform_real_distribution<double> share(0, 1);
  std::vector<double> picture(kSide * kSide);
  for (int wave = 1; wave <= kWaves; ++wave) {
    const double angle = 6.28 * share(random), start = 6.28 * share(random);
    const double x = std::cos(angle) * wave * 6.28 / kSide,
                 y = std::sin(angle) * wave * 6.28 / kSide;
    for (int i = 0; i < kSide * kSide; ++i) {
      picture[size_t(i)] += std::cos(x * (i % kSide) + y * (i / kSide) + start) / std::sqrt(wave);
    }
  }
  std::vector<double> sorted = picture;
  std::ranges::sort(sorted);
  const std::filesystem::path folder = std::filesystem::temp_directory_path();
  const std::string file = folder / "bench_trapping.eps";
  std::string job = "/b { closepath fill } def ";
  for (int tone = 0; tone < kTones; ++tone) {
    FILE* tracer = popen(("potrace -b eps -c --tight -r 72 -o " + file + " 2>&1").c_str(), "w");
    fprintf(tracer, "P1 %d %d\n", kSide, kSide);
    for (double value : picture)
      fputs(value >= sorted[sorted.size() * size_t(tone) / kTones] ? "1 " : "0 ", tracer);
    if (pclose(tracer) != 0) return "";
    std::string outlines = file_contents(file);
    // Holes show the tone before.
    auto colour = [](int of) {
      return std::to_string(of / double(kTones)) + (of % 2 ? " .8 0" : " .2 .6") +
             " 0 setcmykcolor";
    };
    for (const auto& [gray, ink] : {std::pair("0 setgray", tone + 1), {"1 setgray", tone}}) {
      for (size_t at; (at = outlines.find(gray)) != outlines.npos;)
        outlines.replace(at, strlen(gray), colour(ink));
    }
    job += outlines + "\n";
  }
  std::ofstream(file) << job;
  return "(%traced%) devmount pop (%traced%) << /DeviceType 0 /Enable true /Prefix (" +
         folder.string() +
         ") >> setdevparams 500 700 div dup scale (%traced%bench_trapping.eps) run ";
}

// Too long for valgrind.
void measure_drawings() {
  const std::string photograph = traced_photograph();
  for (const int dpi : {300, 2400}) {
    for (const auto& [name, program] : {std::pair("300 lines that cross", crossing_lines(300)),
                                        {"1,000 lines that cross", crossing_lines(1000)},
                                        {"360 rays from a point", kRays},
                                        {"a chart of 320 curves", kChart},
                                        {"a photograph in outlines", photograph}}) {
      if (program.empty()) continue;
      must("<< /PageSize [500 500] /HWResolution [" + str(dpi) + str(dpi) + "] >> setpagedevice " +
           program);
      if (!end_vignette_run()) exit(2);
      bench((std::string(name) + ", at" + str(dpi) + "dpi").c_str(), 1, [] {
        TrappedPage trapped;
        if (!trapped.make()) exit(2);
      });
    }
  }
}

}  // namespace

int main() {
  if (!start_bare_interpreter(size_t{1} << 30) || !start_text(in_build("dv"))) return 2;
  plugins_load_kind(in_build("dv/"), PluginKind::trapping);
  host_services.report = [](std::string_view peak) {
    plugin_bytes = std::stod(std::string(peak.substr(peak.find(':') + 1)));
  };
  host_services.bind_trapping_plugin = bind_trapping_plugin;
  must(
      "<< /TsnDefaultZone true >> settrapparams << /Trapping true /HWResolution [2400 2400] "
      "/ProcessColorModel /DeviceCMYK /Separations true >> setpagedevice");
  measure("black text on paper, a character", 10, 10, false);
  measure("5,000 characters on tints and 1,000 shapes, each", 10, 10, true);
  measure("a tenth of them, each", 2, 5, true);
  if (!RUNNING_ON_VALGRIND) measure_drawings();
}
