// Configuration text becomes a tree.
#include <algorithm>
#include <utility>

#include "framework/config/config_text.h"
#include "framework/real_text.h"
#include "framework/text.h"

namespace rip {
namespace {

using Type = FwCfgNode::Type;

// In bytes, and for names, strings and comments as well as bare words. Exactly 4096 still passes.
constexpr size_t kLongestToken = 4096;
// The parser calls itself for each container, so this bounds the stack that a file can use up.
constexpr int kMostNesting = 100;

enum class Token {
  scalar,  // its value is in the tokenizer's node
  bare_word,
  coded_string,
  open_array,
  open_procedure,
  open_dictionary,
  close_array,
  close_procedure,
  close_dictionary,
  too_long,
  open_string,  // the text ended inside
  end,
};

bool is_space(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r' || c == '\f';
}

// A character that can be part of a word or a name. Everything else is a space or one of the
// delimiters that next() handles by itself.
bool is_regular(char c) {
  return !is_space(c) && std::string_view("/%()<>[]{}").find(c) == std::string_view::npos;
}

bool is_hex_digit(char c) {
  return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F') || (c >= 'a' && c <= 'f');
}

// A number in a base of its own: 16#FF.
bool read_radix_number(std::string_view word, int32_t& value) {
  // The sign stands before the base: -16#FF is -255. It is taken off here and applied at the end,
  // because the digits are read without one.
  bool negative = word.starts_with('-');
  if (negative || word.starts_with('+')) word.remove_prefix(1);
  size_t mark = word.find('#');
  if (mark == std::string_view::npos || mark + 1 == word.size()) return false;
  auto is_digit = [](char c) { return FwCharIsDigit(static_cast<uint8_t>(c)); };
  std::string_view base_text = word.substr(0, mark), digits = word.substr(mark + 1);
  if (!std::all_of(base_text.begin(), base_text.end(), is_digit)) return false;
  int32_t base;
  if (!FwStrToL(base_text, 10, base) || base < 2 || base > 36) return false;
  // These the number reader would take for a sign and a prefix.
  if (digits[0] == '-' || digits[0] == '+') return false;
  if (base == 16 && digits.find_first_of("xX") != std::string_view::npos) return false;
  // The number reader takes what it can use off the front of the digits. 16#FG leaves the G
  // behind, so it is no number, although the value has been written by then.
  FwStrToL(digits, base, value);
  if (negative) value = -value;
  return digits.empty();
}

// Cuts the text into tokens and counts lines on the way. A scalar waits in node() until the next
// call of next(), and the parser moves it out before that. The text is only viewed, so it has to
// outlive the tokenizer.
class Tokenizer {
 public:
  explicit Tokenizer(std::string_view text) : text_(text) {}

  int line() const { return line_; }
  FwCfgNode& node() { return node_; }

  // Leading space is skipped first, which is also where line ends outside strings are counted. For
  // a coded string only the beginning is recognised, since the parser stops there.
  Token next() {
    while (at_ < text_.size() && is_space(text_[at_])) skip_space();
    if (at_ == text_.size()) return Token::end;
    char c = text_[at_];
    if (is_regular(c)) return word(take_word());
    ++at_;
    switch (c) {
      case '/':
        return value(FwCfgNode(Type::name, take_word()));
      case '%':
        return comment();
      case '(':
        return string();
      case '[':
        return Token::open_array;
      case ']':
        return Token::close_array;
      case '{':
        return Token::open_procedure;
      case '}':
        return Token::close_procedure;
      case '<':
        if (take('<')) return Token::open_dictionary;
        // After << has been ruled out, <~ or < with a hex digit begins a coded string. A lone < is
        // a bare word.
        return take('~') || is_hex_digit(peek()) ? Token::coded_string : Token::bare_word;
      case '>':
        return take('>') ? Token::close_dictionary : Token::bare_word;
      // Only a closing parenthesis without an opening one gets here.
      default:
        return Token::bare_word;
    }
  }

 private:
  // At the end of the text a space stands in, which is neither a hex digit nor a part of a word.
  char peek() const { return at_ < text_.size() ? text_[at_] : ' '; }

  bool take(char c) {
    if (at_ == text_.size() || text_[at_] != c) return false;
    ++at_;
    return true;
  }

  // CR and LF in either order are one line end.
  void skip_space() {
    // A form feed counts as a line end too. LF LF is two lines, while CR LF and LF CR are one
    // each.
    char c = text_[at_++];
    if (c == ' ' || c == '\t') return;
    ++line_;
    if (c == '\r') take('\n');
    if (c == '\n') take('\r');
  }

  std::string_view take_word() {
    size_t start = at_;
    while (at_ < text_.size() && is_regular(text_[at_])) ++at_;
    return text_.substr(start, at_ - start);
  }

  Token value(FwCfgNode node) {
    node_ = std::move(node);
    return node_.text.size() > kLongestToken ? Token::too_long : Token::scalar;
  }

  // Tries the forms from the narrowest to the widest: boolean, integer, radix number, real. What
  // fits none of them is a bare word, which the parser refuses.
  Token word(std::string_view word) {
    if (word.size() > kLongestToken) return Token::too_long;
    if (word == "true" || word == "false") return value(FwCfgNode(word == "true"));
    int32_t integer;
    // Words of signs and digits alone are settled here. 12-3 leaves a rest and is a bare word,
    // without being tried as a real.
    if (word.find_first_not_of("+-0123456789") == std::string_view::npos) {
      std::string_view rest = word;
      FwStrToL(rest, 10, integer);  // beyond 32 bits the nearest
      bool whole = rest.empty();
      return whole ? value(FwCfgNode(integer)) : Token::bare_word;
    }
    if (read_radix_number(word, integer)) return value(FwCfgNode(integer));
    double real;
    bool whole = read_real(word, real) == word.size();
    // A fraction needs a digit before its point, or an exponent.
    size_t first = word.find_first_not_of("+-");
    // .5 is refused, while 0.5 and .5e0 pass. The index is valid because words of nothing but
    // signs and digits have left above.
    bool bare_fraction = whole && word[first] == '.' && word.find_first_of("eE") == word.npos;
    if (!whole || bare_fraction) return Token::bare_word;
    return value(FwCfgNode(static_cast<float>(real)));
  }

  Token comment() {
    size_t end = std::min(text_.find_first_of("\r\n\f", at_), text_.size());
    std::string_view text = text_.substr(at_, end - at_);
    // The line end stays in the text, so that skip_space counts it.
    at_ = end;
    return value(FwCfgNode(Type::comment, text));
  }

  // Takes one character; CR LF is a single LF.
  char take_character() {
    char c = text_[at_++];
    if (c == '\r' && take('\n')) c = '\n';
    line_ += c == '\n' || c == '\r' || c == '\f';
    return c;
  }

  // Parentheses inside a string need no backslash as long as they are balanced: (a(b)c) gives
  // a(b)c. Escaped ones are taken together with their backslash and don't change the depth.
  Token string() {
    FwCfgNode string(Type::string);
    for (int depth = 0; at_ < text_.size();) {
      char c = take_character();
      if (c == ')' && depth-- == 0) return value(std::move(string));
      if (c == '(') ++depth;
      if (c == '\\' && at_ < text_.size()) {
        string.text += escaped(take_character());
      } else {
        string.text += c;
      }
    }
    return Token::open_string;
  }

  // What a character stands for behind a backslash, which stays before those that have no meaning.
  static std::string escaped(char c) {
    constexpr std::string_view kLetters = "bfnrt\\()", kMeanings = "\b\f\n\r\t\\()";
    // A backslash at the end of a line joins it to the next one. CR LF has already become one LF
    // here, so both go.
    if (c == '\r' || c == '\n') return "";
    size_t known = kLetters.find(c);
    return known == std::string_view::npos ? std::string{'\\', c} : std::string{kMeanings[known]};
  }

  std::string_view text_;
  size_t at_ = 0;
  int line_ = 1;
  FwCfgNode node_;
};

// Builds the tree by recursion, one call of members() for each container, all drawing on the same
// tokenizer. The filter is asked about each node as it is read and again about each container once
// it is complete. The filter is held by reference and has to live as long as the parser.
class Parser {
 public:
  Parser(std::string_view text, const FwCfgFilter& filter) : tokens_(text), filter_(filter) {}

  // Reads the members up to the end of their container.
  FwCfgResult members(FwCfgNode& container, int depth) {
    bool keyed = container.type == Type::dictionary;
    // In a dictionary this alternates between key and value; in an array it stays false.
    bool wants_key = keyed;
    bool kept = true;  // the element, or the key and its value
    for (;;) {
      // Looked at before each token, so a refusal by the filter ends the reading in a nested
      // container and then in those around it.
      if (refused_) return FwCfgResult::refused;
      Token token = tokens_.next();
      switch (token) {
        case Token::scalar: {
          FwCfgNode& node = tokens_.node();
          if (node.type == Type::comment) {
            // One between a key and its value goes before the key.
            auto place = container.members.end() - (keyed && !wants_key);
            // When a value is still awaited, the key is the last member, and the comment goes in
            // ahead of it. Key and value thus stay next to each other, which the removal below
            // relies on.
            if (keeps(node, false)) container.members.insert(place, std::move(node));
            continue;
          }
          // Set before the filter is asked, so that it can tell a key from a value.
          node.is_key = wants_key;
          // The filter comes first in the expression, so it also sees the value of a key that it
          // has already dropped.
          kept = keeps(node, false) && kept;
          container.members.push_back(std::move(node));
          break;
        }
        case Token::open_array:
        case Token::open_dictionary: {
          if (wants_key) return FwCfgResult::wrong_key;
          if (depth == kMostNesting) return FwCfgResult::token_too_long;
          Type type = token == Token::open_array ? Type::array : Type::dictionary;
          // The reference stays valid during the recursion, which adds to the members of this node
          // and not to those of the container.
          FwCfgNode& node = container.members.emplace_back(type);
          kept = keeps(node, false) && kept;
          FwCfgResult result = members(node, depth + 1);
          if (result != FwCfgResult::ok) return result;
          // Only a failure counts at this point; a verdict to drop the container is heeded when it
          // opens, not when it ends.
          keeps(node, true);
          break;
        }
        case Token::close_dictionary:
          // At the top it ends the configuration, whatever follows.
          if (keyed) return wants_key ? FwCfgResult::ok : FwCfgResult::value_missing;
          return FwCfgResult::unexpected_end;
        case Token::close_array:
          return keyed ? FwCfgResult::unexpected_end : FwCfgResult::ok;
        case Token::end:
          // The text may end only at the top and where a key could follow. A key without its value
          // is an error here, as is a container that was not closed.
          return depth == 0 && wants_key ? FwCfgResult::ok : FwCfgResult::unexpected_end;
        case Token::bare_word:
          return FwCfgResult::bare_word;
        case Token::coded_string:
        case Token::open_procedure:
          return wants_key ? FwCfgResult::wrong_key : FwCfgResult::not_accepted;
        case Token::too_long:
          return FwCfgResult::token_too_long;
        case Token::close_procedure:
        case Token::open_string:
          return FwCfgResult::unexpected_end;
      }
      // Elements are dropped once they are complete. For a key that the filter dropped, the flag
      // waits through its value, and then both go; in an array it is one member. The exchange
      // resets it for the next element.
      if (!wants_key && !std::exchange(kept, true)) {
        container.members.resize(container.members.size() - (keyed ? 2 : 1));
      }
      if (keyed) wants_key = !wants_key;
    }
  }

  int line() const { return tokens_.line(); }

 private:
  bool keeps(const FwCfgNode& node, bool ended) {
    const FwCfgVerdict verdict = filter_ ? filter_(node, ended) : FwCfgVerdict::keep;
    refused_ = refused_ || verdict == FwCfgVerdict::fail;
    return verdict == FwCfgVerdict::keep;
  }

  Tokenizer tokens_;
  const FwCfgFilter& filter_;
  bool refused_ = false;
};

}  // namespace

FwCfgResult FwCfgParse(std::string_view text, FwCfgNode& root, FwCfgError& error,
                       const FwCfgFilter& filter) {
  constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // which editors on Windows write
  if (text.starts_with(kByteOrderMark)) text.remove_prefix(kByteOrderMark.size());
  root = FwCfgNode();
  Parser parser(text, filter);
  // The exact cause and the line reached go into the error, while the caller gets only
  // parse_failed. After a failure the root holds what was read up to then.
  error.cause = parser.members(root, 0);
  error.line = parser.line();
  return error.cause == FwCfgResult::ok ? FwCfgResult::ok : FwCfgResult::parse_failed;
}

// Returns the text through the given number of terminators, the last one included, or all of it if
// there are fewer. With a count of 0 it is the text before the first one. For a;b;c and the
// terminator ; the counts 0, 1, 2 and 3 give a, a; then a;b; and a;b;c.
std::string_view FwCfgSection(std::string_view text, std::string_view terminator, int count) {
  size_t end = text.find(terminator);
  if (count == 0 || end == std::string_view::npos) return text.substr(0, end);
  end += terminator.size();
  while (--count > 0) {
    size_t next = text.find(terminator, end);
    if (next == std::string_view::npos) return text;
    end = next + terminator.size();
  }
  return text.substr(0, end);
}

}  // namespace rip
