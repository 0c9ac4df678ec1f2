// The lines through the pixel centres of every row, and then of every column, are cut by the
// outline into spans. Rows set the pixels whose centres they cover. Spans between two centres
// belong to thin parts, which both directions keep.
#include "core/fonts/glyph_fill.h"

#include <algorithm>
#include <cmath>

#include "core/geometry/bit_rows.h"
#include "core/graphics/paths/path_flatten.h"
#include "core/interp/errors.h"
#include "core/interp/run.h"
#include "memory/growing_array.h"

namespace rip {
namespace {

// False when the job is to end.
bool keep_alive() {
  return !poll_due() || (poll() && check_interrupt());
}

// Where an edge of the outline cuts a line: at is the position along the line, and winding is 1 or
// -1 by the direction of the edge.
struct Crossing {
  int32_t line;
  int32_t winding;
  double at;
};

// A stretch of one line inside the outline, measured from the corner of the form. Pixel n reaches
// from n to n + 1 and has its centre at n + 0.5.
struct Span {
  int32_t line;
  double low;
  double high;

  // The pixels whose centres it covers; a centre on its high end is inside, on its low end not.
  int32_t first() const { return static_cast<int32_t>(std::floor(low + 0.5)); }
  // From 1.5 to 3.5, first() is 2 and last() is 3: the centre of pixel 1 lies on the low end and
  // is left out, that of pixel 3 on the high end and is kept.
  int32_t last() const { return static_cast<int32_t>(std::floor(high - 0.5)); }
  bool thin() const { return last() < first(); }
  // Without a centre: the pixel that holds more of it.
  int32_t nearest() const {
    // A thin span lies between the centres of pixels first() - 1 and first(), so first() is also
    // the border between them. From 1.75 to 2.25 both hold 0.25, and the tie goes to pixel 1.
    double border = first();
    return border - low >= high - border ? first() - 1 : first();
  }
  bool meets(const Span& other) const { return low <= other.high && other.low <= high; }
};

// The cuts of one direction. With columns_ set, x and y change places: a line is then a column,
// and positions run along y. add_path must come before find_spans, and both before spans and
// is_spur.
class Scan {
 public:
  Scan(bool columns, ps_point corner, int32_t lines)
      : columns_(columns), corner_(corner), lines_(lines) {}

  bool add_path(const path_record& path);
  bool find_spans();
  const GrowingArray<Span, 256>& spans() const { return spans_; }
  bool is_spur(size_t index) const;

 private:
  bool add_line(ps_point from, ps_point to);
  bool add_subpath(const path_segment* segment);

  bool columns_;
  ps_point corner_;
  int32_t lines_;
  GrowingArray<Crossing, 256> crossings_;
  GrowingArray<Span, 256> spans_;
};

bool Scan::add_line(ps_point from, ps_point to) {
  // Less 0.5, so that whole numbers fall on pixel centres and line n is simply the value n.
  double y0 = (columns_ ? from.x - corner_.x : from.y - corner_.y) - 0.5;
  double y1 = (columns_ ? to.x - corner_.x : to.y - corner_.y) - 0.5;
  // An edge along the lines cuts none of them, and would divide by zero in the slope.
  if (y0 == y1) return true;
  double x0 = columns_ ? from.y - corner_.y : from.x - corner_.x;
  double x1 = columns_ ? to.y - corner_.y : to.x - corner_.x;
  int32_t winding = y0 < y1 ? 1 : -1;
  double top = std::min(y0, y1), bottom = std::max(y0, y1), slope = (x1 - x0) / (y1 - y0);
  double first = std::max(std::ceil(top), 0.0), end = std::min(std::ceil(bottom), double(lines_));
  for (double line = first; line < end; ++line) {
    if (!crossings_.push({static_cast<int32_t>(line), winding, x0 + (line - y0) * slope})) {
      return false;
    }
  }
  return keep_alive();
}

bool Scan::add_subpath(const path_segment* segment) {
  ps_point start = segment->point(), at = start;
  auto line = [&](ps_point to) {
    ps_point from = at;
    at = to;
    return add_line(from, to);
  };
  for (segment = segment->next; segment; segment = segment->next) {
    bool done;
    if (segment->type == seg_curveto) {
      // A curve takes three segments, so the walk goes on from the third.
      const path_segment *second = segment->next, *end = second->next;
      done = flatten_cubic({at, segment->point(), second->point(), end->point()}, line);
      segment = end;
    } else if (segment->type == seg_conic) {
      // The third segment of a conic is no point; its x holds the weight.
      const path_segment *end = segment->next, *weight = end->next;
      done = flatten_conic({at, segment->point(), end->point()}, weight->x, line);
      segment = weight;
    } else {
      done = line(segment->point());
    }
    if (!done) return false;
  }
  // Open subpaths are closed as well, since find_spans needs the windings on each line to add up
  // to zero. If the path is back at its start already, add_line finds nothing to do.
  return line(start);
}

bool Scan::add_path(const path_record& path) {
  for (const subpath_record* subpath = path.first_subpath; subpath; subpath = subpath->next) {
    if (!add_subpath(subpath->first)) return false;
  }
  return true;
}

bool Scan::find_spans() {
  std::sort(crossings_.begin(), crossings_.end(), [](const Crossing& a, const Crossing& b) {
    return a.line != b.line ? a.line < b.line : a.at < b.at;
  });
  // Not reset between lines, as closed subpaths bring it back to zero at the end of each.
  int32_t winding = 0;
  double low = 0;
  for (const Crossing& crossing : crossings_) {
    if (winding == 0) low = crossing.at;
    winding += crossing.winding;
    // The nonzero rule: windings 1, 1, -1, -1 at 1, 2, 3 and 4 give one span from 1 to 4, while 1,
    // -1, 1, -1 give two.
    if (winding == 0 && !spans_.push({crossing.line, low, crossing.at})) return false;
  }
  return true;
}

// The tip of something round that just reaches the line: a pixel there would stand out.
bool Scan::is_spur(size_t index) const {
  const Span& span = spans_[index];
  bool before = false, after = false, solid = false;
  auto look = [&](const Span& other, bool& found) {
    if (!span.meets(other)) return;
    found = true;
    solid = solid || !other.thin();
  };
  // Spans are in order of their lines, so the neighbours are found by walking until a line is more
  // than one away. Those on the same line are passed over.
  for (size_t i = index; i-- > 0 && spans_[i].line >= span.line - 1;) {
    if (spans_[i].line < span.line) look(spans_[i], before);
  }
  for (size_t i = index + 1; i < spans_.size() && spans_[i].line <= span.line + 1; ++i) {
    if (spans_[i].line > span.line) look(spans_[i], after);
  }
  // A spur touches spans on one side only, and at least one of them covers a centre. A thin stroke
  // that goes on both ways, stands alone or touches only thin spans is kept.
  return before != after && solid;
}

void set_pixels(const bitmap_form& form, int32_t y, int32_t first, int32_t last) {
  // Spans are limited across their lines but not along them, so the clipping is done here. For the
  // same reason a column can give a y outside the form.
  first = std::max(first, 0);
  last = std::min(last, form.width - 1);
  if (first > last || y < 0 || y >= form.height) return;
  change_bits<SetBits>(reinterpret_cast<uint32_t*>(form.row(y)), first, last);
}

}  // namespace

bool glyph_fill(const path_record& path, int32_t x, int32_t y, const bitmap_form& form) {
  ps_point corner = {double(x), double(y)};
  Scan rows(false, corner, form.height), columns(true, corner, form.width);
  if (!rows.add_path(path) || !rows.find_spans()) return false;
  for (size_t i = 0; i < rows.spans().size(); ++i) {
    if (!keep_alive()) return false;
    const Span& span = rows.spans()[i];
    if (!span.thin()) {
      set_pixels(form, span.line, span.first(), span.last());
    } else if (!rows.is_spur(i)) {
      set_pixels(form, span.line, span.nearest(), span.nearest());
    }
  }
  if (!columns.add_path(path) || !columns.find_spans()) return false;
  for (size_t i = 0; i < columns.spans().size(); ++i) {
    if (!keep_alive()) return false;
    const Span& span = columns.spans()[i];
    // Rows have settled the solid parts, so columns add only thin ones, such as a flat bar between
    // two rows of centres. The line is the x here, and nearest() the y.
    if (span.thin() && !columns.is_spur(i)) {
      set_pixels(form, span.nearest(), span.line, span.line);
    }
  }
  return true;
}

}  // namespace rip
