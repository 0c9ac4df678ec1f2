// The text that the server loop reads before each job. It sets the job up through the procedures of
// TsnConfigProvider, and leaves "infile outfile true", or "false" where there is nothing to run.
#pragma once

#include <cstdint>
#include <string>

#include "app/shell/jobs/job_requests.h"

namespace rip {

enum class JobKind { none, boot, configuration, executive, request, channel };

struct JobSetup {
  JobKind kind = JobKind::none;
  int32_t number = 0;
  std::string name = {};
  std::string procedure = {};   // that reads the page setup
  std::string page_setup = {};  // its file; a flat has none
  std::string rasters = {};     // what its style asks of the page device, for the procedure
  std::string input = {}, output = {};
  std::string before = {}, after = {};  // the part that opens those
  int software_io_mode = 0;
};

// Each with a new number, but a request has its own.
JobSetup BootJobSetup(bool configure);
JobSetup ConfigurationJobSetup();
JobSetup RequestJobSetup(const JobRequest& request);
JobSetup ChannelJobSetup(std::string_view channel, std::string_view page_setup);
JobSetup ExecutiveJobSetup(std::string_view page_setup);

std::string SetupText(const JobSetup& job);

}  // namespace rip
