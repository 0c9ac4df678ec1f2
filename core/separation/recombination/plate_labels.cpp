// A folio that comes twice in a row settles it. Where every plate has a label of its own, either
// each page has a single ink, or the labels tell plates apart.
#include "core/separation/recombination/plate_labels.h"

#include <algorithm>
#include <array>
#include <span>

#include "core/interp/syntax/next_page.h"

namespace rip {
namespace {

constexpr std::string_view kAroundWords = " \t()";

std::vector<std::string> words_of(std::string_view text) {
  std::vector<std::string> words;
  for (size_t end = 0, start; (start = text.find_first_not_of(kAroundWords, end)) != text.npos;) {
    end = std::min(text.find_first_of(kAroundWords, start), text.size());
    words.emplace_back(text.substr(start, end - start));
  }
  return words;
}

bool has_digit(std::string_view word) {
  return word.find_first_of("0123456789") != word.npos;
}

std::string_view without_parentheses(std::string_view text) {
  const size_t start = std::min(text.find_first_not_of(kAroundWords), text.size());
  return text.substr(start, text.find_last_not_of(kAroundWords) + 1 - start);
}

bool has_all(const std::vector<std::string>& words, const std::vector<std::string>& others) {
  return std::ranges::all_of(
      others, [&](const std::string& other) { return std::ranges::count(words, other) > 0; });
}

// The first in it, without zeros before it.
std::string number_in(const std::vector<std::string>& folio) {
  constexpr std::string_view kDigits = "0123456789";
  for (const std::string& word : folio) {
    const size_t start = word.find_first_of(kDigits);
    if (start == word.npos) continue;
    const std::string number = word.substr(start, word.find_first_not_of(kDigits, start) - start);
    return number.substr(std::min(number.find_first_not_of('0'), number.size() - 1));
  }
  return {};
}

// Pages in one of these alone don't follow each other.
bool end_in_process_colors(std::span<const std::string> inks) {
  constexpr std::array<std::string_view, 3> kColors = {"Cyan", "Magenta", "Yellow"};
  return inks.size() >= kColors.size() &&
         std::ranges::is_permutation(inks.last(kColors.size()), kColors);
}

// Nor do pages in one ink take turns to the end.
bool take_turns(std::span<const std::string> inks) {
  const size_t count = std::set(inks.begin(), inks.end()).size();
  return count > 1 && inks.size() >= 2 * count &&
         std::ranges::equal(inks.subspan(count), inks.first(inks.size() - count));
}

// A label may spell its ink in another way than the plate's name does.
bool are_alike(const PlateLabel& one, const PlateLabel& other) {
  if (one.folio.empty() || other.folio.empty()) return false;
  return one.folio == other.folio || (one.has_ink && has_all(one.folio, other.folio)) ||
         (other.has_ink && has_all(other.folio, one.folio));
}

}  // namespace

PlateLabel::PlateLabel(std::string_view label, std::string_view ink) : folio(words_of(label)) {
  for (const std::string& word : words_of(ink)) {
    // An ink may be called by the page's number.
    if (has_digit(word) && std::ranges::count_if(folio, has_digit) == 1) continue;
    has_ink |= std::erase(folio, word) > 0;
  }
}

bool plate_labels_share_folio(const PlateLabel& one, const PlateLabel& other) {
  return are_alike(one, other) && std::ranges::any_of(one.folio, has_digit);
}

void PlateLabels::add(const DocumentPages& pages, std::string_view ink) {
  PlateLabel label(pages.label(), ink);
  if (label.folio.empty()) return;
  const std::string number = number_in(label.folio);
  repeat_ |= are_alike(label, last_) && (ink.empty() || ink != inks_.back());
  count_no_plates_ |= number != pages.ordinal();
  // As "1C" and "1M" do, or "1-1" and "1-2", or "C" and "M" on each page.
  tell_plates_ |= ink.empty() || (!number.empty() && number == number_in(last_.folio)) ||
                  !seen_.emplace(label.folio, ink).second;
  last_ = std::move(label);
  inks_.emplace_back(ink);
  settled_ = repeat_ || end_in_process_colors(inks_);
}

void PlateLabels::note(const DocumentPages& pages, std::string_view ink) {
  if (pages.document() != document_) {
    *this = {};
    document_ = pages.document();
  }
  if (!settled_) add(pages, ink);
}

void PlateLabels::read_ahead() {
  DocumentPages page;
  std::string ink;
  const auto add_page = [&] {
    if (page.begun() > 0 && !settled_) add(page, ink);
  };
  const auto take = [&](const DocumentPages& pages, std::string_view keyword,
                        std::string_view rest) {
    if (pages.document() != document_) return false;
    if (keyword.starts_with("PlateColor")) ink = without_parentheses(rest);
    if (pages.begun() == std::max(page.begun(), document_pages.begun())) return true;
    add_page();
    page = pages;
    ink.clear();
    return !settled_;
  };
  if (!read_comments_ahead(take)) return;
  add_page();
  settled_ = true;
  pages_have_one_ink_ =
      count_no_plates_ && !tell_plates_ && !end_in_process_colors(inks_) && !take_turns(inks_);
}

std::optional<bool> PlateLabels::tell_next_page(const PlateLabel& last, const PlateLabel& next) {
  if (last.folio.empty() || next.folio.empty()) return {};
  const bool same = are_alike(last, next);
  repeat_ |= same;  // a figure that says no end may have hidden them from who read ahead
  settled_ |= same;
  if (!settled_) read_ahead();
  return repeat_ || pages_have_one_ink_ ? std::optional(!same) : std::nullopt;
}

}  // namespace rip
