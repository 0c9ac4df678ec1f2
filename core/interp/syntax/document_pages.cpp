// The comments that tell of a document's pages.
#include "core/interp/syntax/document_pages.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace rip {

DocumentPages document_pages;

namespace {

template <size_t kCount>
std::optional<std::array<double, kCount>> read_numbers(std::string_view text) {
  std::array<double, kCount> numbers;
  for (double& value : numbers) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc()) return {};
    text.remove_prefix(size_t(end - text.data()));
  }
  return numbers;
}

std::string_view without_blanks(std::string_view text) {
  while (text.ends_with(' ') || text.ends_with('\t')) text.remove_suffix(1);
  return text;
}

}  // namespace

void DocumentPages::note_comment(std::string_view keyword, std::string_view rest) {
  // One line for each. Who puts pages together on sheets says theirs above what stood there.
  const bool is_medium = keyword.empty() ? tells_media_ : keyword == "DocumentMedia:" && !media_;
  if (is_medium && begun_ == 0) note_medium(rest);
  tells_media_ = is_medium;
  const bool is_end = keyword == "Trailer" || keyword == "EOF";
  in_body_ = in_body_ || keyword == "EndComments" || keyword == "Page:";
  const bool is_header = keyword.starts_with("!PS-Adobe-");
  const bool is_figure = is_header && rest.find("EPSF-") != rest.npos;
  // An EPS file is a page, and needn't say so.
  if (is_figure || keyword == "Page:") page_depth_ = std::min(page_depth_, depth());
  // Not all figures say their own end behind their trailer. The next trailer is the document's.
  if (in_unnamed_figure_ && keyword == "Trailer") {
    in_unnamed_figure_ = !std::exchange(figure_has_trailer_, true);
  }
  if ((in_named_figure() || in_unnamed_figure_) && (is_end || keyword == "Page:")) {
    // Not the document's.
    if (keyword == "EOF") in_unnamed_figure_ = false;
  } else if (is_header) {
    // One without an end may be placed in another.
    const bool may_be_of_font = begun_ == 0 && !has_shown() && !has_end_;
    if (!is_figure && !in_named_figure() && !may_be_of_font) medium_.reset();
    is_eps_ = is_eps_ || (!said_ && is_figure);
    in_unnamed_figure_ = is_figure && is_unfinished_ && !has_end_ && !in_named_figure();
    figure_has_trailer_ = false;
    if (has_end_ && has_shown() && !is_figure) begin_next_document();
  } else if (keyword == "BoundingBox:" && !box_ && depth() == 0 &&
             (is_eps_ || !in_body_ || has_end_)) {
    box_ = read_numbers<4>(rest);
  } else if (is_end) {
    has_end_ = true;
  } else if (keyword == "Page:" || keyword == "BeginDocument:" || keyword == "EndDocument") {
    has_end_ = false;
    said_ = said_.value_or(0);
    if (keyword == "Page:") {
      ++begun_;
      is_unfinished_ = true;
      rest = without_blanks(rest);
      size_t ordinal = rest.find_last_of(" \t") + 1;
      // Some leave it out.
      if (rest.find_first_not_of("0123456789", ordinal) != rest.npos) ordinal = rest.size();
      label_ = without_blanks(rest.substr(0, ordinal));
      ordinal_ = rest.substr(ordinal);
    } else {
      open_documents_ = std::max(open_documents_ + (keyword == "EndDocument" ? -1 : 1), 0);
      shown_documents_ = std::min(shown_documents_, open_documents_);
    }
  } else if (keyword == "Pages:" && !said_) {
    rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
    int32_t pages = 0;
    std::from_chars(rest.data(), rest.data() + rest.size(), pages);
    said_ = rest.starts_with("(atend)") ? kAtEnd : shown_before_ + pages;
  }
}

// Its name, width and height, and what else a printer needs to know.
void DocumentPages::note_medium(std::string_view text) {
  const size_t name = text.find_first_not_of(" \t");
  const size_t size = text.find_first_of(" \t", std::min(name, text.size()));
  medium_ = ++media_ > 1 || size == text.npos ? std::nullopt : read_numbers<2>(text.substr(size));
}

std::optional<std::array<double, 4>> DocumentPages::cut_box() const {
  constexpr double kMuch = .05;  // nobody misses what A4 lacks of letter paper
  if (is_eps_ || !has_shown()) return {};
  std::optional<std::array<double, 4>> box;
  if (medium_) {
    box = {0, 0, (*medium_)[0], (*medium_)[1]};
  } else if (media_ == 0 && !has_own_page_) {
    box = box_;
  }
  if (!box) return {};
  const auto [left, bottom, right, top] = *box;
  const auto holds = [&](double width, double height) {
    return left >= -kMuch * width && right <= (1 + kMuch) * width && bottom >= -kMuch * height &&
           top <= (1 + kMuch) * height;
  };
  const auto [width, height] = largest_page();
  return holds(width, height) || (has_own_page_ && holds(height, width)) ? std::nullopt : box;
}

void DocumentPages::begin_next_document() {
  media_ = 0;
  medium_.reset();
  box_.reset();
  largest_page_ = {};
  has_own_page_ = in_body_ = false;
  ++document_;
  has_end_ = false;
  said_.reset();
  label_.clear();
  ordinal_.clear();
  begun_ = shown_before_ = shown_;
}

}  // namespace rip
