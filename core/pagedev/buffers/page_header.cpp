// The header of a page-buffer file.
#include "core/pagedev/buffers/page_header.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <type_traits>

#include "core/host_services.h"
#include "core/pagedev/buffers/old_page_header.h"
#include "core/pagedev/output/output_device.h"
#include "framework/config/config_records.h"

namespace rip {

// Turns a page description into the text at the front of a page-buffer file and back. Tables of
// keys, each with a kind and an offset, drive both directions, so a field is written and read by
// the same entry. Lists and device parameters hang on the record as sub-records, some with
// functions of their own. Reading tries the current record first and then lets the version found
// decide whether that is enough, whether to start again with the old record, or to refuse the
// page.
const std::string_view kPageHeaderEnd =
    "\n%%PGBEndHeader: *** DO NOT ALTER THIS COMMENT (OR ANYTHING BEYOND IT) ***\n\npgbimage\n";

namespace {

// ---------------------------------------------------------------- the record

// The size of an array counts its elements, that of a text its bytes.
template <typename Field>
constexpr ConfigKey field_key(ConfigKind kind, const char* key, size_t offset) {
  // A plain field keeps size 0, while device_name, a char array of 32, gets 32 and color_bits its
  // number of integers.
  uint32_t size = 0;
  if constexpr (std::is_array_v<Field>) size = std::extent_v<Field>;
  return {kind, key, static_cast<uint32_t>(offset), size};
}
constexpr ConfigKey optional(ConfigKey key) {
  key.optional = true;
  return key;
}

// The offset is taken within the named record, and the array size comes from the type of the
// field, so a field that changes its length needs no change in the tables.
#define KEY(record, kind, key, field) \
  field_key<decltype(record::field)>(ConfigKind::kind, key, offsetof(record, field))

// The page keys mix offsets into PageHeader with offsets into PageForDevice, and both are applied
// to one PageForDevice pointer. That works because the header lies at its very start.
static_assert(offsetof(PageForDevice, header) == 0);
// The order matters: kOldPage takes the first kOldKeys entries, and the assertion below demands
// that what follows the first kFirstKeys is optional. A new key therefore goes to the end.
constexpr ConfigKey kPageKeys[] = {
    KEY(PageHeader, integer, "/PageHeaderVersion", page_header_version),
    KEY(PageForDevice, boolean, "/HighByteFirst", high_byte_first),
    KEY(PageHeader, integer, "/BandHeight", band_height),
    KEY(PageHeader, integer, "/BytesInLine", bytes_in_line),
    KEY(PageHeader, integer, "/BytesInBand", bytes_in_band),
    KEY(PageHeader, integer, "/TrimStart", trim_start),
    KEY(PageHeader, integer, "/TrimEnd", trim_end),
    KEY(PageHeader, integer, "/MaxBand", max_band),
    KEY(PageHeader, integer, "/Compressed", compressed),
    KEY(PageForDevice, text, "/DeviceName", device_name),
    KEY(PageHeader, integers, "/DeviceSpecifier", device_specifier),
    KEY(PageHeader, integer, "/XResolution", x_resolution),
    KEY(PageHeader, integer, "/YResolution", y_resolution),
    KEY(PageHeader, integer, "/PrintQuality", print_quality),
    KEY(PageHeader, boolean, "/ImageNegate", image_negate),
    KEY(PageHeader, boolean, "/MarginNegate", margin_negate),
    KEY(PageHeader, integer, "/Exposure", exposure),
    KEY(PageHeader, integer, "/XNegEnhance", x_neg_enhance),
    KEY(PageHeader, integer, "/YNegEnhance", y_neg_enhance),
    KEY(PageHeader, integer, "/MediaSelect", media_select),
    KEY(PageHeader, integer, "/MediaOffset", media_offset),
    KEY(PageHeader, integer, "/MediaWidth", media_width),
    KEY(PageHeader, integer, "/FFFF", ffff),
    KEY(PageHeader, integer, "/LeftMargin", left_margin),
    KEY(PageHeader, integer, "/RightMargin", right_margin),
    KEY(PageHeader, integer, "/TopMargin", top_margin),
    KEY(PageHeader, integer, "/BottomMargin", bottom_margin),
    KEY(PageHeader, integer, "/ImageWidth", image_width),
    KEY(PageHeader, integer, "/ImageHeight", image_height),
    KEY(PageHeader, integer, "/DataWidth", data_width),
    KEY(PageHeader, boolean, "/CutAfterPage", cut_after_page),
    KEY(PageHeader, integer, "/PrePageFeed", pre_page_feed),
    KEY(PageHeader, integer, "/PostPageFeed", post_page_feed),
    KEY(PageHeader, integer, "/NoCopies", no_copies),
    KEY(PageHeader, integer, "/CtCopies", ct_copies),
    KEY(PageHeader, boolean, "/QueueType", queue_type),
    KEY(PageHeader, integer, "/JobNumber", job_number),
    KEY(PageHeader, integer, "/PageNumber", page_number),
    KEY(PageHeader, text, "/JobName", job_name),
    KEY(PageHeader, boolean, "/Locked", locked),
    KEY(PageHeader, boolean, "/MediaCenterPageWidth", media_center_page_width),
    KEY(PageHeader, integer, "/ColorType", color_type),
    KEY(PageHeader, integers, "/ColorBits", color_bits),
    KEY(PageHeader, integers, "/ColorValues", color_values),
    KEY(PageHeader, text, "/ColorName", color_name),
    KEY(PageHeader, boolean, "/TrimThePage", trim_the_page),
    KEY(PageHeader, real, "/XResFrac", x_res_frac),
    KEY(PageHeader, real, "/YResFrac", y_res_frac),
    KEY(PageHeader, boolean, "/RunLength", run_length),
    KEY(PageHeader, integer, "/ScreenDataCount", screen_data_count),
    KEY(PageHeader, integer, "/PluginDecompression", plugin_decompression),
    KEY(PageHeader, boolean, "/InsertSheet", insert_sheet),
    KEY(PageHeader, integer, "/PaintNo", paint_no),
    KEY(PageHeader, boolean, "/MediaCenterPageLength", media_center_page_length),
    KEY(PageHeader, integer, "/MediaHeight", media_height),
    KEY(PageHeader, text, "/RleScreenControl", rle_screen_control),
    KEY(PageHeader, integer, "/RleScreenGenNum", rle_screen_gen_num),
    KEY(PageHeader, text, "/Accelerator", accelerator),
    optional(KEY(PageHeader, boolean, "/CollateCopies", collate_copies)),
    KEY(PageHeader, boolean, "/RunOverlap", run_overlap),
    KEY(PageHeader, integer, "/OutputAttributes", output_attributes),
    KEY(PageHeader, integer, "/NumSeparations", num_separations),
    KEY(PageHeader, integer, "/NumChannels", num_channels),
    KEY(PageHeader, integer, "/InterleavingStyle", interleaving_style),
    KEY(PageHeader, integer, "/RasterDepth", raster_depth),
    KEY(PageHeader, integer, "/RasterFormat", raster_format),
    KEY(PageHeader, text, "/ColorantFamily", colorant_family),
    KEY(PageForDevice, text, "/DeviceType", device_type),
    KEY(PageForDevice, text, "/Plugin", plugin),
    KEY(PageForDevice, text, "/DeviceAddress", device_address),
    optional(KEY(PageHeader, integer, "/SheetSide", sheet_side)),
    optional(KEY(PageHeader, integer, "/Document", document)),
};
constexpr size_t kFirstKeys = 70;
static_assert(std::all_of(kPageKeys + kFirstKeys, std::end(kPageKeys),
                          [](const ConfigKey& key) { return key.optional; }),
              "Pages that were stored without a new key must still open: make it optional.");

// The oldest files that are still about have the first keys only.
constexpr size_t kOldKeys = 59;
// Ties the number to the table: a key put in or taken out further up would shift CollateCopies
// from place 59 and most likely stop the build here.
static_assert(kPageKeys[kOldKeys - 1].optional);  // CollateCopies

constexpr ConfigKey kScreenKeys[] = {
    KEY(PageRleScreen, text, "/Name", name),
    KEY(PageRleScreen, integer, "/RleIndex", index),
    KEY(PageRleScreen, integer, "/RleColor", colorant),
};

constexpr ConfigKey kColorantKeys[] = {
    KEY(PageColorant, integer, "/Channel", channel),
    KEY(PageColorant, text, "/ColorantName", name),
    KEY(PageColorant, reals, "/sRGBOriginal", srgb_original),
    KEY(PageColorant, reals, "/sRGBEquivalent", srgb_equivalent),
    KEY(PageColorant, integer, "/SpecialHandling", special_handling),
    KEY(PageColorant, reals, "/CMYKEquivalent", cmyk_equivalent),
    KEY(PageColorant, real, "/NeutralDensity", neutral_density),
};

constexpr FwCfgRecordDescriptor kScreens = {"RleScreens", kScreenKeys};
constexpr FwCfgRecordDescriptor kColorants = {"Colorants", kColorantKeys};

// The parameters are laid out by the plug-in of the device that the page names.
const OutputDevice* device_of(const PageForDevice& page) {
  // A host without this service gives no device, and then pages are written and read without the
  // values of their parameters.
  return host_services.find_output_device ? host_services.find_output_device(page.device_name)
                                          : nullptr;
}

void write_device_parameters(FwCfgNode& members, const void* data) {
  const auto& page = *static_cast<const PageForDevice*>(data);
  // The list is added even when it stays empty, because read_device_parameters answers key_missing
  // without it.
  FwCfgNode& list = FwCfgNodeAdd(members, "OutputDeviceParameters", FwCfgNode());
  const OutputDevice* device = device_of(page);
  // The block is a bare row of values that the device's keys describe. If its size differs from
  // the device's own, the keys would point at the wrong values or past the end, so the list stays
  // empty.
  if (device && page.header.device_parameters &&
      page.header.device_parameters->size == device->values.size_bytes()) {
    FwCfgWriteKeys(list, device->keys, page.header.device_parameters->data);
  }
}

// A device that is gone or has changed since costs the page its parameters, not more.
FwCfgResult read_device_parameters(const FwCfgNode& members, void* data) {
  // The cast goes back through PageForDevice, the type under which parse_page_header passes the
  // page. The object must really be a PageDescription, since set_device_parameters belongs to
  // that.
  auto& page = *static_cast<PageDescription*>(static_cast<PageForDevice*>(data));
  const FwCfgNode* list = FwCfgNodeFind(members, "OutputDeviceParameters");
  if (!list) return FwCfgResult::key_missing;
  // Looks the device up by page.device_name, so the keys of the page must have been read before
  // its lists.
  const OutputDevice* device = device_of(page);
  if (!device || device->values.empty()) return FwCfgResult::ok;
  // Reads into a copy of the device's values, so a failed read changes neither the device nor the
  // page.
  std::vector<uint32_t> values(device->values.begin(), device->values.end());
  if (FwCfgReadKeys(*list, device->keys, values.data()) == FwCfgResult::ok) {
    page.set_device_parameters(values);
  }
  return FwCfgResult::ok;
}

void write_paper_types(FwCfgNode& members, const void* data) {
  FwCfgNode& list = FwCfgNodeAdd(members, "PaperType", FwCfgNode(FwCfgNode::Type::array));
  const PagePaperType* type = static_cast<const PageForDevice*>(data)->header.paper_types;
  for (; type; type = type->next) {
    list.members.emplace_back(FwCfgNode::Type::string, type->name);
  }
}

FwCfgResult read_paper_types(const FwCfgNode& members, void* data) {
  auto& page = *static_cast<PageDescription*>(static_cast<PageForDevice*>(data));
  std::vector<std::string> names;
  // The names are gathered before one is added, so a list that cannot be read leaves the page's
  // paper types as they were.
  if (!FwCfgGenericFind(members, "PaperType", names)) return FwCfgResult::wrong_type;
  for (const std::string& name : names) page.add_paper_type(name);
  return FwCfgResult::ok;
}

// kOldPage takes the first two entries, the screens and the device parameters, so these must stay
// in front.
constexpr FwCfgSubRecord kPageLists[] = {
    {.offset = offsetof(PageHeader, rle_screens),
     .record = &kScreens,
     .list = &kCfgChain<PageRleScreen>},
    {.read = read_device_parameters, .write = write_device_parameters},
    {.offset = offsetof(PageHeader, colorants),
     .record = &kColorants,
     .list = &kCfgChain<PageColorant>},
    {.read = read_paper_types, .write = write_paper_types},
};

constexpr FwCfgRecordDescriptor kPage = {"PGB", kPageKeys, kPageLists};

// Version 11 is read with the shorter record, and 12 to 14 are refused.
constexpr int32_t kOldVersion = 11, kFirstRecentVersion = 15;
constexpr FwCfgRecordDescriptor kOldPage = {"PGB", std::span(kPageKeys).first(kOldKeys),
                                            std::span(kPageLists).first(2)};

// ---------------------------------------------------------------- the area

constexpr size_t kSmallestArea = 4096, kRoomToGrow = 1024;

}  // namespace

std::string format_page_header(const PageDescription& page) {
  FwCfgNode root;
  // The cast fixes what the untyped pointer means: the write functions above turn it back into a
  // PageForDevice.
  FwCfgWriteRecord(root, kPage, static_cast<const PageForDevice*>(&page));
  std::string text = FwCfgFormat(root);
  // A job may have named itself after the marker, and would end the header there.
  for (size_t at; (at = text.find(kPageHeaderEnd)) != std::string::npos;) text[at] = ' ';
  return text;
}

size_t page_header_area(std::string_view text) {
  // The marker has 85 bytes. A text of 2000 bytes would need 3109 with its room to grow and gets
  // the 4096 of the smallest area; one of 5000 bytes gets 6109.
  return std::max(text.size() + kPageHeaderEnd.size() + kRoomToGrow, kSmallestArea);
}

// When the text cannot be parsed at all, page and version stay as they were. After later failures
// the page may be partly filled, so it is of use only when the answer is true.
bool parse_page_header(std::string_view text, PageDescription& page, int32_t& version) {
  FwCfgNode root;
  FwCfgError cause;
  if (FwCfgParse(text, root, cause) != FwCfgResult::ok) return false;
  auto read = [&](const FwCfgRecordDescriptor& record) {
    return FwCfgReadRecord(root, record, static_cast<PageForDevice*>(&page)) == FwCfgResult::ok;
  };
  // The result is kept and not answered at once, because a page of an older version can fail here
  // and still be accepted below.
  bool whole = read(kPage);
  version = page.header.page_header_version;
  if (version == kOldVersion) {
    // Clears what the first attempt has read; otherwise the second would add its screens to a page
    // that may already have some. The device is looked up after the second read, which brings its
    // name.
    page = {};
    return read(kOldPage) && complete_old_page(page, device_of(page));
  }
  // The current version must be whole, while a version above it fails the range test below.
  if (version == PageHeader::kVersion) return whole;
  // Versions between may lack some of the keys, behind those that a reader needs.
  return version >= kFirstRecentVersion && version < PageHeader::kVersion;
}

}  // namespace rip
