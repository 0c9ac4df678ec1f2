// What the coders of bands make of them, and what they say to data that is no band.
#include "core/pagedev/buffers/band_compression.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "core/host_services.h"

namespace rip {
namespace {

using BandBytes = std::vector<uint8_t>;

class BandCompression : public testing::Test {
 protected:
  BandCompression() {
    host_services.alert = [this](std::string_view text) { alerts += text; };
  }
  ~BandCompression() override {
    host_services.alert = {};
    set_compress_mode(kCompressBytes);
  }

  // As one line, so that nothing is differenced.
  static BandBytes compress(const BandBytes& band) { return compress(band, band.size()); }
  static BandBytes compress(const BandBytes& band, size_t row_bytes, size_t capacity = 0) {
    BandBytes coded(capacity ? capacity : 2 * band.size() + 100);
    coded.resize(compress1PageBuffer(band, row_bytes, coded).value_or(0));
    return coded;
  }

  std::string alerts;
};

TEST_F(BandCompression, GivesTheBytesThatOtherReadersKnow) {
  const std::pair<BandBytes, BandBytes> kCases[] = {
      {BandBytes(100, 0), {0x07, 0xFB, 0x64, 0xFF}},
      {{0, 0, 0, 5, 0, 0, 0, 0}, {0x07, 0x00, 0x05, 0xFB, 0x04, 0xFF}},
      {{0, 0, 0, 5, 7, 8, 9, 10}, {0x07, 0x4C, 5, 7, 8, 0xCA, 9, 10, 0xFF, 0xA3}},
      {BandBytes(300, 0xFF), {0x07, 0xFE, 0x2C, 0x01, 0xFF, 0xA3}},
      // Nine bytes, four of them not zero: a mask for each eight.
      {{1, 0, 0, 2, 0, 0, 3, 0, 4, 5}, {0x07, 0xA0, 0x49, 1, 2, 3, 0x01, 4, 0xC9, 5, 0xFF, 0xA3}},
  };
  for (const auto& [band, coded] : kCases) EXPECT_EQ(compress(band), coded);

  BandBytes same(40, 0x12), expected = {0x07, 0xEF};
  expected.insert(expected.end(), 39, 0x12);
  expected.insert(expected.end(), {0xC9, 0x12, 0xFF});
  EXPECT_EQ(compress(same), expected);

  set_compress_mode(kCompressWords);
  BandBytes words(80000, 0x55);
  EXPECT_EQ(compress(words),
            BandBytes({0, 0, 0xF7, 0xFF, 0x55, 0x55, 0x45, 0x9C, 0x55, 0x55, 0, 0x80}));
}

// Bands of every texture and of sizes around the limits of runs and literals.
TEST_F(BandCompression, ComesBackAsItWas) {
  std::mt19937 random(1);
  for (int mode : {kCompressWords, kCompressBytes}) {
    for (int round = 0; round < 2000; ++round) {
      size_t row = 4 * (1 + random() % 40), lines = 1 + random() % 60;
      if (round % 100 == 0) row = 70000;
      BandBytes band(row * lines);
      unsigned busy = random() % 101;
      for (size_t i = 0; i < band.size();) {
        size_t run = random() % 100 < busy ? 1 : random() % 400;
        auto value = static_cast<uint8_t>(run > 1 ? -int(random() % 2) : random());
        for (; run > 0 && i < band.size(); --run) band[i++] = value;
      }
      set_compress_mode(mode);
      BandBytes coded = compress(band, row), back(band.size(), 0xAA);
      ASSERT_EQ(coded.size() % 2, 0u);
      ASSERT_EQ(coded[0], mode);
      ASSERT_TRUE(decompress1PageBuffer(coded, row, back)) << alerts;
      ASSERT_EQ(back, band) << "round " << round;
      // In less room it either fits as well or isn't stored.
      size_t room = 1 + random() % coded.size();
      BandBytes shorter = compress(band, row, room);
      if (!shorter.empty()) {
        EXPECT_EQ(shorter, coded);
      }
    }
  }
}

TEST_F(BandCompression, RefusesWhatIsNoBand) {
  const BandBytes kDamaged[] = {
      {},
      {7},
      {7, 0xFF},                        // nothing
      {7, 0xFB, 99, 0xFF},              // too little
      {7, 0xFB, 101, 0xFF},             // too much
      {7, 0xFB, 100},                   // no end
      {7, 0xFC, 100},                   // half a count
      {7, 0xFA, 0xFB, 100, 0xFF},       // a code that does not exist
      {7, 0xFB, 90, 0xD2, 1, 2, 3},     // a literal that is cut short
      {7, 0xFB, 92, 0x9F, 0xFF, 1, 2},  // bytes that a mask promises
      {0, 0},
      {0, 0, 0x00, 0x80},
      {0, 0, 0xFF, 0xFF, 1, 1, 0x00, 0x80},  // a repeat that is too long
      {0, 0, 0xFF, 0x7F, 1, 1, 0x00, 0x80},  // a literal that is
      {0, 0, 0x30, 0x80},                    // a repeat of nothing
      {1, 0},
      {9, 9, 9},
  };
  for (const BandBytes& coded : kDamaged) {
    BandBytes band(100);
    alerts.clear();
    EXPECT_FALSE(decompress1PageBuffer(coded, 100, band));
    EXPECT_NE(alerts, "");
  }
  // Whatever the data is, it stays within the band; the sanitizers watch.
  std::mt19937 random(2);
  for (int round = 0; round < 20000; ++round) {
    BandBytes coded(2 + random() % 60), band(random() % 300);
    for (uint8_t& byte : coded) byte = static_cast<uint8_t>(random());
    coded[0] = random() % 2 ? 7 : 0;
    static_cast<void>(decompress1PageBuffer(coded, 4, band));
  }
}

TEST_F(BandCompression, ModesWithoutACoder) {
  set_compress_mode(1);
  EXPECT_EQ(compress(BandBytes(100, 0))[0], kCompressWords);
  EXPECT_EQ(compress(BandBytes(100, 0))[0], kCompressWords);
  EXPECT_EQ(alerts, "compress1PageBuffer() - Bad compression mode 1");  // once
  set_compress_mode(4);
  EXPECT_TRUE(compress(BandBytes(100, 0)).empty());
}

}  // namespace
}  // namespace rip
