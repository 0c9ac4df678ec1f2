// The parameters of the page output controller.
#include "core/pagedev/output/output_settings.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <variant>

#include "core/pagedev/buffers/page_description.h"

namespace rip {

namespace {

// Ties parameter names to members of OutputSettings through one table, which gives each name its
// field, its access bits and its range. Setting finds the row, stores by the type of the field and
// marks the row as given; a value that is refused leaves the field as it was. Reading takes the
// same way back, and listing walks the rows in order. Colorants and paper types are lists, so they
// bypass the table and have functions of their own.
enum Access : uint8_t { kRead = 1, kSet = 2, kBoth = 3 };

// Of a number, or of the length of a text.
struct Range {
  // A double holds each int32_t exactly, so one type of bound serves integers, reals and lengths.
  // The defaults let any integer through.
  double lowest = -2147483648.0;
  double highest = 2147483647.0;
};
constexpr double kMost = 2147483647;
constexpr Range kNotNegative = {0, kMost};

using S = OutputSettings;
using Field = std::variant<bool S::*, int32_t S::*, float S::*, std::string S::*>;

// One row of the table. The member pointer says where the value lies, and its type picks the
// overload of `store` and `fetch`.
struct Setting {
  std::string_view name;
  Field field;
  Access access;
  // Has no effect on a bool.
  Range range = {};
};

// The place of a row is also its bit in `given` and its rank in the listing. A row with kSet alone
// becomes readable once it has been given. Names must be unique, because the search takes the
// first match.
constexpr Setting kSettings[] = {
    {"BandWidth", &S::band_width, kSet, kNotNegative},
    {"BandHeight", &S::band_height, kSet, kNotNegative},
    {"ImageWidth", &S::image_width, kSet, kNotNegative},
    {"ImageHeight", &S::image_height, kSet, kNotNegative},
    {"Separation", &S::separation, kSet},
    {"XResolution", &S::x_resolution, kSet},
    {"YResolution", &S::y_resolution, kSet},
    {"NumCopies", &S::num_copies, kBoth, kNotNegative},
    {"LeftMargin", &S::left_margin, kSet},
    {"RightMargin", &S::right_margin, kSet},
    {"TopMargin", &S::top_margin, kSet},
    {"BottomMargin", &S::bottom_margin, kSet},
    {"PageNumber", &S::page_number, kBoth, kNotNegative},
    {"CurrentBand", &S::current_band, kRead},
    {"BandsCopied", &S::bands_copied, kRead},
    {"CompressBands", &S::compress_bands, kBoth},
    {"TraceLevel", &S::trace_level, kSet},
    {"PrintPage", &S::print_page, kSet},
    {"PageBufferType", &S::page_buffer_type, kSet, {0, 48}},
    {"AdvanceBefore", &S::advance_before, kSet},
    {"AdvanceAfter", &S::advance_after, kSet},
    {"MediaOffset", &S::media_offset, kSet},
    {"MediaWidth", &S::media_width, kSet},
    {"NegativePrint", &S::negative_print, kSet},
    {"Exposure", &S::exposure, kSet, {-1, kMost}},
    {"JobName", &S::job_name, kSet, {0, 255}},
    {"MultipleCopies", &S::multiple_copies, kRead},
    {"WriteAllOutput", &S::write_all_output, kRead},
    {"CutMedia", &S::cut_media, kSet},
    {"NumBands", &S::num_bands, kSet, {1, kMost}},
    {"TrimStart", &S::trim_start, kSet, kNotNegative},
    {"TrimEnd", &S::trim_end, kSet, {-1, kMost}},
    {"TrimPage", &S::trim_page, kSet},
    {"PrinterStatus", &S::printer_status, kRead},
    {"PrinterMessage", &S::printer_message, kRead},
    {"InputAttributes", &S::input_attributes, kSet},
    {"ColorType", &S::color_type, kSet},
    {"ColorName", &S::color_name, kSet},
    {"Cyan", &S::cyan, kSet},
    {"Magenta", &S::magenta, kSet},
    {"Yellow", &S::yellow, kSet},
    {"Black", &S::black, kSet},
    {"RasterDepth", &S::raster_depth, kSet},
    {"MediaCenterPageWidth", &S::media_center_page_width, kSet},
    {"SeekUnit", &S::seek_unit, kBoth},
    {"ThreadNumber", &S::thread_number, kSet},
    {"XResFrac", &S::x_res_frac, kSet},
    {"YResFrac", &S::y_res_frac, kSet},
    {"RunLength", &S::run_length, kSet},
    {"RunOverlap", &S::run_overlap, kSet},
    {"MediaHeight", &S::media_height, kSet},
    {"OutputAttributes", &S::output_attributes, kSet},
    {"NumSeparations", &S::num_separations, kSet},
    {"JobNumber", &S::job_number, kSet},
    {"PluginDecompression", &S::plugin_decompression, kSet},
    {"InsertSheet", &S::insert_sheet, kSet},
    {"MediaCenterPageLength", &S::media_center_page_length, kSet},
    {"MinBandCompressRatio", &S::min_band_compress_ratio, kSet, {0, 1}},
    {"MaxBandMemory", &S::max_band_memory, kRead},
    {"XFeed", &S::x_feed, kSet},
    {"RunLineOutput", &S::run_line_output, kSet},
    {"DynamicBands", &S::dynamic_bands, kRead},
    {"BandMemory", &S::band_memory, kRead},
    {"MultiLevelBitsPerSample", &S::multi_level_bits_per_sample, kSet},
    {"ResamplingFactor", &S::resampling_factor, kSet},
    {"CompressedByRIP", &S::compressed_by_rip, kRead},
    {"BandIsCompressed", &S::band_is_compressed, kRead},
    {"RIPCanCompress", &S::rip_can_compress, kRead},
    {"RleScreenControl", &S::rle_screen_control, kSet, {0, 31}},
    {"RleScreenGenNum", &S::rle_screen_gen_num, kSet},
    {"Accelerator", &S::accelerator, kSet},
    {"RasterFormat", &S::raster_format, kSet},
    {"NumChannels", &S::num_channels, kSet},
    {"ColorantFamily", &S::colorant_family, kSet},
    {"InterleavingStyle", &S::interleaving_style, kSet, {1, 4}},
    {"NumColorants", &S::num_colorants, kSet},
    {"OutputRedirect", &S::output_redirect, kBoth},
    {"RasterRDWR", &S::raster_rdwr, kSet, {0, 63}},
    {"RasterRedirectRDWR", &S::raster_redirect_rdwr, kSet, {0, 63}},
    {"CollateCopies", &S::collate_copies, kBoth},
    {"ReversePageOrder", &S::reverse_page_order, kBoth},
    {"RedirectFileNamedWithJobname", &S::redirect_file_named_with_jobname, kSet},
    {"OverrideThroughput", &S::override_throughput, kSet},
    {"FFFF", &S::ffff, kBoth, kNotNegative},
    {"RunLineComplete", &S::run_line_complete, kSet},
};
// Row numbers serve as bit numbers in `given`; a table that outgrows 128 rows stops the build.
static_assert(std::size(kSettings) <= 128);

const Setting* setting_named(std::string_view name) {
  const Setting* end = std::end(kSettings);
  const Setting* found = std::find_if(std::begin(kSettings), end,
                                      [&](const Setting& setting) { return setting.name == name; });
  // The pointer leads into the table itself, so callers can subtract `kSettings` to get the row
  // number.
  return found == end ? nullptr : found;
}

// ---------------------------------------------------------------- values

ParamResult store(bool& value, const device_param& param, const Range&) {
  // Nothing is converted: an integer 1 is refused for a bool.
  if (param.value_type != ParamType::boolean) return ParamResult::wrong_type;
  value = param.value.boolean != 0;
  return ParamResult::accepted;
}

ParamResult store(int32_t& value, const device_param& param, const Range& range) {
  if (param.value_type != ParamType::integer) return ParamResult::wrong_type;
  // Both bounds belong to the range: with {0, 31}, 31 is stored and 32 is out_of_range.
  if (param.value.integer < range.lowest || param.value.integer > range.highest) {
    return ParamResult::out_of_range;
  }
  value = param.value.integer;
  return ParamResult::accepted;
}

ParamResult store(float& value, const device_param& param, const Range& range) {
  // Integers are welcome too, so 2 is stored as 2.0.
  if (param.value_type != ParamType::real && param.value_type != ParamType::integer) {
    return ParamResult::wrong_type;
  }
  float number = param.value_type == ParamType::real ? param.value.real
                                                     : static_cast<float>(param.value.integer);
  // Written as a negation so that NaN, which fails both comparisons, is refused as well.
  if (!(number >= range.lowest && number <= range.highest)) return ParamResult::out_of_range;
  value = number;
  return ParamResult::accepted;
}

ParamResult store(std::string& value, const device_param& param, const Range& range) {
  if (param.value_type != ParamType::string) return ParamResult::wrong_type;
  // Counts bytes, and looks at the upper bound alone: PageBufferType takes 48 and refuses 49.
  if (param.length > range.highest) return ParamResult::out_of_range;
  // Copies the text, so the caller's memory may go afterwards.
  value = param.text();
  return ParamResult::accepted;
}

void fetch(bool value, device_param& param) {
  param.value_type = ParamType::boolean;
  param.value.boolean = value;
}
void fetch(int32_t value, device_param& param) {
  param.value_type = ParamType::integer;
  param.value.integer = value;
}
void fetch(float value, device_param& param) {
  param.value_type = ParamType::real;
  param.value.real = value;
}
void fetch(const std::string& value, device_param& param) {
  param.value_type = ParamType::string;
  // Not a copy: the pointer holds until the string in the settings is changed or destroyed.
  param.value.string = value.data();
  param.length = static_cast<int32_t>(value.size());
}

// ---------------------------------------------------------------- lists

std::span<const device_param> entries_of(const device_param& param) {
  // The entries mean something for arrays and dictionaries alone, so callers check the type first.
  return {param.value.entries, static_cast<size_t>(param.length)};
}

ParamResult store_numbers(std::span<float> values, const device_param& param) {
  if (param.value_type != ParamType::array) return ParamResult::wrong_type;
  // The count must match exactly; a list that is too long is not cut.
  if (static_cast<size_t>(param.length) != values.size()) return ParamResult::out_of_range;
  ParamResult result = ParamResult::accepted;
  // Stops at the first bad element. Those before it are already stored: after 0.1, 0.2 and a text,
  // the first two values are new and the third is old.
  for (size_t i = 0; i < values.size() && result == ParamResult::accepted; ++i) {
    result = store(values[i], param.value.entries[i], {});
  }
  return result;
}

ParamResult store_colorant_entry(PageColorant& colorant, const device_param& param) {
  std::string_view key = param.key();
  if (key == "Channel") return store(colorant.channel, param, {});
  if (key == "SpecialHandling") return store(colorant.special_handling, param, {});
  if (key == "NeutralDensity") return store(colorant.neutral_density, param, {});
  if (key == "CMYK") return store_numbers(colorant.cmyk_equivalent, param);
  if (key == "sRGB") {
    ParamResult result = store_numbers(colorant.srgb_equivalent, param);
    // The original follows whatever the equivalent holds after the store.
    std::copy_n(colorant.srgb_equivalent, 3, colorant.srgb_original);
    return result;
  }
  if (key == "ColorantName") {
    std::string name;
    // One byte less than the array, so that the text's ending zero fits. A longer name is refused,
    // not cut.
    constexpr Range kFits = {0, sizeof colorant.name - 1};
    ParamResult result = store(name, param, kFits);
    if (result == ParamResult::accepted) set_page_text(colorant.name, name);
    return result;
  }
  // Keys that are not known here are passed over without an error. So is `Colorant`, which
  // `store_colorant` has already read.
  return ParamResult::accepted;
}

// The entry `Colorant` says which one it is.
ParamResult store_colorant(std::vector<PageColorant>& colorants, const device_param& param) {
  if (param.value_type != ParamType::dictionary) return ParamResult::wrong_type;
  constexpr int32_t kMostColorants = 1024;
  int32_t index = -1;
  // The number may stand anywhere in the dictionary, but nothing can be stored before it is known,
  // so it gets a pass of its own. If it comes twice, the last one counts.
  for (const device_param& entry : entries_of(param)) {
    if (entry.key() != "Colorant") continue;
    ParamResult result = store(index, entry, {0, kMostColorants - 1});
    if (result != ParamResult::accepted) return result;
  }
  // Still -1 when the dictionary has no `Colorant`.
  if (index < 0) return ParamResult::out_of_range;
  // Fills the gap up to the index: with 2 colorants and index 4, numbers 2, 3 and 4 are added. The
  // new ones start with full black as their CMYK equivalent's fourth part, until an entry says
  // otherwise.
  while (colorants.size() <= static_cast<size_t>(index)) {
    colorants.emplace_back().cmyk_equivalent[3] = 1;
  }
  for (const device_param& entry : entries_of(param)) {
    ParamResult result = store_colorant_entry(colorants[static_cast<size_t>(index)], entry);
    // What was stored before the bad entry stays, and so do the colorants that were added.
    if (result != ParamResult::accepted) return result;
  }
  return ParamResult::accepted;
}

ParamResult store_colorants(std::vector<PageColorant>& colorants, const device_param& param) {
  // A lone dictionary is treated like an array with one element.
  if (param.value_type != ParamType::array) return store_colorant(colorants, param);
  ParamResult result = ParamResult::accepted;
  for (const device_param& element : entries_of(param)) {
    // After a failure the remaining elements are skipped, and that first failure is the answer.
    if (result == ParamResult::accepted) result = store_colorant(colorants, element);
  }
  return result;
}

ParamResult store_paper_types(std::vector<std::string>& types, const device_param& param) {
  if (param.value_type != ParamType::array) return ParamResult::wrong_type;
  // Read into a list of its own, so that a bad element leaves the old types untouched.
  std::vector<std::string> read;
  for (const device_param& element : entries_of(param)) {
    ParamResult result = store(read.emplace_back(), element, {});
    if (result != ParamResult::accepted) return result;
  }
  types = std::move(read);
  return ParamResult::accepted;
}

bool is_readable(const OutputSettings& settings, const Setting& setting) {
  // The subtraction needs a reference to the row in the table; a copy of the row would give a
  // meaningless number.
  return (setting.access & kRead) || settings.given[size_t(&setting - kSettings)];
}

}  // namespace

ParamResult set_output_setting(OutputSettings& settings, const device_param& param) {
  // Neither list has a row in the table, so they are not marked as given and can't be read back by
  // name.
  if (param.key() == "Colorant") return store_colorants(settings.colorants, param);
  if (param.key() == "PaperType") return store_paper_types(settings.paper_types, param);
  const Setting* setting = setting_named(param.key());
  // A name that may only be read gets the same answer as an unknown one, which lets the controller
  // offer both to the output device's keys.
  if (!setting || !(setting->access & kSet)) return ParamResult::ignored;
  // `field` has another type for each kind of member, so the right `store` is chosen when this is
  // compiled.
  ParamResult result = std::visit(
      [&](auto field) { return store(settings.*field, param, setting->range); }, setting->field);
  // Makes the setting readable, and counts for `output_settings_suffice`. A refused value does not
  // clear an earlier mark.
  if (result == ParamResult::accepted) settings.given.set(size_t(setting - kSettings));
  return result;
}

ParamResult get_output_setting(const OutputSettings& settings, device_param& param) {
  const Setting* setting = setting_named(param.key());
  // A setting that can't be read yet is answered like an unknown one, and `param` stays as it was.
  if (!setting || !is_readable(settings, *setting)) return ParamResult::ignored;
  std::visit([&](auto field) { fetch(settings.*field, param); }, setting->field);
  return ParamResult::accepted;
}

std::string_view output_setting_name(const OutputSettings& settings, int32_t number) {
  for (const Setting& setting : kSettings) {
    // The count goes down at readable rows alone, as the second test is skipped for others. With
    // nothing given, 0 is NumCopies; once BandWidth has been given, 0 is BandWidth. So numbers
    // shift when a setting is given in the middle of a listing.
    if (is_readable(settings, setting) && number-- == 0) return setting.name;
  }
  // An empty name marks the end, on which the counting loop in `controller_start_param` relies.
  return {};
}

bool output_settings_suffice(const OutputSettings& settings) {
  // Each of these must have a row in the table, because the search result is used below without a
  // test for null.
  constexpr std::string_view kRequired[] = {"BandWidth",   "BandHeight", "ImageWidth",
                                            "ImageHeight", "PrintPage",  "PageBufferType",
                                            "NumColorants"};
  return std::all_of(std::begin(kRequired), std::end(kRequired), [&](std::string_view name) {
    // Asks whether a value was ever accepted, not what it is: a BandWidth of 0 counts too.
    return settings.given[size_t(setting_named(name) - kSettings)];
  });
}

}  // namespace rip
