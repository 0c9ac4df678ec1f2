// The core's printf, where it differs from the usual one and callers rely on it.
#include "core/interp/format.h"

#include <gtest/gtest.h>

namespace rip {
namespace {

TEST(Format, Conversions) {
  EXPECT_EQ(format_text("%5s|%-5s|%.1s", "ab", "ab", "ab"), "   ab|ab   |a");
  EXPECT_EQ(format_text("%#x %#o %X %x", 255u, 8u, 255u, 0u), "0xff 010 FF 0");
  EXPECT_EQ(format_text("%+d %.3d %d %i", 5, 7, 0, -2147483647 - 1), "+5 007 0 -2147483648");
  EXPECT_EQ(format_text("%hd %u", static_cast<short>(-1), 4294967295u), "-1 4294967295");
  EXPECT_EQ(format_text("%*d|%*d|%c%%", 4, 7, -4, 7, 'x'), "   7|7   |x%");
  EXPECT_EQ(format_text("%f %g %.2f", 0.5, 1e10, 2.0 / 3), "0.5 1e+10 0.666667");
}

TEST(Format, FillsWithZerosAnywhere) {
  EXPECT_EQ(format_text("%05d", -42), "00-42");
  std::string format = "%-05d";  // not a literal: compilers object to it
  EXPECT_EQ(format_text(format.c_str(), 42), "42000");
  format = "%q %";
  EXPECT_EQ(format_text(format.c_str()), "q ");
}

}  // namespace
}  // namespace rip
