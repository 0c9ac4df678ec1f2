// The dialog of a page's settings. It works on a copy of the page's description.
#include "app/shell/windows/page_info_dialog.h"

#include <algorithm>
#include <cmath>

#include "app/managers/cassettes.h"
#include "app/managers/output_devices.h"
#include "app/managers/windows/page_setup_dialogs.h"
#include "app/managers/windows/shown_unit.h"
#include "app/shell/monitor.h"
#include "app/shell/output/output_control.h"
#include "app/shell/output/page_files.h"
#include "app/shell/output/queue_edits.h"
#include "app/shell/windows/figures.h"
#include "app/shell/windows/roam_colour_dialog.h"
#include "app/shell/windows/views.h"
#include "core/system/date_text.h"

namespace rip {
namespace {

// Shows what a queued page is and lets its output settings be edited. RunThroughPutInfoDialog
// reads the description from the page buffer and gives it to InfoDialog, whose fields are bound
// straight to the header in it. Edits therefore gather in that description, and reach the page
// only when OK calls SavePageChanges; a cancelled dialog just drops them. While all this runs,
// page_in_dialog tells the rest of the program which page is being looked at.
constexpr int64_t kPageDialog = 1;
constexpr int32_t kMostCopies = 9999;

std::optional<uint32_t> page_in_dialog;

// The field keeps a pointer to the word, so the word has to outlive the form.
FxField flag_field(int32_t& word) {
  return FxFieldOf({ConfigKind::boolean, "", 0}, &word);
}

// Has no setter, so the number is only for show. The value is taken at binding and does not follow
// later changes.
FxField fixed_field(double value) {
  return {.type = FxType::real, .get = [value] { return FxValue(float(value)); }};
}

class InfoDialog {
 public:
  InfoDialog(uint32_t number, PageDescription& page, bool editable);
  void run();

 private:
  // The resolution is held as a whole part and a fraction: 300 and 0.5 give 300.5. The lower bound
  // of 1 keeps the divisions by it finite when a header holds zero.
  double x_dpi() const { return std::max(header_.x_resolution + double{header_.x_res_frac}, 1.0); }
  double y_dpi() const { return std::max(header_.y_resolution + double{header_.y_res_frac}, 1.0); }
  std::string origin() const;
  bool has_cassettes() const;
  Names devices() const;

  void bind_facts();
  void bind_device();
  void bind_printing();
  void edit_layout();
  void configure_device();

  uint32_t number_;
  PageDescription& page_;
  // Members are initialised in the order they stand in: header_ needs page_ before it, and the two
  // units need preferences_.
  PageHeader& header_ = page_.header;
  bool editable_;
  ThroughputInfoPreferences preferences_ = LoadThroughputInfoPreferences();
  ConfigName resolution_units_ = preferences_.resolution_units;
  ConfigName size_units_ = preferences_.page_size_units;
  Form form_{"page_info"};
};

InfoDialog::InfoDialog(uint32_t number, PageDescription& page, bool editable)
    : number_(number), page_(page), editable_(editable) {
  bind_facts();
  bind_device();
  bind_printing();
}

// Versions of a page have one name. Both stand in the log, too.
std::string InfoDialog::origin() const {
  const int64_t seconds = PageBufferTime(number_);
  // A time of 0 means that none is known, and the date stays empty.
  const std::string time = seconds ? date_text(platform::local_time(seconds)) : "";
  return message_text("job %d, %s", header_.job_number, time);
}

bool InfoDialog::has_cassettes() const {
  // A device without a configuration counts as one without cassettes.
  const DeviceConfig* config = GetDeviceConfig(page_.device_name);
  return config && !(config->flags & kDeviceHasNoCassettes);
}

// The built-in ones take no page from a queue.
Names InfoDialog::devices() const {
  Names names = DeviceNames();
  std::erase_if(names, [&](const std::string& name) {
    const OutputDeviceRecord& device = *find_device_record(name);
    // The page's own device stays whatever it can do, so the current choice can be shown. Others
    // need a plug-in and must accept the page's resolution.
    return name != page_.device_name &&
           (!device.plugin->plugin || !DeviceAcceptsResolution(device.config(), x_dpi(), y_dpi()));
  });
  if (row_of(names, page_.device_name) < 0) names.push_back(page_.device_name);
  return names;
}

void InfoDialog::bind_facts() {
  form_.show_text("job", [this] { return header_.job_name; });
  form_.show_text("made", [text = origin()] { return text; });
  form_.show_text("size", [size = FormatSize(PageBufferSize(number_))] { return size; });
  form_.show_text("printed", [this] { return std::to_string(header_.ct_copies); });
  form_["x_resolution"].field = fixed_field(x_dpi());
  form_["y_resolution"].field = fixed_field(y_dpi());
  // The header counts in pixels, the field starts in inches: 2550 pixels at 300 dpi are 8.5.
  // ShownUnit below is told that inches are the base from which to convert.
  form_["width"].field = fixed_field(header_.image_width / x_dpi());
  form_["height"].field = fixed_field(header_.image_height / y_dpi());
  form_["resolution_units"].field = FxFieldOf(resolution_units_);
  form_["size_units"].field = FxFieldOf(size_units_);
  ShownUnit(form_, "resolution_units", resolution_units_, kDpi)
      .convert({"x_resolution", "y_resolution"});
  ShownUnit(form_, "size_units", size_units_, kInches).convert({"width", "height"});
}

void InfoDialog::bind_device() {
  auto change_device = [this](const std::string& name) {
    if (name != page_.device_name) ChangePageDevice(page_, name);
  };
  // The names are gathered once, at binding, so the device the page came with can still be picked
  // after a change to another. The cassettes, by contrast, are worked out at each call, because
  // they depend on the device now chosen.
  form_.pick_name(
      "device", [names = devices()] { return names; }, [this] { return page_.device_name; },
      change_device, shown_device);
  auto cassettes = [this] {
    if (!has_cassettes()) return Names{kNoName};
    Names names;
    for (const Cassette& cassette : cassette_manager.cassettes)
      names.push_back(cassette.name.text());
    return names;
  };
  auto cassette = [this]() -> std::string {
    if (!has_cassettes()) return kNoName;
    // A number of 0 or less means that no cassette is chosen. It shows as an empty name, and run()
    // points to this field if saving then fails.
    return header_.media_select > 0 ? GetCassette(header_.media_select).name.text() : "";
  };
  form_.pick_name("cassette", cassettes, cassette, [this](const std::string& name) {
    header_.media_select = CassetteNumberByName(name);
  });
  form_.enable_when("cassette", [this] { return has_cassettes(); });
  form_["exposure"].field = FxFieldOf(header_.exposure);
  bind_exposure(form_, "exposure", header_.exposure);
  form_.enable_when("exposure", [this] { return PageExposureIsEditable(page_); });
  form_.on_press("configure", [this] { configure_device(); });
  form_.enable_when("configure",
                    [this] { return device_query_dialog(page_.device_name, kPageDialog); });
  form_.on_press("layout", [this] { edit_layout(); });
}

void InfoDialog::bind_printing() {
  form_["copies"].field = with_range(FxFieldOf(header_.no_copies), 1, kMostCopies);
  form_["negative"].field = flag_field(header_.image_negate);
  form_["trim"].field = flag_field(header_.trim_the_page);
  form_["locked"].field = flag_field(header_.locked);
  form_["whole_job"].field = FxFieldOf(preferences_.change_all_pages);
  form_.on_press("colours", [this] { ChangeRoamColor(header_.colorants); });
  // The whole job can't be changed while it is being output, so the box is hidden then, as it is
  // for a page that can't be edited.
  FxControlShow(form_["whole_job"], editable_ && header_.job_number != JobNumberBeingOutput());
  for (const char* group : {"output", "printing"}) FxControlEnable(form_[group], editable_);
}

// The header holds lengths in pixels and the layout dialog works in inches. The table of lengths
// ties each pixel count to its inches by reference and serves both ways, so a length added there
// is converted before the dialog and written back after it.
void InfoDialog::edit_layout() {
  const DeviceConfig* config = GetDeviceConfig(page_.device_name);
  if (!config) return;
  const LayoutContext context = {.config = config,
                                 .cassette = header_.media_select,
                                 .of_page_setup = false,
                                 .offers_page_sizes = false};
  PageLayout layout;
  struct Length {
    int32_t& pixels;
    double dpi;
    float& inches;
  };
  // On a drum, width and length of the media change places between header and layout. Since the
  // same table is used on the way back, the swap undoes itself.
  const Length lengths[] = {
      {header_.left_margin, x_dpi(), layout.margins[kLeftMargin]},
      {header_.top_margin, y_dpi(), layout.margins[kTopMargin]},
      {header_.right_margin, x_dpi(), layout.margins[kRightMargin]},
      {header_.bottom_margin, y_dpi(), layout.margins[kBottomMargin]},
      {header_.media_width, x_dpi(), context.is_drum() ? layout.media_length : layout.media_width},
      {header_.media_height, y_dpi(),
       context.is_drum() ? layout.media_width : layout.media_length}};
  for (const Length& length : lengths) length.inches = float(length.pixels / length.dpi);
  layout.page_size[0] = float(header_.image_width / x_dpi());
  layout.page_size[1] = float(header_.image_height / y_dpi());
  layout.paper_type = "Other";
  layout.page_size_units = layout.media_units = size_units_;
  layout.center_on_width = header_.media_center_page_width != 0;
  layout.center_on_length = header_.media_center_page_length != 0;
  // Up to here the header has only been read, so a cancelled dialog leaves it as it was.
  if (!RunPageLayoutDialog(layout, context)) return;
  for (const Length& length : lengths) {
    // A margin of 150 pixels at 300 dpi went out as 0.5 inch and comes back as 150. Rounding saves
    // the pixel that a float slightly too small would lose, and the clamp keeps the result within
    // int32_t.
    length.pixels = int32_t(std::clamp(std::round(length.inches * length.dpi), -1e9, 1e9));
  }
  header_.media_center_page_width = layout.center_on_width;
  header_.media_center_page_length = layout.center_on_length;
}

void InfoDialog::configure_device() {
  const OutputDeviceRecord* device = find_device_record(page_.device_name);
  if (!device) return;
  std::vector<uint32_t> values = device->values;
  const ConfigData* own = header_.device_parameters;
  // The page's own parameters are used only if they are as many as the device has now. Their size
  // is in bytes, so 40 bytes make 10 values; with any other count the dialog starts from the
  // device's values.
  if (own && own->size / 4 == values.size()) values.assign(own->data, own->data + values.size());
  if (EditDeviceConfig(page_.device_name, kPageDialog, values)) page_.set_device_parameters(values);
}

void InfoDialog::run() {
  form_.on_ok = [this] {
    if (!editable_) return true;
    // The preference is remembered from one dialog to the next and may be on while its box can't
    // be used here. It must not count then, or the whole job would be changed unasked.
    const bool whole_job = preferences_.change_all_pages && FxControlIsUsable(form_["whole_job"]);
    if (SavePageChanges(number_, page_, whole_job)) return true;
    // Saving is tried first, and only its failure is looked into: a missing cassette is pointed
    // out at its field, anything else gets the general message.
    if (has_cassettes() && header_.media_select <= 0) return form_.refuse("cassette");
    return form_.refuse("ok", "The changes to the page could not be saved.");
  };
  // Units and the choice of the whole job are remembered after OK only, but also for a page that
  // could not be edited.
  if (!run_dialog(form_)) return;
  preferences_.resolution_units = resolution_units_.text();
  preferences_.page_size_units = size_units_.text();
  SaveThroughputInfoPreferences(preferences_);
}

std::optional<PageDescription> read_description(uint32_t number) {
  PageBuffer file;
  if (OpenPageBuffer(file, number)) return file.page();
  alert("Page buffer %s can't be read.", PageBufferName(number));
  return {};
}

}  // namespace

void RunThroughPutInfoDialog(uint32_t number) {
  page_in_dialog = number;
  const bool editable = IsPageEditable(number) && !IsRoamViewOpen();
  // The device is fixed up only for a page that can be edited, as this may alter the description.
  // If that fails, or the page can't be read, no dialog appears, yet the lines below still run.
  if (auto page = read_description(number); page && (!editable || FixUpPageDevice(*page))) {
    InfoDialog(number, *page, editable).run();
  }
  // Cleared before output goes on, so that PageInInfoDialog no longer names the page by then.
  page_in_dialog.reset();
  LetOutputGoOn();
}

std::optional<uint32_t> PageInInfoDialog() {
  return page_in_dialog;
}

}  // namespace rip
