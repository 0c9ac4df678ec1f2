// The three sources of jobs, each a bit of a mask, and the request to interrupt the running job.
// A source whose job is running stops when that has ended.
#pragma once

namespace rip {

enum JobSource : unsigned { kChannelSource = 1, kRequestSource = 2, kExecutiveSource = 4 };

void SwitchJobQueues(unsigned mask, bool stop);
void StartJobQueue(JobSource source);
void StopJobQueue(JobSource source);
void ToggleJobQueue(JobSource source);
void StopJobQueues(unsigned mask);
inline void StartGuiJobQueue() {
  StartJobQueue(kRequestSource);
}
void ToggleExecutiveQueue();  // unless its job is the one that runs
void KillJobAndStopChannels();

unsigned RunningJobSources();
unsigned StoppingJobSources();
unsigned CurrentJobSource();  // or 0

// For the dispatcher.
void ApplyStartupQueues();
void JobSourceStarted(JobSource source);
void JobSourceFinished(JobSource source);
void ApplyDeferredStops();

void RequestJobInterrupt();
// The interpreter has been told.
void AcknowledgeInterrupt();
void ClearInterruptRequest();
bool InterruptRequested();    // and not acknowledged yet
bool IsInterruptRequested();  // until the job ends

}  // namespace rip
