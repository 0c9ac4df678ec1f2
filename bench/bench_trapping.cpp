// What trapping a page costs, from its display list to the bands with traps. A4 at 2400 dpi.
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

}  // namespace

int main() {
  if (!start_bare_interpreter() || !start_text(in_build("dv"))) return 2;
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
}
