// One call of a remote object, as an InvokeMethod dictionary describes it.
#pragma once

#include <omniORB4/CORBA.h>

#include <map>
#include <string>

#include "core/devices/device.h"

namespace rip {

using IorRegistry = std::map<std::string, std::string, std::less<>>;  // references by their names

struct corba_invocation {
  CORBA::Request_var request;
  bool one_way = false;
  bool returns_value = false;
};

// Throws a Refusal. Nobody is called yet.
corba_invocation corba_parse_invoke_method(const device_param& description,
                                           const IorRegistry& registry);
// Waits for the object. Answers the name of the exception, or nothing.
std::string corba_invocation_run(const corba_invocation& invocation);

}  // namespace rip
