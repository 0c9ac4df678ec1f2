// The program's functions as a plug-in calls them: finding them, and refusing calls that would
// fail.
#include "plugins/support/services.h"

#include <algorithm>
#include <iterator>

namespace rip::plugin {
namespace {

constexpr int64_t kMajor = 14, kMinor = 0;

#define RIP_SERVICE(number, ...) number,
constexpr uint32_t kServices[] = {RIP_PLUGIN_SERVICES(RIP_SERVICE)};
#undef RIP_SERVICE

// What this library calls itself.
constexpr uint32_t kOwnServices[] = {0x7018, 0x2009, 0x5001};

struct Binding {
  ServiceResolver* resolver = nullptr;
  PfiErrorCallback* callback = nullptr;
  bool bound = false;
  ServiceFunction functions[std::size(kServices)] = {};
};
Binding binding;

// Where the function of a service is kept; null for a number that nobody knows.
ServiceFunction* slot_of(uint32_t service) {
  const auto* found = std::find(std::begin(kServices), std::end(kServices), service);
  return found == std::end(kServices) ? nullptr : &binding.functions[found - kServices];
}

uint32_t resolve(std::span<const uint32_t> services, int64_t major, int64_t minor) {
  uint32_t result = 0;
  for (const uint32_t service : services) {
    ServiceFunction* slot = slot_of(service);
    if (slot) *slot = binding.resolver(service, major, minor);
    if (!slot || !*slot) result = kPfiUnresolved;
  }
  return result;
}

void report(uint32_t service, PfiErrorCode code) {
  if (!binding.callback) return;
  binding.callback(service, code,
                   code == kPfiNotLoaded ? "Function not loaded" : "Bad argument value");
}

}  // namespace

void pfi_set_resolver(ServiceResolver* resolver) {
  binding.resolver = resolver;
}

uint32_t pfi_bind(std::span<const uint32_t> services, int64_t& major, int64_t& minor,
                  PfiErrorCallback* callback) {
  uint32_t result = 0;
  if (binding.bound) result |= kPfiAlreadyBound;
  if (!callback) result |= kPfiNoCallback;
  if (!binding.resolver) result |= kPfiNoResolver;
  if (major != kMajor || minor != kMinor) {
    result |= kPfiVersion;
    major = kMajor;
    minor = kMinor;
  }
  if (result) return result;

  std::fill(std::begin(binding.functions), std::end(binding.functions), nullptr);
  result = resolve(services, major, minor) | resolve(kOwnServices, major, minor);
  if (result) return result;
  binding.callback = callback;
  binding.bound = true;
  return 0;
}

void pfi_unbind() {
  binding = {};
}

ServiceFunction host::prepare_call(uint32_t service, ArgumentError wrong) {
  const ServiceFunction function = *slot_of(service);
  if (function && !wrong) return function;
  report(service, function ? kPfiBadArgument : kPfiNotLoaded);
  return nullptr;
}

ServiceFunction host::prepare_call(uint32_t service, ArgumentError wrong, fwError* record) {
  constexpr uint32_t kNotLoaded = 0x83040000;
  const ServiceFunction function = *slot_of(service);
  if (function && !wrong) return function;
  if (!function) report(service, kPfiNotLoaded);
  report(service, kPfiBadArgument);
  if (record) FwErrorSetCode(record, function ? uint32_t(wrong) : kNotLoaded, nullptr, 0);
  return nullptr;
}

}  // namespace rip::plugin
