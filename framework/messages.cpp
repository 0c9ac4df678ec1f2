// Translation files, and what the operator reads of a text.
#include "framework/messages.h"

#include <algorithm>
#include <iterator>
#include <list>
#include <optional>
#include <unordered_map>
#include <vector>

#include "framework/blanks.h"
#include "framework/control.h"
#include "framework/format.h"
#include "framework/paths.h"
#include "framework/stream.h"

namespace rip {
namespace {

struct MessageFile {
  std::string path;
  std::unordered_map<std::string, std::string> header;
  std::string us_introducer;
  std::string local_introducer;
  int may_be_overridden = 50;  // how many of its texts
  int overridden = 0;
};

struct Entry {
  std::string us;
  FwHeldText local;
  MessageFile* file;
  MessageFile* overrides = nullptr;
};

// The texts of all files under a key, those of the latest file first.
using Table = std::unordered_map<std::string, std::vector<Entry>>;

std::list<MessageFile> message_files;  // the latest first
Table fixed_strings;                   // by the whole text
Table templates;                       // by the text's first characters

constexpr int kKeyCharacters = 6;

template <typename... Arguments>
void warn(const char* text, const Arguments&... arguments) {
  FcControlWarn(FwFormat(FormatMode::plain, text, arguments...));
}

std::string without_markers(std::string_view text) {
  std::string plain(text);
  std::erase(plain, kTextMarker);
  return plain;
}

std::string message_key(std::string_view text) {
  std::string key;
  for (int count = 0; count < kKeyCharacters && !text.empty();) {
    auto character = FwStrGetTextCharacter(text);
    if (character == kTextMarker) continue;
    key += text_of_character(character);
    ++count;
  }
  return key;
}

// That of the messages which the template makes; none where they don't all begin alike.
std::optional<std::string> template_key(std::string_view text) {
  std::string key;
  for (int count = 0; count < kKeyCharacters && !text.empty(); ++count) {
    if (text.starts_with("%%")) {
      text.remove_prefix(1);
    } else if (text.starts_with('%')) {
      return std::nullopt;
    }
    key += text_of_character(FwStrGetTextCharacter(text));
  }
  return key;
}

// ---- Reading a file ----

// The lines of a file without its comments.
using Lines = std::vector<std::string>;

bool read_lines(fwError& error, const std::string& path, Lines& lines) {
  FcBufferedStream reader;
  if (!reader.open(error, path)) return false;
  std::string line;
  while (reader.read_line(error, line)) {
    if (lines.empty() && line.starts_with("\xEF\xBB\xBF")) line.erase(0, 3);
    if (!without_blanks_around(line).starts_with(';')) lines.push_back(line);
  }
  return !error;
}

// The first line of a section, or the end.
Lines::const_iterator find_section(const Lines& lines, const char* name) {
  std::string heading = FwFormat(FormatMode::plain, "[%s]", name);
  auto found = std::find_if(lines.begin(), lines.end(), [&](const std::string& line) {
    return without_blanks_around(line) == heading;
  });
  return found == lines.end() ? found : found + 1;
}

bool has_header(const Lines& lines) {
  constexpr size_t kWithin = 1024;
  size_t size = 0;
  for (const std::string& line : lines) {
    if (line.find("[Header]") != std::string::npos) return true;
    if ((size += line.size() + 1) > kWithin) break;
  }
  return false;
}

bool read_header(fwError& error, const Lines& lines, MessageFile& file) {
  const char* path = file.path.c_str();
  if (!has_header(lines)) {
    warn("ERROR: In file '%s': Unable to find header section\n", path);
    return FwErrorSet(error, fwErrorOperationFailed);
  }
  auto line = find_section(lines, "Header");
  for (; line != lines.end() && without_blanks_around(*line) != "end"; ++line) {
    std::string text(without_blanks_around(*line));
    size_t equals = text.find('=');
    if (equals == 0 || equals == std::string::npos) {
      if (text.empty()) continue;
      warn("WARNING: In file '%s': Ignoring invalid line in header (not 'tag=value'): \"%s\"\n",
           path, text);
      continue;
    }
    file.header[text.substr(0, equals)] = text.substr(equals + 1);
  }
  if (line == lines.end()) {
    warn("ERROR: In file '%s': Missing \"%s\"\n", path, "end");
    return FwErrorSet(error, fwErrorOperationFailed);
  }
  for (const char* tag : {"Locale", "US Text", "Local Text"}) {
    if (file.header.contains(tag)) continue;
    warn("ERROR: In file '%s': Required header tag \"%s\" not found\n", path, tag);
    return FwErrorSet(error, fwErrorNonExistent, "Header tag", tag);
  }
  if (file.header["Locale"] != FwFileLeafname(file.path)) {
    warn("ERROR: In file '%s': The header field \"%s\" has an invalid value.\n", path, "Locale");
    return FwErrorSet(error, fwErrorOperationFailed);
  }
  file.us_introducer = file.header["US Text"];
  file.local_introducer = file.header["Local Text"];
  if (file.header.contains("MaxOverrides")) {
    std::string_view number = file.header["MaxOverrides"];
    FwStrToL(number, 10, file.may_be_overridden);
  }
  return true;
}

// Reads the texts of one section, each entry being the US introducer, the US text, the local
// introducer and the local text.
class SectionReader {
 public:
  SectionReader(const MessageFile& file, Lines::const_iterator line, Lines::const_iterator end)
      : file_(file), line_(line), end_(end) {
    if (line_ != end_ && *line_ == file_.us_introducer) ++line_;
  }

  // False when the file ends before the section does.
  bool run(std::vector<Entry>& entries) {
    while (line_ == end_ || !line_->starts_with("end")) {
      std::string us, local;
      if (!read_text(file_.local_introducer, file_.us_introducer, us,
                     "WARNING: In file '%s': US introducer found while reading US text \"%s\"\n")) {
        warn("ERROR: In file '%s': Unexpected EOF when reading English text\n", file_.path);
        return false;
      }
      if (!read_text(
              file_.us_introducer, file_.local_introducer, local,
              "WARNING: In file '%s': Local introducer found while reading local text \"%s\"\n")) {
        warn("ERROR: In file '%s': Unexpected EOF when reading Local text\n", file_.path);
        return false;
      }
      if (us.empty()) {
        warn("WARNING: In file '%s': US English string contains no real text\n", file_.path);
      } else if (local.empty()) {
        warn("WARNING: In file '%s': Local string contains no real text\n", file_.path);
      } else {
        entries.push_back({us, std::make_shared<const std::string>(local), nullptr});
      }
    }
    return true;
  }

 private:
  // Takes the text up to the line `ends`, and warns of the line `wrong` in it.
  bool read_text(const std::string& ends, const std::string& wrong, std::string& text,
                 const char* warning) {
    for (; line_ != end_ && *line_ != ends; ++line_) {
      if (*line_ == wrong) {
        warn(warning, file_.path, text);
        continue;
      }
      text += *line_ + '\n';
    }
    text.resize(text.find_last_not_of('\n') + 1);
    return line_ != end_ && ++line_ != end_;
  }

  const MessageFile& file_;
  Lines::const_iterator line_, end_;
};

bool read_section(fwError& error, const Lines& lines, const char* name, const MessageFile& file,
                  std::vector<Entry>& entries) {
  auto line = find_section(lines, name);
  if (line == lines.end()) return true;
  return SectionReader(file, line, lines.end()).run(entries) ||
         FwErrorSet(error, fwErrorOperationFailed);
}

// ---- The tables ----

void insert(std::vector<Entry>& chain, Entry entry) {
  auto same = std::find_if(chain.begin(), chain.end(),
                           [&](const Entry& other) { return other.us == entry.us; });
  if (same != chain.end()) {
    MessageFile* other = same->file;
    if (other == entry.file || other->overridden >= other->may_be_overridden) return;
    ++other->overridden;
    entry.overrides = other;
  }
  chain.insert(chain.begin(), std::move(entry));
}

void remove_file(Table& table, const MessageFile& file) {
  for (auto& [key, chain] : table) {
    std::erase_if(chain, [&](const Entry& entry) {
      if (entry.file == &file && entry.overrides) --entry.overrides->overridden;
      return entry.file == &file;
    });
    for (Entry& entry : chain) {
      if (entry.overrides == &file) entry.overrides = nullptr;
    }
  }
}

bool has_held_texts(const MessageFile& file) {
  for (const auto& [key, chain] : fixed_strings) {
    for (const Entry& entry : chain) {
      if (entry.file == &file && entry.local.use_count() > 1) return true;
    }
  }
  return false;
}

std::list<MessageFile>::iterator find_file(const std::string& path) {
  return std::find_if(message_files.begin(), message_files.end(),
                      [&](const MessageFile& file) { return file.path == path; });
}

bool translate_by_template(std::string_view text, std::string& out, bool within_lines) {
  auto chain = templates.find(message_key(text));
  if (chain == templates.end()) return false;
  return std::any_of(chain->second.begin(), chain->second.end(), [&](const Entry& entry) {
    return FwStrTranslateByTemplate(text, entry.us, *entry.local, out, within_lines);
  });
}

// Adds nothing where there is no translation.
bool translate_message(std::string_view text, std::string& out, bool within_lines) {
  size_t start = std::min(text.find_first_not_of("\r\n"), text.size());
  size_t end = std::max(text.find_last_not_of("\r\n") + 1, start);
  std::string_view message = text.substr(start, end - start);
  if (message.empty()) return false;
  std::string local;
  if (FwHeldText fixed = FwMessageLookupFixed(without_markers(message))) {
    local = *fixed;
  } else if (!translate_by_template(message, local, within_lines)) {
    return false;
  }
  out.append(text.substr(0, start)).append(local).append(text.substr(end));
  return true;
}

// Several messages may come at once, each with a few lines. What has no translation is added as it
// is; false where that is all.
bool translate_lines(std::string_view text, std::string& out) {
  constexpr int kMostLines = 8;
  bool any = false;
  while (!text.empty()) {
    size_t end = 0;
    for (int line = 0; line < kMostLines && end < text.size(); ++line) {
      end = std::min(text.find('\n', end), text.size() - 1) + 1;
    }
    bool translated = translate_message(text.substr(0, end), out, true);
    while (!translated && text.substr(0, end - 1).find('\n') != std::string_view::npos) {
      end = text.rfind('\n', end - 2) + 1;
      translated = translate_message(text.substr(0, end), out, true);
    }
    if (!translated) out += without_markers(text.substr(0, end));
    any |= translated;
    text.remove_prefix(end);
  }
  return any;
}

}  // namespace

bool FwMessageFileLoad(fwError& error, const std::string& path) {
  if (find_file(path) != message_files.end()) return true;
  MessageFile file;
  file.path = path;
  Lines lines;
  std::vector<Entry> strings, patterns;
  if (!read_lines(error, path, lines) || !read_header(error, lines, file) ||
      !read_section(error, lines, "Fixed Strings", file, strings) ||
      !read_section(error, lines, "Message Templates", file, patterns)) {
    return false;
  }
  message_files.push_front(std::move(file));
  for (Entry& entry : strings) {
    entry.file = &message_files.front();
    insert(fixed_strings[entry.us], entry);
  }
  for (Entry& entry : patterns) {
    entry.file = &message_files.front();
    std::optional<std::string> key = template_key(entry.us);
    if (!key) {
      warn("ERROR: %% in first %d characters of template '%s'\n", kKeyCharacters, entry.us);
    }
    insert(templates[key.value_or(message_key(entry.us))], entry);
  }
  return true;
}

bool FwMessageFileCheck(const std::string& path) {
  MessageFile file;
  file.path = path;
  Lines lines;
  fwError ignored;
  return find_file(path) != message_files.end() ||
         (read_lines(ignored, path, lines) && read_header(ignored, lines, file));
}

bool FwMessageFileUnload(fwError& error, const std::string& path, bool force) {
  auto file = find_file(path);
  if (file == message_files.end()) return true;
  if (!force && has_held_texts(*file)) return FwErrorSet(error, fwErrorInUse, "File", path);
  remove_file(fixed_strings, *file);
  remove_file(templates, *file);
  message_files.erase(file);
  return true;
}

FwHeldText FwMessageLookupFixed(std::string_view text) {
  auto chain = fixed_strings.find(std::string(text));
  if (chain == fixed_strings.end() || chain->second.empty()) return nullptr;
  return chain->second.front().local;
}

bool FwMessageTranslate(std::string_view text, std::string& out) {
  std::string lines;
  if (translate_message(text, out, true)) return true;
  const bool by_lines = translate_lines(text, lines);
  if (!by_lines && translate_message(text, out, false)) return true;
  out += lines;
  return by_lines;
}

FwFont FwMessageFont() {
  for (MessageFile& file : message_files) {
    FwFont font;
    font.name = file.header["Font Name"];
    std::string_view size = file.header["Font Size"];
    FwStrToL(size, 10, font.size);
    if (!font.name.empty() || font.size != 0) return font;
  }
  return {};
}

}  // namespace rip
