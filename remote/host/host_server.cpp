// Finds the RIP's own host server.
#include "remote/host/host_server.h"

#include <atomic>
#include <mutex>

#include "Names.hh"
#include "core/host_services.h"
#include "remote/system/naming.h"
#include "remote/system/orb.h"
#include "remote/system/threads.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

using HostInterface::Host_var;

Host_var resolve_host_server(CosNaming::NamingContext_ptr start) {
  using Ids = Names::NamesConstants;
  try {
    return narrow_with_patience<HostInterface::Host>(
        naming_find(server_path(Ids::host_module_id, Ids::host_interface_id), start));
  } catch (const CORBA::Exception&) {
    return {};
  }
}

// One that has been found is kept; one that is missing may yet be started.
Host_var find_host_server() {
  static std::mutex mutex;
  static Host_var& host = *new Host_var;
  std::scoped_lock lock(mutex);
  if (!CORBA::is_nil(host)) return host;
  return host = resolve_host_server(CosNaming::NamingContext::_nil());
}

void report_missing_host() {
  static std::atomic<bool> reported;
  if (reported.exchange(true)) return;
  command_queue_post([] {
    host_services.report(
        "Could not find a host server in the local Naming Service.  Ensure your system is "
        "correctly set up.\n");
  });
}

}  // namespace

bool is_on_own_host(HostInterface::File_ptr file) try {
  const Host_var own = find_host_server();
  if (CORBA::is_nil(own)) return false;
  const TsnSystem::ServerInfo_var info = file->server_info_1();
  const CosNaming::NamingContext_var names = info->process->resolve_local_nameservice_3();
  if (CORBA::is_nil(names)) return false;  // which would stand for our own
  const Host_var other = resolve_host_server(names);
  return !CORBA::is_nil(other) && own->is_identical(other);
} catch (const CORBA::Exception&) {
  return false;
}

HostInterface::File_var open_on_host_server(const std::string& path) try {
  const Host_var host = find_host_server();
  if (!CORBA::is_nil(host)) return host->open_file_2(uni_string(path));
  report_missing_host();
  return {};
} catch (const CORBA::Exception&) {
  return {};
}

}  // namespace rip
