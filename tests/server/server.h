// ripserver in a data folder of its own. Its page setups make small pages, its folders take a file
// at once, and pages that are out are deleted.
#pragma once

#include <fcntl.h>
#include <linux/capability.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <stdexcept>
#include <utility>
#include <vector>

#include "framework/config/config_text.h"
#include "platform/clock.h"
#include "platform/process.h"
#include "tests/platform/test_folder.h"

namespace rip {

namespace fs = std::filesystem;

inline int count_of(const std::string& text, const std::string& part) {
  int count = 0;
  for (size_t at = 0; (at = text.find(part, at)) != text.npos; ++at) ++count;
  return count;
}

class Server {
 public:
  static constexpr const char* kProof = "Page Setups/Proof";

  explicit Server(
      const std::string& build = fs::path(platform::program_path()).parent_path().parent_path())
      : build_(build) {
    for (const fs::directory_entry& entry : fs::directory_iterator(build + "/dv")) {
      const fs::path place = dv / entry.path().filename();
      const bool large = place.filename() == "fonts" || place.filename() == "CMap";
      large ? fs::create_directory_symlink(entry, place)
            : fs::copy(entry, place, fs::copy_options::recursive);
    }
    for (const char* folder : {"Spool/Proof", "Spool/Plates", "PageBuffers"})
      fs::create_directories(dv / folder);
    dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 1 >>");
    set("Inputs", "/SizeWait 0");
    set("ConfigureRIP", "/DiskFree 1");
    set(kProof,
        "/PageSize [1 2] /HWResolution [72 72] /TiffAntiAlias (None) /TiffCompress (None) /CSSID "
        "2");
  }
  ~Server() {
    if (process_) stop(SIGKILL);
  }

  // The row of a process ink in a separation style. `printed`: 1 always, 2 unless it is blank.
  static std::string ink_row(const std::string& name, int printed, const std::string& angle) {
    return "<< /ColorantName (" + name + ") /PrintColorant " + std::to_string(printed) +
           " /ColorantAngle " + angle +
           " /ColorantInkType (Normal) /ColorantFlags 1 /Presence 0 >> ";
  }

  // Settings that have other values for these keys, wherever they stand.
  static std::string changed(const std::string& settings, const std::string& keys_and_values) {
    FwCfgNode root = parsed(settings);
    const FwCfgNode changes = parsed(keys_and_values);
    for (size_t i = 0; i + 1 < changes.members.size(); i += 2) {
      if (!replace(root, changes.members[i].text, changes.members[i + 1])) {
        throw std::runtime_error("no key " + changes.members[i].text);
      }
    }
    return FwCfgFormat(root);
  }
  // The same in a file of the factory's settings.
  void set(const std::string& file, const std::string& keys_and_values) {
    const std::string name = "Config/Factory Settings/" + file;
    dv.write(name, changed(dv.read(name), keys_and_values));
  }
  void add_plugin(const std::string& name, const std::string& folder) {
    fs::create_directories(dv / folder);
    fs::copy_file(build_ + "/plugins/" + name + ".i32", dv / (folder + "/" + name + ".i32"));
  }
  // Files run in the order of their dropping.
  void drop(const std::string& name, const std::string& text,
            const std::string& channel = "Proof") {
    dv.write("dropped", text);
    fs::last_write_time(dv / "dropped", next_time_ += std::chrono::seconds(1));
    fs::rename(dv / "dropped", dv / ("Spool/" + channel + "/" + name));
  }

  // With windows that nobody looks at, and output enabled.
  void use_riphost() {
    program_ = "riphost";
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    setenv("XDG_CONFIG_HOME", (dv / "home").c_str(), 1);
    dv.write("PageBuffers/CNTL", "/ThroughPut << /DeleteMode 1 /OutputDisabled false >>");
  }
  void start(std::vector<std::string> arguments = {}, bool without_output = false) {
    arguments.insert(arguments.begin(), build_ + "/bin/" + program_);
    if (program_ == "riphost") arguments.push_back("-L" + dv / "said");
    std::vector<char*> list;
    for (std::string& argument : arguments) list.push_back(argument.data());
    list.push_back(nullptr);
    setenv("RIP_DV", dv.path().c_str(), 1);
    const int output = open((dv / "said").c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0644);
    process_ = fork();
    if (process_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that is ended leaves no server behind
      // Where the tests run as root, rights hold for the server all the same.
      for (int power : {CAP_DAC_OVERRIDE, CAP_DAC_READ_SEARCH}) prctl(PR_CAPBSET_DROP, power);
      dup2(output, 1);
      for (int file = 0; without_output && file < 3; ++file) close(file);
      close_range(3, ~0u, 0);
      execv(list[0], list.data());
      _exit(127);
    }
    close(output);
  }
  // The exit status, or less than 0 for a signal. With 0 it only waits.
  int stop(int signal = SIGTERM) {
    int status = 0;
    kill(process_, signal);
    waitpid(std::exchange(process_, 0), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
  }
  void wait_until(const std::function<bool()>& reached) {
    for (int waited = 0; !reached(); waited += 10) {
      siginfo_t ended = {};
      waitid(P_PID, id_t(process_), &ended, WEXITED | WNOHANG | WNOWAIT);
      if (waited > 60000 || (ended.si_pid && !reached()))
        throw std::runtime_error("in vain:\n" + said());
      platform::sleep_milliseconds(10);
    }
  }
  void wait_for(const std::string& text, int times = 1) {
    wait_until([&] { return count_of(said(), text) >= times; });
  }
  // Until each file and page is through, or has been given up.
  void wait_for_all() {
    wait_until([&] {
      const std::string text = said();
      return std::ssize(files("Spool")) <= count_of(text, "Plugin: Ignoring ") &&
             std::ssize(files("PageBuffers", ".PGB")) <= count_of(text, "it is held.");
    });
  }
  // Answers what it has said.
  std::string run() {
    start();
    wait_for("Publishing");
    wait_for_all();
    if (const int status = stop())
      throw std::runtime_error("status " + std::to_string(status) + "\n" + said());
    return said();
  }

  std::string said() const { return dv.read("said"); }
  // Their names in order, from all folders below that one.
  std::vector<std::string> files(const std::string& folder, const std::string& ending = "") const {
    std::vector<std::string> names;
    std::error_code gone;
    for (fs::recursive_directory_iterator entry(dv / folder, gone), end; entry != end;
         entry.increment(gone)) {
      const std::string name = entry->path().filename();
      if (!entry->is_directory(gone) && name.ends_with(ending)) names.push_back(name);
    }
    std::ranges::sort(names);
    return names;
  }
  pid_t process() const { return process_; }

  TestFolder dv;

 private:
  static FwCfgNode parsed(const std::string& text) {
    FwCfgNode root;
    FwCfgError cause;
    if (FwCfgParse(text, root, cause) != FwCfgResult::ok)
      throw std::runtime_error("can't read " + text);
    return root;
  }
  // Where a real belongs, an integer is an error.
  static FwCfgNode like(const FwCfgNode& old, FwCfgNode value) {
    using Type = FwCfgNode::Type;
    if (old.type == Type::real && value.type == Type::integer)
      return FwCfgNode(float(value.integer));
    for (FwCfgNode& member : value.members) member = like(old.members.at(0), member);
    return value;
  }
  static bool replace(FwCfgNode& node, const std::string& key, const FwCfgNode& value) {
    FwCfgNode* found =
        node.type == FwCfgNode::Type::dictionary ? FwCfgNodeFind(node, key) : nullptr;
    if (found) return *found = like(*found, value), true;
    bool any = false;
    for (FwCfgNode& member : node.members)
      any |= member.is_container() && replace(member, key, value);
    return any;
  }

  std::string build_, program_ = "ripserver";
  pid_t process_ = 0;
  // Ahead of all clocks, for a file is never older than its making.
  fs::file_time_type next_time_ = fs::file_time_type::clock::now() + std::chrono::hours(24);
};

// The rest of each line that begins so, joined by "; ".
inline std::string lines_after(const std::string& text, const std::string& start) {
  std::string found;
  for (size_t at = 0; (at = text.find("\n" + start, at)) != text.npos;) {
    at += start.size() + 1;
    found += (found.empty() ? "" : "; ") + text.substr(at, text.find('\n', at) - at);
  }
  return found;
}

}  // namespace rip
