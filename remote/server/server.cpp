// The start and the end of the server, and its registration with others.
#include "remote/server/server.h"

#include <exception>
#include <string>

#include "Names.hh"
#include "TsnLogAdmin.hh"
#include "core/host_services.h"
#include "framework/format.h"
#include "platform/clock.h"
#include "platform/ending.h"
#include "platform/process.h"
#include "remote/bridge/bridge_device.h"
#include "remote/host/stream_device.h"
#include "remote/notify/channels.h"
#include "remote/server/control.h"
#include "remote/server/font_list.h"
#include "remote/server/instance_record.h"
#include "remote/system/naming.h"
#include "remote/system/orb.h"
#include "remote/system/server_process.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

using Ids = Names::NamesConstants;
using Ports = Persistence::PersistenceConstants;

constexpr const char* kStartFailure = "Failed to start PELORN interface";
constexpr int kFirstTransientInstance = 1024;
// Milliseconds for the last events. After a signal all of the end has less than two seconds.
constexpr int64_t kLastEvents = 2000, kLastEventsAfterSignal = 1000;
constexpr unsigned kTimeToReply = 50;

struct Server {
  TsnSystem::ServerProcess_var process;
  RIPInterface::RIPControl_var control;
  TsnLogAdmin::TsnLog_var job_log;  // nothing is written to it
};
Server& server = *new Server;

// True when it has returned without an exception.
bool call_succeeds(const std::function<void()>& call) {
  bool succeeded = false;
  remote_call_run(
      [&] {
        call();
        succeeded = true;
      },
      false);
  return succeeded;
}

// ---------------------------------------------------------------- the start

void start_orb(const RemoteOptions& options) {
  const int base = options.base_port < 0 ? Ports::default_base_port : options.base_port;
  rip_corba_init_orb(
      base + Ports::name_service_offset,
      options.naming_host.empty() ? platform::host_name() : options.naming_host,
      options.iiop_host.empty() ? local_host_by_policy(options.policy) : options.iiop_host,
      options.instance < 0 ? 0 : base + Ports::rip_offset + options.instance);
}

// Three words, low bytes first: 0, the instance and 1, 0. Clients keep references with this key.
RIPInterface::RIPControl_ptr activate_persistent(POA_RIPInterface::RIPControl* servant,
                                                 int instance) {
  PortableServer::ObjectId key;
  key.length(12);
  for (CORBA::ULong i = 0; i < key.length(); ++i) {
    key[i] = i / 4 == 1 ? static_cast<CORBA::Octet>((instance + 1) >> i % 4 * 8) : 0;
  }
  const PortableServer::POA_var adapter = object_adapter("omniINSPOA");
  adapter->activate_object_with_id(key, servant);
  const CORBA::Object_var object = adapter->id_to_reference(key);
  return RIPInterface::RIPControl::_narrow(object);
}

void start_serving(const RemoteOptions& options) {
  const bool persistent = options.instance >= 0;
  const int number =
      persistent ? options.instance : platform::process_id() + kFirstTransientInstance;
  server.process = server_process_servant_create(FwFormat(
      FormatMode::plain, "%s:%s:%d", platform::host_name(), "RIPInterface_RIPControl", number));
  const std::string name = read_instance_name(number);
  POA_RIPInterface::RIPControl* servant = new_control_servant(name);
  server.control = persistent ? activate_persistent(servant, number) : activate(servant);
  server_process_add_module(Ids::rip_interface_id, server.control);
  serve_requests();
  const CORBA::String_var reference = rip_orb()->object_to_string(server.control);
  write_instance_record(name, reference.in());
}

void bind_control(int instance) {
  NamingPath path = server_path(Ids::rip_module_id, Ids::rip_interface_id);
  path.push_back({std::to_string(instance), TsnNaming::TsnNamingConstants::identity_kind});
  naming_bind_path(server.control, path, CosNaming::NamingContext::_nil());
}

// A nil reference raises an exception like any other that is of no use.
void register_with_client(const std::string& reference) {
  const CORBA::Object_var object = rip_orb()->string_to_object(reference.c_str());
  const auto client = narrow_with_patience<TsnSystem::RegisterServer>(object);
  client->register_server_1(server.process);
}

const char* rip_corba_start_server(const RemoteOptions& options) {
  try {
    start_orb(options);
    start_serving(options);
  } catch (...) {
    return kStartFailure;
  }
  if (options.instance >= 0 && !call_succeeds([&] { bind_control(options.instance); })) {
    return "Could not register persistent RIP with its local CORBA name service";
  }
  const std::string& client = options.client_reference;
  if (!client.empty() && !call_succeeds([&] { register_with_client(client); })) {
    return "Failed to register RIP with client";
  }
  host_services.report(FwFormat(FormatMode::translate, "Remote clients are served on %s\n",
                                address_of(server.control)));
  return nullptr;
}

// ---------------------------------------------------------------- the job logger

const char* rip_register_with_job_logger() {
  const char* failure = nullptr;
  const bool returned = call_succeeds([&] {
    const CORBA::Object_var found =
        naming_find(server_path(Ids::job_logger_module_id, Ids::job_logger_interface_id));
    if (CORBA::is_nil(found)) return;
    const auto logger = narrow_with_patience<TsnSystem::RegisterServer>(found);
    if (!CORBA::is_nil(logger)) return logger->register_server_1(server.process);
    failure = "Failed to narrow job logger RegisterServer object";
  });
  return returned ? failure : "Failed to register RIP with job logger";
}

void remote_find_job_log() {
  const auto factory = narrow_with_patience<TsnLogAdmin::TsnLogFactory>(
      naming_find(server_path(Ids::log_module_id, Ids::log_interface_id)));
  if (!CORBA::is_nil(factory)) server.job_log = factory->find_alarm_log();
}

const char* register_services() {
  const char* failure = rip_register_with_job_logger();
  if (!failure) remote_call_run(remote_find_job_log, false);
  return failure;
}

// ---------------------------------------------------------------- the end

void notification_channels_wait_idle() {
  const int64_t limit = platform::stop_requested() ? kLastEventsAfterSignal : kLastEvents;
  const int64_t end = platform::monotonic_microseconds() + limit * 1000;
  while (!notification_channels_idle() && platform::monotonic_microseconds() < end) {
    platform::sleep_milliseconds(2);
  }
}

// The ORB is not shut down: that waits for every call, and a peer may never answer.
// Consumers may still unregister when they hear of the end.
void rip_corba_stop_server() {
  const bool had_commands = command_queue_close();
  const bool had_listings = font_list_close();
  notification_channels_wait_idle();
  refuse_requests();
  if (had_commands || had_listings) platform::sleep_milliseconds(kTimeToReply);
}

void register_devices() {
  register_device_type(&corba_device);
  register_device_type(&remote_stream_device);
}

}  // namespace

constinit const RemoteServer corba_server = {.register_devices = register_devices,
                                             .start = rip_corba_start_server,
                                             .register_services = register_services,
                                             .stop = rip_corba_stop_server,
                                             .drain_commands = command_queue_drain,
                                             .post = notify_queue_post};

}  // namespace rip
