// How a channel is opened: its folders are checked and made, and the operator hears what lies in
// them already.
#include <algorithm>
#include <cstring>
#include <utility>

#include "plugins/spool/spool_channel.h"
#include "plugins/support/host_records.h"

namespace rip::plugin::spool {
namespace {

enum Step : int64_t {
  kConflicts = 0,
  kCheckSpool = 1,
  kCheckError = 2,
  kCheckComplete = 3,
  kExclusions = 4,
  kFirstScan = 5,
  kAnswer = 6,
  kReportError = 7,  // and behind it the Complete folder
};

constexpr const char* kRoleNames[] = {"spool folder", "spool error folder",
                                      "spool complete folder"};
constexpr int32_t kUsualSeconds = 5;

std::string files_report(int32_t count, int64_t bytes, const std::string& folder) {
  const auto total = uint32_t(std::min<int64_t>(bytes, UINT32_MAX));
  const char* unit = total < 10240 ? "" : (total < 0xA00000 ? "K" : "M");
  const uint32_t size = !*unit ? total : ((*unit == 'K' ? total : total >> 10) + 512) >> 10;
  return host_format(
      "Spool folder Input Plugin: %d %(file%|files total%) size %d %sbytes already "
      "%(exists%|exist%) \nin the spool folder %s\n\n",
      int32_t(count != 1), int32_t(count != 1), count, int32_t(size), unit, folder);
}

}  // namespace

// Whatever lies in the spool folder is run and then deleted, so there must be no doubt which it is.
bool SpoolChannel::folders_are_sound() {
  const auto refuse = [&](const std::string& reason) {
    spooler_.messages.print(host_format(
        "Spool folder Input Plugin Error: '%s' Not Started/Modified: %s \n", block_.name, reason));
    return false;
  };
  for (FolderRole role : kRoles) {
    const size_t length = strnlen(folder_setting(role), SpoolConfig::kTextSize);
    if (length == 0) return refuse(host_format("it has no %s", kRoleNames[role]));
    if (length >= SpoolConfig::kTextSize - 1) {
      return refuse(host_format("the path of its %s is too long", kRoleNames[role]));
    }
  }
  const std::string own = folder(kSpoolFolder);
  for (const std::string& other :
       {std::string(spooler_.context.data_folder), folder(kErrorFolder), folder(kCompleteFolder)}) {
    if (is_same_folder(own, other)) return refuse(host_format("%s has another use", own));
  }
  for (SpoolChannel* other : spooler_.open_channels) {
    if (other == this || !is_same_folder(own, other->folder(kSpoolFolder))) continue;
    return refuse(
        host_format("channel '%s' is already using %s", other->block_.name, config().folder));
  }
  return true;
}

void SpoolChannel::start_anew() {
  if (table_.running()) block_.job_result = ChannelBlock::kJobFailed;
  previous_ = std::exchange(table_, {});
  table_.take_over(spooler_.ended_files.in(folder(kSpoolFolder)));
  text_.clear();
  SpoolConfig& all = config();
  if (all.scan < 1 || all.scan > kMostSeconds) all.scan = kUsualSeconds;
  if (all.size_wait < 0 || all.size_wait > kMostSeconds) all.size_wait = kUsualSeconds;
  last_scan_ = now() - uint32_t(all.scan) * 1000;  // files may be waiting already
  for (FolderRole role : kRoles) create_missing_folder(role);
}

void SpoolChannel::create_missing_folder(FolderRole role) {
  const std::string path = folder(role);
  if (!config().create || facts_of(path)) return;
  constexpr uint32_t kParentsToo = 0x10000, kMayExist = 0x20000;
  const bool made = host::FwDirCreatePath(HostError(), path.c_str(), kParentsToo | kMayExist);
  spooler_.messages.print(host_format(made ? "Spool folder Input Plugin: Created %s %s \n"
                                           : "Spool folder Input Plugin: Failed to create %s %s \n",
                                      kRoleNames[role], path));
}

SpoolChannel::FolderState SpoolChannel::look_at(FolderRole role) const {
  const std::string path = folder(role);
  const std::optional<FileFacts> facts = facts_of(path);
  if (!facts || facts->is_file) return FolderState::missing;
  const bool usable = facts->writable && (role != kSpoolFolder || files_in(path));
  return usable ? FolderState::usable : FolderState::unwritable;
}

// The operator hears of each change once. While the folders are at work he may be far away, and an
// alert would hold up all of them, also when a share is back after some seconds.
bool SpoolChannel::spool_check_folder(FolderRole role, bool is_opening) {
  FolderState& state = states_[role];
  if (state == FolderState::usable) return true;
  const std::string path = folder(role);
  const FolderState before = std::exchange(state, look_at(role));
  const auto tell = [&](const char* text, bool alerts = false) {
    if (state == before) return;
    const std::string said = host_format(text, kRoleNames[role], path);
    if (alerts && is_opening) {
      spooler_.messages.post(said, MessageKind::alert);
    } else {
      spooler_.messages.post(said + " \n", MessageKind::monitor);
    }
  };
  if (state == FolderState::unwritable) {
    tell("Spool folder halted: found unwritable %s %s", true);
  } else if (state == FolderState::missing) {
    tell("Spool folder halted: cannot find %s %s", role == kSpoolFolder && config().warn);
  } else if (before != FolderState::unchecked) {
    tell("Spool folder Input Plugin: Can now write to %s %s");
  }
  return state == FolderState::usable;
}

bool SpoolChannel::is_halted() const {
  return std::ranges::count(states_, FolderState::usable) < std::ssize(states_);
}

void SpoolChannel::check_again(FolderRole role) {
  states_[role] = FolderState::unchecked;
  reported_[role] = false;
  spool_check_folder(role, true);
}

void SpoolChannel::report_files_in(FolderRole role) {
  for (SpoolChannel* other : spooler_.open_channels) {
    if (other->reported_[role] && is_same_folder(folder(role), other->folder(role))) return;
  }
  int32_t count = 0;
  int64_t bytes = 0;
  for (const FileFacts& file : files_in(folder(role)).value_or(std::vector<FileFacts>())) {
    count += file.stamp.size > 0;
    bytes += file.stamp.size;
  }
  if (count == 0) return;
  spooler_.messages.post(files_report(count, bytes, folder(role)), MessageKind::alert);
  reported_[role] = true;
}

SpoolChannel::Progress SpoolChannel::ask_about_files(Opening& opening) {
  if (opening.restart && !is_halted() && spool_scan_folder()) {
    spooler_.messages.post(
        host_format("Spool folder Input Plugin: Proceed although already files in %s %s ",
                    kRoleNames[kSpoolFolder], folder(kSpoolFolder)),
        MessageKind::yes_no);
  } else {
    opening.step = kReportError;
  }
  return Progress::going_on;
}

SpoolChannel::Progress SpoolChannel::continue_opening(Opening& opening) {
  const auto asked_for = [&](FolderRole role) { return opening.checks >> role & 1; };
  switch (opening.step++) {
    case kConflicts:
      if (!folders_are_sound()) return Progress::refused;
      if (opening.restart) start_anew();
      break;
    case kCheckSpool:
      if (opening.restart) check_again(kSpoolFolder);
      break;
    case kCheckError:
      if (asked_for(kErrorFolder)) check_again(kErrorFolder);
      break;
    case kCheckComplete:
      if (asked_for(kCompleteFolder)) check_again(kCompleteFolder);
      break;
    case kExclusions: {
      const int32_t count = Exclusions(config()).prefix_count();
      spooler_.messages.print(
          count == 0
              ? "There are no filename exclusions.\n"
              : host_format(count == 1 ? "Spool folder configured with %d filename exclusion\n"
                                       : "Spool folder configured with %d filename exclusions\n",
                            count));
      break;
    }
    case kFirstScan:
      return ask_about_files(opening);
    case kAnswer:
      if (spooler_.context.answer == kAnswerPending) opening.step = kAnswer;
      if (spooler_.context.answer != kAnswerNo) break;
      table_ = std::exchange(previous_, {});
      std::ranges::fill(states_, FolderState::unchecked);
      spooler_.messages.print(host_format("Spool folder Input Plugin: Halting %s %s\n",
                                          kRoleNames[kSpoolFolder], folder(kSpoolFolder)));
      return Progress::refused;
    case kReportError:
      if (asked_for(kErrorFolder)) report_files_in(kErrorFolder);
      break;
    default:
      if (asked_for(kCompleteFolder)) report_files_in(kCompleteFolder);
      return Progress::open;
  }
  return Progress::going_on;
}

bool SpoolChannel::plan_change(std::span<const int32_t> keys, Opening& opening) const {
  const bool missing = states_[kSpoolFolder] == FolderState::missing;
  for (int32_t key : keys) {
    if (key == kFolderRow || (key == kCreateRow && config().create && missing)) opening.restart = 1;
    if (key == kErrorRow) opening.checks |= 1 << kErrorFolder;
    if (key == kCompleteRow) opening.checks |= 1 << kCompleteFolder;
  }
  return config().scan > 0 && config().scan <= kMostSeconds && config().size_wait >= 0 &&
         config().size_wait <= kMostSeconds;
}

}  // namespace rip::plugin::spool
