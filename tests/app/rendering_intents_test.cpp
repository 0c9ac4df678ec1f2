// The store of rendering intent styles.
#include "app/managers/rendering_intents.h"

#include "host/plugins/render_styles.h"
#include "tests/app/shell.h"

namespace rip {
namespace {

// Reads, edits and saves rendering intents and compares them with the list of render styles. The
// stored intents are deleted before each test, so a first read gives the factory's list and no
// test sees what another one saved.
class RenderingIntentStore : public Shell {
 protected:
  RenderingIntentStore() { DeleteRenderingIntents(); }
};

TEST_F(RenderingIntentStore, TheFactoryHasOneForEachRenderStyle) {
  const std::vector<RenderingIntent> intents = ReadRenderingIntents();
  ASSERT_EQ(intents.size(), 4u);
  for (size_t index = 0; index < intents.size(); ++index) {
    const RenderStyle& style = render_style_list()[index];
    EXPECT_EQ(RenderingIntentNames()[index], style.name);
    EXPECT_EQ(intents[index].style, style.name);
    EXPECT_EQ(intents[index].properties, style.config.values);
  }
  EXPECT_NE(FindConfigFile("ColorRenderingIntents"), "");
  EXPECT_EQ(told, "");
}

TEST_F(RenderingIntentStore, PropertiesAreKeptAndStylesWithoutPluginDropped) {
  RenderingIntent mine = {.name = "Mine", .style = {}, .maximum_ink = 260, .lightness = -12.5};
  RenderStyleChooser chooser;
  chooser.choose(mine, "Saturation");
  mine.properties.back() = 9;
  chooser.choose(mine, "Perceptual");
  EXPECT_EQ(mine.properties.size(), 16u);
  // The chooser keeps the 9 set under Saturation while Perceptual is chosen, and brings it back
  // with the style.
  chooser.choose(mine, "Saturation");
  EXPECT_EQ(mine.properties.back(), 9u);

  // No render style is called Gone, so of the two only Mine comes back, and nobody is told.
  ASSERT_TRUE(SaveRenderingIntents({{.name = "Lost", .style = "Gone"}, mine}));
  EXPECT_EQ(ReadRenderingIntents(), std::vector{mine});
  EXPECT_EQ(told, "");
}

TEST_F(RenderingIntentStore, NamesAreChecked) {
  const std::vector<RenderingIntent> list = ReadRenderingIntents();
  // The style is empty in all four cases, so a bad name is reported before a missing style.
  for (auto [name, said] : {std::pair{"", "Please choose a name"},
                            {"(Mine)", "are reserved"},
                            {"Perceptual", "unique name"},
                            {"Mine", "Please choose a color rendering intent style"}}) {
    const auto refusal = CheckRenderingIntent({.name = name, .style = {}}, list);
    ASSERT_TRUE(refusal) << name;
    EXPECT_NE(std::string(refusal->text).find(said), std::string::npos) << name;
  }
  // The last argument is the place of the intent being edited: entry 1 may keep its own name, but
  // put in place of entry 0 it is a duplicate.
  EXPECT_FALSE(CheckRenderingIntent(list[1], list, 1));
  EXPECT_TRUE(CheckRenderingIntent(list[1], list, 0));
}

}  // namespace
}  // namespace rip
