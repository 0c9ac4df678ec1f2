// The program's functions as a plug-in calls them, by their own names in namespace host. A call
// checks its arguments and goes on to the function that pfi_bind found through the resolver.
#pragma once

#include <concepts>
#include <span>
#include <type_traits>

#include "host/plugins/plugin.h"

namespace rip::plugin {

// What is wrong with a call of a service.
enum PfiErrorCode : uint32_t { kPfiNotLoaded = 500, kPfiBadArgument = 501 };
using PfiErrorCallback = void(uint32_t service, uint32_t code, const char* text);

enum PfiBindResult : uint32_t {
  kPfiUnresolved = 1,  // at least one service is missing; the others are there
  kPfiNoResolver = 2,
  kPfiVersion = 4,  // major and minor now say what is supported
  kPfiNoCallback = 8,
  kPfiAlreadyBound = 16,
};

// Keeps what selector `messages` hands over.
void pfi_set_resolver(ServiceResolver* resolver);
// Finds the services that the plug-in uses. 0, or what is wrong as PfiBindResult bits. The callback
// hears of every later call that could not be made.
uint32_t pfi_bind(std::span<const uint32_t> services, int64_t& major, int64_t& minor,
                  PfiErrorCallback* callback);
// Back to the state before any call, for a plug-in that is shut down and loaded again.
void pfi_unbind();

namespace host {

// What is asked of an argument.
enum Check {
  kAny,
  kPointer,  // not null
  kRecord,   // an error record; it also receives what is wrong with the other arguments
  kHandle,   // not -1, or not null
  kCount,    // not 0
  kMode,     // at most 255
  kFlag,     // only bit 0
  kReplace,  // only the flag for replacing what exists
  kCreate,   // that, and the flag for missing parents
  kNoFlags,
  kOrigin,  // of a seek: 0 the start, 1 the position, 2 the end
};

// What an error record says of an argument; 0 when it is good.
enum ArgumentError : uint32_t {
  kGood = 0,
  kNullPointer = 0x81010100,
  kOutOfRange = 0x81020200,
  kBadHandle = 0x81000000,
};

inline ArgumentError check_argument(Check check, const void* value) {
  if (value || check == kAny) return kGood;
  return check == kHandle ? kBadHandle : kNullPointer;
}

constexpr ArgumentError check_argument(Check, std::floating_point auto) {
  return kGood;
}

constexpr ArgumentError check_argument(Check check, uint32_t value) {
  const auto only = [=](uint32_t flags) { return value & ~flags ? kOutOfRange : kGood; };
  switch (check) {
    case kHandle:
      return value == uint32_t(-1) ? kBadHandle : kGood;
    case kCount:
      return value == 0 ? kOutOfRange : kGood;
    case kMode:
      return only(255);
    case kFlag:
      return only(1);
    case kReplace:
      return only(0x20000);
    case kCreate:
      return only(0x30000);
    case kOrigin:
      return value > 2 ? kOutOfRange : kGood;
    case kNoFlags:
      return value ? kBadHandle : kGood;
    default:
      return kGood;
  }
}

// The bound function when the call may be made; else reports why not and answers null.
ServiceFunction prepare_call(uint32_t service, ArgumentError wrong);
ServiceFunction prepare_call(uint32_t service, ArgumentError wrong, fwError* record);

template <uint32_t number, class Type, int failure, Check... checks>
struct Service;

template <uint32_t number, class Result, class... Parameters, int failure, Check... checks>
struct Service<number, Result(Parameters...), failure, checks...> {
  Result operator()(Parameters... arguments) const {
    ArgumentError wrong = kGood;
    ((wrong = wrong ? wrong : check_argument(checks, arguments)), ...);
    if (const auto function =
            reinterpret_cast<Result (*)(Parameters...)>(prepare(wrong, arguments...))) {
      return function(arguments...);
    }
    if constexpr (std::is_pointer_v<Result>) {
      return nullptr;
    } else {
      return Result(failure);
    }
  }

 private:
  template <class First = std::nullptr_t, class... Others>
  static ServiceFunction prepare(ArgumentError wrong, First first = {}, Others...) {
    if constexpr (((checks == kRecord) || ...)) {
      return prepare_call(number, wrong, first);
    } else {
      return prepare_call(number, wrong);
    }
  }
};

#define RIP_SERVICE(number, name, type, failure, ...) \
  inline constexpr Service<number, type, failure __VA_OPT__(, ) __VA_ARGS__> name;
RIP_PLUGIN_SERVICES(RIP_SERVICE)
#undef RIP_SERVICE

}  // namespace host
}  // namespace rip::plugin
