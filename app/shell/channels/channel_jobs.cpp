// The jobs of channels, and their bytes.
#include "app/shell/channels/channel_jobs.h"

#include <algorithm>

#include "app/shell/channels/channel_calls.h"
#include "app/shell/gui_timers.h"
#include "app/shell/heartbeat.h"
#include "core/interp/job_timer.h"

namespace rip {
namespace {

// Carries a job's opening, bytes and closing between its devices and the plug-in. Opening, closing
// and changing parameters wait until the class has no call in progress, then step a call of their
// own to its end. Reading and writing instead go through transfer, one job_data call at a time,
// and what is read comes out of a ring that the plug-in fills. While channel_calls_held is raised,
// no transfer starts, because timers that run during a plug-in's call must not enter it again.
DeviceError ended_by() {
  return job_timer_expired() ? DeviceError::timeout : DeviceError::interrupt;
}

// A reserved channel that is enabled also counts as busy until it runs, so a job can open its
// device straight after setting the class. Closing passes false for `interruptible`, so that a job
// which was interrupted or has timed out still gets closed.
DeviceError wait_for_class(InputChannel& channel, bool interruptible) {
  auto busy = [&] {
    const bool about_to_run = channel.reserved() && channel.settings.enable && !channel.deleted;
    return channel.channel_class->call || (about_to_run && !channel.running);
  };
  while (busy()) {
    // False means that calls are held or the timers suspended. Nothing would then end the wait, so
    // it is given up.
    if (!ServiceInputChannelsNow()) return DeviceError::undefinedfilename;
    if (busy() && !WaitForSender(1) && interruptible) return ended_by();
  }
  return channel_calls_held ? DeviceError::undefinedfilename : DeviceError::none;
}

// The class is idle.
DeviceError make_call(const std::shared_ptr<ChannelCall>& call) {
  std::shared_ptr<ChannelCall>& in_progress = call->channel().channel_class->call;
  // Filling the class's slot keeps other calls of the class from starting while this one waits.
  in_progress = call;
  while (!call->step()) WaitForSender(1);
  // The service may have finished this call during the wait and emptied the slot, and another call
  // may be there by now. That one must stay.
  if (in_progress == call) in_progress.reset();
  return call->succeeded() ? DeviceError::none : DeviceError::ioerror;
}

bool transfer(InputChannel& channel, JobDataBlock block) {
  Held held(channel_calls_held);
  const ChannelClass& timing = channel.channel_class->record.description;
  channel.next_service =
      GuiClock() + (channel.open_modes & kJobRead ? timing.timing2 : timing.timing1);
  block.channel = &channel.block;
  return channel.channel_class->plugin->call(Selector::job_data, &block) == 0;
}

// The plug-in moves these indexes, and take_from_ring uses them as offsets into the buffer, so
// they are checked before every copy.
bool is_sound(const ChannelRing& ring) {
  return ring.buffer && ring.read >= 0 && ring.read <= ring.size && ring.end <= ring.size &&
         ring.write >= ChannelRing::kFull && ring.write <= ring.size;
}

// Bytes lie from read to write, or, once write has wrapped below read, from read to end and then
// from 0 to write. One call copies one stretch: with read 6, end 8 and write 3 it gives 2 bytes
// and sets read to 0, and the next gives 3.
size_t take_from_ring(ChannelRing& ring, std::span<uint8_t> data) {
  auto wrapped = [&] { return ring.write < ring.read; };
  if (wrapped() && ring.read >= ring.end) {
    // A full ring with read at its end holds its bytes from 0 up to that place, so the old read
    // becomes write.
    if (ring.write == ChannelRing::kFull) ring.write = ring.read;
    ring.read = 0;
  }
  const int64_t count = std::min((wrapped() ? ring.end : ring.write) - ring.read, std::ssize(data));
  if (count <= 0) return 0;
  std::copy_n(ring.buffer + ring.read, count, data.begin());
  // Has to be worked out before write changes below, since wrapped() looks at it.
  const bool at_end = wrapped() && ring.read + count == ring.end;
  if (ring.write == ChannelRing::kFull) ring.write = ring.read;
  ring.read = at_end ? 0 : ring.read + count;
  return static_cast<size_t>(count);
}

}  // namespace

void TakeChannelJob(InputChannel& channel) {
  channel.block.flags |= ChannelBlock::kJobTaken;
  channel.job_opened = channel.job_was_there = channel.job_without_page = false;
  channel.job_file.clear();
  channel.job_file_place.clear();
  ChannelsChanged(false);
}

bool EndChannelJob(InputChannel& channel, bool failed, bool without_page) {
  // The list may drop the channel during the waits below.
  const auto kept = channel.shared_from_this();
  // One whose set-up has failed would be offered for ever.
  if (!channel.job_opened) OpenChannelJob(channel, kJobRead);
  channel.job_without_page = without_page;
  const bool was_read = channel.open_modes & kJobRead;
  CloseChannelJob(channel, failed, channel.open_modes);
  channel.block.flags &= ~ChannelBlock::kJobTaken;
  // Serving the channels lets the plug-in withdraw its offer, so the offer is looked at before and
  // after.
  const bool more = was_read && channel.offers_job();
  ServeChannels(true);
  return more && channel.offers_job();
}

DeviceError OpenChannelJob(InputChannel& channel, int64_t modes) {
  if (DeviceError error = wait_for_class(channel, true); error != DeviceError::none) return error;
  // A mode that is open already can't be opened twice, but a job that reads may still open the way
  // back.
  if (!channel.running || (channel.open_modes & modes)) return DeviceError::invalidaccess;
  return make_call(PrepareOpen(channel, modes));
}

DeviceError CloseChannelJob(InputChannel& channel, bool failed, int64_t modes) {
  if (DeviceError error = wait_for_class(channel, false); error != DeviceError::none) return error;
  modes &= channel.open_modes;
  return modes ? make_call(PrepareClose(channel, modes, modes, failed)) : DeviceError::none;
}

DeviceError UpdateChannelParameters(InputChannel& channel, const std::vector<uint32_t>& values) {
  if (DeviceError error = wait_for_class(channel, true); error != DeviceError::none) return error;
  return make_call(PrepareChange(channel, values));
}

DeviceError ReadChannelJob(InputChannel& channel, std::span<uint8_t> data, size_t& count) {
  ChannelBlock& block = channel.block;
  // Bytes in the ring are handed out before the job's result counts, so none are lost when the job
  // completes or fails. The plug-in is asked once without delay; after that each round waits for
  // the sender first.
  for (bool asked = false;; asked = true) {
    if (!is_sound(block.ring)) return DeviceError::ioerror;
    count = take_from_ring(block.ring, data);
    if (count > 0 || block.job_result == ChannelBlock::kJobComplete) return DeviceError::none;
    if (block.job_result == ChannelBlock::kJobFailed) return DeviceError::ioerror;
    if (asked && !WaitForSender()) return ended_by();
    if (!channel.running || channel_calls_held || !transfer(channel, {}))
      return DeviceError::ioerror;
  }
}

DeviceError WriteChannelJob(InputChannel& channel, std::span<const uint8_t> data) {
  const JobDataBlock block = {
      .kind = JobDataBlock::kSend, .data = data.data(), .size = std::ssize(data)};
  const bool open = (channel.open_modes & kJobWrite) && !channel_calls_held;
  return open && transfer(channel, block) ? DeviceError::none : DeviceError::ioerror;
}

int32_t ServeChannels(bool all) {
  // A channel may start at any time.
  int64_t wait = 100;
  if (channel_calls_held || gui_timers_suspended) return 0;
  // Shared pointers, because a transfer may change the list while this goes through it.
  std::vector<std::shared_ptr<InputChannel>> channels;
  for (InputChannel* channel : InputChannels()) channels.push_back(channel->shared_from_this());
  for (const auto& channel : channels) {
    const auto& call = channel->channel_class->call;
    // A channel with a call of its own in progress is passed over; one of another channel in the
    // class doesn't matter.
    if (!channel->running || (call && &call->channel() == channel.get())) continue;
    if (all || channel->next_service <= GuiClock()) transfer(*channel, {});
    wait = std::min(wait, channel->next_service - GuiClock());
  }
  return static_cast<int32_t>(std::max<int64_t>(wait, 0));
}

}  // namespace rip
