// The absolute-path device lets a job open files by names that another device type can only take
// one at a time: each path gets a hidden device of that type, which is told the path as `Filename`.
#include <algorithm>
#include <map>
#include <memory>
#include <new>

#include "core/devices/builtin_devices.h"
#include "core/devices/device_stubs.h"

namespace rip {
namespace {

// Keeps a table from its own file numbers to a path, the hidden device that serves it and that
// device's handle. Opening a path finds the device already in use for it or makes one, which is
// named, given its type, initialised and configured before it opens the file. Other calls look the
// number up and go to the hidden device with its own handle; closing the last handle of a path
// removes the device. Parameters set here are stored for devices made later and passed at once to
// those that are open.
constexpr size_t kLongestPrefix = 49, kNamePart = 46;
// Places in AbsoluteDevice::params. The first two belong to this device and aren't passed on; all
// from kOwnParams on are meant for the hidden ones.
constexpr size_t kTypeParam = 0, kPrefixParam = 1, kOwnParams = 2;

// A parameter with all that it points to.
class KeptParam {
 public:
  explicit KeptParam(const device_param& given)
      : param_(given), name_(given.name ? given.key() : "") {
    if (given.name) param_.name = name_.data();
    if (given.value_type == ParamType::string) {
      text_ = given.text();
      param_.value.string = text_.data();
    } else if (given.value_type == ParamType::array || given.value_type == ParamType::dictionary) {
      for (int32_t i = 0; i < given.length; ++i) {
        // The entry is a shallow copy whose pointers lead into the kept object. That one is on the
        // heap, so it stays in place when kept_ grows.
        entries_.push_back(
            kept_.emplace_back(std::make_unique<KeptParam>(given.value.entries[i]))->get());
      }
      // Taken after the loop, because entries_ may move while it grows.
      param_.value.entries = entries_.data();
    }
  }
  // param_ points into this object's own strings and vectors, so a copy would still point at the
  // old one.
  KeptParam(const KeptParam&) = delete;
  KeptParam& operator=(const KeptParam&) = delete;

  const device_param& get() const { return param_; }

 private:
  device_param param_;
  std::string name_, text_;
  std::vector<std::unique_ptr<KeptParam>> kept_;
  std::vector<device_param> entries_;
};

struct OpenPath {
  std::string path;
  device_entry* device;
  int32_t handle;  // that device's
};

// Lives in the private data of the device, from absolute_init to absolute_dismount. Several
// handles may share one hidden device, but only if they have the same path.
struct AbsoluteDevice {
  std::map<int32_t, OpenPath> handles;
  std::vector<std::unique_ptr<KeptParam>> params;
  DeviceError error = DeviceError::none;
  size_t next_param = 0;

  device_entry* device_of(std::string_view path) const {
    for (const auto& [number, open] : handles) {
      if (open.path == path) return open.device;
    }
    return nullptr;
  }
  int32_t refuse(DeviceError reason = DeviceError::ioerror) {
    error = reason;
    return -1;
  }
  int32_t refuse_for(device_entry* failed) { return refuse(failed->type->last_error(failed)); }
};

AbsoluteDevice& absolute_of(device_entry* device) {
  return *static_cast<AbsoluteDevice*>(device->private_data);
}

// ---------------------------------------------------------------- the hidden devices

bool remove_device(device_entry* hidden) {
  hidden->flags &= ~kDevicePermanent;
  // If the type refuses, the hidden device keeps its type and its name.
  if (hidden->type && hidden->type->dismount_device(hidden) < 0) return false;
  device_entry_drop_type(hidden);
  return device_dismount(hidden->name);
}

// Counts up from the number of the file until the name is free: without a prefix, a device called
// `disk` gets Absdisk0, or Absdisk1 if that is taken.
std::string hidden_name(device_entry* device, int32_t number) {
  std::string prefix(absolute_of(device).params[kPrefixParam]->get().text());
  // With "Abs" the 46 characters make 49, the same limit that a prefix from the job has.
  if (prefix.empty()) prefix = "Abs" + std::string(device->name).substr(0, kNamePart);
  while (device_find(prefix + std::to_string(number))) ++number;
  return prefix + std::to_string(number);
}

bool configure(device_entry* hidden, const AbsoluteDevice& state, const char* path) {
  auto takes = [&](const device_param& param) {
    ParamResult result = hidden->type->set_param(hidden, &param);
    return result == ParamResult::accepted || result == ParamResult::ignored;
  };
  // Stops at the first parameter that is refused; one that the type ignores is no failure. The
  // path comes last.
  return std::all_of(state.params.begin() + kOwnParams, state.params.end(),
                     [&](const auto& kept) { return takes(kept->get()); }) &&
         takes(string_param("Filename", path));
}

device_entry* make_device(device_entry* device, const char* path, int32_t number) {
  AbsoluteDevice& state = absolute_of(device);
  device_type* type = device_type_by_number(state.params[kTypeParam]->get().value.integer);
  // Sets ioerror in advance for whatever fails below; later steps replace it where they know
  // better.
  state.refuse();
  device_entry* hidden = type ? device_entry_create(hidden_name(device, number)) : nullptr;
  if (!hidden) return nullptr;
  if (!device_entry_set_type(hidden, type)) state.refuse(DeviceError::VMerror);
  // Dropping the type here makes the next test fail and keeps remove_device from dismounting a
  // type that was never initialised.
  if (hidden->type && type->init_device(hidden) < 0) device_entry_drop_type(hidden);
  hidden->flags |= kDeviceMounted | kDeviceNotSearchable;
  if (hidden->type && configure(hidden, state, path)) return hidden;
  remove_device(hidden);
  return nullptr;
}

// ---------------------------------------------------------------- files

int32_t absolute_open(device_entry* device, const char* path, int32_t flags) {
  AbsoluteDevice& state = absolute_of(device);
  if (!path) return state.refuse();
  // Takes the lowest free number: with 0 and 2 open, the next file is 1.
  int32_t number = 0;
  while (state.handles.contains(number)) ++number;
  device_entry* known = state.device_of(path);
  device_entry* hidden = known ? known : make_device(device, path, number);
  if (!hidden) return -1;
  int32_t handle = hidden->type->open_file(hidden, path, flags);
  if (handle < 0) {
    // The error is fetched first, as it comes from the hidden device that the next line may
    // remove.
    state.refuse_for(hidden);
    // A device that was known before still serves other handles and must stay.
    if (!known) remove_device(hidden);
    return -1;
  }
  hidden->flags |= kDevicePermanent;
  state.handles[number] = {path, hidden, handle};
  return number;
}

// `failure` is what the method answers then.
template <auto method, int32_t failure, typename... Arguments>
int32_t passed_on(device_entry* device, int32_t number, Arguments... arguments) {
  AbsoluteDevice& state = absolute_of(device);
  auto found = state.handles.find(number);
  if (found == state.handles.end()) {
    state.refuse();
    return failure;
  }
  const OpenPath& open = found->second;
  int32_t answer = (open.device->type->*method)(open.device, open.handle, arguments...);
  if (answer == failure) state.refuse_for(open.device);
  return answer;
}

template <auto method>
int32_t absolute_close(device_entry* device, int32_t number) {
  AbsoluteDevice& state = absolute_of(device);
  // The entry goes first, so that device_of below finds the path only if another handle uses it.
  // It is gone even if closing fails.
  auto node = state.handles.extract(number);
  if (!node) return state.refuse();
  const OpenPath& open = node.mapped();
  bool closed = (open.device->type->*method)(open.device, open.handle) >= 0;
  if (!state.device_of(open.path) && !remove_device(open.device)) closed = false;
  // The hidden device may no longer exist, so its own error can't be asked for and ioerror stands
  // in.
  return closed ? 0 : state.refuse();
}

int32_t absolute_status(device_entry* device, const char* path, file_status_record* status) {
  AbsoluteDevice& state = absolute_of(device);
  // Only a path that is open now has a device to ask.
  device_entry* hidden = path ? state.device_of(path) : nullptr;
  if (!hidden) return state.refuse();
  return hidden->type->status_file(hidden, path, status) < 0 ? state.refuse_for(hidden) : 0;
}

// ---------------------------------------------------------------- parameters

size_t place_of(const AbsoluteDevice& state, std::string_view name) {
  // An unknown name gives params.size(), which is where absolute_set_param then appends it.
  size_t place = 0;
  while (place < state.params.size() && state.params[place]->get().key() != name) ++place;
  return place;
}

ParamResult check_param(AbsoluteDevice& state, size_t place, const device_param& param) {
  // The first value given for a name fixes its type.
  if (place < state.params.size() && state.params[place]->get().value_type != param.value_type) {
    return ParamResult::wrong_type;
  }
  // Open files have devices of the old type, so it can't change until they are closed.
  if (place == kTypeParam && !state.handles.empty()) {
    state.refuse();
    return ParamResult::failed;
  }
  // Its own type would make devices without end.
  if (place == kTypeParam && (!device_type_by_number(param.value.integer) ||
                              param.value.integer == absolute_device_type.device_number)) {
    return ParamResult::configuration_error;
  }
  bool too_long = place == kPrefixParam && param.text().size() > kLongestPrefix;
  return too_long ? ParamResult::out_of_range : ParamResult::accepted;
}

ParamResult absolute_set_param(device_entry* device, const device_param* param) {
  AbsoluteDevice& state = absolute_of(device);
  // Each hidden device gets its own path under this name from `configure`, so one from outside is
  // not stored.
  if (param->key() == "Filename") return ParamResult::ignored;
  size_t place = place_of(state, param->key());
  ParamResult result = check_param(state, place, *param);
  if (result != ParamResult::accepted) return result;
  state.params.resize(std::max(state.params.size(), place + 1));
  state.params[place] = std::make_unique<KeptParam>(*param);
  if (place < kOwnParams) return result;
  for (const auto& [number, open] : state.handles) {
    // The value is already stored, whatever the open devices answer. The last answer other than
    // `accepted` is returned.
    ParamResult answer = open.device->type->set_param(open.device, param);
    if (answer == ParamResult::failed) state.refuse_for(open.device);
    if (answer != ParamResult::accepted) result = answer;
  }
  return result;
}

ParamResult absolute_get_param(device_entry* device, device_param* param) {
  AbsoluteDevice& state = absolute_of(device);
  // Without a name the parameters come one after another from where start_param set the count to
  // 0, and `ignored` marks the end.
  size_t place = param->name ? place_of(state, param->key()) : state.next_param++;
  if (place >= state.params.size()) return ParamResult::ignored;
  *param = state.params[place]->get();
  // The strings and entries still belong to the kept copy, so they last until this parameter is
  // set again or the device is dismounted.
  return ParamResult::accepted;
}

int32_t absolute_init(device_entry* device) {
  auto& params = (new (device->private_data) AbsoluteDevice)->params;
  // The order of these two must match kTypeParam and kPrefixParam.
  params.push_back(std::make_unique<KeptParam>(integer_param("AbsoluteDeviceType", -1)));
  params.push_back(std::make_unique<KeptParam>(string_param("AbsoluteDevicePrefix", "")));
  return 0;
}

int32_t absolute_dismount(device_entry* device) {
  AbsoluteDevice& state = absolute_of(device);
  while (!state.handles.empty()) {
    // Aborting takes the entry out even when it fails, so the loop ends. After a failure the state
    // stays alive with the handles that are left.
    if (device->type->abort_file(device, state.handles.begin()->first) < 0) return -1;
  }
  // Made by placement new, so the destructor is called by hand.
  state.~AbsoluteDevice();
  return 0;
}

}  // namespace

constinit device_type absolute_device_type = [] {
  device_type type = DeviceStubs<AbsoluteDevice>::type(
      17, kDeviceHasNames | kDeviceWriteable | kDeviceNotSearchable);
  type.private_size = sizeof(AbsoluteDevice);
  type.last_error = [](device_entry* device) { return absolute_of(device).error; };
  type.init_device = absolute_init;
  type.open_file = absolute_open;
  type.read_file = passed_on<&device_type::read_file, -1>;
  type.write_file = passed_on<&device_type::write_file, -1>;
  // For seek_file and bytes_file the failure is 0, not -1.
  type.seek_file = passed_on<&device_type::seek_file, 0>;
  type.bytes_file = passed_on<&device_type::bytes_file, 0>;
  type.close_file = absolute_close<&device_type::close_file>;
  type.abort_file = absolute_close<&device_type::abort_file>;
  type.status_file = absolute_status;
  type.start_file_list = [](device_entry* device, const char*) -> void* {
    absolute_of(device).refuse();
    return nullptr;
  };
  type.rename_file = [](device_entry* device, const char*, const char*) {
    return absolute_of(device).refuse();
  };
  type.delete_file = [](device_entry* device, const char*) { return absolute_of(device).refuse(); };
  type.set_param = absolute_set_param;
  type.start_param = [](device_entry* device) {
    absolute_of(device).next_param = 0;
    return static_cast<int32_t>(absolute_of(device).params.size());
  };
  type.get_param = absolute_get_param;
  type.status_device = [](device_entry*, device_status_record* status) {
    *status = {};
    return 0;
  };
  type.dismount_device = absolute_dismount;
  return type;
}();

}  // namespace rip
