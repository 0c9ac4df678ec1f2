// Following the colours of a run.
#include "core/dl/vignettes/vignette_colors.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/colour/color_chain.h"
#include "core/colour/color_settings.h"
#include "core/graphics/gstate.h"

namespace rip {

namespace {

// The two kinds that a gray can be rewritten to, so these are the only ones that convert_gray may
// be called with.
bool takes_gray(SpaceKind kind) {
  return kind == SpaceKind::device_rgb || kind == SpaceKind::device_cmyk;
}

// Of a component, or what is more than that.
float range_of(SpaceKind kind) {
  // Steps are measured against this, so that one tolerance serves for all spaces: a step of 51 in
  // an indexed space counts as 0.2, like a step of 0.2 in gray.
  switch (kind) {
    case SpaceKind::device_gray:
    case SpaceKind::device_rgb:
    case SpaceKind::device_cmyk:
    case SpaceKind::separation:
    case SpaceKind::device_n:
      return 1;
    case SpaceKind::indexed:
      return 255;
    default:
      return 100;  // as in Lab
  }
}

}  // namespace

void vignette_color::convert_gray(SpaceKind to) {
  const float gray = values[0];
  kind = to;
  count = device_components(to);
  if (to == SpaceKind::device_rgb) {
    values = {gray, gray, gray};
  } else {
    // Black runs the other way from gray: gray 0.3 becomes 0, 0, 0, 0.7.
    values = {0, 0, 0, 1 - gray};
  }
}

bool vignette_color::read(const gstate_record& gstate, int color_type) {
  const color_chain_head& head = *gstate.colour.heads[color_type];
  // Refused before anything is written, since values has room for kMostValues components and no
  // more.
  if (head.kind == SpaceKind::pattern || head.ncomps > kMostValues) return false;
  kind = head.kind;
  count = head.ncomps;
  std::copy_n(head.values(), count, values.begin());
  const color_settings& settings = *gstate.colour.settings;
  const bool named = kind == SpaceKind::separation || kind == SpaceKind::device_n;
  // For Separation and DeviceN the second element of the space array, the colorant names, stands
  // for the space. The alternate space and the tint transform are not compared, so they don't part
  // two colours of the same colorants.
  conditions = {named ? contents_fingerprint(head.space.array[1]) : head.fingerprint,
                settings.black_generation.fingerprint, settings.undercolor_removal.fingerprint,
                gstate.colour.overprint[color_type == kStrokeColor]};
  return true;
}

// One colour has no step yet, so the progression is irregular until the second one comes.
// paper_before_ starts as true because note_ends can only take it away; has_moved_ keeps that from
// being believed too early.
void ColorRun::begin(const vignette_color& color) {
  first_ = last_ = color;
  directions_ = {};
  restart_progression();
  progression_ = ColorProgression::irregular;
  has_moved_ = paper_behind_ = false;
  paper_before_ = true;
}

// Steps in which nothing changes are passed over.
void ColorRun::note_ends(const vignette_color& color) {
  constexpr float kNearPaper = 0.01f, kNoStep = 1e-6f;
  const float paper = space_is_additive(color.kind) ? 1 : 0;
  bool before = true, behind = true, moves = false;
  for (size_t i = 0; i < size_t(color.count); ++i) {
    const float step = color.values[i] - last_.values[i];
    // Goes one step back from the previous colour, and the next line one step on from the new one.
    // Tints 0.2 and then 0.1 have a step of -0.1, so the end behind them is 0, which is paper for
    // inks; for additive colours paper is 1.
    before = before && std::abs(last_.values[i] - step - paper) < kNearPaper;
    behind = behind && std::abs(color.values[i] + step - paper) < kNearPaper;
    moves = moves || std::abs(step) >= kNoStep;
  }
  // Settled with the first step that moves. The end behind is worked out anew with each step, as
  // only the last one counts.
  if (!has_moved_) paper_before_ = paper_before_ && before;
  paper_behind_ = behind && (moves || paper_behind_);
  has_moved_ = has_moved_ || moves;
}

PaperEnd ColorRun::vignette_end_reaches_paper() const {
  // The start wins where both ends would reach paper.
  if (has_moved_ && paper_before_) return PaperEnd::start;
  return paper_behind_ ? PaperEnd::end : PaperEnd::none;
}

// Linear while every step is like the one before, geometric while it is by the same factor unlike.
void ColorRun::note_step(const vignette_color& color) {
  constexpr float kSameStep = 1e-6f, kSameRatio = 1e-3f;
  const float range = range_of(color.kind);
  bool moves = false, linear = true, geometric = true;
  for (size_t i = 0; i < size_t(color.count); ++i) {
    const float step = color.values[i] - last_.values[i];
    // Leaves this step for the next call and gets the one before it, which is why this comes ahead
    // of the skip below.
    const float before = std::exchange(last_step_[i], step);
    widest_step_ = std::max(widest_step_, std::abs(step) / range);
    if (std::abs(step) < kSameStep && (steps_ == 0 || std::abs(before) < kSameStep)) continue;
    // The second step sets the ratio, from the first component that moves; the other components
    // and all later steps have to match it. Tints 0, 0.4, 0.6, 0.7 have steps 0.4, 0.2, 0.1 and
    // keep the ratio 2, so they are geometric.
    if (steps_ == 1 && !moves) ratio_ = before / step;
    moves = true;
    linear = linear && std::abs(step - before) < kSameStep;
    geometric = geometric && std::abs(before / step - ratio_) < kSameRatio;
  }
  // A single step passes for linear if anything moves. The second one decides between linear and
  // geometric, and from the third on the kind can only be kept or lost: an irregular run stays so
  // until it is restarted.
  if (steps_ == 0 || (steps_ == 1 && linear)) {
    progression_ = moves ? ColorProgression::linear : ColorProgression::irregular;
  } else if (steps_ == 1 && geometric) {
    progression_ = ColorProgression::geometric;
  } else if (!(progression_ == ColorProgression::linear ? linear : geometric)) {
    progression_ = ColorProgression::irregular;
  }
  ++steps_;
}

bool ColorRun::is_near(const vignette_color& a, const vignette_color& b) {
  constexpr float kSmallStep = 0.1f;
  if (a.kind != b.kind || a.count != b.count || a.conditions != b.conditions) return false;
  return std::equal(a.values.begin(), a.values.begin() + a.count, b.values.begin(),
                    [&](float one, float other) {
                      return std::abs(one - other) <= kSmallStep * range_of(a.kind);
                    });
}

bool ColorRun::take(vignette_color color, bool may_turn) {
  if (color.kind == SpaceKind::device_gray && takes_gray(last_.kind))
    color.convert_gray(last_.kind);
  // The run so far was gray and now takes the kind of the new colour. Its direction and last step
  // move along, with the sign turned for black, or the next comparison would see a turn that isn't
  // there.
  if (last_.kind == SpaceKind::device_gray && takes_gray(color.kind)) {
    const int8_t gray = directions_[0];
    const float step = last_step_[0];
    last_.convert_gray(color.kind);
    if (color.kind == SpaceKind::device_rgb) {
      directions_ = {gray, gray, gray};
      last_step_ = {step, step, step};
    } else {
      directions_ = {0, 0, 0, static_cast<int8_t>(-gray)};
      last_step_ = {0, 0, 0, -step};
    }
  }
  if (color.kind != last_.kind || color.count != last_.count ||
      color.conditions != last_.conditions)
    return false;
  // Turning back is allowed only if the whole colour is near, not just the component that turns.
  may_turn = may_turn && is_near(last_, color);
  for (size_t i = 0; i < size_t(color.count); ++i) {
    const int direction = (color.values[i] > last_.values[i]) - (color.values[i] < last_.values[i]);
    // A component that has not moved yet has direction 0 and may go either way. A still step keeps
    // the old direction, so 0.2, 0.4, 0.4, 0.3 is refused at 0.3.
    if (direction * directions_[i] < 0 && !may_turn) return false;
    if (direction) directions_[i] = static_cast<int8_t>(direction);
  }
  // Both notes measure the step from last_, so it is replaced after them.
  note_step(color);
  note_ends(color);
  last_ = color;
  return true;
}

}  // namespace rip
