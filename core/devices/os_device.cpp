// The os device: files in a folder of the operating system.
//
// Names lie behind the parameter `Prefix`; while it is empty, behind the program's data folder. A
// name that is not found is looked for again without regard to case, because jobs and resources
// come from systems that don't tell cases apart. Behind a double '/', in the prefix too, names are
// taken as they are: that spares a large folder the search.
#include "core/devices/os_device.h"

#include <algorithm>
#include <map>
#include <new>
#include <string>
#include <vector>

#include "core/devices/builtin_devices.h"
#include "core/devices/device_stubs.h"
#include "core/devices/paging_file.h"
#include "core/devices/wildcard.h"
#include "core/host_services.h"
#include "core/interp/errors.h"
#include "framework/dv_paths.h"
#include "framework/file_mapping.h"
#include "framework/paths.h"
#include "framework/ps_path.h"
#include "platform/files.h"
#include "platform/process.h"

namespace rip {

namespace {

constexpr int32_t kTickInterval = 17;
constexpr int kDeepestFolder = 32;
constexpr uint32_t kBlockSize = 1024;

// One for each mounted device, kept in its `private_data`. `error` is the reason that the latest
// method left for last_error, and `next_param` is the cursor of an enumeration of parameters.
struct OsDevice {
  std::string prefix;
  DeviceError error = DeviceError::none;
  size_t next_param = 0;
};

// The position is kept here because the platform's reads and writes take an explicit offset. A
// closed file leaves its place in the list, to be used again.
struct OpenFile {
  platform::File file;
  int64_t position = 0;
  uint16_t generation = 0;  // tells a handle from older ones for the same place
};
std::vector<OpenFile> open_files;

// Kept apart from the devices, so an owner can be entered before its device is mounted. The
// pointers are not owned.
std::map<std::string, OsDeviceOwner*, std::less<>> owners;

OsDeviceOwner* owner_of(device_entry* device) {
  auto found = device->name ? owners.find(device->name) : owners.end();
  return found == owners.end() ? nullptr : found->second;
}

OsDevice& self(device_entry* device) {
  return *static_cast<OsDevice*>(device->private_data);
}

DeviceError device_error(platform::Error error) {
  switch (error) {
    case platform::Error::none:
      return DeviceError::none;
    case platform::Error::not_found:
      return DeviceError::undefinedfilename;
    case platform::Error::exists:
    case platform::Error::access:
    case platform::Error::busy:
      return DeviceError::invalidaccess;
    case platform::Error::too_many:
    case platform::Error::no_memory:
      return DeviceError::limitcheck;
    case platform::Error::invalid:
      return DeviceError::undefinedfilename;
    default:
      return DeviceError::ioerror;
  }
}

// Keeps the reason; the answer of a method that gives 0 or -1.
int32_t outcome(device_entry* device, platform::Error error) {
  // Success is stored as well, so an old reason doesn't outlive the next call that works.
  self(device).error = device_error(error);
  return error == platform::Error::none ? 0 : -1;
}
int32_t refuse(device_entry* device, DeviceError error) {
  self(device).error = error;
  return -1;
}

// Where the file is, or would be made.
std::string path_of(device_entry* device, std::string_view name, PathUse use = PathUse::search) {
  std::string prefix = self(device).prefix;
  if (FwFileIsAbsolute(prefix)) {
    // A double slash at the end of the prefix is handed on as a slash before the name: with the
    // prefix "/data//", the name "fonts/a" goes in as "/fonts/a".
    return NativePathBelow(prefix, (prefix.ends_with("//") ? "/" : "") + std::string(name), use);
  }
  // A prefix that is not absolute ends in a slash from here on, so the name can simply be put
  // behind it.
  FwPsPathEnsureTrailingSlash(prefix);
  if (prefix.starts_with('%')) return BuildNativePathEx(prefix, name, true, use);
  return NativePathBelow(host_services.data_folder, prefix + std::string(name), use);
}

std::string folder_of(device_entry* device) {
  return path_of(device, "");
}

// ---------------------------------------------------------------- open files

int32_t handle_of(size_t place) {
  // The low 16 bits are the place and the 15 above them the generation: place 3 in generation 2
  // gives 0x20003. The mask keeps the sign bit clear, since a negative number means failure to the
  // callers.
  return static_cast<int32_t>((open_files[place].generation & 0x7fffu) << 16 | place);
}

OpenFile* file_of(device_entry* device, int32_t handle) {
  size_t place = static_cast<uint32_t>(handle) & 0xffff;
  // A place that has been used again has another generation, so a handle kept from before its file
  // was closed is refused instead of reaching the new file.
  if (handle >= 0 && place < open_files.size() && open_files[place].file.is_open() &&
      handle_of(place) == handle) {
    return &open_files[place];
  }
  refuse(device, DeviceError::ioerror);
  return nullptr;
}

// PostScript has no other way to make a folder than to put a file into it.
void make_folders_for(const std::string& path) {
  // The search begins at 1 to pass over the slash of the root. For "/a/b/c.ps" this makes "/a" and
  // then "/a/b", but nothing for the last part. Results are ignored because folders that exist
  // already fail too; the caller's second attempt shows whether it helped.
  for (size_t slash = path.find('/', 1); slash != std::string::npos;
       slash = path.find('/', slash + 1)) {
    static_cast<void>(platform::make_folder(path.substr(0, slash)));
  }
}

unsigned platform_flags(int32_t flags) {
  unsigned result = 0;
  if (flags & kOpenRead) result |= platform::kRead;
  if (flags & kOpenWrite) result |= platform::kWrite;
  if (flags & kOpenBoth) result |= platform::kRead | platform::kWrite;
  if (flags & kOpenCreate) result |= platform::kCreate;
  if (flags & kOpenTruncate) result |= platform::kTruncate;
  if (flags & kOpenExclusive) result |= platform::kExclusive;
  return result;
}

// Gives the size of the list when no place is free, which os_open takes as the sign to add one.
size_t free_place() {
  return static_cast<size_t>(
      std::ranges::find_if(open_files, [](const OpenFile& open) { return !open.file.is_open(); }) -
      open_files.begin());
}

// Other files may be opened and closed meanwhile.
bool is_tried_again() {
  // False, which ends the caller's loop, when waiting is forbidden, when the host has no such
  // function, or when the host gives up.
  return WritesWithoutWaiting::count == 0 && host_services.wait_on_full_disk &&
         host_services.wait_on_full_disk();
}

// What has ended the wait for room is not the disk's fault.
int32_t outcome_of_wait(device_entry* device, platform::Error error) {
  // A disk that is still full is reported as an interrupt if one is pending, and otherwise as
  // ioerror by way of device_error.
  return error == platform::Error::no_space && !poll_interrupt()
             ? refuse(device, DeviceError::interrupt)
             : outcome(device, error);
}

int32_t os_open(device_entry* device, const char* name, int32_t flags) {
  if (!name || !*name) return refuse(device, DeviceError::undefinedfilename);
  // Jobs leave some to the program, which goes on with its pages and settings meanwhile.
  const size_t most = std::min<size_t>(0xffff, platform::most_open_files() / 4 * 3);
  // The lowest free place reaches the limit only when all places below it are in use. If the
  // platform allows 256 open files, `most` is 192. The bound of 0xffff keeps a place within its 16
  // bits of the handle.
  if (free_place() >= most) return refuse(device, DeviceError::limitcheck);

  std::string path = path_of(device, name, flags & kOpenCreate ? PathUse::create : PathUse::search);
  platform::File file;
  platform::Error error;
  do {
    error = platform::open_file(path, platform_flags(flags), file);
    // Folders are made only after an attempt has failed, so the usual case costs a single call.
    // The second result replaces the first and may itself be a full disk, which the loop then
    // handles.
    if (error == platform::Error::not_found && (flags & kOpenCreate)) {
      make_folders_for(path);
      error = platform::open_file(path, platform_flags(flags), file);
    }
  } while (error == platform::Error::no_space && is_tried_again());
  if (error != platform::Error::none) return outcome_of_wait(device, error);

  // Looked up again, because the wait for room may have let other files take or leave places since
  // the check above.
  const size_t place = free_place();
  if (place == open_files.size()) open_files.emplace_back();
  // The reference is taken after the list has grown, since growing may move the elements.
  OpenFile& slot = open_files[place];
  slot.file = std::move(file);
  slot.position = 0;
  // This makes the handles given out earlier for this place invalid.
  ++slot.generation;
  self(device).error = DeviceError::none;
  return handle_of(place);
}

int32_t os_read(device_entry* device, int32_t handle, uint8_t* buffer, int32_t size) {
  OpenFile* open = file_of(device, handle);
  if (!open) return -1;
  size_t got = 0;
  platform::Error error = platform::read_at(open->file, open->position, buffer,
                                            static_cast<size_t>(std::max(size, 0)), got);
  if (outcome(device, error) < 0) return -1;
  // Moves by what was read, not by what was asked for, so the next read goes on in the right place
  // after a short one.
  open->position += static_cast<int64_t>(got);
  return static_cast<int32_t>(got);
}

int32_t os_write(device_entry* device, int32_t handle, const uint8_t* buffer, int32_t size) {
  // The host is asked once before the first attempt, even when the disk has room as far as this
  // code knows. Its refusal counts as an interrupt, and nothing has been written by then.
  if (WritesWithoutWaiting::count == 0 && host_services.wait_for_disk_space &&
      !host_services.wait_for_disk_space()) {
    return refuse(device, DeviceError::interrupt);
  }
  for (;;) {
    // Looked up anew in each round: while the host waits, the file may be closed, or the list may
    // grow and move its elements.
    OpenFile* open = file_of(device, handle);
    if (!open) return -1;
    platform::Error error = platform::write_at(open->file, open->position, buffer,
                                               static_cast<size_t>(std::max(size, 0)));
    // The position has not moved yet, so the next round writes the whole buffer again at the same
    // offset, over whatever part got there.
    if (error == platform::Error::no_space && is_tried_again()) continue;
    if (outcome_of_wait(device, error) < 0) return -1;
    open->position += size;
    return size;
  }
}

int32_t os_close(device_entry* device, int32_t handle) {
  OpenFile* open = file_of(device, handle);
  return open ? outcome(device, open->file.close()) : -1;
}

// Answers 1 or 0, not 0 or -1 as the methods that use outcome directly. `position` is an offset on
// the way in and the resulting absolute position on the way out.
int32_t os_seek(device_entry* device, int32_t handle, int64_t* position, Whence whence) {
  OpenFile* open = file_of(device, handle);
  if (!open) return 0;
  // Stays 0 when the offset counts from the start of the file.
  int64_t base = 0;
  if (whence == Whence::current) base = open->position;
  if (whence == Whence::end && outcome(device, platform::file_size(open->file, base)) < 0) return 0;
  int64_t target;
  // From position 100, an offset of -30 gives 70, while -130 would give -30 and is refused. A
  // refusal leaves both the file's position and the caller's number as they were. There is no
  // upper check against the size, so a position behind the end is accepted.
  if (__builtin_add_overflow(base, *position, &target) || target < 0) {
    refuse(device, DeviceError::ioerror);
    return 0;
  }
  open->position = target;
  *position = target;
  self(device).error = DeviceError::none;
  return 1;
}

int32_t os_bytes(device_entry* device, int32_t handle, int64_t* count, Bytes which) {
  OpenFile* open = file_of(device, handle);
  int64_t size = 0;
  // What is left is held at 0, because a seek may have gone behind the end: with size 100 and
  // position 140 the answer is 0, not -40.
  if (!open || outcome(device, platform::file_size(open->file, size)) < 0) return 0;
  *count = which == Bytes::total ? size : std::max<int64_t>(size - open->position, 0);
  return 1;
}

int32_t os_ioctl(device_entry* device, int32_t handle, int32_t code, void* /*argument*/) {
  OpenFile* open = file_of(device, handle);
  if (!open) return -1;
  // Other codes do nothing and succeed, provided that the handle is valid.
  return code == kControlSync ? outcome(device, platform::sync_file(open->file)) : 0;
}

// ---------------------------------------------------------------- names

int32_t os_status(device_entry* device, const char* name, file_status_record* status) {
  platform::FileInfo info;
  if (outcome(device, platform::stat_path(path_of(device, name), info)) < 0) return -1;
  // To a job only files have names, so a folder is reported as if nothing were there.
  if (info.is_folder) return refuse(device, DeviceError::undefinedfilename);
  auto seconds = [](int64_t nanoseconds) {
    // Whole seconds, held within 31 bits: 1'500'000'000 nanoseconds give 1, and a negative time
    // gives 0.
    return static_cast<uint32_t>(std::clamp<int64_t>(nanoseconds / 1'000'000'000, 0, 0x7fffffff));
  };
  *status = {static_cast<uint64_t>(info.size), seconds(info.accessed), seconds(info.modified),
             seconds(info.changed)};
  return 0;
}

// Goes through the tree below `folder`, a native path, while `before` is the same place as
// PostScript names it. The two are carried along separately because a leaf may have different
// names on disk and in the job.
void collect_names(const std::string& folder, const std::string& before, std::string_view pattern,
                   int depth, std::vector<std::string>& names) {
  static_cast<void>(platform::list_folder(folder, [&](std::string_view leaf) {
    // Only the name that the job sees uses the mapped form. The path below keeps the leaf as it is
    // on disk, or it would not be found.
    const std::string* mapped = KnownPsName(leaf, GetVolumeNameKind(folder));
    std::string element(mapped ? *mapped : leaf);
    // A slash or backslash inside a single element is escaped, so that it isn't taken for the
    // border between two folders.
    bool plain = element.find_first_of("/\\") == std::string::npos;
    std::string name = before + (plain ? element : FwPsPathEscaped(element));
    std::string path = folder + "/" + std::string(leaf);
    platform::FileInfo info;
    // An entry whose information can't be had, such as a link that leads nowhere, is left out and
    // the listing goes on.
    if (platform::stat_path(path, info) != platform::Error::none) return;
    if (!info.is_folder) {
      if (wildcard_match(pattern, name)) names.push_back(name);
      return;
    }
    // A link to a folder may lead round in a circle.
    platform::FileInfo itself;
    // The first call has told what the link leads to, and this one asks about the entry itself. A
    // link to a file is therefore listed, while one to a folder is not entered. When in doubt the
    // entry counts as a link.
    bool link = platform::stat_path(path, itself, false) != platform::Error::none || itself.is_link;
    if (!link && depth < kDeepestFolder) {
      collect_names(path, name + "/", pattern, depth + 1, names);
    }
  }));
}

// A pattern is matched against whole names, folders and all, as the language has it. What stands
// before its first wildcard says where to look, and is given back as it was written.
void* os_start_list(device_entry* device, const char* text) {
  std::string_view pattern = text ? text : "";
  size_t wild = std::min(pattern.find_first_of("*?\\"), pattern.size());
  size_t slash = pattern.substr(0, wild).rfind('/');
  std::string before(pattern.substr(0, slash == std::string_view::npos ? 0 : slash + 1));

  auto* list = new (std::nothrow) DeviceFileList;
  if (!list) {
    refuse(device, DeviceError::limitcheck);
    return nullptr;
  }
  collect_names(path_of(device, before), before, pattern, 0, list->names);
  // Filtered after the search, so the owner is asked only about names that match the pattern.
  if (const OsDeviceOwner* owner = owner_of(device); owner && !UnfilteredListing::count) {
    std::erase_if(list->names, [&](const std::string& name) { return !owner->lists(name); });
  }
  self(device).error = DeviceError::none;
  return list;
}

int32_t os_rename(device_entry* device, const char* from, const char* to) {
  std::string target = path_of(device, to, PathUse::create);
  platform::Error error = platform::rename_path(path_of(device, from), target);
  // Here the folder of the target may be missing, so it is made and the renaming tried once more.
  // If it is the source that is missing, the second attempt fails in the same way and its error is
  // the one reported.
  if (error == platform::Error::not_found) {
    make_folders_for(target);
    error = platform::rename_path(path_of(device, from), target);
  }
  return outcome(device, error);
}

int32_t os_delete(device_entry* device, const char* name) {
  return outcome(device, platform::delete_file(path_of(device, name)));
}

// ---------------------------------------------------------------- the device itself

int32_t os_init(device_entry* device) {
  // The memory has `private_size` bytes and belongs to the device layer, so the object is
  // constructed in place. os_dismount ends its life without freeing the memory.
  new (device->private_data) OsDevice;
  return 0;
}

int32_t os_dismount(device_entry* device) {
  self(device).~OsDevice();
  return 0;
}

ParamResult os_set_param(device_entry* device, const device_param* param) {
  OsDeviceOwner* owner = owner_of(device);
  if (param->key() != "Prefix") return owner ? owner->set_param(*param) : ParamResult::ignored;
  if (param->value_type != ParamType::string) return ParamResult::wrong_type;
  self(device).prefix = param->text();
  // Comes before the owner is told, and after the new prefix is stored, since folder_of reads it.
  // Files in use are locked and survive this.
  if (device == device_find("tmp")) delete_stale_paging_files(folder_of(device));
  if (owner) owner->folder_changed(folder_of(device));
  return ParamResult::accepted;
}

std::vector<std::string_view> param_names(device_entry* device) {
  std::vector<std::string_view> names = {"Prefix", "Type"};
  if (const OsDeviceOwner* owner = owner_of(device)) {
    std::ranges::copy(owner->param_names(), std::back_inserter(names));
  }
  return names;
}

int32_t os_start_param(device_entry* device) {
  // os_get_param goes on from here, one name for each call without a name, up to the count
  // returned below.
  self(device).next_param = 0;
  return static_cast<int32_t>(param_names(device).size());
}

ParamResult os_get_param(device_entry* device, device_param* param) {
  OsDevice& os = self(device);
  // Without a name the caller is enumerating and gets the next one, then its value below as if it
  // had asked by name. The vector ends with this call, but the characters don't: they are literals
  // or belong to the owner.
  if (!param->name) {
    std::vector<std::string_view> names = param_names(device);
    if (os.next_param >= names.size()) return ParamResult::ignored;
    param->name = names[os.next_param].data();
    param->name_length = static_cast<int32_t>(names[os.next_param++].size());
  }
  std::string_view name = param->key();
  std::string_view text;
  if (name == "Prefix") {
    text = os.prefix;
  } else if (name == "Type") {
    text = "FileSystem";
  } else {
    return owner_of(device) ? owner_of(device)->get_param(*param) : ParamResult::ignored;
  }
  param->value_type = ParamType::string;
  // Points into the device's own prefix or a literal without a copy, so a prefix has to be used
  // before it is set again.
  param->value.string = text.data();
  param->length = static_cast<int32_t>(text.size());
  return ParamResult::accepted;
}

int32_t os_status_device(device_entry* device, device_status_record* status) {
  platform::DiskSpace space;
  if (outcome(device, platform::disk_space(folder_of(device), space)) < 0) return -1;
  *status = {kBlockSize, space.total, space.free};
  return 0;
}

int32_t os_tickle(device_type* type, int32_t depth) {
  // Set before the host is called, so that os_tick_again_soon can shorten it from within the tick.
  // Set afterwards, it would undo that.
  type->tick_countdown = kTickInterval;
  int32_t result = host_services.tick ? host_services.tick(depth == 0) : kTickleDone;
  if (result == kTickleAgain) type->tick_countdown = 0;
  return result;
}

}  // namespace

// An empty string stands for no device or one of another type; PagingFile::create relies on this
// to do without %tmp%.
std::string os_device_folder(device_entry* device) {
  return device && device->type == &os_device_type ? folder_of(device) : std::string();
}

void os_tick_again_soon() {
  constexpr int32_t kSoon = 2;
  // Only ever shortens the wait: 17 becomes 2, but 1 stays 1.
  os_device_type.tick_countdown = std::min(os_device_type.tick_countdown, kSoon);
}

void os_begin_sync(device_entry* device, int32_t handle) {
  // The ioctl method tells whether the device is of this kind, which must be known before file_of
  // takes its private data for an OsDevice.
  const OpenFile* open = device->type->ioctl == os_ioctl ? file_of(device, handle) : nullptr;
  if (open) platform::begin_sync(open->file, 0, open->position);
}

platform::File os_another_opening(device_entry* device, int32_t handle) {
  const OpenFile* open = device->type->ioctl == os_ioctl ? file_of(device, handle) : nullptr;
  return open ? platform::another_opening(open->file) : platform::File();
}

void set_os_device_owner(std::string_view name, OsDeviceOwner* owner) {
  // A second owner for the same name replaces the first. The object must outlive its use here.
  owners[std::string(name)] = owner;
}

// The double slash has names taken as they are, without the search that ignores case. The OsDevice
// is allocated here rather than by the device layer, so the destructor deletes it.
PrivateOsDevice::PrivateOsDevice(const std::string& folder)
    : entry_{os_device_type.flags, nullptr, &os_device_type, new OsDevice{folder + "//"}, nullptr} {
}

PrivateOsDevice::~PrivateOsDevice() {
  delete &self(&entry_);
}

// Aborting a file is the same as closing it, so what was written stays on the disk.
constinit device_type os_device_type = {
    .device_number = 0,
    .flags = kDeviceHasNames | kDeviceWriteable,
    .private_size = sizeof(OsDevice),
    .tick_countdown = kTickInterval,
    .tickle = os_tickle,
    .last_error = [](device_entry* device) { return self(device).error; },
    .init_device = os_init,
    .open_file = os_open,
    .read_file = os_read,
    .write_file = os_write,
    .close_file = os_close,
    .abort_file = os_close,
    .seek_file = os_seek,
    .bytes_file = os_bytes,
    .status_file = os_status,
    .start_file_list = os_start_list,
    .next_file_list = DeviceFileList::next,
    .end_file_list = DeviceFileList::end,
    .rename_file = os_rename,
    .delete_file = os_delete,
    .set_param = os_set_param,
    .start_param = os_start_param,
    .get_param = os_get_param,
    .status_device = os_status_device,
    .dismount_device = os_dismount,
    .buffer_size = [](device_entry*) { return -1; },
    .ioctl = os_ioctl,
    .spare = [](device_entry*) { return -1; },
};

}  // namespace rip
