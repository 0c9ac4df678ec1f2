// Flats as text: in the state file, and as jobs.
#include "app/shell/media_saving/open_flats.h"

#include <algorithm>

#include "framework/config/config_records.h"
#include "framework/format.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

// Converts the media saving state to and from a configuration tree, and a flat to the text of its
// job. Nested descriptor tables pair struct fields with keys: the state holds flats, a flat its
// cursor and pages, a page its position. read_media_saving_state and media_saving_tree share these
// tables, so a key renamed here changes for both, and state files already on the disk no longer
// match. What has been read then passes within_bounds and makes_sense. flat_description uses no
// table and formats its text by hand.
constexpr int32_t kWidestMargin = 99999;
// flat_name writes this prefix and is_flat_name looks for it, with the space.
constexpr std::string_view kFlatName = "Flat ";

constexpr ConfigKey kPositionKeys[] = {
    RIP_KEY(PagePosition, x, "/X"),
    RIP_KEY(PagePosition, y, "/Y"),
    RIP_KEY(PagePosition, xx, "/XX"),
    RIP_KEY(PagePosition, yy, "/YY"),
    RIP_KEY(PagePosition, orientation, "/Orientation"),
};
constexpr FwCfgRecordDescriptor kPosition = {"Position", kPositionKeys};

// job_number, key, channels, bytes_on_flat and kind have no key here, so a page that was just read
// has their defaults. They must be filled in again before the flat is described: slot_description
// would otherwise see one channel and name an ink for a composite page.
constexpr ConfigKey kPageKeys[] = {
    RIP_KEY(FlatPage, job_name, "/JobName"),
    RIP_KEY(FlatPage, pgb_name, "/PGBName"),
    RIP_KEY(FlatPage, x_resolution, "/xResolution"),
    RIP_KEY(FlatPage, y_resolution, "/yResolution"),
    RIP_KEY(FlatPage, device_name, "/DeviceName"),
    RIP_KEY(FlatPage, raster_depth, "/RasterDepth"),
    RIP_KEY(FlatPage, color_name, "/ColorName"),
    RIP_KEY(FlatPage, flat_number, "/FlatNumber"),
    RIP_KEY(FlatPage, width, "/Width"),
    RIP_KEY(FlatPage, height, "/Height"),
};
constexpr FwCfgSubRecord kPageRecords[] = {{offsetof(FlatPage, position), &kPosition}};
constexpr FwCfgRecordDescriptor kPage = {"PGBs", kPageKeys, kPageRecords};

constexpr ConfigKey kCursorKeys[] = {
    RIP_KEY(FlatCursor, x, "/X"),
    RIP_KEY(FlatCursor, y, "/Y"),
    RIP_KEY(FlatCursor, width, "/Width"),
    RIP_KEY(FlatCursor, height, "/Height"),
};
constexpr FwCfgRecordDescriptor kCursor = {"Cursor", kCursorKeys};

// A missing list gives no paper types and is no error, while an element that is not a string fails
// the whole record. The vector is cleared first, so nothing that it held before is mixed in. The
// loop runs over a temporary copy of the members, which lives until the loop ends.
FwCfgResult read_paper_types(const FwCfgNode& members, void* data) {
  const FwCfgNode* list = FwCfgNodeFind(members, "PaperType");
  auto& types = *static_cast<std::vector<std::string>*>(data);
  types.clear();
  for (const FwCfgNode& type : list ? list->members : std::vector<FwCfgNode>()) {
    if (type.type != FwCfgNode::Type::string) return FwCfgResult::wrong_type;
    types.push_back(type.text);
  }
  return FwCfgResult::ok;
}

void write_paper_types(FwCfgNode& members, const void* data) {
  FwCfgNode list(FwCfgNode::Type::array);
  for (const std::string& type : *static_cast<const std::vector<std::string>*>(data)) {
    list.members.emplace_back(FwCfgNode::Type::string, type);
  }
  FwCfgNodeAdd(members, "PaperType", std::move(list));
}

// Only /GroupClosed is optional: without it a flat reads as not closed. `begun` has no key, so it
// is 0 after reading until it is set from elsewhere.
constexpr ConfigKey kFlatKeys[] = {
    RIP_KEY(OpenFlat, number, "/FlatNumber"),
    RIP_KEY(OpenFlat, strategy, "/Strategy"),
    RIP_KEY(OpenFlat, coverage, "/Coverage"),
    RIP_KEY(OpenFlat, full, "/Full"),
    RIP_KEY(OpenFlat, x_resolution, "/xResolution"),
    RIP_KEY(OpenFlat, y_resolution, "/yResolution"),
    RIP_KEY(OpenFlat, media_width, "/MediaWidth"),
    RIP_KEY(OpenFlat, media_height, "/MediaHeight"),
    RIP_KEY(OpenFlat, raster_depth, "/RasterDepth"),
    RIP_KEY(OpenFlat, roll_fed, "/RollFed"),
    RIP_KEY(OpenFlat, device_name, "/DeviceName"),
    RIP_KEY(OpenFlat, device_type, "/DeviceType"),
    RIP_KEY(OpenFlat, color, "/Color"),
    RIP_KEY(OpenFlat, group, "/FlatGroup"),
    optional_key(RIP_KEY(OpenFlat, is_closed, "/GroupClosed")),
};
constexpr FwCfgSubRecord kFlatRecords[] = {
    {.offset = offsetof(OpenFlat, paper_types),
     .read = read_paper_types,
     .write = write_paper_types},
    {offsetof(OpenFlat, cursor), &kCursor},
    {offsetof(OpenFlat, pages), &kPage, &kCfgVector<FlatPage>},
};
constexpr FwCfgRecordDescriptor kFlat = {"Flats", kFlatKeys, kFlatRecords};

// An administrator without windows writes only those that he wants changed.
constexpr ConfigKey kStateKeys[] = {
    optional_key(RIP_KEY(MediaSavingState, settings.strategy, "/Strategy")),
    optional_key(RIP_KEY(MediaSavingState, settings.visible, "/Visible")),
    optional_key(RIP_KEY(MediaSavingState, settings.margin_units, "/MarginUnitsName")),
    optional_key(RIP_KEY(MediaSavingState, settings.margin, "/Margin", 0, kWidestMargin)),
    optional_key(RIP_KEY(MediaSavingState, max_flat_number, "/MaxFlatNumber")),
    optional_key(RIP_KEY(MediaSavingState, settings.time_out, "/TimeOut")),
    optional_key(RIP_KEY(MediaSavingState, settings.time_units, "/TimeUnitsName")),
    optional_key(RIP_KEY(MediaSavingState, settings.time, "/Time")),
};
constexpr FwCfgSubRecord kStateRecords[] = {
    {offsetof(MediaSavingState, flats), &kFlat, &kCfgVector<OpenFlat>}};
constexpr FwCfgRecordDescriptor kState = {"MediaSaving", kStateKeys, kStateRecords};

// Zero passes. NaN fails, as both comparisons are false for it, and infinity fails the upper
// bound.
bool are_lengths(std::initializer_list<float> values) {
  return std::ranges::all_of(values, [](float value) { return value >= 0 && value <= 1e9f; });
}

// The sheet's sides are tested twice because are_lengths lets 0 through, and a sheet must be
// larger than that. A flat without pages passes, since all_of is true for an empty list. The upper
// bound on the number, 1073741823, is itself refused.
bool makes_sense(const OpenFlat& flat) {
  const FlatCursor& cursor = flat.cursor;
  return flat.number > 0 && flat.number < INT32_MAX / 2 && flat.media_width > 0 &&
         flat.media_height > 0 &&
         are_lengths({flat.media_width, flat.media_height, cursor.x, cursor.y, cursor.height}) &&
         std::ranges::all_of(flat.pages, [](const FlatPage& page) {
           const PagePosition& place = page.position;
           return are_lengths({place.x, place.y, place.xx, place.yy});
         });
}

// Width and height go out as they were before turning, and only /Orientation tells of the turn.
// The file name and the colour pass through PutPsString, because they are free text that could
// otherwise break the syntax; the words in literal parentheses are fixed.
std::string slot_description(const FlatPage& page) {
  const bool turned = page.position.orientation == PagePosition::kRotate90;
  // A plate that is shown in colour has an ink's name, but its channels must not all go into that.
  const char* color = page.channels > 1 ? "Composite" : page.color_name.bytes;
  return FwFormat(FormatMode::plain,
                  "    <<\n"
                  "      /Device   (mediaredirect)\n"
                  "      /Filename %s\n"
                  "      /Orientation (%s)\n"
                  "      /X %f\n"
                  "      /Y %f\n"
                  "      /Width %f\n"
                  "      /Height %f\n"
                  "      /Color %s\n"
                  "      /Operation (Overwrite)\n"
                  "      /HorizontalPosition (Left)\n"
                  "      /VerticalPosition (Top)\n"
                  "      /MarginPolicy (IgnoreMargins)\n"
                  "      /DeletePgb true\n"
                  "    >>\n",
                  PutPsString(page.pgb_name).c_str(), turned ? "Rotate90" : "Normal",
                  double{page.position.x}, double{page.position.y}, double{page.width},
                  double{page.height}, PutPsString(color).c_str());
}

}  // namespace

// A strategy of 7 becomes kAnyOrder, a margin of -5 becomes 0 and one of 200000 becomes 99999. A
// margin that is NaN also becomes 0, since it is not greater than 0. A negative, huge or NaN time
// becomes 1, but a time of 0 stays.
MediaSavingSettings within_bounds(MediaSavingSettings settings) {
  if (settings.strategy < kAnyOrder || settings.strategy > kByJob) settings.strategy = kAnyOrder;
  settings.margin = settings.margin > 0 ? std::min<float>(settings.margin, kWidestMargin) : 0;
  if (!are_lengths({settings.time})) settings.time = 1;
  return settings;
}

FwCfgResult read_media_saving_state(FwCfgNode root, MediaSavingState& state) {
  // A file that was written by hand has no flats.
  if (FwCfgNode* record = FwCfgNodeFind(root, kState.name);
      record && record->is_container() && !FwCfgNodeFind(*record, kFlat.name)) {
    // The record can't be read without its list of flats, so an empty one is added. `root` is a
    // copy, and the caller's tree stays as it was.
    FwCfgNodeAdd(*record, kFlat.name, FwCfgNode(FwCfgNode::Type::array));
  }
  MediaSavingState read;
  const FwCfgResult result = FwCfgReadRecord(root, kState, &read);
  // After an error the record is read again in two parts, so that a fault in one doesn't cost the
  // other. With a bad /Margin the other settings and the flats survive; with one unreadable flat
  // the settings survive, but all flats are dropped.
  if (result != FwCfgResult::ok) {
    FwCfgReadSoundKeys(root, kState, &read);
    // The same list of flats as in kState but without keys, so a faulty setting can't make this
    // reading fail.
    const FwCfgRecordDescriptor flats = {kState.name, {}, kStateRecords};
    // The pages are in the folder, and go on flats again.
    if (FwCfgReadRecord(root, flats, &read) != FwCfgResult::ok) read.flats.clear();
  }
  // These checks follow a reading without errors too, since a value of the right type can still be
  // out of range.
  read.settings = within_bounds(read.settings);
  std::erase_if(read.flats, [](const OpenFlat& flat) { return !makes_sense(flat); });
  // Half of the range is left free above the limit, so counting on from it doesn't soon overflow.
  read.max_flat_number = std::clamp(read.max_flat_number, 0, INT32_MAX / 2);
  state = std::move(read);
  // The result is that of the first reading: the caller learns of an error even though `state` has
  // been replaced with what could be kept.
  return result;
}

FwCfgNode media_saving_tree(const MediaSavingState& state) {
  FwCfgNode root;
  FwCfgWriteRecord(root, kState, &state);
  return root;
}

std::string flat_name(int32_t number) {
  return std::string(kFlatName) + std::to_string(number);
}

// "Flat 12" matches, "Flat 12b" and "flat 12" do not. The digits are not converted, so a number
// too long for int32_t matches as well.
bool is_flat_name(std::string_view job) {
  return job.starts_with(kFlatName) &&
         job.find_first_not_of("0123456789", kFlatName.size()) == job.npos;
}

std::string flat_description(const OpenFlat& flat) {
  std::string text =
      "%!TsnFlatDescription\n" + FwFormat(FormatMode::plain,
                                          "/Flats [\n"
                                          "  <<\n"
                                          "    /Background\n"
                                          "    <<\n"
                                          "      /Device   (mediaredirect)\n"
                                          "      /Filename ()\n"
                                          "      /DeletePgb false\n"
                                          "      /Width %f\n"
                                          "      /Height %f\n"
                                          "    >>\n"
                                          "    /Slots [\n",
                                          double{flat.media_width}, double{flat.media_height});
  // The slots follow the order of placing. They come last because the closing text ends the slots,
  // the flat's dictionary and the list of flats, in that order; a new key of the flat belongs
  // before /Slots.
  for (const FlatPage& page : flat.pages) text += slot_description(page);
  return text + "  ]\n>>\n]";
}

}  // namespace rip
