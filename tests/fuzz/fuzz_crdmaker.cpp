// Small, disturbed sets of patches with any settings: a refusal, or a dictionary that can be used.
// links: crdmaker_parts
#include <cstdio>
#include <cstdlib>
#include <span>

#include "plugins/crdmaker/refusal.h"
#include "tests/colour/managed.h"
#include "tests/crdmaker/made_device.h"

namespace rip::plugin::crdmaker {
namespace {

// Turns the fuzzer's bytes into two made-up devices, a request with settings and faults in the
// measured patches, then paints with the dictionary generated from them. One Choices is passed
// through all the steps and each takes bytes from its front, so the order of the calls decides
// what a given input means. A Refusal passes; any text that comes back from painting aborts.
struct Session : ManagedTest {
  void TestBody() override {}

  std::string paint_with(const std::string& dictionary) {
    folder_.write("made", dictionary);
    return run(
        "save (made) run setcolorrendering lab setcolorspace "
        "0 25 100 { 30 -30 setcolor 0 0 1 1 rectfill } for erasepage restore");
  }
};

struct Choices {
  std::span<const uint8_t> rest;

  size_t below(size_t count) {
    if (rest.empty()) return 0;
    const size_t byte = rest[0];
    rest = rest.subspan(1);
    return byte % count;
  }
  // Often one of the ends.
  double within(double low, double high) {
    // Bytes 0 to 28 give low and 228 to 255 give high; 128 gives the middle. Low may be the
    // greater number: once the bytes are used up the answer is low, so within(5, 0) then gives 5.
    return low + (high - low) * std::clamp((double(below(256)) - 28) / 200, 0.0, 1.0);
  }
};

MadeDevice any_device(Choices& choose) {
  MadeDevice device = {3 + choose.below(2), 2 + choose.below(3), choose.within(1, 0.2)};
  for (int32_t& size : device.table) size = 2 + int32_t(choose.below(10));
  return device;
}

void disturb(Measured& measured, Choices& choose) {
  const size_t patches = size_t(measured.patch_count);
  for (size_t count = choose.below(6); count > 0; --count) {
    double* patch = &measured.colours[3 * choose.below(patches)];
    const double* other = &measured.colours[3 * choose.below(patches)];
    // 0 copies another patch, which makes duplicates, 1 takes new values and 2 makes all three
    // zero.
    const size_t how = choose.below(3);
    for (size_t i = 0; i < 3; ++i) {
      patch[i] = how == 0 ? other[i] : how == 1 ? choose.within(0, 1) : 0;
    }
  }
  // Both pointers lead into measured.colours, and they may fall on the same patch, even a
  // disturbed one.
  if (choose.below(2)) measured.relative_white = &measured.colours[3 * choose.below(patches)];
  if (choose.below(2)) measured.relative_black = &measured.colours[3 * choose.below(patches)];
}

void choose_settings(Request& request, Choices& choose) {
  constexpr const char* kBlack[] = {"Minimum", "Medium", "Maximum"};
  request.black_generation = kBlack[choose.below(3)];
  request.maximum_ink = choose.within(5, 0);
  if (choose.below(2)) request.light({choose.within(0.7, 1.2), 1, choose.within(0.3, 1.5)});
  for (double* share :
       {&request.manual_override_ld, &request.manual_override_rg, &request.manual_override_by}) {
    if (choose.below(2)) *share = choose.within(-1, 1);
  }
  request.set("/KTableSize", 8);
  for (const ConfigKey& key : config_keys(*render_style_at(request.style))) {
    // About one key in four is set, and none once the bytes are used up. Where the upper limit is
    // INT32_MAX, three choices in four use 8 instead.
    if (choose.below(4) != 1 || key.key == std::string_view("/Hull")) continue;
    const bool open = key.upper == INT32_MAX && choose.below(4) > 0;
    request.set(key.key, choose.within(key.lower, open ? 8 : key.upper));
  }
}

}  // namespace
}  // namespace rip::plugin::crdmaker

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace rip::plugin::crdmaker;
  static Session session;
  Choices choose = {{data, size}};
  Measured device(any_device(choose)), emulated(any_device(choose));
  Request request(device, int64_t(choose.below(4)));
  if (choose.below(4) == 1) request.emulation = &emulated;
  choose_settings(request, choose);
  disturb(device, choose);
  disturb(emulated, choose);
  try {
    const std::string said = session.paint_with(generated(request));
    if (said.empty()) return 0;
    std::fprintf(stderr, "%s\n", said.c_str());
    std::abort();
  } catch (const Refusal&) {
    return 0;
  }
}
