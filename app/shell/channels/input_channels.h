// Input channels: sources of jobs that have a name and a page setup, and are served by a plug-in.
//
// Whoever changes a channel only says what he wants. A timer compares that with what is, and makes
// the calls that lead there, one at a time for each class, since a plug-in may take long over each.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "app/shell/channels/channel_classes.h"
#include "app/shell/channels/channel_names.h"

namespace rip {

struct InputChannelSettings {
  ConfigName name;
  ConfigName channel_class;
  ConfigName page_setup;
  ConfigFlag enable = true;
  std::vector<uint32_t> parameters = {};  // the class's record; empty: its defaults
};

struct InputChannel : std::enable_shared_from_this<InputChannel> {
  InputChannelSettings settings;  // as they are wanted
  InputChannelClass* channel_class = nullptr;
  std::vector<uint32_t> parameters;  // in force
  ChannelBlock block;
  std::vector<max_align_t> data;  // the plug-in's, while the channel runs
  std::vector<uint8_t> ring;      // while a job is read

  bool running = false;
  bool queued = false;  // to start
  bool deleted = false;
  bool start_failed = false;  // disabled for this run only
  // No operator has just wanted its next start or change, so none may be there to answer.
  bool unasked = false;
  int64_t open_modes = 0;
  bool job_opened = false;                         // since the dispatcher has taken it
  bool job_was_there = false;                      // and had not gone before its turn
  bool job_without_page = false;                   // it has ended, and nothing has come out
  std::string job_file = {}, job_file_place = {};  // of the last job, where it was one
  bool job_file_stays = false;                     // where it was
  int64_t next_service = 0;                        // by the timers' clock
  // Of the same name; it takes this one's place when that has stopped.
  std::shared_ptr<InputChannel> replacement;

  std::string_view name() const { return settings.name; }
  bool reserved() const { return IsReservedChannelName(name()); }
  bool job_taken() const { return block.flags & ChannelBlock::kJobTaken; }
  bool job_pending() const { return block.job_waiting || job_taken(); }
  bool offers_job() const {
    return running && block.job_waiting && !open_modes && !channel_class->has(kClassGivesNoJobs);
  }
};

// The pointers hold until the timers run next.
std::vector<InputChannel*> InputChannels();
InputChannel* FindInputChannel(std::string_view name);
// Whether it starts as soon as others have stopped.
bool IsInputChannelPending(const InputChannel& channel);
void ReportDisabledChannels();
// As the operator sees them: replacements in place of those that are deleted.
std::vector<InputChannel*> VisibleInputChannels();
InputChannel* FindVisibleInputChannel(std::string_view name);
// Grows with every change that he could see.
uint32_t InputChannelsStamp();

// Null where the name is taken, and after an alert where the class is unknown.
InputChannel* AddInputChannel(InputChannelSettings settings);
void DeleteInputChannel(InputChannel& channel);
void SetChannelEnabled(InputChannel& channel, bool enable);
void SetChannelPageSetup(InputChannel& channel, std::string_view page_setup);
// Those that the plug-in refuses go back to what they were.
void ChangeChannelParameters(InputChannel& channel, std::vector<uint32_t> values);

void LoadInputChannels();
void SaveInputChannelsIfDirty();
void ShutdownInputChannels();
// Stops them all and starts them again.
void QuiesceInputChannels();

// The channels as a source of jobs.
void EnableInputChannels();
// The starts that are due were not wanted at this machine.
void LeaveInputStartsUnasked();
void DisableInputChannels();
bool InputChannelsIdle();
// The operator's commands; the second does not wait for jobs, not even the running one.
void StopInputChannels();
void AbortInputChannels();

// For the calls: something has changed, and with `save` it is worth keeping.
void ChannelsChanged(bool save);
// Gives the calls that are in progress a turn; false where that is not possible now.
bool ServiceInputChannelsNow();

}  // namespace rip
