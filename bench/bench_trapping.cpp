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

// Draws pages in PostScript and times TrappedPage::make on their display lists. The first rows
// also report memory; the others go through crowds of small objects and line drawings chosen to be
// hard on a trapper. The string builders only return programs, which measure() and trap_page() run
// before they start the clock. This variable is filled by the report callback that main installs,
// and measure() reads it after trapping.
double plugin_bytes;

void must(const std::string& program) {
  if (run_text(program)) return;
  fprintf(stderr, "bench_trapping: %s\n", std::string(last_error_name()).c_str());
  exit(2);
}

std::string str(double number) {
  // The fraction is cut off, and the spaces let the number stand between PostScript words without
  // more care.
  return " " + std::to_string(int(number)) + " ";
}

// Each cell has a tint with 50 characters on it, and 10 shapes. Fewer lie as close, on a smaller
// page.
std::string cells(int columns, int rows, bool tinted) {
  const std::string ground = "0 0 .8 0 setcmykcolor 2 2 56 50 rectfill ";
  // Nine circles, magenta and cyan in turn, 6 points apart with a radius of 4, so neighbours
  // overlap. With the ground they make the 10 shapes of a cell.
  const std::string shapes =
      "0 1 8 { dup 2 mod dup 1 exch sub 0 0 setcmykcolor 6 mul 5 add 60 newpath 4 0 360 arc fill } "
      "for ";
  // The index gives column and row: with 10 columns, cell 23 moves to (177, 168). Five lines of
  // ten letters make its 50 characters.
  return "0 1" + str(columns * rows - 1) + "{ gsave dup" + str(columns) + "mod 59 mul exch" +
         str(columns) + "idiv 84 mul translate " + (tinted ? ground + shapes : "") +
         "0 0 0 1 setcmykcolor 5 9 45 { 3 exch moveto (Hamburgefo) show } for grestore } for ";
}

void measure(const char* name, int columns, int rows, bool tinted) {
  must("<< /PageSize [" + str(59.5 * columns) + str(84.2 * rows) + "] >> setpagedevice " +
       "/Times-Roman 10 selectfont " + cells(columns, rows, tinted));
  // Done after the last paint and before the memory is read, so that its work falls into neither
  // figure.
  if (!end_vignette_run()) exit(2);
  const size_t before = mm_committed();
  size_t with_traps = 0;
  bench(name, size_t(columns * rows * (tinted ? 60 : 50)), [&] {
    TrappedPage trapped;
    if (!trapped.make()) exit(2);
    // Read while `trapped` is still alive, as the memory is wanted with the traps in it.
    with_traps = mm_committed();
  });
  bench_value("  the plug-in's memory", plugin_bytes / 1e6, "MB");
  // The smaller value is subtracted, since an unsigned difference would wrap if less were
  // committed afterwards.
  bench_value("  the traps", double(with_traps - std::min(before, with_traps)) / 1e6, "MB");
}

constexpr char kGround[] = "0 0 1 0 setcmykcolor 0 0 500 500 rectfill 1 0 0 0 setcmykcolor ";

// The fixed seed gives the same lines at each run. Four random numbers are the two ends of a line.
std::string crossing_lines(int count) {
  return kGround + std::string("5 srand") + str(count) +
         "{ 4 { rand 500 mod } repeat moveto lineto stroke } repeat ";
}

// All 1000 segments belong to one path and are stroked once, at the thinnest width the device has.
const std::string kScribble = std::string(kGround) +
                              "5 srand 250 250 moveto 1000 { 2 { rand 500 mod } repeat lineto } "
                              "repeat 0 setlinewidth stroke ";

// Each turn adds a degree about (250, 250), so all 360 rays meet in that point.
const std::string kRays = std::string(kGround) +
                          "360 { 250 250 moveto 240 0 rlineto stroke "
                          "250 250 translate 1 rotate -250 -250 translate } repeat ";

// Each curve has 300 points, a height of 50 to 239 and a random phase. Around y = 250 it stays
// between 11 and 489, on the page.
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
  // Sums 80 plane waves in random directions. Finer ones are weaker by the root of their number,
  // which gives large soft areas with small detail in them.
  for (int wave = 1; wave <= kWaves; ++wave) {
    const double angle = 6.28 * share(random), start = 6.28 * share(random);
    const double x = std::cos(angle) * wave * 6.28 / kSide,
                 y = std::sin(angle) * wave * 6.28 / kSide;
    for (int i = 0; i < kSide * kSide; ++i) {
      picture[size_t(i)] += std::cos(x * (i % kSide) + y * (i / kSide) + start) / std::sqrt(wave);
    }
  }
  // Thresholds come from the sorted values, so each tone adds an equal share of the pixels. Tone 0
  // covers the whole picture, and tone 4 starts at entry 245,000 of 490,000.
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
    // A shell that finds no potrace ends with an error, and the empty string tells the caller to
    // leave this page out. The file is read only after pclose, when the tracer has finished it.
    if (pclose(tracer) != 0) return "";
    std::string outlines = file_contents(file);
    // Holes show the tone before.
    auto colour = [](int of) {
      // Odd and even tones get different inks, so that neighbours differ in more than strength: 3
      // gives 0.375 .8 0 0, and 2 gives 0.25 .2 .6 0.
      return std::to_string(of / double(kTones)) + (of % 2 ? " .8 0" : " .2 .6") +
             " 0 setcmykcolor";
    };
    for (const auto& [gray, ink] : {std::pair("0 setgray", tone + 1), {"1 setgray", tone}}) {
      // The new text holds no "setgray", so the search comes to an end.
      for (size_t at; (at = outlines.find(gray)) != outlines.npos;)
        outlines.replace(at, strlen(gray), colour(ink));
    }
    job += outlines + "\n";
  }
  // The temporary stream closes at the end of this statement, so the file is complete before the
  // program runs it.
  std::ofstream(file) << job;
  return "(%traced%) devmount pop (%traced%) << /DeviceType 0 /Enable true /Prefix (" +
         folder.string() +
         ") >> setdevparams 500 700 div dup scale (%traced%bench_trapping.eps) run ";
}

// ---------------------------------------------------------------- crowds

// Gradients as converters write them: polygons over each other, from the outside in.
std::string polygon_gradients(int gradients, int steps) {
  // Step s of n has a radius of 38 times (1 - s/n), so each disc covers the middle of the one
  // before. A disc is a polygon of 60 corners, and centres 80 points apart keep the gradients from
  // touching.
  return "/steps" + str(steps) +
         "def /disc { /r exch def 0 6 359 { /a exch def a cos r mul a sin r mul a 0 eq { moveto } "
         "{ "
         "lineto } ifelse } for closepath } def 0 1" +
         str(gradients - 1) +
         "{ gsave dup 6 mod 80 mul 45 add exch 6 idiv 80 mul 45 add translate 0 1 steps 1 sub { "
         "steps "
         "div dup 1 exch sub dup 3 -1 roll exch .3 0 setcmykcolor newpath 38 mul disc fill } for "
         "grestore } for ";
}

// Slice n runs from 360n/N to 360(n + 1)/N degrees, so neighbours share an edge. With 180 slices
// each has 2 degrees.
std::string wheel(int slices) {
  return "/N" + str(slices) +
         "def 0 1 N 1 sub { dup N div 1 1 sethsbcolor 250 250 moveto 250 250 200 4 -1 roll dup 360 "
         "mul "
         "N div exch 1 add 360 mul N div arc closepath fill } for ";
}

// The side is the root cut to a whole number: 20,000 gives 141 by 141, or 19,881 cells. They share
// a square of 100 points, and the wave plus noise stays between .1 and .9.
std::string heat_map(int cells) {
  return "/N" + str(std::sqrt(cells)) +
         "def /s 100 N div def 5 srand 0 1 N 1 sub { 0 1 N 1 sub { 1 index 9 mul sin .3 mul rand "
         "100 mod 500 div add .4 add dup 0 3 -1 roll 1 exch sub setrgbcolor s mul 100 add 1 index "
         "s mul 100 "
         "add exch s s rectfill } for pop } for ";
}

// A cross-stitch chart made of a photograph: rows that go on like blends, and symbols on
// them, below a black grid.
std::string stitches(int count) {
  // `cells` runs the procedure left on the stack for every x and y, and pops it at the end. It is
  // used twice, for the tints and for the symbols a third as wide, so all tints lie below all
  // symbols.
  return "/N" + str(std::sqrt(count)) +
         "def /s 490 N div def /cells { 0 1 N 1 sub { /y exch def 0 1 N 1 sub { /x exch def dup "
         "exec } for } for pop } def { x 7 mul y 3 mul add sin .3 mul .4 add dup .5 mul exch dup 1 "
         "exch sub 0 setcmykcolor x s mul y s mul s s rectfill } cells { 1 0 0 0 setcmykcolor x s "
         "mul y s mul s 3 div dup rectfill } cells 0 0 0 1 setcmykcolor .2 setlinewidth 0 1 N { s "
         "mul dup 0 moveto 0 490 rlineto stroke 0 exch moveto 490 0 rlineto stroke } for ";
}

// Of a function over a plane, as quadrilaterals from the back to the front.
std::string surface(int lines) {
  // v counts down, so nearer quadrilaterals cover those behind. The number of them is the square
  // of `lines`: 56 gives 3136, and twice as many lines give four times the work.
  return "/N" + str(lines) +
         "def /h { N div 720 mul cos exch N div 540 mul sin mul } def /at { /y exch def /x exch "
         "def x "
         "y add 150 mul N div 100 add x y sub N add 100 mul N div 80 add x y h 60 mul add } def N "
         "1 sub "
         "-1 0 { /v exch def 0 1 N 1 sub { /u exch def u v h 1 add 2 div dup 1 exch sub .2 exch "
         "setrgbcolor u v at moveto u 1 add v at lineto u 1 add v 1 add at lineto u v 1 add at "
         "lineto "
         "closepath fill } for } for ";
}

std::string scatter_plot(int dots) {
  // `g` adds six random numbers from 0 to 999 and maps the sum to 50 up to 450, so the dots crowd
  // around 250 and thin out towards the edges.
  return "5 srand /g { 0 6 { rand 1000 mod add } repeat 3000 sub 15 div 250 add } def" + str(dots) +
         "{ [ { .1 .5 .7 } { 1 .5 0 } { .2 .6 .2 } { .8 .2 .2 } ] rand 4 mod get exec setrgbcolor "
         "newpath g g 3 0 360 arc fill } repeat ";
}

std::string guilloche(int lines) {
  // Each line is the same curve with its phase moved on by 360/N degrees, so the lines weave
  // through each other all along their 301 points.
  return "0 .2 .1 0 setcmykcolor 0 0 500 500 rectfill .8 0 .1 0 setcmykcolor .25 setlinewidth /N" +
         str(lines) +
         "def 0 1 N 1 sub { 360 mul N div /p exch def 0 1 300 { /k exch def k 1.5 mul 25 add k 6 "
         "mul p "
         "add sin k 1.6 mul sin 30 mul 60 add mul k 10 mul p 2 mul add sin 25 mul add 250 add k 0 "
         "eq { "
         "moveto } { lineto } ifelse } for stroke } for ";
}

// On a map of fields in four colours, with most names across their borders.
std::string names_on_map(int names) {
  // The colour is (x + 2y) mod 4. A step to the side changes it by 1 and a step up by 2, so fields
  // with a common edge always differ.
  return "0 1 1599 { dup 40 mod /x exch def 40 idiv /y exch def x y 2 mul add 4 mod 4 div .3 .6 0 "
         "setcmykcolor x 12.5 mul y 12.5 mul 12.5 12.5 rectfill } for 0 0 0 1 setcmykcolor "
         "/Helvetica 4 selectfont 5 srand" +
         str(names) + "{ rand 490 mod rand 490 mod moveto (Acre) show } repeat ";
}

std::string words_over_each_other(int words) {
  // Four colours and sizes of 4 to 19 points on a small yellow square; the words pile up as their
  // number grows.
  return "0 0 1 0 setcmykcolor 0 0 200 200 rectfill 5 srand" + str(words) +
         "{ [ { 1 0 0 } { 0 1 0 } { 1 1 0 } { 0 1 1 } ] rand 4 mod get exec 0 setcmykcolor "
         "/Helvetica rand 16 mod 4 add selectfont rand 180 mod rand 190 mod moveto (Acre) show } "
         "repeat ";
}

// Drawings hatch sections line by line, each clipped to its own.
std::string hatched_sections(int sections) {
  // Sections are 40 by 20 points, 11 in a row, and placed 45 and 25 apart. The 41 slanted strokes
  // start 20 points left of the section to fill its corner, and the clip cuts what sticks out.
  return "<< /ShadingType 2 /ColorSpace /DeviceCMYK /Coords [0 0 500 0] /Function << /FunctionType "
         "2 /Domain [0 1] /N 1 /C0 [.1 .3 .6 0] /C1 [.4 .2 .1 0] >> >> shfill 0 0 0 1 setcmykcolor "
         ".35 setlinewidth 0 1" +
         str(sections - 1) +
         "{ gsave dup 11 mod 45 mul exch 11 idiv 25 mul translate 0 0 40 20 rectclip -20 1.5 40 { "
         "0 moveto 20 20 rlineto stroke } for grestore } for ";
}

// `line` fills 150 bytes, one row of 1200 random pixels, and leaves the string for imagemask. Over
// 288 points that is 300 pixels an inch, so at 600 dpi each takes two device pixels a side. The
// strip form moves up by 1/120 after 10 rows, which is the same height, so both forms fill the
// same square.
const std::string kDitheredGround =
    "0 0 1 0 setcmykcolor 0 0 500 500 rectfill 0 0 0 1 setcmykcolor 100 100 translate 288 288 "
    "scale /s 150 string def /line { 0 1 149 { s exch rand 255 and put } for s } def ";
const std::string kDithered =
    kDitheredGround + "1200 1200 true [1200 0 0 1200 0 0] { line } imagemask ";
// As many drivers send it.
const std::string kDitheredStrips =
    kDitheredGround +
    "120 { 1200 10 true [1200 0 0 1200 0 0] { line } imagemask 0 1 120 div translate } repeat ";

// The program runs before the clock starts, so the row holds the trapping and not the painting.
void trap_page(const std::string& name, int dpi, const std::string& program) {
  must("<< /PageSize [500 500] /HWResolution [" + str(dpi) + str(dpi) + "] >> setpagedevice " +
       program);
  if (!end_vignette_run()) exit(2);
  bench((name + ", at" + str(dpi) + "dpi").c_str(), 1, [] {
    TrappedPage trapped;
    if (!trapped.make()) exit(2);
  });
}

// Each twice, to see how it grows.
void measure_crowds() {
  // Builders share one signature, and the two lambdas capture nothing, so they fit the same
  // function pointer.
  const struct {
    const char* name;
    std::string (*draw)(int);
    int count;
  } crowds[] = {
      {"slices of a colour wheel", wheel, 180},
      {"cells of a heat map", heat_map, 20000},
      {"stitches of a chart", stitches, 5000},
      {"lines a side of a surface", surface, 56},
      {"dots of a scatter plot", scatter_plot, 4000},
      {"lines of a guilloche", guilloche, 80},
      {"names on a map", names_on_map, 4000},
      {"words over each other", words_over_each_other, 400},
      {"hatched sections on a blend", hatched_sections, 60},
      {"steps of a gradient", [](int steps) { return polygon_gradients(1, steps); }, 512},
      {"gradients of 312 steps", [](int count) { return polygon_gradients(count, 312); }, 17}};
  for (const auto& [name, draw, count] : crowds) {
    // substr(1) drops the leading space that str() puts before the number.
    for (const int times : {1, 2})
      trap_page(str(count * times).substr(1) + name, 300, draw(count * times));
  }
  trap_page("a dithered picture on a tint", 600, kDithered);
  trap_page("the same in strips", 600, kDitheredStrips);
}

// Too long for valgrind.
void measure_drawings() {
  // Traced once and used at both resolutions. It is empty without a tracer, and the loop then
  // skips it.
  const std::string photograph = traced_photograph();
  for (const int dpi : {300, 2400}) {
    for (const auto& [name, program] : {std::pair("300 lines that cross", crossing_lines(300)),
                                        {"1,000 lines that cross", crossing_lines(1000)},
                                        {"one path of 1,000 lines", kScribble},
                                        {"360 rays from a point", kRays},
                                        {"a chart of 320 curves", kChart},
                                        {"a photograph in outlines", photograph}}) {
      if (!program.empty()) trap_page(name, dpi, program);
    }
  }
}

}  // namespace

int main() {
  if (!start_bare_interpreter(size_t{1} << 30) || !start_text(in_build("dv"))) return 2;
  plugins_load_kind(in_build("dv/"), PluginKind::trapping);
  // Takes the number after the first colon. Without a colon, npos + 1 is 0 and the whole text is
  // parsed; stod throws if no number stands there.
  host_services.report = [](std::string_view peak) {
    plugin_bytes = std::stod(std::string(peak.substr(peak.find(':') + 1)));
  };
  host_services.bind_trapping_plugin = bind_trapping_plugin;
  // Set once for all pages, as later setpagedevice calls change only the keys they name. The three
  // measure() rows rely on the 2400 dpi given here, so they have to come before trap_page(), which
  // sets its own.
  must(
      "<< /TsnDefaultZone true >> settrapparams << /Trapping true /HWResolution [2400 2400] "
      "/ProcessColorModel /DeviceCMYK /Separations true >> setpagedevice");
  measure("black text on paper, a character", 10, 10, false);
  measure("5,000 characters on tints and 1,000 shapes, each", 10, 10, true);
  measure("a tenth of them, each", 2, 5, true);
  if (!RUNNING_ON_VALGRIND) measure_crowds(), measure_drawings();
}
