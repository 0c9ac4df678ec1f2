// The bridge device.
#include "remote/bridge/bridge_device.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "core/devices/device_stubs.h"
#include "core/interp/errors.h"
#include "core/interp/job_timer.h"
#include "remote/bridge/description.h"
#include "remote/bridge/invocation.h"
#include "remote/bridge/values.h"
#include "remote/hooks/hooks.h"
#include "remote/server/font_list.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

using Bridge = DeviceStubs<struct BridgeDevice>;

constexpr int32_t kErrorFile = 1, kFontListing = 2;
constexpr size_t kLongestListing = 16 << 20, kMostText = 16 << 20;

// A worker that has been left to its call is the last to hold it.
using SharedInvocation = std::shared_ptr<const corba_invocation>;

// An entry of the answer, with its own texts.
struct Result {
  std::string key;
  device_param value;
  std::string text = value.value_type == ParamType::string ? std::string(value.text()) : "";
};

struct corba_device_state {
  std::string errors;
  size_t errors_read = 0;
  bool errors_open = false;
  std::optional<std::string> font_listing;  // while its file is open
  IorRegistry registry;
  SharedInvocation pending;
  std::deque<Result> results;
  size_t results_given = 0;
};

corba_device_state*& state_of(device_entry* device) {
  return *static_cast<corba_device_state**>(device->private_data);
}

void corba_device_add_error(corba_device_state& state, std::string_view message) {
  if (state.errors.empty()) state.errors = "%%[Errors in CORBA invoke: ]%%\n";
  state.errors += "  %%[" + std::string(message) + "]%%\n";
}

void corba_device_clear_texts(corba_device_state& state) {
  state.errors.clear();
  state.errors_read = 0;
}

// ---------------------------------------------------------------- describing a call

// One string of a job may stand in thousands of places, and each place gets a copy.
size_t text_in(const device_param& param) {
  size_t size = param.key().size();
  if (param.value_type == ParamType::string) size += param.text().size();
  if (param.value_type == ParamType::array || param.value_type == ParamType::dictionary) {
    for (const device_param& entry : entries_of(param)) size += text_in(entry);
  }
  return size;
}

void check_size(const device_param& param) {
  if (text_in(param) > kMostText) throw Refusal{"Too much text in dictionary"};
}

void set_registry(corba_device_state& state, const device_param& names) {
  if (names.value_type != ParamType::dictionary) {
    throw Refusal{"IORRegistry value must be a dictionary"};
  }
  state.registry.clear();
  check_size(names);
  IorRegistry registry;
  for (const device_param& entry : entries_of(names)) {
    if (entry.value_type != ParamType::string) throw Refusal{"Registry values must be strings"};
    registry[std::string(entry.key())] = entry.text();
  }
  state.registry = std::move(registry);
}

void corba_invoke_method(corba_device_state& state, const device_param& description) {
  corba_device_clear_texts(state);
  state.pending.reset();
  if (description.value_type != ParamType::dictionary) {
    throw Refusal{"InvokeMethod value must be a dictionary"};
  }
  check_size(description);
  state.pending =
      std::make_shared<corba_invocation>(corba_parse_invoke_method(description, state.registry));
}

ParamResult corba_device_set_param(device_entry* device, const device_param* param) {
  constexpr std::string_view kKeys[] = {"IORRegistry", "InvokeMethod"};
  corba_device_state& state = *state_of(device);
  Bridge::accept();
  if (!remote_interface_started()) {
    Bridge::refuse(DeviceError::invalidaccess);
    corba_device_add_error(state, "RIP PELORN Interface not booted");
    return ParamResult::failed;
  }
  const std::optional<size_t> key = corba_match_keyword(param->key(), kKeys);
  if (!key) return ParamResult::ignored;
  try {
    *key == 0 ? set_registry(state, *param) : corba_invoke_method(state, *param);
    return ParamResult::accepted;
  } catch (const Refusal& refusal) {
    if (refusal.message) corba_device_add_error(state, refusal.message);
    return ParamResult::configuration_error;
  }
}

// ---------------------------------------------------------------- making it

// These two answer the name of the exception, or nothing.
std::string make_call(const SharedInvocation& invocation) {
  const auto raised = std::make_shared<std::string>("Exception");
  if (remote_call_run([=] { *raised = corba_invocation_run(*invocation); }, true)) return *raised;
  call_attention();  // else the job might end before the error reaches it, and count as well
  return job_timer_expired() ? "Timeout" : "Interrupt";
}

std::string gather_results(const corba_invocation& invocation, std::deque<Result>& results) try {
  constexpr const char* kInvalid = "InternalError: Invalid return type";
  auto add = [&](std::string key, const CORBA::Any& any) {
    const std::optional<device_param> value = corba_result_to_param(any);
    if (value) results.push_back({std::move(key), *value});
    return value.has_value();
  };
  const CORBA::Request_var& request = invocation.request;
  if (invocation.returns_value && !add("ReturnValue", request->return_value())) return kInvalid;
  for (CORBA::ULong i = 0; i < request->arguments()->count(); ++i) {
    CORBA::NamedValue_ptr argument = request->arguments()->item(i);
    const bool comes_back = argument->flags() != CORBA::ARG_IN;
    if (comes_back && !add(std::to_string(i), *argument->value())) return kInvalid;
  }
  return {};
} catch (const CORBA::Exception& raised) {
  return raised._rep_id();
}

int32_t corba_device_start_param(device_entry* device) {
  corba_device_state& state = *state_of(device);
  corba_device_clear_texts(state);
  state.results.clear();
  state.results_given = 0;
  const SharedInvocation invocation = std::exchange(state.pending, {});
  if (!invocation) return Bridge::accept(0);
  std::string raised = make_call(invocation);
  if (raised.empty()) raised = gather_results(*invocation, state.results);
  if (!raised.empty()) state.results.push_back({"ExceptionName", string_param("", raised)});
  state.results.push_back({"Success", boolean_param("", raised.empty())});
  return Bridge::accept(static_cast<int32_t>(state.results.size()));
}

ParamResult corba_device_get_param(device_entry* device, device_param* param) {
  corba_device_state& state = *state_of(device);
  Bridge::accept();
  if (param->name || state.results_given == state.results.size()) return ParamResult::ignored;
  const Result& result = state.results[state.results_given++];
  const bool is_text = result.value.value_type == ParamType::string;
  *param = is_text ? string_param("", result.text) : result.value;
  param->name = result.key.data();
  param->name_length = static_cast<int32_t>(result.key.size());
  return ParamResult::accepted;
}

// ---------------------------------------------------------------- its two files

int32_t bridge_open(device_entry* device, const char* name, int32_t flags) {
  corba_device_state& state = *state_of(device);
  const std::string_view file = name ? name : "";
  if (file == "Error" && (flags & kOpenRead) && !state.errors_open) {
    state.errors_open = true;
    return Bridge::accept(kErrorFile);
  }
  if (file == "FontListing" && (flags & kOpenWrite) && !state.font_listing) {
    state.font_listing.emplace();
    return Bridge::accept(kFontListing);
  }
  // Names without a device are looked for here too, and any other error would end that search.
  const bool is_own = file == "Error" || file == "FontListing";
  return Bridge::refuse(is_own ? DeviceError::ioerror : DeviceError::undefinedfilename);
}

int32_t bridge_read(device_entry* device, int32_t handle, uint8_t* buffer, int32_t size) {
  corba_device_state& state = *state_of(device);
  if (handle != kErrorFile || !state.errors_open) return Bridge::refuse();
  const size_t count = state.errors.copy(reinterpret_cast<char*>(buffer), static_cast<size_t>(size),
                                         state.errors_read);
  state.errors_read += count;
  return Bridge::accept(static_cast<int32_t>(count));
}

int32_t bridge_write(device_entry* device, int32_t handle, const uint8_t* buffer, int32_t size) {
  std::optional<std::string>& listing = state_of(device)->font_listing;
  if (handle != kFontListing || !listing || listing->size() > kLongestListing)
    return Bridge::refuse();
  listing->append(buffer, buffer + size);
  return Bridge::accept(size);
}

int32_t bridge_close(device_entry* device, int32_t handle) {
  corba_device_state& state = *state_of(device);
  if (handle == kErrorFile && std::exchange(state.errors_open, false)) return Bridge::accept();
  if (handle != kFontListing || !state.font_listing) return Bridge::refuse();
  rip_font_list_receive(*std::exchange(state.font_listing, {}));
  return Bridge::accept();
}

}  // namespace

constinit device_type corba_device = [] {
  device_type type = Bridge::type(1007, kDeviceHasNames | kDeviceWriteable);
  type.private_size = sizeof(corba_device_state*);
  type.init_device = [](device_entry* device) {
    delete std::exchange(state_of(device), new corba_device_state);
    return Bridge::accept();
  };
  type.dismount_device = [](device_entry* device) {
    delete std::exchange(state_of(device), nullptr);
    return Bridge::accept();
  };
  type.open_file = bridge_open;
  type.read_file = bridge_read;
  type.write_file = bridge_write;
  type.close_file = type.abort_file = bridge_close;
  type.next_file_list = [](device_entry*, void*, const char*, const char**, int32_t*) {
    return Bridge::accept();
  };
  type.end_file_list = [](device_entry*, void*) { return Bridge::accept(); };
  type.set_param = corba_device_set_param;
  type.start_param = corba_device_start_param;
  type.get_param = corba_device_get_param;
  return type;
}();

}  // namespace rip
