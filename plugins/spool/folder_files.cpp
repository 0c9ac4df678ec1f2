// What the plug-in asks about files and folders.
#include "plugins/spool/folder_files.h"

#include <algorithm>
#include <string_view>

#include "platform/files.h"
#include "plugins/support/host_records.h"

namespace rip::plugin::spool {
namespace {

using namespace std::string_view_literals;

constexpr uint32_t kForReading = 1;
constexpr std::string_view kFirstBytes[] = {
    "%!",           "\4%!", "\xEF\xBB\xBF%",    "\4\xC5\xD0\xD3", "GIF",
    "\xFF\xD8\xFF", "%PDF", "\xC5\xD0\xD3\xC6", "II*\0"sv,        "MM\0*"sv,
};

// Nothing when the file can't be opened.
std::optional<std::string> first_bytes(const std::string& path) {
  const HostError error;
  const int32_t file = host::FwFileOpen(error, path.c_str(), kForReading);
  if (file < 0) return {};
  std::string bytes(4, 0);
  bytes.resize(host::FwFileRead(error, file, bytes.data(), uint32_t(bytes.size())));
  host::FwFileClose(error, file);
  return bytes;
}

}  // namespace

FileStamp stamp_of(const FpFileInfo& info) {
  return {info.modified, info.created, info.size};
}

std::optional<FileFacts> facts_of(const std::string& path) {
  FpFileInfo info;
  if (!host::FwFileGetInfo(HostError(), path.c_str(), &info, 0)) return {};
  return FileFacts{.name = path.substr(path.rfind('/') + 1),
                   .stamp = stamp_of(info),
                   .is_file = info.kind == FpFileInfo::kFile,
                   .writable = host::FwFileAttributesWritable(info.attributes) != 0};
}

int64_t time_of_arrival(const std::string& path, bool was_watched) {
  platform::FileInfo info;
  if (platform::stat_path(path, info) != platform::Error::none) return 0;
  // Most copies keep the time of their original, and a set of plans is not to come in the order in
  // which its sheets were last saved. The last change tells of a move, too, but also of a `chown`,
  // which an installation asks for: what lies there already would lose its order.
  return was_watched ? info.changed : std::max(info.modified, info.created);
}

std::optional<FolderIdentity> identity_of(const std::string& folder) {
  platform::FileInfo info;
  // The dot is found only by those who may enter.
  if (platform::stat_path(folder + ".", info) != platform::Error::none) return {};
  return FolderIdentity{info.device, info.identity};
}

std::optional<std::vector<FileFacts>> files_in(const std::string& folder) {
  const HostError error;
  FwDirRecord* listing = identity_of(folder) ? host::FwDirOpen(error, folder.c_str(), 0) : nullptr;
  if (!listing) return {};
  std::vector<FileFacts> files;
  const HostText name;
  // A link that leads nowhere must not end the listing, so it is asked for names only.
  while (host::FwDirNext(error, listing, name, nullptr, 0) == 1) {
    std::optional<FileFacts> facts = facts_of(folder + name.text());
    if (facts && !facts->is_file) facts->stamp = {};
    if (facts) files.push_back(std::move(*facts));
    host::FwStrRecordShorten(name, 0);
  }
  host::FwDirClose(error, listing);
  return files;
}

bool may_be_read(const std::string& path) {
  return first_bytes(path).has_value();
}

bool spool_known_format(const std::string& path) {
  const std::string bytes = first_bytes(path).value_or("");
  return std::ranges::any_of(kFirstBytes, [&](auto known) { return bytes.starts_with(known); });
}

bool have_same_contents(const std::string& a, const std::string& b) {
  using namespace platform;
  File first, second;
  int64_t size = 0, other_size = 0;
  if (open_file(a, kRead, first) != Error::none || open_file(b, kRead, second) != Error::none ||
      file_size(first, size) != Error::none || file_size(second, other_size) != Error::none ||
      size != other_size) {
    return false;
  }
  std::vector<char> piece(1 << 16), other_piece(piece.size());
  for (int64_t at = 0; at < size;) {
    size_t got = 0, other_got = 0;
    if (read_at(first, at, piece.data(), piece.size(), got) != Error::none ||
        read_at(second, at, other_piece.data(), piece.size(), other_got) != Error::none ||
        got == 0 || got != other_got ||
        !std::equal(piece.begin(), piece.begin() + got, other_piece.begin())) {
      return false;
    }
    at += int64_t(got);
  }
  return true;
}

bool is_on_same_disk(const std::string& a, const std::string& b) {
  platform::FileInfo first, second;
  return platform::stat_path(a, first) != platform::Error::none ||
         platform::stat_path(b, second) != platform::Error::none || first.device == second.device;
}

bool has_room_for(const std::string& path, const std::string& folder) {
  platform::FileInfo file;
  platform::DiskSpace space;
  return is_on_same_disk(path, folder) ||
         platform::stat_path(path, file) != platform::Error::none ||
         platform::disk_space(folder, space) != platform::Error::none ||
         space.free > uint64_t(file.size);
}

bool is_same_folder(const std::string& a, const std::string& b) {
  platform::FileInfo first, second;
  return a == b || (platform::stat_path(a, first) == platform::Error::none &&
                    platform::stat_path(b, second) == platform::Error::none &&
                    first.device == second.device && first.identity == second.identity);
}

}  // namespace rip::plugin::spool
