// Records of open files: their buffers, the lists that restore walks, and opening and closing.
#include "core/devices/files/file_record.h"

#include <cstring>
#include <span>
#include <utility>
#include <vector>

#include "core/devices/device.h"
#include "core/devices/files/file_lists.h"
#include "core/devices/files/file_restore.h"
#include "core/devices/files/tee_stream.h"
#include "core/devices/filters/filter.h"
#include "core/devices/filters/rsd_store.h"
#include "core/interp/low_memory.h"
#include "core/interp/parameters/system_params.h"
#include "core/interp/stack.h"
#include "core/interp/syntax/joined_jobs.h"
#include "core/interp/vm.h"

namespace rip {

// Makes, opens, closes and drops the records behind file objects. file_open_named splits a name,
// finds the device or standard file, and hands a device's handle to file_adopt, which puts it in a
// record on the list for the current VM. Each record carries the save level at which it was made,
// and the walks for a restore go from the newest down to the first record that may stay.
// close_files_for_restore closes the open ones but leaves them listed; drop_files also takes them
// off, and close_all_files does so for every record at the end of the run.
file_record* file_lists[2] = {nullptr, nullptr};

// ---------------------------------------------------------------- buffers

bool file_fill_if_empty(file_record* file) {
  if (file->count > 0) return true;
  if (file->methods->fill(file) < 0) return false;
  // fill returns the first new byte as already taken, so it is put back for the caller to find at
  // the pointer.
  file_ungetc(file);
  return true;
}

void file_skip_line_feed(file_record* file) {
  if (file->flags & kFileSkipLf) {
    int byte = file_getc(file);
    if (byte != kFileEnd && byte != '\n') file_ungetc(file);
  }
  file->flags &= ~(kFileSkipLf | kFileAfterCr);
}

bool file_get_bytes(file_record* file, int32_t size, uint8_t*& bytes, int32_t& count) {
  count = 0;
  const TakingData taking(file);
  if (!file_fill_if_empty(file)) return false;
  bytes = file->pointer;
  // bytes points into the buffer and holds good only until the next fill. With 500 asked for and
  // 200 buffered the count is 200, so callers that need more must call again.
  count = std::min(size, file->count);
  file->pointer += count;
  file->count -= count;
  return true;
}

bool file_get_write_space(file_record* file, int32_t size, uint8_t*& bytes, int32_t& count) {
  count = 0;
  // Even after a flush the space can be smaller than asked for: with a room of 1023, a request for
  // 5000 gets 1023, and the caller has to come back for the rest.
  if (file->room < size && !file->methods->flush_buffer(file)) return false;
  bytes = file->pointer;
  count = std::min(size, file->room);
  file->pointer += count;
  file->room -= count;
  return true;
}

bool file_write(file_record* file, std::string_view bytes) {
  for (char byte : bytes) {
    if (!file_putc(static_cast<uint8_t>(byte), file)) return false;
  }
  return true;
}

void buffer_start_output(file_record* file) {
  file->pointer = file->buffer;
  file->count = file->last_fill = 0;
  // One place is held back: a buffer of 1024 bytes gets a room of 1023, so that when the room is
  // used up there is still a place for one more byte.
  file->room = file->buffer_size - 1;
}

bool buffer_reset(file_record* file) {
  file->pointer = file->buffer;
  file->count = file->further = file->last_fill = 0;
  file->room = file->is_output() ? file->buffer_size - 1 : 0;
  return true;
}

int no_fill(file_record* /*file*/) {
  return kFileEnd;
}
bool no_flush(int /*byte*/, file_record* /*file*/) {
  return false;
}
bool no_init(file_record* /*file*/, const ps_object* /*parameters*/, int* /*consumed*/) {
  return false;
}
bool no_method(file_record* /*file*/) {
  return false;
}
bool no_position(file_record* /*file*/, int64_t* /*position*/) {
  return false;
}
bool no_set_position(file_record* /*file*/, int64_t /*position*/) {
  return false;
}
void no_dispose(file_record* /*file*/) {}

// ---------------------------------------------------------------- records

file_record* file_record_new() {
  uint8_t* block = vm_alloc_bytes(sizeof(file_record));
  if (!block) return nullptr;
  // The record is built in plain bytes from VM and relies on blocks aligned to 16; a field that
  // needs a stricter alignment would stop the build here.
  static_assert(alignof(file_record) <= 16);
  file_record* file = new (block) file_record{};
  file->line_number = 1;
  file->stream_dict = ps_null();
  return file;
}

void file_record_link(file_record* file) {
  file_record*& head = file_lists[vm->global];
  file->save_level = static_cast<uint16_t>(vm->save_level);
  // Adding at the head keeps the newest first, which lets the walks for a restore stop at the
  // first record that is old enough to stay.
  file->next = head;
  head = file;
}

ps_object file_object(file_record* file, bool global) {
  ps_object object =
      ps_simple(ps_tag(PsType::file, file->is_output() ? kUnlimited : kReadOnly, false));
  object.flags = vm_flags(global);
  // The generation is copied into the object; once it differs from the record's, the object is
  // stale.
  object.length = file->generation;
  object.file = file;
  return object;
}

bool device_files_closed(device_entry* entry) {
  if (next_job_is_on(entry)) return false;
  for (file_record* head : file_lists) {
    for (file_record* file = head; file; file = file->next) {
      if (file->device != entry) continue;
      if (file->open()) return false;
      file->device = nullptr;  // a closed file must not name what is about to go
    }
  }
  return true;
}

bool file_close_object(const ps_object& object) {
  if (!object.is(PsType::file)) return raise_error(PsError::typecheck);
  // Closing twice is no error. The order after this matters: output is flushed first, and if that
  // fails the file stays open and the caller gets the error.
  if (!file_is_live(object)) return true;
  file_record* file = object.file;
  if (file->flags & kFileBusy) return raise_error(PsError::ioerror);
  if (file->is_output() && !file->methods->flush_buffer(file)) {
    return file->methods->last_error(file);
  }
  // Cleared so that a failing close can be told apart: an error that it raised itself stands, and
  // only one that raised nothing becomes an ioerror.
  pending_error = PsError::none;
  bool closed = file->methods->close(file);
  if (!(file->flags & kFileKeepOpen)) file->flags &= ~kFileOpen;
  if (closed) return true;
  return pending_error == PsError::none ? raise_error(PsError::ioerror) : false;
}

bool file_is_seekable(file_record* file) {
  if (!file->is_input() || file->is_output()) return false;
  if (file->flags & kFileReusableStream) return true;
  if (file->is_filter() || !file->device || !file->device->type) return false;
  int64_t size;
  return file->device->type->bytes_file(file->device, file->handle, &size, Bytes::total) != 0;
}

ps_object file_stream_dict(const ps_object& object) {
  if (!object.is(PsType::file)) return ps_null();
  file_record* file = object.file;
  while (file->underlying) file = file->underlying;
  return file->stream_dict;
}

// ---------------------------------------------------------------- restore

ClosingFiles closing_files = ClosingFiles::none;

namespace {

// Global VM goes back only to the two outermost levels.
std::span<file_record* const> lists_of(int level) {
  // Works because the local list comes first in the array: one entry is local VM alone, two are
  // both.
  return {file_lists, level <= kServerLevel ? 2u : 1u};
}

// A failure to write can't be reported here: the objects that would carry it are going away.
void close_left_open(file_record* file) {
  if (file->is_output()) static_cast<void>(file->methods->flush_buffer(file));
  // The record is about to go, so the flag that would keep the file open is taken away before
  // close is called.
  file->flags &= ~kFileKeepOpen;
  static_cast<void>(file->methods->close(file));
  file->flags &= ~kFileOpen;
}

bool any_above(int level, uint32_t flags) {
  for (const file_record* file : lists_of(level)) {
    // For a restore to level 3, a list with levels 5, 4, 3 and 1 is searched no further than the
    // first two.
    for (; file && file->save_level > level; file = file->next) {
      if (file->flags & flags) return true;
    }
  }
  return false;
}

void drop_list(file_record*& list, int level) {
  while (list && list->save_level > level) {
    // The record leaves the list before it is closed, so nothing that close sets off finds it
    // there.
    file_record* file = std::exchange(list, list->next);
    if (file->open()) close_left_open(file);
  }
}

// Sets the manner of closing for a scope and puts the outer one back at its end, so nested
// closings don't disturb each other.
class Closing {
 public:
  explicit Closing(ClosingFiles how) : outer_(std::exchange(closing_files, how)) {}
  ~Closing() { closing_files = outer_; }
  Closing(const Closing&) = delete;
  Closing& operator=(const Closing&) = delete;

 private:
  ClosingFiles outer_;
};

}  // namespace

bool files_need_closing(int level) {
  return any_above(level, kFileOpen | kFileBusy) || procedure_buffers_above(level);
}

bool files_are_busy(int level) {
  return any_above(level, kFileBusy);
}

bool close_files_for_restore(int level) {
  struct Open {
    file_record* file;
    uint16_t generation;
  };
  std::vector<Open> open;  // procedures change the lists
  for (file_record* file : lists_of(level)) {
    for (; file && file->save_level > level; file = file->next) {
      if (file->open()) open.push_back({file, file->generation});
    }
  }
  {
    Closing in_turn(ClosingFiles::in_turn);
    for (const Open& one : open) {
      // A procedure run by an earlier close may have closed this file too, or its record may by
      // now serve another file, which shows in the generation.
      const bool still = one.file->open() && one.file->generation == one.generation;
      if (still) close_left_open(one.file);
    }
  }
  return hand_over_newer_buffers(level);
}

void drop_files(int level) {
  Closing for_good(ClosingFiles::for_good);
  drop_tee(level);
  drop_edited_input(level);
  drop_list(file_lists[0], level);
  if (level <= kServerLevel) drop_list(file_lists[1], level);
  drop_procedure_buffers(level);
  forget_closed_filters(level);
  // The cached current file may name a record that has just been dropped.
  currentfile_changed();
}

// ---------------------------------------------------------------- opening

namespace {

// The records behind the names that need no device. Those kept in the VM context may have been
// replaced by the job.
bool open_standard_file(std::string_view name, uint32_t direction, ps_object& result) {
  constexpr std::string_view kCurrent[] = {"stdin", "stdout", "stderr"};
  file_record* file = nullptr;
  for (int which = 0; which < 3; ++which) {
    if (name != kCurrent[which]) continue;
    result = vm->standard_files[which];
    result.length &= kGenerationMask;
    file = result.file;
  }
  if (!file) {
    bool line = name == "lineedit";
    // Returned before the comparison of directions below, so invalidfile opens in any mode.
    if (name == "invalidfile") {
      result = file_object(&standard_files[kInvalidFile], true);
      return true;
    }
    if (!line && name != "statementedit") return raise_error(PsError::undefinedfilename);
    file = &standard_files[line ? kLineEdit : kStatementEdit];
    if (direction == kFileInput && !file->methods->init(file, nullptr, nullptr)) {
      return file->methods->last_error(file);
    }
    result = file_object(file, true);
  }
  // The directions must be equal: r+ on a record that is for input only is refused.
  if ((file->flags & (kFileInput | kFileOutput)) != direction) {
    return raise_error(PsError::invalidfileaccess);
  }
  return true;
}

// Opens on the first device that has the file; any other refusal ends the search.
bool open_somewhere(const std::string& name, int32_t flags, device_entry*& device,
                    int32_t& handle) {
  for (device = device_list; device; device = device->next) {
    if (!device->mounted() || !device->has_names()) continue;
    if (system_params.ObeySearchDevice[1] && (device->flags & kDeviceNotSearchable)) continue;
    handle = device->type->open_file(device, name.c_str(), flags);
    if (handle >= 0) return true;
    DeviceError error = device->type->last_error(device);
    if (error != DeviceError::undefinedfilename) return raise_device_error(error);
  }
  return raise_error(PsError::undefinedfilename);
}

bool open_on_device(device_entry* found, const char* name, int32_t flags, device_entry*& device,
                    int32_t& handle) {
  // A device either has names, or is itself one file.
  if (!found || !found->mounted() || found->has_names() != (name != nullptr)) {
    return raise_error(PsError::undefinedfilename);
  }
  device = found;
  handle = device->type->open_file(device, name, flags);
  return handle >= 0 || device_error_to_ps(device);
}

bool open_device_file(const DeviceFilename& parts, int32_t flags, bool append,
                      device_entry*& device, int32_t& handle) {
  const bool named = parts.kind != DeviceFilename::device_only;
  const char* file = named ? parts.file.c_str() : nullptr;
  bool opened = parts.kind == DeviceFilename::file_only
                    ? open_somewhere(parts.file, flags, device, handle)
                    : open_on_device(device_find(parts.device), file, flags, device, handle);
  int64_t end = 0;
  if (!opened || !append || !named || device->type->seek_file(device, handle, &end, Whence::end)) {
    return opened;
  }
  // Fetched before close_file can replace it. The handle has no record yet, so it must be closed
  // here.
  DeviceError error = device->type->last_error(device);
  device->type->close_file(device, handle);
  return raise_device_error(error);
}

file_record* find_reusable() {
  for (file_record* file = file_lists[vm->global]; file; file = file->next) {
    if (file->save_level < vm->save_level) break;
    // Global records outlast a restore to an inner level, so the list may hold some with a level
    // above the current one; the equality test passes over them.
    if ((file->flags & kFileReusable) && !file->open() && file->save_level == vm->save_level) {
      return file;
    }
  }
  return nullptr;
}

// Every reusable record gets this much room for its name, so a later, longer one fits too:
// file_open_named lets through 2047 characters at most, 2048 with the terminator.
constexpr size_t kReusableNameSize = 2048 + 1;

// A record for a file that the device has opened; a closed one again where the job allows it.
file_record* record_for(const std::string& name, bool reusable) {
  file_record* file = reusable ? find_reusable() : nullptr;
  bool linked = file != nullptr;
  if (!file) {
    file = file_record_new();
    uint8_t* text = file ? vm_alloc_bytes(reusable ? kReusableNameSize : name.size() + 1) : nullptr;
    if (!text) return nullptr;
    file->name = reinterpret_cast<const char*>(text);
  }
  char* text = const_cast<char*>(file->name);
  std::memcpy(text, name.c_str(), name.size() + 1);
  // The reset below wipes the link too. For a record that is already in the list it must be put
  // back, or the records behind it would be lost.
  file_record* next = file->next;
  *file = file_record{};
  file->name = text;
  file->name_length = static_cast<uint16_t>(name.size());
  file->line_number = 1;
  file->stream_dict = ps_null();
  file->save_level = static_cast<uint16_t>(vm->save_level);
  file->next = next;
  if (!linked) file_record_link(file);
  return file;
}

}  // namespace

size_t file_name_room(const file_record& file) {
  return file.flags & kFileReusable ? kReusableNameSize : size_t{file.name_length} + 1;
}

void close_all_files() {
  Closing for_good(ClosingFiles::for_good);
  // Save levels are never negative, so -1 takes every record off.
  for (file_record*& list : file_lists) drop_list(list, -1);
  forget_next_job();
}

bool file_open_named(std::string_view name, int32_t open_flags, uint32_t direction, bool append,
                     bool reusable, ps_object& result) {
  if (name.size() >= 2048) return raise_error(PsError::limitcheck);
  const DeviceFilename parts = parse_device_filename(name);
  if (parts.kind == DeviceFilename::too_long) return raise_error(PsError::rangecheck);
  if (parts.kind == DeviceFilename::empty) return raise_error(PsError::undefinedfilename);
  // Names such as %stdin% look like a bare device; they reach the standard files only if no device
  // has that name.
  if (parts.kind == DeviceFilename::device_only && !device_find(parts.device)) {
    return open_standard_file(parts.device, direction, result);
  }
  device_entry* device = nullptr;
  int32_t handle = -1;
  return open_device_file(parts, open_flags, append, device, handle) &&
         file_adopt(device, handle, parts.file, direction, reusable, result);
}

bool file_adopt(device_entry* device, int32_t handle, const std::string& name, uint32_t direction,
                bool reusable, ps_object& result) {
  file_record* file = record_for(name, reusable);
  if (!file) {
    device->type->close_file(device, handle);
    return false;
  }
  file->flags = kFileReal | kFileOpen | direction;
  if (reusable) file->flags |= kFileReusable;
  if (device->flags & kDeviceLineFlush) file->flags |= kFileLineFlush;
  file->methods = &device_file_methods;
  file->device = device;
  file->handle = handle;
  if (!file->methods->init(file, nullptr, nullptr)) {
    // The record is in the list already; without the open flag a restore won't try to close it
    // again.
    file->flags &= ~kFileOpen;
    device->type->close_file(device, handle);
    return raise_error(PsError::VMerror);
  }
  result = file_object(file, vm->global);
  return true;
}

void init_files_and_devices() {
  init_standard_files();
  init_standard_devices();
  // Both lists are emptied without closing anything, so this belongs before the first file is
  // opened; later on, open files would be lost from them.
  file_lists[0] = file_lists[1] = nullptr;
  forget_closed_filters(-1);
  forget_procedure_buffers();
  set_purge_action(PurgeAction::reusable_streams, rsd_purge_for_memory);
  rsd_delete_all_files();
}

}  // namespace rip
