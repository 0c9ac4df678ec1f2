// Events as the operations of consumers.
#include "remote/notify/consumers.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "framework/integers.h"
#include "framework/text.h"
#include "framework/text_pieces.h"
#include "remote/host/host_server.h"
#include "remote/system/wire.h"

namespace rip {
namespace {

// Calls the `send` that takes the event; no other events are posted to a consumer.
template <typename Adapter, typename Interface>
class AdapterOf : public Consumer {
 public:
  // The member releases its reference in the end, so it takes a duplicate and leaves the caller's
  // alone.
  explicit AdapterOf(Interface::_ptr_type consumer) : consumer_(Interface::_duplicate(consumer)) {}

  void deliver(const NotificationEvent& event) final {
    auto send = [&adapter = static_cast<Adapter&>(*this)](const auto& one) {
      // An event without a fitting send is dropped in silence, and this is decided at compile
      // time. A send that is misspelt, private or takes the wrong type therefore gives no error;
      // the event just never arrives.
      if constexpr (requires { adapter.send(one); }) adapter.send(one);
    };
    std::visit(send, event);
  }

 protected:
  Interface::_var_type consumer_;
};

// 2550 pixels at 300 to the inch are 612 points. A resolution of 0 or less gives 0 instead of a
// division by it.
float points(int32_t pixels, int32_t resolution) {
  return resolution > 0 ? static_cast<float>(pixels * 72.0 / resolution) : 0;
}

// Passes on job events, holding back those that the client's version does not know. Such an event
// counts as delivered, so the channel goes on to the next one.
class JobStatusFilter : public AdapterOf<JobStatusFilter, RIPInterface::JobStatusConsumer> {
 public:
  using AdapterOf::AdapterOf;

  void send(const event::JobStarted& event) { consumer_->job_started_1(event.job); }
  void send(const event::JobRippedPage& event) {
    consumer_->job_ripped_page_1(event.job, event.page);
  }
  void send(const event::JobFinished& event) { consumer_->job_finished_1(event.job, event.failed); }
  void send(const event::InputsEnabled& event) {
    if (version() >= 2) consumer_->input_channels_enabled_2(event.enabled);
  }
  void send(const event::JobName& event) {
    if (version() >= 3) consumer_->uni_set_job_name_3(event.job, uni_string(event.name));
  }
  void send(const event::PageBufferRipped& event) {
    // Checked before the file is opened, so an old client costs the host server nothing.
    if (version() < 4) return;
    const HostInterface::File_var file = open_on_host_server(event.path);
    // Without a file there is nothing to hand over, and the event is dropped rather than tried
    // again.
    if (CORBA::is_nil(file)) return;
    const RIPInterface::FloatPair resolution = {float(event.x_resolution),
                                                float(event.y_resolution)};
    // Each side is converted with the resolution of its own direction, as the two may differ.
    const RIPInterface::FloatPair size = {points(event.width, event.x_resolution),
                                          points(event.height, event.y_resolution)};
    consumer_->job_ripped_page_buffer_4(event.job, event.page, file, uni_string(event.title),
                                        resolution, size, uni_string(event.separation));
  }

 private:
  CORBA::ULong version() {
    // 0 stands for not known yet: the client is asked again at each use until it answers something
    // else.
    if (version_ == 0) version_ = consumer_->job_status_consumer_impl_version();
    return version_;
  }

  // The base is constructed first, so consumer_ is already set here. If the question throws, no
  // adapter comes into being and the registration fails.
  CORBA::ULong version_ = consumer_->job_status_consumer_impl_version();
};

// 50 of 200 gives 25. A total that is 0 or negative gives 0, which avoids the division.
CORBA::ULong remote_progress_percent(const event::ProgressUpdate& dial) {
  if (dial.total <= 0) return 0;
  return integer_from_double<CORBA::ULong>(double(dial.done) / double(dial.total) * 100);
}

class ProgressFilter : public AdapterOf<ProgressFilter, RIPInterface::ProgressConsumer> {
 public:
  explicit ProgressFilter(RIPInterface::ProgressConsumer_ptr consumer) : AdapterOf(consumer) {
    consumer->progress_consumer_impl_version();  // there is only one, but it must be able to say so
  }

  void send(const event::ProgressStart& event) {
    consumer_->start_progress_1(CORBA::ULong(event.type));
  }
  void send(const event::ProgressEnd& event) {
    consumer_->end_progress_1(CORBA::ULong(event.type));
  }
  // Each type of dial has its own operation. The bound and unbound ones get their counts as words,
  // paint_to_disk and output as 32-bit numbers, and the others only a percentage.
  void send(const event::ProgressUpdate& dial) {
    const CORBA::ULong job = dial.job, page = dial.page, percent = remote_progress_percent(dial);
    const auto done = bounded<int32_t>(dial.done), total = bounded<int32_t>(dial.total);
    // Added as unsigned, because a signed sum past INT32_MAX would be undefined. With 30 done and
    // 5 in second it is 35.
    const auto sum = int32_t(uint32_t(done) + uint32_t(bounded<int32_t>(dial.second)));
    switch (dial.type) {
      case ProgressType::publishing:
        // Publishing is not passed on to consumers.
        return;
      case ProgressType::bound:
        return consumer_->update_bound_progress_1(job, to_words(dial.done), to_words(dial.total),
                                                  uni_string(dial.title));
      case ProgressType::unbound:
        return consumer_->update_unbound_progress_1(job, to_words(dial.done), to_words(dial.second),
                                                    to_words(dial.total), uni_string(dial.title));
      case ProgressType::crd_generation:
        return consumer_->update_crd_generation_progress_1(job, percent);
      case ProgressType::recombination:
        return consumer_->update_recombination_progress_1(job, page, percent);
      case ProgressType::screening_generation:
        return consumer_->update_screening_generation_progress_1(job, page, percent);
      case ProgressType::trapping_transfer:
        return consumer_->update_trapping_transfer_progress_1(job, page, percent);
      case ProgressType::trapping_generation:
        return consumer_->update_trapping_generation_progress_1(job, page, percent);
      case ProgressType::paint_to_disk:
        return consumer_->update_paint_to_disk_progress_1(job, page, done, total);
      case ProgressType::output:
        return consumer_->update_output_progress_1(job, page, sum, done, total);
    }
  }
};

// A job's output comes in buffers, which end anywhere: also in the middle of a character.
class MonitorWriter : public AdapterOf<MonitorWriter, RIPInterface::MonitorConsumer> {
 public:
  using AdapterOf::AdapterOf;

  void send(const event::MonitorText& event) {
    // The bytes kept from last time go in front only if they are of the same job; one job's rest
    // must not begin another's text.
    const std::string text = (event.job == unfinished_.job ? unfinished_.text : "") + event.text;
    // If a buffer ends with "ab" and the first byte of a two-byte character, the text up to and
    // including "ab" is sent now and that byte waits for the next buffer.
    const size_t whole = text.size() - unfinished_bytes(text);
    write(event.job, uni_string(std::string_view(text).substr(0, whole)));
    unfinished_ = {event.job, text.substr(whole)};  // not before: a call that fails is made again
  }

 private:
  void write(int32_t job, const TsnTypes::UniString& text) {
    // A buffer that held no more than the beginning of a character has nothing to send yet.
    if (text.length() == 0) return;
    // Text without a job, and all text for a client of version 1, goes through the older
    // operation, which does not carry the job's number.
    if (job == kNoJob || version_ < 2) return consumer_->uni_write_monitor_1(text);
    consumer_->uni_write_job_monitor_2(job, text);
  }

  event::MonitorText unfinished_ = {kNoJob, ""};
  // Asked once, during construction, when the base has already set consumer_.
  CORBA::ULong version_ = consumer_->monitor_consumer_impl_version();
};

// Asks for no version, so unlike the other adapters it is built without a call to the client.
class RIPStatusForwarder : public AdapterOf<RIPStatusForwarder, RIPInterface::RIPStatusConsumer> {
 public:
  using AdapterOf::AdapterOf;

  void send(const event::ShuttingDown&) { consumer_->rip_shutting_down_1(); }
  void send(const event::InputsEnabled& event) {
    consumer_->input_channels_enabled_1(event.enabled);
  }
};

}  // namespace

// The type of the reference picks the overload. The template register_consumer relies on this, so
// a new kind of consumer needs an overload here. All but the one for RIPStatusConsumer call the
// client, and what that raises reaches the caller.
std::unique_ptr<Consumer> adapter_for(RIPInterface::JobStatusConsumer_ptr consumer) {
  return std::make_unique<JobStatusFilter>(consumer);
}
std::unique_ptr<Consumer> adapter_for(RIPInterface::ProgressConsumer_ptr consumer) {
  return std::make_unique<ProgressFilter>(consumer);
}
std::unique_ptr<Consumer> adapter_for(RIPInterface::MonitorConsumer_ptr consumer) {
  return std::make_unique<MonitorWriter>(consumer);
}
std::unique_ptr<Consumer> adapter_for(RIPInterface::RIPStatusConsumer_ptr consumer) {
  return std::make_unique<RIPStatusForwarder>(consumer);
}

}  // namespace rip
