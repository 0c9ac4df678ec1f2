// Which colorants of the page the values of a colour go to, and which of them overprint.
#pragma once

#include <cmath>
#include <span>

#include "core/colour/color_link.h"

namespace rip {

struct colorant_set;

// Of a computed colour: invisible in 256 levels.
constexpr float kTraceOfInk = 0.5f / 255;

// What a chain converts colours for.
enum class ColorUse : uint8_t { paint, image, shading };

struct DeviceLinkRequest {
  SpaceKind kind;                      // in which the values come
  std::span<const int32_t> colorants;  // one for each value
  // What the colour was set as, leaving out spaces that name their colorants. Which colorants
  // overprint depends on it.
  SpaceKind source;
  ColorUse use = ColorUse::paint;
  bool transfer_done = false;  // a link before has applied the transfer functions
  bool inverted = false;       // and has undone the negative that they make
  bool tracks_black = false;   // what was set as device black becomes black ink alone
  bool computed = false;       // no longer the job's own numbers, so no ink may come as nearly none
  // The colorants that a spot colour named, when it is made of others and is to overprint as a
  // spot colour all the same.
  std::span<const int32_t> transformed_spot = {};
  // On a page of light: a bit for each of cyan, magenta, yellow and black that the colour space
  // names. 0 when it names none, or others.
  uint8_t named_inks = 0;
  static constexpr uint8_t kBlackInk = 8;
  int mapped_black = -1;     // the value of the one ink that black, and nothing else, is printed in
  int shared_black = -1;     // or others, too
  bool black_alone = false;  // it is the colour's only ink, and is printed in others
};

// How a colour treats what lies below it.
struct overprinting {
  bool in_force = false;  // colorants that the colour lacks are left alone
  bool combined = false;  // those listed add their ink to what lies below, rather than none
  int count = 0;
  int32_t colorants[kMostComponents];  // of the colour's own; ascending

  std::span<const int32_t> list() const { return {colorants, size_t(count)}; }
};

// Something on the page may have black ink that its artwork hasn't, by its conversion. A shadow
// that overprints must not take it away.
inline bool black_is_computed = false;
// Or inks that stand for a spot ink. Nothing that overprints takes away any of that on the press.
inline bool spot_is_computed = false;
// The same of a gray page: its artwork has colours.
inline bool gray_is_computed = false;

class colorant_link {
 public:
  [[nodiscard]] bool set(const colorant_set& page, const DeviceLinkRequest& request);

  // With `mode` process inks that the colour lacks overprint, too.
  void overprint_decide(const float* values, color_marks marks, bool mode,
                        overprinting& decision) const;

  int inputs() const { return inputs_; }
  // In ascending order, each once.
  std::span<const int32_t> colorants() const { return {colorants_.get(), size_t(outputs_)}; }
  // The value that an output takes.
  int input_of(int output) const { return order_[output]; }
  // The value of the black ink, or -1.
  int black() const { return black_; }
  // How much of an ink is still none. A job that asks for a trace of one means to cover what lies
  // below; where colours are computed it is what rounding has left on bare paper.
  float trace() const { return trace_; }

 private:
  struct Input {
    const void* group = nullptr;  // values of one group overprint only together
    bool of_spot = false;         // the transformed spot colour has named this colorant
    bool unnamed = false;         // light that only the black among the named inks can darken
  };

  [[nodiscard]] bool set_outputs(const colorant_set& page, std::span<const int32_t> colorants);
  bool is_blank(const float* values, int input) const;
  bool is(float value, float end) const { return std::fabs(value - end) <= trace_; }

  SpaceKind kind_ = SpaceKind::none, source_ = SpaceKind::none;
  ColorUse use_ = ColorUse::paint;
  bool transformed_spot_ = false;
  bool is_shadow_ = false;     // a picture or blend in black alone
  bool is_on_others_ = false;  // black alone, and on the plates of other inks of the job
  int inputs_ = 0;
  int outputs_ = 0;
  int black_ = -1;
  int shared_black_ = -1;
  float trace_ = 0;
  PoolArray<Input> input_;
  PoolArray<int32_t> colorants_;  // of the outputs
  PoolArray<int32_t> order_;      // the value that each output takes
};

}  // namespace rip
