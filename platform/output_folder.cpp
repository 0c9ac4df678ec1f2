// What is known of the folders that pages go to.
#include "platform/output_folder.h"

#include <iomanip>
#include <map>
#include <set>
#include <sstream>

#include "platform/contents.h"
#include "platform/files.h"
#include "platform/volumes.h"

namespace rip::platform {
namespace {

std::set<std::string> seen;  // in this run

std::string record_path(const std::string& data_folder) {
  return data_folder + "Config/OutputFolders";
}

// The mount point of each, as it was last.
std::map<std::string, std::string> read_record(const std::string& data_folder) {
  std::string text;
  static_cast<void>(read_contents(record_path(data_folder), text));
  std::istringstream lines(text);
  std::map<std::string, std::string> volumes;
  for (std::string line; std::getline(lines, line);) {  // people edit them
    std::istringstream words(line);
    std::string folder, volume;
    if (words >> std::quoted(folder) >> std::quoted(volume)) volumes[folder] = volume;
  }
  return volumes;
}

}  // namespace

std::string lost_volume(const std::string& data_folder, const std::string& folder) {
  const auto volumes = read_record(data_folder);
  const auto known = volumes.find(folder);
  return known == volumes.end() || mount_point(folder) == known->second
             ? ""
             : "nothing is mounted at " + known->second + ", where Config/OutputFolders has it";
}

std::string lost_output_folder(const std::string& data_folder, const std::string& folder) {
  if (std::string lost = lost_volume(data_folder, folder); !lost.empty()) return lost;
  FileInfo info;
  const bool gone = stat_path(folder, info) == Error::not_found;
  return gone && (seen.contains(folder) || read_record(data_folder).contains(folder))
             ? "it was there, and has been moved or deleted"
             : "";
}

void note_output_folder(const std::string& data_folder, const std::string& folder) {
  if (!seen.insert(folder).second) return;
  const std::string volume = mount_point(folder);
  const bool own = folder.starts_with(data_folder) && volume == mount_point(data_folder);
  auto volumes = read_record(data_folder);
  const auto before = volumes;
  own ? void(volumes.erase(folder)) : void(volumes[folder] = volume);
  if (volumes == before) return;
  std::ostringstream lines;
  for (const auto& [path, place] : volumes) {
    lines << std::quoted(path) << ' ' << std::quoted(place) << '\n';
  }
  static_cast<void>(replace_contents(record_path(data_folder), lines.str()));
}

}  // namespace rip::platform
