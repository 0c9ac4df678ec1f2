// The separation styles of all devices.
#include "app/managers/separations_manager.h"

#include <algorithm>

#include "app/managers/colorant_families.h"
#include "app/managers/colorant_selection.h"
#include "app/managers/device_prefs.h"
#include "app/managers/output_devices.h"
#include "app/managers/screen_names.h"
#include "app/shell/preferences.h"
#include "calibration/services.h"
#include "framework/ps_path.h"
#include "framework/resource_paths.h"

namespace rip {

// Keeps each device's separation styles in a file of its own, and a summary of them all in the
// manager's file, which this global holds in memory. Most queries go through GetSeparationsDevice,
// which makes an entry when a device has none. OpenStyleBlock reads a device's file, completes it
// and brings the summaries into step. An edit opens a block, builds, puts or removes styles in it,
// and then needs SaveStyleBlock for the device's file and SaveSeparationsManager for the
// summaries. LoadSeparationsManager comes first; it also connects the handler for devices that
// come and go.
SeparationsManager separations_manager;
namespace {

constexpr const char* kStylesFile = "CSSManager";
// kUnresolved asks for a lookup of the output style. kNoStyle records that the lookup found
// nothing, so that it isn't repeated at each opening.
constexpr int32_t kUnresolved = -1, kNoStyle = -2, kMostSpotPlates = 64;

// The last id is optional, so a file without it can still be read; put_summary raises it from the
// ids of the styles.
constexpr ConfigKey kDeviceKeys[] = {
    RIP_KEY(SeparationsDevice, device, "/Device"),
    optional_key(RIP_KEY(SeparationsDevice, last_id, "/LastInternalID"))};
constexpr FwCfgSubRecord kDeviceLists[] = {
    RIP_LIST(SeparationsDevice, styles, kStyleSummaryRecord)};
constexpr FwCfgRecordDescriptor kDevice = {"Devices", kDeviceKeys, kDeviceLists};
constexpr ConfigKey kManagerKeys[] = {RIP_KEY(SeparationsManager, device, "/Device")};
constexpr FwCfgSubRecord kManagerLists[] = {RIP_LIST(SeparationsManager, devices, kDevice)};

// Reading, saving, stamping and deleting all take the path from here, so that they mean the same
// file.
std::string styles_file(std::string_view device) {
  return std::string(kStylesFile) + "/" + FwPsPathEscaped(device);
}

bool read_styles(const std::string& file, std::string_view device,
                 std::vector<SeparationStyle>& styles) {
  return LoadSettings(file, kSeparationStylesRecord, styles,
                      message_text("while loading CSS list for device '%s'", device));
}

std::vector<SeparationStyle> factory_styles(std::string_view device) {
  std::vector<SeparationStyle> styles;
  // The result is ignored: callers go by whether the list is empty.
  read_styles("Factory/" + styles_file(device), device, styles);
  return styles;
}

// A style from an older file knows its format by the label only. True when that has changed it.
bool resolve(StyleSummary& summary, std::string_view device) {
  std::optional<ColorantSelection> selection;
  // The device is only asked when there is something to look up. If it offers no selection, the
  // style stays unresolved and the next opening tries again.
  if (summary.output_style == kUnresolved) selection = ColorantSelectionForDevice(device);
  if (!selection) return false;
  // Set before the search, so that a search without a match also counts as a change and is saved.
  summary.output_style = kNoStyle;
  for (const OutputStyle& style : selection->output_styles(summary.family)) {
    if (style.kind != summary.kind || summary.device_family != style.format.space ||
        !OutputStyleLabelCovers(style.kind, summary.format_name, style.label)) {
      continue;
    }
    summary.output_style = style.number;
    // Only a negative format is filled in; a number that the file gave stays. The first output
    // style that fits ends the search.
    if (summary.format < 0) summary.format = style.format_number;
    break;
  }
  return true;
}

// ---------------------------------------------------------------- new styles

SeparationStyle starting_style(std::string_view device, const StyleSummary& wanted) {
  for (const SeparationStyle& style : factory_styles(device)) {
    const StyleSummary& has = style.summary;
    // All four names must agree. Otherwise the new style starts from the defaults of
    // SeparationStyle.
    if (has.family == wanted.family && has.calibration_family == wanted.calibration_family &&
        has.format_name == wanted.format_name && has.device_family == wanted.device_family) {
      return style;
    }
  }
  return {};
}

void take_format(SeparationStyle& style, const OutputStyle& output) {
  style.summary.kind = output.kind;
  style.summary.screened = output.format.screened != 0;
  style.values_per_component = output.levels();
  style.interleaving_style = static_cast<int32_t>(output.format.arrangement);
  style.run_length = output.format.run_length != 0;
  style.most_spots = output.most_spots();
  style.fewest_spots = output.fewest_spots();
  style.ordering = output.ordering();
  // Where neither 4 nor 8 is set, the low bits decide: 1 becomes 5, 2 becomes 14, 3 becomes 7, and
  // 0 stays 0. Since 14 contains 8, make_colorants then puts the spot colorants first.
  if (!(style.ordering & 12))
    style.ordering |= style.ordering & 1 ? 4 : (style.ordering & 2 ? 12 : 0);
}

// Starts an empty list, so edits to the old colorants are lost. It needs the spot limits, ordering
// and kind that take_format sets, and so runs after it.
void make_colorants(SeparationStyle& style, const std::vector<std::string>& process) {
  constexpr int32_t kSpotsFirst = 8;
  constexpr int32_t kSpotFlags =
      StyleColorant::kSpot | StyleColorant::kDeletable | StyleColorant::kRenamable;
  std::vector<StyleColorant>& list = style.colorants = {};
  for (const std::string& name : process)
    list.push_back(MakeStyleColorant(name, StyleColorant::kProcess));
  // The list begins with the fewest spots that the output takes, within 0 to 64: 2 gives two
  // entries, 100 gives 64.
  style.spot_colors = std::clamp(style.fewest_spots, 0, kMostSpotPlates);
  for (int32_t i = 0; i < style.spot_colors; ++i) {
    // Inserting at begin() + i rather than at begin() keeps the numbers rising: Spot Color 1, Spot
    // Color 2, then the process colorants.
    list.insert(style.ordering & kSpotsFirst ? list.begin() + i : list.end(),
                MakeStyleColorant(message_text("Spot Color %d", i + 1), kSpotFlags));
  }
  // With 2 as both the fewest and the most, each spot has its entry already and there is no room
  // for the job's own colours. With 0 and 4 there is.
  if (style.fewest_spots >= style.most_spots) return;
  list.push_back(MakeOthersColorant());
  // Whoever orders plates wants one for each ink that a job brings.
  const bool gives_plates = style.summary.kind != kMonochrome && style.summary.kind != kComposite;
  if (gives_plates) list.back().print = StyleColorant::kNotBlank;
}

void take_screening(SeparationStyle& style, std::string_view device) {
  // Screens that don't go together make moire, whoever has chosen them.
  style.accurate_screens = style.override_angles = style.summary.kind != kMonochrome;
  const DeviceUserPrefs prefs = LoadDeviceUserPrefs(device);
  // The name is a view into a temporary list, which lives until the end of this statement; the
  // assignment has to stay in the same one.
  style.dot_shape = ScreenNameUsable(ScreenNameListLoad(device), prefs.screen_name);
  std::ranges::copy(prefs.lpi, style.frequencies);
}

std::vector<StyleSummary> usual_styles(const ColorantSelection& selection) {
  std::vector<StyleSummary> styles;
  for (const std::string& family : selection.family_names()) {
    for (const OutputStyle& style : selection.output_styles(family)) {
      // Keeps each composite style, and among those that leave as DeviceGray the monochrome ones
      // and the separations of DeviceCMYK. Separations of other families are left out.
      const bool plates = style.kind == kSeparations && family == "DeviceCMYK";
      const bool gray = style.format.space == "DeviceGray" && (style.kind == kMonochrome || plates);
      if (style.kind != kComposite && !gray) continue;
      std::string name = translated(style.label);
      if (family != "DeviceGray") name = translated(ColorSpaceDisplayName(family)) + " " + name;
      // The id is 0 because BuildSeparationStyle gives the real one, and it sets `screened` from
      // the output format as well. The name is translated for the operator, while format_name
      // keeps the plain label that resolve matches on.
      styles.push_back({0, name, family, style.calibration_family, style.label, style.format.space,
                        style.kind, false, style.format_number, style.number});
    }
  }
  return styles;
}

void add_default_styles(StyleBlock& block) {
  // A copy, so that names are compared with the styles that were there before and not with those
  // being added.
  const std::vector<SeparationStyle> before = block.styles;
  auto add = [&](StyleSummary wanted, const SeparationStyle* source) {
    auto same_name = [&](const SeparationStyle& old) { return old.summary.name == wanted.name; };
    // An older style keeps its name and the new one gives way: a second "Proof" becomes "Proof#".
    if (std::ranges::any_of(before, same_name)) wanted.name = wanted.name.text() + "#";
    resolve(wanted, block.device);
    block.styles.push_back(BuildSeparationStyle(block, wanted, source));
    block.changed = true;
  };
  const std::vector<SeparationStyle> factory = factory_styles(block.device);
  for (const SeparationStyle& style : factory) add(style.summary, &style);
  std::optional<ColorantSelection> selection = ColorantSelectionForDevice(block.device);
  // The usual styles are only for a device without factory styles, and they can't be listed
  // without a selection.
  if (!factory.empty() || !selection) return;
  for (const StyleSummary& wanted : usual_styles(*selection)) add(wanted, nullptr);
}

// ---------------------------------------------------------------- the manager

void put_summary(SeparationsDevice& entry, const StyleSummary& summary) {
  // This only rises, also when styles are removed, so the id of a removed style isn't given to a
  // new one.
  entry.last_id = std::max(entry.last_id, summary.id);
  auto found = std::ranges::find(entry.styles, summary.id, &StyleSummary::id);
  (found == entry.styles.end() ? entry.styles.emplace_back() : *found) = summary;
}

// The pointer leads into the vector of devices and holds only until a device is added or erased.
SeparationsDevice* entry_of(std::string_view device) {
  for (SeparationsDevice& entry : separations_manager.devices) {
    if (entry.device == device) return &entry;
  }
  return nullptr;
}

void on_device_list(void*, const void*, const FcEvent& event, void*) {
  const auto& change = static_cast<const DeviceListEvent&>(event);
  // A new device gets its entry and its styles at once, and GetSeparationsDevice saves them.
  if (change.added) return void(GetSeparationsDevice(change.device));
  BootFsDeleteFile(styles_file(change.device));
  // Otherwise the manager would go on naming a device that has gone.
  if (separations_manager.device == change.device) separations_manager.device = "";
  std::erase_if(separations_manager.devices,
                [&](auto& entry) { return entry.device == change.device; });
  SaveSeparationsManager();
}

// The first two criteria look at one field each. The others need the calibration family to agree,
// and the last also wants an output style that takes a colour setup.
bool meets(const StyleSummary& style, std::string_view device, std::string_view family,
           StyleCriterion criterion) {
  if (criterion == StyleCriterion::family) return style.family == family;
  if (criterion == StyleCriterion::device_family) return style.device_family == family;
  if (style.calibration_family != family) return false;
  if (criterion == StyleCriterion::calibration_family) return true;
  auto output =
      ColorantSelectionForDevice(device)->SelectOutputStyle(style.family, style.output_style);
  return output && !output->takes_no_color_setup();
}

void add_spot_colorants(SeparationsDevice& entry, std::string_view family,
                        std::string_view device_family, std::vector<std::string>& names) {
  // Summaries hold no colorants, so the device's file is opened. Binding to the member keeps the
  // temporary block alive for the whole loop.
  for (const SeparationStyle& style : OpenStyleBlock(entry).styles) {
    // An empty family or device family lets any style through.
    if (style.spot_colors < 1 || (!family.empty() && style.summary.family != family) ||
        (!device_family.empty() && style.summary.device_family != device_family)) {
      continue;
    }
    for (const StyleColorant& colorant : style.colorants) {
      // Checked against what the caller's list already holds, so a name is listed once, in the
      // place where it was first met.
      bool known = std::ranges::count(names, colorant.name.text()) > 0;
      if ((colorant.flags & StyleColorant::kSpot) && !known) names.push_back(colorant.name.text());
    }
  }
}

}  // namespace

constinit const FwCfgRecordDescriptor kSeparationsManagerRecord = {kStylesFile, kManagerKeys,
                                                                   kManagerLists};

void LoadSeparationsManager() {
  separations_manager = {};
  FwCfgResult result =
      ReadConfigRecord(kStylesFile, kSeparationsManagerRecord, &separations_manager);
  if (result != FwCfgResult::ok) {
    // file_failed passes without a message; other failures are told to the operator. Either way
    // the manager starts again empty.
    if (result != FwCfgResult::file_failed) alert("Failed to load Separations Manager\n");
    KeepBadConfigFile(kStylesFile);
    separations_manager = {};
  }
  // The devices' own files say what holds: they may have been edited by hand.
  const std::string before =
      FwCfgFormat(ConfigTreeOf(kSeparationsManagerRecord, &separations_manager));
  for (SeparationsDevice& entry : separations_manager.devices) {
    // GetSeparationsDevice wouldn't do here, as it returns an entry that has styles without
    // reading the file. Entries of devices without a record are kept but not opened.
    if (DeviceRecordExists(entry.device)) OpenStyleBlock(entry);
  }
  // Compares the text that would be written, so the file is only saved when opening the blocks has
  // changed something.
  if (FwCfgFormat(ConfigTreeOf(kSeparationsManagerRecord, &separations_manager)) != before) {
    SaveSeparationsManager();
  }
  FcEventConnect(&separations_manager, &device_list_events, is_event<DeviceListEvent>,
                 on_device_list);
}

bool SaveSeparationsManager() {
  if (WriteConfigRecord(kStylesFile, kSeparationsManagerRecord, &separations_manager) ==
      FwCfgResult::ok) {
    return true;
  }
  alert("Failed to save Separations Manager state");
  return false;
}

bool DeleteAllSeparationStyles() {
  // Removes files only; the entries in memory stay.
  DeleteBootFsFiles(kStylesFile);
  BootFsDeleteFile(kStylesFile);
  return true;
}

// The pointer holds until the block's list of styles grows or shrinks.
SeparationStyle* StyleBlock::find(int32_t id) {
  auto found = std::ranges::find(styles, id, [](const auto& style) { return style.summary.id; });
  return found == styles.end() ? nullptr : &*found;
}

StyleBlock OpenStyleBlock(SeparationsDevice& entry) {
  // New ids count on from the last one given. Holding the start within 0 and half the range leaves
  // room to count up without overflow, and a negative last id becomes 0.
  StyleBlock block = {.device = entry.device.text(),
                      .highest_id = std::clamp(entry.last_id, 0, INT32_MAX / 2)};
  const std::string file = styles_file(block.device);
  // Taken before reading, so that a change made during the read shows up as a different stamp in
  // RefreshSeparationStyles.
  entry.file = StampOfConfigFile(file);
  const bool own = read_styles(file, block.device, block.styles);
  // The file is there but can't be read. Returning early means that no defaults are made and
  // nothing is saved over it, so it can still be mended by hand.
  entry.damaged = !own && !FindConfigFile(file).empty();
  if (entry.damaged) {
    entry.styles.clear();
    return block;
  }
  // A list that an older program has left.
  if (!own) block.changed = read_styles(file + ".mig", block.device, block.styles);
  for (SeparationStyle& style : block.styles) {
    block.changed |= resolve(style.summary, block.device);
    // Raises the highest id to the greatest one met: from 5, the ids 3 and 9 give 5 and then 9.
    // The lower bound can't pass the upper one because of the clamp above.
    block.highest_id = std::clamp(style.summary.id, block.highest_id, INT32_MAX / 2);
  }
  // Comes after the ids have been counted, so that the defaults get new ones. Styles from the
  // older list stay, with the defaults behind them.
  if (!own || block.styles.empty()) add_default_styles(block);
  // Summaries whose style is no longer in the file go first; the rest are then replaced or added
  // by id.
  std::erase_if(entry.styles, [&](const StyleSummary& summary) { return !block.find(summary.id); });
  for (const SeparationStyle& style : block.styles) put_summary(entry, style.summary);
  SaveStyleBlock(block);
  return block;
}

bool SaveStyleBlock(StyleBlock& block) {
  // An unchanged block isn't written and counts as saved. After a successful write `changed`
  // becomes false; after a failure it stays true, so that a later call tries again.
  block.changed =
      block.changed &&
      !SaveSettings(styles_file(block.device), kSeparationStylesRecord, &block.styles,
                    message_text("while saving CSS list for device '%s'", block.device));
  if (block.changed) alert("Failed to save Separation Styles for device '%s'", block.device);
  return !block.changed;
}

void RefreshSeparationStyles(std::string_view device) {
  SeparationsDevice* entry = entry_of(device);
  if (!entry || entry->file == StampOfConfigFile(styles_file(device))) return;
  // Works on a copy, so that a damaged file doesn't take the known summaries away. The new stamp
  // is kept in both cases, so the same damaged file isn't read again until it changes.
  SeparationsDevice now = *entry;
  OpenStyleBlock(now);
  entry->file = now.file;
  if (!now.damaged) *entry = now;
}

// Returns the style without adding it to the block, though it does use up an id there. With a
// source the result is a copy adapted to `wanted`; without one it starts from a matching factory
// style or the defaults.
SeparationStyle BuildSeparationStyle(StyleBlock& block, const StyleSummary& wanted,
                                     const SeparationStyle* source) {
  SeparationStyle style = source ? *source : starting_style(block.device, wanted);
  style.summary = wanted;
  // Set after the summary has been copied, so whatever id `wanted` carries is ignored.
  style.summary.id = ++block.highest_id;
  style.level1_spot_colors = wanted.family != "DeviceGray" && wanted.family != "DeviceRGB";
  std::optional<ColorantSelection> selection = ColorantSelectionForDevice(block.device);
  if (!selection) return style;
  // The output format decides the kind and whether the style is screened, over what `wanted` says.
  // If there is no such output style, both stay as given.
  if (auto output = selection->SelectOutputStyle(wanted.family, wanted.output_style)) {
    take_format(style, *output);
  }
  // A copy in the same family and format keeps its source's colorants with their edits. Another
  // family or format makes that list meaningless, so it is built anew.
  if (!source || source->summary.family != wanted.family ||
      source->summary.format != wanted.format) {
    make_colorants(style, selection->colorant_names(wanted.family));
  }
  if (style.summary.screened && !source) take_screening(style, block.device);
  // Has to follow take_screening, which may have switched accurate screens on.
  if (!style.summary.screened || GetFeatureLevel() > 0) style.accurate_screens = false;
  return style;
}

void PutSeparationStyle(StyleBlock& block, SeparationsDevice& entry, const SeparationStyle& style) {
  SeparationStyle* old = block.find(style.summary.id);
  put_summary(entry, style.summary);
  if (old) {
    *old = style;
  } else {
    block.styles.push_back(style);
  }
  // Only marks the block and updates the entry in memory; the caller saves both files.
  block.changed = true;
}

void RemoveSeparationStyle(StyleBlock& block, SeparationsDevice& entry, int32_t id) {
  std::erase_if(entry.styles, [&](const StyleSummary& summary) { return summary.id == id; });
  // The entry's last id stays, so the number is not used again. Removing an id that isn't there
  // leaves `changed` as it was.
  block.changed |=
      std::erase_if(block.styles, [&](auto& style) { return style.summary.id == id; }) > 0;
}

void ScreeningBackToDevice(const SeparationStyle& style, DeviceUserPrefs& prefs) {
  if (!style.summary.screened) return;
  // Compared before the values are copied, since afterwards they would be equal. A change noted
  // earlier is kept, and saving is left to the caller.
  prefs.changed |=
      prefs.screen_name != style.dot_shape || !std::ranges::equal(prefs.lpi, style.frequencies);
  prefs.screen_name = style.dot_shape;
  std::ranges::copy(style.frequencies, prefs.lpi);
}

SeparationsDevice* GetSeparationsDevice(std::string_view device) {
  if (!DeviceRecordExists(device)) return nullptr;
  SeparationsDevice* entry = entry_of(device);
  // A damaged entry is returned without styles rather than read at each call;
  // RefreshSeparationStyles picks up a mended file. An undamaged entry without styles is opened
  // again.
  if (entry && (entry->damaged || !entry->styles.empty())) return entry;
  // Growing the vector can move the other entries, so pointers got from earlier calls may no
  // longer hold.
  if (!entry) entry = &separations_manager.devices.emplace_back(SeparationsDevice{device, {}});
  OpenStyleBlock(*entry);
  SaveSeparationsManager();
  return entry;
}

int32_t FirstSeparationStyleId(std::string_view device) {
  const SeparationsDevice* entry = GetSeparationsDevice(device);
  // Gives -1 for a device without a record and for one whose list is empty, as it is when its file
  // is damaged.
  return entry && !entry->styles.empty() ? entry->styles[0].id : -1;
}

const StyleSummary* FindSeparationStyle(std::string_view device, int32_t id) {
  const SeparationsDevice* entry = GetSeparationsDevice(device);
  if (!entry) return nullptr;
  auto found = std::ranges::find(entry->styles, id, &StyleSummary::id);
  return found == entry->styles.end() ? nullptr : &*found;
}

const StyleSummary* FindSeparationStyleByName(const SeparationsDevice& entry,
                                              std::string_view name) {
  // Looks only in the given entry and opens no file; of equal names the first wins.
  auto found = std::ranges::find_if(entry.styles, [&](auto& style) { return style.name == name; });
  return found == entry.styles.end() ? nullptr : &*found;
}

std::optional<SeparationStyle> LoadSeparationStyle(std::string_view device, int32_t id) {
  SeparationsDevice* entry = GetSeparationsDevice(device);
  if (!entry) return {};
  // Reads the file again, because the entry has summaries only. The style is returned as a copy,
  // since the block ends with this call.
  StyleBlock block = OpenStyleBlock(*entry);
  const SeparationStyle* style = block.find(id);
  return style ? std::optional(*style) : std::nullopt;
}

int CountSeparationStyles(std::string_view device, std::string_view family,
                          StyleCriterion criterion) {
  const SeparationsDevice* entry = GetSeparationsDevice(device);
  if (!entry) return 0;
  return static_cast<int>(std::ranges::count_if(entry->styles, [&](const StyleSummary& style) {
    return meets(style, device, family, criterion);
  }));
}

bool DeviceOffersColorSpace(std::string_view owner, std::string_view space,
                            StyleCriterion criterion) {
  // A pseudo device is judged by whether it has profiles for the space, not by separation styles.
  if (is_pseudo_device(owner)) return !ListProfileNames(space, owner, false).empty();
  return CountSeparationStyles(owner, space, criterion) > 0;
}

std::vector<std::string> ListDeviceColorSpaces(std::string_view owner, StyleCriterion criterion) {
  std::vector<std::string> spaces;
  for (const ColorantFamily& family : ColorantFamilies()) {
    // DeviceN is never listed; the others come in the order of the table of families.
    if (family.name != "DeviceN" && DeviceOffersColorSpace(owner, family.name, criterion)) {
      spaces.push_back(family.name.text());
    }
  }
  return spaces;
}

std::vector<std::string> ListSpotColorants(std::string_view device, std::string_view family,
                                           std::string_view device_family) {
  std::vector<std::string> names;
  SeparationsDevice* entry = GetSeparationsDevice(device);
  if (entry) add_spot_colorants(*entry, family, device_family, names);
  return names;
}

std::vector<std::string> ListSpotColorantsAllDevices(std::string_view family,
                                                     std::string_view device_family) {
  // Shared by all the devices, so a spot colorant that two of them have appears once.
  std::vector<std::string> names;
  for (const std::string& device : DeviceNames()) {
    add_spot_colorants(*GetSeparationsDevice(device), family, device_family, names);
  }
  return names;
}

}  // namespace rip
