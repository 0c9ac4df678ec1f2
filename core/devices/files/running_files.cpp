// Moving the records of files from one save level to another.
#include "core/devices/files/running_files.h"

#include <cstring>

#include "core/devices/files/file_lists.h"
#include "core/devices/files/file_progress.h"
#include "core/devices/files/tee_stream.h"
#include "core/interp/execution_stack.h"
#include "core/interp/stack.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {
namespace {

// Buffers and codecs lie outside of VM, but other filters may have objects in theirs.
bool can_move(const file_record* file, int level) {
  for (; file && mm_vm_is_newer(level / 2, file); file = file->underlying) {
    bool is_section = file->is_filter() && file->text() == "SubFileDecode";
    if (!file->open() || !(is_section || (file->flags & kFileReal))) return false;
  }
  return true;
}

// The length of an integer that keeps a file's place on the execution stack.
constexpr uint16_t kPlaceholder = 0xffff;

}  // namespace

int RunningFiles::lift_record(file_record* file, int level) {
  if (!file || !mm_vm_is_newer(level / 2, file)) return -1;
  for (size_t i = 0; i < files_.size(); ++i) {
    if (files_[i].place == file) return static_cast<int>(i);
  }
  static_cast<void>(remove_tee_stream(file));  // which has lent it its methods
  int underlying = lift_record(file->underlying, level);
  files_.push_back({file, *file, std::string(file->text()), underlying});
  return static_cast<int>(files_.size()) - 1;
}

void RunningFiles::lift(int level) {
  for (ps_object* entry = execution_stack.base; entry < execution_stack.next; ++entry) {
    if (!entry->is(PsType::file) || !file_is_live(*entry) || !can_move(entry->file, level))
      continue;
    int file = lift_record(entry->file, level);
    if (file < 0) continue;
    entries_.push_back({*entry, file});
    *entry = ps_integer(static_cast<int32_t>(entries_.size()) - 1);
    entry->length = kPlaceholder;
  }
  for (Lifted& lifted : files_) {
    progress_note_file_close(lifted.place);
    lifted.place->flags &= ~kFileOpen;  // so that the restore leaves the device's file alone
    lifted.place->buffer = nullptr;
    lifted.place->codec = nullptr;
  }
  currentfile_changed();
}

// No restore closes it any more, so it is closed with whatever reads from it.
bool RunningFiles::set_down(Lifted& lifted) {
  file_record* file = file_record_new();
  uint8_t* name = file ? vm_alloc_bytes(lifted.name.size() + 1) : nullptr;
  if (!name) return false;
  std::memcpy(name, lifted.name.c_str(), lifted.name.size() + 1);
  *file = lifted.record;
  file->name = reinterpret_cast<const char*>(name);
  file->flags &= ~kFileReusable;
  file->stream_dict = ps_null();
  if (lifted.underlying >= 0) {
    file->underlying = files_[static_cast<size_t>(lifted.underlying)].place;
    file->flags |= kFileOwnsUnderlying;
  }
  file_record_link(file);
  lifted.place = file;
  return true;
}

bool RunningFiles::set_down() {
  VmMode local(false);
  for (Lifted& lifted : files_) {
    if (!set_down(lifted)) return false;
  }
  for (ps_object* entry = execution_stack.base; entry < execution_stack.next; ++entry) {
    if (!entry->is(PsType::integer) || entry->length != kPlaceholder) continue;
    const Entry& kept = entries_[static_cast<size_t>(entry->integer)];
    *entry = kept.object;
    entry->flags = vm_flags(false);
    entry->length |= kFileOfRun;
    entry->file = files_[static_cast<size_t>(kept.file)].place;
  }
  currentfile_changed();
  return true;
}

}  // namespace rip
