// Who hears when something was renamed, removed or changed.
#include "framework/events.h"

#include <algorithm>
#include <list>

namespace rip {
namespace {

struct Registration {
  void* receiver;
  const void* sender;
  FcEventTest test;
  FcEventHandler handler;
  bool removed = false;

  bool operator==(const Registration&) const = default;
};

// The latest first, so that a notification doesn't meet what its handlers add. What they remove
// stays in the list until the outermost notification ends.
std::list<Registration> registrations;
int notifying = 0;

void drop_removed() {
  if (notifying > 0) return;
  registrations.remove_if([](const Registration& registration) { return registration.removed; });
}

}  // namespace

void FcEventConnect(void* receiver, const void* sender, FcEventTest test, FcEventHandler handler) {
  Registration wanted = {receiver, sender, test, handler};
  if (std::find(registrations.begin(), registrations.end(), wanted) == registrations.end()) {
    registrations.push_front(wanted);
  }
}

void FcEventDisconnect(const void* receiver, const void* sender, FcEventTest test) {
  if (!receiver && !sender && !test) return;
  for (Registration& registration : registrations) {
    bool matches = (!receiver || receiver == registration.receiver) &&
                   (!sender || sender == registration.sender) &&
                   (!test || test == registration.test);
    registration.removed = registration.removed || matches;
  }
  drop_removed();
}

void FcEventDisconnectAll(const void* object) {
  FcEventDisconnect(nullptr, object, nullptr);
  FcEventDisconnect(object, nullptr, nullptr);
}

void FcEventNotify(const void* sender, const FcEvent& event) {
  ++notifying;
  for (const Registration& registration : registrations) {
    if (registration.removed || registration.sender != sender || !registration.test(event))
      continue;
    registration.handler(registration.receiver, sender, event);
  }
  --notifying;
  drop_removed();
}

}  // namespace rip
