// Reads the layout of a window.
#include "framework/gui/layout.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "framework/config/config_files.h"
#include "framework/messages.h"
#include "framework/real_text.h"

namespace rip {
namespace {

constexpr size_t kMostLines = 2000;
constexpr size_t kDeepest = 16;
constexpr size_t kLongestText = 2000;
constexpr size_t kMostColumns = 63;

template <typename Meaning>
struct Word {
  std::string_view word;
  Meaning meaning;
};

template <typename Meaning, size_t kCount>
const Meaning* look_up(const Word<Meaning> (&table)[kCount], std::string_view word) {
  const auto found = std::ranges::find(table, word, &Word<Meaning>::word);
  return found == std::end(table) ? nullptr : &found->meaning;
}

constexpr Word<FxKind> kKinds[] = {
    {"check", FxKind::check},     {"integer", FxKind::integer}, {"real", FxKind::real},
    {"text", FxKind::text},       {"choice", FxKind::choice},   {"file", FxKind::file},
    {"folder", FxKind::folder},   {"label", FxKind::label},     {"button", FxKind::button},
    {"list", FxKind::list},       {"combo", FxKind::combo},     {"picture", FxKind::picture},
    {"value", FxKind::value},     {"slider", FxKind::slider},   {"canvas", FxKind::canvas},
    {"log", FxKind::log},         {"view", FxKind::view},       {"space", FxKind::space},
    {"rule", FxKind::rule},       {"dialog", FxKind::dialog},   {"group", FxKind::group},
    {"row", FxKind::row},         {"column", FxKind::column},   {"grid", FxKind::grid},
    {"toolbar", FxKind::toolbar}, {"buttons", FxKind::buttons}};

constexpr Word<uint32_t> kFlags[] = {{"hidden", kFxHidden},
                                     {"disabled", kFxDisabled},
                                     {"existing", kFxMustExist},
                                     {"display", kFxDisplayOnly},
                                     {"checks", kFxChecksRanges},
                                     {"blank", kFxBlankWhenDisabled},
                                     {"raw", kFxRaw},
                                     {"optional", kFxMayBeEmpty},
                                     {"unset", kFxUnset},
                                     {"readonly", kFxReadOnly},
                                     {"multiple", kFxMultiple},
                                     {"drag", kFxDraggable},
                                     {"stretch", kFxStretch},
                                     {"default", kFxDefault},
                                     {"focus", kFxFirstFocus},
                                     {"inverted", kFxInverted},
                                     {"numbers", kFxNumbers},
                                     {"masked", kFxMasked},
                                     {"keep", kFxKeepsRoom},
                                     {"wrap", kFxWraps},
                                     {"centred", kFxCentred},
                                     {"input", kFxTakesInput},
                                     {"main", kFxMainWindow},
                                     {"passive", kFxPassive},
                                     {"heading", kFxHeading}};

constexpr Word<std::string FxLayoutLine::*> kTexts[] = {{"unit", &FxLayoutLine::unit},
                                                        {"button", &FxLayoutLine::button},
                                                        {"tip", &FxLayoutLine::tip},
                                                        {"image", &FxLayoutLine::image},
                                                        {"position", &FxLayoutLine::position}};

struct Count {
  int FxLayoutLine::*field;
  int least, most;
};
constexpr Word<Count> kCounts[] = {{"width", {&FxLayoutLine::width, 1, 200}},
                                   {"lines", {&FxLayoutLine::lines, 1, 100}},
                                   {"across", {&FxLayoutLine::across, 1, 50}},
                                   {"decimals", {&FxLayoutLine::decimals, 0, 9}}};

constexpr Word<FxFit> kFits[] = {
    {"end", FxFit::end}, {"start", FxFit::start}, {"middle", FxFit::middle}, {"none", FxFit::none}};
constexpr Word<FxComboMode> kModes[] = {
    {"list", FxComboMode::list}, {"typing", FxComboMode::typing}, {"field", FxComboMode::field}};

bool needs_name(FxKind kind) {
  return kind <= FxKind::view && kind != FxKind::label && kind != FxKind::picture;
}

// Reads one line without its indentation. Each step answers false with `problem` set.
class LineReader {
 public:
  bool read(std::string_view text, FxLayoutLine& line);
  std::string problem;

 private:
  struct Token {
    std::string text;
    bool quoted = false;
  };

  bool fail(std::string text) {
    problem = std::move(text);
    return false;
  }
  bool split(std::string_view text);
  bool split_quoted(std::string_view& text);
  bool at_text() const { return next_ < tokens_.size() && tokens_[next_].quoted; }
  bool at_word() const { return next_ < tokens_.size() && !tokens_[next_].quoted; }
  std::string take() { return tokens_[next_++].text; }
  bool take_number(double& number);
  bool take_count(int least, int most, int& count);
  bool take_texts(std::vector<std::string>& texts);
  bool read_head(FxLayoutLine& line);
  bool read_argument(const std::string& word, FxLayoutLine& line);
  bool read_option(FxLayoutLine& line);

  std::vector<Token> tokens_;
  size_t next_ = 0;
};

bool LineReader::split_quoted(std::string_view& text) {
  Token token = {.text = {}, .quoted = true};
  size_t at = 1;
  for (; at < text.size() && text[at] != '"'; at++) {
    const bool escaped = text[at] == '\\' && at + 1 < text.size();
    if (escaped) at++;
    token.text += escaped && text[at] == 'n' ? '\n' : text[at];
  }
  if (at == text.size()) return fail("a text has no closing quote");
  if (token.text.size() > kLongestText) return fail("a text is too long");
  text.remove_prefix(at + 1);
  tokens_.push_back(std::move(token));
  return true;
}

bool LineReader::split(std::string_view text) {
  while (!text.empty() && text[0] != '#') {
    if (text[0] == ' ' || text[0] == '\t') {
      text.remove_prefix(1);
    } else if (text[0] == '"') {
      if (!split_quoted(text)) return false;
    } else {
      const std::string_view word = text.substr(0, text.find_first_of(" \t\""));
      const auto is_plain = [](char c) { return c > ' ' && c < 0x7F; };
      if (word.size() > 64 || !std::ranges::all_of(word, is_plain)) return fail("unreadable word");
      tokens_.push_back({std::string(word)});
      text.remove_prefix(word.size());
    }
  }
  return true;
}

bool LineReader::take_number(double& number) {
  if (!at_word()) return false;
  const std::string& word = tokens_[next_].text;
  if (read_real(word, number) != word.size() || std::fabs(number) > 1e30) return false;
  next_++;
  return true;
}

bool LineReader::take_count(int least, int most, int& count) {
  double number = 0;
  if (!take_number(number) || number < least || number > most) return false;
  count = int(number);
  return count == number;
}

bool LineReader::take_texts(std::vector<std::string>& texts) {
  while (at_text()) texts.push_back(take());
  return !texts.empty();
}

bool LineReader::read_head(FxLayoutLine& line) {
  if (!at_word()) return fail("a line must begin with the kind of its control");
  const std::string word = take();
  if (word == "ok" || word == "cancel") {
    line = FxClosingButton(word);
  } else if (const FxKind* kind = look_up(kKinds, word)) {
    line.kind = *kind;
    if (needs_name(*kind) && !at_word()) return fail("'" + word + "' needs a name");
    if (at_word()) {
      const std::string& name = tokens_[next_].text;
      const bool is_option =
          look_up(kFlags, name) || look_up(kTexts, name) || look_up(kCounts, name);
      if (needs_name(*kind) || !is_option) line.name = take();
    }
  } else {
    return fail("unknown kind '" + word + "'");
  }
  if (at_text()) line.label = take();
  return true;
}

bool LineReader::read_argument(const std::string& word, FxLayoutLine& line) {
  if (const auto* text = look_up(kTexts, word)) {
    if (!at_text()) return false;
    line.** text = take();
    return true;
  }
  if (const Count* count = look_up(kCounts, word)) {
    return take_count(count->least, count->most, line.*count->field);
  }
  if (word == "columns") return take_texts(line.columns) && line.columns.size() <= kMostColumns;
  if (word == "entries") return take_texts(line.entries);
  if (word == "range") return take_number(line.range.lower) && take_number(line.range.upper);
  if (word == "widths") {
    for (int width = 0; take_count(1, 200, width);) line.widths.push_back(width);
    return line.widths.size() == line.columns.size();
  }
  if (word == "cut") {
    const FxFit* fit = at_word() ? look_up(kFits, take()) : nullptr;
    if (fit) line.flags = (line.flags & ~kFxFitMask) | uint32_t(*fit) << kFxFitShift;
    return fit != nullptr;
  }
  if (word == "mode") {
    const FxComboMode* mode = at_word() ? look_up(kModes, take()) : nullptr;
    if (mode) line.mode = *mode;
    return mode != nullptr;
  }
  return fail("unknown word '" + word + "'");
}

bool LineReader::read_option(FxLayoutLine& line) {
  if (!at_word()) return fail("a text that belongs to nothing");
  const std::string word = take();
  if (const uint32_t* flag = look_up(kFlags, word)) {
    line.flags |= *flag;
    return true;
  }
  if (read_argument(word, line)) return true;
  return problem.empty() && fail("'" + word + "' is not followed by what it needs");
}

bool LineReader::read(std::string_view text, FxLayoutLine& line) {
  if (!split(text) || !read_head(line)) return false;
  while (next_ < tokens_.size()) {
    if (!read_option(line)) return false;
  }
  return true;
}

// Puts lines into the ones that hold them.
class Nesting {
 public:
  explicit Nesting(FxLayout& layout) : layout_(layout) {}
  // What is wrong, or nothing.
  std::string add(FxLayoutLine line, size_t indentation);

 private:
  struct Level {
    size_t indentation;
    int line;
  };
  FxLayout& layout_;
  std::vector<Level> levels_;  // the last line, and those around it
  std::set<std::string> names_;
};

std::string Nesting::add(FxLayoutLine line, size_t indentation) {
  if (layout_.empty() != (line.kind == FxKind::dialog)) {
    return "'dialog' must be the first line, and no other";
  }
  if (layout_.size() == kMostLines) return "too many lines";
  if (!line.name.empty() && !names_.insert(line.name).second) {
    return "the name '" + line.name + "' is taken";
  }
  size_t sibling = indentation;
  for (; !levels_.empty() && levels_.back().indentation >= indentation; levels_.pop_back()) {
    sibling = levels_.back().indentation;
  }
  if (sibling != indentation) return "the indentation matches no line above";
  if (!layout_.empty()) {
    if (levels_.empty()) return "the line must be indented";
    if (levels_.size() == kDeepest) return "nested too deeply";
    line.parent = levels_.back().line;
    if (!is_container(layout_[size_t(line.parent)].kind)) return "the line above holds no others";
  }
  levels_.push_back({indentation, int(layout_.size())});
  layout_.push_back(std::move(line));
  return {};
}

}  // namespace

FxLayoutLine FxClosingButton(std::string_view name) {
  FxLayoutLine line;
  line.kind = FxKind::button;
  line.parent = 0;
  line.name = name;
  line.label = name == "ok" ? "OK" : "Cancel";
  if (name == "ok") line.flags = kFxDefault | kFxChecksRanges;
  return line;
}

bool FxLayoutParse(std::string_view text, std::string_view file, FxLayout& layout,
                   std::string& message) {
  layout.clear();
  Nesting nesting(layout);
  std::string problem;
  int number = 0;
  while (!text.empty() && problem.empty()) {
    std::string_view rest = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(rest.size() + 1, text.size()));
    number++;
    if (rest.ends_with('\r')) rest.remove_suffix(1);
    const size_t indentation = rest.find_first_not_of(" \t");
    if (indentation == rest.npos || rest[indentation] == '#') continue;

    LineReader reader;
    FxLayoutLine line;
    if (rest.find('\t') < indentation) {
      problem = "indent with blanks, not with tabs";
    } else if (!reader.read(rest.substr(indentation), line)) {
      problem = reader.problem;
    } else {
      problem = nesting.add(std::move(line), indentation);
    }
  }
  if (problem.empty() && layout.empty()) problem = "there is no 'dialog' line";
  if (problem.empty()) return true;
  layout.clear();
  message = std::string(file) + ":" + std::to_string(std::max(number, 1)) + ": " + problem;
  return false;
}

bool FxLayoutLoad(const std::string& path, FxLayout& layout, std::string& message) {
  fwError error;
  std::string text;
  const FwCfgResult result = FwCfgReadText(error, path, text);
  if (result == FwCfgResult::ok) return FxLayoutParse(text, path, layout, message);
  FwCfgReportResult(result, error, path);
  message.clear();
  FwMessageTranslate(FwErrorPrint(error), message);
  return false;
}

}  // namespace rip
