// The devices for rendering dictionaries.
#include "calibration/renderings/crd_device.h"

#include <algorithm>
#include <map>
#include <new>
#include <type_traits>

#include "calibration/renderings/crd_generation.h"
#include "calibration/renderings/kept_renderings.h"
#include "core/devices/device_params.h"
#include "core/devices/device_stubs.h"
#include "core/interp/access.h"
#include "core/interp/names.h"
#include "core/interp/stack.h"
#include "framework/ps_strings.h"

namespace rip {
namespace {

using Stubs = DeviceStubs<struct CrdDevice>;

// Two device types answer file and parameter calls with rendering dictionaries. For the first,
// parameters fill the criteria in the device's private data, opening starts a generation from them
// under a new handle, and reading fetches its bytes piece by piece. The second takes its criteria
// from the operand stack at the first reading and gives out the name of a kept file. The parameter
// list and the unread answer are variables of the whole file, not of a device, so a new listing or
// opening replaces the one before.
constexpr int32_t kWriting = kOpenWrite | kOpenBoth;

// ---------------------------------------------------------------- parameters

static_assert(std::is_trivially_destructible_v<CrdCriteria>);
// The object is built in place by `init_device`, so the cast holds only for an initialised device
// of `crd_device_type`. Nothing here runs its destructor, hence the assertion above.
CrdCriteria& criteria_of(device_entry* device) {
  return *static_cast<CrdCriteria*>(device->private_data);
}

// What is being given out, with all that it points to.
struct {
  std::vector<device_param> params, properties;
  std::optional<std::string> analysis;
  size_t next = 0;
} listing;

// The analysis is made only on demand, since it loads the profiles and calls the plug-in.
void list_params(const CrdCriteria& criteria, bool with_analysis) {
  listing.params = criteria.params(listing.properties);
  listing.analysis = with_analysis ? crd_analysis(criteria) : std::nullopt;
  if (listing.analysis) listing.params.push_back(string_param("Analysis", *listing.analysis));
  listing.next = 0;
}

ParamResult crd_device_get_param(device_entry* device, device_param* param) {
  Stubs::accept();
  size_t index = listing.next++;
  if (param->name) {
    list_params(criteria_of(device), param->key() == "Analysis");
    const auto found = std::ranges::find(listing.params, param->key(), &device_param::key);
    // A name that is not in the list gives the list's size as index, which the next check turns
    // into `ignored`.
    index = size_t(found - listing.params.begin());
  }
  if (index >= listing.params.size()) return ParamResult::ignored;
  *param = listing.params[index];
  return ParamResult::accepted;
}

// ---------------------------------------------------------------- making

// Never destroyed: the plug-ins would have gone by then.
auto& open_files = *new std::map<int32_t, CrdGeneration>;

// Erasing destroys the generation, which releases the plug-in if it is still at work. That is why
// aborting can use this too.
int32_t crd_device_close(device_entry* /*device*/, int32_t handle) {
  open_files.erase(handle);
  return Stubs::accept();
}

int32_t crd_device_open(device_entry* device, const char* /*name*/, int32_t flags) {
  if (flags & kWriting) return Stubs::refuse(DeviceError::invalidaccess);
  // The lowest free handle: with 0 and 2 open, the next is 1.
  int32_t handle = 0;
  while (open_files.contains(handle)) ++handle;
  // The generation keeps a pointer to itself in `at_work`, so it is started inside the map, whose
  // elements never move.
  const DeviceError error = open_files[handle].crd_generation_start(criteria_of(device));
  if (error == DeviceError::none) return Stubs::accept(handle);
  open_files.erase(handle);
  return Stubs::refuse(error);
}

int32_t crd_device_read(device_entry* /*device*/, int32_t handle, uint8_t* buffer, int32_t size) {
  const auto file = open_files.find(handle);
  // A negative size has to stop here, or the cast below would make it a huge one.
  if (file == open_files.end() || size < 0) return Stubs::refuse();
  size_t count = 0;
  const DeviceError error =
      file->second.read({reinterpret_cast<char*>(buffer), size_t(size)}, count);
  return error == DeviceError::none ? Stubs::accept(int32_t(count)) : Stubs::refuse(error);
}

// ---------------------------------------------------------------- keeping

DeviceError take_criterion(CrdCriteria& criteria) {
  if (operand_count() < 1 || !operand(0).is(PsType::dict) || !readable(operand(0))) {
    return DeviceError::invalidaccess;
  }
  std::vector<device_param> entries;
  // Fresh criteria serve as the list of known names. A key that the dictionary lacks keeps its
  // default, and one that is not known is never looked at.
  for (const device_param& known : CrdCriteria().params(entries)) {
    name_record* name = cache_name(known.key());
    if (!name) return DeviceError::VMerror;
    const ps_object key = ps_name(name);
    const ps_object* value = dict_lookup_checked(operand(0), key);
    DeviceParam param;
    if (value &&
        (!param.convert(key, *value) || criteria.set(*param.get()) != ParamResult::accepted)) {
      return crd_refuse("/" + std::string(known.key()) + " has a wrong value");
    }
  }
  return DeviceError::none;
}

// What is left to be read; nothing before the first reading.
std::optional<std::string> answer;

// An answer of 24 bytes read 10 at a time comes as 10, 10, 4 and then 0. The emptied string still
// counts as an answer, so reading on does not make it again; after a failure there is none, and
// the next reading tries anew.
int32_t kept_read(device_entry* /*device*/, int32_t /*handle*/, uint8_t* buffer, int32_t size) {
  if (!answer) {
    CrdCriteria criteria;
    std::string file;
    DeviceError error = take_criterion(criteria);
    if (error == DeviceError::none) error = find_or_make_rendering(criteria, file);
    if (error != DeviceError::none) return Stubs::refuse(error);
    answer = PutPsString("%os%" + file);
  }
  const size_t count = answer->copy(reinterpret_cast<char*>(buffer), size_t(size));
  answer->erase(0, count);
  return Stubs::accept(int32_t(count));
}

}  // namespace

constinit device_type crd_device_type = [] {
  device_type type = Stubs::type(22, 0);
  type.private_size = sizeof(CrdCriteria);
  type.init_device = [](device_entry* device) {
    new (device->private_data) CrdCriteria;
    return Stubs::accept();
  };
  type.open_file = crd_device_open;
  type.read_file = crd_device_read;
  type.close_file = type.abort_file = crd_device_close;
  type.set_param = [](device_entry* device, const device_param* param) {
    Stubs::accept();
    return criteria_of(device).set(*param);
  };
  type.start_param = [](device_entry* device) {
    // This also sets the place back to the first entry, so it has to come before a walk without
    // names.
    list_params(criteria_of(device), true);
    return Stubs::accept(int32_t(listing.params.size()));
  };
  type.get_param = crd_device_get_param;
  type.dismount_device = [](device_entry*) { return Stubs::accept(); };
  return type;
}();

constinit device_type kept_crd_device_type = [] {
  device_type type = Stubs::type(1022, kDeviceSmallBuffer);
  type.open_file = [](device_entry*, const char*, int32_t flags) {
    // Drops what an earlier file left unread, so that the first reading takes the criterion that
    // is on the stack by then.
    answer.reset();
    return flags & kWriting ? Stubs::refuse(DeviceError::invalidaccess) : Stubs::accept();
  };
  type.read_file = kept_read;
  type.close_file = type.abort_file = [](device_entry*, int32_t) { return Stubs::accept(); };
  type.dismount_device = [](device_entry*) { return Stubs::accept(); };
  return type;
}();

}  // namespace rip
