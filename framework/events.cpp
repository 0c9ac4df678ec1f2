// Who hears when something was renamed, removed or changed.
#include "framework/events.h"

#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

namespace rip {
namespace {

using Serial = uint64_t;
// The latest first. Shared with the notifications under way, which skip what has been removed
// since.
using Registrations = std::map<Serial, std::shared_ptr<FcRegistration>, std::greater<>>;
using Index = std::unordered_map<const void*, Registrations>;

Index by_sender, by_receiver;
Serial last_serial = 0;

// A copy, since whoever is called may connect and disconnect.
Registrations registrations_of(const Index& index, const void* key) {
  auto found = index.find(key);
  return found == index.end() ? Registrations() : found->second;
}

// Those that may be of the receiver and the sender, from the shorter of their lists.
Registrations candidates(const void* receiver, const void* sender) {
  auto count = [](const Index& index, const void* key) {
    return index.contains(key) ? index.at(key).size() : 0;
  };
  if (receiver && (!sender || count(by_receiver, receiver) < count(by_sender, sender))) {
    return registrations_of(by_receiver, receiver);
  }
  if (sender) return registrations_of(by_sender, sender);
  Registrations all;
  for (const auto& [key, some] : by_sender) all.insert(some.begin(), some.end());
  return all;
}

void unlink(Index& index, const void* key, Serial serial) {
  index[key].erase(serial);
  if (index[key].empty()) index.erase(key);
}

}  // namespace

void FcEventConnect(void* receiver, const void* sender, FcEventTest test, FcEventHandler handler,
                    void* data, FcEventRemoved removed) {
  for (const auto& [serial, other] : candidates(receiver, sender)) {
    if (other->receiver == receiver && other->sender == sender && other->test == test &&
        other->handler == handler && other->data == data) {
      return;
    }
  }
  auto made = std::make_shared<FcRegistration>(receiver, sender, test, handler, data, removed);
  ++last_serial;
  by_sender[sender][last_serial] = by_receiver[receiver][last_serial] = made;
}

void FcEventDisconnect(const void* receiver, const void* sender, FcEventTest test) {
  if (!receiver && !sender && !test) return;
  std::vector<FcRegistration> gone;
  for (const auto& [serial, registration] : candidates(receiver, sender)) {
    if ((receiver && receiver != registration->receiver) ||
        (sender && sender != registration->sender) || (test && test != registration->test)) {
      continue;
    }
    unlink(by_sender, registration->sender, serial);
    unlink(by_receiver, registration->receiver, serial);
    gone.push_back(*registration);
    registration->handler = nullptr;
  }
  for (const FcRegistration& registration : gone) {
    if (registration.removed) registration.removed(registration);
  }
}

void FcEventDisconnectAll(const void* object) {
  FcEventDisconnect(nullptr, object, nullptr);
  FcEventDisconnect(object, nullptr, nullptr);
}

void FcEventNotify(const void* sender, const FcEvent& event) {
  for (const auto& [serial, registration] : registrations_of(by_sender, sender)) {
    if (!registration->handler || !registration->test(event)) continue;
    registration->handler(registration->receiver, sender, event, registration->data);
  }
}

}  // namespace rip
