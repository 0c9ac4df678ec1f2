// Two judges of the graph's results: samples, and Clipper. Each answers what is wrong, or nothing.
#pragma once

#include <polyclipping/clipper.hpp>
#include <string>

#include "tests/trapper/support/figures.h"

namespace rip::plugin::trapper {

enum class SetOperation { unite, intersect, subtract };
constexpr SetOperation kSetOperations[] = {SetOperation::unite, SetOperation::intersect,
                                           SetOperation::subtract};

PathRef apply(SetOperation operation, const Figure& a, const Figure& b);

// For figures without curves. Samples lie on a grid and close to both sides of the edges.
std::string judge_by_samples(SetOperation operation, const Figure& a, const Figure& b,
                             const Figure& result);
std::string judge_by_clipper(SetOperation operation, const Figure& a, const Figure& b,
                             const Figure& result);
// Runs the graph in its mode for traps, with areas laid over the result, and for common edges, and
// looks at both sides of each edge.
std::string judge_trap_edges(const Figure& lower, const Figure& upper, const Figure& between,
                             const Figure& above);
std::string judge_common_edges(const Figure& a, const Figure& b);

constexpr double kClipperUnits = 1 << 24;
ClipperLib::Paths to_clipper(const Rings& rings);
// Of what just one of the two covers, by the nonzero rule.
double area_of_difference(const ClipperLib::Paths& a, const ClipperLib::Paths& b);

}  // namespace rip::plugin::trapper
