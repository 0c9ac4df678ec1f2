// The servants of the admins.
#include "remote/notify/admins.h"

#include <string>
#include <utility>

#include "core/devices/progress_interval.h"
#include "remote/hooks/link.h"
#include "remote/notify/channels.h"
#include "remote/system/orb.h"
#include "remote/system/process_watch.h"
#include "remote/system/threads.h"

namespace rip {
namespace {

using namespace RIPInterface;

// Lets clients register consumers for events, and set or ask a few things of the RIP. Each
// registration method only picks the topics; register_consumer questions the client, enters the
// consumer in the channels and has its process watched. The id it answers is what the shared base,
// RIPAdminServant, takes to unregister. The progress interval and the killing of jobs go through
// command_queue_run.
constexpr Topics kUsualJobTopics = kJobTopics & ~topic_of(JobEvent::page_buffer);

// Turns a list of numbers into bits: {1, 3} gives 10. The remainder is taken before the shift, so
// a number of 32 or more cannot make the shift undefined; 33 sets bit 1. Duplicates do no harm,
// and an empty list gives 0.
template <typename Numbers>
uint32_t mask_of(const Numbers& numbers) {
  uint32_t mask = 0;
  for (CORBA::ULong i = 0; i < numbers.length(); ++i) mask |= uint32_t{1} << numbers[i] % 32;
  return mask;
}

// With its start, so that a client that is back does not queue behind what its dead self has left.
std::string process_name(const TsnSystem::ServerInfo& info) {
  return std::to_string(info.started.year_month) + " " + std::to_string(info.started.milliseconds) +
         " " + info.identity.in();
}

// Each connection that is left from an earlier run of the client fails one call.
template <typename Question>
auto answer_to(Question question) {
  constexpr int kTries = 10;
  for (int tries = 1;; ++tries) {
    try {
      return question();
    } catch (const CORBA::COMM_FAILURE&) {
      // Nine failures are passed over without a pause; the tenth goes to the caller.
      if (tries == kTries) throw;
    }
  }
}

// All questions to the client come before consumer_register, so a client that fails to answer
// leaves nothing to undo. Only the watch is added later, because its callbacks need the id.
template <typename Reference>
CORBA::ULong register_consumer(Reference consumer, Topics topics, bool persistent = false) {
  if (CORBA::is_nil(consumer)) throw CORBA::BAD_PARAM(0, CORBA::COMPLETED_NO);
  // The limit belongs to the reference itself, which the adapter shares through _duplicate. That
  // is why lifting it below also frees the adapter's deliveries from it.
  omniORB::setClientCallTimeout(consumer, kPatience);
  std::unique_ptr<Consumer> adapter = answer_to([&] { return adapter_for(consumer); });
  const TsnSystem::ServerInfo_var info = answer_to([&] { return consumer->server_info_1(); });
  omniORB::setClientCallTimeout(consumer, 0);  // events have all the time that they need
  const uint32_t id = consumer_register(process_name(info.in()), topics, std::move(adapter));
  try {
    process_watcher watcher = {.id = id,
                               .process_gone = [id] { consumer_remove_by_id(id); },
                               .process_replaced = [id] { consumer_retry(id); }};
    // The parameter still belongs to the caller, so the watcher needs a reference of its own.
    if (persistent) watcher.consumer = TsnSystem::ServedByProcess::_duplicate(consumer);
    process_watch_add(std::move(watcher), info.in());
  } catch (...) {
    // Without a watch the entry would outlive its process, and the client never gets the id with
    // which to remove it.
    consumer_remove_by_id(id);
    throw;
  }
  return id;
}

// Virtual, so that a derived servant has a single RIPAdmin base and these overrides also serve its
// own interface.
class RIPAdminServant : public virtual POA_RIPInterface::RIPAdmin {
 public:
  CORBA::ULong rip_admin_impl_version() override { return RIPAdminImplVersion; }

  // Ids are counted across all kinds of consumers, so any of the admins can remove any
  // registration. This may wait briefly for a call to that consumer to end.
  void unregister_consumer_1(CORBA::ULong id) override {
    if (!consumer_remove_by_id(id)) throw NotConnected_1();
  }
};

class MonitorAdminServant : public POA_RIPInterface::MonitorAdmin, public RIPAdminServant {
 public:
  CORBA::ULong monitor_admin_impl_version() override { return MonitorAdminImplVersion; }

  CORBA::ULong register_consumer_1(MonitorConsumer_ptr consumer) override {
    return register_consumer(consumer, kMonitorTopic);
  }
};

class ProgressAdminServant : public POA_RIPInterface::ProgressAdmin, public RIPAdminServant {
 public:
  CORBA::ULong progress_admin_impl_version() override { return ProgressAdminImplVersion; }

  CORBA::Long progress_update_time_2() override {
    int32_t interval = 0;
    // The capture by reference relies on the command having run by the time command_queue_run
    // returns.
    command_queue_run([&] { interval = progress_interval_get(); });
    return interval;
  }

  void progress_update_time_2(CORBA::Long interval) override {
    command_queue_run([=] { progress_interval_set(interval); });
  }

  CORBA::ULong register_consumer_1(ProgressConsumer_ptr consumer,
                                   const ProgressTypeList& types) override {
    // The shift binds tighter than the mask: types {0, 2} give 5, which is moved up to the first
    // progress topic, and bits beyond the progress topics are then cut off.
    return register_consumer(consumer, mask_of(types) << kFirstProgressTopic & kProgressTopics);
  }
};

class JobStatusAdminServant : public POA_RIPInterface::JobStatusAdmin, public RIPAdminServant {
 public:
  CORBA::ULong job_status_admin_impl_version() override { return JobStatusAdminImplVersion; }

  CORBA::ULong register_consumer_1(JobStatusConsumer_ptr consumer) override {
    // Leaves out page_buffer; a client gets that event only by naming it in a list of events.
    return register_consumer(consumer, kUsualJobTopics);
  }

  CORBA::ULong register_persistent_consumer_1(JobStatusConsumer_ptr consumer) override {
    return register_consumer(consumer, kUsualJobTopics, true);
  }

  CORBA::ULong register_consumer_2(JobStatusConsumer_ptr consumer,
                                   const JobEventList& events) override {
    // Event numbers are topic bits as they stand, without a shift. An empty list still registers
    // the consumer, but no event will reach it.
    return register_consumer(consumer, mask_of(events) & kJobTopics);
  }

  CORBA::ULong register_persistent_consumer_2(JobStatusConsumer_ptr consumer,
                                              const JobEventList& events) override {
    return register_consumer(consumer, mask_of(events) & kJobTopics, true);
  }

  void kill_job_1(CORBA::ULong number) override {
    bool found = false;
    command_queue_run([&] { found = remote_services.kill_job(static_cast<int32_t>(number)); });
    if (!found) throw NoSuchJob_1();
  }
};

class RIPStatusAdminServant : public POA_RIPInterface::RIPStatusAdmin, public RIPAdminServant {
 public:
  CORBA::ULong rip_status_admin_impl_version() override { return RIPStatusAdminImplVersion; }

  CORBA::ULong register_consumer_1(RIPStatusConsumer_ptr consumer) override {
    return register_consumer(consumer, kRipStatusTopic);
  }
};

}  // namespace

Admins activate_admins() {
  // The fields of Admins are filled in their order, so both lists must change together.
  return {activate(new MonitorAdminServant), activate(new ProgressAdminServant),
          activate(new JobStatusAdminServant), activate(new RIPStatusAdminServant)};
}

}  // namespace rip
