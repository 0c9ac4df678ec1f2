// The random numbers of programs, of screens and of smooth shading: three generators, so that none
// changes what another draws.
#pragma once

#include <cstdint>

namespace rip {

// Back to the seed that `rand` starts from.
void random_seed_reset();

// Evenly spread over [0, 1).
double uniform_random();

// The next point of a two-dimensional sequence that fills the unit square evenly: `n` counts from 0
// and stays below 2^30 - 1. A negative n starts the sequence at (x, y).
void sobol_next(int32_t n, double& x, double& y);

}  // namespace rip
