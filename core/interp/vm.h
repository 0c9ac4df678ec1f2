// The state that save copies and restore puts back, and allocation in PostScript VM.
#pragma once

#include "core/interp/object.h"
#include "core/interp/parameters/pdf_params.h"
#include "core/interp/parameters/user_params.h"

namespace rip {

struct saved_slots;

// The image and font hooks.
struct hook_params {
  ps_object objects[4];
  float reals[2];
};

struct vm_context {
  saved_slots* saved;  // in a save record: what was overwritten since, newest first
  int save_level;      // even, 0 to 64
  bool packing;
  ps_object standard_files[3];  // in, out, error; their length is the file's generation
  int32_t gstate_id;            // in a save record: the graphics state that the save pushed
  bool global;                  // where new objects go
  int object_format;
  uint8_t language_level;
  bool color_extension;
  bool composite_fonts;
  bool setcmykcolor_redefined;
  user_params user;
  pdf_params pdf;
  hook_params hooks;
  name_record* cached_names;  // names whose definition cache was filled at this level
};

struct save_record {
  vm_context context;
};

constexpr int kServerLevel = 2;  // of the server loop, and of jobs that have left their save
constexpr int kJobLevel = 4;     // inside the save around a job: the last that covers global VM
constexpr int kHighestLevel = 64;
extern save_record save_records[kHighestLevel / 2];  // that of the save made at level L is L / 2

extern vm_context* vm;

// Uninitialised objects or bytes in the current VM; null with VMerror pending.
[[nodiscard]] ps_object* vm_alloc_objects(size_t count);
[[nodiscard]] uint8_t* vm_alloc_bytes(size_t count);

// The object over them, with the current VM's global bit and stamp and unlimited access.
[[nodiscard]] bool make_array(size_t length, ps_object& array);    // elements null
[[nodiscard]] bool make_string(size_t length, ps_object& string);  // bytes 0
[[nodiscard]] bool make_string(const char* text, size_t length, ps_object& string);
[[nodiscard]] bool make_long_string(uint32_t length, ps_object& string);  // bytes 0

// The flags of what is made or saved now: global bit and save-level stamp.
inline uint8_t vm_flags(bool global) {
  // Global VM is restored at the job level only, so that what is saved once above it is never saved
  // again: its stamp is higher than any level.
  constexpr uint8_t kSavedForJob = 0xfe;
  int level = vm->save_level;
  if (!global) return static_cast<uint8_t>(level);
  return ps_object::kGlobal | (level >= kJobLevel ? kSavedForJob : static_cast<uint8_t>(level));
}

// Makes FontDirectory in systemdict the one of the VM that is selected.
void font_directory_follow_vm();

inline void set_vm_mode(bool global) {
  if (vm->global == global) return;
  vm->global = global;
  font_directory_follow_vm();
}

// Selects global or local VM for as long as it lives.
class VmMode {
 public:
  explicit VmMode(bool global) : saved_(vm->global) { set_vm_mode(global); }
  ~VmMode() { set_vm_mode(saved_); }
  VmMode(const VmMode&) = delete;
  VmMode& operator=(const VmMode&) = delete;

 private:
  bool saved_;
};

// Called before elements of an array, a dictionary or a gstate object in VM are overwritten.
[[nodiscard]] bool save_objects_before_write(ps_object* first, size_t count, bool global);
[[nodiscard]] bool save_dict_before_write(dict_body* body);
[[nodiscard]] bool save_gstate_before_write(gstate_record* gstate, bool global);

// Puts back what was overwritten between the save at `level` and the next one, newest first. What a
// restore to `target` frees needs nothing put back but must let go of what it holds.
void put_back_saved_slots(int level, int target);

// Back to the VM of the start: level 0, local, everything at its default.
void vm_context_init();

// What native code keeps about PostScript memory it lets go here. Hooks run in the order of their
// registration, before the memory is freed; `level` is the save level that is restored to.
using RestoreHook = bool (*)(int level);
void register_restore_hook(RestoreHook hook);
[[nodiscard]] bool run_restore_hooks(int level);

}  // namespace rip
