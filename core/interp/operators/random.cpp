// The random numbers of programs, of screens and of smooth shading.
#include "core/interp/operators/random.h"

#include <bit>

#include "core/interp/errors.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"

namespace rip {
namespace {

// Keeps three generators whose states are separate, so that drawing from one leaves the others
// where they were. The `rand` operator steps `seed` by a multiplication modulo kModulus, and
// `srand`, `rrand` and random_seed_reset set or read that same `seed`. The uniform generator steps
// its own 32-bit word, and the two-dimensional sequence keeps one 30-bit fraction for x and one
// for y.
constexpr int32_t kModulus = 2147483647;

int32_t seed = 1;
uint32_t uniform_state = 0;
uint32_t sobol_x = 0;
uint32_t sobol_y = 0;

// Direction numbers as 30-bit fractions.
constexpr uint32_t kSobolX[30] = {
    0x20000000, 0x30000000, 0x28000000, 0x3C000000, 0x22000000, 0x33000000, 0x2A800000, 0x3FC00000,
    0x20200000, 0x30300000, 0x28280000, 0x3C3C0000, 0x22220000, 0x33330000, 0x2AAA8000, 0x3FFFC000,
    0x20002000, 0x30003000, 0x28002800, 0x3C003C00, 0x22002200, 0x33003300, 0x2A802A80, 0x3FC03FC0,
    0x20202020, 0x30303030, 0x28282828, 0x3C3C3C3C, 0x22222222, 0x33333333};
constexpr uint32_t kSobolY[30] = {
    0x20000000, 0x10000000, 0x38000000, 0x2C000000, 0x1A000000, 0x3D000000, 0x21800000, 0x13C00000,
    0x3A200000, 0x2D100000, 0x19B80000, 0x3FEC0000, 0x203A0000, 0x102D0000, 0x38198000, 0x2C3FC000,
    0x1A202000, 0x3D101000, 0x21B83800, 0x13EC2C00, 0x3A3A1A00, 0x2D2D3D00, 0x1999A180, 0x3FFFD3C0,
    0x20001A20, 0x10003D10, 0x380021B8, 0x2C0013EC, 0x1A003A3A, 0x3D002D2D};

}  // namespace

void random_seed_reset() {
  seed = 1;
}

double uniform_random() {
  // Unsigned arithmetic wraps, so this counts modulo 2^32.
  uniform_state = uniform_state * 2147001325u + 715136305u;
  // Halving leaves 31 bits, so the largest result is (2^31 - 1) / 2^31, still below 1.
  return (uniform_state / 2) * 0x1p-31;
}

void sobol_next(int32_t n, double& x, double& y) {
  if (n < 0) {
    sobol_x = static_cast<uint32_t>(x * 0x1p30);
    sobol_y = static_cast<uint32_t>(y * 0x1p30);
    return;
  }
  // The number of trailing one bits picks the direction: n = 0, 1, 2, 3 give 0, 1, 0, 2. One
  // exclusive-or per axis then leads from each point to the next, so callers must pass n without
  // gaps. At 2^30 - 1 the index would be 30, past the end of the tables.
  int direction = std::countr_one(static_cast<uint32_t>(n));
  sobol_x ^= kSobolX[direction];
  sobol_y ^= kSobolY[direction];
  x = sobol_x * 0x1p-30;
  y = sobol_y * 0x1p-30;
}

namespace op {

// seed * 16807 mod 2^31 - 1.
bool rand() {
  // The place is made first, so that `seed` stays as it was when the push fails.
  if (!push_integer(0)) return false;
  seed = static_cast<int32_t>(int64_t{seed} * 16807 % kModulus);
  operand(0) = ps_integer(seed);
  return true;
}

bool srand() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  if (!operand(0).is(PsType::integer)) return raise_error(PsError::typecheck);
  int32_t value = operand(0).integer;
  // The generator needs a seed from 1 to kModulus - 1.
  if (value < -(kModulus - 2)) value += kModulus - 1;
  // Zero becomes 1 and -5 becomes 6. The step before keeps this subtraction in range: -2147483647
  // is first raised to -1 and ends as 2.
  if (value < 1) value = 1 - value;
  seed = value == kModulus ? kModulus - 1 : value;
  pop_operands(1);
  return true;
}

bool rrand() {
  return push_integer(seed);
}

}  // namespace op
}  // namespace rip
