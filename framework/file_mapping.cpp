// The mapping of PostScript's file names to those of the system.
#include "framework/file_mapping.h"

#include <map>
#include <optional>
#include <utility>

#include "framework/config/config_files.h"
#include "framework/control.h"
#include "framework/file_system.h"
#include "framework/format.h"
#include "framework/paths.h"
#include "framework/ps_strings.h"
#include "framework/text.h"
#include "platform/files.h"

namespace rip {
namespace {

constexpr NameKind kKinds[] = {kShortNames, kLongNames};

template <typename... Arguments>
std::string message(std::string_view text, const Arguments&... arguments) {
  return FwFormat(FormatMode::translate, text, arguments...);
}

// ---------------------------------------------------------------- the tables

struct Tables {
  struct Native {
    std::string ps_name;
    unsigned kinds = 0;  // on which the mapping is in force, a bit each
  };
  std::map<std::string, std::string, std::less<>> native_of;
  std::map<std::string, Native, std::less<>> natives;
  std::map<std::string, std::string> canonical;  // the first name of each form
  std::string journal;                           // records that are not in the file yet

  bool CheckNameForKind(std::string_view name, NameKind kind);
  const Native* in_force(std::string_view native, NameKind kind) const;
  std::string add_record(std::string_view line, unsigned number);
  bool validate();
  std::string load(std::string_view text);
};

// Of two names that differ only in case the first passes.
bool Tables::CheckNameForKind(std::string_view name, NameKind kind) {
  std::optional<std::string> form = CanonicalNameForKind(name, kind);
  if (!form || *form == name) return form.has_value();
  auto [entry, added] = canonical.emplace(*form, name);
  if (added) journal += PutPsString(*form) + PutPsString(name) + "C\n";
  return entry->second == name;
}

const Tables::Native* Tables::in_force(std::string_view native, NameKind kind) const {
  auto found = natives.find(native);
  return found != natives.end() && (found->second.kinds >> kind & 1) ? &found->second : nullptr;
}

// The answer is what is wrong with it.
std::string Tables::add_record(std::string_view line, unsigned number) {
  std::optional<std::string> first = ParsePsString(line), second = ParsePsString(line);
  if (!first || !second) {
    return message("bad record in FILEMAP.DAT on line %u - file might be corrupt", number);
  }
  if (line.starts_with('C')) {
    if (canonical.emplace(*first, *second).second) return {};
    return message("Duplicate canonical definition on line %u of FILEMAP.DAT for %s", number,
                   *first);
  }
  if (!line.starts_with('M')) {
    return message("Unknown record type in FILEMAP.DAT on line %u - file might be corrupt", number);
  }
  if (!native_of.emplace(*first, *second).second) {
    return message("Duplicate mapping on line %u of FILEMAP.DAT for PS name %s", number, *first);
  }
  if (natives.emplace(*second, Native{*first}).second) return {};
  return message("Duplicate mapping on line %u of FILEMAP.DAT for GUI name %s", number, *second);
}

// Also finds out where each mapping is in force.
bool Tables::validate() {
  for (const auto& [form, name] : canonical) {
    std::optional<std::string> own = CanonicalNameForKind(name, kLongNames);
    if (own && *own != name && *own != form) return false;
  }
  for (const auto& [name, native] : native_of) {
    for (NameKind kind : kKinds) {
      if (CheckNameForKind(name, kind)) continue;
      if (!CheckNameForKind(native, kind)) return false;
      // A name that is taken as a native one is mapped in its turn.
      for (auto link = native_of.find(name);
           link != native_of.end() && !in_force(link->second, kind);
           link = native_of.find(link->second)) {
        natives[link->second].kinds |= 1u << kind;
      }
    }
  }
  return journal.empty();
}

std::string Tables::load(std::string_view text) {
  for (unsigned number = 1; !text.empty(); ++number) {
    std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.empty() || line == "\r" || line.starts_with('%')) continue;
    std::string fault = add_record(line, number);
    if (!fault.empty()) return fault;
  }
  return validate() ? "" : "FILEMAP.DAT contains invalid data";
}

// ---------------------------------------------------------------- the files

std::optional<Tables> tables;
NameReductions reductions;
std::string data_folder;
bool pairs_unpublished = false;
bool trouble_told = false;

using Pairs = std::map<std::string, std::string>;

Pairs pairs_in_force() {
  Pairs pairs;
  for (const auto& [name, native] : tables->native_of) {
    if (tables->in_force(native, GetVolumeNameKind(data_folder))) pairs[name] = native;
  }
  return pairs;
}

// What can't be written is no reason to end the program: the next call tries again. A full disk is
// told of elsewhere.
void report_once(const fwError& error, const char* what) {
  const bool will_pass =
      error.code == platform::Error::no_space || error.code == platform::Error::too_many;
  if (!will_pass && !std::exchange(trouble_told, true)) {
    FcControlWarn(message(what, FwErrorPrint(error)) + "\n");
  }
}

void publish_pairs() {
  std::string text = "/Mappings [\n";
  for (const auto& [name, native] : pairs_in_force()) {
    text += PutPsString(name) + PutPsString(native) + "\n";
  }
  fwError error;
  pairs_unpublished =
      FwCfgWriteText(error, data_folder + "FILEMAP.PS", text + "]\n") != FwCfgResult::ok;
  if (pairs_unpublished) report_once(error, "Could not save FILEMAP.PS: %s");
}

// Adds to the records, behind their first `keep` bytes where that is not negative. False when they
// are as before, and the next call may do better.
bool append_records(std::string_view text, int64_t keep = -1) {
  using platform::Error;
  const std::string path = data_folder + "FILEMAP.DAT";
  platform::File file;
  int64_t end = keep;
  Error code = platform::open_file(path, platform::kWrite, file);
  if (code == Error::none) code = keep < 0 ? file_size(file, end) : set_file_size(file, keep);
  if (code == Error::none) code = write_at(file, end, text.data(), text.size());
  if (code == Error::none) code = sync_file(file);
  fwError error;
  if (FwErrorSetSystem(error, code, path)) return true;
  constexpr const char* kFailed = "Could not append to FILEMAP.DAT: %s";
  // Half a record in the middle would spoil the file.
  const bool is_whole = end < 0 || set_file_size(file, end) == Error::none;
  if (keep >= 0 || !is_whole) FcControlFatal(message(kFailed, FwErrorPrint(error)));
  report_once(error, kFailed);
  return false;
}

bool flush_journal() {
  if (!tables->journal.empty() && !append_records(tables->journal)) return false;
  tables->journal.clear();
  if (pairs_unpublished) publish_pairs();
  return true;
}

// A program that was killed while it wrote leaves the start of a record, whose name it never used.
void mend_last_line(std::string& text) {
  if (text.empty() || text.ends_with('\n')) return;
  size_t start = text.rfind('\n') + 1;
  std::string_view line = std::string_view(text).substr(start);
  const bool whole = line.starts_with('%') || Tables().add_record(line, 0).empty();
  if (!whole) text.resize(start);
  append_records(whole ? "\n" : "", std::ssize(text));
}

bool is_free(const std::string& native, unsigned kinds) {
  bool free = !tables->natives.contains(native);
  for (NameKind kind : kKinds) {
    if (free && (kinds >> kind & 1)) free = tables->CheckNameForKind(native, kind);
  }
  return free;
}

// A stem has 2600 names. Then its end makes way for a number.
std::string new_native_name(std::string_view element, unsigned kinds, const std::string& folder) {
  constexpr size_t kLongestStem = 8;
  const std::string stem = MakeShortNameStem(element, reductions);
  std::string start = stem;
  for (int round = 1;; ++round) {
    for (char letter : std::string_view("XYZABCDEFGHIJKLMNOPQRSTUVW")) {
      for (int number = 0; number < 100; ++number) {
        std::string name = start + '.' + letter + FwFormat(FormatMode::plain, "%02d", number);
        platform::FileInfo there;
        const bool is_taken =
            !folder.empty() && stat_path(folder + name, there, false) == platform::Error::none;
        if (!is_taken && is_free(name, kinds)) return name;
      }
    }
    const std::string mark = '~' + std::to_string(round);
    start = stem.substr(0, FwStrWholeCharacters(stem, kLongestStem - mark.size())) + mark;
  }
}

// ---------------------------------------------------------------- files of pairs

constexpr FwErrorKind kPairsTooBig = {&fwErrorLimit,
                                      "Error: %[0]t %[1]s File is too big to process"};
constexpr FwErrorKind kPairsSyntax = {&fwErrorOperationFailed,
                                      "Error: %[0]t %[1]s File syntax is incorrect"};

void skip_comments(std::string_view& text) {
  for (skip_white_space(text); text.starts_with('%'); skip_white_space(text)) {
    text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
  }
}

bool take_word(std::string_view& text, std::string_view word) {
  skip_comments(text);
  if (!text.starts_with(word)) return false;
  text.remove_prefix(word.size());
  return true;
}

bool read_pairs(fwError& error, const std::string& path, std::string_view key,
                const PsPairTaker& each) {
  std::string whole;
  if (FwCfgReadText(error, path, whole) != FwCfgResult::ok) {
    return error.code == platform::Error::invalid && FwErrorSet(error, kPairsTooBig, "File", path);
  }
  std::string_view text = whole;
  bool sound = take_word(text, "/" + std::string(key)) && take_word(text, "[");
  while (sound && !take_word(text, "]")) {
    std::optional<std::string> first = ParsePsString(text), second = ParsePsString(text);
    sound = first && second;
    if (sound && !each(*first, *second)) return false;
  }
  return sound || FwErrorSet(error, kPairsSyntax, "File", path);
}

// `listed` has the PostScript names by the paths that the files came under.
bool remap_below(const std::string& top, const std::string& below, const Pairs& listed) {
  fwError error;
  auto folder = FwDirOpen(error, top + below);
  std::string name;
  FpFileInfo info;
  while (folder && FwDirNext(error, *folder, name, &info)) {
    if (info.kind == FpFileInfo::kFolder && !remap_below(top, below + name + "/", listed)) {
      return false;
    }
    auto found = listed.find(below + name);
    if (found == listed.end()) continue;
    std::string from = top + below + name;
    std::string to =
        top + below + MapPsNameToNative(found->second, GetVolumeNameKind(top), top + below);
    if (to == from || platform::rename_path(from, to) == platform::Error::none) continue;
    FcControlWarn(message("Could not rename %s to %s\n", from, to));
    return false;
  }
  return true;
}

}  // namespace

void InitFileMapping(const std::string& folder) {
  ShutDownFileMapping();
  data_folder = folder;
  fwError error;
  std::string text;
  if (FwCfgReadText(error, folder + "FILEMAP.DAT", text) != FwCfgResult::ok) {
    FcControlFatal(message("Could not read FILEMAP.DAT: %s", FwErrorPrint(error)));
  }
  mend_last_line(text);
  Tables loaded;
  if (std::string fault = loaded.load(text); !fault.empty()) FcControlFatal(fault);
  tables = std::move(loaded);
  ReadPsPairsFile("FILERED.PS", "Reductions", [](const auto& longer, const auto& shorter) {
    reductions.emplace_back(longer, shorter);
    return true;
  });
  Pairs published;
  bool read = ReadPsPairsFile("FILEMAP.PS", "Mappings", [&](const auto& name, const auto& native) {
    return published.emplace(name, native).second;
  });
  if (!read || published != pairs_in_force()) {
    FcControlWarn("Warning: FILEMAP.PS does not match FILEMAP.DAT\n");
  }
}

void ShutDownFileMapping() {
  tables.reset();
  pairs_unpublished = trouble_told = false;
  reductions.clear();
}

bool IsFileMappingActive() {
  return tables.has_value();
}

const std::string* KnownNativeName(std::string_view element, NameKind kind) {
  if (!tables) return nullptr;
  auto found = tables->native_of.find(element);
  return found != tables->native_of.end() && tables->in_force(found->second, kind) ? &found->second
                                                                                   : nullptr;
}

const std::string* KnownPsName(std::string_view element, NameKind kind) {
  const Tables::Native* native = tables ? tables->in_force(element, kind) : nullptr;
  return native ? &native->ps_name : nullptr;
}

NameKind RegisterCanonicalName(std::string_view name, NameKind kind) {
  if (tables && tables->CheckNameForKind(name, kind)) flush_journal();
  return kind;
}

std::string MapPsNameToNative(std::string_view element, NameKind kind, const std::string& folder) {
  if (!tables) return std::string(element);
  if (tables->CheckNameForKind(element, kind) && !tables->in_force(element, kind)) {
    flush_journal();
    return std::string(element);
  }
  if (auto known = tables->native_of.find(element); known != tables->native_of.end()) {
    return known->second;
  }
  auto taken = tables->natives.find(element);
  unsigned kinds = taken == tables->natives.end() ? 0 : taken->second.kinds;
  for (NameKind each : kKinds) kinds |= unsigned{!tables->CheckNameForKind(element, each)} << each;
  std::string native = new_native_name(element, kinds, folder);
  // Unrecorded, it could be made up for another file after the next start.
  if (!flush_journal() || !append_records(PutPsString(element) + PutPsString(native) + "M\n")) {
    return {};
  }
  tables->native_of.emplace(element, native);
  tables->natives[native] = {std::string(element), kinds};
  publish_pairs();
  return native;
}

std::string MapNativeNameToPs(std::string_view element, NameKind kind, bool& map) {
  if (!tables || !map) return std::string(element);
  if (const std::string* name = KnownPsName(element, kind)) return *name;
  map = tables->CheckNameForKind(element, kind);
  flush_journal();
  return std::string(element);
}

bool ReadPsPairsFile(const std::string& file, std::string_view key, const PsPairTaker& each) {
  fwError error;
  bool whole = read_pairs(error, FwFileIsAbsolute(file) ? file : data_folder + file, key, each);
  if (error) {
    FcControlWarn(FwErrorPrint(error));
    FcControlWarn(message("\nCould not process %s\n", file));
  }
  return whole;
}

bool RemapPluginFolder(const std::string& mapping_file) {
  Pairs listed;
  auto keep = [&](const std::string& name, const std::string& native) {
    listed[native] = name;
    return true;
  };
  if (!ReadPsPairsFile(mapping_file, "Mappings", keep)) {
    FcControlWarn(
        message("Error reading %s: plugin files might not be accessible.\n", mapping_file));
    return false;
  }
  std::string folder(
      FwFileParent(FwFileIsAbsolute(mapping_file) ? mapping_file : data_folder + mapping_file));
  if (remap_below(folder, "", listed)) return true;
  FcControlWarn(
      message("Error renaming files in %s: some plugin files might not be accessible.\n", folder));
  return false;
}

std::string check_file_mapping_text(std::string_view text) {
  return Tables().load(text);
}

}  // namespace rip
