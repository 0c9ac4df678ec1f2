// The inverse cosine transform as a sum of basis functions: compressed images have few coefficients
// in a block, and what is not there costs nothing.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "core/devices/filters/jpeg/jpeg.h"

namespace rip::jpeg {

namespace {

// The basis function of each zigzag position, row by row, in units of 2^-16.
struct Basis {
  alignas(32) uint32_t values[64][64];

  Basis() {
    for (int k = 0; k < 64; ++k) {
      int v = kZigzag[k] / 8;
      int u = kZigzag[k] % 8;
      double scale =
          65536.0 / 4 * (u ? 1 : std::numbers::sqrt2 / 2) * (v ? 1 : std::numbers::sqrt2 / 2);
      for (int y = 0; y < 8; ++y) {
        for (int x = 0; x < 8; ++x) {
          double value = scale * std::cos((2 * x + 1) * u * std::numbers::pi / 16) *
                         std::cos((2 * y + 1) * v * std::numbers::pi / 16);
          values[k][8 * y + x] = static_cast<uint32_t>(std::lround(value));
        }
      }
    }
  }
};
const Basis kBasis;

[[gnu::always_inline]] inline void add_multiple(uint32_t* __restrict sums,
                                                const uint32_t* __restrict basis, uint32_t value) {
  for (int i = 0; i < 64; ++i) sums[i] += value * basis[i];
}

#if defined(__x86_64__)
// Most of a photograph's time goes here, and the oldest of these processors can't multiply whole
// vectors of words. The sums are the same.
[[gnu::target("avx2")]] void add_multiple_wide(uint32_t* __restrict sums,
                                               const uint32_t* __restrict basis, uint32_t value) {
  add_multiple(sums, basis, value);
}
#endif

}  // namespace

void InverseDct::start(uint32_t dc) {
  sums_.fill(dc * 8192);
}

void InverseDct::add(int zigzag, uint32_t value) {
  const uint32_t* basis = kBasis.values[zigzag];
#if defined(__x86_64__)
  if (__builtin_cpu_supports("avx2")) return add_multiple_wide(sums_.data(), basis, value);
#endif
  add_multiple(sums_.data(), basis, value);
}

void InverseDct::output(uint8_t* samples, size_t stride) const {
  constexpr uint32_t kMiddle = (128u << 16) + 32768;  // with the rounding
  for (int y = 0; y < 8; ++y, samples += stride) {
    for (int x = 0; x < 8; ++x) {
      int32_t sample = static_cast<int32_t>(sums_[8 * y + x] + kMiddle) >> 16;
      samples[x] = static_cast<uint8_t>(std::clamp(sample, 0, 255));
    }
  }
}

}  // namespace rip::jpeg
