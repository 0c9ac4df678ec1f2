// Pages with images on them, and the words to write such pages with.
#pragma once

#include <random>
#include <sstream>

#include "core/boot_settings.h"
#include "core/interp/parameters/system_params.h"
#include "core/pagedev/partial_paint.h"
#include "tests/pagedev/fixture.h"

namespace rip {

using Bytes8 = std::vector<uint8_t>;
using Samples = std::vector<int>;

inline std::string str(double number) {
  char text[32];
  std::snprintf(text, sizeof text, " %.9g ", number);
  return text;
}

inline Samples random_samples(size_t count, int bits, unsigned seed = 1) {
  std::mt19937 random(seed);
  Samples samples(count);
  for (int& sample : samples) sample = int(random() >> (32 - bits));
  return samples;
}

// Rows of `row_length` samples, each beginning a byte, as a string of the language.
inline std::string packed(const Samples& samples, int bits, size_t row_length) {
  std::string digits, text = "<";
  for (size_t i = 0; i < samples.size(); ++i) {
    for (int bit = bits; bit-- > 0;) digits += char('0' + (samples[i] >> bit & 1));
    if ((i + 1) % row_length == 0) digits.append(-digits.size() % 8, '0');
  }
  for (size_t i = 0; i < digits.size(); i += 4) {
    text += "0123456789abcdef"[std::stoi(digits.substr(i, 4), nullptr, 2)];
  }
  return text + ">";
}

// Every `step`th sample from the `first` on.
inline Samples every(const Samples& samples, size_t step, size_t first) {
  Samples some;
  for (size_t i = first; i < samples.size(); i += step) some.push_back(samples[i]);
  return some;
}

// Of ImageType 1, with a sample to a unit of user space, unless `more` says otherwise: the first
// of two equal keys counts.
inline std::string image_dict(int width, int height, int bits, const std::string& more) {
  return "<< " + more + " /ImageType 1 /ImageMatrix [1 0 0 1 0 0] /Decode [0 1] /Width" +
         str(width) + "/Height" + str(height) + "/BitsPerComponent" + str(bits) + ">> ";
}

// Of ImageType 3, painted.
inline std::string masked(int interleave, const std::string& mask, const std::string& data) {
  return "<< /ImageType 3 /InterleaveType" + str(interleave) + "/MaskDict " + mask + "/DataDict " +
         data + ">> image ";
}

constexpr const char* kGray = "/ProcessColorModel /DeviceGray";
constexpr const char* kOneBit = "/ProcessColorModel /DeviceGray /ValuesPerComponent 2";
constexpr const char* kRgb = "/ProcessColorModel /DeviceRGB /InterleavingStyle 2";
constexpr const char* kCmyk = "/ProcessColorModel /DeviceCMYK /InterleavingStyle 2";

class ImagesTest : public PagesTest {
 protected:
  ImagesTest() {
    static operator_entry part = {[] { return partial_paint(); }, system_name(sys::renderbands)};
    define_operator("paintpart", part);
    // A pixel as a fill, and a string that is given once.
    run("/pixel { .25 add exch .25 add exch .5 .5 rectfill } def "
        "/once { [ exch true { dup 1 get { dup 1 false put 0 get } { pop () } ifelse } "
        "  3 1 roll 2 array astore exch /exec load ] cvx } def");
  }
  ~ImagesTest() override {
    boot_settings = {};
    system_params = {};
  }

  // All the bands of all plates. User space is device space.
  Bytes8 page(const std::string& device, const std::string& program) {
    kept_pages.clear();
    std::string outcome =
        run_and_keep("save << " + device + " /PageSize [" + str(size_) + str(size_) +
                     "] /HWResolution [72 72] /ValuesPerComponent 256 "
                     "/InterleavingStyle 1 >> setpagedevice matrix setmatrix");
    // Line by line, since a string of the language is short.
    std::istringstream lines(program);
    for (std::string line; outcome == "-save-" && std::getline(lines, line);) {
      outcome = run_and_keep(line);
    }
    EXPECT_EQ(outcome, "-save-") << program.substr(0, 600);
    EXPECT_EQ(run("showpage restore"), "");
    Bytes8 all;
    for (const KeptPage& kept : kept_pages) {
      bool planes = device.find("Style 3") != std::string::npos ||
                    device.find("Style 4") != std::string::npos;
      for (int32_t i = 0; i < (planes ? kept.parameters.at("NumColorants") : 1); ++i) {
        Bytes8 raster = kept.raster(i);
        all.insert(all.end(), raster.begin(), raster.end());
      }
    }
    return all;
  }

  // The top left corner of a gray page: '.' is paper, '#' full ink, and a digit tenths of it.
  std::string picture(int width, int height, const std::string& program) {
    Bytes8 raster = page(kGray, program);
    std::string text;
    for (int y = 0; y < height && !raster.empty(); ++y) {
      for (int x = 0; x < width; ++x) {
        int ink = raster[size_t(y * size_ + x)];
        text += ink == 0 ? '.' : ink == 255 ? '#' : char('0' + ink * 10 / 255);
      }
      text += y + 1 < height ? " " : "";
    }
    return text;
  }

  int size_ = 32;  // of the page, a multiple of 4
};

}  // namespace rip
