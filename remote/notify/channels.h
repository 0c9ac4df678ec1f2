// The consumers that are registered, and the events on their way to them.
//
// Each process of a client has a channel: a queue, and a thread that makes one call after the
// other. So a client hears of things in their order, and one that does not answer holds up only
// itself.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "remote/hooks/events.h"
#include "remote/notify/consumers.h"

namespace rip {

// Answers a number that no other registration has had.
uint32_t consumer_register(const std::string& process, Topics topics,
                           std::unique_ptr<Consumer> consumer);
// What it has not been told yet is dropped; a call that is under way gets a little time to end.
// False when there is no such registration.
bool consumer_remove_by_id(uint32_t id);
// Its process has been replaced: the channel tries again now, however long it was going to wait,
// and gives up a call that is still under way.
void consumer_retry(uint32_t id);

void notify_queue_post(Topics topics, const NotificationEvent& event);
// Whether all that was posted has arrived.
bool notification_channels_idle();

}  // namespace rip
