// Watches the processes of clients, and says when one has died or a newer one has its identity. Of
// two with one identity the older is ended.
#pragma once

#include <cstdint>
#include <functional>

#include "TsnSystem.hh"

namespace rip {

// Its functions are called on a worker, with no lock held.
struct process_watcher {
  uint32_t id;
  std::function<void()> process_gone;  // the watcher has been removed
  // With a consumer it outlasts the process, until a newer one says that it has no such object.
  TsnSystem::ServedByProcess_var consumer = {};
  std::function<void()> process_replaced = {};  // and the consumer may be back
};

// Throws OBJECT_NOT_EXIST for a process that is older than one that is known.
void process_watch_add(process_watcher watcher, const TsnSystem::ServerInfo& info);
void process_watch_remove(uint32_t id);

}  // namespace rip
