// Real profiles, and what Little CMS makes of the same colours.
#include <cmath>
#include <sstream>

#include "core/colour/cie/icc_profile_writer.h"
#include "core/colour/color_chain.h"
#include "core/graphics/gstate.h"
#include "tests/colour/managed.h"

namespace rip {
namespace {

// Colours converted by the chain are held against the answers of the Little CMS command-line tools
// for the same numbers. grid() makes the colours, chart() paints a patch for each and also runs
// them as a block, transicc() has the tool convert them through files in folder_, and compare()
// measures the gap in steps of 255. The last test goes the other way: it writes a profile from the
// current space and lets the tool read it. The tools and the profiles at these paths have to be
// installed.
const std::string kSrgb = "/usr/share/color/icc/sRGB.icc";
const std::string kGray = "/usr/share/color/icc/Gray-CIE_L.icc";
const std::string kPress = "/usr/share/scribus/profiles/ISOcoated_v2_300_bas.icc";

using Colors = std::vector<std::vector<double>>;

// Every combination of the steps.
Colors grid(const std::vector<std::vector<double>>& steps) {
  // One empty colour to extend; without it the loops would yield nothing. The last component
  // changes fastest: {0 1} and {2 3} give 02, 03, 12, 13.
  Colors colors = {{}};
  for (const std::vector<double>& values : steps) {
    Colors longer;
    for (const std::vector<double>& color : colors) {
      for (double value : values) longer.emplace_back(color).push_back(value);
    }
    colors = longer;
  }
  return colors;
}

Colors unit_grid(size_t components) {
  return grid(std::vector(components, std::vector{0.0, 0.3, 0.55, 0.8, 1.0}));
}

std::string text_of(const std::vector<double>& color, double scale = 1) {
  std::string text;
  for (double value : color) text += std::to_string(value * scale) + " ";
  return text;
}

class Judged : public ManagedTest {
 protected:
  void shell(const std::string& command) {
    ASSERT_EQ(std::system(("cd '" + folder_.path() + "' && (" + command + ") 2>said").c_str()), 0)
        << command;
  }

  Colors transicc(const std::string& options, const Colors& colors, double scale) {
    std::string input;
    // scale brings shares of 1 to the tool's range, 255 for gray and RGB or 100 for CMYK, and is 1
    // for Lab. One line goes in for each colour and one is expected back.
    for (const std::vector<double>& color : colors) input += text_of(color, scale) + "\n";
    folder_.write("in", input);
    shell("transicc -n " + options + " <in >out");
    Colors results;
    std::ifstream file(folder_.path() + "/out");
    for (std::string line; std::getline(file, line);) {
      std::istringstream numbers(line);
      results.emplace_back(std::istream_iterator<double>(numbers), std::istream_iterator<double>());
    }
    EXPECT_EQ(results.size(), colors.size());
    return results;
  }

  // A patch for each colour. Blocks, which images and shadings have, must give the same.
  std::vector<Ink> chart(const std::string& model, const std::string& setup, const Colors& colors) {
    const int channels = model == "RGB" ? 3 : 4;
    kept_pages.clear();
    EXPECT_EQ(run("<< /PageSize [" + std::to_string(4 * colors.size()) +
                  " 4] /InterleavingStyle 2 /ProcessColorModel /Device" + model +
                  " >> setpagedevice " + setup),
              "");
    std::vector<float> values;
    for (size_t i = 0; i < colors.size(); ++i) {
      run(text_of(colors[i]) + "setcolor " + std::to_string(4 * i) + " 0 4 4 rectfill");
      values.insert(values.end(), colors[i].begin(), colors[i].end());
    }
    std::vector<uint16_t> levels(colors.size() * size_t(channels));
    // This has to come before showpage, which resets the colour space to gray.
    EXPECT_TRUE(color_chain_invoke_block(*current_gstate, kFillColor, values.data(), levels.data(),
                                         int(colors.size())));
    EXPECT_EQ(run("showpage"), "");
    std::vector<Ink> patches;
    for (size_t i = 0; i < colors.size(); ++i) {
      patches.push_back(kept_pages.at(0).pixel(int(4 * i + 2), 2, channels));
      for (size_t c = 0; c < size_t(channels); ++c) {
        int level = levels[i * size_t(channels) + c];
        // CMYK levels count light and pixels count ink, so they are complements; RGB agrees
        // directly. One step is allowed for rounding.
        EXPECT_NEAR(channels == 3 ? level : 255 - level, patches[i][c], 1) << text_of(colors[i]);
      }
    }
    return patches;
  }

  // In shares of 255.
  struct Difference {
    double mean = 0, most = 0;
  };
  static Difference compare(const std::vector<Ink>& ours, const Colors& theirs, double top) {
    Difference difference;
    for (size_t i = 0; i < ours.size(); ++i) {
      for (size_t c = 0; c < ours[i].size(); ++c) {
        // A page cannot hold a value outside its range, so the tool's answer is first held between
        // 0 and 1. Then 50 of 100 becomes 127.5 of 255.
        double off = std::fabs(ours[i][c] - std::clamp(theirs.at(i).at(c) / top, 0.0, 1.0) * 255);
        difference.mean += off / double(ours.size() * ours[i].size());
        difference.most = std::max(difference.most, off);
      }
    }
    return difference;
  }

  static constexpr double kOnePercent = 2.55;
};

TEST_F(Judged, labIsSrgbWithoutADictionary) {
  // These are 150 colours, and no channel may be off by more than 2. The quotes below keep the
  // shell from expanding the stars.
  Colors colors = grid({{0, 8, 30, 50, 75, 100}, {-80, -20, 0, 15, 70}, {-70, -10, 0, 25, 90}});
  Difference off = compare(chart("RGB", "lab setcolorspace", colors),
                           transicc("-t1 -i '*Lab' -o '*sRGB'", colors, 1), 255);
  EXPECT_LE(off.most, 2);
}

TEST_F(Judged, profilesAsSpacesAndRenderingDictionaries) {
  // psicc turns the profiles into PostScript: -i makes colour spaces and -o a rendering
  // dictionary, which the programs below read with run.
  shell("psicc -i " + kSrgb + " >srgb.ps; psicc -i " + kGray + " >gray.ps; psicc -t1 -i " + kPress +
        " >press.ps; psicc -u -o " + kPress + " >to_press.ps");
  struct {
    std::string model, setup, profiles;
    size_t components;
  } const cases[] = {
      {"RGB", "(press.ps) run setcolorspace", "-t1 -i " + kPress + " -o '*sRGB'", 4},
      {"RGB", "(gray.ps) run setcolorspace", "-t1 -i " + kGray + " -o '*sRGB'", 1},
      {"CMYK", "(to_press.ps) run setcolorrendering (srgb.ps) run setcolorspace",
       "-i " + kSrgb + " -o " + kPress, 3},
      {"CMYK",
       "<< /DeviceRGB (srgb.ps) run /Black true >> setinterceptcolorspace /DeviceRGB setcolorspace",
       "-i " + kSrgb + " -o " + kPress, 3},
  };
  // The mean has to stay within one percent, 2.55; single colours may be further off. The last
  // case sets no rendering dictionary and is still held against the press profile.
  for (const auto& one : cases) {
    Colors colors = unit_grid(one.components);
    Colors theirs = transicc(one.profiles, colors, one.components == 4 ? 100 : 255);
    Difference off =
        compare(chart(one.model, one.setup, colors), theirs, one.model == "RGB" ? 255 : 100);
    EXPECT_LE(off.mean, kOnePercent) << one.setup;
  }
  EXPECT_EQ(ink("CMYK", "lab setcolorspace 100 0 0 setcolor"), (Ink{0, 0, 0, 0}));
}

TEST_F(Judged, writtenProfilesHoldWhatTheChainGives) {
  run("(%Calendar%) dup devmount pop << /Password 0 /DeviceType 51 /Enable true >> setdevparams");
  // The size is checked to the byte, and xyz works out the expected values by hand. In the ABC
  // case the first component runs to 2 and the matrix gives Y half of it, so Y is c[0]; X is half
  // of the second and Z a quarter of the third. In the tables 0x33 is 0.2, hence the fifths, and a
  // side with one entry makes its component count for nothing.
  struct {
    std::string space;
    size_t components, size;
    std::vector<double> (*xyz)(const std::vector<double>&);
  } const cases[] = {
      {"[/CIEBasedA << /WhitePoint D50 /MatrixA D50 /DecodeA {dup mul} >>]", 3, 4798,
       [](auto& c) {
         return std::vector{.9642 * c[0] * c[0], c[0] * c[0], .8249 * c[0] * c[0]};
       }},
      {"[/CIEBasedABC << /WhitePoint D50 /BlackPoint [0 0.01 0] /RangeABC [0 2 0 1 0 1] "
       "/MatrixABC [0 0.5 0 0.5 0 0 0 0 0.25] >>]",
       3, 4830,
       [](auto& c) {
         return std::vector{c[1] / 2, c[0], c[2] / 4};
       }},
      {"[/CIEBasedDEF << /WhitePoint D50 /Table [2 2 1 [<000000 003300> <ff0000 ff3300>]] >>]", 3,
       4798,
       [](auto& c) {
         return std::vector{c[0], c[1] / 5, 0.0};
       }},
      {"[/CIEBasedDEFG << /WhitePoint D50 /Table [1 2 1 2 [[<000000 000033> <ff0000 ff0033>]]] >>]",
       4, 348 + 39446,
       [](auto& c) {
         return std::vector{c[1], 0.0, c[3] / 5};
       }},
  };
  for (const auto& one : cases) {
    ASSERT_EQ(run(one.space + " setcolorspace"), "");
    std::string profile;
    auto keep = [&](uint8_t byte) { return profile += char(byte), true; };
    ASSERT_TRUE(icc_write_cie_profile(*current_gstate, kFillColor, true, keep)) << one.space;
    EXPECT_EQ(profile.size(), one.size);
    folder_.write("own.icc", profile);
    Colors colors = grid(std::vector(one.components, std::vector{0.0, 0.25, 0.875}));
    Colors theirs = transicc("-t1 -i own.icc -o '*XYZ'", colors, one.components == 4 ? 100 : 255);
    for (size_t i = 0; i < theirs.size(); ++i) {
      for (size_t c = 0; c < 3; ++c) {
        EXPECT_NEAR(theirs[i].at(c) / 100, one.xyz(colors[i])[c], 0.002) << one.space;
      }
    }
  }
  size_t bytes = 0;
  // The DEFG space of the last case is still current; false makes 21871 bytes where true made
  // 39794.
  EXPECT_TRUE(icc_write_cie_profile(*current_gstate, kFillColor, false,
                                    [&](uint8_t) { return ++bytes > 0; }));
  EXPECT_EQ(bytes, 348 + 21523);
  // The sink takes four bytes and refuses the fifth, bringing the count from 348 + 21523 down to
  // 348 + 21518. The writer must stop there and report it.
  EXPECT_FALSE(write_icc_desc_tag([&](uint8_t) { return --bytes > 348 + 21518; }));
  EXPECT_EQ(bytes, 348 + 21518);
  run("lab setcolorspace");
  // A Lab space is refused before the first byte, so the sink can be null.
  EXPECT_FALSE(icc_write_cie_profile(*current_gstate, kFillColor, true, nullptr));
  EXPECT_EQ(pending_error, PsError::undefined);
}

}  // namespace
}  // namespace rip
