// Reading PageRange and following it.
#include "core/pagedev/page_range.h"

#include <algorithm>

#include "core/interp/errors.h"

namespace rip {

// Turns a PageRange value into ascending runs of pages and compares them with a running page
// number. parse() sets the runs, next_page() moves the number on, and selected() and finished()
// answer for the page under way.
PageRange page_range;

bool PageRange::parse(const ps_object* value) {
  std::vector<Run> runs;
  // Null selects all pages, whereas an empty array selects none and is finished at once.
  bool given = value && !value->is(PsType::null);
  int32_t bound = 0;
  for (int i = 0; given && i < value->length; ++i) {
    const ps_object& element = value->array[i];
    Run run;
    if (element.is(PsType::integer)) {
      run = {element.integer, element.integer};
    } else if (element.is_array()) {
      if (element.length != 2) return raise_error(PsError::rangecheck);
      if (!element.array[0].is(PsType::integer) || !element.array[1].is(PsType::integer)) {
        return raise_error(PsError::typecheck);
      }
      run = {element.array[0].integer, element.array[1].integer};
    } else {
      return raise_error(PsError::typecheck);
    }
    // Starting from 0 rules out pages below 1. After [1 3] a run may start at 4 but not at 3.
    if (run.first <= bound || run.last < run.first) return raise_error(PsError::rangecheck);
    bound = run.last;
    runs.push_back(run);
  }
  // Reached only when the whole array is valid, so an error leaves the old range and count as they
  // were.
  if (given != given_ || runs != runs_) page_ = 1;
  given_ = given;
  runs_ = std::move(runs);
  return true;
}

bool PageRange::selected() const {
  return !given_ || std::any_of(runs_.begin(), runs_.end(), [this](const Run& run) {
    return run.first <= page_ && page_ <= run.last;
  });
}

bool PageRange::finished() const {
  return given_ && (runs_.empty() || page_ > runs_.back().last);
}

}  // namespace rip
