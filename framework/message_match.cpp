// Takes a finished message apart by the template that it was made from.
#include <algorithm>
#include <vector>

#include "framework/format.h"
#include "framework/messages.h"

namespace rip {
namespace {

constexpr size_t kMostItems = 48;
// A text may come from a job, which must not keep the program busy with it.
constexpr int kMostSteps = 20000;

struct Item {
  Conversion conversion;
  size_t next = 0;  // of an alternative or passage: where it ends
};

bool is_text_letter(char letter) {
  return letter == 's' || letter == 't';
}

// Fills in where alternatives and passages end, from `at` on, up to the end of the one around it.
bool find_ends(std::vector<Item>& items, size_t& at) {
  for (;; ++at) {
    char letter = items[at].conversion.letter;
    if (letter == 0 || letter == '|' || letter == ')' || letter == '}') return true;
    if (letter != '(' && letter != '{') continue;
    size_t part = at;
    do {
      ++at;
      if (!find_ends(items, at)) return false;
      items[part].next = at;
      part = at;
    } while (letter == '(' && items[at].conversion.letter == '|');
    if (items[at].conversion.letter != (letter == '(' ? ')' : '}')) return false;
  }
}

bool parse(std::string_view text, std::vector<Item>& items) {
  do {
    Item item;
    if (!next_conversion(text, item.conversion) || items.size() == kMostItems) return false;
    items.push_back(item);
    // Such an argument can't be had back from its text.
    if (std::string_view("pPn").find(items.back().conversion.letter) != std::string_view::npos)
      return false;
  } while (items.back().conversion.letter != 0);
  size_t at = 0;
  return find_ends(items, at) && items[at].conversion.letter == 0;
}

class Matcher {
 public:
  Matcher(std::string_view message, const std::vector<Item>& items, bool within_lines)
      : message_(message),
        items_(items),
        within_lines_(within_lines),
        is_marked_(message.find(kTextMarker) != std::string_view::npos) {}

  bool run() { return match(0, 0); }

  // What a template of the same kind takes: the selections first.
  std::vector<FwTextArg> arguments() const {
    std::vector<FwTextArg> all(selections_.begin(), selections_.end());
    for (const auto& [slot, value] : values_) {
      size_t index = selections_.size() + slot;
      if (all.size() <= index) all.resize(index + 1, FwTextArg(0));
      all[index] = value;
    }
    return all;
  }

 private:
  struct Value {
    size_t slot;
    FwTextArg argument;
  };

  void skip_markers(size_t& at) const {
    while (at < message_.size() && message_[at] == kTextMarker) ++at;
  }

  bool take_literal(std::string_view literal, size_t& at) const {
    for (char c : literal) {
      skip_markers(at);
      if (at == message_.size() || message_[at++] != c) return false;
    }
    return true;
  }

  bool match(size_t index, size_t at) {
    const Item& item = items_[index];
    if (++steps_ > kMostSteps || !take_literal(item.conversion.before, at)) return false;
    switch (item.conversion.letter) {
      case 0:
        skip_markers(at);
        return at == message_.size();
      case '%':
        return take_literal("%", at) && match(index + 1, at);
      case '(':
        return match_alternatives(index, at);
      case '{':
        return select(0, item.next + 1, at) || select(1, index + 1, at);
      case '|':
        while (items_[index].conversion.letter == '|') index = items_[index].next;
        return match(index + 1, at);
      case ')':
      case '}':
        return match(index + 1, at);
      case 's':
      case 't':
        return match_text(index, at);
      default:
        return match_value(index, at);
    }
  }

  bool select(uint32_t choice, size_t index, size_t at) {
    selections_.push_back(choice);
    if (match(index, at)) return true;
    selections_.pop_back();
    return false;
  }

  bool match_alternatives(size_t index, size_t at) {
    for (uint32_t choice = 0; items_[index].conversion.letter != ')'; ++choice) {
      if (select(choice, index + 1, at)) return true;
      index = items_[index].next;
    }
    return false;
  }

  // Goes on behind a conversion that stands for this value, written in these bytes.
  bool match_rest(size_t index, size_t at, std::string_view written, FwTextArg value) {
    const Conversion& conversion = items_[index].conversion;
    size_t count = values_.size();
    size_t slot = conversion.position < 0 ? count : static_cast<size_t>(conversion.position);
    if (conversion.width == Conversion::kFromArgument) values_.push_back({slot++, FwTextArg(-1)});
    if (conversion.precision == Conversion::kFromArgument) {
      values_.push_back({slot++, FwTextArg(precision_of(written, conversion.letter))});
    }
    values_.push_back({slot, value});
    if (match(index + 1, at)) return true;
    values_.erase(values_.begin() + static_cast<ptrdiff_t>(count), values_.end());
    return false;
  }

  static int32_t precision_of(std::string_view written, char letter) {
    size_t point = written.find('.');
    size_t length = written.size();
    bool has_point = point != std::string_view::npos;
    if (letter == 'e' || letter == 'E' || letter == 'f') {
      size_t end = std::min(written.find_first_of("eE"), length);
      length = has_point ? end - point - 1 : 0;
    } else if (letter == 'g' || letter == 'G') {
      length -= has_point;
    } else if (!is_text_letter(letter)) {
      length -= written.starts_with('-');
    }
    return static_cast<int32_t>(length);
  }

  size_t skip_padding(size_t index, size_t at) const {
    if (items_[index].conversion.width == -1) return at;
    return std::min(message_.find_first_not_of(' ', at), message_.size());
  }

  bool match_value(size_t index, size_t at) {
    at = skip_padding(index, at);
    std::string_view rest = message_.substr(at);
    if (rest.empty() || FwCharIsBlank(static_cast<uint8_t>(rest[0]))) return false;
    FwTextArg value(0);
    bool found = false;
    switch (items_[index].conversion.letter) {
      case 'c':
        value = FwTextArg(static_cast<int32_t>(FwStrGetTextCharacter(rest)));
        found = true;
        break;
      case 'd':
      case 'i':
        found = FwStrToL(rest, 10, value.int32);
        break;
      case 'u':
      case 'o':
      case 'x':
      case 'X': {
        char letter = items_[index].conversion.letter;
        value = FwTextArg(0u);
        found = FwStrToUL(rest, letter == 'u' ? 10 : letter == 'o' ? 8 : 16, value.uint32);
        break;
      }
      default:
        value = FwTextArg(0.0);
        found = FwStrToD(rest, value.real);
    }
    size_t end = message_.size() - rest.size();
    return found && match_rest(index, end, message_.substr(at, end - at), value);
  }

  // The first place, from `from` on, where a text that began at `start` may end.
  size_t text_end(size_t index, size_t start, size_t from) const {
    constexpr size_t kNone = std::string_view::npos;
    if (from > message_.size()) return kNone;
    if (is_marked_) return from == start ? message_.find(kTextMarker, from) : kNone;
    const Conversion& next = items_[index + 1].conversion;
    if (!next.before.empty()) return message_.find(next.before[0], from);
    if (next.letter == 0) return message_.size();
    if (next.letter == '%') return message_.find('%', from);
    // Nothing says where it ends: after one character, then after two, and so on.
    size_t last = from == start ? start : from - 1;
    size_t length = first_character(message_.substr(last)).length;
    return length == 0 ? kNone : last + length;
  }

  bool match_text(size_t index, size_t start) {
    start = skip_padding(index, start);
    bool translates = items_[index].conversion.letter == 't';
    size_t first = text_end(index, start, start);
    for (size_t end = first; end != std::string_view::npos; end = text_end(index, start, end + 1)) {
      std::string_view text = message_.substr(start, end - start);
      if (within_lines_ && !is_marked_ && text.find('\n') != std::string_view::npos) return false;
      FwHeldText local = translates ? FwMessageLookupFixed(text) : nullptr;
      if (translates && !local) continue;
      if (match_rest(index, end, text, FwTextArg(local ? std::string_view(*local) : text))) {
        return true;
      }
    }
    if (!translates || first == std::string_view::npos) return false;
    std::string_view text = message_.substr(start, first - start);
    return match_rest(index, first, text, FwTextArg(text));
  }

  std::string_view message_;
  const std::vector<Item>& items_;
  bool within_lines_, is_marked_;
  int steps_ = 0;
  std::vector<uint32_t> selections_;
  std::vector<Value> values_;
};

}  // namespace

bool FwStrTranslateByTemplate(std::string_view text, std::string_view us_template,
                              std::string_view local_template, std::string& out,
                              bool within_lines) {
  std::vector<Item> items;
  if (!parse(us_template, items)) return false;
  Matcher matcher(text, items, within_lines);
  return matcher.run() &&
         format_template(out, FormatMode::local, local_template, matcher.arguments());
}

}  // namespace rip
