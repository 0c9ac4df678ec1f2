// The calendar device: date and time as device parameters, the way a printer's clock is read.
#include <cstring>

#include "core/devices/builtin_devices.h"
#include "core/devices/calendar.h"
#include "core/devices/device_stubs.h"
#include "core/interp/errors.h"
#include "platform/clock.h"

namespace rip {

namespace {

using Stubs = DeviceStubs<struct CalendarDevice>;

// Offers the clock as seven device parameters and reads such parameters back into a CalendarTime.
// One table, kParams, gives name, range and target field, so both directions agree on it. A
// listing starts with start_param, which rewinds next_param, and goes on with one get_param call
// for each parameter; a call by name leaves that position alone. calendar_get_time works through
// the methods of whatever device is found as Calendar, so that device may be of another type.
struct Calendar {
  int32_t values[6];  // in the order of kParams
  int32_t next_param;
};

struct Param {
  std::string_view name;
  int32_t lowest, highest;
  int32_t CalendarTime::*field;
};
constexpr Param kParams[] = {
    {"Year", 1980, 2079, &CalendarTime::year}, {"Month", 1, 12, &CalendarTime::month},
    {"Day", 1, 31, &CalendarTime::day},        {"Hour", 0, 23, &CalendarTime::hour},
    {"Minute", 0, 59, &CalendarTime::minute},  {"Second", 0, 59, &CalendarTime::second},
};
constexpr int32_t kRunning = std::size(kParams);  // the last parameter, always true

// The order here must be that of kParams, because one index serves both arrays.
void refresh(Calendar& calendar) {
  platform::LocalTime now = platform::local_time(platform::seconds_since_1970());
  const int32_t values[] = {now.year, now.month, now.day, now.hour, now.minute, now.second};
  std::copy(std::begin(values), std::end(values), calendar.values);
}

ParamResult calendar_get_param(device_entry* device, device_param* param) {
  Stubs::accept();
  Calendar& calendar = *static_cast<Calendar*>(device->private_data);
  int32_t index = 0;
  if (param->name && param->name_length > 0) {
    while (index < kRunning && param->key() != kParams[index].name) ++index;
    // The search ends at 6 for "Running" and for an unknown name alike, so the name has to be
    // compared once more.
    if (index == kRunning && param->key() != "Running") return ParamResult::ignored;
    refresh(calendar);
  } else {
    // One moment for all that are listed together.
    index = calendar.next_param++;
    // The seventh call has index 6 and gives Running; an eighth has 7 and gets nothing.
    if (index > kRunning) return ParamResult::ignored;
    // Later calls use the values stored now. Without that, a listing begun at 10:59:59 could pair
    // hour 10 with minute 0.
    if (index == 0) refresh(calendar);
  }
  std::string_view name = index == kRunning ? "Running" : kParams[index].name;
  // The name points into a string literal, so it stays valid after the call.
  param->name = name.data();
  param->name_length = static_cast<int32_t>(name.size());
  param->value_type = index == kRunning ? ParamType::boolean : ParamType::integer;
  param->value.integer = index == kRunning ? 1 : calendar.values[index];
  if (index == kRunning) return ParamResult::accepted;
  // The value is already filled in when the range fails, as with a year of 2080.
  bool sane = param->value.integer >= kParams[index].lowest &&
              param->value.integer <= kParams[index].highest;
  return sane ? ParamResult::accepted : ParamResult::out_of_range;
}

}  // namespace

constinit device_type calendar_device_type = [] {
  device_type type = Stubs::type(51, 0);
  type.private_size = sizeof(Calendar);
  type.start_param = [](device_entry* device) {
    static_cast<Calendar*>(device->private_data)->next_param = 0;
    return Stubs::accept(kRunning + 1);
  };
  type.get_param = calendar_get_param;
  type.dismount_device = [](device_entry*) { return Stubs::accept(); };
  type.buffer_size = [](device_entry*) { return Stubs::accept(); };
  return type;
}();

bool calendar_get_time(CalendarTime& time) {
  device_entry* device = device_find("Calendar");
  // An entry can stand in the list without a type, and then has no methods to call.
  if (!device || !device->type) return raise_error(PsError::configurationerror);
  int32_t count = device->type->start_param(device);
  if (count < 0) return device_error_to_ps(device);
  while (count-- > 0) {
    device_param param{};
    switch (device->type->get_param(device, &param)) {
      case ParamResult::accepted:
        break;
      case ParamResult::ignored:
        // An ignored parameter still uses up one of the count, so the loop ends.
        continue;
      case ParamResult::out_of_range:
        return raise_error(PsError::rangecheck);
      case ParamResult::failed:
        return device_error_to_ps(device);
      default:
        return raise_error(PsError::unregistered);
    }
    // Unknown names are passed over, and a field that the device doesn't report keeps what the
    // caller had in it.
    for (const Param& known : kParams) {
      if (param.key() == known.name) time.*known.field = param.value.integer;
    }
    if (param.key() == "Running") time.running = param.value.boolean != 0;
  }
  return true;
}

}  // namespace rip
