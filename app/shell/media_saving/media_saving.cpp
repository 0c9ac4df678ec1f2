// Which flat a page goes on, and when a flat goes out.
#include "app/shell/media_saving/media_saving.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "app/shell/monitor.h"
#include "app/shell/settings_files.h"
#include "core/pagedev/buffers/page_buffer.h"
#include "framework/config/config_files.h"
#include "framework/dv_files.h"
#include "framework/format.h"
#include "platform/clock.h"
#include "platform/files.h"

namespace rip {
namespace {

constexpr const char* kStateFile = "MESCNTL";
// Before the number of a flat that registers and waits for its job, in a file of its own: a long
// job has thousands of these, and the state is written for each plate.
constexpr std::string_view kQueued = "Queued ";
constexpr std::string_view kPageEnding = ".PGB";

std::string preview_of(const FlatPage& page) {
  const std::string name = page.pgb_name.text();
  return name.substr(0, name.size() - kPageEnding.size()) + ".RP0";
}

// A negative among positives would come out wrong, and gray among RGB not at all.
std::string kind_of(const PageHeader& page) {
  std::string kind;
  for (int32_t value : {page.num_channels, page.num_channels > 1 ? page.interleaving_style : 0,
                        page.image_negate, page.exposure, page.media_select, page.no_copies}) {
    kind += std::to_string(value) + ' ';
  }
  for (const PageColorant* one = page.colorants; one && page.num_channels > 1; one = one->next) {
    (kind += one->name) += '\n';
  }
  return kind.append(device_settings_of(page));
}

// A roll is cut to the length that its pages need.
bool is_same_sheet(const OpenFlat& a, const OpenFlat& b) {
  constexpr float kTolerance = 0.5f;  // points
  return a.roll_fed == b.roll_fed && std::fabs(a.media_width - b.media_width) < kTolerance &&
         (a.roll_fed || std::fabs(a.media_height - b.media_height) < kTolerance);
}

bool registers(const OpenFlat& flat) {
  return flat.strategy >= kByPagePosition;
}

float points_of(int32_t pixels, float resolution) {
  return static_cast<float>(pixels * 72.0 / resolution);
}

FlatPage flat_page_of(const std::string& name, const PageDescription& described) {
  const PageHeader& header = described.header;
  FlatPage page;
  page.job_name = header.job_name;
  page.pgb_name = name;
  page.x_resolution = float(header.x_resolution) + header.x_res_frac;
  page.y_resolution = float(header.y_resolution) + header.y_res_frac;
  page.device_name = described.device_name;
  page.raster_depth = header.raster_depth;
  // Plates that were separated before they came are all called the same, and there is no room for
  // an ink's long name. But they know their ink.
  page.color_name = header.color_name;
  if (header.colorants && !header.colorants->next) {
    const std::string_view ink = header.colorants->name;
    const bool numbered = std::string_view(header.color_name).starts_with("Separations-");
    if (numbered || ink.size() >= sizeof header.color_name) page.color_name = ink;
  }
  page.width = points_of(header.image_width, page.x_resolution);
  page.height = points_of(header.image_height, page.y_resolution);
  page.job_number = header.job_number;
  page.key = FwFormat(FormatMode::plain, "%dp%d", header.job_number, header.page_number);
  page.channels = header.num_channels;
  page.kind = kind_of(header);
  return page;
}

// Turned pages, and those that share bands with others, may compress much worse.
uint64_t bytes_on_flat(const std::string& path, const PageHeader& page) {
  constexpr double kGrowth = 3;
  platform::FileInfo file;
  if (stat_path(path, file) != platform::Error::none) return 0;
  const double bits =
      double(page.image_width) * page.image_height * page.num_channels * page.raster_depth;
  return static_cast<uint64_t>(std::clamp(bits / 8, 0.0, kGrowth * double(file.size)));
}

OpenFlat blank_flat_for(const FlatPage& page, const PageDescription& described, FlatMedia media) {
  const PageHeader& header = described.header;
  const int32_t width = media.x_fed ? header.media_height : header.media_width;
  const int32_t height = media.x_fed ? header.media_width : header.media_height;
  OpenFlat flat;
  flat.x_resolution = page.x_resolution;
  flat.y_resolution = page.y_resolution;
  flat.media_width = width > 0 ? points_of(width, page.x_resolution) : page.width;
  flat.media_height = height > 0 ? points_of(height, page.y_resolution) : page.height;
  flat.raster_depth = page.raster_depth;
  // A device that makes files knows no rolls, but a page setup does: its media has only a width.
  flat.roll_fed = media.roll_fed || (width > 0 && height <= 0);
  flat.device_name = page.device_name;
  flat.device_type = described.device_type;
  flat.color = page.color_name;
  for (const PagePaperType* type = header.paper_types; type; type = type->next) {
    flat.paper_types.push_back(type->name);
  }
  if (flat.paper_types.empty()) flat.paper_types = {"Any"};
  return flat;
}

}  // namespace

MediaSaving::MediaSaving(std::string folder, MediaSavingServices services)
    : folder_(std::move(folder)), services_(std::move(services)), files_(folder_) {
  CreateFoldersForPath(folder_ + kStateFile);
  LoadMediaSavingState();
}

void MediaSaving::delete_file(const std::string& name) const {
  static_cast<void>(platform::delete_file(folder_ + name));
}

// The page, and a flat that would be made for it.
MediaSaving::Found MediaSaving::describe(const std::string& name, FlatPage& page, OpenFlat& blank) {
  PageBuffer file;
  if (!name.ends_with(kPageEnding) || name.size() >= sizeof page.pgb_name ||
      name.find('/') != name.npos ||
      file.open(files_.entry(), name, kOpenRead) != DeviceError::none) {
    return Found::nothing;
  }
  if (file.page().header.insert_sheet && file.page().header.image_height == 0) {
    return Found::inserted_sheet;
  }
  page = flat_page_of(name, file.page());
  page.bytes_on_flat = bytes_on_flat(folder_ + name, file.page().header);
  if (services_.saw_job) services_.saw_job(page.job_number);
  const std::optional<FlatMedia> media = services_.media_of(page.device_name);
  blank = blank_flat_for(page, file.page(), media.value_or(FlatMedia()));
  auto is_length = [](float value) { return value > 0 && value < 1e9f; };
  const bool usable = media && is_length(page.width) && is_length(page.height) &&
                      is_length(blank.media_width) && is_length(blank.media_height);
  return usable ? Found::page : Found::nothing;
}

// ---------------------------------------------------------------- the state file

// Those whose files are gone, or that another flat has, are left out.
void MediaSaving::read_pages_of(OpenFlat& flat, std::set<std::string>& placed) {
  for (const FlatPage& stored : std::exchange(flat.pages, {})) {
    FlatPage page;
    OpenFlat unused;
    const std::string name = stored.pgb_name.text();
    if (placed.contains(name) || describe(name, page, unused) != Found::page) continue;
    placed.insert(name);
    page.position = stored.position;
    page.flat_number = flat.number;
    places_.insert({page.key, {page.job_number, flat.group, page.position}});
    flat.pages.push_back(std::move(page));
  }
  flat.coverage = flat_coverage(flat);
}

// In milliseconds since its first page came, which may have been in an earlier run.
int64_t MediaSaving::age_of(const OpenFlat& flat) const {
  int64_t age = 0;
  for (const FlatPage& page : flat.pages) {
    platform::FileInfo file;
    if (stat_path(folder_ + page.pgb_name.text(), file) != platform::Error::none) continue;
    age = std::max(age, platform::seconds_since_1970() * 1000 - file.modified / 1'000'000);
  }
  return age;
}

// What is sound of one that has an error holds.
bool MediaSaving::read_state(const std::string& name, MediaSavingState& state) const {
  fwError error;
  FwCfgNode root;
  FwCfgError cause;
  const std::string path = folder_ + name;
  if (!NativeFileExists(path)) return true;
  FwCfgResult result = FwCfgParseFile(error, path, root, cause);
  const FwCfgResult reading = read_media_saving_state(root, state);
  if (result == FwCfgResult::ok) result = reading;
  if (result == FwCfgResult::ok) return true;
  services_.warn(translated("Failed to load Media Saving state") +
                 ConfigFaultText(int32_t(result)));
  FwCfgSetAside(path);
  return false;
}

void MediaSaving::LoadMediaSavingState() {
  bool sound = read_state(kStateFile, state_);
  std::vector<std::string> queued;
  static_cast<void>(platform::list_folder(folder_, [&](std::string_view name) {
    // Those that were set aside have another ending.
    const bool numbered = name.find_last_not_of("0123456789") == kQueued.size() - 1;
    if (name.starts_with(kQueued) && numbered) queued.emplace_back(name);
  }));
  for (const std::string& name : queued) {
    MediaSavingState one;
    sound &= read_state(name, one);
    std::ranges::move(one.flats, std::back_inserter(state_.flats));
  }
  std::ranges::stable_sort(state_.flats, {}, &OpenFlat::number);
  std::set<std::string> placed;
  std::set<int32_t> numbers;
  for (OpenFlat& flat : std::exchange(state_.flats, {})) {
    if (!numbers.insert(flat.number).second) continue;
    read_pages_of(flat, placed);
    if (flat.pages.empty()) continue;
    flat.begun = services_.clock() - age_of(flat);
    state_.max_flat_number = std::max(state_.max_flat_number, flat.number);
    if (flat.full || flat.is_closed) closed_groups_.insert(flat.group);
    (flat.full ? interrupted_ : state_.flats).push_back(std::move(flat));
  }
  if (placed.empty()) state_.max_flat_number = 0;
  list_folder(placed);
  if (sound && queued.empty()) return;
  if (!SaveMediaSavingState()) return;
  for (const std::string& name : queued) delete_file(name);
}

void MediaSaving::list_folder(const std::set<std::string>& placed) {
  static_cast<void>(platform::list_folder(folder_, [&](std::string_view listed) {
    const std::string name(listed);
    if (name.ends_with(kPageEnding) && !placed.contains(name)) {
      unprocessed_.push_back(name);
      FlatPage page;
      OpenFlat unused;
      describe(name, page, unused);  // for its job's number, which no new job may get
    } else if (name.starts_with("Flat") || name.find(".RIP") != name.npos) {
      delete_file(name);  // the second is a page that was never finished
    }
  }));
}

bool MediaSaving::write_state(const std::string& name, MediaSavingState state) const {
  for (OpenFlat& flat : state.flats) flat.is_closed = closed_groups_.contains(flat.group);
  fwError error;
  const bool written =
      FwCfgWriteFile(error, folder_ + name, media_saving_tree(state)) == FwCfgResult::ok;
  if (!written) services_.warn("Failed to save Media Saving state");
  return written;
}

bool MediaSaving::SaveMediaSavingState() {
  MediaSavingState kept = state_;
  for (const std::vector<OpenFlat>* leaving : {&interrupted_, &pending_}) {
    std::ranges::copy_if(*leaving, std::back_inserter(kept.flats), registers);
  }
  const bool written = write_state(kStateFile, std::move(kept));
  if (services_.changed) services_.changed();
  return written;
}

bool MediaSaving::set_settings(const MediaSavingSettings& settings) {
  constexpr float kThreeDays = 4320;
  if (settings.time != state_.settings.time &&
      !(settings.time >= 1 && settings.time <= kThreeDays)) {
    services_.warn("Time range is 1 minute to 3 days");
    return false;
  }
  state_.settings = within_bounds(settings);
  SaveMediaSavingState();
  return true;
}

// ---------------------------------------------------------------- pages come

bool MediaSaving::suits(const OpenFlat& flat, const FlatPage& page, const OpenFlat& blank) const {
  const FlatPage& first = flat.pages.front();
  return flat.strategy == state_.settings.strategy && !flat.full &&
         first.x_resolution == page.x_resolution && first.y_resolution == page.y_resolution &&
         first.raster_depth == page.raster_depth && first.kind == page.kind &&
         flat.device_name == page.device_name && is_same_sheet(flat, blank) &&
         (flat.paper_types.empty() || flat.paper_types == blank.paper_types) &&
         (flat.strategy < kBySeparation || flat.color == page.color_name) &&
         (flat.strategy < kByJob || first.job_number == page.job_number);
}

bool MediaSaving::try_flat(OpenFlat& flat, const FlatPage& page) {
  if (!registers(flat)) return pack_page(flat, page, {state_.settings.margin});
  std::vector<PagePosition> reserved;
  for (const auto& [key, place] : places_) {
    if (place.group == flat.group && key != page.key) reserved.push_back(place.position);
  }
  const PackingRules rules = {state_.settings.margin, reserved};
  const auto known = places_.find(page.key);
  const bool is_new = known == places_.end();
  if (!is_new && known->second.group == flat.group) {
    return place_page_at(flat, page, known->second.position, rules);
  }
  // A set that has lost a flat takes no more pages: their plates would be parted.
  flat.full = closed_groups_.contains(flat.group);
  if (flat.full || !is_new || !pack_page(flat, page, rules)) return false;
  places_[page.key] = {page.job_number, flat.group, flat.pages.back().position};
  return true;
}

// Answers the flat whose last page it is.
const OpenFlat& MediaSaving::place(const FlatPage& page, OpenFlat blank) {
  OpenFlat trial = blank;
  pack_page(trial, page, {});
  // A page that no sheet holds would only send half-filled ones out.
  const bool can_share = !hangs_over(trial, trial.pages.back());
  for (size_t i = 0; can_share && i < state_.flats.size();) {
    OpenFlat& flat = state_.flats[i];
    if (suits(flat, page, blank) && try_flat(flat, page)) return flat;
    flat.full ? take_for_output(i) : void(++i);
  }
  blank.number = ++state_.max_flat_number;
  blank.strategy = state_.settings.strategy;
  blank.begun = services_.clock();
  const auto known = places_.find(page.key);
  blank.group = known == places_.end() ? blank.number : known->second.group;
  try_flat(blank, page);
  return state_.flats.emplace_back(std::move(blank));
}

// The running job may bring more plates of a page whose first has gone out already.
void MediaSaving::forget_places(int32_t running_job) {
  auto is_open = [&](int32_t group) {
    return std::ranges::count(state_.flats, group, &OpenFlat::group) > 0;
  };
  std::erase_if(places_, [&](const auto& entry) {
    return entry.second.job != running_job && !is_open(entry.second.group);
  });
  std::erase_if(closed_groups_, [&](int32_t group) { return !is_open(group); });
}

void MediaSaving::AddPGBToMediaSaving(const std::string& name) {
  if (!name.ends_with(kPageEnding)) return;
  FlatPage page;
  OpenFlat blank;
  auto refuse = [&] {
    services_.warn(message_text("Page buffer %s can't be put on a flat.", name));
  };
  const Found found = describe(name, page, blank);
  if (found == Found::nothing) return refuse();
  // It was to lie between pages that now share a sheet.
  if (found == Found::inserted_sheet) return delete_file(name);
  forget_places(page.job_number);
  take_complete_sets(page.job_number);
  const OpenFlat& flat = place(page, std::move(blank));
  const bool is_cut = hangs_over(flat, flat.pages.back());
  const bool is_safe = !is_cut || !services_.hold_page || services_.hold_page(folder_ + name);
  // Only a new flat takes a page that it cuts. Its job would delete the one whole copy.
  if (!is_safe) state_.flats.pop_back();
  take_those_without_room();
  SaveMediaSavingState();
  ProcessPendingFlats();
  if (!is_safe) return refuse();
  if (is_cut) {
    services_.warn(message_text(
        "Page \"%s\" is larger than its flat, and is cut off there. The whole page is held.",
        page.job_name.text()));
  }
}

void MediaSaving::add_unprocessed_pages() {
  std::ranges::move(std::exchange(interrupted_, {}), std::back_inserter(pending_));
  ProcessPendingFlats();
  for (const std::string& name : std::exchange(unprocessed_, {})) AddPGBToMediaSaving(name);
}

void MediaSaving::for_each_page(const std::function<void(const PageDescription&)>& visit) const {
  PrivateOsDevice files(folder_);
  static_cast<void>(platform::list_folder(folder_, [&](std::string_view name) {
    PageBuffer file;
    const bool read = name.ends_with(kPageEnding) &&
                      file.open(files.entry(), std::string(name), kOpenRead) == DeviceError::none;
    if (read) visit(file.page());
  }));
}

// ---------------------------------------------------------------- flats go

void MediaSaving::take_for_output(size_t index) {
  state_.flats[index].full = true;
  closed_groups_.insert(state_.flats[index].group);
  pending_.push_back(std::move(state_.flats[index]));
  state_.flats.erase(state_.flats.begin() + ptrdiff_t(index));
}

// Of a set that takes no more pages, an ink that few of them have would wait for a page that never
// comes. Only the running job may still bring plates of those that are there.
void MediaSaving::take_complete_sets(int32_t running_job) {
  for (size_t i = 0; i < state_.flats.size();) {
    const OpenFlat& flat = state_.flats[i];
    const bool is_complete = std::ranges::none_of(places_, [&](const auto& entry) {
      return entry.second.group == flat.group && entry.second.job == running_job;
    });
    const bool goes = registers(flat) && closed_groups_.contains(flat.group) && is_complete;
    goes ? take_for_output(i) : void(++i);
  }
}

// Only a flat's own job deletes its pages. So it must go out while that job finds room on the disk,
// or all would wait for each other.
bool MediaSaving::has_room_for_more_on(const OpenFlat& flat) const {
  uint64_t bytes = 0, largest = 0;
  for (const FlatPage& page : flat.pages) {
    bytes += page.bytes_on_flat;
    largest = std::max(largest, page.bytes_on_flat);
  }
  // The next page comes as files, of which one takes its place on the flat.
  const uint64_t files = registers(flat) ? 4 : 1;
  return !services_.has_room || services_.has_room(bytes + (files + 1) * largest);
}

// Flats that register take no new page, but stay for the plates that are still to come of the last:
// all of them must have the same pages.
void MediaSaving::take_those_without_room() {
  for (size_t i = 0; i < state_.flats.size();) {
    const OpenFlat& flat = state_.flats[i];
    if (has_room_for_more_on(flat)) {
      ++i;
      continue;
    }
    if (closed_groups_.insert(flat.group).second && services_.tell) {
      services_.tell(message_text("%s goes out early: the disk has no room for more pages on it.\n",
                                  flat_name(flat.number)));
    }
    registers(flat) ? void(++i) : take_for_output(i);
  }
}

void MediaSaving::output_closed_flats_without_room() {
  const size_t before = state_.flats.size();
  for (size_t i = 0; i < state_.flats.size();) {
    const OpenFlat& flat = state_.flats[i];
    const bool goes = closed_groups_.contains(flat.group) && !has_room_for_more_on(flat);
    goes ? take_for_output(i) : void(++i);
  }
  if (state_.flats.size() == before) return;
  SaveMediaSavingState();
  ProcessPendingFlats();
}

bool MediaSaving::WriteFlatDescription(const OpenFlat& flat) {
  const std::string name = flat_name(flat.number);
  if (fwError error;
      FwCfgWriteText(error, folder_ + name, flat_description(flat)) != FwCfgResult::ok) {
    return false;
  }
  std::string pages;
  for (const FlatPage& page : flat.pages) {
    delete_file(preview_of(page));
    pages += (pages.empty() ? "\"" : ", \"") + page.job_name.text() + '"';
  }
  if (services_.tell) services_.tell(message_text("%s has the pages %s\n", name, pages));
  services_.queue_flat(name);
  descriptions_.push_back(name);
  if (registers(flat)) {
    queued_.emplace_back(std::string(kQueued) + std::to_string(flat.number),
                         flat.pages.back().pgb_name.text());
    write_state(queued_.back().first, {{}, 0, {flat}});
  }
  return true;
}

// One that can't be written is tried again with the next.
void MediaSaving::ProcessPendingFlats() {
  if (pending_.empty() || (services_.view_is_open && services_.view_is_open())) return;
  std::erase_if(pending_, [&](const OpenFlat& flat) { return WriteFlatDescription(flat); });
  if (!pending_.empty()) services_.warn("Failed to write a flat description");
}

void MediaSaving::delete_descriptions() {
  for (const std::string& name : std::exchange(descriptions_, {})) delete_file(name);
  std::erase_if(queued_, [&](const auto& flat) {
    const bool has_gone = !NativeFileExists(folder_ + flat.second);
    if (has_gone) delete_file(flat.first);
    return has_gone;
  });
}

void MediaSaving::OutputFlat(int32_t number) {
  const auto flat = std::ranges::find(state_.flats, number, &OpenFlat::number);
  if (flat == state_.flats.end()) return;
  take_for_output(size_t(flat - state_.flats.begin()));
  SaveMediaSavingState();
  ProcessPendingFlats();
}

void MediaSaving::output_overdue_flats() {
  std::vector<int32_t> overdue;
  for (const OpenFlat& flat : state_.flats) {
    const double minutes = double(services_.clock() - flat.begun) / 60000;
    if (state_.settings.time_out && minutes >= state_.settings.time) overdue.push_back(flat.number);
  }
  for (int32_t number : overdue) OutputFlat(number);
}

// ---------------------------------------------------------------- pages are deleted

// With a wider margin than before, not all may fit again.
void MediaSaving::pack_again(size_t index, std::vector<std::string>& left_over) {
  OpenFlat& flat = state_.flats[index];
  flat.cursor = {};
  for (const FlatPage& page : std::exchange(flat.pages, {})) {
    if (!pack_page(flat, page, {state_.settings.margin})) left_over.push_back(page.pgb_name.text());
  }
  flat.full = false;
}

void MediaSaving::delete_pages(std::span<const std::string> names) {
  std::vector<std::string> left_over;
  for (size_t i = 0; i < state_.flats.size(); ++i) {
    OpenFlat& flat = state_.flats[i];
    const size_t deleted = std::erase_if(flat.pages, [&](const FlatPage& page) {
      if (!std::ranges::count(names, page.pgb_name.text())) return false;
      delete_file(page.pgb_name.text());
      delete_file(preview_of(page));
      return true;
    });
    // Plates that register with others stay where they are.
    const bool stay = registers(flat) || state_.settings.strategy >= kByPagePosition;
    if (deleted && !stay) pack_again(i, left_over);
    flat.coverage = flat_coverage(flat);
  }
  std::erase_if(state_.flats, [](const OpenFlat& flat) { return flat.pages.empty(); });
  SaveMediaSavingState();
  for (const std::string& name : left_over) AddPGBToMediaSaving(name);
}

}  // namespace rip
