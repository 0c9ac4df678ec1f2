// The record behind every PostScript file object, and the buffer that all its bytes pass through.
//
// Files on devices, standard files and filters differ only in their methods, and a method runs once
// for each buffer. A file object carries the record's generation in its length: when the two
// differ, or the record is not open, the object stands for a closed file.
#pragma once

#include <string_view>

#include "core/interp/errors.h"
#include "core/interp/object.h"

namespace rip {

struct device_entry;
struct file_record;
class FilterCodec;

enum FileFlag : uint32_t {
  kFileEof = 0x01,
  kFileInput = 0x02,
  kFileOutput = 0x04,
  kFileOpen = 0x08,
  kFileStandard = 0x10,
  kFileEdit = 0x20,
  kFileReal = 0x40,  // opened by name on a device
  kFileFilter = 0x80,
  kFileLineFlush = 0x100,  // writes its buffer at every line end
  kFileIoError = 0x200,    // what looked like the end of the data was a failure
  kFileKeepOpen = 0x800,   // stays open at its end and when it is closed
  kFileReadData = 0x1000,  // the buffer of a file on a device holds what was read from it
  kFileAfterCr = 0x2000,   // the last byte taken was a carriage return
  kFileSkipLf = 0x4000,    // a line ended at a carriage return; a line feed that follows is no data
  kFileReusable = 0x8000,  // opened with '&': the record is taken again once it is closed
  kFileReusableStream = 0x10000,
  kFileFraming = 0x20000,  // a section of the file underneath
  kFileCompressing = 0x40000,
  kFileClosing = 0x100000,  // the next encode call is the last
  kFileOwnsUnderlying = 0x200000,
  kFileBusy = 0x400000,        // its codec is running
  kFilePrivate = 0x800000,     // a string or procedure that one filter has underneath
  kFileOfJob = 0x1000000,      // the program that somebody has sent to be printed
  kFileOfSystem = 0x2000000,   // one whose strings no job may change
  kFileOfJobs = 0x4000000,     // the job's own, and others may follow in it
  kFileGivesData = 0x8000000,  // ... and somebody takes data from it now
};

// Functions that answer bool give true for success. After a failure the caller returns what
// `last_error` answers: it raises the error that explains it.
struct file_methods {
  // Reads the next block and takes its first byte; -1 at the end of the data, and with
  // kFileIoError after a failure.
  int (*fill)(file_record* file);
  // Takes a byte that the buffer has no room for, or a line end that must go out at once.
  bool (*flush)(int byte, file_record* file);
  // Makes a fresh record ready. For a filter: `parameters` null means that they lie on the operand
  // stack below the filter's name, and `consumed` counts those taken.
  bool (*init)(file_record* file, const ps_object* parameters, int* consumed);
  bool (*close)(file_record* file);                            // output has been flushed before
  void (*dispose)(file_record* file);                          // frees the buffer and the codec
  bool (*bytes_available)(file_record* file, int64_t* count);  // what can be read without waiting
  bool (*reset)(file_record* file);                            // drops what was read ahead
  bool (*position)(file_record* file, int64_t* position);
  // Output has been flushed before. What was read ahead goes, unless the position can't be taken:
  // then the file stays as it was.
  bool (*set_position)(file_record* file, int64_t position);
  bool (*flush_buffer)(file_record* file);  // output: write it; input: skip to the end
  bool (*last_error)(file_record* file);    // always false
};

struct file_record {
  // What the inline functions below touch. Reading and writing count on their own, so that on a
  // file open for both a change of direction finds nothing left and ends up in a method.
  uint8_t* pointer;  // the next byte to read, or the next free place
  int32_t count;     // bytes not read yet
  int32_t room;      // bytes that may be written before `flush` must run; it needs one place more
  uint32_t flags;
  int32_t line_number;  // from 1; -k when line k-1 has just ended
  const file_methods* methods;

  uint8_t* buffer;
  int32_t buffer_size;
  int32_t last_fill;  // bytes that the last fill brought; less `count`, what can be given back
  int32_t further;    // bytes in the buffer behind `count`: the next job begins there, perhaps
  int32_t handle;     // the device's handle of an open file
  int32_t state;      // of an editor, a filter, or a file of jobs
  uint16_t generation;
  uint16_t underlying_generation;
  device_entry* device;
  file_record* underlying;  // what a filter reads from or writes to
  int32_t users;            // open filters that have this file underneath
  FilterCodec* codec;
  file_record* next;  // in the list of its VM

  const char* name;  // without the device part; a standard file's with its percent sign
  uint16_t name_length;
  uint16_t save_level;    // at which the record was filled in
  PsError error_code;     // the last failure of a filter; none when there was none
  uint8_t held_bytes[2];  // filters: the byte held back for the next fill, and the place after it
  ps_object stream_dict;  // a filter's parameters, or null

  bool open() const { return flags & kFileOpen; }
  bool is_input() const { return flags & kFileInput; }
  bool is_output() const { return flags & kFileOutput; }
  bool is_filter() const { return flags & kFileFilter; }
  std::string_view text() const { return {name, name_length}; }
};

constexpr int kFileEnd = -1;

// ---------------------------------------------------------------- bytes

// The next byte, or -1 at the end of the data and after a failure.
inline int file_getc(file_record* file) {
  if (file->count <= 0) return file->methods->fill(file);
  --file->count;
  return *file->pointer++;
}

// Gives back the byte that was just taken; one is always possible.
void file_reopen_for_ungetc(file_record* file);
inline void file_ungetc(file_record* file) {
  if (!file->open()) return file_reopen_for_ungetc(file);
  ++file->count;
  --file->pointer;
}

[[nodiscard]] inline bool file_putc(int byte, file_record* file) {
  if (file->room <= 0 || (byte == '\n' && (file->flags & kFileLineFlush))) {
    return file->methods->flush(byte, file);
  }
  --file->room;
  *file->pointer++ = static_cast<uint8_t>(byte);
  return true;
}

// Makes sure that there is a byte to read; false at the end of the data and after a failure.
[[nodiscard]] bool file_fill_if_empty(file_record* file);
// Before data are read: the second half of a line end that the scanner has left is none.
void file_skip_line_feed(file_record* file);
// Hands over up to `size` bytes where they lie in the buffer; false when there are none.
[[nodiscard]] bool file_get_bytes(file_record* file, int32_t size, uint8_t*& bytes, int32_t& count);
// Room for up to `size` bytes, to be filled at once; false when the buffer could not be written.
[[nodiscard]] bool file_get_write_space(file_record* file, int32_t size, uint8_t*& bytes,
                                        int32_t& count);
[[nodiscard]] bool file_write(file_record* file, std::string_view bytes);

// ---------------------------------------------------------------- file objects

constexpr uint16_t kGenerationMask = 0x7fff;

inline bool file_is_live(const ps_object& object) {
  return ((object.length ^ object.file->generation) & kGenerationMask) == 0 && object.file->open();
}
// The object for an open record: read-only for input, unlimited for output.
ps_object file_object(file_record* file, bool global);

// Opens "%device%name", a plain name, "%device%" or a standard file. `direction` is kFileInput,
// kFileOutput or both, `open_flags` those of DeviceOpenFlag.
[[nodiscard]] bool file_open_named(std::string_view name, int32_t open_flags, uint32_t direction,
                                   bool append, bool reusable, ps_object& result);
// A file of what the device has opened. Without VM for it that is closed.
[[nodiscard]] bool file_adopt(device_entry* device, int32_t handle, const std::string& name,
                              uint32_t direction, bool reusable, ps_object& result);
// Writes what is buffered and closes; a file that is closed already is no error.
[[nodiscard]] bool file_close_object(const ps_object& object);

bool file_is_seekable(file_record* file);
// The parameters kept with the bottom file of a chain of filters.
ps_object file_stream_dict(const ps_object& object);

// The file that the interpreter is reading, or the closed %invalidfile. Whatever changes the
// files on the execution stack calls currentfile_changed.
ps_object find_current_file();
void currentfile_changed();

// ---------------------------------------------------------------- start-up

// Standard files, the filter table, %null% and %boot%, and the restore hook that closes what was
// opened above the restored level. Ends the program when it fails.
void init_files_and_devices();

// What a restore, or the end of the run, is doing to the files that a job has left open.
enum class ClosingFiles : uint8_t {
  none,
  in_turn,   // procedures behind filters get their last data
  for_good,  // those that the procedures have opened meanwhile, too: no PostScript runs any more
};
extern ClosingFiles closing_files;

}  // namespace rip
