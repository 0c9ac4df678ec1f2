// The MD5 message digest of RFC 1321.
#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace rip {

std::array<uint8_t, 16> md5_digest(std::span<const uint8_t> input);

}  // namespace rip
