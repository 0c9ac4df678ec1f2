// The paper that suits an image best, then the tray that has it, or the closest that is larger.
#include "plugins/jetprint/paper_choice.h"

#include <algorithm>
#include <array>

namespace rip::plugin::jetprint {
namespace {

using TrayPapers = std::array<const Paper*, kTrays>;

// Chooses the best paper for an image from a fixed list, then a tray that holds it or the closest
// larger one. choose_paper() tries the image upright and turned, and compares the areas of what it
// gets. A tray named in the configuration replaces the search among trays. Unknown paper names
// count as ISO A4, so a lookup always gives a paper.
const Paper* paper_named(std::string_view name) {
  const Paper* found = std::ranges::find(kPapers, name, &Paper::name);
  return found == std::end(kPapers) ? paper_named("ISO A4") : found;
}

// Equal sizes fit, so a paper fits itself. A size of -1 by -1 fits no image, which keeps trays
// with separator sheets out.
bool fits(Extent image, const Paper& paper) {
  return image.width <= paper.size.width && image.height <= paper.size.height;
}

// It must waste no more than the best so far, in either direction.
bool is_closer(Extent image, const Paper& paper, const Paper* best) {
  return fits(image, paper) && (!best || fits(paper.size, *best));
}

const Paper* closest_paper(Extent image) {
  const Paper* best = nullptr;
  // The order matters, because neither of Letter and ISO A4 fits in the other. For 800 by 1000 the
  // best goes from Ledger to Legal to ISO A4, and Letter, being wider, can't replace it.
  for (const char* name : {"Ledger", "Legal", "ISO A3", "JIS B4", "ISO A4", "Letter", "Executive",
                           "JIS B5", "ISO A5"}) {
    if (is_closer(image, *paper_named(name), best)) best = paper_named(name);
  }
  return best;
}

PaperChoice from_tray(const TrayPapers& papers, size_t tray) {
  return {papers[tray], kTraySettings[1 + tray].code};
}

// When several trays have the paper that comes closest the printer has the last word.
std::optional<PaperChoice> choose_tray(Extent image, const Paper* wanted,
                                       const TrayPapers& papers) {
  const auto exact = std::ranges::find(papers, wanted);
  if (exact != papers.end()) return from_tray(papers, size_t(exact - papers.begin()));
  std::optional<PaperChoice> choice;
  for (size_t tray = 0; tray < kTrays; ++tray) {
    const Paper* best = choice ? choice->paper : nullptr;
    if (!is_closer(image, *papers[tray], best)) continue;
    // A second tray with the same paper passes is_closer() too, and then the code for the
    // printer's own choice replaces the tray's.
    if (papers[tray] == best) {
      choice->tray_code = kTraySettings[0].code;
    } else {
      choice = from_tray(papers, tray);
    }
  }
  return choice;
}

std::optional<PaperChoice> choose_upright(Extent image, const JetprintConfig& config) {
  const Paper* wanted = closest_paper(image);
  if (!wanted) return {};
  TrayPapers papers;
  for (size_t tray = 0; tray < kTrays; ++tray) {
    papers[tray] = paper_named(field_text(config.tray_papers[tray]));
  }
  for (size_t tray = 0; tray < kTrays; ++tray) {
    if (field_text(config.tray) != kTraySettings[1 + tray].name) continue;
    // A named tray that is too small is not replaced by another, but the image may still fit it
    // turned.
    if (!fits(image, *papers[tray])) return {};
    return from_tray(papers, tray);
  }
  return choose_tray(image, wanted, papers);
}

int64_t area(const PaperChoice& choice) {
  return choice.paper->size.width * choice.paper->size.height;
}

}  // namespace

std::optional<PaperChoice> choose_paper(Extent image, const JetprintConfig& config) {
  const std::optional<PaperChoice> upright = choose_upright(image, config);
  std::optional<PaperChoice> turned = choose_upright({image.height, image.width}, config);
  // Equal areas stay upright. An image of 1000 by 800 needs JIS B4 upright but only ISO A4 turned,
  // so it is turned if trays have both.
  if (!turned || (upright && area(*upright) <= area(*turned))) return upright;
  turned->turned = true;
  return turned;
}

}  // namespace rip::plugin::jetprint
