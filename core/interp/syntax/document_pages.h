// What the job's file says about its pages: how many there are, where the marks of an EPS file lie,
// and whether its end has come. A transfer that has broken off is no error to the language, and
// would print as a shorter document.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace rip {

class DocumentPages {
 public:
  explicit DocumentPages(int32_t document = 0) : document_(document) {}

  // A comment of the file: its keyword, without the percent signs, and the rest of the line.
  void note_comment(std::string_view keyword, std::string_view rest);
  // Of the file, and then perhaps of the line that has opened it.
  void note_end(bool ends_line) { ends_line_ |= ends_line; }
  // Of that size in points.
  void note_showpage(double width, double height) {
    is_across_ = width > height;
    largest_page_ = {std::max(largest_page_[0], std::max(width, height)),
                     std::max(largest_page_[1], std::min(width, height))};
    ++shown_;
    is_unfinished_ = in_unnamed_figure_ = false;
    shown_documents_ = open_documents_;
    page_depth_ = kNoPage;
  }
  // It has asked for a page of some size, and may turn its artwork to suit that.
  void note_own_page() { has_own_page_ = true; }
  bool has_shown() const { return shown_ > 0; }
  int32_t begun() const { return begun_; }
  // What the page in progress is called.
  const std::string& label() const { return label_; }
  // Its number in the document.
  const std::string& ordinal() const { return ordinal_; }
  // Several may stand one behind the other in the file: those of a job have different numbers.
  int32_t document() const { return document_; }

  // Of an EPS file: left, bottom, right, top.
  std::optional<std::array<double, 4>> box() const { return is_eps_ ? box_ : std::nullopt; }

  // Left, bottom, right and top of the paper, where the whole document is for one, or of its marks,
  // if no page has held that.
  std::optional<std::array<double, 4>> cut_box() const;
  bool names_paper() const { return medium_.has_value(); }
  std::array<double, 2> largest_page() const {
    return {largest_page_[!is_across_], largest_page_[is_across_]};
  }

  // In how many documents inside it the file's reader stands.
  int32_t depth() const { return open_documents_ + in_unnamed_figure_; }
  bool is_in_document() const { return depth() > 0; }
  // Whether the document at that depth, or one around it, has begun the page in progress. One that
  // only wraps others hasn't.
  bool has_begun_page(int32_t depth) const { return page_depth_ <= depth; }

  // Asked when the file has run to its end. That may put several pages on a sheet, and not say at
  // its end how many it has, or not say that at all: but no page ends in a document placed on it.
  bool are_missing() const { return !is_eps_ && (lacks_pages() || in_named_figure()); }

  // The same, also for an EPS file. Others may show its page, but then it says where it ends, or
  // has at least closed what it has opened, and its last line.
  bool have_lost_end(bool has_left_open) const {
    const bool breaks_off = has_left_open || (lacks_pages() && (said_ == kAtEnd || !ends_line_));
    return are_missing() || (is_eps_ && !has_end_ && !has_shown() && breaks_off);
  }

 private:
  bool lacks_pages() const {
    const bool has_all = begun_ > 0 && !is_unfinished_ && (said_ == kAtEnd || begun_ >= said_);
    return !has_end_ && shown_ < said_.value_or(0) && !has_all;
  }

  // On the page in progress.
  bool in_named_figure() const { return open_documents_ > shown_documents_; }

  void note_medium(std::string_view text);
  void begin_next_document();  // of files that were put one behind the other

  static constexpr int32_t kAtEnd = INT32_MAX;  // its end is to tell how many
  static constexpr int32_t kNoPage = INT32_MAX;

  bool is_eps_ = false;          // others show its page
  bool has_end_ = false;         // not that of a document inside, or of another page
  bool ends_line_ = false;       // its last byte does
  std::optional<int32_t> said_;  // not by a document inside
  int32_t begun_ = 0, shown_ = 0;
  std::string label_, ordinal_;
  int32_t document_;
  int32_t shown_before_ = 0;  // of the documents before this one
  int32_t open_documents_ = 0;
  int32_t shown_documents_ = 0;     // of these, on pages that are out: not all files close theirs
  int32_t page_depth_ = kNoPage;    // of the outermost document that has begun one
  bool is_unfinished_ = false;      // the page that was begun last
  bool in_unnamed_figure_ = false;  // home-made layout programs place them without %%BeginDocument
  bool figure_has_trailer_ = false;
  std::optional<std::array<double, 4>> box_;
  int32_t media_ = 0;
  bool tells_media_ = false;  // the last comment
  std::optional<std::array<double, 2>> medium_;
  std::array<double, 2> largest_page_ = {};  // its larger side first
  bool is_across_ = false;                   // the latest page
  bool has_own_page_ = false;
  bool in_body_ = false;  // where only figures have a box
};

extern DocumentPages document_pages;

}  // namespace rip
