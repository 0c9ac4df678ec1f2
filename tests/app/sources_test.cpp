// Where jobs come from, and in what order.
#include <cstring>

#include "app/shell/channels/channel_jobs.h"
#include "app/shell/crash_notes.h"
#include "app/shell/jobs/dispatcher.h"
#include "app/shell/jobs/job_numbers.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/progress_slots.h"
#include "app/shell/remote_control.h"
#include "app/shell/rip_configuration.h"
#include "plugins/spool/spool_config.h"
#include "tests/app/shell.h"

namespace rip {
namespace {

// Starts job sources, lets the dispatcher pick jobs from them and checks which job comes when,
// along with the notes, numbers and dials that go with jobs. A test starts a queue, runs the
// timers until a channel runs, and then calls next(), which ends the job before it dispatches
// another. Shell starts once for the whole run, so the constructor takes away a pending
// configuration job, and the destructor runs the timers until the deleted channels are really gone
// before it stops the queues.
class Sources : public Shell {
 protected:
  Sources() { TakeConfigureRipPending(); }
  ~Sources() override {
    for (InputChannel* channel : InputChannels()) DeleteInputChannel(*channel);
    AbortInputChannels();
    run_timers_until([] { return InputChannels().empty(); });
    StopJobQueues(7);
  }

  // Starting the queue does not make the channel run at once; the timers have to run first.
  static InputChannel& running_channel(const char* name) {
    InputChannel& channel = *AddInputChannel({name, "Stream", "Proof"});
    StartJobQueue(kChannelSource);
    run_timers_until([&] { return channel.running; });
    return channel;
  }
  // Gives the fixture's own job, so the next call overwrites it: read what is needed before
  // calling again.
  JobSetup& next() {
    end_config_job(job, false);
    EXPECT_TRUE(dispatch_next_job(job));
    return job;
  }
  JobSetup job;
};

TEST_F(Sources, ConfigurationRequestsChannelsInTurnAndTheExecutive) {
  InputChannel &a = running_channel("A"), &b = running_channel("B");
  const int32_t cancelled = QueueJob("gone", "");
  const int32_t number =
      queue_job_request({"%d%x/a\\/b", "Plates", "1 pop", "", JobRequestKind::proof_fonts});
  EXPECT_TRUE(RemoveJobRequest(cancelled));
  StartGuiJobQueue();
  StartJobQueue(kExecutiveSource);
  // Saved last, yet the configuration job comes first, ahead of the request and the channels.
  SaveRipConfiguration();

  EXPECT_EQ(next().kind, JobKind::configuration);
  EXPECT_EQ(next().number, number);
  const std::string provider = " /TsnConfigProvider /ProcSet findresource ";
  // Each number before a provider is the length of the text that follows its exec: 21 for the page
  // setup's path, 3 for a/b, 3 for %d% and 5 for "1 pop". Likewise both 9s count the bytes after
  // readtmpstring and one space. The job name is what follows the last plain slash, and there the
  // escaped slash loses its backslash, while the file name keeps it.
  EXPECT_EQ(SetupText(job),
            "/DoProofFontSetup 21" + provider +
                "/makesetrealdevice get exec %fs%Page Setup/Plates3" + provider +
                "/makesetjobname get exec a/b\nstatusdict begin 0 setsoftwareiomode end\n3" +
                provider + "/mountifneeded get exec %d%\n" + provider.substr(1) +
                "begin 9 readtmpstring %d%x/a\\/b mark /PS /PDF /TIFF /JFIF /EPS /FLAT /GIF  "
                "openreadfile "
                "9 readtmpstring %monitor% w& /file load stopped end\n5" +
                provider + "/consumeOverridePS get exec 1 pop pop true\n");
  EXPECT_EQ(next().name, "A");
  // 1 stands for the channels and 4 for the executive; the request source has dropped out with its
  // last request.
  EXPECT_EQ(RunningJobSources(), 5u);
  end_config_job(job, false);
  // A has another job before B had its first, but B comes next because channels take turns.
  a.block.job_waiting = 1;
  EXPECT_EQ(next().name, "B");
  EXPECT_EQ(next().name, "A");
  EXPECT_EQ(next().kind, JobKind::executive);
  EXPECT_FALSE(b.job_pending());

  // A source that is stopped during its own job counts as running until that job ends, so 5
  // becomes 1 only afterwards.
  StopJobQueue(kExecutiveSource);
  EXPECT_EQ(RunningJobSources(), 5u);
  end_config_job(job, false);
  EXPECT_EQ(RunningJobSources(), 1u);
}

TEST_F(Sources, InputsThatAreStartedRunAlsoWhileAStopWaitsForAJob) {
  InputChannel& channel = running_channel("A");
  for (const auto stop : {StopInputChannels, AbortInputChannels}) {
    channel.block.job_waiting = 1;
    EXPECT_EQ(next().name, "A");
    stop();
    // The start comes while the job still holds up the stop, and has to cancel it.
    StartJobQueue(kChannelSource);
    end_config_job(job, false);
    ClearInterruptRequest();  // as the end of the real job does
    // Fifty rounds give a stop that was still pending the time to take effect.
    for (int turn = 0; turn < 50; ++turn) RunGuiTimersOrSleep(1);
    EXPECT_TRUE(channel.running);
    EXPECT_EQ(RunningJobSources(), 1u);
  }
}

TEST_F(Sources, ChannelsAreChangedAndReplacedWhileTheyRun) {
  InputChannel& channel = running_channel("A");
  ChangeChannelParameters(channel, {13});
  // The channel does not accept 13; the timers run until the settings show another value, which is
  // 1.
  run_timers_until([&] { return channel.settings.parameters[0] != 13; });
  EXPECT_EQ(channel.parameters[0], 1u);
  EXPECT_FALSE(AddInputChannel({"A", "Stream", "Proof"}));

  // Its job comes first.
  DeleteInputChannel(channel);
  // The deleted channel still has a job to give, but its name is free again and a search finds
  // only the replacement.
  InputChannel* replacement = AddInputChannel({"A", "Stream", "Plates", true, {5}});
  EXPECT_EQ(FindVisibleInputChannel("A"), replacement);
  // Both channels are called A, so the page setup tells whose job it is: Proof for the old one,
  // Plates for the new.
  EXPECT_EQ(next().page_setup, "%fs%Page Setup/Proof");
  EXPECT_EQ(next().page_setup, "%fs%Page Setup/Plates");
  end_config_job(job, false);
  SaveInputChannelsIfDirty();
  EXPECT_EQ(count_of(folder().dv.read("Config/Inputs"), "/Count 5"), 1);
}

TEST_F(Sources, AChannelWaitsForThoseThatMayHoldItsFolder) {
  InputChannel& old = running_channel("A");
  old.block.job_waiting = 1;
  EXPECT_EQ(next().name, "A");
  DeleteInputChannel(old);
  InputChannel& renamed = *AddInputChannel({"B", "Stream", "Proof"});
  // The new channel has another name but could use the same folder, so it stays pending for as
  // long as the old one's job runs.
  for (int turn = 0; turn < 50; ++turn) RunGuiTimersOrSleep(1);
  EXPECT_TRUE(IsInputChannelPending(renamed));
  EXPECT_FALSE(renamed.running);
  end_config_job(job, false);
  run_timers_until([&] { return renamed.running; });
  EXPECT_FALSE(FindInputChannel("A") || IsInputChannelPending(renamed));
}

TEST_F(Sources, ARefusedChangeLeavesASpoolFolderAsItWas) {
  using plugin::spool::SpoolConfig;
  // Channel parameters are 32-bit words, so the configuration is copied byte for byte; its size
  // must be a multiple of 4 for the copy to fit.
  const auto words = [](const SpoolConfig& config) {
    std::vector<uint32_t> all(sizeof config / 4);
    std::memcpy(all.data(), &config, sizeof config);
    return all;
  };
  SpoolConfig config = {};
  std::strcpy(config.folder, "Spool/Own");
  std::strcpy(config.error_folder, "ERROR");
  std::strcpy(config.complete_folder, "Complete");
  std::strcpy(config.prefixes, "part");
  config.create = config.exclude = config.scan = 1;
  for (const std::string place : {"Spool/Own", "Spool/Other"}) {
    fs::create_directory(folder().dv / place);
    folder().dv.write(place + "/part1", "%!");
  }
  InputChannel& channel = *AddInputChannel({"S", "SpoolFolder", "Proof", true, words(config)});
  StartJobQueue(kChannelSource);
  run_timers_until([&] { return channel.running; });
  // Taken once the channel runs, as the state to which a refused change must return.
  const std::vector<uint32_t> before = channel.parameters;

  answer = false;
  std::strcpy(config.folder, "Spool/Other");
  config.exclude = 0;
  ChangeChannelParameters(channel, words(config));
  // The operator's no to the question about files already there brings back all the old words, not
  // just the folder.
  run_timers_until([&] { return channel.settings.parameters == before; });
  EXPECT_EQ(count_of(told, "Proceed although already files"), 1) << told;
  // One more round finds no job, although a part1 lies in both folders.
  ServeChannels(true);
  EXPECT_FALSE(channel.block.job_waiting);
}

TEST_F(Sources, WhatANewChannelStoresHoldsOnAnotherMachine) {
  for (const InputChannelClass* one : ChannelClasses()) {
    FwCfgNode record;
    FwCfgWriteKeys(record, one->channel_config.keys, one->channel_config.values.data());
    // The path of this run's folder would mean nothing elsewhere, so no default value may contain
    // it.
    EXPECT_EQ(FwCfgFormat(record).find(folder().dv.path()), std::string::npos) << one->name();
  }
}

TEST_F(Sources, EachStartOfTheInputsNamesTheChannelsThatAreOff) {
  AddInputChannel({"Off", "Stream", "Proof", false});
  const int before = count_of(told, "Channel Off is switched off");
  for (int start = 1; start <= 2; ++start) {
    StartJobQueue(kChannelSource);
    EXPECT_EQ(count_of(told, "Channel Off is switched off"), before + start);
    StopJobQueue(kChannelSource);
    // Waits for the stop to finish, so that the second pass is a new start from idle.
    run_timers_until([] { return InputChannelsIdle(); });
  }
}

TEST_F(Sources, AQueuedJobIsKilledWhileNoneRuns) {
  const int32_t number = QueueJob("x", "");
  StartGuiJobQueue();
  EXPECT_FALSE(KillJobByNumber(0));
  EXPECT_TRUE(KillJobByNumber(number));
  // With no job running, the kill just takes the request out of the queue: no interrupt is left
  // behind to hit a later job, and the empty source stops.
  EXPECT_FALSE(TakeJobRequest() || InterruptRequested() || (RunningJobSources() & kRequestSource));
}

TEST_F(Sources, AKillIsNeverPutDownToAChannel) {
  // operator_side is shared by all tests, so the question is put back at the end.
  const auto operators = std::exchange(operator_side.ask, nullptr);
  EXPECT_TRUE(NoteJobFile("%ip:Proof%"));
  // A channel's name leaves the note empty, whereas the name of a file is written down.
  EXPECT_EQ(folder().dv.read("Config/Running"), "");
  EXPECT_TRUE(NoteJobFile("Config/Factory Settings/Inputs"));
  EXPECT_EQ(count_of(folder().dv.read("Config/Running"), "Config/Factory Settings/Inputs"), 1);
  EXPECT_TRUE(NoteJobFile({}));
  operator_side.ask = operators;
}

TEST_F(Sources, NumbersAreReservedAhead) {
  ReserveJobNumbers(1000);
  EXPECT_EQ(QueueJob("x", ""), 1000);
  FlushJobRequests(true);
  // The file is ten ahead of the number given out, 1010 after 1000.
  EXPECT_EQ(count_of(folder().dv.read("Config/JobID"), "/JobID 1010"), 1);
}

TEST_F(Sources, ShortActivitiesShowNoDial) {
  std::string shown;
  operator_side.open_dial = [&](const ProgressSlot& slot) {
    shown += slot.title + ": " + slot.document;
  };
  NoteJobStarted("spooler; document: Report");
  OpenProgressSlot("Output", 4, 0, 0);
  // Closed before a tick, so Output never gets a dial; Throughput is still open when the tick
  // comes.
  CloseProgressSlot(4, 0);
  OpenProgressSlot("Throughput", 5, 0, 0);
  ProgressTick();
  CloseAllProgressSlots();
  // The function holds a reference to the local text and must not outlive it.
  operator_side.open_dial = nullptr;
  EXPECT_EQ(shown, "Throughput: Report (spooler)");
}

TEST_F(Sources, SwitchesKeepTheirValuesWhole) {
  const std::vector<std::string> arguments = {
      "-hostname", "print-server/1", "/BasePort", "999", "-INSTANCE7", "-L", "-pquick"};
  const CommandLine line = ParseCommandLine(arguments);
  // A dash or slash inside a value does not begin a new switch.
  EXPECT_EQ(line.host_name, "print-server/1");
  EXPECT_EQ(line.base_port, -1);
  EXPECT_EQ(line.instance, 7);
  // -L has no value of its own and falls back to PRN instead of swallowing -pquick.
  EXPECT_EQ(line.monitor_copy, "PRN");
  EXPECT_EQ(told,
            "Bad base port number - using default.\nUnknown priority class while processing "
            "command line - ignored\n");
}

}  // namespace
}  // namespace rip
