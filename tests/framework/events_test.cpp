/*
 * Checks how events travel from a sender to the handlers registered for it. Handlers append
 * letters to one shared string, which therefore shows who heard an event and in which order.
 * Registrations may change while an event is being delivered, and the last test watches the cost
 * with many of them.
 */
#include "framework/events.h"

#include <gtest/gtest.h>

#include <string>

namespace rip {
namespace {

std::string heard;

void add_letter(void* receiver, const void*, const FcEvent&, void*) {
  heard += *static_cast<const char*>(receiver);
}

// The newest registration hears first, and the doubled one for a counts once, which gives "ba".
// While handling that event b swaps its registration for one on FcNotifyValue, so the next event
// adds just its letter.
TEST(Events, HandlersMayLeaveAndJoinWhileOthersHear) {
  char a = 'a', b = 'b', c = 'c';
  int sender = 0;
  FcEventConnect(&a, &sender, is_event<FcNotifyRemoved>, add_letter);
  FcEventConnect(&a, &sender, is_event<FcNotifyRemoved>, add_letter);
  FcEventConnect(&b, &sender, is_event<FcNotification>,
                 [](void* receiver, const void* from, const FcEvent& event, void*) {
                   add_letter(receiver, from, event, nullptr);
                   FcEventDisconnectAll(receiver);
                   FcEventConnect(receiver, from, is_event<FcNotifyValue>, add_letter);
                 });
  FcEventConnect(&c, &sender, is_event<FcNotifyChanged>, add_letter);
  FcEventNotify(&sender, FcNotifyDestroyed(&a));
  EXPECT_EQ(heard, "ba");
  FcEventNotify(&sender, FcNotifyValue(&a, 1));
  EXPECT_EQ(heard, "bab");
  FcEventNotify(&a, FcNotifyChanged(&a));
  EXPECT_EQ(heard, "bab");
  // Three nulls remove nothing: c still hears the next event.
  FcEventDisconnect(nullptr, nullptr, nullptr);
  FcEventNotify(&sender, FcNotifyChanged(&a));
  EXPECT_EQ(heard, "babc");
  FcEventDisconnectAll(&sender);
  FcEventNotify(&sender, FcNotifyDestroyed(&a));
  EXPECT_EQ(heard, "babc");
}

TEST(Events, DataGoesToTheHandlerAndComesBackWhenItIsRemoved) {
  heard.clear();
  char a = 'a', b = 'b';
  int receiver = 0, sender = 0;
  auto hear = [](void* to, const void* from, const FcEvent& event, void* data) {
    add_letter(data, from, event, nullptr);
    // The null matcher removes every registration of this pair, so the one for a is never called
    // though it was waiting its turn.
    FcEventDisconnect(to, from, nullptr);
  };
  auto removed = [](const FcRegistration& registration) {
    heard += {'-', *static_cast<char*>(registration.data)};
  };
  // The second &a is a duplicate and keeps the old place; otherwise a would be heard before b.
  for (char* data : {&a, &b, &a}) {
    FcEventConnect(&receiver, &sender, is_event<FcNotifyValue>, hear, data, removed);
  }
  FcEventNotify(&sender, FcNotifyValue(&a, 1));
  EXPECT_EQ(heard, "b-b-a");
  FcEventConnect(&receiver, &sender, is_event<FcNotifyValue>, hear, &a, removed);
  // Here the nulls match any receiver and sender, since a matcher is given.
  FcEventDisconnect(nullptr, nullptr, is_event<FcNotifyValue>);
  EXPECT_EQ(heard, "b-b-a-a");
}

// Takes minutes if a call walks the registrations of others.
TEST(Events, ManyListenersDoNotSlowEachOther) {
  heard.clear();
  // The address of each character serves as a separate object. A walk over all registrations per
  // call would need about 100000 times 100000 steps.
  std::string objects(100000, 'x');
  for (char& own : objects) {
    FcEventConnect(&own, &own, is_event<FcNotifyChanged>, add_letter);
    FcEventConnect(&own, &objects, is_event<FcNotifyChanged>, add_letter);
  }
  for (char& own : objects) FcEventNotify(&own, FcNotifyChanged(&own));
  for (char& own : objects) FcEventDisconnectAll(&own);
  FcEventNotify(&objects, FcNotifyChanged(&objects));
  EXPECT_EQ(heard, objects);
}

}  // namespace
}  // namespace rip
