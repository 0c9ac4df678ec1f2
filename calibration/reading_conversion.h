// Between what an instrument reads and the light that a patch gives, by one of a profile's tables.
// A level is the light that a patch was asked for; for both, 0 is full ink and 1 paper.
#pragma once

#include <span>
#include <vector>

#include "calibration/calprofile.h"

namespace rip {

struct CurvePoint {
  float x, y;
  bool operator==(const CurvePoint&) const = default;
};
using CurvePoints = std::vector<CurvePoint>;
CurvePoints curve_points(const ProfilePairs& pairs);

// From x to y and back, along straight lines; beyond an end its value holds. Fewer than two points
// change nothing.
double forward_lookup(std::span<const CurvePoint> curve, double x);
double inverse_lookup(std::span<const CurvePoint> curve, double y);

class ReadingConversion {
 public:
  static constexpr double kLeastContrast = 0.001;  // between the densities of solid and paper

  // `solid` takes the place of the table's density of a solid, unless it is 0.
  ReadingConversion(const calprofile_conversion_table& table, float solid);

  double reading_of(double light) const;
  double light_of(double reading) const;
  // For a relative table: between a reading and how far that is from the level's own.
  double made_relative(double reading, double level) const { return reading - nominal(level); }
  double made_absolute(double reading, double level) const { return reading + nominal(level); }

  const CurvePoints& points() const { return points_; }
  double paper_density() const { return paper_; }
  double solid_density() const { return solid_; }

  const bool relative, subtracts_paper, murray_davies;

 private:
  double nominal(double level) const;

  CurvePoints points_;
  double paper_, solid_;
};

}  // namespace rip
