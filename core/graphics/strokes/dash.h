// A dash pattern as it runs along a subpath.
#pragma once

#include "core/graphics/gstate.h"

namespace rip {

constexpr double kEndlessDash = 2e100;  // an element that was given as infinity

class DashCursor {
 public:
  explicit DashCursor(const line_params& line);

  // At the beginning of a subpath.
  void start();

  // Whether a gap is longer than this. Otherwise the line may as well be solid.
  bool shows(double shortest) const;

  bool on() const { return on_; }
  double remaining() const { return remaining_; }
  // The element ended where the last piece did. It is the current one until `settle`.
  bool used_up() const { return used_up_; }
  void settle() {
    if (used_up_) next();
  }

  void finish_element() {
    remaining_ = 0;
    used_up_ = true;
  }
  // Moves on within the current element.
  void advance(double length) {
    if (remaining_ != kEndlessDash) remaining_ -= length;
  }
  // The length after which dashes and gaps repeat.
  double period() const { return period_; }
  // How many pieces of the stroke have been made, this one included.
  uint32_t count_piece() { return ++pieces_; }

 private:
  void next();

  const double* dash_;
  int count_;
  double offset_;
  double sum_ = 0;
  double period_;
  int element_ = 0;
  bool on_ = true;
  bool used_up_ = false;
  double remaining_ = 0;
  uint32_t pieces_ = 0;
};

// Cuts a line into dashes and gaps.
class DashedLine {
 public:
  // `inverse` leads to the space in which dashes are measured. What lies outside of `visible`, when
  // given, may be left out.
  DashedLine(DashCursor& dash, const ps_matrix& inverse, ps_point from, ps_point to,
             const ps_box* visible);

  // The next piece, dash or gap; the cursor says which. False at the end, or when interrupted.
  bool next();
  bool ok() const { return ok_; }

  ps_point from() const { return from_; }
  ps_point to() const { return to_; }
  bool element_ends() const { return element_ends_; }  // within the line

 private:
  ps_point at(double length) const;
  void finish_piece();

  DashCursor& dash_;
  ps_point start_;
  ps_point end_;
  ps_point step_;  // for a length of 1
  double length_;
  double visible_from_ = 0;
  double visible_to_;
  double done_ = 0;
  double piece_end_ = 0;
  ps_point from_;
  ps_point to_;
  bool element_ends_ = false;
  bool ok_ = true;
  uint32_t pieces_ = 0;
  bool outline_;  // all of it counts, wherever it lies
};

}  // namespace rip
