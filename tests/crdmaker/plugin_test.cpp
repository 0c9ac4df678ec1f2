// The plug-in through its entry point, and the tables that it writes.
#include <gmock/gmock.h>

#include <functional>
#include <numeric>
#include <set>
#include <sstream>

#include "core/host_services.h"
#include "host/plugins/render_styles.h"
#include "tests/crdmaker/made_device.h"
#include "tests/tools/places.h"

namespace rip::plugin::crdmaker {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Crdmaker : public testing::Test {
 protected:
  void SetUp() override {
    // The lambda holds this, so TearDown has to take it out before the fixture goes.
    host_services.monitor = [this](std::string_view text) { said_ += text; };
    plugin_ = TypedPlugin::load(in_build("dv/"), "Crdgen/", "crdmaker.i32",
                                PluginKind::colour_rendering, said_);
    ASSERT_TRUE(plugin_) << said_;
  }
  void TearDown() override {
    render_styles_forget();
    host_services.monitor = {};
  }

  // Deciphered; empty after a failure.
  std::string generate(const crd_request& request, size_t buffer_size = 5000) {
    // The same block goes into each call, and its state tells how far the generation has come. It
    // is noted before the call, so the list starts with 0 and shows the way taken.
    CrdGenerateBlock step = {.request = &request, .time = "2026/01/02/03/04/05", .oem_number = 7};
    states_.clear();
    bool good = true;
    while (good && !step.complete) {
      states_.push_back(step.state);
      good = plugin_->call(Selector::crd_generate, &step) == 0;
    }
    std::string text, buffer(buffer_size, 0);
    for (int64_t full = 0, complete = 0; good && !complete;) {
      CrdWriteBlock block = {&request, buffer.data(), std::ssize(buffer), &full, &complete};
      good = plugin_->call(Selector::crd_write, &block) == 0;
      if (full || complete) text.append(buffer, 0, size_t(block.bytes));
    }
    // Release follows a failure too, and has to succeed then as well.
    CrdReleaseBlock release = {&request};
    EXPECT_EQ(plugin_->call(Selector::crd_release, &release), 0);
    return good ? deciphered(text) : "";
  }

  // As amounts of ink.
  static std::vector<Inks> entries(const std::string& text) {
    // Words below six characters are brackets. Six digits are light in RGB and get inverted, so
    // ff0000 becomes 0, 1, 1; eight are inks as they stand. An empty text makes substr throw, so a
    // failed generation can't pass for an empty table.
    std::istringstream words(text.substr(text.find("[\n  <")));
    std::vector<Inks> table;
    for (std::string word; words >> word && word != "]";) {
      if (word.size() < 6) continue;
      Inks& inks = table.emplace_back();
      for (size_t ink = 0; 2 * ink < word.size(); ++ink) {
        const int byte = std::stoi(word.substr(2 * ink, 2), nullptr, 16);
        inks[ink] = (word.size() == 6 ? 255 - byte : byte) / 255.0;
      }
    }
    return table;
  }

  std::unique_ptr<TypedPlugin> plugin_;
  std::string said_;
  std::vector<int64_t> states_;
};

TEST_F(Crdmaker, ItOffersFourStylesWithTheirKeys) {
  ASSERT_TRUE(render_styles_register(*plugin_));
  std::string listed;
  for (const RenderStyle& style : render_style_list()) {
    // A value takes four bytes, so 48 bytes are twelve values. The ninth key and the last one
    // stand for the rest of the list.
    listed += style.name + " " + std::to_string(4 * style.config.values.size()) + " " +
              style.config.keys[8].key + " " + style.config.keys.back().key + "\n";
    EXPECT_EQ(style.version.size(), 24u);
  }
  EXPECT_EQ(listed,
            "Absolute Colorimetric 48 /MappingBias /SaturationMapLEnd\n"
            "Perceptual 64 /MappingBias /SaturationCompression\n"
            "Relative Colorimetric 56 /LuminanceThreshold /LuminanceCompression\n"
            "Saturation 52 /MappingBias /NumberOfColours\n");
  for (int selector : {15, 20, 31, 299, 306}) EXPECT_FALSE(plugin_->supports(Selector(selector)));
  // A host it can't work with gets a proper answer, with compatible left false, and not an error.
  IdentifyBlock old = {.major = 14, .minor = 9};
  EXPECT_TRUE(plugin_->call(Selector::identify, &old) == 0 && !old.compatible);
}

TEST_F(Crdmaker, TheTextIsTheSameForAnyBuffer) {
  const Measured device({.inks = 3, .table = {2, 2, 3}});
  const Request request(device, kSaturation);
  const std::string text = generate(request);
  // Without emulation the states 1 to 3 are passed over. They come up in the proof below, which in
  // turn skips 4.
  EXPECT_THAT(states_, ElementsAre(0, 4, 5));
  EXPECT_THAT(text, testing::StartsWith("16 dict begin\n"));
  EXPECT_THAT(text, HasSubstr("  /XUID [124 7 1 753674 11045 707738 13269 32770] def\n"));
  EXPECT_THAT(text, HasSubstr("{ { -128.000000 0 127.000000 2 } //abcop } bind] def\n"));
  // Two times two rows of three entries, for a table of 2, 2, 3. The procedure behind them cuts
  // each component to five levels: 0.7 / 0.2 is truncated to 3 and gives 0.75. Exactly 1 is left
  // alone, as it would become 5 * 0.25 = 1.25.
  EXPECT_THAT(text, testing::ContainsRegex(
                        "/RenderTable \\[2 2 3 \\[\n(  <(( [0-9a-f]{6}){3}\n   ){2} >\n){2}    ] 3 "
                        "\\{ dup 1.0 lt \\{ 0.200000 div truncate 0.250000 mul } if } bind "));
  // Measured doesn't set relative_white, so no entry for it may appear.
  EXPECT_THAT(text, testing::Not(HasSubstr("Relative")));
  EXPECT_THAT(text, testing::EndsWith("end\ncurrentfile closefile\n"));

  const Measured larger(MadeDevice{});
  const Request again(larger, kPerceptual);
  const std::string whole = generate(again, 1 << 20);
  // A buffer of one byte breaks off inside every word, so the writer has to be able to go on from
  // any character.
  for (size_t size : {1, 7, 8096}) EXPECT_EQ(generate(again, size), whole) << size;
}

TEST_F(Crdmaker, TheAnalysisIsEmpty) {
  const Measured device(MadeDevice{});
  const Request request(device, kAbsolute);
  char text[11];
  CrdAnalysisBlock block = {&request, text, 10, {0.3, 0.2, 0.1}};
  EXPECT_EQ(plugin_->call(Selector::crd_analyse, &block), 0);
  // Ten bytes are refused and eleven are enough, though the text takes six with its end. The
  // refusal is told by too_small; the call itself still succeeds.
  EXPECT_TRUE(plugin_->call(Selector::crd_analysis, &block) == 0 && block.too_small);
  block.size = 11;
  EXPECT_TRUE(plugin_->call(Selector::crd_analysis, &block) == 0 && !block.too_small);
  EXPECT_STREQ(text, "<<\n>>");
}

TEST_F(Crdmaker, WhatIsRefusedIsSaidInOneLine) {
  const auto without_solids = [](Measured& m, Request&) {
    // The grid stays complete with 0, 0.5 and 0.95, so only the missing full ink is left as a
    // reason.
    for (double& amount : m.amounts) amount = std::min(amount, 0.95);
  };
  // Each case spoils one thing in a request that is otherwise in order. Patch 56 has none of the
  // third ink, and 0.01 takes it off the grid. NAN fails every ordered comparison, so the range
  // check has to be put in a way that still refuses it.
  const std::pair<std::function<void(Measured&, Request&)>, const char*> cases[] = {
      {[](Measured& m, Request&) { m.patch_count = 15; }, "too few patches"},
      {[](Measured& m, Request&) { --m.patch_count; }, "no full grid"},
      {[](Measured& m, Request&) { m.amounts[4 * 56 + 2] += 0.01; }, "no full grid"},
      {without_solids, "to full ink"},
      {[](Measured& m, Request&) { m.paper_patch = -1; }, "no white patch"},
      {[](Measured& m, Request&) { m.colour_space = 1; }, "neither"},
      {[](Measured& m, Request&) { m.colours[7] = NAN; }, "not from 0 to 1"},
      {[](Measured& m, Request&) { m.media_white[1] = 0; }, "no white"},
      {[](Measured& m, Request&) { m.date = "2026/13/01/00/00/00"; }, "no date"},
      {[](Measured& m, Request&) { m.table_size[0] = 1; }, "below 2"},
      {[](Measured& m, Request&) { m.table_size[1] = m.table_size[2] = 128; }, "too large"},
      {[](Measured& m, Request&) { m.black_generation = "medium"; }, "no black generation"},
      {[](Measured&, Request& r) { r.style = 4; }, "no such render style"},
      {[](Measured&, Request& r) { r.set("/Hull", 2); }, "/Hull"},
      {[](Measured&, Request& r) { r.set("/KTableSize", 1); }, "/KTableSize"},
      {[](Measured&, Request& r) { r.set("/SaturationMapLStart", 0.85); }, "/SaturationMapLEnd"},
      {[](Measured&, Request& r) { r.set("/SaturationThreshold", 0.96); }, "above 0.95"}};
  for (const auto& [spoil, reason] : cases) {
    Measured device({.steps = 3});
    Request request(device, kPerceptual);
    spoil(device, request);
    said_.clear();
    EXPECT_EQ(generate(request), "") << reason;
    EXPECT_THAT(said_, HasSubstr(reason));
    // A single line end means that the refusal is said once, and not again on the way out.
    EXPECT_EQ(std::ranges::count(said_, '\n'), 1);
  }
  // Three inks in two steps give 8 patches, fewer than the 15 that are refused for four inks, so
  // the least number depends on the inks. A threshold of exactly 0.95 is still taken.
  const Measured smallest({.inks = 3, .steps = 2});
  Request request(smallest, kPerceptual);
  request.set("/SaturationThreshold", 0.95);
  EXPECT_NE(generate(request), "");
}

TEST_F(Crdmaker, NoEntryExceedsTheLimit) {
  const Measured device(MadeDevice{});
  for (double limit : {3.0, 2.5, 1.5}) {
    Request request(device, kRelative);
    request.maximum_ink = limit;
    double most = 0;
    for (const Inks& inks : entries(generate(request))) {
      most = std::max(most, std::accumulate(inks.begin(), inks.end(), 0.0));
    }
    // Entries are bytes, so rounding must not carry them past the limit: 2.5 is 637.5 / 255, and a
    // sum of 638 would be over. The lower bound makes sure that the limit is reached, and not just
    // kept by printing too little.
    EXPECT_LE(most, limit + 1e-9);
    EXPECT_GT(most, limit - 0.02);
  }
}

TEST_F(Crdmaker, EveryKeyHasItsEffect) {
  const Measured device({.steps = 4});
  const std::pair<const char*, double> changes[] = {{"", 0},
                                                    {"/LDRange", 5},
                                                    {"/RGRange", 5},
                                                    {"/BYRange", 5},
                                                    {"/KTableSize", 9},
                                                    {"/BlackThreshold", 30},
                                                    {"/KFactor", 0},
                                                    {"/CRDType", 1},
                                                    {"/MappingBias", 1},
                                                    {"/MappingBias", -0.5},
                                                    {"/SaturationMapType", 1},
                                                    {"/SaturationMapLStart", 0.5},
                                                    {"/SaturationMapLEnd", 0.4},
                                                    {"/LuminanceThreshold", 2},
                                                    {"/LuminanceCompression", 1},
                                                    {"/SaturationThreshold", 0.6},
                                                    {"/SaturationCompression", 1}};
  std::set<std::vector<Inks>> tables;
  for (const auto& [key, value] : changes) {
    Request request(device, kPerceptual);
    // The base gives the keys something to act on: the limit brings in the replacement of gray by
    // black, and the overrides are shares that the ranges scale. The empty name stands for this
    // base itself.
    request.maximum_ink = 2.6;
    request.manual_override_ld = request.manual_override_rg = request.manual_override_by = 0.3;
    request.set("/KTableSize", 16);
    request.set(key, value);
    // insert says false if an earlier change already gave this table, so each has to differ from
    // the base and from all before it.
    EXPECT_TRUE(tables.insert(entries(generate(request))).second) << key;
  }
}

TEST_F(Crdmaker, AProofShowsTheGamutOfTheEmulatedDevice) {
  for (auto [emulated_inks, inks] : {std::pair<size_t, size_t>{3, 3}, {4, 3}, {4, 4}, {3, 4}}) {
    const MadeDevice dull = {.inks = emulated_inks, .purity = 0.55}, bright = {.inks = inks};
    const Measured press(dull), proofer(bright);
    Request request(press, kAbsolute);
    request.set("/KTableSize", 32);
    // What the press gets for each entry of the table. The same request for the proofer, with the
    // press as its emulation, must then give colours that look alike, although the inks differ.
    const std::vector<Inks> printed = entries(generate(request));
    request.device = &proofer;
    request.emulation = &press;
    const std::vector<Inks> proofed = entries(generate(request));
    EXPECT_THAT(states_, ElementsAre(0, 1, 2, 3, 5));
    ASSERT_EQ(proofed.size(), 729u);
    double sum = 0;
    for (size_t i = 0; i < proofed.size(); ++i) {
      sum += length(bright.lab(proofed[i]) - dull.lab(printed[i]));
    }
    EXPECT_LT(sum / 729, 1.5) << emulated_inks << " on " << inks;
  }
}

TEST_F(Crdmaker, AnotherLightingIsAdaptedTo) {
  const MadeDevice made = {.inks = 3};
  Measured device(made);
  // The first patch is the paper, so its XYZ serve as the relative white. Going from D50 to D65
  // scales its Z of 0.744 by about 1.089 / 0.8249, which makes the 0.98 below.
  device.relative_white = device.patch_xyz;
  Request request(device, kAbsolute);
  request.set("/CRDType", 1);
  request.light(kD65);
  const std::string text = generate(request);
  EXPECT_THAT(text, HasSubstr("/WhitePoint [0.950500 1.000000 1.089000]"));
  EXPECT_THAT(text, testing::ContainsRegex("/RelativeWhitePoint \\[0.83.* 0.87.* 0.98"));
  // The middle of the grid is gray under that light, and so under the profile's.
  EXPECT_LT(length(made.lab(entries(text).at(729 / 2)) - Lab{50, -0.5, -0.5}), 2);
}

}  // namespace
}  // namespace rip::plugin::crdmaker
