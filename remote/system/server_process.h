// The object that stands for this process, and what all its other objects say of it.
#pragma once

#include <string>

#include "TsnSystem.hh"

namespace rip {

// Now.
TsnSystem::ServerStamp clock_server_stamp();

// These two come before any request is served.
TsnSystem::ServerProcess_var server_process_servant_create(const std::string& identity);
void server_process_add_module(const char* name, TsnSystem::ServerModule_ptr module);

class ServedByProcessServant : public virtual POA_TsnSystem::ServedByProcess {
 public:
  CORBA::ULong served_by_process_impl_version() override { return 1; }
  TsnSystem::ServerInfo* server_info_1() override;
};

class server_module_servant : public virtual POA_TsnSystem::ServerModule,
                              public ServedByProcessServant {
 public:
  explicit server_module_servant(const char* name) : name_(name) {}

  CORBA::ULong server_module_impl_version() override { return 2; }
  char* name_2() override { return CORBA::string_dup(name_); }

 private:
  const char* name_;
};

}  // namespace rip
