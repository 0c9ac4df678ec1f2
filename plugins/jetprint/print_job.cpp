// Jobs and their pages: which commands go to which port.
#include "plugins/jetprint/print_job.h"

#include <utility>

#include "platform/output_folder.h"
#include "plugins/jetprint/job_stream.h"
#include "plugins/jetprint/print_files.h"
#include "plugins/support/output_device.h"

namespace rip::plugin::jetprint {
namespace {

// For callers that won't ask again, in milliseconds.
constexpr int kLastPatience = 2000;

// Turns the program's calls into tasks for the writer thread and decides when a port is opened,
// kept or ended. open_page() plans a page, opens the port if needed and queues the page;
// take_band() and idle() bring its rows and tell progress; close_page() ends it or takes it back.
// The port stays open between the pages of a job, until end_document() sends the trailer. Failures
// on the writer's thread are reported by a later call.
Status communication(bool went_well) {
  return went_well ? Status::none : Status::communication;
}

JetprintConfig config_of(const PageHeader& page) {
  if (!page.device_config) return default_config();
  JetprintConfig config;
  // Copied because the job keeps its configuration beyond this call.
  std::memcpy(&config, page.device_config, sizeof config);
  return config;
}

std::string own_folder_of(const DeviceCall& call) {
  return std::string(call.data_folder) + call.plugin_folder;
}

struct PrintFile {
  std::string folder, name;
};

PrintFile print_file_of(const JetprintConfig& config, const DeviceCall& call) {
  std::string folder(field_text(config.folder));
  // A relative folder lies in the data folder: "out" under "/d/" becomes "/d/out/".
  if (!folder.starts_with('/')) folder.insert(0, call.data_folder);
  if (!folder.ends_with('/')) folder += '/';
  return {std::move(folder), std::string(field_text(config.file_name)) + "." +
                                 std::string(field_text(config.file_extension))};
}

// It would be the same at every try.
bool is_for_good(Status status) {
  return status == Status::does_not_fit || status == Status::resolution ||
         status == Status::raster_format;
}

bool to_top_bin(const JetprintConfig& config) {
  return field_text(config.output_bin) == kTopBin;
}

}  // namespace

std::string PrintJobs::Job::printer() const {
  const std::string_view port = field_text(config.port);
  const bool spooled = field_text(config.destination) == kToPort && port_device(port).empty();
  return spooled ? std::string(port) : "";
}

PrintJobs::~PrintJobs() {
  // Set before end_job() adds the task that reads it, so a document that isn't being sent yet is
  // left for the next start.
  is_ending_ = true;
  end_job();
  writer_.wait_until_idle(kLastPatience);
}

std::string way_of(const PageHeader& page, const DeviceCall& call) {
  const JetprintConfig config = config_of(page);
  if (field_text(config.destination) != kToFile) return std::string(field_text(config.port));
  const PrintFile file = print_file_of(config, call);
  return file.folder + file.name;
}

std::string documents_in(const DeviceCall& call) {
  return own_folder_of(call) + "Documents/";
}

bool describe_sheet(const DeviceCall& call, SheetBlock& block) {
  const JetprintConfig config = config_of(*block.page);
  give_text(way_of(*block.page, call), block.way, sizeof block.way);
  PagePlan plan;
  if (plan_page(*block.page, config, plan) == Status::none && plan.duplex) {
    // Two copies on ISO A4 from the main tray give (2 * 100 + 1) * 100 + 26 = 20126. Without
    // duplex, or when planning fails, the field keeps what it had.
    block.kind = plan.sheet_kind();
  }
  return true;
}

void PrintJobs::report(DeviceCall& call, Status status) {
  if (status == Status::none) return;
  messages_.print(report_of(status).text);
  call.error = report_of(status).code;
}

// ---------------------------------------------------------------- pages

Status PrintJobs::open_port(const DeviceCall& call) {
  const JetprintConfig& config = job_->config;
  const std::string_view destination = field_text(config.destination);
  std::function<bool(Port&)> open;
  std::string folder;
  if (destination == kToFile) {
    const PrintFile file = print_file_of(config, call);
    folder = file.folder;
    // Has to come before the opening, which would make the missing folders itself.
    if (const std::string lost = platform::lost_output_folder(call.data_folder, folder);
        !lost.empty()) {
      messages_.print("Can't write to " + folder + ": " + lost + "\n");
      return Status::communication;
    }
    const std::string own_folder = own_folder_of(call);
    job_->print_file = folder + file.name;
    const std::optional<FileOwner> owner = owner_of(own_folder, job_->print_file);
    // When its job has ended, a page that was out before is printed again for its own sake.
    const bool continued =
        owner && owner->job == job_->identity && !(owner->has_ended && call.page->ct_copies > 0);
    // A file that goes on and is still listed as running needs no new entry. One whose job had
    // ended is marked as running again.
    if (!continued || owner->has_ended)
      set_owner(own_folder, job_->print_file, {job_->identity, false});
    open = [=](Port& port) { return port.open_file(folder, file.name, continued); };
  } else if (destination != kToPort) {
    messages_.print("Not a valid output port!!\n");
    return Status::communication;
  } else if (const std::string printer = job_->printer(); !printer.empty()) {
    job_->documents = documents_in(call);
    open = [=, folder = job_->documents,
            title = document_name(field_text(call.page->job_name))](Port& port) {
      return port.document().open(folder, printer, title) == platform::Error::none;
    };
  } else {
    open = [path = port_device(field_text(config.port))](Port& port) {
      return port.open_device(path);
    };
  }
  // begin_page() has made sure that the writer is idle, so this runs at once and the status below
  // is that of the opening. Were it queued, a failure would be missed here.
  writer_.run_first_chance([open](Port& port) { return communication(open(port)); });
  const Status status = writer_.take_failure();
  if (status == Status::none && !folder.empty())
    platform::note_output_folder(call.data_folder, folder);
  return status;
}

Status PrintJobs::begin_page(const DeviceCall& call) {
  const PageHeader& header = *call.page;
  const JetprintConfig config = config_of(header);
  // Another job number ends the old job even if this page is refused afterwards.
  if (job_ && job_->identity != header.job_number) end_job();
  PagePlan plan;
  if (const Status status = plan_page(header, config, plan); status != Status::none) return status;
  // The first page's configuration decides the port and the output bin for the whole job.
  if (!job_) job_ = {header.job_number, config};

  const int32_t side = plan.duplex ? header.sheet_side : 0;
  const Job::Place& last = job_->last;
  // A page follows without a reset when the last one began a sheet, the plans agree and its side,
  // if it has one, is the next. Pages without sides thus pair up as first and second, third and
  // fourth.
  const bool follows = job_->is_open && last.expects_second_page && plan.pairs_with(last.page) &&
                       (side == 0 || (is_back_side(side) && side == last.side + 1));
  const bool is_second = follows || is_back_side(side);
  // A document is ended early only where a new sheet begins, so that front and back stay together.
  // The same call then opens the next one.
  if (!is_second && document_crowds_disk()) end_document("");
  if (!job_->is_open) {
    // While an earlier document is undelivered the page is refused, but not for good, so in_vain
    // stays false.
    if (owes_document_ || !writer_.wait_until_idle(kLastPatience)) return Status::communication;
    messages_.print(report_of(writer_.take_failure()).text);  // no fault of this page either
  }
  auto page = std::make_shared<PageRows>(plan);
  // Has to be settled before the writer gets the page. A failure here comes before the port is
  // opened or anything is queued.
  if (is_second && plan.duplex && config.rotate && !page->turn(own_folder_of(call)))
    return Status::unknown;

  std::string commands;
  if (!job_->is_open) {
    if (const Status status = open_port(call); status != Status::none) return status;
    job_->is_open = true;
    job_->name = printer_job_name(field_text(header.job_name));
    // A job without a name leaves the earlier one in place for the trailers.
    if (!job_->name.empty()) last_name_ = job_->name;
    write_pjl_header(commands, job_->name, plan, to_top_bin(job_->config));
  }
  // A back side whose front didn't come gets an empty front, or it would be printed on the wrong
  // side.
  if (is_second && !follows) write_empty_front(commands, plan);
  is_second ? write_short_page_setup(commands, plan, follows ? last.page : plan)
            : write_page_setup(commands, plan, plan.copies);
  // `last` refers to job_->last, so this must stay below the commands that read it. give_up_page()
  // restores the place saved here.
  job_->before = std::exchange(job_->last, {plan, side, !is_second});
  // The task shares ownership of the rows, which therefore outlive page_ if that is reset first.
  writer_.add([page, commands = std::move(commands)](Port& port) {
    port.begin_page();
    if (!port.write_to_port(commands)) return Status::communication;
    return page->print(port);
  });
  page_ = std::move(page);
  return Status::none;
}

void PrintJobs::open_page(DeviceCall& call) {
  if (page_) give_up_page();
  // What has become of the last job is no fault of this page.
  report(call, writer_.take_failure());
  // Clears the error that report() has just set, so only the message remains of the last job's
  // failure.
  call.error = call.lines_taken = call.lines_done = 0;
  if (!call.page || call.page->image_height == 0) return;
  const Status status = begin_page(call);
  report(call, status);
  call.in_vain = is_for_good(status);
}

void PrintJobs::tell_progress(DeviceCall& call) {
  report(call, writer_.take_failure());
  if (!page_) return;
  // Only rows that are printed or on disk count. The queue was given pointers into the program's
  // buffers, which have to stay until then.
  call.lines_taken = call.lines_done = page_->rows_done();
  if (call.lines_done == job_->last.page.height) call.busy = 0;
}

void PrintJobs::take_band(DeviceCall& call, const BandBlock& band) {
  if (page_) {
    page_->take_bands(call, &band);
  } else {
    // Without a page, as after a refusal, the lines count as done so that the program gets through
    // its bands.
    call.lines_taken = call.lines_done = call.lines_available;
  }
  tell_progress(call);
}

void PrintJobs::idle(DeviceCall& call) {
  if (page_) {
    // The program is late only if it has known that its bands were done.
    const bool knew = call.lines_done == page_->rows_done();
    page_->take_bands(call, nullptr);
    if (knew && page_->take_underrun()) messages_.print("Data underrun!!!\n");
  } else if (writer_.is_idle() || owes_document_) {
    // With no page open, the program is held only while the writer works. A document that the
    // spooler keeps refusing doesn't hold it.
    call.busy = 0;
  }
  tell_progress(call);
}

// Afterwards nobody reads the program's bands any more.
void PrintJobs::give_up_page() {
  // First of all, so that the writer leaves its loop over the rows and can reach the task below.
  if (page_) page_->give_up();
  page_.reset();
  if (!job_ || !job_->is_open) return;
  // The reference into job_ is good because stop() finishes this task before the function returns.
  // A document may stay open, but a file or device is opened again for the next page.
  writer_.add([&is_open = job_->is_open](Port& port) {
    port.drop_page();
    is_open = port.document().is_open();
    return Status::none;
  });
  writer_.stop();
  // Failures caused by giving up are dropped, or the next page would be blamed for them.
  writer_.take_failure();
  job_->last = job_->before;
}

void PrintJobs::close_page(DeviceCall& call, bool failed) {
  // One that was refused has left no trace in the job. One that has failed comes again, even when
  // the port has all of it.
  if (page_ && (failed || !page_->is_complete())) give_up_page();
  if (page_) {
    writer_.run_first_chance([](Port& port) {
      port.end_page();
      return Status::none;
    });
  }
  page_.reset();
  call.busy = 0;
}

// ---------------------------------------------------------------- the end of a job

std::string PrintJobs::separator_job() const {
  std::string commands;
  // A whole print job of its own, with header, one blank page and trailer. It is built while job_
  // still exists.
  write_pjl_header(commands, job_->name, job_->last.page, to_top_bin(job_->config));
  write_page_setup(commands, job_->last.page, 1);
  write_blank_page(commands, job_->last.page);
  end_pcl_page(commands);
  write_pjl_trailer(commands, last_name_);
  return commands;
}

bool PrintJobs::document_crowds_disk() {
  bool crowds = false;
  // With a busy writer the task would be queued and set `crowds` after this function had returned,
  // so the answer is then no.
  if (job_->is_open && writer_.is_idle()) {
    writer_.run_first_chance([&](Port& port) {
      crowds = port.document().crowds_disk();
      return Status::none;
    });
  }
  return crowds;
}

void PrintJobs::end_document(const std::string& separator) {
  std::string trailer;
  write_pjl_trailer(trailer, last_name_);
  // Printer and folder are copied because end_job() drops the job, perhaps before the task runs.
  writer_.add([=, this, printer = job_->printer(), folder = job_->documents](Port& port) {
    // There is no time to send all pages again, but the next start has that.
    if (is_ending_ && port.document().is_open() && !port.document().is_sending())
      return Status::none;
    // A document that is still open after a failed write goes on to deliver(), which can try
    // again. A failed outlet is closed and has no second chance.
    if (!port.write_to_port(trailer) && !port.document().is_open()) return Status::communication;
    const Status status = deliver(port);
    // The separator is a second document, sent only after the job's own was delivered.
    if (status != Status::none || separator.empty()) return status;
    static_cast<void>(port.document().open(folder, printer, "Separator"));
    static_cast<void>(port.document().write(separator));
    return deliver(port);
  });
  job_->is_open = false;
}

void PrintJobs::end_job() {
  if (page_) give_up_page();
  if (job_ && job_->is_open) {
    // Separators are for printers of the spooler; files and devices get none.
    const bool separated = job_->config.add_separator && !job_->printer().empty();
    end_document(separated ? separator_job() : "");
  }
  job_.reset();
}

// Nobody else would try again when no page comes behind it.
Status PrintJobs::deliver(Port& port) {
  constexpr int kFirstRest = 2000, kLongestRest = 30000;
  bool taken = port.close();
  // Rests 2, 4, 8 and 16 seconds, then 30 each time, for as long as the document stays open.
  for (int rest = kFirstRest; !taken && port.document().is_open();
       rest = std::min(2 * rest, kLongestRest)) {
    // Raised before the rest, so that new pages are refused meanwhile. It stays up when the rest
    // is cut short, as the document is still owed.
    owes_document_ = true;
    if (!port.rest(rest)) return Status::communication;
    taken = port.close();
  }
  owes_document_ = false;
  return communication(taken);
}

void PrintJobs::deliver_left(const KeptDocument& left) {
  owes_document_ = true;
  // The capture copies `left`, so the caller's own needn't last until the task runs.
  writer_.add([=, this](Port& port) {
    std::string trailer;
    write_pjl_trailer(trailer, left.title);
    port.document().open_left(left);
    if (port.document().is_open()) static_cast<void>(port.write_to_port(trailer));
    return deliver(port);
  });
}

void PrintJobs::begin_job_end(DeviceCall& call) {
  // Needs job_, which end_job() drops. The mark lets open_port() tell a page printed again from
  // one that continues the file.
  if (job_ && !job_->print_file.empty())
    set_owner(own_folder_of(call), job_->print_file, {job_->identity, true});
  end_job();
  call.busy = 1;
}

void PrintJobs::finish_job_end(DeviceCall& call) {
  // Does nothing more if begin_job_end() has already ended the job.
  end_job();
  call.busy = 0;
  // Returns before stop(), which would make the writer give up its tries to deliver.
  if (owes_document_) return report(call, Status::communication);
  // A writer that is still busy after the wait keeps its thread and goes on.
  if (writer_.wait_until_idle(kLastPatience)) writer_.stop();
  report(call, writer_.take_failure());
}

}  // namespace rip::plugin::jetprint
