// The list has a line for each file: its job, whether that has ended, and the path.
#include "plugins/jetprint/print_files.h"

#include <sstream>
#include <vector>

#include "platform/contents.h"

namespace rip::plugin::jetprint {
namespace {

// Remembers in a small text file which job wrote each print file, so that a later page, or a later
// run of the program, can tell whether to go on in it. Each call reads the list anew, and
// set_owner() writes it back whole. A list that can't be read counts as empty.
constexpr size_t kMostFiles = 100;

struct Entry {
  FileOwner owner;
  std::string path;
};

std::string list_in(const std::string& own_folder) {
  return own_folder + "PrintFiles";
}

std::vector<Entry> read_list(const std::string& own_folder) {
  std::string text;
  static_cast<void>(platform::read_contents(list_in(own_folder), text));
  std::istringstream lines(text);
  std::vector<Entry> entries;
  // get() takes the space before the path, which may itself contain spaces. The first line that
  // doesn't parse ends the reading.
  for (Entry entry; lines >> entry.owner.job >> entry.owner.has_ended && lines.get() == ' ' &&
                    std::getline(lines, entry.path);) {
    entries.push_back(entry);
  }
  return entries;
}

}  // namespace

std::optional<FileOwner> owner_of(const std::string& own_folder, const std::string& print_file) {
  for (const Entry& entry : read_list(own_folder)) {
    if (entry.path == print_file) return entry.owner;
  }
  return {};
}

void set_owner(const std::string& own_folder, const std::string& print_file, FileOwner owner) {
  std::vector<Entry> entries = read_list(own_folder);
  // Removed first and added at the end, so the front entry is the one set longest ago. Renewing an
  // entry in a full list of 100 pushes no other out.
  std::erase_if(entries, [&](const Entry& entry) { return entry.path == print_file; });
  if (entries.size() >= kMostFiles) entries.erase(entries.begin());
  entries.push_back({owner, print_file});
  std::ostringstream text;
  for (const Entry& entry : entries)
    text << entry.owner.job << ' ' << entry.owner.has_ended << ' ' << entry.path << '\n';
  static_cast<void>(platform::replace_contents(list_in(own_folder), text.str()));
}

}  // namespace rip::plugin::jetprint
