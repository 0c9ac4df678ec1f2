// The four kinds of consumer, each behind the one call that tells it of an event.
#pragma once

#include <memory>

#include "RIPInterface.hh"
#include "remote/hooks/events.h"

namespace rip {

class Consumer {
 public:
  virtual ~Consumer() = default;
  // Waits for the client, and throws what that raises.
  virtual void deliver(const NotificationEvent& event) = 0;
};

// Those that have versions are asked for theirs.
std::unique_ptr<Consumer> adapter_for(RIPInterface::JobStatusConsumer_ptr consumer);
std::unique_ptr<Consumer> adapter_for(RIPInterface::ProgressConsumer_ptr consumer);
std::unique_ptr<Consumer> adapter_for(RIPInterface::MonitorConsumer_ptr consumer);
std::unique_ptr<Consumer> adapter_for(RIPInterface::RIPStatusConsumer_ptr consumer);

}  // namespace rip
