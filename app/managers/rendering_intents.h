// Rendering intent styles: the operator's named settings for making rendering dictionaries, which
// colour setups of type "TFCS" choose from. The procedures that set up a job read the file
// themselves.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "framework/config/config_resources.h"

namespace rip {

constexpr const char* kBlackGenerations[] = {"Minimum", "Light",   "Medium",
                                             "Heavy",   "Maximum", "From Profile"};

struct RenderingIntent {
  ConfigName name;
  ConfigName style;  // of render_style_list
  int32_t characteristics = 0;
  ConfigName black_generation = "Maximum";
  int32_t maximum_ink = 400;  // percent
  ConfigFlag manual_override = false;
  float green_red = 0, yellow_blue = 0, lightness = 0;  // -100 to 100
  std::vector<uint32_t> properties = {};                // the render style's own record
};
bool operator==(const RenderingIntent& a, const RenderingIntent& b);
// With the bounds that dialogs hold the values to.
extern const FwCfgRecordDescriptor kRenderingIntentRecord;

// The current list, else the factory's, which becomes the current one. Styles whose render style
// nobody offers are left out.
std::vector<RenderingIntent> ReadRenderingIntents();
bool SaveRenderingIntents(const std::vector<RenderingIntent>& intents);

void LoadRenderingIntents();  // at start-up, once the plug-ins are there
const std::vector<std::string>& RenderingIntentNames();

void DeleteRenderingIntents();
// Those, and the dictionaries that were made with them.
void DeleteColourRenderings();

// Changes the render style of an intent that is being edited. Going back to an earlier one brings
// its properties back.
class RenderStyleChooser {
 public:
  void choose(RenderingIntent& intent, std::string_view style);

 private:
  std::map<std::pair<std::string, int32_t>, std::vector<uint32_t>> left_;
};

struct IntentRefusal {
  enum Field { kName, kStyle };

  const char* text;
  Field field;
  bool beep;
};
// What is wrong with an intent that is to join the list, or to replace the one at `replaced`.
std::optional<IntentRefusal> CheckRenderingIntent(const RenderingIntent& intent,
                                                  std::span<const RenderingIntent> list,
                                                  std::optional<size_t> replaced = {});

}  // namespace rip
