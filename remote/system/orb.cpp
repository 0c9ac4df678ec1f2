// Starts the ORB.
#include "remote/system/orb.h"

#include <omniORB4/giopEndpoint.h>
#include <omniORB4/omniInterceptors.h>
// Each of these needs those before it.
// clang-format off
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/GIOP_S.h>
// clang-format on

#include <algorithm>
#include <string_view>
#include <vector>

#include "platform/ending.h"
#include "platform/network.h"
#include "platform/process.h"
#include "remote/system/calls.h"

namespace rip {
namespace {

constexpr const char* kAdapters[] = {"RootPOA", "omniINSPOA"};

CORBA::ORB_ptr orb;

PortableServer::POAManager_var manager_of(const char* adapter) {
  return object_adapter(adapter)->the_POAManager();
}

bool is_loopback(const std::string& address) {
  return address.starts_with("127.");
}

bool is_wildcard(const std::string& address) {
  return address == "0.0.0.0" || address == "::" || address == "::ffff:0.0.0.0";
}

bool has_colon(const std::string& host) {
  return host.find(':') != host.npos;
}

std::string local_host_full_name() {
  const platform::HostEntry entry = platform::look_up_host(platform::host_name());
  auto dotted = std::ranges::find_if(
      entry.names, [](const std::string& name) { return name.find('.') != name.npos; });
  return dotted == entry.names.end() ? "" : *dotted;
}

std::string local_host_short_name() {
  const std::string name = platform::host_name();
  return name.substr(0, name.find('.'));
}

// Many machines know their own name only as loopback, while the name server knows better.
std::string local_host_address() {
  std::string loopback;
  auto outer_address = [&](const std::string& name) -> std::string {
    for (const std::string& address : platform::look_up_host(name).addresses) {
      if (has_colon(address)) continue;
      if (!is_loopback(address)) return address;
      if (loopback.empty()) loopback = address;
    }
    return {};
  };
  std::string address = outer_address(platform::host_name());
  if (const std::string full = address.empty() ? local_host_full_name() : ""; !full.empty()) {
    address = outer_address(full + ".");
  }
  return address.empty() ? loopback : address;
}

// The ORB takes a key of a few bytes for a cut one of its own: it breaks off, and begins the same
// request again and again.
CORBA::Boolean refuse_short_keys(omni::omniInterceptors::serverReceiveRequest_T::info_T& request) {
  constexpr int kShortestKey = 12;  // that of the persistent control
  if (request.giop_s.keysize() < kShortestKey)
    throw CORBA::OBJECT_NOT_EXIST(0, CORBA::COMPLETED_NO);
  return true;
}

std::string host_and_port(const std::string& host, int port) {
  return (has_colon(host) ? "[" + host + "]" : host) + ":" + (port ? std::to_string(port) : "");
}

}  // namespace

std::string local_host_by_policy(HostPolicy policy) {
  if (policy == HostPolicy::fqdn) return local_host_full_name();
  return policy == HostPolicy::hostname ? local_host_short_name() : local_host_address();
}

void rip_corba_init_orb(int naming_port, const std::string& naming_host,
                        const std::string& iiop_host, int iiop_port) {
  const std::vector<std::string> addresses = platform::look_up_host(iiop_host).addresses;
  if (addresses.empty() || std::ranges::any_of(addresses, is_wildcard) || iiop_port > 0xFFFF) {
    throw CORBA::INITIALIZE(0, CORBA::COMPLETED_NO);
  }
  const std::string names =
      "NameService=corbaloc::" + host_and_port(naming_host, naming_port) + "/NameService";
  const std::string end_point = "giop:tcp:" + host_and_port(iiop_host, iiop_port);
  const char* options[][2] = {{"InitRef", names.c_str()},
                              {"endPoint", end_point.c_str()},
                              {"scanGranularity", "0"},  // idle connections stay open
                              {"verifyObjectExistsAndType", "0"},
                              // A call that was given up keeps its connection while it hangs.
                              {"maxGIOPConnectionPerServer", "500"},
                              {nullptr, nullptr}};
  int no_arguments = 0;
  orb = CORBA::ORB_init(no_arguments, nullptr, "omniORB4", options);
  omniORB::getInterceptors()->serverReceiveRequest.add(refuse_short_keys);
  watch_calls();
  platform::survive_broken_pipes();  // the ORB's way would be passed on to other programs
}

CORBA::ORB_ptr rip_orb() {
  return orb;
}

PortableServer::POA_var object_adapter(const char* name) {
  CORBA::Object_var adapter = orb->resolve_initial_references(name);
  return PortableServer::POA::_narrow(adapter);
}

void serve_requests() {
  for (const char* adapter : kAdapters) manager_of(adapter)->activate();
}

void refuse_requests() {
  for (const char* adapter : kAdapters) manager_of(adapter)->discard_requests(false);
}

std::string address_of(CORBA::Object_ptr object) {
  const omniIOR_var reference = object->_PR_getobj()->_getIOR();
  std::string_view address = reference->getIORInfo()->addresses().front()->address();
  return std::string(address.substr(std::string_view("giop:tcp:").size()));
}

}  // namespace rip
