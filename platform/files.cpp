// Files and folders on POSIX calls.
#include "platform/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>
#include <vector>

#include "platform/folder_names.h"

namespace rip::platform {
namespace {

Error last_error() {
  return error_from_errno(errno);
}

// For calls that answer -1 and set errno; one that a signal interrupted is made again.
template <typename Call>
auto uninterrupted(Call call) {
  auto result = call();
  while (result == -1 && errno == EINTR) result = call();
  return result;
}

Error answer(int result) {
  return result == 0 ? Error::none : last_error();
}

int64_t nanoseconds(const statx_timestamp& time) {
  return int64_t{time.tv_sec} * 1'000'000'000 + time.tv_nsec;
}

// `tv_nsec` may not be negative, so times before 1970 round down to the second: -1 becomes second
// -1 with 999999999 nanoseconds.
timespec from_nanoseconds(int64_t time) {
  if (time == kKeepTime) return {0, UTIME_OMIT};
  int64_t rest = time % 1'000'000'000;
  if (rest < 0) rest += 1'000'000'000;
  return {(time - rest) / 1'000'000'000, rest};
}

// Network file systems refuse a lease also when their server has granted none, which may be always.
bool is_on_network(const File& file) {
  struct statfs status;
  if (fstatfs(file.descriptor(), &status) != 0) return false;
  // Some of these magic numbers have their top bit set, while `f_type` is signed and may be wider,
  // so both sides are compared as 32 unsigned bits.
  const auto kind = static_cast<uint32_t>(status.f_type);
  return kind == NFS_SUPER_MAGIC || kind == SMB_SUPER_MAGIC || kind == CIFS_SUPER_MAGIC ||
         kind == SMB2_SUPER_MAGIC;
}

bool exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

template <typename Each>
Error read_folder(const std::string& path, Each&& each) {
  DIR* folder = opendir(path.c_str());
  if (!folder) return last_error();
  // `readdir` answers null both at the end and on failure, and only `errno` tells them apart. So
  // it starts at 0, `each` must not leave it set, and it is read before `closedir` can change it.
  errno = 0;
  while (const dirent* entry = readdir(folder)) {
    std::string_view name = entry->d_name;
    if (name != "." && name != "..") each(name);
  }
  Error error = last_error();
  closedir(folder);
  return error;
}

}  // namespace

// An error in closing is lost here; whoever has written calls `close` first to learn of it.
File::~File() {
  static_cast<void>(close());
}

File& File::operator=(File&& other) noexcept {
  if (this != &other) {
    static_cast<void>(close());
    std::swap(descriptor_, other.descriptor_);
  }
  return *this;
}

Error File::close() {
  if (descriptor_ < 0) return Error::none;
  int descriptor = std::exchange(descriptor_, -1);
  // The descriptor is gone even when a signal came in between: closing again could hit another's.
  if (::close(descriptor) == 0 || errno == EINTR) return Error::none;
  return last_error();
}

Error open_file(const std::string& path, unsigned flags, File& file) {
  int mode = (flags & kWrite) ? ((flags & kRead) ? O_RDWR : O_WRONLY) : O_RDONLY;
  if (flags & kCreate) mode |= O_CREAT;
  if (flags & kTruncate) mode |= O_TRUNC;
  if (flags & kExclusive) mode |= O_EXCL;
  // Without O_NONBLOCK a pipe that somebody put in a file's place would hold the program here.
  mode |= O_CLOEXEC | O_NOCTTY | O_NONBLOCK;
  // On an early return this closes what was opened, and the caller's `file` stays as it was.
  File opened;
  opened.descriptor_ =
      uninterrupted([&] { return open(path.c_str(), mode, flags & kPrivate ? 0600 : 0666); });
  if (opened.descriptor_ < 0) return last_error();
  struct stat status;
  // A folder opens without complaint for reading, so the kind is looked at afterwards.
  if (fstat(opened.descriptor_, &status) != 0) return last_error();
  if (S_ISDIR(status.st_mode)) return Error::access;
  if (S_ISFIFO(status.st_mode)) return Error::invalid;
  file = std::move(opened);
  return Error::none;
}

// The copy shares one opening with the original, and with it the locks of `lock_file`, which last
// until both are closed. If no descriptor can be had, the result holds -1.
File another_opening(const File& file) {
  File another;
  another.descriptor_ = fcntl(file.descriptor(), F_DUPFD_CLOEXEC, 0);
  return another;
}

// Reads on after short counts. Fewer bytes than asked without an error means the file ended there;
// after an error `got` still counts what came before it.
Error read_at(const File& file, int64_t position, void* data, size_t size, size_t& got) {
  got = 0;
  while (got < size) {
    ssize_t count = uninterrupted([&] {
      return pread(file.descriptor(), static_cast<char*>(data) + got, size - got,
                   position + static_cast<int64_t>(got));
    });
    if (count < 0) return last_error();
    if (count == 0) break;
    got += static_cast<size_t>(count);
  }
  return Error::none;
}

Error write_at(const File& file, int64_t position, const void* data, size_t size) {
  size_t done = 0;
  while (done < size) {
    ssize_t count = uninterrupted([&] {
      return pwrite(file.descriptor(), static_cast<const char*>(data) + done, size - done,
                    position + static_cast<int64_t>(done));
    });
    if (count < 0) return last_error();
    // Asking again after a count of 0 could go on for ever.
    if (count == 0) return Error::no_space;
    done += static_cast<size_t>(count);
  }
  return Error::none;
}

Error file_size(const File& file, int64_t& size) {
  struct stat status;
  if (fstat(file.descriptor(), &status) != 0) return last_error();
  size = status.st_size;
  return Error::none;
}

Error set_file_size(const File& file, int64_t size) {
  return answer(uninterrupted([&] { return ftruncate(file.descriptor(), size); }));
}

Error sync_file(const File& file) {
  return answer(uninterrupted([&] { return fsync(file.descriptor()); }));
}

// Only starts the writing and doesn't wait for it; a size of 0 reaches to the file's end. The
// file's metadata isn't written, so `sync_file` is still needed for data that must last.
void begin_sync(const File& file, int64_t position, int64_t size) {
  sync_file_range(file.descriptor(), position, size, SYNC_FILE_RANGE_WRITE);
}

// `flock` locks belong to the opening, not to the process, so two `open_file` calls on one path
// can shut each other out even within this program.
Error lock_file(const File& file, Lock kind) {
  const int operation = (kind == Lock::shared ? LOCK_SH : LOCK_EX) | LOCK_NB;
  return answer(uninterrupted([&] { return flock(file.descriptor(), operation); }));
}

void advise_sequential(const File& file) {
  posix_fadvise(file.descriptor(), 0, 0, POSIX_FADV_SEQUENTIAL);
}

Error stat_path(const std::string& path, FileInfo& info, bool follow_links) {
  struct statx status;
  int flags = follow_links ? 0 : AT_SYMLINK_NOFOLLOW;
  unsigned wanted = STATX_BASIC_STATS | STATX_BTIME;
  if (statx(AT_FDCWD, path.c_str(), flags, wanted, &status) != 0) return last_error();
  info.is_folder = S_ISDIR(status.stx_mode);
  info.is_link = S_ISLNK(status.stx_mode);
  info.is_regular = S_ISREG(status.stx_mode);
  // This follows a link even when the rest describes the link itself, so it then tells of the
  // target.
  info.writable = faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) == 0;
  info.size = static_cast<int64_t>(status.stx_size);
  info.modified = nanoseconds(status.stx_mtime);
  info.accessed = nanoseconds(status.stx_atime);
  info.changed = nanoseconds(status.stx_ctime);
  info.created = status.stx_mask & STATX_BTIME ? nanoseconds(status.stx_btime) : 0;
  // Device 8:1 becomes 8 << 32 | 1. Only together with `identity` does it tell one file from
  // another, as inode numbers repeat between volumes.
  info.device = uint64_t{status.stx_dev_major} << 32 | status.stx_dev_minor;
  info.identity = status.stx_ino;
  return Error::none;
}

Error set_times(const std::string& path, int64_t modified, int64_t accessed) {
  // The system wants the access time first, the reverse of the parameters here.
  const timespec times[2] = {from_nanoseconds(accessed), from_nanoseconds(modified)};
  return answer(utimensat(AT_FDCWD, path.c_str(), times, 0));
}

Error set_writable(const std::string& path, bool writable) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) return last_error();
  mode_t mode = status.st_mode & 07777;
  // Gives only the owner the right, but takes it from all: 0444 becomes 0644, and 0664 becomes
  // 0444.
  return answer(chmod(path.c_str(), writable ? mode | S_IWUSR : mode & ~0222u));
}

Error delete_file(const std::string& path) {
  return answer(unlink(path.c_str()));
}

Error make_folder(const std::string& path) {
  return answer(mkdir(path.c_str(), 0777));
}

Error delete_folder(const std::string& path) {
  return answer(rmdir(path.c_str()));
}

Error replace_file(const std::string& from, const std::string& to) {
  return answer(rename(from.c_str(), to.c_str()));
}

Error rename_path(const std::string& from, const std::string& to) {
  // Refuses an existing target in one step with the rename, which a check beforehand can't.
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) {
    return Error::none;
  }
  if (errno != EINVAL && errno != ENOSYS) return last_error();
  // Some network volumes can't refuse by themselves; there a race remains. A folder that would
  // move into itself also gets here, and the plain call refuses it again.
  if (exists(to)) return Error::exists;
  return answer(rename(from.c_str(), to.c_str()));
}

// The names are gathered before the first call, so `each` may add or delete files in the folder.
// If reading fails midway, it isn't called at all. The order is by bytes: `B` comes before `a`.
Error list_folder(const std::string& path, const std::function<void(std::string_view)>& each) {
  std::vector<std::string> names;
  Error error = read_folder(path, [&](std::string_view name) { names.emplace_back(name); });
  if (error != Error::none) return error;
  std::sort(names.begin(), names.end());
  for (const std::string& name : names) each(name);
  return Error::none;
}

Error disk_space(const std::string& path, DiskSpace& space) {
  struct statvfs status;
  if (uninterrupted([&] { return statvfs(path.c_str(), &status); }) != 0) return last_error();
  space.total = uint64_t{status.f_blocks} * status.f_frsize;
  space.free = uint64_t{status.f_bavail} * status.f_frsize;
  space.block = static_cast<uint32_t>(status.f_frsize);
  // Some volumes make room for files as they come, and count none.
  space.free_files = status.f_files ? status.f_favail : UINT64_MAX;
  return Error::none;
}

// Asks for a read lease, which the system grants only while nobody has the file open for writing.
// The lease goes when `file` closes on return, so the answer holds for that moment. A file that
// can't be opened counts as having no writer.
Writer writer_of(const std::string& path) {
  File file;
  if (open_file(path, kRead, file) != Error::none) return Writer::none;
  // A writer that comes during the lease is announced by a signal: let it be a harmless one.
  fcntl(file.descriptor(), F_SETSIG, SIGURG);
  if (fcntl(file.descriptor(), F_SETLEASE, F_RDLCK) == 0) return Writer::none;
  return errno == EAGAIN && !is_on_network(file) ? Writer::there : Writer::unknown;
}

Error sync_folder(const std::string& path) {
  // A file's own sync doesn't cover its name: after creating, renaming or deleting, the folder
  // needs its own.
  int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (folder < 0) return last_error();
  // Some file systems have nothing to sync, and say so.
  Error error = fsync(folder) == 0 || errno == EINVAL ? Error::none : last_error();
  close(folder);
  return error;
}

// Walks `relative` step by step, preferring the exact name and searching the folder only when that
// is missing. Once a step isn't found, the rest is appended as given, so `path` is complete even
// when the answer is false.
bool resolve_without_case(const std::string& folder, std::string_view relative, std::string& path) {
  std::string whole = folder;
  bool there = true;
  while (!relative.empty()) {
    std::string step(relative.substr(0, relative.find('/')));
    relative.remove_prefix(std::min(step.size() + 1, relative.size()));
    if (step.empty()) continue;
    std::string above = whole.empty() ? "." : whole;
    if (!whole.empty() && whole.back() != '/') whole += '/';
    if (there && !exists(whole + step)) there = find_without_case(above, step, step);
    whole += step;
  }
  path = std::move(whole);
  return there;
}

}  // namespace rip::platform
