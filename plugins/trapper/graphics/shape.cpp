// Set operations on shapes.
#include "plugins/trapper/graphics/shape.h"

#include <tuple>

#include "plugins/trapper/base/host.h"

namespace rip::plugin::trapper {
namespace {

// Hands `common` what the two shapes share, in order, until it answers false.
template <typename Common>
void for_each_common_span(const GPS_shape& a, const GPS_shape& b, Common common) {
  // Each side is first cut to the rows that the other's bounds reach, so the walk below skips rows
  // that cannot match.
  const std::span<const GPS_span> ours = GPS_shape_rows(a, b.bounds.ymin, b.bounds.ymax);
  const std::span<const GPS_span> theirs = GPS_shape_rows(b, a.bounds.ymin, a.bounds.ymax);
  for (auto p = ours.begin(), q = theirs.begin(); p != ours.end() && q != theirs.end();) {
    poll_host();
    const GPS_span both = {p->y, std::max(p->first, q->first), std::min(p->last, q->last)};
    if (p->y == q->y && both.first <= both.last && !common(both)) return;
    // The span that ends first goes, since the other may still meet its successor. With 0-5 and
    // 3-9 in one row, 3-5 is handed over and 0-5 is dropped.
    ++(std::tie(p->y, p->last) < std::tie(q->y, q->last) ? p : q);
  }
}

}  // namespace

void GPS_shape_clear(GPS_shape& shape) {
  shape.spans.clear();
  shape.bounds = {};
  shape.area = 0;
  shape.normalised = true;
}

void GPS_shape_add_span(GPS_shape& shape, GPS_span span) {
  if (!shape.spans.empty()) {
    const GPS_span& before = shape.spans.back();
    // The new span must start beyond the last column of the one before: after 3-7, one from 8 in
    // the same row keeps the flag and one from 7 clears it.
    if (std::tie(span.y, span.first) <= std::tie(before.y, before.last)) shape.normalised = false;
  }
  shape.spans.push_back(span);
  // Both ends count, so 3-7 adds 5. Overlapping spans count twice until the shape is normalised.
  shape.area += int64_t(span.last) - span.first + 1;
  GPS_bounds& bounds = shape.bounds;
  bounds = {std::min(bounds.xmin, span.first), std::min(bounds.ymin, span.y),
            std::max(bounds.xmax, span.last), std::max(bounds.ymax, span.y)};
}

// The two shapes must be different objects, since the destination's spans grow while the source's
// are walked.
void GPS_shape_append(const GPS_shape& source, GPS_shape& destination, int32_t dx, int32_t dy) {
  for (const GPS_span& span : source.spans) {
    GPS_shape_add_span(destination, {span.y + dy, span.first + dx, span.last + dx});
  }
}

void GPS_shape_normalise(GPS_shape& shape) {
  if (shape.normalised) return;
  // The spans are taken out first because clearing resets the totals, which adding the merged runs
  // then builds up again.
  Vec<GPS_span> spans = std::move(shape.spans);
  std::sort(spans.begin(), spans.end(), [](const GPS_span& a, const GPS_span& b) {
    return std::tie(a.y, a.first) < std::tie(b.y, b.first);
  });
  GPS_shape_clear(shape);
  for (size_t i = 0; i < spans.size();) {
    poll_host();
    GPS_span run = spans[i];
    for (i++; i < spans.size() && spans[i].y == run.y && spans[i].first <= run.last; i++) {
      // The maximum keeps a run whole when a later span lies inside it: 0-9 followed by 2-4 stays
      // 0-9.
      run.last = std::max(run.last, spans[i].last);
    }
    GPS_shape_add_span(shape, run);
  }
}

bool GPS_shape_is_rect(const GPS_shape& shape) {
  const GPS_box box = shape.bounds.box();
  // Bounds are inclusive, hence the + 1: columns 3-7 in two rows need an area of 10. An empty
  // shape passes as a rectangle.
  return shape.spans.empty() || double(shape.area) == (box.width() + 1) * (box.height() + 1);
}

std::span<const GPS_span> GPS_shape_rows(const GPS_shape& shape, int32_t first, int32_t last) {
  // The result is a view into the shape's own spans and holds only until they change.
  const auto begin = std::partition_point(shape.spans.begin(), shape.spans.end(),
                                          [&](const GPS_span& span) { return span.y < first; });
  const auto end = std::partition_point(begin, shape.spans.end(),
                                        [&](const GPS_span& span) { return span.y <= last; });
  return {begin, end};
}

void GPS_shape_intersect(const GPS_shape& a, const GPS_shape& b, GPS_shape& result) {
  // The result must be neither input, because it is emptied before they are read.
  GPS_shape_clear(result);
  for_each_common_span(a, b, [&](GPS_span span) {
    GPS_shape_add_span(result, span);
    return true;
  });
}

bool GPS_shapes_overlap(const GPS_shape& a, const GPS_shape& b) {
  bool overlap = false;
  for_each_common_span(a, b, [&](GPS_span) {
    overlap = true;
    return false;
  });
  return overlap;
}

bool GPS_shape_meets(const GPS_shape& shape, const GPS_bounds& bounds) {
  return std::ranges::any_of(
      GPS_shape_rows(shape, bounds.ymin, bounds.ymax),
      [&](const GPS_span& span) { return span.first <= bounds.xmax && span.last >= bounds.xmin; });
}

}  // namespace rip::plugin::trapper
