// Files and folders by their names.
#include "framework/file_system.h"

#include <algorithm>

#include "framework/control.h"
#include "framework/format.h"
#include "framework/paths.h"
#include "platform/ending.h"
#include "platform/files.h"
#include "platform/permissions.h"
#include "platform/process.h"

namespace rip {
namespace {

// Makes, copies, renames, deletes and describes files and folders on top of the platform layer.
// Public functions work on their own copy of a name, which FwFileCheckName tests for its form and
// makes absolute, so that the helpers see full names. Failures are put into an fwError and come
// back as false or null. New content goes to a locked temporary file beside the target and gets
// its final name last; a rename to another volume falls back on such a copy. Relative names depend
// on the one shared state, the folders found at start-up.
struct Folders {
  std::string app;
  std::string startup;
};

Folders find_folders() {
  std::string program = platform::program_path();
  std::string current = platform::current_folder();
  FwFileEnsureTrailingSeparator(current);
  return {std::string(FwFileParent(program)), current};
}

// Found at the first use, so names can be checked even before FcFileInit has run; the reference is
// writable so that FcFileInit can set them anew.
Folders& folders() {
  static Folders found = find_folders();
  return found;
}

// 1970 in the count that starts with 1601, in units of 100 ns.
constexpr int64_t kEpoch = 116444736000000000;

// Zero stays zero instead of becoming 1970. One second, 1000000000 ns, gives 10000000 + kEpoch;
// what is below 100 ns is dropped.
int64_t file_time(int64_t nanoseconds) {
  return nanoseconds ? nanoseconds / 100 + kEpoch : 0;
}
int64_t from_file_time(int64_t time) {
  return (time - kEpoch) * 100;
}

bool stat_name(fwError& error, const std::string& name, platform::FileInfo& info) {
  return FwErrorSetSystem(error, platform::stat_path(name, info), name);
}

// The names are taken by value because the check makes them absolute. The first failure ends the
// chain, so `second` may be left unfilled.
bool stat_both(fwError& error, std::string a, platform::FileInfo& first, std::string b,
               platform::FileInfo& second) {
  return FwFileCheckName(error, a, kNameAny) && FwFileCheckName(error, b, kNameAny) &&
         stat_name(error, a, first) && stat_name(error, b, second);
}

// An identity counts only within its device, so both must agree. Two hard links to one file are
// the same file here.
bool is_same_file(const platform::FileInfo& a, const platform::FileInfo& b) {
  return a.device == b.device && a.identity == b.identity;
}

// The form of the name decides which call is made, so a folder must still have its trailing
// separator here.
bool delete_path(fwError& error, const std::string& name) {
  platform::Error code =
      FwFileIsFolder(name) ? platform::delete_folder(name) : platform::delete_file(name);
  return FwErrorSetSystem(error, code, name);
}

// A program that was killed has left it. Whoever still writes it holds its lock.
bool is_abandoned(const std::string& path) {
  platform::File file;
  return platform::open_file(path, platform::kWrite, file) == platform::Error::none &&
         platform::lock_file(file) == platform::Error::none;
}

// Opens a new file in the folder, under a name that nobody has.
bool open_temporary(fwError& error, std::string_view folder, std::string& name,
                    platform::File& file) {
  constexpr unsigned kFlags = platform::kWrite | platform::kCreate | platform::kExclusive;
  // Tries .copy000 to .copy999. The folder is the target's own, so the later change of name stays
  // on one volume.
  for (int number = 0; number < 1000; ++number) {
    name = FwFormat(FormatMode::plain, "%s.copy%03d", folder, number);
    platform::Error code = platform::open_file(name, kFlags, file);
    // A leftover is deleted and its name tried once more; if another program takes it in between,
    // the next number follows.
    if (code == platform::Error::exists && is_abandoned(name)) {
      static_cast<void>(platform::delete_file(name));
      code = platform::open_file(name, kFlags, file);
    }
    if (code == platform::Error::exists) continue;
    // The lock is what makes is_abandoned answer false in other programs. The copy goes on without
    // it where locking fails.
    if (code == platform::Error::none) static_cast<void>(platform::lock_file(file));
    // Errors other than a taken name end the search at once, as another number would not help.
    return FwErrorSetSystem(error, code, name);
  }
  return FwErrorSet(error, fwErrorNoTempName);
}

bool copy_data(fwError& error, const std::string& from, platform::File& target,
               const std::string& to) {
  platform::File source;
  platform::Error code = platform::open_file(from, platform::kRead, source);
  if (!FwErrorSetSystem(error, code, from)) return false;
  platform::advise_sequential(source);
  std::string buffer(0x10000, 0);
  size_t got = buffer.size();
  // A read that doesn't fill the buffer is the last. 100000 bytes go over as 65536 and 34464; a
  // file of exactly 65536 needs a second round that reads nothing, and an empty one still makes
  // one round.
  for (int64_t position = 0; got == buffer.size(); position += static_cast<int64_t>(got)) {
    // It may take longer than a program has that is told to stop.
    if (FcControlPoll(false, true) || platform::stop_requested())
      return FwErrorSet(error, fwErrorAbort);
    code = platform::read_at(source, position, buffer.data(), buffer.size(), got);
    if (!FwErrorSetSystem(error, code, from)) return false;
    code = platform::write_at(target, position, buffer.data(), got);
    if (!FwErrorSetSystem(error, code, to)) return false;
  }
  // What was copied may be deleted next.
  return FwErrorSetSystem(error, platform::sync_file(target), to) &&
         FwErrorSetSystem(error, target.close(), to);
}

// Refuses what can't succeed before a temporary file is made, and leaves the data of the source in
// `source` for the caller.
bool check_copy(fwError& error, const std::string& from, const std::string& to, bool replace,
                platform::FileInfo& source) {
  if (!stat_name(error, from, source)) return false;
  if (source.is_folder) return FwErrorSet(error, fwErrorOperationDenied);
  platform::FileInfo target;
  if (platform::stat_path(to, target) == platform::Error::none) {
    // Even with `replace` a file is not copied onto itself, also not by way of another name for
    // it.
    if (!replace || is_same_file(source, target))
      return FwErrorSet(error, fwErrorAlreadyExists, "File", to);
  }
  platform::DiskSpace space;
  // The parent is asked because the target need not exist yet.
  platform::Error code = platform::disk_space(std::string(FwFileParent(to)), space);
  if (!FwErrorSetSystem(error, code, to)) return false;
  // An old target stays until the copy is complete, so its space isn't counted. The comparison is
  // strict: with 4096 bytes free, 4095 fit and 4096 don't.
  bool fits = space.free > static_cast<uint64_t>(source.size);
  return fits || FwErrorSet(error, fwErrorDeviceFull, "File");
}

platform::Error give_name(const std::string& from, const std::string& to, bool replace) {
  return replace ? platform::replace_file(from, to) : platform::rename_path(from, to);
}

// With kDirParents it calls itself upwards until a folder exists, then makes the missing ones on
// the way back: for /a/b/c/ with only /a/ there, first b, then c.
bool make_folder(fwError& error, std::string folder, unsigned flags) {
  platform::FileInfo info;
  platform::Error code = platform::stat_path(folder, info);
  if (code == platform::Error::none) {
    bool good = info.is_folder && (flags & kDirMayExist);
    return good || FwErrorSet(error, fwErrorAlreadyExists, "File", folder);
  }
  if (code != platform::Error::not_found) return FwErrorSetSystem(error, code, folder);
  // Without the separator the name has a last element that FwFileParent can cut off.
  FwFileStripTrailingSeparator(folder);
  if (flags & kDirParents) {
    std::string parent(FwFileParent(folder));
    // Parents may always exist; the folder asked for keeps the caller's own flags.
    if (!make_folder(error, parent, flags | kDirMayExist)) return false;
  }
  code = platform::make_folder(folder);
  // Another program may have been faster; or it is a file, which a folder's name does not find.
  bool is_there = code == platform::Error::exists &&
                  platform::stat_path(folder, info) == platform::Error::none && info.is_folder;
  if (is_there && (flags & kDirMayExist)) return true;
  return FwErrorSetSystem(error, code, folder);
}

}  // namespace

// Assigns to the same object, so references that FwAppDir and FwStartupDir gave out earlier show
// the new folders.
void FcFileInit() {
  folders() = find_folders();
}

const std::string& FwAppDir() {
  return folders().app;
}

const std::string& FwStartupDir() {
  return folders().startup;
}

// Judges the name alone, not whether something is there. On failure the name stays as it was.
bool FwFileCheckName(fwError& error, std::string& name, unsigned forms) {
  // System calls end a name at its first zero byte, so the rest would be lost and another file
  // meant.
  if (name.find('\0') != std::string::npos) {
    return FwErrorSet(error, fwErrorIllegalCharacter, "File", name.c_str());
  }
  // A volume is asked for first, so it never counts as a mere folder; callers have to allow it by
  // kNameVolume.
  unsigned form = FwFileIsVolume(name)   ? kNameVolume
                  : FwFileIsFolder(name) ? kNameFolder
                                         : kNameFile;
  if (name.empty() || !(forms & form)) {
    return FwErrorSet(error, fwErrorStringIllegalValue, "File", name);
  }
  if (!FwFileIsAbsolute(name)) name = FwFileJoin(FwStartupDir(), name);
  return true;
}

bool FwFileCopy(fwError& error, const std::string& from, const std::string& to, bool replace) {
  std::string source = from, target = to, temporary;
  platform::FileInfo info;
  platform::File file;
  if (!FwFileCheckName(error, source, kNameFile) || !FwFileCheckName(error, target, kNameFile) ||
      !check_copy(error, source, target, replace, info) ||
      !open_temporary(error, FwFileParent(target), temporary, file)) {
    return false;
  }
  // copy_data closes `file`. This second opening keeps the lock, or another program's is_abandoned
  // could take the finished copy for a leftover and delete it.
  const platform::File lock = another_opening(file);  // until the file has its name
  bool copied = copy_data(error, source, file, target);
  // The access time in `info` was read before the copying. The time of modification is not carried
  // over.
  if (copied) {
    // Not every volume keeps these; the copy is good without them.
    static_cast<void>(platform::set_times(temporary, platform::kKeepTime, info.accessed));
    static_cast<void>(platform::make_executable_like(source, temporary));
    if (!info.writable) static_cast<void>(platform::set_writable(temporary, false));
    copied = FwErrorSetSystem(error, give_name(temporary, target, replace), target);
  }
  // Also reached when only the last step, the change of name, failed; the target has not been
  // given the new content then.
  if (!copied) static_cast<void>(platform::delete_file(temporary));
  return copied;
}

bool FwFileRename(fwError& error, const std::string& from, const std::string& to, bool replace) {
  std::string source = from, target = to;
  constexpr unsigned kForms = kNameFile | kNameFolder;
  platform::FileInfo info;
  if (!FwFileCheckName(error, source, kForms) || !FwFileCheckName(error, target, kForms) ||
      !stat_name(error, source, info)) {
    return false;
  }
  // The form of both names must fit what is on the disk: a folder is renamed only from and to a
  // name in folder form.
  if (FwFileIsFolder(source) != info.is_folder || FwFileIsFolder(target) != info.is_folder) {
    return FwErrorSet(error, fwErrorOperationDenied);
  }
  FwFileStripTrailingSeparator(source);
  FwFileStripTrailingSeparator(target);
  platform::Error code = give_name(source, target, replace);
  if (code != platform::Error::other_volume) {
    // If the new name is taken, the error names the target, otherwise the source.
    return FwErrorSetSystem(error, code, code == platform::Error::exists ? target : source);
  }
  // Refused before the copy, so that no second file comes into being.
  if (!info.writable) return FwErrorSet(error, fwErrorAccessDenied, "File", source);
  // From here it works for files only, since check_copy refuses a folder. The source goes only
  // after a complete copy; if deleting it fails, both remain and the answer is false.
  return FwFileCopy(error, source, target, replace) && delete_path(error, source);
}

bool FwFileDelete(fwError& error, const std::string& name) {
  std::string path = name;
  return FwFileCheckName(error, path, kNameFile | kNameFolder) && delete_path(error, path);
}

// `info` is cleared only once the file was found; after a failure it still holds what the caller
// had in it.
bool FwFileGetInfo(fwError& error, const std::string& name, FpFileInfo& info) {
  std::string path = name;
  platform::FileInfo found;
  if (!FwFileCheckName(error, path, kNameAny) || !stat_name(error, path, found)) return false;
  info = {};
  info.kind = found.is_folder ? FpFileInfo::kFolder : FpFileInfo::kFile;
  info.attributes = (found.is_folder ? FpFileInfo::kIsFolder : 0u) |
                    (found.writable ? 0u : FpFileInfo::kReadOnly);
  // The tree as a whole has neither times nor a size.
  if (FwFileIsVolume(path)) return true;
  info.modified = file_time(found.modified);
  info.created = file_time(found.created);
  info.accessed = file_time(found.accessed);
  info.size = found.is_folder ? 0 : found.size;
  // A folder's name ends in a separator and would have an empty leaf name.
  FwFileStripTrailingSeparator(path);
  FwStrNCpy(info.name, FwFileLeafname(path), sizeof info.name);
  return true;
}

bool FwFileSetInfo(fwError& error, const std::string& name, const FpFileInfo& info,
                   unsigned flags) {
  if (flags & ~(kInfoReadOnly | kInfoModified | kInfoAccessed | kInfoCreated)) {
    return FwErrorSet(error, fwErrorUnimplemented);
  }
  std::string path = name;
  platform::FileInfo found;
  if (!FwFileCheckName(error, path, kNameAny) || !stat_name(error, path, found)) return false;
  // A leaf name must be there for a file and absent for a folder. So a folder without its trailing
  // separator is refused, and so is a file with one.
  if (found.is_folder == (FwFileLeafname(path) != "")) {
    return FwErrorSet(error, fwErrorOperationDenied);
  }
  if (flags & (kInfoModified | kInfoAccessed)) {
    // A time whose flag isn't set is passed as kKeepTime, so one can be changed without the other.
    auto time = [&](unsigned flag, int64_t value) {
      return flags & flag ? from_file_time(value) : platform::kKeepTime;
    };
    platform::Error code = platform::set_times(path, time(kInfoModified, info.modified),
                                               time(kInfoAccessed, info.accessed));
    if (!FwErrorSetSystem(error, code, path)) return false;
  }
  if (!(flags & kInfoReadOnly)) return true;
  bool writable = !(info.attributes & FpFileInfo::kReadOnly);
  return FwErrorSetSystem(error, platform::set_writable(path, writable), path);
}

double FwFileTimeToSeconds(int64_t time) {
  // Subtracted as integers first, because a double can't hold counts of this size exactly. kEpoch
  // + 15000000 gives 1.5; times before 1970 are negative.
  return static_cast<double>(time - kEpoch) * 1e-7;
}

bool FwFileDiskFree(fwError& error, const std::string& name, FpDiskFreeInfo& info) {
  std::string path = name;
  platform::DiskSpace space;
  if (!FwFileCheckName(error, path, kNameAny) ||
      !FwErrorSetSystem(error, platform::disk_space(path, space), path)) {
    return false;
  }
  auto low = [](uint64_t value) { return static_cast<uint32_t>(value); };
  // Each 64-bit count is split, low half first: 5368709120 bytes become 1073741824 and 1.
  info = {{low(space.free), low(space.free >> 32)},
          {low(space.total), low(space.total >> 32)},
          space.block};
  return true;
}

// False may also mean that one of them could not be looked up; only `error` tells the two apart.
bool FwFilenamesReferToSameFile(fwError& error, const std::string& a, const std::string& b) {
  platform::FileInfo first, second;
  return stat_both(error, a, first, b, second) && is_same_file(first, second);
}

bool FwFilenamesReferToSameDisk(fwError& error, const std::string& a, const std::string& b) {
  platform::FileInfo first, second;
  return stat_both(error, a, first, b, second) && first.device == second.device;
}

// Measures the absolute name in bytes, so the start-up folder counts for a relative one. A name
// that the check refuses is not OK either.
bool FwFilenameLengthOK(const std::string& name) {
  constexpr size_t kLongestPath = 4095, kLongestElement = 255;
  fwError ignored;
  std::string path = name;
  if (!FwFileCheckName(ignored, path, kNameAny) || path.size() > kLongestPath) return false;
  for (size_t start = 0; start < path.size();) {
    // For /ab/c the elements are 0, 2 and 1 bytes long; the last has no separator after it and
    // ends with the path.
    size_t end = std::min(path.find('/', start), path.size());
    if (end - start > kLongestElement) return false;
    start = end + 1;
  }
  return true;
}

bool FwDirCreate(fwError& error, const std::string& folder, unsigned flags) {
  std::string path = folder;
  return FwFileCheckName(error, path, kNameFolder | kNameVolume) && make_folder(error, path, flags);
}

// The names are read at once, so later changes in the folder don't disturb the walk. The folder is
// kept absolute and in folder form, which lets FwDirNext simply append a name.
std::unique_ptr<FwDirRecord> FwDirOpen(fwError& error, const std::string& folder) {
  auto record = std::make_unique<FwDirRecord>();
  record->folder = folder;
  if (!FwFileCheckName(error, record->folder, kNameFolder | kNameVolume)) return nullptr;
  platform::Error code = platform::list_folder(
      record->folder, [&](std::string_view name) { record->names.emplace_back(name); });
  if (!FwErrorSetSystem(error, code, record->folder)) return nullptr;
  return record;
}

bool FwDirNext(fwError& error, FwDirRecord& record, std::string& name, FpFileInfo* info) {
  while (record.next < record.names.size()) {
    // The place moves on before the look-up, so after a failure the next call goes on with the
    // following name.
    name = record.names[record.next++];
    // Kept apart from `error`, so that a file which has vanished leaves no trace there.
    fwError failure;
    if (!info || FwFileGetInfo(failure, record.folder + name, *info)) return true;
    if (failure.is(fwErrorNonExistent)) continue;  // gone since the folder was opened
    error = failure;
    return false;
  }
  return false;
}

}  // namespace rip
