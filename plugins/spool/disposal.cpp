// Takes the file of a job that has ended out of the spool folder.
#include "plugins/spool/disposal.h"

#include <functional>

#include "platform/files.h"
#include "plugins/spool/folder_files.h"
#include "plugins/support/host_records.h"

namespace rip::plugin::spool {
namespace {

constexpr uint32_t kReplace = 0x20000;
constexpr std::string_view kTaken = ".taken-";

using Action = std::function<bool(fwError* error, const std::string& name)>;

bool is_replaced(const JobFile& file) {
  const std::optional<FileFacts> now = facts_of(file.folder + file.name);
  return now && now->stamp != file.stamp;
}

// Unless a still newer one has its name by now, which replaces it as any move does.
void give_back(const std::string& folder, const std::string& name) {
  const std::string taken = folder + std::string(kTaken) + name;
  if (platform::rename_path(taken, folder + name) == platform::Error::exists)
    static_cast<void>(platform::delete_file(taken));
}

// A newer version may take the name at any moment. So the file first leaves its place, in one step,
// and the action gets it only if it is still the one that has run. Where it can't be renamed, as
// when its name is too long, it is used where it lies.
bool take(const JobFile& file, const std::string& name,
          const std::function<bool(const std::string& path)>& action) {
  const std::string path = file.folder + name, aside = file.folder + std::string(kTaken) + name;
  const bool is_aside = platform::rename_path(path, aside) == platform::Error::none;
  const std::optional<FileFacts> facts = facts_of(is_aside ? aside : path);
  // Some shares change with the name also when a file was created.
  const bool is_newer =
      name == file.name && facts &&
      (facts->stamp.written != file.stamp.written || facts->stamp.size != file.stamp.size);
  const bool done = !is_newer && action(is_aside ? aside : path);
  if (is_aside && !done) give_back(file.folder, name);
  return done;
}

// True when the action worked for the file, or for any of its set.
bool for_set(const JobFile& file, fwError* error, const Action& action) {
  size_t ending = file.name.find(".fp");
  if (ending == std::string::npos) ending = file.name.find(".FP");
  if (!file.with_companions || ending == std::string::npos) return action(error, file.name);
  bool any = false;
  for (const char* extension : {".ct", ".CT", ".lw", ".LW", ".hc", ".HC", ".fp", ".FP"}) {
    const std::string name = std::string(file.name).replace(ending, 3, extension);
    if (is_file(file.folder + name) && action(error, name)) any = true;
  }
  return any;
}

// From "a/job.ps" to "a/job-1.ps", or the first number that is free.
bool set_aside(fwError* error, const std::string& path) {
  const size_t name = path.rfind('/') + 1;
  const size_t point = path.rfind('.');
  const size_t end = point == path.npos || point <= name ? path.size() : point;
  std::string aside;
  for (int number = 1; aside.empty() || facts_of(aside); ++number) {
    aside = path.substr(0, end) + "-" + std::to_string(number) + path.substr(end);
  }
  return host::FwFileRename(error, path.c_str(), aside.c_str(), 0);
}

bool delete_file(fwError* error, const JobFile& file, const std::string& name) {
  return take(file, name, [&](const std::string& path) {
    return host::FwFileDelete(error, path.c_str(), 0) != 0;
  });
}

// What lies there may be the only copy of another job.
bool make_way(fwError* error, const std::string& from, const std::string& to) {
  return !is_file(to) || have_same_contents(from, to) || set_aside(error, to);
}

bool move_to(fwError* error, const JobFile& file, const std::string& name,
             const std::string& destination) {
  const std::string from = file.folder + name, to = destination + name;
  if (!make_way(error, from, to)) return false;
  if (is_on_same_disk(file.folder, destination)) {
    return take(file, name, [&](const std::string& path) {
      return host::FwFileRename(error, path.c_str(), to.c_str(), kReplace) != 0;
    });
  }
  // It may take long, and the program may end meanwhile: the file keeps its name.
  return host::FwFileCopy(error, from.c_str(), to.c_str(), kReplace) &&
         (delete_file(error, file, name) || is_replaced(file));
}

void log_outcome(PfiMessageBuffer& messages, const std::string& line, fwError* error) {
  const HostText reason;
  host::FwErrorPrint(reason, error);
  messages.print(line + reason.text() + ")\n");
}

// Once a try has failed, every further one is told of.
class Tries {
 public:
  Tries(PfiMessageBuffer& messages, const JobFile& file, std::string line, Action action)
      : messages_(messages), file_(file), line_(std::move(line)), action_(std::move(action)) {}

  bool run() {
    if (is_replaced(file_)) return false;
    const HostError error;
    const bool done = for_set(file_, error, action_);
    if (!done && is_replaced(file_)) return false;
    failed_ |= !done;
    if (failed_) log_outcome(messages_, line_, error);
    return done;
  }

  bool run_when_writable(const std::string& path, const std::string& line) {
    const std::optional<FileFacts> facts = facts_of(path);
    if (!facts || facts->writable) return false;
    const HostError error;
    const bool writable = host::FwFileSetWritable(error, path.c_str(), 0, 1);
    log_outcome(messages_, line, error);
    return writable && run();
  }

 private:
  PfiMessageBuffer& messages_;
  const JobFile& file_;
  std::string line_;
  Action action_;
  bool failed_ = false;
};

}  // namespace

bool spool_give_back(const std::string& folder, const std::vector<FileFacts>& files) {
  bool any = false;
  for (const FileFacts& file : files) {
    if (!file.name.starts_with(kTaken)) continue;
    give_back(folder, file.name.substr(kTaken.size()));
    any = true;
  }
  return any;
}

bool spool_delete_file(PfiMessageBuffer& messages, const JobFile& file) {
  Tries tries(
      messages, file, host_format("Spool: delete %s  (", file.name),
      [&](fwError* error, const std::string& name) { return delete_file(error, file, name); });
  return tries.run() ||
         tries.run_when_writable(file.folder + file.name,
                                 host_format("Spool: make %s writable  (", file.name));
}

bool spool_move_file(PfiMessageBuffer& messages, const JobFile& file,
                     const std::string& destination) {
  Tries tries(messages, file, host_format("Spool: move %s to %s  (", file.name, destination),
              [&](fwError* error, const std::string& name) {
                return move_to(error, file, name, destination);
              });
  const auto again_for = [&](const std::string& folder) {
    return tries.run_when_writable(folder + file.name,
                                   host_format("Spool: make %s%s writable  (", folder, file.name));
  };
  return tries.run() || again_for(file.folder) || again_for(destination);
}

}  // namespace rip::plugin::spool
