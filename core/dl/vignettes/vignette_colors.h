// Whether a colour goes on with the colours before it: no component may turn back.
#pragma once

#include <array>

#include "core/colour/color_space.h"
#include "core/dl/vignettes/vignette_traits.h"

namespace rip {

struct gstate_record;

// A colour as the job has set it, with what else decides how it prints.
struct vignette_color {
  static constexpr int kMostValues = 12;

  SpaceKind kind;
  int count;
  std::array<float, kMostValues> values;
  struct Conditions {
    uint64_t space, black_generation, undercolor_removal;  // fingerprints
    bool overprint;
    bool operator==(const Conditions&) const = default;
  } conditions;

  // False for colours that can be no part of a blend.
  bool read(const gstate_record& gstate, int color_type);
  // To RGB or CMYK.
  void convert_gray(SpaceKind to);
};

// Where one more step would be bare paper.
enum class PaperEnd { none, start, end };

// Whether so many shapes may be a blend, by the most that a component changes from one to the next.
// A few flat colours are a flag or a badge.
inline bool steps_as_blends_do(size_t shapes, float widest_step) {
  return widest_step <= (shapes > 2 ? 0.51f : 0.1f);
}

class ColorRun {
 public:
  void begin(const vignette_color& color);
  // False when it does not go on; the run means nothing then. Gray goes with RGB and with CMYK.
  // `may_turn`: small steps back are part of the blend.
  bool take(vignette_color color, bool may_turn = false);
  bool begins_near(const vignette_color& color) const { return is_near(first_, color); }
  bool ends_near(const vignette_color& color) const { return is_near(last_, color); }
  // What has come so far was only a ground for the blend.
  void restart_progression() {
    steps_ = 0;
    widest_step_ = 0;
  }

  ColorProgression vignette_color_progression() const { return progression_; }
  PaperEnd vignette_end_reaches_paper() const;
  // The most that a component has changed by from one shape to the next; 1 is all of it.
  float widest_step() const { return widest_step_; }
  bool is_constant_cmyk() const { return last_.count >= 4 && !has_moved_; }

 private:
  static bool is_near(const vignette_color& a, const vignette_color& b);
  void note_step(const vignette_color& color);
  void note_ends(const vignette_color& color);

  vignette_color first_, last_;
  std::array<int8_t, vignette_color::kMostValues> directions_;  // 0: equal so far
  int steps_;
  ColorProgression progression_;
  std::array<float, vignette_color::kMostValues> last_step_;
  float ratio_;
  float widest_step_;
  bool has_moved_, paper_before_, paper_behind_;
};

}  // namespace rip
