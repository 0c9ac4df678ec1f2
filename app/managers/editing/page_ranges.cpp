// Reads lists such as "2, 4, 7-11".
#include "app/managers/editing/page_ranges.h"

#include <algorithm>

#include "app/managers/page_setup.h"
#include "app/shell/monitor.h"
#include "framework/text.h"

namespace rip {
namespace {

// Turns a typed list of pages into the text of a nested array in one pass. TranslatePageRanges
// takes digits, commas and dashes off the front of the input and hands each to a RangeReader,
// whose state tells what came last. A number is held back until the next token shows whether it
// stands alone or opens a range, so end() must follow the last token to write it out and close the
// array. The first fault ends the pass.
constexpr const char* kDigits = "0123456789";

class RangeReader {
 public:
  // Blanks leave the state alone, so "2 4" reads as "2,4": the second number writes out the first.
  void number(std::string_view digits) {
    if (state_ == State::dash) {
      array_ += "[ " + first_ + " " + std::string(digits) + " ] ";
      state_ = State::range;
      return;
    }
    put_single();
    first_ = digits;
    state_ = State::number;
  }

  // These three answer what is wrong, or null.
  const char* comma() {
    if (state_ == State::start || state_ == State::dash) {
      return "Invalid page range (number expected before ',')";
    }
    put_single();
    state_ = State::start;
    return nullptr;
  }
  const char* dash() {
    if (state_ == State::start) return "Invalid page range (number expected before '-')";
    if (state_ != State::number) return "Invalid page range (second '-' in page range definition)";
    state_ = State::dash;
    return nullptr;
  }
  const char* end() {
    // first_ is never cleared, so it is empty only when no number was read at all.
    if (first_.empty()) return "Invalid page range (no page numbers)";
    if (state_ == State::dash) return "Invalid page range (number expected after '-')";
    put_single();
    array_ += "]";
    // Strictly smaller, to leave room for the terminating null.
    return array_.size() < sizeof PdfOptions::page_range ? nullptr : "Page range is too long";
  }

  const std::string& array() const { return array_; }

 private:
  enum class State { start, number, dash, range };  // what was read last

  void put_single() {
    if (state_ == State::number) array_ += first_ + " ";
  }

  State state_ = State::start;
  std::string first_, array_ = "[ ";
};

}  // namespace

PageRanges TranslatePageRanges(std::string_view typed) {
  RangeReader reader;
  while (!typed.empty()) {
    const size_t digits = std::min(typed.find_first_not_of(kDigits), typed.size());
    const char* fault = nullptr;
    if (digits > 0) {
      reader.number(typed.substr(0, digits));
    } else if (typed[0] == ',' || typed[0] == '-') {
      fault = typed[0] == ',' ? reader.comma() : reader.dash();
    } else if (typed[0] != ' ' && typed[0] != '\t') {
      return {.fault = message_text("Invalid page range (invalid character '%c')",
                                    int32_t(first_character(typed).code))};
    }
    if (fault) return {.fault = fault};
    // A blank, comma or dash has no digits and takes one character; without the minimum of 1 the
    // loop would not end.
    typed.remove_prefix(std::max<size_t>(digits, 1));
  }
  if (const char* fault = reader.end()) return {.fault = fault};
  return {reader.array()};
}

}  // namespace rip
