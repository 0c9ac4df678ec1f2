// The peers of a RIP: clients with their consumers, a host server, a job logger.
#pragma once

#include <atomic>

#include "TsnLogAdmin.hh"
#include "tests/remote/site.h"

// Plays the peers that a RIP calls: consumers of its notices, a host server with files, a
// registrar and a log factory, as servants in the test's process. A Process makes the ServerInfo
// that goes to the consumers and the host servant, and they hand out their own copy of it when
// asked. Calls that matter to a test become lines in the servant's Journal, where the test reads
// them. Methods that are not played raise NO_IMPLEMENT through NOT_OFFERED, which supplies both
// the override and its body, as a servant with a pure virtual method left could not be created.
#define NOT_OFFERED              \
  override {                     \
    throw CORBA::NO_IMPLEMENT(); \
  }

namespace rip {

using CORBA::ULong;
using TsnTypes::Int32x2;
using TsnTypes::UniString;

// An object of a process; it keeps a journal of its own.
class Peer : public virtual POA_TsnSystem::ServedByProcess {
 public:
  explicit Peer(const TsnSystem::ServerInfo& of_process = {}) : info(of_process) {}
  ULong served_by_process_impl_version() override { return 1; }
  // The caller owns the result and the ORB deletes it after sending, so each call needs a new
  // copy.
  TsnSystem::ServerInfo* server_info_1() override { return new TsnSystem::ServerInfo(info); }

  const TsnSystem::ServerInfo info;
  Journal journal;
};

class ProcessServant : public POA_TsnSystem::ServerProcess, public Peer {
 public:
  explicit ProcessServant(CosNaming::NamingContext_var names) : names_(names) {}
  ULong server_process_impl_version() override { return 3; }
  TsnSystem::ModuleInfoSeq* get_server_modules_2() NOT_OFFERED;
  CosNaming::NamingContext_ptr resolve_local_nameservice_3() override {
    // The ORB releases what is returned, so names_ has to keep a count of its own. Without names
    // the answer is nil.
    return CosNaming::NamingContext::_duplicate(names_);
  }
  void ping_1() override {
    // The ping is noted before the refusal, so a busy process shows the pings that it turned away
    // as well.
    journal.write("ping");
    if (busy) throw CORBA::TRANSIENT();
  }
  void kill_1() override { journal.write("kill"); }

  std::atomic<bool> busy = false;

 private:
  CosNaming::NamingContext_var names_;
};

struct Process {
  explicit Process(const char* identity, CosNaming::NamingContext_var names = {}) : object(names) {
    // The object only lends its reference, and info.process releases the one it holds; hence the
    // duplicate.
    info.process = TsnSystem::ServerProcess::_duplicate(object);
    info.identity = identity;
    info.started = {1000, 12 << 16 | 2001};
    info.ping_period = 0;
  }
  operator const TsnSystem::ServerInfo&() const { return info; }

  Served<ProcessServant> object;
  TsnSystem::ServerInfo info;
};

// ---------------------------------------------------------------- consumers

class Listener : public virtual POA_RIPInterface::RIPConsumer, public Peer {
 public:
  explicit Listener(const TsnSystem::ServerInfo& of_process, ULong its_version = 9)
      : Peer(of_process), version(its_version) {}
  ULong rip_consumer_impl_version() override { return 1; }

  // What the derived listeners give as the version of their own interface, so a test can pose as
  // an older or newer consumer, and change it between calls.
  std::atomic<ULong> version;
  std::atomic<int> refusals = 0;  // so many calls to come are answered with TRANSIENT

 protected:
  template <typename... Words>
  void hear(const Words&... words) {
    // The first test keeps the count from running on below 0, and the second settles a race: of
    // two threads that both see 1, one takes it and the other finds 0 and goes on. With refusals
    // at 2, two calls raise TRANSIENT and leave no line, and the third is written.
    if (refusals > 0 && refusals-- > 0) throw CORBA::TRANSIENT();
    journal.write(words...);
  }
};

struct JobListener : POA_RIPInterface::JobStatusConsumer, Listener {
  using Listener::Listener;
  ULong job_status_consumer_impl_version() override { return version; }
  void job_started_1(ULong job) override { hear("started", job); }
  void job_ripped_page_1(ULong job, ULong page) override { hear("page", job, page); }
  void job_finished_1(ULong job, bool failed) override { hear("finished", job, failed); }
  void input_channels_enabled_2(bool enabled) override { hear("inputs", enabled); }
  void uni_set_job_name_3(ULong job, const UniString& name) override {
    hear("name", job, text_of(name));
  }
  void job_ripped_page_buffer_4(ULong job, ULong page, HostInterface::File_ptr file,
                                const UniString& title, const RIPInterface::FloatPair resolution,
                                const RIPInterface::FloatPair size,
                                const UniString& separation) override {
    // The file name is fetched by a call to whoever serves the file, before the line is written;
    // if that raises, there is no line. The _var frees the name.
    hear("buffer", job, page, text_of(TsnTypes::UniString_var(file->get_local_filename_1())),
         text_of(title), resolution[0], resolution[1], size[0], size[1], text_of(separation));
  }
};

struct MonitorListener : POA_RIPInterface::MonitorConsumer, Listener {
  using Listener::Listener;
  ULong monitor_consumer_impl_version() override { return version; }
  // Text of no job starts with "-:" and text of job 7 with "7:". Each is passed as one word, so no
  // space comes after the colon.
  void uni_write_monitor_1(const UniString& text) override { hear("-:" + text_of(text)); }
  void uni_write_job_monitor_2(ULong job, const UniString& text) override {
    hear(std::to_string(job) + ":" + text_of(text));
  }
};

struct StatusListener : POA_RIPInterface::RIPStatusConsumer, Listener {
  using Listener::Listener;
  ULong rip_status_consumer_impl_version() override { return version; }
  void rip_shutting_down_1() override { hear("shutting down"); }
  void input_channels_enabled_1(bool enabled) override { hear("inputs", enabled); }
};

struct ProgressListener : POA_RIPInterface::ProgressConsumer, Listener {
  using Listener::Listener;
  ULong progress_consumer_impl_version() override { return version; }
  void start_progress_1(ULong type) override { hear("start", type); }
  void end_progress_1(ULong type) override { hear("end", type); }
  void update_publishing_progress_1(const UniString&) override { hear("publishing"); }
  void update_bound_progress_1(ULong job, const Int32x2& done, const Int32x2& total,
                               const UniString& name) override {
    // The halves of each number stay apart here, low before high: a total of 4294967301 is written
    // as "5 1".
    hear("bound", job, text_of(name), done.low, done.high, total.low, total.high);
  }
  void update_unbound_progress_1(ULong job, const Int32x2& done, const Int32x2& second,
                                 const Int32x2& total, const UniString& name) override {
    // Here the halves are joined, so a total of -1 reads as "-1".
    hear("unbound", job, text_of(name), from_words(done), from_words(second), from_words(total));
  }
  void update_crd_generation_progress_1(ULong job, ULong percent) override {
    hear("crd", job, percent);
  }
  void update_recombination_progress_1(ULong job, ULong page, ULong percent) override {
    hear("recombination", job, page, percent);
  }
  void update_screening_generation_progress_1(ULong job, ULong page, ULong percent) override {
    hear("screening", job, page, percent);
  }
  void update_trapping_transfer_progress_1(ULong job, ULong page, ULong percent) override {
    hear("transfer", job, page, percent);
  }
  void update_trapping_generation_progress_1(ULong job, ULong page, ULong percent) override {
    hear("traps", job, page, percent);
  }
  void update_paint_to_disk_progress_1(ULong job, ULong page, CORBA::Long done,
                                       CORBA::Long total) override {
    hear("paint", job, page, done, total);
  }
  void update_output_progress_1(ULong job, ULong page, CORBA::Long sum, CORBA::Long done,
                                CORBA::Long total) override {
    hear("output", job, page, sum, done, total);
  }
};

// ---------------------------------------------------------------- the host server

struct WithoutAttributes : virtual POA_TsnAttributes::ReadOnlyAttributeSet {
  // The skeleton is a virtual base, here and in the host's skeletons, so these overrides serve for
  // HostFileServant and HostServant too. Without that they would have a second copy with its
  // methods still abstract.
  ULong attributed_impl_version() NOT_OFFERED;
  ULong read_only_attribute_set_impl_version() NOT_OFFERED;
  TsnAttributes::DescriptionList* get_attribute_descriptions_1() NOT_OFFERED;
  TsnAttributes::AnyList* get_some_attributes_1(const TsnAttributes::NameList&) NOT_OFFERED;
  TsnAttributes::ValueList* get_all_attributes_1() NOT_OFFERED;
  TsnAttributes::ValueList* get_all_attributes_of_1(const char*) NOT_OFFERED;
  TsnAttributes::AnyList* get_attributes_general_1(const TsnAttributes::NamePathList&) NOT_OFFERED;
};

struct FileContent {
  // most limits what one read gives. With "abcdef" and most = 4, a read of 6 at 0 gives "abcd" and
  // sets count to 4; the reader has to ask again at 4 for "ef". A read at the end gives nothing
  // and a count of 0; one past the end throws.
  static FileContent of(const std::string& text, ULong most = UINT32_MAX) {
    return {std::ssize(text), [=](int64_t position, ULong& count) {
              const std::string part = text.substr(position, std::min(count, most));
              count = ULong(part.size());
              return octets(part);
            }};
  }

  int64_t size = 0;
  std::function<TsnTypes::OctetString(int64_t position, ULong& count)> read = {};
  // Called before each answer about the size, so a test can delay or fail that call.
  std::function<void()> before_size = [] {};
};

class HostFileServant : public POA_HostInterface::File, public Peer, public WithoutAttributes {
 public:
  HostFileServant(const TsnSystem::ServerInfo& of_process, std::vector<std::string> components,
                  FileContent content, std::string local_name = "")
      : Peer(of_process), components_(components), content_(content), local_name_(local_name) {}

  TsnTypes::OctetString* read_bytes_1(const Int32x2& position, ULong& count) override {
    ++reads;
    return new TsnTypes::OctetString(content_.read(from_words(position), count));
  }
  Int32x2 get_size_1() override {
    content_.before_size();
    return to_words(content_.size);
  }
  UniString* get_local_filename_1() override { return new UniString(uni_string(local_name_)); }
  void get_file_components_1(TsnTypes::UniString_out root,
                             TsnTypes::UniStringList_out components) override {
    // An out parameter has to point to a value when the method returns, even if, as here, that is
    // an empty string.
    root = new UniString;
    components = new TsnTypes::UniStringList(uni_string_list(components_));
  }

  using Lease = TsnSystem::Lease_ptr;
  ULong file_impl_version() NOT_OFFERED;
  ULong file_system_entry_impl_version() NOT_OFFERED;
  ULong random_access_stream_impl_version() NOT_OFFERED;
  ULong leasable_impl_version() NOT_OFFERED;
  Lease obtain_lease_1(const char*, ULong&, const TsnSystem::ReasonText&) NOT_OFFERED;
  HostInterface::Directory_ptr parent_1() NOT_OFFERED;
  HostInterface::EntryPath* path_1() NOT_OFFERED;
  HostInterface::Host_ptr get_host_2() NOT_OFFERED;
  void get_mode_1(bool&, bool&) NOT_OFFERED;
  void write_bytes_1(const Int32x2&, const TsnTypes::OctetString&) NOT_OFFERED;
  bool remove_file_1() NOT_OFFERED;
  TsnTypes::OctetString* leased_read_bytes_1(Lease, const Int32x2&, ULong&) NOT_OFFERED;
  void leased_write_bytes_1(Lease, const Int32x2&, const TsnTypes::OctetString&) NOT_OFFERED;
  Int32x2 leased_get_size_1(Lease) NOT_OFFERED;
  bool leased_remove_file_1(Lease) NOT_OFFERED;

  std::atomic<int> reads = 0;

 private:
  const std::vector<std::string> components_;
  const FileContent content_;
  const std::string local_name_;
};

struct HostServant : POA_HostInterface::Host, Peer, WithoutAttributes {
  using Peer::Peer;

  HostInterface::File_ptr open_file_2(const UniString& name) override {
    journal.write("open", text_of(name));
    // Each call makes a new servant, which is not deleted here. Its content is the default, with a
    // size of 0 and no function to read, so such a file is good for its local name only.
    return (new HostFileServant(info, {}, {}, text_of(name)))->_this();
  }
  bool is_identical(CosObjectIdentity::IdentifiableObject_ptr other) override {
    // _this() gives a new reference, which Host_var releases. The comparison is made here, without
    // a call to the other object.
    return HostInterface::Host_var(_this())->_is_equivalent(other);
  }

  ULong constant_random_id() NOT_OFFERED;
  ULong host_server_impl_version() NOT_OFFERED;
  ULong server_module_impl_version() NOT_OFFERED;
  ULong component_version_impl_version() NOT_OFFERED;
  TsnSystem::ComponentVersionInfo* component_version_info_1() NOT_OFFERED;
  char* name_2() NOT_OFFERED;
  UniString* host_name_1() NOT_OFFERED;
  HostInterface::DirectorySeq* get_fs_base_directories_1() NOT_OFFERED;
};

// ---------------------------------------------------------------- the job logger

// Also the client that starts a RIP with its own reference.
struct Registrar : POA_TsnSystem::RegisterServer {
  explicit Registrar(bool is_refusing = false) : refusing(is_refusing) {}
  ULong register_server_impl_version() override { return 1; }
  void register_server_1(TsnSystem::ServerProcess_ptr server) override {
    // Raised before anything is asked or written, so a refused server leaves no line.
    if (refusing) throw TsnSystem::AlreadyRegistered();
    // The server is called back while it waits to be registered, so it must answer calls by then.
    // The line has its first module only, and there has to be one.
    const TsnSystem::ServerInfo_var info = server->server_info_1();
    const TsnSystem::ModuleInfoSeq_var modules = server->get_server_modules_2();
    journal.write(info->identity.in(), reference_of(modules.in()[0].module));
  }

  const bool refusing;
  Journal journal;
};

struct LogFactory : POA_TsnLogAdmin::TsnLogFactory {
  TsnLogAdmin::TsnLog_ptr find_alarm_log() override {
    journal.write("alarm log");
    // The caller gets no log, but the journal shows that it asked.
    return TsnLogAdmin::TsnLog::_nil();
  }

  Journal journal;
};

}  // namespace rip
