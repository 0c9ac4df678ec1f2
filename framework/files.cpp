// Open files: a table of handles, and the position that each file keeps for itself.
#include "framework/files.h"

#include <algorithm>
#include <deque>

#include "framework/control.h"
#include "framework/file_system.h"
#include "platform/files.h"

namespace rip {
namespace {

// With a poll to make, as much goes over between two of them.
constexpr size_t kChunk = 0x20000;

struct OpenFile {
  platform::File file;
  std::string name;
  bool readable = false;
  bool writable = false;
  bool busy = false;  // a poll in the middle of an operation may come back to this file
  int64_t position = 0;
  int32_t uses = 0;  // counts the files that had this place
};

// A handle is twice (uses, place), so it is even and names no later file in the same place.
constexpr int kPlaceBits = 12;
constexpr int32_t kLastUse = (1 << (30 - kPlaceBits)) - 1;

// A deque leaves files where they are while a nested operation opens another.
std::deque<OpenFile> files;

int32_t handle_of(size_t place) {
  return 2 * (files[place].uses << kPlaceBits | static_cast<int32_t>(place));
}

// The file of a handle, ready for an operation.
OpenFile* find(fwError& error, int32_t handle) {
  auto place = static_cast<size_t>(handle / 2) & ((1 << kPlaceBits) - 1);
  bool known = handle > 0 && place < files.size() && files[place].file.is_open() &&
               handle_of(place) == handle;
  if (!known) {
    FwErrorSet(error, fwErrorIllegalValue);
    return nullptr;
  }
  OpenFile& file = files[place];
  if (file.busy) FwErrorSet(error, fwErrorInUse, "File", file.name);
  return file.busy ? nullptr : &file;
}

class Busy {
 public:
  explicit Busy(OpenFile& file) : file_(file) { file_.busy = true; }
  ~Busy() { file_.busy = false; }
  Busy(const Busy&) = delete;
  Busy& operator=(const Busy&) = delete;

 private:
  OpenFile& file_;
};

// Calls transfer(offset, count, done) piece by piece until everything or less than asked went over.
template <typename Transfer>
size_t in_chunks(fwError& error, OpenFile& file, size_t count, Transfer transfer) {
  Busy busy(file);
  size_t total = 0;
  while (total < count) {
    if (FcControlPoll(false, true)) {
      FwErrorSet(error, fwErrorAbort);
      break;
    }
    size_t piece = FcControlHasPoll() ? std::min(kChunk, count - total) : count - total;
    size_t done = 0;
    platform::Error code = transfer(total, piece, done);
    file.position += static_cast<int64_t>(done);
    total += done;
    if (!FwErrorSetSystem(error, code, file.name) || done < piece) break;
  }
  return total;
}

size_t free_place() {
  auto free = std::find_if(files.begin(), files.end(),
                           [](const OpenFile& file) { return !file.file.is_open(); });
  if (free == files.end()) free = files.emplace(files.end());
  return static_cast<size_t>(free - files.begin());
}

platform::Error open_as_asked(const std::string& name, unsigned flags, OpenFile& file) {
  unsigned mode = (file.readable ? platform::kRead : 0u) | (file.writable ? platform::kWrite : 0u);
  if (flags & kOpenCreate) mode |= platform::kCreate;
  if (auto code = platform::open_file(name, mode, file.file); code != platform::Error::none) {
    return code;
  }
  if (flags & kOpenExclusive) {
    auto code = platform::lock_file(file.file);
    if (code != platform::Error::none) return code;
  } else if (platform::lock_file(file.file, platform::Lock::shared) == platform::Error::busy) {
    return platform::Error::busy;  // other failures mean a volume without locks, which will do
  }
  // Only now: the content of a file that another holds stays.
  bool truncate = (flags & kOpenTruncate) && file.writable;
  return truncate ? platform::set_file_size(file.file, 0) : platform::Error::none;
}

}  // namespace

int32_t FwFileOpen(fwError& error, const std::string& name, unsigned flags) {
  constexpr unsigned kKnown = kOpenRead | kOpenWrite | kOpenReadWrite | kOpenCreate |
                              kOpenTruncate | kOpenExclusive | kOpenSequential;
  if (flags & ~kKnown) {
    FwErrorSet(error, fwErrorUnimplemented);
    return kNoFile;
  }
  OpenFile file;
  file.name = name;
  if (!FwFileCheckName(error, file.name, kNameFile)) return kNoFile;
  file.readable = (flags & kOpenRead) || !(flags & kOpenWrite);
  file.writable = !(flags & kOpenRead) && (flags & (kOpenWrite | kOpenReadWrite));
  if (!FwErrorSetSystem(error, open_as_asked(file.name, flags, file), file.name)) return kNoFile;
  if (flags & kOpenSequential) platform::advise_sequential(file.file);

  size_t place = free_place();
  if (place >> kPlaceBits) {
    FwErrorSet(error, fwErrorSoftwareLimit);
    return kNoFile;
  }
  file.uses = files[place].uses % kLastUse + 1;
  files[place] = std::move(file);
  return handle_of(place);
}

size_t FwFileRead(fwError& error, int32_t handle, void* buffer, size_t count) {
  OpenFile* file = error ? nullptr : find(error, handle);
  if (!file) return 0;
  if (!file->readable) return FwErrorSet(error, fwErrorAccessDenied, "File", file->name);
  return in_chunks(error, *file, count, [&](size_t offset, size_t piece, size_t& done) {
    return platform::read_at(file->file, file->position, static_cast<char*>(buffer) + offset, piece,
                             done);
  });
}

size_t FwFileWrite(fwError& error, int32_t handle, const void* buffer, size_t count) {
  OpenFile* file = error ? nullptr : find(error, handle);
  if (!file) return 0;
  if (!file->writable) return FwErrorSet(error, fwErrorAccessDenied, "File", file->name);
  return in_chunks(error, *file, count, [&](size_t offset, size_t piece, size_t& done) {
    auto code = platform::write_at(file->file, file->position,
                                   static_cast<const char*>(buffer) + offset, piece);
    if (code == platform::Error::none) done = piece;
    return code;
  });
}

bool FwFileSeek(fwError& error, int32_t handle, int64_t& position, FwSeek from) {
  int64_t offset = std::exchange(position, -1);
  OpenFile* file = find(error, handle);
  if (!file) return false;
  position = file->position;
  int64_t size, target;
  if (!FwErrorSetSystem(error, platform::file_size(file->file, size), file->name)) return false;
  int64_t base = from == FwSeek::start ? 0 : from == FwSeek::current ? position : size;
  if ((from == FwSeek::start && offset < 0) || __builtin_add_overflow(base, offset, &target)) {
    return FwErrorSet(error, fwErrorOutOfRange);
  }
  if (offset > 0 && target > size) {
    if (!file->writable) return FwErrorSet(error, fwErrorAccessDenied, "File", file->name);
    platform::Error code = platform::set_file_size(file->file, target);
    if (!FwErrorSetSystem(error, code, file->name)) return false;
  }
  position = file->position = std::max<int64_t>(target, 0);
  return true;
}

bool FwFileExtent(fwError& error, int32_t handle, int64_t& size) {
  size = -1;
  OpenFile* file = find(error, handle);
  return file && FwErrorSetSystem(error, platform::file_size(file->file, size), file->name);
}

bool FwFileClose(fwError& error, int32_t handle) {
  OpenFile* file = find(error, handle);
  return file && FwErrorSetSystem(error, file->file.close(), file->name);
}

}  // namespace rip
