// Any sequence of the trapper's calls. Each must answer 1, or 0 after one report.
// links: trapper_testing
#include <cstdlib>

#include "tests/trapper/support/test_host.h"

namespace rip::plugin::trapper {
namespace {

// Spends the input bytes on calls to the trapper and on their arguments until none are left. Every
// instance has a host of its own, so no run depends on an earlier one.
class Player {
 public:
  explicit Player(std::span<const uint8_t> bytes) : bytes_(bytes) {
    // Twelve objects share one circle and differ by colour: the low three bits of i switch the
    // first three inks and i >> 3 the fourth, so 5 gives the first and third. Objects 4 and 9 are
    // images.
    for (int i = 0; i < 12; i++) {
      const Colour colour = cmyk(float(i & 1), float(i >> 1 & 1), float(i >> 2 & 1), float(i >> 3));
      host_.add(circle(60, 60, 60), colour, i % 5 == 4 ? SceneObject::kImage : SceneObject::kPath);
    }
    host_.memory_limit = 64 << 20;
    host_.bind();
  }

  // Makes one call per round and checks its answer against the reports of the host.
  void play() {
    bool in_zone = false;
    while (!bytes_.empty()) {
      // As a rule a new zone follows a failure, or little would be reached.
      if (!in_zone && byte() < 250) begin_zone();
      // Cleared after begin_zone(), whose own reports are not to count against the call that
      // follows.
      host_.errors.clear();
      in_zone = call(byte() % 21);
      // Success must come without a report and failure with exactly one, so a silent failure
      // aborts just as a doubled report does.
      if (host_.errors.size() != (in_zone ? 0 : 1)) std::abort();
      // The graph's failure.
      if (!in_zone && host_.errors.back().second == 7) std::abort();
    }
  }

 private:
  // Returns 0 once the input is used up, so that a call begun with the last byte still gets all
  // its arguments.
  uint8_t byte() {
    const uint8_t next = bytes_.empty() ? 0 : bytes_[0];
    bytes_ = bytes_.subspan(!bytes_.empty());
    return next;
  }

  // Below 248 the result is a multiple of ten from -20 to 130, so points fall on, inside and
  // outside the edges of the 120 by 120 zone, and often coincide. A byte of 37 gives 5 * 10 - 20 =
  // 30. The rest pick a wild value.
  double number() {
    constexpr double kWild[] = {NAN, INFINITY, 1e300, -1e300, 3e6, -1e9, 1e-300, 40.00001};
    const uint8_t next = byte();
    return next >= 248 ? kWild[next - 248] : next % 16 * 10 - 20;
  }
  // Limited before the cast, which is undefined for a double out of range. NaN becomes 2e9, as
  // fmin returns the other operand. The limit also leaves room for the 20 that is added for
  // glyphs.
  int32_t whole_number() { return int32_t(std::fmax(std::fmin(number(), 2e9), -2e9)); }

  // Starts over with a full, valid opening sequence: reset, resolution, area. The results are not
  // looked at, since the next call will show the state.
  void begin_zone() {
    host_.bind();
    next_object_ = 1;
    host_.calls->trap_reset();
    host_.calls->trap_set_resolution(600, 600);
    host_.calls->trap_begin_area(0, 0, 120, 120);
  }

  bool set_params() {
    host_.params.trap_width = host_.params.image_trap_width = float(number() / 50);
    host_.params.object_to_image_rule = host_.params.text_to_image_rule = TrapImageRule(byte() % 6);
    host_.params.rtf_test = byte() > 240;
    return host_.calls->trap_set_params(&host_.params);
  }

  bool call(int slot) {
    const trap_function_table& t = *host_.calls;
    // The numbers are read before the switch, even for calls that take none, so the bytes used
    // depend on the slot and not on the outcome. Curves take six, rectangles four, the others two.
    std::array<double, 6> n = {};
    const size_t count = slot == 6 ? 6 : slot == 9 || slot == 13 ? 4 : 2;
    for (size_t i = 0; i < count; i++) n[i] = number();
    switch (slot) {
      case 0:
        host_.bind();
        return t.trap_reset();
      case 1:
        return t.trap_set_resolution(n[0], n[1]);
      case 2:
        return set_params();
      case 3:
        return t.trap_newpath();
      case 4:
        return t.trap_moveto(n[0], n[1]);
      case 5:
        return t.trap_lineto(n[0], n[1]);
      case 6:
        return t.trap_curveto(n[0], n[1], n[2], n[3], n[4], n[5]);
      case 7:
        return t.trap_closepath();
      case 8:
        return t.trap_clip(n[0] > 50);
      case 9:
        return t.trap_rectclip(n[0], n[1], n[2], n[3]);
      case 10:
        return t.trap_end_clip();
      case 11:
        return t.trap_begin_area(0, whole_number(), 120, 120);
      case 12:
        return t.trap_show_glyph(whole_number() + 20, 2, n[0], n[1]);
      case 13:
        return t.trap_rectfill(0, n[0], n[1], n[2], n[3]);
      case 14:
        return t.trap_fill(n[0], n[1] > 50);
      case 15: {
        // Values in braces are evaluated from left to right, so the bytes go to the corners in a
        // fixed order.
        const TrapImageCorners corners = {
            whole_number(), whole_number(), whole_number(), 0, 0, 0, 0, whole_number()};
        return t.trap_image(&corners);
      }
      case 16:
        return t.trap_stroke(n[0]);
      case 17:
        return t.trap_vignette();
      case 18:
        // Moves on by one object per call until the count of objects is reached; from then on 0 is
        // passed.
        return t.trap_set_object(next_object_ < host_.objects.size() ? ++next_object_ : 0);
      case 19:
        return t.trap_prepare();
      default:
        return t.trap_generate();
    }
  }

  std::span<const uint8_t> bytes_;
  TestHost host_;
  TrapObject next_object_ = 1;
};

}  // namespace
}  // namespace rip::plugin::trapper

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  // Only the first 400 bytes are played, which bounds the number of calls in a run.
  rip::plugin::trapper::Player({data, std::min<size_t>(size, 400)}).play();
  return 0;
}
