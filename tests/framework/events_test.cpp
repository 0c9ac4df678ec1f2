#include "framework/events.h"

#include <gtest/gtest.h>

#include <string>

namespace rip {
namespace {

std::string heard;

void add_letter(void* receiver, const void*, const FcEvent&) {
  heard += *static_cast<const char*>(receiver);
}

TEST(Events, HandlersMayLeaveAndJoinWhileOthersHear) {
  char a = 'a', b = 'b', c = 'c';
  int sender = 0;
  FcEventConnect(&a, &sender, is_event<FcNotifyRemoved>, add_letter);
  FcEventConnect(&a, &sender, is_event<FcNotifyRemoved>, add_letter);
  FcEventConnect(&b, &sender, is_event<FcNotification>,
                 [](void* receiver, const void* from, const FcEvent& event) {
                   add_letter(receiver, from, event);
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
  FcEventDisconnect(nullptr, nullptr, nullptr);
  FcEventNotify(&sender, FcNotifyChanged(&a));
  EXPECT_EQ(heard, "babc");
  FcEventDisconnectAll(&sender);
  FcEventNotify(&sender, FcNotifyDestroyed(&a));
  EXPECT_EQ(heard, "babc");
}

}  // namespace
}  // namespace rip
