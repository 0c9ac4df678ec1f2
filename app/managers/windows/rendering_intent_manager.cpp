// The Color Rendering Intent Manager, and the dialog of one style.
#include "app/managers/editing/color_setup_edit.h"
#include "app/managers/editing/move_rows.h"
#include "app/managers/rendering_intents.h"
#include "app/managers/windows/commands.h"
#include "app/managers/windows/manager_window.h"
#include "app/shell/alerts.h"
#include "host/plugins/render_styles.h"

namespace rip {
namespace {

using Intents = std::vector<RenderingIntent>;

// The kit checks the ranges of fields, not those of combos.
bool check_maximum_ink(Form& form, int32_t percent) {
  const FxRange range = FxControlRange(form["/MaximumInk"]);
  return (percent >= range.lower && percent <= range.upper) ||
         form.refuse("/MaximumInk",
                     message_text("Value out of range: It should be between %d and %d",
                                  int32_t(range.lower), int32_t(range.upper)));
}

bool edit_intent(RenderingIntent& original, const Intents& list, std::optional<size_t> replaced) {
  RenderStyleChooser chooser;
  auto bind = [&](Form& form, RenderingIntent& intent) {
    form.pick_name(
        "/RenderingIntentStyle", RenderStyleNames, [&] { return intent.style.text(); },
        [&](const std::string& style) { chooser.choose(intent, style); }, translated);
    for (const std::string key : {"GreenRed", "YellowBlue", "Lightness"}) {
      form[key + ".slider"].field = form["/" + key].field;
    }
    form.enable_when("corrections", [&] { return intent.manual_override; });
    FxControlEnable(form["properties"], false);  // no style has any to edit
    form.on_ok = [&] {
      const std::optional<IntentRefusal> fault = CheckRenderingIntent(intent, list, replaced);
      if (!fault) return check_maximum_ink(form, intent.maximum_ink);
      const bool of_name = fault->field == IntentRefusal::kName;
      return form.refuse(of_name ? "/RenderingIntentName" : "/RenderingIntentStyle", fault->text);
    };
  };
  return edit_record("rendering_intent", kRenderingIntentRecord, original, bind);
}

class RenderingIntentManagerWindow final : public ManagerWindow {
 public:
  RenderingIntentManagerWindow() : ManagerWindow("rendering_intent_manager") {
    form_.always([this] { changed_ = intents_ != stored_; });
  }

 private:
  int count() const override { return int(intents_.size()); }
  std::string cell(int row, int column) const override {
    const RenderingIntent& intent = intents_[size_t(row)];
    if (column == 0) return intent.name.text();
    if (column == 1) return translated(intent.style);
    return intent.manual_override ? translated("Yes") : "";
  }

  std::optional<Thing> thing(int row) const override {
    return Thing{Thing::rendering_intent, intents_[size_t(row)].name};
  }
  void edit(int row) override {
    RenderingIntent intent = intents_[size_t(row)];
    if (!edit_intent(intent, intents_, size_t(row))) return;
    if (intent.name != cell(row, 0) && !may_go(row)) intent.name = cell(row, 0);
    intents_[size_t(row)] = std::move(intent);
  }
  int add() override { return insert({}, count()); }
  int copy(int row) override { return insert(intents_[size_t(row)], row + 1); }
  bool remove(int row) override {
    intents_.erase(intents_.begin() + row);
    return true;
  }
  void move(std::span<const int> rows, int before) override { move_rows(intents_, rows, before); }
  bool commit() override { return SaveRenderingIntents(intents_); }

  int insert(RenderingIntent intent, int row) {
    if (!edit_intent(intent, intents_, {})) return kNoRow;
    intents_.insert(intents_.begin() + row, std::move(intent));
    return row;
  }

  const Intents stored_ = ReadRenderingIntents();
  Intents intents_ = stored_;
};

}  // namespace

void DoRenderingIntentManager() {
  if (render_style_list().empty()) return alert("No rendering styles");
  RenderingIntentManagerWindow().run();
}

}  // namespace rip
