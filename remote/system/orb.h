// The process's one ORB, and where it listens.
#pragma once

#include <omniORB4/CORBA.h>

#include <string>

#include "remote/hooks/link.h"

namespace rip {

// This machine, as the policy names it; empty when it has no such name.
std::string local_host_by_policy(HostPolicy policy);

// No socket is opened before an adapter is asked for. With port 0 the system chooses one. Throws
// INITIALIZE, also for a host that stands for all addresses.
void rip_corba_init_orb(int naming_port, const std::string& naming_host,
                        const std::string& iiop_host, int iiop_port);
CORBA::ORB_ptr rip_orb();
// "RootPOA", or "omniINSPOA" for objects whose key is their id.
PortableServer::POA_var object_adapter(const char* name);

// Requests wait until the first of these, and get TRANSIENT after the second.
void serve_requests();
void refuse_requests();

// "HOST:PORT", as the reference gives them to clients.
std::string address_of(CORBA::Object_ptr object);

// Milliseconds that others have for an answer when the RIP itself, or more than one job or client,
// waits for it.
constexpr CORBA::ULong kPatience = 30'000;

// For such a one; nil when it has another interface.
template <typename Interface>
typename Interface::_var_type narrow_with_patience(CORBA::Object_ptr object) {
  if (CORBA::is_nil(object)) return {};
  omniORB::setClientCallTimeout(object, kPatience);  // it may be asked what it is
  typename Interface::_var_type narrowed = Interface::_narrow(object);
  if (!CORBA::is_nil(narrowed)) omniORB::setClientCallTimeout(narrowed, kPatience);
  return narrowed;
}

// Makes the servant an object of the root adapter, for the rest of the run.
template <typename Servant>
auto* activate(Servant* servant) {
  PortableServer::ObjectId_var id = object_adapter("RootPOA")->activate_object(servant);
  return servant->_this();
}

}  // namespace rip
