// Files and folders. Paths are raw bytes with '/' as separator; relative ones belong to the
// current folder of the process. Every call that is interrupted is taken up again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "platform/error.h"

namespace rip::platform {

// An open file; closed when it goes away, but a writer calls `close`, which reports what the disk
// says last.
class File {
 public:
  File() = default;
  ~File();
  File(File&& other) noexcept : descriptor_(other.descriptor_) { other.descriptor_ = -1; }
  File& operator=(File&& other) noexcept;
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  bool is_open() const { return descriptor_ >= 0; }
  int descriptor() const { return descriptor_; }
  Error close();

 private:
  friend Error open_file(const std::string&, unsigned, File&);
  friend File another_opening(const File&);
  int descriptor_ = -1;
};

enum OpenFlags : unsigned {
  kRead = 1,
  kWrite = 2,
  kCreate = 4,  // make it when it is not there
  kTruncate = 8,
  kExclusive = 16,  // with kCreate: refuse a file (or link) that is there
  kPrivate = 32,    // with kCreate: for its owner's eyes only
};

// Folders are refused with `access`, pipes with `invalid`.
Error open_file(const std::string& path, unsigned flags, File& file);

// The same open file under another descriptor; closed when the system gives none.
File another_opening(const File& file);
// Reads up to `size` bytes at `position`; `got` is less than `size` only at the end of the file.
Error read_at(const File& file, int64_t position, void* data, size_t size, size_t& got);
// Writes all of it, or says why not.
Error write_at(const File& file, int64_t position, const void* data, size_t size);
Error file_size(const File& file, int64_t& size);
Error set_file_size(const File& file, int64_t size);
// Puts what was written on the disk itself.
Error sync_file(const File& file);
// Begins with that for a part of it, and does not wait. What goes wrong is left to `sync_file`.
void begin_sync(const File& file, int64_t position, int64_t size);
// An advisory lock on the whole file, gone when it is closed; `busy` when another is in its way.
enum class Lock { exclusive, shared };
Error lock_file(const File& file, Lock kind = Lock::exclusive);
// Whether a process has the file open for writing: the system tells its owner, on local disks.
enum class Writer { none, there, unknown };
Writer writer_of(const std::string& path);
// A hint for the system's read-ahead; nothing depends on it.
void advise_sequential(const File& file);

struct FileInfo {
  bool is_folder = false;
  bool is_link = false;
  bool is_regular = false;  // none of these, and no device, pipe or socket
  bool writable = false;
  int64_t size = 0;
  int64_t modified = 0;  // nanoseconds since 1970, UTC
  int64_t accessed = 0;
  int64_t changed = 0;
  int64_t created = 0;  // 0 where the volume doesn't know
  uint64_t device = 0;  // with `identity`: the same for two names of one file
  uint64_t identity = 0;
};

Error stat_path(const std::string& path, FileInfo& info, bool follow_links = true);
// In nanoseconds since 1970; kKeepTime leaves one as it is.
constexpr int64_t kKeepTime = INT64_MIN;
Error set_times(const std::string& path, int64_t modified, int64_t accessed = kKeepTime);
Error set_writable(const std::string& path, bool writable);

Error delete_file(const std::string& path);
Error make_folder(const std::string& path);
Error sync_folder(const std::string& path);    // puts the names in it on the disk itself
Error delete_folder(const std::string& path);  // an empty one
// `replace_file` puts one file in another's place in a single step, whoever looks on;
// `rename_path` refuses a target that exists.
Error replace_file(const std::string& from, const std::string& to);
Error rename_path(const std::string& from, const std::string& to);
// The names in a folder, sorted by their bytes, without "." and "..". All are read before the first
// is handed over, so the function may delete and rename.
Error list_folder(const std::string& path, const std::function<void(std::string_view name)>& each);

struct DiskSpace {
  uint64_t total = 0;
  uint64_t free = 0;  // for this user
  uint32_t block = 0;
  uint64_t free_files = 0;  // that can still be made, however small they are
};
Error disk_space(const std::string& path, DiskSpace& space);

// Finds `relative` below `folder`: each step by its exact name first, then without regard to case.
// Steps that are not there stay as written; the answer is false then.
bool resolve_without_case(const std::string& folder, std::string_view relative, std::string& path);

}  // namespace rip::platform
