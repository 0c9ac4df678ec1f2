// A folio that comes twice in a row settles it. Where every plate has a label of its own, either
// each page has a single ink, or the labels tell plates apart.
#include "core/separation/recombination/plate_labels.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <span>

#include "core/colour/plate_mixture.h"
#include "core/interp/ink_names.h"
#include "core/interp/syntax/next_page.h"
#include "core/separation/separation_detection.h"

namespace rip {
namespace {

using Words = std::span<const std::string>;

constexpr std::string_view kAroundWords = " \t(),;:\\";

// Not all programs write an ink's name in the same letters everywhere.
std::string in_small_letters(std::string_view text) {
  std::string small(text);
  for (char& letter : small) letter += letter >= 'A' && letter <= 'Z' ? 'a' - 'A' : 0;
  return small;
}

std::vector<std::string> words_of(std::string_view text) {
  std::vector<std::string> words;
  for (size_t end = 0, start; (start = text.find_first_not_of(kAroundWords, end)) != text.npos;) {
    end = std::min(text.find_first_of(kAroundWords, start), text.size());
    words.push_back(in_small_letters(text.substr(start, end - start)));
  }
  return words;
}

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

bool has_digit(std::string_view word) {
  return std::ranges::any_of(word, is_digit);
}

// Where an ink's name ends that begins there, if it does. Programs that make no blanks write
// "House Red" as "House_Red" or "HouseRed".
size_t end_of_name(std::string_view text, size_t at, std::string_view name) {
  constexpr std::string_view kBetweenWords = " _-./";
  for (char letter : name) {
    if (at < text.size() && text[at] == '\\' && letter != '\\') ++at;  // before a parenthesis
    const bool is_between = kBetweenWords.find(letter) != name.npos;
    const std::string_view fitting = is_between ? kBetweenWords : std::string_view(&letter, 1);
    if (at < text.size() && fitting.find(text[at]) != text.npos) {
      ++at;
    } else if (!is_between) {
      return text.npos;
    }
  }
  return at;
}

// There may be no blank beside it, as in "Black-2" and "HKS 43 N/2". The title before may name it,
// too.
std::string with_ink_apart(std::string_view label, std::string_view ink) {
  const auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || uint8_t(c) > 127; };
  const std::string text = in_small_letters(label), name = in_small_letters(ink);
  for (size_t at = name.empty() ? 0 : text.size(); at-- > 0;) {
    const size_t end = end_of_name(text, at, name);
    if (end == text.npos) continue;
    const char before = at > 0 ? text[at - 1] : ' ';
    const char behind = end < text.size() ? text[end] : ' ';
    if (is_letter(before) || is_digit(before) || is_letter(behind)) continue;
    if (is_digit(name.back()) && is_digit(behind)) continue;
    return text.substr(0, at) + " " + name + " " + text.substr(end);
  }
  return text;
}

// Word by word, since title and ink may come from programs that write accents in different ways.
std::string in_utf8(std::string_view label) {
  std::string text;
  for (size_t start = 0, end; start < label.size(); start = end) {
    const bool is_word = kAroundWords.find(label[start]) == kAroundWords.npos;
    end = is_word ? label.find_first_of(kAroundWords, start) : start + 1;
    end = std::min(end, label.size());
    const std::string_view part = label.substr(start, end - start);
    text += is_word ? ink_name_text(part) : std::string(part);
  }
  return text;
}

std::string_view without_parentheses(std::string_view text) {
  const size_t start = std::min(text.find_first_not_of(kAroundWords), text.size());
  return text.substr(start, text.find_last_not_of(kAroundWords) + 1 - start);
}

// From its first number on: numbers, without zeros before them, and what stands between those.
std::vector<std::string> parts_of(const std::vector<std::string>& folio) {
  constexpr std::string_view kDigits = "0123456789";
  std::vector<std::string> parts;
  for (const std::string& word : folio) {
    for (size_t start = 0, end; start < word.size(); start = end) {
      const bool is_number = is_digit(word[start]);
      end = is_number ? word.find_first_not_of(kDigits, start) : word.find_first_of(kDigits, start);
      end = std::min(end, word.size());
      if (is_number) start = std::min(word.find_first_not_of('0', start), end - 1);
      if (is_number || !parts.empty()) parts.push_back(word.substr(start, end - start));
    }
  }
  return parts;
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

// More plates in a row than a page can have, and no ink comes again.
bool exceed_a_page(std::span<const std::string> inks) {
  std::set<std::string_view> run;
  return std::ranges::any_of(inks, [&](std::string_view ink) {
    if (!run.insert(ink).second) run = {ink};
    return run.size() > size_t{kMostPlates};
  });
}

// Labels may tell a page's plates apart behind its number, as in "1C" and "1M". One under which an
// ink comes again, as in "12/3" and "12/4", is that of a section, and a page is told by more parts:
// by how many, or 0 where they tell no plates.
size_t parts_that_tell_page(std::span<const std::vector<std::string>> folios,
                            std::span<const std::string> inks) {
  for (size_t count = 1;; ++count) {
    const auto page_of = [&](Words folio) { return folio.first(std::min(folio.size(), count)); };
    std::set<std::string_view> inks_of_page;
    bool have_plates = false, have_ink_again = false, have_more = false;
    for (size_t i = 0; i < folios.size(); ++i) {
      const bool has_more = folios[i].size() > count;
      const bool same = i > 0 && !folios[i].empty() &&
                        std::ranges::equal(page_of(folios[i - 1]), page_of(folios[i]));
      if (!same) inks_of_page.clear();
      // But "12/3a" is a leaf that was put behind "12/3".
      have_plates |= same && has_more == (folios[i - 1].size() > count);
      have_ink_again |= !inks_of_page.insert(inks[i]).second;
      have_more |= has_more;
    }
    if (!have_ink_again || !have_more) return have_plates && !have_ink_again ? count : 0;
  }
}

// Others count a page's plates first, as in "1/4" and "2/4". Pages may be counted
// like that, too, but don't begin again.
bool count_plates_first(std::span<const std::vector<std::string>> folios,
                        std::span<const std::string> inks) {
  std::set<std::string_view> inks_of_page;
  bool have_plates = false, begin_again = false;
  for (size_t i = 0; i < folios.size(); ++i) {
    const Words folio = folios[i];
    if (folio.size() < 2) return false;
    if (folio[0] == "1") {
      begin_again |= have_plates;
      inks_of_page.clear();
    } else if (folio[0] != std::to_string(inks_of_page.size() + 1) ||
               !std::ranges::equal(folio.subspan(1), Words(folios[i - 1]).subspan(1))) {
      return false;
    }
    if (!inks_of_page.insert(inks[i]).second) return false;
    have_plates |= inks_of_page.size() > 1;
  }
  return begin_again;
}

// As in "1-1" and "2-1", where no page has a second plate. An ink that comes again shows that it
// isn't the plates that are counted first.
bool are_all_first_plates(std::span<const std::vector<std::string>> folios,
                          std::span<const std::string> inks) {
  return std::set(inks.begin(), inks.end()).size() < inks.size() &&
         std::ranges::all_of(folios,
                             [](Words folio) { return folio.size() > 1 && folio.back() == "1"; });
}

// As plates of process inks are often labelled.
std::string_view letter_of(std::string_view ink) {
  constexpr std::pair<std::string_view, std::string_view> kLetters[] = {
      {"Cyan", "c"}, {"Magenta", "m"}, {"Yellow", "y"}, {"Black", "k"}};
  for (const auto& [name, letter] : kLetters) {
    if (name == ink) return letter;
  }
  return {};
}

// Of two labels, without what both begin and end with.
std::pair<Words, Words> differing_words(Words one, Words other) {
  const auto [begin, other_begin] = std::ranges::mismatch(one, other);
  one = {begin, one.end()}, other = {other_begin, other.end()};
  const auto [end, other_end] =
      std::ranges::mismatch(one | std::views::reverse, other | std::views::reverse);
  return {{one.begin(), end.base()}, {other.begin(), other_end.base()}};
}

// Nothing but their inks differs in the labels of a page, where these name them. One may spell its
// ink in another way than the plate's name does.
bool are_alike(const PlateLabel& one, const PlateLabel& other,
               std::vector<std::string> PlateLabel::*all) {
  const auto [words, other_words] = differing_words(one.*all, other.*all);
  if (words.size() == (one.*all).size()) return false;
  const auto count = [](Words words, const PlateLabel& label) {
    return std::ranges::count_if(words, [&](const std::string& word) {
      return word == label.letter || std::ranges::count(label.ink, word) > 0;
    });
  };
  const size_t of_ink = count(words, one), of_other_ink = count(other_words, other);
  const bool is_ink = of_ink == words.size(), is_other_ink = of_other_ink == other_words.size();
  return (is_ink && is_other_ink) || (is_ink && of_other_ink > 0) || (is_other_ink && of_ink > 0);
}

bool are_alike(const PlateLabel& one, const PlateLabel& other) {
  return !one.folio.empty() && !other.folio.empty() &&
         (are_alike(one, other, &PlateLabel::words) || are_alike(one, other, &PlateLabel::plain) ||
          are_alike(one, other, &PlateLabel::with_letter));
}

}  // namespace

PlateLabel::PlateLabel(std::string_view label, std::string_view ink_name)
    : plain(words_of(in_utf8(label))),
      words(words_of(with_ink_apart(in_utf8(label), ink_name))),
      ink(words_of(ink_name)),
      letter(letter_of(ink_name)),
      with_letter(letter.empty() ? words : words_of(with_ink_apart(in_utf8(label), letter))),
      folio(words) {
  const auto name = std::ranges::find_end(folio, ink);
  folio.erase(name.begin(), name.end());
}

bool plate_labels_share_folio(const PlateLabel& one, const PlateLabel& other) {
  return are_alike(one, other) && std::ranges::any_of(one.folio, has_digit);
}

void PlateLabels::add(const DocumentPages& pages, std::string_view ink) {
  PlateLabel label(pages.label(), ink);
  if (label.folio.empty()) return;
  const std::vector<std::string>& parts = folios_.emplace_back(parts_of(label.folio));
  repeat_ |= are_alike(label, last_) && (ink.empty() || ink != inks_.back());
  count_no_plates_ |= parts.empty() || parts[0] != pages.ordinal();
  // As "C" and "M" do on each page.
  tell_plates_ |= ink.empty() || !seen_.emplace(label.folio, ink).second;
  last_ = std::move(label);
  inks_.emplace_back(ink);
  have_process_colors_ |= end_in_process_colors(inks_);
  settled_ = repeat_ || (have_process_colors_ && parts.size() < 2);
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
  int32_t ink_depth = 0;  // a picture on a plate may have the name of another
  const auto add_page = [&] {
    if (page.begun() > 0 && !settled_) add(page, ink);
  };
  const auto take = [&](const DocumentPages& pages, std::string_view keyword,
                        std::string_view rest) {
    if (pages.document() != document_) return false;
    if (keyword.starts_with("PlateColor") && (ink.empty() || pages.depth() <= ink_depth)) {
      ink = plate_name_of(ink_name_text(without_parentheses(rest)));
      ink_depth = pages.depth();
    }
    if (pages.begun() == std::max(page.begun(), document_pages.begun())) return true;
    add_page();
    page = pages;
    ink.clear();
    return !settled_;
  };
  if (!read_comments_ahead(take)) return;
  add_page();
  settled_ = true;
  const bool are_first_plates = are_all_first_plates(folios_, inks_);
  count_no_plates_ |= are_first_plates;
  count_plates_first_ = !are_first_plates && count_plates_first(folios_, inks_);
  parts_of_page_ = parts_that_tell_page(folios_, inks_);
  pages_have_one_ink_ =
      exceed_a_page(inks_) || (count_no_plates_ && !tell_plates_ && parts_of_page_ == 0 &&
                               !have_process_colors_ && !take_turns(inks_));
}

std::optional<bool> PlateLabels::tell_next_page(const PlateLabel& last, const PlateLabel& next) {
  if (last.folio.empty() || next.folio.empty()) return {};
  const bool same = are_alike(last, next);
  repeat_ |= same;  // a figure that says no end may have hidden them from who read ahead
  settled_ |= same;
  if (!settled_) read_ahead();
  if (repeat_ || (pages_have_one_ink_ && !count_plates_first_)) return !same;
  const std::vector<std::string> parts = parts_of(next.folio), last_parts = parts_of(last.folio);
  if (count_plates_first_) return !parts.empty() && parts[0] == "1";
  // "Cover-1" and "Cover-2" have no page's number.
  const size_t count = parts_of_page_;
  if (count == 0 || std::max(parts.size(), last_parts.size()) <= count) return {};
  return std::min(parts.size(), last_parts.size()) <= count ||
         !std::equal(parts.begin(), parts.begin() + ptrdiff_t(count), last_parts.begin());
}

}  // namespace rip
