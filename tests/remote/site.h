// A site on the loopback address: a naming service, and a RIP that is bound in it. The test's own
// process is all of its other servers and its clients.
#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>

#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <sstream>
#include <string>

#include "RIPInterface.hh"
#include "platform/ending.h"
#include "remote/system/naming.h"
#include "remote/system/wire.h"
#include "tests/server/server.h"
#include "tests/tools/places.h"

namespace rip {

// Gives a test its surroundings: an ORB in its own process, a naming service in a child process,
// and a RIP server that Site starts and finds by name. Ports picks the base port first; the naming
// service listens on it and the RIP gets it as -BASEPORT. Site::start() has to run before rip,
// jobs, monitor, progress and status are used, since it fills them. Served puts the test's
// servants into the same ORB, whose threads write to a Journal while the test's thread waits on
// it.
inline CORBA::ORB_ptr test_orb() {
  static const CORBA::ORB_ptr orb = [] {
    // The port after the last colon is empty, so the system picks one. The timeout is in
    // milliseconds: a call that gets no answer ends after 100 seconds.
    const char* options[][2] = {{"endPoint", "giop:tcp:127.0.0.1:"},
                                {"clientCallTimeOutPeriod", "100000"},
                                {"giopMaxMsgSize", "8000000"},
                                {"traceLevel", "0"},
                                {nullptr, nullptr}};
    int count = 0;
    CORBA::ORB_ptr made = CORBA::ORB_init(count, nullptr, "omniORB4", options);
    const CORBA::Object_var root = made->resolve_initial_references("RootPOA");
    const PortableServer::POA_var adapter = PortableServer::POA::_narrow(root);
    // The root POA begins in the holding state, in which calls only queue up; until it is active
    // no servant of this process answers.
    PortableServer::POAManager_var(adapter->the_POAManager())->activate();
    // Its threads may still be in calls, and would outlive the libraries' statics.
    on_exit([](int status, void*) { platform::end_process(status); }, nullptr);
    return made;
  }();
  return orb;
}

// An unchecked narrow makes no call, so a reference can be had before anything listens at its
// address, as NamingService needs. A wrong type shows only when a method is called.
template <typename Interface>
Interface::_var_type object_at(const std::string& reference) {
  return Interface::_unchecked_narrow(
      CORBA::Object_var(test_orb()->string_to_object(reference.c_str())));
}
inline std::string reference_of(CORBA::Object_ptr object) {
  return CORBA::String_var(test_orb()->object_to_string(object)).in();
}

// A servant and its reference. The servant stays, since calls may come after the test's end.
template <typename Servant>
class Served {
 public:
  using Interface = std::remove_pointer_t<decltype(std::declval<Servant>()._this())>;

  // The comma makes the ORB before the servant, whose _this() then activates it in the root POA.
  // The result of _this() has to be released once: owner_ takes it over and reference_ only
  // borrows it, so the members must stay declared in this order.
  template <typename... Arguments>
  explicit Served(Arguments&&... arguments)
      : servant_((test_orb(), new Servant(std::forward<Arguments>(arguments)...))),
        reference_(servant_->_this()),
        owner_(reference_) {}
  Served(const Served&) = delete;

  Servant* operator->() const { return servant_; }
  operator Interface*() const { return reference_; }
  void withdraw() const {
    const PortableServer::POA_var adapter = servant_->_default_POA();
    adapter->deactivate_object(PortableServer::ObjectId_var(adapter->servant_to_id(servant_)));
    static auto& kept = *new std::vector<Servant*>;
    kept.push_back(servant_);
  }

 private:
  Servant* servant_;
  Interface* reference_;
  CORBA::Object_var owner_;
};

// What servants have been told, a line for each call. While it is held their calls hang.
class Journal {
 public:
  // The line is in the text before the call hangs, so a test can wait for it and know that its
  // caller is still held. write("finished", 7, true) adds "finished 7 1" and a line end.
  template <typename... Words>
  void write(const Words&... words) {
    std::ostringstream line;
    int count = 0;
    ((line << (count++ ? " " : "") << words), ...);
    std::unique_lock lock(mutex_);
    text_ += line.str() + "\n";
    changed_.notify_all();
    changed_.wait(lock, [&] { return !held_; });
  }
  void hold(bool held = true) {
    std::scoped_lock lock(mutex_);
    held_ = held;
    changed_.notify_all();
  }
  std::string text() {
    std::scoped_lock lock(mutex_);
    return text_;
  }
  // Counts from the start of the text, so a part that came earlier satisfies it at once; to await
  // a second one, pass 2. After 60 seconds it throws with all that was heard.
  std::string wait_for(const std::string& part, int times = 1) {
    std::unique_lock lock(mutex_);
    auto there = [&] { return count_of(text_, part) >= times; };
    if (changed_.wait_for(lock, std::chrono::seconds(60), there)) return text_;
    throw std::runtime_error("no " + part + " in:\n" + text_);
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::string text_;
  bool held_ = false;
};

inline std::string text_of(const TsnTypes::UniString& units) {
  return uni_string_text(units).value();
}
inline std::vector<std::string> texts_of(const TsnTypes::UniStringList_var& list) {
  std::vector<std::string> texts;
  for (CORBA::ULong i = 0; i < list->length(); ++i) texts.push_back(text_of(list.in()[i]));
  return texts;
}
template <typename Sequence, typename Range = std::initializer_list<int>>
Sequence sequence_of(const Range& elements) {
  Sequence sequence;
  sequence.length(CORBA::ULong(std::size(elements)));
  std::ranges::copy(elements, sequence.get_buffer());
  return sequence;
}
inline TsnTypes::OctetString octets(std::string_view text = {}) {
  return sequence_of<TsnTypes::OctetString>(text);
}

// The name of the exception, or nothing.
inline std::string raised_by(const std::function<void()>& call) {
  try {
    call();
    return "";
  } catch (const CORBA::Exception& exception) {
    return exception._name();
  }
}

// Closes itself.
struct Socket {
  Socket() = default;
  Socket(const Socket&) = delete;
  ~Socket() { close(descriptor); }

  template <typename Call>
  bool at(Call call, int port, const char* host = "127.0.0.1") const {
    const sockaddr_in address = {AF_INET, htons(uint16_t(port)), {inet_addr(host)}, {}};
    return call(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
  }

  // Without SOCK_CLOEXEC a program started meanwhile would inherit the descriptor and keep the
  // port bound after this is closed.
  int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
};

// A base port, below those that the system hands out. While the port above it is taken, no other
// test uses it.
class Ports {
 public:
  static constexpr int kRip = 35;  // instance 3

  Ports() {
    for (int slot = getpid();; ++slot) {
      // With process id 12345 the remainder is 45 and the base 3800; the next try is 3840. The
      // highest base is 13960.
      base = 2000 + slot % 300 * 40;
      // The first two sockets only probe: they are gone after the condition, which leaves their
      // ports free for the servers. claim_ comes last because a bound socket cannot be bound
      // again, so it may succeed only when the others have.
      if (Socket().at(bind, base) && Socket().at(bind, base + kRip) && claim_.at(bind, base + 1))
        return;
    }
  }
  int base;

 private:
  Socket claim_;
};

class NamingService {
 public:
  NamingService() {
    // All strings are ready before the fork: with other threads about, the child may not allocate
    // before exec, as a lock could be held by a thread that it does not have.
    const std::string port = std::to_string(ports.base), end_point = "giop:tcp:127.0.0.1:" + port;
    const std::string script = in_project("tests/remote/name_server");
    const std::string log = folder_ / "said", build = in_build("");
    process_ = fork();
    if (process_ == 0) {
      // The signal comes when the thread that forked ends, so that thread has to live as long as
      // this object.
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      dup2(open(log.c_str(), O_WRONLY | O_CREAT, 0644), 2);
      dup2(2, 1);
      close_range(3, ~0u, 0);
      execl(script.c_str(), script.c_str(), build.c_str(), "-start", port.c_str(), "-ignoreport",
            "-datadir", folder_.path().c_str(), "-ORBendPoint", end_point.c_str(), nullptr);
      _exit(127);
    }
    root = object_at<CosNaming::NamingContext>(address());
    while (!answers()) {
      if (waitpid(process_, nullptr, WNOHANG)) throw std::runtime_error(folder_.read("said"));
      platform::sleep_milliseconds(5);
    }
  }
  ~NamingService() {
    kill(process_, SIGKILL);
    // Until it is reaped, the child could still write in folder_, which is destroyed after this.
    waitpid(process_, nullptr, 0);
  }

  std::string address() const {
    return "corbaloc::127.0.0.1:" + std::to_string(ports.base) + "/NameService";
  }
  void offer(CORBA::Object_ptr object, const char* module, const char* interface) {
    naming_bind_path(object,
                     {{"Tessarine", "company"},
                      {"PELORN", "product"},
                      {module, "module"},
                      {interface, "interface"}},
                     root);
  }
  void set_parent(NamingService& parent) {
    naming_bind_path(parent.root,
                     {{"Tessarine", "company"}, {"NameServer", "product"}, {"parent", "parent"}},
                     root);
  }

  Ports ports;
  CosNaming::NamingContext_var root;

 private:
  bool answers() try { return !root->_non_existent(); } catch (const CORBA::SystemException&) {
    return false;
  }

  TestFolder folder_;
  pid_t process_;
};

class Site {
 public:
  std::vector<std::string> switches() const {
    return {"-INSTANCE", "3",         "-BASEPORT",      std::to_string(names.ports.base),
            "-HOSTNAME", "127.0.0.1", "-IIOPLOCALHOST", "127.0.0.1"};
  }
  // Until it has booted and its channels run.
  void start() {
    server.start(switches());
    server.wait_for("Publishing");
    NamingPath path = server_path("RIPInterface", "RIPControl");
    // Must be the number that switches() passes as -INSTANCE.
    path.push_back({"3", "identity"});
    rip = RIPInterface::RIPControl::_narrow(naming_resolve_path(path, names.root));
    reconnect();
    delete rip->uni_list_installed_fonts_13();  // which is not answered before the boot job is over
    jobs = rip->get_job_admin_1();
    monitor = rip->get_monitor_admin_1();
    progress = rip->get_progress_admin_1();
    status = rip->get_rip_admin_14();
  }
  // Each connection to an earlier run fails one call.
  void reconnect() {
    server.wait_until([&] { return raised_by([&] { rip->rip_control_impl_version(); }).empty(); });
  }
  std::string queue(const std::string& name, const std::string& text,
                    const std::string& override_ps = "", const std::string& setup = "Proof") {
    server.dv.write(name, text);
    return std::to_string(rip->uni_queue_local_file_1(uni_string(server.dv / name),
                                                      uni_string(setup), octets(override_ps)));
  }
  // All that was queued before has run by then.
  void run_one_more() {
    const std::string word = "through " + std::to_string(++runs_) + "\n";
    queue("last", "(\n" + word + ") print flush");
    server.wait_for(word);
  }

  // names is built before server and destroyed after it, so the RIP has its naming service to the
  // end.
  NamingService names;
  Server server;
  RIPInterface::RIPControl_var rip;
  RIPInterface::JobStatusAdmin_var jobs;
  RIPInterface::MonitorAdmin_var monitor;
  RIPInterface::ProgressAdmin_var progress;
  RIPInterface::RIPStatusAdmin_var status;

 private:
  int runs_ = 0;
};

// What a command of the shell prints.
inline std::string output_of(const std::string& command) {
  const TestFolder folder;
  int status = 0;
  // The redirection holds for the last command only, so a list such as "a; b" needs parentheses.
  // The exit status is not looked at.
  static_cast<void>(platform::run_shell(command + " >" + folder / "out" + " 2>&1", status));
  return folder.read("out");
}

}  // namespace rip
