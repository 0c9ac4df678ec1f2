/*
 * Checks the conversion of doubles to text and back. real_to_text is held first against exact
 * strings, for the cases where its rules are its own, and then against snprintf over pseudo-random
 * values. read_real is checked for two results at once, the number of characters it takes and the
 * value it stores.
 */
#include "framework/real_text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <random>

namespace rip {
namespace {

// An empty style acts as 'g' with 6 digits, so 999999.5 rounds up to a seventh digit and turns
// into 1e+06. Tiny values print as zero too: -1e-38 does, -1.2e-38 does not.
TEST(RealText, Styles) {
  struct {
    double value;
    RealStyle style;
    const char* text;
  } cases[] = {
      {0.5, {}, "0.5"},
      {100, {}, "100"},
      {1e6, {}, "1e+06"},
      {999999.5, {}, "1e+06"},
      {0.0001, {}, "0.0001"},
      {0.00001, {}, "1e-05"},
      {0.00009999999, {}, "0.0001"},
      {-2.5, {'g', 6, false, '+'}, "-2.5"},
      {2.5, {'g', 6, false, '+'}, "+2.5"},
      {1, {'g', 6, true}, "1.00000"},
      {1, {'f', 0, true}, "1."},
      {12345, {'g', 0}, "1e+04"},
      {12345, {'G', 2}, "1.2E+04"},
      {1e100, {'e'}, "1.000000e+100"},
      {1234.5, {'E', 2}, "1.23E+03"},
      {0, {'e'}, "0.000000e+00"},
      // Halves go away from zero, also where they are the first digit that is not printed.
      {0.5, {'f', 0}, "1"},
      {2.5, {'f', 0}, "3"},
      {0.4999, {'f', 0}, "0"},
      {0.125, {'f', 2}, "0.13"},
      {100000.5, {}, "100001"},
      {99.96, {'f', 1}, "100.0"},
      {0.006, {'f', 2}, "0.01"},
      {0.0006, {'f', 2}, "0.00"},
      // What prints as zero has no minus.
      {-0.0, {}, "0"},
      {-0.001, {'f', 2}, "0.00"},
      {-1e-38, {}, "0"},
      {-1.2e-38, {}, "-1.2e-38"},
      {-HUGE_VAL, {}, "-inf"},
      {-NAN, {'G'}, "NAN"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(real_to_text(c.value, c.style), c.text) << c.value << ' ' << c.style.conversion;
  }
  // 301 digits stand before the point of 1e300, then come the point and the 2000 decimals asked
  // for.
  EXPECT_EQ(real_to_text(1e300, {'f', 2000}).size(), 301u + 1 + 2000);
}

// Away from exact halves, which these numbers don't meet, the C library agrees digit for digit.
TEST(RealText, AgreesWithTheLibrary) {
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> power(-30, 300);
  for (int i = 0; i < 20000; ++i) {
    char letter = "efgG"[i % 4];
    // For 'f' the exponent lies between -10 and 0, which keeps the values at 1.3 or less in size.
    double exponent = letter == 'f' ? -std::fabs(power(random)) / 30 : power(random);
    double value = std::pow(10, exponent) * (i % 3 ? 1.1 : -1.3);
    // The periods 4, 3 and 13 share no factor, so 156 turns pair each letter with both signs and
    // each precision from 0 to 12.
    int precision = i % 13;
    char format[] = {'%', '.', '*', letter, 0};
    char expected[400];
    snprintf(expected, sizeof expected, format, precision, value);
    // The library keeps the minus of "-0.00" and real_to_text drops it, so texts without a nonzero
    // digit are passed over.
    if (std::string(expected).find_first_of("123456789") == std::string::npos) continue;
    ASSERT_EQ(real_to_text(value, {letter, precision}), expected) << format << precision;
  }
}

// An exponent counts only with digits behind it, so "1e+" uses 1 character. One too long for an
// integer is still taken whole and ends in infinity or 0.
TEST(RealText, Reading) {
  struct {
    const char* text;
    size_t used;
    double value;
  } cases[] = {
      {"1.5 ", 3, 1.5},
      {"-.5", 3, -0.5},
      {"+1.", 3, 1},
      {"1e5x", 3, 1e5},
      {"1e+", 1, 1},
      {"1E-2", 4, 0.01},
      {"1,5", 1, 1},
      {".", 0, 0},
      {"-", 0, 0},
      {"", 0, 0},
      {"e5", 0, 0},
      {"inf", 0, 0},
      {"0x10", 1, 0},
      {"1e999", 5, HUGE_VAL},
      {"-1e999", 6, -HUGE_VAL},
      {"1e-999", 6, 0},
      {"0.0001e99999999999999999999", 27, HUGE_VAL},
      {"10000e-99999999999999999999", 27, 0},
  };
  for (const auto& c : cases) {
    double value = 0;
    EXPECT_EQ(read_real(c.text, value), c.used) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
  }
  double value;
  EXPECT_EQ(read_real(std::string(400, '9'), value), 400u);
  EXPECT_EQ(value, HUGE_VAL);
  // 1e-401 is below the smallest double, yet all 403 characters count as read.
  EXPECT_EQ(read_real("0." + std::string(400, '0') + "1", value), 403u);
  EXPECT_EQ(value, 0);
}

}  // namespace
}  // namespace rip
