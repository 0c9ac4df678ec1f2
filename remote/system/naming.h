// Objects by their paths in the naming service. All of this waits for other processes, and throws
// what they raise. A nil context stands for the root of the local service.
#pragma once

#include <omniORB4/CORBA.h>

#include <string>
#include <vector>

namespace rip {

struct naming_component {
  std::string id, kind;
};
using NamingPath = std::vector<naming_component>;

// Where the servers of a site stand.
NamingPath server_path(const char* module, const char* interface);

CosNaming::NamingContext_var naming_root_context();
CORBA::Object_var naming_resolve_path(const NamingPath& path, CosNaming::NamingContext_ptr context);
// Replaces what is there, and makes the contexts on the way.
void naming_bind_path(CORBA::Object_ptr object, const NamingPath& path,
                      CosNaming::NamingContext_ptr context);
CosNaming::NamingContext_var naming_parent_context(CosNaming::NamingContext_ptr context);  // or nil
// Asks one parent after the other.
CORBA::Object_var naming_resolve_upwards(const NamingPath& path,
                                         CosNaming::NamingContext_ptr context);

// As that, but nil whatever goes wrong.
CORBA::Object_var naming_find(const NamingPath& path, CosNaming::NamingContext_ptr context =
                                                          CosNaming::NamingContext::_nil());

}  // namespace rip
