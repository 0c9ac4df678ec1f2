// What is known of the folders that pages go to.
#include "platform/output_folder.h"

#include <iomanip>
#include <map>
#include <sstream>
#include <utility>

#include "platform/contents.h"
#include "platform/files.h"
#include "platform/volumes.h"

namespace rip::platform {
namespace {

using Volumes = std::map<std::string, std::string>;  // a folder's mount point, as it was last

Volumes seen;  // in this run

// Joined as it stands, so `data_folder` has to end in a separator.
std::string record_path(const std::string& data_folder) {
  return data_folder + "Config/OutputFolders";
}

Volumes read_record(const std::string& data_folder) {
  std::string text;
  static_cast<void>(read_contents(record_path(data_folder), text));
  std::istringstream lines(text);
  Volumes volumes;
  for (std::string line; std::getline(lines, line);) {  // people edit them
    std::istringstream words(line);
    std::string folder, volume;
    // Quotes let paths hold spaces. A line without two words is passed over, and of two lines for
    // one folder the later counts.
    if (words >> std::quoted(folder) >> std::quoted(volume)) volumes[folder] = volume;
  }
  return volumes;
}

// A disk that has been mounted on the folder since is no loss: its mount point lies further down.
bool is_lost(const std::string& known, const std::string& volume) {
  // With `known` as /mnt/a, a volume of / means a loss, and /mnt/a/b doesn't.
  return !volume.starts_with(known);
}

std::string complaint(const std::string& known) {
  return "nothing is mounted at " + known + ", where Config/OutputFolders has it";
}

}  // namespace

// Stricter than `lost_output_folder`: a folder recorded under /mnt/a that now lies on /mnt/a/b
// gets a complaint here too. Empty for a folder without a record or still on the same mount point.
std::string lost_volume(const std::string& data_folder, const std::string& folder) {
  const Volumes volumes = read_record(data_folder);
  const auto known = volumes.find(folder);
  const std::string volume = known == volumes.end() ? "" : mount_point(folder);
  if (known == volumes.end() || volume == known->second) return "";
  return is_lost(known->second, volume)
             ? complaint(known->second)
             : volume + " has been mounted since, and Config/OutputFolders doesn't know it";
}

std::string lost_output_folder(const std::string& data_folder, const std::string& folder) {
  const Volumes volumes = read_record(data_folder);
  const auto known = volumes.find(folder);
  if (known != volumes.end() && is_lost(known->second, mount_point(folder))) {
    return complaint(known->second);
  }
  FileInfo info;
  // Only a plain absence counts, not other errors. A folder neither seen in this run nor recorded
  // gives no complaint.
  const bool gone = stat_path(folder, info) == Error::not_found;
  return gone && (seen.contains(folder) || known != volumes.end())
             ? "it was there, and has been moved or deleted"
             : "";
}

void note_output_folder(const std::string& data_folder, const std::string& folder) {
  const std::string volume = mount_point(folder);
  // Only a first call in this run or a new mount point gets as far as the record, so noting a
  // folder again and again doesn't read it each time.
  if (std::exchange(seen[folder], volume) == volume) return;
  // A folder within the data folder and on its volume needs no entry, and an older one is taken
  // out.
  const bool own = folder.starts_with(data_folder) && volume == mount_point(data_folder);
  Volumes volumes = read_record(data_folder);
  const Volumes before = volumes;
  const auto known = volumes.find(folder);
  // The old entry stays, so that later calls can still tell the loss.
  if (known != volumes.end() && is_lost(known->second, volume)) return;  // just now
  own ? void(volumes.erase(folder)) : void(volumes[folder] = volume);
  if (volumes == before) return;
  std::ostringstream lines;
  for (const auto& [path, place] : volumes) {
    lines << std::quoted(path) << ' ' << std::quoted(place) << '\n';
  }
  static_cast<void>(replace_contents(record_path(data_folder), lines.str()));
}

}  // namespace rip::platform
