// Who hears when something was renamed, removed or changed. A sender or receiver is any address
// that stays as long as its registrations. Main thread only.
#pragma once

#include <cstdint>
#include <string_view>

namespace rip {

struct FcEvent {
  virtual ~FcEvent() = default;
};
struct FcNotification : FcEvent {
  explicit FcNotification(const void* subject) : subject(subject) {}
  const void* subject;  // what it happened to
};
struct FcNotifyChanged : FcNotification {
  using FcNotification::FcNotification;
};
struct FcNotifyRenamed : FcNotification {
  FcNotifyRenamed(const void* subject, std::string_view old_name, std::string_view new_name)
      : FcNotification(subject), old_name(old_name), new_name(new_name) {}
  std::string_view old_name, new_name;
};
struct FcNotifyRemoved : FcNotification {
  using FcNotification::FcNotification;
};
struct FcNotifyDestroyed : FcNotifyRemoved {
  using FcNotifyRemoved::FcNotifyRemoved;
};
struct FcNotifyValue : FcNotification {
  FcNotifyValue(const void* subject, int32_t value) : FcNotification(subject), value(value) {}
  int32_t value;
};

using FcEventHandler = void (*)(void* receiver, const void* sender, const FcEvent& event,
                                void* data);
// Whether an event is of a class or of one made from it; also names the class.
using FcEventTest = bool (*)(const FcEvent& event);

template <typename Event>
bool is_event(const FcEvent& event) {
  return dynamic_cast<const Event*>(&event) != nullptr;
}

struct FcRegistration;
using FcEventRemoved = void (*)(const FcRegistration& registration);

struct FcRegistration {
  void* receiver;
  const void* sender;
  FcEventTest test;
  FcEventHandler handler;
  void* data;              // for the handler
  FcEventRemoved removed;  // may be null; the place to free `data`
};

// As in FcEventConnect(this, &device, is_event<FcNotifyRenamed>, handler). What is registered
// already stays registered once.
void FcEventConnect(void* receiver, const void* sender, FcEventTest test, FcEventHandler handler,
                    void* data = nullptr, FcEventRemoved removed = nullptr);
// Null stands for any, but not for all three.
void FcEventDisconnect(const void* receiver, const void* sender, FcEventTest test);
void FcEventDisconnectAll(const void* object);  // as receiver and as sender

// Calls the handlers, the latest first. They may connect and disconnect.
void FcEventNotify(const void* sender, const FcEvent& event);

}  // namespace rip
