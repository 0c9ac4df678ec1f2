// Colours onto a CMYK page: in blocks as images bring them, and one at a time.
#include <cstdlib>
#include <vector>

#include "bench/bench.h"
#include "core/colour/color_chain.h"
#include "core/dl/display_list.h"
#include "core/graphics/gstate.h"
#include "core/interp/vm.h"
#include "core/separation/colorant_set.h"

using namespace rip;

namespace {

// Times the colour chain from device spaces to four CMYK inks, by whole blocks of varied colours
// and by single colours that are set and converted in turn. Before the first row, main sets up
// memory, the interpreter's context, the graphics state and the display list, and gives the
// current state its colorants. A step that fails prints its name and ends the program with status
// 2.
void check(bool done, const char* what) {
  if (done) return;
  fprintf(stderr, "bench_colour: %s\n", what);
  exit(2);
}

// Blocks of different colours, as a photograph has them.
void blocks(const char* name, SpaceKind kind, int components) {
  constexpr int kBlocks = 100;
  gstate_record& gstate = *current_gstate;
  check(set_device_color_space(gstate, kImageColor, kind), name);
  std::vector<float> values(size_t(kColorBlock * components));
  uint32_t random = 1;
  for (float& value : values) {
    // Unsigned arithmetic wraps, and the fixed seed gives the same colours on each run. The top
    // byte, 0 to 255, becomes a value from 0 to 1.
    random = random * 1664525 + 1013904223;
    value = float(random >> 24) / 255;
  }
  uint16_t levels[kColorBlock * 4];
  bench(name, kBlocks * kColorBlock, [&] {
    for (int i = 0; i < kBlocks; ++i) {
      check(color_chain_invoke_block(gstate, kImageColor, values.data(), levels, kColorBlock),
            name);
    }
  });
}

// The cost of a colour of its own for every object.
void single(const char* name, int colors) {
  gstate_record& gstate = *current_gstate;
  check(set_device_color_space(gstate, kFillColor, SpaceKind::device_rgb), name);
  bench(name, 10000, [&] {
    for (int i = 0; i < 10000; ++i) {
      // With 8 colours red runs from 0/255 to 7/255 and then repeats; with 250 a colour comes back
      // only after 249 others.
      float rgb[3] = {float(i % colors) / 255, 0.5f, 0.25f};
      check(set_color_values(gstate, kFillColor, rgb), name);
      check(color_chain_invoke_single(gstate, kFillColor), name);
    }
  });
}

}  // namespace

int main() {
  check(mm_init({size_t{1} << 30, size_t{1} << 28, 0, true}), "memory");
  vm_context_init();
  check(gstate_stack_init(), "graphics state");
  display_list_init();
  colorant_set cmyk = {.serial = 1,
                       .model = ProcessModel::cmyk,
                       .process = {0, 1, 2, 3},
                       .produced = {{"Cyan", 0}, {"Magenta", 1}, {"Yellow", 2}, {"Black", 3}},
                       .known = {{"Cyan"}, {"Magenta"}, {"Yellow"}, {"Black"}}};
  // The state keeps the address of this local, which lives until main returns.
  current_gstate->colorants = &cmyk;
  blocks("gray to CMYK, in blocks", SpaceKind::device_gray, 1);
  blocks("RGB to CMYK, in blocks", SpaceKind::device_rgb, 3);
  blocks("CMYK to CMYK, in blocks", SpaceKind::device_cmyk, 4);
  single("set RGB and convert, few colours", 8);
  single("set RGB and convert, many colours", 250);
}
