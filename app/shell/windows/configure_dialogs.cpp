// The dialogs of the RIP's configuration.
#include "app/shell/windows/configure_dialogs.h"

#include <algorithm>

#include "app/managers/windows/shown_unit.h"
#include "app/shell/alerts.h"
#include "app/shell/memory_sizes.h"
#include "app/shell/monitor.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/throughput.h"
#include "app/shell/preferences.h"
#include "app/shell/product.h"
#include "app/shell/shutdown.h"
#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "platform/address_space.h"

namespace rip {
namespace {

constexpr int32_t kComputed = -1, kCompressed = 7, kNotCompressed = -1;

void RunConfigureRipOptionsDialog(RipOptions& original) {
  const auto computed = int32_t(DefaultMemoryForSystem(int64_t(platform::memory_limit() / 1024)));
  const Names preps = ListDvFolderNames("PrepFiles/");
  auto bind = [&](Form& form, RipOptions& options) {
    if (options.min_memory_for_sys == kComputed) options.min_memory_for_sys = computed;
    show_as_percent(form, {"/MinBandCompressRatio"});
    form.offer("/StartupPrep", preps);
    form.enable_when("/StartupPrep", [&] { return bool(options.load_prep_on_startup); });
    form.enable_when("/DVMemory", [&] { return bool(options.limit_memory); });
    form.on_ok = [&] {
      if (options.load_prep_on_startup && row_of(preps, options.startup_prep) < 0) {
        return form.refuse("/StartupPrep", "Please choose a prep file.");
      }
      if (options.min_memory_for_sys == computed) options.min_memory_for_sys = kComputed;
      return true;
    };
  };
  edit_record("configure_options", kRipOptionsRecord, original, bind);
}

Names page_buffering_names() {
  const std::span<const PageBufferingName> modes = PageBufferingNames();
  const Names single = {modes[2].name, modes[3].name};
  if (GetFeatureLevel() > 0) return single;
  return {modes[0].name, modes[1].name, "", single[0], single[1]};
}

bool queues_pages(const RipConfiguration& configuration) {
  return std::string_view(configuration.page_buffering).starts_with("Multiple");
}

// They stay in their folder, where nobody would look for them.
bool may_leave_pages_behind(const RipConfiguration& changed) {
  const auto held =
      std::ranges::count(GetQueue(kHeldQueue).entries, false, &ThroughputEntry::is_out);
  const auto waiting = int32_t(int64_t(GetActiveQueueLength()) + held);
  const bool leaves = changed.pgb_prefix.text() != rip_configuration.pgb_prefix.text() ||
                      (queues_pages(rip_configuration) && !queues_pages(changed));
  return !leaves || waiting == 0 ||
         confirmf(
             "%d %(page waits%|pages wait%) for output in %s, and will stay there until this is "
             "changed back.\nDo you want to change it all the same?",
             int{waiting > 1}, waiting, PageBufferFolder());
}

void bind_configuration(Form& form, RipConfiguration& copy) {
  form["/PageBuffering"].choices = page_buffering_names;
  form["compress"].field = {.type = FxType::truth,
                            .get = [&] { return FxValue(copy.compress_bands != kNotCompressed); },
                            .set =
                                [&](const FxValue& on) {
                                  copy.compress_bands =
                                      std::get<bool>(on) ? kCompressed : kNotCompressed;
                                }};
  FxField& timeout = form["/JobTimeout"].field;
  timeout = FxFieldScaled(
      timeout, [] { return 1 / 60.0; }, FxType::integer);
  form.on_press("options", [&] { RunConfigureRipOptionsDialog(copy.options); });
  form.on_ok = [&] {
    const std::string folder = NativeFolderOfSetting(copy.pgb_prefix.text());
    if (!PreparePageFolder(folder)) {
      return form.refuse("/PGBPrefix", message_text("Pages can't be written to %s", folder));
    }
    return may_leave_pages_behind(copy);
  };
}

}  // namespace

void ConfigureRipCommand() {
  const RipConfiguration before = rip_configuration;
  if (!edit_record("configure_rip", kRipConfigurationRecord, rip_configuration,
                   bind_configuration)) {
    return;
  }
  SaveRipConfiguration();
  if (NeedsReboot(before, rip_configuration) &&
      confirmf("Some changes require reboot of %s to take effect.\nDo you wish to quit now?",
               GetProductName())) {
    fatal_exit();
  }
}

}  // namespace rip
