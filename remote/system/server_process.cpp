// The servant of this process.
#include "remote/system/server_process.h"

#include <chrono>

#include "platform/clock.h"
#include "platform/ending.h"
#include "remote/system/naming.h"
#include "remote/system/orb.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

constexpr unsigned kTimeToReply = 20;  // milliseconds

struct Process {
  TsnSystem::ServerInfo info;
  TsnSystem::ModuleInfoSeq modules;
};
// Null until `server_process_servant_create` has run. The servants read it without a check or a
// lock, so it is filled before requests are served.
Process* process;

class ServerProcessServant : public virtual POA_TsnSystem::ServerProcess,
                             public ServedByProcessServant {
 public:
  CORBA::ULong server_process_impl_version() override { return 3; }

  TsnSystem::ModuleInfoSeq* get_server_modules_2() override {
    // The ORB frees what a servant returns, so each caller gets a copy of its own.
    return new TsnSystem::ModuleInfoSeq(process->modules);
  }

  CosNaming::NamingContext_ptr resolve_local_nameservice_3() override {
    return naming_root_context()._retn();
  }

  void ping_1() override {}

  // Nothing is tidied up: the interpreter is running on all of it.
  void kill_1() override {
    // The request returns at once, and the worker leaves 20 milliseconds for its reply to go out
    // before the process ends.
    worker_run([] {
      platform::sleep_milliseconds(kTimeToReply);
      platform::end_process_at_once(0);
    });
  }
};

}  // namespace

TsnSystem::ServerStamp clock_server_stamp() {
  const int64_t milliseconds =
      std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
  const platform::LocalTime now = platform::utc_time(milliseconds / 1000);
  // The time within the month: day 2 at 03:04:05.006 gives 183845 seconds and so 183845006
  // milliseconds. Even the end of a 31st day, 2764799999, fits in 32 unsigned bits.
  const int64_t seconds = ((now.day * 24 + now.hour) * 60 + now.minute) * 60 + now.second;
  return {static_cast<CORBA::ULong>(seconds * 1000 + milliseconds % 1000),
          now.month << 16 | now.year};
}

TsnSystem::ServerProcess_var server_process_servant_create(const std::string& identity) {
  // It has to exist before the servant is activated, since the servant's methods read it.
  process = new Process;
  process->info.process = activate(new ServerProcessServant);
  process->info.identity = identity.c_str();
  process->info.started = clock_server_stamp();
  // A watcher that works as `ping_interval` does takes 0 as its default of 60 seconds.
  process->info.ping_period = 0;
  // The info keeps its own reference, and the caller releases this one.
  return TsnSystem::ServerProcess::_duplicate(process->info.process);
}

void server_process_add_module(const char* name, TsnSystem::ServerModule_ptr module) {
  // The sequence grows by one, and the old length is the index of the new element.
  const CORBA::ULong last = process->modules.length();
  process->modules.length(last + 1);
  process->modules[last].name = name;
  // The sequence releases its reference when it goes, so it needs one of its own and the caller
  // keeps his.
  process->modules[last].module = TsnSystem::ServerModule::_duplicate(module);
}

TsnSystem::ServerInfo* ServedByProcessServant::server_info_1() {
  return new TsnSystem::ServerInfo(process->info);
}

}  // namespace rip
