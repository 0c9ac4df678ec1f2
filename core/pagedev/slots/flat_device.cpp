// The flat device and its parameters.
#include "core/pagedev/slots/flat_device.h"

#include <algorithm>
#include <array>
#include <utility>

#include "core/devices/device_stubs.h"
#include "core/devices/files/file_record.h"
#include "core/host_services.h"
#include "core/pagedev/slots/flat_assembly.h"
#include "framework/text.h"

namespace rip {
namespace {

using Flat = DeviceStubs<struct FlatDevice>;

constexpr size_t kLongestErrorString = 255;

// One instance holds all the state between calls: parameter calls fill the request and the limits,
// closing the file uses them up or reads them, and init_device puts every field back to its
// default.
struct FlatParameters {
  FlatRequest request;
  FlatBandLimits limits;
  int32_t min_slot_buffers = 4;  // only told
  std::string error_string = "No Error";
  size_t next_param = 0;
} flat;

int32_t flat_close(device_entry* /*device*/, int32_t /*handle*/) {
  // The request is taken out before anything can return, so it serves one close only, whether that
  // succeeds, fails or is skipped. The next flat needs its Flat parameter set again.
  const FlatRequest request = std::exchange(flat.request, {});
  // A job that has left the file open has not got as far as asking for its flat.
  if (closing_files != ClosingFiles::none) return Flat::accept();
  std::string reason;
  const bool done = flat_assemble(request, flat.limits, reason);
  if (done && host_services.page_shown) host_services.page_shown(false, false);
  flat.error_string = reason.substr(0, FwStrWholeCharacters(reason, kLongestErrorString));
  return done ? Flat::accept() : Flat::refuse();
}

// Reads into a local request, so a half-read one never gets into the shared state. A refused
// dictionary also drops the request that was set before it.
ParamResult set_flat(const device_param& param) {
  FlatRequest request;
  const ParamResult result = slot_read_dictionaries(param, request);
  flat.request = result == ParamResult::accepted ? std::move(request) : FlatRequest();
  return result;
}

// The count keeps its old value unless both checks pass. With a least of 1, MaxBands 0 is out of
// range, while MinBands may be 0.
ParamResult set_count(int32_t& count, const device_param& param, int32_t least) {
  if (param.value_type != ParamType::integer) return ParamResult::wrong_type;
  if (param.value.integer < least) return ParamResult::out_of_range;
  count = param.value.integer;
  return ParamResult::accepted;
}

ParamResult flat_set_param(device_entry* /*device*/, const device_param* param) {
  const std::string_view name = param->key();
  if (name == "Flat") return set_flat(*param);
  if (name == "MaxBands") return set_count(flat.limits.max_bands, *param, 1);
  if (name == "MinBands") return set_count(flat.limits.min_bands, *param, 0);
  if (name == "MinSlotBuffers") return set_count(flat.min_slot_buffers, *param, 0);
  // ErrorString can only be read, so setting it is ignored. A name not known here is accepted
  // without effect.
  return name == "ErrorString" ? ParamResult::ignored : ParamResult::accepted;
}

// Built afresh for each call, so it shows the present values. Its order is the order of
// enumeration, and its size is the count that flat_start_param returns.
std::array<device_param, 5> told_parameters() {
  return {string_param("ErrorString", flat.error_string), real_param("FlatoutVersion", 1),
          integer_param("MaxBands", flat.limits.max_bands),
          integer_param("MinBands", flat.limits.min_bands),
          integer_param("MinSlotBuffers", flat.min_slot_buffers)};
}

int32_t flat_start_param(device_entry* /*device*/) {
  flat.next_param = 0;
  return Flat::accept(static_cast<int32_t>(told_parameters().size()));
}

ParamResult flat_get_param(device_entry* /*device*/, device_param* param) {
  const auto all = told_parameters();
  // A lookup by name leaves the cursor alone. Without a name the cursor moves on, and min keeps it
  // from pointing beyond the end: the sixth call gets index 5, which is the end, and so ignored.
  const auto found = param->name ? std::ranges::find(all, param->key(), &device_param::key)
                                 : all.begin() + std::min(flat.next_param++, all.size());
  if (found == all.end()) return ParamResult::ignored;
  *param = *found;
  return ParamResult::accepted;
}

}  // namespace

// Filled in at compile time, so the table is complete before any code runs that could mount the
// device.
constinit device_type flat_device_type = [] {
  device_type type = Flat::type(1004, kDeviceWriteable);
  // Reading the error also clears it.
  type.last_error = [](device_entry*) { return std::exchange(Flat::error, DeviceError::none); };
  type.init_device = [](device_entry*) { return flat = {}, Flat::accept(); };
  type.open_file = [](device_entry*, const char*, int32_t) { return Flat::accept(1); };
  // Written data is dropped but reported as fully taken. Only the close does any work.
  type.write_file = [](device_entry*, int32_t, const uint8_t*, int32_t size) {
    return Flat::accept(size);
  };
  type.close_file = flat_close;
  type.set_param = flat_set_param;
  type.start_param = flat_start_param;
  type.get_param = flat_get_param;
  type.dismount_device = [](device_entry*) { return Flat::accept(); };
  return type;
}();

}  // namespace rip
