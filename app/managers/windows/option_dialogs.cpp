// The small dialogs of a page setup: options for the interpreter, for PDF, and for acceleration.
#include "app/managers/editing/page_ranges.h"
#include "app/managers/windows/form.h"
#include "app/managers/windows/page_setup_dialogs.h"
#include "framework/dv_files.h"
#include "host/plugins/plugin_list.h"

namespace rip {
namespace {

// Runs the small dialogs through edit_record, each with a function that adds the rules between its
// fields: what is enabled, where the focus starts and what OK refuses. Their conditions refer to
// the record being edited, so they follow a value as the operator changes it. The extras open from
// within the page setup options and get the language level as it stands at that press, which
// decides the fields they enable.
bool RunOptionExtrasDialog(OptionExtras& extras, int32_t language_level) {
  return edit_record("option_extras", kOptionExtrasRecord, extras, [&](Form& form, OptionExtras&) {
    for (const char* key : {"/PhotoshopDuotones", "/IllustratorColGrads", "/QuarkColGrads",
                            "/FreehandColGrads", "/QuarkReplaceGraduatedFills"}) {
      FxControlEnable(form[key], language_level >= 3);
    }
    FxControlEnable(form["/QuarkCommentsRecombine"], language_level >= 2);
  });
}

void bind_options(Form& form, PageSetupOptions& options) {
  const Names preps = ListDvFolderNames("PrepFiles/");
  form.offer("/JobPrepFile", preps);
  form.enable_when("/JobPrepFile", [&] { return options.job_prep; });
  form.enable_when("/ColorExtension", [&] { return options.language_level == 1; });
  form.enable_when("/NumCopies", [&] { return options.enable_num_copies; });
  form.on_press("extras", [&] { RunOptionExtrasDialog(options.extras, options.language_level); });
  // The focus starts at the copies only if that field is enabled and there are prep files;
  // otherwise it starts at OK.
  FxControlFocus(form[!preps.empty() && options.enable_num_copies ? "/NumCopies" : "ok"]);
  // The list of prep files is copied because the local one ends with this function, long before OK
  // is pressed.
  form.on_ok = [&, preps] {
    // The file counts only while job prep is on. A stored name that is no longer in the folder is
    // refused as well.
    const bool lacks_prep = options.job_prep && row_of(preps, options.job_prep_file) < 0;
    return !lacks_prep || form.refuse("/JobPrepFile", "Please choose a prep file.");
  };
}

void bind_pdf_options(Form& form, PdfOptions& options) {
  form.enable_when("/UserPages", [&] { return !options.all_pages; });
  form.enable_when("/Password", [&] { return options.use_password; });
  if (options.use_password) FxControlFocus(form["/Password"]);
  // Comes after the password, so that the pages get the focus when both fields are in use.
  if (!options.all_pages) FxControlFocus(form["/UserPages"]);
  form.on_ok = [&] {
    if (options.all_pages) return true;
    // The text is translated only at OK. A fault is shown at the field and keeps the dialog open
    // with the old range; with all pages chosen the text is not checked and the range stays as it
    // was.
    const PageRanges ranges = TranslatePageRanges(options.user_pages);
    if (!ranges.fault.empty()) return form.refuse("/UserPages", ranges.fault);
    options.page_range = ranges.array;
    return true;
  };
}

void bind_acceleration(Form& form, Acceleration& acceleration) {
  Names devices;
  for (const auto& plugin : typed_plugins()) {
    if (plugin->kind() == PluginKind::screening)
      devices.push_back(ConfigName(plugin->name()).text());
  }
  // A stored device that is not among the screening plugins is cleared, so that the check at OK
  // asks for another while acceleration is on.
  clear_unlisted_name(acceleration.device.bytes, devices, "");
  form.offer("/Device", devices);
  form.enable_when("/Device", [&] { return acceleration.enabled; });
  form.enable_when("/ScreenOnOutput", [&] { return acceleration.enabled; });
  form.on_ok = [&] {
    return !acceleration.enabled || !acceleration.device.empty() ||
           form.refuse(
               "/Device",
               "You have enabled acceleration. Please select a Device or disable acceleration");
  };
}

}  // namespace

bool RunPageSetupOptionsDialog(PageSetupOptions& options) {
  return edit_record("page_setup_options", kPageSetupOptionsRecord, options, bind_options);
}

bool RunPdfOptionsDialog(PdfOptions& options) {
  return edit_record("pdf_options", kPdfOptionsRecord, options, bind_pdf_options);
}

bool RunAccelerationDialog(Acceleration& acceleration) {
  return edit_record("acceleration", kAccelerationRecord, acceleration, bind_acceleration);
}

}  // namespace rip
