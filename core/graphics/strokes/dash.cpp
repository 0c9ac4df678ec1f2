// Running through dash patterns.
#include "core/graphics/strokes/dash.h"

#include <algorithm>
#include <cmath>

#include "core/interp/errors.h"

namespace rip {

namespace {

// Single precision leaves so much of an element that ends at a vertex, or at the pattern's offset.
constexpr double kNear = 1e-5;

}  // namespace

DashCursor::DashCursor(const line_params& line)
    : dash_(line.dash), count_(line.dash_count), offset_(line.dash_offset) {
  for (int i = 0; i < count_; ++i) sum_ += dash_[i];
  // With an odd number of elements dashes and gaps change places every time round.
  period_ = count_ % 2 == 0 ? sum_ : 2 * sum_;
  start();
}

void DashCursor::next() {
  used_up_ = false;
  on_ = !on_;
  element_ = (element_ + 1) % count_;
  remaining_ = dash_[element_];
}

void DashCursor::start() {
  element_ = 0;
  on_ = true;
  used_up_ = false;
  double offset = offset_;
  if (offset < 0) {
    // Going back by the whole pattern changes dashes into gaps when their number is odd, except the
    // first time: jobs have come to rely on it.
    offset += sum_;
    if (offset < 0) {
      if (count_ % 2 != 0 && std::fmod(std::ceil(-offset / sum_), 2) != 0) on_ = false;
      offset = std::fmod(offset, sum_);
      if (offset < 0) offset += sum_;
    }
  }
  if (offset >= period_) offset = std::fmod(offset, period_);
  remaining_ = dash_[0];
  // An offset at the end of an element starts the next one whole, but an element of no length that
  // lies just there is a dot or the end of a dash and counts.
  while (remaining_ == 0 ? offset > kNear : offset > 0 && offset > remaining_ - kNear) {
    offset = std::max(offset - remaining_, 0.0);
    next();
  }
  remaining_ = std::max(remaining_ - offset, 0.0);
}

bool DashCursor::shows(double shortest) const {
  for (int i = 0; i < count_; ++i) {
    // Every element of an odd pattern is a gap in turn.
    if ((i % 2 == 1 || count_ % 2 == 1) && dash_[i] > shortest) return true;
  }
  return false;
}

// ---------------------------------------------------------------- lines

namespace {

// Of one line, or of a whole outline: that of an endless line would be endless too.
constexpr uint32_t kMostPieces = 1 << 20;

// Narrows the part of a line that lies between two bounds of one axis.
void narrow(double start, double step, double low, double high, double& from, double& to) {
  if (step == 0) {
    if (start < low || start > high) to = from;
    return;
  }
  double enter = (low - start) / step, leave = (high - start) / step;
  if (enter > leave) std::swap(enter, leave);
  from = std::max(from, enter);
  to = std::max(from, std::min(to, leave));
}

}  // namespace

DashedLine::DashedLine(DashCursor& dash, const ps_matrix& inverse, ps_point from, ps_point to,
                       const ps_box* visible)
    : dash_(dash), start_(from), end_(to), to_(from), outline_(!visible) {
  ps_point d{to.x - from.x, to.y - from.y};
  ps_point u = transform_vector(d, inverse);
  length_ = std::hypot(u.x, u.y);
  step_ = {d.x / length_, d.y / length_};
  visible_to_ = length_;
  if (visible && length_ > 0) {
    narrow(start_.x, step_.x, visible->x1, visible->x2, visible_from_, visible_to_);
    narrow(start_.y, step_.y, visible->y1, visible->y2, visible_from_, visible_to_);
    visible_from_ = std::min(visible_from_, length_);  // the box may lie beyond the line's end
  }
}

ps_point DashedLine::at(double length) const {
  return {start_.x + step_.x * length, start_.y + step_.y * length};
}

void DashedLine::finish_piece() {
  if (element_ends_) {
    dash_.finish_element();
  } else {
    dash_.advance(length_ - done_);
    if (std::fabs(dash_.remaining()) < kNear) dash_.finish_element();
  }
  done_ = piece_end_;
}

bool DashedLine::next() {
  if (pieces_ > 0) finish_piece();
  if (!(done_ < length_)) return false;
  if (++pieces_ % 4096 == 0 && !check_interrupt()) return ok_ = false;
  if (pieces_ == kMostPieces || (outline_ && dash_.count_piece() == kMostPieces)) {
    return ok_ = raise_error(PsError::limitcheck);
  }
  dash_.settle();
  // Whole patterns that nobody sees are passed over, or a line to the end of the world wouldn't
  // end.
  double target = done_ < visible_from_ ? visible_from_ : done_ > visible_to_ ? length_ : done_;
  double patterns = std::floor((target - done_) / dash_.period()) - 1;
  if (patterns > 0) {
    done_ += patterns * dash_.period();
    to_ = at(done_);
  }
  double remaining = dash_.remaining();
  element_ends_ = remaining != kEndlessDash && remaining + kNear < length_ - done_;
  // So far out that a whole pattern adds nothing to the length, the line ends in one piece.
  if (done_ + dash_.period() == done_) element_ends_ = false;
  piece_end_ = element_ends_ ? done_ + remaining : length_;
  from_ = to_;
  to_ = element_ends_ ? at(piece_end_) : end_;
  return true;
}

}  // namespace rip
