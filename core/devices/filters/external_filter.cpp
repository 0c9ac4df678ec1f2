// Filters that a device type implements: their names, their channels, and the methods that pass
// the work on.
#include "core/devices/filters/external_filter.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "core/devices/device_params.h"
#include "core/devices/files/file_lists.h"
#include "core/interp/access.h"
#include "core/interp/call_guard.h"
#include "core/interp/dictmatch.h"
#include "core/interp/operators.h"
#include "core/interp/stack.h"
#include "core/interp/string_text.h"
#include "core/interp/vm.h"
#include "memory/mm.h"

namespace rip {

namespace {

// Lets device types act as filters under names that a program registers. A lookup by name builds a
// channel and a table entry; initialising the file then sets up the device, passes it the
// parameters and opens it behind a codec, through which data flows. The device itself fetches or
// delivers the data on the other side with the channel functions, which work on the file below.
// Registrations are a global list, copied before a change so that a restore can bring the old one
// back.
constexpr int32_t kProgramOnly = 128;

struct Registration {
  std::string name;
  int32_t device_number;
  uint32_t direction;
};
std::vector<Registration> registrations;  // the newest last, which is found first

// What a job inside the server's save has changed goes with that save, and the rest with the
// server.
struct Before {
  int level;
  std::vector<Registration> registrations;
};
std::vector<Before> before_changes;

// Copies go back from the innermost level outwards: with some for levels 1 and 2, a return to
// level 0 ends with that of level 1, the older state.
bool take_back_registrations(int level) {
  for (; !before_changes.empty() && before_changes.back().level > level;
       before_changes.pop_back()) {
    registrations = std::move(before_changes.back().registrations);
  }
  return true;
}

// Must run before the list is changed. One copy for each level is enough, as the first holds the
// state before any change there; at level 0 there is nothing to return to. Saves deeper than the
// job's count as the job's, so their restore does not undo a registration.
void keep_registrations() {
  const int level = std::min(vm->save_level, kJobLevel);
  if (level == 0 || (!before_changes.empty() && before_changes.back().level == level)) return;
  before_changes.push_back({level, registrations});
  register_restore_hook(take_back_registrations);
}

// The answer points into the vector and is good only until that changes.
const Registration* find_registration(std::string_view name) {
  for (auto entry = registrations.rbegin(); entry != registrations.rend(); ++entry) {
    if (entry->name == name) return &*entry;
  }
  return nullptr;
}

filter_channel* channel_of(file_record* file) {
  return static_cast<filter_channel*>(file->device);
}

// What filters make of a device's error; unlike a mounted device's it is raised later, by the file.
PsError channel_error(filter_channel* channel) {
  switch (channel->type->last_error(channel)) {
    case DeviceError::invalidaccess:
      return PsError::invalidaccess;
    case DeviceError::limitcheck:
      return PsError::limitcheck;
    case DeviceError::undefinedfilename:
      return PsError::undefined;
    case DeviceError::unregistered:
      return PsError::unregistered;
    case DeviceError::interrupt:
      return PsError::interrupt;
    case DeviceError::VMerror:
      return PsError::VMerror;
    default:
      return PsError::ioerror;
  }
}

// The device type as a codec.
class GenericCodec : public FilterCodec {
 public:
  GenericCodec(filter_channel* channel, int32_t handle, int32_t size)
      : channel_(channel), handle_(handle), size_(size) {}

  int32_t buffer_size() const override { return size_; }
  // The device gets its data itself through the channel, which is why both methods below ignore
  // the file they are handed.
  bool takes_data() const override { return false; }

  PsError decode(file_record* /*source*/, DecodeRun& run) override {
    int32_t got = channel_->type->read_file(channel_, handle_, run.bytes, run.size);
    if (got < 0) return channel_error(channel_);
    run.count = got;
    // A read of 0 bytes is the end of the data, so a device must not answer 0 just because it has
    // nothing yet.
    run.ended = got == 0;
    return PsError::none;
  }

  PsError encode(file_record* /*target*/, EncodeRun& run) override {
    if (run.count == 0) return PsError::none;
    int32_t put = channel_->type->write_file(channel_, handle_, run.bytes, run.count);
    return put < 0 ? channel_error(channel_) : PsError::none;
  }

  bool finish(bool abort) {
    device_type* type = channel_->type;
    return (abort ? type->abort_file : type->close_file)(channel_, handle_) >= 0;
  }

 private:
  filter_channel* channel_;
  int32_t handle_;
  int32_t size_;
};

// Runs what the dictionary says must be installed, and hands its other entries to the device type.
bool pass_parameters(file_record* file, const ps_object& dict) {
  constexpr DictKey kKeys[] = {{sys::Install, {PsType::string}}};
  const ps_object* values[std::size(kKeys)];
  if (!dictmatch(dict, kKeys, values)) return false;
  filter_channel* channel = channel_of(file);
  device_param install{};
  install.name = "Install";
  install.name_length = 7;
  // The program runs only if the device accepts a query for this name, and it runs before any
  // entry is set.
  bool wanted = channel->type->get_param(channel, &install) == ParamResult::accepted;
  if (values[0] && wanted) {
    ps_object program = *values[0];
    program.set_executable(true);
    if (!call_guarded(program)) return false;
  }
  // Install is not left out here: the device is offered it along with the rest.
  return dict_each(dict, [&](const ps_object& key, ps_object& value) {
    return set_one_device_param(channel, key, value);
  });
}

bool generic_init(file_record* file, const ps_object* parameters, int* consumed) {
  filter_channel* channel = channel_of(file);
  // Set before the first call to the device, since the channel functions find the file below
  // through it.
  channel->record = file;
  device_type* type = channel->type;
  if (type->init_device(channel) < 0) return set_filter_error(file, channel_error(channel));
  const ps_object* dict;
  if (!filter_take_dict(file, parameters, consumed, dict)) return false;
  if (dict && !pass_parameters(file, *dict)) return set_filter_error(file, pending_error);
  // Asked only after the parameters are set, so that they can influence the answer; less than 1024
  // is raised to that.
  int32_t size = std::max(type->buffer_size(channel), 1024);
  int32_t handle = type->open_file(channel, nullptr, file->is_input() ? kOpenRead : kOpenWrite);
  if (handle < 0) return set_filter_error(file, channel_error(channel));
  auto* codec = new (std::nothrow) GenericCodec(channel, handle, size);
  if (!codec) {
    // Without a codec, release() has no handle to finish, so the open file must be given up here.
    type->abort_file(channel, handle);
    return set_filter_error(file, PsError::VMerror);
  }
  return filter_install(file, codec);
}

// Ends the device's file, then dismounts, then frees the channel; the first two still need the
// channel. With `device` cleared, a second call does nothing and succeeds. A file whose setup
// failed early has no codec, and only the channel is dealt with.
bool release(file_record* file, bool abort) {
  filter_channel* channel = channel_of(file);
  if (!channel) return true;
  auto* codec = static_cast<GenericCodec*>(file->codec);
  bool closed = !codec || codec->finish(abort);
  static_cast<void>(channel->type->dismount_device(channel));
  external_filter_release(channel);
  file->device = nullptr;
  return closed;
}

bool generic_close(file_record* file) {
  // Closing again succeeds, while closing from within the filter's own work fails and changes
  // nothing.
  if ((file->flags & kFileBusy) || !file->codec) return !file->codec;
  file->flags |= kFileClosing;
  // The outcome is kept for the end: even if the last data cannot be written, the device has to be
  // released.
  bool written = !file->is_output() || filter_flushfile(file);
  file->flags &= ~kFileClosing;
  bool closed = release(file, false);
  // The codec has told its device; the rest is as with every filter, with nothing left to encode.
  filter_detach(file);
  filter_dispose(file);
  file->flags = (file->flags | kFileEof) & ~kFileOpen;
  return written && closed;
}

bool generic_last_error(file_record* file) {
  // A busy file is in the middle of a call to its device, so the channel must outlive it.
  if (!(file->flags & kFileBusy)) static_cast<void>(release(file, true));
  return filter_last_error(file);
}

constexpr file_methods generic_methods(const file_methods& standard) {
  file_methods methods = standard;
  methods.init = generic_init;
  methods.close = generic_close;
  methods.last_error = generic_last_error;
  return methods;
}
const file_methods generic_decode_methods = generic_methods(decode_filter_methods);
const file_methods generic_encode_methods = generic_methods(encode_filter_methods);

}  // namespace

// Null with `error` untouched means that no such filter is available; only a lack of memory sets
// it. `entry` is filled on success alone, and the channel must go back through
// external_filter_release().
filter_channel* external_filter_find(std::string_view name, bool for_job, filter_table_entry& entry,
                                     PsError& error) {
  const Registration* registration = find_registration(name);
  if (!registration || (for_job && registration->device_number == kProgramOnly)) return nullptr;
  device_type* type = device_type_by_number(registration->device_number);
  if (!type) return nullptr;

  LowMemoryMode quiet(mm_low_memory_mode | kNoVMerror);
  auto channel = pool_new<filter_channel>(mm_pool_temp);
  // The extra byte is for the closing zero, on which the strlen() at release depends to give back
  // the same size.
  auto text = pool_array<char>(mm_pool_temp, name.size() + 1);
  size_t private_size = static_cast<size_t>(std::max(type->private_size, 0));
  auto data = pool_array<uint8_t>(mm_pool_temp, private_size);
  // A type without private data has a size of 0, for which a null block is no failure.
  if (!channel || !text || (!data && private_size > 0)) {
    error = PsError::VMerror;
    return nullptr;
  }
  name.copy(text.get(), name.size());
  channel->flags = type->flags | kDeviceMounted | kDeviceIsFilter;
  channel->name = text.release();
  channel->type = type;
  channel->private_data = private_size > 0 ? data.release() : nullptr;
  bool decode = registration->direction == kFileInput;
  entry = {decode ? "GENERICDecode" : "GENERICEncode", registration->direction,
           decode ? &generic_decode_methods : &generic_encode_methods, nullptr};
  return channel.release();
}

// The channel goes last, because the sizes of the other two blocks are found through it.
void external_filter_release(filter_channel* channel) {
  if (!channel) return;
  if (channel->private_data) {
    mm_free(mm_pool_temp, channel->private_data, static_cast<size_t>(channel->type->private_size));
  }
  mm_free(mm_pool_temp, channel->name, std::strlen(channel->name) + 1);
  mm_free(mm_pool_temp, channel, sizeof(filter_channel));
}

// ---------------------------------------------------------------- for device types

namespace {

file_record* file_below(filter_channel* channel) {
  file_record* below = underlying_file(channel->record);
  if (!below) channel->record->flags |= kFileIoError;
  return below;
}

}  // namespace

const uint8_t* channel_read_buffer(filter_channel* channel, int32_t* count) {
  *count = 0;
  file_record* source = file_below(channel);
  uint8_t* bytes;
  if (!source || !file_get_bytes(source, INT32_MAX, bytes, *count)) return nullptr;
  return bytes;
}

int32_t channel_unread(filter_channel* channel, int32_t count) {
  file_record* source = file_below(channel);
  if (!source || count < 0) return -1;
  if (!source->open()) {
    // A closed source can take back one byte at most.
    if (count > 1) return -1;
    if (count == 1) file_ungetc(source);
    return 0;
  }
  // What has been used since the last fill is the limit: with 100 bytes filled and 30 still to
  // read, up to 70 can be returned.
  if (count > source->last_fill - source->count) return -1;
  source->pointer -= count;
  source->count += count;
  return 0;
}

int32_t channel_write(filter_channel* channel, const uint8_t* bytes, int32_t count) {
  file_record* target = file_below(channel);
  if (!target || !target->open()) return -1;
  for (int32_t i = 0; i < count; ++i) {
    // After a failure the bytes before this one have already been passed on, though the answer is
    // -1.
    if (!file_putc(bytes[i], target)) return -1;
  }
  return count;
}

int32_t channel_seek(filter_channel* channel, int64_t position) {
  file_record* below = file_below(channel);
  if (!below || !below->open()) return -1;
  // Output still in the buffer belongs at the old position, so it must be written before the move.
  const bool flushed = !below->is_output() || below->methods->flush_buffer(below);
  return flushed && below->methods->set_position(below, position) ? 0 : -1;
}

// ---------------------------------------------------------------- the operator

namespace {

// The name below the top operand, a name or a string.
bool name_operand(std::string& name) {
  if (operand_count() < 2) return raise_error(PsError::stackunderflow);
  const ps_object& object = operand(1);
  if (!object.is(PsType::name) && !object.is(PsType::string)) {
    return raise_error(PsError::typecheck);
  }
  name = object.is(PsType::name) ? object.name->text() : string_text(object);
  return true;
}

bool register_filter(const ps_object& dict) {
  constexpr DictKey kKeys[] = {{sys::FilterType, {{PsType::string, kReadOnly}}, kRequired},
                               {sys::FilterNumber, {PsType::integer}, kRequired}};
  const ps_object* values[std::size(kKeys)];
  std::string name;
  if (!name_operand(name) || !dictmatch(dict, kKeys, values)) return false;
  std::string_view direction = string_text(*values[0]);
  bool decode = direction == "r" || direction == "d";
  if (!decode && direction != "w" && direction != "e") {
    return raise_error(PsError::invalidfileaccess);
  }
  keep_registrations();
  // An older entry of the same name stays and is merely hidden. The number is not checked here;
  // one without a device type makes the later lookup find nothing.
  registrations.push_back({name, values[1]->integer, decode ? kFileInput : kFileOutput});
  return true;
}

bool push_all_names() {
  pop_operands(1);
  // The newest is pushed first and so lies deepest; a name registered twice appears twice.
  for (auto entry = registrations.rbegin(); entry != registrations.rend(); ++entry) {
    name_record* name = cache_name(entry->name);
    if (!name || !push_operand(ps_name(name))) return false;
  }
  return true;
}

}  // namespace

namespace op {

bool externalfilter() {
  if (operand_count() < 1) return raise_error(PsError::stackunderflow);
  const ps_object request = operand(0);
  if (request.is(PsType::dict)) return register_filter(request);
  if (!request.is(PsType::integer)) return raise_error(PsError::typecheck);
  // Answered before the name is looked for, as this request needs no second operand.
  if (request.integer == -3) return push_all_names();
  std::string name;
  if (!name_operand(name)) return false;
  const Registration* found = find_registration(name);
  switch (request.integer) {
    case -1:
      // Copies the list without altering it, so `found` still holds for the erase. That removes
      // only the newest entry, and an older one of the same name comes back into use; an unknown
      // name is no error.
      keep_registrations();
      if (found) registrations.erase(registrations.begin() + (found - registrations.data()));
      pop_operands(2);
      return true;
    case -2:
      operand(0) = ps_boolean(found != nullptr);
      return true;
    default:
      return raise_error(PsError::rangecheck);
  }
}

}  // namespace op

}  // namespace rip
