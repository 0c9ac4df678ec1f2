// The device "TIFF" as the program sees it.
#include "plugins/tiffout/tiff_device.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "platform/process.h"
#include "plugins/support/text.h"

namespace rip::plugin::tiffout {
namespace {

struct Resolution {
  int32_t dpi;
  int32_t screen_frequency;  // in 0.00001 units
};
// The last but one and the last stand for everything from 10 to 8000.
constexpr Resolution kResolutions[] = {
    {72, 2500000},    {82, 2500000},    {100, 2500000},   {300, 5300000},   {400, 5300000},
    {480, 5300000},   {600, 5300000},   {800, 6500000},   {1000, 8500000},  {1016, 8500000},
    {1200, 8500000},  {1219, 8500000},  {1270, 8500000},  {1446, 10000000}, {1524, 10000000},
    {1600, 10000000}, {1800, 12000000}, {1829, 12000000}, {2000, 13300000}, {2032, 13300000},
    {2400, 13300000}, {2438, 13300000}, {2540, 13300000}, {3000, 15000000}, {3048, 15000000},
    {3600, 15000000}, {4000, 15000000}, {5080, 15000000}, {-10, 8500000},   {8000, 8500000}};

constexpr ConfigKey text_key(const char* key, uint32_t offset, uint32_t size, uint32_t flags = 0) {
  return {.kind = ConfigKind::text, .key = key, .offset = offset, .size = size, .flags = flags};
}
constexpr ConfigKey switch_key(const char* key, uint32_t offset) {
  return {.kind = ConfigKind::boolean, .key = key, .offset = offset};
}

#define FIELD(name) offsetof(TiffConfig, name), sizeof(TiffConfig::name)
constexpr ConfigKey kKeys[] = {
    text_key("/TiffColorGen", FIELD(color_gen)),
    text_key("/TiffFolder", FIELD(folder)),
    text_key("/TiffStem", FIELD(stem)),
    text_key("/TiffSuffix", FIELD(suffix)),
    text_key("/TiffFormat", FIELD(format)),
    switch_key("/TiffResolution", offsetof(TiffConfig, resolution_in_path)),
    switch_key("/TiffJobname", offsetof(TiffConfig, jobname_as_stem)),
    switch_key("/TiffBitflip", offsetof(TiffConfig, reverse_bits)),
    text_key("/TiffByteswap", FIELD(byte_order)),
    text_key("/TiffCompress", FIELD(compression)),
    text_key("/TiffAntiAlias", FIELD(anti_alias)),
    text_key("", FIELD(setup), kConfigPostScript | 8),
    switch_key("/TiffPadTo32Bit", offsetof(TiffConfig, pad_to_32_bits)),
    text_key("/TiffProcessCommand", FIELD(command)),
    switch_key("/TiffProcessEnable", offsetof(TiffConfig, run_command)),
    switch_key("/TiffProcessWindow", offsetof(TiffConfig, command_window)),
    switch_key("/TiffJobnameprefix", offsetof(TiffConfig, delete_jobname_prefix)),
    switch_key("/TiffKeepJobname", offsetof(TiffConfig, keep_jobname)),
    switch_key("/TiffUse8Dot3", offsetof(TiffConfig, use_8dot3)),
    switch_key("/TiffResetCounter", offsetof(TiffConfig, reset_counter)),
    switch_key("/TiffProxyTag", offsetof(TiffConfig, proxy_tag)),
    {.kind = ConfigKind::integer,
     .key = "/TiffTag270Type",
     .offset = offsetof(TiffConfig, description_type),
     .lower = 0,
     .upper = 2},
    text_key("/TiffTag270Value", FIELD(description)),
};
#undef FIELD

constexpr std::string_view kColourChoices[] = {"RGB", "CMYK", "Gray", "Monochrome"};
constexpr std::string_view kLayoutChoices[] = {
    "PlanarConf=1/single strip", "PlanarConf=1/multiple strips", "PlanarConf=2/multiple strips"};
constexpr std::string_view kStripChoices[] = {"Single strip", "Multiple strips"};
constexpr std::string_view kByteOrderChoices[] = {"IBM PC", "Macintosh"};
constexpr std::string_view kCompressionChoices[] = {
    "None", "CCITT Huffman", "CCITT Group 3", "CCITT Group 4", "LZW", "Packbits"};
constexpr std::string_view kAntiAliasChoices[] = {"None", "2x2", "3x3", "4x4", "6x6", "8x8"};

// What sets a key in the dialog. A row more makes a control more.
struct Control {
  std::string_view key;
  DialogItem::Kind kind;
  int32_t number;  // in the layout
  int32_t browse = 0;
  std::span<const std::string_view> choices = {};
};
constexpr Control kControls[] = {
    {"/TiffColorGen", DialogItem::kList, 101, 0, kColourChoices},  // see `chooses_colours`
    {"/TiffFolder", DialogItem::kFolder, 103, 102},
    {"/TiffStem", DialogItem::kText, 108},
    {"/TiffSuffix", DialogItem::kText, 105},
    {"/TiffFormat", DialogItem::kList, 106, 0, kLayoutChoices},
    {"/TiffResolution", DialogItem::kCheckBox, 107},
    {"/TiffJobname", DialogItem::kCheckBox, 104},
    {"/TiffBitflip", DialogItem::kCheckBox, 110},
    {"/TiffByteswap", DialogItem::kList, 111, 0, kByteOrderChoices},
    {"/TiffCompress", DialogItem::kList, 112, 0, kCompressionChoices},
    {"/TiffAntiAlias", DialogItem::kList, 113, 0, kAntiAliasChoices},
    {"/TiffPadTo32Bit", DialogItem::kCheckBox, 114},
    {"/TiffProcessCommand", DialogItem::kText, 118},
    {"/TiffProcessEnable", DialogItem::kCheckBox, 119},
    {"/TiffProcessWindow", DialogItem::kCheckBox, 120},
    {"/TiffJobnameprefix", DialogItem::kCheckBox, 116},
    {"/TiffKeepJobname", DialogItem::kCheckBox, 117},
    {"/TiffUse8Dot3", DialogItem::kCheckBox, 1000},
};

constexpr int32_t row_of(const Control& control) {
  return int32_t(std::ranges::find(kKeys, control.key, &ConfigKey::key) - kKeys);
}
static_assert(std::ranges::all_of(kControls, [](const Control& control) {
  return row_of(control) < int32_t(std::size(kKeys));
}));

constexpr const char* kErrorTexts[] = {"Cannot convert this to TIFF",
                                       "Not enough memory",
                                       "Can't delete bad TIFF file",
                                       "Wrong color type for TIFF",
                                       "Write error on TIFF file",
                                       "Filing system error",
                                       "Internal error",
                                       "File creation failed",
                                       "Directory creation failed",
                                       "Inappropriate compression scheme",
                                       "Disk Full"};
constexpr int64_t kFirstError = 16;
constexpr int64_t kOutputError = 96, kApiError = 98;

// The ways in which pages come, by colour mode from 1.
struct ColourMode {
  int64_t bits;
  int channels;
  int64_t arrangement;
  const char* colour_space;
};
constexpr ColourMode kColourModes[] = {{1, 1, 1, "DeviceGray"}, {8, 1, 1, "DeviceGray"},
                                       {8, 3, 2, "DeviceRGB"},  {8, 4, 2, "DeviceCMYK"},
                                       {8, 3, 3, "DeviceRGB"},  {8, 4, 3, "DeviceCMYK"}};

template <size_t size>
void set_field(char (&field)[size], std::string_view text) {
  const std::string_view fits = whole_characters(text, size - 1);
  std::memset(field, 0, size);
  std::copy(fits.begin(), fits.end(), field);
}

void give_format_text(const char* text, char* buffer) {
  if (buffer) std::strcpy(buffer, text);
}

void describe_mode(int64_t mode, bool by_number, RasterFormat& format) {
  const ColourMode& colours = kColourModes[mode - 1];
  const bool grey = colours.channels == 1;
  for (int i = 0; i < 4; i++) format.colorants[i] = i < colours.channels ? i + 1 : 0;
  format.run_length = 0;
  format.screened = mode == 1;
  if (by_number) {
    format.kind = mode;
    for (int i = 0; i < 4; i++) format.bits[i] = i < colours.channels ? colours.bits : 0;
    if (grey) format.colorants[0] = 0, format.colorants[3] = 65535;
    return;
  }
  format.kind = 0;
  format.arrangement = colours.arrangement;
  format.spare13 = 1;
  format.depth = colours.bits;
  format.colorant_groups = format.group_size = 0;
  give_format_text(colours.colour_space, format.colour_space);
  format.most_spots = format.fewest_spots = 0;
  format.ordering = 1;
  give_format_text("{{}{}{}}cvlit", format.colorant_procedure);
}

}  // namespace

TiffDevice::TiffDevice(Trellis& plugin) : plugin_(plugin) {
  std::strcpy(description.name, "TIFF");
  description.flags = kDeviceMakesFiles;
  description.x_count = description.y_count = int32_t(std::size(kResolutions));
  for (size_t i = 0; i < std::size(kResolutions); i++) {
    description.x_resolutions[i] = description.y_resolutions[i] = kResolutions[i].dpi;
    capabilities.x_values[i] = kResolutions[i].screen_frequency;
  }
  description.make_device = 1;
  capabilities.x_resolution = capabilities.y_resolution = 72;
  capabilities.exposure = -1;  // none
}

std::vector<ConfigKey> TiffDevice::config_keys() const {
  return {std::begin(kKeys), std::end(kKeys)};
}

void TiffDevice::config_defaults(const DeviceCall&, void* record) const {
  TiffConfig config = {};
  set_field(config.color_gen, chooses_colours() ? "Monochrome" : "None");
  set_field(config.stem, "TIFF");
  set_field(config.suffix, "TIF");
  set_field(config.format, chooses_colours() ? "PlanarConf=1/multiple strips" : "Multiple strips");
  set_field(config.byte_order, "IBM PC");
  set_field(config.compression, "None");
  set_field(config.anti_alias, "None");
  set_field(config.setup, "(%fs%Setup) run ");
  set_field(config.description, "Tag270-undef");
  std::memcpy(record, &config, sizeof(config));
}

void TiffDevice::dialog(DialogBlock& block) {
  const int64_t items = std::size(kControls);
  block.dialog = block.config_class;
  block.item_count = chooses_colours() ? items : items - 1;
  block.resource = chooses_colours() ? 100 : 115;
}

void TiffDevice::dialog_items(const DialogItemsBlock& block) const {
  constexpr int32_t kFixed = 2;  // shown, but not to be changed from the second dialog
  DialogItem* out = block.items;
  for (const Control& control : kControls) {
    const bool colours = control.key == "/TiffColorGen", layout = control.key == "/TiffFormat";
    if (colours && !chooses_colours()) continue;
    const bool fixed =
        control.key == "/TiffAntiAlias" || ((colours || layout) && chooses_colours());
    *out++ = {.number = int32_t(&control - kControls),
              .kind = control.kind,
              .flags = block.dialog == 1 && fixed ? kFixed : 0,
              .key = row_of(control),
              .control = control.number,
              .browse_control = control.browse};
  }
}

std::string_view TiffDevice::dialog_choice(int64_t item, int64_t index) const {
  if (item < 0 || item >= int64_t(std::size(kControls))) return "";
  const Control& control = kControls[item];
  std::span<const std::string_view> texts = control.choices;
  if (control.key == "/TiffFormat" && !chooses_colours()) texts = kStripChoices;
  return index >= 0 && index < int64_t(texts.size()) ? texts[size_t(index)] : "";
}

std::string TiffDevice::error_text(int64_t number) const {
  if (number == kOutputError) {
    return last_output_.failed() ? last_output_.words.short_text : "ROM interface error";
  }
  if (number == kApiError) return "API missing";
  const int64_t index = number - kFirstError;
  return index >= 0 && index < int64_t(std::size(kErrorTexts)) ? kErrorTexts[index] : "";
}

std::optional<int64_t> TiffDevice::error_code(int64_t number) const {
  if (number < kFirstError || number >= kFirstError + int64_t(std::size(kErrorTexts))) return {};
  return 0x1000 + number;
}

bool TiffDevice::raster_format(int64_t index, RasterFormat& format) const {
  if (index < 0 || index >= int64_t(std::size(kColourModes))) return false;
  describe_mode(index + 1, chooses_colours(), format);
  return true;
}

void TiffDevice::raster_format_of(const void* record, RasterFormat& format) const {
  TiffConfig config;
  std::memcpy(&config, record, sizeof(config));
  const std::string_view colours = field_text(config.color_gen);
  int64_t mode = colours == "Gray" ? 2 : colours == "RGB" ? 3 : colours == "CMYK" ? 4 : 1;
  if (mode >= 3 && field_text(config.format) == "PlanarConf=2/multiple strips") mode += 2;
  describe_mode(mode, chooses_colours(), format);
}

// Runs a step of the page; what it throws becomes a failed page.
template <class Action>
void TiffDevice::guard(DeviceCall& call, Action action) {
  const auto fail = [&](TiffError error) {
    call.error = error;
    if (page_) page_->fail(call, error);
  };
  try {
    action();
  } catch (const std::bad_alloc&) {
    out_of_memory_ = true;
    fail(kNoMemory);
  } catch (const std::exception&) {
    fail(kInternalError);
  }
  if (page_ && page_->output_result().failed()) last_output_ = page_->output_result();
}

// The program tries a page again that has failed for want of memory. Without threads it needs less,
// and so do the next ones, which would fail in the same way.
void TiffDevice::choose_threads() {
  constexpr int kPagesWithoutThreads = 100;
  const size_t cores = platform::usable_cores();
  if (std::exchange(out_of_memory_, false)) {
    legacy_.workshop.reset();
    legacy_.fetching.reset();
    pages_without_threads_ = kPagesWithoutThreads;
  } else if (pages_without_threads_ > 0) {
    --pages_without_threads_;
  } else if (!legacy_.workshop && cores > 1) {
    legacy_.workshop.emplace(cores);
    legacy_.fetching.emplace(cores);
  }
}

void TiffDevice::page_open(DeviceCall& call) {
  last_output_ = {};
  page_.reset();
  // A sheet to lie between others is none for files.
  if (call.page->insert_sheet && !call.page->image_width && !call.page->image_height) return;
  guard(call, [&] {
    choose_threads();
    page_ = std::make_unique<TiffPage>(plugin_, call, legacy_);
    page_->open(call);
  });
}

bool TiffDevice::page_source(DeviceCall& call, const PageSourceBlock& source) {
  bool taken = false;
  if (page_) guard(call, [&] { taken = page_->fetch_from(source, call.band_height); });
  return taken;
}

void TiffDevice::page_lines(DeviceCall& call) {
  if (page_) guard(call, [&] { page_->take_lines(call); });
}

bool TiffDevice::page_finish(DeviceCall& call, bool abort) {
  bool again = false;
  if (page_) guard(call, [&] { again = page_->finish(call, abort); });
  if (!again) page_.reset();
  return again;
}

}  // namespace rip::plugin::tiffout
