// What the labels in a document's `%%Page:` comments say about its plates. Most programs call the
// plates of a page by its folio. Others count plates, and then nobody learns where a page ends.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/interp/syntax/document_pages.h"

namespace rip {

struct PlateLabel {
  PlateLabel() = default;
  // The ink goes by the name that the job gives it, if it does.
  PlateLabel(std::string_view label, std::string_view ink);

  std::vector<std::string> plain;        // as the label stands
  std::vector<std::string> words, ink;   // in small letters
  std::string_view letter;               // of a process ink
  std::vector<std::string> with_letter;  // the words where that stands for it
  std::vector<std::string> folio;        // the words beside the ink's whole name
};

// Whether both have the folio of one page, and not only what stands where there is none.
bool plate_labels_share_folio(const PlateLabel& one, const PlateLabel& other);

class PlateLabels {
 public:
  // Of each plate that the job begins.
  void note(const DocumentPages& pages, std::string_view ink);
  // Whether the second of two plates, in different inks, is on another page. Empty where nothing
  // tells. Reads the document to its end, if need be and the file allows it, but only once.
  std::optional<bool> tell_next_page(const PlateLabel& last, const PlateLabel& next);

 private:
  void add(const DocumentPages& pages, std::string_view ink);
  void read_ahead();

  int32_t document_ = 0;
  bool settled_ = false;              // there is no more to read
  bool repeat_ = false;               // on plates side by side
  bool count_no_plates_ = false;      // one isn't its plate's number
  bool tell_plates_ = false;          // apart, on one page
  bool have_process_colors_ = false;  // in a row
  bool count_plates_first_ = false;
  bool pages_have_one_ink_ = false;
  size_t parts_of_page_ = 0;  // of a folio, where the others tell its plates apart
  PlateLabel last_;
  std::vector<std::string> inks_;
  std::vector<std::vector<std::string>> folios_;                     // in parts
  std::set<std::pair<std::vector<std::string>, std::string>> seen_;  // folios and inks
};

}  // namespace rip
