// What is known of the folders that pages go to.
#include "plugins/support/output_folder.h"

#include <iomanip>
#include <map>
#include <set>
#include <sstream>

#include "platform/contents.h"
#include "platform/files.h"
#include "platform/volumes.h"

namespace rip::plugin {
namespace {

std::set<std::string> seen;  // in this run

std::string record_path(const std::string& data_folder) {
  return data_folder + "Config/OutputFolders";
}

// The mount point of each, as it was last.
std::map<std::string, std::string> read_record(const std::string& data_folder) {
  std::string text;
  static_cast<void>(platform::read_contents(record_path(data_folder), text));
  std::istringstream lines(text);
  std::map<std::string, std::string> volumes;
  for (std::string folder, volume; lines >> std::quoted(folder) >> std::quoted(volume);) {
    volumes[folder] = volume;
  }
  return volumes;
}

}  // namespace

std::string lost_output_folder(const std::string& data_folder, const std::string& folder) {
  const auto volumes = read_record(data_folder);
  const auto known = volumes.find(folder);
  if (known != volumes.end() && platform::mount_point(folder) != known->second) {
    return "nothing is mounted at " + known->second + ", where it was";
  }
  platform::FileInfo info;
  const bool gone = stat_path(folder, info) == platform::Error::not_found;
  return gone && (known != volumes.end() || seen.contains(folder))
             ? "it was there, and has been moved or deleted"
             : "";
}

void note_output_folder(const std::string& data_folder, const std::string& folder) {
  if (!seen.insert(folder).second) return;
  const std::string volume = platform::mount_point(folder);
  const bool own = folder.starts_with(data_folder) && volume == platform::mount_point(data_folder);
  auto volumes = read_record(data_folder);
  const auto before = volumes;
  own ? void(volumes.erase(folder)) : void(volumes[folder] = volume);
  if (volumes == before) return;
  std::ostringstream lines;
  for (const auto& [path, place] : volumes) {
    lines << std::quoted(path) << ' ' << std::quoted(place) << '\n';
  }
  static_cast<void>(platform::replace_contents(record_path(data_folder), lines.str()));
}

}  // namespace rip::plugin
