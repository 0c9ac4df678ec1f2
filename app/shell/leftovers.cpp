// Removing what an earlier run has left.
#include "app/shell/leftovers.h"

#include <string>
#include <utility>
#include <vector>

#include "framework/dv_files.h"
#include "framework/dv_paths.h"
#include "framework/unfinished_page.h"
#include "platform/contents.h"
#include "platform/files.h"

namespace rip {
namespace {

// Clears the data folder of files that ended or killed jobs have left, and keeps what the last run
// noted about its page. RemoveLeftovers reads that note before its sweeps and stores the message
// here; TakeWholePageNote hands it over and empties it.
std::string whole_page;

using Choice = bool (*)(const std::string& path);
constexpr Choice kAll = [](const std::string&) { return true; };

void remove_files(const std::string& folder, Choice chosen, int depth) {
  // Gathered first, so that nothing is deleted while the folder is still being listed.
  std::vector<std::string> names;
  static_cast<void>(
      platform::list_folder(folder, [&](std::string_view name) { names.emplace_back(name); }));
  for (const std::string& name : names) {
    if (chosen(folder + name)) {
      static_cast<void>(platform::delete_file(folder + name));
    } else if (depth > 0 && name.find('.') == name.npos) {
      // A name without a dot is taken for a subfolder. Depth 3 from "Output/" still reaches the
      // files in "Output/a/b/c/", but none deeper.
      remove_files(folder + name + "/", chosen, depth - 1);
    }
  }
}

}  // namespace

void RemoveJobFiles() {
  remove_files(DvFolder() + "WorkSpace/", kAll, 0);
}

void RemoveLeftovers() {
  // Plug-ins write under such names until a file is complete; so does another RIP that shares a
  // folder.
  constexpr Choice kUnfinished = [](const std::string& path) {
    return (path.ends_with(".TMP") || path.ends_with(".TEM")) &&
           platform::writer_of(path) != platform::Writer::there;
  };
  std::string note;
  static_cast<void>(platform::read_contents(DvFolder() + kUnfinishedPageNote, note));
  const std::string unfinished = note.substr(0, note.find('\0'));
  platform::FileInfo info;
  // This has to precede the sweeps: they may delete the unfinished file, and its absence would
  // then pass for a page that got its final name.
  if (platform::stat_path(unfinished, info) == platform::Error::not_found) {
    whole_page = note.substr(unfinished.size());
  } else if (kUnfinished(unfinished)) {
    static_cast<void>(platform::delete_file(unfinished));
  }
  for (const char* own : {"tmp/", "WorkSpace/"}) {
    CreateFoldersForPath(DvFolder() + own + "file");
    remove_files(DvFolder() + own, kAll, 0);
  }
  remove_files(DvFolder(), kUnfinished, 0);
  remove_files(DvFolder() + "Output/", kUnfinished, 3);
}

std::string TakeWholePageNote() {
  return std::exchange(whole_page, {});
}

}  // namespace rip
