// Orders in which the pixels of every tone lie evenly spread, and in no pattern.
#pragma once

#include <cstdint>
#include <vector>

namespace rip {

// How far a pixel keeps others away in the middle tones: what is left of that, in 65536ths, with
// every step of the squared distance.
enum class NoiseReach : uint32_t { close = 35500, smooth = 52477 };

// The pixels of a square that repeats, as y * side + x. The side is at least 16. The same arguments
// give the same order on every machine.
std::vector<uint32_t> blue_noise_order(int32_t side, uint32_t seed, NoiseReach reach);

}  // namespace rip
