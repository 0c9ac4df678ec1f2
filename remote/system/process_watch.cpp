// The processes of clients, each with a thread that pings it.
#include "remote/system/process_watch.h"

#include <omniORB4/minorCode.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "remote/system/orb.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

using TsnSystem::ServerInfo;

// A process counts as dead when this many pings in a row have failed. `ping_interval` divides by
// one less than this, so the value has to stay above 1.
constexpr int kFailureLimit = 3;
constexpr CORBA::ULong kDefaultInterval = 60;  // seconds

// One identity, whichever process has it at present. The entry can outlive its process: watchers
// with a consumer stay in it until a newer process comes.
struct process_watch_entry {
  ServerInfo info;
  std::map<uint32_t, process_watcher> watchers = {};
  uint64_t pinger = 0;  // the one thread that is to go on pinging; 0 once the process is dead
};

// The mutex guards the entries with all that is in them, and the counter. Pinger numbers start at
// 1 and are not used again, so 0 is free to mean that nobody pings.
struct Registry {
  std::mutex mutex;
  std::map<std::string, process_watch_entry> entries;  // by identity
  uint64_t pingers = 0;
};
// It is not destroyed at exit, since detached pingers may still lock it then.
Registry& registry = *new Registry;

// The month lies above the year in its word, so the word as a whole would put December last.
auto start_time(const ServerInfo& info) {
  // The year is in the low half and the month in the high one. December 2023 gives (2023, 12, ...)
  // and January 2024 gives (2024, 1, ...), so the tuples compare in the order of time.
  const auto year_month = static_cast<uint32_t>(info.started.year_month);
  return std::tuple(year_month & 0xFFFF, year_month >> 16, info.started.milliseconds);
}

// A period of 60 gives pings 30 seconds apart. A period of 1 would give 0 and a loop without a
// pause, so the result is raised to 1.
std::chrono::seconds ping_interval(const ServerInfo& info) {
  if (info.ping_period == 0) return std::chrono::seconds(kDefaultInterval);
  return std::chrono::seconds(std::max<CORBA::ULong>(info.ping_period / (kFailureLimit - 1), 1));
}

// Where the two share a reference, it leads to the newer.
void end_older(const ServerInfo& older, const ServerInfo& newer) {
  if (CORBA::is_nil(older.process) || older.process->_is_equivalent(newer.process)) return;
  // The callers hold the registry's lock, and this call may take long, so a worker makes it with a
  // copy of the older info.
  worker_run([older] { older.process->kill_1(); });
}

// Gives the new count of failures: a ping that succeeds starts it again from 0, and an object that
// no longer exists takes it to the limit at once.
int failures_after_ping(const ServerInfo& info, int failures) {
  try {
    info.process->ping_1();
    return 0;
  } catch (const CORBA::OBJECT_NOT_EXIST&) {
    return kFailureLimit;
  } catch (const CORBA::TRANSIENT& reason) {
    // A process that says so itself is only busy.
    const bool answered = reason.minor() != omni::TRANSIENT_ConnectFailed &&
                          reason.minor() != omni::TRANSIENT_CallTimedout &&
                          reason.minor() != omni::TRANSIENT_NoUsableProfile;
    // An answer of "busy" leaves the count as it was: 2 stays 2, and is not reset to 0.
    return failures + !answered;
  } catch (const CORBA::Exception&) {
    return failures + 1;
  }
}

// The lock is held for these two.
process_watch_entry* entry_of_pinger(const ServerInfo& info, uint64_t pinger) {
  // The number must match too: the identity may have passed to a newer process, which has its own
  // pinger.
  auto found = registry.entries.find(info.identity.in());
  return found != registry.entries.end() && found->second.pinger == pinger ? &found->second
                                                                           : nullptr;
}

// Watchers without a consumer are moved out of the entry and given back, so that the caller can
// call them once the lock is released.
std::vector<process_watcher> take_plain_watchers(process_watch_entry& entry) {
  std::vector<process_watcher> taken;
  std::erase_if(entry.watchers, [&](const auto& one) {
    const bool plain = CORBA::is_nil(one.second.consumer);
    if (plain) taken.push_back(one.second);
    return plain;
  });
  return taken;
}

void report_death(const ServerInfo& info, uint64_t pinger) {
  std::unique_lock lock(registry.mutex);
  process_watch_entry* entry = entry_of_pinger(info, pinger);
  if (!entry) return;
  // The next `process_watch_add` for this identity sees the 0 and starts a new pinger.
  entry->pinger = 0;
  const std::vector<process_watcher> gone = take_plain_watchers(*entry);
  if (entry->watchers.empty()) registry.entries.erase(info.identity.in());
  // A watcher's function may call `process_watch_remove`, which takes this same lock.
  lock.unlock();
  for (const process_watcher& watcher : gone) watcher.process_gone();
}

void keep_pinging(const ServerInfo& info, uint64_t pinger) {
  for (int failures = 0; failures < kFailureLimit;) {
    // The wait comes before the first ping. With an interval of 30 seconds a process that has
    // vanished is reported after 90 seconds, plus the time that the pings themselves take.
    std::this_thread::sleep_for(ping_interval(info));
    // The lock ends with this statement, so the ping below runs without it. A pinger that has been
    // superseded stops here.
    if (std::scoped_lock lock(registry.mutex); !entry_of_pinger(info, pinger)) return;
    failures = failures_after_ping(info, failures);
  }
  report_death(info, pinger);
}

void ask_for_survivor(const process_watcher& watcher) {
  // This asks the other process and may throw. The worker then ends quietly and the watcher stays.
  if (!watcher.consumer->_non_existent()) return;
  process_watch_remove(watcher.id);
  watcher.process_gone();
}

void replace_process(process_watch_entry& entry, const ServerInfo& info) {
  end_older(std::exchange(entry.info, info), info);
  // The old pinger finds that its number no longer matches and stops, and `process_watch_add`
  // starts one for the new process.
  entry.pinger = 0;
  // Those that are gone must not be called again when calls to the old process are.
  const std::vector<process_watcher> gone = take_plain_watchers(entry);
  // The lock is held here, so the functions are called on a worker, with copies. All survivors
  // hear of the new process before any of them is asked about.
  worker_run([gone, survivors = entry.watchers] {
    for (const process_watcher& watcher : gone) watcher.process_gone();
    for (const auto& one : survivors) one.second.process_replaced();
    for (const auto& one : survivors) {
      // Each has its own worker, so a call that hangs does not delay the others.
      worker_run([watcher = one.second] { ask_for_survivor(watcher); });
    }
  });
}

}  // namespace

void process_watch_add(process_watcher watcher, const ServerInfo& info) {
  if (!CORBA::is_nil(info.process)) omniORB::setClientCallTimeout(info.process, kPatience);
  std::scoped_lock lock(registry.mutex);
  // For a new identity the entry gets this very info, so neither comparison below applies. A known
  // identity keeps what it has.
  process_watch_entry& entry =
      registry.entries.try_emplace(info.identity.in(), process_watch_entry{info}).first->second;
  if (start_time(info) < start_time(entry.info)) {
    end_older(info, entry.info);
    throw CORBA::OBJECT_NOT_EXIST(0, CORBA::COMPLETED_NO);
  }
  if (start_time(info) > start_time(entry.info)) replace_process(entry, info);
  if (entry.pinger == 0) {
    // The new thread cannot look up its entry before the lock is released, and by then its number
    // is stored. If no thread can be started, the throw leaves the 0 in place.
    worker_run([info, pinger = ++registry.pingers] { keep_pinging(info, pinger); });
    entry.pinger = registry.pingers;
  }
  entry.watchers.emplace(watcher.id, watcher);
}

void process_watch_remove(uint32_t id) {
  std::scoped_lock lock(registry.mutex);
  for (auto& one : registry.entries) one.second.watchers.erase(id);
  std::erase_if(registry.entries, [](const auto& one) {
    // An entry that is still pinged stays without watchers, and so still tells an older process
    // from a newer one.
    return one.second.pinger == 0 && one.second.watchers.empty();
  });
}

}  // namespace rip
