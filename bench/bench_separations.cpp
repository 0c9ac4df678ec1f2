// What detection and vignettes add to a fill, and joining plates beside painting them alone.
#include "bench/painted_page.h"

using namespace rip;

namespace {

// Measures fills under different detection settings, and then four plates painted as separate
// pages beside the same four joined by the device. The PostScript comes from the string builders,
// and a `pause` operator put into userdict lets the C++ side look at the display list just before
// each showpage. The largest size seen is kept in a static that measure() clears and returns.
constexpr int kObjects = 50000;

// `shift` moves all triangles, so that plates can have nothing in common.
std::string triangles(const std::string& shift) {
  // Object 251, for example, has gray 13/16 and stands at x = 2 plus the shift, y = 4. Rows hold
  // 250 triangles.
  return "1 1 " + std::to_string(kObjects) + " { dup 17 mod 16 div setgray dup 250 mod 2 mul " +
         shift + " add exch 250 idiv 4 mul moveto 3 0 rlineto 0 3 rlineto fill } for ";
}

std::string plates(const std::string& shift) {
  // `p` counts the plates from 0, so a shift of "p 20 mul" moves them by 0, 20, 40 and 60 points.
  return "/p 0 def { /Cyan /Magenta /Yellow /Black } { << /Separation 3 -1 roll >> "
         "setsystemparams " +
         triangles(shift) + "/p p 1 add def pause showpage } forall ";
}

void fills(PaintedPage& page, const char* name, const std::string& settings) {
  // Strips a tenth of a point wide that touch, each 1/5000 lighter than the one before.
  const std::string strips =
      "1 1 5000 { dup 5000 div setgray .1 mul 9 moveto "
      ".1 0 rlineto 0 20 rlineto -.1 0 rlineto fill } for ";
  bench(name, 5000, [&] { page.must(settings + " erasepage " + strips); });
}

}  // namespace

int main() {
  PaintedPage page;
  const std::string size = "/PageSize [595 842] /HWResolution [150 150] ";
  page.must("<< " + size + ">> setpagedevice");
  fills(page, "a strip", "<< /DetectSeparation false >> setsystemparams");
  fills(page, "a strip, with detection", "<< /DetectSeparation true >> setsystemparams");
  fills(page, "a strip, as a candidate", "<< /VignetteDetect true >> setuserparams");
  page.must("<< /VignetteDetect false >> setuserparams");

  // Static, because a lambda that becomes a plain function pointer can't capture.
  static size_t largest_list;
  static operator_entry pause = {
      [] {
        largest_list =
            std::max(largest_list, mm_pool_size(mm_pool_dl) - mm_pool_free_size(mm_pool_dl));
        return true;
      },
      system_name(sys::showpage)};
  // The operator object is redirected to the static entry, which has to live as long as userdict
  // refers to it.
  ps_object object = ps_operator(0);
  object.op = &pause;
  if (!dict_insert_name(userdict, ps_name(cache_name("pause")), object)) return 2;

  auto measure = [&](const std::string& name, const std::string& device, const std::string& shift) {
    largest_list = 0;
    bench(name.c_str(), 4 * kObjects, [&] {
      // Pages kept from an earlier round are dropped before new ones are made.
      kept_pages.clear();
      page.must("save << " + device + " >> setpagedevice " + plates(shift) + "restore");
    });
    return largest_list;
  };
  const std::string joined = kCmyk + std::string(" /Preseparation << >>");
  const size_t alone = measure("an object of four gray pages", "", "0");
  const size_t matching = measure("an object of four plates that match", joined, "0");
  measure("an object of four plates that share nothing", joined, "p 20 mul");
  printf("display list of matching plates to one's\t=%.2f\n", double(matching) / double(alone));
}
