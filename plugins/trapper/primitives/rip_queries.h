// What the engine asks the program about objects and colours. A refusal is the failure VE_FAILED.
#pragma once

#include <optional>

#include "plugins/trapper/base/host.h"
#include "plugins/trapper/primitives/prim.h"
#include "plugins/trapper/primitives/ve_error.h"
#include "plugins/trapper/primitives/ve_state.h"

namespace rip::plugin::trapper {

inline const trap_callback_table& callbacks() {
  return *host.callbacks;
}

template <typename... Parameters, typename... Arguments>
void tell_rip(int32_t (*callback)(void*, Parameters...), Arguments... arguments) {
  if (callback(host.context, arguments...) <= 0) ve_fail(VE_FAILED);
}

// For a callback whose last argument takes the answer.
template <typename Answer, typename Callback, typename... Arguments>
Answer ask_rip(Callback callback, Arguments... arguments) {
  Answer answer = {};
  tell_rip(callback, arguments..., &answer);
  return answer;
}

// One of the program's colours.
class RipColour {
 public:
  explicit RipColour(TrapColour handle = 0) : handle_(handle) {}
  static RipColour of(const VePrim& prim) {
    return RipColour(ask_rip<TrapColour>(callbacks().trapcb_object_color, prim.object));
  }

  TrapColour handle() const { return handle_; }
  bool is_null() const { return handle_ == 0; }
  float density() const { return ask_rip<float>(callbacks().trapcb_color_density, handle_); }
  bool is_black() const { return flag(callbacks().trapcb_color_is_black); }
  bool is_white() const { return flag(callbacks().trapcb_color_is_white); }
  bool has_opaque() const { return flag(callbacks().trapcb_color_has_opaque); }
  bool lacks_opaque() const { return flag(callbacks().trapcb_color_lacks_opaque); }
  bool has_nontransparent() const { return flag(callbacks().trapcb_color_has_nontransparent); }
  bool only_transparent() const { return flag(callbacks().trapcb_color_only_transparent); }
  // And lacks a separation, so that it matters.
  bool overprints() const { return flag(callbacks().trapcb_color_knocks_out); }
  // The same, or has nothing below it but a layer of white, whose edges don't show.
  bool leaves_inks() const { return overprints() || (details() & 1); }
  // On a page whose plates were joined nobody knows what it takes away.
  bool overprints_on_joined_page() const { return overprints() && (details() & 2); }
  bool has_only_spot_inks() const { return details() & 4; }
  // Of a picture, some of which has the colour of its ground.
  bool merges() const { return details() & 8; }
  // Of a picture, the one colour that its edge has.
  std::optional<RipColour> rim() const {
    if (!(details() & 16)) return {};
    return RipColour(handle_ + 1);
  }
  // Of a part of a picture that has it all over.
  bool is_of_picture() const { return details() & 32; }
  // Nothing below it shows.
  bool hides_all() const { return !overprints(); }
  bool has_same_tints(RipColour other) const;
  // Of a rich black; nothing for other colours.
  std::optional<int32_t> super_black_separation() const;

  // Nothing where the colour lacks the separation.
  std::optional<float> value(int32_t separation) const {
    float tint = 0;
    if (!ask_rip<int32_t>(callbacks().trapcb_color_value, handle_, separation, &tint)) return {};
    return tint;
  }

 private:
  // What the program's answer tells beyond its success.
  int32_t details() const {
    int32_t overprints;
    const int32_t answer = callbacks().trapcb_color_knocks_out(host.context, handle_, &overprints);
    if (answer <= 0) ve_fail(VE_FAILED);
    return answer - 1;
  }
  bool flag(int32_t (*callback)(void*, TrapColour, int32_t*)) const {
    return ask_rip<int32_t>(callback, handle_) != 0;
  }

  TrapColour handle_;
};

int32_t separation_count();
float tint_density(int32_t separation, float tint);

// The one colour that is being made for a trap or a fill: knocking out, and without separations.
SpreadColor& veClearSpreadColor();
// The same, made equal to one of the program's.
SpreadColor& veFillSpreadColor(RipColour colour);
void veSetSpreadValue(SpreadColor& colour, int32_t separation, float value);

// One of the program's pixels, in our units. Its boxes are not trusted to less.
inline double rip_pixel() {
  return 1 / ve().scale;
}
GPS_box rip_object_box(TrapObject object);

// The primitives of the objects whose boxes meet a box, in painting order.
class RipObjectsNear {
 public:
  // Those behind `after`.
  explicit RipObjectsNear(const GPS_box& box, TrapObject after = 0);

  // Null at the end.
  VePrim* next();

 private:
  std::array<double, 4> box_;
  TrapObject after_;
};

// Of an image, where it covers the point: of all its inks, or one.
std::optional<float> veDensityAt(const VePrim& image, GPS_point p, int32_t ink = -1);
// Which has no primitive, and lies on whatever covers that point.
bool veHasPatternBelow(const VePrim& prim, GPS_point p);

// Ties the pending object, if there is one, and the primitive to each other.
void veClaimPendingObject(VePrim& prim);

}  // namespace rip::plugin::trapper
