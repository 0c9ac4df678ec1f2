// The list of channels, and the timer that brings each to the state that is wanted.
#include "app/shell/channels/input_channels.h"

#include <algorithm>
#include <utility>

#include "app/shell/alerts.h"
#include "app/shell/channels/channel_calls.h"
#include "app/shell/channels/channel_store.h"
#include "app/shell/gui_timers.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/operator_side.h"
#include "remote/hooks/hooks.h"

namespace rip {
namespace {

using ChannelPointer = std::shared_ptr<InputChannel>;

// Most calls are done after a few turns; one that isn't is asked at leisure.
constexpr int32_t kQuickPeriod = 1, kSlowPeriod = 200, kQuickTurns = 16;

// Holds the channels and brings each to the state that is wanted. Other functions change that
// state, in a channel's settings or in the flags here, and then call ChannelsChanged, which starts
// the timer if there is work. At each turn request_of compares what is wanted with what is,
// prepare_call makes a plug-in call out of the difference, and the call is stepped until it is
// done, one at a time for each class. Shutting down and quiescing run the same turns in a loop of
// their own.
std::vector<ChannelPointer> channels;
GuiTimer* service_timer = nullptr;
int32_t turns = 0;  // since something has changed
// Goes up with each ChannelsChanged, so whoever has kept an older value can tell that the list
// needs another look.
uint32_t stamp = 0;
// The list has changes that its file lacks.
bool dirty = false;
// `enabled` is the switch for the operator's channels; reserved ones run without it. The other two
// keep a job that is merely offered from delaying a stop.
bool enabled = false, stop_requested = false, shutting_down = false;

// cut_off closes a job that is open at shutdown as failed, after which the channel can stop.
enum class Request { none, start, change, cut_off, stop, remove };

bool is_to_run(const InputChannel& channel) {
  return channel.settings.enable && !channel.deleted && !shutting_down &&
         (enabled || channel.reserved());
}

// The order matters. A deleted channel that still runs gives stop first, and remove once it has
// stopped; a change of parameters counts only for one that is to stay.
Request request_of(const InputChannel& channel) {
  if (channel.queued) return Request::start;
  if (channel.running && !is_to_run(channel)) {
    return channel.open_modes && shutting_down ? Request::cut_off : Request::stop;
  }
  if (channel.deleted) return Request::remove;
  if (channel.parameters != channel.settings.parameters) return Request::change;
  return !channel.running && is_to_run(channel) ? Request::start : Request::none;
}

bool requests_pending() {
  return std::ranges::any_of(channels, [](const ChannelPointer& channel) {
    return channel->channel_class->call || request_of(*channel) != Request::none;
  });
}

// Until another has stopped or changed, it holds the folder or port that this one may want.
InputChannel* in_the_way_of(const InputChannel& channel) {
  auto found = std::ranges::find_if(channels, [&](const ChannelPointer& other) {
    const Request request = request_of(*other);
    return other.get() != &channel && other->running && request != Request::none &&
           other->channel_class == channel.channel_class;
  });
  return found == channels.end() ? nullptr : found->get();
}

bool is_in_job(const InputChannel& channel) {
  return channel.open_modes || channel.job_taken();
}

// A replacement takes over the same place, so the list keeps its order.
void remove(const ChannelPointer& channel) {
  auto place = std::ranges::find(channels, channel);
  if (channel->replacement) {
    *place = channel->replacement;
  } else {
    channels.erase(place);
  }
  ChannelsChanged(!channel->reserved() && !shutting_down);
}

// Null where there is nothing to do, or the channel's job comes first.
std::shared_ptr<ChannelCall> prepare_call(const ChannelPointer& channel) {
  const bool at_once = channel->reserved() || stop_requested || shutting_down;
  switch (request_of(*channel)) {
    case Request::start:
      if (const InputChannel* other = channel->queued ? nullptr : in_the_way_of(*channel)) {
        // The start may now come long after it was asked for, so it is marked as unasked.
        channel->unasked |= is_in_job(*other);  // which may take hours
        return nullptr;
      }
      return PrepareStart(*channel);
    case Request::change:
      channel->unasked |= is_in_job(*channel);
      // Parameters change between jobs, not under one that is open or taken.
      if (is_in_job(*channel)) return nullptr;
      return PrepareChange(*channel, channel->settings.parameters);
    case Request::cut_off:
      return PrepareClose(*channel, channel->open_modes & ~kJobRead, channel->open_modes, true);
    case Request::stop:
      // An open job holds up the stop in any case; one that is merely pending does so unless the
      // stop is to be at once.
      if (channel->open_modes || (channel->job_pending() && !at_once)) return nullptr;
      return PrepareStop(*channel, at_once);
    case Request::remove:
      remove(channel);
      return nullptr;
    default:
      return nullptr;
  }
}

void flag_those_stopping() {
  for (const ChannelPointer& channel : channels) {
    channel->block.flags &= ~ChannelBlock::kStopping;
    if (channel->running && !is_to_run(*channel)) channel->block.flags |= ChannelBlock::kStopping;
  }
}

bool ServiceInputChannels() {
  // Goes through a copy, because remove changes the list and a step may do so too.
  for (const ChannelPointer& channel : std::vector(channels)) {
    std::shared_ptr<ChannelCall>& call = channel->channel_class->call;
    if (!call) call = prepare_call(channel);
    // The slot belongs to the whole class, so a channel steps the call only if it is its own.
    // Others of the class find the slot taken and have their turn later.
    if (call && &call->channel() == channel.get() && call->step()) call.reset();
  }
  flag_those_stopping();
  // After a change the first 15 turns come at the quick period, and those from the 16th on at the
  // slow one.
  SetGuiTimerPeriod(service_timer, ++turns < kQuickTurns ? kQuickPeriod : kSlowPeriod);
  if (!requests_pending()) StopGuiTimer(service_timer);
  return false;
}

// The timers may be suspended, and must not be needed.
void wait_for_requests() {
  while (requests_pending() && !channel_calls_held) {
    // Held over the sleep as well: the timers that run there could otherwise come back into this
    // service or serve the channels.
    Held held(channel_calls_held);
    ServiceInputChannels();
    if (requests_pending()) RunGuiTimersOrSleep(1);
  }
}

void switch_channels(bool on) {
  if (std::exchange(enabled, on) != on) remote_input_channels_enabled(on);
  ChannelsChanged(false);
}

ChannelPointer make_channel(InputChannelSettings settings) {
  InputChannelClass* channel_class = FindChannelClass(settings.channel_class);
  if (!channel_class) {
    alert("Unknown channel class %s while creating channel %s.", settings.channel_class,
          settings.name);
    return nullptr;
  }
  const std::vector<uint32_t>& defaults = channel_class->channel_config.values;
  // Settings without parameters, or with a number of them that doesn't fit the class's keys, get
  // the defaults.
  if (settings.parameters.size() != defaults.size()) settings.parameters = defaults;
  auto channel = std::make_shared<InputChannel>();
  channel->settings = std::move(settings);
  channel->channel_class = channel_class;
  channel->parameters = channel->settings.parameters;
  channel->block.config_id = channel_class->record.config_id;
  // The block points into the channel's own settings and parameters, so these are filled first,
  // and the channel must stay where it is from here on.
  channel->block.name = channel->settings.name.bytes;
  channel->block.channel_class = &channel_class->record;
  channel->block.parameters = channel->parameters.data();
  return channel;
}

InputChannel* named(const std::vector<InputChannel*>& among, std::string_view name) {
  auto found = std::ranges::find(among, name, &InputChannel::name);
  return found == among.end() ? nullptr : *found;
}

}  // namespace

std::vector<InputChannel*> InputChannels() {
  std::vector<InputChannel*> all;
  for (const ChannelPointer& channel : channels) all.push_back(channel.get());
  return all;
}

// The list as it will be once everything has settled: a deleted channel is hidden while it stops,
// and its replacement is shown instead.
std::vector<InputChannel*> VisibleInputChannels() {
  std::vector<InputChannel*> visible;
  for (const ChannelPointer& channel : channels) {
    InputChannel* shown = channel->deleted ? channel->replacement.get() : channel.get();
    if (shown) visible.push_back(shown);
  }
  return visible;
}

// True for a replacement that isn't in the list yet, since the name still finds the old channel,
// and for a channel that waits for another of its class.
bool IsInputChannelPending(const InputChannel& channel) {
  return FindInputChannel(channel.name()) != &channel ||
         (request_of(channel) == Request::start && !channel.queued && in_the_way_of(channel));
}

void ReportDisabledChannels() {
  for (const InputChannel* channel : VisibleInputChannels()) {
    if (channel->settings.enable || channel->reserved()) continue;
    gui_monitor_printf("Channel %s is switched off: it takes no jobs.\n", channel->name());
  }
}

InputChannel* FindInputChannel(std::string_view name) {
  return named(InputChannels(), name);
}

InputChannel* FindVisibleInputChannel(std::string_view name) {
  return named(VisibleInputChannels(), name);
}

uint32_t InputChannelsStamp() {
  return stamp;
}

InputChannel* AddInputChannel(InputChannelSettings settings) {
  if (FindVisibleInputChannel(settings.name) || ChannelDeviceName(settings.name).empty()) {
    return nullptr;
  }
  const ChannelPointer channel = make_channel(std::move(settings));
  if (!channel) return nullptr;
  // The old channel of this name is still stopping. The new one waits behind it and moves into its
  // place when remove is called.
  if (InputChannel* stopping = FindInputChannel(channel->name())) {
    stopping->replacement = channel;
  } else {
    // Reserved channels go to the front, so each turn of the service comes to them first.
    channels.insert(channel->reserved() ? channels.begin() : channels.end(), channel);
  }
  ChannelsChanged(!channel->reserved());
  return channel.get();
}

void DeleteInputChannel(InputChannel& channel) {
  // Read first, because dropping a replacement below may destroy the channel.
  const bool save = !channel.reserved();
  channel.deleted = true;
  InputChannel* listed = FindInputChannel(channel.name());
  // This channel was still waiting behind an old one of its name, so it is dropped there; it has
  // no place of its own in the list.
  if (listed && listed != &channel) listed->replacement.reset();
  ChannelsChanged(save);
}

void SetChannelEnabled(InputChannel& channel, bool enable) {
  channel.settings.enable = enable;
  channel.unasked = false;
  ChannelsChanged(!channel.reserved());
}

void SetChannelPageSetup(InputChannel& channel, std::string_view page_setup) {
  channel.settings.page_setup = page_setup;
  ChannelsChanged(!channel.reserved());
}

void ChangeChannelParameters(InputChannel& channel, std::vector<uint32_t> values) {
  channel.unasked = false;
  // Sets what is wanted; request_of then sees that channel.parameters differs and asks the
  // plug-in. A wrong number of values is ignored. Nothing is marked for saving yet, since saving
  // writes channel.parameters.
  if (values.size() == channel.parameters.size()) channel.settings.parameters = std::move(values);
  ChannelsChanged(false);
}

void LoadInputChannels() {
  bool is_current = false;
  for (InputChannelSettings& settings : ReadChannelList(is_current)) {
    AddInputChannel(std::move(settings));
  }
  // Has to follow the loop, since each AddInputChannel marks the list as dirty.
  dirty = !is_current;
}

void SaveInputChannelsIfDirty() {
  if (!std::exchange(dirty, false)) return;
  std::vector<InputChannelSettings> list;
  for (const InputChannel* channel : VisibleInputChannels()) {
    if (channel->reserved()) continue;
    InputChannelSettings& saved = list.emplace_back(channel->settings);
    // A channel that still runs, or whose start has failed, is saved as enabled, so that the next
    // run tries it again.
    saved.enable = saved.enable || channel->running || channel->start_failed;
    saved.parameters = channel->parameters;
  }
  WriteChannelList(list);
}

void ShutdownInputChannels() {
  shutting_down = true;
  switch_channels(false);
  // The channels stop before the list is saved and cleared, because their last calls may still
  // change it.
  wait_for_requests();
  SaveInputChannelsIfDirty();
  StopGuiTimer(service_timer);
  channels.clear();
}

void QuiesceInputChannels() {
  if (!enabled) return;
  // Those that run now will start again without the operator's asking.
  for (const ChannelPointer& channel : channels) channel->unasked = channel->running;
  stop_requested = true;
  switch_channels(false);
  // Everything has to have stopped before the switch goes on again, or a channel might just run
  // on.
  wait_for_requests();
  stop_requested = false;
  switch_channels(true);
}

void EnableInputChannels() {
  for (const ChannelPointer& channel : channels) channel->unasked = false;
  stop_requested = false;
  switch_channels(true);
}

void LeaveInputStartsUnasked() {
  for (const ChannelPointer& channel : channels) channel->unasked = channel->settings.enable;
}

void DisableInputChannels() {
  switch_channels(false);
}

bool InputChannelsIdle() {
  if (requests_pending()) return false;
  // A request to stop at once lasts until all is quiet, and then no longer applies to later stops.
  stop_requested = false;
  return true;
}

void StopInputChannels() {
  DisableInputChannels();
  StopJobQueues(kChannelSource);
}

void AbortInputChannels() {
  // Set before the switch, so that the first turn already ignores jobs that are merely offered.
  stop_requested = true;
  if (CurrentJobSource() == kChannelSource) RequestJobInterrupt();
  StopInputChannels();
}

void ChannelsChanged(bool save) {
  ++stamp;
  dirty |= save;
  // Starts the count of quick turns again, also when the timer had already slowed down.
  turns = 0;
  flag_those_stopping();
  if (requests_pending()) {
    StartGuiTimer(service_timer, channel_calls_held, kQuickPeriod, ServiceInputChannels);
    SetGuiTimerPeriod(service_timer, kQuickPeriod);
  }
  ShellChanged(ShellChange::channels);
}

bool ServiceInputChannelsNow() {
  // False tells wait_for_class that waiting would be of no use.
  if (channel_calls_held || gui_timers_suspended) return false;
  Held held(channel_calls_held);
  ServiceInputChannels();
  return true;
}

}  // namespace rip
