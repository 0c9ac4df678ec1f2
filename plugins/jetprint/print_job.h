// The pages of a job, as the program hands them over. No call waits for the port: what goes wrong
// there is reported by a later one.
#pragma once

#include <atomic>
#include <memory>
#include <optional>

#include "plugins/jetprint/page_rows.h"
#include "plugins/jetprint/port_writer.h"
#include "plugins/support/messages.h"

namespace rip::plugin::jetprint {

bool describe_sheet(const DeviceCall& call, SheetBlock& block);
// Where the page goes: a printer or a print file.
std::string way_of(const PageHeader& page, const DeviceCall& call);
// Where those are kept that the spooler has not taken.
std::string documents_in(const DeviceCall& call);

// What goes one way, job after job.
class PrintJobs {
 public:
  explicit PrintJobs(PfiMessageBuffer& messages) : messages_(messages) {}
  // Ends the job at hand, as far as the port takes it in a moment.
  ~PrintJobs();

  void open_page(DeviceCall& call);
  void take_band(DeviceCall& call, const BandBlock& band);
  void idle(DeviceCall& call);
  void close_page(DeviceCall& call, bool failed);

  void deliver_left(const KeptDocument& left);

  // The device is busy after the first, until the port has taken the end of the job.
  void begin_job_end(DeviceCall& call);
  void finish_job_end(DeviceCall& call);
  bool are_over() const { return !page_ && !job_ && !owes_document_; }
  bool has_print_file() const { return job_ && !job_->print_file.empty(); }

 private:
  struct Job {
    int32_t identity;
    JetprintConfig config;        // with its first page
    std::string print_file = {};  // when it has one
    std::string documents = {};   // the folder, when it goes to the spooler
    bool is_open = false;         // its port, as far as this thread knows
    std::string name = {};
    struct Place {
      PagePlan page = {};
      int32_t side = 0;
      bool expects_second_page = false;
    };
    Place last = {}, before = {};

    std::string printer() const;  // empty unless it goes to the spooler
  };

  void report(DeviceCall& call, Status status);
  void tell_progress(DeviceCall& call);
  Status open_port(const DeviceCall& call);
  Status begin_page(const DeviceCall& call);
  void give_up_page();
  std::string separator_job() const;
  bool document_crowds_disk();
  void end_document(const std::string& separator);
  void end_job();
  Status deliver(Port& port);

  PfiMessageBuffer& messages_;
  std::optional<Job> job_;
  std::string last_name_;  // of the last job that had one
  std::shared_ptr<PageRows> page_;
  std::atomic<bool> owes_document_ = false;  // of a job that has ended: its printer refuses it
  std::atomic<bool> is_ending_ = false;      // the program
  PortWriter writer_;
};

}  // namespace rip::plugin::jetprint
